/*
 * The window helpers are tried on real windows and controls, including the answers for a missing
 * window or control. The button test also follows the theme helper that two buttons have in common
 * from its first use to its release.
 */
#include "Win/Source/framework/windows/window_functions.h"

#include <gtest/gtest.h>

namespace {

TEST(WindowFunctions, MeasureAndAskControls) {
    CWnd window;
    window.CreateEx(0, "", "", WS_POPUP, CRect(0, 0, 100, 100), nullptr);
    EXPECT_EQ(GetWindowTextExtent("text", nullptr), CSize(18, 18));
    // An empty text is measured as if it were "Hello World".
    EXPECT_EQ(GetWindowTextExtent("", &window), GetWindowTextExtent("Hello World", &window));
    EXPECT_GT(GetWindowTextExtent("Hello World", &window).cx, GetWindowTextExtent("Hello", &window).cx);

    CSpinButtonCtrl spinButton;
    spinButton.Create(WS_CHILD, CRect(0, 0, 10, 20), &window, 1);
    // These limits do not fit into 16 bits.
    spinButton.SetRange32(-70000, 70000);
    int lower = 0;
    int upper = 0;
    EXPECT_TRUE(GetSpinRange32(&spinButton, lower, upper));
    EXPECT_TRUE(lower == -70000 && upper == 70000);
    EXPECT_FALSE(GetSpinRange32(nullptr, lower, upper) || FlashWindowOnce(nullptr, true));
}

TEST(WindowFunctions, ThemedButtonsShareAHelper) {
    CWnd parent;
    parent.CreateEx(0, "", "", WS_POPUP, CRect(0, 0, 100, 100), nullptr);
    CButton control;
    control.Create("Go", WS_CHILD, CRect(0, 0, 50, 20), &parent, 5);
    CXPStyleButtonST first;
    CXPStyleButtonST second;
    // The parent has no control 6, so nothing is set up.
    EXPECT_FALSE(SetupThemedButton(&parent, 6, &first, 0, true));
    EXPECT_TRUE(SetupThemedButton(&parent, 5, &first, 0, false));
    EXPECT_TRUE(SetupThemedButton(&parent, 5, &second, 0, false));
    EXPECT_NE(first.GetThemeHelper(), nullptr);
    EXPECT_EQ(first.GetThemeHelper(), second.GetThemeHelper());
    FreeSharedThemeHelper();
    // Releasing the helper twice must do no harm.
    FreeSharedThemeHelper();
}

}  // namespace
