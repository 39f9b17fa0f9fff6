/*
 * Tests tool windows, the tool manager and a pick handler against a preview window that records
 * what it is told. PreviewForm lists the keys and button states it gets, View is the preview
 * handed to the tool windows, and Window builds a dialog with two edits, a slider, a section and a
 * button. A test acts as the user or sends a message, then compares those lists or the window's
 * visibility, size and opacity. The quitting flag outlives a test, so the fixture clears it each
 * time.
 */
#include "Win/Source/tools/tool_window.h"

#include "Win/Source/framework/application_state.h"
#include "Win/Source/framework/controls/mode_button.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/tools/tool_handler.h"
#include "tests/support/dialog_user.h"

namespace {

using testing::ElementsAre;

enum : UINT { kFirstEdit = 10, kSecondEdit, kSlider, kSection, kButton };

class PreviewForm : public CPreviewWindow {
public:
    PreviewForm() {
        // The fixture holds the form as a member, so the window must not delete its object when it
        // is destroyed.
        m_bAutoDelete = false;
        EXPECT_TRUE(m_host.CreateEx(0, "", "", WS_POPUP, CRect(0, 0, 100, 100), nullptr));
        EXPECT_TRUE(Create(nullptr, "", WS_CHILD, CRect(0, 0, 100, 100), &m_host, 1));
    }
    // Destroyed here, while m_host, its parent, still exists.
    ~PreviewForm() override { DestroyWindow(); }
    // Returning 0 lets the creation go on without the work of the base class.
    int OnCreate(CREATESTRUCT*) override { return 0; }
    void CheckToolButton(ToolKind kind, bool checked) override { m_buttons.emplace_back(kind, checked); }
    void OnKeyDown(UINT key, UINT, UINT) override { m_keys.push_back(key); }

    CWnd m_host;
    std::vector<UINT> m_keys;
    std::vector<std::pair<ToolKind, bool>> m_buttons;
};

class View : public CPreview {
public:
    explicit View(CPreviewWindow* form) : CPreview(form) { m_bAutoDelete = false; }
};

class Window : public CToolWindow {
public:
    explicit Window(CPreview* preview, bool limited = false)
        : CToolWindow(nullptr, preview, ToolKind::Texture) {
        user::AddResources(R"(
            60110 DIALOG 0, 0, 120, 96
            BEGIN
                EDITTEXT 10, 8, 8, 60, 13
                EDITTEXT 11, 8, 24, 60, 13
                CONTROL "", 12, "msctls_trackbar32", WS_TABSTOP, 8, 40, 60, 13
                LTEXT "", 13, 8, 64, 60, 24
                CONTROL "", 14, "Button", BS_OWNERDRAW, 80, 8, 12, 12
            END)");
        if (limited) LimitEnterAsTab();
        Create(60110);
        ShowWindow(SW_SHOW);
    }
    using CToolWindow::AllowTranslucency;
    // The comparison is both the answer and the value of stop, which must not be null. With
    // limited set, Enter acts as Tab just for the control accepted here.
    bool IsTextInputControl(UINT id, bool* stop) override { return *stop = id == kSecondEdit; }
};

class ToolWindow : public testing::Test {
protected:
    void TearDown() override { SetAppQuitting(false); }

