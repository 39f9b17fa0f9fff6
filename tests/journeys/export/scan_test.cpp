// A feeder's slides become raw capture files, through the window for that and its page of the preferences.
#include "Win/Source/browser/scan/scan_qvx_prefs_dialog.h"
#include "Win/Source/browser/viewer/icon_viewer.h"
#include "Win/Source/setups/setup_sheet/setup_draft.h"
#include "engine/capture/browser/crop_fractions.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_description.h"
#include "engine/imagemodel/setups/setup_handler.h"
#include "tests/journeys/export/export_studio.h"

namespace {

using testing::HasSubstr;

// Drives the Scan Qvx window against simulated scanners and checks what comes of it: raw files on
// disk, preferences, and the texts and states of the window itself. The journeys that scan attach
// their device before Run, open the window, set a small percentage so that the files stay small,
// and press Scan. Expected boxes and file dialogs are announced before the action that brings them
// up. Where the holder or scanner changes behind an open window, the first press on Scan only
// brings the window up to date and the second one scans. The last journey needs no scanner and
// tests the page of the preferences alone.
constexpr UINT kCrop = 2043;
constexpr UINT kFrame = 2074;
constexpr UINT kFilmType = 2038;
constexpr UINT kSecondSetup = 2040;
constexpr UINT kJob = 2071;
constexpr UINT kByline = 2041;
constexpr UINT kGroupButtons[] = {2066, 1002, 1004};

class ScanJourney : public ExportStudio {
protected:
    // Meant for the first opening in a home. The window remembers its open groups from one run to
    // the next, so a later run uses OpenScanWindow and presses none of these buttons.
    static CWnd& OpenWithAllGroups(User& user) {
        CWnd& window = OpenScanWindow(user);
        user.SavePicture("scan_window_at_first");
        for (const UINT button : kGroupButtons)
            user.Click(user.Control(window, button));
        user.Enter(user.Control(window, kPercentage), "6");
        return window;
    }
};

// The first run scans places 2 and 3 and saves one of them as a TIFF file; the second run, in the
// same home, checks what the window has remembered.
TEST_F(ScanJourney, ARangeOfSlidesIsScannedIntoTheChosenFolderAndSaved) {
    Insert(Holder::SlideFeeder);
    std::filesystem::create_directory(HostInHome("slides"));
    Run([&](User& user) {
        CWnd& window = OpenWithAllGroups(user);
        // This window's byline is separate from the one for captures, which has to be unchanged
        // after the scan.
        const std::string bylineOfCaptures = Preferences().GetByline();
        user.Enter(user.Control(window, kByline), "Zoë Åberg");
        // Until it is chosen here, the folder is that of Thumbnails.
        std::filesystem::create_directory(HostInHome("next order"));
        user.Do([&] { Folder().ShowFolder(MakeFileSpec(InHome("next order") + "\\")); });
        const CWnd& destination = user.Control(window, kDestination);
        // The window takes over the browser's folder without a click on it, so its text is polled
        // until the name appears.
        user.WaitUntil(
            [&] { return destination.GetWindowText().String().find("next order") != std::string::npos; });
        user.ExpectFileDialog({InHome("slides")});
        user.Select(user.Control(window, kDestination), "Choose Location...");
        // A dialog that is left without a choice must keep the folder that was chosen just before.
        user.ExpectFileDialog({});
        user.Select(user.Control(window, kDestination), "Choose Location...");
        EXPECT_THAT(user.Control(window, kDestination).GetWindowText().String(), HasSubstr("slides"));
        ScanPlaces(user, window, 2, 3);

        EXPECT_EQ(user.Control(window, kFrame).GetWindowText(), "Frame recognition");
        EXPECT_EQ(Preferences().GetFeederFromPosition(), 2);
        EXPECT_EQ(Preferences().GetFeederToPosition(), 3);
        EXPECT_EQ(Preferences().GetQvxDPIResize(), 6);
        EXPECT_EQ(Preferences().GetByline(), bylineOfCaptures);
        // For the case that the program doesn't end properly.
        EXPECT_THAT(ReadFile(HostInHome(".config/LumiVista/Pref.xml")), HasSubstr("slides"));
        const Names files = ListDisk(HostInHome("slides"));
        ASSERT_EQ(files.size(), 2U);
        // Places 2 and 3 give two files. The browser lists the same two, so it has moved to the
        // chosen folder.
        EXPECT_EQ(List(Folder()), files);
        // The names are sorted, and the first of them has to be the slide from place 2.
        EXPECT_EQ(
            CRawImageFile(InFolder(files[0])).GetCurrentSetting()->GetDescription()->GetFeederPosition(), 2);

        user.Do([&] { Form().ShowImage(InFolder(files[0])); });
        WaitForPicture(user);
        user.Do([&] { window.SendMessage(WM_CLOSE); });
        SaveAs(user, "slide.tif");
        EXPECT_NEAR(Load("slide.tif").width, CRawImageFile(InFolder(files[0])).GetWidth(), 2);
        // The typed byline has gone from the window into the raw file and on into the IPTC data of
        // the saved TIFF file, which exiv2 prints with -pi.
        EXPECT_THAT(Ask("exiv2 -q -pi", HostInHome("slide.tif")), HasSubstr("Zoë Åberg"));
    });
    // The groups come back open.
    m_screenScale = 2;
    Run([&](User& user) {
        CWnd& window = OpenScanWindow(user);
        EXPECT_EQ(user.Control(window, kByline).GetWindowText(), "Zoë Åberg");
        EXPECT_EQ(user.Control(window, kTo).GetWindowText(), "3");
        user.Click(user.Control(window, 1009));
        user.SavePicture("scan_window_200");
    });
}

// Its buttons move with what the scanner offers, so it must not wait for the click that activates it.
TEST_F(ScanJourney, TheOpenWindowFollowsTheChosenScanner) {
    Connect([](SimulatedDevices& devices) {
        // Two devices, only one of which has a feeder, so that choosing between them has to change
        // the open window.
        devices.Attach<CSimulatedScanner>(ScannerSetup{.holder = Holder::SlideFeeder});
        devices.Attach<CSimulatedScanner>(ScannerSetup{.profile = ScannerProfile::BirchIII});
    });
    std::filesystem::create_directory(HostInHome("customer"));
    Run([&](User& user) {
        CWnd& window = OpenScanWindow(user);
        const CWnd& feeder = user.Control(window, kUseFeeder);
        user.ExpectFileDialog({InHome("customer")});
        user.Select(user.Control(window, kDestination), "Choose Location...");
        Press(user, kCaptureButton);
        // The box for the feeder has to be off for the Birch III and on for the T50, while the
        // chosen destination survives both changes.
        for (const auto& [model, hasFeeder] :
             {std::pair("Rolvenfax Birch III", false), {"Rolvenfax T50", true}}) {
            ChooseDevice(user, model, kDeviceModel);
            EXPECT_EQ(feeder.IsWindowEnabled(), hasFeeder) << model;
            EXPECT_THAT(user.Control(window, kDestination).GetWindowText().String(), HasSubstr("customer"));
        }
    });
}

TEST_F(ScanJourney, AStripInTheFeedersPlaceIsSeenBeforeTheScan) {
    // Null until the callback has attached the scanner; inside Run it is used to change the
    // holder.
    CSimulatedScanner* scanner = nullptr;
    Connect([&](SimulatedDevices& devices) {
        scanner = &devices.Attach<CSimulatedScanner>(ScannerSetup{.holder = Holder::SlideFeeder});
    });
    Run([&](User& user) {
        constexpr int percentOfResolution = 6;
        Preferences().SetQvxDPIResize(percentOfResolution);
        CWnd& window = OpenScanWindow(user);
        const CWnd& feeder = user.Control(window, kUseFeeder);
        // The strip replaces the feeder behind the open window, which still shows the feeder's
        // controls at this moment.
        scanner->Load(Holder::Strip24x36x4, Film::Slide);
        user.ExpectBox("press Scan again");
        // This press only finds out about the strip and turns the feeder's box off. The next one
        // scans the four frames.
        user.Click(user.Control(window, kScan));
        EXPECT_FALSE(feeder.IsWindowEnabled());
        user.Click(user.Control(window, kScan));
        WaitForTasks(user);
        EXPECT_EQ(Folder().GetImageCount(), 4);
    });
}

// The click on Scan may be the one that activates the window.
TEST_F(ScanJourney, TheOpenWindowShowsTheCropThatItWillScanWith) {
    Insert(Holder::Strip24x36x4);
    Run([&](User& user) {
        constexpr int currentCrop = 1;
        // Option 1 asks for the current crop. Before a preview there is none to take, so the
        // window shows Auto Detection; the preview alone has to change that text, without a click
        // in the window.
        Preferences().SetCropOption(currentCrop);
        CWnd& window = OpenScanWindow(user);
        const CWnd& crop = user.Control(window, kCrop);
        EXPECT_EQ(crop.GetWindowText(), "Auto Detection");
        Press(user, kCaptureButton);
        user.WaitUntil([&] { return crop.GetWindowText() == "Current Crop"; });
    });
}

TEST_F(ScanJourney, TheCurrentSetupIsOnlyOfferedForItsOwnKindOfFilm) {
    Insert(Holder::Strip24x36x4);
    Run([&](User& user) {
        constexpr UINT firstSetup = 2039;
        Preferences().SetQvxDPIResize(6);
        user.Select(user.Control(Form(), kSetupCombo), "Standard B&W Negative");
        Press(user, kCaptureButton);
        CWnd& window = OpenWithAllGroups(user);
        // Choosing a film fills the list of setups anew, so its first entry tells whether the
        // current setup is offered for that film.
        const auto getFirst = [&](const char* film) {
            user.Select(user.Control(window, kFilmType), film);
            return dynamic_cast<CComboBox&>(user.Control(window, firstSetup)).GetLBText(0);
        };
        EXPECT_EQ(getFirst("B/W Negative"), "Current setup");
        EXPECT_NE(getFirst("Positive"), "Current setup");
        // The scan uses another film than the preview did, so that afterwards the shown file and
        // the film in the preview differ.
        user.Select(user.Control(window, firstSetup), "Standard Positive");
        user.Click(user.Control(window, kScan));
        WaitForTasks(user);
        // Now a positive is shown.
        EXPECT_EQ(GetImageCorrection()->GetFilmType(), kFilmPositive);
        // The offer still goes by the black-and-white negative chosen for the preview, not by the
        // positive file that is on show now.
        EXPECT_NE(getFirst("Positive"), "Current setup");
        EXPECT_EQ(getFirst("B/W Negative"), "Current setup");
    });
}

TEST_F(ScanJourney, ASetupThatIsRenamedMeanwhileIsStillTheChosenOne) {
    Insert(Holder::Strip24x36x4);
    Run([&](User& user) {
        constexpr UINT firstSetup = 2039;
        const CImageCorrection correction;
        // Stays -1 until AddSetup has assigned a number. The draft below finds the setup by it,
        // whatever its name.
        std::int32_t id = -1;
        CImageDescription mine;
        // Descreen 30 marks the setup, 70 and 20 mark the settings left over in the program. The
        // scan has to show 30 and no adaptive light, so nothing of the leftovers may get in.
        mine.SetDescreen(30);
        ASSERT_TRUE(GetApp()->GetSetups()->AddSetup("Mine", correction, mine, id));
        // The last customer's, whose originals were printed and dense.
        user.Do([] { GetImageDescription()->SetDescreen(70), GetImageDescription()->SetAdaptiveLight(20); });
        CWnd& window = OpenWithAllGroups(user);
        user.Select(user.Control(window, kFilmType), "Positive");
        user.Select(user.Control(window, firstSetup), "Mine");

        user.Do([&] {
            CSetupDraft draft(*GetApp()->GetSetups(), *GetApp()->GetPreferences(), correction,
                              CImageDescription(), id);
            // A failed assertion leaves only this lambda; the journey itself would go on.
            ASSERT_TRUE(draft.Rename("Yours"));
        });
        user.Click(user.Control(window, kScan));
        WaitForTasks(user);
        const CFileSpec file = Folder().GetImage(0)->GetFileSpec();
        CRawImageFile scan(file);
        // The stored name may go on after the setup's own name, so only its beginning is compared.
        EXPECT_THAT(scan.GetCurrentSetting()->GetName(), testing::StartsWith("Yours"));
        EXPECT_EQ(scan.GetCurrentSetting()->GetDescription()->GetDescreen(), 30);
        EXPECT_EQ(scan.GetCurrentSetting()->GetDescription()->GetAdaptiveLight(), 0);
        EXPECT_EQ(user.Control(window, firstSetup).GetWindowText(), "Yours");
    });
}

// One long pass with a magazine: refused numbers, a job folder, a stopped run, the rest of a range
// and a new range. Later steps rely on the positions and folders that earlier ones have left, so
// their order matters.
TEST_F(ScanJourney, AMagazineGetsAJobFolderAndWrongNumbersAreRefused) {
    Insert(Holder::BatchFeeder);
    // The closing slash is needed, since folder names are appended to this directly.
    const std::string jobs = HostInHome("Desktop/LumiVista QV Jobfolder/");
    std::filesystem::create_directories(jobs);
    Run([&](User& user) {
        CWnd& window = OpenWithAllGroups(user);
        user.Enter(user.Control(window, kPercentage), "40");
        user.ExpectBox("100");
        // 101 is over the limit of 100, so a box appears and the field returns to its former 40.
        user.Enter(user.Control(window, kPercentage), "101");
        EXPECT_EQ(user.Control(window, kPercentage).GetWindowText(), "40");
        user.Enter(user.Control(window, kPercentage), "5");
        user.Select(user.Control(window, kFilmType), "Positive");
        EXPECT_FALSE(window.GetDlgItem(kSecondSetup)->IsWindowVisible());
        // A slash can't be part of a folder's name. It becomes an underscore and a number follows,
        // so Roll/A turns into "Roll_A 001".
        user.Enter(user.Control(window, kJob), "Roll/A");

        user.Enter(user.Control(window, kTo), "5");
        user.ExpectBox("between 1 and 5");
        // With the end at 5, a start of 7 lies outside 1 to 5 and is set back to 1.
        user.Enter(user.Control(window, kFrom), "7");
        EXPECT_EQ(user.Control(window, kFrom).GetWindowText(), "1");
        ScanPlaces(user, window, 49, 50);

        // A magazine's range is not kept in the preferences: 50 was typed, but the stored end is
        // still 0. With the slide feeder the typed end was stored.
        EXPECT_EQ(Preferences().GetFeederToPosition(), 0);
        EXPECT_EQ(ListDisk(jobs), Names{"Roll_A 001"});
        EXPECT_EQ(ListDisk(jobs + "Roll_A 001").size(), 2U);

        // This run is stopped as soon as its folder exists. The folder has to go again, and the
        // browser has to return to the one of the finished run.
        user.Click(user.Control(window, kScan));
        user.WaitUntil([&] { return std::filesystem::exists(jobs + "Roll_A 002"); });
        user.Click(user.Control(user.WaitForWindow("Progress"), "Stop"));
        WaitForTasks(user);
        EXPECT_EQ(ListDisk(jobs), Names{"Roll_A 001"});
        EXPECT_EQ(List(Folder()), ListDisk(jobs + "Roll_A 001"));
        // After the rest of this magazine, the next one is scanned whole.
        ScanPlaces(user, window, 50, 50);
        // Place 50 alone was the rest of 49 to 50, so the start goes back to 49 for the next
        // magazine.
        EXPECT_EQ(user.Control(window, kFrom).GetWindowText(), "49");
        // Another film may come before the rest.
        user.Click(user.Control(window, kScan));
        // Number 002 was free again after the stop and went to the rest, so this run begins 003.
        user.WaitUntil([&] { return std::filesystem::exists(jobs + "Roll_A 003"); });
        user.Click(user.Control(user.WaitForWindow("Progress"), "Stop"));
        WaitForTasks(user);
        user.Enter(user.Control(window, kFrom), "48");
        ScanPlaces(user, window, 48, 48);
        // 48 lies outside 49 to 50 and is therefore no rest of that range. What was typed stays as
        // it is.
        EXPECT_EQ(user.Control(window, kFrom).GetWindowText(), "48");
        EXPECT_EQ(user.Control(window, kTo).GetWindowText(), "48");

        // For the next customer.
        std::filesystem::create_directory(HostInHome("Maier"));
        user.Do([&] { Folder().ShowFolder(MakeFileSpec(InHome("Maier") + "\\")); });
        user.WaitUntil([&] { return user.Control(window, kDestination).GetWindowText().Find("Maier") >= 0; });
    });
}

// A magazine's job must not reach the strip that follows it. Its four pictures go beside the job's
// folder and not into it.
TEST_F(ScanJourney, TheStripAfterAMagazineIsFoundWholeAndIsNoPartOfItsJob) {
    CSimulatedScanner* scanner = nullptr;
    Connect([&scanner](SimulatedDevices& devices) {
        scanner = &devices.Attach<CSimulatedScanner>(ScannerSetup{.holder = Holder::BatchFeeder});
    });
    const std::string jobs = HostInHome("Desktop/LumiVista QV Jobfolder/");
    std::filesystem::create_directories(jobs);
    Run([&](User& user) {
        CWnd& window = OpenWithAllGroups(user);
        user.Enter(user.Control(window, kPercentage), "5");
        user.Select(user.Control(window, kFilmType), "Positive");
        user.Enter(user.Control(window, kJob), "Huber");
        ScanPlaces(user, window, 1, 2);
        ASSERT_EQ(ListDisk(jobs), Names{"Huber 001"});

        scanner->Load(Holder::Strip24x36x4, Film::Slide);
        user.ExpectBox("press Scan again");
        user.Click(user.Control(window, kScan));
        // No scan follows this press, so waiting for the program to be idle is enough before the
        // window is checked.
        user.WaitUntilIdle();
        EXPECT_FALSE(user.Control(window, kJob).IsWindowEnabled());
        EXPECT_EQ(user.Control(window, kFrame).GetWindowText(), "Frame recognition");
        EXPECT_THAT(user.Control(window, kDestination).GetWindowText().String(),
                    testing::EndsWith("LumiVista QV Jobfolder/"));
        user.Click(user.Control(window, kScan));
        WaitForTasks(user);
        EXPECT_EQ(ListDisk(jobs).size(), 5U) << "the magazine's folder and four pictures";
        // Still the two slides of places 1 and 2: the strip has added nothing here.
        EXPECT_EQ(ListDisk(jobs + "Huber 001").size(), 2U);
    });
}

TEST_F(ScanJourney, WhoTypesBesideARunKeepsTheKeyboard) {
    Insert(Holder::Strip24x36x4);
    Run([&](User& user) {
        CWnd& window = OpenWithAllGroups(user);
        // A first scan is needed only for a picture whose properties can be opened.
        user.Click(user.Control(window, kScan));
        WaitForTasks(user);
        user.Choose("Window > Thumbnails");
        CIconWindow& browser = *GetApp()->GetBrowserWindow();
        CIconViewer& viewer = *browser.GetIconViewer();
        user.Click(viewer, viewer.GetIconRect(0).CenterPoint());
        user.Click(user.Control(browser, "Properties..."));
        CWnd& properties = user.WaitForWindow("Properties - ");
        // The scan window comes to the front to start the second run. Then the journey moves on to
        // the caption and types there; the end of the run must not take the activation away from
        // that window.
        user.Do([&] { window.SetForegroundWindow(); });
        user.Click(user.Control(window, kScan));
        constexpr UINT caption = 1664;
        user.Click(user.Control(properties, caption));
        user.Type("x");
        WaitForTasks(user);
        EXPECT_EQ(CWnd::GetActiveWindow(), &properties);
    });
}

// Compares the levels that a scan into raw files finds by itself with those that Auto Corrections
// finds on the finished picture.
TEST_F(ScanJourney, AutoLevelsOfNegativesAgreeWithAutoCorrections) {
    Connect([](SimulatedDevices& devices) {
        devices.Attach<CSimulatedScanner>(
            ScannerSetup{.film = Film::Negative, .holder = Holder::Strip24x36x4});
    });
    Run([&](User& user) {
        CImageCorrection correction;
        correction.SetFilmType(kFilmColorNegative);
        CImageDescription dense;
        dense.SetAdaptiveLight(40);
        std::int32_t id = -1;
        ASSERT_TRUE(GetApp()->GetSetups()->AddSetup("Dense", correction, dense, id));
        // Makes the setup with adaptive light 40 the chosen one for colour negatives, so the
        // scan's own levels are measured under it.
        Preferences().SetCustomSetup(kFilmColorNegative, "Dense", true);
        CWnd& window = OpenWithAllGroups(user);
        user.Click(user.Control(window, kScan));
        WaitForTasks(user);
        user.Do([&] { window.SendMessage(WM_CLOSE); });
        const auto getHighlights = [] {
            const CImageCorrection& correction = *GetImageCorrection();
            return std::array<double, 3>{double(correction.GetHighlight(1)),
                                         double(correction.GetHighlight(2)),
                                         double(correction.GetHighlight(3))};
        };
        // Has to be read before Auto Corrections replaces these values.
        const auto ofPreScan = getHighlights();
        user.SavePicture("strip_auto_levels");
        user.Choose("Auto Corrections");
        WaitForPicture(user);
        // The holder's edge would add 1300 to 4900.
        EXPECT_THAT(ofPreScan, testing::Pointwise(testing::DoubleNear(1000), getHighlights()));

        user.ExpectFileDialog({InHome("negative.jpeg")});
        user.Click(user.Control(Form(), kSaveButton));
        user.Click(user.Control(user.WaitForWindow("JPEG"), IDOK));
        WaitForTasks(user);
        // FF D8 is the marker with which every JPEG file begins.
        EXPECT_TRUE(ReadFile(HostInHome("negative.jpeg")).starts_with("\xFF\xD8"));
    });
}

TEST_F(ScanJourney, NoFileGoesUnaskedIntoTheEmptyFolderUnderADiskThatIsGone) {
    // The process number keeps test runs that go on at the same time out of each other's folder.
    const std::filesystem::path disk = "/dev/shm/lumivista-" + std::to_string(getpid());
    std::filesystem::create_directory(disk);
    const std::string folder = HostInHome("disk");
    // The link plays the mounted disk: what is saved below it lands in the other folder.
    std::filesystem::create_directory_symlink(disk, folder);
    Insert(Holder::Small24x36);
    Run([&](User& user) {
        Press(user, kCaptureButton);
        const auto save = [&](const char* name) {
            user.ExpectFileDialog({InHome(name)});
            user.Click(user.Control(Form(), kSaveButton));
            WaitForTasks(user);
        };
        save("disk/first.tif");
        EXPECT_TRUE(std::filesystem::exists(disk / "first.tif"));
        // Removes the link and not its target, so the first file stays on the "disk". The empty
        // folder made next is what a mount point looks like once its disk is gone.
        std::filesystem::remove(folder);
        std::filesystem::create_directory(folder);
        // The answer is No, so the second file must not be written, neither here nor elsewhere in
        // this folder.
        user.ExpectBox("The disk of this folder is not there", IDNO);
        save("disk/second.tif");
        EXPECT_TRUE(std::filesystem::is_empty(folder));
    });
    std::filesystem::remove_all(disk);
}

TEST_F(ScanJourney, ModifyGivesStoredScansNeitherCropNorSizeOfAPreview) {
    Insert(Holder::Small24x36);
    Run([&](User& user) {
        CWnd& window = OpenWithAllGroups(user);
        user.Click(user.Control(window, kScan));
        WaitForTasks(user);
        user.Do([&] { window.SendMessage(WM_CLOSE); });
        Press(user, kCaptureButton);
        user.Do([] {
            // Half the width and a zoom of 200 now belong to the scanner's current settings. The
            // default setting that Modify adds to the stored scan must carry neither of them.
            GetImageDescription()->SetCrop(0, 0, GetDeviceScanner()->GetMaxWidth() / 2,
                                           GetDeviceScanner()->GetMaxHeight());
            GetImageDescription()->SetZoom(200);
        });
        SelectOnly(Folder(), List(Folder()));
        PressInBrowser(user, "Modify...");
        CWnd& dialog = user.WaitForWindow("Modify");
        enum Item : UINT { kSetting = 1815, kSettingMode = 2069 };
        user.Click(user.Control(dialog, kSetting));
        user.Select(user.Control(dialog, kSettingMode), "Add Default Setting");
        user.Click(user.Control(dialog, IDOK));
        WaitForTasks(user);
        CRawImageFile file(Folder().GetImage(0)->GetFileSpec());
        // More than one setting proves that Modify has added something; otherwise the checks below
        // would only look at the setting from the scan.
        ASSERT_GT(file.GetSettingCount(), 1);
        EXPECT_FALSE(IsCrop(GetCropFractions(*file.GetCurrentSetting()->GetDescription(), file)));
        EXPECT_EQ(file.GetCurrentSetting()->GetDescription()->GetZoom(), 100);
    });
}

TEST_F(ScanJourney, ThePreferencesPageCorrectsNumbersAndTellsOfChanges) {
    Run([&](User& user) {
        // Shows the page in a sheet of its own, applies the change, presses OK and returns whether
        // the page reports a change to the preferences.
        const auto edit = [&](const std::function<void(CWnd&)>& change) {
            CScanQvxPrefsDialog page;
            CPropertySheet sheet("Page");
            sheet.AddPage(&page);
            // The lines below work on the window while DoModal is still running, so the page and
            // the sheet have to live until the program is idle again.
            user.Do([&] { sheet.DoModal(); });
            CWnd& window = user.WaitForWindow("Page");
            change(window);
            user.SavePicture("scan_preferences");
            user.Click(user.Control(window, IDOK));
            user.WaitUntilIdle();
            return page.StoreToPreferences();
        };
        // OK without an edit must not count as a change.
        EXPECT_FALSE(edit([](CWnd&) {}));
        EXPECT_TRUE(edit([&](CWnd& window) {
            // A number outside the range goes to its nearer limit: 150 becomes 100, 20000 becomes
            // 1000 and 0 becomes 1. The last of these is the maximum size checked at the end.
            for (const auto& [id, typed, corrected] :
                 {std::tuple(1007, "150", "100"), {1008, "20000", "1000"}, {1008, "0", "1"}}) {
                user.ExpectBox("from 1 to");
                user.Enter(user.Control(window, id), typed);
                EXPECT_EQ(user.Control(window, id).GetWindowText(), corrected);
            }
            user.Enter(user.Control(window, 1006), "© Lab");
        }));
        EXPECT_EQ(Preferences().GetQvxMaxSize(), 1);
        EXPECT_EQ(Preferences().GetCopyright(), "© Lab");
    });
}

}  // namespace
