// The preview's picture: that it shows what the file will hold, and what the mouse does in it.
#include <fstream>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Source/browser/new_file_names.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/preview/tools/color_info_pick_tool.h"
#include "Win/Source/preview/tools/corr_pick_tool.h"
#include "Win/Source/preview/tools/crop_mask_option_dialog.h"
#include "Win/Source/preview/tools/crop_tracker.h"
#include "Win/Source/preview/tools/pick_tools.h"
#include "Win/Source/preview/undo/setup_state_history.h"
#include "Win/Source/preview/view/overlayer_image.h"
#include "Win/Source/preview/view/preview_grid.h"
#include "Win/Source/preview/view/preview_updater.h"
#include "Win/Source/shell/app.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "platform/window/dialogs/colour_dialog.h"
#include "simulators/back/bank_back.h"
#include "simulators/scanner/simulated_scanner.h"
#include "tests/support/program/studio.h"

namespace {

using Pixel = CToolHandler::Pixel;
// The crop test presses this once before its free drags and again before it expects the output
// size to hold while the zoom changes.
constexpr UINT kSizeLock = 2019;
constexpr UINT kFitButton = 1025;

// Turns the platform's packed colour into an array indexed 0 red, 1 green, 2 blue, the order in
// which the file samples are compared with it.
Rgb ToRgb(COLORREF colour) {
    return {GetRValue(colour), GetGValue(colour), GetBValue(colour)};
}

// Fixture for the journeys below. Its static helpers read the running program's current view and
// image, so they make sense only inside Run. A typical test captures or opens an image, changes
// something through Act, Press or Drag, waits for the picture and then compares a snapshot with a
// saved file or an earlier snapshot.
class ViewJourney : public Studio {
protected:
    // Screen size and devices are settled before Run starts the program. A test that needs another
    // window size or a further device changes that ahead of its own Run.
    ViewJourney() {
        m_screenSize = {1280, 800};
        Connect([](SimulatedDevices& devices) { devices.Attach<CSimulatedScanner>(ScannerSetup{}); });
    }

    // Fetched anew on each call, so it follows whichever image is current. There has to be one, as
    // the pointer is dereferenced unchecked.
    static CImageDescription& Description() { return *GetImageDescription(); }
    static CImageCorrection& Correction() { return *GetImageCorrection(); }
    // In pixels of the zoomed picture, like GetImageRect, without the scroll offset. Subtract the
    // scroll position to get a place in the client area.
    static CRect Crop() { return View().GetCropTracker()->GetRect(); }
    // In the client area.
    static CPoint At(double x, double y) {
        // Takes fractions of the picture as it is turned and zoomed at the moment of the call, so
        // a point must be computed again after either changes. In a picture of 800 x 600 scrolled
        // by (100, 0), At(0.5, 0.5) is (400, 300) less the scroll, thus (300, 300).
        const CRect image = View().GetImageRect();
        return CPoint(static_cast<int>(x * image.Width()), static_cast<int>(y * image.Height())) -
               CSize(View().GetScrollPosition().x, View().GetScrollPosition().y);
    }

    // For actions that start a rendering: the wait keeps the next snapshot from catching a picture
    // that is still being made.
    static void Act(User& user, std::function<void()> action) {
        user.Do(std::move(action));
        WaitForPicture(user);
    }
    static void SetContrast(User& user, std::int8_t contrast) {
        Act(user, [contrast] {
            // This writes to the correction directly, past the program's controls, so the preview
            // has to be told to render again.
            Correction().SetContrast(contrast);
            View().UpdatePreview();
        });
    }
    // Only stored images have a high-resolution mode.
    void OpenRawScan(User& user) const {
        // Scans into stored files in the test's home folder, which gives the tests an image that
        // can be shown in high resolution.
        Flow().GetPreferences().SetQvxDPIResize(25);
        gScanQvxDestination = MakeFileSpec(InHome(""));
        user.Do([] { EXPECT_TRUE(Form().ScanToQvxFiles()); });
        // Waited for first, because the picture that WaitForPicture is to wait for should be that
        // of the stored image and not what the view held before.
        user.WaitUntil([] { return View().IsHiresModeOn(); });
        WaitForPicture(user);
    }

    // Samples each third pixel in both directions, row by row, over the whole client area. Two
    // results can therefore be compared with ==, and a changed crop frame or picture position
    // counts as well as changed colours.
    static std::vector<COLORREF> ReadScreen(User& user) {
        const auto screen = user.TakeSnapshot(View());
        std::vector<COLORREF> pixels;
        for (int y = 0; y < View().GetClientRect().bottom; y += 3) {
            for (int x = 0; x < View().GetClientRect().right; x += 3)
                pixels.push_back(screen({x, y}));
        }
        return pixels;
    }

    // The mean difference in levels between the visible part of the crop and the same places of the file.
    static double CompareWithFile(User& user, const ImagePixels& file, CSize shift = {}) {
        // Without a crop the file holds the whole picture, so the picture's rectangle takes the
        // crop's place in the mapping.
        const CRect crop = View().HasCrop() ? Crop() : View().GetImageRect();
        CRect area = crop & View().GetVisibleImageRect();
        // Keeps the crop's frame and the border pixels out of the mean. It also leaves room for
        // the shifts of up to 2 that callers pass: the mapped column and row then still fall
        // inside the file.
        area.DeflateRect(4, 4);
        // Guards the mean against resting on a handful of places. An empty intersection shrinks to
        // -8 by -8, whose product of 64 fails here too.
        EXPECT_GT(area.Width() * area.Height(), 2000);
        const auto screen = user.TakeSnapshot(View());
        const CPoint scrolled = View().GetScrollPosition();
        double sum = 0;
        int count = 0;
        for (int y = area.top; y < area.bottom; y += 3) {
            // Each place adds three channel differences to the sum, hence the count grows by 3 and
            // the result is a mean per channel.
            for (int x = area.left; x < area.right; x += 3, count += 3) {
                // The half aims at the middle of the screen pixel. With a crop from 100 that is
                // 200 wide and a file 600 wide, x = 150 gives 50.5 * 3 = 151.5, so column 151, the
                // middle one of the three columns that this pixel covers.
                const auto column =
                    static_cast<int>((x + shift.cx - crop.left + 0.5) * file.width / crop.Width());
                const auto row =
                    static_cast<int>((y + shift.cy - crop.top + 0.5) * file.height / crop.Height());
                // The loop runs in picture coordinates but the snapshot is in client coordinates,
                // so the scroll position is taken off.
                const Rgb shown = ToRgb(screen({x - scrolled.x, y - scrolled.y}));
                for (int channel = 0; channel < 3; ++channel)
                    sum +=
                        std::abs(shown[channel] - file.samples.at((row * file.width + column) * 3 + channel));
            }
        }
        return sum / count;
    }

