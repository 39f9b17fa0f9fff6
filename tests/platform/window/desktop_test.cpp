/*
 * Checks that text beyond ASCII survives the clipboard, and that a worker thread can ask about
 * monitors and keys once the window system has started.
 */
#include "platform/window/desktop.h"

#include <gtest/gtest.h>

#include <thread>

#include "platform/window/application.h"

namespace {

TEST(Clipboard, KeepsText) {
    Clipboard::SetText("caf\u00e9");
    EXPECT_TRUE(Clipboard::HasText());
    EXPECT_EQ(Clipboard::GetText(), "caf\u00e9");
}

TEST(Monitors, AreKnownToWorkerThreads) {
    StartWindowSystem();
    const CRect primary = GetPrimaryScreenRect();
    EXPECT_FALSE(primary.IsRectEmpty());
    EXPECT_EQ(primary.TopLeft(), CPoint());
    // This temporary thread is joined at the end of the statement, so primary outlives its use.
    std::jthread([&] {
        EXPECT_EQ(MonitorFromPoint(CPoint(-5000, -5000)).bounds, primary);
        EXPECT_FALSE(IsKeyDown(VK_MENU));
    });
}

}  // namespace
