// The batch scan window, the task window and the custom frames.
#include <gmock/gmock.h>

#include <gtest/gtest-spi.h>

#include <csignal>
#include <filesystem>
#include <fstream>
#include <numeric>
#include <regex>
#include <sstream>

#include "Win/Cross/Source/colour/icm_color_manager.h"
#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Source/batch/batch_entry.h"
#include "Win/Source/batch/batch_items.h"
#include "Win/Source/batch/vol_check.h"
#include "Win/Source/browser/new_file_names.h"
#include "Win/Source/preview/controls/form_items.h"
#include "Win/Source/shell/busy.h"
#include "Win/Source/shell/tool_windows/tool_windows.h"
#include "engine/foundation/streams/stream_memory.h"
#include "engine/imagemodel/frames/frame_manager.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/pipeline/image/image_buffer.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "platform/base/volume.h"
#include "platform/colour/profile_files.h"
#include "platform/window/controls/combo_box.h"
#include "simulators/back/edition_back.h"
#include "tests/journeys/setups/setups_fixture.h"
#include "tests/support/full_disk.h"

namespace {

using testing::Contains;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

// Adds to the setups fixture what a user does in the batch window: put frames on the list, scan
// them, read the state texts. Answers to boxes and file dialogs are registered before the step
// that brings them up, so the order of the calls in a test matters. Paths go through InHome for
// the program and through HostInHome for the standard library, and both name the same file.
class BatchJourney : public SetupsJourney {
protected:
    // In a custom frame.
    static FrameId PreviewPlate(User& user) {
        // Automatic framing goes off before the plate is made and selected, so the preview is
        // taken with the frame the test wants. The returned id is what tests need to move or
        // delete the plate later.
        Preferences().SetAutoFrame(false);
        // Passing kNoFrame makes a new frame, while passing an existing id changes that frame in
        // place and returns the same id. The plate begins at 1 and is 5.2 wide, so it reaches to
        // 6.2.
        const FrameId plate =
            GetFrameManager().SetCustomFrame(kFrameTransmission, kNoFrame, 1, 5.2f, 5.8f, "Plate");
        user.Do([&] { Form().SelectFrame(plate); });
        Press(user, kCaptureButton);
        return plate;
    }
    // Counted from zero. Tests also read column 0 for the file names and column 2 for the setup
    // names.
    static constexpr int kStatusColumn = 4;

    // The menu command is chosen just while the window is hidden, so the other helpers can call
    // this before each push without knowing whether it is open.
    static CWnd& OpenBatch(User& user) {
        if (!GetApp()->GetToolWindows().IsVisible(ToolWindowId::BatchScan)) user.Choose("Batch Scan");
        return user.WaitForWindow("Batch Scan");
    }

    // The file dialog comes up while the button is being pushed, so its answer has to be
    // registered first. The name may lead into a subfolder, which must exist by then. The frame
    // takes the settings that are current at this moment.
    void Add(User& user, const std::string& name) const {
        user.ExpectFileDialog({InHome(name)});
        Push(user, OpenBatch(user), "Add...");
    }

    // Waits until the run has brought its picture. Tests that step in during a run push the button
    // themselves and wait later, as this returns too late for them.
    static void Scan(User& user) {
        Push(user, OpenBatch(user), "Scan");
        WaitForPicture(user);
    }

    // Gives one text for each row, from the top of the list down. Frames stand there in the order
    // in which they were added, so tests can compare the whole list at once.
    static std::vector<std::string> States(User& user) {
        return Column(user, OpenBatch(user), kStatusColumn);
    }

    // Writes exactly five bytes, without a line end. IsOlderFile and the sum in the volume test
    // depend on that length.
    void WriteOlderFile(const std::string& name) const { std::ofstream(HostInHome(name)) << "older"; }
    bool IsOlderFile(const std::string& name) const {
        // The size alone tells the old file from a scan, which is far larger than five bytes. A
        // missing file makes file_size throw, so a deleted file fails the test as well.
        return std::filesystem::file_size(HostInHome(name)) == 5;
    }

    // Searches the whole home folder for the preset by its file name, so it needn't know where
    // presets are kept. The old text is a regular expression and is replaced wherever it occurs.
    // Renaming "ScannerModel" to "Unknown", for example, leaves a preset in which the program no
    // longer finds a scanner's model.
    void RewritePreset(const std::string& name, const std::string& oldText, const std::string& text) const {
        for (const auto& entry : std::filesystem::recursive_directory_iterator(HostInHome(""))) {
            if (entry.path().filename() != name + ".xml") continue;
            std::ostringstream contents;
            // The whole file is read into memory and closed at the end of this statement. That has
            // to come first, as opening the same path for writing below empties it.
            contents << std::ifstream(entry.path()).rdbuf();
            const std::regex old(oldText);
            std::ofstream(entry.path()) << std::regex_replace(contents.str(), old, text);
        }
    }

    // A file that can't be loaded fails the test under its name, but the test goes on with
    // whatever pixels the image has.
    ImagePixels Read(const std::string& name) const {
        CRasterImage image;
        EXPECT_TRUE(image.Load(InHome(name))) << name;
        return image.GetPixels();
    }