    PreviewForm m_form;
    // Takes the address of m_form, which is therefore declared first.
    View m_preview{&m_form};
};

TEST_F(ToolWindow, HandsNavigationKeysToThePreviewWindow) {
    Window window(&m_preview);
    user::Press(window, kSlider, Qt::Key_F6);
    user::Press(window, kSlider, Qt::Key_S);
    // With Ctrl held, S is not a navigation key and must not turn up in the list.
    user::Press(window, kSlider, Qt::Key_S, Qt::ControlModifier);
    user::Press(window, kFirstEdit, Qt::Key_F11);
    QApplication::processEvents();
    EXPECT_THAT(m_form.m_keys, ElementsAre(VK_F6, 'S', VK_F11));
}

TEST_F(ToolWindow, EnterMovesOnLikeTab) {
    Window window(&m_preview);
    user::Press(window, kFirstEdit, Qt::Key_Return);
    EXPECT_EQ(CWnd::GetFocus(), window.GetDlgItem(kSecondEdit));
    EXPECT_TRUE(window.IsWindowVisible());

    const Window limited(&m_preview, true);
    EXPECT_TRUE(limited.IsEnterAsTabControl(kSecondEdit));
    EXPECT_FALSE(limited.IsEnterAsTabControl(kFirstEdit));
}

TEST_F(ToolWindow, ClosingUnchecksItsButtonUnlessTheProgramQuits) {
    Window window(&m_preview);
    window.SendMessage(WM_CLOSE);
    EXPECT_FALSE(window.IsWindowVisible());
    ASSERT_FALSE(m_form.m_buttons.empty());
    EXPECT_EQ(m_form.m_buttons.back(), std::pair(ToolKind::Texture, false));

    // The window is already closed, so there is nothing to bring back later.
    window.HideTemporarily();
    window.RestoreTemporarilyHidden();
    EXPECT_FALSE(window.IsWindowVisible()) << "the user had closed it";
    window.ShowWindow(SW_SHOW);
    window.HideTemporarily();
    // The second call finds a hidden window and must not forget that the first one hid it.
    window.HideTemporarily();
    window.RestoreTemporarilyHidden();
    EXPECT_TRUE(window.IsWindowVisible());

    m_form.m_buttons.clear();
    SetAppQuitting();
    window.SendMessage(WM_CLOSE);
    EXPECT_THAT(m_form.m_buttons, testing::IsEmpty());
}

TEST_F(ToolWindow, EscapeUnchecksItsButtonToo) {
    Window window(&m_preview);
    user::Press(window, kFirstEdit, Qt::Key_Escape);
    EXPECT_FALSE(window.IsWindowVisible());
    ASSERT_FALSE(m_form.m_buttons.empty());
    EXPECT_FALSE(m_form.m_buttons.back().second);
}

TEST_F(ToolWindow, CollapsesToASectionAndTurnsTranslucentWhereAllowed) {
    Window window(&m_preview);
    CModeButton button;
    button.SubclassDlgItem(kButton, &window);
    window.SetExpanded(true, kSection, kButton);
    // The section spans 64 to 88 dialog units, and 8 units are 13 pixels high here. Expanded, the
    // window ends below the section at 88 * 13 / 8 = 143, and collapsed at its top, at 64 * 13 / 8
    // = 104.
    EXPECT_EQ(window.GetClientRect().Height(), 143);
    EXPECT_TRUE(button.GetMode());
    window.SetExpanded(false, kSection, kButton);
    EXPECT_EQ(window.GetClientRect().Height(), 104);

    const auto opacity = [&] { return NativeWindow::WidgetOf(&window)->windowOpacity() * 255; };
    // Without AllowTranslucency the request has no effect and is not remembered either: one toggle
    // later on turns the window translucent, not opaque.
    window.SetTranslucent(true);
    EXPECT_NEAR(opacity(), 255, 1);
    window.AllowTranslucency();
    window.ToggleTranslucency();
    window.MoveWindow(window.GetWindowRect() + CSize(9, 9));
    EXPECT_NEAR(opacity(), 150, 1);
    window.ToggleTranslucency();
    EXPECT_NEAR(opacity(), 255, 1);
}

TEST(ToolManager, SwitchesToolsAndTheirButtons) {
    struct Handler : CToolHandler {
        explicit Handler(CModeButton* button) : CToolHandler(nullptr, nullptr, button) {}
        void Activate(bool active) override { told.push_back(active); }
        std::vector<bool> told;
    };
    CModeButton crop;
    CModeButton picker;
    CToolManager manager;
    manager.SetHandler(Tool::Crop, std::make_unique<Handler>(&crop));
    manager.SetHandler(Tool::HighlightPicker, std::make_unique<Handler>(&picker));
    manager.SetHandler(Tool::DetailPicker, std::make_unique<Handler>(nullptr));
    // The cast holds only for tools that were given a Handler above.
    const auto told = [&](Tool tool) { return static_cast<Handler*>(manager.GetHandler(tool))->told; };

    manager.SelectTool(Tool::Crop);
    manager.SelectTool(Tool::HighlightPicker);
    // No handler is set for ColorPicker, so the selection must stay with HighlightPicker.
    manager.SelectTool(Tool::ColorPicker);
    EXPECT_EQ(manager.GetActiveTool(), Tool::HighlightPicker);
    EXPECT_TRUE(picker.GetMode() && !crop.GetMode());
    EXPECT_THAT(told(Tool::Crop), ElementsAre(true, false));
    EXPECT_THAT(told(Tool::DetailPicker), testing::IsEmpty());
}

TEST_F(ToolWindow, DetailPickerGivesFractionsInsideThePicture) {
    struct Detail : CPreviewPickToolHandler::Target {
        void SetPickPosition(double x, double y) override { position = {x, y}; }
        void FinishPick() override {}
        std::pair<double, double> position;
    } detail;
    ASSERT_TRUE(m_preview.Create(nullptr, "", WS_CHILD | WS_VISIBLE, CRect(0, 0, 100, 100), &m_form, 1));
    m_preview.SetZoom(125);
    ASSERT_TRUE(m_preview.GetImageRect() == CRect(0, 0, 384, 256));
    m_preview.ScrollToPosition(CPoint(56, 54));
    CPreviewPickToolHandler picker(&m_preview, nullptr, &detail);
    // Scrolled by 56, 54, the mouse is at 96, 64 in the picture: 96 / 384 and 64 / 256 are both
    // 0.25.
    picker.HandleMouseMove(0, CPoint(40, 10));
    EXPECT_EQ(detail.position, std::pair(0.25, 0.25));
    // Outside, the position is held to the picture: 956 becomes the last column 383, and -16
    // becomes row 0.
    picker.HandleMouseMove(0, CPoint(900, -70));
    EXPECT_EQ(detail.position, std::pair(383.0 / 384, 0.0));
    EXPECT_FALSE(picker.OnSetCursor(&m_preview, HTVSCROLL, WM_MOUSEMOVE));
    EXPECT_TRUE(picker.OnSetCursor(&m_preview, HTCLIENT, WM_MOUSEMOVE));
}

}  // namespace
