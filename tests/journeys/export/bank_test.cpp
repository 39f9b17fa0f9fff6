// The pictures inside a camera back and on its memory card become captures, which are changed and exported.
#include <sys/resource.h>

#include "Win/Source/preview/controls/form_items.h"
#include "Win/Source/shell/busy.h"
#include "engine/capture/browser/thumbnail_job_options.h"
#include "engine/foundation/threads/progress.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_description.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/imagemodel/neutralization.h"
#include "engine/imagemodel/preferences/preferences.h"
#include "engine/imagemodel/setups/setup_handler.h"
#include "platform/base/volume.h"
#include "platform/window/drawing/look.h"
#include "simulators/back/bank_back.h"
#include "simulators/back/edition_back.h"
#include "simulators/scanner/simulated_scanner.h"
#include "tests/journeys/export/export_studio.h"
#include "tests/support/engine/edition_raw_file.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// Drives the application from outside, as a photographer would, against simulated camera backs and
// checks what ends up in the capture folder, in the visible lists and in the back. A journey first
// registers its devices through Attach or Connect, and then acts inside Run. There OpenBank yields
// the handler of the import window's list, Transfer and LoadFirstOfTwoFromCard fetch pictures from
// it, and Save exports captures from the folder. m_back is the shared way to the device, for
// provoking faults, exchanging it or counting what it still holds. Work is started through the
// User and awaited before a result is checked.
class BankJourney : public ExportStudio {
protected:
    // The pictures are captured by value, so the lambda does not depend on this call's argument if
    // it is run later. m_back is set when the lambda runs, not when Attach is called.
    template <class Back>
    void Attach(std::vector<StoredPicture> stored) {
        Connect([this, stored](SimulatedDevices& devices) {
            m_back = &devices.Attach<Back>(BackSetup{.stored = stored});
        });
    }

    // Dereferences the window pointer unchecked, so it may be called only once the import window
    // exists; OpenBank waits for that first.
    static CIconWindow& Import() { return *GetApp()->GetImportWindow(); }
    // After the press the journeys expect fetched pictures to vanish from the visible list while
    // ImageList::kFull still counts them. Each call presses the button again, so a journey calls
    // this once per Run.
    static CThumbnailHandlerPC& OpenBank(User& user) {
        user.WaitUntil([] { return GetApp()->GetImportWindow() && Import().IsWindowVisible(); });
        WaitForTasks(user);
        PressInImport(user, "Include transferred");
        return *Import().GetThumbnailHandler();
    }
    // Returns after the tasks have ended, so callers can check the outcome on the next line. A
    // message box that the button leads to has to be announced with ExpectBox beforehand.
    static void PressInImport(User& user, const std::string& button) {
        user.Click(user.Control(Import(), button));
        WaitForTasks(user);
    }
    // With a name the images are numbered from 41.
    static void Transfer(User& user, const char* scope, bool deleteAfter, const char* name = nullptr) {
        user.Click(user.Control(Import(), "Load..."));
        CWnd& dialog = user.WaitForWindow("Load Images");
        // The scope is the dialog's own text, such as "All", "Approved" or "Selection Only". "All"
        // does not depend on the selection in the list.
        user.Select(user.Control(dialog, 1851), scope);
        if (deleteAfter) user.Click(user.Control(dialog, 1852));
        // 1853 is clicked before the name is typed and 1854 before the number. With "Trip" the
        // first picture becomes "Trip 0041.qvx"; without a name "Lake1" becomes "Lake 0001.qvx".
        if (name) {
            user.Click(user.Control(dialog, 1853));
            user.Enter(user.Control(dialog, 1012), name);
            user.Click(user.Control(dialog, 1854));
            user.Enter(user.Control(dialog, 1006), "41");
        }
        // The wait covers the whole load, so expected boxes and injected faults must be in place
        // before Transfer is called.
        user.Click(user.Control(dialog, IDOK));
        WaitForTasks(user);
    }
    // "L1" of the folder "card", whose "L2" is told as not loaded.
    void LoadFirstOfTwoFromCard(User& user, CProgress& progress) const {
        CThumbnailHandlerPC& bank = OpenBank(user);
        // From here the import list shows a folder on disk instead of the back. The switch is
        // followed by a wait for both files, since a transfer begun earlier could miss one.
        user.Do([&] { Import().SwitchToFolder(InHome("card") + "\\", true); });
        user.WaitUntil([&] { return List(bank).size() == 2; });
        user.ExpectBox("L2");
        // The transfer is called directly and not through the dialog, so that the caller's
        // progress object is used. Its CheckCancel is the hook through which a journey changes the
        // disk in the middle of the transfer. The result is false because L2 does not arrive.
        user.Do([&] {
            EXPECT_FALSE(
                bank.TransferFromImageBank({.scope = JobScope::kAll, .deleteAfter = true}, progress));
        });
    }
    // Exports the named captures of the current folder through the batch dialog. The mode is the
    // dialog's text, and the target folder has to exist below the home folder already; the
    // journeys create it first.
    void Save(User& user, const Names& names, const char* mode, const char* folder = "out") const {
        SelectOnly(Folder(), names);
        PressInBrowser(user, "Save...");
        CWnd& dialog = user.WaitForWindow("Batch save");
        user.Select(user.Control(dialog, 1696), mode);
        // The answer for the folder dialog is laid ready before the click on 1258 that brings the
        // dialog up.
        user.ExpectFileDialog({InHome(folder)});
        user.Click(user.Control(dialog, 1258));
        // The "JPEG" window is awaited only when JPEG saving is switched on; otherwise the wait
        // would be for a window that is not expected.
        if (Folder().GetSaveOptions().m_bSaveJpeg) user.Click(user.Control(user.WaitForWindow("JPEG"), IDOK));
        WaitForTasks(user);
    }
    // The cast to a reference throws std::bad_cast if m_back is another kind of back, so journeys
    // with an edition back count GetFileNames() instead.
    std::size_t CountStored() const {
        return dynamic_cast<CSimulatedBankBack&>(*m_back).GetStoredIds().size();
    }

    // Refers to a device that was handed out by reference, so nothing here deletes it. It stays
    // null in a journey that connects its devices without storing one, and CountStored must not be
    // used there.
    CSimulatedBack* m_back = nullptr;
};

