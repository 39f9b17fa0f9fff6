#include <gtest/gtest.h>

#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/windows/window_helpers.h"
#include "tests/platform/base/temporary_folder.h"
#include "tests/support/engine/application_stand_in.h"

namespace {

constexpr std::int32_t kIndex = 3;

class WindowPlacesTest : public testing::Test {
protected:
    WindowPlacesTest() {
        ResetApplicationStandIn();
        CFileSpec::SetPathSeparator('\\');
        GetApplicationStandIn().settingsFolder.SetPath(m_folder.Program("").String());
        // Places count only for preferences that found their file.
        CPreferencesPC().SavePreferences();
        // Made only now that the file exists; the object that wrote it was a temporary one.
        m_preferences = std::make_unique<CPreferencesPC>();
        // Without WS_VISIBLE the window begins hidden, which AHiddenWindowStaysHidden relies on.
        m_window.CreateEx(0, nullptr, "test", WS_POPUP, kPlace, nullptr);
    }
    ~WindowPlacesTest() override {
        // The preferences go first, while the application, separator and folder they were made
        // with are still in place.
        m_preferences.reset();
        ResetApplicationStandIn();
        CFileSpec::SetPathSeparator(':');
    }

    // Gives back the flag that was stored with the place, the last argument of StoreWindowState,
    // and not whether restoring worked.
    bool Restore(bool useStoredSize) {
        return m_preferences->RestoreWindowState(kIndex, m_window, useStoredSize);
    }

