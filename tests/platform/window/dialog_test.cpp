/*
 * Builds dialogs, message boxes, spin buttons, property sheets and edits, mostly from the resource
 * script below, and works them with synthetic keys, clicks and changes of the active window.
 * AddScript has to run before a template is used; the fixtures do so in SetUp. DialogTest keeps
 * one modeless dialog open, while ModalDialogTest provides a visible owner for dialogs that block.
 * What the user does in a blocking dialog must be queued on a timer before the call, as nothing
 * after it runs until the dialog ends. SheetTest adds a property sheet with two pages to that
 * owner.
 */
#include "platform/window/dialogs/dialog.h"

#include <gmock/gmock.h>

#include <QApplication>
#include <QLineEdit>
#include <QTest>
#include <QTimer>
#include <thread>

#include "platform/base/main_thread.h"
#include "platform/window/application.h"
#include "platform/window/controls/button.h"
#include "platform/window/controls/combo_box.h"
#include "platform/window/controls/edit.h"
#include "platform/window/controls/notifications.h"
#include "platform/window/controls/spin_button.h"
#include "platform/window/dialogs/data_exchange.h"
#include "platform/window/dialogs/message_box.h"
#include "platform/window/dialogs/property_sheet.h"
#include "platform/window/drawing/dc.h"
#include "platform/window/frames/view.h"
#include "platform/window/messages/message_queue.h"
#include "platform/window/native/display_server.h"
#include "platform/window/native/native_window.h"
#include "platform/window/resources/resources.h"
#include "tests/platform/window/event_loop.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// The order of the controls is the order in which Tab visits them. WS_GROUP starts a group that
// lasts until the next WS_GROUP, so the three radio buttons end at control 30. Labels share the id
// 65535, under which a test finds one as -1.
constexpr char kScript[] = R"(
    61000 DIALOG 0, 0, 200, 120
    STYLE WS_POPUP | WS_CAPTION
    CAPTION "Frame"
    BEGIN
        LTEXT "&Name:", 65535, 7, 7, 40, 8
        EDITTEXT 10, 50, 5, 60, 13
        LTEXT "&Parts:", 65535, 7, 25, 40, 8
        EDITTEXT 11, 50, 23, 60, 13, ES_NUMBER
        AUTORADIOBUTTON "First", 20, 7, 40, 40, 10, WS_GROUP | WS_TABSTOP
        AUTORADIOBUTTON "Second", 21, 50, 40, 40, 10
        AUTORADIOBUTTON "Third", 22, 95, 40, 40, 10
        AUTOCHECKBOX "&Holder", 30, 7, 55, 60, 10, WS_GROUP | WS_TABSTOP
        CONTROL "", 31, "Button", BS_OWNERDRAW, 70, 55, 20, 10
        PUSHBUTTON "Off", 32, 95, 55, 30, 14, WS_DISABLED
        DEFPUSHBUTTON "OK", 1, 7, 80, 50, 14, WS_GROUP
        PUSHBUTTON "Cancel", 2, 65, 80, 50, 14
    END
    61001 DIALOG 0, 0, 120, 60
    STYLE WS_CHILD
    CAPTION "First page"
    BEGIN
        EDITTEXT 10, 7, 7, 60, 13
    END
    61002 DIALOG 0, 0, 150, 40
    STYLE WS_CHILD
    CAPTION "Second page"
    BEGIN
        EDITTEXT 11, 7, 7, 60, 13
    END
    61003 DIALOG 0, 0, 100, 40
    STYLE WS_POPUP
    BEGIN
        EDITTEXT 10, 7, 7, 40, 13
        CONTROL "", 11, "msctls_updown32", UDS_SETBUDDYINT | UDS_AUTOBUDDY | UDS_ARROWKEYS, 50, 7, 11, 13
    END
    61004 DIALOG 0, 0, 200, 80
    STYLE WS_POPUP | WS_CAPTION
    CAPTION "Films"
    BEGIN
        LTEXT "Setup", 65535, 7, 7, 40, 8
        CTEXT "+", 65535, 50, 7, 10, 8
        COMBOBOX 10, 62, 5, 60, 80, CBS_DROPDOWN
        PUSHBUTTON "Delete", 11, 130, 5, 50, 14
        LISTBOX 12, 7, 22, 100, 20
        CONTROL "", 13, "Button", BS_OWNERDRAW, 7, 45, 10, 10
        AUTOCHECKBOX "Rename", 14, 20, 45, 60, 10
        EDITTEXT 15, 90, 45, 60, 13
    END
)";

void AddScript() {
    StartWindowSystem();
    static const ResourceFile file{"dialog_test.rc", kScript};
    // The initialiser of a static runs once, so the script is registered a single time however
    // many tests call this. The comma expression turns the call into a value to initialise with.
    static const bool added = (AddResourceFiles({&file, 1}), true);
    EXPECT_TRUE(added);
}

void PressKey(int key, Qt::KeyboardModifiers modifiers = Qt::NoModifier) {
    // Without a focused widget this ends the helper, not the test that called it.
    ASSERT_TRUE(QApplication::focusWidget());
    QTest::keyClick(QApplication::focusWidget(), static_cast<Qt::Key>(key), modifiers);
}

// Returns 0 when no window of the program has the focus.
UINT FocusedId() {
    return CWnd::GetFocus() ? CWnd::GetFocus()->GetDlgCtrlID() : 0;
}

class FrameDialog : public CDialog {
public:
    FrameDialog() : CDialog(61000) {}