TEST_F(BankJourney, ABanksImagesAreFetchedOnceAndDeletedOnlyWhenTheyHaveArrived) {
    Attach<CSimulatedBankBack>({{"Img0012"}, {"Img0013", 90}, {"Damaged"}, {"Spare"}});
    Run([&](User& user) {
        CThumbnailHandlerPC& bank = OpenBank(user);
        ASSERT_THAT(List(bank), ElementsAre("Damaged", "Img0012", "Img0013", "Spare"));
        // Reports a cancel at the first question, so the reading below is broken off. The list
        // read before has to survive that with its four pictures.
        struct : CProgress {
            bool CheckCancel() override { return true; }
        } cancelled;
        user.Do([&] { bank.ReadImageBank(&cancelled); });
        ASSERT_EQ(bank.GetImageCount(), 4);
        SelectOnly(bank, {"Spare"});
        // The result is the number of pictures deleted. One of four goes, which leaves the three
        // counted next.
        user.Do([&] { EXPECT_EQ(bank.DeleteSelectedFromBank(), 1); });
        EXPECT_EQ(CountStored(), 3U);

        // The file is put on the disk behind the application's back, under the very name that
        // Img0012 would get. The capture must therefore move on to "Img 0012a.qvx" and leave these
        // bytes as they are, which shows that the disk counts and not just the list.
        std::ofstream(HostInFolder("Img 0012.qvx")) << "not listed";
        SelectOnly(bank, {"Img0012"});
        PressInImport(user, "Show");
        user.SavePicture("bank_image_opened");
        EXPECT_EQ(Flow().GetCurrentImageSpec().GetName(), "Img 0012a.qvx");
        EXPECT_EQ(ReadFile(HostInFolder("Img 0012.qvx")), "not listed");

        // It stays hidden when both lists are read again.
        user.Do([] { Folder().RefreshFile(InFolder("Img 0012a.qvx"), false, true); });
        PressInImport(user, "Update");
        EXPECT_THAT(List(bank), ElementsAre("Damaged", "Img0013"));
        // Spare was deleted and Img0012 is merely hidden, so the full list has 4 - 1 = 3 entries
        // against the two that are visible.
        EXPECT_EQ(bank.GetImageCount(ImageList::kFull), 3);

        // Nothing in the bank has been approved, so this scope is empty and the load ends with a
        // message instead of files.
        user.ExpectBox("still to be loaded is approved");
        Transfer(user, "Approved", false);

        auto& back = dynamic_cast<CSimulatedBankBack&>(*m_back);
        // With Spare gone, Damaged is the last picture still stored, so the last id is the one to
        // damage. The box expected below names it.
        back.DamageStoredImage(back.GetStoredIds().back());
        user.ExpectBox("could not be loaded, and are still where they were:\nDamaged");
        // The selection is a decoy: "All" also loads Img0013, which becomes "Trip 0041.qvx".
        SelectOnly(bank, {"Damaged"});
        Transfer(user, "All", true, "Trip");
        EXPECT_THAT(ListDisk(HostInFolder("")),
                    ElementsAre("Img 0012.qvx", "Img 0012a.qvx", "Trip 0041.qvx"));
        EXPECT_THAT(List(bank), ElementsAre("Damaged"));
        // Of the three pictures left, Img0013 arrived and was deleted. Damaged stays because it
        // did not arrive, and Img0012 because it was fetched earlier and took no part in this
        // transfer, although deletion was asked for.
        EXPECT_EQ(CountStored(), 2U);
        EXPECT_TRUE(Flow().IsIdle());
    });
}

TEST_F(BankJourney, OnlyWhatASearchShowsIsLoadedAndItStaysApproved) {
    Attach<CSimulatedBankBack>({{"Lake1"}, {"Fair2"}, {"Lake3"}});
    std::filesystem::create_directory(HostInHome("card"));
    Run([&](User& user) {
        CThumbnailHandlerPC& bank = OpenBank(user);
        SelectOnly(bank, {"Lake3"});
        PressInImport(user, "Approve");
        // Going to an empty card and back makes the bank's list be built anew. The approval of
        // Lake3 has to outlast that, as the last check of this journey shows.
        user.Do([&] { Import().SwitchToFolder(InHome("card") + "\\", true); });
        user.WaitUntil([&] { return List(bank).empty(); });
        user.Do([] { Import().SwitchToFolder({}, true); });
        user.WaitUntil([&] { return List(bank).size() == 3; });
        // The text takes effect with the Return key, and the list shrinks from three to two. The
        // wait matters because the transfer below takes what the list shows.
        user.Enter(user.Control(Import(), 1014), "Lake");
        user.Press(VK_RETURN);
        user.WaitUntil([&] { return List(bank).size() == 2; });
        Transfer(user, "All", true);
        EXPECT_THAT(ListDisk(HostInFolder("")), ElementsAre("Lake 0001.qvx", "Lake 0003.qvx"));
        // Fair2 was hidden by the search, so even "All" with deletion leaves it in the back.
        EXPECT_EQ(CountStored(), 1U);
        EXPECT_FALSE(Folder().FindImage(InFolder("Lake 0001.qvx"))->IsApproved());
        // The approval is read from the file itself and not from the browser's list, so it must
        // have been written along with the picture.
        EXPECT_TRUE(CRawImageFile(InFolder("Lake 0003.qvx")).ReadSourceInfo()->GetApproved());
    });
}

TEST_F(BankJourney, ABackThatWasUnpluggedBesideAnotherDeviceShowsItsImagesOnDemand) {
    // Connect is used directly because two devices are needed; Attach registers a single one.
    Connect([this](SimulatedDevices& devices) {
        devices.Attach<CSimulatedScanner>();
        m_back = &devices.Attach<CSimulatedBankBack>(BackSetup{.stored = {{"L1"}}});
    });
    Run([&](User& user) {
        ChooseDevice(user, "Camera back");
        OpenBank(user);
        // The back goes away while it is in use and returns while the scanner is. When it is
        // chosen again its pictures must be read anew.
        m_back->Unplug();
        ChooseDevice(user, "Film scanner");
        m_back->Plug();
        ChooseDevice(user, "Camera back");
        user.WaitUntil([] { return Form().IsCameraInUse(); });
        // The window may have come back by itself, so the menu is used only if it has not.
        if (!Import().IsWindowVisible()) user.Choose("Window > Import");
        // The handler is asked for at each poll instead of keeping the one that OpenBank returned,
        // so a list that was replaced in the meantime is found too.
        user.WaitUntil([] { return List(*Import().GetThumbnailHandler()) == Names{"L1"}; });
    });
}