    static constexpr CRect kPlace{50, 60, 250, 160};
    TemporaryFolder m_folder;
    std::unique_ptr<CPreferencesPC> m_preferences;
    CWnd m_window;
};

TEST_F(WindowPlacesTest, AWindowComesBackToItsPlace) {
    m_window.ShowWindow(SW_SHOW);
    m_preferences->StoreWindowState(m_window, kIndex, false);
    m_window.MoveWindow(CRect(10, 10, 400, 400));
    m_window.ShowWindow(SW_HIDE);
    EXPECT_FALSE(Restore(true));
    EXPECT_EQ(m_window.GetWindowRect(), kPlace);
    EXPECT_TRUE(m_window.IsWindowVisible() && m_window.IsWindowEnabled());

    // Without the stored size it keeps its own.
    m_window.MoveWindow(CRect(10, 10, 400, 410));
    // The corner comes from the store and the size from the window: 400 - 10 = 390 wide and 410 -
    // 10 = 400 high.
    Restore(false);
    EXPECT_EQ(m_window.GetWindowRect(), CRect(kPlace.TopLeft(), CSize(390, 400)));

    // Zero for left and top is a real place and mustn't be taken for a missing one.
    constexpr CRect inTheCorner{0, 0, 210, 130};
    m_window.MoveWindow(inTheCorner);
    m_preferences->StoreWindowState(m_window, kIndex, false);
    m_window.MoveWindow(kPlace);
    Restore(true);
    EXPECT_EQ(m_window.GetWindowRect(), inTheCorner);
}

TEST_F(WindowPlacesTest, AHiddenWindowStaysHidden) {
    m_preferences->StoreWindowState(m_window, kIndex, false);
    m_window.ShowWindow(SW_SHOW);
    Restore(true);
    EXPECT_FALSE(m_window.IsWindowVisible() || m_window.IsWindowEnabled());
}

TEST_F(WindowPlacesTest, AWindowIsOpenThoughItsOwnerIsMinimized) {
    CWnd owner;
    CWnd owned;
    owner.CreateEx(0, nullptr, "owner", WS_POPUP, kPlace, nullptr);
    owned.CreateEx(0, nullptr, "owned", WS_POPUP | WS_MINIMIZEBOX, kPlace, &owner);
    // Stores anew at each call, so the answer follows the window's present state.
    const auto isStoredAsOpen = [&] {
        m_preferences->StoreWindowState(owned, kIndex, false);
        return m_preferences->GetWindowState(kIndex).m_open;
    };
    owner.ShowWindow(SW_SHOW);
    owned.ShowWindow(SW_SHOW);
    owned.ShowWindow(SW_MINIMIZE);
    EXPECT_FALSE(isStoredAsOpen());
    // The owned window is still minimized, but now its owner is too, so it counts as open.
    owner.ShowWindow(SW_MINIMIZE);
    EXPECT_TRUE(isStoredAsOpen());

    // KDE hides small windows so while another program is in front. The user can't.
    CWnd small;
    small.CreateEx(0, nullptr, "small", WS_POPUP, kPlace, nullptr);
    small.ShowWindow(SW_SHOW);
    small.ShowWindow(SW_MINIMIZE);
    m_preferences->StoreWindowState(small, kIndex, false);
    EXPECT_TRUE(m_preferences->GetWindowState(kIndex).m_open);
}

TEST_F(WindowPlacesTest, PlacesThatAreLostLeadToTheMiddle) {
    // With the flag set the height is stored as 1, though the window is 100 high.
    m_preferences->StoreWindowState(m_window, kIndex, true);
    EXPECT_EQ(m_preferences->GetWindowState(kIndex).Height(), 1);
    EXPECT_TRUE(Restore(true));
    const CPoint middle = GetPrimaryScreenRect().CenterPoint();
    EXPECT_NEAR(m_window.GetWindowRect().CenterPoint().x, middle.x, 1);

    m_preferences->SetWindowState(kIndex, 20, 20, 24, 200, false);
    EXPECT_FALSE(Restore(true));
    EXPECT_NEAR(m_window.GetWindowRect().CenterPoint().x, middle.x, 1);

    // Beyond the screen: at its middle.
    m_preferences->SetWindowState(kIndex, 10000, 20, 200, 200, false);
    Restore(true);
    // Here the left edge is put at the middle, not the window's centre: on a screen 1920 wide it
    // is at 960.
    EXPECT_EQ(m_window.GetWindowRect().left, GetPrimaryScreenRect().Width() / 2);

    // No place was stored.
    const CRect before = m_window.GetWindowRect();
    EXPECT_TRUE(m_preferences->ClearWindowState(kIndex));
    Restore(true);
    EXPECT_EQ(m_window.GetWindowRect(), before);
    EXPECT_FALSE(m_preferences->ClearWindowState(22));
}

// The default places were chosen for some other screen.
TEST_F(WindowPlacesTest, AtTheVeryFirstStartWindowsOpenInTheMiddle) {
    // The file must be gone before the new preferences are made. They then don't use even a place
    // stored a moment ago.
    std::filesystem::remove(m_folder.Host("Pref.xml"));
    m_preferences = std::make_unique<CPreferencesPC>();
    m_preferences->StoreWindowState(m_window, kIndex, false);
    Restore(true);
    EXPECT_NEAR(m_window.GetWindowRect().CenterPoint().x, GetPrimaryScreenRect().CenterPoint().x, 1);
}

TEST_F(WindowPlacesTest, AMaximizedWindowIsMaximizedAgain) {
    m_window.ShowWindow(SW_SHOWMAXIMIZED);
    m_preferences->StoreWindowState(m_window, kIndex, false);
    // A maximized window has the same marker in both fields instead of coordinates.
    EXPECT_EQ(m_preferences->GetWindowState(kIndex).m_right, -7913);
    EXPECT_EQ(m_preferences->GetWindowState(kIndex).m_bottom, -7913);
    // Back to normal and hidden, so that only Restore can have maximized it.
    m_window.ShowWindow(SW_SHOWNORMAL);
    m_window.ShowWindow(SW_HIDE);
    EXPECT_FALSE(Restore(true));
    EXPECT_TRUE(m_window.IsZoomed());
}

TEST(WindowHelpersTest, AcceptNoWindow) {
    EXPECT_EQ(GetWindowSize(nullptr), CSize());
    EXPECT_EQ(GetParentWindow(nullptr), nullptr);
    EXPECT_EQ(GetClipBox(nullptr), CRect());
    EXPECT_EQ(GetOwnerWindow(nullptr), nullptr);
    // These two return nothing to compare; the test only needs them to come back.
    RedrawView(nullptr, true);
    SendPaint(nullptr);
    EXPECT_FALSE(IsAltKeyDown() || IsReturnKeyDown());
}

}  // namespace
