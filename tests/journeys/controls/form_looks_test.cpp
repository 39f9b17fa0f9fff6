// The form's layout, on screens of several sizes and with each kind of device.
#include "Win/Source/preview/controls/form_controls.h"
#include "Win/Source/shell/busy.h"
#include "tests/support/program/studio.h"

namespace {

using namespace FormItem;

// Starts the program on simulated screens with simulated devices and checks how the form arranges
// its picture and controls. What a test needs of screen size, scale and devices is set in the m_
// members before Run; the work and the checks stand in the callback that Run gets. The controls
// are read from the live windows, so a test lets the picture or the program settle before it
// compares places, captions or pixels.
class FormLooks : public Studio {
protected:
    static void Maximize(User& user) {
        user.Do([&] { user.MainWindow().ShowWindow(SW_MAXIMIZE); });
        WaitForPicture(user);
    }
    static bool IsShown(UINT id) { return Form().GetDlgItem(id)->IsWindowVisible(); }

    // Hidden children are dropped first, since they may lie where a shown control lies. Of the
    // rest, the intersection with the form must equal the whole control, and two controls may
    // touch but not share a pixel.
    static void ExpectAllInSightAndApart() {
        std::vector<CWnd*> shown = Form().GetChildren();
        std::erase_if(shown, [](const CWnd* control) { return !control->IsWindowVisible(); });
        for (const CWnd* control : shown) {
            const CRect place = control->GetWindowRect();
            EXPECT_EQ(place & Form().GetWindowRect(), place) << control->GetDlgCtrlID();
            for (const CWnd* other : shown) {
                EXPECT_TRUE(other == control || (other->GetWindowRect() & place).IsRectEmpty())
                    << control->GetDlgCtrlID() << " and " << other->GetDlgCtrlID();
            }
        }
    }
};

TEST_F(FormLooks, FitsASmallScreenAtEachScale) {
    m_devices = "scanner";
    // What a desktop leaves of 1280 x 720.
    m_screenSize = {1280, 660};
    for (const int percent : {100, 150, 200}) {
        // The division by 100.0 keeps the fraction: 150 gives 1.5, where whole numbers would give
        // 1.
        m_screenScale = percent / 100.0;
        Run([&](User& user) {
            // Also in the window of the very first start.
            ExpectAllInSightAndApart();
            Maximize(user);
            user.SavePicture("scanner_empty_" + std::to_string(percent));
            ExpectAllInSightAndApart();
            // Of 1280 pixels the panel may thus take fewer than 280, at the largest scale too.
            EXPECT_GT(View().GetWindowRect().Width(), 1000);
        });
    }
}

TEST_F(FormLooks, OffersWhatTheDeviceHas) {
    m_devices = "scanner,back3";
    m_screenSize = {1280, 720};
    m_beforeStart = [](User&) { m_clock = new HurriedClock; };
    Run([&](User& user) {
        Maximize(user);
        ChooseDevice(user, "Film scanner");
        EXPECT_EQ(Form().GetDlgItemText(kTypeLabel), "Frame");
        EXPECT_TRUE(IsShown(kAutoFocus) && IsShown(kAutoFrame) && !IsShown(kNeutralPicker));
        EXPECT_FALSE(Form().GetDlgItem(kSaveButton)->IsWindowEnabled());
        user.Click(user.Control(Form(), kCaptureButton));
        // Taken before the wait, so that the form can be seen while the scan is still under way.
        user.SavePicture("scanner_busy");
        WaitForPicture(user);
        // With the overlay on, its opacity control joins the check below; the second press takes
        // it away again.
        Press(user, kOverlay);
        user.SavePicture("scanner_image");
        ExpectAllInSightAndApart();
        Press(user, kOverlay);

        ChooseDevice(user, "Camera back");
        EXPECT_EQ(Form().GetDlgItemText(kTypeLabel), "Type");
        EXPECT_EQ(Form().GetDlgItemText(kCaptureButton), "&Capture");
        EXPECT_EQ(Form().GetDlgItemText(kSaveButton), "Save...");
        EXPECT_TRUE(!IsShown(kAutoFocus) && !IsShown(kAutoFrame) && IsShown(kNeutralPicker));
        ExpectAllInSightAndApart();
        user.WaitUntil([] { return !Flow().GetTaskManager().HasOpenTasks(); });
    });
}

TEST_F(FormLooks, TheMaximizedPictureLeavesAColumnThatHidesItself) {
    m_devices = "scanner";
    m_screenSize = {1280, 720};
    Run([&](User& user) {
        const auto moveMouse = [&](int x) {
            // The form is told a screen point directly, x pixels from its left edge, so no real
            // mouse movement is needed.
            user.Do([x] { Form().TrackToolColumn(Form().GetWindowRect().TopLeft() + CSize(x, 100)); });
            WaitForPicture(user);
        };
        Maximize(user);
        const CRect normal = View().GetWindowRect();
        const CRect gridButton = Form().GetDlgItem(kGrid)->GetWindowRect();
        Press(user, kMaximize);
        // Seven pixels stay free at the left edge while the column is hidden.
        EXPECT_EQ(View().GetWindowRect().left, Form().GetWindowRect().left + 7);
        EXPECT_FALSE(IsShown(kCaptureButton));

        moveMouse(20);
        user.SavePicture("column");
        ExpectAllInSightAndApart();
        EXPECT_EQ(Form().GetDlgItemText(kCaptureButton), "Pr");
        EXPECT_TRUE(IsShown(kCaptureButton) && !IsShown(kSaveButton) && !IsShown(kWidth));
        moveMouse(600);
        EXPECT_FALSE(IsShown(kCaptureButton));

        moveMouse(20);
        // The lock keeps the column open while the mouse is at 600, where it would otherwise hide;
        // so Overlay can still be pressed.
        Press(user, kLockPanel);
        moveMouse(600);
        Press(user, kOverlay);
        EXPECT_FALSE(IsShown(kOverlayOpacity));
        Press(user, kMaximize);
        EXPECT_EQ(View().GetWindowRect(), normal);
        EXPECT_EQ(Form().GetDlgItem(kGrid)->GetWindowRect(), gridButton);
        EXPECT_TRUE(IsShown(kOverlayOpacity) && IsShown(kWidth) && !IsShown(kLockPanel));
    });
}

TEST_F(FormLooks, TheFocusMeterTurnsRedAndKeepsItsMarkerInSight) {
    m_devices = "scanner";
    Run([&](User& user) {
        CAutoFocusIndicator& meter = Form().GetControls().focusMeter;
        const int half = meter.GetClientRect().Height() / 2;
        const auto colourAt = [&](int value, int y) {
            user.Do([&] { meter.SetValue(value); });
            user.WaitUntilIdle();
            return user.GetPixel(meter, {4, y});
        };
        // Positive values lie below the middle, negative ones above. With a half of 100 pixels, 69
        // is looked for at 169 and is still green; -70 at 30 is red.
        EXPECT_EQ(colourAt(69, half + half * 69 / 100), RGB(0, 156, 0));
        EXPECT_EQ(colourAt(-70, half - half * 70 / 100), RGB(234, 0, 0));
        // A value beyond 100 would fall outside the meter; its marker stays on the last row.
        EXPECT_EQ(colourAt(180, meter.GetClientRect().Height() - 1), RGB(234, 0, 0));
        EXPECT_EQ(colourAt(CAutoFocusIndicator::kBlank, half), GetSysColor(COLOR_BTNFACE));
    });
}

TEST_F(FormLooks, ThePanelScrollsInALowWindow) {
    m_screenSize = {900, 420};
    Run([&](User& user) {
        Maximize(user);
        const CRect picture = View().GetWindowRect();
        user.Do([] { Form().SendMessage(WM_VSCROLL, SB_BOTTOM); });
        user.WaitUntilIdle();
        user.SavePicture("low");
        EXPECT_LE(Form().GetDlgItem(kSaveButton)->GetWindowRect().bottom, Form().GetWindowRect().bottom);
        // Scrolling moves the controls but must leave the picture where it was.
        EXPECT_EQ(View().GetWindowRect(), picture);
    });
}

}  // namespace