TEST_F(BankJourney, ALocalCopyIsListedAndFetchedWhenTheBackHasLostTheImage) {
    Attach<CSimulatedBankBack>({{"Img0012"}, {"Img0013"}});
    Run([&](User& user) {
        CThumbnailHandlerPC& bank = OpenBank(user);
        std::optional<CFileSpec> index;
        SelectOnly(bank, {"Img0013"});
        // The copy holds Img0013 alone, as the scope is the selection. The result names the index
        // by which OpenLocalCopy finds the copy, and is empty on failure, hence the assertion
        // before it is dereferenced.
        user.Do([&] { index = bank.CopyBankToFolder(JobScope::kSelected, InFolder(""), nullptr); });
        ASSERT_TRUE(index);
        user.Do([&] { bank.OpenLocalCopy(*index, nullptr); });
        ASSERT_THAT(List(bank), ElementsAre("Img0013"));
        // Its twin in the back has the same numbers.
        SelectOnly(bank, {"Img0013"});
        // While a local copy is open, deleting must reach neither the copy's twin nor anything
        // else in the back: the result is 0 and both pictures remain.
        user.Do([&] { EXPECT_EQ(bank.DeleteSelectedFromBank(), 0); });
        EXPECT_EQ(CountStored(), 2U);

        // An empty file spec leaves the local copy and goes back to listing the camera back.
        user.Do([&] { bank.OpenLocalCopy({}, nullptr); });
        ASSERT_THAT(List(bank), ElementsAre("Img0012", "Img0013"));
        SelectOnly(bank, {"Img0013"});
        // Now the picture is really deleted from the back, so the transfer below can get it from
        // nowhere but the copy.
        user.Do([&] { EXPECT_EQ(bank.DeleteSelectedFromBank(), 1); });
        user.Do([&] { bank.OpenLocalCopy(*index, nullptr); });
        Transfer(user, "All", false);
        EXPECT_THAT(List(Folder()), ElementsAre("Img 0013.qvx"));
    });
}

TEST_F(BankJourney, AFetchedImageIsWholeAndUprightWhateverItsSetupWasMadeFrom) {
    Attach<CSimulatedBankBack>({{"Lake"}});
    Run([&](User& user) {
        CThumbnailHandlerPC& bank = OpenBank(user);
        user.Do([] {
            CImageDescription description;
            // Crop, rotation and zoom differ from the values expected at the end (no crop, 0 and
            // 100), so each of them would be noticed if it were carried over to the fetched
            // picture.
            description.SetCrop(1, 1, 2, 2);
            description.SetRotation(90);
            description.ChooseZoom(46);
            CFileSpec profile;
            profile.SetName("sRGB Profile.icc");
            CImageCorrection correction;
            correction.SetInputProfile(profile);
            // The same spec object is renamed for the second profile. The checks below expect the
            // input profile to have kept the first name.
            profile.SetName(kDefaultRGBKey);
            correction.SetRGBProfile(profile);
            std::int32_t id = -1;
            // A failing ASSERT_TRUE returns from the lambda alone, not from the journey, and is
            // possible here because the lambda returns void.
            ASSERT_TRUE(GetApp()->GetSetups()->AddSetup("Portrait", correction, description, id));
            Flow().GetPreferences().SetCurrentSetup("Portrait", true);
        });
        SelectOnly(bank, List(bank));
        Transfer(user, "All", false);
        CRawImageFile file(InFolder(List(Folder()).front()));
        const CImageSetting& setting = *file.GetCurrentSetting();
        // The setup's colour part is taken over and its geometry is not. The plus sign marks the
        // name of the setting made from "Portrait".
        EXPECT_EQ(setting.GetName(), "Portrait+");
        EXPECT_EQ(setting.GetCorrection()->GetInputProfile().GetName(), "sRGB Profile.icc");
        // The setup held kDefaultRGBKey and not a file name; in the fetched picture the key has
        // been resolved to an actual profile.
        EXPECT_THAT(setting.GetCorrection()->GetRGBProfile().GetName(), testing::HasSubstr("AdobeRGB"));
        EXPECT_FALSE(setting.GetDescription()->HasCrop());
        EXPECT_EQ(setting.GetDescription()->GetZoom(), 100);
        EXPECT_EQ(setting.GetDescription()->GetRotation(), 0);
    });
}

TEST_F(BankJourney, AFetchedImageGetsNoSetupOfTheFilmThatIsShown) {
    // Both devices are attached here and m_back stays null, so this journey must not call
    // CountStored.
    Connect([](SimulatedDevices& devices) {
        devices.Attach<CSimulatedScanner>(ScannerSetup{.film = Film::Negative});
        devices.Attach<CSimulatedBankBack>(BackSetup{.stored = {{"Lake"}}});
    });
    Run([&](User& user) {
        ChooseDevice(user, "Film scanner");
        Preferences().SetQvxDPIResize(6);
        user.Click(user.Control(OpenScanWindow(user), kScan));
        WaitForTasks(user);
        // The scan is remembered now because it is shown again later, after the camera back has
        // been chosen.
        const CFileSpec scan = Flow().GetCurrentImageSpec();
        ChooseDevice(user, "Camera back");
        OpenBank(user);
        // The setup is added while the camera back is in use. Showing the negative scan afterwards
        // switches to another list of setups, and the fetched picture must still get "Table".
        user.Do([] {
            std::int32_t id = -1;
            ASSERT_TRUE(
                GetApp()->GetSetups()->AddSetup("Table", CImageCorrection(), CImageDescription(), id));
            Preferences().SetCurrentSetup("Table", true);
        });
        user.Do([&] { Form().ShowImage(scan); });
        WaitForPicture(user);
        // This is the precondition of the journey: without the change of list the final check
        // would prove nothing.
        ASSERT_FALSE(GetApp()->GetSetups()->IsCameraList());
        Transfer(user, "All", false, "Loaded");
        CRawImageFile file(InFolder("Loaded 0041.qvx"));
        ASSERT_TRUE(file.GetCurrentSetting());
        EXPECT_EQ(file.GetCurrentSetting()->GetName(), "Table+");
    });
}

