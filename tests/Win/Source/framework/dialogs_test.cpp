/*
 * Checks question dialogs, the disabling of the main windows during modal work, and a few combo
 * box and menu helpers. Watched runs a real dialog and calls a function once it is up.
 * MainWindowsTest creates a frame with a child form and registers both as the application's main
 * windows, so that the tests can see when they are enabled. Much of the state is shared by the
 * whole program, namely the source of the main windows, the quitting flag and open modal dialogs,
 * so the fixture has to put back what it changes.
 */
#include <gmock/gmock.h>

#include <QApplication>
#include <QTest>
#include <QTimer>
#include <functional>
#include <stdexcept>

#include "Win/Cross/Source/diagnostics/debug_options.h"
#include "Win/Cross/Source/windows/dlg_info.h"
#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Source/framework/application_state.h"
#include "Win/Source/framework/dialogs/question_dialogs.h"
#include "Win/Source/framework/preserve.h"
#include "Win/Source/framework/windows/menu_functions.h"
#include "platform/window/controls/edit.h"
#include "platform/window/native/native_window.h"
#include "platform/window/user_beside_work.h"

namespace {

// Runs a question and does something with it as soon as it is on the screen.
template <class Question>
class Watched : public Question {
public:
    template <typename... Arguments>
    explicit Watched(std::function<void(Watched&)> look, const Arguments&... arguments)
        : Question(arguments...), m_look(std::move(look)) {}

    // Converts to client coordinates, so that places can be compared with each other and with
    // GetClientRect.
    CRect PlaceOf(UINT id) {
        CRect place = this->GetDlgItem(id)->GetWindowRect();
        this->ScreenToClient(&place);
        return place;
    }

private:
    bool OnInitDialog() override {
        const bool result = Question::OnInitDialog();
        // Posted, not sent: the message is handled after OnInitDialog has returned and the dialog
        // is running. Calling m_look directly would look at a dialog that isn't finished yet.
        this->PostMessage(WM_APP);
        return result;
    }
    LRESULT WindowProc(UINT message, WPARAM wParam, LPARAM lParam) override {
        // The function has to close the dialog itself, or DoModal would not return.
        if (message == WM_APP) m_look(*this);
        return Question::WindowProc(message, wParam, lParam);
    }

