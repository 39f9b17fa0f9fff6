/*
 * Checks how paths pass between the program, which writes them as C:\tmp, and the Qt widgets,
 * which show the host's /tmp. WithHostPaths is tried on plain strings first; then the fixture
 * makes real controls under a dialog, and its tests compare the widget's text with what the
 * control returns.
 */
#include <gmock/gmock.h>

#include <QComboBox>
#include <QLineEdit>
#include <QListWidget>
#include <QPlainTextEdit>

#include "platform/base/path.h"
#include "platform/window/controls/combo_box.h"
#include "platform/window/controls/edit.h"
#include "platform/window/controls/list_box.h"
#include "platform/window/native/native_window.h"

namespace {

TEST(ShownPaths, HaveTheHostsFormInsideAnyText) {
    // Both paths in the second text change, while yes\no, MUSIC:\x and D:\y stay: a backslash
    // alone, a longer word before the colon and another drive don't count.
    const std::pair<CString, const char*> cases[] = {
        {"C:\\", "/"},
        {"Replace \"C:\\my photos\\a.tif\" by c:\\b.tif?\nyes\\no",
         "Replace \"/my photos/a.tif\" by /b.tif?\nyes\\no"},
        {"MUSIC:\\x and D:\\y", "MUSIC:\\x and D:\\y"},
        {ProgramPath("/odd\\name/a"), "/odd\\name/a"},
    };
    for (const auto& [text, shown] : cases)
        EXPECT_EQ(WithHostPaths(text), shown);
}

class ShownPathsInControls : public testing::Test {
protected:
    void SetUp() override { ASSERT_TRUE(m_top.CreateEx(0, "Dialog", "In C:\\tmp", WS_POPUP, {}, nullptr)); }
    // Widget must be the Qt class that this class name and style lead to, since the cast gives
    // null for another.
    template <class Widget>
    Widget& Make(CWnd& control, const char* className, std::uint32_t style) {
        EXPECT_TRUE(control.CWnd::Create(className, "", WS_CHILD | style, CRect(0, 0, 99, 99), &m_top, 1));
        return *qobject_cast<Widget*>(NativeWindow::WidgetOf(&control));
    }
    CWnd m_top;
};

TEST_F(ShownPathsInControls, AFieldShowsAndAcceptsThem) {
    EXPECT_EQ(NativeWindow::WidgetOf(&m_top)->windowTitle(), "In /tmp");
    CEdit edit;
    auto& field = Make<QLineEdit>(edit, "Edit", 0);
    field.setText("/tmp/typed");
    EXPECT_EQ(edit.GetWindowText(), "C:\\tmp\\typed");
    field.setText("/no path/1");
    EXPECT_EQ(edit.GetWindowText(), "/no path/1");
    edit.SetWindowText("C:\\gone\\a");
    EXPECT_EQ(field.text(), "/gone/a");
    // The caret stands at the start after SetWindowText, so the field now holds /new/gone/a, which
    // goes back as a whole.
    field.insert("/new");
    EXPECT_EQ(edit.GetWindowText(), "C:\\new\\gone\\a");
}

TEST_F(ShownPathsInControls, ACaptionIsLeftAlone) {
    CEdit edit;
    auto& caption = Make<QPlainTextEdit>(edit, "Edit", ES_MULTILINE);
    edit.SetWindowText("Found on C:\\old");
    EXPECT_EQ(caption.toPlainText(), "Found on C:\\old");
    caption.setPlainText("/tmp/x");
    EXPECT_EQ(edit.GetWindowText(), "/tmp/x");
}

TEST_F(ShownPathsInControls, ListsReturnWhatTheyWereGiven) {
    const char* text = "Card (C:\\media\\card)";
    CComboBox comboBox;
    auto& comboWidget = Make<QComboBox>(comboBox, "ComboBox", CBS_DROPDOWNLIST);
    comboBox.SetCurSel(comboBox.AddString(text));
    EXPECT_EQ(comboWidget.currentText(), "Card (/media/card)");
    // Reading and searching go by the text as it was added, not as it is shown.
    EXPECT_EQ(comboBox.GetWindowText(), text);
    EXPECT_EQ(comboBox.FindStringExact(-1, text), 0);
    CListBox listBox;
    auto& listWidget = Make<QListWidget>(listBox, "ListBox", 0);
    listBox.AddString(text);
    EXPECT_EQ(listWidget.item(0)->text(), "Card (/media/card)");
    EXPECT_EQ(listBox.GetText(0), text);
}

}  // namespace
