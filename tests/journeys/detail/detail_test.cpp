// The detail window, the exposure window and live video, with simulated devices.

#include "Win/Cross/Source/camera/camera_pc.h"
#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/preview/controls/form_controls.h"
#include "Win/Source/preview/view/preview_grid.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/busy.h"
#include "Win/Source/shell/tool_windows/tool_windows.h"
#include "Win/Source/tools/detail/detail_view.h"
#include "Win/Source/tools/detail/detail_window.h"
#include "Win/Source/tools/exposure/exposure_window.h"
#include "Win/Source/tools/live_video/focus_meter.h"
#include "Win/Source/tools/live_video/live_video_window.h"
#include "engine/capture/devices/device.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/imagemodel/frames/frame_manager.h"
#include "engine/pipeline/live_video/live_video_params.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "platform/window/dialogs/message_box.h"
#include "simulators/back/bank_back.h"
#include "simulators/back/edition_back.h"
#include "simulators/back/old_back.h"
#include "simulators/scanner/simulated_scanner.h"
#include "tests/support/program/studio.h"

#include <fstream>
#include <numeric>

namespace {

// Drives the program through its form, menus and tool windows against simulated scanners and
// camera backs, then compares what the windows show with saved files, with the state of the
// simulated device or with the messages told to the user. The devices are declared before Run, and
// the pointer to a back lets a test change light, scene or faults while the program works. The
// detail tests turn places of the upright image into clicks and read the pixels of the first view;
// the live video tests wait for a first frame before they act. After an action a test waits for a
// picture, a window or a condition, since the program goes on working after the click.
class ToolJourney : public Studio {
protected:
    template <class Back>
    void ConnectBack() {
        // The pointer is set when the devices are attached, so m_back can be used from inside Run
        // but not while the test is still preparing.
        Connect(
            [this](SimulatedDevices& devices) { m_back = &devices.Attach<Back>(BackSetup{.stored = {}}); });
    }
    // Two waits are needed: the form must first have taken the camera, and the work that follows
    // from that must then have come to rest.
    static void WaitForBack(User& user) {
        user.WaitUntil([] { return Form().IsCameraInUse(); });
        user.WaitUntilIdle();
    }
    // The type is chosen explicitly, so that the result does not depend on what the form has
    // selected at its start. Later captures in a test can press the button alone.
    static void Capture(User& user) {
        WaitForBack(user);
        user.Select(user.Control(Form(), kTypeCombo), "Single Shot");
        Press(user, kCaptureButton);
    }
    // Beside the picture, where it takes no clicks away from the form.
    static CWnd& Open(User& user, const std::string& name) {
        user.Choose(name);
        CWnd& window = user.WaitForWindow(name);
        // The flags make Windows ignore the zero size and the null window, so that the call moves
        // the window and changes nothing else.
        user.Do([&] { window.SetWindowPos(nullptr, 1100, 60, 0, 0, SWP_NOSIZE | SWP_NOZORDER); });
        return window;
    }
    // Returned by reference: a setter called on the result changes the preferences of the running
    // program, without a copy to write back.
    static CPreferences& Preferences() { return *GetApp()->GetPreferences(); }

    CSimulatedBack* m_back = nullptr;
};

// --- The detail window ---

class DetailJourney : public ToolJourney {
protected:
    // The numbers must agree with the control IDs of the detail window, because the tests look its
    // controls up by them.
    enum Item : UINT {
        kRemove = 304,
        kAdd = 305,
        kZoomIn = 1704,
        kZoomText = 1706,
        kMagnifier = 1707,
        kHold = 1713
    };
    // In the upright image: among the patches of the chart.
    static constexpr Fraction kSpot{0.47, 0.8};

    // Gives the tests below a scanner by default. Those that need a back, or a pointer to the
    // scanner, name their own devices before they call Run.
    DetailJourney() {
        Connect([](SimulatedDevices& devices) { devices.Attach<CSimulatedScanner>(); });
    }
    // Looked up at each call instead of being kept, since the tests add views and start the
    // program more than once.
    static TDetailView& First() { return TDetailWindow::Get()->GetView(0); }
    // Clicking the view starts the picking, and the click in the main picture ends it at `place`,
    // a fraction of the upright image. The ASSERT at the end leaves this function only; the
    // calling test goes on.
    static void Pick(User& user, Fraction place) {
        user.Click(First());
        user.Do([&] {
            // The drag has no move before its press.
            First().Select();
            View().GetToolManager()->GetActiveHandler()->HandleMouseMove(0, ToView(place));
        });
        user.Click(View(), ToView(place));
        WaitForPicture(user);
        ASSERT_TRUE(First().HasFullPicture());
    }
    // Returns a copy, so that a test can compare the pixels of before with those of after a
    // change. Each pixel takes four bytes: blue, green, red and one more.
    static std::vector<std::uint8_t> Pixels() {
        const auto pixels = First().GetPicture().GetPixels();
        return {pixels.begin(), pixels.end()};
    }
    // Changes the correction and asks for a new preview within one Do, then waits. Callers can
    // therefore read the new pixels at once.
    static void ChangeCorrection(User& user, const std::function<void(CImageCorrection&)>& change) {
        user.Do([&] {
            change(*GetImageCorrection());
            View().UpdatePreview();
        });
        WaitForPicture(user);
    }
    // The sharpening stays switched on even for an amount of 0, so that two calls with different
    // amounts differ in the amount alone.
    static void Sharpen(User& user, std::int16_t amount) {
        ChangeCorrection(user, [&](CImageCorrection& correction) {
            correction.SetApplyUSM(true);
            correction.SetUSMAmount(amount);
        });
    }