TEST_F(BankJourney, AFetchedImageIsNeutralizedAndExportedInThreeFormats) {
    Attach<CSimulatedBankBack>({{"Lake"}});
    std::filesystem::create_directory(HostInHome("out"));
    Run([&](User& user) {
        Preferences().SetByline("Zoë");
        SelectOnly(OpenBank(user), {"Lake"});
        Transfer(user, "Selection Only", false);
        user.Choose("File > Close", &Import());
        const Names lake{"Lake 0000.qvx"};
        ASSERT_EQ(List(Folder()), lake);
        EXPECT_EQ(
            CRawImageFile(InFolder(lake[0])).GetSetting(0)->GetCorrection()->GetInputProfile().GetName(),
            "Solvane Default.icm");
        user.Do([&] { Form().ShowImage(InFolder(lake[0])); });
        WaitForPicture(user);
        // The point (0.5, 0.3) is the centre of the crop drawn later, from (0.4, 0.25) to (0.6,
        // 0.35). The same spot can therefore be compared before and after neutralizing and with
        // the middle of the exported files.
        const COLORREF before = user.GetPixel(View(), ToView({0.5, 0.3}));
        SelectOnly(Folder(), lake);
        user.Do([] { EXPECT_TRUE(Folder().NeutraliseSelected(CNeutralization("Red", false, 1.5, 1, 1))); });
        WaitForPicture(user);
        EXPECT_NEAR(Flow().GetCurrentNeutralGains()->at(0), 1.5, 0.01);
        // The red gain of 1.5 must be visible and not merely stored: the red value has to rise by
        // more than 10 levels.
        EXPECT_GT(GetRValue(user.GetPixel(View(), ToView({0.5, 0.3}))), GetRValue(before) + 10);

        // A small crop keeps the conversions short.
        user.Drag(View(), ToView({0.4, 0.25}), ToView({0.6, 0.35}));
        WaitForPicture(user);
        // The crop and the gains are put into the capture before the batch saves, whose results
        // are measured against them below.
        user.Do([] { EXPECT_TRUE(Flow().StoreChangedSettings()); });
        Save(user, lake, "DNG");
        Save(user, lake, "Normal");
        // The flag turns the third save into a JPEG export and also makes Save answer the
        // additional window.
        Folder().GetSaveOptions().m_bSaveJpeg = true;
        Save(user, lake, "Normal");

        // With -a exiftool prints repeated tags as well, so the entry of the raw data is found
        // even if another directory in the file has the same tag.
        EXPECT_THAT(Ask("exiftool -FileType -PhotometricInterpretation -a", HostInHome("out/Lake 0000.dng")),
                    testing::AllOf(HasSubstr("DNG"), HasSubstr("Color Filter Array")));
        for (const char* name : {"out/Lake 0000.tif", "out/Lake 0000.jpg"}) {
            const ImagePixels file = Load(name);
            // The crop spans 0.6 - 0.4 = 0.2 of the full width. The 15 pixels of tolerance allow
            // for the coarser steps of dragging in the preview.
            EXPECT_NEAR(file.width, 0.2 * Flow().GetFullWidth(), 15) << name;
            // Index of the red sample in the middle pixel, with three samples per pixel stored row
            // by row. For a picture 10 wide and 6 high it is 3 * (3 * 10 + 5) = 105.
            const std::size_t middle = 3 * std::size_t(file.height / 2 * file.width + file.width / 2);
            EXPECT_NEAR(file.samples[middle], GetRValue(user.GetPixel(View(), ToView({0.5, 0.3}))), 15)
                << name;
        }
        EXPECT_EQ(Ask("exiftool -S -ExposureTime -FNumber", HostInHome("out/Lake 0000.tif")),
                  "ExposureTime: 1/60\nFNumber: 5.6\n");
        // The name has a letter outside ASCII, so this also checks that its encoding survives in
        // the three formats.
        for (const char* name : {"out/Lake 0000.tif", "out/Lake 0000.jpg", "out/Lake 0000.dng"})
            EXPECT_THAT(Ask("exiv2 -q -pi", HostInHome(name)), HasSubstr("Zoë")) << name;

        // A JPEG file holds no inks, but looks like the print that the preview shows.
        user.Select(user.Control(Form(), kModeCombo), "CMYK");
        WaitForPicture(user);
        SaveAs(user, "print.jpg");
        const ImagePixels print = Load("print.jpg");
        const COLORREF shown = user.GetPixel(View(), ToView({0.5, 0.3}));
        const std::size_t middle = 3 * std::size_t(print.height / 2 * print.width + print.width / 2);
        EXPECT_NEAR(print.samples[middle], GetRValue(shown), 15);
        // Blue lies two samples behind red. Comparing both ends of the RGB triple reveals swapped
        // channels as well as wrong colours.
        EXPECT_NEAR(print.samples[middle + 2], GetBValue(shown), 15);
    });
}

TEST_F(BankJourney, TheFormAndTheBrowserSaveTheSameFile) {
    Attach<CSimulatedEditionBack>({{"L1"}});
    std::filesystem::create_directory(HostInHome("out"));
    Run([&](User& user) {
        CThumbnailHandlerPC& bank = OpenBank(user);
        SelectOnly(bank, List(bank));
        PressInImport(user, "Show");
        // The batch names its file after the capture, so the base name is needed to find it, while
        // the form's file gets a name of its own.
        const std::string name = CRawImageFile(Flow().GetCurrentImageSpec()).GetBaseName();
        Save(user, List(Folder()), "Normal");
        // The sensor's 2584 rows are 430 * 6 + 4, so a height derived from the preview's rows
        // would lose the last four.
        SaveAs(user, "direct.tif");
        // The preview's rows, each of which stands for six, would be 2580.
        EXPECT_EQ(Ask("identify -quiet -format %wx%h", HostInHome("direct.tif")), "3876x2584");
        // Comparing inside EXPECT_TRUE keeps a failure from printing two whole image files, as
        // EXPECT_EQ would.
        EXPECT_TRUE(ReadFile(HostInHome("direct.tif")) == ReadFile(HostInHome("out/" + name + ".tif")));
    });
}

TEST_F(BankJourney, AFailedTransferLeavesTheCropForTheNextCapture) {
    Attach<CSimulatedBankBack>({{"Lake"}});
    Run([&](User& user) {
        // The crop is drawn on a capture in the first Run and must still be in force in the
        // second, where no picture has been opened yet.
        Press(user, kCaptureButton);
        user.Drag(View(), ToView({0.2, 0.2}), ToView({0.7, 0.6}));
        WaitForPicture(user);
    });
    Run([&](User& user) {
        SelectOnly(OpenBank(user), {"Lake"});
        const double width = GetImageDescription()->GetCropWidth();
        ASSERT_TRUE(GetImageDescription()->HasCrop());
        // The fault is set after the list has been read, so that OpenBank succeeds and the
        // transfer of the picture is what fails.
        m_back->Inject({.kind = Fault::Kind::SenseError, .after = 3, .count = 3});
        user.ExpectBox("");
        PressInImport(user, "Show");
        // Proves that the transfer did fail; had the picture been shown, the crop checked below
        // might be that picture's own.
        ASSERT_FALSE(Flow().IsFileShown());
        Press(user, kCaptureButton);
        // The crop's width was noted before the failure and has to apply to the next capture
        // unchanged.
        EXPECT_NEAR(GetImageDescription()->GetCropWidth(), width, 0.01);
    });
}

TEST_F(BankJourney, ASizeThatIsTypedBeforeAPictureIsShownIsMeantForThePictures) {
    Attach<CSimulatedBankBack>({{"Lake"}});
    std::filesystem::create_directory(HostInHome("out"));
    Run([&](User& user) {
        SelectOnly(OpenBank(user), {"Lake"});
        Transfer(user, "Selection Only", false);
        // The width typed next must have no shown picture to belong to, or the journey would test
        // something else.
        ASSERT_FALSE(Flow().IsFileShown());
        user.Enter(user.Control(Form(), FormItem::kWidth), "7.62");
        const int resolution = GetImageDescription()->GetResolution();
        // With individual settings off, the batch takes the size from the form instead of from
        // each picture.
        Folder().GetSaveOptions().m_bIndividualSettings = false;
        Save(user, List(Folder()), "Normal");
        // 7.62 cm are 3 inches, so the file is three times the resolution wide: 900 pixels at 300
        // per inch, for example.
        EXPECT_NEAR(Load("out/Lake 0000.tif").width, 3 * resolution, 1);
    });
}

