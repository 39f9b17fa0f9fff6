/*
 * Checks when CDeviceWait::Continue lets a wait go on, with a clock that the tests move by hand,
 * so limits pass without real waiting. Stopping and closing arrive as posted messages, which a
 * later Continue call takes into account. The first test opens the progress window itself; the
 * fixture supplies an application and a visible main window, and there the wait brings up its own.
 */
#include "Win/Cross/Source/windows/device_wait.h"

#include <gtest/gtest.h>

#include "platform/window/application.h"
#include "platform/window/window_constants.h"
#include "tests/support/engine/application_stand_in.h"
#include "tests/support/test_clock.h"

namespace {

TEST(DeviceWait, StopEndsItOnceAHealthyDeviceWouldHaveAnswered) {
    ResetApplicationStandIn();
    TestClock clock;
    CProgressPC progress;
    progress.Start(10, "R");
    CDeviceWait wait(20'000, CDeviceWait::GivingUp::Allowed);
    CDeviceWait flashWrite(60'000, CDeviceWait::GivingUp::Never);
    clock.Advance(6000);
    EXPECT_TRUE(wait.Continue());

    progress.PostMessage(WM_COMMAND, IDCANCEL);
    EXPECT_FALSE(wait.Continue());
    EXPECT_TRUE(flashWrite.Continue());
    // A wait begun after the stop still gets time for an answer: it goes on at 0 and ends at 6000,
    // far short of its limit of 20,000.
    CDeviceWait next(20'000, CDeviceWait::GivingUp::Allowed);
    EXPECT_TRUE(next.Continue());
    clock.Advance(6000);
    EXPECT_FALSE(next.Continue());
}

class DeviceWaitOnScreen : public testing::Test {
protected:
    DeviceWaitOnScreen() {
        ResetApplicationStandIn();
        m_mainWindow.CreateEx(0, nullptr, "Main", WS_POPUP | WS_VISIBLE, CRect(0, 0, 90, 50), nullptr);
        m_application.m_pMainWnd = &m_mainWindow;
    }
    // This runs before the members are destroyed, so the application holds no pointer to a window
    // that is gone.
    ~DeviceWaitOnScreen() override { m_application.m_pMainWnd = nullptr; }

    TestClock m_clock;
    CWinApp m_application{"LumiVista"};
    CWnd m_mainWindow;
};

TEST_F(DeviceWaitOnScreen, AStopButtonComesWhereThereIsNone) {
    {
        // The block ends the wait, and the progress window it opened must go with it.
        CDeviceWait wait(20'000, CDeviceWait::GivingUp::Allowed);
        EXPECT_TRUE(wait.Continue());
        EXPECT_EQ(CProgressPC::GetCurrent(), nullptr);
        m_clock.Advance(6000);
        EXPECT_TRUE(wait.Continue());
        ASSERT_NE(CProgressPC::GetCurrent(), nullptr);
        EXPECT_EQ(CProgressPC::GetCurrent()->GetDlgItemText(1068), "Waiting for the device...");
        CProgressPC::GetCurrent()->PostMessage(WM_COMMAND, IDCANCEL);
        EXPECT_FALSE(wait.Continue());
    }
    EXPECT_EQ(CProgressPC::GetCurrent(), nullptr);
}

TEST_F(DeviceWaitOnScreen, TheWindowThatWasActiveIsActiveAgainUnlessTheUserGaveUp) {
    CWnd tool;
    tool.CreateEx(0, nullptr, "Tool", WS_POPUP | WS_VISIBLE, CRect(0, 0, 90, 50), nullptr);
    for (const bool stops : {false, true}) {
        tool.SetForegroundWindow();
        ASSERT_EQ(CWnd::GetActiveWindow(), &tool);
        {
            CDeviceWait wait(20'000, CDeviceWait::GivingUp::Allowed);
            m_clock.Advance(6000);
            EXPECT_TRUE(wait.Continue());
            ASSERT_EQ(CWnd::GetActiveWindow(), CProgressPC::GetCurrent());
            if (stops) CProgressPC::GetCurrent()->PostMessage(WM_COMMAND, IDCANCEL);
            // Continue must be true when nobody stops and false when somebody does, hence the
            // comparison for inequality.
            EXPECT_NE(wait.Continue(), stops);
        }
        EXPECT_EQ(CWnd::GetActiveWindow() == &tool, !stops);
    }
}

TEST_F(DeviceWaitOnScreen, ClosingTheMainWindowEndsItAndTheProgram) {
    CDeviceWait wait(20'000, CDeviceWait::GivingUp::Allowed);
    m_mainWindow.PostMessage(WM_SYSCOMMAND, SC_CLOSE);
    // Closing doesn't end the wait at once: it goes on at 4000 and ends at 6000.
    m_clock.Advance(4000);
    EXPECT_TRUE(wait.Continue());
    m_clock.Advance(2000);
    EXPECT_FALSE(wait.Continue());
    MSG message;
    // The request to exit must still be queued for the main window after the wait.
    ASSERT_TRUE(PeekMessage(message, &m_mainWindow, WM_COMMAND, WM_COMMAND));
    EXPECT_EQ(message.wParam, ID_APP_EXIT);
}

}  // namespace