    void DoDataExchange(CDataExchange* exchange) override {
        CDialog::DoDataExchange(exchange);
        DDX_Text(exchange, 10, m_name);
        DDX_Text(exchange, 11, m_parts);
        // Must follow the DDX call of its field directly, since a failed check concerns the field
        // that was exchanged last. By then m_parts already holds the refused number.
        DDV_MinMaxInt(exchange, m_parts, 2, 30);
        // Chooses a radio button when the controls are filled and not when they are read, which
        // would undo the user's choice.
        if (!exchange->m_bSaveAndValidate) CheckDlgButton(21, true);
        DDX_Check(exchange, 30, m_holder);
    }
    const MessageMap& GetMessageMap() const override {
        // Entries here come on top of those inherited from CDialog. The map is built on the first
        // call and shared by all objects of the class.
        static const MessageMap map(
            CDialog::GetMessageMap(),
            {On::Control(EN_CHANGE, 10, &FrameDialog::OnChangeName), On::Clicked(30, &FrameDialog::OnHolder),
             On::Clicked(21, &FrameDialog::OnSecond)});
        return map;
    }
    void OnChangeName() { ++m_changes; }
    // Reads the state while the click is being handled, which shows whether the box was toggled
    // before its parent was told.
    void OnHolder() { m_holderAtClick = dynamic_cast<CButton*>(GetDlgItem(30))->GetCheck(); }
    void OnSecond() { ++m_clicksOnSecond; }

    CString m_name = "Untitled";
    int m_parts = 2;
    bool m_holder = false;
    int m_changes = 0;
    // -1 means that the handler has not run; it differs from each state a check box can have.
    int m_holderAtClick = -1;
    int m_clicksOnSecond = 0;
};

class DialogTest : public testing::Test {
protected:
    void SetUp() override {
        AddScript();
        ASSERT_TRUE(m_dialog.Create(61000));
        m_dialog.ShowWindow(SW_SHOW);
    }
    FrameDialog m_dialog;
};

TEST_F(DialogTest, MeasuresItsTemplateInDialogUnits) {
    // A horizontal unit is 6/4 of a pixel and a vertical one 13/8: 200 * 6 / 4 = 300 and 120 * 13
    // / 8 = 195. The edit starts at 50 * 6 / 4 = 75 and at 5 * 13 / 8 = 8.125, which becomes 8.
    EXPECT_EQ(m_dialog.GetClientRect(), CRect(0, 0, 300, 195));
    CRect place = m_dialog.GetDlgItem(10)->GetWindowRect();
    m_dialog.ScreenToClient(&place);
    EXPECT_EQ(place, CRect(75, 8, 165, 29));
}

TEST_F(DialogTest, TabVisitsWhatCanBeUsed) {
    // Labels take no focus, so it starts in the first edit.
    EXPECT_EQ(FocusedId(), 10u);
    std::vector<UINT> visited;
    // Six steps make a full round. Left out are the owner-drawn button 31, which has no
    // WS_TABSTOP, and the disabled button 32.
    for (int i = 0; i < 6; ++i) {
        PressKey(Qt::Key_Tab);
        visited.push_back(FocusedId());
    }
    // Of the radio buttons only the chosen one.
    EXPECT_THAT(visited, ElementsAre(11, 21, 30, 1, 2, 10));
    PressKey(Qt::Key_Backtab, Qt::ShiftModifier);
    EXPECT_EQ(FocusedId(), 2u);
}

TEST_F(DialogTest, WhatIsTypedDuringBusyWorkGoesToTheFieldsInTurn) {
    QTimer::singleShot(0, [] {
        QTest::keyClicks(QApplication::focusWidget(), "Anna");
        PressKey(Qt::Key_Tab);
        QTest::keyClicks(QApplication::focusWidget(), "27");
    });
    MSG waiting;
    // Stands for a busy program: events come in and the timer above fires, but Peek::Leave keeps
    // the key messages in the queue undelivered. So the digits are typed while the first edit
    // still has the focus, and must wait behind the Tab to reach the second one.
    while (!PeekMessage(waiting, nullptr, WM_KEYDOWN, WM_KEYDOWN, Peek::Leave)) {
    }
    RunUntil([&] { return FocusedId() == 11u; });
    // The focus moves when the Tab is handled; the digits queued behind it still have to be
    // delivered.
    RunPending();
    EXPECT_EQ(m_dialog.GetDlgItemText(10), "Anna");
    EXPECT_EQ(m_dialog.GetDlgItemText(11), "27");
}

TEST_F(DialogTest, ATabDuringBusyWorkIsNoneOfTheFieldThatIsClickedAfterIt) {
    m_dialog.SetDlgItemText(10, "");
    QTimer::singleShot(0, [&] {
        QTest::keyClicks(QApplication::focusWidget(), "Mia");
        PressKey(Qt::Key_Tab);
        QTest::keyClicks(QApplication::focusWidget(), "31");
        // As a click into a field does at once.
        m_dialog.GetDlgItem(30)->SetFocus();
    });
    MSG waiting;
    while (!PeekMessage(waiting, nullptr, WM_KEYDOWN, WM_KEYDOWN, Peek::Leave)) {
    }
    // Waits for the text rather than the focus, which is already on control 30 and must stay
    // there. The Tab belongs to the typing in the first edit: it sends "31" on to the second one
    // but may not move the focus on from 30.
    RunUntil([&] { return m_dialog.GetDlgItemText(11) == "31"; });
    RunPending();
    EXPECT_EQ(m_dialog.GetDlgItemText(10), "Mia");
    EXPECT_EQ(FocusedId(), 30u);
}

