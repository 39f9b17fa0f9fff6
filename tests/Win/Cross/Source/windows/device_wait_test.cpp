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
    CDeviceWait next(20'000, CDeviceWait::GivingUp::Allowed);
    EXPECT_TRUE(next.Continue());
    clock.Advance(6000);
    EXPECT_FALSE(next.Continue());
}

TEST(DeviceWait, AStopButtonComesWhereThereIsNone) {
    ResetApplicationStandIn();
    TestClock clock;
    CWinApp application("LumiVista");
    CWnd mainWindow;
    mainWindow.CreateEx(0, nullptr, "Main", WS_POPUP | WS_VISIBLE, CRect(0, 0, 90, 50), nullptr);
    application.m_pMainWnd = &mainWindow;
    {
        CDeviceWait wait(20'000, CDeviceWait::GivingUp::Allowed);
        EXPECT_TRUE(wait.Continue());
        EXPECT_EQ(CProgressPC::GetCurrent(), nullptr);
        clock.Advance(6000);
        EXPECT_TRUE(wait.Continue());
        ASSERT_NE(CProgressPC::GetCurrent(), nullptr);
        EXPECT_EQ(CProgressPC::GetCurrent()->GetDlgItemText(1068), "Waiting for the device...");
        CProgressPC::GetCurrent()->PostMessage(WM_COMMAND, IDCANCEL);
        EXPECT_FALSE(wait.Continue());
    }
    EXPECT_EQ(CProgressPC::GetCurrent(), nullptr);
    application.m_pMainWnd = nullptr;
}

}  // namespace
