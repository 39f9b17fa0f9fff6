/*
 * Checks free helper functions for rectangles, colours, window placement and menus against values
 * worked out by hand. The rectangle and colour tests need no window. The menu tests share a
 * fixture that gives a main window a small menu bar, because several of the helpers find the menu
 * through the application's main window instead of taking it as an argument.
 */
#include <gmock/gmock.h>

#include "Win/Source/framework/windows/drawing_functions.h"
#include "Win/Source/framework/windows/menu_functions.h"
#include "Win/Source/framework/windows/rect_functions.h"
#include "Win/Source/framework/windows/window_functions.h"
#include "platform/window/application.h"
#include "platform/window/desktop.h"
#include "tests/support/dialog_user.h"

namespace {

using testing::ElementsAre;

TEST(RectFunctions, HitTestFindsBandsAndCorners) {
    using enum RectHit;
    // The border is 10 thick. In a corner the plain test prefers the sides to top and bottom: (5,
    // 5) is Left, and TopLeft once corners are asked for. (100, 50) lies on the edge itself and
    // still counts as Right, while (100, 500) has the same x but is Outside.
    const struct {
        CPoint point;
        RectHit plain, withCorners;
    } cases[] = {{{50, 50}, Inside, Inside},     {{90, 50}, Inside, Inside},
                 {{5, 50}, Left, Left},          {{50, 5}, Top, Top},
                 {{100, 50}, Right, Right},      {{50, 95}, Bottom, Bottom},
                 {{5, 5}, Left, TopLeft},        {{95, 5}, Right, TopRight},
                 {{5, 95}, Left, BottomLeft},    {{95, 95}, Right, BottomRight},
                 {{100, 500}, Outside, Outside}, {{200, 200}, Outside, Outside}};
    for (const auto& [point, plain, withCorners] : cases) {
        // The corners of this rectangle are swapped, which must not change the answer.
        EXPECT_EQ(HitTestRectBorder(CRect(100, 100, 0, 0), point, 10, false), plain)
            << point.x << "," << point.y;
        EXPECT_EQ(HitTestRectBorder(CRect(0, 0, 100, 100), point, 10, true), withCorners)
            << point.x << "," << point.y;
    }
}

TEST(RectFunctions, FitMoveAndTurn) {
    CRect rect(0, 0, 3000, 2000);
    // The width decides: 600 / 3000 is 0.2, which gives 600 x 400, and centring leaves 100 above
    // and below.
    ScaleRectToFit(rect, CRect(0, 0, 600, 600), true);
    EXPECT_EQ(rect, CRect(0, 100, 600, 500));
    rect = CRect(0, 0, 20, 30);
    ScaleRectToFit(rect, CRect(0, 0, 600, 300), false);
    EXPECT_EQ(rect, CRect(0, 0, 200, 300));
    // The height follows from the width: 200 * 0.7525 is 150.5, rounded up to 151.
    FitRectToAspect(false, rect, 0.7525);
    EXPECT_EQ(rect.bottom, 151);

    rect = CRect(-30, -5, 90, 15);
    // A width of 120 can't fit into 100, so the right edge is brought to 100 and the left one
    // stays outside at -20.
    MoveRectInside(CRect(0, 0, 100, 100), rect);
    EXPECT_EQ(rect, CRect(-20, 0, 100, 20));
    EXPECT_EQ(RotateRect90(CRect(10, 20, 50, 40)), CRect(20, 10, 40, 50));
    EXPECT_EQ(RectToString(MakeNormalizedRect({9, 2}, {1, 5})), "{l=1, t=2, r=9, b=5 w:8 h:3}");
}

TEST(DrawingFunctions, BlendOnlyWithinTheirRange) {
    EXPECT_EQ(LightenColor(0.7, RGB(0, 100, 255)), RGB(178, 208, 255));
    // 101 * 0.75 is 75.75 and comes out as 75: the fraction is dropped.
    EXPECT_EQ(DarkenColor(0.25, RGB(0, 101, 255)), RGB(0, 75, 191));
    EXPECT_EQ(LightenColor(1.5, RGB(1, 2, 3)), RGB(1, 2, 3));
}

TEST(WindowFunctions, SizeTheClientAreaAndKeepWindowsWithinReach) {
    CDialog dialog;
    ASSERT_TRUE(dialog.Create(138));
    ResizeClientRect(CRect(40, 60, 340, 260), &dialog);
    EXPECT_EQ(dialog.GetClientRect(), CRect(0, 0, 300, 200));
    EXPECT_EQ(GetWindowPosInParent(&dialog), CPoint(40, 60));
    for (const CPoint lost : {CPoint(-5000, 20), CPoint(9000, 9000)}) {
        MoveWindowToStoredPosition(dialog, lost);
        // The intersection equals the window's rectangle only if the whole window is on the
        // screen.
        EXPECT_EQ(dialog.GetWindowRect() & GetVirtualScreenRect(), dialog.GetWindowRect());
    }
}

class MenuFunctions : public testing::Test {
protected:
    void SetUp() override {
        user::AddResources(R"(
            60103 MENU
            BEGIN
                POPUP "File"
                BEGIN
                    MENUITEM "Open", 13525
                    MENUITEM SEPARATOR
                    POPUP "More"
                    BEGIN
                        MENUITEM "Deep", 300
                    END
                END
                POPUP "Edit"
                BEGIN
                    MENUITEM "Cut", 13526, GRAYED
                    MENUITEM "Paste", 201
                END
            END)");
        ASSERT_TRUE(m_bar.LoadMenu(60103) && m_window.Create(138) && m_window.SetMenu(&m_bar));
        m_application.m_pMainWnd = &m_window;
    }
    // m_window is destroyed before m_application, which must not be left pointing to it.
    void TearDown() override { m_application.m_pMainWnd = nullptr; }
    static std::vector<std::int32_t> Ids() {
        std::vector<std::int32_t> ids;
        CollectMenuCommandIds(ids);
        return ids;
    }