TEST_F(DialogTest, ArrowsChooseAmongRadioButtons) {
    m_dialog.GetDlgItem(21)->SetFocus();
    PressKey(Qt::Key_Right);
    EXPECT_EQ(FocusedId(), 22u);
    EXPECT_TRUE(m_dialog.IsDlgButtonChecked(22) && !m_dialog.IsDlgButtonChecked(21));
    // The group ends after 22, so the first Down wraps around to 20 and the second reaches 21.
    // That is the one click counted, as setting the focus on 21 before was none.
    PressKey(Qt::Key_Down);
    PressKey(Qt::Key_Down);
    EXPECT_EQ(m_dialog.m_clicksOnSecond, 1);
    EXPECT_TRUE(m_dialog.IsDlgButtonChecked(21));
}

TEST_F(DialogTest, MnemonicsReachWhatTheyStandFor) {
    // The mnemonic stands in a label, which cannot take the focus itself and passes it to the
    // control that follows, edit 11.
    PressKey(Qt::Key_P, Qt::AltModifier);
    EXPECT_EQ(FocusedId(), 11u);
    // On a check box the mnemonic clicks, so the handler sees the box checked already.
    PressKey(Qt::Key_H, Qt::AltModifier);
    EXPECT_EQ(m_dialog.m_holderAtClick, BST_CHECKED);
    // On a button the letter alone will do; in an edit it is typed.
    PressKey(Qt::Key_N);
    EXPECT_TRUE(QTest::qWaitFor([] { return FocusedId() == 10; }));
    PressKey(Qt::Key_P);
    EXPECT_EQ(FocusedId(), 10u);
    // The letter replaced the whole of "Untitled", which was selected when the edit got the focus.
    EXPECT_EQ(m_dialog.GetDlgItemText(10).GetLength(), 1);
}

TEST_F(DialogTest, MovingItsDataIsNoNews) {
    // Filling the dialog may have counted already, so the count starts afresh here.
    m_dialog.m_changes = 0;
    m_dialog.m_name = "Other";
    m_dialog.UpdateData(false);
    EXPECT_EQ(m_dialog.GetDlgItemText(10), "Other");
    EXPECT_EQ(m_dialog.m_changes, 0);
    m_dialog.SetDlgItemText(10, "By the program");
    EXPECT_EQ(m_dialog.m_changes, 1);
}

TEST_F(DialogTest, RefusesWhatIsOutOfRange) {
    std::vector<CString> shown;
    // While this object lives, it answers message boxes in place of the user, so the failed checks
    // below do not block.
    const MessageBoxAnswers answers([&](const MessageBoxRequest& request) {
        shown.push_back(request.text);
        return static_cast<int>(IDOK);
    });
    // Two numbers just outside 2 to 30, then two texts that make no int: one is empty, the other
    // too large. Each has to bring one message and put the focus back into the field.
    for (const char* text : {"31", "1", "", "99999999999"}) {
        m_dialog.SetDlgItemText(11, text);
        EXPECT_FALSE(m_dialog.UpdateData()) << text;
        EXPECT_EQ(FocusedId(), 11u);
    }
    EXPECT_EQ(m_dialog.m_parts, 1);  // the last one that was a number
    ASSERT_EQ(shown.size(), 4u);
    EXPECT_THAT(shown[0].String(), testing::AllOf(testing::HasSubstr("2"), testing::HasSubstr("30")));
    // The upper limit itself is allowed and brings no further message.
    m_dialog.SetDlgItemText(11, "30");
    EXPECT_TRUE(m_dialog.UpdateData());
    EXPECT_EQ(shown.size(), 4u);
}

TEST_F(DialogTest, AttachedObjectsLeaveTheControlAsItIs) {
    m_dialog.CheckDlgButton(30, BST_CHECKED);
    const CRect place = m_dialog.GetDlgItem(30)->GetWindowRect();
    {
        // The object takes over the control for the length of this block. When it is destroyed,
        // the control must stay in the dialog, which the text read afterwards proves.
        CButton holder;
        ASSERT_TRUE(holder.SubclassDlgItem(30, &m_dialog));
        EXPECT_EQ(m_dialog.GetDlgItem(30), &holder);
        EXPECT_TRUE(holder.GetDlgCtrlID() == 30 && holder.GetWindowRect() == place && holder.GetCheck());
    }
    EXPECT_EQ(m_dialog.GetDlgItemText(30), "&Holder");
}

TEST_F(DialogTest, ViewsStandInThePlaceOfAnOwnerDrawnButton) {
    class Thumbnails : public CScrollView {
    public:
        // The view lives on the stack, so it must not delete itself along with its window.
        Thumbnails() { m_bAutoDelete = false; }
        void OnKeyDown(UINT key, UINT, UINT) override { m_keys.push_back(key); }
        std::vector<UINT> m_keys;
    } view;
    const CSize place = m_dialog.GetDlgItem(31)->GetWindowRect().Size();
    ASSERT_TRUE(view.SubclassDlgItem(31, &m_dialog));
    // The border is taken from the inside: the window keeps its size and the client area loses one
    // pixel on each side.
    view.ModifyStyle(0, WS_BORDER);
    EXPECT_EQ(view.GetWindowRect().Size(), place);
    EXPECT_EQ(view.GetClientRect().Size(), place - CSize(2, 2));
    view.SetFocus();
    // Elsewhere in a dialog this key would move the focus; here the view has to receive it.
    PressKey(Qt::Key_Right);
    PressKey(Qt::Key_Space);
    EXPECT_THAT(view.m_keys, ElementsAre(VK_RIGHT, VK_SPACE));
}

