#include "Win/Cross/Source/windows/progress_pc.h"

#include <gtest/gtest.h>

#include "Win/Cross/Source/diagnostics/debug_options.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "platform/window/controls/edit.h"
#include "platform/window/window_constants.h"
#include "tests/support/engine/application_stand_in.h"

namespace {

class ProgressPCTest : public testing::Test {
protected:
    ProgressPCTest() { ResetApplicationStandIn(); }
    ~ProgressPCTest() override { ResetApplicationStandIn(); }

    CString TextOf(UINT control) const { return m_progress.GetDlgItemText(control); }
    bool IsVisible(UINT control) const { return m_progress.GetDlgItem(control)->GetStyle() & WS_VISIBLE; }

    std::uint32_t m_reported = 0;
    // Adding two arguments lets one number check both: half of a range of 1000 reports 500 + 1000
    // = 1500.
    CProgressPC m_progress{-1, [this](std::uint32_t position, std::uint32_t, std::uint32_t rangeEnd) {
                               m_reported = position + rangeEnd;
                           }};
};

TEST_F(ProgressPCTest, ShowsPositionsAsPerCent) {
    m_progress.Start(1000, "P");
    EXPECT_TRUE(m_progress.IsWindowVisible());
    EXPECT_EQ(TextOf(1068), "Preparing scanner...");
    EXPECT_EQ(TextOf(1070), "");
    // The figure runs slightly ahead of the plain quotient: 100 of 1000 shows 11%, and 986 already
    // shows 100%. Positions beyond the range stay at 100%, and going back to 0 clears the text.
    const std::pair<std::uint32_t, const char*> positions[] = {{1, "1%"},     {100, "11%"},   {985, "99%"},
                                                               {986, "100%"}, {2000, "100%"}, {0, ""}};
    for (const auto& [position, text] : positions) {
        m_progress.SetPosition(position);
        EXPECT_EQ(TextOf(1070), text) << position;
    }
    m_progress.SetFraction(0.5);
    EXPECT_EQ(m_reported, 1500u);
    m_progress.End();
    EXPECT_FALSE(m_progress.IsWindowVisible());

    // A range of 0 has no percentage, whatever the position. Unlike the code "P", a longer text is
    // shown as it stands.
    m_progress.Start(0, "My own text");
    m_progress.SetPosition(5);
    EXPECT_EQ(TextOf(1070), "");
    EXPECT_EQ(TextOf(1068), "My own text");
}

TEST_F(ProgressPCTest, StopEndsTheRunAndEveryLoop) {
    GetDebugOptions()->loopFlags = kLoopPreview;
    m_progress.Start(10, nullptr);
    EXPECT_EQ(TextOf(1068), "Creating preview (Looping mode)");
    EXPECT_FALSE(m_progress.CheckCancel());
    m_progress.PostMessage(WM_COMMAND, IDCANCEL);
    EXPECT_TRUE(m_progress.CheckCancel());
    EXPECT_EQ(GetDebugOptions()->loopFlags, 0u);
    // A second Start without End continues the same run, so the stop must survive it. End is what
    // clears it.
    m_progress.Start(20, "W");
    EXPECT_TRUE(m_progress.CheckCancel()) << "in the next part of the same run";
    m_progress.End();
    EXPECT_FALSE(m_progress.CheckCancel());

    m_progress.Start(10, "R");
    EXPECT_FALSE(m_progress.CheckCancel());
    // A program that is quitting counts as cancelled without any message to the window.
    GetApplicationStandIn().quitting = true;
    EXPECT_TRUE(m_progress.CheckCancel());
}

TEST_F(ProgressPCTest, EscapeStopsToo) {
    m_progress.Start(10, "R");
    // The key goes to the button, not to the window, because a child control can be the one that
    // receives it.
    m_progress.GetDlgItem(IDCANCEL)->PostMessage(WM_KEYDOWN, VK_ESCAPE);
    EXPECT_TRUE(m_progress.CheckCancel());
    m_progress.End();

    m_progress.Start(10, "R");
    m_progress.SetCancelable(false);
    m_progress.PostMessage(WM_KEYDOWN, VK_ESCAPE);
    EXPECT_FALSE(m_progress.CheckCancel());
    m_progress.End();

    // Escape in a window that doesn't belong to the progress window must not stop the work.
    CWnd besideTheWork;
    besideTheWork.CreateEx(0, nullptr, "Batch", WS_POPUP, CRect(0, 0, 90, 50), nullptr);
    m_progress.Start(10, "R");
    besideTheWork.PostMessage(WM_KEYDOWN, VK_ESCAPE);
    EXPECT_FALSE(m_progress.CheckCancel());
}

TEST_F(ProgressPCTest, WhatIsTypedOnWhenItOpensStopsNothing) {
    m_progress.Start(10, "R");
    // Space and Return would press a focused Stop button. Tab could move the focus onto it, so
    // Space is tried again afterwards.
    for (const int key : {VK_SPACE, VK_RETURN, VK_TAB, VK_SPACE}) {
        CWnd::GetFocus()->PostMessage(WM_KEYDOWN, key);
        CWnd::GetFocus()->PostMessage(WM_KEYUP, key);
        EXPECT_FALSE(m_progress.CheckCancel()) << key;
    }
}

TEST_F(ProgressPCTest, TheUserGoesOnWhereTheyWere) {
    CWnd mainWindow;
    mainWindow.CreateEx(0, nullptr, "Main", WS_POPUP | WS_VISIBLE, CRect(0, 0, 90, 50), nullptr);
    CWnd properties;
    properties.CreateEx(0, nullptr, "Properties", WS_POPUP | WS_VISIBLE, CRect(0, 0, 90, 50), &mainWindow);
    CEdit caption;
    caption.Create(WS_CHILD | WS_VISIBLE, CRect(0, 0, 80, 20), &properties, 7);
    caption.SetFocus();
    m_progress.Start(10, "R");
    EXPECT_NE(CWnd::GetFocus(), &caption);
    // By the second Start the focus has already left the caption field. End must return to the
    // control from before the first Start.
    m_progress.Start(20, "W");
    m_progress.End();
    EXPECT_EQ(CWnd::GetFocus(), &caption);

    m_progress.Start(10, "R");
    m_progress.PostMessage(WM_KEYDOWN, VK_ESCAPE);
    EXPECT_TRUE(m_progress.CheckCancel());
    // End hasn't been called here: noticing the stop is enough to give the focus back.
    EXPECT_EQ(CWnd::GetFocus(), &caption);
}

TEST_F(ProgressPCTest, WithoutStopItIsAMessage) {
    m_progress.Start(10, "R");
    EXPECT_TRUE(IsVisible(1127) && IsVisible(IDCANCEL));
    m_progress.SetCancelable(false);
    EXPECT_FALSE(IsVisible(1127) || IsVisible(IDCANCEL));
    EXPECT_EQ(m_progress.GetWindowText(), "LumiVista Message");
    // Hiding the button isn't enough, as the command can still arrive; it must be ignored too.
    m_progress.SendMessage(WM_COMMAND, IDCANCEL);
    EXPECT_TRUE(m_progress.IsWindowVisible() && !m_progress.CheckCancel());
    m_progress.ReportStatus(false, 300, 2);
    EXPECT_EQ(TextOf(1068), "Calibrating reflective - resolution 300 dpi - sweep 2");
}

TEST_F(ProgressPCTest, AsksTheUser) {
    CString asked;
    const MessageBoxAnswers answers([&](const MessageBoxRequest& request) {
        asked = request.text;
        // The mask strips icon and other flags, so that just the kind of buttons decides the
        // answer.
        return static_cast<int>((request.type & MB_TYPEMASK) == MB_OKCANCEL ? IDCANCEL : IDOK);
    });
    EXPECT_FALSE(m_progress.AskContinue(1));
    EXPECT_EQ(asked, "Please open the bottom drawer before scanning on the flatbed!");
    m_progress.ShowNotice(1);
    EXPECT_EQ(asked, "Unable to turn on light - please check the tube!");
    asked.Empty();
    // Notice 2 and question 4 show nothing, and the question that isn't asked comes back as false.
    m_progress.ShowNotice(2);
    EXPECT_FALSE(m_progress.AskContinue(4));
    EXPECT_EQ(asked, "");
}

}  // namespace