TEST_F(BankJourney, TheEditionBacksFilesAreFetchedAndDeleted) {
    Attach<CSimulatedEditionBack>({{"L1"}, {"L2", 90}});
    Run([&](User& user) {
        CThumbnailHandlerPC& bank = OpenBank(user);
        ASSERT_EQ(bank.GetImageCount(), 2);
        const auto countFiles = [&] {
            return dynamic_cast<CSimulatedEditionBack&>(*m_back).GetFileNames().size();
        };
        // The number of files is compared with this starting value instead of a fixed one, so the
        // journey does not depend on what else the back lists.
        const std::size_t before = countFiles();
        SelectOnly(bank, {List(bank).front()});
        PressInImport(user, "Properties...");
        CWnd& properties = user.WaitForWindow("Properties");
        // If the point had the colour of the surround, no thumbnail would have been drawn there.
        EXPECT_NE(user.GetPixel(properties, {60, 25}), Look::kPhotoSurround) << "the thumbnail's sky";
        user.Do([&] { properties.SendMessage(WM_CLOSE); });
        Transfer(user, "Selection Only", true);
        EXPECT_EQ(countFiles(), before - 1);
        ASSERT_EQ(bank.GetImageCount(), 1);
        SelectOnly(bank, List(bank));
        PressInImport(user, "Show");
        user.SavePicture("edition_image_opened");
        // One picture came through the dialog and the other through "Show", so the folder now has
        // both.
        EXPECT_EQ(Folder().GetImageCount(), 2);
        // The capture is read again and the bank's list rebuilt, and the picture has to be
        // recognised as fetched from its file. Both pictures are then gone from the visible list.
        user.Do([] { Folder().RefreshFile(Flow().GetCurrentImageSpec(), false, true); });
        bank.RebuildVisibleList();
        EXPECT_THAT(List(bank), IsEmpty());
    });
}

// All edition backs name their files alike.
TEST_F(BankJourney, AnotherEditionBackOnTheCableLosesNoFileAndIsListedAnew) {
    Attach<CSimulatedEditionBack>({{"L1"}, {"L2"}});
    Run([&](User& user) {
        CThumbnailHandlerPC& bank = OpenBank(user);
        const auto countFiles = [&] {
            return dynamic_cast<CSimulatedEditionBack&>(*m_back).GetFileNames().size();
        };
        const std::size_t before = countFiles();
        // The identity is noted because name and count cannot tell the two backs apart.
        const std::uint64_t former = bank.GetImage(0)->GetCaptureIdentity();
        SelectOnly(bank, {List(bank).front()});
        user.ExpectBox("could not be deleted", IDOK);
        // The exchange and the deletion share one Do, with no wait between them for the list to be
        // read anew. The deletion thus works from the former back's list and must refuse, or it
        // would hit a file of the same name in the other back.
        user.Do([&] {
            m_back->BecomeAnother(4711);
            EXPECT_EQ(bank.DeleteSelectedFromBank(), 0);
        });
        // The count alone would be satisfied at once, since the former list had two pictures as
        // well; the changed identity shows that the list is new.
        user.WaitUntil(
            [&] { return bank.GetImageCount() == 2 && bank.GetImage(0)->GetCaptureIdentity() != former; });
        EXPECT_EQ(countFiles(), before);
    });
}

TEST_F(BankJourney, TheShownCaptureIsRenamedProcessedAndUnprocessed) {
    Attach<CSimulatedEditionBack>({{"L1"}});
    Run([&](User& user) {
        CThumbnailHandlerPC& bank = OpenBank(user);
        SelectOnly(bank, List(bank));
        PressInImport(user, "Show");
        CThumbnailJobOptions options;
        options.m_bNeutralise = false;
        options.m_bRename = true;
        options.m_RenameBase = "P";
        // The same capture is renamed twice, so the folder has a single entry each time while the
        // number moves on from 1 to 2.
        for (const auto& [processing, name] :
             {std::pair(JobProcessing::kProcess, "P 0001.qvx"), {JobProcessing::kUnprocess, "P 0002.qvx"}}) {
            options.m_Processing = processing;
            user.Do([&] { Folder().RunModifyJob(options, nullptr, true); });
            WaitForTasks(user);
            ASSERT_EQ(List(Folder()), Names{name});
            // The shown picture has to follow its file to the new name; a stale spec would point
            // to a file that no longer exists.
            EXPECT_EQ(Flow().GetCurrentImageSpec().GetName(), name);
            // The browser's record and the shown picture each keep this state, and the two must
            // agree after the job.
            EXPECT_EQ(Folder().IsUnprocessedCapture(InFolder(name)), processing == JobProcessing::kUnprocess);
            EXPECT_EQ(Flow().IsCurrentUnprocessed(), processing == JobProcessing::kUnprocess);
        }
    });
}

TEST_F(BankJourney, TheGreyDeleteEntryOfModifyCreatesNoPreset) {
    Attach<CSimulatedEditionBack>({{"L1"}});
    Run([&](User& user) {
        CThumbnailHandlerPC& bank = OpenBank(user);
        SelectOnly(bank, List(bank));
        PressInImport(user, "Show");
        SelectOnly(Folder(), List(Folder()));
        PressInBrowser(user, "Modify...");
        CWnd& dialog = user.WaitForWindow("Modify");
        user.Click(user.Control(dialog, 1012));
        CWnd& list = user.Control(dialog, 2071);
        // The entry is a disabled one, and selecting it must have no effect.
        user.Select(list, "<D!>Delete...");
        // A modal question would disable the dialog that it belongs to, so an enabled dialog means
        // that no question is open.
        ASSERT_TRUE(dialog.IsWindowEnabled()) << "nothing is asked";
        EXPECT_EQ(list.GetWindowText(), "Shown Image");
        user.Click(user.Control(dialog, IDCANCEL));
    });
}