TEST_F(DialogTest, ControlsWithoutATextHaveTheNameOfTheirLabel) {
    // The name comes from the label before the control, without the ampersand of the mnemonic.
    // Control 31 has no label and takes the text of the check box before it.
    EXPECT_EQ(NativeWindow::WidgetOf(m_dialog.GetDlgItem(11))->accessibleName(), "Parts:");
    EXPECT_EQ(NativeWindow::WidgetOf(m_dialog.GetDlgItem(31))->accessibleName(), "Holder");
    CDialog page;
    ASSERT_TRUE(page.Create(61001, &m_dialog));
    // This page has no text but its caption, so that becomes the name.
    EXPECT_EQ(NativeWindow::WidgetOf(page.GetDlgItem(10))->accessibleName(), "First page");

    CDialog films;
    ASSERT_TRUE(films.Create(61004));
    const std::pair<UINT, const char*> names[] = {
        {10, "Setup"}, {12, "Films"}, {13, "Rename"}, {15, "Rename"}};
    for (const auto& [id, name] : names)
        EXPECT_EQ(NativeWindow::WidgetOf(films.GetDlgItem(id))->accessibleName(), name) << id;
    // The focus of an editable combo box is in its inner line edit, so that one needs the name
    // too.
    const QWidget* typed = NativeWindow::WidgetOf(films.GetDlgItem(10))->findChild<QLineEdit*>();
    EXPECT_EQ(typed->accessibleName(), "Setup");
}

// The colour of a label is its parent's wish.
class RedLabels : public CDialog {
public:
    CBrush* OnCtlColor(CDC* dc, CWnd* control, UINT kind) override {
        CBrush* brush = CDialog::OnCtlColor(dc, control, kind);
        // Set after the base has answered, so that nothing the base does to the context can
        // replace this colour. Other kinds of control keep theirs.
        if (kind == WM_CTLCOLORSTATIC) dc->SetTextColor(RGB(255, 0, 0));
        return brush;
    }
};

TEST(Static, AsksItsParentForItsColour) {
    AddScript();
    RedLabels dialog;
    ASSERT_TRUE(dialog.Create(61000));
    // The dialog was never shown; grab() makes the widget paint itself into an image all the same.
    const QImage label = NativeWindow::WidgetOf(dialog.GetDlgItem(static_cast<UINT>(-1)))->grab().toImage();
    int redPixels = 0;
    for (int y = 0; y < label.height(); ++y)
        for (int x = 0; x < label.width(); ++x)
            redPixels += label.pixelColor(x, y).red() > 200 && label.pixelColor(x, y).green() < 100;
    // Smoothed letters have few pixels of pure red, so the loop counts those that are clearly
    // reddish.
    EXPECT_GT(redPixels, 10);
}

class Swatch : public CButton {
public:
    void DrawItem(DRAWITEMSTRUCT* item) override {
        // The red part tells the state: 9 for disabled, 1 otherwise.
        item->pDC->FillSolidRect(item->rcItem, RGB(item->itemState & ODS_DISABLED ? 9 : 1, 2, 3));
    }
};

TEST_F(DialogTest, BitmapButtonsShowThePictureOfTheirState) {
    static constexpr char up[] =
        R"(<svg xmlns="http://www.w3.org/2000/svg" width="20" height="12"><rect width="20" height="12" fill="#0000ff"/></svg>)";
    static constexpr char down[] =
        R"(<svg xmlns="http://www.w3.org/2000/svg" width="20" height="12"><rect width="20" height="12" fill="#00ff00"/></svg>)";
    // The buttons load these by the bare name, without folder and extension.
    static const ResourceFile pictures[] = {{"bitmaps/CROPU.svg", up}, {"bitmaps/CROPD.svg", down}};
    AddResourceFiles(pictures);
    CBitmapButton button;
    ASSERT_TRUE(button.SubclassDlgItem(31, &m_dialog) && button.LoadBitmaps("CROPU", "CROPD"));
    // Takes the size from the picture, 20 by 12, so that the pixel at (10, 6) lies in its middle.
    button.SizeToContent();
    EXPECT_EQ(button.GetClientRect(), CRect(0, 0, 20, 12));
    // Paints the button anew on each call, so it shows the state at that moment.
    const auto colour = [&] { return NativeWindow::WidgetOf(&button)->grab().toImage().pixelColor(10, 6); };
    EXPECT_EQ(colour(), QColor(0, 0, 255));
    button.SetState(true);
    EXPECT_EQ(colour(), QColor(0, 255, 0));
}

TEST_F(DialogTest, ObjectsDrawTheirButtons) {
    Swatch swatch;
    ASSERT_TRUE(swatch.SubclassDlgItem(31, &m_dialog));
    const auto colour = [&] { return NativeWindow::WidgetOf(&swatch)->grab().toImage().pixelColor(5, 5); };
    EXPECT_EQ(colour(), QColor(1, 2, 3));
    swatch.EnableWindow(false);
    EXPECT_EQ(colour(), QColor(9, 2, 3));
}

// Runs what the user does once the dialog waits for him.
template <class User>
int RunModal(CDialog& dialog, User user) {
    // Has to be queued first, because DoModal returns only when the dialog has ended. The function
    // then runs inside the dialog's own loop and must see to it that the dialog ends, or the test
    // hangs.
    QTimer::singleShot(0, user);
    return dialog.DoModal();
}