    // Where the file begins, in its pixels from the crop's exact corner, and the mean difference there.
    struct Match {
        double x = 0, y = 0, difference = 0;
    };
    // Moves the file over the green of the upright preview, interpolating, until they agree best.
    static Match MatchWithFile(const ImagePixels& file) {
        // Reads the preview's own bitmap instead of the screen, so zoom and scrolling play no
        // part. Its rows and columns are taken straight as positions on the scanner, which is why
        // the picture must be upright.
        CImageDIB& picture = View().GetImageDIB();
        const CSize size = picture.GetRect().Size();
        CScanner& scanner = *GetDeviceScanner();
        // The resolution is per inch and crop positions are in centimetres: 254 per inch makes 100
        // pixels per cm.
        const double pixelsPerCm = Description().GetEffectiveResolution() / 2.54;
        // Samples are interleaved red, green, blue, so green is one past the pixel's start.
        const auto green = [&](int x, int y) { return file.samples[(y * file.width + x) * 3 + 1]; };
        const auto compare = [&](double shiftX, double shiftY) {
            double sum = 0;
            int count = 0;
            for (int y = 0; y < size.cy; y += 3) {
                // The middle of the preview row as a distance on the scanner, counted from the
                // crop's upper edge. Negative above the crop.
                const double top = (y + 0.5) * scanner.GetMaxHeight() / size.cy - Description().GetCropTop();
                // Rows within 5 file pixels of the edge are left out. The search moves the file by
                // less than 2 pixels, so the rows read for the interpolation, row and row + 1,
                // stay inside it and v stays positive, as the truncation below needs.
                if (top * pixelsPerCm < 5 || top * pixelsPerCm > file.height - 5) continue;
                for (int x = 0; x < size.cx; x += 3) {
                    const double left =
                        (x + 0.5) * scanner.GetMaxWidth() / size.cx - Description().GetCropLeft();
                    if (left * pixelsPerCm < 5 || left * pixelsPerCm > file.width - 5) continue;
                    // Pixel k of the file has its middle at k + 0.5, so half a pixel is taken off
                    // to get an index. A distance of 10.5 pixels without a shift gives u = 10,
                    // which is column 10 with no share of column 11.
                    const double u = left * pixelsPerCm - shiftX - 0.5, v = top * pixelsPerCm - shiftY - 0.5;
                    const int column = static_cast<int>(u), row = static_cast<int>(v);
                    // Interpolates along one row of the file. Doing this for two neighbouring rows
                    // and then between them gives the value at a fractional place.
                    const auto along = [&](int line) {
                        return std::lerp(green(column, line), green(column + 1, line), u - column);
                    };
                    // The bitmap has 4 bytes per pixel with green second, and its rows are
                    // GetRowBytes apart.
                    const int shown = picture.GetBits()[y * picture.GetRowBytes() + 4 * x + 1];
                    sum += std::abs(shown - std::lerp(along(row), along(row + 1), v - row));
                    ++count;
                }
            }
            return Match{shiftX, shiftY, sum / count};
        };
        Match best = compare(0, 0);
        // Tries the eight neighbours of the best place so far, then halves the step: 1, 0.5, 0.25
        // down to 1/32. The moves add up to less than 2 pixels in each direction, so the true
        // offset has to be nearer than that.
        for (double step = 1; step > 0.02; step /= 2) {
            // A copy, so that the nine tries of a round stay around one point while best moves on.
            const Match centre = best;
            for (const double dy : {-step, 0.0, step}) {
                // On a tie min returns its first argument, so best stays put when a try is no
                // better.
                for (const double dx : {-step, 0.0, step})
                    best =
                        std::ranges::min(best, compare(centre.x + dx, centre.y + dy), {}, &Match::difference);
            }
        }
        return best;
    }
};

TEST_F(ViewJourney, APreviewScanShowsTheFileInEveryOrientationAndAtEveryZoom) {
    // The window decides on which pixels the crop lies, and so how the scan rounds it: see the next test.
    m_screenSize = {1280, 640};
    Run([&](User& user) {
        Press(user, kCaptureButton);
        EXPECT_TRUE(View().GetVisibleImageRect() == View().GetImageRect());
        // The sensor's noise makes the focus that it finds vary from run to run.
        Description().SetAutoFocus(false);
        SetContrast(user, 25);
        // Drawn from the lower right to the upper left and off the centre, so a file cut from the
        // wrong side or turned the wrong way would not match.
        user.Drag(View(), At(0.8, 0.9), At(0.15, 0.4));
        user.SavePicture("view_cropped");
        // Each press builds on the one before, so the file and the preview are compared in four
        // different orientations.
        for (const UINT button : {kRotateClockwise, kMirror, kRotateClockwise, kRotateClockwise}) {
            Press(user, button);
            SaveAs(user, "scan.tif");
            const ImagePixels file = Load("scan.tif");
            // The crop has to turn with the picture: after a quarter turn its width and height
            // change places just as the file's do.
            EXPECT_NEAR(1.0 * file.width / file.height, 1.0 * Crop().Width() / Crop().Height(), 0.02);
            for (const float percent : {33, 100, 400}) {
                Act(user, [percent] {
                    View().SetZoomPercent(percent);
                    // Puts the middle of the crop 300 pixels from the view's corner, so that at
                    // 400 percent, when the picture is far larger than the window, the visible
                    // part still lies in the crop.
                    View().ScrollToPosition(Crop().CenterPoint() - CSize(300, 300));
                });
                // A shrunk picture blends several pixels into one, while CompareWithFile looks up
                // a single file pixel, so small zooms are allowed a larger difference.
                EXPECT_LT(CompareWithFile(user, file), percent < 50 ? 15 : 6)
                    << Description().GetRotation() << " at " << percent;
            }
        }
    });
}

TEST_F(ViewJourney, AScanLiesOffItsCropOnlyByTheRoundingOfItsWindow) {
    Run([&](User& user) {
        Press(user, kCaptureButton);
        Description().SetAutoFocus(false);
        const double pixelsPerCm = Description().GetEffectiveResolution() / 2.54;
        // The corner in pixels of the file. The window starts at the nearest whole one, cut down to a whole
        // pixel of the sensor, which is 3/8 of it.
        const struct {
            // Worked through: 112.4 rounds to 112, which is 298.67 sensor pixels of 0.375; cut to
            // 298 that is 111.75. 503.6 rounds to 504, exactly 1344 of them, and stays. 152.6
            // gives 153 = 408 * 0.375, and 313.4 gives 313, cut to 834 * 0.375 = 312.75. So each
            // crop has one edge that moves outwards and one that moves inwards.
            double left, top, windowLeft, windowTop;
        } crops[] = {{112.4, 503.6, 111.75, 504}, {152.6, 313.4, 153, 312.75}};
        for (const auto& crop : crops) {
            Act(user, [&] {
                // The table is in file pixels and SetCrop takes centimetres.
                const auto cm = [&](double pixels) { return static_cast<float>(pixels / pixelsPerCm); };
                Description().SetCrop(cm(crop.left), cm(crop.top), cm(crop.left + 420), cm(crop.top + 720));
                // The crop was set in the description directly, so the tracker's frame and the
                // output size are brought into line with it before the scan is saved.
                View().GetCropTracker()->UpdateFromCrop();
                Form().UpdateOutputSize();
            });
            SaveAs(user, "scan.tif");
            const Match match = MatchWithFile(Load("scan.tif"));
            // The expected offsets are -0.65 and 0.4 pixels, in turn for left and top. The
            // tolerance of 0.3 is smaller than both, so a file that lay exactly on its crop would
            // fail as well.
            EXPECT_NEAR(match.x, crop.windowLeft - crop.left, 0.3);
            EXPECT_NEAR(match.y, crop.windowTop - crop.top, 0.3);
            // Shows that the search ended on a real match and not merely on the least bad place.
            EXPECT_LT(match.difference, 5);
        }
    });
}

TEST_F(ViewJourney, HighResolutionShowsTheFilePixelOnPixel) {
    m_screenScale = 2;
    Run([&](User& user) {
        OpenRawScan(user);
        SetContrast(user, 20);
        for (const UINT button : {kRotateClockwise, kMirror}) {
            // The inner loop leaves the zoom at 20 percent, so the second round has to return to
            // 100 first.
            Act(user, [] { View().SetZoomPercent(100); });
            ASSERT_TRUE(View().HiresMode());
            Press(user, button);
            SaveAs(user, "frame.tif");
            WaitForPicture(user);
            user.SavePicture("view_hires");
            const ImagePixels file = Load("frame.tif");
            // With equal sizes CompareWithFile maps each screen pixel to the file pixel of the
            // same place, which is what allows the limit of 1 below.
            ASSERT_TRUE(View().GetImageRect().Size() == CSize(file.width, file.height))
                << file.width << " x " << file.height << " against " << View().GetImageRect().Width();
            const double exact = CompareWithFile(user, file);
            EXPECT_LT(exact, 1);
            // Proves that the limit means something: the picture has enough detail for an offset
            // of a single pixel to be noticed.
            EXPECT_GT(CompareWithFile(user, file, {1, 1}), exact + 0.5);
            // The grey that this leaves elsewhere shows whether the worker covers everything below.
            user.Do([&] {
                View().ClearPictures(false);
                EXPECT_TRUE(View().RenderRegionNow(View().GetVisibleImageRect()));
                // Exact equality on purpose: rendering the visible region directly must give the
                // very pixels that were there before.
                EXPECT_EQ(CompareWithFile(user, file), exact);
            });

            for (const float percent : {300, 66, 50, 20}) {
                Act(user, [percent] {
                    View().SetZoomPercent(percent);
                    // Aims far to the lower right, where an error in the scale has added up over
                    // the whole picture and shows most.
                    View().ScrollToPosition({9999, 9999});
                });
                EXPECT_LT(CompareWithFile(user, file), percent >= 100 ? 1 : 8) << percent;
            }
        }
        // The last zoom was 20 percent, at which the mode is off and rendering a region directly
        // is refused.
        EXPECT_FALSE(View().HiresMode());
        EXPECT_FALSE(View().RenderRegionNow(View().GetImageRect()));
        // Zooming, scrolling and rendering since the last SaveAs must not mark the image as
        // changed in the title.
        EXPECT_FALSE(user.MainWindow().GetWindowText().String().ends_with("*"));
    });
}

TEST_F(ViewJourney, ACroppedCaptureShowsItsFileFittedAndInHighResolution) {
    // Adds a camera back that has no stored pictures, so the picture shown later must come from
    // this capture.
    Connect([](SimulatedDevices& devices) { devices.Attach<CSimulatedBankBack>(BackSetup{.stored = {}}); });
    Run([&](User& user) {
        // The capture type is chosen only once the back is in use and the program has settled.
        user.WaitUntil([] { return Form().IsCameraInUse(); });
        user.WaitUntilIdle();
        user.Select(user.Control(Form(), kTypeCombo), "Single Shot");
        Press(user, kCaptureButton);
        user.Choose("Image > Process");
        user.WaitUntil([] { return View().IsHiresModeOn(); });
        Press(user, kRotateClockwise);
        SetContrast(user, 15);
        user.Drag(View(), At(0.1, 0.2), At(0.7, 0.9));
        SaveAs(user, "capture.tif");
        const ImagePixels file = Load("capture.tif");
        // The file holds just the crop here, so CompareWithFile has to find the crop's place in
        // the picture at each zoom. From 100 percent up the limit is nearly that of the
        // pixel-on-pixel test.
        for (const float percent : {20, 50, 100, 200}) {
            Act(user, [percent] { View().SetZoomPercent(percent); });
            EXPECT_LT(CompareWithFile(user, file), percent < 100 ? 4 : 1.5) << percent;
        }
        user.SavePicture("view_capture");
    });
}

// As an upright capture has it that was taken after a cropped one.
TEST_F(ViewJourney, AStoredCropOutsideThePictureIsDropped) {
    Run([&](User& user) {
        OpenRawScan(user);
        Act(user, [] {
            const CFileSpec file = Flow().GetCurrentImageSpec();
            CRawImageFile& stored = *Form().GetThumbnailHandler()->FindImage(file);
            const float width = GetImageData()->GetActiveSource()->GetMaxWidth();
            // Starts at 0.8 of the width and ends at 1.3, so its right edge lies outside the
            // picture.
            stored.GetCurrentSetting()->GetDescription()->SetCrop(0.8f * width, 0, 1.3f * width, 1);
            // Written to the stored file and not to the shown description. Clearing the current
            // image and showing it again then makes the program take the crop from there.
            EXPECT_EQ(stored.SaveChanges(), RawFileStatus::kOK);
            Flow().ClearCurrentImage();
            EXPECT_TRUE(Form().ShowImage(file));
        });
        // Both are checked, as the frame in the view and the crop in the description are separate
        // and could disagree.
        EXPECT_FALSE(View().HasCrop());
        EXPECT_FALSE(Description().HasCrop());
    });
}

TEST_F(ViewJourney, ZoomingAndPanningPaintWhileTheRenderingIsStillUnderWay) {
    Run([&](User& user) {
        OpenRawScan(user);
        SaveAs(user, "frame.tif");
        const ImagePixels file = Load("frame.tif");
        Act(user, [] { View().SetZoomPercent(20); });
        // All in one Do, without a wait in between, so that the paint is requested while the
        // rendering just started is still running. The thread check confirms that it was.
        user.Do([&] {
            View().UpdatePreview();
            View().SetZoomPercent(200);
            View().ScrollToPosition({1500, 2000});
            View().UpdateWindow();
            EXPECT_TRUE(View().IsUpdateThreadAlive());
            // A loose limit: the picture need not be sharp yet, but it must be the right part of
            // the image at the right place.
            EXPECT_LT(CompareWithFile(user, file), 20);
        });
        WaitForPicture(user);

        // With Shift held a drag pans. The pointer goes 150 left and 90 down, so the position goes
        // from (1500, 2000) to (1650, 1910), and no crop is drawn.
        user.Drag(View(), {400, 300}, {250, 390}, User::kShift);
        WaitForPicture(user);
        EXPECT_TRUE(View().GetScrollPosition() == CPoint(1650, 1910));
        EXPECT_FALSE(View().HasCrop());
        // With Alt held the wheel scrolls sideways, so x grows and y stays.
        user.TurnWheel(View(), -1, User::kAlt);
        EXPECT_GT(View().GetScrollPosition().x, 1650);
        EXPECT_EQ(View().GetScrollPosition().y, 1910);
        const double sharp = CompareWithFile(user, file);
        EXPECT_LT(sharp, 2);
        // At 200 percent a shift of 2 is one file pixel. Each of the four neighbours must fit
        // worse than the unshifted place.
        for (const CSize shift : {CSize(2, 0), CSize(-2, 0), CSize(0, 2), CSize(0, -2)})
            EXPECT_GT(CompareWithFile(user, file, shift), sharp);
    });
}

TEST_F(ViewJourney, UndoAndRedoWalkThroughTheSamePixels) {
    Run([&](User& user) {
        Press(user, kCaptureButton);
        // Five changes of different kinds. With the screen before the first one that makes six
        // screens, where screens[n] is the state after n steps.
        const std::function<void()> steps[] = {
            [&] { user.Drag(View(), At(0.2, 0.3), At(0.7, 0.6)); },
            [&] { Press(user, kRotateClockwise); },
            [&] { SetContrast(user, -30); },
            [&] { Press(user, kMirror); },
            [&] { Act(user, [] { View().Deselect(); }); },
        };
        std::vector<std::vector<COLORREF>> screens{ReadScreen(user)};
        for (const auto& step : steps) {
            step();
            WaitForPicture(user);
            screens.push_back(ReadScreen(user));
            // Each step must change the screen; otherwise finding the right screen after an undo
            // would prove nothing.
            EXPECT_TRUE(screens.back() != screens.end()[-2]) << screens.size();
        }
        for (int state = 4; state >= 0; --state) {
            user.Choose("Edit > Undo");
            // Neither a zoom nor a rendering for another reason costs the steps that can be redone.
            Act(user, [] { View().UpdatePreview(); });
            EXPECT_TRUE(ReadScreen(user) == screens[state]) << "undo to " << state;
        }
        // Five undos use up the history, so the extra renderings in between have added no steps of
        // their own.
        EXPECT_FALSE(View().CanUndo());
        for (int state = 1; state <= 5; ++state) {
            user.Choose("Edit > Redo");
            WaitForPicture(user);
            EXPECT_TRUE(ReadScreen(user) == screens[state]) << "redo to " << state;
        }
    });
}

TEST_F(ViewJourney, TheCropIsDrawnMovedResizedLockedAndRemoved) {
    Run([&](User& user) {
        Press(user, kCaptureButton);
        Press(user, kRotateClockwise);
        Press(user, kSizeLock);
        // The point (50, 50) lies outside all crops of this test's table, which start at 100 or
        // further right, so the mask can be checked there later.
        const Rgb bright = ToRgb(user.GetPixel(View(), {50, 50}));
        const int right = View().GetImageRect().right;
        // Each drag starts from the crop the last one left. The first draws backwards. The second
        // moves by (30, -180) and stops at the top edge with its size kept. The third pulls the
        // right edge past the picture and is cut there. The fourth pulls the corner beyond the
        // left edge, leaving a width of 8. The fifth moves the edge by 192, from 138 to 330.
        const struct {
            CPoint from, to;
            CRect crop;
        } drags[] = {
            {{300, 260}, {100, 160}, {100, 160, 300, 260}},
            {{200, 200}, {230, 20}, {130, 0, 330, 100}},
            {{329, 50}, {right + 60, 70}, {130, 0, right, 100}},
            {{right - 2, 99}, {50, 299}, {130, 0, 138, 300}},
            {{137, 150}, {329, 150}, {130, 0, 330, 300}},
        };
        for (const auto& drag : drags) {
            user.Drag(View(), drag.from, drag.to);
            // Rebuilds the frame from the stored crop, so the comparison also shows that the crop
            // survives the conversion both ways.
            user.Do([] { View().GetCropTracker()->UpdateFromCrop(); });
            EXPECT_TRUE(Crop() == drag.crop) << Crop().left << ", " << Crop().top << ", " << Crop().right
                                             << ", " << Crop().bottom << " after the drag to " << drag.to.x;
        }
        Act(user, [] {
            View().SetCropMaskShown(true);
            View().Invalidate();
        });
        // Outside the crop the mask leaves 100/255 of the brightness: a blue of 204 becomes 80.
        EXPECT_EQ(ToRgb(user.GetPixel(View(), {50, 50}))[2], bright[2] * 100 / 255);

        Press(user, kSizeLock);
        const CSize output(Description().GetOutputWidth(), Description().GetOutputHeight());
        // The pointer asks for 100 x 101, but the crop of 200 x 300 keeps its proportions and
        // becomes 100 x 150. Half the size for the same output takes twice the zoom, so 200.
        user.Drag(View(), {329, 299}, {229, 100});
        EXPECT_NEAR(Crop().Width(), 100, 1);
        EXPECT_NEAR(Crop().Height(), 150, 1);
        EXPECT_NEAR(Description().GetZoom(), 200, 2);
        EXPECT_NEAR(Description().GetOutputWidth(), output.cx, 1);
        EXPECT_NEAR(Description().GetOutputHeight(), output.cy, 1);

        // As Modify may have given it.
        Description().SetZoom(GetImageData()->GetActiveSource()->GetMaxScale(&Description()) + 183);
        // The drag starts in the middle of the crop and goes by the same (20, 13). Moving must
        // leave the size alone even with a zoom above the source's maximum.
        const CRect placed = Crop() + CPoint(20, 13);
        user.Drag(View(), {180, 75}, {200, 88});
        EXPECT_TRUE(Crop() == placed) << Crop().left << ", " << Crop().top;

        Description().SetZoom(10);
        user.Drag(View(), Crop().BottomRight() - CSize(1, 1), Crop().BottomRight() + CSize(50, 75));
        const CRect framed = Crop();
        user.Do([] { View().GetCropTracker()->UpdateFromCrop(); });
        EXPECT_NEAR(Crop().Width(), framed.Width(), 1) << "what is saved is what the frame holds";
        EXPECT_NEAR(Crop().Height(), framed.Height(), 1);

        Description().SetZoom(100);
        // Drags the lower right corner past the upper left one. The small sizes passed on the way
        // would each call for a higher zoom, which must not remain once the crop is gone.
        user.Drag(View(), Crop().BottomRight() - CSize(1, 1), Crop().TopLeft() - CSize(20, 20));
        EXPECT_FALSE(View().HasCrop());
        EXPECT_EQ(Description().GetZoom(), 100) << "as before the crop was dragged to nothing";

        // A click without movement draws no crop, and without a crop the crop width reads as that
        // of the whole source.
        user.Click(View(), {400, 200});
        EXPECT_FALSE(View().HasCrop());
        EXPECT_FLOAT_EQ(Description().GetCropWidth(), GetImageData()->GetActiveSource()->GetMaxWidth());
    });
}

TEST_F(ViewJourney, ThePickersSetShadowHighlightAndNeutralPoint) {
    Run([&](User& user) {
        Press(user, kCaptureButton);
        Press(user, kRotateClockwise);
        // Looks for a patch of the wanted colour, not a single pixel: the point and four others 6
        // pixels away diagonally must all fit, so a pick there doesn't land on an edge. Throws
        // when there is none, which ends the test instead of picking a useless place.
        const auto find = [&](const std::function<bool(const Rgb&)>& wanted) {
            const auto screen = user.TakeSnapshot(View());
            for (int y = 20; y < View().GetImageRect().bottom - 20; y += 5) {
                for (int x = 20; x < View().GetImageRect().right - 20; x += 5) {
                    const auto fits = [&](CSize by) { return wanted(ToRgb(screen(CPoint(x, y) + by))); };
                    if (fits({0, 0}) && fits({-6, -6}) && fits({6, 6}) && fits({6, -6}) && fits({-6, 6}))
                        return CPoint(x, y);
                }
            }
            throw std::runtime_error("no such colour");
        };
        // Installs a new handler for the given mode, always in the ShadowPicker slot, clicks and
        // returns the colour that the same point has once the picture is rendered again.
        const auto pick = [&](CCorrPickToolHandler::Mode mode, CPoint point, int keys = 0) {
            CToolManager& tools = *View().GetToolManager();
            tools.SetHandler(Tool::ShadowPicker,
                             std::make_unique<CCorrPickToolHandler>(&View(), nullptr, nullptr, mode));
            tools.SelectTool(Tool::ShadowPicker);
            user.Click(View(), point, keys);
            WaitForPicture(user);
            return ToRgb(user.GetPixel(View(), point));
        };
        using enum CCorrPickToolHandler::Mode;

        // A bluish patch, with blue 30 to 60 levels above red, must come out nearly grey.
        const Rgb neutral = pick(
            Neutral, find([](const Rgb& c) { return c[2] > c[0] + 30 && c[2] < c[0] + 60 && c[0] > 90; }));
        EXPECT_LE(std::ranges::max(neutral) - std::ranges::min(neutral), 10);
        user.Choose("Edit > Undo");
        WaitForPicture(user);

        // With this set, a highlight pick treats the channels separately, so the picked light
        // patch, which has more blue than red, gives them different highlights.
        Correction().SetRemoveCastHighlight(true);
        // All three places are found before the first pick, as the picks change the colours that
        // the search goes by.
        const CPoint light = find([](const Rgb& c) { return c[1] > 150 && c[1] < 190 && c[2] > c[0] + 10; });
        const CPoint dark = find([](const Rgb& c) { return c[1] > 40 && c[1] < 80 && c[2] > c[0] + 10; });
        const CPoint lighter = find([](const Rgb& c) { return std::ranges::min(c) > 215; });
        EXPECT_GT(std::ranges::min(pick(Highlight, light)), 240);
        EXPECT_NE(Correction().GetHighlight(1), Correction().GetHighlight(3));
        pick(Shadow, dark);
        EXPECT_GT(Correction().GetShadow(1), 0);
        EXPECT_EQ(Correction().GetShadow(1), Correction().GetShadow(3));
        // A plain shadow pick set all channels alike; with Shift each gets its own. The dark patch
        // has more blue than red, so the blue shadow ends up higher.
        pick(Shadow, dark, User::kShift);
        EXPECT_LT(Correction().GetShadow(1), Correction().GetShadow(3)) << "removes the cast";
        // Picks a shadow lighter than the highlight. It is held 10 levels below the highlight, so
        // the two never cross.
        pick(Shadow, lighter);
        EXPECT_EQ(Correction().GetShadow8(2), Correction().GetHighlight8(2) - 10);
    });
}

// Stands for the three windows.
struct PickerWindows : CColorPickToolHandler::Target,
                       CGradPickToolHandler::Target,
                       CColorInfoPickToolHandler::Target {
    void SetPickedColor(const Pixel& picked) override { colour = picked; }
    // Returns green alone, so the curve points expected below can be worked out from the picked
    // green value.
    int GetPickedInputLevel(int red, int green, int blue) const override { return green; }
    void PlacePickedPoint(int level) override { curvePoints.push_back(level); }
    void HighlightLevel(int level) override {}
    int GetPointCount() const override { return static_cast<int>(points.size()); }
    Place GetPoint(int index) const override { return points.at(index); }
    int GetSelectedPoint() const override { return selected; }
    void SelectPoint(int index) override { selected = index; }
    // Stores the click as fractions of the area, turned back to the upright image in place, so a
    // point keeps its spot in the image however the view is turned. A click at (300, 100) in 400 x
    // 200 is (0.75, 0.5) before the turning.
    void AddPoint(CPoint point, CSize area) override {
        Place& place = points.emplace_back(1.0 * point.x / area.cx, 1.0 * point.y / area.cy);
        Orientation::Current().ToImage(place.x, place.y);
    }
    // Records which point was dragged and leaves its position as it was.
    void DragPoint(CSize area) override { dragged = selected; }
    // Returns false and erases nothing when no point is selected, which a negative index stands
    // for.
    bool DeleteSelectedPoint() override {
        return selected >= 0 && (points.erase(points.begin() + selected), true);
    }

    Pixel colour{};
    std::vector<int> curvePoints;
    std::vector<Place> points;
    // Neither this nor the -1 below is the 1 that the test expects, so that value has to come from
    // the handler's selection.
    int selected = 3;
    int dragged = -1;
};

TEST_F(ViewJourney, ToolWindowsGetTheColoursAndPointsThatAreClicked) {
    Run([&](User& user) {
        Press(user, kCaptureButton);
        // Static because the handlers keep using it and remain with the tool manager after this
        // lambda has returned.
        static PickerWindows windows;
        CToolManager& tools = *View().GetToolManager();
        // The handler class can't be deduced from the arguments, so callers name it through
        // operator().
        const auto use = [&]<class Handler>(Tool tool) {
            tools.SetHandler(tool, std::make_unique<Handler>(&View(), nullptr, nullptr, windows));
            tools.SelectTool(tool);
        };
        use.operator()<CColorPickToolHandler>(Tool::ColorPicker);
        user.Click(View(), At(0.3, 0.1));
        const Pixel upright = windows.colour;
        Press(user, kMirror);
        Press(user, kRotateClockwise);
        // The same spot of the image: mirroring takes (0.3, 0.1) to (0.7, 0.1), and the clockwise
        // turn takes that to (0.9, 0.7).
        user.Click(View(), At(0.9, 0.7));
        for (int channel = 0; channel < 3; ++channel)
            EXPECT_NEAR(windows.colour[channel], upright[channel], 300);

        use.operator()<CGradPickToolHandler>(Tool::GradationPicker);
        // With Shift the tool stays active for another pick; the plain click after it goes back to
        // Crop. Both clicks place a curve point, hence two equal entries.
        user.Click(View(), At(0.9, 0.7), User::kShift);
        EXPECT_EQ(tools.GetActiveTool(), Tool::GradationPicker);
        user.Click(View(), At(0.9, 0.7));
        EXPECT_EQ(tools.GetActiveTool(), Tool::Crop);
        EXPECT_THAT(windows.curvePoints,
                    testing::ElementsAre(windows.colour[1] / 64, windows.colour[1] / 64));

        use.operator()<CColorInfoPickToolHandler>(Tool::ColorInfoPicker);
        View().SetShowColorInfoPoints(true);
        // Six clicks, of which the last adds nothing: five points are the most.
        for (const double y : {0.2, 0.3, 0.4, 0.5, 0.6, 0.7})
            user.Click(View(), At(0.75, y));
        EXPECT_EQ(windows.points.size(), 5U);
        tools.SelectTool(Tool::Crop);
        // Starts 5 pixels beside the second point, which is near enough to take hold of it
        // although the crop tool is active, and no crop is drawn instead.
        user.Drag(View(), At(0.75, 0.3) + CSize(5, -5), At(0.7, 0.25));
        user.SavePicture("view_points");
        EXPECT_EQ(windows.dragged, 1);
        EXPECT_FALSE(View().HasCrop());
        user.Press(VK_DELETE);
        ASSERT_EQ(windows.points.size(), 4U);
        // Deleting the second point moves the third to index 1. It was clicked at (0.75, 0.4), and
        // undoing the turn and the mirroring gives (1 - 0.4, 1 - 0.75) = (0.6, 0.25).
        EXPECT_NEAR(windows.points[1].x, 0.6, 0.01);
        EXPECT_NEAR(windows.points[1].y, 0.25, 0.01);
    });
}

TEST_F(ViewJourney, ASliderShowsThroughItsTablesUntilTheNextRendering) {
    Run([&](User& user) {
        Press(user, kCaptureButton);
        const std::vector<COLORREF> screen = ReadScreen(user);
        const CPoint place = At(0.3, 0.1);
        const Rgb before = ToRgb(user.GetPixel(View(), place));
        // Four sets of tables in quick succession, as a moving slider sends them. The last must
        // win, and each must apply to the rendered picture and not to the previous result: red
        // ends at a quarter, not at 1/24.
        for (const int step : {1, 2, 3, 4}) {
            LevelTables tables;
            for (int level = 0; level < 256; ++level) {
                tables.red[level] = static_cast<std::uint8_t>(level / step);
                tables.green[level] = static_cast<std::uint8_t>(255 - level);
                tables.blue[level] = static_cast<std::uint8_t>(step);
            }
            user.Do([&] { View().ApplyRealTimeLUT(tables.red, tables.green, tables.blue); });
        }
        user.WaitUntil([&] {
            // The shrunk picture is a mean of mapped pixels.
            const Rgb colour = ToRgb(user.GetPixel(View(), place));
            return std::abs(colour[0] - before[0] / 4) <= 2 && std::abs(colour[1] + before[1] - 255) <= 2 &&
                   colour[2] == 4;
        });
        // A new rendering drops the tables, and as no setting was changed the first screen must
        // come back exactly.
        Act(user, [] { View().UpdatePreview(); });
        EXPECT_TRUE(ReadScreen(user) == screen);
    });
}

TEST_F(ViewJourney, ADroppedPictureIsAnOverlayThatMovesAndFollowsTheZoom) {
    ImagePixels red;
    red.width = 40;
    red.height = 20;
    for (int pixel = 0; pixel < 800; ++pixel)
        red.samples.insert(red.samples.end(), {255, 0, 0});
    ASSERT_TRUE(CRasterImage(red).SaveJpeg(InHome("Layout.jpg")));
    std::ofstream(HostInHome("notes.txt")) << "no picture";
    Run([&](User& user) {
        Press(user, kCaptureButton);
        const Rgb under = ToRgb(user.GetPixel(View(), At(0.5, 0.5)));
        Act(user, [] { View().SetOverlayMode(true); });
        user.SavePicture("view_hint");
        user.DropFiles(View(), {InHome("Layout.jpg")});
        WaitForPicture(user);
        ASSERT_TRUE(View().HasOverlay());
        // The overlay's green is 0 and it covers with 100/255, so 155/255 of the picture's green
        // remains: 204 becomes 124.
        EXPECT_NEAR(ToRgb(user.GetPixel(View(), At(0.5, 0.5)))[1], under[1] * 155 / 255, 3);

        const auto place = [] { return View().GetOverlayImage()->GetPlaceRect(); };
        const CRect fitted = place();
        user.Drag(View(), {fitted.right - 4, fitted.CenterPoint().y},
                  {fitted.right - 204, fitted.CenterPoint().y});
        // The overlay is taken by its inside and moved by (30, -70). Shrinking it from the right
        // edge left its left edge in place, so that edge moves by just the 30.
        user.Drag(View(), fitted.CenterPoint(), fitted.CenterPoint() + CSize(30, -70));
        const CRect moved = place();
        EXPECT_NEAR(moved.left, 130, 1);
        EXPECT_EQ(moved.Width(), fitted.Width() - 200);
        // The picture is 40 x 20, and resizing keeps this ratio of 2 to 1.
        EXPECT_NEAR(moved.Height(), moved.Width() / 2, 1);
        EXPECT_FALSE(View().HasCrop());
        user.Drag(View(), {moved.right - 4, moved.CenterPoint().y}, {moved.left + 4, moved.CenterPoint().y});
        EXPECT_EQ(place(), moved) << "it doesn't vanish";
        // The factor times 100 is the current percentage, so this doubles the zoom, and the
        // overlay's place and size must double with it.
        Act(user, [] { View().SetZoomPercent(200 * View().GetZoomFactor()); });
        EXPECT_NEAR(place().top, 2 * moved.top, 2);
        EXPECT_NEAR(place().Width(), 2 * moved.Width(), 3);
        Press(user, kFitButton);

        View().SetGridShown(true);
        GetGridPixels() = {true, 50, 40};
        // A quarter of the movement goes into the spacing: 80 to the right makes 50 into 70. Going
        // 190 up would take 40 below zero, and it stops at 8.
        user.Drag(View(), {200, 200}, {280, 10}, User::kAlt);
        EXPECT_EQ(GetGridPixels().x, 70);
        EXPECT_EQ(GetGridPixels().y, 8);
        // x = 140 is the second vertical line at a spacing of 70, while 21 lies between the
        // horizontal lines at 16 and 24.
        EXPECT_EQ(user.GetPixel(View(), {140, 21}), RGB(128, 128, 128));
        user.SavePicture("view_overlay");

        // Announced before the drop, since the message box comes up while the file is being
        // dropped.
        user.ExpectBox("overlay could not be loaded");
        user.DropFiles(View(), {InHome("notes.txt")});
        EXPECT_FALSE(View().IsOverlayMode());
    });
}

TEST_F(ViewJourney, TheCropMaskDialogOffersItsColourOnlyWithoutTransparency) {
    Run([&](User& user) {
        // Answers the colour dialog with a fixed colour for as long as this object lives, so it
        // must outlast the click on the colour button.
        const ColourDialogAnswers answers([](COLORREF) { return RGB(10, 120, 30); });
        CCropMaskOptionDialog dialog(RGB(1, 2, 3), true);
        user.Do([&] { dialog.DoModal(); });
        CWnd& window = user.WaitForWindow("Crop mask options");
        EXPECT_FALSE(user.Control(window, "Color...").IsWindowEnabled());
        // Turning transparency off is what enables the colour button, so this click has to come
        // before the next.
        user.Click(user.Control(window, "Transparency Mask"));
        user.Click(user.Control(window, "Color..."));
        user.SavePicture("view_mask_options");
        user.Click(user.Control(window, IDOK));
        EXPECT_EQ(dialog.GetMaskColor(), RGB(10, 120, 30));
        EXPECT_FALSE(dialog.IsTransparent());
    });
}

TEST_F(ViewJourney, TheProgramEndsDuringARendering) {
    // One shrunk and one full-size rendering. Each needs a Run of its own, because the program has
    // ended after the first.
    for (const float percent : {20, 100}) {
        Run([&](User& user) {
            OpenRawScan(user);
            Act(user, [percent] { View().SetZoomPercent(percent); });
            user.Do([] {
                // Rendering and exit are in the same Do, so the program has no chance to finish
                // the picture in between; the check confirms that work is under way when the exit
                // command is handled.
                View().UpdatePreview();
                EXPECT_TRUE(View().IsRendering());
                AfxGetMainWnd()->SendMessage(WM_COMMAND, ID_APP_EXIT);
            });
        });
    }
}

TEST(PixelLookup, MapsEveryLevelOfEachChannelInRunsOfAnyLength) {
    LevelTables tables;
    std::vector<std::uint8_t> pixels, expected;
    for (int level = 0; level < 256; ++level) {
        // A different table for each channel, so swapped channels would show. The red one wraps
        // around at 256: level 37 gives 260, stored as 4.
        tables.blue[level] = static_cast<std::uint8_t>(level / 2);
        tables.green[level] = static_cast<std::uint8_t>(255 - level);
        tables.red[level] = static_cast<std::uint8_t>(level * 7 + 1);
    }
    // 256 pixels take each channel through all its levels, red too, as steps of 5 reach each value
    // modulo 256 once. The 13 more make the length odd, so a loop over blocks has a remainder to
    // handle.
    for (int pixel = 0; pixel < 256 + 13; ++pixel) {
        const std::uint8_t blue = pixel % 256, green = (pixel + 90) % 256, red = pixel * 5 % 256;
        // The fourth byte goes in as 9 and must come out as 0, so it is written and not copied.
        pixels.insert(pixels.end(), {blue, green, red, 9});
        expected.insert(expected.end(), {tables.blue[blue], tables.green[green], tables.red[red], 0});
    }
    std::vector<std::uint8_t> result(pixels.size());
    PixelLookup(tables).Apply(pixels, result.data());
    EXPECT_EQ(result, expected);
}

TEST(PreviewZoom, StepsSkipWhatIsWithinATenth) {
    // From 950 the step in skips 1000, which is within a tenth, and goes to 2000; from 700 the
    // step out skips 660 and goes to 500. At the ends the zoom stays: 8000 and 15000 can't go
    // further in, nor 20 and 5 further out.
    const struct {
        float zoom, in, out;
    } cases[] = {{1000, 2000, 660}, {8000, 8000, 6000}, {15000, 15000, 8000}, {20, 50, 20},
                 {5, 20, 5},        {950, 2000, 660},   {700, 1000, 500}};
    for (const auto& [zoom, in, out] : cases) {
        EXPECT_EQ(CPreview::NextZoomStep(zoom, true), in) << zoom;
        EXPECT_EQ(CPreview::NextZoomStep(zoom, false), out) << zoom;
    }
}

TEST(SetupStateHistory, KeepsAsManyStepsAsItsCapacityAndANewChangeEndsRedo) {
    CSetupStateHistory history(2);
    const auto push = [&](std::int32_t index) {
        // The index is what tells the states apart below.
        history.PushNew(CSetupState(CUndoCommand::Create(UndoKind::Setup, nullptr, nullptr, index)));
    };
    // A capacity of 2 counts the steps that can be undone: after four pushes state 4 is current, 3
    // and 2 can be reached, and 1 has been dropped.
    for (const std::int32_t index : {1, 2, 3, 4})
        push(index);
    EXPECT_EQ(history.Undo()->GetCommand().GetIndex(), 3);
    EXPECT_EQ(history.Undo()->GetCommand().GetIndex(), 2);
    EXPECT_EQ(history.Undo(), nullptr);
    EXPECT_EQ(history.Redo()->GetCommand().GetIndex(), 3);
    // Pushed while 3 is current, so 4 can't be redone any more, and undoing 5 leads back to 3.
    push(5);
    EXPECT_EQ(history.Redo(), nullptr);
    EXPECT_EQ(history.Undo()->GetCommand().GetIndex(), 3);
}

}  // namespace