TEST_F(BankJourney, TheImageMenuWorksOnTheShownCapture) {
    Attach<CSimulatedEditionBack>({{"L1"}});
    Run([&](User& user) {
        CThumbnailHandlerPC& bank = OpenBank(user);
        SelectOnly(bank, List(bank));
        PressInImport(user, "Show");
        // The main window is brought to the front first, because other windows, such as the import
        // window, may have been used last.
        const auto choose = [&](const char* command) {
            user.Do([&] { user.MainWindow().SetForegroundWindow(); });
            user.Choose(command);
        };
        const CFileSpec file = Flow().GetCurrentImageSpec();
        const CDateTime taken = CRawImageFile(file).GetCaptureDate();
        // The gains are copied, since the ones in the flow change below. The preset created next
        // is made from these values.
        const NeutralGains gains = *Flow().GetCurrentNeutralGains();
        choose("Image > Neutralize > Create Preset");
        // The name is typed without addressing a control, so the place for it has to be open and
        // ready before the first key.
        user.WaitUntilIdle();
        user.Type("Daylight");
        user.Press(VK_RETURN);
        // Processing comes first and unprocessing second, so both directions are covered, and the
        // file as well as the shown picture must report the new state.
        for (const bool unprocess : {false, true}) {
            choose(unprocess ? "Image > Unprocess" : "Image > Process");
            WaitForTasks(user);
            EXPECT_EQ(CRawImageFile(file).IsUnprocessedCapture(), unprocess);
            EXPECT_EQ(Flow().IsCurrentUnprocessed(), unprocess);
        }

        // A red gain of 3 moves the picture away from the preset, so that applying "Daylight"
        // afterwards has a visible effect to check.
        user.Do([] { Folder().NeutraliseSelected(CNeutralization("Red", false, 3, 1, 1)); });
        WaitForTasks(user);
        PressInBrowser(user, "Approve");
        user.Choose("Image > Neutralize > Daylight", GetApp()->GetBrowserWindow());
        WaitForTasks(user);
        EXPECT_NEAR(Flow().GetCurrentNeutralGains()->at(0), gains[0], 0.01);
        EXPECT_TRUE(CRawImageFile(file).IsApproved());
        // Approval and capture date are not part of a neutralization and must survive the
        // rewriting of the file.
        EXPECT_TRUE(CRawImageFile(file).GetCaptureDate().IsEqual(taken));

        Folder().GetJobOptions().m_GroupOpen.fill(true);
        // With nothing selected in the browser, the command has to work on the shown capture.
        SelectOnly(Folder(), {});
        choose("Image > Modify");
        CWnd& dialog = user.WaitForWindow("Modify");
        user.Click(user.Control(dialog, 1014));
        user.Enter(user.Control(dialog, 1662), "Ann");
        user.Click(user.Control(dialog, IDOK));
        WaitForTasks(user);
        EXPECT_EQ(CRawImageFile(file).GetIPTCTag(CTagIPTC::kByline).GetText(), "Ann");
    });
}

TEST_F(BankJourney, ATransferThatTheDiskCannotHoldIsNotBegun) {
    Attach<CSimulatedBankBack>({{"L1"}});
    Run([&](User& user) {
        CThumbnailHandlerPC& bank = OpenBank(user);
        // Stands in for the capture folder and reports 72 * 1024 - 1 = 73727 KB of free space, one
        // kilobyte less than 72 MB, which has to be too little for the single picture.
        struct TightFolder : CThumbnailHandlerPC {
            TightFolder() : CThumbnailHandlerPC(nullptr) {}
            std::int64_t GetFreeSpaceKB() override { return (42 + 30) * 1024 - 1; }
        } tight;
        user.ExpectBox("not enough disk space to transfer");
        user.Do([&] {
            CThumbnailHandler* folder = Flow().ExchangeThumbnailHandler(&tight);
            CProgress progress;
            EXPECT_FALSE(
                bank.TransferFromImageBank({.scope = JobScope::kAll, .deleteAfter = true}, progress));
            Flow().ExchangeThumbnailHandler(folder);
        });
        user.WaitUntilIdle();
        // Deletion was asked for, but a transfer that was not begun must not remove anything.
        EXPECT_EQ(CountStored(), 1U);
    });
}

TEST_F(BankJourney, ThePhotographerGoesOnWhileImagesAreLoaded) {
    Attach<CSimulatedBankBack>({{"L1"}, {"L2"}, {"L3"}, {"L4"}, {"L5"}, {"L6"}});
    Run([&](User& user) {
        CThumbnailHandlerPC& bank = OpenBank(user);
        user.Click(user.Control(Import(), "Load..."));
        CWnd& dialog = user.WaitForWindow("Load Images");
        // The shutter is pressed while the dialog is open, and the capture must reach the folder
        // without waiting for the dialog to be closed.
        m_back->PressShutter();
        user.WaitUntil([] { return ListDisk(HostInFolder("")).size() == 1 && !CBusyLock::IsBusy(); });
        user.Click(user.Control(dialog, IDCANCEL));

        // Static because std::min takes it by reference, and a local struct cannot refer in that
        // way to an automatic variable of the enclosing function.
        static constexpr std::size_t kShots = 5;
        struct OneShotPerImage : CProgress {
            explicit OneShotPerImage(CSimulatedBack& back) : back(back) {}
            // The transfer's own questions about cancelling serve as the clock. A call presses the
            // shutter at most once, when more pictures have been loaded than shots taken, up to
            // five: with two loaded and one shot so far, the second follows. The prefix "L " tells
            // loaded pictures from captures.
            bool CheckCancel() override {
                const auto isLoaded = [](const std::string& name) { return name.starts_with("L "); };
                const auto loaded = std::ranges::count_if(ListDisk(HostInFolder("")), isLoaded);
                if (shots < std::min<std::size_t>(loaded, kShots)) {
                    ++shots;
                    back.PressShutter();
                }
                return false;
            }
            CSimulatedBack& back;
            std::size_t shots = 0;
        } progress(*m_back);
        bool isDone = false;
        user.Do([&] {
            EXPECT_TRUE(bank.TransferFromImageBank({.scope = JobScope::kAll}, progress));
            isDone = true;
        });
        // One capture from the open dialog, six loaded pictures and five shots make 12 files. The
        // last captures may arrive after the transfer has ended, so this waits instead of checking
        // once.
        user.WaitUntil([&] { return isDone && ListDisk(HostInFolder("")).size() == 1 + 6 + kShots; });
    });
}

TEST_F(BankJourney, APictureWhoseFileWasTakenAwayStaysInTheBack) {
    Attach<CSimulatedBankBack>({{"L1"}});
    Run([&](User& user) {
        CThumbnailHandlerPC& bank = OpenBank(user);
        // Takes the loaded file away whenever the transfer asks about cancelling. Removing a file
        // that does not exist yet is no error, so early calls do no harm.
        struct HotFolder : CProgress {
            bool CheckCancel() override {
                std::filesystem::remove(file);
                return false;
            }
            std::string file = HostPath(InFolder("L 0001.qvx").GetFullPath());
        } progress;
        user.ExpectBox("L1");
        user.Do([&] {
            // The picture was written but is gone again before the transfer ends, so it counts as
            // not loaded and must not be deleted from the back.
            EXPECT_FALSE(
                bank.TransferFromImageBank({.scope = JobScope::kAll, .deleteAfter = true}, progress));
        });
        user.WaitUntilIdle();
        EXPECT_EQ(CountStored(), 1U);
    });
}

