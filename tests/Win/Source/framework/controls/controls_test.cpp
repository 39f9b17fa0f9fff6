/*
 * Puts the program's own controls on a test dialog and drives them with keys and clicks. Panel
 * serves as parent, as map from text codes to control numbers and as slider owner, and it records
 * the messages and calls that reach it. The tests act on a control and then compare those records,
 * the control's contents or its pixels. Some plain helpers for ranges, texts and word jumps are
 * checked directly.
 */
#include "Win/Source/framework/controls/accel_aware_edit.h"
#include "Win/Source/framework/controls/color_swatches.h"
#include "Win/Source/framework/controls/id_type_map.h"
#include "Win/Source/framework/controls/notifying_controls.h"
#include "Win/Source/framework/texts/text_functions.h"
#include "Win/Source/framework/windows/value_checks.h"
#include "platform/window/application.h"
#include "platform/window/desktop.h"
#include "platform/window/drawing/window_dc.h"
#include "tests/support/dialog_user.h"

namespace {

using testing::ElementsAre;

// These numbers must agree with the dialog template in Panel.
enum : UINT { kEdit = 10, kCheck, kCombo, kSlider, kSpin, kPick = 17, kView, kColorSlider = 1084 };

class Panel : public CDialog, public CIDTypeMap, public CExSliderCtrl::Owner {
public:
    Panel() {
        user::AddResources(R"(
            60101 DIALOG 0, 0, 200, 100
            BEGIN
                EDITTEXT 10, 8, 8, 90, 13, ES_AUTOHSCROLL
                AUTOCHECKBOX "Check", 11, 104, 8, 60, 11
                COMBOBOX 12, 8, 26, 90, 13, CBS_DROPDOWNLIST
                CONTROL "", 13, "msctls_trackbar32", WS_TABSTOP, 104, 26, 60, 13
                CONTROL "", 14, "msctls_updown32", 0, 170, 26, 11, 13
                CONTROL "", 17, "Button", BS_OWNERDRAW, 104, 62, 22, 20
                CONTROL "", 18, "Button", BS_OWNERDRAW, 130, 62, 22, 20
                CONTROL "", 1084, "msctls_trackbar32", WS_TABSTOP, 104, 44, 60, 13
            END)");
        Create(60101);
        ShowWindow(SW_SHOW);
        // A virtual call from a constructor reaches the version of the class under construction,
        // here Panel's own.
        InitIDTypes();
    }
    void InitIDTypes() override {
        SetWnd(this);
        // The same code is set twice on purpose: the later entry wins, so "name" means the edit
        // field.
        SetID("name", kCheck);
        SetID("name", kEdit);
        SetID("list", kCombo);
        SetID("spin", kSpin);
    }
    void OnSliderChanged(UINT id) override { m_changedSliders.push_back(id); }
    LRESULT WindowProc(UINT message, WPARAM wParam, LPARAM lParam) override {
        if (message == kMessageSliderReleased || message == kMessageSpinReleased)
            m_released.push_back(FromParameter<CWnd>(wParam)->GetDlgCtrlID());
        // Keeps only command numbers from 0x8000 up. The controls here have small numbers, the
        // largest being 1084, so their own notifications stay out of the record.
        if (message == WM_COMMAND && LOWORD(wParam) >= 0x8000) m_commands.push_back(LOWORD(wParam));
        return CDialog::WindowProc(message, wParam, lParam);
    }