    std::function<void(Watched&)> m_look;
};

TEST(QuestionDialogs, GrowWithTheirMessage) {
    const struct {
        const char* message;
        // A line is taken as 13 pixels, so five lines need at least 65. An empty message still
        // takes up one line.
        int leastLines;
    } cases[] = {{"short", 1}, {"one\ntwo\nthree\nfour\nfive", 5}, {"", 1}};
    for (const auto& testCase : cases) {
        Watched<COKCancel> question(
            [&testCase](Watched<COKCancel>& dialog) {
                const CRect message = dialog.PlaceOf(1141);
                EXPECT_GE(message.Height(), 13 * testCase.leastLines);
                EXPECT_LE(message.bottom, dialog.PlaceOf(IDOK).top);
                EXPECT_LT(dialog.PlaceOf(IDOK).right, dialog.PlaceOf(IDCANCEL).left);
                EXPECT_LT(dialog.PlaceOf(IDCANCEL).bottom, dialog.GetClientRect().bottom);
                EXPECT_EQ(dialog.GetWindowText(), "Caption");
                EXPECT_EQ(dialog.GetDlgItemText(IDOK), "Go on");
                EXPECT_EQ(dialog.GetDlgItemText(IDCANCEL), "Cancel");
                dynamic_cast<CButton&>(*dialog.GetDlgItem(IDOK)).Click();
            },
            CString(testCase.message));
        // Set before DoModal, because the dialog is filled in while it is being created.
        question.m_caption = "Caption";
        question.m_okText = "Go on";
        EXPECT_EQ(question.DoModal(), static_cast<int>(IDOK));
    }
}

TEST(QuestionDialogs, OfferTheirOwnButtons) {
    Watched<COK> notice(
        [](Watched<COK>& dialog) {
            EXPECT_FALSE(dialog.GetDlgItem(IDCANCEL)->IsWindowVisible());
            // The cancel button is hidden, and OK takes over its place.
            EXPECT_EQ(dialog.PlaceOf(IDOK), dialog.PlaceOf(IDCANCEL));
            dialog.OnOK();
        },
        CString("text"));
    EXPECT_EQ(notice.DoModal(), static_cast<int>(IDOK));

    Watched<CGenericLabelDialog> choice(
        [](Watched<CGenericLabelDialog>& dialog) {
            EXPECT_EQ(dialog.GetDlgItemText(IDOK), "Keep");
            EXPECT_EQ(dialog.GetDlgItemText(IDCANCEL), "Replace");
            dialog.OnCancel();
        },
        CString("text"), CString("Keep"), CString("Replace"));
    // The labels don't change the results: "Replace" sits on the cancel button and so returns
    // IDCANCEL.
    EXPECT_EQ(choice.DoModal(), static_cast<int>(IDCANCEL));
}

// The C++ objects last as long as the program, while the fixture creates and destroys their
// windows around each test.
CWnd mainFrame;
CWnd previewForm;

class MainWindowsTest : public testing::Test {
protected:
    MainWindowsTest() {
        mainFrame.CreateEx(0, "", "main", WS_POPUP | WS_VISIBLE, CRect(0, 0, 300, 200), nullptr);
        previewForm.CreateEx(0, "", "form", WS_CHILD | WS_VISIBLE, CRect(0, 0, 100, 100), &mainFrame);
        SetMainWindowsSource(
            [] { return MainWindows{.previewForm = &previewForm, .mainFrame = &mainFrame}; });
    }
    ~MainWindowsTest() override {
        SetMainWindowsSource(nullptr);
        // One test sets the flag, and the ones after it would find the main windows left alone.
        SetAppQuitting(false);
        // Takes previewForm along, which is its child.
        mainFrame.DestroyWindow();
    }
};

// Has just what DoModalWithAppDisabled needs, so a test can run its checks at the point where a
// dialog would be open.
struct FakeDialog {
    std::function<int()> DoModal;
};

TEST_F(MainWindowsTest, ComeBackWithTheOutermostDialog) {
    FakeDialog inner{[]() -> int { throw std::runtime_error("inside"); }};
    FakeDialog outer{[&inner] {
        EXPECT_FALSE(mainFrame.IsWindowEnabled());
        // An exception inside a dialog ends in -1 and doesn't reach the caller. The frame stays
        // disabled, because the outer dialog is still open.
        EXPECT_EQ(DoModalWithAppDisabled(&inner), -1);
        EXPECT_FALSE(mainFrame.IsWindowEnabled());
        // Enabling has no effect while a dialog is open; the frame comes back when the outermost
        // one ends.
        EnableApplicationWindows(true);
        EXPECT_FALSE(mainFrame.IsWindowEnabled());
        return 5;
    }};
    EXPECT_EQ(DoModalWithAppDisabled(&outer), 5);
    EXPECT_TRUE(mainFrame.IsWindowEnabled() && previewForm.IsWindowEnabled());
    // The type has to be written out, since it can't be deduced from nullptr.
    EXPECT_EQ(DoModalWithAppDisabled<FakeDialog>(nullptr), -1);

    // Windows that were disabled before a dialog must still be disabled after it. It takes the
    // matching call with true to bring them back.
    EnableApplicationWindows(false);
    FakeDialog question{[] { return 1; }};
    DoModalWithAppDisabled(&question);
    EXPECT_FALSE(mainFrame.IsWindowEnabled());
    EnableApplicationWindows(true);
    EXPECT_TRUE(mainFrame.IsWindowEnabled());
}

TEST_F(MainWindowsTest, WaitForALongOperation) {
    CDlgInfo progress(&mainFrame);
    ASSERT_TRUE(progress.Create());
    EXPECT_FALSE(progress.IsWindowVisible());
    progress.Show(true, true);
    EXPECT_TRUE(progress.IsWindowVisible() && progress.IsWindowEnabled());
    EXPECT_TRUE(progress.GetDlgItem(1127)->IsWindowVisible());
    EXPECT_FALSE(mainFrame.IsWindowEnabled() || progress.IsStopRequested());
    progress.SetHeadingText("Scanning");
    progress.SetDetailText("line 5");
    EXPECT_EQ(progress.GetDlgItemText(1068), "Scanning");
    EXPECT_EQ(progress.GetDlgItemText(1069), "line 5");

    // Stopping clears the preview and final scan flags but leaves the capture flag alone. The
    // frame is usable again at once, while the progress window is still open.
    GetDebugOptions()->loopFlags = kLoopCapture | kLoopPreview | kLoopFinalScan;
    dynamic_cast<CButton&>(*progress.GetDlgItem(IDCANCEL)).Click();
    EXPECT_TRUE(progress.IsStopRequested() && mainFrame.IsWindowEnabled());
    EXPECT_EQ(GetDebugOptions()->loopFlags, kLoopCapture);

    // Hiding also withdraws the request to stop, so the next operation doesn't start out as
    // stopped.
    progress.Show(false, false);
    EXPECT_TRUE(mainFrame.IsWindowEnabled());
    EXPECT_FALSE(progress.IsWindowEnabled() || progress.IsStopRequested());
    EXPECT_FALSE(progress.GetDlgItem(IDCANCEL)->IsWindowVisible());

    progress.Show(true, true);
    // Destroying the window while it is shown has to release the frame too, without a call to
    // Show(false, ...).
    progress.DestroyWindow();
    EXPECT_TRUE(mainFrame.IsWindowEnabled());
}

TEST_F(MainWindowsTest, KeepATextWholeWhoseBeginningAProgressWindowGot) {
    CEdit width;
    width.Create(WS_CHILD | WS_VISIBLE, CRect(0, 0, 80, 20), &previewForm, 7);
    CDlgInfo progress(&mainFrame);
    ASSERT_TRUE(progress.Create());
    // Types a number whose first key arrives while the progress window is up or, if isLate, just
    // after it has gone; the rest goes to whatever then has the focus. The click beforehand clears
    // what an earlier call left behind, and (90, 90) is on the form, clear of the 80 x 20 field.
    const auto type = [&](Qt::Key first, const CWnd& receiver, bool isLate = false) {
        const auto press = [&] { QTest::keyClick(NativeWindow::WidgetOf(&receiver), first); };
        // Who clicks begins anew.
        QTest::mouseClick(NativeWindow::WidgetOf(&previewForm), Qt::LeftButton, {}, {90, 90});
        width.SetWindowText("");
        width.SetFocus();
        progress.Show(true, true);
        if (!isLate) press();
        progress.Hide();
        if (isLate) press();
        QTest::keyClicks(QApplication::focusWidget(), "8.5");
        return width.GetWindowText();
    };
    // Had the 2 been lost and the rest kept, the field would read 8.5 instead of 28.5. So the
    // remainder of a broken entry is dropped as well.
    EXPECT_EQ(type(Qt::Key_2, progress), "");
    // The desktop may be slow to give the keyboard to the window, and to take it back.
    EXPECT_EQ(type(Qt::Key_2, width), "");
    EXPECT_EQ(type(Qt::Key_2, progress, true), "");
    // Escape isn't text, so nothing is missing from the number and it is accepted.
    EXPECT_EQ(type(Qt::Key_Escape, progress), "8.5");
    // One that always takes text loses none of it.
    LetUserTypeAlways(width);
    // The casts give both pointers one type, which the list needs.
    for (const CWnd* receiver : {static_cast<const CWnd*>(&progress), static_cast<const CWnd*>(&width)})
        for (const bool isLate : {false, true})
            EXPECT_EQ(type(Qt::Key_2, *receiver, isLate), "28.5");
}

TEST_F(MainWindowsTest, GetLettersInTheirOrderThoughTheFirstHasWaited) {
    CEdit name;
    name.Create(WS_CHILD | WS_VISIBLE, CRect(0, 0, 80, 20), &previewForm, 7);
    name.SetFocus();
    // Remembered now, because the keys below must reach this widget whichever window has the focus
    // later.
    QWidget* const field = QApplication::focusWidget();
    CWnd other;
    other.CreateEx(0, "", "other", WS_POPUP | WS_VISIBLE, CRect(0, 0, 30, 20), nullptr);
    // Runs once ServeWindow handles events, so the key arrives while only the other window is
    // being served.
    QTimer::singleShot(0, [&] { QTest::keyClick(field, Qt::Key_P); });
    ServeWindow(&other);
    // The p is held back, not lost. It has to be delivered before the next letters, or the name
    // would read "acep".
    EXPECT_EQ(name.GetWindowText(), "");
    QTest::keyClicks(field, "ace");
    EXPECT_EQ(name.GetWindowText(), "pace");
}

TEST_F(MainWindowsTest, StayDisabledUnderAMessageWhenAnOperationEnds) {
    CDlgInfo progress(&mainFrame);
    ASSERT_TRUE(progress.Create());
    progress.Show(true, true);
    Watched<COK> message(
        [&progress](Watched<COK>& dialog) {
            // The operation ends underneath an open message. The frame has to wait for the message
            // to close, or the user could work in it behind a modal dialog.
            progress.Show(false, false);
            EXPECT_FALSE(mainFrame.IsWindowEnabled());
            EXPECT_TRUE(IsModalDialogOpen());
            dialog.OnOK();
        },
        CString("text"));
    message.DoModal();
    EXPECT_TRUE(mainFrame.IsWindowEnabled());
    EXPECT_FALSE(IsModalDialogOpen());
}

TEST_F(MainWindowsTest, AreLeftAloneAtTheEndOfTheProgram) {
    CDlgInfo progress(&mainFrame);
    ASSERT_TRUE(progress.Create());
    // Once the program is quitting, the progress window no longer disables the frame and reports a
    // stop from the start, so that a long operation can end.
    SetAppQuitting();
    progress.Show(true, true);
    EXPECT_TRUE(mainFrame.IsWindowEnabled() && progress.IsStopRequested());
}

TEST(PreserveComboItem, SelectsThePlaceAgain) {
    CWnd parent;
    parent.CreateEx(0, "", "", WS_POPUP, CRect(0, 0, 100, 100), nullptr);
    CComboBox comboBox;
    comboBox.Create(WS_CHILD | CBS_DROPDOWNLIST, CRect(0, 0, 50, 100), &parent, 1);
    const auto fill = [&comboBox](int count) {
        comboBox.ResetContent();
        // The items share one text, so the selection can be restored by position alone.
        for (int i = 0; i < count; ++i)
            comboBox.AddString("item");
    };
    const struct {
        // A position that still exists is selected again. One past the end, 5 of 3, falls back to
        // the first item, as does no selection at all; an empty list stays without one.
        int before, selected, after, expected;
    } cases[] = {{6, 5, 8, 5}, {6, 5, 3, 0}, {6, -1, 6, 0}, {6, 5, 0, -1}};
    for (const auto& testCase : cases) {
        fill(testCase.before);
        comboBox.SetCurSel(testCase.selected);
        {
            // Notes the selection here and restores it at the end of the block, so the refill has
            // to happen inside.
            const CPreserveComboItem preserved(&comboBox);
            fill(testCase.after);
        }
        EXPECT_EQ(comboBox.GetCurSel(), testCase.expected);
    }
    // A null combo box is allowed, both when the object is made and when it goes.
    const CPreserveComboItem nothing(nullptr);
}

TEST(MenuFunctions, RemoveItems) {
    CMenu menu;
    // A null menu and one without a handle both count as empty.
    EXPECT_EQ(MenuGetItemCount(nullptr) + MenuGetItemCount(&menu), 0);
    EXPECT_FALSE(MenuAppendItemAndRedraw(&menu, MF_STRING, 1, "a"));
    menu.CreateMenu();
    for (int id = 1; id <= 6; ++id)
        EXPECT_TRUE(MenuAppendItemAndRedraw(&menu, MF_STRING, id, "item"));
    // The last position is given before the first, both included. From 5 to 2 is an empty range,
    // so all six items stay. The next call removes positions 2 and 3, that is ids 3 and 4, which
    // brings id 5 to position 2.
    EXPECT_EQ(MenuRemoveItemRange(&menu, 2, 5), 6);
    EXPECT_EQ(MenuRemoveItemRange(&menu, 3, 2), 4);
    EXPECT_EQ(menu.GetMenuItemID(2), 5);
    // A position past the end changes nothing; the return value is the number of items left.
    EXPECT_EQ(MenuRemoveItemAt(&menu, 9), 4);
    EXPECT_EQ(MenuRemoveItemAt(&menu, 0), 3);
    // -1 leaves an end of the range open, so this empties the menu.
    EXPECT_EQ(MenuRemoveItemRange(&menu, -1, -1), 0);
}

TEST_F(MainWindowsTest, HoldTheirCommandsInPopups) {
    CMenu bar;
    bar.LoadMenu(111);
    mainFrame.SetMenu(&bar);
    const std::int32_t command = bar.GetSubMenu(1)->GetMenuItemID(0);
    EXPECT_EQ(FindTopPopupOfCommand(&mainFrame, command), bar.GetSubMenu(1));
    EXPECT_EQ(FindTopPopupOfCommand(&mainFrame, 1), nullptr);
    CMenu* holder = nullptr;
    // Returns the position within the popup that holds the command and sets holder to that popup.
    EXPECT_EQ(MenuFindCommandRecursive(&bar, holder, command), 0);
    EXPECT_EQ(holder, bar.GetSubMenu(1));
    EXPECT_EQ(MenuFindCommandRecursive(&bar, holder, 1), -1);
    // bar goes out of scope before the fixture destroys mainFrame, which must not keep a menu that
    // is gone.
    mainFrame.SetMenu(nullptr);
}

}  // namespace