TEST_F(BankJourney, APictureThatWasOpenedFromElsewhereIsNotInTheFolder) {
    Attach<CSimulatedBankBack>({{"Img0012"}, {"Img0013"}});
    Run([&](User& user) {
        OpenBank(user);
        Transfer(user, "All", false);
        std::filesystem::create_directory(HostInHome("other"));
        // The capture leaves the folder but is then opened from its new place. Being shown must
        // not make it count as a picture of the folder.
        std::filesystem::rename(HostInFolder("Img 0013.qvx"), HostInHome("other/Img 0013.qvx"));
        user.WaitUntil([] { return List(Folder()) == Names{"Img 0012.qvx"}; });
        user.Do([this] { Form().ShowImage(MakeFileSpec(InHome("other/Img 0013.qvx"))); });
        WaitForTasks(user);
        Transfer(user, "All", true);
        // Img0013 is fetched a second time and joins Img 0012.qvx. In the back Img0012 remains, as
        // it was already in the folder and thus not part of this transfer.
        EXPECT_EQ(ListDisk(HostInFolder("")).size(), 2U);
        EXPECT_EQ(CountStored(), 1U);
    });
}

TEST_F(BankJourney, TheNameOfAPictureThatAScriptHasFetchedIsNotGivenAgain) {
    Attach<CSimulatedBankBack>({{"L1"}, {"L2"}});
    Run([&](User& user) {
        CThumbnailHandlerPC& bank = OpenBank(user);
        for (const char* picture : {"L1", "L2"}) {
            SelectOnly(bank, {picture});
            // Both rounds ask for the same name and the same number, 41.
            Transfer(user, "Selection Only", true, "Trip");
            const Names loaded = ListDisk(HostInFolder(""));
            ASSERT_EQ(loaded.size(), 1U);
            // The file is moved away as a script would do it, and the folder is empty again before
            // the next round.
            std::filesystem::rename(HostInFolder(loaded[0]), HostInHome(loaded[0]));
            user.WaitUntil([] { return List(Folder()).empty(); });
        }
        EXPECT_TRUE(FileOrFolderExists(InHome("Trip 0041.qvx")));
        // The second picture gets the letter although the folder no longer holds "Trip 0041.qvx".
        // The name has to be remembered, or the script's next move would overwrite the first
        // picture.
        EXPECT_TRUE(FileOrFolderExists(InHome("Trip 0041a.qvx")));
    });
}

TEST_F(BankJourney, AFileOnAMemoryCardIsConvertedAndLeavesTheBackAlone) {
    Attach<CSimulatedBankBack>({{"L1"}});
    std::filesystem::create_directory(HostInHome("card"));
    const std::vector<std::uint8_t> bytes = MakeEditionRawFile(8, 4, [](EditionDirectories directories) {
        CIPTCHandler texts;
        texts.AddTag({CTagIPTC::kApplicationRecord, CTagIPTC::kCaption, "The mayor's speech"});
        texts.AddTag({CTagIPTC::kApplicationRecord, CTagIPTC::kKeywords, "town hall"});
        texts.Write(directories.first);
        // The artist is a tag outside the IPTC block and is expected to arrive as the byline of
        // the capture.
        directories.first.AddStringTag(kTagArtist, "Zoe Mueller");
    });
    for (const char* folder : {"stick/old", "stick/new"})
        std::filesystem::create_directories(HostInHome(folder));
    // Inserting a std::string writes it by its length, so zero bytes in the raw data are kept.
    for (const char* file : {"card/L1.DNG", "stick/old/L2.DNG"})
        std::ofstream(HostInHome(file)) << std::string(bytes.begin(), bytes.end());
    Run([&](User& user) {
        CThumbnailHandlerPC& bank = OpenBank(user);
        user.Do([&] { Import().SwitchToFolder(InHome("card") + "\\", true); });
        user.WaitUntil([&] { return List(bank) == Names{"L1.DNG"}; });
        SelectOnly(bank, {"L1.DNG"});
        // A colleague's, of which the card knows nothing.
        user.Do([&] { m_back->BecomeAnother(4711); });
        // The back counts as in use before the exchange as well, so the journey first waits for it
        // to drop out and then for its return.
        user.WaitUntil([] { return !Form().IsCameraInUse(); });
        user.WaitUntil([] { return Form().IsCameraInUse(); });
        // Whoever formats the card later would have nothing.
        CIconWindow& thumbnails = *GetApp()->GetBrowserWindow();
        // The capture folder is noted before the browser is moved onto the card, as it is needed
        // again for the transfer that succeeds.
        const CString folder = Folder().GetCurrentFolder().GetFullPath();
        user.Do([&] { thumbnails.SwitchToFolder(InHome("card") + "\\", true); });
        user.ExpectBox("onto this card");
        Transfer(user, "All", true);
        EXPECT_THAT(ListDisk(HostInHome("card")), ElementsAre("L1.DNG"));
        {
            // Makes the stick a removable volume until the end of this block. Source and target
            // are different folders here, yet on the same volume, and that must be refused too.
            const SimulatedVolume stick(InHome("stick"), DRIVE_REMOVABLE);
            user.Do([&] { Import().SwitchToFolder(InHome("stick/old") + "\\", true); });
            user.WaitUntil([&] { return List(bank) == Names{"L2.DNG"}; });
            user.Do([&] { thumbnails.SwitchToFolder(InHome("stick/new") + "\\", true); });
            user.ExpectBox("onto this card");
            Transfer(user, "All", true);
            EXPECT_THAT(ListDisk(HostInHome("stick/old")), ElementsAre("L2.DNG"));
        }
        user.Do([&] { Import().SwitchToFolder(InHome("card") + "\\", true); });
        user.WaitUntil([&] { return List(bank) == Names{"L1.DNG"}; });
        user.Do([&] { thumbnails.SwitchToFolder(folder, true); });
        // With the target off the card the same transfer goes through, and the card's file is
        // deleted afterwards.
        Transfer(user, "All", true);
        CRawImageFile loaded(InFolder("L 0001.qvx"));
        EXPECT_EQ(loaded.GetIPTCTag(CTagIPTC::kCaption).GetText(), "The mayor's speech");
        EXPECT_EQ(loaded.GetIPTCTag(CTagIPTC::kKeywords).GetText(), "town hall");
        EXPECT_EQ(loaded.GetIPTCTag(CTagIPTC::kByline).GetText(), "Zoe Mueller");
        EXPECT_EQ(CRawImageFile(InFolder("L 0001.qvx")).GetRawSampleCount(), 200U);
        EXPECT_THAT(ListDisk(HostInHome("card")), IsEmpty());
        // The pictures came from the card, so deleting after loading must not touch the one in the
        // connected back.
        EXPECT_EQ(CountStored(), 1U);

        // The next card's files have the same names. It comes while the user still chooses what to load.
        const std::string file = HostInHome("card/L1.DNG");
        // Writes the same bytes under the same name and sets the file's age. The time of writing
        // is thus what distinguishes one card from the next.
        const auto exchange = [&](int hours) {
            std::ofstream(file) << std::string(bytes.begin(), bytes.end());
            std::filesystem::last_write_time(
                file, std::filesystem::file_time_type::clock::now() - std::chrono::hours(hours));
        };
        exchange(3);
        // As after a new start, which reads the captures again.
        user.Do([] { EXPECT_TRUE(Folder().ReadFileAgain(InFolder("L 0001.qvx"))); });
        PressInImport(user, "Update");
        user.WaitUntil([&] { return bank.GetImageCount(ImageList::kFull) == 1; });
        // The file is in the full list but counts as loaded as long as its capture is in the
        // folder. Once the capture is removed, it is offered again.
        EXPECT_FALSE(bank.HasImagesToTransfer(JobScope::kAll));
        std::filesystem::remove(HostInFolder("L 0001.qvx"));
        user.WaitUntil([] { return Folder().GetImageCount(ImageList::kFull) == 0; });
        PressInImport(user, "Update");
        user.WaitUntil([&] { return List(bank) == Names{"L1.DNG"}; });
        SelectOnly(bank, {"L1.DNG"});
        user.Click(user.Control(Import(), "Load..."));
        CWnd& dialog = user.WaitForWindow("Load Images");
        user.Select(user.Control(dialog, 1851), "All");
        user.ExpectBox("could not be loaded");
        // The card is exchanged and the dialog confirmed within one Do, so the list still
        // describes the file that was 3 hours old when the load begins. The one now present is 2
        // hours old, so it must be neither loaded nor deleted.
        user.Do([&] {
            exchange(2);
            dialog.SendMessage(WM_COMMAND, IDOK);
        });
        WaitForTasks(user);
        EXPECT_THAT(ListDisk(HostInHome("card")), ElementsAre("L1.DNG"));
    });
}

