// From a camera back's shot to a raw capture file and a finished file, and between back and scanner.
#include <filesystem>
#include <fstream>
#include <thread>

#include "Win/Cross/Source/colour/device_color_profiles.h"
#include "Win/Cross/Source/colour/icm_color_manager.h"
#include "Win/Cross/Source/devices/device_manager_pc.h"
#include "Win/Cross/Source/diagnostics/debug_options.h"
#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Source/browser/new_file_names.h"
#include "Win/Source/browser/properties/capture_texts.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/framework/application_state.h"
#include "Win/Source/preview/controls/form_items.h"
#include "Win/Source/preview/tools/crop_tracker.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/busy.h"
#include "Win/Source/shell/frame/main_frame.h"
#include "common/scoped_value.h"
#include "engine/camera/camera.h"
#include "engine/camera/protocol/back_codes.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/capture/devices/device.h"
#include "engine/foundation/application/application_services.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/imagemodel/setups/setup_handler.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "platform/base/file_system.h"
#include "platform/base/path.h"
#include "platform/window/controls/combo_box.h"
#include "platform/window/controls/static.h"
#include "platform/window/controls/tab_control.h"
#include "platform/window/dialogs/message_box.h"
#include "platform/window/dialogs/property_sheet.h"
#include "platform/window/drawing/icons.h"
#include "simulators/back/bank_back.h"
#include "simulators/back/edition_back.h"
#include "simulators/back/old_back.h"
#include "simulators/scanner/simulated_scanner.h"
#include "tests/support/engine/capture_file_fixture.h"
#include "tests/support/full_disk.h"
#include "tests/support/program/studio.h"

namespace {

using testing::HasSubstr;

// The first four are control ids that go to Press, user.Control or GetDlgItem, while kUpright is
// an icon id for LoadIcon. They have to match the program's resources: a wrong number still
// compiles and makes a test look for another control.
constexpr UINT kNeutralPicker = 1735;
constexpr UINT kPreviousImage = 32925;
constexpr UINT kNextImage = 32924;
constexpr UINT kOrientation = 1227;
constexpr int kUpright = 199;
// An index both into a Chart and for GetChartPatch. The spot that the neutral picker clicks and
// the spot whose cast is measured afterwards are therefore the same patch, two places after the
// first grey one.
constexpr int kMiddleGreyPatch = kFirstGreyPatch + 2;

// The shorter side of the picture spans the scene's height.
Fraction PlaceOnSensor(ScenePoint point) {
    // The flow is asked at each call, because the full size depends on the picture or device at
    // hand. A fraction that was kept from an earlier picture could point elsewhere on the next
    // one.
    const CCaptureFlow& flow = *GetMainPreviewWindow()->GetCaptureFlow();
    const double width = flow.GetFullWidth(), height = flow.GetFullHeight();
    // The longer side shows more than the scene's height, so its offsets shrink. With a full size
    // of 6000 by 4000 the unit is 4000: a point 0.25 right of the scene's middle lands at 0.5 +
    // 0.25 * 4000 / 6000 = 0.667, while y = 0.75 stays 0.75. With 4000 by 6000 it is the other way
    // round, and y = 0.75 becomes 0.667.
    const double unit = std::min(width, height);
    return {0.5 + (point.x - GetDrawnScene()->GetWidth() / 2) * unit / width,
            0.5 + (point.y - 0.5) * unit / height};
}

// The scene under a warm lamp.
class WarmScene : public CScene {
public:
    // This must stay the width of the drawn scene. PlaceOnSensor computes with GetDrawnScene()
    // whatever scene the back is looking at, so another width here would shift the patches away
    // from where the tests read them.
    float GetWidth() const override { return m_scene->GetWidth(); }
    void Render(ScenePoint first, ScenePoint step, std::span<SceneColour> pixels) const override {
        // The plain scene is drawn into the caller's pixels first and then tinted in place. A grey
        // of 0.5 in all three channels becomes 0.5, 0.425 and 0.3, which is the cast that the
        // tests measure and the neutral picker has to take out. The order matters, as Render fills
        // the span.
        m_scene->Render(first, step, pixels);
        for (SceneColour& pixel : pixels)
            pixel = pixel * SceneColour{1, 0.85f, 0.6f};
    }

private:
    // Taken once when the object is made and held by shared ownership, so the drawn scene lives at
    // least as long as the tinted one that was handed to a back.
    const std::shared_ptr<const CScene> m_scene = GetDrawnScene();
};

// Fixture for one home folder with one or more program runs. A test says with Connect which
// devices a start will find, and Run then starts the program and plays the user's part in it.
// Files and preferences outlast a run within one test, which is how the tests look at what a
// restart keeps. Between runs the program's objects are gone, so anything needed later has to be
// kept in the test or on the disk.
class CameraJourney : public Studio {
protected:
    // The setup for tests that don't name other devices. A test that wants a scanner or another
    // back calls Connect again before its Run, and calls AttachBack there if this back should be
    // present too.
    CameraJourney() {
        Connect([this](SimulatedDevices& devices) { AttachBack(devices); });
    }
    void AttachBack(SimulatedDevices& devices) {
        // The list of stored pictures starts out empty, so that a test can count its captures from
        // zero. The pointer owns nothing: it refers to the device that Attach has returned and is
        // set anew when the callback runs for another start.
        m_back = &devices.Attach<CSimulatedBankBack>(BackSetup{.stored = {}});
    }

    // Waits in two steps, since the back may be in use before the program has finished setting
    // itself up for it. The type is chosen explicitly because the last one outlasts a restart. A
    // test that wants to see the remembered type therefore has to wait for the back by itself.
    static void WaitForBack(User& user, const char* captureType = "Single Shot") {
        user.WaitUntil([] { return Form().IsCameraInUse(); });
        user.WaitUntilIdle();
        user.Select(user.Control(Form(), kTypeCombo), captureType);
    }
    static std::string Title(User& user) { return user.MainWindow().GetWindowText().String(); }
    // The distance between the strongest and the weakest channel of the middle grey patch. A patch
    // of 128, 120 and 101 gives 27, and an even grey gives 0 whatever its brightness, so exposure
    // and contrast hardly disturb the comparison.
    static int GetCast(const Chart& chart) {
        const auto [lowest, highest] = std::ranges::minmax(chart[kMiddleGreyPatch]);
        return highest - lowest;
    }
    // Makes a small TIFF file with ImageMagick's convert and opens it in the program. The 60 by 40
    // pixels tell the slide from a capture later on. An ASSERT in here leaves just this helper, so
    // a test goes on after a failed conversion, with the failure noted.
    void OpenSlide(User& user) const {
        const std::string file = HostInHome("slide.tif");
        const std::string command = "convert -size 60x40 gradient: -type TrueColor -compress None " + file;
        ASSERT_EQ(std::system(command.c_str()), 0);
        user.Do([this] { Form().OpenTiff(MakeFileSpec(InHome("slide.tif"))); });
        WaitForPicture(user);
    }
    // Those of the capture folder.
    static std::int32_t CountCaptures() { return Form().GetThumbnailHandler()->GetImageCount(); }
    static void ShowFirstCapture(User& user) {
        // After a start the folder is read in the background.
        user.WaitUntil([] { return CountCaptures() > 0; });
        user.Do([] { Form().ShowImage(Form().GetThumbnailHandler()->GetImage(0)->GetFileSpec()); });
        WaitForPicture(user);
    }

