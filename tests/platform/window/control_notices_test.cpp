// What each kind of control tells its parent: about what the user does, and about what the program does.
#include <gmock/gmock.h>

#include <QAbstractItemView>
#include <QApplication>
#include <QComboBox>
#include <QHelpEvent>
#include <QListWidget>
#include <QPointer>
#include <QScrollBar>
#include <QTabBar>
#include <QTest>
#include <QToolTip>
#include <QTreeWidget>

#include "platform/window/application.h"
#include "platform/window/controls/button.h"
#include "platform/window/controls/combo_box.h"
#include "platform/window/controls/edit.h"
#include "platform/window/controls/list_box.h"
#include "platform/window/controls/list_control.h"
#include "platform/window/controls/notifications.h"
#include "platform/window/controls/progress_bar.h"
#include "platform/window/controls/scroll_bar.h"
#include "platform/window/controls/spin_button.h"
#include "platform/window/controls/tab_control.h"
#include "platform/window/native/native_window.h"
#include "tests/support/test_clock.h"

namespace {

// Writes down what its one control reports.
class Parent : public CWnd {
public:
    // Destroys the window while this is still a Parent. Messages that arrive meanwhile reach the
    // WindowProc below and find m_notices alive, which would no longer hold in the destructor of
    // the base class.
    ~Parent() override { DestroyWindow(); }

    // Turns three ways of reporting into one list of numbers in order of arrival: the high word of
    // WM_COMMAND, the code in the header of WM_NOTIFY, and the low word of a scroll message. Each
    // message still goes on to CWnd, so recording does not change how it is handled.
    LRESULT WindowProc(UINT message, WPARAM wParam, LPARAM lParam) override {
        // Focus notices depend on which window happens to be active and not on what a case does,
        // so they are left out. The message is tested first because only for WM_COMMAND is the
        // high word a notice code.
        const bool isFocusNews = message == WM_COMMAND && IsFocusCode(HIWORD(wParam));
        if (message == WM_COMMAND && !isFocusNews) {
            m_notices.push_back(static_cast<int>(HIWORD(wParam)));
        } else if (message == WM_NOTIFY) {
            m_notices.push_back(static_cast<int>(FromParameter<NMHDR>(lParam)->code));
        } else if (message == WM_HSCROLL || message == WM_VSCROLL) {
            // Scroll codes start at 0 and would collide with others: SB_LINEDOWN and LBN_SELCHANGE
            // are both 1. With the offset the former is written down as 1001.
            m_notices.push_back(1000 + LOWORD(wParam));
        }
        return CWnd::WindowProc(message, wParam, lParam);
    }