    // Compares the profile embedded in a picture byte for byte with the one in the colour folder.
    static bool HasProfile(const ImagePixels& file, const char* name) {
        const CString path = GetColorDirectory() + "\\" + name;
        std::ifstream profile(HostPath(path), std::ios::binary);
        const std::vector<std::uint8_t> bytes(std::istreambuf_iterator<char>(profile), {});
        // A profile file that can't be opened gives no bytes. Without the first condition, it
        // would count as equal to a picture that has no profile embedded.
        return !bytes.empty() && file.profile == bytes;
    }
};

// Three frames are added under two setups, and the folder of the second one vanishes before the
// run. The others must be scanned with their own settings, and the second must be able to follow
// in a later run.
TEST_F(BatchJourney, EachFrameKeepsItsSetupAndOneThatFailsIsPassedOver) {
    std::filesystem::create_directory(HostInHome("gone"));
    Run([&](User& user) {
        // Remembered before the sheet changes anything, as it is the name the first two rows must
        // still show at the end.
        const std::string standard = Form().GetCurrentSetupName().String();
        Add(user, "first.tif");
        Add(user, "gone/second.tif");

        // The third frame gets another profile and half the output resolution, saved as a setup of
        // its own. The first two frames are on the list already, so nothing of this may reach
        // them.
        CWnd& sheet = OpenSheet(user, "Setup", "Color Management");
        user.Select(user.Control(sheet, 1061), "sRGB Profile.icc");
        TurnTo(user, sheet, "Output");
        user.Enter(user.Control(sheet, 1031), "150");
        TurnTo(user, sheet, "Setups");
        Push(user, sheet, "Save As...");
        Answer(user, "Name", "Web");
        Close(user, sheet, IDOK);
        Add(user, "third.tif");
        // Chosen after the last frame was added, so it belongs to no frame. It is the user's
        // current setting, which the run has to put back when it ends.
        user.Select(user.Control(Form(), kResolutionCombo), "400");

        // The folder goes after its frame was added, so the path was good at first and fails
        // during the run. The third frame shows that the run goes on.
        std::filesystem::remove(HostInHome("gone"));
        // The file dialog is answered without a path, so the second frame keeps its folder and is
        // reported in its state.
        user.ExpectFileDialog({});
        Scan(user);
        user.SavePicture("batch");
        EXPECT_THAT(States(user), ElementsAre("Done", "The folder does not exist", "Done"));
        EXPECT_THAT(Column(user, OpenBatch(user), 2), ElementsAre(standard, standard, "Web"));
        const ImagePixels first = Read("first.tif"), third = Read("third.tif");
        EXPECT_TRUE(HasProfile(first, "AdobeRGB1998.icc"));
        EXPECT_TRUE(HasProfile(third, "sRGB Profile.icc"));
        // Dividing by 2.54 turns centimetres into inches, and 300 is the resolution. A width of 6
        // cm gives 6 / 2.54 * 300, or about 709 pixels. Two pixels are allowed for rounding.
        EXPECT_NEAR(first.width, GetDeviceScanner()->GetMaxWidth() / 2.54 * 300, 2);
        // The output resolution of 150 instead of 300 halves the width. The 400 chosen afterwards
        // would show here if it had slipped into the frame.
        EXPECT_NEAR(third.width, first.width / 2.0, 1);
        // During the run the frames' own settings took the place of these, so both values prove
        // that the user's choice was restored.
        EXPECT_EQ(GetImageDescription()->GetResolution(), 400);
        EXPECT_EQ(GetImageData()->GetName(), "Web");

        // The second run takes only what is left, so it asks about no file.
        std::filesystem::create_directory(HostInHome("gone"));
        Scan(user);
        EXPECT_EQ(Read("gone/second.tif").width, first.width);

        // Showing a row brings back the settings it was added with. The main window goes from Web
        // and 400 to the first setup and 300.
        ClickRow(user, OpenBatch(user), "first.tif");
        Push(user, OpenBatch(user), "Show");
        WaitForPicture(user);
        EXPECT_TRUE(View().HasImage());
        EXPECT_EQ(Form().GetCurrentSetupName().String(), standard);
        EXPECT_EQ(GetImageDescription()->GetResolution(), 300);
    });
}

// A new preview is made before each film is added, so the two frames come from different previews
// at the same place. Scanning both in one run would give two pictures of the film that is in now.
TEST_F(BatchJourney, AsksBeforeTwoFilmsThatLayAtOnePlaceAreScanned) {
    Run([&](User& user) {
        for (const char* film : {"first.tif", "second.tif"}) {
            Press(user, kCaptureButton);
            Add(user, film);
        }
        // With No, neither frame is touched and both keep waiting, so the question comes before
        // any scanning. The same run then goes through with Yes.
        user.ExpectBox("added with another preview", IDNO);
        Push(user, OpenBatch(user), "Scan");
        EXPECT_THAT(States(user), ElementsAre("Waiting", "Waiting"));
        user.ExpectBox("added with another preview", IDYES);
        Scan(user);
        EXPECT_THAT(States(user), ElementsAre("Done", "Done"));
        // The next film's pictures would take the place of these.
        Press(user, kCaptureButton);
        // When all frames are done, Scan takes them all again. Another preview was made since, so
        // the question has to come although nothing on the list has changed.
        user.ExpectBox("added with another preview", IDNO);
        Push(user, OpenBatch(user), "Scan");
    });
}

// One frame is scanned in three rounds that differ in what is shown before the run: a stored
// image, a stored image with changes, or the film. Afterwards the film's settings must be current,
// not those of the stored image or the frame.
TEST_F(BatchJourney, AfterARunTheNextFilmHasItsOwnSettings) {
    Run([&](User& user) {
        Preferences().SetQvxDPIResize(12);
        gScanQvxDestination = MakeFileSpec(InHome(""));
        user.Do([] { EXPECT_TRUE(Form().ScanToQvxFiles()); });
        WaitForPicture(user);
        const CFileSpec stored = Flow().GetCurrentImageSpec();
        Press(user, kCaptureButton);
        // The frame is added in grayscale, and each round chooses RGB before it scans. If the
        // frame's settings stayed behind after the run, the mode would give it away.
        user.Select(user.Control(Form(), FormItem::kModeCombo), "Grayscale");
        Add(user, "web.tif");
        // The first value tells whether the stored image is shown, the second whether it is
        // changed as well. Changes without a stored image would be changes to the film's own
        // settings, so that pair is left out.
        for (const auto& [isStoredShown, isCorrected] :
             {std::pair(true, false), {true, true}, {false, false}}) {
            user.Select(user.Control(Form(), kResolutionCombo), "400");
            user.Select(user.Control(Form(), FormItem::kModeCombo), "RGB");
            if (isStoredShown) {
                user.Do([&] { EXPECT_TRUE(Form().ShowImage(stored)); });
                WaitForPicture(user);
            }
            if (isCorrected) {
                // A negative setup on the stored image differs clearly from the positive film type
                // expected below, so a mix-up of the two can't pass.
                user.Select(user.Control(Form(), kSetupCombo), "Standard Color Negative");
                user.Do([] { GetImageCorrection()->SetContrast(19); });
            }
            Preferences().SetPreviewBatch(!isStoredShown);
            Scan(user);
            EXPECT_THAT(States(user), ElementsAre("Done"));
            // Looks once right after the run and once after a new preview. Settings that are right
            // at first could still be replaced when the next film is previewed.
            for (const bool isNextFilm : {false, true}) {
                if (isNextFilm) Press(user, kCaptureButton);
                EXPECT_EQ(GetImageDescription()->GetResolution(), 400) << isStoredShown << isNextFilm;
                EXPECT_EQ(GetImageCorrection()->GetFilmType(), kFilmPositive) << isStoredShown << isNextFilm;
                EXPECT_EQ(GetImageCorrection()->GetMode(), kModeRGB) << isStoredShown << isNextFilm;
            }
            // The same frame is scanned again in the next round, and a file left here would bring
            // up the question about replacing it.
            std::filesystem::remove(HostInHome("web.tif"));
        }
    });
}

// The name ends in .jpg but the scan is written as TIFF, so it goes to slide.tif. The older
// slide.jpg has to stay as it was.
TEST_F(BatchJourney, NoTiffFileGetsTheNameOfAnotherFormat) {
    WriteOlderFile("slide.jpg");
    Run([&](User& user) {
        Add(user, "slide.jpg");
        Scan(user);
        EXPECT_GT(Read("slide.tif").width, 0);
        EXPECT_TRUE(IsOlderFile("slide.jpg"));

        // The frame is done, so another Scan takes it again, and slide.tif exists now. Calling the
        // run off must leave the state at Done and not at Waiting.
        Push(user, OpenBatch(user), "Scan");
        Dismiss(user, "Replace", "Cancel");
        user.WaitUntilIdle();
        EXPECT_THAT(States(user), ElementsAre("Done")) << "a run that is called off changes nothing";
    });
}

TEST_F(BatchJourney, APresetComesBackAndItsFilesAreReplacedOnlyWithLeave) {
    const std::vector<std::string> names = {"a.tif", "b.tif", "c.tif"};
    Run([&](User& user) {
        // A resolution other than the usual 300 shows later that the preset has kept the settings
        // along with the paths.
        user.Select(user.Control(Form(), kResolutionCombo), "400");
        for (const std::string& name : names)
            Add(user, name);
        Push(user, OpenBatch(user), "Save...");
        Answer(user, "Preset", "Roll");
    });
    // The files appear between the two sessions, so each path in the preset is taken when the
    // second session scans.
    for (const std::string& name : names)
        WriteOlderFile(name);
    Run([&](User& user) {
        user.Select(user.Control(OpenBatch(user), 1008), "Roll");
        EXPECT_EQ(Column(user, OpenBatch(user), 0), names);

        // The first file may be replaced, but the question about the second is cancelled. As a.tif
        // must still be the old one, all answers are gathered before anything is written.
        Push(user, OpenBatch(user), "Scan");
        user.SavePicture("replace");
        Dismiss(user, "Replace", "Replace");
        Dismiss(user, "Replace", "Cancel");
        user.WaitUntilIdle();
        EXPECT_TRUE(IsOlderFile("a.tif"));

        // The first frame moves to other.tif, which leaves a.tif alone. "Replace all" then answers
        // for b.tif and c.tif together, so no third question comes. The file dialog is registered
        // before the button that opens it.
        Push(user, OpenBatch(user), "Scan");
        user.ExpectFileDialog({InHome("other.tif")});
        Dismiss(user, "Replace", "New destination...");
        Dismiss(user, "Replace", "Replace all");
        WaitForPicture(user);
        EXPECT_TRUE(IsOlderFile("a.tif"));
        for (const char* name : {"other.tif", "b.tif", "c.tif"})
            EXPECT_NEAR(Read(name).resolution, 400, 0.01) << name;
        // The next film begins anew.
        EXPECT_THAT(States(user), Each("Done"));
        // The state isn't part of a preset. Choosing it again brings the same frames back as
        // waiting, even right after they were scanned.
        user.Select(user.Control(OpenBatch(user), 1008), "Roll");
        EXPECT_THAT(States(user), Each("Waiting"));
    });
}

TEST_F(BatchJourney, FramesThatWaitOutliveASessionThatEndsWithoutAsking) {
    Connect([](SimulatedDevices& devices) {
        for (const char* serial : {"RT1", "RT2"})
            devices.Attach<CSimulatedScanner>(ScannerSetup{.serial = serial});
    });
    // Leaves one finished frame and one waiting frame on the list, then switches to the other
    // scanner and ends the process. The next sessions have to find just the waiting one.
    const auto loseDisplay = [this](User& user) {
        Add(user, "done.tif");
        Scan(user);
        user.Select(user.Control(Form(), kResolutionCombo), "400");
        Add(user, "waits.tif");
        // It doesn't tell which ones are done.
        Push(user, OpenBatch(user), "Save...");
        Answer(user, "Preset", "Roll");
        ChooseDevice(user, "RT2", kDeviceName);
        // Ends the process in the middle of its work, so the window never closes in the usual way
        // and can't ask about the list.
        user.Do([] { std::exit(1); });
    };
    // Run reports the exit code as a failure. The macro turns just this failure into the expected
    // result, and the test would fail if it didn't come.
    EXPECT_NONFATAL_FAILURE(Run(loseDisplay), "exit code");
    // Nobody may be there to answer a question.
    Run([](User& user) {
        // A termination signal must close the window without a box, and no answer is registered
        // for one. The main window is gone once the program has dealt with the signal.
        user.Do([] { raise(SIGTERM); });
        user.WaitUntil([] { return AfxGetMainWnd() == nullptr; });
    });
    Run([&](User& user) {
        // The list has come through both endings without the frame that was done. RT2 was chosen
        // last, so the waiting frame names the scanner it belongs to.
        EXPECT_THAT(Column(user, OpenBatch(user), 0), ElementsAre("waits.tif"));
        EXPECT_THAT(States(user), ElementsAre("Waiting for RT1"));
        ChooseDevice(user, "RT1", kDeviceName);
        // The next film may lie in the scanner.
        Add(user, "new.tif");
        // The frame comes from an earlier session, so the film may have been changed since. No
        // leaves the new frame waiting too, and Yes scans both.
        user.ExpectBox("before the program was started", IDNO);
        Push(user, OpenBatch(user), "Scan");
        EXPECT_THAT(States(user), ElementsAre("Waiting", "Waiting"));
        user.ExpectBox("before the program was started", IDYES);
        Scan(user);
        // The resolution chosen two sessions ago was kept with the frame.
        EXPECT_NEAR(Read("waits.tif").resolution, 400, 0.01);
    });
    Run([&](User& user) { EXPECT_THAT(Column(user, OpenBatch(user), 0), IsEmpty()); });
}

TEST_F(BatchJourney, TheListWorksWithoutRoomToKeepIt) {
    Run([&](User& user) {
        OpenBatch(user);
        // The disk is full for as long as this object lives, which is until the end of the
        // session. The window is opened before, so just the list itself meets the lack of room.
        const FullDisk full(1000);
        Add(user, "a.tif");
        EXPECT_THAT(States(user), ElementsAre("Waiting"));
        // Registered last, as this box comes when the session ends with a frame that isn't done.
        // Other tests that leave such frames behind close in the same way.
        user.ExpectBox("discard the list?", IDYES);
    });
}

// No frame may take the file of another one, neither when it is added nor when a finished list is
// scanned again.
TEST_F(BatchJourney, OneFramesScanNeverReplacesAnothersUnasked) {
    WriteOlderFile("same.tif");
    Run([&](User& user) {
        Add(user, "same.tif");
        user.Select(user.Control(Form(), kResolutionCombo), "400");
        // The name differs from same.tif just in its letters' case and still counts as the same
        // file. After the box a second file dialog follows, so the three answers are registered in
        // the order in which they are needed.
        user.ExpectFileDialog({InHome("SAME.tif")});
        user.ExpectBox("Another frame has this file");
        user.ExpectFileDialog({InHome("own.tif")});
        Push(user, OpenBatch(user), "Add...");
        Scan(user);
        EXPECT_THAT(States(user), Each("Done"));
        // Each file has the resolution of its own frame, so neither scan went to the other's
        // place.
        EXPECT_NEAR(Read("same.tif").resolution, 300, 0.01);
        EXPECT_NEAR(Read("own.tif").resolution, 400, 0.01);

        // The other one is done and doesn't need its file any more, until both are scanned again.
        ClickRow(user, OpenBatch(user), "own.tif");
        user.ExpectFileDialog({InHome("same.tif")});
        Push(user, OpenBatch(user), "File...");
        Scan(user);
        EXPECT_THAT(States(user), Each("Done"));
        // Both frames are done and now share one path. The run takes both again, the first writes
        // same.tif, and the second is refused.
        Push(user, OpenBatch(user), "Scan");
        Dismiss(user, "Replace", "Replace all");
        WaitForPicture(user);
        EXPECT_THAT(States(user), ElementsAre("Done", "Another frame has this file"));
        // 300 is the first frame's resolution. With 400, the second would have replaced it.
        EXPECT_NEAR(Read("same.tif").resolution, 300, 0.01);
        user.ExpectBox("discard the list?", IDYES);
    });
}

TEST_F(BatchJourney, AnErrorOfTheScannerCostsOneFrameAndIsToldAtTheEnd) {
    Run([&](User& user) {
        for (const char* name : {"first.tif", "second.tif", "third.tif"})
            Add(user, name);
        // The delay lets the run get under way, so the error meets the first frame. One box is
        // registered for the whole run, while the state keeps the text with the frame.
        m_scanner->Inject({.kind = Fault::Kind::SenseError, .after = 20});
        user.ExpectBox("scanner reported");
        Scan(user);
        const std::vector<std::string> states = States(user);
        EXPECT_THAT(states.front(), HasSubstr("scanner reported"));
        // Copies the rows after the first. The parentheses matter, as braces would make a vector
        // of the two iterators.
        EXPECT_THAT(std::vector(states.begin() + 1, states.end()), ElementsAre("Done", "Done"));
        user.ExpectBox("discard the list?", IDYES);
    });
}

// In one moment: nothing but its next answer tells of it.
TEST_F(BatchJourney, TellsWhichFrameGaveNothingToFocusOn) {
    // A blank film has no detail to focus on, so the scan succeeds but has to fall back on the
    // default focus. The state tells of it, though the frame is done.
    Insert({.film = Film::Blank});
    Run([&](User& user) {
        Press(user, kCaptureButton);
        user.Do([] {
            GetImageDescription()->SetAutoFocus(true);
            // Away from the edges of the holder.
            GetImageDescription()->SetCrop(1.5f, 1.5f, 3.5f, 3.5f);
        });
        Add(user, "blank.tif");
        Scan(user);
        EXPECT_THAT(States(user), ElementsAre("Done, with the default focus"));
    });
}

// Switches the scanner off and on at many points before the lines come. It forgets what it was
// told, so a picture made afterwards would be of something else and must not count as done.
TEST_F(BatchJourney, AScannerThatIsSwitchedOffAndOnBeforeTheLinesDeliversNoFrame) {
    Run([&](User& user) {
        Add(user, "frame.tif");
        std::size_t before = 0;
        // Counts the answers given while no lines are being delivered. This first run has no
        // disturbance and measures how many come before the scan.
        m_scanner->SetAnswerFilter([&](auto&&...) { before += m_scanner->IsScanning() ? 0 : 1; });
        Push(user, OpenBatch(user), "Scan");
        user.WaitUntil([&] { return m_scanner->IsScanning(); });
        // Copied at once, as the filter goes on counting until it is replaced.
        const std::size_t count = before;
        WaitForPicture(user);
        std::filesystem::remove(HostInHome("frame.tif"));
        // By a third it has been told what to scan.
        for (std::size_t last = count / 3; last < count; last += 10) {
            // Each filter has its own counter, which starts at zero and needs mutable to grow.
            // With 30, the first 29 answers pass and the next one switches the scanner off and on,
            // once in this run.
            m_scanner->SetAnswerFilter([&, passed = std::size_t{0}](auto&&...) mutable {
                if (++passed != last) return;
                m_scanner->Unplug();
                m_scanner->Plug();
            });
            user.ExpectBox("");
            Scan(user);
            // Taken away before the next round, so that no leftover filter counts or switches
            // there.
            m_scanner->SetAnswerFilter({});
            EXPECT_NE(States(user).front(), "Done") << last << " of " << count;
        }
        user.ExpectBox("discard the list?", IDYES);
    });
}

// The preview is made with the right table. While a wrong one is stored, saving meets a box. Once
// the right one is back, the same preview must do again without a new one.
TEST_F(BatchJourney, AFrameIsKnownAgainAfterTheMotorPositionsWerePutRight) {
    Run([&](User& user) {
        Press(user, kCaptureButton);
        const COpticsTable right = GetDeviceScanner()->GetOpticsTable();
        COpticsTable wrong = right;
        // Just the focus is changed, to a tenth of its value, and the rest of each row is kept.
        // The right table stays as a copy for the way back.
        for (std::int32_t key = 0; key < kFormatKeyCount; ++key) {
            const OpticsRow row = right.GetRow(key);
            wrong.SetRow(key, {row.focus / 10, row.zoom, row.value});
        }
        // Sets the table and stores it in the scanner in one step, so nothing of the program runs
        // between the two.
        const auto store = [&](const COpticsTable& optics) {
            user.Do([&] {
                GetDeviceScanner()->SetOpticsTable(optics);
                EXPECT_TRUE(GetDeviceScanner()->StoreCalibration());
            });
        };
        store(wrong);
        user.ExpectBox("");
        SaveAs(user, "wrong.tif");
        store(right);
        // No preview was made since the wrong table was stored. The file can exist only if the
        // frame was recognised again.
        SaveAs(user, "sharp.tif");
        EXPECT_TRUE(FileOrFolderExists(InHome("sharp.tif")));
    });
}

TEST_F(BatchJourney, AFileThatComesDuringTheRunIsNotReplaced) {
    Run([&](User& user) {
        for (const char* name : {"first.tif", "second.tif"})
            Add(user, name);
        CWnd& window = OpenBatch(user);
        Push(user, window, "Scan");
        // Once the first frame has left Waiting, the questions about existing files are over.
        // Files that appear from here on can't have been asked about.
        user.WaitUntil([&] { return States(user).front() != "Waiting"; });
        WriteOlderFile("first.tif");
        WriteOlderFile("second.tif");
        // It comes back to tell what is missing.
        user.Do([&] { window.SendMessage(WM_CLOSE); });
        // Closing just hides the window while the run goes on. It comes back by itself, as there
        // are failures to tell.
        EXPECT_FALSE(window.IsWindowVisible());
        user.WaitUntil([&] { return window.IsWindowVisible(); });
        WaitForPicture(user);
        // The first frame was under way when its file appeared, so it fails at writing. The second
        // is refused before its turn, which gives the other text.
        EXPECT_THAT(States(user),
                    ElementsAre("The file cannot be written", "Another file has this name by now"));
        EXPECT_TRUE(IsOlderFile("first.tif") && IsOlderFile("second.tif"));
        user.ExpectBox("discard the list?", IDYES);
    });
}

TEST_F(BatchJourney, NothingIsScannedWithoutRoomForAll) {
    Run([&](User& user) {
        Add(user, "small.tif");
        // Hundreds of terabytes.
        GetImageDescription()->SetResolution(20000);
        GetImageDescription()->SetCrop(0, 0, 1000, 1000);
        Add(user, "huge.tif");
        // The room is checked for the list as a whole before the run begins. That's why the small
        // frame, which would fit, stays waiting too.
        user.ExpectBox("Not enough disk space");
        Scan(user);
        EXPECT_THAT(States(user), ElementsAre("Waiting", "Waiting"));
        // Neither Clear nor the end of the program drops them unasked.
        user.ExpectBox("discard the list?", IDNO);
        Push(user, OpenBatch(user), "Clear");
        EXPECT_THAT(States(user), ElementsAre("Waiting", "Waiting"));
        // The exit is declined first, so the program and the list both live on. The second answer
        // is for the real end of the session.
        user.ExpectBox("discard the list?", IDNO);
        user.Choose("File > Exit");
        user.ExpectBox("discard the list?", IDYES);
    });
}

TEST_F(BatchJourney, AFullDiskOnlyConcernsTheFramesThatGoThere) {
    std::filesystem::create_directory(HostInHome("card"));
    Run([&](User& user) {
        // Makes the folder a volume of its own, so its room is counted apart from that of the home
        // folder.
        const SimulatedVolume card(InHome("card"), DRIVE_REMOVABLE);
        // A copy of the usual settings, taken before the huge ones replace them. TakeOver puts
        // them back for the next frame.
        const CImageDescription usual = *GetImageDescription();
        GetImageDescription()->SetResolution(20000);
        GetImageDescription()->SetCrop(0, 0, 1000, 1000);
        Add(user, "huge.tif");
        GetImageDescription()->TakeOver(usual);
        Add(user, "card/large.tif");
        GetImageDescription()->SetResolution(50);
        Add(user, "card/small.tif");
        Add(user, "small.tif");
        // Comes after the frames were added, so the lack of room is met in the run. Both
        // low-resolution scans fit, the usual one on the card doesn't, and the huge one is refused
        // with a text of its own.
        const FullDisk full(100'000);
        Scan(user);
        EXPECT_THAT(States(user), ElementsAre("Not enough disk space on selected drive!",
                                              "The file cannot be written", "Done", "Done"));
        // A scan that breaks off for lack of room must not leave a part of itself behind.
        EXPECT_FALSE(FileOrFolderExists(InHome("card/large.tif")));
        user.ExpectBox("discard the list?", IDYES);
    });
}

// A symbolic link plays the mounted disk. Replacing it by a plain folder at the same path is what
// an unmounted disk looks like: the folder exists, but it isn't the one the frame was meant for.
TEST_F(BatchJourney, NoScanGoesIntoTheEmptyFolderUnderADiskThatIsGone) {
    // The process number keeps tests that run side by side out of each other's folder. It lies
    // outside the home folder, so the test removes it itself.
    const std::filesystem::path disk = "/dev/shm/lumivista-" + std::to_string(getpid());
    std::filesystem::create_directory(disk);
    const std::string folder = HostInHome("disk");
    std::filesystem::create_directory_symlink(disk, folder);
    Run([&](User& user) {
        Add(user, "disk/first.tif");
        Add(user, "other.tif");
        // This removes the link and not the folder it points to, so the disk can be mounted again
        // later.
        std::filesystem::remove(folder);
        std::filesystem::create_directory(folder);
        user.ExpectFileDialog({});
        Scan(user);
        EXPECT_THAT(States(user), ElementsAre("The folder does not exist", "Done"));
        // The path can be written to, so an ordinary error wouldn't stop the scan. It is the check
        // on the folder that has to keep it empty.
        EXPECT_TRUE(std::filesystem::is_empty(folder));
        // It is mounted again.
        std::filesystem::remove(folder);
        std::filesystem::create_directory_symlink(disk, folder);
        Scan(user);
        EXPECT_THAT(States(user), ElementsAre("Done", "Done"));
        // It goes again while the frame's preview is made.
        Add(user, "disk/last.tif");
        // With a preview for each frame, the first scanning seen is that of the preview. The disk
        // goes after the run's first check but before the final scan, so the folder has to be
        // looked at again.
        Preferences().SetPreviewBatch(true);
        Push(user, OpenBatch(user), "Scan");
        user.WaitUntil([&] { return m_scanner->IsScanning(); });
        std::filesystem::remove(folder);
        std::filesystem::create_directory(folder);
        WaitForPicture(user);
        EXPECT_EQ(States(user).back(), "The folder does not exist");
        user.ExpectBox("discard the list?", IDYES);
    });
    std::filesystem::remove_all(disk);
}

TEST_F(BatchJourney, StopEndsTheRunAndLeavesNoFile) {
    Run([&](User& user) {
        // The high resolution makes the scan long enough for Stop to be pushed while lines are
        // still coming.
        user.Select(user.Control(Form(), kResolutionCombo), "1500");
        Add(user, "a.tif");
        Add(user, "b.tif");
        // Just the position changes. The flags keep the size and the order of the windows, so the
        // zeros for width and height have no effect.
        OpenBatch(user).SetWindowPos(nullptr, 0, 0, 0, 0, SWP_NOSIZE | SWP_NOZORDER);
        Push(user, OpenBatch(user), "Scan");
        user.WaitUntil([&] { return m_scanner->IsScanning(); });
        Push(user, OpenBatch(user), "Stop");
        WaitForPicture(user);
        // The frame under way is marked as stopped, and the next one hasn't been begun, so it
        // still waits. Neither may leave a file, not even a part of one.
        EXPECT_THAT(States(user), ElementsAre("Stopped", "Waiting"));
        EXPECT_FALSE(FileOrFolderExists(InHome("a.tif")) || FileOrFolderExists(InHome("b.tif")));
        user.ExpectBox("discard the list?", IDYES);
    });
}

// The computer may be shut down then.
TEST_F(BatchJourney, WhatIsStoredDuringTheRunIsWhatTheUserHasChosen) {
    Run([&](User& user) {
        user.Select(user.Control(Form(), kResolutionCombo), "1500");
        // The frame is added with 41, and the user then goes on to 23. During the run 41 is
        // current, but what is stored must be 23.
        user.Do([] { GetImageCorrection()->SetContrast(41); });
        Add(user, "a.tif");
        user.Do([] { GetImageCorrection()->SetContrast(23); });
        Push(user, OpenBatch(user), "Scan");
        user.WaitUntil([&] { return m_scanner->IsScanning(); });
        EXPECT_EQ(GetImageCorrection()->GetContrast(), 41);
        // Writes the preferences to memory in the middle of the run and reads them into a fresh
        // object. The stream has to go back to its start in between, or there would be nothing to
        // read.
        CStreamMemory stream;
        Preferences().Write(stream);
        stream.Seek(0);
        CPreferences stored;
        stored.Read(stream);
        EXPECT_EQ(stored.GetImageCorrection()->GetContrast(), 23);
        WaitForPicture(user);
        // The run has put the user's own value back in the live settings as well.
        EXPECT_EQ(GetImageCorrection()->GetContrast(), 23);
    });
}

TEST_F(BatchJourney, AFrameIsOnlyScannedByTheScannerThatItWasAddedWith) {
    constexpr const char* waiting = "Waiting";
    // Set while the devices are attached, so the test can exchange the scanner later. The device
    // itself stays with the simulator.
    CSimulatedScanner* first = nullptr;
    Connect([&first](SimulatedDevices& devices) {
        first = &devices.Attach<CSimulatedScanner>(ScannerSetup{.film = Film::Negative, .serial = "RT1"});
        devices.Attach<CSimulatedScanner>(ScannerSetup{.profile = ScannerProfile::BirchIII});
        devices.Attach<CSimulatedScanner>(ScannerSetup{.serial = "RT2"});
    });
    Run([&](User& user) {
        ChooseDevice(user, "RT1", kDeviceName);
        Add(user, "t50.tif");
        ChooseDevice(user, "Rolvenfax Birch III", kDeviceModel);
        Add(user, "birch.tif");
        Scan(user);
        user.SavePicture("batch_of_two_scanners");
        // Another model is named by its model. Between two scanners of one model, as further down,
        // the serial name is what tells them apart.
        EXPECT_THAT(States(user), ElementsAre("Waiting for Rolvenfax T50", "Done"));
        // The one frame left can't be scanned here, so the run tells the reason in a box. Before,
        // it had another frame to do and the state was enough.
        user.ExpectBox("another scanner, Rolvenfax T50.");
        Scan(user);
        ClickRow(user, OpenBatch(user), "t50.tif");
        user.ExpectBox("another scanner, Rolvenfax T50.");
        Push(user, OpenBatch(user), "Show");
        EXPECT_FALSE(FileOrFolderExists(InHome("t50.tif")));

        // Another one of the same model has other film in it.
        ChooseDevice(user, "RT2", kDeviceName);
        EXPECT_THAT(States(user), ElementsAre("Waiting for RT1", "Done"));
        ChooseDevice(user, "RT1", kDeviceName);
        // The connection stays the same but another device answers on it. The state can't show
        // this beforehand, so the run has to look at the serial name itself.
        first->BecomeAnother("RT3");
        user.ExpectBox("another scanner, RT1.");
        Scan(user);
        EXPECT_FALSE(FileOrFolderExists(InHome("t50.tif")));
        first->BecomeAnother("RT1");
        Scan(user);
        EXPECT_THAT(States(user), ElementsAre("Done", "Done"));

        // But it can use the same presets.
        Push(user, OpenBatch(user), "Save...");
        Answer(user, "Preset", "Both");
        ChooseDevice(user, "RT2", kDeviceName);
        Push(user, OpenBatch(user), "Clear");
        user.Select(user.Control(OpenBatch(user), 1008), "Both");
        // A preset ties a frame to a model and not to one device. The first frame may be scanned
        // by RT2, the second still waits for the other model.
        EXPECT_THAT(States(user), ElementsAre(waiting, "Waiting for Rolvenfax Birch III"));
        ClickRow(user, OpenBatch(user), "birch.tif");
        // Updating takes the frame over to the scanner that is chosen now, so it no longer waits
        // for the other one.
        Push(user, OpenBatch(user), "Update");
        EXPECT_THAT(States(user), ElementsAre(waiting, waiting));

        // Those of older versions don't name a scanner.
        RewritePreset("Both", "ScannerModel", "Unknown");
        ChooseDevice(user, "Rolvenfax Birch III", kDeviceModel);
        user.ExpectBox("discard the list?", IDYES);
        Push(user, OpenBatch(user), "Clear");
        user.Select(user.Control(OpenBatch(user), 1008), "Both");
        // Without a model in the preset, both frames go to whichever scanner is chosen.
        EXPECT_THAT(States(user), ElementsAre(waiting, waiting));
    });
}

// Every second slide lies mirrored.
TEST_F(BatchJourney, ThePlaceOfTheNextFrameDoesNotChangeWhichSlideIsScanned) {
    Insert({.holder = Holder::SlideFeeder});
    Run([&](User& user) {
        Press(user, kCaptureButton);
        user.Select(user.Control(Form(), kResolutionCombo), "72");
        SaveAs(user, "before.tif");
        // Typed after the preview, so it is meant for the next slide. The one on show must still
        // be scanned, and the typed place must stay as it is.
        user.Enter(user.Control(OpenBatch(user), BatchItem::kPosition), "2");
        SaveAs(user, "after.tif");
        EXPECT_EQ(GetImageDescription()->GetFeederPosition(), 2);
        const ImagePixels before = Read("before.tif"), after = Read("after.tif");
        // The sum below reads the second picture to the length of the first, so the sizes must
        // agree before it starts.
        ASSERT_EQ(before.samples.size(), after.samples.size());
        // Adds up how far each pair of samples is apart. The sum starts as 0.0 and so is kept as a
        // double, as an int could overflow with this many samples.
        const double difference =
            std::transform_reduce(before.samples.begin(), before.samples.end(), after.samples.begin(), 0.0,
                                  std::plus(), [](int a, int b) { return std::abs(a - b); });
        // On average the samples may differ by less than 3, which leaves room for noise between
        // two scans. A total of 600,000 over 300,000 samples makes 2 and passes. Another slide,
        // which lies mirrored, wouldn't.
        EXPECT_LT(difference / static_cast<double>(before.samples.size()), 3);
    });
}

TEST_F(BatchJourney, AFrameBelongsToTheScannerOfItsPreview) {
    CSimulatedScanner* scanner = nullptr;
    Connect([&scanner](SimulatedDevices& devices) {
        scanner = &devices.Attach<CSimulatedScanner>(ScannerSetup{.serial = "RT1"});
    });
    Run([&](User& user) {
        // The scanner is exchanged before the preview without the program being told. The frame
        // must belong to RT2, which made the preview, and not to the one that was connected at
        // first.
        scanner->BecomeAnother("RT2");
        Press(user, kCaptureButton);
        Add(user, "second.tif");
        scanner->BecomeAnother("RT1");
        // What is still shown belongs to the former one, too.
        user.ExpectBox("Another scanner is connected");
        SaveAs(user, "first.tif");
        // Saving is refused, and the picture goes as well, as it shows the film of a scanner that
        // is no longer there.
        EXPECT_FALSE(FileOrFolderExists(InHome("first.tif")) || View().HasImage());
        user.ExpectBox("another scanner, RT2.");
        Scan(user);
        EXPECT_FALSE(FileOrFolderExists(InHome("second.tif")));
        // Also after a run has looked who is there.
        Press(user, kCaptureButton);
        // The preview on show is from RT1, while the run finds RT2 and scans its frame. Having met
        // RT2 in the run mustn't make the old preview count as one of RT2's.
        scanner->BecomeAnother("RT2");
        Scan(user);
        EXPECT_THAT(States(user), ElementsAre("Done"));
        user.ExpectBox("Another scanner is connected");
        SaveAs(user, "first.tif");
        EXPECT_FALSE(FileOrFolderExists(InHome("first.tif")));
    });
}

TEST_F(BatchJourney, AFrameWithoutAPreviewIsForTheFilmThatIsInTheScanner) {
    Connect([](SimulatedDevices& devices) {
        devices.Attach<CSimulatedScanner>(ScannerSetup{.serial = "RT1"});
        devices.Attach<CSimulatedScanner>(ScannerSetup{.holder = Holder::Strip24x36x4, .serial = "RT2"});
    });
    Run([&](User& user) {
        ChooseDevice(user, "RT2", kDeviceName);
        // This preview is of the strip in RT2. The frame is added on RT1, which has made none, so
        // it must not be tied to the strip holder and has to be scanned.
        Press(user, kCaptureButton);
        ChooseDevice(user, "RT1", kDeviceName);
        Add(user, "unseen.tif");
        Scan(user);
        EXPECT_THAT(States(user), ElementsAre("Done"));
    });
}

// The system tells of no exchange on a SCSI cable.
TEST_F(BatchJourney, AScannerOfAnotherModelGetsItsOwnProfile) {
    CSimulatedScanner* scanner = nullptr;
    Connect([&scanner](SimulatedDevices& devices) { scanner = &devices.Attach<CSimulatedScanner>(); });
    Run([&](User& user) {
        Press(user, kCaptureButton);
        EXPECT_EQ(GetApp()->GetColorManager()->GetDeviceProfileName(), "Rolvenfax T50.icm");
        // Nor is one that was chosen for the former scanner right for this one.
        const auto choose = [&](const char* name) {
            user.Do([name] {
                CFileSpec chosen;
                chosen.SetName(name);
                GetImageCorrection()->SetInputProfile(chosen);
            });
        };
        // This profile is chosen for the first scanner. After the exchange and a new preview, the
        // other model must start with its device profile instead.
        choose("sRGB Profile.icc");
        scanner->BecomeAnother("RB3", ScannerProfile::BirchIII);
        Press(user, kCaptureButton);
        EXPECT_EQ(GetApp()->GetColorManager()->GetDeviceProfileName(), "Rolvenfax Birch.icm");
        EXPECT_EQ(GetImageCorrection()->GetInputProfile().GetName(), kDeviceProfileKey);
        // Each has its own, whatever setup is chosen on the other one.
        choose("Rolvenfax Cedar.icm");
        scanner->BecomeAnother("RT5", ScannerProfile::T50);
        Press(user, kCaptureButton);
        user.Select(user.Control(Form(), kSetupCombo), "Standard Positive");
        scanner->BecomeAnother("RB3", ScannerProfile::BirchIII);
        Press(user, kCaptureButton);
        EXPECT_EQ(GetImageCorrection()->GetInputProfile().GetName(), "Rolvenfax Cedar.icm");
    });
}

TEST_F(BatchJourney, AFrameIsOnlyScannedOutOfItsHolder) {
    CSimulatedScanner* scanner = nullptr;
    Connect([&scanner](SimulatedDevices& devices) {
        scanner = &devices.Attach<CSimulatedScanner>(ScannerSetup{.holder = Holder::Strip24x36x4});
    });
    Run([&](User& user) {
        Press(user, kCaptureButton);
        Add(user, "strip.tif");
        scanner->Load(Holder::Medium60x60, Film::Slide);
        Press(user, kCaptureButton);
        Add(user, "medium.tif");
        // Shown and changed, each stays in its own.
        for (const bool isStripIn : {true, false}) {
            // The holder that fits the row goes in before it is shown. The update then has to
            // leave the frame tied to that holder.
            scanner->Load(isStripIn ? Holder::Strip24x36x4 : Holder::Medium60x60, Film::Slide);
            ClickRow(user, OpenBatch(user), isStripIn ? "strip.tif" : "medium.tif");
            Push(user, OpenBatch(user), "Show");
            user.WaitUntil([] { return !CBusyLock::IsBusy(); });
            WaitForPicture(user);
            Push(user, OpenBatch(user), "Update");
        }
        // The loop ends with the medium holder loaded, so the strip's frame can't be shown. The
        // run below still scans the medium one.
        user.ExpectBox("The scanner has no such frame");
        ClickRow(user, OpenBatch(user), "strip.tif");
        Push(user, OpenBatch(user), "Show");
        user.WaitUntil([] { return !CBusyLock::IsBusy(); });
        Scan(user);
        EXPECT_THAT(States(user), ElementsAre("The scanner has no such frame", "Done"));
        Preferences().SetAutoFrame(false);
        // None of these holders has the strip's frame. The second frame is done already, so just
        // the first is tried in each round.
        for (const Holder other : {Holder::BatchFeeder, Holder::Large4x5, Holder::None}) {
            scanner->Load(other, Film::Slide);
            Scan(user);
            EXPECT_THAT(States(user), ElementsAre("The scanner has no such frame", "Done"));
        }
        scanner->Load(Holder::Strip24x36x4, Film::Slide);
        Scan(user);
        EXPECT_THAT(States(user), ElementsAre("Done", "Done"));
    });
}

TEST_F(BatchJourney, AFilmThatIsTakenOutSpoilsNoFrameUnnoticed) {
    CSimulatedScanner* scanner = nullptr;
    Connect([&scanner](SimulatedDevices& devices) {
        scanner = &devices.Attach<CSimulatedScanner>(ScannerSetup{.holder = Holder::Strip24x36x4});
    });
    Run([&](User& user) {
        Press(user, kCaptureButton);
        for (const char* name : {"first.tif", "second.tif", "third.tif"})
            Add(user, name);
        Push(user, OpenBatch(user), "Scan");
        user.WaitUntil([&] { return scanner->IsScanning(); });
        // The film goes while lines are being delivered. The first frame has a file, but one that
        // has to be looked at, and the later ones find no frame at all.
        scanner->Load(Holder::None, Film::Slide);
        WaitForPicture(user);
        const char* const missing = "The scanner has no such frame";
        EXPECT_THAT(States(user), ElementsAre(HasSubstr("look at the file"), missing, missing));
        user.ExpectBox("discard the list?", IDYES);
    });
    // The last one, too.
    Run([&](User& user) {
        // With one frame on the list, no later one can run into the empty scanner. The check has
        // to come after the frame's own scan.
        Press(user, kCaptureButton);
        Add(user, "last.tif");
        Push(user, OpenBatch(user), "Scan");
        user.WaitUntil([&] { return scanner->IsScanning(); });
        scanner->Load(Holder::None, Film::Slide);
        WaitForPicture(user);
        EXPECT_THAT(States(user), ElementsAre(HasSubstr("look at the file")));
        user.ExpectBox("discard the list?", IDYES);
    });
}

TEST_F(BatchJourney, AFrameIsShownInItsOwnLight) {
    Run([&](User& user) {
        // Gives the mean of all samples of the preview, with three for each pixel. The sum starts
        // as 0.0, so it is a double and the division keeps its fraction.
        const auto getBrightness = [] {
            const CImageBuffer& preview = *GetImageData()->GetPreviewBuffer();
            const std::ptrdiff_t count = 3 * preview.GetWidth() * preview.GetHeight();
            return std::accumulate(preview.GetData(), preview.GetData() + count, 0.0) / count;
        };
        Press(user, kCaptureButton);
        Add(user, "plain.tif");
        // Set between the two frames, so just the second one gets it. Each row's preview then has
        // to be made with its own light.
        user.Do([] { GetImageDescription()->SetAdaptiveLight(50); });
        Add(user, "bright.tif");
        std::map<std::string, double> brightness;
        for (const char* row : {"plain.tif", "bright.tif"}) {
            ClickRow(user, OpenBatch(user), row);
            Push(user, OpenBatch(user), "Show");
            user.WaitUntil([] { return !CBusyLock::IsBusy(); });
            WaitForPicture(user);
            brightness[row] = getBrightness();
        }
        // A fifth more is required, so noise between two previews can't pass as the effect of the
        // light.
        EXPECT_GT(brightness["bright.tif"], 1.2 * brightness["plain.tif"]);
        user.ExpectBox("discard the list?", IDYES);
        Push(user, OpenBatch(user), "Clear");
    });
}

TEST_F(BatchJourney, AFrameThatWasChosenByHandBelongsToThePreviewedFilm) {
    CSimulatedScanner* scanner = nullptr;
    Connect([&scanner](SimulatedDevices& devices) {
        scanner = &devices.Attach<CSimulatedScanner>(ScannerSetup{.holder = Holder::Strip24x36x4});
    });
    Run([&](User& user) {
        Preferences().SetAutoFrame(false);
        Press(user, kCaptureButton);
        Add(user, "updated.tif");
        // The update below ties the frame to this second preview, so it has to carry over the
        // holder as well.
        Press(user, kCaptureButton);
        ClickRow(user, OpenBatch(user), "updated.tif");
        Push(user, OpenBatch(user), "Update");
        // The holder is exchanged without a new preview. The frame added now still belongs to the
        // strip that was previewed, so both frames are missing in the medium holder.
        scanner->Load(Holder::Medium60x60, Film::Slide);
        Add(user, "late.tif");
        constexpr const char* missing = "The scanner has no such frame";
        Scan(user);
        EXPECT_THAT(States(user), ElementsAre(missing, missing));
        scanner->Load(Holder::Strip24x36x4, Film::Slide);
        Scan(user);
        EXPECT_THAT(States(user), ElementsAre("Done", "Done"));
    });
}

TEST_F(BatchJourney, AFrameIsScannedWhenItsHolderIsReadAtTheSecondTry) {
    CSimulatedScanner* scanner = nullptr;
    Connect([&scanner](SimulatedDevices& devices) {
        scanner = &devices.Attach<CSimulatedScanner>(ScannerSetup{.holder = Holder::Strip24x36x4});
    });
    Run([&](User& user) {
        Press(user, kCaptureButton);
        for (const char* name : {"one.tif", "two.tif"})
            Add(user, name);
        constexpr std::uint8_t read = 0x28;
        // The fault is aimed at the read command alone. It is told once in a box, and the frames
        // must be scanned all the same.
        scanner->Inject({.kind = Fault::Kind::SenseError, .opcode = read});
        user.ExpectBox("reported error");
        Scan(user);
        EXPECT_THAT(States(user), ElementsAre("Done", "Done"));
    });
}

TEST_F(BatchJourney, ACropIsNotScannedElsewhereWhenItsFrameWasMoved) {
    Run([&](User& user) {
        CFrameManager& frames = GetFrameManager();
        const FrameId plate = PreviewPlate(user);
        // Drags a crop over part of the plate, from 0.2 to 0.6 one way and from 0.3 to 0.8 the
        // other. A crop like this depends on where its frame lies.
        user.Drag(View(), ToView({0.2, 0.3}), ToView({0.6, 0.8}));
        WaitForPicture(user);
        Add(user, "detail.tif");
        // Passing the plate's own id moves it from 1 to 1.5 and keeps its number and name. The
        // crop would now cover another part of the film, so the run refuses it.
        EXPECT_EQ(frames.SetCustomFrame(kFrameTransmission, plate, 1.5f, 5.2f, 5.8f, "Plate"), plate);
        Scan(user);
        EXPECT_THAT(States(user), ElementsAre(HasSubstr("The frame has been changed")));
        ClickRow(user, OpenBatch(user), "detail.tif");
        Push(user, OpenBatch(user), "Show");
        user.WaitUntil([] { return !CBusyLock::IsBusy(); });
        WaitForPicture(user);
        // Showing the frame lets the user see where the crop lies now, and the update accepts
        // that. After this the same frame may be scanned.
        Push(user, OpenBatch(user), "Update");
        Scan(user);
        EXPECT_THAT(States(user), ElementsAre("Done"));
    });
}

TEST_F(BatchJourney, ACustomFrameThatHasChangedIsNeverScannedWrongly) {
    Run([&](User& user) {
        CFrameManager& frames = GetFrameManager();
        const FrameId plate = PreviewPlate(user);
        Add(user, "plate.tif");
        Push(user, OpenBatch(user), "Save...");
        Answer(user, "Preset", "Plates");

        constexpr const char* missing = "The scanner has no such frame";
        constexpr const char* changed = "The frame has been changed: show this and update it";
        // The plate was saved at 1 with a width of 5.2. A new name at the same place and size is
        // accepted, and so is the same name moved to 2 at the same size. Another size under the
        // old name counts as changed, and another name at another place as missing.
        const std::tuple<const char*, float, float, const char*> changes[] = {{"Renamed", 1, 5.2f, "Done"},
                                                                              {"Plate", 1, 4.0f, changed},
                                                                              {"Plate", 0.5f, 5.6f, changed},
                                                                              {"Plate", 2, 5.2f, "Done"},
                                                                              {"Film", 2, 5.2f, missing}};
        for (const auto& [name, offset, width, state] : changes) {
            SCOPED_TRACE(name);
            // A frame that is made after the deletion gets the same number again, as the next
            // check confirms. The number alone therefore can't prove that it is the same frame.
            frames.DeleteCustomFrame(plate);
            EXPECT_EQ(frames.SetCustomFrame(kFrameTransmission, kNoFrame, offset, width, 5.8f, name), plate);
            // Loading the preset anew gives a waiting row with the frame as it was saved, so no
            // round depends on the one before.
            Push(user, OpenBatch(user), "Clear");
            user.Select(user.Control(OpenBatch(user), 1008), "Plates");
            Scan(user);
            EXPECT_THAT(States(user), ElementsAre(state));
            // Compares the texts and not the pointers. The file goes so that the next round that
            // scans isn't asked about replacing it.
            if (state == std::string("Done")) DeleteFile(InHome("plate.tif"));
        }
        EXPECT_FALSE(FileOrFolderExists(InHome("plate.tif")));

        // Older presets know only the number.
        RewritePreset("Plates", "FrameName", "Unknown");
        Push(user, OpenBatch(user), "Clear");
        user.Select(user.Control(OpenBatch(user), 1008), "Plates");
        Scan(user);
        // With no name to compare, the number decides. It now belongs to the frame called Film, so
        // the scan goes through.
        EXPECT_THAT(States(user), ElementsAre("Done"));
    });
}

TEST_F(BatchJourney, TheFeederBringsEachFramesSlideForItsPreviewAndScan) {
    Insert({.holder = Holder::SlideFeeder});
    Run([&](User& user) {
        user.Do([] { Form().SelectFrame(kFrameSlide); });
        user.Click(user.Control(OpenBatch(user), "Preview each frame"), {6, 6});
        // The place is typed before each frame is added, so each row remembers its own slide.
        for (const std::string position : {"2", "3"}) {
            user.Enter(user.Control(OpenBatch(user), 1468), position);
            Add(user, position + ".tif");
        }
        // The last place that was typed is the third, but no slide is shown yet.
        for (const char* row : {"3.tif", "2.tif"}) {
            ClickRow(user, OpenBatch(user), row);
            Push(user, OpenBatch(user), "Show");
            user.WaitUntil([] { return !CBusyLock::IsBusy(); });
            WaitForPicture(user);
            // The first character of the row's name is its place, so "3.tif" gives 3. The preview
            // must come from there, wherever the feeder stood before.
            EXPECT_EQ(Flow().GetPlaceOfPreview(), row[0] - '0');
        }
        // 3 is typed last, and then the row for place 2 is updated. If the typed place went into
        // that row, both files would show the same slide and the comparison below would fail.
        user.Enter(user.Control(OpenBatch(user), 1468), "3");
        for (const char* row : {"3.tif", "2.tif"})
            ClickRow(user, OpenBatch(user), row);
        Push(user, OpenBatch(user), "Update");
        Scan(user);
        EXPECT_THAT(States(user), ElementsAre("Done", "Done"));
        EXPECT_TRUE(View().HasImage());

        // The slides in even places lie mirrored.
        const ImagePixels even = Read("2.tif"), odd = Read("3.tif");
        ASSERT_EQ(even.samples.size(), odd.samples.size());
        // Two samples count as different when they are more than 30 apart, which is well above the
        // noise. The sum then counts such pairs, and more than one in fifty must differ.
        const auto differs = [](int a, int b) { return std::abs(a - b) > 30; };
        EXPECT_GT(std::inner_product(even.samples.begin(), even.samples.end(), odd.samples.begin(), 0U,
                                     std::plus(), differs),
                  even.samples.size() / 50);
    });
}

TEST_F(BatchJourney, AFeederWithFewerPlacesBeginsAtItsFirst) {
    CSimulatedScanner* scanner = nullptr;
    Connect([&scanner](SimulatedDevices& devices) {
        scanner = &devices.Attach<CSimulatedScanner>(ScannerSetup{.holder = Holder::BatchFeeder});
    });
    Run([&](User& user) {
        Press(user, kCaptureButton);
        CWnd& position = user.Control(OpenBatch(user), 1468);
        // A place that the first feeder has and the slide feeder hasn't.
        user.Enter(position, "12");
        for (const Holder holder : {Holder::BatchFeeder, Holder::Strip24x36x4, Holder::SlideFeeder}) {
            scanner->Load(holder, Film::Slide);
            Press(user, kCaptureButton);
            EXPECT_TRUE(View().HasImage());
            // The strip holder has no places to choose from, so the field is off there and on with
            // both feeders.
            EXPECT_EQ(position.IsWindowEnabled(), holder != Holder::Strip24x36x4);
        }
        EXPECT_EQ(position.GetWindowText(), "1");

        Add(user, "slide.tif");
        scanner->Load(Holder::BatchFeeder, Film::Slide);
        ClickRow(user, OpenBatch(user), "slide.tif");
        user.ExpectBox("The scanner has no such frame");
        Push(user, OpenBatch(user), "Show");
        user.WaitUntil([] { return !CBusyLock::IsBusy(); });
        // Leaves the list empty, so no question comes at the end of the session.
        Push(user, OpenBatch(user), "Remove");
    });
}

TEST_F(BatchJourney, AVolumesAccountCountsIn64BitsLessTheFilesThatAreReplaced) {
    WriteOlderFile("old.tif");
    std::filesystem::create_directory(HostInHome("card"));
    Run([&](User&) {
        const SimulatedVolume card(InHome("card"), DRIVE_REMOVABLE);
        CImageDescription description;
        // 10.16 cm are 4 inches, which gives 40000 pixels on each side and 1.6 billion in all.
        // Three bytes for each make 4.8 billion, more than 32 bits can count.
        description.SetResolution(10000);
        description.SetCrop(0, 0, 10.16f, 10.16f);
        CBatchEntry entry;
        entry.SetSettings(CImageCorrection(), description);
        ASSERT_GT(entry.GetByteSize(), 1LL << 32);

        CVolCheck account(GetVolumeRoot(InHome("old.tif")));
        EXPECT_TRUE(account.HasRoom());
        // Leave to replace is given beforehand, so old.tif brings up no question.
        bool replaceAll = true;
        for (const char* name : {"old.tif", "new.tif", "card/elsewhere.tif"}) {
            entry.SetPath(InHome(name));
            EXPECT_TRUE(account.AddEntry(replaceAll, entry));
        }
        // Two of the three files go to this volume. Five bytes come off, as that is the length of
        // the older file that is replaced, and the one on the card isn't counted here at all.
        EXPECT_EQ(account.GetNeededBytes(), 2 * entry.GetByteSize() - 5);

        entry.SetPath(InHome("new.tif"));
        // Adds entries until the need is above the free space by a whole entry. Each is over four
        // gigabytes, so a little space freed meanwhile can't change the result.
        while (account.GetNeededBytes() <
               static_cast<std::int64_t>(CApp::GetFreeDiskSpace(account.GetDrive())) + entry.GetByteSize())
            account.AddEntry(replaceAll, entry);
        EXPECT_FALSE(account.HasRoom());
    });
}

TEST_F(BatchJourney, TasksShowTheirResultsAndABatchAfterAStoredImageScansTheFilm) {
    Run([&](User& user) {
        Add(user, "film.tif");
        std::filesystem::create_directory(HostInHome("roll"));
        Preferences().SetQvxDPIResize(12);
        gScanQvxDestination = MakeFileSpec(InHome("roll") + "\\");
        user.Do([] { EXPECT_TRUE(Form().ScanToQvxFiles()); });
        WaitForPicture(user);
        SaveAs(user, "saved.tif");

        CWnd& tasks = user.WaitForWindow("Tasks");
        user.Do([&] { user.MainWindow().SetForegroundWindow(); });
        // Cancel All comes before the next poll could start this one.
        user.Do([&] {
            Flow().QueueSaveTask(Flow().GetCurrentImageSpec(), MakeFileSpec(InHome("dropped.tif")), nullptr,
                                 {});
            tasks.SendMessage(WM_COMMAND, 1004);
        });
        // Whoever goes on by keys does so where the picture was saved.
        EXPECT_EQ(CWnd::GetActiveWindow(), &user.MainWindow());
        user.SavePicture("tasks");
        // The save from before has finished, and the cancelled one stays in the list with its
        // state.
        EXPECT_THAT(Column(user, tasks, 3), ElementsAre("Done", "Cancelled"));
        EXPECT_FALSE(FileOrFolderExists(InHome("dropped.tif")));

        // This one has been handed to its worker, which may be faster than the user.
        user.Do([&] {
            Flow().QueueSaveTask(Flow().GetCurrentImageSpec(), MakeFileSpec(InHome("cut.tif")), nullptr, {});
            Flow().PollTasks();
            // Rows count from zero, so this is the third task. The poll has handed it over just
            // before, so the cancellation can come while it is worked on.
            Table(user, tasks).SetItemState(2, LVIS_SELECTED, LVIS_SELECTED);
            tasks.SendMessage(WM_COMMAND, 1003);
        });
        user.WaitUntil([] { return !Flow().GetTaskManager().HasOpenTasks(); });
        user.WaitUntil([&] {
            return Column(user, tasks, 3).back() == "Cancelled" || Column(user, tasks, 3).back() == "Done";
        });
        // Either end is right, but the file must agree with it. A cancelled task leaves none, and
        // a finished one leaves its result.
        EXPECT_EQ(FileOrFolderExists(InHome("cut.tif")), Column(user, tasks, 3).back() == "Done");
        user.Do([&] {
            const CFileSpec missing = MakeFileSpec(InHome("missing.qvx"));
            // The source doesn't exist, so this task fails after the window was closed. The
            // failure has to bring the window back.
            Flow().QueueSaveTask(missing, MakeFileSpec(InHome("lost.tif")), nullptr, {});
            tasks.SendMessage(WM_CLOSE);
        });
        user.WaitUntil([] { return !Flow().GetTaskManager().HasOpenTasks(); });
        user.WaitUntil([&] { return tasks.IsWindowVisible(); });
        // Whoever saves a whole folder sees at the end what is missing.
        user.Do([&] {
            Flow().QueueSaveTask(MakeFileSpec(InHome("gone.qvx")), MakeFileSpec(InHome("gone.tif")), nullptr,
                                 {});
            for (int number = 0; number < 30; ++number)
                Flow().QueueSaveTask(Flow().GetCurrentImageSpec(),
                                     MakeFileSpec(InHome(std::to_string(number) + ".tif")), nullptr, {});
        });
        // Row 4 is the task for gone.tif, after the four before it. GetItemRect fails while there
        // is no such row, and otherwise the middle of the row has to lie within the visible part.
        const auto isFailureInView = [&] {
            CRect row;
            return Table(user, tasks).GetItemRect(4, &row) &&
                   Table(user, tasks).GetClientRect().PtInRect(row.CenterPoint());
        };
        // With thirty more tasks the list moves on and the failed row leaves the view. It must
        // come back into view by the end, which is why both waits are needed in this order.
        user.WaitUntil([&] { return !isFailureInView(); });
        user.WaitUntil(isFailureInView);
        EXPECT_FALSE(Flow().GetTaskManager().HasOpenTasks());
        // A failure stays until it alone is left.
        Push(user, tasks, "Clear Finished");
        EXPECT_THAT(Column(user, tasks, 0), ElementsAre(HasSubstr("lost"), HasSubstr("gone")));
        Push(user, tasks, "Clear Finished");
        EXPECT_THAT(Column(user, tasks, 0), IsEmpty());
        user.Do([&] { tasks.SendMessage(WM_CLOSE); });

        // The picture keeps its own corrections, whichever frame takes its place.
        const CFileSpec picture = Flow().GetCurrentImageSpec();
        const auto correct = [&](std::int8_t contrast) {
            user.Do([&] { Form().ShowImage(picture); });
            WaitForPicture(user);
            GetImageCorrection()->SetContrast(contrast);
        };
        // Opens the file anew, so it gives what was really stored and not what is still in memory.
        // The value is widened to an int so that a failure prints a number and not a character.
        const auto getContrast = [&] {
            return int{CRawImageFile(picture).GetCurrentSetting()->GetCorrection()->GetContrast()};
        };
        // The change is made in the main window and never saved by hand. Showing the batch frame
        // takes the picture's place, and 21 must be in its file by then. The run is tried in the
        // same way with 22.
        correct(21);
        ClickRow(user, OpenBatch(user), "film.tif");
        Push(user, OpenBatch(user), "Show");
        WaitForPicture(user);
        EXPECT_EQ(getContrast(), 21);
        correct(22);
        Scan(user);
        EXPECT_EQ(getContrast(), 22);
        EXPECT_THAT(States(user), ElementsAre("Done"));
        EXPECT_FALSE(IsTiffSourceActive());
        // The full width shows that the frame was scanned from the film and not taken from the
        // stored picture that was open before.
        EXPECT_NEAR(Read("film.tif").width, GetDeviceScanner()->GetMaxWidth() / 2.54 * 300, 2);
    });
}

TEST_F(BatchJourney, AStoredImageKeepsItsChangesWhenARunHasScannedNothing) {
    CSimulatedScanner* scanner = nullptr;
    Connect([&](SimulatedDevices& devices) { scanner = &devices.Attach<CSimulatedScanner>(ScannerSetup{}); });
    Run([&](User& user) {
        Preferences().SetQvxDPIResize(12);
        gScanQvxDestination = MakeFileSpec(InHome(""));
        // Each entry pairs the expected state with what gets in the way of the run. Unplugging
        // comes last, as nothing plugs the scanner in again, while the exchanged holder is put
        // right at the start of the next round.
        const std::pair<const char*, std::function<void()>> obstacles[] = {
            {"The scanner has no such frame", [&] { scanner->Load(Holder::BatchFeeder, Film::Slide); }},
            {"No scanner found", [&] { scanner->Unplug(); }}};
        for (const auto& [state, interfere] : obstacles) {
            SCOPED_TRACE(state);
            scanner->Load(Holder::Medium60x60, Film::Slide);
            Press(user, kCaptureButton);
            Add(user, "film.tif");
            user.Do([] { EXPECT_TRUE(Form().ScanToQvxFiles()); });
            WaitForPicture(user);
            const CFileSpec picture = Flow().GetCurrentImageSpec();
            interfere();
            Scan(user);
            EXPECT_THAT(States(user), ElementsAre(HasSubstr(state)));
            // Removed so that the next round again has one row to compare.
            ClickRow(user, OpenBatch(user), "film.tif");
            Push(user, OpenBatch(user), "Remove");
            // Changed after the run that scanned nothing. The value can reach the file just if the
            // picture is still the current one and its changes are still stored on leaving it.
            GetImageCorrection()->SetContrast(31);
            user.Do([] { Flow().LeaveCurrentImage(); });
            EXPECT_EQ(CRawImageFile(picture).GetCurrentSetting()->GetCorrection()->GetContrast(), 31);
        }
    });
}

// Whatever takes its place.
TEST_F(BatchJourney, AStoredImageWhoseChangesCannotBeStoredMayStay) {
    Connect([](SimulatedDevices& devices) {
        devices.Attach<CSimulatedScanner>(ScannerSetup{});
        devices.Attach<CSimulatedEditionBack>(BackSetup{.stored = {}});
    });
    Run([&](User& user) {
        Add(user, "film.tif");
        Press(user, kCaptureButton);
        SaveAs(user, "finished.tif");
        Preferences().SetQvxDPIResize(12);
        gScanQvxDestination = MakeFileSpec(InHome(""));
        user.Do([] { EXPECT_TRUE(Form().ScanToQvxFiles()); });
        WaitForPicture(user);
        const CFileSpec picture = Flow().GetCurrentImageSpec();
        GetImageCorrection()->SetContrast(31);
        // The changes can't be written to the file now, so every way of leaving the picture has to
        // ask first.
        SetFileReadOnly(picture.GetFullPath(), true);

        // Each way tries to put something else in the picture's place. The name is for the trace,
        // so a failure tells which one it was.
        const std::pair<const char*, std::function<void()>> ways[] = {
            {"another device",
             [&] {
                 ChooseDevice(user, "Camera back");
                 Dismiss(user, "Devices", "Cancel");
             }},
            {"another frame",
             [&] {
                 // The user's No has to undo the choice in the list as well, so the shown frame is
                 // compared before and after.
                 const CString frame = Form().GetDlgItemText(kTypeCombo);
                 user.Select(user.Control(Form(), kTypeCombo), "24x65");
                 EXPECT_EQ(Form().GetDlgItemText(kTypeCombo), frame);
             }},
            {"a frame of the batch",
             [&] {
                 ClickRow(user, OpenBatch(user), "film.tif");
                 Push(user, OpenBatch(user), "Show");
             }},
            {"the batch", [&] { Scan(user); }},
            {"archived film",
             [&] {
                 user.Choose("Scan Qvx");
                 Push(user, user.WaitForWindow("Scan Qvx"), "Scan");
             }},
            {"a finished file",
             [&] { user.Do([&] { Form().OpenTiff(MakeFileSpec(InHome("finished.tif"))); }); }},
        };
        for (const auto& [name, choose] : ways) {
            SCOPED_TRACE(name);
            // Registered before the way is tried. No must leave the picture open with its change
            // still in memory, whichever way it was.
            user.ExpectBox("Do you want to discard them?", IDNO);
            choose();
            WaitForPicture(user);
            EXPECT_TRUE(Flow().IsCurrentImage(picture));
            EXPECT_EQ(GetImageCorrection()->GetContrast(), 31);
        }
        // Two of the ways went through the batch, and neither may have scanned its frame.
        EXPECT_THAT(States(user), ElementsAre("Waiting"));

        // Nobody has chosen this.
        user.ExpectBox("Do you want to try again?", IDNO);
        // The device mode is applied without a choice of the user's, so the question is whether to
        // try storing again. With No the change is lost, and the file must not contain 31.
        user.Do([] { Form().ApplyDeviceMode(); });
        WaitForPicture(user);
        SetFileReadOnly(picture.GetFullPath(), false);
        EXPECT_NE(CRawImageFile(picture).GetCurrentSetting()->GetCorrection()->GetContrast(), 31);
        user.ExpectBox("have not been scanned yet", IDYES);
    });
}

TEST_F(BatchJourney, AsksOnceAboutTheChangesOfAnOpenedTiffFile) {
    Run([&](User& user) {
        Add(user, "film.tif");
        Press(user, kCaptureButton);
        SaveAs(user, "finished.tif");
        user.Do([&] { Form().OpenTiff(MakeFileSpec(InHome("finished.tif"))); });
        WaitForPicture(user);
        Press(user, kRotateClockwise);
        // Turning the opened picture leaves a change that isn't saved. One answer is registered
        // for the whole run, so the run must not ask for each step that would drop the picture.
        user.ExpectBox("lost unless you save", IDYES);
        Scan(user);
        EXPECT_THAT(States(user), ElementsAre("Done"));
    });
}

// Works on the window for custom frames and checks the result in two places: in the frame manager,
// and in the list of the main window where users choose a frame.
class FramesJourney : public SetupsJourney {
protected:
    static CWnd& OpenFrames(User& user) {
        user.Select(user.Control(Form(), kTypeCombo), "Customize...");
        return user.WaitForWindow("Custom Frames");
    }

    // Gives null for a name that doesn't exist, so tests assert the result before they read from
    // it.
    static const FrameFormat* Find(const char* name) {
        return GetFrameManager().FindFrame(GetFrameManager().FindFrameByName(name));
    }

    // The whole name must match, so Strip isn't taken for Strip 3. The search begins at the top of
    // the list. A hidden frame still exists for Find but isn't offered here.
    static bool IsOffered(const char* name) {
        return dynamic_cast<CComboBox&>(*Form().GetDlgItem(kTypeCombo)).FindStringExact(-1, name) != CB_ERR;
    }
};

TEST_F(FramesJourney, AFrameIsMadeSizedSplitRenamedHiddenAndDeleted) {
    Run([&](User& user) {
        CWnd& window = OpenFrames(user);
        Push(user, window, "New...");
        // The first name is refused with this box, and the dialog stays open for the second
        // answer.
        user.ExpectBox("must not contain");
        Answer(user, "New custom", "a/b");
        Answer(user, "New custom", "Strip");
        // The numbers are typed with a decimal comma. The strip begins at 1.5 and is 9 long.
        user.Enter(user.Control(window, 1002), "1,5");
        user.Enter(user.Control(window, 1004), "9");
        Push(user, window, "Apply");
        Push(user, window, "Split...");
        // Three parts of 9 are 3 each, so they begin at 1.5, 4.5 and 7.5.
        user.Enter(user.Control(user.WaitForWindow("Split"), 1736), "3");
        Dismiss(user, "Split", "OK");
        ClickRow(user, window, "Strip");
        // Moving the whole strip from 1.5 to 2.5 has to move its parts along by 1. The Return key
        // must do here what Apply did before.
        user.Enter(user.Control(window, 1002), "2,5");
        user.Press(VK_RETURN);

        ClickRow(user, window, "Strip 2");
        Push(user, window, "Rename...");
        // The name is taken by the first part, though its letters differ in case.
        user.ExpectBox("already");
        Answer(user, "Rename", "strip 1");
        Answer(user, "Rename", "Middle");
        // Clicks near the left edge of the row, which hides the frame and doesn't just select it.
        ClickRow(user, window, "Strip 3", 10);
        user.WaitUntilIdle();
        user.SavePicture("frames");
        ClickRow(user, window, "Strip");
        // Typed but not applied. Closing the window has to take the value over, as the next
        // session expects it.
        user.Enter(user.Control(window, 1003), "4,7");
        user.Do([&] { window.PostMessage(WM_CLOSE); });
    });
    Run([&](User& user) {
        EXPECT_TRUE(IsOffered("Strip") && IsOffered("Middle"));
        EXPECT_FALSE(IsOffered("Strip 3"));
        ASSERT_TRUE(Find("Middle"));
        // The second part begins one part of 3 after the moved strip, and 2.5 + 3 is 5.5. It has
        // kept this place under its new name.
        EXPECT_FLOAT_EQ(Find("Middle")->offset, 5.5f);
        EXPECT_FLOAT_EQ(GetFrameManager().GetMaxResolution(Find("Strip")->id, -1), 4.7f);
        EXPECT_EQ(GetFrameManager().ResolveFrameId(Find("Strip")->id, 2), Find("Middle")->id);

        Preferences().SetAutoFrame(false);
        user.Select(user.Control(Form(), kTypeCombo), "Middle");
        Press(user, kCaptureButton);
        SaveAs(user, "middle.tif");
        // The part is 3 cm long, and at 300 dots per inch that is 3 / 2.54 * 300, or about 354
        // pixels.
        EXPECT_NEAR(Load("middle.tif").height, 3 / 2.54 * 300, 2);

        CWnd& window = OpenFrames(user);
        user.ExpectBox("Middle", IDYES);
        Push(user, window, "Delete");
        EXPECT_THAT(Column(user, window, 0), Not(Contains("Middle")));
        // The frame was on show when it was deleted, so its picture has to go too.
        EXPECT_FALSE(IsOffered("Middle") || View().HasImage());
        // Two of the three parts are left, and the hidden one is among them.
        EXPECT_EQ(GetFrameManager().CountFrameVariants(Find("Strip")->id, false), 2);
    });
}

TEST_F(FramesJourney, ScanningTheHolderFindsItsApertures) {
    Insert({.film = Film::Blank});
    Run([&](User& user) {
        CWnd& window = OpenFrames(user);
        Push(user, window, "New...");
        CWnd& dialog = user.WaitForWindow("New custom");
        // Ticks the choice to scan the holder, so the frames come from what the scanner finds and
        // not from typed numbers.
        user.Click(user.Control(dialog, 1738), {6, 6});
        Push(user, dialog, "OK");
        user.WaitUntilIdle();
        ASSERT_TRUE(Find("Untitled") && Find("Untitled 2"));
        // The holder has two openings, so the numbering of the parts must end at 2.
        EXPECT_FALSE(Find("Untitled 3"));
        EXPECT_EQ(GetFrameManager().ResolveFrameId(Find("Untitled")->id, 2), Find("Untitled 2")->id);
        // The two parts have to begin 6.5 apart. A deviation of 0.2 is allowed, as the places are
        // measured in a scan.
        EXPECT_NEAR(Find("Untitled 2")->offset - Find("Untitled 1")->offset, 6.5, 0.2);
        // The code of the holder has to lead back to the whole frame and not to one of its parts.
        EXPECT_EQ(
            GetFrameManager().FindFrameForCode(GetFrameManager().GetHolderCode(Find("Untitled")->id), 2),
            Find("Untitled")->id);
    });
}

}  // namespace