    // The mean difference between the first view and the place of the file near `centre` that fits it best.
    static double CompareWithFile(const ImagePixels& file, Fraction centre) {
        const CImageDIB& picture = First().GetPicture();
        // The place where the view should lie in the file, in pixels of the file. `centre` must be
        // given in the file's orientation, not in that of the upright image.
        const CRect region = PlaceDetailRegion({centre.x, centre.y}, picture.GetSize(),
                                               {static_cast<int>(file.width), static_cast<int>(file.height)});
        // The margin is larger than the reach, so a shifted comparison stays inside the region:
        // the leftmost column read is 12 - 6 = 6 pixels right of its edge.
        constexpr int reach = 6, margin = 12;
        double best = 255;
        // One counter runs through all 13 x 13 = 169 shifts. Shift 0 is (-6, -6), shift 84 is (0,
        // 0) because 84 is 6 * 13 + 6, and shift 168 is (6, 6).
        for (int shift = 0; shift < (2 * reach + 1) * (2 * reach + 1); ++shift) {
            const CPoint corner =
                region.TopLeft() + CSize(shift % (2 * reach + 1) - reach, shift / (2 * reach + 1) - reach);
            double sum = 0, count = 0;
            // Every second row is enough for a mean. A picture of 24 pixels or less in one
            // direction gives no samples; 0 / 0 is then not less than 255, and the result stays at
            // 255.
            for (int y = margin; y < picture.GetHeight() - margin; y += 2) {
                for (int x = margin; x < picture.GetWidth() - margin; ++x, ++count) {
                    // Green is the second value in both layouts, though the view has four bytes
                    // for each pixel and the file has three samples.
                    const int green = picture.GetBits()[4 * (y * picture.GetWidth() + x) + 1];
                    sum +=
                        std::abs(green - file.samples[3 * ((corner.y + y) * file.width + corner.x + x) + 1]);
                }
            }
            best = std::min(best, sum / count);
        }
        return best;
    }
};

TEST_F(DetailJourney, AScansDetailIsTheSavedFilesInEveryRotation) {
    Run([&](User& user) {
        Press(user, kCaptureButton);
        // One of the scanner's own, so that the pixels of both scans lie on the same grid.
        const auto resolution = std::lround(GetImageData()->GetActiveSource()->ChooseScanResolution());
        user.Do([&] { GetImageDescription()->SetResolution(static_cast<std::uint16_t>(resolution)); });
        ASSERT_TRUE(GetImageDescription()->GetAutoFocus());
        CWnd& window = Open(user, "Detail");
        user.Do([&] { window.SetWindowPos(nullptr, 0, 780, 0, 0, SWP_NOSIZE | SWP_NOZORDER); });
        ChangeCorrection(user, [](CImageCorrection& correction) { correction.SetApplyDust(true); });
        // A strong amount, so that a detail shown without it would be clearly different from the
        // file.
        Sharpen(user, 400);
        // The picture is mirrored before the first turn, so the four passes test mirroring and
        // rotation together.
        Press(user, kMirror);
        for (int turn = 0; turn < 4; ++turn) {
            SCOPED_TRACE(turn);
            Pick(user, kSpot);
            // The click that picks the detail must not be taken for the start of a crop, which
            // would also change the saved file.
            EXPECT_FALSE(GetImageDescription()->HasCrop() && View().HasCrop());
            const std::string name = "scan" + std::to_string(turn) + ".tif";
            SaveAs(user, name);
            const ImagePixels file = Load(name);
            // The file is written as turned on the form, while kSpot refers to the upright image;
            // Orient brings the place into the file's orientation.
            const double sharpened = CompareWithFile(file, Orient(kSpot));
            EXPECT_LT(sharpened, 1);
            if (turn == 0) {
                user.SavePicture("detail_scan");
                Sharpen(user, 0);
                // A check of the comparison itself: without sharpening, the view must fit the same
                // file worse by more than 0.3 levels. Otherwise the limit of 1 above would say
                // little about the sharpening.
                EXPECT_GT(CompareWithFile(file, Orient(kSpot)), sharpened + 0.3);
                Sharpen(user, 400);
                user.Do([] { TDetailWindow::Get()->ReprocessViews(false); });
            }
            Press(user, kRotateClockwise);
            user.Do([] { Form().OnFitToWindow(); });
        }
    });
}

TEST_F(DetailJourney, TheRepairShowsWithoutANewScan) {
    // Kept for the holder, which knows where on the film the specks of dust lie.
    CSimulatedScanner* scanner = nullptr;
    Connect([&](SimulatedDevices& devices) { scanner = &devices.Attach<CSimulatedScanner>(); });
    Run([&](User& user) {
        Press(user, kCaptureButton);
        user.Select(user.Control(Form(), kResolutionCombo), "1200");
        CImageDescription& description = *GetImageDescription();
        Open(user, "Detail");
        const FilmPoint speck = scanner->GetHolder().Locate(kDustSpecks[0]);
        const float top =
            GetFrameManager().GetFrameFactor(description.GetFrame(), description.GetFrameVariant());
        // Turns a place on the film into a fraction of the picture. Across is counted from the
        // middle, so 0 becomes 0.5 and a quarter of the width becomes 0.75; along is counted from
        // the top of the chosen frame.
        Pick(user, {speck.across / GetDeviceScanner()->GetMaxWidth() + 0.5,
                    (speck.along - top) / GetDeviceScanner()->GetMaxHeight()});
        // A speck is dark, so the darkest green value in the view tells whether it is still there.
        // The index starts at 1 and goes on by 4 to meet green alone.
        const auto darkestGreen = [] {
            const auto pixels = Pixels();
            int darkest = 255;
            for (std::size_t at = 1; at < pixels.size(); at += 4)
                darkest = std::min<int>(darkest, pixels[at]);
            return darkest;
        };
        const int dusty = darkestGreen();
        ChangeCorrection(user, [](CImageCorrection& correction) {
            correction.SetApplyDust(true);
            correction.SetDustLevel(80);
        });
        // Neither a pick nor a capture follows the change of the correction, so the brighter
        // pixels have to come from the detail already there. With a darkest value of 30 before,
        // more than 70 is expected.
        EXPECT_GT(darkestGreen(), dusty + 40);
    });
}

TEST_F(DetailJourney, ACapturesDetailIsTheSavedFiles) {
    ConnectBack<CSimulatedBankBack>();
    Run([&](User& user) {
        Capture(user);
        CWnd& window = Open(user, "Detail");
        user.Do([&] { window.SetWindowPos(nullptr, 1650, 60, 0, 0, SWP_NOSIZE | SWP_NOZORDER); });
        Sharpen(user, 300);
        // Turned before the pick, so that the place clicked and the place in the file both have to
        // follow the rotation.
        Press(user, kRotateClockwise);
        Pick(user, kSpot);
        user.SavePicture("detail_capture");
        SaveAs(user, "shot.tif");
        EXPECT_LT(CompareWithFile(Load("shot.tif"), Orient(kSpot)), 1);

        // A new output size must bring new pixels to the view without a second pick, and the view
        // must end with a full picture again.
        const auto before = Pixels();
        user.Enter(user.Control(Form(), kZoomField), "60");
        WaitForPicture(user);
        EXPECT_TRUE(First().HasFullPicture());
        EXPECT_NE(Pixels(), before) << "the scale is that of the output";
    });
}

TEST_F(DetailJourney, AHeldViewWaitsAndTheViewsComeBackAtTheNextStart) {
    m_screenScale = 2;
    Run([&](User& user) {
        Press(user, kCaptureButton);
        CWnd& window = Open(user, "Detail");
        user.Do([&] { window.SetWindowPos(nullptr, 1100, 20, 0, 0, SWP_NOSIZE | SWP_NOZORDER); });
        // With a single view left there is nothing that may be removed.
        EXPECT_FALSE(DlgItemIsEnabled(&window, kRemove));
        // Draws a crop from 20 to 60 percent of the width. The pick that follows lies inside it,
        // where a click taken by the crop tool could have changed it.
        user.Drag(View(), ToView({0.2, 0.3}), ToView({0.6, 0.9}));
        const float cropWidth = GetImageDescription()->GetCropWidth();
        Pick(user, {0.3, 0.8});
        EXPECT_FLOAT_EQ(GetImageDescription()->GetCropWidth(), cropWidth);
        // The picking gives way to the tool that was active before it.
        EXPECT_EQ(View().GetToolManager()->GetActiveTool(), Tool::Crop);
        const auto before = Pixels();
        user.Click(user.Control(window, kHold));
        // Gray is an easy change to detect: the held view must keep its coloured pixels through
        // the new preview.
        ChangeCorrection(user, [](CImageCorrection& correction) { correction.SetMode(kModeGray); });
        EXPECT_EQ(Pixels(), before);
        // A held view does not become active by a click, so it cannot be given a new place either.
        user.Click(First());
        EXPECT_FALSE(First().IsActive());
        // Releasing the hold makes up for the change that was missed, without another change of
        // the correction.
        user.Click(user.Control(window, kHold));
        const auto grey = Pixels();
        EXPECT_NE(grey, before);
        // Dividing by 8 and multiplying by 4 gives the first byte of a pixel near the middle:
        // 40000 bytes give 20000. In a gray pixel, blue there equals red two bytes on.
        EXPECT_EQ(grey[grey.size() / 8 * 4], grey[grey.size() / 8 * 4 + 2]);

        user.Click(user.Control(window, kMagnifier));
        // Called directly with a place, since the magnifier would otherwise follow the real mouse.
        user.Do([] { TDetailWindow::Get()->TrackMagnifier(0.5, 0.2); });
        EXPECT_NE(Pixels(), grey);
        user.Click(user.Control(window, kMagnifier));
        // The magnifier shows its picture for a time; the picked detail must come back unchanged
        // when it is switched off.
        EXPECT_EQ(Pixels(), grey);

        const CSize view = First().GetWindowRect().Size();
        user.Click(user.Control(window, kAdd));
        user.Click(user.Control(window, kAdd));
        user.Click(user.Control(window, kZoomIn));
        EXPECT_EQ(window.GetDlgItemText(kZoomText), "200%");
        // Zooming enlarges what the view shows, not the view, so the other two keep their room.
        EXPECT_EQ(First().GetWindowRect().Size(), view);
        // Views are counted from 0: after two additions the newest is number 2, and it is the
        // active one.
        EXPECT_TRUE(TDetailWindow::Get()->GetView(2).IsActive());
        user.SavePicture("detail_three_views");
        user.Do([&] { window.SendMessage(WM_CLOSE); });
        EXPECT_EQ(View().GetToolManager()->GetActiveTool(), Tool::Crop);
    });
    // A second start of the program, which has to find the three views again though their window
    // was closed before the end.
    Run([&](User&) {
        EXPECT_EQ(TDetailWindow::Get()->GetViewCount(), 3);
        EXPECT_NEAR(First().GetWindowRect().Width(), 187, 2);
    });
}

TEST_F(DetailJourney, ANewImageLeavesNoDetailOfTheOldOne) {
    Connect([this](SimulatedDevices& devices) {
        devices.Attach<CSimulatedScanner>();
        m_back = &devices.Attach<CSimulatedBankBack>(BackSetup{.stored = {}});
    });
    Run([&](User& user) {
        ChooseDevice(user, "Film scanner");
        Press(user, kCaptureButton);
        CWnd& window = Open(user, "Detail");
        user.Do([&] { window.SetWindowPos(nullptr, 1650, 60, 0, 0, SWP_NOSIZE | SWP_NOZORDER); });
        Pick(user, kSpot);
        Press(user, kCaptureButton);
        // The new scan makes the old detail invalid, and a detail of it would have to be scanned
        // first; so no full picture may be shown yet.
        EXPECT_FALSE(First().HasFullPicture());

        // The mean runs over all bytes, the fourth of each pixel included. It serves to compare
        // views with one another and is no brightness in levels.
        const auto brightness = [] {
            const auto pixels = Pixels();
            return std::accumulate(pixels.begin(), pixels.end(), 0.0) / pixels.size();
        };
        ChooseDevice(user, "Camera back");
        Capture(user);
        Pick(user, {0.5, 0.2});
        const double bright = brightness();
        m_back->SetLight(0.1f);
        Press(user, kCaptureButton);
        // Unlike after a scan, the view of a capture is filled again without a new pick, since the
        // whole picture has been read from the back.
        ASSERT_TRUE(First().HasFullPicture());
        EXPECT_LT(brightness(), bright - 30);
        const auto dark = Pixels();
        user.Click(user.Control(window, kHold));
        // The light is restored while the view is held, so a view that took the new capture by
        // mistake would be much brighter than `dark`.
        m_back->SetLight(1);
        Press(user, kCaptureButton);
        EXPECT_EQ(Pixels(), dark) << "a held view keeps its picture";
        user.Click(user.Control(window, kHold));
        WaitForPicture(user);
        EXPECT_GT(brightness(), bright - 10) << "and gets the new one afterwards";
    });
}

TEST_F(DetailJourney, ClosingTheTextureWindowEndsThePicking) {
    Run([&](User& user) {
        Press(user, kCaptureButton);
        CWnd& texture = Open(user, "Texture");
        Open(user, "Detail");
        user.Click(First());
        // Both checks and the closing stand in one Do, so the picking has to end with the close
        // message itself and not in later idle work.
        user.Do([&] {
            EXPECT_EQ(View().GetToolManager()->GetActiveTool(), Tool::DetailPicker);
            texture.SendMessage(WM_CLOSE);
            EXPECT_NE(View().GetToolManager()->GetActiveTool(), Tool::DetailPicker);
        });
    });
}

// --- The exposure window ---

TEST(ExposureMeter, ClippingCountsOnlyBeyondTheFullScale) {
    EXPECT_EQ(CExposureView::ComputeLevel(255, 0), 90);
    // Without clipping, 255 gives 90 and the rest follows in proportion: 200 * 90 / 255 is 70.6,
    // shown as 70. A second argument of 0.01 does not change that yet.
    EXPECT_EQ(CExposureView::ComputeLevel(200, 0.01), 70);
    // From 0.02 on, the clipping decides: the same brightness of 200 now gives 91, above the 90
    // that an unclipped picture can reach.
    EXPECT_EQ(CExposureView::ComputeLevel(200, 0.02), 91);
    EXPECT_EQ(CExposureView::ComputeLevel(255, 1), 100);
}

TEST_F(ToolJourney, TheExposureWindowDrivesTheBodyAndMetersTheCapture) {
    enum Item : UINT { kShutter = 1232, kAperture = 1233, kAdvice = 1236, kWhite = 1993, kActive = 1994 };
    ConnectBack<CSimulatedBankBack>();
    Run([&](User& user) {
        WaitForBack(user);
        EXPECT_THAT(Form().ListRemoteShutterSpeeds(), testing::Contains("44!15++"));
        Capture(user);
        auto& window = dynamic_cast<CExposureWindow&>(Open(user, "Exposure"));
        // The control is a switch, so it is clicked only when the camera control is off; a click
        // in the other case would turn it off.
        if (!window.IsCameraControlEnabled()) user.Click(user.Control(window, "Enable camera control"));
        user.Select(user.Control(window, kShutter), "1/250");
        user.Select(user.Control(window, kAperture), "11");
        // The image keeps codes, not the values themselves: here 6 stands for 1/250 and 15 for an
        // aperture of 11.
        EXPECT_EQ(GetImageDescription()->GetExposure(), 6);
        EXPECT_EQ(GetImageDescription()->GetAperture(), 15);
        Press(user, kCaptureButton);
        // A 250th of a second is 4000 microseconds.
        EXPECT_NEAR(m_back->GetBody().shutterMicroseconds, 4000, 200);
        // The simulated body counts the aperture in tenths, so 11 is expected as 110.
        EXPECT_NEAR(m_back->GetBody().aperture, 110, 4);
        EXPECT_EQ(window.GetDlgItemText(kAdvice), "Increase exposure level");
        EXPECT_LT(Form().GetControls().exposureMeter.GetLevel(), 75);
        user.SavePicture("exposure");

        user.Do([&] {
            EXPECT_TRUE(window.SetIso(200));
            EXPECT_EQ(Form().GetCamera()->GetExposureScale(), 200);
            // A value that the window does not have is refused, and the one chosen before must
            // stay: ISO 200 and aperture code 15.
            EXPECT_FALSE(window.SetIso(120));
            EXPECT_FALSE(window.SetApertureCode(40));
            EXPECT_EQ(window.GetIso(), 200);
            EXPECT_EQ(GetImageDescription()->GetAperture(), 15);

            // A time that the list lacks is left alone; one that it has goes to the camera.
            GetImageDescription()->SetExposure(77);
            window.OnImageChanged();
            EXPECT_EQ(GetImageDescription()->GetExposure(), 77);
            EXPECT_EQ(Form().GetCamera()->GetShutterIndex(), 6);
            GetImageDescription()->SetExposure(13);
            window.OnImageChanged();
            EXPECT_EQ(Form().GetCamera()->GetShutterIndex(), 13);
            // The sign is shown by hand, as no custom white has been taken yet; only so can the
            // test see that Reset hides it.
            window.GetDlgItem(kActive)->ShowWindow(SW_SHOW);
        });
        user.Click(user.Control(window, kWhite));
        CWnd& question = user.WaitForWindow("Custom White");
        user.SavePicture("custom_white");
        user.Click(user.Control(question, "Reset"));
        user.WaitUntilIdle();
        EXPECT_FALSE(window.GetDlgItem(kActive)->IsWindowVisible());

        m_back->SetLight(30);
        Press(user, kCaptureButton);
        EXPECT_EQ(window.GetDlgItemText(kAdvice), "Decrease exposure level");
        // The colour of an overexposed place is kept first, because marking shows itself just as a
        // change of colour there.
        const COLORREF clipped = user.GetPixel(View(), ToView({0.5, 0.1}));
        user.Click(user.Control(window, "Mark overexposed in preview"));
        WaitForPicture(user);
        EXPECT_NE(user.GetPixel(View(), ToView({0.5, 0.1})), clipped);

        SaveAs(user, "shown.tif");
        // An opened file is not a capture, yet the exposure window has to stay open for it.
        user.Do([&] { Form().OpenTiff(MakeFileSpec(InHome("shown.tif"))); });
        WaitForPicture(user);
        EXPECT_TRUE(window.IsWindowVisible()) << "The next picture is a capture";
        user.Choose("Exposure");
        EXPECT_FALSE(window.IsWindowVisible());
    });
}

// A card that is a little darker on one side.
class WhiteCard : public CScene {
public:
    float GetWidth() const override { return 1.5f; }
    // Fills one run of pixels, moving right by step.x each time; point is a copy, so the caller's
    // stays as it was. The height plays no part.
    void Render(ScenePoint point, ScenePoint step, std::span<SceneColour> pixels) const override {
        for (SceneColour& pixel : pixels) {
            // From 0.5 at x = 0 the level falls to 0.35 at x = 1.5, the width of the card. Equal
            // values in all three colours keep it neutral.
            const float level = 0.5f - 0.1f * point.x;
            pixel = {level, level, level};
            point.x += step.x;
        }
    }
};

TEST_F(ToolJourney, CustomWhiteTakesOnlyAWhiteSurfaceAndInterruptsTheDevelopmentOfACapture) {
    enum Item : UINT { kWhite = 1993, kActive = 1994 };
    ConnectBack<CSimulatedBankBack>();
    Run([&](User& user) {
        WaitForBack(user);
        CCaptureFlow& flow = *Form().GetCaptureFlow();
        CWnd& window = Open(user, "Exposure");
        // Goes through the same question as the user: OK takes the current capture as white. The
        // boxes it may raise have to be announced with ExpectBox before it is called.
        const auto useCapture = [&] {
            user.Click(user.Control(window, kWhite));
            user.Click(user.Control(user.WaitForWindow("Custom White"), IDOK));
            user.WaitUntilIdle();
        };
        // The first attempt has no capture at all; the second has one, but of the usual scene,
        // which is not a plain surface. Both must end in the same message.
        user.ExpectBox("take a picture of a white or gray surface");
        useCapture();
        Press(user, kCaptureButton);
        user.ExpectBox("take a picture of a white or gray surface");
        useCapture();
        // A refused surface must leave neither the sign in the window nor a custom white in the
        // camera.
        EXPECT_FALSE(window.GetDlgItem(kActive)->IsWindowVisible() || Form().GetCamera()->HasCustomWhite());

        m_back->SetScene(std::make_shared<WhiteCard>());
        user.Click(user.Control(window, kWhite));
        CWnd& question = user.WaitForWindow("Custom White");
        {
            // Keeps the timer from ending the development, and from taking it up again.
            const CBusyLock busy;
            // The capture is made while the question is already open, so that OK meets a picture
            // whose development has begun but not ended.
            user.Do([&] { EXPECT_EQ(flow.Capture(true), CaptureResult::kOK); });
            ASSERT_NE(flow.GetActiveCapture(), nullptr);
            user.Click(user.Control(question, IDOK));
            user.WaitUntil([&] { return window.GetDlgItem(kActive)->IsWindowVisible(); });
            // Taking the white has stopped the development. The capture itself is not lost:
            // outside this block, where the lock is gone, its development is awaited.
            EXPECT_EQ(flow.GetActiveCapture(), nullptr);
        }
        user.WaitUntil([&] { return !flow.IsCurrentUnprocessed(); });

        Press(user, kCaptureButton);
        WaitForPicture(user);
        m_back->Inject({.kind = Fault::Kind::Unplug});
        // The loss has to be noticed before the white is asked for, since the expected message
        // comes from a camera known to be absent.
        user.WaitUntil([] { return Form().GetCamera()->GetBackStatus() != BackStatus::kReady; });
        user.ExpectBox("camera back does not answer");
        useCapture();
    });
    // The first of these two starts still has the white taken above and resets it at its end; the
    // second must then find none. The order of the values matters for that.
    for (const bool isActive : {true, false}) {
        Run([&](User& user) {
            WaitForBack(user);
            Press(user, kCaptureButton);
            // The year tells whether the capture's file carries a custom white: 0 means that it
            // has none.
            EXPECT_EQ(
                CRawImageFile(Form().GetCaptureFlow()->GetCurrentImageSpec()).ReadCustomWhite().GetYear() !=
                    0,
                isActive);
            // Not opened here by a command: the window was open at the end of the previous start
            // and comes back by itself.
            CWnd& window = user.WaitForWindow("Exposure");
            EXPECT_EQ(window.GetDlgItem(kActive)->IsWindowVisible(), isActive);
            user.Click(user.Control(window, kWhite));
            user.Click(user.Control(user.WaitForWindow("Custom White"), "Reset"));
            user.WaitUntilIdle();
        });
    }
}

TEST_F(ToolJourney, AllWindowsLieOnTheScreenAtFirstAndWhenRearranged) {
    ConnectBack<CSimulatedBankBack>();
    Run([&](User& user) {
        Capture(user);
        CToolWindows& tools = GetApp()->GetToolWindows();
        for (const ToolWindowEntry& entry : GetToolWindowTable()) {
            // Toggle would close a window that is already open, so visible ones are passed over,
            // as are entries without a command.
            if (entry.command != 0 && !tools.IsVisible(entry.id)) user.Do([&] { tools.Toggle(entry); });
        }
        // The same windows are examined twice, first where they open by themselves and then after
        // the command has arranged them.
        for (const bool rearranged : {false, true}) {
            if (rearranged) user.Choose("Rearrange All");
            user.SavePicture(rearranged ? "all_rearranged" : "all_first");
            std::vector<CRect> adjustments;
            for (const ToolWindowEntry& entry : GetToolWindowTable()) {
                if (!tools.IsVisible(entry.id)) continue;
                const CRect place = tools.Get(entry.id)->GetWindowRect();
                EXPECT_EQ(place & CRect({}, m_screenSize), place) << entry.templateId;
                // Apart from lying on the screen, windows marked kToolHides must not cover one
                // another, but this is asked of their first places alone.
                if (rearranged || !entry.Has(kToolHides)) continue;
                // Each place is compared with those found before it and then joins them, so each
                // pair is tested once.
                for (const CRect& other : adjustments)
                    EXPECT_TRUE((place & other).IsRectEmpty()) << entry.templateId;
                adjustments.push_back(place);
            }
        }
    });
}

TEST_F(ToolJourney, OnASmallScreenTheFirstWindowsLeaveThePictureAndTheButtonsFree) {
    m_screenSize = {1440, 900};
    ConnectBack<CSimulatedBankBack>();
    Run([&](User& user) {
        Capture(user);
        const auto open = [&](const char* name) {
            user.Choose(name);
            return user.WaitForWindow(name).GetWindowRect();
        };
        const CRect exposure = open("Exposure");
        // The image can be narrower than the area reserved for it; the window has to start to the
        // right of the image itself.
        EXPECT_GT(exposure.left, Form().GetPictureRect().left + View().GetImageRect().Width());
        EXPECT_GT(exposure.top, user.MainWindow().GetWindowRect().top + 30) << "the close button";
        const CRect tasks = open("Tasks");
        EXPECT_TRUE((tasks & Form().GetDlgItem(kSaveButton)->GetWindowRect()).IsRectEmpty());
    });
}

// --- Live video ---

class LiveJourney : public ToolJourney {
protected:
    // Sets the image description and the camera alike, so that both agree on the aperture before
    // the video changes the camera's. The code 15 is the one that the exposure window uses for 11.
    static void ChooseF11(User& user) {
        constexpr std::int32_t f11 = 15;
        user.Do([] {
            GetImageDescription()->SetAperture(f11);
            Flow().GetCamera()->SetAperture(f11);
        });
    }
    // Control IDs of the live video window. Inside these tests they hide names of the same
    // spelling outside the class, such as the form's own kGrid and kOverlay.
    enum Item : UINT {
        kMeter = 1001,
        kGrey = 1007,
        kAperture = 1414,
        kAuto = 1419,
        kPickMode = 1424,
        kGrid = 2032,
        kOverlay = 32927
    };

