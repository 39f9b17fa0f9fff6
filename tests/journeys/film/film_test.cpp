// From a film in the scanner to a finished file, and what can go wrong on the way.
#include <gtest/gtest-spi.h>

#include <csignal>
#include <filesystem>
#include <fstream>
#include <thread>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Source/browser/new_file_names.h"
#include "Win/Source/browser/scan/scan_qvx_items.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/browser/viewer/icon_viewer.h"
#include "Win/Source/browser/window/icon_window.h"
#include "Win/Source/preview/controls/form_items.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/busy.h"
#include "engine/capture/devices/device.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/foundation/streams/stream_memory.h"
#include "engine/imagemodel/frames/frame_manager.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/imagemodel/keyed_settings.h"
#include "engine/imagemodel/preferences/preferences.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "platform/window/application.h"
#include "platform/window/dialogs/message_box.h"
#include "platform/window/dialogs/property_sheet.h"
#include "platform/window/drawing/look.h"
#include "simulators/back/edition_back.h"
#include "simulators/scanner/simulated_scanner.h"
#include "tests/support/engine/capture_file_fixture.h"
#include "tests/support/full_disk.h"
#include "tests/support/program/studio.h"

namespace {

// Takes simulated film through the whole program: preview, crop, corrections, then a saved picture
// or a scan into raw files. The results are measured on a chart whose colours and position are
// known, both in the preview and in the files. The fixture attaches a scanner before the program
// starts and keeps a pointer to it, through which tests change the film, pull the plug or inject
// faults in the middle of a run. Many of the later journeys scan raw files into a folder set by
// gScanQvxDestination and check which settings stay with the last frame and which go on to the
// next film. Some use two runs in one home, to see what survives an exit or a logout.
constexpr UINT kAutoCorrections = 1003;

// The helpers for measuring build on each other: ToFrame places a point of the scene in
// centimetres, m_place makes a fraction of the picture from it, and cropping and reading the chart
// both use m_place.
class FilmJourney : public Studio {
protected:
    // A test starts with a slide unless it inserts a film or connects devices of its own before
    // Run.
    FilmJourney() { Insert(Film::Slide); }

    void Insert(Film film) {
        Connect([this, film](SimulatedDevices& devices) {
            // The pointer is set when the callback runs, not when Insert is called, so it can't be
            // used before the devices are attached.
            m_scanner = &devices.Attach<CSimulatedScanner>(ScannerSetup{.film = film});
        });
    }

    // Four slides, to be scanned into raw files. The function counts these.
    std::function<std::ptrdiff_t()> PrepareStrip() const {
        std::filesystem::create_directory(HostInHome("roll"));
        Flow().GetPreferences().SetQvxDPIResize(12);
        // The closing backslash makes this a folder and not a file called "roll".
        gScanQvxDestination = MakeFileSpec(InHome("roll") + "\\");
        m_scanner->Load(Holder::Strip24x36x4, Film::Slide);
        // Keeps its own copy of the path, since it is called long after this function has
        // returned. The files are counted anew at each call.
        return [folder = HostInHome("roll")] {
            return std::distance(std::filesystem::directory_iterator(folder), {});
        };
    }

    std::ptrdiff_t CountRawFiles() const {
        // Looks through the whole home, because the tests that use this leave the destination as
        // the program sets it.
        return std::ranges::count_if(std::filesystem::recursive_directory_iterator(HostInHome("")),
                                     [](const auto& file) { return file.path().extension() == ".qvx"; });
    }

    // In centimetres.
    FilmPoint ToFrame(ScenePoint point) const {
        const CImageDescription& description = *GetImageDescription();
        const FilmPoint film = m_scanner->GetHolder().Locate(point);
        const float top =
            GetFrameManager().GetFrameFactor(description.GetFrame(), description.GetFrameVariant());
        // Across is measured from the middle and is shifted to the left edge: with a maximum width
        // of 6 cm, a point at -1 comes to lie at 2. Along is measured from the top of the chosen
        // frame instead of the holder's.
        return {film.across + GetDeviceScanner()->GetMaxWidth() / 2, film.along - top};
    }
    // Works out the fraction at the time of the call, so it needs the running program and follows
    // the frame that is chosen then. Points inside the frame give values from 0 to 1.
    const Placement m_place = [this](ScenePoint point) {
        return Fraction{ToFrame(point).across / GetDeviceScanner()->GetMaxWidth(),
                        ToFrame(point).along / GetDeviceScanner()->GetMaxHeight()};
    };

    void PreviewAndCrop(User& user) const {
        Press(user, kCaptureButton);
        // If this fails, only the helper ends; the test that called it goes on without a crop.
        ASSERT_TRUE(View().HasImage());
        CropToChart(user, m_place);
    }

    // The chart is wider than high; `turned` says that the file is not.
    void ExpectSize(const ImagePixels& file, double pixelsPerInch, bool turned) const {
        const FilmPoint first = ToFrame(kChartCorners[0]), second = ToFrame(kChartCorners[1]);
        // Centimetres become inches and then pixels: 2.54 cm at 600 pixels per inch are 600
        // pixels.
        const double width = (second.across - first.across) / 2.54 * pixelsPerInch;
        const double height = (second.along - first.along) / 2.54 * pixelsPerInch;
        // Both sides are allowed 1.5 per cent of the longer one, whichever way the file is turned.
        EXPECT_NEAR(file.width, turned ? height : width, 0.015 * width);
        EXPECT_NEAR(file.height, turned ? width : height, 0.015 * width);
    }

    // Greys are neutral when their channels lie within 18 of each other, and apart when each is
    // more than 20 darker than the one before. After a 200, for instance, 179 passes and 180
    // fails. The first grey has nothing before it, so 256 lets any value pass.
    static void ExpectNeutralGreysApart(const Chart& chart) {
        for (int patch = kFirstGreyPatch; patch < kChartPatches; ++patch) {
            const auto [least, most] = std::ranges::minmax(chart[patch]);
            EXPECT_LE(most - least, 18) << patch;
            EXPECT_LT(chart[patch][1], patch == kFirstGreyPatch ? 256 : chart[patch - 1][1] - 20) << patch;
        }
    }

    // Writes five bytes. A file that still has this size was not replaced.
    void WriteOlderFile() const { std::ofstream(HostInHome("scan.tif")) << "older"; }
    void ExpectOnlyTheOlderFile() const {
        EXPECT_EQ(std::filesystem::file_size(HostInHome("scan.tif")), 5U);
        // Looks for leftovers as well: a scan that has ended early must not leave a half-written
        // file beside the older one.
        for (const auto& entry : std::filesystem::directory_iterator(HostInHome("")))
            EXPECT_TRUE(entry.is_directory() || entry.path().filename() == "scan.tif") << entry.path();
    }

    // Returns while the scan is under way. It is too large to end before the journey goes on.
    void StartLongScan(User& user) const {
        Press(user, kCaptureButton);
        user.Select(user.Control(Form(), kResolutionCombo), "1500");
        // The dialog has to be announced before the click that opens it.
        user.ExpectFileDialog({InHome("scan.tif")});
        user.Click(user.Control(Form(), kSaveButton));
        WaitForLines(user);
    }
    void WaitForLines(User& user) const {
        // Both sides have to be at work: the program holds its lock, and the scanner is delivering
        // a scan. A test that goes on earlier might stop or unplug before there is anything to
        // interrupt.
        user.WaitUntil([&] { return CBusyLock::IsBusy() && m_scanner->IsScanning(); });
    }
    static void ClickStop(User& user) {
        // The cast throws if the progress in use is of another kind, so a wrong state shows up
        // here and not as a missing button.
        user.Click(user.Control(dynamic_cast<CProgressPC&>(*GetImageData()->GetProgress()), "Stop"));
    }

