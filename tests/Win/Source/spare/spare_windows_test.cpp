/*
 * Tests small windows and helpers that do not depend on each other: a list of marked rectangles,
 * process snapshots, a bitmap with a transparent colour, a themed progress bar and a coloured
 * label. Where something is drawn, the tests read pixels back and so judge the visible result.
 */
#include "Win/Source/spare/info_controls.h"
#include "Win/Source/spare/masked_bitmap.h"
#include "Win/Source/spare/rects_window.h"
#include "Win/Source/spare/theme_progress_ctrl.h"
#include "Win/Source/spare/toolhelp_snapshot.h"
#include "platform/window/controls/progress_bar.h"
#include "platform/window/drawing/dc.h"
#include "tests/support/dialog_user.h"

namespace {

TEST(RectsWindow, ShowsTheFirstRegionOnTop) {
    AddRect(CRect(20, 20, 120, 120), RGB(255, 0, 0), "crop");
    AddRect(CRect(60, 60, 200, 200), RGB(0, 0, 255), "damaged area");
    // The pixel at 90, 90 lies in both rectangles, so its colour tells which is on top. This call
    // names the right rectangle in another colour and must remove nothing, as a match needs both.
    RemoveRect(CRect(20, 20, 120, 120), RGB(0, 255, 0));
    ShowRectsWindow();
    const auto pixel = [] {
        return user::WidgetOf(*GetRectsWindow(), 1890)->grab().toImage().pixelColor(90, 90);
    };
    EXPECT_EQ(pixel(), QColor(255, 0, 0));
    user::SavePicture(*GetRectsWindow(), "rects");
    RemoveRect(CRect(20, 20, 120, 120), RGB(255, 0, 0));
    EXPECT_EQ(pixel(), QColor(0, 0, 255));
    HideRectsWindow();
}

TEST(ToolhelpSnapshot, HoldsThisProcessAndItsModules) {
    CToolhelpSnapshot snapshot;
    ProcessInfo process;
    ModuleInfo module;
    // The || reaches the later calls only while the earlier ones return false, so a pass means
    // that the three of them were made.
    EXPECT_FALSE(snapshot.Reopen(0) || snapshot.FirstProcess(process) || snapshot.FirstModule(module));
    ASSERT_TRUE(snapshot.Reopen(TH32CS_SNAPPROCESS | TH32CS_SNAPMODULE));

    bool found = snapshot.FirstProcess(process);
    while (found && process.id != GetCurrentProcessId())
        found = snapshot.NextProcess(process);
    ASSERT_TRUE(found);
    EXPECT_NE(process.parentId, 0u);
    EXPECT_GE(process.threadCount, 1u);
    EXPECT_LT(process.threadCount, 1000u);
    EXPECT_FALSE(process.name.IsEmpty());

    ASSERT_TRUE(snapshot.FirstModule(module));
    const CString first = module.path;
    EXPECT_TRUE(snapshot.NextModule(module));
    // FirstModule must go back to the start after NextModule has moved on.
    EXPECT_TRUE(snapshot.FirstModule(module));
    EXPECT_EQ(module.path, first);
    EXPECT_FALSE(snapshot.Reopen(TH32CS_SNAPMODULE, 0xFFFFFFFF));
}

TEST(MaskedBitmap, LeavesItsTransparentColourOut) {
    CMaskedBitmap bitmap;
    bitmap.CreateFromSamples({2, 1}, 3, std::vector<std::uint8_t>{255, 0, 255, 1, 2, 3});
    CBitmap screen;
    screen.CreateBitmap(4, 1, 32);
    CDC dc;
    dc.CreateCompatibleDC(nullptr);
    dc.SelectObject(&screen);
    bitmap.Draw(&dc, 0, 0);
    // Draw fills pixels 0 and 1. Here the first sample equals the transparent colour, so pixel 2
    // keeps the 0 of the new bitmap, and pixel 3 gets the blue 3 of the second sample.
    bitmap.DrawTransparent(&dc, 2, 0, RGB(255, 0, 255));
    const auto blue = [&](int x) { return GetBValue(dc.GetPixel({x, 0})); };
    EXPECT_THAT((std::array{blue(0), blue(1), blue(2), blue(3)}), testing::ElementsAre(255, 3, 0, 3));
}

TEST(ThemeProgressCtrl, FillsTheFractionOfTheOtherControl) {
    CWnd window;
    window.CreateEx(0, "", "", WS_POPUP, CRect(0, 0, 200, 100), nullptr);
    CProgressCtrl bar;
    bar.Create(WS_CHILD, CRect(0, 0, 101, 10), &window, 1);
    bar.SetRange(100, 300);
    bar.SetPos(150);
    CThemeProgressCtrl progress;
    progress.SetProgressCtrl(&bar);
    // Position 150 is a quarter of the way from 100 to 300, which is 25 whole pixels of the 101.
    EXPECT_EQ(progress.GetFilledRect(), CRect(0, 0, 25, 10));
}

TEST(InfoWnd, ShowsItsColour) {
    CDialog panel;
    user::AddResources(R"(
        60112 DIALOG 0, 0, 120, 30
        BEGIN
            LTEXT "", 16, 8, 8, 90, 14
        END)");
    ASSERT_TRUE(panel.Create(60112));
    CInfoWnd info;
    info.SubclassDlgItem(16, &panel);
    panel.ShowWindow(SW_SHOW);
    COLORREF colour = 0;
    EXPECT_FALSE(info.GetFillColor(colour));
    info.SetFillColor(10, 120, 130);
    info.SetInfoText(std::string(80, 'i').c_str());
    CString text;
    EXPECT_TRUE(info.GetInfoText(text));
    EXPECT_EQ(text.GetLength(), 63);
    // The shorter text leaves the pixel read below to the fill colour.
    info.SetInfoText("Information");
    EXPECT_EQ(user::WidgetOf(panel, 16)->grab().toImage().pixelColor(120, 18), QColor(10, 120, 130));
}

}  // namespace