class ModalDialogTest : public testing::Test {
protected:
    void SetUp() override {
        AddScript();
        // The only visible window of the test, so the dialogs take it as their owner without being
        // told.
        ASSERT_TRUE(
            m_owner.CreateEx(0, "Dialog", "Owner", WS_POPUP | WS_CAPTION, CRect(0, 0, 200, 100), nullptr));
        m_owner.ShowWindow(SW_SHOW);
    }
    void TearDown() override { m_owner.DestroyWindow(); }
    CWnd m_owner;
};

TEST_F(ModalDialogTest, ReturnAcceptsAndEscapeCancels) {
    FrameDialog dialog;
    EXPECT_EQ(RunModal(dialog,
                       [&] {
                           EXPECT_FALSE(m_owner.IsWindowEnabled());
                           QTest::keyClicks(QApplication::focusWidget(), "Mine");
                           PressKey(Qt::Key_Return);
                       }),
              static_cast<int>(IDOK));
    EXPECT_EQ(dialog.m_name, "Mine");  // the whole text was selected
    EXPECT_TRUE(m_owner.IsWindowEnabled());
    EXPECT_EQ(CWnd::GetActiveWindow(), &m_owner);
    // The window is gone, but the object and its data remain, so it can be run again below.
    EXPECT_FALSE(dialog.m_hWnd);

    EXPECT_EQ(RunModal(dialog, [] { PressKey(Qt::Key_Escape); }), static_cast<int>(IDCANCEL));
    EXPECT_EQ(dialog.m_name, "Mine");
    // Escape during a drag with the mouse belongs to the drag and must not cancel the dialog. If
    // it did, the window would be gone when the timer fires and the result would be IDCANCEL
    // instead of IDOK.
    const auto escapeDuringDrag = [&] {
        QTest::mousePress(NativeWindow::WidgetOf(&dialog), Qt::LeftButton);
        PressKey(Qt::Key_Escape);
        QTest::mouseRelease(NativeWindow::WidgetOf(&dialog), Qt::LeftButton);
        // The program handles those first.
        QTimer::singleShot(50, qApp, [&] {
            if (dialog.m_hWnd) PressKey(Qt::Key_Return);
        });
    };
    EXPECT_EQ(RunModal(dialog, escapeDuringDrag), static_cast<int>(IDOK));
}

TEST_F(ModalDialogTest, WaitsDisabledForALaterDialogOfAnotherOwner) {
    FrameDialog first;
    RunModal(first, [&] {
        // The second dialog names m_owner as its owner and not the first dialog, which must be
        // disabled nonetheless while the second runs, and usable again as soon as that one ends.
        CDialog second(61000, &m_owner);
        RunModal(second, [&] {
            EXPECT_FALSE(first.IsWindowEnabled());
            second.EndDialog(IDCANCEL);
        });
        EXPECT_TRUE(first.IsWindowEnabled());
        first.EndDialog(IDCANCEL);
    });
}

TEST_F(ModalDialogTest, EnablingItsOwnerTakesEffectAtTheEnd) {
    FrameDialog dialog;
    const auto runAndAsk = [&](bool enable) {
        RunModal(dialog, [&] {
            EXPECT_TRUE(IsModalDialogRunning());
            // While the dialog runs, the wish is only remembered. The owner stays disabled and
            // takes on the wished state when the dialog ends, which is what runAndAsk returns.
            EXPECT_FALSE(m_owner.EnableWindow(enable)) << "it was disabled before";
            EXPECT_FALSE(m_owner.IsWindowEnabled());
            dialog.EndDialog(IDCANCEL);
        });
        return m_owner.IsWindowEnabled();
    };
    EXPECT_TRUE(runAndAsk(true));
    EXPECT_FALSE(runAndAsk(false));
    EXPECT_FALSE(IsModalDialogRunning());
}

TEST_F(ModalDialogTest, BelongsToTheMainWindowWhenNoWindowTakesInput) {
    CWnd progress;
    progress.CreateEx(0, "Dialog", "Progress", WS_POPUP | WS_CAPTION, CRect(0, 0, 90, 50), &m_owner);
    progress.ShowWindow(SW_SHOW);
    // Leaves the dialog no easy owner: the main window is disabled, the progress window hidden and
    // no window active. It still has to choose the main window.
    m_owner.EnableWindow(false);
    progress.ShowWindow(SW_HIDE);
    SetActiveWindowAtOnce(nullptr);
    FrameDialog dialog;
    RunModal(dialog, [&] {
        EXPECT_EQ(dialog.GetOwner(), &m_owner);
        m_owner.EnableWindow(true);
        EXPECT_FALSE(m_owner.IsWindowEnabled()) << "the work has ended, but not the dialog";
        dialog.EndDialog(IDCANCEL);
    });
    EXPECT_TRUE(m_owner.IsWindowEnabled());
    progress.DestroyWindow();
}

TEST_F(ModalDialogTest, ComesToTheFrontWhenAWindowWithoutInputIsClicked) {
    CWnd tool, usable;
    for (CWnd* window : {&tool, &usable}) {
        window->CreateEx(0, "Dialog", "Tool", WS_POPUP | WS_CAPTION, CRect(0, 0, 90, 50), &m_owner);
        window->ShowWindow(SW_SHOW);
    }
    tool.EnableWindow(false);
    FrameDialog dialog;
    RunModal(dialog, [&] {
        for (CWnd* clicked : {&m_owner, &tool}) {
            // Puts another window in front first, so that the dialog has to come forward by itself
            // and is not merely still there.
            usable.BringWindowToTop();
            clicked->BringWindowToTop();
            // Activating the disabled window stands for the click on it; the events processed next
            // give the dialog the chance to take over.
            SetActiveWindowAtOnce(NativeWindow::WidgetOf(clicked));
            QCoreApplication::processEvents();
            EXPECT_EQ(CWnd::GetActiveWindow(), &dialog);
        }
        dialog.EndDialog(IDCANCEL);
    });
    usable.DestroyWindow();
    // With no modal dialog left, even a disabled window stays active when it is clicked.
    SetActiveWindowAtOnce(NativeWindow::WidgetOf(&tool));
    QCoreApplication::processEvents();
    EXPECT_EQ(CWnd::GetActiveWindow(), &tool) << "nothing else waits for the user";
    tool.DestroyWindow();
}