// The computer may have slept meanwhile.
TEST_F(BankJourney, ACardThatComesDuringATransferIsLeftAlone) {
    Attach<CSimulatedBankBack>({{"S1"}});
    std::filesystem::create_directory(HostInHome("card"));
    Run([&](User& user) {
        const auto putCard = [&](int hoursAgo) {
            const std::vector<std::uint8_t> bytes = MakeEditionRawFile(8, 4);
            for (const std::string& file : {HostInHome("card/L1.DNG"), HostInHome("card/L2.DNG")}) {
                std::ofstream(file) << std::string(bytes.begin(), bytes.end());
                std::filesystem::last_write_time(
                    file, std::filesystem::file_time_type::clock::now() - std::chrono::hours(hoursAgo));
            }
        };
        struct NextCard : CProgress {
            bool CheckCancel() override {
                // The first file vanishes from the card once it has been loaded and deleted. That
                // is the moment when both files are written anew, 1 hour old instead of 5.
                if (!std::filesystem::exists(first)) put();
                return false;
            }
            // A local struct cannot use the journey's variables by itself, so the path and the
            // action are handed to it before the transfer starts.
            std::string first;
            std::function<void()> put;
        } progress;
        progress.first = HostInHome("card/L1.DNG");
        progress.put = [&] { putCard(1); };
        putCard(5);
        LoadFirstOfTwoFromCard(user, progress);
        user.WaitUntilIdle();
        EXPECT_THAT(ListDisk(HostInFolder("")), ElementsAre("L 0001.qvx"));
        // L2 of the new card has the expected name but another time, so it is not taken for the
        // listed one. Both files of the new card stay.
        EXPECT_THAT(ListDisk(HostInHome("card")), ElementsAre("L1.DNG", "L2.DNG"));
    });
}

TEST_F(BankJourney, TheEmptyPlaceOfADiskThatWasPulledOutTakesNoPicture) {
    Attach<CSimulatedBankBack>({{"S1"}});
    std::filesystem::create_directory(HostInHome("card"));
    const std::vector<std::uint8_t> bytes = MakeEditionRawFile(8, 4);
    for (const char* name : {"card/L1.DNG", "card/L2.DNG"})
        std::ofstream(HostInHome(name)) << std::string(bytes.begin(), bytes.end());
    Run([&](User& user) {
        struct PulledDisk : CProgress {
            bool CheckCancel() override {
                // Acts once: not before the first picture has arrived and left the card, and not
                // again after the folder has been moved. An empty directory then takes its place,
                // as an empty mount point would.
                if (std::filesystem::exists(first) || std::filesystem::exists(away)) return false;
                std::filesystem::rename(folder, away);
                std::filesystem::create_directory(folder);
                return false;
            }
            std::string first, folder, away;
        } progress;
        progress.first = HostInHome("card/L1.DNG");
        // The folder's path ends in a separator, which parent_path takes off; the result is the
        // folder itself and not the one above it.
        progress.folder = std::filesystem::path(HostInFolder("")).parent_path();
        progress.away = HostInHome("away");
        LoadFirstOfTwoFromCard(user, progress);
        // L2 must not be written into the empty directory, and so it stays on the card. L1 is safe
        // with the folder that was moved.
        EXPECT_THAT(ListDisk(HostInHome("card")), ElementsAre("L2.DNG"));
        EXPECT_THAT(ListDisk(progress.away), ElementsAre("L 0001.qvx"));
    });
}

// For docs/speeds.md.
TEST_F(BankJourney, DISABLED_Speed) {
    Attach<CSimulatedBankBack>({{"Lake"}});
    Run([&](User& user) {
        SelectOnly(OpenBank(user), {"Lake"});
        Transfer(user, "Selection Only", false);
        Names names = List(Folder());
        // Nineteen copies and the original make 20 pictures. The wait after the loop keeps the
        // work of listing them out of the measured times.
        for (int copy = 1; copy < 20; ++copy) {
            names.push_back("Copy " + std::to_string(copy) + ".qvx");
            std::filesystem::copy_file(HostInFolder(names[0]), HostInFolder(names.back()));
            user.Do([&] { Folder().RefreshFile(InFolder(names.back()), false, false); });
        }
        WaitForTasks(user);
        const auto measure = [](const char* what, const std::function<void()>& action) {
            const auto start = std::chrono::steady_clock::now();
            action();
            const std::chrono::duration<double> wall = std::chrono::steady_clock::now() - start;
            // On Linux ru_maxrss is in kilobytes, so dividing by 1024 gives megabytes. It is the
            // peak since the process started, so a later line cannot show less than an earlier
            // one, and programs started from here are not included.
            rusage usage;
            getrusage(RUSAGE_SELF, &usage);
            std::printf("%-22s %5.2f s, peak %4ld MB\n", what, wall.count(), usage.ru_maxrss / 1024);
            std::fflush(stdout);
        };
        for (const char* mode : {"Normal", "DNG"}) {
            std::filesystem::create_directory(HostInHome(mode));
            // The mode doubles as the name of the target folder, which the last measurement relies
            // on when it reads the folder "DNG".
            measure(mode, [&] { Save(user, names, mode, mode); });
        }
        // The names contain spaces, as in "Copy 1.dng", so xargs splits at line ends only. It runs
        // after the loop because it needs the DNG files saved there.
        measure("dcraw_emu, 8 at a time", [&] {
            Ask("sh -c 'ls \"$0\"/*.dng | xargs -d \"\\n\" -P 8 -n 1 dcraw_emu -T -q 3'", HostInHome("DNG"));
        });
    });
}

}  // namespace