    CWinApp m_application;
    CMenu m_bar;
    CDialog m_window;
};

TEST_F(MenuFunctions, InsertAndRemoveCommandsOfTheMainWindow) {
    // 300 sits in the nested More popup and still counts as taken, although RemoveMenuCommand
    // below doesn't reach it there.
    EXPECT_FALSE(InsertMenuCommandBefore(201, 300, "There already"));
    EXPECT_FALSE(InsertMenuCommandBefore(999, 202, "Nowhere"));
    EXPECT_TRUE(InsertMenuCommandBefore(201, 202, "Copy"));
    // A separator is listed as 0 and a nested popup as -1, without the commands inside it.
    EXPECT_THAT(Ids(), ElementsAre(13525, 0, -1, 13526, 202, 201));
    EXPECT_FALSE(RemoveMenuCommand(300)) << "only in the bar's own popups";
    EXPECT_TRUE(RemoveMenuCommand(201));
    EXPECT_THAT(Ids(), ElementsAre(13525, 0, -1, 13526, 202));

    std::vector<std::int32_t> ids;
    // ids is empty, so 13525 and 13526 are passed over because the menu uses them. The second
    // range has no other number to offer, hence -1.
    EXPECT_EQ(FindUnusedCommandId(ids, 13525, 16025), 13527);
    EXPECT_EQ(FindUnusedCommandId(ids, 13525, 13526), -1);
}

TEST_F(MenuFunctions, ChangeTextsAndCopyItems) {
    CMenu* edit = m_bar.GetSubMenu(1);
    EXPECT_TRUE(MenuSetItemText(edit, 0, "Schneiden", MF_BYPOSITION));
    EXPECT_EQ(MenuFindItemByText(edit, "SCHNEIDEN"), 0);
    EXPECT_EQ(edit->GetMenuState(13526, MF_BYCOMMAND), MF_GRAYED);

    // Position 1 counts in both menus: Edit keeps its first item, loses Paste, and gets the
    // separator and the More popup of File, contents included.
    CopyMenuItems(m_bar.GetSubMenu(0), edit, 1);
    EXPECT_THAT(Ids(), ElementsAre(13525, 0, -1, 13526, 0, -1));
    EXPECT_EQ(MenuFindCommandPos(edit->GetSubMenu(2), 300), 0);

    std::map<std::int32_t, CString> texts{{13525, "Kept"}};
    // A popup on the bar is filed under its position, a command under its id. A text that is
    // already in the map stays.
    CollectMenuTexts(texts, true);
    EXPECT_EQ(texts[1], "Edit");
    EXPECT_EQ(texts[300], "Deep");
    EXPECT_EQ(texts[13525], "Kept");
}

}  // namespace