TEST_F(ModalDialogTest, AWindowWhoseWorkEndsStaysInFrontOfTheOthers) {
    CWnd busy, other;
    for (CWnd* window : {&other, &busy}) {
        window->CreateEx(0, "Dialog", "Tool", WS_POPUP | WS_CAPTION, CRect(0, 0, 90, 50), &m_owner);
        window->ShowWindow(SW_SHOW);
    }
    other.BringWindowToTop();
    QCoreApplication::processEvents();
    for (CWnd* window : {&m_owner, &busy})
        window->EnableWindow(false);
    SetActiveWindowAtOnce(NativeWindow::WidgetOf(&busy));
    // The owner is enabled first, while the busy window is still disabled. Activation could jump
    // to the owner or the other window at that point, but must stay with the busy one.
    for (CWnd* window : {&m_owner, &busy})
        window->EnableWindow(true);
    QCoreApplication::processEvents();
    EXPECT_EQ(CWnd::GetActiveWindow(), &busy);
    other.DestroyWindow();
    busy.DestroyWindow();
}

TEST_F(ModalDialogTest, ATextThatWasLeftForAnotherProgramGoesOnUnlessTheOwnerIsClicked) {
    CWnd tool;
    tool.CreateEx(0, "Dialog", "Tool", WS_POPUP | WS_CAPTION, CRect(0, 0, 90, 50), &m_owner);
    CEdit name;
    name.Create(WS_CHILD | WS_VISIBLE, CRect(5, 5, 80, 25), &tool, 7);
    tool.ShowWindow(SW_SHOW);
    name.SetFocus();
    for (const bool isClicked : {false, true}) {
        SetActiveWindowAtOnce(NativeWindow::WidgetOf(&tool));
        QTest::qWait(10);
        // No active window means that the user has gone to another program.
        SetActiveWindowAtOnce(nullptr);
        QTest::qWait(350);
        // Coming back activates the owner. Unless the user clicked it, the tool window with the
        // edit has to become active again, so that typing goes on there.
        SetActiveWindowAtOnce(NativeWindow::WidgetOf(&m_owner));
        if (isClicked) QTest::mouseClick(NativeWindow::WidgetOf(&m_owner), Qt::LeftButton);
        QTest::qWait(150);
        EXPECT_EQ(CWnd::GetActiveWindow(), isClicked ? &m_owner : &tool);
    }
    tool.DestroyWindow();
}

TEST_F(ModalDialogTest, ReturnPressesTheButtonThatHasTheFocus) {
    FrameDialog dialog;
    EXPECT_EQ(RunModal(dialog,
                       [&] {
                           // OK is the default button of the template, but a focused button takes
                           // Return for itself.
                           dialog.GetDlgItem(2)->SetFocus();
                           PressKey(Qt::Key_Return);
                       }),
              static_cast<int>(IDCANCEL));
}

class EndsAtOnce : public CDialog {
public:
    EndsAtOnce() : CDialog(61000) {}
    bool OnInitDialog() override {
        // Ends the dialog while it is still being set up, before there is anything to show.
        // DoModal must return this value without waiting for the user.
        EndDialog(77);
        return true;
    }
};

TEST_F(ModalDialogTest, MayEndBeforeItIsShown) {
    EXPECT_EQ(EndsAtOnce().DoModal(), 77);
    // The script has no template with this number, and DoModal reports that as -1.
    EXPECT_EQ(CDialog(59999).DoModal(), -1);
    EXPECT_TRUE(m_owner.IsWindowEnabled());
}

TEST_F(ModalDialogTest, ExceptionsLeaveNothingDisabled) {
    FrameDialog dialog;
    // The exception starts in an event handler and has to come out of DoModal in the test. By then
    // the owner must be enabled again and the dialog's window gone.
    EXPECT_THROW(RunModal(dialog, [] { CallGuarded([] { throw std::runtime_error("lost"); }); }),
                 std::runtime_error);
    EXPECT_TRUE(m_owner.IsWindowEnabled());
    EXPECT_FALSE(dialog.m_hWnd);
}

TEST_F(ModalDialogTest, MessageBoxesAnswerByKey) {
    const auto ask = [](UINT type, int key) {
        // The key is queued before the box opens, as the call in the next line blocks until there
        // is an answer.
        QTimer::singleShot(0, [key] { PressKey(key); });
        return AfxMessageBox("Delete the files?", type);
    };
    EXPECT_EQ(ask(MB_YESNO | MB_ICONWARNING, Qt::Key_N), static_cast<int>(IDNO));
    EXPECT_EQ(ask(MB_YESNO, Qt::Key_Return), static_cast<int>(IDYES));
    EXPECT_EQ(ask(MB_YESNO | MB_DEFBUTTON2, Qt::Key_Return), static_cast<int>(IDNO));
    EXPECT_EQ(ask(MB_OKCANCEL, Qt::Key_Escape), static_cast<int>(IDCANCEL));
    // A box with a single button gives that button's answer to Escape, and one with Yes and No
    // gives No.
    EXPECT_EQ(ask(MB_OK, Qt::Key_Escape), static_cast<int>(IDOK));
    EXPECT_EQ(ask(MB_YESNO, Qt::Key_Escape), static_cast<int>(IDNO));
    QTimer::singleShot(100, [] { PressKey(Qt::Key_Y); });
    // With MB_NEEDSANSWER Escape counts for nothing: the box stays until the timer set above
    // presses Y.
    EXPECT_EQ(ask(MB_YESNO | MB_NEEDSANSWER, Qt::Key_Escape), static_cast<int>(IDYES));
}