    // Null until a Connect callback that sets it has run, which means that it can be used inside
    // Run but not before. Tests that attach a back without storing it here must leave the pointer
    // alone. Calls such as FailNextShot and SetIso need a cast to CSimulatedBankBack.
    CSimulatedBack* m_back = nullptr;
};

// Two runs share one home folder. The first balances, crops, turns and saves a capture with the
// back attached, and the second opens the same raw file without a device. What the second run
// shows can therefore come only from the file and the stored settings.
TEST_F(CameraJourney, ACaptureIsBalancedSavedAndOpenedAgain) {
    Run([&](User& user) {
        WaitForBack(user);
        user.SavePicture("camera_empty");
        // The scene has to be in place before the capture button is pressed, as the back renders
        // what it sees at the time of the shot.
        m_back->SetScene(std::make_shared<WarmScene>());
        Press(user, kCaptureButton);
        ASSERT_TRUE(View().HasImage());
        EXPECT_THAT(Title(user), HasSubstr(" 001.qvx"));
        // Proves that the warm light shows at all. Without this lower limit of 20 the upper limit
        // of 4 after the pick could pass without any balancing.
        EXPECT_GT(GetCast(ReadChartInPreview(user, PlaceOnSensor)), 20);

        CropToChart(user, PlaceOnSensor);
        Press(user, kNeutralPicker);
        user.Click(View(), ToView(PlaceOnSensor(GetChartPatch(kMiddleGreyPatch).centre)));
        WaitForPicture(user);
        // The second run looks for this turn as a rotation of 90. It is made after the pick, so
        // that the saved settings hold both the balance and the rotation.
        Press(user, kRotateClockwise);
        user.SavePicture("camera_capture");
        // Serves as the reference for the TIFF file. It is read after crop, balance and rotation,
        // so that the file is compared with the final state of the preview and not with an earlier
        // one.
        const Chart shown = ReadChartInPreview(user, PlaceOnSensor);
        EXPECT_LE(GetCast(shown), 4);
        ExpectScene(shown, 35);

        SaveAs(user, "shot.tif");
        ExpectAlike(ReadChartInFile(Load("shot.tif"), PlaceOnSensor), shown, 8, "shot.tif");
        // A link in the home folder remembers where the capture lies, since the flow that knows it
        // is gone after the run. It holds the host's path, which is why ProgramPath has to turn it
        // back into one for the program.
        std::filesystem::create_symlink(HostPath(Flow().GetCurrentImageSpec().GetFullPath()),
                                        HostInHome("raw"));
        // What the back knows of its sensor. A list that it hasn't got leaves no file.
        const std::string devices = HostPath(GetSettingsFolder() + "Devices");
        for (const auto& file : std::filesystem::recursive_directory_iterator(devices))
            EXPECT_TRUE(file.is_directory() || file.file_size() > 0) << file.path();
    });

    // Without the back, and with the settings that the save has left in the file.
    Connect([](SimulatedDevices&) {});
    // The program opens this file at its start. The next run therefore has no step that opens
    // anything and just waits for an image to appear.
    m_fileToOpen = ProgramPath(std::filesystem::read_symlink(HostInHome("raw")).string());
    Run([&](User& user) {
        user.WaitUntil([] { return View().HasImage(); });
        WaitForPicture(user);
        user.SavePicture("camera_reopened");
        EXPECT_THAT(Title(user), HasSubstr(" 001.qvx"));
        EXPECT_EQ(GetImageDescription()->GetRotation(), 90);
        // The TIFF file of the first run is the reference for this run. It is read here again
        // instead of being carried over, because PlaceOnSensor needs the flow of the running
        // program.
        const Chart first = ReadChartInFile(Load("shot.tif"), PlaceOnSensor);
        ExpectAlike(ReadChartInPreview(user, PlaceOnSensor), first, 8, "preview");
        SaveAs(user, "again.JPG");
        // The limit between two files is 5, narrower than the 8 between a file and the preview on
        // the screen.
        ExpectAlike(ReadChartInFile(Load("again.JPG"), PlaceOnSensor), first, 5, "again.JPG");
        // A JPEG stream starts with the byte 0xFF, whereas a TIFF file starts with a letter. The
        // name with its capitals in JPG must therefore have led to the right format, and not just
        // to the right file name.
        EXPECT_EQ(std::ifstream(HostInHome("again.JPG")).get(), 0xFF) << "No JPEG file";
    });
}

// Scanner and back are both attached because the last part needs a device other than the back. The
// test picks on a capture, then on an opened TIFF file, then on the capture again without its
// back, and compares the gains in the raw file between the steps.
TEST_F(CameraJourney, TheNeutralPickerMeasuresWhereTheUserClicksAndOnlyWhatIsShown) {
    Connect([this](SimulatedDevices& devices) {
        devices.Attach<CSimulatedScanner>();
        AttachBack(devices);
    });
    Run([&](User& user) {
        // The picker is pressed before each click, so a pick doesn't depend on whether the tool
        // stayed on after the last one. The modifiers belong to the click in the picture and not
        // to the button.
        const auto pick = [&](CPoint place, int modifiers = 0) {
            Press(user, kNeutralPicker);
            user.Click(View(), place, modifiers);
            WaitForPicture(user);
        };
        // A function and not a value, because the place in the view changes when the picture is
        // turned or mirrored. A point computed right after the capture would later lie on another
        // patch.
        const auto getGrey = [] { return ToView(PlaceOnSensor(GetChartPatch(kMiddleGreyPatch).centre)); };
        ChooseDevice(user, "Camera back");
        WaitForBack(user);
        m_back->SetScene(std::make_shared<WarmScene>());
        Press(user, kCaptureButton);
        const CFileSpec capture = Flow().GetCurrentImageSpec();
        // Opens the raw file anew at each call. The gains are thus those on the disk, and a change
        // that exists only in the program's memory doesn't pass for a stored one.
        const auto getGains = [&] {
            CRawImageFile file(capture);
            return CCaptureFlow::GetNeutralGains(file);
        };
        // With the picture turned and mirrored, a picker that took the click without regard to the
        // orientation would measure some other patch, and the cast would stay above the limit.
        Press(user, kRotateClockwise);
        Press(user, kMirror);
        pick(getGrey());
        EXPECT_LE(GetCast(ReadChartInPreview(user, PlaceOnSensor)), 4);
        EXPECT_TRUE(user.CanChoose("Edit > Undo"));
        // The plus makes an integer of the first constant, so that both entries of the list have
        // the same type. With Alt the pick ends in a message, which has to be announced before the
        // click that brings it.
        for (const int modifiers : {+User::kAlt, User::kAlt | User::kShift}) {
            user.ExpectBox("Color temperature calibrated");
            pick(getGrey(), modifiers);
        }
        const auto balanced = getGains();

        // Of a TIFF file it sets the neutral point. The capture before it is no longer on the screen.
        SaveAs(user, "shot.tif");
        user.ExpectFileDialog({InHome("shot.tif")});
        // With Alt and Ctrl this button asks for a file to open and takes no picture. kMiddle is
        // the place of the click within the control and not a mouse button.
        user.Click(user.Control(Form(), kCaptureButton), User::kMiddle, User::kAlt | User::kControl);
        WaitForPicture(user);
        // An eighth of the way in from the top left corner. In a picture of 800 by 600 that is the
        // point (100, 75).
        const CPoint wall(View().GetImageRect().Width() / 8, View().GetImageRect().Height() / 8);
        const COLORREF before = user.GetPixel(View(), wall);
        pick(wall);
        const COLORREF after = user.GetPixel(View(), wall);
        EXPECT_NE(before, after);
        // Red and blue within 3 of each other show that the clicked spot became neutral. The check
        // before it makes sure that the pick changed the pixel at all.
        EXPECT_NEAR(GetRValue(after), GetBValue(after), 3);
        EXPECT_THAT(Title(user), HasSubstr("shot.tif"));
        // The picker has worked on the TIFF file alone. If it still wrote to the capture that was
        // current before, the gains in the raw file would differ here.
        EXPECT_EQ(getGains(), balanced);

        // A capture is balanced without its back as well.
        user.ExpectBox("lost unless you save", IDYES);
        ChooseDevice(user, "Film scanner");
        user.Do([&] { Form().ShowImage(capture); });
        WaitForPicture(user);
        // Patch 0 is no neutral one: to make it grey, the gains have to pull the grey patches away
        // from it. That is why the middle grey has a cast of more than 30 afterwards, and why one
        // Undo brings it back to the 4 or less of the first pick.
        pick(ToView(PlaceOnSensor(GetChartPatch(0).centre)));
        EXPECT_NE(getGains(), balanced);
        EXPECT_GT(GetCast(ReadChartInPreview(user, PlaceOnSensor)), 30);
        user.Choose("Edit > Undo");
        WaitForPicture(user);
        EXPECT_LE(GetCast(ReadChartInPreview(user, PlaceOnSensor)), 4);
    });
}

// Here the setup dialog is open for a film scan while the camera back is the chosen device. A shot
// that came in at that moment would switch the list of setups to the camera's under the open
// dialog.
TEST_F(CameraJourney, AShotWaitsForTheSetupOfAFilmScan) {
    Connect([this](SimulatedDevices& devices) {
        devices.Attach<CSimulatedScanner>();
        AttachBack(devices);
    });
    Run([&](User& user) {
        ChooseDevice(user, "Film scanner");
        Flow().GetPreferences().SetQvxDPIResize(12);
        // The destination is set directly, so that ScanToQvxFiles writes to the home folder. The
        // scan then serves as a picture that belongs to the scanner.
        gScanQvxDestination = MakeFileSpec(InHome(""));
        user.Do([] { EXPECT_TRUE(Form().ScanToQvxFiles()); });
        WaitForPicture(user);
        const CFileSpec scan = Flow().GetCurrentImageSpec();
        ChooseDevice(user, "Camera back");
        WaitForBack(user);
        user.Do([&] { EXPECT_TRUE(Form().ShowImage(scan)); });
        WaitForPicture(user);
        user.Choose("Setup");
        CWnd& sheet = user.WaitForWindow("Setup");
        m_back->PressShutter();
        // Nothing tells that a shot has been held back, so the test can only give it time to
        // arrive wrongly. With a much shorter sleep the check below could pass before the program
        // has looked at the back.
        std::this_thread::sleep_for(std::chrono::seconds(2));
        EXPECT_FALSE(GetApp()->GetSetups()->IsCameraList()) << "it would be saved among the cameras' setups";
        user.Click(user.Control(sheet, IDCANCEL));
        // Closing the dialog lets the waiting shot in. Both conditions are needed: the current
        // image changes while the program may still be busy with the fetch.
        user.WaitUntil([&] { return !Flow().IsCurrentImage(scan) && !CBusyLock::IsBusy(); });
    });
}

// The first picture has neutral light and the second warm light. The cast therefore tells which of
// the two ended up in the JPEG file and which is on the screen after the dialog was answered.
TEST_F(CameraJourney, ShotsComeWhileTheUserStillChoosesHowToSaveTheOneBeforeAndSetsPreferences) {
    Run([&](User& user) {
        WaitForBack(user);
        Press(user, kCaptureButton);
        user.ExpectFileDialog({InHome("first.jpg")});
        user.Click(user.Control(Form(), kSaveButton));
        CWnd& question = user.WaitForWindow("JPEG");
        m_back->SetScene(std::make_shared<WarmScene>());
        m_back->PressShutter();
        // The thumbnail count rises before the fetch has ended, so the busy lock is waited for as
        // well. Only then is the question answered, with the second picture already in place.
        user.WaitUntil([] { return Form().GetThumbnailHandler()->GetImageCount() == 2; });
        user.WaitUntil([] { return !CBusyLock::IsBusy(); });
        user.Click(user.Control(question, IDOK));
        // Saving runs as a task of its own. The file may be read when no task is open, and not
        // already when the dialog has closed.
        user.WaitUntil([] { return !Flow().GetTaskManager().HasOpenTasks(); });
        WaitForPicture(user);
        // At most 10 means that the neutral first picture was written although the warm one had
        // come in meanwhile. The preview with more than 20 shows the warm one.
        EXPECT_LE(GetCast(ReadChartInFile(Load("first.jpg"), PlaceOnSensor)), 10);
        EXPECT_GT(GetCast(ReadChartInPreview(user, PlaceOnSensor)), 20);

        user.Choose("Preferences");
        CWnd& preferences = user.WaitForWindow("Preferences");
        m_back->PressShutter();
        user.WaitUntil([] { return Form().GetThumbnailHandler()->GetImageCount() == 3; });
        user.WaitUntil([] { return !CBusyLock::IsBusy(); });
        user.Click(user.Control(preferences, IDOK));
    });
}

TEST_F(CameraJourney, ShotsComeWhileSetupIsOpenAndItsPictureGetsTheChangesAllTheSame) {
    Run([&](User& user) {
        WaitForBack(user);
        Press(user, kCaptureButton);
        const CFileSpec first = Flow().GetCurrentImageSpec();
        // Looks the first capture up by its file in the thumbnail list and reads the setting that
        // is kept there. It works while another picture is shown, which GetImageCorrection
        // wouldn't do.
        const auto getMode = [&] {
            return Form()
                .GetThumbnailHandler()
                ->FindImage(first)
                ->GetCurrentSetting()
                ->GetCorrection()
                ->GetMode();
        };
        ASSERT_EQ(getMode(), kModeRGB);
        user.Choose("Edit > Setup");
        CWnd& setup = user.WaitForWindow("Setup");
        // Six further shots, numbered 2 to 7, arrive while the dialog is open. The count is waited
        // for after each one, so that the back isn't pressed again before the last shot is in.
        for (int shots = 2; shots <= 7; ++shots) {
            m_back->PressShutter();
            user.WaitUntil([&] { return Form().GetThumbnailHandler()->GetImageCount() == shots; });
        }
        user.WaitUntil([] { return !CBusyLock::IsBusy(); });
        CTabCtrl& tabs = *dynamic_cast<CPropertySheet&>(setup).GetTabControl();
        // The page is found by its label and not by a fixed index. If no page has it, the index
        // ends at the number of pages, GetItemRect refuses it and the ASSERT below stops the test
        // before a click goes astray.
        int page = 0;
        while (page < tabs.GetItemCount() && tabs.GetItemText(page) != "Output")
            ++page;
        CRect output;
        ASSERT_TRUE(tabs.GetItemRect(page, &output));
        user.Click(tabs, output.CenterPoint());
        user.Select(user.Control(setup, 1030), "Grayscale");
        user.Click(user.Control(setup, IDOK));
        WaitForPicture(user);
        // The dialog was opened for the first capture, so the change has to reach that one
        // although it is no longer shown. The picture on the screen gets the same mode, as the
        // next check says.
        EXPECT_EQ(getMode(), kModeGray);
        EXPECT_EQ(GetImageCorrection()->GetMode(), kModeGray);
        EXPECT_FALSE(Flow().IsCurrentImage(first));
    });
}

// Each pass is a separate start, and the capture is moved out of the folder before the program
// ends. The next start finds no file with the last number, so the counter can't be derived from
// what lies in the folder.
TEST_F(CameraJourney, NoNumberComesTwiceWhenAScriptFetchesThePictures) {
    for (const char* expected : {"Image 001.qvx", "Image 002.qvx", "Image 003.qvx"}) {
        Run([&](User& user) {
            WaitForBack(user);
            Press(user, kCaptureButton);
            const CFileSpec capture = Flow().GetCurrentImageSpec();
            EXPECT_EQ(capture.GetName(), expected);
            // The same target name is used in all three passes. On the host a rename replaces an
            // existing file, so the earlier picture is just overwritten.
            std::filesystem::rename(HostPath(capture.GetFullPath()), HostInHome("fetched.qvx"));
        });
    }
}

TEST_F(CameraJourney, AScriptThatTakesEachFileAtOnceGetsWholePictures) {
    Run([this](User& user) {
        WaitForBack(user);
        // The byline is set before the captures so that it can serve as a mark: a file that the
        // script took before the program had written everything would lack it.
        GetApp()->GetPreferences()->SetByline("Zoe Mueller");
        const std::filesystem::path folder =
            HostPath(Flow().GetThumbnailHandler()->GetCurrentFolder().GetFullPath());
        // A jthread asks for the stop and joins in its destructor. It is declared after the folder
        // that it refers to, so it has ended before the folder's path goes away.
        const std::jthread script([&folder, this](const std::stop_token& end) {
            while (!end.stop_requested()) {
                for (const auto& entry : std::filesystem::directory_iterator(folder)) {
                    const std::string name = entry.path().filename();
                    std::error_code refused;
                    // A leading dot marks a file that is still being written, and the script
                    // leaves those alone. A rename that fails is ignored through the error code,
                    // because a file can vanish between the listing and the move.
                    if (!name.starts_with('.')) std::filesystem::rename(entry, HostInHome(name), refused);
                }
            }
        });
        Press(user, kCaptureButton);
        Press(user, kCaptureButton);
        user.WaitUntilIdle();
        // The files are read from where the script has put them. One setting and the byline in
        // each show that the program had finished a picture before it got its visible name, and
        // that it added nothing later.
        for (const char* name : {"Image 001.qvx", "Image 002.qvx"}) {
            CRawImageFile picture(MakeFileSpec(InHome(name)));
            EXPECT_EQ(picture.GetIPTCTag(CTagIPTC::kByline).GetText(), "Zoe Mueller") << name;
            EXPECT_EQ(picture.GetSettingCount(), 1) << name;
        }
    });
}

// The same steps run on the bank back, an edition back and the bank back again, each after a
// restart. The odd white balance made on patch 0 serves as a mark that must come back with its
// back and must not show on the other.
TEST_F(CameraJourney, AWhiteBalanceBelongsToItsBack) {
    const auto castOfCapture = [](User& user) {
        WaitForBack(user);
        Press(user, kCaptureButton);
        return GetCast(ReadChartInPreview(user, PlaceOnSensor));
    };
    Run([&](User& user) {
        EXPECT_LE(castOfCapture(user), 10);
        Press(user, kNeutralPicker);
        user.Click(View(), ToView(PlaceOnSensor(GetChartPatch(0).centre)));
        WaitForPicture(user);
        // A new capture, and not the picture that was clicked, is measured here. The wrong neutral
        // point has to pass on to what follows.
        EXPECT_GT(castOfCapture(user), 30);
    });
    Connect([](SimulatedDevices& devices) { devices.Attach<CSimulatedEditionBack>(); });
    Run([&](User& user) { EXPECT_LE(castOfCapture(user), 10); });
    Connect([this](SimulatedDevices& devices) { AttachBack(devices); });
    Run([&](User& user) {
        // Two restarts and another back lie between the pick and this capture. A cast above 30
        // shows that the white balance is stored for the back and not just kept in memory.
        EXPECT_GT(castOfCapture(user), 30);
        // A developed capture tells as much about the light.
        user.Choose("Image > Process");
        WaitForPicture(user);
        // The picture may be on the screen before it counts as processed. Without this wait the
        // pick could still be made on the undeveloped capture, which the earlier part has covered
        // already.
        user.WaitUntil([] { return !Flow().IsCurrentUnprocessed(); });
        Press(user, kNeutralPicker);
        user.Click(View(), ToView(PlaceOnSensor(GetChartPatch(kMiddleGreyPatch).centre)));
        WaitForPicture(user);
        EXPECT_LE(castOfCapture(user), 10);
    });
}

// The first capture is turned to 90 and the second takes that over. Back on the first one, three
// more turns give 90 + 270 = 360, which is upright again, and the third capture then comes at 0.
// The last turn by the user decides, also when it was made on an older picture.
TEST_F(CameraJourney, TheNextCapturesAreTurnedUntilOneOfThemIsPutUprightAgain) {
    Run([&](User& user) {
        WaitForBack(user);
        const auto capture = [&] {
            Press(user, kCaptureButton);
            WaitForPicture(user);
            return GetImageDescription()->GetRotation();
        };
        EXPECT_EQ(capture(), 0);
        Press(user, kRotateClockwise);
        EXPECT_EQ(capture(), 90);
        Press(user, kPreviousImage);
        WaitForPicture(user);
        for (int turn = 0; turn < 3; ++turn)
            Press(user, kRotateClockwise);
        EXPECT_EQ(capture(), 0);
    });
}

// The profile is set on the second capture while the first keeps the default. Each of them is then
// shown before another shot. The new capture follows the one on the screen and not the last choice
// that was made.
TEST_F(CameraJourney, TheNextCaptureTakesTheProfileThatWasChosenForTheShownOne) {
    Run([&](User& user) {
        WaitForBack(user);
        const auto capture = [&] {
            Press(user, kCaptureButton);
            WaitForPicture(user);
            return Flow().GetCurrentImageSpec();
        };
        const auto getProfile = [] { return GetImageCorrection()->GetRGBProfile().GetName(); };
        const auto show = [&](const CFileSpec& file) {
            user.Do([&] { Form().ShowImage(file); });
            WaitForPicture(user);
        };
        const std::string byDefault = getProfile();
        const CFileSpec plain = capture();
        const CFileSpec forTheWeb = capture();
        // Written to the correction in memory. It becomes part of the second capture when another
        // picture is shown next, which is why that one still has it when it is shown again.
        GetImageCorrection()->SetRGBProfile(MakeFileSpec("sRGB Profile.icc"));
        show(plain);
        capture();
        EXPECT_EQ(getProfile(), byDefault);
        show(forTheWeb);
        capture();
        EXPECT_EQ(getProfile(), "sRGB Profile.icc");
    });
}

// The file is made read-only after its contrast was changed, so the program can't save the change
// when the shot takes the screen. The shot must come all the same, and the change must still be
// there when the user returns to the older picture.
TEST_F(CameraJourney, AShotAtTheCameraWaitsForNobodyAtTheScreen) {
    Run([&](User& user) {
        WaitForBack(user);
        Press(user, kCaptureButton);
        const CFileSpec shown = Flow().GetCurrentImageSpec();
        // Kept as the starting value, since what a fresh capture has isn't fixed here. The check
        // at the end expects three more than this.
        const std::int32_t exposure = GetImageDescription()->GetExposure();
        GetImageCorrection()->SetContrast(31);
        SetFileReadOnly(shown.GetFullPath(), true);
        // With another exposure than the older one's.
        GetImageDescription()->SetExposure(exposure + 3);
        user.ExpectBox("The changes to this picture could not be saved.");
        m_back->PressShutter();
        // Two conditions, because there may be a moment without a current image. Without the first
        // one that moment would already count as the new picture.
        user.WaitUntil([&] { return Flow().IsCurrentImageSet() && !Flow().IsCurrentImage(shown); });
        WaitForPicture(user);

        // By then the picture may also have another name.
        SetFileReadOnly(shown.GetFullPath(), false);
        const CString renamed = InHome("Pictures/renamed.qvx");
        std::filesystem::rename(HostPath(shown.GetFullPath().c_str()), HostInHome("Pictures/renamed.qvx"));
        // The file was moved outside the program, so the flow has to be told. The changes that
        // couldn't be saved are kept for the old name and have to follow to the new one before the
        // picture is shown.
        Flow().OnFileRenamed(shown, MakeFileSpec(renamed));
        user.Do([&] { Form().ShowImage(MakeFileSpec(renamed)); });
        WaitForPicture(user);
        EXPECT_EQ(GetImageDescription()->GetExposure(), exposure + 3);
        EXPECT_EQ(GetImageCorrection()->GetContrast(), 31);
    });
}

TEST_F(CameraJourney, AShotRightBeforeTheExitIsFetched) {
    Run([&](User& user) {
        WaitForBack(user);
        // Shot and exit are in one block, so the program has no chance to poll the back in
        // between. SendMessage returns when the command has been handled, which leaves the exit
        // itself to fetch the picture.
        user.Do([&] {
            m_back->PressShutter();
            user.MainWindow().SendMessage(WM_COMMAND, ID_APP_EXIT);
        });
    });
    // Counted after the run, when the program has ended. The search goes through the whole home
    // folder, so the file is found wherever the captures are stored, and a second copy would fail
    // the test as well.
    const std::filesystem::recursive_directory_iterator files(HostInHome(""));
    EXPECT_EQ(
        std::ranges::count_if(files, [](const auto& entry) { return entry.path().extension() == ".qvx"; }),
        1);
}

// The changed TIFF file has no raw file behind it, so it must be set aside while the shot is
// fetched and brought back with its contrast of 37 afterwards.
TEST_F(CameraJourney, AnOpenedTiffThatIsBeingSavedComesBackAfterAShot) {
    Run([&](User& user) {
        WaitForBack(user);
        OpenSlide(user);
        bool isAnswered = false;
        user.Do([&] {
            GetImageCorrection()->SetContrast(37);
            // The inner function stands in for a question that is open on the screen. It presses
            // the shutter and then does by hand what a waiting dialog would let happen: it lets
            // the camera work and fetches what was released. The loop ends when a real capture has
            // become the current image, which the TIFF file isn't.
            isAnswered = Form().AskBesideShots([&] {
                m_back->PressShutter();
                while (!Flow().IsCurrentImageReal()) {
                    Flow().GetCamera()->Idle();
                    Form().FetchReleasedShots();
                }
                return true;
            });
        });
        // The flag is set when AskBesideShots returns, so from here on the shot has been dealt
        // with and the slide has been put back.
        user.WaitUntil([&] { return isAnswered; });
        WaitForPicture(user);
        EXPECT_TRUE(Form().IsOpenedTiffShown());
        EXPECT_EQ(GetImageCorrection()->GetContrast(), 37);
        EXPECT_EQ(CountCaptures(), 1);
        // Nothing follows in the script. The box belongs to the end of the run, where the changed
        // contrast of the slide is still unsaved.
        user.ExpectBox("lost unless you save", IDYES);
    });
}

// The same situation as in the test before, but with the program's own dialog for the JPEG
// quality. The shot has to come in while that one is open, and the dialog's answer must still
// concern the slide.
TEST_F(CameraJourney, AShotIsFetchedWhileTheQualityOfAnOpenedTiffIsAsked) {
    Run([&](User& user) {
        WaitForBack(user);
        OpenSlide(user);
        user.ExpectFileDialog({InHome("slide.jpg")});
        user.Click(user.Control(Form(), kSaveButton));
        CWnd& quality = user.WaitForWindow("JPEG");
        m_back->PressShutter();
        user.WaitUntil([] { return CountCaptures() == 1 && !CBusyLock::IsBusy(); });
        user.Click(user.Control(quality, IDOK));
        WaitForPicture(user);
        EXPECT_TRUE(Form().IsOpenedTiffShown());
        CRasterImage copy;
        ASSERT_TRUE(copy.Load(InHome("slide.jpg")));
        // The slide was made 60 pixels wide. Any other width would mean that the capture that came
        // in meanwhile had been written under the slide's name.
        EXPECT_EQ(copy.GetPixels().width, 60);
    });
}

TEST_F(CameraJourney, ExitTellsOfAShotThatHadNoRoomOnTheDisk) {
    Run([&](User& user) {
        WaitForBack(user);
        {
            // The disk is full just within this block. When the object goes away there is room
            // again, and the second half of the test runs with a working disk.
            const FullDisk full(1'000'000);
            user.ExpectBox("disk space");
            m_back->PressShutter();
            user.WaitUntil([] { return Flow().HasFailedFetch() && !CBusyLock::IsBusy(); });
            // It is tried once more before it has to wait.
            user.WaitUntil([] { return Flow().PollCameraStatus() == BackStatus::kReady; });
            user.WaitUntilIdle();
            // The answer No keeps the program running, so that the picture in the back can still
            // be fetched. The check after the block makes sure that the exit was really given up.
            user.ExpectBox("still waits in the camera back", IDNO);
            user.Choose("File > Exit");
        }
        EXPECT_FALSE(IsAppQuitting());
        // It isn't taken for the next one.
        ASSERT_EQ(CountCaptures(), 0);
        Press(user, kCaptureButton);
        EXPECT_FALSE(Flow().HasFailedFetch());
        // One press gives two files: the shot that was still waiting and the new one. A count of 1
        // would mean that the old shot was lost or taken for the new one.
        EXPECT_EQ(CountCaptures(), 2);
    });
}

TEST_F(CameraJourney, AKeyEndsEndlessCaptures) {
    Run([&](User& user) {
        WaitForBack(user);
        // The flag makes the program capture over and over. ScopedValue puts the old flags back at
        // the end of the run, so that later tests don't capture without end.
        const ScopedValue loops(GetDebugOptions()->loopFlags, std::uint32_t{kLoopCapture});
        user.Click(user.Control(Form(), kCaptureButton));
        user.WaitUntil([] { return CountCaptures() == 2; });
        user.Press(VK_ESCAPE);
        user.WaitUntilIdle();
        EXPECT_FALSE(CBusyLock::IsBusy());
        // The key comes at the second capture, but others may be under way before it is handled.
        // An upper limit is checked here for that reason, and not an exact number.
        EXPECT_LE(CountCaptures(), 4);
    });
}

// ShowImage is called for the capture that is already current. The saved file must then have the
// full width of the sensor, and not the size of a preview that was loaded for the second showing.
TEST_F(CameraJourney, ACaptureThatIsShownAgainIsSavedWhole) {
    Run([&](User& user) {
        WaitForBack(user);
        Press(user, kCaptureButton);
        const CFileSpec capture = Flow().GetCurrentImageSpec();
        user.Do([&] { Form().ShowImage(capture); });
        WaitForPicture(user);
        SaveAs(user, "whole.tif");
        EXPECT_EQ(Load("whole.tif").width, Flow().GetFullWidth());
        // Saving changes nothing that would have to be written when the capture is left.
        SetFileReadOnly(capture.GetFullPath(), true);
        Press(user, kNextImage);
    });
}

TEST_F(CameraJourney, ACropIsKeptForTheNextStartButNotForAnotherBack) {
    // The capture comes before the question, so the answer is about the crop of a new picture and
    // not about one that is restored from an older file.
    const auto hasCrop = [&](User& user) {
        WaitForBack(user);
        Press(user, kCaptureButton);
        return View().HasCrop();
    };
    Connect([](SimulatedDevices& devices) { devices.Attach<CSimulatedEditionBack>(); });
    Run([&](User& user) {
        EXPECT_FALSE(hasCrop(user));
        CropToChart(user, PlaceOnSensor);
    });
    Run([&](User& user) { EXPECT_TRUE(hasCrop(user)); });
    // Also when film was scanned in between.
    Connect([](SimulatedDevices& devices) { devices.Attach<CSimulatedScanner>(); });
    // Nothing is scanned by the script itself. The run has to take place with the scanner as the
    // device, so that a crop left by it could reach the back in the next run.
    Run([&](User& user) { WaitForPicture(user); });
    Connect([this](SimulatedDevices& devices) { AttachBack(devices); });
    // The crop was made on the edition back, two starts ago. The bank back hasn't got one and must
    // begin with the whole picture.
    Run([&](User& user) { EXPECT_FALSE(hasCrop(user)); });
}

// An edition back hands out each picture only once.
TEST_F(CameraJourney, AFolderThatIsRenamedWhileAPictureIsFetchedLosesNone) {
    namespace fs = std::filesystem;
    Connect([this](SimulatedDevices& devices) { m_back = &devices.Attach<CSimulatedEditionBack>(); });
    Run([&](User& user) {
        WaitForBack(user);
        const fs::path folder = HostInHome("Pictures/Scratchpad");
        // A second thread plays somebody who renames the folder in the file manager. It looks for
        // the hidden file of the picture being written for at most 2000 times 10 ms, or 20
        // seconds, so the thread ends even if no picture comes.
        std::thread assistant([&] {
            for (int turn = 0; turn < 2000 && !fs::exists(folder / ".Image 001.qvx"); ++turn)
                std::this_thread::sleep_for(std::chrono::milliseconds(10));
            // The short pause lets the program get on with writing, so that the rename falls into
            // the middle of the fetch and not right at its beginning.
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
            fs::rename(folder, HostInHome("Pictures/Monday"));
        });
        m_back->PressShutter();
        user.WaitUntil([] { return Flow().IsCurrentImageSet(); });
        // Joined before the checks, so that the rename has happened by then. A std::thread that is
        // still joinable when it is destroyed would end the whole test program.
        assistant.join();
        WaitForPicture(user);
        EXPECT_TRUE(CRawImageFile(Flow().GetCurrentImageSpec()).IsKnownRawFile());
        // The picture is expected under the folder's old name, although that folder was moved
        // away. The program must have made it again, and the file must be a complete raw file.
        EXPECT_TRUE(fs::exists(folder / "Image 001.qvx"));
    });
}

TEST_F(CameraJourney, APictureThatADiskHasNoRoomForIsWrittenWhenThereIsSome) {
    Run([&](User& user) {
        WaitForBack(user);
        // Held in an optional, so that the handler below can free the disk in the middle of the
        // fetch. A plain object would keep it full until the end of the run.
        std::optional<FullDisk> full(9'000'000);
        std::string told;
        // The handler answers in place of the user: it collects the text, makes room and then says
        // yes to another attempt. The order counts, since the program tries again as soon as the
        // answer is given.
        const MessageBoxAnswers answers([&](const MessageBoxRequest& request) {
            told += request.text.String();
            full.reset();
            return IDYES;
        });
        Press(user, kCaptureButton);
        WaitForPicture(user);
        // The texts of all boxes are put together. The second half of the condition makes sure
        // that no other complaint about the disk came before or after the offer to wait.
        EXPECT_THAT(told, AllOf(HasSubstr("make room"), Not(HasSubstr("not enough"))));
        EXPECT_TRUE(CRawImageFile(Flow().GetCurrentImageSpec()).IsKnownRawFile());
        // The back has exposed once, so the second attempt wrote the picture that was already
        // there and didn't take a new one.
        EXPECT_EQ(m_back->GetExposureCount(), 1);
    });
}

// One simulated back changes its serial number and plays three backs in turn. The test checks
// which settings stay with the shown picture, which go to the next capture, and which return when
// the first serial number is back.
TEST_F(CameraJourney, AShownPictureKeepsItsCropAndWhiteBalanceWhenAnotherBackTakesTheCable) {
    Connect([this](SimulatedDevices& devices) { m_back = &devices.Attach<CSimulatedEditionBack>(); });
    Run([&](User& user) {
        WaitForBack(user);
        Press(user, kCaptureButton);
        CropToChart(user, PlaceOnSensor);
        const CFileSpec first = Flow().GetCurrentImageSpec();
        // Kept for the last part, where the back takes its first number again and has to find its
        // own crop.
        const std::uint32_t serial = m_back->GetSerial();
        const double width = GetImageDescription()->GetCropWidth();
        Press(user, kNeutralPicker);
        user.Click(View(), ToView(PlaceOnSensor(GetChartPatch(0).centre)));
        WaitForPicture(user);
        user.Do([&] { m_back->BecomeAnother(4711); });
        // The program first has to notice that the old back has gone. WaitForBack alone could
        // return at once, because the camera still counts as in use for a moment.
        user.WaitUntil([] { return !Form().IsCameraInUse(); });
        WaitForBack(user);
        EXPECT_EQ(GetImageDescription()->GetCropWidth(), width);
        // It is the picture's, and not for the captures of the other back.
        user.Choose("Edit > Undo");
        WaitForPicture(user);
        // Undo and Redo still work on the picture after the change of backs. At most 10 is the
        // state before the pick on patch 0, and more than 30 the one after it.
        EXPECT_LE(GetCast(ReadChartInPreview(user, PlaceOnSensor)), 10);
        user.Choose("Edit > Redo");
        WaitForPicture(user);
        EXPECT_GT(GetCast(ReadChartInPreview(user, PlaceOnSensor)), 30);
        Press(user, kCaptureButton);
        // The other back begins without a crop and without a cast, though the picture that was on
        // the screen had both.
        EXPECT_FALSE(View().HasCrop());
        EXPECT_LE(GetCast(ReadChartInPreview(user, PlaceOnSensor)), 10);
        CropToChart(user, PlaceOnSensor);
        Press(user, kCaptureButton);
        EXPECT_TRUE(View().HasCrop());
        // Nor when a TIFF file was looked at in between.
        SaveAs(user, "shown.tif");
        user.Do([this] { Form().OpenTiff(MakeFileSpec(InHome("shown.tif"))); });
        WaitForPicture(user);
        user.Do([&] { m_back->BecomeAnother(5822); });
        user.WaitUntil([] { return !Form().IsCameraInUse(); });
        WaitForBack(user);
        Press(user, kCaptureButton);
        EXPECT_FALSE(View().HasCrop());
        // The first back goes on as with its own picture.
        user.Do([&] { m_back->BecomeAnother(serial); });
        user.WaitUntil([] { return !Form().IsCameraInUse(); });
        WaitForBack(user);
        user.Do([&] { Form().ShowImage(first); });
        WaitForPicture(user);
        Press(user, kCaptureButton);
        EXPECT_NEAR(GetImageDescription()->GetCropWidth(), width, 0.01);
    });
}

TEST_F(CameraJourney, TheZoomOfAPulledCropGoesWithIt) {
    Run([&](User& user) {
        WaitForBack(user);
        Press(user, kCaptureButton);
        // The crop is made and enlarged twice, because there are two ways to drop it: a click
        // outside it and Ctrl+D. Both have to bring the zoom back to 100.
        for (const bool byClick : {true, false}) {
            user.Drag(View(), ToView({0.2, 0.2}), ToView({0.5, 0.5}));
            WaitForPicture(user);
            EXPECT_EQ(GetImageDescription()->GetZoom(), 100);
            for (const double end : {0.7, 0.6}) {
                // The tracker gives its rectangle in picture coordinates, while a drag needs those
                // of the view. A right edge at 900 with the view scrolled by 200 is therefore
                // gripped at 700. Both values are read again before each pull, as the first pull
                // changes them.
                const CRect crop = View().GetCropTracker()->GetRect();
                const CPoint scrolled = View().GetScrollPosition();
                user.Drag(View(), {crop.right - scrolled.x, crop.bottom - scrolled.y}, ToView({end, end}));
                WaitForPicture(user);
            }
            // The crop began at 0.3 of each side and ends at 0.4, since the corner goes from 0.5
            // over 0.7 to 0.6. The zoom has to fall below 90 through this pulling alone, because
            // right after the first drag it was still 100.
            EXPECT_LT(GetImageDescription()->GetZoom(), 90);
            byClick ? user.Click(View(), ToView({0.05, 0.05})) : user.Press('D', User::kControl);
            WaitForPicture(user);
            EXPECT_FALSE(View().HasCrop());
            EXPECT_EQ(GetImageDescription()->GetZoom(), 100);
        }
    });
}

// A typed width sets the zoom for whole pictures, here below 90. When a crop is dropped because it
// doesn't fit the turned camera, the next picture has to go back to that zoom and not to one that
// came with the crop.
TEST_F(CameraJourney, ACropThatDoesNotFitTheTurnedCameraLeavesTheSizeOfWholePictures) {
    Connect([this](SimulatedDevices& devices) {
        m_back = &devices.Attach<CSimulatedBankBack>(BackSetup{.largeSensor = true, .stored = {}});
    });
    Run([&](User& user) {
        WaitForBack(user);
        Press(user, kCaptureButton);
        CWnd& width = user.Control(Form(), FormItem::kWidth);
        user.Enter(width, "2");
        const float typed = GetImageDescription()->GetZoom();
        EXPECT_LT(typed, 90);
        int turn = 0;
        // The empty entry stands for a crop whose size nobody has typed. With 1.5 the crop gets a
        // zoom of its own, which must not pass on to the whole picture.
        for (const char* sizeOfCrop : {"", "1.5"}) {
            const bool isUpright = turn % 180 == 0;
            // A narrow crop that runs nearly the whole length of one side: 0.35 by 0.9 in the
            // first pass, and the other way round in the second, when the camera is turned by 90.
            // After a further quarter turn it doesn't fit.
            user.Drag(View(), ToView({0.05, 0.05}),
                      ToView(isUpright ? Fraction{0.4, 0.95} : Fraction{0.95, 0.4}));
            WaitForPicture(user);
            if (*sizeOfCrop) user.Enter(width, sizeOfCrop);
            Press(user, kCaptureButton);
            EXPECT_TRUE(View().HasCrop());
            // The turn is counted up inside the call. The first pass thus sets 90 and the second
            // 180, and the test for an upright camera at the top of the loop follows from the same
            // counter.
            user.Do([&] { m_back->SetRotation(turn += 90); });
            Press(user, kCaptureButton);
            EXPECT_FALSE(View().HasCrop());
            EXPECT_EQ(GetImageDescription()->GetZoom(), typed) << sizeOfCrop;
        }
    });
}

TEST_F(CameraJourney, AClickThatWasMeantForThePictureBeforeAShotIsForNoOther) {
    Run([&](User& user) {
        WaitForBack(user);
        // Builds a mouse press with a given time and hands it to the program's message filter.
        // True means that the filter has swallowed it and the button would not get it. No real
        // click takes place, so the state of the picture stays as it is.
        const auto isRefused = [&](UINT button, std::uint32_t time) {
            bool refused = false;
            user.Do([&] {
                MSG press{Form().GetDlgItem(button)->m_hWnd, WM_LBUTTONDOWN, 0, 0, time, {}};
                refused = GetApp()->PreTranslateMessage(&press);
            });
            return refused;
        };
        Press(user, kCaptureButton);
        Press(user, kCaptureButton);
        const std::uint32_t before = GetTickCount();
        // The shown picture was asked for with the capture button, so an early click is still
        // meant for it. After the shot at the camera the same moment lies before a picture that
        // nobody at the screen asked for, and the click is refused.
        EXPECT_FALSE(isRefused(kMirror, before)) << "the user has asked for that one";
        m_back->PressShutter();
        user.WaitUntil([&] { return CountCaptures() == 3; });
        WaitForPicture(user);
        EXPECT_TRUE(isRefused(kMirror, before));
        // The capture button doesn't act on the shown picture and is let through with the old time
        // too. The mirror button works again for a press that is later than the picture's arrival,
        // here by a second.
        EXPECT_FALSE(isRefused(kCaptureButton, before));
        EXPECT_FALSE(isRefused(kMirror, GetTickCount() + 1000));
    });
}

TEST_F(CameraJourney, AShotArrivesWhileTheExitAsks) {
    Run([&](User& user) {
        WaitForBack(user);
        Press(user, kCaptureButton);
        // Lives outside the block below, because the exit command is only posted there and handled
        // later. Answers that ended with the block would be gone before the question comes.
        std::optional<MessageBoxAnswers> answers;
        std::ptrdiff_t capturesBesideQuestion = 0;
        user.Do([&] {
            // A changed contrast, a file that can't be written and changes that have been set
            // aside: together they leave the program with something to lose, so the exit has to
            // ask.
            GetImageCorrection()->SetContrast(31);
            SetFileReadOnly(Flow().GetCurrentImageSpec().GetFullPath(), true);
            Flow().SetChangesAside();
            answers.emplace([&](const MessageBoxRequest&) {
                m_back->PressShutter();
                // While the question is open this handler does the idle work itself, so that the
                // shot can be fetched. The limit of ten seconds lets the test fail with a count of
                // 1 instead of hanging.
                const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(10);
                while (CountCaptures() < 2 && std::chrono::steady_clock::now() < end)
                    GetApp()->OnIdle(0);
                capturesBesideQuestion = CountCaptures();
                // No keeps the program open, and the number noted before shows whether the shot
                // came in beside the question.
                return int{IDNO};
            });
            GetApp()->GetMainFrame()->PostMessage(WM_COMMAND, ID_APP_EXIT);
        });
        user.WaitUntilIdle();
        EXPECT_EQ(capturesBesideQuestion, 2);
        // The handler must go before the next box is announced. It would otherwise answer the
        // question at the real end of the run with No again and press the shutter once more.
        user.Do([&] { answers.reset(); });
        user.ExpectBox("Do you want to discard them?", IDYES);
    });
}

TEST_F(CameraJourney, AWhitePickedOnTheLastCaptureStaysThoughThatOneWasRenamed) {
    Run([&](User& user) {
        WaitForBack(user);
        Press(user, kCaptureButton);
        user.Do([&] {
            CThumbnailHandler& browser = *Form().GetThumbnailHandler();
            // Renaming goes through the thumbnail list, and the flow's current file follows it.
            // The new name is asked for afterwards, since the old one leads nowhere.
            EXPECT_TRUE(browser.RenameImage(*browser.FindImage(Flow().GetCurrentImageSpec()), "Plate 7.qvx"));
            // A look at another picture lies between.
            const CFileSpec renamed = Flow().GetCurrentImageSpec();
            const CFileSpec other = MakeFileSpec(InHome("other.qvx"));
            // Another raw file is written and shown, then the renamed capture again. The program
            // thus has to recognise its last capture by something other than its having stayed on
            // the screen or kept its name.
            TestCapture().Write(other);
            Form().ShowImage(other);
            Form().ShowImage(renamed);
        });
        WaitForPicture(user);
        Press(user, kNeutralPicker);
        user.Click(View(), ToView(PlaceOnSensor(GetChartPatch(0).centre)));
        WaitForPicture(user);
        const double cast = GetCast(ReadChartInPreview(user, PlaceOnSensor));
        ASSERT_GT(cast, 30);
        Press(user, kCaptureButton);
        // The new capture has about the same cast as the picked one, within 10. The ASSERT above
        // has made sure that this cast is large enough to be told from none.
        EXPECT_NEAR(GetCast(ReadChartInPreview(user, PlaceOnSensor)), cast, 10);
    });
}

// A white balance picked on one back must not reach a picture that was waiting in another one when
// it was plugged in. The first pass uses the bank back of the fixture, and the second an edition
// back.
TEST_F(CameraJourney, APictureThatWaitsInAnotherBackGetsThatOnesWhiteBalance) {
    for (const bool isBankBack : {true, false}) {
        SCOPED_TRACE(isBankBack);
        if (!isBankBack)
            Connect([this](SimulatedDevices& devices) {
                m_back = &devices.Attach<CSimulatedEditionBack>(BackSetup{.stored = {}});
            });
        Run([&](User& user) {
            WaitForBack(user);
            Press(user, kCaptureButton);
            Press(user, kNeutralPicker);
            user.Click(View(), ToView(PlaceOnSensor(GetChartPatch(0).centre)));
            WaitForPicture(user);
            ASSERT_GT(GetCast(ReadChartInPreview(user, PlaceOnSensor)), 30);
            const CFileSpec former = Flow().GetCurrentImageSpec();
            // The order matters: the back changes its number and takes the shot while it is away.
            // When it is plugged in, the program meets a new back and its waiting picture at the
            // same time.
            m_back->Unplug();
            user.WaitUntil([] { return !Form().IsCameraInUse(); });
            m_back->BecomeAnother(4711);
            m_back->PressShutter();
            m_back->Plug();
            user.WaitUntil([&] { return !Flow().GetCurrentImageSpec().IsEqual(former); });
            WaitForPicture(user);
            // More than 30 would be the balance of the former back. The picture has to come with
            // the one of the back that took it.
            EXPECT_LE(GetCast(ReadChartInPreview(user, PlaceOnSensor)), 10);
        });
    }
}

TEST_F(CameraJourney, ATiffFileIsShownInItsOwnShapeAndTheNextCaptureInTheSensors) {
    Run([&](User& user) {
        // The ratio of width to height of the drawn picture. It shows whether the screen is laid
        // out for the sensor or for the opened file.
        const auto shape = [] {
            const CRect picture = View().GetOffScreenRect();
            return static_cast<double>(picture.Width()) / picture.Height();
        };
        WaitForBack(user);
        Press(user, kCaptureButton);
        const double sensor = shape();
        const CString setup = Form().GetDlgItemText(kSetupCombo);
        CropToChart(user, PlaceOnSensor);
        const double crop = GetImageDescription()->GetCropWidth() / GetImageDescription()->GetCropHeight();
        // The two shapes must differ clearly. If the crop had nearly the sensor's shape, the later
        // checks couldn't tell which one is shown.
        ASSERT_GT(std::abs(crop - sensor), 0.1);
        const float bottom = GetImageDescription()->GetCropBottom();
        CWnd& resolution = user.Control(Form(), kResolutionCombo);
        // The file is written with 72 and the form is set back to 300 afterwards. If the
        // resolution of the opened file stayed behind, the next capture would have 72 and not 300.
        user.Select(resolution, "72");
        SaveAs(user, "chart.tif");
        user.Select(resolution, "300");
        const float gamma = GetImageCorrection()->GetGamma();

        user.ExpectFileDialog({InHome("chart.tif")});
        user.Click(user.Control(Form(), kCaptureButton), User::kMiddle, User::kAlt | User::kControl);
        WaitForPicture(user);
        EXPECT_NEAR(shape(), crop, 0.03);
        // Filling the list again must not switch to another device's setups just because the
        // picture is a file.
        user.Do([] { Form().ReloadSetupList(false); });
        EXPECT_EQ(Form().GetDlgItemText(kSetupCombo), setup);
        SaveAs(user, "copy.tif");
        // Opening and saving once more without a change has to give the same samples, value for
        // value. A second conversion or sharpening would show here.
        EXPECT_TRUE(Load("copy.tif").samples == Load("chart.tif").samples);
        // A crop is drawn on the file on purpose. The capture that follows must have the lower
        // edge that was noted for the camera before, and not this one.
        user.Drag(View(), ToView({0.2, 0.2}), ToView({0.5, 0.5}));
        EXPECT_TRUE(GetImageDescription()->HasCrop());

        user.ExpectBox("lost unless you save", IDYES);
        Press(user, kCaptureButton);
        EXPECT_NEAR(GetImageDescription()->GetCropBottom(), bottom, 0.001) << "the camera's, not the file's";
        EXPECT_EQ(shape(), sensor);
        EXPECT_TRUE(Form().UseCameraSetups());
        EXPECT_EQ(GetImageDescription()->GetResolution(), 300);
        EXPECT_EQ(GetImageDescription()->GetZoom(), 100);
        EXPECT_EQ(GetImageCorrection()->GetGamma(), gamma);
    });
}

TEST_F(CameraJourney, ShotsAreNumberedApprovedSteppedThroughAndDeleted) {
    Run([&](User& user) {
        WaitForBack(user);
        Press(user, kCaptureButton);
        user.Choose("Image > Approve");
        const CFileSpec first = Flow().GetCurrentImageSpec();
        EXPECT_TRUE(CRawImageFile(first).IsApproved());

        // Not while the user draws a crop.
        user.Do([] { View().SetCapture(); });
        m_back->PressShutter();
        // For a second and a half the program is kept running and has time to fetch the shot. It
        // must not do so, and the count still has to be 1 at the end.
        for (const std::uint64_t start = GetTickCount64(); GetTickCount64() - start < 1500;)
            user.WaitUntilIdle();
        EXPECT_EQ(CountCaptures(), 1);
        // The end of the drawing lets the waiting shot in, with the next number.
        user.Do([] { ReleaseCapture(); });
        user.WaitUntil([] { return CountCaptures() == 2; });
        WaitForPicture(user);
        EXPECT_THAT(Title(user), HasSubstr(" 002.qvx"));

        Press(user, kPreviousImage);
        EXPECT_TRUE(Flow().IsCurrentImage(first));
        user.Do([] { Form().DeleteSelectedImages(); });
        user.Click(user.Control(user.WaitForWindow("Recycle Files"), IDOK));
        WaitForPicture(user);
        EXPECT_FALSE(FileOrFolderExists(first.GetFullPath()));
        EXPECT_EQ(CountCaptures(), 1);
        // After the first picture was deleted the second one is shown and keeps its number. The
        // chart is read as well, to make sure that the pixels belong to it and not just the title.
        EXPECT_THAT(Title(user), HasSubstr(" 002.qvx"));
        ExpectScene(ReadChartInPreview(user, PlaceOnSensor), 35);
    });
}

TEST_F(CameraJourney, SteppingGoesRoundKeepsTheSettingsAndCarriesThemWithShift) {
    const auto rotation = [] { return GetImageDescription()->GetRotation(); };
    Run([&](User& user) {
        WaitForBack(user);
        Press(user, kCaptureButton);
        const CFileSpec first = Flow().GetCurrentImageSpec();
        Press(user, kCaptureButton);
        const CFileSpec second = Flow().GetCurrentImageSpec();
        Press(user, kRotateClockwise);
        EXPECT_TRUE(user.CanChoose("Edit > Undo"));

        // With two captures the step forward from the second goes round to the first. That one was
        // never turned, and its list of undo steps is empty, though the picture before had one.
        Press(user, kNextImage);
        EXPECT_TRUE(Flow().IsCurrentImage(first));
        EXPECT_EQ(rotation(), 0);
        EXPECT_FALSE(user.CanChoose("Edit > Undo"));
        Press(user, kPreviousImage);
        EXPECT_TRUE(Flow().IsCurrentImage(second));
        EXPECT_EQ(rotation(), 90);
        // With Shift the settings of the picture that is left go to the one that is shown. The
        // first capture therefore has the 90 of the second from now on, where the plain step
        // before left it at 0.
        user.Click(user.Control(Form(), kNextImage), User::kMiddle, User::kShift);
        WaitForPicture(user);
        EXPECT_TRUE(Flow().IsCurrentImage(first));
        EXPECT_EQ(rotation(), 90);
        // A third capture is now the last, and the step forward leads round to the first again.
        // Its 90 must have been stored, since it was left in between.
        Press(user, kCaptureButton);
        Press(user, kNextImage);
        EXPECT_TRUE(Flow().IsCurrentImage(first));
        EXPECT_EQ(rotation(), 90);
        Press(user, kRotateClockwise);
    });
    Run([&](User& user) {
        WaitForBack(user);
        // After the restart the first step leads to the first picture. It was turned once more
        // before the end, so 90 + 90 = 180 must have reached the file at the exit.
        Press(user, kNextImage);
        EXPECT_THAT(Title(user), HasSubstr(" 001.qvx"));
        EXPECT_EQ(rotation(), 180);
    });
}

TEST_F(CameraJourney, AutoCorrectionsBrightenACapture) {
    Run([&](User& user) {
        WaitForBack(user);
        Press(user, kCaptureButton);
        // Only the second of the three channels is compared. It stands for the brightness of the
        // grey patch, and the margin of 5 keeps rounding in the preview from passing for a
        // correction.
        const int before = ReadChartInPreview(user, PlaceOnSensor)[kMiddleGreyPatch][1];
        user.Choose("Image > Auto Corrections");
        WaitForPicture(user);
        EXPECT_GT(ReadChartInPreview(user, PlaceOnSensor)[kMiddleGreyPatch][1], before + 5);
    });
}

TEST_F(CameraJourney, CorrectionsStayInTheListWhenASetupIsChosenForTheNextShot) {
    Run([&](User& user) {
        WaitForBack(user);
        // The second picture is taken with its corrections, the third with those of a saved one.
        for (const char* const made : {"after", "before", "saved"}) {
            const auto correct = [&] {
                user.Do([] { GetImageCorrection()->SetContrast(37), View().UpdatePreview(); });
                WaitForPicture(user);
            };
            // The names are compared as strings. Both sides would otherwise be pointers, and the
            // result would depend on where the compiler puts the literals.
            const bool isSaved = made == std::string("saved");
            if (isSaved) Press(user, kCaptureButton);
            if (made != std::string("after")) correct();
            if (isSaved) SaveAs(user, "delivered.tif");
            Press(user, kCaptureButton);
            const CFileSpec file = Flow().GetCurrentImageSpec();
            if (made == std::string("after")) correct();
            user.Select(user.Control(Form(), kSetupCombo), "Standard Camera");
            EXPECT_EQ(GetImageCorrection()->GetContrast(), 0);
            // The next shot makes the program leave the picture and write its settings. The file
            // is read only after that.
            m_back->PressShutter();
            user.WaitUntil([&] { return !Flow().GetCurrentImageSpec().IsEqual(file); });
            WaitForPicture(user);
            CRawImageFile stored(file);
            EXPECT_EQ(stored.GetCurrentSetting()->GetCorrection()->GetContrast(), 0);
            std::vector<int> contrasts;
            for (int index = 0; index < stored.GetSettingCount(); ++index)
                contrasts.push_back(stored.GetSetting(index)->GetCorrection()->GetContrast());
            // The current setting has the 0 of the chosen setup, and the list still holds one with
            // 37, so the user can go back to it.
            EXPECT_THAT(contrasts, testing::Contains(37)) << made;
        }
    });
}

// They don't make a setup a changed one.
TEST_F(CameraJourney, LevelsThatAPictureTookOverStayInItsListToo) {
    constexpr std::uint16_t level = 11'000;
    Run([&](User& user) {
        WaitForBack(user);
        Press(user, kCaptureButton);
        // The level is set on the first capture and taken over by the second. The second one's
        // file is then looked at, where the level must stay in the list although a setup was
        // chosen over it.
        user.Do([] { GetImageCorrection()->SetHighlight(1, level), View().UpdatePreview(); });
        WaitForPicture(user);
        Press(user, kCaptureButton);
        const CFileSpec file = Flow().GetCurrentImageSpec();
        user.Select(user.Control(Form(), kSetupCombo), "Standard Camera");
        Press(user, kCaptureButton);
        CRawImageFile stored(file);
        std::vector<int> levels;
        for (int index = 0; index < stored.GetSettingCount(); ++index)
            levels.push_back(stored.GetSetting(index)->GetCorrection()->GetHighlight(1));
        EXPECT_THAT(levels, testing::Contains(level));
        EXPECT_NE(stored.GetCurrentSetting()->GetCorrection()->GetHighlight(1), level);
    });
}

TEST_F(CameraJourney, AChangedSetupKeepsOnePlusSignThroughASession) {
    Run([&](User& user) {
        WaitForBack(user);
        // The second pass changes a setup that already carries the plus sign. Its name has to
        // remain the same, with one sign and not two.
        for (const char* mode : {"RGB 16 bit", "Grayscale"}) {
            user.Select(user.Control(Form(), kModeCombo), mode);
            Press(user, kCaptureButton);
            EXPECT_EQ(GetImageData()->GetName(), "Standard Camera+");
        }
        user.Select(user.Control(Form(), kModeCombo), "RGB");
        user.Choose("Image > Modify");
        CWnd& dialog = user.WaitForWindow("Modify");
        // The dialog shows the same name as the picture. It is cancelled, so that nothing is
        // changed before the next step.
        EXPECT_EQ(dialog.GetDlgItemText(1818), "Standard Camera+");
        user.Click(user.Control(dialog, IDCANCEL));
        // A save adds a setting to the file, which is no reason to choose another setup.
        user.Select(user.Control(Form(), kSetupCombo), "Standard Camera");
        SaveAs(user, "shot.tif");
        // The setup was chosen afresh and has no changes. Saving must not put a plus sign behind
        // it just because the file has one more setting.
        EXPECT_EQ(Form().GetDlgItemText(kSetupCombo), "Standard Camera");
    });
}

TEST_F(CameraJourney, CtrlWithAnArrowShowsAnotherPictureFromAnyWindow) {
    Run([&](User& user) {
        WaitForBack(user);
        for (int capture = 0; capture < 3; ++capture)
            Press(user, kCaptureButton);
        user.Choose("Window > Tasks");
        // The click puts the keyboard into a list of another window, where an arrow key would
        // normally move the selection. With Ctrl it has to reach the pictures all the same.
        user.Click(user.Control(user.WaitForWindow("Tasks"), 1001));
        const auto press = [&](int arrow) {
            user.Press(arrow, User::kControl);
            WaitForPicture(user);
            return Title(user);
        };
        // Three captures were taken and the third is shown, so two steps back lead to 002 and 001
        // and one step forward to 002. The later parts go between these two again from other
        // places of the keyboard.
        EXPECT_THAT(press(VK_LEFT), HasSubstr(" 002.qvx"));
        EXPECT_THAT(press(VK_LEFT), HasSubstr(" 001.qvx"));
        EXPECT_THAT(press(VK_RIGHT), HasSubstr(" 002.qvx"));
        user.Click(user.Control(Form(), FormItem::kWidth));
        EXPECT_THAT(press(VK_LEFT), HasSubstr(" 001.qvx"));
        EXPECT_THAT(press(VK_RIGHT), HasSubstr(" 002.qvx"));

        user.Choose("Window > Gradations");
        // An arrow key on a slider would move its thumb. The contrast is checked after the key for
        // that reason: it has to stay 0 while the picture changes.
        user.Do([&] { user.Control(user.WaitForWindow("Gradations"), 1015).SetFocus(); });
        EXPECT_THAT(press(VK_LEFT), HasSubstr(" 001.qvx"));
        EXPECT_EQ(GetImageCorrection()->GetContrast(), 0) << "the slider is left alone";
    });
}

TEST_F(CameraJourney, TheTypeOfCaptureStaysOverARestart) {
    // Each pair says what a start must show and what the user then chooses. A preview is not
    // remembered, so the second start shows a single shot again. The multi shot chosen there is,
    // and the third start shows it. The first pair names its type, since the braces of the others
    // take theirs from it.
    for (const auto& [expected, chosen] : {std::pair("Single Shot", "Preview"),
                                           {"Single Shot", "Multi Shot"},
                                           {"Multi Shot", "Single Shot"}}) {
        Run([&](User& user) {
            user.WaitUntil([] { return Form().IsCameraInUse(); });
            EXPECT_EQ(Form().GetDlgItemText(kTypeCombo), expected);
            user.Select(user.Control(Form(), kTypeCombo), chosen);
        });
    }
}

TEST_F(CameraJourney, AShotOfAnotherTypeLeavesTheChosenOne) {
    Run([&](User& user) {
        WaitForBack(user, "Multi Shot");
        // The filter captures nothing and counts in a static variable. It is atomic because the
        // back may work on a thread other than the one that reads the number.
        static std::atomic<int> shots = 0;
        m_back->SetShotFilter([](auto&&...) { ++shots; });
        Form().PostMessage(WM_KEYDOWN, VK_F5);
        WaitForPicture(user);
        // The key takes a single preview and leaves no file. The chosen multi shot must still be
        // in the list afterwards, though another type was just used.
        EXPECT_EQ(shots, 1);
        EXPECT_EQ(CountCaptures(), 0);
        EXPECT_EQ(Form().GetDlgItemText(kTypeCombo), "Multi Shot");

        m_back->PressShutter();
        user.WaitUntil([] { return CountCaptures() == 1; });
        WaitForPicture(user);
        EXPECT_EQ(Form().GetDlgItemText(kTypeCombo), "Multi Shot");
        Press(user, kCaptureButton);
        const int before = shots;
        // One exposure for the preview, one for the shutter at the camera and at least four for
        // the multi shot make six. A smaller number would mean that the button had used the type
        // of the last shot.
        EXPECT_GE(before, 6);

        // Among the thumbnails the same key looks for new files.
        user.Choose("Window > Thumbnails");
        // The click gives the keyboard to the thumbnails. The same key must then leave the back
        // alone, so the number of exposures stays as it was.
        user.Click(user.WaitForWindow("Thumbnails"), {5, 5});
        user.Press(VK_F5);
        WaitForPicture(user);
        EXPECT_EQ(shots, before);
    });
}

TEST_F(CameraJourney, ABackWithRoomForOnePictureIsReadAlsoWhileTheUserDraws) {
    Connect([this](SimulatedDevices& devices) {
        m_back = &devices.Attach<CSimulatedEditionBack>(BackSetup{.stored = {}});
    });
    Run([&](User& user) {
        user.WaitUntil([] { return Form().IsCameraInUse(); });
        // The program believes that the user is drawing during both shots. This back can hold just
        // one picture, so waiting for the end of the drawing would block the camera.
        user.Do([] { View().SetCapture(); });
        for (const int count : {1, 2}) {
            m_back->PressShutter();
            // The first picture has to be in the folder before the second is taken. Otherwise the
            // back would have no room for it.
            user.WaitUntil([&] { return CountCaptures() == count; });
        }
        user.Do([] { ReleaseCapture(); });
        WaitForPicture(user);
    });
}

// Who is at the camera goes on, whatever stands on the screen.
TEST_F(CameraJourney, ShotsComeWhileTheFailureOfACaptureIsTold) {
    Run([&](User& user) {
        WaitForBack(user);
        int told = 0;
        // The check runs while the message is on the screen. If the program still held its busy
        // lock then, no shot could be fetched until somebody had answered.
        const MessageBoxAnswers answers([&](const MessageBoxRequest&) {
            ++told;
            EXPECT_FALSE(CBusyLock::IsBusy());
            return IDOK;
        });
        // The failure is ordered for one shot and exists only on the bank back, hence the cast. A
        // back of another kind would make it throw and fail the test.
        dynamic_cast<CSimulatedBankBack&>(*m_back).FailNextShot(1);
        Press(user, kCaptureButton);
        user.WaitUntil([&] { return told == 1; });
    });
}

// First comes a micro step that is turned to 90, and then a single shot that takes this over and
// is turned three times: 90 + 270 gives 0. This upright state with its crop is what belongs to the
// camera from here on.
TEST_F(CameraJourney, AFailedCaptureAndALookAtAnotherPictureLeaveCropAndRotation) {
    Run([&](User& user) {
        WaitForBack(user, "Micro Step");
        Press(user, kCaptureButton);
        const CFileSpec first = Flow().GetCurrentImageSpec();
        Press(user, kRotateClockwise);
        user.Select(user.Control(Form(), kTypeCombo), "Single Shot");
        Press(user, kCaptureButton);
        const CFileSpec second = Flow().GetCurrentImageSpec();
        EXPECT_FALSE(View().HasCrop());
        Press(user, kRotateClockwise);
        Press(user, kRotateClockwise);
        Press(user, kRotateClockwise);
        ASSERT_EQ(GetImageDescription()->GetRotation(), 0);
        CropToChart(user, PlaceOnSensor);
        const float crop = GetImageDescription()->GetCropLeft();

        dynamic_cast<CSimulatedBankBack&>(*m_back).FailNextShot(1);
        // Without its first letter the text matches whether the word begins with a capital or not.
        user.ExpectBox("apture");
        user.Click(user.Control(Form(), kCaptureButton));
        WaitForPicture(user);
        // The failed capture leaves the screen empty, so the next one can't take its crop from a
        // shown picture. It has to come from what is remembered for the camera.
        EXPECT_FALSE(View().HasImage());
        Press(user, kCaptureButton);
        EXPECT_FLOAT_EQ(GetImageDescription()->GetCropLeft(), crop);

        // The first picture with its 90 is shown before another capture, once as it is and once
        // with a setup chosen on it. A look at it, or a new setup, must not turn the next capture.
        // Only a turn by the user does that.
        for (const bool choosesSetup : {false, true}) {
            user.Do([&] { Form().ShowImage(first); });
            WaitForPicture(user);
            ASSERT_EQ(GetImageDescription()->GetRotation(), 90);
            if (choosesSetup) user.Select(user.Control(Form(), kSetupCombo), "Standard Camera");
            Press(user, kCaptureButton);
            EXPECT_EQ(GetImageDescription()->GetRotation(), 0) << choosesSetup;
        }
        // The button for the orientation has to agree with the upright picture. The form could
        // otherwise still show the state of the older one.
        EXPECT_EQ(dynamic_cast<CStatic*>(Form().GetDlgItem(kOrientation))->GetIcon(), LoadIcon(kUpright));
    });
}

TEST_F(CameraJourney, ModifyOffersTheSetupsOfTheSelectedPictures) {
    Connect([this](SimulatedDevices& devices) {
        devices.Attach<CSimulatedScanner>();
        AttachBack(devices);
    });
    Run([&](User& user) {
        ChooseDevice(user, "Camera back");
        WaitForBack(user);
        Press(user, kCaptureButton);
        const CFileSpec capture = Flow().GetCurrentImageSpec();
        // Reads the profile from the file on the disk and not from the picture on the screen,
        // since other devices and pictures come between the steps.
        const auto getProfile = [&] {
            return CRawImageFile(capture).GetCurrentSetting()->GetCorrection()->GetInputProfile().GetName();
        };
        const std::string profile = getProfile();
        // The setup's "device" is that of each picture, not what was chosen for it before.
        user.Do([] {
            CFileSpec own;
            own.SetName("sRGB Profile.icc");
            GetImageCorrection()->SetInputProfile(own);
        });
        // The switch makes the program leave the capture and write its settings, so the chosen
        // profile can be read from the file right afterwards.
        ChooseDevice(user, "Film scanner");
        EXPECT_EQ(getProfile(), "sRGB Profile.icc");
        Press(user, kCaptureButton);
        // Both pictures are selected, the capture and the scan. The dialog must then offer the
        // camera's setup and leave out one that is for negatives.
        Form().GetThumbnailHandler()->SetSelected(CThumbnailHandler::kAllImages, true);
        user.Choose("Window > Thumbnails");
        user.Press('M', User::kControl | User::kShift);
        CWnd& dialog = user.WaitForWindow("Modify");
        const auto& setups = dynamic_cast<CComboBox&>(user.Control(dialog, 2070));
        EXPECT_NE(setups.FindStringExact(-1, "Standard Camera"), CB_ERR);
        EXPECT_EQ(setups.FindStringExact(-1, "Standard Color Negative"), CB_ERR);
        // The form still belongs to the scanner. Opening the dialog for other pictures must not
        // change the setup that is chosen there.
        EXPECT_EQ(Form().GetCurrentSetupName(), "Standard Positive");
        user.Click(user.Control(dialog, 1815));
        user.Select(user.Control(dialog, 2070), "Standard Camera");
        user.Click(user.Control(dialog, IDOK));
        user.WaitUntilIdle();
        EXPECT_THAT(profile, HasSubstr(getProfile()));
    });
}

TEST_F(CameraJourney, AShotBesideASlideShowTakesNothingFromItsSlides) {
    Run([&](User& user) {
        WaitForBack(user);
        const auto getName = [] { return Flow().GetCurrentImageSpec().GetName(); };
        // Turns by quarter steps and then sets the contrast directly. The preview is told
        // afterwards, because a direct change of the correction doesn't redraw it.
        const auto correct = [&](int rotation, int contrast) {
            for (int turned = 0; turned < rotation; turned += 90)
                Press(user, kRotateClockwise);
            GetImageCorrection()->SetContrast(static_cast<std::int8_t>(contrast));
            user.Do([] { View().UpdatePreview(); });
            WaitForPicture(user);
        };
        for (const int contrast : {31, 32, 33}) {
            Press(user, kCaptureButton);
            // The captures get the contrasts 31, 32 and 33, and the second is turned to 90, which
            // the third takes over. After two more turns the third has 270 and a crop, so it
            // differs from the second in all three values.
            correct(contrast == 32 ? 90 : 0, contrast);
        }
        Press(user, kRotateClockwise);
        Press(user, kRotateClockwise);
        CropToChart(user, PlaceOnSensor);
        const float crop = GetImageDescription()->GetCropLeft();
        const std::int32_t rotation = GetImageDescription()->GetRotation();

        user.ExpectBox("Start slide", IDYES);
        // Ctrl and Shift on this button start the slide show from the pictures in the folder. The
        // question comes first and is answered with yes.
        user.Click(user.Control(Form(), kNextImage), User::kMiddle, User::kControl | User::kShift);
        CWnd& controller = user.WaitForWindow("Slide Show");
        user.Click(user.Control(controller, kNextImage));
        WaitForPicture(user);
        // The second picture is on the screen when the shots come. They must nevertheless take
        // contrast 33, the crop and the rotation of 270 from the last one the user worked on, and
        // not the 32 and 90 of the slide.
        EXPECT_THAT(getName(), HasSubstr(" 002"));
        for (const char* number : {" 004", " 005"}) {
            m_back->PressShutter();
            user.WaitUntil([&] { return getName().find(number) != std::string::npos; });
            WaitForPicture(user);
            EXPECT_EQ(GetImageCorrection()->GetContrast(), 33) << number;
            EXPECT_NEAR(GetImageDescription()->GetCropLeft(), crop, 0.001) << number;
            EXPECT_EQ(GetImageDescription()->GetRotation(), rotation) << number;
        }
        user.Click(user.Control(controller, kNextImage));
        WaitForPicture(user);
        // The show goes on with the slide after 002, although two captures were shown in between.
        EXPECT_THAT(getName(), HasSubstr(" 003"));
        user.Press(VK_ESCAPE);
    });
}

// As with the lock open.
TEST_F(CameraJourney, ATypedSizeWithAllPixelsIsThatOfAMicroStepToo) {
    Run([&](User& user) {
        WaitForBack(user);
        Press(user, kCaptureButton);
        user.Do([] {
            // A crop from 2 to 9 is 7 wide, and with a zoom of 100 no pixel is left out. The
            // tracker has to be told, because the crop was set behind its back.
            GetImageDescription()->SetCrop(2, 2, 9, 7);
            GetImageDescription()->ChooseZoom(100);
            View().GetCropTracker()->UpdateFromCrop();
        });
        user.Select(user.Control(Form(), kTypeCombo), "Micro Step");
        Press(user, kCaptureButton);
        // The micro step has more pixels on the same area, and the size in the field must stay
        // that of the crop.
        EXPECT_EQ(Form().GetDlgItemText(FormItem::kWidth), "7.00");
    });
}

// A micro step has twice the pixels on each side.
TEST_F(CameraJourney, ATypedSizeIsThatOfTheNextCaptureWhateverItsType) {
    Connect([this](SimulatedDevices& devices) {
        devices.Attach<CSimulatedScanner>();
        AttachBack(devices);
    });
    Run([&](User& user) {
        // The field is fetched once and used throughout. It remains the same control while the
        // devices change.
        CWnd& width = user.Control(Form(), FormItem::kWidth);
        ChooseDevice(user, "Camera back");
        WaitForBack(user, "Micro Step");
        user.Enter(width, "3");
        Press(user, kCaptureButton);
        EXPECT_EQ(width.GetWindowText(), "3.00");

        user.Select(user.Control(Form(), kTypeCombo), "Single Shot");
        // After the failed capture there is no picture, and the type is another one. The field
        // still has to show the typed 3.00, since it is meant for the next capture.
        dynamic_cast<CSimulatedBankBack&>(*m_back).FailNextShot(1);
        user.ExpectBox("apture");
        user.Click(user.Control(Form(), kCaptureButton));
        WaitForPicture(user);
        EXPECT_EQ(width.GetWindowText(), "3.00") << "without a picture";
        user.Enter(width, "4");
        Press(user, kCaptureButton);
        EXPECT_EQ(width.GetWindowText(), "4.00");

        user.Select(user.Control(Form(), kTypeCombo), "Micro Step");
        // The way to the scanner and back must not replace the typed width. After each such step a
        // new number is typed and checked on a capture, to see that the field still works.
        ChooseDevice(user, "Film scanner");
        ChooseDevice(user, "Camera back");
        WaitForBack(user, "Micro Step");
        EXPECT_EQ(width.GetWindowText(), "4.00") << "back from the scanner";
        user.Enter(width, "5");
        Press(user, kCaptureButton);
        EXPECT_EQ(width.GetWindowText(), "5.00");
    });
}

TEST_F(CameraJourney, AnotherProgramGetsThePictureAsItIsShown) {
    Run([&](User& user) {
        WaitForBack(user);
        Press(user, kCaptureButton);
        Press(user, kRotateClockwise);
        // The message tells the program that another one comes to the front. It has to write the
        // rotation to the file now, as the other program reads the file and not the memory.
        user.Do([&] { user.MainWindow().SendMessage(WM_ACTIVATEAPP, false); });
        CRawImageFile file(Flow().GetCurrentImageSpec());
        ASSERT_EQ(file.LoadInfo(), RawFileStatus::kOK);
        EXPECT_EQ(file.GetCurrentSetting()->GetDescription()->GetRotation(), 90);
        user.WaitUntilIdle();
        EXPECT_EQ(GetImageDescription()->GetRotation(), 90);
        // Writing the file must not end the list of undo steps. The same picture stays on the
        // screen and can still be turned back.
        user.Choose("Edit > Undo");
        EXPECT_EQ(GetImageDescription()->GetRotation(), 0);
    });
}

TEST_F(CameraJourney, ATrialShotIsDevelopedForZoomingAndLeavesNoFile) {
    Run([&](User& user) {
        WaitForBack(user, "Preview");
        Press(user, kCaptureButton);
        // The preview is developed in the background after it has been shown. Reading the chart
        // before this would test the coarse first image.
        user.WaitUntil([] { return View().IsHiresModeOn(); });
        WaitForPicture(user);
        ExpectScene(ReadChartInPreview(user, PlaceOnSensor), 35);
        EXPECT_EQ(CountCaptures(), 0);
        // The program ends while this one is being developed.
        user.Click(user.Control(Form(), kCaptureButton));
        // Waits for the moment when the data are there and the scan has ended, so that the run
        // stops in the middle of the development. The exit has to cope with that.
        user.WaitUntil([] { return Flow().GetActiveCapture() && !View().IsScanRunning(); });
    });
}

TEST_F(CameraJourney, AnOldBackAsksForItsCameraModelFirst) {
    Connect([this](SimulatedDevices& devices) { m_back = &devices.Attach<CSimulatedOldBack>(); });
    Run([&](User& user) {
        // The request for a camera model appears in the status bar first. Only then does the
        // button answer with a message instead of a capture.
        user.WaitUntil(
            [&] { return GetApp()->GetMainFrame()->GetStatusBar().GetDevicePaneText().Find("model") > 0; });
        user.ExpectBox("select a camera model");
        user.Click(user.Control(Form(), kCaptureButton));
        // They come when the camera is known, and the back has taken its black reference.
        m_back->PressShutter();
        m_back->PressShutter();

        constexpr UINT bodies = 1130;
        user.Choose("Edit > Preferences");
        CWnd& preferences = user.WaitForWindow("Preferences");
        // The list must not offer a body that this kind of back can't work with. Another one is
        // chosen, and after OK the back can be used.
        auto& list = static_cast<CComboBox&>(user.Control(preferences, bodies));
        EXPECT_EQ(list.FindStringExact(-1, "KorveLunde Z7"), CB_ERR) << "This back refuses it";
        user.Select(list, "Mamiya RZ67");
        user.Click(user.Control(preferences, IDOK));
        WaitForBack(user);
        // The two shots taken before the choice come in by themselves, without another press at
        // the camera.
        user.WaitUntil([] { return CountCaptures() == 2; });
        Press(user, kCaptureButton);
        EXPECT_EQ(CountCaptures(), 3);
        ExpectScene(ReadChartInPreview(user, PlaceOnSensor), 35);

        m_back->PressShutter();
        Press(user, kCaptureButton);
        // The shot at the camera and the press of the button overlap. Both have to arrive, which
        // makes 3 + 2 = 5.
        user.WaitUntil([] { return CountCaptures() == 5; });

        WaitForPicture(user);
        m_back->PressShutter();
        user.Choose("Window > Live Video");
        // The start of the live video must not swallow a shot that was released just before it.
        // The sixth picture has to come in.
        user.WaitUntil([] { return CountCaptures() == 6; });
    });
}

TEST_F(CameraJourney, AfterLiveVideoTheKeyboardIsWhereItWas) {
    Run([&](User& user) {
        constexpr UINT saturation = 1059;
        WaitForBack(user);
        user.Choose("Color Correction");
        CWnd& field = user.Control(user.WaitForWindow("Color Correction"), saturation);
        user.Click(field);
        user.Choose("Window > Live Video");
        user.WaitUntil([] { return Flow().GetCamera()->IsLiveVideoOn(); });
        // The tool window is hidden while the video runs, so it can't hold the keyboard. When the
        // shot ends the video, the field has to get it back, and not just the main window.
        EXPECT_FALSE(field.IsWindowVisible());
        m_back->PressShutter();
        user.WaitUntil([] { return CountCaptures() == 1; });
        WaitForPicture(user);
        EXPECT_EQ(CWnd::GetFocus(), &field);
    });
}

TEST_F(CameraJourney, ACaptureByKeyLeavesTheKeyboardInTheToolWindow) {
    Run([&](User& user) {
        constexpr UINT saturation = 1059;
        WaitForBack(user);
        user.Choose("Color Correction");
        CWnd& field = user.Control(user.WaitForWindow("Color Correction"), saturation);
        // The two types take different ways: a series shows a progress window, which could keep
        // the keyboard when it closes.
        for (const char* type : {"Single Shot", "Multi Shot"}) {
            user.Select(user.Control(Form(), kTypeCombo), type);
            user.Click(field);
            const std::int32_t captures = CountCaptures();
            // The shortcut works while the field has the keyboard. One more capture and the same
            // focus afterwards show that the user can go on typing.
            user.Press('N', User::kControl);
            WaitForPicture(user);
            EXPECT_EQ(CountCaptures(), captures + 1);
            EXPECT_EQ(CWnd::GetFocus(), &field) << type;
        }
    });
}

// The parameter is the type of capture as it stands in the list. WaitForBack chooses it, so both
// values go through the same steps.
class ExitDuringAShot : public CameraJourney, public testing::WithParamInterface<const char*> {};

// A single shot only paints; the progress window of a series lets the command through while the back works.
TEST_P(ExitDuringAShot, WaitsForItsFile) {
    Run([&](User& user) {
        WaitForBack(user, GetParam());
        // The filter is called when the back exposes, so the exit is posted in the middle of the
        // shot. Posting is needed: a message that was sent would run at once, within the call from
        // the back.
        m_back->SetShotFilter([](auto&&...) { AfxGetMainWnd()->PostMessage(WM_COMMAND, ID_APP_EXIT); });
        Form().PostMessage(WM_COMMAND, kCaptureButton);
        // The program closes by itself here. The main window is gone when the exit has been
        // carried out, and the capture has to be complete by then.
        user.WaitUntil([] { return AfxGetMainWnd() == nullptr; });
    });
    // The place of the file isn't known beforehand, as the program has ended without a step that
    // could ask for it. If there is none, the path stays empty and the ASSERT stops the test.
    for (const auto& entry : std::filesystem::recursive_directory_iterator(HostInHome(""))) {
        if (entry.path().extension() == ".qvx") m_fileToOpen = ProgramPath(entry.path().string());
    }
    ASSERT_FALSE(m_fileToOpen.IsEmpty());

    Connect([](SimulatedDevices&) {});
    Run([&](User& user) {
        user.WaitUntil([] { return View().HasImage(); });
        WaitForPicture(user);
        // The picture is opened in a run without devices and compared with the scene, which shows
        // that it was stored whole and not cut off by the exit.
        ExpectScene(ReadChartInPreview(user, PlaceOnSensor), 35);
    });
}

// Each type becomes a test of its own, so a failure names the type that caused it.
INSTANTIATE_TEST_SUITE_P(CameraJourney, ExitDuringAShot, testing::Values("Single Shot", "Multi Shot"));

TEST_F(CameraJourney, TheServiceKeyTakesADarkFrameOrCalibratesTheLens) {
    const auto pressKey = [](User& user) {
        Form().PostMessage(WM_KEYDOWN, VK_F11);
        WaitForPicture(user);
    };
    Run([&](User& user) {
        WaitForBack(user);
        static std::atomic<int> shots = 0;
        m_back->SetShotFilter([](auto&&...) { ++shots; });
        pressKey(user);
        // Without the service mode the key must do nothing. The exposures are counted because a
        // dark frame leaves no file that could be counted.
        EXPECT_EQ(shots, 0);
        SetServiceMode(true);
        pressKey(user);
        EXPECT_EQ(shots, 1);
        Press(user, kCaptureButton);
        // A normal capture after the dark frame still has the right colours.
        ExpectScene(ReadChartInPreview(user, PlaceOnSensor), 35);
    });

    Connect([](SimulatedDevices& devices) { devices.Attach<CSimulatedEditionBack>(); });
    Run([&](User& user) {
        WaitForBack(user);
        // The mode has to be switched on again in the new run. On this back the key leads to a
        // question instead of an exposure, and it is refused.
        SetServiceMode(true);
        user.ExpectBox("filter", IDNO);
        pressKey(user);
    });
}

TEST_F(CameraJourney, UndoTakesBackALaterChangeFirstAndThenTheWhiteBalance) {
    Run([&](User& user) {
        // Runs one menu command, waits for the picture and returns the chart, so each step of the
        // history can be compared with an earlier state.
        const auto after = [&](const char* command) {
            user.Choose(command);
            WaitForPicture(user);
            return ReadChartInPreview(user, PlaceOnSensor);
        };
        WaitForBack(user);
        m_back->SetScene(std::make_shared<WarmScene>());
        Press(user, kCaptureButton);
        const Chart warm = ReadChartInPreview(user, PlaceOnSensor);
        Press(user, kNeutralPicker);
        user.Click(View(), ToView(PlaceOnSensor(GetChartPatch(kMiddleGreyPatch).centre)));
        WaitForPicture(user);
        const Chart balanced = ReadChartInPreview(user, PlaceOnSensor);
        // The two states have to lie more than 10 apart. Otherwise the comparisons below couldn't
        // tell which one has come back.
        ASSERT_GT(GetCast(warm), GetCast(balanced) + 10);
        Press(user, kMirror);

        // The first Undo takes the mirror back and gives exactly the balanced chart. The second
        // takes the white balance back, and Redo brings it again; these two are compared with a
        // tolerance of 1.
        EXPECT_EQ(after("Edit > Undo"), balanced);
        ExpectAlike(after("Edit > Undo"), warm, 1, "undone");
        ExpectAlike(after("Edit > Redo"), balanced, 1, "redone");

        // Modify may have given the picture another one than the next captures get.
        user.Do([] { GetApp()->GetPreferences()->SetNeutralGains(1.5f, 1, 0.7f); });
        Press(user, kNeutralPicker);
        user.Click(View(), ToView(PlaceOnSensor(GetChartPatch(0).centre)));
        WaitForPicture(user);
        ExpectAlike(after("Edit > Undo"), balanced, 1, "undone again");
        std::array<float, 3> next{};
        GetApp()->GetPreferences()->GetNeutralGains(next[0], next[1], next[2]);
        EXPECT_EQ(next, (std::array{1.5f, 1.0f, 0.7f}));
    });
}

// Each search makes the back start again, and a capture before that would fail.
TEST_F(CameraJourney, UndoAndSetupsLeaveTheCameraAsItIsSet) {
    Run([&](User& user) {
        constexpr UINT contrast = 1005;
        WaitForBack(user);
        Press(user, kCaptureButton);
        user.Choose("Window > Gradations");
        user.Enter(user.Control(user.WaitForWindow("Gradations"), contrast), "5");
        WaitForPicture(user);
        user.Choose("Window > Exposure");
        CWnd& shutter = user.Control(user.WaitForWindow("Exposure"), 1232);
        // Nobody has gone there yet.
        const std::int32_t exposure = GetImageDescription()->GetExposure();
        // The wheel must not change a list that doesn't have the keyboard. After the choice of a
        // value it has it, and the same wheel moves it.
        user.TurnWheel(shutter, -1);
        EXPECT_EQ(GetImageDescription()->GetExposure(), exposure);
        user.Select(shutter, "1/8");
        user.TurnWheel(shutter, 1);
        EXPECT_NE(GetImageDescription()->GetExposure(), exposure);
        user.Select(user.Control(Form(), kTypeCombo), "Multi Shot");
        // A copy, because the description itself changes with the steps that follow. Undo has to
        // take back the contrast alone and leave exposure and type as they are here.
        const CImageDescription before = *GetImageDescription();
        user.Choose("Edit > Undo");
        WaitForPicture(user);
        EXPECT_EQ(GetImageCorrection()->GetContrast(), 0);
        EXPECT_EQ(GetImageDescription()->GetExposure(), before.GetExposure());
        EXPECT_EQ(Form().GetDlgItemText(kTypeCombo), "Multi Shot");
        user.Select(user.Control(Form(), kSetupCombo), "Standard Camera");
        EXPECT_EQ(GetImageDescription()->GetExposure(), before.GetExposure());
        EXPECT_EQ(Form().GetDlgItemText(kTypeCombo), "Multi Shot");

        // The user's own ones bring their exposures, and take them along.
        const std::pair<const char*, std::int32_t> own[] = {{"Table", 9}, {"Window", 11}, {"Table", 9}};
        for (const auto& [name, exposure] : {own[0], own[1]}) {
            ASSERT_NE(before.GetExposure(), exposure);
            // The names from the pair are copied into the lambda under the same names, which works
            // with compilers that can't capture such names directly.
            user.Do([name = name, exposure = exposure] {
                CImageDescription description = *GetImageDescription();
                description.SetExposure(exposure);
                std::int32_t id = -1;
                GetApp()->GetSetups()->AddSetup(name, *GetImageCorrection(), description, id);
                // The state tells the form that its list is out of date. Without it the new setup
                // might not be found when it is chosen by name.
                Form().SetState(kStateRefillSetups);
                Form().ReloadSetupList(true);
            });
        }
        std::vector<std::int32_t> exposures{before.GetExposure()};
        for (const auto& [name, exposure] : own) {
            user.Select(user.Control(Form(), kSetupCombo), name);
            WaitForPicture(user);
            exposures.push_back(exposure);
        }
        const auto step = [&](const char* command) {
            user.Choose(command);
            WaitForPicture(user);
            return GetImageDescription()->GetExposure();
        };
        // The noted exposures are the one before, then 9, 11 and 9. Three steps back give the
        // entries 2, 1 and 0, that is 11, 9 and the one before. Three steps forward give 9, 11 and
        // 9.
        for (const std::size_t expected : {2, 1, 0})
            EXPECT_EQ(step("Edit > Undo"), exposures[expected]) << expected;
        for (const std::size_t expected : {1, 2, 3})
            EXPECT_EQ(step("Edit > Redo"), exposures[expected]) << expected;

        // What the user has chosen since stays.
        user.Select(shutter, "1/8");
        const std::int32_t chosen = GetImageDescription()->GetExposure();
        // The exposure was chosen by hand after the last step, so it belongs to no setup. Undo and
        // Redo of a setup must leave it alone.
        for (const char* command : {"Edit > Undo", "Edit > Redo"})
            EXPECT_EQ(step(command), chosen) << command;
        user.Select(user.Control(Form(), kSetupCombo), "Standard Camera");
        WaitForPicture(user);
        EXPECT_EQ(step("Edit > Undo"), chosen);

        // It may be all that a setup changes.
        user.Select(user.Control(Form(), kSetupCombo), "Table");
        WaitForPicture(user);
        user.Select(shutter, "1/8");
        user.Select(user.Control(Form(), kSetupCombo), "Table");
        WaitForPicture(user);
        // The setup is already the chosen one, and the exposure is the only difference. Choosing
        // it again still has to bring the 9 and still has to count as a step that can be undone.
        EXPECT_EQ(GetImageDescription()->GetExposure(), 9);
        EXPECT_EQ(step("Edit > Undo"), chosen);
        EXPECT_EQ(step("Edit > Redo"), 9);
    });
}

TEST_F(CameraJourney, TheBackWorksAfterALookAtTheDeviceListAndAfterItWasUnplugged) {
    Run([&](User& user) {
        // Waits for the back before it presses, as the back may have just been searched for anew.
        // The error code is checked here, so both uses prove that the capture went through.
        const auto capture = [&] {
            user.WaitUntil([] { return Form().IsCameraInUse(); });
            Press(user, kCaptureButton);
            EXPECT_EQ(Form().GetLastCaptureError(), 0);
            return ReadChartInPreview(user, PlaceOnSensor);
        };
        WaitForBack(user);
        user.Choose("Maintenance > Devices");
        CWnd& list = user.WaitForWindow("Devices");
        user.Click(user.Control(list, "Bus reset"));
        user.SavePicture("device_list");
        user.Click(user.Control(list, IDCANCEL));
        const Chart first = capture();
        ExpectScene(first, 35);

        m_back->Unplug();
        // The poll may miss the back before the system tells that it has gone.
        user.WaitUntil([] { return Form().GetCameraStatus() == BackStatus::kNoBack; });
        AnnounceDeviceChange(user);
        EXPECT_TRUE(Form().GetCurrentDevice()->IsVirtual());
        // As at a first start without a back, where it is no help to choose a camera model.
        GetApp()->GetPreferences()->SetCameraType(kBodyNone);
        // No camera model is chosen, and yet the message must be about the missing back. One about
        // the model would send the user to a setting that doesn't help.
        user.ExpectBox("connected and switched on");
        user.WaitUntil([] { return Form().GetDlgItem(kCaptureButton)->IsWindowEnabled(); });
        user.Click(user.Control(Form(), kCaptureButton));
        m_back->Plug();
        AnnounceDeviceChange(user);
        ExpectAlike(capture(), first, 3, "after its return");
        // The press without a back has left no file: one capture before the loss and one after the
        // return.
        EXPECT_EQ(CountCaptures(), 2);
    });
}

TEST_F(CameraJourney, ABackThatIsAwayStaysChosenWhenTheDeviceListIsCancelled) {
    Run([&](User& user) {
        WaitForBack(user);
        Press(user, kCaptureButton);
        const std::string title = Title(user);
        for (const bool returnsMeanwhile : {false, true}) {
            EXPECT_TRUE(user.CanChoose("Window > Live Video"));
            m_back->Unplug();
            user.WaitUntil([] { return !Form().IsCameraInUse(); });
            EXPECT_FALSE(user.CanChoose("Window > Live Video"));
            user.Choose("Maintenance > Devices");
            CWnd& list = user.WaitForWindow("Devices");
            // In the second round the back returns while the list is open. Cancel must then keep
            // the back as the device too, with the picture and the title as they were.
            if (returnsMeanwhile) m_back->Plug();
            user.Click(user.Control(list, IDCANCEL));
            user.WaitUntilIdle();
            EXPECT_TRUE(Form().IsCameraMode() && View().HasImage());
            EXPECT_EQ(Title(user), title);
            // The button is checked in the round without a return only. In the other one the back
            // may or may not be ready again at this moment.
            EXPECT_TRUE(returnsMeanwhile || !Form().GetDlgItem(kCaptureButton)->IsWindowEnabled());
            m_back->Plug();
            user.WaitUntil([] { return Form().IsCameraInUse() && Form().CanCapture(); });
        }
        Press(user, kCaptureButton);
        ExpectScene(ReadChartInPreview(user, PlaceOnSensor), 35);

        // As when the user has refused to choose among new devices.
        user.Do([] { Form().GetDeviceManager()->Select(CDeviceManager::kNoDevice); });
        user.WaitUntil([] { return !Form().GetDlgItem(kCaptureButton)->IsWindowEnabled(); });
        user.ExpectBox("No device found");
        // Called directly, since the button can't be clicked while it is grey. The program still
        // has to answer with a message.
        user.Do([] { Form().OnCapture(); });
    });
}

// As one that is lent for the day.
TEST_F(CameraJourney, AnOldBackThatTakesThePlaceOfAnotherAsksForItsCameraModelToo) {
    Connect([this](SimulatedDevices& devices) {
        m_back = &devices.Attach<CSimulatedOldBack>(BackSetup{.stored = {}});
    });
    Run([&](User& user) {
        PrepareBack(user, true);
        Press(user, kCaptureButton);
        const std::uint32_t serial = m_back->GetSerial();
        // The chosen model is noted together with the serial number. It has to come back with that
        // number, although the other back had none and asked for one.
        const std::int32_t model = GetApp()->GetPreferences()->GetCameraType();
        user.ExpectBox("select a camera model");
        user.Do([&] { m_back->BecomeAnother(4711); });
        user.WaitUntil(
            [&] { return GetApp()->GetMainFrame()->GetStatusBar().GetDevicePaneText().Find("model") > 0; });
        user.WaitUntilIdle();
        user.Do([&] { m_back->BecomeAnother(serial); });
        user.WaitUntil([&] { return GetApp()->GetPreferences()->GetCameraType() == model; });
    });
}

TEST_F(CameraJourney, ALookForOtherBacksLeavesTheColoursOfTheShownPicture) {
    Connect([this](SimulatedDevices& devices) {
        m_back = &devices.Attach<CSimulatedOldBack>(BackSetup{.stored = {}});
        devices.Attach<CSimulatedEditionBack>(BackSetup{.stored = {}});
    });
    Run([&](User& user) {
        PrepareBack(user, true);
        Press(user, kCaptureButton);
        CICMColorManager& colours = *GetApp()->GetColorManager();
        const std::string before = colours.GetDeviceProfile().GetName();
        // The profile must have a name. Two empty names would be equal and the comparison at the
        // end would say nothing.
        ASSERT_NE(before, "");
        m_back->Unplug();
        user.WaitUntil([] { return Form().GetCameraStatus() == BackStatus::kNoBack; });
        // Opening the list makes the program search, and the second back is found by that. The
        // shown picture comes from the first one, and its colours have to stay.
        user.Choose("Maintenance > Devices");
        user.Click(user.Control(user.WaitForWindow("Devices"), IDCANCEL));
        WaitForPicture(user);
        EXPECT_EQ(colours.GetDeviceProfile().GetName(), before);
    });
}

TEST_F(CameraJourney, CaptureIsGreyWhileTheBackIsBusyAndWorksAfterwards) {
    Run([&](User& user) {
        const auto waitForButton = [&](bool enabled) {
            // The wanted state is copied into the condition. It is polled, because the button
            // changes only when the program looks at the back the next time.
            user.WaitUntil([=] { return Form().GetDlgItem(kCaptureButton)->IsWindowEnabled() == enabled; });
        };
        WaitForBack(user);
        m_back->Inject({.kind = Fault::Kind::Busy, .count = Fault::kForever});
        waitForButton(false);
        m_back->ClearFaults();
        waitForButton(true);
        Press(user, kCaptureButton);
        ExpectScene(ReadChartInPreview(user, PlaceOnSensor), 35);
    });
}

TEST_F(CameraJourney, ARefusedCaptureLeavesTheShownPictureAsItIs) {
    Run([&](User& user) {
        WaitForBack(user);
        Press(user, kCaptureButton);
        const std::string title = Title(user);
        Press(user, kMirror);
        const Chart mirrored = ReadChartInPreview(user, PlaceOnSensor);

        user.ExpectBox("camera is busy");
        // Fault, capture and end of the fault are in one block, so the program can't poll the back
        // in between. It still takes the back for ready and learns from the refusal itself that it
        // is busy.
        user.Do([&] {
            // Since the last poll.
            m_back->Inject({.kind = Fault::Kind::Busy, .count = Fault::kForever});
            Form().OnCapture();
            m_back->ClearFaults();
        });
        WaitForPicture(user);
        EXPECT_EQ(Title(user), title);
        EXPECT_EQ(ReadChartInPreview(user, PlaceOnSensor), mirrored);
        // The list of undo steps has survived the refusal as well. The mirror that was made before
        // can still be taken back.
        user.Choose("Edit > Undo");
        EXPECT_FALSE(GetImageDescription()->GetMirror());
    });
}

TEST_F(CameraJourney, TheListProposesABackThatWasSilentAtTheStart) {
    // A first run without trouble, so that the program knows the back when it stays silent at the
    // next start.
    Run([](User& user) { WaitForBack(user); });
    // The earlier step is kept and called first, as it attaches the back and sets m_back. Only
    // then can the fault be ordered. It lasts until it is cleared, so the search at the start gets
    // no answer.
    m_beforeStart = [this, connect = m_beforeStart](User& user) {
        connect(user);
        m_back->Inject({.kind = Fault::Kind::Hang, .after = 1, .count = Fault::kForever});
        user.ExpectBox("not answer");
    };
    Run([&](User& user) {
        EXPECT_TRUE(Form().GetCurrentDevice()->IsVirtual());
        m_back->ClearFaults();
        // Opens the list and confirms it, either as it is proposed or after a click on the last
        // row. The click goes 20 to the right of the row's left edge, to hit the row and not its
        // border.
        const auto confirm = [&user](bool choosesLast) {
            user.WaitUntil([&user] { return user.CanChoose("Maintenance > Devices"); });
            user.Choose("Maintenance > Devices");
            CWnd& dialog = user.WaitForWindow("Devices");
            auto& list = dynamic_cast<CListCtrl&>(user.Control(dialog, 1890));
            CRect last;
            ASSERT_TRUE(list.GetItemRect(list.GetItemCount() - 1, &last));
            if (choosesLast) user.Click(list, {last.left + 20, last.CenterPoint().y});
            user.Click(user.Control(dialog, IDOK));
            WaitForPicture(user);
        };
        // Confirming the proposal takes the real back, now that it answers. After the last row was
        // chosen by hand, the next proposal has to keep that choice, though the back is still
        // there.
        confirm(false);
        EXPECT_FALSE(Form().GetCurrentDevice()->IsVirtual());
        confirm(true);
        confirm(false);
        EXPECT_TRUE(Form().GetCurrentDevice()->IsVirtual()) << "the user's own choice";
    });
}

TEST_F(CameraJourney, ABackThatWasAwayBetweenTwoLooksWorksAgainWithoutASearch) {
    Run([&](User& user) {
        WaitForBack(user);
        // Kept for comparison only. The same address afterwards shows that no new device manager
        // was made, and so no search was run.
        const CDeviceManagerPC* manager = Form().GetDeviceManager();
        m_back->Unplug();
        user.WaitUntil([] { return Form().GetCameraStatus() == BackStatus::kNoBack; });
        // All in one block: the back returns, the system reports a change and the timer fires
        // before the program polls again. It has to see that its back is still the same one.
        user.Do([&] {
            m_back->Plug();
            user.MainWindow().SendMessage(WM_DEVICECHANGE, DBT_DEVNODES_CHANGED);
            user.MainWindow().SendMessage(WM_TIMER, 666);
        });
        EXPECT_EQ(Form().GetDeviceManager(), manager);
        WaitForBack(user);
        Press(user, kCaptureButton);
        ExpectScene(ReadChartInPreview(user, PlaceOnSensor), 35);
    });
}

TEST_F(CameraJourney, EachBackKeepsItsExposureAndBeginsUpright) {
    Connect([this](SimulatedDevices& devices) {
        devices.Attach<CSimulatedOldBack>(BackSetup{.stored = {}});
        AttachBack(devices);
    });
    Run([&](User& user) {
        constexpr UINT isoList = 1302;
        PrepareBack(user, true);
        ChooseDevice(user, "Solvane", kDeviceModel);
        user.Choose("Window > Exposure");
        // More than the other back has.
        user.Select(user.Control(user.WaitForWindow("Exposure"), isoList), "200");
        Press(user, kCaptureButton);
        Press(user, kRotateClockwise);
        ChooseDevice(user, "Skarnvold 6190", kDeviceModel);
        // The other back has its own ISO and starts upright, though the last capture was taken at
        // 200 and turned.
        EXPECT_EQ(GetImageDescription()->GetISO(), 50);
        EXPECT_EQ(GetImageDescription()->GetRotation(), 0);
        user.Do([] {
            GetImageDescription()->SetISO(400);
            GetApp()->UpdateToolWindows();
        });
        // The wanted 400 is cut down to the most that this back can do. The limit takes effect
        // when the tool windows are brought up to date.
        EXPECT_EQ(GetImageDescription()->GetISO(), 100) << "the most that it has";
        // It is fetched with what belongs to its back.
        m_back->PressShutter();
        ChooseDevice(user, "Solvane", kDeviceModel);
        user.WaitUntil([] { return CountCaptures() == 2; });
        WaitForPicture(user);
        EXPECT_EQ(GetImageDescription()->GetISO(), 200);
        const CFileSpec own = Flow().GetCurrentImageSpec();
        CRawImageFile file(own);
        EXPECT_EQ(file.ReadSourceInfo()->GetCaptureInfo()->m_nExposureIndex, 200);

        // Nor does it get the crop of another one's picture that is shown, or its white balance.
        ChooseDevice(user, "Skarnvold 6190", kDeviceModel);
        Press(user, kCaptureButton);
        CropToChart(user, PlaceOnSensor);
        const CFileSpec cropped = Flow().GetCurrentImageSpec();
        ChooseDevice(user, "Solvane", kDeviceModel);
        user.Do([&] { EXPECT_TRUE(Form().ShowImage(cropped)); });
        WaitForPicture(user);
        ASSERT_TRUE(GetImageDescription()->HasCrop());
        // The gains for the next capture lie in the preferences. They are compared with those of
        // the shown picture, which can be different ones.
        const auto getGainsOfNext = [] {
            NeutralGains gains{};
            GetApp()->GetPreferences()->GetNeutralGains(gains[0], gains[1], gains[2]);
            return gains;
        };
        const NeutralGains gains = getGainsOfNext();
        // The first picture comes from the other back, so picking on it changes just that picture.
        // The second comes from the chosen back, and picking on it changes the next capture too.
        // The foreign picture has to be first, since the second pass alters the gains that serve
        // as the reference.
        for (const CFileSpec& picture : {cropped, own}) {
            user.Do([&] { EXPECT_TRUE(Form().ShowImage(picture)); });
            WaitForPicture(user);
            Press(user, kNeutralPicker);
            user.Click(View(), ToView(PlaceOnSensor(GetChartPatch(0).centre)));
            WaitForPicture(user);
            EXPECT_NE(Flow().GetCurrentNeutralGains(), gains);
            EXPECT_EQ(getGainsOfNext() == gains, picture.IsEqual(cropped));
        }
        user.Do([&] { EXPECT_TRUE(Form().ShowImage(cropped)); });
        WaitForPicture(user);
        Press(user, kCaptureButton);
        // The shown picture has a crop, but it belongs to the other back, so this capture must be
        // whole.
        EXPECT_FALSE(GetImageDescription()->HasCrop());
        user.Do([&] { EXPECT_TRUE(Form().ShowImage(cropped)); });
        WaitForPicture(user);
    });
    Run([&](User& user) {
        PrepareBack(user, false);
        Press(user, kCaptureButton);
        EXPECT_FALSE(GetImageDescription()->HasCrop()) << "after a restart";

        // The size of a whole one is for all.
        user.Do([&] { Form().ShowImage(MakeFileSpec(InHome("Pictures") + "\\Scratchpad\\Image 003.qvx")); });
        WaitForPicture(user);
        user.Choose("Edit > Deselect");
        user.Enter(user.Control(Form(), FormItem::kZoom), "43");
        Press(user, kCaptureButton);
        EXPECT_EQ(GetImageDescription()->GetZoom(), 43);
        CropToChart(user, PlaceOnSensor);
        user.Choose("Edit > Deselect");
        ChooseDevice(user, "Skarnvold 6190", kDeviceModel);
        PrepareBack(user, false);
        Press(user, kCaptureButton);
        // A crop has been made and dropped again in between. The 43 typed for whole pictures still
        // has to be there, now with the other back.
        EXPECT_EQ(GetImageDescription()->GetZoom(), 43) << "with the other back";
    });
}

TEST_F(CameraJourney, TheFirstPictureOfANewBackHasItsOwnISO) {
    Run([&](User& user) {
        constexpr UINT isoList = 1302;
        WaitForBack(user);
        user.Choose("Window > Exposure");
        user.Select(user.Control(user.WaitForWindow("Exposure"), isoList), "400");
        m_back->Unplug();
        user.WaitUntil([] { return !Form().IsCameraInUse(); });
        // The back gets a new number and its own ISO while it is away, and takes its shot right
        // after its return. The ISO of 400 chosen for the former one must not reach this picture,
        // neither on the screen nor in the file.
        m_back->BecomeAnother(4711);
        dynamic_cast<CSimulatedBankBack&>(*m_back).SetIso(100);
        m_back->Plug();
        m_back->PressShutter();
        user.WaitUntil([] { return CountCaptures() == 1; });
        WaitForPicture(user);
        CRawImageFile file(Flow().GetCurrentImageSpec());
        EXPECT_EQ(file.ReadSourceInfo()->GetCaptureInfo()->m_nExposureIndex, 100);
        EXPECT_EQ(GetImageDescription()->GetISO(), 100);
    });
}

// Whose ISO its display has, it tells the program when it starts again.
TEST_F(CameraJourney, AnOlderPictureGivesTheBackNoISO) {
    Run([&](User& user) {
        constexpr UINT isoList = 1302, shutterList = 1232, apertureList = 1233;
        WaitForBack(user);
        Press(user, kCaptureButton);
        user.Choose("Window > Exposure");
        CWnd& window = user.WaitForWindow("Exposure");
        // The capture was made before this choice and keeps its older ISO. The pick that follows
        // works on that same picture, and the back must still get the 400 when it starts again.
        user.Select(user.Control(window, isoList), "400");
        Press(user, kNeutralPicker);
        user.Click(View(), ToView(PlaceOnSensor(GetChartPatch(0).centre)));
        WaitForPicture(user);
        user.Select(user.Control(window, shutterList), "1/125");
        m_back->Unplug();
        user.WaitUntil([] { return !Form().IsCameraInUse(); });
        m_back->Plug();
        const auto hasRead = [] { return !Flow().GetCamera()->GetProtocol()->HasUnreadSettings(); };
        // The back in use isn't enough here. The settings have to be read as well, as the ISO
        // might otherwise still be the one from before.
        user.WaitUntil([&] { return Form().IsCameraInUse() && Form().CanCapture() && hasRead(); });
        EXPECT_EQ(GetImageDescription()->GetISO(), 400);
        // Right after its start somebody turns its dial.
        dynamic_cast<CSimulatedBankBack&>(*m_back).SetIso(200);
        user.WaitUntil([] { return GetImageDescription()->GetISO() == 200; });
        user.WaitUntilIdle();
        EXPECT_EQ(window.GetDlgItemText(isoList), "200");

        // A setup may bring the aperture of another body.
        user.Do([] {
            GetImageDescription()->SetAperture(0);
            GetApp()->UpdateToolWindows();
        });
        EXPECT_EQ(window.GetDlgItemText(apertureList), "2.8");
        // The body counts apertures in tenths: 28 is the 2.8 that the list shows. The window and
        // the body have to agree, although the setup asked for something that this body doesn't
        // have.
        EXPECT_NEAR(m_back->GetBody().aperture, 28, 1) << "as the next picture is taken";
    });
}

TEST_F(CameraJourney, WhatIsChosenWithoutTheBackIsItsNextExposure) {
    Run([&](User& user) {
        auto& back = dynamic_cast<CSimulatedBankBack&>(*m_back);
        WaitForBack(user);
        const auto unplug = [&] {
            m_back->Unplug();
            user.WaitUntil([] { return !Form().IsCameraInUse(); });
        };
        const auto plug = [&] {
            m_back->Plug();
            // Waits until the settings of the returned back have been read, and then until nothing
            // is left to do. A value that is compared earlier could be the old one.
            const auto hasRead = [] { return !Flow().GetCamera()->GetProtocol()->HasUnreadSettings(); };
            user.WaitUntil([&] { return Form().IsCameraInUse() && Form().CanCapture() && hasRead(); });
            user.WaitUntilIdle();
        };
        unplug();
        // As a setup does it.
        user.Do([] {
            GetImageDescription()->SetExposure(9);
            GetImageDescription()->SetAperture(10);
            GetImageDescription()->SetISO(200);
            GetApp()->UpdateToolWindows();
        });
        plug();
        EXPECT_EQ(GetImageDescription()->GetExposure(), 9);
        EXPECT_EQ(GetImageDescription()->GetAperture(), 10);
        EXPECT_EQ(GetImageDescription()->GetISO(), 200);
        // The exposure step 9 corresponds to 1/125 of a second, which is 8000 microseconds. The
        // body gives it in those, so the check leaves 500 for rounding.
        EXPECT_NEAR(m_back->GetBody().shutterMicroseconds, 8000, 500);
        user.WaitUntil([&] { return back.GetIso() == 200; });
        // The program has to hear that it has arrived.
        user.WaitUntilIdle();

        unplug();
        // The ISO is changed at the back while it is away. This choice is the later one, so the
        // program has to take it and not restore its own 200.
        back.SetIso(100);
        plug();
        EXPECT_EQ(GetImageDescription()->GetISO(), 100) << "chosen at the back";
    });
}

TEST_F(CameraJourney, TheISOChosenBeforeTheBackIsUsedIsTheNextPicturesInALaterSessionToo) {
    // The callback sets the display's ISO at each start, so the back comes with the same value in
    // later sessions until connect is called with another one.
    const auto connect = [this](std::uint32_t isoOfDisplay) {
        Connect([this, isoOfDisplay](SimulatedDevices& devices) {
            devices.Attach<CSimulatedScanner>();
            AttachBack(devices);
            dynamic_cast<CSimulatedBankBack&>(*m_back).SetIso(isoOfDisplay);
        });
    };
    // Returns the ISO of the program and that of the back together. Both have to agree, and a
    // difference shows which side has won.
    const auto useBack = [this](User& user) {
        ChooseDevice(user, "Camera back");
        WaitForBack(user);
        user.WaitUntil([] { return !Flow().GetCamera()->GetProtocol()->HasUnreadSettings(); });
        user.WaitUntilIdle();
        return std::pair(GetImageDescription()->GetISO(),
                         dynamic_cast<CSimulatedBankBack&>(*m_back).GetIso());
    };
    connect(100);
    Run([&](User& user) {
        EXPECT_EQ(useBack(user), std::pair(100.0f, 100u)) << "a new back's own";
        Press(user, kCaptureButton);
        ChooseDevice(user, "Film scanner");
    });
    Run([&](User& user) {
        // This session works with the scanner, and the back is not used. The ISO is chosen on a
        // shown capture, and the program has to keep it for the back.
        ASSERT_FALSE(Form().IsCameraMode());
        ShowFirstCapture(user);
        user.Choose("Window > Exposure");
        user.Select(user.Control(user.WaitForWindow("Exposure"), 1302), "200");
    });
    // The back shows 100 as before, so nobody has changed it there, and the 200 chosen meanwhile
    // wins. In the last session it shows 50, which is new, and then the back's own value wins.
    Run([&](User& user) { EXPECT_EQ(useBack(user), std::pair(200.0f, 200u)); });
    connect(50);
    Run([&](User& user) {
        EXPECT_EQ(useBack(user), std::pair(50.0f, 50u)) << "chosen at the back meanwhile";
    });
}

TEST_F(CameraJourney, ABackThatIsSwitchedOnAfterTheStartIsUsed) {
    Run([&](User& user) { WaitForBack(user); });
    // The back is known from the first run. At this start it is attached but unplugged, so the
    // program finds none and has to take it up later when the system reports the change.
    Connect([this](SimulatedDevices& devices) {
        AttachBack(devices);
        m_back->Unplug();
    });
    Run([&](User& user) {
        EXPECT_FALSE(Form().IsCameraInUse());
        m_back->Plug();
        AnnounceDeviceChange(user);
        WaitForBack(user);
        Press(user, kCaptureButton);
        EXPECT_TRUE(View().HasImage());
    });
}

TEST_F(CameraJourney, TheBodyOfAnOldBackGetsWhatIsShownAlsoWhenItWasAway) {
    Connect([this](SimulatedDevices& devices) {
        m_back = &devices.Attach<CSimulatedOldBack>(BackSetup{.stored = {}});
        // The body starts with values that differ from what the program expects, so a later match
        // must have come from the program.
        m_back->SetShutterAndAperture(16667, 110);
    });
    Run([&](User& user) {
        user.WaitUntil([] { return Form().IsCameraMode(); });
        // The camera model is set in the preferences directly, which stands for the choice in the
        // dialog. It has to be applied before the back can be used.
        user.Do([] {
            constexpr std::int32_t bodyWithControls = 108;
            GetApp()->GetPreferences()->SetCameraType(bodyWithControls);
            Form().ApplyCameraPreferences();
        });
        WaitForBack(user);
        user.Choose("Window > Exposure");
        CWnd& shutter = user.Control(user.WaitForWindow("Exposure"), 1232);
        EXPECT_EQ(GetImageDescription()->GetAperture(), 9);
        // The shown aperture has been sent to the body, which counts in tenths, so 56 means 5.6.
        EXPECT_NEAR(m_back->GetBody().aperture, 56, 2);
        m_back->Unplug();
        user.WaitUntil([] { return !Form().IsCameraInUse(); });
        user.Select(shutter, "1/8");
        m_back->Plug();
        WaitForBack(user);
        // The exposure was chosen while the back was away. An eighth of a second is 125,000
        // microseconds, and the body has to have it once the back has returned.
        EXPECT_NEAR(m_back->GetBody().shutterMicroseconds, 125'000, 10'000);
    });
}

TEST_F(CameraJourney, TheFileOfABackThatExposesByItselfNamesNoExposure) {
    Connect(
        [](SimulatedDevices& devices) { devices.Attach<CSimulatedEditionBack>(BackSetup{.stored = {}}); });
    Run([](User& user) {
        WaitForBack(user);
        Press(user, kCaptureButton);
        CRawImageFile file(Flow().GetCurrentImageSpec());
        const CaptureFacts facts = ReadCaptureFacts(file, 0, false);
        EXPECT_THAT(facts.device.String(), HasSubstr("Marlo Ruk"));
        // The two texts are joined, so one comparison shows that both are empty. The device is
        // checked before, to make sure that the facts were read at all.
        EXPECT_EQ(facts.exposureTime + facts.aperture, "");
    });
}

TEST_F(CameraJourney, TheUserSwitchesBetweenScannerAndBack) {
    Connect([this](SimulatedDevices& devices) {
        devices.Attach<CSimulatedScanner>();
        AttachBack(devices);
    });
    Run([&](User& user) {
        user.Select(user.Control(Form(), kModeCombo), "Grayscale");
        // In this mode the same button starts a scan. The picture and the mode show that the
        // scanner is in use.
        Press(user, kCaptureButton);
        ASSERT_TRUE(View().HasImage() && !Form().IsCameraMode());

        ChooseDevice(user, "Camera back");
        // The scan disappears with the switch, since it belongs to the other device.
        EXPECT_FALSE(View().HasImage());
        WaitForBack(user);
        user.Select(user.Control(Form(), kModeCombo), "RGB");
        user.Click(user.Control(Form(), "Capture"));
        WaitForPicture(user);
        const Chart afterSwitch = ReadChartInPreview(user, PlaceOnSensor);
        ExpectScene(afterSwitch, 35);
        // A save job has a colour manager of its own, which has never seen the scanner's profile.
        CropToChart(user, PlaceOnSensor);
        const double crop = GetImageDescription()->GetCropWidth();
        SaveAs(user, "shot.tif");
        // The file is compared with the preview that was read before the crop. The charts are
        // matched by their place in the scene, so the crop doesn't matter.
        ExpectAlike(ReadChartInFile(Load("shot.tif"), PlaceOnSensor), afterSwitch, 8, "shot.tif");

        ChooseDevice(user, "Film scanner");
        // The scanner gets its Grayscale back, although RGB was chosen for the back meanwhile.
        EXPECT_EQ(GetImageCorrection()->GetMode(), kModeGray);
        user.Click(user.Control(Form(), "Preview"));
        WaitForPicture(user);
        EXPECT_EQ(Form().GetLastCaptureError(), 0);
        user.Control(Form(), "Scan");
        // The camera still looks at the same place.
        ChooseDevice(user, "Camera back");
        WaitForBack(user);
        Press(user, kCaptureButton);
        // A preview scan lies between the two captures. The crop of the camera must come back with
        // it, within 0.01.
        EXPECT_NEAR(GetImageDescription()->GetCropWidth(), crop, 0.01);
    });
    // The last device that was used is the one the next start begins with.
    Run([&](User&) { EXPECT_TRUE(Form().IsCameraMode()); });
}

TEST_F(CameraJourney, ScannerAndBackKeepTheirOwnSetupAndCorrections) {
    const auto connectBoth = [this](SimulatedDevices& devices) {
        // The scanner has a negative in it, so a wrong film type would show at once. The captures
        // count as positives, and that tells the two apart.
        devices.Attach<CSimulatedScanner>(ScannerSetup{.film = Film::Negative});
        AttachBack(devices);
    };
    const auto showCapture = [](User& user) {
        ShowFirstCapture(user);
        EXPECT_EQ(GetImageCorrection()->GetFilmType(), kFilmPositive);
    };
    constexpr int setupContrast = -20;
    // The return value of the indicator is true while the setup is unchanged. With the setup's own
    // contrast of -20 it has to be true, and with 20 it has to be false. The text tells at which
    // step a check has failed.
    const auto expectFilmSettings = [](const char* when, int contrast) {
        EXPECT_EQ(Form().GetDlgItemText(kSetupCombo), "Standard Color Negative") << when;
        EXPECT_EQ(GetImageCorrection()->GetFilmType(), kFilmColorNegative) << when;
        EXPECT_EQ(GetImageCorrection()->GetContrast(), contrast) << when;
        EXPECT_EQ(Form().UpdateSetupChangedIndicator(), contrast == setupContrast) << when;
    };
    Connect(connectBoth);
    Run([&](User& user) {
        user.Select(user.Control(Form(), kSetupCombo), "Standard Color Negative");
        ChooseDevice(user, "Camera back");
        WaitForBack(user);
        user.Do([] { GetImageCorrection()->SetContrast(-5); });
        Press(user, kCaptureButton);
        ChooseDevice(user, "Film scanner");
        expectFilmSettings("back from the camera", setupContrast);
        showCapture(user);
        Press(user, kCaptureButton);
        expectFilmSettings("after a look at a capture", setupContrast);
        // The contrast for film is changed, and then a capture is shown again before the end. The
        // value has to be stored for the scanner although a capture is on the screen at the exit.
        user.Do([] { GetImageCorrection()->SetContrast(20); });
        showCapture(user);
    });
    // A start without any device lies in between. It must not overwrite what was stored for the
    // two.
    Connect([](SimulatedDevices&) {});
    Run([](User&) {});
    Connect(connectBoth);
    Run([&](User& user) {
        // Which device is chosen after such a start isn't part of this test, so the switch is made
        // only if it is needed.
        if (Form().IsCameraMode()) ChooseDevice(user, "Film scanner");
        expectFilmSettings("after two starts", 20);
        ChooseDevice(user, "Camera back");
        EXPECT_EQ(Form().GetDlgItemText(kSetupCombo), "Standard Camera");
        EXPECT_EQ(GetImageCorrection()->GetContrast(), -5);

        // The next capture takes the settings of one that is shown, but not its fixed profiles.
        user.Do([] { GetImageCorrection()->SetContrast(0); });
        WaitForBack(user);
        showCapture(user);
        // A shown file carries the profile that it was made with, under its own name. The next
        // capture has to go back to the key that stands for the device's profile, while the other
        // settings are taken over.
        EXPECT_NE(GetImageCorrection()->GetInputProfile().GetName(), kDeviceProfileKey);
        Press(user, kCaptureButton);
        EXPECT_EQ(GetImageCorrection()->GetContrast(), -5);
        EXPECT_EQ(GetImageCorrection()->GetInputProfile().GetName(), kDeviceProfileKey);
    });
}

TEST_F(CameraJourney, TheNextCaptureHasTheInputProfileOfAnOldOneThatIsShown) {
    Run([](User& user) {
        WaitForBack(user);
        const auto getInput = [] { return GetImageCorrection()->GetInputProfile().GetName(); };
        std::vector<CFileSpec> captures;
        // Two captures are made, one with a chosen profile and one with the device's own. They are
        // kept in this order, so index 0 is the one with the chosen profile.
        for (const char* name : {"sRGB Profile.icc", kDeviceProfileKey}) {
            Press(user, kCaptureButton);
            captures.push_back(Flow().GetCurrentImageSpec());
            user.Do([name] {
                CFileSpec profile;
                profile.SetName(name);
                GetImageCorrection()->SetInputProfile(profile);
            });
        }
        // One that nobody has chosen it for leaves the back's as it is.
        for (const int shown : {1, 0, 1}) {
            const std::string own = getInput();
            user.Do([&] { Form().ShowImage(captures[shown]); });
            WaitForPicture(user);
            Press(user, kCaptureButton);
            EXPECT_EQ(getInput(), shown == 0 ? "sRGB Profile.icc" : own);
        }
    });
}

TEST_F(CameraJourney, AnInputProfileThatWasChosenForOneBackIsNotForTheNextOne) {
    Run([&](User& user) {
        WaitForBack(user);
        const auto getInput = [] { return GetImageCorrection()->GetInputProfile().GetName(); };
        const auto getDrawn = [] {
            return GetApp()->GetColorManager()->GetProfileSetting(kProfileInput).GetName();
        };
        // The change is waited for in two steps, since the program has to see the old back go
        // before the new one counts as being in use.
        const auto becomeAnother = [&](std::uint32_t serial) {
            user.Do([&] { m_back->BecomeAnother(serial); });
            user.WaitUntil([] { return !Form().IsCameraInUse(); });
            WaitForBack(user);
        };
        const std::uint32_t serial = m_back->GetSerial();
        Press(user, kCaptureButton);
        user.Do([] {
            CFileSpec profile;
            profile.SetName("sRGB Profile.icc");
            GetImageCorrection()->SetInputProfile(profile);
        });
        becomeAnother(4711);
        // The shown picture is still the first one's.
        EXPECT_EQ(getInput(), "sRGB Profile.icc");
        const CFileSpec first = Flow().GetCurrentImageSpec();
        Press(user, kCaptureButton);
        EXPECT_EQ(getInput(), kDeviceProfileKey);
        EXPECT_EQ(getDrawn(), kDeviceProfileKey);
        // The file is read to see that the profile was stored with the picture when it was left.
        EXPECT_EQ(CRawImageFile(first).GetCurrentSetting()->GetCorrection()->GetInputProfile().GetName(),
                  "sRGB Profile.icc");
        becomeAnother(serial);
        Press(user, kCaptureButton);
        // The first back has its number again, and the choice made for it is back, both in the
        // correction and in what the screen uses.
        EXPECT_EQ(getInput(), "sRGB Profile.icc");
        EXPECT_EQ(getDrawn(), "sRGB Profile.icc");
    });
}

TEST_F(CameraJourney, ANewDefaultProfileIsTheShownPicturesAndTheNextOnes) {
    Run([](User& user) {
        WaitForBack(user);
        // Sets the preference and then applies it, as the program does it when the preferences are
        // closed. Without the second step the shown picture would keep its old default.
        const auto setDefault = [&](const char* name) {
            user.Do([name] {
                CFileSpec profile;
                profile.SetName(name);
                GetApp()->GetPreferences()->SetDefaultOutProfile(kProfileRGB, profile);
                Form().ApplyDefaultProfiles();
            });
        };
        Press(user, kCaptureButton);
        Press(user, kCaptureButton);
        const CFileSpec shown = Flow().GetCurrentImageSpec();
        setDefault("sRGB Profile.icc");
        // The step leaves the second capture, so its new profile is written to the file. The first
        // one, which is shown now, was not on the screen and keeps its old one.
        Press(user, kPreviousImage);
        const auto getProfile = [](const CImageCorrection& correction) {
            return correction.GetRGBProfile().GetName();
        };
        CRawImageFile stored(shown);
        EXPECT_EQ(getProfile(*stored.GetCurrentSetting()->GetCorrection()), "sRGB Profile.icc");
        EXPECT_NE(getProfile(*GetImageCorrection()), "sRGB Profile.icc");
        Press(user, kCaptureButton);
        // The new capture holds the key of the default and not the name of the profile, so it
        // follows the preference also when that changes later.
        EXPECT_EQ(getProfile(*GetImageCorrection()), kDefaultRGBKey);

        // No profile at all would be the user's choice.
        setDefault("Removed.icc");
        Press(user, kCaptureButton);
        CRawImageFile withoutProfile(Flow().GetCurrentImageSpec());
        // The profile file doesn't exist. The capture still keeps the key, since an empty name
        // would stand for a choice of no profile.
        EXPECT_EQ(getProfile(*withoutProfile.GetCurrentSetting()->GetCorrection()), kDefaultRGBKey);
    });
}

TEST_F(CameraJourney, ACaptureWithTheLookOfAnOpenedFileKeepsItsOutputColours) {
    Run([&](User& user) {
        WaitForBack(user);
        Press(user, kCaptureButton);
        CRawImageFile capture(Flow().GetCurrentImageSpec());
        const CImageCorrection& own = *capture.GetCurrentSetting()->GetCorrection();
        // Both switches have to be on in the capture's own setting. If they were off, the checks
        // on the new setting couldn't tell where its values come from.
        ASSERT_TRUE(own.GetConvert() && own.GetEmbedProfile());
        OpenSlide(user);
        user.Do([] { GetImageCorrection()->SetContrast(17); });
        // The setting is made for the capture while the slide is shown. The contrast of 17 comes
        // from the slide, whereas conversion, embedding and the RGB profile have to stay those of
        // the capture.
        const std::unique_ptr<CImageSetting> given = Flow().MakeSettingFor(capture, nullptr);
        const CImageCorrection& look = *given->GetCorrection();
        EXPECT_EQ(look.GetContrast(), 17);
        EXPECT_TRUE(look.GetConvert() && look.GetEmbedProfile());
        EXPECT_EQ(look.GetRGBProfile().GetName(), own.GetRGBProfile().GetName());
        // The slide still has its changed contrast when the run ends, and the program asks about
        // it then.
        user.ExpectBox("lost unless you save", IDYES);
    });
}

TEST_F(CameraJourney, AFileGetsTheProfileOfItsDeviceAndLeavesThoseOfOthersAlone) {
    Connect([this](SimulatedDevices& devices) {
        devices.Attach<CSimulatedScanner>();
        AttachBack(devices);
    });
    Run([&](User& user) {
        // Drops the current image first, so that the file is processed anew even if it was the one
        // shown. It returns the name of the device profile that the colour manager uses
        // afterwards.
        const auto open = [&](const CFileSpec& file) {
            user.Do([&] {
                Flow().ClearCurrentImage();
                EXPECT_TRUE(Flow().PreprocessFile(file, -1, true));
            });
            WaitForPicture(user);
            return GetApp()->GetColorManager()->GetDeviceProfileName();
        };
        const auto getRegistered = [] {
            return GetFirstDeviceProfile(GetCurrentDeviceSystemName()).String();
        };
        ChooseDevice(user, "Camera back");
        WaitForBack(user);
        Press(user, kCaptureButton);
        const CFileSpec capture = Flow().GetCurrentImageSpec();
        // Registers a profile for the back that is in use. The capture then opens with it, and the
        // registration is read back for comparison.
        user.Do([] { EXPECT_TRUE(GetApp()->AssociateDeviceProfile("sRGB Profile")); });
        EXPECT_THAT(open(capture), HasSubstr("sRGB"));
        EXPECT_THAT(getRegistered(), HasSubstr("sRGB"));

        ChooseDevice(user, "Film scanner");
        const std::string ofScanner = getRegistered();
        EXPECT_THAT(open(capture), HasSubstr("Solvane Default"));
        // A capture was opened while the scanner is the device. The scanner's registration must be
        // the same as before, or scans would get the camera's colours.
        EXPECT_EQ(getRegistered(), ofScanner);
        user.Click(user.Control(Form(), "Preview"));
        WaitForPicture(user);
        // The preview scan must use the scanner's own profile again, after the capture had put
        // another one into the colour manager.
        EXPECT_EQ(GetApp()->GetColorManager()->GetDeviceProfileName(), ofScanner);
    });
}

}  // namespace