    // Attached by the callback in Insert or by a test's own; null until that has run.
    CSimulatedScanner* m_scanner = nullptr;
};

TEST_F(FilmJourney, ASlideIsCroppedTurnedSizedAndSaved) {
    Run([&](User& user) {
        user.SavePicture("scanner_empty");
        PreviewAndCrop(user);
        Press(user, kRotateClockwise);
        EXPECT_NEAR(View().GetImageRect().Width(), View().GetClientRect().Width(), 3);
        user.Select(user.Control(Form(), kResolutionCombo), "400");
        user.Enter(user.Control(Form(), kZoomField), "150");
        WaitForPicture(user);
        user.SavePicture("scanner_slide");
        // Read once before saving, as the measure for both files.
        const Chart shown = ReadChartInPreview(user, m_place);
        ExpectScene(shown, 12);

        SaveAs(user, "slide.tif");
        SaveAs(user, "slide.jpg");
        for (const char* name : {"slide.tif", "slide.jpg"}) {
            const ImagePixels file = Load(name);
            // 400 pixels per inch at a zoom of 150 make 600 pixels per inch of film, while the
            // file itself goes on stating 400. After the quarter turn it is higher than wide.
            ExpectSize(file, 600, true);
            EXPECT_NEAR(file.resolution, 400, 0.01);
            ExpectAlike(ReadChartInFile(file, m_place), shown, 12, name);
        }
        // A name without a type gets that of the last file, unless it can't hold the picture.
        user.Select(user.Control(Form(), kModeCombo), "RGB 16 bit");
        // The last file was a JPEG, which can't take 16 bits per channel here, so the name gets
        // .tif.
        SaveAs(user, "deep");
        EXPECT_TRUE(std::filesystem::exists(HostInHome("deep.tif")));
        // Covers the whole journey: none of the commands up to here may have been malformed.
        EXPECT_TRUE(m_scanner->GetMalformedCommands().empty());
    });
}

TEST_F(FilmJourney, AnUntouchedSlideHasTheGreysOfItsScene) {
    Run([&](User& user) {
        PreviewAndCrop(user);
        SaveAs(user, "untouched.tif");
        const Chart chart = ReadChartInFile(Load("untouched.tif"), m_place);
        for (int patch = kFirstGreyPatch; patch < kChartPatches; ++patch) {
            const double light = GetChartPatch(patch).colour[1];
            // Turns the linear light of the scene into a level by the sRGB curve: light 0.18 gives
            // about 118. The straight part of that curve near black is left out, so this holds
            // only for greys above it.
            const double level = 255 * (1.055 * std::pow(light, 1 / 2.4) - 0.055);
            for (const int channel : chart[patch])
                EXPECT_NEAR(channel, level, 8) << patch;
        }
    });
}

TEST_F(FilmJourney, ASavedSlideIsOpenedAndSavedAgain) {
    // A saved file holds nothing but the crop. Positions are therefore fractions between the
    // chart's corners, 0 at the first and 1 at the second, and not fractions of the scanner's
    // frame.
    const Placement inChart = [](ScenePoint point) {
        const auto& [first, second] = kChartCorners;
        return Fraction{(point.x - first.x) / (second.x - first.x),
                        (point.y - first.y) / (second.y - first.y)};
    };
    Run([&](User& user) {
        PreviewAndCrop(user);
        SaveAs(user, "slide.tif");
        user.ExpectFileDialog({InHome("slide.tif")});
        // With Ctrl and Alt held, the button for the preview opens a file instead.
        user.Click(user.Control(Form(), kCaptureButton), User::kMiddle, User::kAlt | User::kControl);
        WaitForPicture(user);
        SaveAs(user, "copy.tif");
        const ImagePixels original = Load("slide.tif");
        const ImagePixels copy = Load("copy.tif");
        // The extra parentheses keep the commas inside the braces from splitting the macro's
        // arguments.
        EXPECT_EQ((CSize{copy.width, copy.height}), (CSize{original.width, original.height}));
        // Opening and saving without a change must not alter a single sample or the profile.
        EXPECT_TRUE(copy.samples == original.samples && copy.profile == original.profile);

        Press(user, kRotateClockwise);
        user.Enter(user.Control(Form(), kZoomField), "50");
        WaitForPicture(user);
        const Chart shown = ReadChartInPreview(user, inChart);
        SaveAs(user, "again.tif");
        const ImagePixels file = Load("again.tif");
        // The usual 300 pixels per inch at a zoom of 50 make 150.
        ExpectSize(file, 150, true);
        ExpectAlike(ReadChartInFile(file, inChart), shown, 12, "again.tif");
    });
}

TEST_F(FilmJourney, ANegativeBecomesAPositive) {
    // Takes the place of the slide from the constructor as the film that m_scanner stands for.
    Insert(Film::Negative);
    Run([&](User& user) {
        user.Select(user.Control(Form(), kSetupCombo), "Standard Color Negative");
        PreviewAndCrop(user);
        // The greys have to be right from the setup alone, before Auto Corrections can hide a
        // cast.
        ExpectNeutralGreysApart(ReadChartInPreview(user, m_place));
        Press(user, kAutoCorrections);
        Press(user, kMirror);
        // Two quarter turns leave the picture wider than high, which is why the size below is
        // expected unturned.
        Press(user, kRotateClockwise);
        Press(user, kRotateClockwise);
        user.SavePicture("scanner_negative");
        const Chart shown = ReadChartInPreview(user, m_place);
        // A negative is allowed 35 levels of deviation from the scene, where a slide gets 12. The
        // files are still held to 12 against the preview.
        ExpectScene(shown, 35);
        ExpectNeutralGreysApart(shown);

        SaveAs(user, "negative.jpg");
        SaveAs(user, "negative.tif");
        for (const char* name : {"negative.tif", "negative.jpg"}) {
            const ImagePixels file = Load(name);
            ExpectSize(file, 300, false);
            ExpectAlike(ReadChartInFile(file, m_place), shown, 12, name);
        }
    });
}

TEST_F(FilmJourney, UndoAndRedoComeBackToTheSamePixels) {
    Run([&](User& user) {
        PreviewAndCrop(user);
        const Chart before = ReadChartInPreview(user, m_place);
        user.Select(user.Control(Form(), kModeCombo), "Grayscale");
        WaitForPicture(user);
        const Chart grey = ReadChartInPreview(user, m_place);
        // Without a visible difference the comparisons after Undo and Redo would prove nothing.
        EXPECT_NE(grey, before);
        user.Choose("Edit > Undo");
        WaitForPicture(user);
        // Compared for equality and not for likeness: Undo has to restore the very same values.
        EXPECT_EQ(ReadChartInPreview(user, m_place), before);
        user.Choose("Edit > Redo");
        WaitForPicture(user);
        EXPECT_EQ(ReadChartInPreview(user, m_place), grey);
    });
}

TEST_F(FilmJourney, AScannerVanishesDuringAScanAndReturns) {
    // Lies where the scan will be saved, so the test can tell whether a broken scan has touched
    // it.
    WriteOlderFile();
    Run([&](User& user) {
        StartLongScan(user);
        // Announced before the scanner goes, since the box can come at any moment after that.
        user.ExpectBox("No scanner found");
        m_scanner->Unplug();
        RaiseDeviceNotice();
        user.WaitUntilIdle();
        ExpectOnlyTheOlderFile();
        EndQuietTime(user);
        // With no other device at hand, a virtual one takes the scanner's place.
        EXPECT_TRUE(Form().GetCurrentDevice()->IsVirtual());

        m_scanner->Plug();
        AnnounceDeviceChange(user);
        // The returned scanner has to be the current device again before a preview makes sense; a
        // virtual device or a camera would spoil all that follows.
        ASSERT_FALSE(Form().IsCameraMode() || Form().GetCurrentDevice()->IsVirtual());
        user.Select(user.Control(Form(), kResolutionCombo), "300");
        PreviewAndCrop(user);
        EXPECT_EQ(Form().GetLastCaptureError(), 0);
        SaveAs(user, "scan.tif");
        ExpectScene(ReadChartInFile(Load("scan.tif"), m_place), 12);
    });
}

TEST_F(FilmJourney, WithoutTheScannerNobodyIsAskedForAFile) {
    Run([&](User& user) {
        Press(user, kCaptureButton);
        m_scanner->Unplug();
        user.ExpectBox("No scanner found");
        // Only the box is announced and no file dialog, so a question for a file before the
        // scanner is missed would fail the test.
        user.Click(user.Control(Form(), kSaveButton));
        user.WaitUntilIdle();
        m_scanner->Plug();
        // Once the scanner is back, the same picture can be saved without a new preview.
        SaveAs(user, "scan.tif");
    });
}

TEST_F(FilmJourney, AScannerThatWasAwayWhenItWasChosenGetsItsControls) {
    constexpr UINT autoFocus = 1373;
    CSimulatedScanner* chosen = nullptr;
    Connect([&](SimulatedDevices& devices) {
        devices.Attach<CSimulatedScanner>(ScannerSetup{.profile = ScannerProfile::BirchIII});
        // The callback keeps hold of the second scanner, since it is the one that vanishes while
        // it is being chosen.
        chosen = &devices.Attach<CSimulatedScanner>();
    });
    Run([&](User& user) {
        ChooseDevice(user, "Rolvenfax Birch III", kDeviceModel);
        ASSERT_FALSE(Form().GetDlgItem(autoFocus)->IsWindowVisible());
        // The last argument pulls the plug in the course of the choice, so the program can't ask
        // the T50 what it offers.
        ChooseDevice(user, "Rolvenfax T50", kDeviceModel, [&] { chosen->Unplug(); });
        chosen->Plug();
        Press(user, kCaptureButton);
        EXPECT_TRUE(View().HasImage());
        // The Birch III shows no control for the autofocus. Its appearance proves that the form
        // has caught up with the T50 at the first preview.
        EXPECT_TRUE(Form().GetDlgItem(autoFocus)->IsWindowVisible());
    });
}

TEST_F(FilmJourney, AScannerThatIsBusyAtTheStartIsNotTakenForACamera) {
    // Wraps the callback that the constructor has set. That one has to run first, because it
    // attaches the scanner into which the fault is injected.
    m_beforeStart = [this, connect = m_beforeStart](User& user) {
        connect(user);
        // Two commands still pass, then the scanner answers busy for good.
        m_scanner->Inject({.kind = Fault::Kind::Busy, .after = 2, .count = Fault::kForever});
        user.ExpectBox("is busy");
    };
    Run([&](User& user) {
        user.ExpectBox("No scanner found");
        user.Click(user.Control(Form(), kCaptureButton));
    });
}

// The second preview is recorded to learn at which command the frame is asked for. In the third
// preview the scanner hangs from that command on, and only one box may come of it.
TEST_F(FilmJourney, AScannerThatFallsSilentOnceTheFrameIsKnownIsMissedOnce) {
    Run([&](User& user) {
        Press(user, kCaptureButton);
        m_scanner->StartTrace();
        Press(user, kCaptureButton);
        const std::vector<TracedCommand> trace = m_scanner->GetTrace();
        // Searches from the end, since the last request for the frame is wanted and there may be
        // earlier ones.
        const auto last = std::find_if(trace.rbegin(), trace.rend(), [](const TracedCommand& command) {
            return command.cdb[0] == kHwiSetScanMode && command.cdb[3] == kModeFrameID;
        });
        ASSERT_NE(last, trace.rend());
        // Turns the reverse iterator into the number of commands before the match. With 10
        // commands and the match at index 7, rend() - last is 8, so 7 commands pass before the
        // fault.
        const auto before = static_cast<std::size_t>(trace.rend() - last) - 1;
        m_scanner->Inject({.kind = Fault::Kind::Hang, .after = before, .count = Fault::kForever});
        user.ExpectBox("No scanner found");
        Press(user, kCaptureButton);
        // Makes sure that the box came from the injected fault and that the count was not too
        // high.
        EXPECT_TRUE(m_scanner->HasFaultStruck());
    });
}

TEST_F(FilmJourney, ALongExposureDoesNotHideTheNextHoldersCode) {
    Run([&](User& user) {
        user.Do([] { GetImageDescription()->SetAdaptiveLight(100); });
        // Repeated because a long exposure in one preview can only disturb the recognition in a
        // following one.
        for (int slide = 0; slide < 3; ++slide) {
            Press(user, kCaptureButton);
            EXPECT_TRUE(View().HasImage());
        }
    });
}

TEST_F(FilmJourney, AfterAPreviewThatHasFailedThereIsNothingToScan) {
    Run([&](User& user) {
        Press(user, kCaptureButton);
        // The button has to be enabled first; otherwise finding it disabled at the end would say
        // nothing.
        ASSERT_TRUE(user.Control(Form(), kSaveButton).IsWindowEnabled());
        m_scanner->Inject({.kind = Fault::Kind::SenseError, .opcode = kHwiScan});
        // Any box is answered with OK, since this test is about the button and not about the
        // message.
        const MessageBoxAnswers answers([](const MessageBoxRequest&) { return IDOK; });
        Press(user, kCaptureButton);
        EXPECT_TRUE(m_scanner->HasFaultStruck());
        EXPECT_FALSE(user.Control(Form(), kSaveButton).IsWindowEnabled());
    });
}

TEST_F(FilmJourney, TheNextFilmIsNotScannedAsTheOneThatIsShown) {
    Run([&](User& user) {
        // Runs once with the frame recognized and once without, as the change of holder has to be
        // noticed in both cases.
        for (const bool isRecognized : {true, false}) {
            Form().GetCaptureFlow()->GetPreferences().SetAutoFrame(isRecognized);
            m_scanner->Load(Holder::Strip24x36x4, Film::Slide);
            Press(user, kCaptureButton);
            m_scanner->Load(Holder::Medium60x60, Film::Slide);
            // In the second round a read also fails on the way. That error is reported, and the
            // other holder still has to be noticed after it.
            for (const bool isDisturbed : {false, true}) {
                constexpr std::uint8_t read = 0x28;
                if (isDisturbed) {
                    m_scanner->Inject({.kind = Fault::Kind::SenseError, .opcode = read});
                    user.ExpectBox("reported error");
                }
                user.ExpectBox("Another holder");
                SaveAs(user, "next.tif");
                // The shown picture belongs to the strip, so nothing may be written from the new
                // holder under its settings.
                EXPECT_FALSE(FileOrFolderExists(InHome("next.tif"))) << isDisturbed;
            }
            // After a preview of the holder that is really there, the same save goes through.
            Press(user, kCaptureButton);
            SaveAs(user, "next.tif");
            EXPECT_TRUE(FileOrFolderExists(InHome("next.tif")));
            // Cleared away for the next round, whose checks that no file was written would
            // otherwise find this one.
            DeleteFile(InHome("next.tif"));
        }
    });
}

TEST_F(FilmJourney, StopEndsAPreviewAndAScanAndTheNextOneRuns) {
    WriteOlderFile();
    Run([&](User& user) {
        user.Click(user.Control(Form(), kCaptureButton));
        WaitForLines(user);
        user.SavePicture("scanner_busy");
        CWnd& progress = user.WaitForWindow("Progress");
        // The progress window belongs to the main window, which keeps it in front of that.
        EXPECT_EQ(progress.GetOwner(), &user.MainWindow());
        // Whoever types on doesn't get to the Stop button.
        user.Press(VK_TAB);
        EXPECT_NE(CWnd::GetFocus(), &user.Control(progress, "Stop"));
        ClickStop(user);
        WaitForPicture(user);
        // A stopped preview counts as failed, while the next preview has to set the error back to
        // 0.
        EXPECT_EQ(Form().GetLastCaptureError(), kCaptureErrorFailed);

        StartLongScan(user);
        EXPECT_EQ(Form().GetLastCaptureError(), 0);
        ClickStop(user);
        user.WaitUntilIdle();
        EXPECT_FALSE(m_scanner->IsScanning());
        // The stopped scan has neither replaced the older file nor left one of its own.
        ExpectOnlyTheOlderFile();
    });
}

TEST_F(FilmJourney, AStoppedScanIntoRawFilesLeavesNoPictureDrawnAsSelected) {
    Run([&](User& user) {
        CThumbnailHandler& folder = *Form().GetThumbnailHandler();
        // Puts one finished picture into the folder, so there is something to select before the
        // scan.
        TestCapture().Write(folder.GetNewImageFileSpec());
        user.Choose("Window > Thumbnails");
        user.WaitUntil([&] { return folder.GetImageCount() == 1; });
        user.Do([&] {
            folder.SetSelected(0, true);
            folder.UpdateControls();
        });
        CIconViewer& icons = *GetApp()->GetBrowserWindow()->GetIconViewer();
        // 28 pixels below the middle of the icon, a spot that shows the accent colour while the
        // picture is selected.
        const CPoint inCell = icons.GetIconRect(0).CenterPoint() + CSize(0, 28);
        EXPECT_EQ(user.GetPixel(icons, inCell), Look::kAccent);

        user.Choose("Scan Qvx");
        user.Click(user.Control(user.WaitForWindow("Scan Qvx"), "Scan"));
        // The scan takes the selection away as it goes on. Stopping only after that is the case in
        // question: the model has no selection, and the drawing has to agree.
        user.WaitUntil([&] { return folder.CountSelected() == 0; });
        ClickStop(user);
        user.WaitUntilIdle();
        // The stopped scan has added no picture, so the first cell still shows the one from the
        // start.
        EXPECT_EQ(folder.GetImageCount(), 1);
        EXPECT_NE(user.GetPixel(icons, inCell), Look::kAccent);
    });
}

TEST_F(FilmJourney, StopNeedsNoAnswerFromTheScanner) {
    WriteOlderFile();
    Run([&](User& user) {
        // The program's patience may end before the click: its clock is hurried.
        user.AnswerUsualBox("No scanner found", IDOK);
        // Busy still answers, Hang doesn't answer at all. Stop has to work in both cases.
        for (const Fault::Kind kind : {Fault::Kind::Busy, Fault::Kind::Hang}) {
            StartLongScan(user);
            m_scanner->Inject({.kind = kind, .count = Fault::kForever});
            // The click must come when the scanner is already failing; earlier it would only test
            // an ordinary stop.
            user.WaitUntil([&] { return m_scanner->HasFaultStruck(); });
            const std::uint64_t start = GetTickCount64();
            ClickStop(user);
            user.WaitUntilIdle();
            // Milliseconds, so Stop may take up to 15 seconds.
            EXPECT_LT(GetTickCount64() - start, 15'000u);
            ExpectOnlyTheOlderFile();

            // Lifts the endless fault, so that the preview below can show that the scanner is
            // usable again.
            m_scanner->ClearFaults();
            // Nobody is quicker.
            m_clock->Advance(1000);
            Press(user, kCaptureButton);
            ASSERT_EQ(Form().GetLastCaptureError(), 0);
        }
    });
}

TEST_F(FilmJourney, NoAdjustmentChangesThePictureWhileItIsScanned) {
    Run([&](User& user) {
        // Both windows are open before the scan starts, so that it has to disable one and leave
        // the other alone.
        user.Choose("Window > Tasks");
        const CWnd& tasks = user.WaitForWindow("Tasks");
        user.Choose("Window > Histogram");
        const CWnd& histogram = user.WaitForWindow("Histogram");
        user.Click(user.Control(Form(), kCaptureButton));
        WaitForLines(user);
        EXPECT_FALSE(histogram.IsWindowEnabled());
        EXPECT_TRUE(tasks.IsWindowEnabled()) << "it can stop what runs";
        // The preview is left to end by itself, while the scan further down is stopped. The
        // histogram has to come back after either.
        user.WaitUntilIdle();
        EXPECT_TRUE(histogram.IsWindowEnabled());

        StartLongScan(user);
        EXPECT_FALSE(histogram.IsWindowEnabled());
        ClickStop(user);
        user.WaitUntilIdle();
        EXPECT_TRUE(histogram.IsWindowEnabled());
    });
}

TEST_F(FilmJourney, OnASmallScreenTheBatchWindowFirstOpensBesideTheHistogram) {
    // Has to be set before Run, since the program takes the size of the screen at its start.
    m_screenSize = {1600, 1000};
    Run([&](User& user) {
        PreviewAndCrop(user);
        user.SavePicture("batch_before");
        user.Choose("Window > Histogram");
        const CRect histogram = user.WaitForWindow("Histogram").GetWindowRect();
        user.Choose("Window > Batch Scan");
        const CRect batch = user.WaitForWindow("Batch Scan").GetWindowRect();
        user.SavePicture("batch_first");
        // The operator gives the part that two rectangles share. An empty one means that the
        // windows don't overlap.
        EXPECT_TRUE((batch & histogram).IsRectEmpty());
        // Cutting the window to the screen changes nothing, so it lies wholly inside.
        EXPECT_EQ(batch & CRect({}, m_screenSize), batch);
    });
}

TEST_F(FilmJourney, ExitDuringAScanWaitsForItsFile) {
    Run([&](User& user) {
        PreviewAndCrop(user);
        user.Select(user.Control(Form(), kResolutionCombo), "1500");
        user.ExpectFileDialog({InHome("scan.tif")});
        user.Click(user.Control(Form(), kSaveButton));
        WaitForLines(user);
        // Posted and not sent, so the journey isn't held up by an exit that has to wait for the
        // scan.
        user.MainWindow().PostMessage(WM_COMMAND, ID_APP_EXIT);
        // The main window goes only at the end of the program, which is what the journey waits
        // for.
        user.WaitUntil([] { return AfxGetMainWnd() == nullptr; });
    });
    // Read after Run, when the program is gone: the file has to be complete by then.
    EXPECT_GT(Load("scan.tif").width, 1000);
}

TEST_F(FilmJourney, AFullDiskIsToldAndTheOlderFileStays) {
    WriteOlderFile();
    Run([&](User& user) {
        Press(user, kCaptureButton);
        // In force until the end of this lambda, so the preview before it still has room.
        const FullDisk full(100'000);
        user.ExpectBox("");
        SaveAs(user, "scan.tif");
        ExpectOnlyTheOlderFile();
        // The failed save must also release the form; otherwise no further operation could start.
        EXPECT_FALSE(Form().IsOperationRunning());
    });
}

TEST_F(FilmJourney, AFullDiskEndsAScanIntoRawFilesAsAFailure) {
    Run([&](User& user) {
        std::filesystem::create_directory(HostInHome("roll"));
        Flow().GetPreferences().SetQvxDPIResize(12);
        gScanQvxDestination = MakeFileSpec(InHome("roll") + "\\");
        Press(user, kCaptureButton);
        // Shows that the scanner works, so that the error checked below can only come from the
        // scan into files.
        ASSERT_EQ(Form().GetLastCaptureError(), 0);
        // As for a remote client, who learns of it by the error code.
        SetRemoteRequestRunning(true);
        const FullDisk full(100'000);
        user.ExpectBox("");
        user.Do([] { Form().ScanToQvxFiles(); });
        user.WaitUntilIdle();
        // Set back before the checks, so that the rest of the run is no longer taken for a remote
        // one.
        SetRemoteRequestRunning(false);
        // The code is a base plus the status of the scan. From the sum a client can tell a full
        // disk from other failures.
        EXPECT_EQ(Form().GetLastCaptureError(),
                  kCaptureErrorScanner + static_cast<std::int32_t>(ScanStatus::kDiskFull));
        EXPECT_FALSE(Form().HasState(kStateScanningToRawFiles) || m_scanner->IsScanning());
        // Not even a part of the file may stay behind.
        EXPECT_TRUE(std::filesystem::is_empty(HostInHome("roll")));
    });
}

TEST_F(FilmJourney, AFolderThatTakesNoFilesIsToldOfBeforeTheScan) {
    Run([&](User& user) {
        // Linux lets nobody create files below /proc/sys, so the folder exists but takes none.
        gScanQvxDestination = MakeFileSpec("\\proc\\sys\\");
        user.ExpectBox("Reason:");
        user.Do([] { EXPECT_FALSE(Form().ScanToQvxFiles()); });
    });
}

TEST_F(FilmJourney, FramesAreScannedIntoRawFilesAndTheLastOneIsShown) {
    Run([&](User& user) {
        // Writes all settings into one run of bytes, so that they can be compared as a whole and
        // not value by value.
        const auto readSettings = [] {
            CStreamMemory stream;
            WriteSettingsToKeyCoder(GetImageCorrection(), &stream, GetImageDescription());
            return stream.GetBytes();
        };
        Press(user, kCaptureButton);
        const auto settings = readSettings();
        std::filesystem::create_directory(HostInHome("roll"));
        Flow().GetPreferences().SetQvxDPIResize(12);
        gScanQvxDestination = MakeFileSpec(InHome("roll") + "\\");
        user.Do([] { EXPECT_TRUE(Form().ScanToQvxFiles()); });
        WaitForPicture(user);
        EXPECT_EQ(Form().GetLastCaptureError(), 0);
        // The shown picture now comes from the raw file and no longer from the scanner.
        EXPECT_TRUE(View().HasImage() && IsTiffSourceActive());
        EXPECT_THAT(user.MainWindow().GetWindowText().String(), testing::HasSubstr(".qvx"));
        user.SavePicture("scanner_raw_file");
        SaveAs(user, "frame.tif");
        EXPECT_GT(Load("frame.tif").width, 500);
        // The frame's levels, and the profiles that its file names, stay with it.
        Press(user, kRotateClockwise);
        // The turn has to have changed something, or the comparison after the next preview would
        // prove nothing.
        EXPECT_FALSE(readSettings() == settings);
        Press(user, kCaptureButton);
        // The scanner's own settings return unchanged, although a file with other ones was shown
        // and turned in between.
        EXPECT_TRUE(readSettings() == settings);
    });
}

TEST_F(FilmJourney, ASetupForTheNextFilmLeavesTheLastFrameAsItIs) {
    Run([&](User& user) {
        std::filesystem::create_directory(HostInHome("roll"));
        Flow().GetPreferences().SetQvxDPIResize(12);
        gScanQvxDestination = MakeFileSpec(InHome("roll") + "\\");
        enum class Crop { None, Before, After };
        struct Case {
            Crop crop;
            bool isSaved;
            // Whether the setup is meant for the last frame, too. After a save it is that one's alone.
            int answer;
        };
        // In the first case No keeps the positive as the frame's current setting, with the
        // negative beside it as a second, and the scanner goes on with the negative. Yes puts the
        // negative into the frame's only setting. In the last case the save has settled it: no
        // question comes, IDYES just names the expected result, the file has both settings, and
        // the scanner returns to the positive.
        for (const auto& [crop, isSaved, answer] : {Case{Crop::None, false, IDNO},
                                                    {Crop::None, false, IDYES},
                                                    {Crop::Before, false, IDNO},
                                                    {Crop::After, false, IDNO},
                                                    {Crop::None, true, IDYES}}) {
            const auto drawCrop = [&] { user.Drag(View(), ToView({0.2, 0.2}), ToView({0.7, 0.8})); };
            user.Do([] { EXPECT_TRUE(Form().ScanToQvxFiles()); });
            WaitForPicture(user);
            // Noted now, because the preview below replaces the current image.
            const CFileSpec last = Flow().GetCurrentImageSpec();
            if (crop == Crop::Before) drawCrop();
            user.Select(user.Control(Form(), kSetupCombo), "Standard Color Negative");
            if (crop == Crop::After) drawCrop();
            // The preview also replaces the current description, so the width of the crop is kept
            // for the comparison with the file.
            const float width = GetImageDescription()->GetCropWidth();
            if (isSaved) SaveAs(user, "negative.tif");
            if (!isSaved) user.ExpectBox("meant for it, too?", answer);
            if (!isSaved && crop == Crop::None) {
                // Resolution and type of frame are changed as well, as for the next film. These
                // must not end up as a crop in the last frame's file.
                user.Do([] { GetImageDescription()->SetResolution(600); });
                user.Select(user.Control(Form(), FormItem::kTypeCombo), "60x45");
            }
            Press(user, kCaptureButton);
            EXPECT_EQ(GetImageCorrection()->GetFilmType(), isSaved ? kFilmPositive : kFilmColorNegative);
            // Opened afresh from disk, so the checks see what was stored and not what the program
            // holds in memory.
            CRawImageFile file(last);
            EXPECT_EQ(file.GetSettingCount(), answer == IDNO || isSaved ? 2 : 1) << "it can be chosen there";
            const CImageSetting& stored = *file.GetCurrentSetting();
            EXPECT_EQ(stored.GetCorrection()->GetFilmType(),
                      answer == IDNO ? kFilmPositive : kFilmColorNegative);
            EXPECT_THAT(stored.GetName(), testing::StartsWith(answer == IDNO ? "Standard Positive"
                                                                             : "Standard Color Negative"));
            EXPECT_EQ(stored.GetDescription()->HasCrop(), crop != Crop::None);
            if (crop != Crop::None) {
                // The stored crop may differ from the drawn one by one per cent.
                EXPECT_NEAR(stored.GetDescription()->GetCropWidth(), width, 0.01 * width);
            }
            // Brings the scanner back to a positive, so that each case starts from the same state.
            user.Select(user.Control(Form(), kSetupCombo), "Standard Positive");
            Press(user, kCaptureButton);
        }
    });
}

TEST_F(FilmJourney, ASetupBesideAnOpenedScanIsOnlyItsOwnWhenTheUserSaysSo) {
    Connect([](SimulatedDevices& devices) {
        // Two kinds of device are needed, because one of the uses below switches from one to the
        // other.
        devices.Attach<CSimulatedScanner>();
        devices.Attach<CSimulatedEditionBack>();
    });
    Run([&](User& user) {
        Flow().GetPreferences().SetQvxDPIResize(12);
        gScanQvxDestination = MakeFileSpec(InHome(""));
        user.Do([] { EXPECT_TRUE(Form().ScanToQvxFiles()); });
        WaitForPicture(user);
        // Two scans are made: this one serves to leave the second, on which the setups are tried.
        const CFileSpec other = Flow().GetCurrentImageSpec();
        user.Do([] { EXPECT_TRUE(Form().ScanToQvxFiles()); });
        WaitForPicture(user);
        const CFileSpec scan = Flow().GetCurrentImageSpec();
        // 37 marks the settings of the scan. They are stored by the preview that follows and have
        // to be there again after the answer No.
        user.Do([] { GetImageCorrection()->SetContrast(37); });
        Press(user, kCaptureButton);

        // Brings the scan back and chooses a setup beside it, which leaves open whether that setup
        // is meant for the scan or for the next film.
        const auto chooseSetup = [&] {
            user.Do([&] { EXPECT_TRUE(Form().ShowImage(scan)); });
            WaitForPicture(user);
            user.Select(user.Control(Form(), kSetupCombo), "Standard Color Negative");
        };
        chooseSetup();
        user.ExpectBox("meant for it, too?", IDNO);
        Press(user, kCaptureButton);
        EXPECT_EQ(CRawImageFile(scan).GetCurrentSetting()->GetCorrection()->GetContrast(), 37);
        // After No the setup belongs to the next film, so the scanner now works with the negative.
        EXPECT_EQ(GetImageCorrection()->GetFilmType(), kFilmColorNegative);

        // Once it was used for the scan, the film's own settings are as they were.
        user.Select(user.Control(Form(), kSetupCombo), "Standard Positive");
        // An unusual number, by which the film's own settings are recognized after each use.
        user.Do([] { GetImageDescription()->SetResolution(417); });
        Press(user, kCaptureButton);
        // Each of these counts as using the setup for the scan, so no question is announced for
        // the preview that follows. The contrasts 23, 26 and 29 differ, so that each one is a real
        // change to what the scan has stored.
        const std::function<void()> uses[] = {
            [&] { SaveAs(user, "print.tif"); },
            [&] {
                for (const char* kind : {"Camera back", "Film scanner"})
                    ChooseDevice(user, kind);
            },
            [&] { user.Do([] { GetImageCorrection()->SetContrast(23); }); },
            [&] {
                user.Do([] {
                    GetImageCorrection()->SetContrast(26);
                    // As for a look at another program.
                    Flow().StoreChangedSettingsIfPossible();
                });
            },
            // The window of the setups, left as it is, changes nothing.
            [&] {
                user.Do([] { GetImageCorrection()->SetContrast(29); });
                user.Choose("Setup");
                user.Click(user.Control(user.WaitForWindow("Setup"), IDOK));
            },
            [&] { user.Do([&] { EXPECT_TRUE(Form().ShowImage(other)); }); },
        };
        for (const auto& use : uses) {
            chooseSetup();
            use();
            Press(user, kCaptureButton);
            // The difference of the addresses is the index of the use, which tells in a failure
            // which one it was.
            EXPECT_EQ(GetImageCorrection()->GetFilmType(), kFilmPositive) << &use - uses;
            EXPECT_EQ(GetImageDescription()->GetResolution(), 417) << &use - uses;
        }
        // No other film follows.
        chooseSetup();
        // The name goes through a file, because the second run shares no variables with this
        // lambda.
        std::ofstream(HostInHome("name")) << HostPath(scan.GetFullPath());
    });
    Run([&](User&) {
        std::string name;
        std::getline(std::ifstream(HostInHome("name")), name);
        CRawImageFile file(MakeFileSpec(ProgramPath(name)));
        // The program ended with the setup still undecided. It has gone to the scan, and the
        // scanner starts again with the positive.
        EXPECT_EQ(file.GetCurrentSetting()->GetCorrection()->GetFilmType(), kFilmColorNegative);
        EXPECT_EQ(GetImageCorrection()->GetFilmType(), kFilmPositive);
    });
}

// The desktop may end before the user can be asked.
TEST_F(FilmJourney, ACropBesideASetupThatMayBeForTheNextFilmIsStoredAtOnce) {
    Run([&](User& user) {
        Flow().GetPreferences().SetQvxDPIResize(12);
        gScanQvxDestination = MakeFileSpec(InHome(""));
        user.Do([] { EXPECT_TRUE(Form().ScanToQvxFiles()); });
        WaitForPicture(user);
        const CFileSpec scan = Flow().GetCurrentImageSpec();
        user.Select(user.Control(Form(), kSetupCombo), "Standard Color Negative");
        user.Drag(View(), ToView({0.2, 0.2}), ToView({0.7, 0.8}));
        const float width = GetImageDescription()->GetCropWidth();
        // Opens the file anew at each call, so that the first and the second way of storing are
        // both read from disk.
        const auto expectStored = [&](std::int16_t filmType) {
            CRawImageFile file(scan);
            const CImageSetting& stored = *file.GetCurrentSetting();
            EXPECT_EQ(stored.GetCorrection()->GetFilmType(), filmType);
            EXPECT_TRUE(stored.GetDescription()->HasCrop());
            EXPECT_NEAR(stored.GetDescription()->GetCropWidth(), width, 0.01 * width);
        };
        user.Do([] { Flow().StoreChangedSettingsIfPossible(); });
        // The crop is already in the file, but beside the old positive: the setup stays out until
        // the user has answered.
        expectStored(kFilmPositive);
        user.ExpectBox("meant for it, too?", IDYES);
        Press(user, kCaptureButton);
        // Yes adds the negative, and the crop stored earlier has to survive that.
        expectStored(kFilmColorNegative);
    });
}

TEST_F(FilmJourney, ASizeForTheNextFilmLeavesTheLastFrameAsItIs) {
    Run([&](User& user) {
        std::filesystem::create_directory(HostInHome("roll"));
        Flow().GetPreferences().SetQvxDPIResize(12);
        gScanQvxDestination = MakeFileSpec(InHome("roll") + "\\");
        // The frame is left in two ways, by a preview or by the next scan itself. No is tried with
        // both of them.
        for (const auto& [isPreview, answer] : {std::pair(true, IDNO), {true, IDYES}, {false, IDNO}}) {
            user.Do([] { EXPECT_TRUE(Form().ScanToQvxFiles()); });
            WaitForPicture(user);
            const CFileSpec last = Flow().GetCurrentImageSpec();
            user.Enter(user.Control(Form(), FormItem::kZoom), "40");
            user.Select(user.Control(Form(), FormItem::kModeCombo), "Grayscale");
            user.ExpectBox("meant for it, too?", answer);
            // The scan without a preview has to ask first, hence ConfirmLeavingImage before
            // ScanToQvxFiles. If the former returns false, no scan starts.
            if (isPreview)
                Press(user, kCaptureButton);
            else
                user.Do([] { EXPECT_TRUE(Form().ConfirmLeavingImage() && Form().ScanToQvxFiles()); });
            CRawImageFile file(last);
            const CImageSetting& stored = *file.GetCurrentSetting();
            // No leaves the frame at a zoom of 100 and in RGB; Yes stores the typed 40 and the
            // grey mode.
            EXPECT_EQ(stored.GetDescription()->GetZoom(), answer == IDNO ? 100 : 40);
            EXPECT_EQ(stored.GetCorrection()->GetMode(), answer == IDNO ? kModeRGB : kModeGray);
        }
    });
}

TEST_F(FilmJourney, ASetupForTheNextFilmLeavesTheLastFrameAtTheEndToo) {
    // First an ordinary end, where the user can be asked, then a logout, where the signal ends the
    // program without a question. The frame has to stay positive either way.
    for (const bool isLogout : {false, true}) {
        Run([&](User& user) {
            Flow().GetPreferences().SetQvxDPIResize(12);
            gScanQvxDestination = MakeFileSpec(InHome(""));
            user.Do([] { EXPECT_TRUE(Form().ScanToQvxFiles()); });
            WaitForPicture(user);
            std::ofstream(HostInHome("name")) << HostPath(Flow().GetCurrentImageSpec().GetFullPath());
            // The setup is left undecided on purpose. In the ordinary case the question comes only
            // when the program ends, after this function has returned, so expecting it is the last
            // step here.
            user.Select(user.Control(Form(), kSetupCombo), "Standard Color Negative");
            // Nobody can answer then.
            if (!isLogout) return user.ExpectBox("meant for it, too?", IDNO);
            // SIGTERM stands for the logout, on which the program closes its main window by
            // itself.
            user.Do([] { raise(SIGTERM); });
            user.WaitUntil([] { return AfxGetMainWnd() == nullptr; });
        });
        Run([&](User&) {
            std::string name;
            std::getline(std::ifstream(HostInHome("name")), name);
            // Read in a new run, so only what had reached the disk counts.
            CRawImageFile file(MakeFileSpec(ProgramPath(name)));
            EXPECT_EQ(file.GetCurrentSetting()->GetCorrection()->GetFilmType(), kFilmPositive) << isLogout;
        });
    }
}

// There is no next film to ask about.
TEST_F(FilmJourney, ASizeTypedForTheLastFrameIsThereAfterTheEnd) {
    for (const bool isLogout : {false, true}) {
        Run([&](User& user) {
            Flow().GetPreferences().SetQvxDPIResize(12);
            gScanQvxDestination = MakeFileSpec(InHome(""));
            user.Do([] { EXPECT_TRUE(Form().ScanToQvxFiles()); });
            WaitForPicture(user);
            std::ofstream(HostInHome("name")) << HostPath(Flow().GetCurrentImageSpec().GetFullPath());
            // Unlike a setup, a size typed just before the end is stored without a question, so no
            // box is expected in either round.
            user.Enter(user.Control(Form(), FormItem::kZoom), "40");
            if (!isLogout) return;
            user.Do([] { raise(SIGTERM); });
            user.WaitUntil([] { return AfxGetMainWnd() == nullptr; });
        });
        Run([&](User&) {
            std::string name;
            std::getline(std::ifstream(HostInHome("name")), name);
            CRawImageFile file(MakeFileSpec(ProgramPath(name)));
            EXPECT_EQ(file.GetCurrentSetting()->GetDescription()->GetZoom(), 40) << isLogout;
        });
    }
}

TEST_F(FilmJourney, ASetupMadeFromTheLastFrameStaysItsLook) {
    Run([&](User& user) {
        std::filesystem::create_directory(HostInHome("roll"));
        Flow().GetPreferences().SetQvxDPIResize(12);
        gScanQvxDestination = MakeFileSpec(InHome("roll") + "\\");
        user.Do([] { EXPECT_TRUE(Form().ScanToQvxFiles()); });
        WaitForPicture(user);
        const CFileSpec last = Flow().GetCurrentImageSpec();
        // Sets the contrast on the shown frame and saves it as a setup through the sheet. A null
        // name means that the button doesn't ask for one, as when an existing setup is updated.
        const auto saveSetup = [&](std::int8_t contrast, const char* button, const char* name) {
            user.Do([&] { GetImageCorrection()->SetContrast(contrast); });
            user.Choose("Setup");
            CWnd& sheet = user.WaitForWindow("Setup");
            // The button lies on the first page, whichever page the sheet opens with.
            user.Do([&sheet] { dynamic_cast<CPropertySheet&>(sheet).SetActivePage(0); });
            user.Click(user.Control(sheet, button));
            if (name) {
                CWnd& question = user.WaitForWindow("Name");
                // Selects the proposed name, so that typing replaces it.
                user.Press('A', User::kControl);
                user.Type(name);
                user.Click(user.Control(question, "OK"));
            }
            user.Click(user.Control(sheet, IDOK));
        };
        // No question is announced: a setup made from the frame suits both sides. The contrast
        // therefore has to be found in the scanner's settings and in the frame's file.
        const auto expectInNextScan = [&](int contrast) {
            Press(user, kCaptureButton);
            EXPECT_EQ(GetImageCorrection()->GetContrast(), contrast);
            EXPECT_EQ(CRawImageFile(last).GetCurrentSetting()->GetCorrection()->GetContrast(), contrast);
        };
        saveSetup(37, "Save As...", "Mine");
        expectInNextScan(37);

        // The setup is updated for the scanner, too.
        user.Do([&] { Form().ShowImage(last); });
        WaitForPicture(user);
        // The setup is chosen first, so that Save changes "Mine" and doesn't need a name.
        user.Select(user.Control(Form(), kSetupCombo), "Mine");
        saveSetup(41, "Save", nullptr);
        expectInNextScan(41);
    });
}

// Each of the two apertures ends between two lines of the search.
TEST_F(FilmJourney, ARawFileHoldsNothingOfTheHolder) {
    Run([&](User& user) {
        std::filesystem::create_directory(HostInHome("roll"));
        Flow().GetPreferences().SetQvxDPIResize(25);
        gScanQvxDestination = MakeFileSpec(InHome("roll") + "\\");
        user.Do([] { EXPECT_TRUE(Form().ScanToQvxFiles()); });
        WaitForPicture(user);
        SaveAs(user, "frame.tif");
        const ImagePixels frame = Load("frame.tif");
        // Three samples per pixel. The product is formed in std::size_t so that it can't overflow
        // an int.
        const std::size_t row = std::size_t{3} * frame.width;
        // A row on the holder would be dark throughout, so one sample above 80 is enough to show
        // film. The first and the last row are the ones that a frame cut too wide would spoil.
        EXPECT_GT(std::ranges::max(std::span(frame.samples).first(row)), 80);
        EXPECT_GT(std::ranges::max(std::span(frame.samples).last(row)), 80);
    });
}

TEST_F(FilmJourney, AScannerThatWasSwitchedOffAndOnScansIntoRawFiles) {
    Run([&](User& user) {
        std::filesystem::create_directory(HostInHome("roll"));
        Flow().GetPreferences().SetQvxDPIResize(12);
        gScanQvxDestination = MakeFileSpec(InHome("roll") + "\\");
        Press(user, kCaptureButton);
        // Off and on again without a word to the program, which only finds out when it starts the
        // scan.
        m_scanner->Unplug();
        m_scanner->Plug();
        user.Do([] { EXPECT_TRUE(Form().ScanToQvxFiles()); });
        WaitForPicture(user);
        EXPECT_TRUE(Flow().IsCurrentImageReal());
    });
}

TEST_F(FilmJourney, ALargeOriginalBetweenTwoFilmsLeavesTheirSize) {
    Run([&](User& user) {
        m_scanner->Load(Holder::Strip24x36x4, Film::Slide);
        Press(user, kCaptureButton);
        // At this resolution the strip still fits at full size, but the large original loaded
        // below does not.
        user.Enter(user.Control(Form(), FormItem::kResolution), "5000");
        EXPECT_EQ(GetImageDescription()->GetZoom(), 100);
        m_scanner->Load(Holder::Large4x5, Film::Slide);
        Press(user, kCaptureButton);
        // The zoom is lowered for the large original only.
        EXPECT_LT(GetImageDescription()->GetZoom(), 90);
        m_scanner->Load(Holder::Strip24x36x4, Film::Slide);
        Press(user, kCaptureButton);
        // Back on the strip both numbers are the old ones, so the reduction was not taken for the
        // user's own choice.
        EXPECT_EQ(GetImageDescription()->GetResolution(), 5000);
        EXPECT_EQ(GetImageDescription()->GetZoom(), 100);

        m_scanner->Load(Holder::Large4x5, Film::Slide);
        Press(user, kCaptureButton);
        user.Enter(user.Control(Form(), FormItem::kResolution), "300");
        // At 300 the large original fits as well, and no reduction may be left over from 5000.
        EXPECT_EQ(GetImageDescription()->GetZoom(), 100);
    });
}

TEST_F(FilmJourney, AFilmThatIsTakenOutEndsAScanIntoRawFiles) {
    Run([&](User& user) {
        const auto countFiles = PrepareStrip();
        m_scanner->SetAnswerFilter([&](auto&&...) {
            // Strikes while the second frame is being scanned: the first file is there and lines
            // are coming. Since two files are expected, the frame under way is still finished.
            if (m_scanner->IsScanning() && countFiles() > 0) m_scanner->Load(Holder::None, Film::Slide);
        });
        user.ExpectBox("holder");
        user.Do([] { EXPECT_TRUE(Form().ScanToQvxFiles()); });
        WaitForPicture(user);
        // The filter refers to variables of this lambda and must not outlive them.
        m_scanner->SetAnswerFilter({});
        EXPECT_EQ(countFiles(), 2) << "with the one that was being scanned";
    });
}

TEST_F(FilmJourney, StopBetweenTwoFramesEndsAScanIntoRawFiles) {
    Run([&](User& user) {
        const auto countFiles = PrepareStrip();
        // Called with the scanner's answers, so it sees the gap between two frames that a journey
        // outside could hardly hit. The flag lives inside the lambda, and the exchange makes sure
        // that the button is pressed only once.
        m_scanner->SetAnswerFilter([&, isPressed = false](auto&&...) mutable {
            const bool isBetween = countFiles() == 1 && !m_scanner->IsScanning();
            if (isBetween && !std::exchange(isPressed, true))
                GetApp()->GetProgressWindow()->PostMessage(WM_COMMAND, IDCANCEL);
        });
        user.Do([] { Form().ScanToQvxFiles(); });
        WaitForPicture(user);
        m_scanner->SetAnswerFilter({});
        // The first frame stays, and the second was never begun.
        EXPECT_EQ(countFiles(), 1);
    });
}

TEST_F(FilmJourney, AnotherScannersChoicesOutliveAScanIntoRawFiles) {
    Connect([](SimulatedDevices& devices) {
        devices.Attach<CSimulatedScanner>(ScannerSetup{.profile = ScannerProfile::BirchIII});
    });
    Run([&](User& user) {
        CPreferences& preferences = Flow().GetPreferences();
        preferences.SetQvxDPIResize(12);
        // Set to values that a scan with this scanner could be tempted to change for its own
        // needs; both are compared after the run.
        preferences.SetAutoLevels(true);
        const std::int32_t crop = preferences.GetCropOption();
        user.Choose("Scan Qvx");
        user.Click(user.Control(user.WaitForWindow("Scan Qvx"), "Scan"));
        WaitForPicture(user);
        EXPECT_TRUE(IsTiffSourceActive());
        EXPECT_TRUE(preferences.GetAutoLevels());
        EXPECT_EQ(preferences.GetCropOption(), crop);
    });
}

TEST_F(FilmJourney, AMagazinesFramesAreNotStoredForTheNextFilm) {
    Run([&](User& user) {
        m_scanner->Load(Holder::BatchFeeder, Film::Slide);
        Press(user, kCaptureButton);
        Flow().GetPreferences().SetQvxDPIResize(12);
        user.Choose("Scan Qvx");
        CWnd& window = user.WaitForWindow("Scan Qvx");
        // Two slides are enough, since only the preferences matter here.
        user.Enter(user.Control(window, ScanQvx::kTo), "2");
        user.Click(user.Control(window, "Scan"));
        WaitForPicture(user);
        // As after a kill.
        const CPreferencesPC stored;
        // 12 proves that the run has written its preferences to disk. Without this the check of
        // the frame recognition could pass on untouched defaults.
        EXPECT_EQ(stored.GetQvxDPIResize(), 12);
        EXPECT_TRUE(stored.GetAutoFrame());
        EXPECT_TRUE(Flow().GetPreferences().GetAutoFrame());
    });
}

TEST_F(FilmJourney, ScanningIntoRawFilesAgainDoesTheSame) {
    Run([&](User& user) {
        CPreferences& preferences = Flow().GetPreferences();
        constexpr std::int32_t currentCrop = 1;
        preferences.SetCropOption(currentCrop);
        preferences.SetQvxDPIResize(12);
        user.Choose("Scan Qvx");
        CWnd& window = user.WaitForWindow("Scan Qvx");
        // There is no preview with a crop, so the two pictures are found.
        for (const int files : {2, 4}) {
            user.Click(user.Control(window, "Scan"));
            WaitForPicture(user);
            // Each press adds the two pictures found on the film, so 2 become 4. The second press
            // starts while a raw file is shown and must not behave differently for that.
            EXPECT_EQ(Form().GetThumbnailHandler()->GetImageCount(), files);
        }
    });
}

TEST_F(FilmJourney, ScansIntoRawFilesLieAsTheWindowShows) {
    Run([&](User& user) {
        Flow().GetPreferences().SetQvxDPIResize(12);
        Press(user, kCaptureButton);
        Press(user, kMirror);
        Press(user, kRotateClockwise);
        // One step of the sequence: the button pressed before the scan, with 0 for none, and how
        // the new file has to lie.
        struct Lie {
            UINT changed;
            std::int16_t rotation;
            bool mirrored;
        };
        // The last one is only put upright, since each picture is held in another way.
        for (const auto& [changed, rotation, mirrored] : {Lie{0, 90, true},
                                                          {0, 90, true},
                                                          {kRotateClockwise, 90, true},
                                                          {kMirror, 270, false},
                                                          {kRotateClockwise, 0, false}}) {
            if (changed != 0) Press(user, changed);
            if (changed == kMirror) user.ExpectBox("ones to be mirrored", IDNO);
            user.Do([] { EXPECT_TRUE(Form().ScanToQvxFiles()); });
            WaitForPicture(user);
            CRawImageFile file(Flow().GetCurrentImageSpec());
            const CImageDescription& description = *file.GetCurrentSetting()->GetDescription();
            EXPECT_EQ(description.GetRotation(), rotation);
            EXPECT_EQ(description.GetMirror(), mirrored);
        }

        // Nor does one that is looked at in between.
        const CFileSpec former = Flow().GetCurrentImageSpec();
        Press(user, kMirror);
        // Announces the question with its answer, scans, and returns whether the new file is
        // mirrored.
        const auto isNextMirrored = [&](int answer) {
            user.ExpectBox("ones to be mirrored", answer);
            user.Do([] { EXPECT_TRUE(Form().ScanToQvxFiles()); });
            WaitForPicture(user);
            CRawImageFile file(Flow().GetCurrentImageSpec());
            return file.GetCurrentSetting()->GetDescription()->GetMirror();
        };
        EXPECT_FALSE(isNextMirrored(IDNO));
        Press(user, kMirror);
        EXPECT_TRUE(isNextMirrored(IDYES));
        // A change on the newest file is still open when an earlier one is looked at. The question
        // has to come all the same, and No has to win over the mirrored file on show.
        Press(user, kMirror);
        user.Do([&] { EXPECT_TRUE(Form().ShowImage(former)); });
        WaitForPicture(user);
        ASSERT_TRUE(GetImageDescription()->GetMirror());
        EXPECT_FALSE(isNextMirrored(IDNO));

        // An older one says nothing of the next film.
        Press(user, kMirror);
        const CFileSpec old = Flow().GetCurrentImageSpec();
        // The file has to be clearly older than the preview that follows.
        std::this_thread::sleep_for(std::chrono::milliseconds(1100));
        Press(user, kCaptureButton);
        // Brings the scanner's own settings to unmirrored, whatever the steps before have left, so
        // that only the old file is mirrored.
        if (GetImageDescription()->GetMirror()) Press(user, kMirror);
        user.Do([&] { EXPECT_TRUE(Form().ShowImage(old)); });
        WaitForPicture(user);
        ASSERT_TRUE(GetImageDescription()->GetMirror());
        // No question is announced here: the mirrored file is older than the last preview, so the
        // scanner's settings decide alone.
        user.Do([] { EXPECT_TRUE(Form().ScanToQvxFiles()); });
        WaitForPicture(user);
        CRawImageFile file(Flow().GetCurrentImageSpec());
        EXPECT_FALSE(file.GetCurrentSetting()->GetDescription()->GetMirror());
    });
}

TEST_F(FilmJourney, TheNextStartTellsFromWhichSlideOnALogoutHasCutARunShort) {
    Connect([](SimulatedDevices& devices) {
        devices.Attach<CSimulatedScanner>(ScannerSetup{.holder = Holder::SlideFeeder});
    });
    Run([&](User& user) {
        Press(user, kCaptureButton);
        Flow().GetPreferences().SetQvxDPIResize(12);
        Flow().GetPreferences().SetFeederToPosition(9);
        // A thread of its own watches the disk, because the end has to come in the middle of the
        // run: after two files of up to nine places.
        std::thread session([&] {
            while (CountRawFiles() < 2)
                std::this_thread::sleep_for(std::chrono::milliseconds(20));
            // kill addresses the whole process, whereas raise would send the signal to this
            // thread.
            kill(getpid(), SIGTERM);
        });
        user.Do([] { Form().ScanToQvxFiles(); });
        user.WaitUntil([] { return AfxGetMainWnd() == nullptr; });
        // Has to be joined before the lambda ends, since destroying a running std::thread ends the
        // program.
        session.join();
    });
    const auto start = [this] { Run([](User& user) { user.WaitUntilIdle(); }); };
    // The new run announces no box, so the report at the start counts as a test failure. The macro
    // demands exactly one such failure and that its text names a position.
    EXPECT_NONFATAL_FAILURE(start(), "Pos. ");
}

TEST_F(FilmJourney, TheNextStartRepeatsAReportThatNobodyHasClosed) {
    Connect([&](SimulatedDevices& devices) {
        m_scanner = &devices.Attach<CSimulatedScanner>(ScannerSetup{.holder = Holder::BatchFeeder});
    });
    Run([&](User& user) {
        Press(user, kCaptureButton);
        Flow().GetPreferences().SetQvxDPIResize(12);
        Flow().GetPreferences().SetFeederToPosition(7);
        constexpr std::int32_t fullSize = 2;
        Flow().GetPreferences().SetCropOption(fullSize);
        // Exchanges the magazine's film for a blank one once the first file exists, so that the
        // later places have nothing to scan and end up in the report. The jthread joins by itself
        // at the end of the lambda.
        std::jthread rest([&] {
            while (CountRawFiles() < 1)
                std::this_thread::sleep_for(std::chrono::milliseconds(20));
            m_scanner->Load(Holder::BatchFeeder, Film::Blank);
        });
        user.Do([] { Form().ScanToQvxFiles(); });
        user.WaitForWindow("Frames That Were Not Scanned");
        // The signal comes while the report is still open, so nobody has closed it when the
        // program ends.
        kill(getpid(), SIGTERM);
        user.WaitUntil([] { return AfxGetMainWnd() == nullptr; });
    });
    const auto start = [this] { Run([](User& user) { user.WaitUntilIdle(); }); };
    // As in the test before, the repeated box is caught as the one failure of a run that expects
    // none.
    EXPECT_NONFATAL_FAILURE(start(), " and later: not scanned");
}

TEST_F(FilmJourney, ASlideOfAFeederThatWasMirroredIsNoMeasureForTheNext) {
    // Both kinds of feeder are tried, as their slides lie one by one and not on a common film.
    for (const Holder feeder : {Holder::SlideFeeder, Holder::BatchFeeder}) {
        Connect([feeder](SimulatedDevices& devices) {
            devices.Attach<CSimulatedScanner>(ScannerSetup{.holder = feeder});
        });
        Run([&](User& user) {
            Flow().GetPreferences().SetQvxDPIResize(12);
            Flow().GetPreferences().SetFeederToPosition(2);
            // The whole film may lie the wrong way round.
            for (const bool isFilmMirrored : {false, true}) {
                Press(user, kCaptureButton);
                if (isFilmMirrored) Press(user, kMirror);
                user.Do([] { EXPECT_TRUE(Form().ScanToQvxFiles()); });
                WaitForPicture(user);
                // Changes only the last slide's file. The next scan has to follow the preview
                // instead, and no question about mirroring is announced, unlike with a strip.
                Press(user, kMirror);
                user.Do([] { EXPECT_TRUE(Form().ScanToQvxFiles()); });
                WaitForPicture(user);
                CRawImageFile file(Flow().GetCurrentImageSpec());
                // With the film mirrored in the preview, the shown slide was turned back to
                // unmirrored, yet the next one has to be mirrored again.
                EXPECT_EQ(file.GetCurrentSetting()->GetDescription()->GetMirror(), isFilmMirrored);
            }
        });
    }
}

TEST_F(FilmJourney, AScanIntoRawFilesTakesTheChosenFrameAlsoWhileARawFileIsShown) {
    Run([&](User& user) {
        CPreferences& preferences = Flow().GetPreferences();
        constexpr std::int32_t fullSize = 2;
        preferences.SetCropOption(fullSize);
        // Without recognition the frame chosen in the window decides the size.
        preferences.SetAutoFrame(false);
        preferences.SetQvxDPIResize(12);
        user.Choose("Scan Qvx");
        CWnd& window = user.WaitForWindow("Scan Qvx");
        // The numbers are height by width of the whole frame, close to 60/60 and 45/60. Going back
        // to 60x60 shows that the raw file on show, a 60x45, doesn't hold on to its own frame.
        for (const auto& [frame, aspect] : {std::pair("60x60", 1.02), {"60x45", 0.79}, {"60x60", 1.02}}) {
            user.Select(user.Control(window, ScanQvx::kFrame), frame);
            user.Click(user.Control(window, "Scan"));
            WaitForPicture(user);
            const CRawImageFile file(Flow().GetCurrentImageSpec());
            EXPECT_NEAR(double(file.GetHeight()) / file.GetWidth(), aspect, 0.05);
        }
    });
}

TEST_F(FilmJourney, ATypedBylineStaysWhenAnotherScannerIsFound) {
    Run([&](User& user) {
        user.Choose("Scan Qvx");
        CWnd& window = user.WaitForWindow("Scan Qvx");
        // Set directly and not followed by a scan, so the text exists only in the window when the
        // scanner changes.
        user.Do([&] { window.GetDlgItem(ScanQvx::kByline)->SetWindowText("Huber"); });
        user.Do([&] { m_scanner->BecomeAnother("RB3", ScannerProfile::BirchIII); });
        // The first press shows what this one can do.
        user.ExpectBox("press Scan again");
        user.Click(user.Control(window, "Scan"));
        user.WaitUntilIdle();
        // The first press has scanned nothing; it has only fitted the window to the new scanner,
        // and the byline had to come through that.
        EXPECT_EQ(Flow().GetThumbnailHandler()->GetImageCount(), 0);
        EXPECT_EQ(window.GetDlgItemText(ScanQvx::kByline), "Huber");
    });
}

TEST_F(FilmJourney, AChosenFrameOutlivesAScannerThatRecognizesNone) {
    Run([&](User& user) {
        CPreferences& preferences = Flow().GetPreferences();
        preferences.SetAutoFrame(false);
        preferences.SetQvxDPIResize(12);
        user.Do([&] { m_scanner->BecomeAnother("RB3", ScannerProfile::BirchIII); });
        user.Choose("Scan Qvx");
        CWnd& window = user.WaitForWindow("Scan Qvx");
        user.ExpectBox("press Scan again");
        // The box asks for a second press, so two are allowed. The loop ends earlier if the first
        // one has already given a picture.
        for (int press = 0; press < 2 && Flow().GetThumbnailHandler()->GetImageCount() == 0; ++press) {
            user.Click(user.Control(window, "Scan"));
            WaitForPicture(user);
        }
        EXPECT_EQ(Flow().GetThumbnailHandler()->GetImageCount(), 1);
        // The Birch III recognizes no frames, but that must not switch the recognition back on for
        // the scanner used next.
        EXPECT_FALSE(preferences.GetAutoFrame());
    });
}

// Choosing a frame leaves the file that is shown. The next one is no TIFF file that somebody has opened.
TEST_F(FilmJourney, AScanIntoRawFilesAfterAnotherFrameWasChosenShowsItsFile) {
    Run([&](User& user) {
        std::filesystem::create_directory(HostInHome("roll"));
        Flow().GetPreferences().SetQvxDPIResize(12);
        gScanQvxDestination = MakeFileSpec(InHome("roll") + "\\");
        // The second round starts with a raw file on show, the first one without.
        for (const char* frame : {"60x70", "60x60"}) {
            user.Select(user.Control(Form(), FormItem::kTypeCombo), frame);
            WaitForPicture(user);
            user.Do([] { EXPECT_TRUE(Form().ScanToQvxFiles()); });
            WaitForPicture(user);
            EXPECT_FALSE(Form().IsOpenedTiffShown()) << frame;
            // The current image has to be a real file on disk and not a name left over from the
            // choice of the frame.
            EXPECT_TRUE(Exists(Flow().GetCurrentImageSpec())) << frame;
        }
    });
}

TEST_F(FilmJourney, EveryScanIntoRawFilesHasTheCropOfThePreview) {
    Run([&](User& user) {
        std::filesystem::create_directory(HostInHome("roll"));
        CPreferences& preferences = Flow().GetPreferences();
        constexpr std::int32_t currentCrop = 1;
        preferences.SetCropOption(currentCrop);
        preferences.SetQvxDPIResize(12);
        gScanQvxDestination = MakeFileSpec(InHome("roll") + "\\");
        PreviewAndCrop(user);
        // Centimetres of film at 12 per cent of 3200 pixels per inch: a crop 2.54 cm wide gives
        // 384 pixels. Worked out once from the preview, before a raw file replaces the current
        // description.
        const float width = GetImageDescription()->GetCropWidth() * 0.12f * 3200 / 2.54f;
        // From the second scan on, the picture on show is a raw file that was already cropped. Its
        // own crop must not replace that of the preview, so the width has to stay the same.
        for (int scan = 0; scan < 3; ++scan) {
            user.Do([] { EXPECT_TRUE(Form().ScanToQvxFiles()); });
            WaitForPicture(user);
            EXPECT_NEAR(CRawImageFile(Flow().GetCurrentImageSpec()).GetWidth(), width, 3) << scan;
        }
    });
}

}  // namespace