    std::vector<int> m_notices;

private:
    // The class has to be asked because the same number means different things: 5 is LBN_KILLFOCUS
    // from a list box but CBN_EDITCHANGE from a combo box, and the latter must be recorded. Relies
    // on the control having the id 1.
    bool IsFocusCode(UINT code) const {
        const CString kind = GetDlgItem(1)->GetWindowClass();
        if (kind == "Edit" || kind == "RichEdit") return code == EN_SETFOCUS || code == EN_KILLFOCUS;
        if (kind == "ComboBox") return code == CBN_SETFOCUS || code == CBN_KILLFOCUS;
        return kind == "ListBox" && (code == LBN_SETFOCUS || code == LBN_KILLFOCUS);
    }
};

// Uses the same offset as Parent::WindowProc, and the two must change together.
constexpr int Scroll(UINT code) {
    return 1000 + static_cast<int>(code);
}
// Codes of WM_NOTIFY are negative numbers kept in an unsigned type. The cast gives the same int
// that Parent records, for example -2 for NM_CLICK, and avoids a narrowing error inside the braces
// of a vector.
constexpr int Code(UINT code) {
    return static_cast<int>(code);
}

// One kind of control with what is done to it and the exact notices expected, in order. Each case
// runs twice, once for the user's part and once for the program's, with a new control each time.
struct Case {
    // Becomes part of the test's name, so it must be unique and consist of letters, digits and
    // underscores.
    const char* name;
    const char* windowClass;
    std::uint32_t style;
    // Runs before recording starts, so its own notices do not count. May be null, like the two
    // actions below.
    std::function<void(CWnd&)> prepare;
    // Gets the Qt widget, because real input arrives there, while byProgram goes through the
    // window class as the application's code does.
    std::function<void(QWidget&)> byUser;
    std::vector<int> userNotices;
    std::function<void(CWnd&)> byProgram;
    std::vector<int> programNotices;
};

// Found by googletest through the type of its argument. Without it a failure would print the case
// as raw bytes.
void PrintTo(const Case& testCase, std::ostream* stream) {
    *stream << testCase.name;
}

template <class Control>
std::function<void(CWnd&)> With(void (*action)(Control&)) {
    // Lets a case name the control class it needs while the table stores plain functions on CWnd.
    // Takes a function pointer, so only lambdas without captures fit. The cast throws if the
    // control made for windowClass is of another type.
    return [action](CWnd& control) { action(dynamic_cast<Control&>(control)); };
}

void Click(QWidget& widget) {
    QTest::mouseClick(&widget, Qt::LeftButton);
}

// Generic because combo boxes and list boxes are filled by the same call. With<CComboBox> or
// With<CListBox> picks the instance that fits.
const auto addRows = [](auto& list) {
    for (const char* text : {"one", "two", "three"})
        list.AddString(text);
};

// Built on the first call and kept. What the program does is mostly expected to be silent, but
// setting the text of an edit field reports EN_CHANGE, even if the text stays the same, and
// ShowDropDown reports both opening and closing. A RichEdit says nothing even when typed into.
const std::vector<Case>& GetCases() {
    static const std::vector<Case> cases = {
        {"PushButton",
         "Button",
         BS_PUSHBUTTON,
         nullptr,
         Click,
         {Code(BN_CLICKED)},
         With<CButton>([](CButton& button) { button.SetState(true); }),
         {}},
        {"CheckBox",
         "Button",
         BS_AUTOCHECKBOX,
         nullptr,
         Click,
         {Code(BN_CLICKED)},
         With<CButton>([](CButton& button) { button.SetCheck(1); }),
         {}},
        {"CheckBoxByKey",
         "Button",
         BS_AUTOCHECKBOX,
         nullptr,
         [](QWidget& widget) { QTest::keyClick(&widget, Qt::Key_Space); },
         {Code(BN_CLICKED)},
         nullptr,
         {}},
        {"OwnerDrawnButton", "Button", BS_OWNERDRAW, nullptr, Click, {Code(BN_CLICKED)}, nullptr, {}},
        {"Edit",
         "Edit",
         0,
         nullptr,
         [](QWidget& widget) { QTest::keyClicks(&widget, "ab"); },
         {Code(EN_CHANGE), Code(EN_CHANGE)},
         [](CWnd& edit) { edit.SetWindowText("text"); },
         {Code(EN_CHANGE)}},
        {"EditWithSameText",
         "Edit",
         0,
         [](CWnd& edit) { edit.SetWindowText("text"); },
         nullptr,
         {},
         [](CWnd& edit) { edit.SetWindowText("text"); },
         {Code(EN_CHANGE)}},
        {"EditOfLines",
         "Edit",
         ES_MULTILINE,
         nullptr,
         [](QWidget& widget) { QTest::keyClicks(&widget, "a"); },
         {Code(EN_CHANGE)},
         [](CWnd& edit) { edit.SetWindowText("text"); },
         {Code(EN_CHANGE)}},
        {"RichEdit",
         "RichEdit",
         ES_MULTILINE,
         nullptr,
         [](QWidget& widget) { QTest::keyClicks(&widget, "a"); },
         {},
         nullptr,
         {}},
        {"DropDownList",
         "ComboBox",
         CBS_DROPDOWNLIST,
         With<CComboBox>([](CComboBox& list) { addRows(list), list.SetCurSel(0); }),
         [](QWidget& widget) { QTest::keyClick(&widget, Qt::Key_Down); },
         {Code(CBN_SELENDOK), Code(CBN_SELCHANGE)},
         With<CComboBox>(
             [](CComboBox& list) { list.SetCurSel(2), list.DeleteString(0), list.ResetContent(); }),
         {}},
        {"DropDownListOpened",
         "ComboBox",
         CBS_DROPDOWNLIST,
         With<CComboBox>([](CComboBox& list) { addRows(list), list.SetCurSel(0); }),
         [](QWidget& widget) {
             auto& list = static_cast<QComboBox&>(widget);
             list.showPopup();
             // The keys go to the list that has opened and not to the box. Moving from row 0 to
             // row 1 reports nothing yet. Only Return takes the row, and then CBN_CLOSEUP comes
             // between CBN_SELENDOK and CBN_SELCHANGE.
             QTest::keyClick(list.view(), Qt::Key_Down);
             QTest::keyClick(list.view(), Qt::Key_Return);
         },
         {Code(CBN_DROPDOWN), Code(CBN_SELENDOK), Code(CBN_CLOSEUP), Code(CBN_SELCHANGE)},
         With<CComboBox>([](CComboBox& list) { list.ShowDropDown(), list.ShowDropDown(false); }),
         {Code(CBN_DROPDOWN), Code(CBN_CLOSEUP)}},
        // One that a barcode reader reads begins none.
        {"NameReadIntoAnOpenDropDownList",
         "ComboBox",
         CBS_DROPDOWNLIST,
         With<CComboBox>([](CComboBox& list) { addRows(list), list.SetCurSel(0); }),
         [](QWidget& widget) {
             auto& list = static_cast<QComboBox&>(widget);
             list.showPopup();
             const TestClock clock;
             // Both would otherwise find a row by its first letters: "tw" fits "two", the row with
             // index 2. Return must not take it either, so index 0 stays chosen and the list stays
             // open, which is why CBN_DROPDOWN is the only notice expected.
             for (const char* text : {"Theo Vogt", "tw"}) {
                 QTest::keyClicks(list.view(), text);
                 QTest::keyClick(list.view(), Qt::Key_Return);
                 EXPECT_EQ(list.currentIndex(), 0) << text;
             }
         },
         {Code(CBN_DROPDOWN)},
         nullptr,
         {}},
        {"ComboBoxTypedInto",
         "ComboBox",
         CBS_DROPDOWN,
         With<CComboBox>(addRows),
         [](QWidget& widget) { QTest::keyClicks(&widget, "x"); },
         {Code(CBN_EDITCHANGE)},
         [](CWnd& comboBox) { comboBox.SetWindowText("72"); },
         {}},
        {"ListBox",
         "ListBox",
         LBS_NOTIFY,
         With<CListBox>(addRows),
         [](QWidget& widget) {
             auto& list = static_cast<QListWidget&>(widget);
             // Item views take the mouse on their viewport, and visualItemRect is given in its
             // coordinates. Row 1 is "two".
             QTest::mouseClick(list.viewport(), Qt::LeftButton, {},
                               list.visualItemRect(list.item(1)).center());
         },
         {Code(LBN_SELCHANGE)},
         With<CListBox>([](CListBox& list) { list.SetCurSel(2), list.DeleteString(2), list.SetCurSel(-1); }),
         {}},
        {"ListBoxWithoutNotify",
         "ListBox",
         0,
         With<CListBox>(addRows),
         [](QWidget& widget) { QTest::keyClick(&widget, Qt::Key_Down); },
         {},
         nullptr,
         {}},
        {"SliderByKey",
         "msctls_trackbar32",
         0,
         nullptr,
         [](QWidget& widget) { QTest::keyClick(&widget, Qt::Key_Right); },
         {Scroll(SB_LINEDOWN), Scroll(SB_ENDSCROLL)},
         With<CSliderCtrl>([](CSliderCtrl& slider) { slider.SetRange(0, 10), slider.SetPos(5); }),
         {}},
        {"SliderDragged",
         "msctls_trackbar32",
         TBS_NOTICKS,
         nullptr,
         [](QWidget& widget) {
             // The slider stands at its lowest position, so its thumb is at the left edge and 6
             // pixels in is on it. Pressing beside the thumb would not be a drag.
             const QPoint thumb(6, widget.height() / 2);
             QTest::mousePress(&widget, Qt::LeftButton, {}, thumb);
             // The move gives SB_THUMBTRACK. Letting go gives the remaining three, of which
             // NM_RELEASEDCAPTURE comes as WM_NOTIFY and so is expected without the scroll offset.
             QTest::mouseMove(&widget, thumb + QPoint(60, 0));
             QTest::mouseRelease(&widget, Qt::LeftButton, {}, thumb + QPoint(60, 0));
         },
         {Scroll(SB_THUMBTRACK), Scroll(SB_THUMBPOSITION), Scroll(SB_ENDSCROLL), Code(NM_RELEASEDCAPTURE)},
         nullptr,
         {}},
        {"SpinButton",
         "msctls_updown32",
         0,
         nullptr,
         [](QWidget& widget) { QTest::mouseClick(&widget, Qt::LeftButton, {}, QPoint(5, 2)); },
         {Code(UDN_DELTAPOS), Scroll(SB_THUMBPOSITION), Scroll(SB_ENDSCROLL)},
         With<CSpinButtonCtrl>([](CSpinButtonCtrl& spin) { spin.SetRange(0, 9), spin.SetPos(3); }),
         {}},
        {"ProgressBar",
         "msctls_progress32",
         0,
         nullptr,
         nullptr,
         {},
         With<CProgressCtrl>([](CProgressCtrl& bar) { bar.SetPos(50), bar.StepIt(); }),
         {}},
        {"Tabs",
         "SysTabControl32",
         0,
         With<CTabCtrl>([](CTabCtrl& tabs) { tabs.InsertItem(0, "first"), tabs.InsertItem(1, "second"); }),
         [](QWidget& widget) {
             // The tab bar is a child inside the control's widget, and a click has to be sent to
             // the bar itself.
             auto& tabs = *widget.findChild<QTabBar*>();
             // The second tab is clicked because going to a tab that is already current would
             // change nothing.
             QTest::mouseClick(&tabs, Qt::LeftButton, {}, tabs.tabRect(1).center());
         },
         {Code(TCN_SELCHANGING), Code(TCN_SELCHANGE)},
         With<CTabCtrl>([](CTabCtrl& tabs) { tabs.SetCurSel(0), tabs.DeleteItem(0); }),
         {}},
        {"ListControl",
         "SysListView32",
         LVS_REPORT | LVS_SINGLESEL,
         With<CListCtrl>([](CListCtrl& list) { list.InsertColumn(0, "File"), list.InsertItem(0, "one"); }),
         [](QWidget& widget) {
             auto& list = static_cast<QTreeWidget&>(widget);
             // One click gives two notices: the row's state changes first, and then the click
             // itself is reported.
             QTest::mouseClick(list.viewport(), Qt::LeftButton, {},
                               list.visualItemRect(list.topLevelItem(0)).center());
         },
         {Code(LVN_ITEMCHANGED), Code(NM_CLICK)},
         With<CListCtrl>([](CListCtrl& list) {
             // The check boxes are switched on first so that SetCheck has an effect. None of these
             // five calls may report anything.
             list.SetExtendedStyle(LVS_EX_CHECKBOXES), list.SetCheck(0), list.SetItemText(0, 0, "two");
             // The state 0 under the mask LVIS_SELECTED takes the selection away from row 0.
             list.SetItemState(0, 0, LVIS_SELECTED), list.DeleteAllItems();
         }),
         {}},
    };
    return cases;
}

// Makes a new parent with a single control for each test, so notices cannot leak from one case
// into the next.
class ControlNotices : public testing::TestWithParam<Case> {
protected:
    // The order matters: the parent is made and shown, then the control is made in it, prepared
    // and focused, and only then does recording begin from an empty list.
    void SetUp() override {
        StartWindowSystem();
        ASSERT_TRUE(
            m_parent.CreateEx(0, "Dialog", "", WS_POPUP | WS_CAPTION, CRect(0, 0, 300, 200), nullptr));
        m_parent.ShowWindow(SW_SHOW);
        // The id 1 is the one that Parent::IsFocusCode and Widget() ask for. The place makes the
        // control 150 by 90 pixels, and the mouse positions in the cases must lie within that.
        CREATESTRUCT create{GetParam().windowClass,
                            "",
                            WS_CHILD | WS_VISIBLE | WS_TABSTOP | GetParam().style,
                            0,
                            CRect(10, 10, 160, 100),
                            &m_parent,
                            1,
                            nullptr};
        // Picks the control by its class name alone, which lets one fixture serve all the kinds in
        // the table.
        NativeWindow* control = MakeWindow(create, nullptr);
        ASSERT_TRUE(control);
        if (GetParam().prepare) GetParam().prepare(*control->Object());
        control->m_widget->setFocus();
        // Must stay last. In EditWithSameText the preparation already sends an EN_CHANGE, which
        // would otherwise be counted with the one that the test expects.
        m_parent.m_notices.clear();
    }

