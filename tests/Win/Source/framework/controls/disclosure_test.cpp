/*
 * Builds a dialog with three collapsible sections from a resource script and checks where its
 * controls end up as sections open, close and hide. The Sections constructor adds the template,
 * creates the dialog and shows it. The tests then use simulated input or the disclosure manager
 * and read positions back in pixels through Layout or Top.
 */
#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/framework/disclosure/disclosure_window.h"
#include "tests/support/dialog_user.h"

namespace {

// These numbers repeat the ids in the dialog template below and must change with it. The buttons
// have to stay consecutive, since InitDisclosureGroups counts up from kButton0.
enum : int {
    kTitle = 9,
    kButton0,
    kButton1,
    kButton2,
    kHeader0 = 20,
    kHeader1,
    kEdit0 = 30,
    kEdit1,
    kEdit2,
    kSecret
};

class Sections : public CDisclosureWindow<CDialog> {
public:
    Sections() {
        // 8 units are 13 pixels.
        user::AddResources(R"(
            60102 DIALOG 0, 0, 120, 160
            BEGIN
                LTEXT "Title", 9, 8, 0, 90, 8
                CONTROL "", 10, "Button", BS_OWNERDRAW | WS_TABSTOP, 8, 16, 12, 8
                LTEXT "First", 20, 24, 16, 60, 8
                EDITTEXT 30, 24, 32, 60, 16
                CONTROL "", 11, "Button", BS_OWNERDRAW | WS_TABSTOP, 8, 56, 12, 8
                LTEXT "Second", 21, 24, 56, 60, 8
                LTEXT "a", IDC_STATIC, 8, 72, 10, 8
                EDITTEXT 31, 24, 72, 40, 24
                EDITTEXT 33, 70, 72, 40, 16
                CONTROL "", 12, "Button", BS_OWNERDRAW | WS_TABSTOP, 8, 104, 12, 8
                LTEXT "b", IDC_STATIC, 8, 120, 10, 8
                EDITTEXT 32, 24, 120, 60, 16
            END)");
        Create(60102);
        // IsWindowVisible is also false for the children of a hidden parent, so without this
        // Layout would give -1 for all of them.
        ShowWindow(SW_SHOW);
    }
    using CDisclosureWindow::GetDisclosureManager;

    int Top(int id) { return GetWindowPosInParent(GetDlgItem(static_cast<UINT>(id))).y; }
    bool Shows(int id) { return GetDlgItem(static_cast<UINT>(id))->IsWindowVisible(); }
    // The client height comes first, then the children in template order, with -1 for a hidden
    // one.
    std::vector<int> Layout() {
        std::vector<int> tops{GetClientRect().Height()};
        for (const CWnd* child : GetChildren())
            tops.push_back(child->IsWindowVisible() ? GetWindowPosInParent(child).y : -1);
        return tops;
    }

    CDisclosureButton m_buttons[3];
    CDisclosureGroup m_groups[3];

private:
    void InitDisclosureGroups() override {
        for (UINT i = 0; i < 3; ++i)
            m_buttons[i].SubclassDlgItem(kButton0 + i, this);
    }
    std::unique_ptr<CDisclosureManager> CreateDisclosureManager() override {
        auto manager = std::make_unique<CDisclosureManager>();
        // The listed ids stay in view when their group is closed. Its other controls disappear,
        // even the IDC_STATIC labels that have no id of their own.
        manager->RegisterGroup(m_groups[0], this, "First", {kButton0, kHeader0});
        manager->RegisterGroup(m_groups[1], this, "Second", {kButton1, kHeader1});
        manager->RegisterGroup(m_groups[2], this, "Third", {kButton2});
        EXPECT_FALSE(manager->RegisterGroup(m_groups[2], this, "Again", {kButton2}));
        // Keeps kSecret hidden even while its group is open, hence the -1 before 169 in the
        // expanded layout.
        m_groups[1].AddSuppressed(kSecret);
        return manager;
    }
};

TEST(Disclosure, StartsClosedAndOpensToTheTemplatesLayout) {
    Sections window;
    // Each group frees its height less 16 pixels: 36, 49 and 36.
    EXPECT_THAT(window.Layout(),
                testing::ElementsAre(260 - 121, 0, 26, 26, -1, 55, 55, -1, -1, -1, 84, -1, -1));
    window.SetAllGroupsExpanded(true);
    EXPECT_THAT(window.Layout(),
                testing::ElementsAre(260, 0, 26, 26, 52, 91, 91, 117, 117, -1, 169, 195, 195));
}

TEST(Disclosure, ButtonWorksByMouseAndKeyboard) {
    Sections window;
    user::Click(window, kButton1);
    EXPECT_TRUE(window.IsGroupExpanded(1));
    EXPECT_EQ(window.Top(kButton2), 84 + 49);

    QWidget* button = user::WidgetOf(window, kButton1);
    QTest::mousePress(button, Qt::LeftButton);
    // x = 200 is beyond the 12 units of the button, so letting go there doesn't count as a click.
    QTest::mouseRelease(button, Qt::LeftButton, {}, QPoint(200, 5));
    EXPECT_TRUE(window.IsGroupExpanded(1)) << "let go outside";

    user::Press(window, kButton1, Qt::Key_Space);
    EXPECT_FALSE(window.Shows(kEdit1));
    EXPECT_EQ(window.Top(kButton2), 84);
}

TEST(Disclosure, HiddenGroupLeavesNoGapAndComesBackToItsPlace) {
    Sections window;
    const std::vector<int> closed = window.Layout();
    CDisclosureManager& manager = *window.GetDisclosureManager();
    manager.SetGroupExpanded(1, true);
    manager.ShowGroup(window.m_groups[1], false);
    manager.ShowGroup(window.m_groups[1], false);
    // The third button moves up to where the second group began. Hiding twice has the same effect
    // as hiding once.
    EXPECT_EQ(window.Top(kButton2), 55);
    EXPECT_FALSE(window.Shows(kHeader1));
    EXPECT_FALSE(DlgItemIsEnabled(&window, kEdit1));
    EXPECT_TRUE(DlgItemIsEnabled(&window, kSecret));

    manager.ShowGroup(window.m_groups[1], true);
    manager.ShowGroup(window.m_groups[1], true);
    // The group was open when it was hidden, but it comes back closed.
    EXPECT_EQ(window.Layout(), closed);
    EXPECT_TRUE(DlgItemIsEnabled(&window, kEdit1));
}

}  // namespace
