#include "platform/window/desktop.h"

#include <gtest/gtest.h>

#include <thread>

#include "platform/window/application.h"

namespace {

TEST(Clipboard, KeepsTextAndPrivateFormatsApart) {
    Clipboard::SetText("caf\u00e9");
    EXPECT_TRUE(Clipboard::HasText());
    EXPECT_EQ(Clipboard::GetText(), "caf\u00e9");
    const std::string bytes("a\0b", 3);
    Clipboard::SetData("QZ_CLIPBOARD_FORMAT", bytes);
    EXPECT_FALSE(Clipboard::HasText());
    EXPECT_FALSE(Clipboard::HasData("ANOTHER_FORMAT"));
    EXPECT_EQ(Clipboard::GetData("QZ_CLIPBOARD_FORMAT"), bytes);
    Clipboard::Empty();
    EXPECT_FALSE(Clipboard::HasData("QZ_CLIPBOARD_FORMAT"));
}

TEST(Monitors, AreKnownToWorkerThreads) {
    StartWindowSystem();
    const CRect primary = GetPrimaryScreenRect();
    EXPECT_FALSE(primary.IsRectEmpty());
    EXPECT_EQ(primary.TopLeft(), CPoint());
    std::jthread([&] {
        EXPECT_EQ(MonitorFromPoint(CPoint(-5000, -5000)).bounds, primary);
        EXPECT_FALSE(IsKeyDown(VK_MENU));
    });
}

}  // namespace