    // The Qt side of the control under test, for sending it input.
    QWidget& Widget() { return *NativeWindow::WidgetOf(m_parent.GetDlgItem(1)); }

    Parent m_parent;
};

// A case without a user action expects an empty list here, which also shows that nothing arrived
// after recording began.
TEST_P(ControlNotices, TellWhatTheUserDoes) {
    if (GetParam().byUser) GetParam().byUser(Widget());
    EXPECT_EQ(m_parent.m_notices, GetParam().userNotices);
}

// The comparison is exact, so the few notices that a program's own call does cause must be listed
// in the case.
TEST_P(ControlNotices, KeepToThemselvesWhatTheProgramDoes) {
    if (GetParam().byProgram) GetParam().byProgram(*m_parent.GetDlgItem(1));
    EXPECT_EQ(m_parent.m_notices, GetParam().programNotices);
}

// The generated names end in the name of the case, so a single one can be picked with a filter.
INSTANTIATE_TEST_SUITE_P(All, ControlNotices, testing::ValuesIn(GetCases()),
                         [](const auto& info) { return info.param.name; });

// A screen reader does it while the next dialog is open.
TEST(Lists, CanBeAskedForTheirRowsUntilTheirWidgetsGo) {
    StartWindowSystem();
    CWnd window;
    window.CreateEx(0, nullptr, "", WS_POPUP, CRect(0, 0, 200, 200), nullptr);
    CComboBox combo;
    // Both lists are owner-drawn: the size of a row is then a matter for the window object as well
    // as for Qt.
    combo.Create(WS_CHILD | CBS_DROPDOWNLIST | CBS_OWNERDRAWFIXED, CRect(0, 0, 100, 100), &window, 1);
    CListBox list;
    list.Create(WS_CHILD | LBS_OWNERDRAWFIXED, CRect(0, 0, 100, 100), &window, 2);
    combo.AddString("one");
    list.AddString("one");
    // A QPointer turns null when its widget is deleted, so the assertion below can tell whether
    // the widgets have outlived their windows.
    const QPointer<QComboBox> comboWidget = qobject_cast<QComboBox*>(NativeWindow::WidgetOf(&combo));
    const QPointer<QListWidget> listWidget = qobject_cast<QListWidget*>(NativeWindow::WidgetOf(&list));
    // Takes the two children along. No event loop runs between here and the questions below, which
    // is the state the widgets are to be asked in.
    window.DestroyWindow();
    ASSERT_TRUE(comboWidget && listWidget);
    // Qt answers -1 for a row that does not exist, so a positive height means that the row is
    // still there and could be measured.
    EXPECT_GT(comboWidget->view()->sizeHintForRow(0), 0);
    EXPECT_GT(listWidget->sizeHintForRow(0), 0);
}

TEST(Edit, ADoubleClickSelectsAWholeNumber) {
    Parent parent;
    parent.CreateEx(0, nullptr, "Size", WS_POPUP | WS_VISIBLE, CRect(0, 0, 200, 50), nullptr);
    CEdit edit;
    edit.Create(WS_CHILD | WS_VISIBLE, CRect(0, 0, 190, 24), &parent, 1);
    // Each pair is the text and the part to be selected. Point and comma belong to a number, so
    // "12,5" is taken whole, but the blank before "cm" ends it. "Roll" shows that ordinary words
    // still work.
    for (const auto& [text, selected] :
         {std::pair("5.64", "5.64"), {"12,5 cm", "12,5"}, {"Roll 4", "Roll"}}) {
        edit.SetWindowText(text);
        // The field is 24 high, so 12 is its middle, and 8 pixels from the left lies in the first
        // word or number.
        QTest::mouseDClick(NativeWindow::WidgetOf(&edit), Qt::LeftButton, {}, QPoint(8, 12));
        int start = 0, end = 0;
        edit.GetSel(start, end);
        // For "12,5 cm" the selection runs from 0 to 4, and substr(0, 4) gives "12,5".
        EXPECT_EQ(std::string(text).substr(start, end - start), selected);
    }
}

TEST(ListControl, ACutTextIsShownWholeWhereTheMouseRests) {
    StartWindowSystem();
    Parent parent;
    ASSERT_TRUE(parent.CreateEx(0, "", "", WS_POPUP | WS_VISIBLE, CRect(0, 0, 300, 200), nullptr, 0));
    CListCtrl list;
    ASSERT_TRUE(list.Create(WS_CHILD | WS_VISIBLE | LVS_REPORT, CRect(0, 0, 300, 200), &parent, 1));
    list.InsertColumn(0, "Short", LVCFMT_LEFT, 150);
    // 60 pixels are too few for the sentence below, while "Done" fits easily into the 150 of the
    // first column.
    list.InsertColumn(1, "Long", LVCFMT_LEFT, 60);
    list.InsertItem(0, "Done");
    list.SetItemText(0, 1, "The file <a> cannot be written");

    auto& table = dynamic_cast<QTreeWidget&>(*NativeWindow::Find(&list)->m_widget);
    // Plays the mouse resting in a column of the first row and returns the tip that is shown then,
    // or an empty text if there is none.
    const auto rest = [&](int column) {
        // The rectangle of the item gives the height of the row, and columnViewportPosition how
        // far right the column begins. The 5 pixels reach into the cell.
        const QPoint point = table.visualItemRect(table.topLevelItem(0)).topLeft() +
                             QPoint(table.columnViewportPosition(column) + 5, 5);
        QHelpEvent event(QEvent::ToolTip, point, table.viewport()->mapToGlobal(point));
        // sendEvent returns only after the event has been handled, so the tip can be read at once
        // without waiting for the usual delay.
        QApplication::sendEvent(table.viewport(), &event);
        return QToolTip::text().toStdString();
    };
    // Asked first, because the tip is shared by the whole application and one left from the other
    // column could still be showing.
    EXPECT_EQ(rest(0), "");
    // Tips can be read as rich text, where <a> would vanish as a tag. The text must therefore
    // arrive escaped, and it may have markup around it.
    EXPECT_THAT(rest(1), testing::HasSubstr("The file &lt;a&gt; cannot be written"));
}

}  // namespace