TEST_F(ModalDialogTest, OnlyNoticesAreClosedWithoutTheUser) {
    std::vector<CString> closed;
    QTimer closing;
    QObject::connect(&closing, &QTimer::timeout, [&] {
        // Without a notice to close there is no text, so the list holds just what was really
        // closed.
        if (const std::optional<CString> text = CloseWaitingNotice()) closed.push_back(*text);
    });
    closing.start(5);
    EXPECT_EQ(AfxMessageBox("The camera has gone.", MB_ICONWARNING), static_cast<int>(IDOK));
    // The question stays open through many ticks of the closing timer until this key answers it.
    // Had it been closed, its text would be in the list.
    QTimer::singleShot(100, [] { PressKey(Qt::Key_N); });
    EXPECT_EQ(AfxMessageBox("Delete the files?", MB_YESNO), static_cast<int>(IDNO));
    EXPECT_THAT(closed, testing::ElementsAre("The camera has gone."));
}

TEST_F(ModalDialogTest, AHeldReturnAnswersOneQuestionOnly) {
    const auto press = [](bool isRepetition) {
        QKeyEvent event(QEvent::KeyPress, Qt::Key_Return, Qt::NoModifier, "\r", isRepetition);
        QApplication::sendEvent(QApplication::focusWidget(), &event);
    };
    QTimer::singleShot(0, [&] { press(false); });
    EXPECT_EQ(AfxMessageBox("Test the disk?", MB_OKCANCEL), static_cast<int>(IDOK));
    // A repeated Return comes from a key still held since the last question and must not answer
    // this one. The box then waits until the Escape timer cancels it; IDOK would mean that the
    // repetition was taken.
    QTimer::singleShot(0, [&] { press(true); });
    QTimer escape;
    QObject::connect(&escape, &QTimer::timeout, [] { PressKey(Qt::Key_Escape); });
    escape.start(100);
    EXPECT_EQ(AfxMessageBox("Delete the files?", MB_OKCANCEL), static_cast<int>(IDCANCEL));
}

TEST_F(ModalDialogTest, WorkersWaitForTheAnswerToTheirQuestion) {
    // Zero stands for no answer yet, which works because IDOK and IDCANCEL are not zero.
    std::atomic<int> answer = 0;
    std::thread worker([&] { answer = AfxMessageBox("Go on?", MB_OKCANCEL); });
    // The main thread has to run for the question to show.
    QTimer answering;
    QObject::connect(&answering, &QTimer::timeout, [&] {
        // Until the box has come up, the owner is the active window, and the key must not go
        // there.
        if (CWnd::GetActiveWindow() != &m_owner && QApplication::focusWidget()) PressKey(Qt::Key_Escape);
    });
    answering.start(5);
    // Joining the worker at once would deadlock: it waits for an answer that needs this thread to
    // process events.
    while (answer == 0)
        MessageQueue::Get().ProcessEvents(true);
    worker.join();
    EXPECT_EQ(answer, static_cast<int>(IDCANCEL));
}

// ---- Spin buttons

class SpinDialog : public CDialog {
public:
    // A result other than zero refuses the step. The data is read as NMUPDOWN whatever the
    // notification, so this class suits only dialogs in which spin buttons alone send any.
    bool OnNotify(WPARAM, LPARAM lParam, LRESULT* result) override {
        const auto* change = FromParameter<NMUPDOWN>(lParam);
        m_deltas.push_back(change->iDelta);
        *result = m_refuses;
        return true;
    }
    std::vector<int> m_deltas;
    bool m_refuses = false;
};

TEST(SpinButton, StepsTheNumberOfItsBuddy) {
    AddScript();
    SpinDialog dialog;
    ASSERT_TRUE(dialog.Create(61003));
    dialog.ShowWindow(SW_SHOW);
    // UDS_AUTOBUDDY ties the spin button to the control before it in the template, edit 10, and
    // UDS_SETBUDDYINT makes it write its number there.
    auto& spin = dynamic_cast<CSpinButtonCtrl&>(*dialog.GetDlgItem(11));
    spin.SetRange(1, 10);
    dialog.SetDlgItemText(10, "9");
    QWidget* widget = NativeWindow::WidgetOf(&spin);
    // The button is about 21 pixels high, so y = 3 lies on its upper arrow.
    const auto clickUp = [&] { QTest::mouseClick(widget, Qt::LeftButton, {}, QPoint(5, 3)); };
    clickUp();
    EXPECT_EQ(dialog.GetDlgItemText(10), "10");
    // At the upper end of the range the number stays, but the dialog is still notified with the
    // wished step of 1.
    clickUp();
    EXPECT_EQ(dialog.GetDlgItemText(10), "10");
    dialog.GetDlgItem(10)->SetFocus();
    // Thanks to UDS_ARROWKEYS the keys work in the edit as well.
    PressKey(Qt::Key_Down);
    EXPECT_EQ(spin.GetPos(), 9);
    dialog.m_refuses = true;
    clickUp();
    EXPECT_EQ(dialog.GetDlgItemText(10), "9");
    EXPECT_THAT(dialog.m_deltas, ElementsAre(1, 1, -1, 1));
}