    static CLiveVideoView& Overview() { return CLiveVideoWindow::Get()->GetView(); }
    // The window opens before the camera has sent anything, so the first frame is awaited too. The
    // menu command also ends a running video; call this while the video is off.
    static CWnd& StartLive(User& user) {
        WaitForBack(user);
        user.Choose("Live Video");
        CWnd& window = user.WaitForWindow("Live Video");
        user.WaitUntil([] { return Overview().HasFrame(); });
        return window;
    }
    // The largest difference between red and blue along the picture's diagonal.
    static int GetColourfulness(User& user) {
        // All points are read from one snapshot, so a new frame arriving in between cannot mix two
        // pictures.
        const auto screen = user.TakeSnapshot(Overview());
        const CSize size = Overview().GetClientRect().Size();
        int largest = 0;
        // Nineteen points, from 1/20 to 19/20 of each side, leave out the edges. On a gray picture
        // red equals blue at each point, and the result is 0.
        for (int step = 1; step < 20; ++step) {
            const COLORREF colour = screen({size.cx * step / 20, size.cy * step / 20});
            largest = std::max(largest, std::abs(GetRValue(colour) - GetBValue(colour)));
        }
        return largest;
    }
};

TEST_F(LiveJourney, ACaptureEndsTheVideo) {
    ConnectBack<CSimulatedBankBack>();
    Run([&](User& user) {
        const CWnd& window = StartLive(user);
        user.Choose("Capture");
        user.WaitUntil([] { return Form().GetCaptureFlow()->IsCurrentImageSet(); });
        EXPECT_FALSE(window.IsWindowVisible());
    });
}

// The back would lose all but the first few.
TEST_F(LiveJourney, ShotsAtTheCameraArriveAtOnceAndEndTheVideo) {
    ConnectBack<CSimulatedBankBack>();
    Run([&](User& user) {
        const CWnd& window = StartLive(user);
        // The form is brought to the front first, so the shot arrives while the video window is
        // open but not the active one.
        user.Do([] { Form().SetForegroundWindow(); });
        m_back->PressShutter();
        user.WaitUntil([] { return Flow().IsCurrentImageSet(); });
        EXPECT_FALSE(window.IsWindowVisible());
    });
}

TEST_F(LiveJourney, ACaptureAfterTheVideoHasTheChosenApertureThoughTheBackDidNotAnswerAtItsEnd) {
    ConnectBack<CSimulatedBankBack>();
    Run([&](User& user) {
        ChooseF11(user);
        const CWnd& window = StartLive(user);
        constexpr std::uint8_t readPage = 0x5A;
        // The fault covers just the closing: SendMessage returns after the window has handled it,
        // and the faults are cleared in the same Do. Later commands to the back succeed again.
        user.Do([&] {
            m_back->Inject({.kind = Fault::Kind::SenseError, .count = Fault::kForever, .opcode = readPage});
            const_cast<CWnd&>(window).SendMessage(WM_CLOSE);
            m_back->ClearFaults();
        });
        user.WaitUntil([] { return Form().CanCapture(); });
        int aperture = 0;
        // Reads the aperture of the simulated body at the moment of the shot, which is what
        // counts; a value set too late would not be seen here.
        m_back->SetShotFilter([&](Shot&, const SimulatedBody& body, auto&&...) { aperture = body.aperture; });
        Press(user, kCaptureButton);
        // The filter refers to a local variable, so it is removed before that variable goes out of
        // scope.
        m_back->SetShotFilter({});
        EXPECT_NEAR(aperture, 110, 4);
    });
}

TEST_F(LiveJourney, ShotsAtTheCameraLeaveTheChosenAperture) {
    ConnectBack<CSimulatedBankBack>();
    Run([&](User& user) {
        ChooseF11(user);
        std::vector<int> apertures;
        m_back->SetShotFilter(
            [&](Shot&, const SimulatedBody& body, auto&&...) { apertures.push_back(body.aperture); });
        StartLive(user);
        // Remembered to recognize the arrival: a shot at the camera has come in when the current
        // image is a different file.
        const CFileSpec former = Flow().GetCurrentImageSpec();
        m_back->PressShutter();
        user.WaitUntil([&] { return !Flow().GetCurrentImageSpec().IsEqual(former); });
        WaitForPicture(user);
        // The video may have been wanted again, and has no picture of its own.
        StartLive(user);
        Press(user, kCaptureButton);
        Press(user, kCaptureButton);
        m_back->SetShotFilter({});
        // One shot at the camera and two from the form. The comparison starts at index 1, because
        // the shot at index 0 was made while the video ran.
        ASSERT_EQ(apertures.size(), 3u);
        for (const int shot : {1, 2})
            EXPECT_NEAR(apertures[shot], 110, 4) << shot;
    });
}

TEST_F(LiveJourney, EndsWithAMessageWhenTheBackIsUnpluggedOrExchanged) {
    ConnectBack<CSimulatedBankBack>();
    Run([&](User& user) {
        // In the first pass the same back goes and returns, in the second another one takes its
        // place. Each pass starts the video anew, which also proves that the pass before left it
        // usable.
        for (const bool isExchanged : {false, true}) {
            const CWnd& window = StartLive(user);
            std::string told;
            // Who is at the camera goes on, though nobody answers the box.
            const auto idleUntil = [](const std::function<bool()>& isReached) {
                // The message box callback holds up the normal flow, so the program's idle work is
                // called by hand. After 30 seconds the loop gives up, and the last call of
                // isReached tells whether it succeeded.
                const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(30);
                while (!isReached() && std::chrono::steady_clock::now() < end)
                    GetApp()->OnIdle(0);
                return isReached();
            };
            // Stands in for the user who answers the box. Declared after `told`, to which it
            // writes, it is destroyed before it.
            const MessageBoxAnswers answers([&](const MessageBoxRequest& request) {
                told = request.text.String();
                // The same back is plugged in again while the box is still open; an exchanged one
                // is already connected by then.
                if (!isExchanged) m_back->Plug();
                EXPECT_TRUE(idleUntil([] { return Form().IsCameraInUse(); }));
                const CFileSpec former = Flow().GetCurrentImageSpec();
                m_back->PressShutter();
                EXPECT_TRUE(idleUntil([&] { return !Flow().GetCurrentImageSpec().IsEqual(former); }));
                return IDOK;
            });
            m_back->Unplug();
            // The comma makes both calls depend on the condition: the new back takes its other
            // number before it is connected.
            if (isExchanged) m_back->BecomeAnother(4711), m_back->Plug();
            user.WaitUntil([&] { return !told.empty(); });
            EXPECT_EQ(told, "The camera is no longer available! ");
            EXPECT_FALSE(window.IsWindowVisible());
            WaitForPicture(user);
        }
        StartLive(user);
    });
}

TEST_F(LiveJourney, EndsWithOneMessageWhenNoFrameCanBeReadAnyMore) {
    ConnectBack<CSimulatedBankBack>();
    Run([&](User& user) {
        const CWnd& window = StartLive(user);
        std::vector<std::string> told;
        const MessageBoxAnswers answers([&](const MessageBoxRequest& request) {
            told.push_back(request.text.String());
            return IDOK;
        });
        constexpr std::uint8_t readMemory = 0x28;
        // The fault has no end of its own, so each further attempt to read a frame fails too; that
        // is how repeated messages would come about.
        m_back->Inject({.kind = Fault::Kind::SenseError, .count = Fault::kForever, .opcode = readMemory});
        // The window closes first.
        user.WaitUntil([&] { return !told.empty(); });
        // Gives a second message the time to appear. Waiting for the first alone would let the
        // list be compared too early.
        user.WaitUntilIdle();
        EXPECT_FALSE(window.IsWindowVisible());
        EXPECT_THAT(told, testing::ElementsAre("The camera sends no live video at the moment."));
        m_back->ClearFaults();
        StartLive(user);
    });
}

TEST_F(LiveJourney, OnASmallScreenTheWholePictureIsSeen) {
    m_screenSize = {1280, 500};
    ConnectBack<CSimulatedBankBack>();
    Run([&](User& user) {
        const CRect window = StartLive(user).GetWindowRect();
        EXPECT_EQ(window & CRect({}, m_screenSize), window);
        const CRect picture = Overview().GetWindowRect();
        // The window could fit on the screen and still cut off its picture, so the picture is
        // checked against the window as well.
        EXPECT_EQ(picture & window, picture);
        // The frame is square; a picture squeezed into the low window would differ in width and
        // height by more than 2 pixels.
        EXPECT_NEAR(picture.Width(), picture.Height(), 2);
    });
}

TEST_F(LiveJourney, ABackThatGivesWayToAnotherDeviceTakesPicturesAgain) {
    Connect([this](SimulatedDevices& devices) {
        devices.Attach<CSimulatedScanner>();
        m_back = &devices.Attach<CSimulatedBankBack>(BackSetup{.stored = {}});
    });
    Run([&](User& user) {
        ChooseDevice(user, "Camera back");
        const CWnd& window = StartLive(user);
        ChooseDevice(user, "Film scanner");
        // Both must end: a window that merely hides would leave the video running on a back that
        // is no longer chosen.
        EXPECT_FALSE(window.IsWindowVisible() || Form().GetCamera()->IsLiveVideoOn());
        ChooseDevice(user, "Camera back");
        Capture(user);
        EXPECT_EQ(Form().GetLastCaptureError(), 0);
    });
}

TEST_F(LiveJourney, AShotAtABackArrivesThoughAnotherDeviceWasChosen) {
    CSimulatedEditionBack* back = nullptr;
    Connect([&](SimulatedDevices& devices) {
        devices.Attach<CSimulatedScanner>();
        back = &devices.Attach<CSimulatedEditionBack>(BackSetup{.stored = {}});
    });
    Run([&](User& user) {
        ChooseDevice(user, "Camera back");
        ChooseDevice(user, "Film scanner");
        // The shutter is pressed while the scanner is the chosen device. The picture may wait, but
        // it has to be there once the back is chosen again.
        back->PressShutter();
        ChooseDevice(user, "Camera back");
        user.WaitUntil([] { return Flow().IsCurrentImageSet() && View().HasImage(); });
    });
}

TEST_F(LiveJourney, TheShownCaptureIsMeasuredMeanwhile) {
    ConnectBack<CSimulatedBankBack>();
    Run([&](User& user) {
        WaitForBack(user);
        // A plain surface, as the capture is to serve as custom white further down.
        m_back->SetScene(std::make_shared<WhiteCard>());
        Capture(user);
        StartLive(user);
        const auto isOn = [] { return Form().GetCamera()->IsLiveVideoOn(); };
        user.Do([] {
            NeutralGains gains{};
            NeutralGains former{};
            EXPECT_EQ(Form().SetCameraGain(0.5, 0.5, gains, former, false), NeutralizeResult::kOK);
        });
        user.WaitUntil(isOn);
        bool isMeasured = false;
        // Measures the shown capture while the video is on, which the video may have to interrupt.
        // Both measurements are expected to succeed and the video to run again afterwards.
        user.Do([&] {
            EXPECT_EQ(Form().GetCaptureFlow()->UseAsCustomWhite(*GetImageData()->GetProgress()),
                      WhiteResult::kOK);
            // The progress came in front of it.
            CLiveVideoWindow::Get()->SetForegroundWindow();
            isMeasured = true;
        });
        // The flag shows that the measurement is over. Without it, the wait could end on the video
        // that had not yet been interrupted.
        user.WaitUntil([&] { return isMeasured && isOn(); });
    });
}

// The frames go into the plane from which the capture is developed.
TEST_F(LiveJourney, ACaptureIsDevelopedOnlyAfterTheVideo) {
    ConnectBack<CSimulatedBankBack>();
    Run([&](User& user) {
        WaitForBack(user);
        CCaptureFlow& flow = *Form().GetCaptureFlow();
        user.Select(user.Control(Form(), kTypeCombo), "Preview");
        // All within one Do, so that no timer can end the development between the capture and the
        // start of the video.
        user.Do([&] {
            Form().OnCapture();
            EXPECT_TRUE(flow.GetActiveCapture());
            CLiveVideoWindow::Get()->ToggleLiveVideo();
            EXPECT_FALSE(flow.GetActiveCapture());
        });
        user.WaitUntil([] { return Overview().HasFrame(); });
        user.Do([&] {
            // The poll would normally take up an undeveloped capture. While the video runs it must
            // leave it alone, and the capture stays marked as unprocessed.
            flow.PollBackgroundCaptures();
            EXPECT_FALSE(flow.GetActiveCapture());
            EXPECT_TRUE(flow.IsCurrentUnprocessed());
        });
        // Chosen a second time, the command ends the video, and with that the development may go
        // on.
        user.Choose("Live Video");
        user.WaitUntil([&] { return !flow.IsCurrentUnprocessed(); });
    });
}

TEST_F(LiveJourney, ABankBackIsFramedAndFocusedAndTheOtherWindowsReturn) {
    ConnectBack<CSimulatedBankBack>();
    Run([&](User& user) {
        WaitForBack(user);
        m_back->SetRotation(90);
        // Switched off beforehand, so the test can see the video switch it on and, at the end, put
        // back the user's own setting.
        Preferences().SetControlCamera(false);
        CWnd& other = Open(user, "Detail");
        CWnd& window = StartLive(user);
        EXPECT_FALSE(other.IsWindowVisible());
        EXPECT_TRUE(Preferences().GetControlCamera());
        EXPECT_FALSE(window.GetDlgItem(kAuto)->IsWindowVisible());
        EXPECT_GT(GetColourfulness(user), 20);

        user.Select(user.Control(window, kAperture), "8");
        // Input waits while a frame is read.
        user.WaitUntil([&] { return Preferences().GetLiveVideoAperture() == 12; });
        // Code 12 belongs to an aperture of 8, which the body reports in tenths as 80.
        EXPECT_NEAR(m_back->GetBody().aperture, 80, 2);
        user.Click(user.Control(window, kGrey));
        user.WaitUntil([&] { return GetColourfulness(user) == 0; });
        user.Click(user.Control(window, kGrey));
        user.Click(user.Control(window, kGrid));
        // Dragging with Alt to a place close to the corner changes the spacing of the grid, and 8
        // is the smallest result expected from a drag that short of the edge.
        user.Drag(Overview(), {200, 200}, {2, 2}, User::kAlt);
        EXPECT_EQ(GetGridPixels().x, 8);
        // The function returns the shared setting itself, so the change is undone here before the
        // clicks that follow.
        GetGridPixels() = {};

        const CLiveVideoParams& overview = Form().GetCamera()->GetLiveVideoSettings();
        // A copy, whereas `overview` is a reference to the settings in use. That is why the
        // comparison after the click can notice new gains.
        const auto gains = overview.gains;
        user.Click(user.Control(window, kPickMode));
        user.Click(Overview(), {60, 20});
        user.WaitUntil([&] { return overview.gains != gains; });
        // Picking is switched off again, because a click on the picture has another meaning
        // without it: it chooses the region for the detail window.
        user.Click(user.Control(window, kPickMode));

        // The upper left corner of the turned picture is the sensor's lower left one.
        user.Click(Overview(), {3, 3});
        CWnd& detail = user.WaitForWindow("Live Video Detail");
        const CLiveVideoParams& region = Form().GetCamera()->GetLiveVideoSettings(true);
        EXPECT_EQ(region.columnOrigin, 0);
        EXPECT_GT(region.rowOrigin, 3700);
        EXPECT_TRUE((detail.GetWindowRect() & window.GetWindowRect()).IsRectEmpty());
        // Moves the region from the corner to a place lower down in the middle, then waits until
        // the focus meter has a value to show.
        user.Click(Overview(),
                   {Overview().GetClientRect().Width() / 2, Overview().GetClientRect().Height() * 4 / 5});
        const auto& meter = dynamic_cast<CFocusMeter&>(user.Control(detail, kMeter));
        user.WaitUntil([&] { return meter.GetValue() > 0; });
        user.SavePicture("live_video");

        // Closes the detail window alone; the video goes on until its command is chosen again.
        user.Press('W', User::kControl);
        user.WaitUntil([&] { return !detail.IsWindowVisible(); });
        user.Choose("Live Video");
        // The back's answer to the end of the video is awaited in between.
        user.WaitUntil([&] {
            return !Preferences().GetControlCamera() && CWnd::GetActiveWindow() == &user.MainWindow();
        });
        EXPECT_FALSE(window.IsWindowVisible() || Form().GetCamera()->IsLiveVideoOn());
        // The window hidden when the video began has to return by itself.
        EXPECT_TRUE(other.IsWindowVisible());
    });
}

TEST_F(LiveJourney, AnOldBackHasLevelsAndItsLossEndsTheVideo) {
    ConnectBack<CSimulatedOldBack>();
    // Two files to be dropped later, a text and a small picture. They are written before the
    // start, so they exist when the program runs.
    std::ofstream(HostInHome("Notes.txt")) << "no picture";
    ImagePixels layout;
    layout.width = layout.height = 8;
    layout.samples.resize(3 * 8 * 8);
    ASSERT_TRUE(CRasterImage(layout).SaveJpeg(InHome("Layout.jpg")));
    Run([&](User& user) {
        user.WaitUntil([] { return CLiveVideoWindow::IsPossible(); });
        // The box is announced before the command that raises it. With no camera model chosen yet,
        // the video window must stay closed.
        user.ExpectBox("select a camera model");
        user.Choose("Window > Live Video");
        user.WaitUntilIdle();
        EXPECT_FALSE(CLiveVideoWindow::Get()->IsWindowVisible());
        user.Do([] {
            constexpr std::int32_t drivenBody = 108;
            Preferences().SetCameraType(drivenBody);
            Form().ApplyCameraPreferences();
        });
        // Off before the video starts, so that the last check can tell whether the loss of the
        // back restores it.
        Preferences().SetControlCamera(false);
        CWnd& window = StartLive(user);
        const CSize single = Overview().GetClientRect().Size();
        // Maximizing does the same on a real desktop.
        user.Do([&] { window.MoveWindow(0, 0, 1900, 1000); });
        user.WaitUntilIdle();
        // The height has to grow by more than 30 percent, so the picture must use the room of the
        // larger window and not keep its size in a corner.
        EXPECT_GT(Overview().GetClientRect().Height(), 1.3 * single.cy);
        user.Click(user.Control(window, kOverlay));
        user.SavePicture("live_video_old_back");
        user.ExpectBox("overlay could not be loaded");
        // A file that is no picture must leave the overlay off, whereas the drop of a real picture
        // switches it on without a further click.
        user.DropFiles(Overview(), {InHome("Notes.txt")});
        EXPECT_FALSE(DlgItemGetCheck(&window, kOverlay));
        user.DropFiles(Overview(), {InHome("Layout.jpg")});
        EXPECT_TRUE(DlgItemGetCheck(&window, kOverlay));
        // The main view shares the overlay, so a picture dropped on the video is there as well.
        EXPECT_NE(View().GetOverlayImage(), nullptr);
        user.Click(user.Control(window, kOverlay));

        user.Click(user.Control(window, kAuto));
        // A reference to the camera's settings: it shows the changes made by the slider below
        // without being fetched again.
        const CLiveVideoParams& params = Form().GetCamera()->GetLiveVideoSettings();
        EXPECT_FALSE(params.automaticExposure);
        CWnd& light = user.Control(window, 1416);
        // Pulls the slider from its middle to the last pixel at the right. The level in the
        // settings must follow it exactly and end above 65.
        user.Drag(light, User::kMiddle, {light.GetClientRect().right - 1, 5});
        EXPECT_EQ(params.levelValue, DlgItemGetSliderPos(&window, 1416));
        EXPECT_GT(params.levelValue, 65);

        m_back->Unplug();
        // Announced before the click, which may be the first thing to meet the absent back. The
        // system's message about the changed device follows after that.
        user.ExpectBox("no longer available");
        user.Click(Overview());
        AnnounceDeviceChange(user);
        // With the only device gone, the form falls back to a virtual one, and the video may leave
        // neither its window nor its camera control behind.
        EXPECT_TRUE(Form().GetCurrentDevice()->IsVirtual());
        EXPECT_FALSE(window.IsWindowVisible());
        EXPECT_FALSE(Preferences().GetControlCamera());
    });
}

}  // namespace
