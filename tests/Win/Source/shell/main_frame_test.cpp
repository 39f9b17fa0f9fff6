/*
 * Builds the main frame with a document and its preview window, then sends it the messages that a
 * user or the system would send. The tests cover the layout, closing and leaving the program, the
 * Return key and the panes of the status bar. Closing merely asks for the exit, so the frame
 * outlives such a request within a test and the fixture destroys it at the end.
 */
#include "Win/Source/shell/frame/main_frame.h"

#include <gmock/gmock.h>

#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/busy.h"
#include "Win/Source/shell/doc.h"
#include "Win/Source/shell/frame/child_frame.h"
#include "engine/foundation/application/application_services.h"

namespace {

// The main frame as start-up makes it, without the rest of the program.
class MainFrameTest : public testing::Test {
protected:
    void SetUp() override {
        // The template must be known before OnFileNew, which makes the document, its child frame
        // and the preview window from it. The main frame has to exist by then too.
        m_app.AddDocTemplate(new CMultiDocTemplate(111, RuntimeClass<CDoc>(), RuntimeClass<CChildFrame>(),
                                                   RuntimeClass<CPreviewWindow>()));
        m_frame = new CMainFrame;
        ASSERT_TRUE(m_frame->LoadFrame(111));
        m_app.SetMainFrame(m_frame);
        m_app.OnFileNew();
        ASSERT_NE(m_app.GetPreviewWindow(), nullptr);
        m_frame->LayoutStatusPanes();
    }
    void TearDown() override {
        // The frame was made with new and is taken down through its window, provided the
        // application still has it.
        if (m_app.GetMainFrame()) m_frame->DestroyWindow();
    }

    CApp m_app;
    CMainFrame* m_frame = nullptr;
};

TEST_F(MainFrameTest, PreviewWindowFillsTheFrameAboveTheStatusBar) {
    const CRect client = m_frame->GetClientRect();
    // The sizes must match exactly, so no border or gap may remain around the preview.
    EXPECT_EQ(m_app.GetPreviewWindow()->GetClientRect().Size(),
              CSize(client.Width(), client.Height() - m_frame->GetStatusBar().GetIdealHeight()));
}

TEST_F(MainFrameTest, UserWhoClosesItOnlyAsksForTheExit) {
    m_frame->SendMessage(WM_CLOSE);
    // A second request, made before the first is carried out, must not destroy the frame either.
    m_frame->SendMessage(WM_CLOSE);
    EXPECT_EQ(m_app.GetMainFrame(), m_frame);
}

TEST_F(MainFrameTest, ReturnGoesToTheNextField) {
    MSG message{m_app.GetPreviewWindow()->m_hWnd, WM_KEYDOWN, VK_RETURN, 0, 0, {}};
    // The message itself is changed: Return becomes Tab, and the usual handling of Tab then moves
    // on.
    m_frame->PreTranslateMessage(&message);
    EXPECT_EQ(message.wParam, static_cast<WPARAM>(VK_TAB));
    // From no field it leads nowhere: an arrow key would change what has the keyboard then.
    message = {m_frame->m_hWnd, WM_KEYDOWN, VK_RETURN, 0, 0, {}};
    EXPECT_TRUE(m_frame->PreTranslateMessage(&message));
    EXPECT_EQ(message.wParam, static_cast<WPARAM>(VK_RETURN));
}

TEST_F(MainFrameTest, ExitWaitsForARunningCommand) {
    // The lock lasts until the test ends, so the exit can be noted as pending but not carried out.
    const CBusyLock busy;
    m_frame->SendMessage(WM_COMMAND, ID_APP_EXIT);
    EXPECT_TRUE(IsExitPending());
    EXPECT_EQ(m_app.GetMainFrame(), m_frame);
}

TEST_F(MainFrameTest, StatusBarNamesTheDevice) {
    const struct {
        int state;
        const char* text;
    } cases[] = {{0, ""},
                 {CSbEx::kNoText, ""},
                 {CSbEx::kScannerOnline, "Scanner is online. (X5)"},
                 {CSbEx::kControllerOnline, "Controller online"},
                 // No back is connected to ask.
                 {CSbEx::kCameraOnline, "Controller not found."},
                 {7, ""}};
    // An unknown state such as 7 is kept and read back but shows no text. The name "X5" appears
    // for the scanner and not for the controller.
    for (const auto& [state, text] : cases) {
        m_frame->SetDeviceState(state, false, "X5");
        EXPECT_EQ(m_frame->GetDeviceState(), state);
        EXPECT_EQ(m_frame->GetStatusBar().GetDevicePaneText(), text) << state;
    }
}

TEST_F(MainFrameTest, PreviewPaneMovesUntilTheTimerStops) {
    CSbEx& bar = m_frame->GetStatusBar();
    m_frame->StartStatusTimer("Updating preview");
    // Starting or stopping twice in a row must do no harm. The pane is drawn by its owner while it
    // moves and goes back to the normal style afterwards.
    m_frame->StartStatusTimer("Updating preview");
    EXPECT_TRUE(bar.IsPreviewAnimating());
    EXPECT_EQ(bar.GetPaneStyle(CSbEx::kPreviewPane), SBPS_OWNERDRAW);
    m_frame->StopStatusTimer();
    m_frame->StopStatusTimer();
    EXPECT_FALSE(bar.IsPreviewAnimating());
    EXPECT_EQ(bar.GetPaneStyle(CSbEx::kPreviewPane), SBPS_NORMAL);
}

}  // namespace