// ---- Property sheets

class Page : public CPropertyPage {
public:
    Page(UINT templateId, UINT edit) : CPropertyPage(templateId), m_edit(edit) {}
    void DoDataExchange(CDataExchange* exchange) override { DDX_Text(exchange, m_edit, m_text); }
    // The base comes first because it moves the text from the edit to m_text; only then can the
    // comparison see what was typed. False keeps the sheet on this page.
    bool OnKillActive() override { return CPropertyPage::OnKillActive() && m_text != "wrong"; }
    bool OnApply() override {
        ++m_applied;
        return true;
    }
    CString m_text;
    int m_applied = 0;

private:
    UINT m_edit;
};

class SheetTest : public ModalDialogTest {
protected:
    void SetUp() override {
        ModalDialogTest::SetUp();
        m_sheet.AddPage(&m_first);
        m_sheet.AddPage(&m_second);
    }
    // The sheet holds pointers to the pages. They are declared before it and so are destroyed
    // after it.
    Page m_first{61001, 10};
    Page m_second{61002, 11};
    CPropertySheet m_sheet{"Preferences"};
};

TEST_F(SheetTest, MakesPagesWhenTheyAreShownAndTakesTheirData) {
    QTimer::singleShot(0, [&] {
        // A page gets its window when it is first shown, so the second has none yet.
        EXPECT_FALSE(m_second.m_hWnd);
        m_first.SetDlgItemText(10, "wrong");
        // The first page refuses to be left, and the tab has to stay on it too.
        EXPECT_FALSE(m_sheet.SetActivePage(1));
        EXPECT_EQ(m_sheet.GetTabControl()->GetCurSel(), 0);
        m_first.SetDlgItemText(10, "right");
        EXPECT_TRUE(m_sheet.SetActivePage(1));
        EXPECT_TRUE(m_second.IsWindowVisible() && !m_first.IsWindowVisible());
        m_second.SetDlgItemText(11, "other");
        m_second.GetDlgItem(11)->SetFocus();
        // Return inside a page reaches the OK button of the sheet.
        PressKey(Qt::Key_Return);
    });
    EXPECT_EQ(m_sheet.DoModal(), static_cast<int>(IDOK));
    EXPECT_EQ(m_first.m_text, "right");
    EXPECT_EQ(m_second.m_text, "other");
    // Both pages have been shown, and OK applies each of them once.
    EXPECT_EQ(m_first.m_applied + m_second.m_applied, 2);
}

TEST_F(SheetTest, ControlTabTurnsThePages) {
    QTimer::singleShot(0, [&] {
        m_first.GetDlgItem(10)->SetFocus();
        PressKey(Qt::Key_Tab, Qt::ControlModifier);
        EXPECT_EQ(m_sheet.GetActivePage(), &m_second);
        // There are two pages, so going on from the second wraps around to the first, and Page Up
        // from the first wraps back.
        PressKey(Qt::Key_Tab, Qt::ControlModifier);
        EXPECT_EQ(m_sheet.GetActivePage(), &m_first);
        PressKey(Qt::Key_PageUp, Qt::ControlModifier);
        EXPECT_EQ(m_sheet.GetActivePage(), &m_second);
        PressKey(Qt::Key_Escape);
    });
    EXPECT_EQ(m_sheet.DoModal(), static_cast<int>(IDCANCEL));
}

TEST_F(SheetTest, StandsInsideAnotherWindowWithoutButtons) {
    // As a child window the sheet is a part of its parent: it has no buttons, shows its first page
    // at once, and Create returns without waiting for an end.
    ASSERT_TRUE(m_sheet.Create(&m_owner, WS_CHILD | WS_VISIBLE));
    EXPECT_EQ(m_sheet.GetParent(), &m_owner);
    EXPECT_FALSE(m_sheet.GetDlgItem(IDOK));
    EXPECT_TRUE(m_first.IsWindowVisible());
    m_sheet.DestroyWindow();
}

// ---- Edits

TEST(Edit, CountsBytesOfItsText) {
    StartWindowSystem();
    CWnd parent;
    ASSERT_TRUE(parent.CreateEx(0, "Dialog", "", WS_POPUP, CRect(0, 0, 100, 100), nullptr));
    CEdit edit;
    ASSERT_TRUE(edit.Create(WS_CHILD | ES_MULTILINE, CRect(0, 0, 90, 90), &parent, 1));
    edit.SetWindowText("\xC3\xA9t\xC3\xA9\r\nend");
    // Lengths and positions count bytes of UTF-8: 2 + 1 + 2 for the accented word, 2 for the line
    // break and 3 for "end" make 10.
    EXPECT_EQ(edit.GetWindowTextLength(), 10);
    // Bytes 2 to 5 are the "t" and the second accented letter, three bytes but two characters. The
    // "X" replaces both, which leaves the caret at 2 + 1 = 3.
    edit.SetSel(2, 5);
    edit.ReplaceSel("X");
    EXPECT_EQ(edit.GetWindowText(), "\xC3\xA9X\r\nend");
    int start = 0;
    int end = 0;
    edit.GetSel(start, end);
    EXPECT_EQ(start, 3);
    edit.SetSel(edit.GetWindowTextLength(), -1);
    edit.ReplaceSel("\r\nlast");
    EXPECT_EQ(edit.GetLine(2), "last");
}

}  // namespace