    std::vector<UINT> m_released;
    std::vector<UINT> m_changedSliders;
    std::vector<UINT> m_commands;
};

TEST(IDTypeMap, NamesControlsByCodeAndToleratesMissingOnes) {
    Panel panel;
    // Four letters are packed with the first in the highest byte: 'o' is 6F, 'k' is 6B and each
    // blank is 20.
    EXPECT_EQ(IDType("ok  ").value, 0x6F6B2020U);
    panel.SetOwnerItemText("name", "-42 mm");
    EXPECT_EQ(panel.GetInt(&panel, kEdit), -42) << "an unknown code is the control's number";

    for (const char* text : {"red", "Green", "GREEN"})
        panel.AddString(&panel, "list", text);
    // With false the case counts, and no item is spelled "green". With true it does not, and the
    // first match is "Green" at 1.
    EXPECT_EQ(panel.FindString(&panel, "list", "green", false), -1);
    EXPECT_EQ(panel.SelectMatchingString(&panel, "list", "green", true), 1);
    panel.SelectString(&panel, "list", "GREEN");
    // A text that is not in the list leaves the selection as it was.
    panel.SelectString(&panel, "list", "blue");
    EXPECT_EQ(panel.GetSelectedText(&panel, "list"), "GREEN");

    int low = 7;
    int high = 8;
    // With an unknown code both variables keep their values, so callers should set them
    // beforehand.
    panel.GetSpinRange(&panel, "none", low, high);
    EXPECT_EQ(std::pair(low, high), std::pair(7, 8));
    // 100000 does not fit into 16 bits, so the range has to be kept in full 32-bit numbers.
    panel.SetSpinRange(&panel, "spin", -5, 100000);
    panel.GetSpinRange(&panel, "spin", low, high);
    EXPECT_EQ(std::pair(low, high), std::pair(-5, 100000));
    EXPECT_EQ(panel.GetText(nullptr, "name"), "");
    EXPECT_EQ(DlgItemFormatText(&panel, 999, "%d", 1), "");
    // 3000 letters and the exclamation mark make 3001: long results are not cut off.
    EXPECT_EQ(DlgItemFormatText(&panel, kEdit, "%s!", std::string(3000, 'x')).GetLength(), 3001);
}

TEST(ValueChecks, TellTheLimits) {
    user::Boxes boxes;
    // The upper limit itself counts as inside.
    EXPECT_TRUE(CheckValueRange(4, 0, 4));
    // Here the lower limit comes first and the value second: 0.25 lies below 0.5. The single text
    // collected also shows that the passing check before it raised no message.
    EXPECT_FALSE(CheckValueInRange(0.5, 0.25, 4));
    EXPECT_THAT(boxes.texts, ElementsAre("The value must be between 0.5 and 4. Previous value substituted."));
    // Only the first hash sign is replaced.
    EXPECT_EQ(ReplaceHashSign("a # b #", "12"), "a 12 b #");
    EXPECT_EQ(GetMessageGroupText(809, 1), "I/O error:");
    EXPECT_EQ(GetMessageGroupText(810, 1), "");
}

TEST(NotifyingControls, ReportOnceWhenTheUserLetsGo) {
    Panel panel;
    CNotifySliderCtrl slider;
    CNotifySpinButtonCtrl spin;
    CExSliderCtrl colorSlider;
    slider.SubclassDlgItem(kSlider, &panel);
    spin.SubclassDlgItem(kSpin, &panel);
    colorSlider.SubclassDlgItem(kColorSlider, &panel);

    user::Press(panel, kSlider, Qt::Key_Right);
    EXPECT_EQ(slider.GetPos(), 1);
    user::Click(panel, kSpin);
    user::Click(panel, kSlider);
    user::Click(panel, kColorSlider);
    // A click and two direct calls could make three reports, but two are expected, both under
    // 1084. After the change to 1087 nothing arrives under that number. This slider calls its
    // owner and sends no release message, so it is missing from m_released.
    colorSlider.NotifyChange();
    colorSlider.SetDlgCtrlID(1087);
    colorSlider.NotifyChange();
    EXPECT_THAT(panel.m_released, ElementsAre(kSlider, kSpin, kSlider));
    EXPECT_THAT(panel.m_changedSliders, ElementsAre(kColorSlider, kColorSlider));
}

TEST(AccelAwareEdit, MovesByWords) {
    const struct {
        const char* text;
        int from, right, left;
    } cases[] = {{"hello world", 0, 5, 0},  {"hello world", 5, 11, 0},
                 {"hello world", 6, 11, 0}, {"hello world", 11, 11, 6},
                 {"a   b", 0, 3, 0},        {"a   b", 3, 5, 2},
                 {"ab  ", 0, 4, 0},         {"", 0, 0, 0}};
    for (const auto& testCase : cases) {
        EXPECT_EQ(FindWordEnd(testCase.text, testCase.from), testCase.right)
            << testCase.text << testCase.from;
        EXPECT_EQ(FindWordStart(testCase.text, testCase.from), testCase.left)
            << testCase.text << testCase.from;
    }
}

TEST(AccelAwareEdit, KeepsClipboardKeysAndPassesShortcutsToTheMainWindow) {
    CWinApp application;
    Panel mainWindow;
    application.m_pMainWnd = &mainWindow;
    Panel panel;
    CAccelAwareEdit edit;
    edit.SubclassDlgItem(kEdit, &panel);
    edit.SetOwnerWindow(&panel);
    edit.SetWindowText("hello world");

    // While the panel is the owner, Ctrl+A selects inside the field, which the copied text proves,
    // and no command is sent.
    user::Press(panel, kEdit, Qt::Key_A, Qt::ControlModifier);
    user::Press(panel, kEdit, Qt::Key_C, Qt::ControlModifier);
    EXPECT_EQ(Clipboard::GetText(), "hello world");
    user::Press(panel, kEdit, Qt::Key_Right, Qt::ControlModifier);
    // Ctrl+N and Ctrl+Q mean nothing to the field and arrive as commands at the main window,
    // although the field sits on another panel.
    user::Press(panel, kEdit, Qt::Key_N, Qt::ControlModifier);
    user::Press(panel, kEdit, Qt::Key_Q, Qt::ControlModifier);
    // With the main window as owner the same Ctrl+A becomes a select-all command.
    edit.SetOwnerWindow(&mainWindow);
    user::Press(panel, kEdit, Qt::Key_A, Qt::ControlModifier);
    EXPECT_THAT(mainWindow.m_commands, ElementsAre(32958, ID_APP_EXIT, ID_EDIT_SELECT_ALL));
    // The main window is destroyed before the application object, so the pointer is cleared first.
    application.m_pMainWnd = nullptr;
}

TEST(DrawnControls, ShowTheirColours) {
    Panel panel;
    CColorPickButton pick;
    CColorView view;
    pick.SubclassDlgItem(kPick, &panel);
    view.SubclassDlgItem(kView, &panel);
    // Red and blue differ strongly in both colours, so swapped channels would show up in the
    // pixels.
    pick.SetColor(RGB(200, 60, 20));
    pick.SetMode(true);
    view.SetColor(RGB(20, 60, 200));

    const auto pixel = [&](UINT id, int x, int y) {
        return user::WidgetOf(panel, id)->grab().toImage().pixelColor(x, y);
    };
    EXPECT_EQ(pixel(kPick, 3, 3), QColor(200, 60, 20));
    // Near the left edge the button has a black frame, while the view shows its colour right up to
    // there.
    EXPECT_EQ(pixel(kPick, 1, 5), QColor(0, 0, 0));
    EXPECT_EQ(pixel(kView, 1, 5), QColor(20, 60, 200));
    user::SavePicture(panel, "controls");
}

}  // namespace
