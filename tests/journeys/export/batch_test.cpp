// Several scans are changed and saved in one run, and no file is lost on the way.
#include <linux/capability.h>
#include <sys/syscall.h>

#include "Win/Source/framework/application_state.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/preview/controls/form_items.h"
#include "engine/capture/browser/thumbnail_job_options.h"
#include "engine/foundation/threads/progress.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_description.h"
#include "engine/imagemodel/setups/setup_handler.h"
#include "platform/colour/profile_files.h"
#include "platform/window/dialogs/message_box.h"
#include "tests/journeys/export/export_studio.h"
#include "tests/support/engine/capture_file_fixture.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// Control numbers in the "Batch save" dialog. StartSaving chooses the text "Normal", "Preview" or
// "Layers" in the first; the second is the button that the tests press once the other choices are
// made.
constexpr UINT kSaveMode = 1696;
constexpr UINT kSave = 1258;

// Afterwards the rights of folders hold for this thread, also when the tests run as an administrator.
void DropPrivileges() {
    // The zero is the process id and means the calling thread. Threads that already run keep their
    // rights, so the function has to be called on the very thread that will touch the files; the
    // test does this through user.Do.
    __user_cap_header_struct header{_LINUX_CAPABILITY_VERSION_3, 0};
    // Version 3 of the header spreads the 64 capability bits over two structures, so the kernel
    // reads two of them even if all are zero. Cleared permitted bits cannot be taken back later by
    // the thread.
    __user_cap_data_struct none[2]{};
    ASSERT_EQ(syscall(SYS_capset, &header, none), 0);
}

// The tests hand their steps to Run and mostly begin with MakeScans. GiveSetting and StartSaving
// return a dialog that is still open, so a test can fill in more, or change the folder beneath it,
// before it confirms. Expected boxes and file dialogs must be announced before the action that
// brings them up, because that action is answered from the announcement. Files are read back only
// after WaitForTasks, since the jobs outlast the click.
class BatchJourney : public ExportStudio {
protected:
    // The holder has to be in place before MakeScans ticks kUseFeeder in the scan window.
    BatchJourney() { Insert(Holder::SlideFeeder); }

    // Shows the picture and leaves it with that crop.
    static void Crop(User& user, const char* name, double right) {
        // The drag needs the picture on the view, hence the wait in between. The crop reaches from
        // 0.2 to the given right edge, so 0.5 gives 0.3 of the width and 0.9 gives 0.7. Tests that
        // read this crop from the file show another picture first.
        user.Do([&] { Form().ShowImage(InFolder(name)); });
        WaitForPicture(user);
        user.Drag(View(), ToView({0.2, 0.2}), ToView({right, 0.8}));
        WaitForPicture(user);
    }
    // The Modify dialog, in which these pictures are to get a setting.
    static CWnd& GiveSetting(User& user, const Names& pictures) {
        SelectOnly(Folder(), pictures);
        // This is set before the button is pressed, so that the dialog opens with its groups
        // unfolded and their controls can be clicked.
        Folder().GetJobOptions().m_GroupOpen.fill(true);
        PressInBrowser(user, "Modify...");
        CWnd& dialog = user.WaitForWindow("Modify");
        // A click toggles the box. It ends up ticked only because the dialog opens without its
        // former ticks, which TheSelectionGetsASettingTextsAndNames checks.
        user.Click(user.Control(dialog, 1815));
        return dialog;
    }

    // "a.qvx", "b.qvx" and "c.qvx" in place of one small scan, which is no longer shown.
    static void MakeScans(User& user) {
        user.WaitUntilIdle();
        Preferences().SetQvxDPIResize(6);
        CWnd& window = OpenScanWindow(user);
        user.Click(user.Control(window, kUseFeeder));
        user.Click(user.Control(window, kScan));
        WaitForTasks(user);
        // SendMessage returns only when the message has been handled, so the scan window is done
        // with closing before the scan's file is looked up and copied.
        user.Do([&] { window.SendMessage(WM_CLOSE); });
        const CFileSpec scan = Flow().GetCurrentImageSpec();
        for (const char* name : {"a.qvx", "b.qvx", "c.qvx"}) {
            // The copies are equal byte by byte, so a difference that a test finds later comes
            // from its own steps, and one scan can serve as the measure for another. The refresh
            // enters the copy in the list without waiting for the folder to be noticed as changed.
            std::filesystem::copy_file(HostPath(scan.GetFullPath()), HostInFolder(name));
            user.Do([&] { Folder().RefreshFile(InFolder(name), false, false); });
        }
        // Another picture must be shown before the scan is removed. From here on "a.qvx" is the
        // shown picture, and tests that change the brightness or draw a crop right after MakeScans
        // change that one.
        user.Do([] { Form().ShowImage(InFolder("a.qvx")); });
        user.Do([&] { Flow().RemoveFile(scan); });
        WaitForTasks(user);
        ASSERT_THAT(List(Folder()), ElementsAre("a.qvx", "b.qvx", "c.qvx"));
        // The order in the list decides which picture gets which number when several are renamed,
        // so it is fixed here to a, b, c.
        Folder().SetSortKey(SortKey::kName);
        Folder().SetSortDescending(false);
        Folder().SortList();
    }

    // The dialog stays open, and nothing is saved until the caller clicks kSave. Callers that need
    // no further choice put this call straight into that click, after they have announced the file
    // dialog.
    static CWnd& StartSaving(User& user, const Names& names, const char* mode) {
        SelectOnly(Folder(), names);
        PressInBrowser(user, "Save...");
        CWnd& dialog = user.WaitForWindow("Batch save");
        user.Select(user.Control(dialog, kSaveMode), mode);
        return dialog;
    }
};

// A letter behind the number makes no other name.
TEST_F(BatchJourney, CaptionsFollowNamesThatOnlyDifferInTheirNumbers) {
    Run([&](User& user) {
        for (const std::string name : {"Swim 0000", "Swim 0000a"}) {
            TestCapture().Write(InFolder(name + ".qvx"));
            CRawImageFile file(InFolder(name + ".qvx"));
            // The caption is the file's own name without its ending. Both names are the same apart
            // from number and letter, so such captions count as mere names and are renamed along.
            // The next test has the other case: "a" and "b" differ in more than a number, and
            // their captions stay.
            file.SetIPTCTag(CTagIPTC::kApplicationRecord, CTagIPTC::kCaption, name);
            ASSERT_EQ(file.SaveIPTC(), RawFileStatus::kOK);
            // The refresh comes after SaveIPTC, so that the folder works with the caption that is
            // in the file.
            user.Do([&] { Folder().RefreshFile(InFolder(name + ".qvx"), false, false); });
        }
        SelectOnly(Folder(), {"Swim 0000.qvx", "Swim 0000a.qvx"});
        Folder().GetJobOptions().m_GroupOpen.fill(true);
        PressInBrowser(user, "Modify...");
        CWnd& dialog = user.WaitForWindow("Modify");
        user.Click(user.Control(dialog, 1011));
        // Base and first number. The number is filled up to four digits and counts on in the order
        // of the list: "Chess" and 4 give "Chess 0004" and then "Chess 0005".
        user.Enter(user.Control(dialog, 1821), "Chess");
        user.Enter(user.Control(dialog, 1823), "4");
        user.Click(user.Control(dialog, IDOK));
        WaitForTasks(user);
        for (const std::string name : {"Chess 0004", "Chess 0005"})
            EXPECT_EQ(CRawImageFile(InFolder(name + ".qvx")).GetIPTCTag(CTagIPTC::kCaption).GetText(), name);
    });
}

// One job adds a setting, renames, and writes keywords and texts, while the list, the selection
// and a file's name change under the open dialog. What counts is the selection from when it was
// opened: "a.qvx" becomes "B_x 0007" and the former "b.qvx", by then called "bride.qvx", becomes
// "B_x 0008a".
TEST_F(BatchJourney, TheSelectionGetsASettingTextsAndNames) {
    Run([&](User& user) {
        MakeScans(user);
        CRawImageFile renamedLater(InFolder("b.qvx"));
        // The caption marks this picture, so it can be recognised after two renames and told from
        // the other one that takes over its name.
        renamedLater.SetIPTCTag(CTagIPTC::kApplicationRecord, CTagIPTC::kCaption, "b");
        ASSERT_EQ(renamedLater.SaveIPTC(), RawFileStatus::kOK);
        user.Do([] { Folder().RefreshFile(InFolder("b.qvx"), false, true); });
        CRawImageFile captioned(InFolder("a.qvx"));
        captioned.SetIPTCTag(CTagIPTC::kApplicationRecord, CTagIPTC::kCaption, "a");
        // This keyword has to be gone afterwards: the job replaces the list of keywords and does
        // not add to it, so "sea" stands at index 0 and index 1 is empty.
        captioned.SetIPTCTag(CTagIPTC::kApplicationRecord, CTagIPTC::kKeywords, "old");
        ASSERT_EQ(captioned.SaveIPTC(), RawFileStatus::kOK);
        // The temporary stream is closed at the end of the statement, so the file is complete. It
        // has the name that the second picture would get, but the folder was not told of it. The
        // renaming must look at the disk, and gives "B_x 0008a" instead of overwriting it.
        std::ofstream(HostInFolder("B_x 0008.qvx")) << "not listed";
        const std::string untouched = ReadFile(HostInFolder("c.qvx"));
        GetImageCorrection()->SetBrightness(17);
        // The crop is 0.75 - 0.25 = 0.5 of the width and 0.6 - 0.2 = 0.4 of the height. These two
        // shares are measured in the saved file at the end.
        user.Drag(View(), ToView({0.25, 0.2}), ToView({0.75, 0.6}));
        WaitForPicture(user);
        // Only the shown picture is mirrored. The other one gets its brightness and crop but must
        // not be turned over with it.
        Press(user, kMirror);

        SelectOnly(Folder(), {"a.qvx", "b.qvx"});
        Folder().GetJobOptions().m_GroupOpen.fill(true);
        Folder().GetJobOptions().m_Keywords = {"sea"};
        PressInBrowser(user, "Modify...");
        CWnd& dialog = user.WaitForWindow("Modify");
        // The boxes switch on the parts of the job, and the fields below only give their texts.
        // The slash in "B/x" cannot stand in a file name and becomes an underscore there, while
        // the dialog later offers the text as it was typed.
        for (const UINT box : {1815, 1011, 1014, 1868})
            user.Click(user.Control(dialog, box));
        for (const auto& [field, text] :
             {std::pair(1818, "Bright"), {1821, "B/x"}, {1823, "7"}, {1662, "Ann"}})
            user.Enter(user.Control(dialog, field), text);
        user.SavePicture("modify_dialog");
        // As a capture does that arrives meanwhile.
        SelectOnly(Folder(), {"a.qvx", "c.qvx"});
        // By somebody else, who gives the name to another picture at once.
        std::filesystem::rename(HostInFolder("b.qvx"), HostInFolder("bride.qvx"));
        TestCapture(250, 190).Write(InFolder("b.qvx"));
        // The job is confirmed only when the list knows the new name. By then "b.qvx" is a
        // different picture, which a job that went by the old name would change.
        user.WaitUntil([] { return Folder().FindImage(InFolder("bride.qvx")); });
        // Of the two chosen pictures only the former "b.qvx" has no crop. With yes it gets the
        // crop of the shown picture, which the saved size proves below.
        user.ExpectBox("without a crop: 1.", IDYES);
        user.Click(user.Control(dialog, IDOK));
        WaitForTasks(user);

        user.WaitUntil([] { return Folder().FindImage(InFolder("b.qvx")); });
        // The newcomer "b.qvx" and the unchosen "c.qvx" keep their names. The file "B_x 0008.qvx"
        // is on the disk but is still not among the listed pictures.
        EXPECT_THAT(List(Folder()), ElementsAre("B_x 0007.qvx", "B_x 0008a.qvx", "b.qvx", "c.qvx"));
        // Two pictures were selected while the dialog was open, and two still are: the job does
        // not bring back the selection that it worked on.
        EXPECT_EQ(Folder().CountSelected(), 2);
        EXPECT_EQ(ReadFile(HostInFolder("B_x 0008.qvx")), "not listed");
        EXPECT_TRUE(ReadFile(HostInFolder("c.qvx")) == untouched);
        // Names of their own are nowhere else.
        EXPECT_EQ(CRawImageFile(InFolder("B_x 0007.qvx")).GetIPTCTag(CTagIPTC::kCaption).GetText(), "a");
        EXPECT_EQ(CRawImageFile(InFolder("B_x 0008a.qvx")).GetIPTCTag(CTagIPTC::kCaption).GetText(), "b");
        EXPECT_THAT(user.MainWindow().GetWindowText().String(), HasSubstr("B_x 0007"));
        for (const char* name : {"B_x 0007.qvx", "B_x 0008a.qvx"}) {
            CRawImageFile file(InFolder(name));
            // One setting came with the scan, and the job has added one and made it the current
            // one.
            ASSERT_EQ(file.GetSettingCount(), 2);
            EXPECT_EQ(file.GetCurrentSetting()->GetName(), "Bright");
            EXPECT_EQ(file.GetCurrentSetting()->GetCorrection()->GetBrightness(), 17);
            // How a picture lies is its own.
            EXPECT_EQ(file.GetCurrentSetting()->GetDescription()->GetMirror(),
                      Flow().IsCurrentImage(file.GetFileSpec()));
            EXPECT_EQ(file.GetIPTCTag(CTagIPTC::kKeywords, 0).GetText(), "sea");
            EXPECT_EQ(file.GetIPTCTag(CTagIPTC::kKeywords, 1).GetText(), "");
        }

        // The texts are offered again, but neither the ticks nor a choice of other images than the selected.
        Folder().GetJobOptions().m_JobScope = JobScope::kAll;
        PressInBrowser(user, "Modify...");
        CWnd& next = user.WaitForWindow("Modify");
        // The dialog counts the two selected pictures and not the four in the list, although the
        // scope in the options was set to all of them.
        EXPECT_EQ(next.GetDlgItemText(1678), "2");
        EXPECT_EQ(next.GetDlgItemText(1821), "B/x");
        for (const UINT box : {1815, 1011, 1014})
            EXPECT_FALSE(DlgItemGetCheck(&next, box));
        user.Click(user.Control(next, IDCANCEL));

        // Each is saved with its new crop, and the shown one is still readable under its new name.
        user.ExpectFileDialog({InHome("")});
        user.Click(user.Control(StartSaving(user, {"B_x 0008a.qvx"}, "Normal"), kSave));
        WaitForTasks(user);
        CRawImageFile whole(InFolder("c.qvx"));
        EXPECT_EQ(whole.GetCurrentSetting()->GetName(), "Standard Positive") << "as the scan found it";
        const ImagePixels saved = Load("B_x 0008a.tif");
        // The untouched "c.qvx" has the full size of the scan, so it gives the measure for the
        // crop of its cropped twin. The margin of 3 pixels leaves room for rounding at the edges.
        EXPECT_NEAR(saved.width, 0.5 * whole.GetWidth(), 3);
        EXPECT_NEAR(saved.height, 0.4 * whole.GetHeight(), 3);
        EXPECT_THAT(Ask("exiv2 -q -pi", HostInHome("B_x 0008a.tif")),
                    testing::AllOf(HasSubstr("Ann"), HasSubstr("sea")));
        SaveAs(user, "shown.tif");
        EXPECT_NEAR(Load("shown.tif").width, saved.width, 1);
    });
}

// The dialog is opened while one picture is shown and confirmed while another is. The setting has
// to come from the first, whether the entry stands for its unsaved changes (17) or for a setting
// stored in its file (-25).
TEST_F(BatchJourney, TheSettingsOfThePictureThatWasShownAreGivenThoughAnotherOneComes) {
    Run([&](User& user) {
        MakeScans(user);
        const CFileSpec shown = Flow().GetCurrentImageSpec();
        // The one in use, and one of its list.
        for (const auto& [entry, brightness] : {std::pair("Current", 17), {"Dark", -25}}) {
            user.Do([&] {
                CRawImageFile file(shown);
                ASSERT_EQ(file.LoadInfo(), RawFileStatus::kOK);
                auto dark = std::make_unique<CImageSetting>(*file.GetCurrentSetting());
                dark->SetName("Dark");
                dark->GetCorrection()->SetBrightness(-25);
                // On the second turn the file already has "Dark", so nothing more is inserted.
                // Showing the picture again afterwards lets the program read the list of settings
                // from the changed file.
                if (file.GetSettingCount() == 1) file.InsertSetting(std::move(dark));
                ASSERT_EQ(file.SaveChanges(), RawFileStatus::kOK);
                Form().ShowImage(shown);
            });
            WaitForPicture(user);
            GetImageCorrection()->SetBrightness(17);
            CWnd& dialog = GiveSetting(user, {"b.qvx"});
            user.Select(user.Control(dialog, 2070), entry);
            user.Enter(user.Control(dialog, 1818), "Given");
            user.Do([] { Form().ShowImage(InFolder("c.qvx")); });
            user.Click(user.Control(dialog, IDOK));
            WaitForTasks(user);
            CRawImageFile file(InFolder("b.qvx"));
            const CImageSetting& given = *file.GetCurrentSetting();
            // The second turn adds another setting of the same name, which gets a suffix to tell
            // it apart, as in "S #1" further down. So only the beginning of the name is compared.
            EXPECT_THAT(given.GetName(), testing::StartsWith("Given"));
            EXPECT_EQ(given.GetCorrection()->GetBrightness(), brightness);
        }
    });
}

// The colours of "c.qvx" go to "a.qvx", which has no crop, and to "b.qvx", which has its own. Two
// questions decide whether crop and size go along, and a cancel at the second must leave the files
// as they were, although the first was already answered.
TEST_F(BatchJourney, PicturesKeepTheirOwnCropsWhenTheyGetTheColoursOfAnother) {
    Run([&](User& user) {
        MakeScans(user);
        const auto getWidth = [](const char* name) {
            return CRawImageFile(InFolder(name)).GetCurrentSetting()->GetDescription()->GetCropWidth();
        };
        const auto getZoom = [](const char* name) {
            return CRawImageFile(InFolder(name)).GetCurrentSetting()->GetDescription()->GetZoom();
        };
        Crop(user, "b.qvx", 0.5);
        GetImageDescription()->SetZoom(84);
        Crop(user, "c.qvx", 0.9);
        GetImageDescription()->SetZoom(46);
        // Both widths are read from the files before any job runs, as the measure for what no and
        // yes leave behind. At this point "c.qvx" is the shown picture with a crop of 0.7 and a
        // zoom of 46.
        const double own = getWidth("b.qvx"), whole = getWidth("a.qvx");
        GetImageCorrection()->SetBrightness(17);
        {
            CWnd& dialog = GiveSetting(user, {"a.qvx", "b.qvx"});
            user.Select(user.Control(dialog, 2070), "Current");
            user.ExpectBox("without a crop: 1.", IDNO);
            user.ExpectBox("another crop or output size of their own: 1.", IDCANCEL);
            user.Click(user.Control(dialog, IDOK));
            WaitForTasks(user);
            EXPECT_NE(CRawImageFile(InFolder("b.qvx")).GetCurrentSetting()->GetCorrection()->GetBrightness(),
                      17);
        }
        // The no has to come first. It keeps the differing crops, so both questions come up again
        // on the second turn; after a yes the pictures agree and there would be nothing left to
        // ask.
        for (const int answer : {IDNO, IDYES}) {
            CWnd& dialog = GiveSetting(user, {"a.qvx", "b.qvx"});
            user.Select(user.Control(dialog, 2070), "Current");
            user.ExpectBox("without a crop: 1.", answer);
            user.ExpectBox("another crop or output size of their own: 1.", answer);
            user.Click(user.Control(dialog, IDOK));
            WaitForTasks(user);
            EXPECT_EQ(CRawImageFile(InFolder("b.qvx")).GetCurrentSetting()->GetCorrection()->GetBrightness(),
                      17);
            // The crop of "c.qvx" is 0.9 - 0.2 = 0.7 wide and that of "b.qvx" 0.5 - 0.2 = 0.3, so
            // a yes makes the width 7/3 of the former one. The margin allows for the whole pixels
            // of a drag.
            EXPECT_NEAR(getWidth("b.qvx"), answer == IDNO ? own : 7 * own / 3, 0.02 * own);
            EXPECT_EQ(getZoom("b.qvx"), answer == IDNO ? 84 : 46) << "the size goes with the crop";
            EXPECT_NEAR(getWidth("a.qvx"), answer == IDNO ? whole : 7 * own / 3, 0.02 * own);
            EXPECT_EQ(getZoom("a.qvx"), answer == IDNO ? 100 : 46);
        }
        // Now there is nothing to ask.
        CWnd& again = GiveSetting(user, {"a.qvx", "b.qvx"});
        user.Select(user.Control(again, 2070), "Current");
        user.Click(user.Control(again, IDOK));
        WaitForTasks(user);

        Crop(user, "b.qvx", 0.5);
        user.Do([] { Form().ShowImage(InFolder("c.qvx")); });
        WaitForPicture(user);
        GetImageDescription()->SetZoom(31);
        CWnd& dialog = GiveSetting(user, {"a.qvx", "b.qvx"});
        user.Select(user.Control(dialog, 2070), "Current");
        // Both count now: "b.qvx" has been given a crop of its own again, and "a.qvx" has the same
        // crop as the shown picture but a zoom of 46 against 31.
        user.ExpectBox("another crop or output size of their own: 2.", IDNO);
        user.Click(user.Control(dialog, IDOK));
        WaitForTasks(user);
        EXPECT_EQ(getZoom("a.qvx"), 46) << "though its crop is the same";
        EXPECT_NE(getZoom("b.qvx"), 31);
    });
}

// A setup with 72 dpi is given to a picture whose size was set before. Measured in pixels the
// count of pixels stays; measured as a length the length stays, and the pixels shrink with the
// resolution.
TEST_F(BatchJourney, ATypedSizeStaysInItsUnitWhenASetupHasAnotherResolution) {
    Run([&](User& user) {
        MakeScans(user);
        CImageDescription description;
        description.SetResolution(72);
        std::int32_t id = -1;
        ASSERT_TRUE(GetApp()->GetSetups()->AddSetup("Web", CImageCorrection(), description, id));
        for (const bool isInPixels : {false, true}) {
            const char* const file = isInPixels ? "b.qvx" : "a.qvx";
            GetApp()->GetPreferences()->SetMeasureUnit(isInPixels ? 2 : 0);
            Crop(user, file, 0.5);
            GetImageDescription()->SetZoom(46);
            // A copy is needed here, because the description of the shown picture may change while
            // the dialog and the job run.
            const CImageDescription before = *GetImageDescription();
            CWnd& dialog = GiveSetting(user, {file});
            user.Select(user.Control(dialog, 2070), "Web");
            user.Click(user.Control(dialog, IDOK));
            WaitForTasks(user);
            const CImageDescription after =
                *CRawImageFile(InFolder(file)).GetCurrentSetting()->GetDescription();
            ASSERT_EQ(after.GetResolution(), 72);
            // For example, 600 pixels at 300 dpi are 2 inches. At 72 dpi these are 600 * 72 / 300
            // = 144 pixels, whereas in pixels the share is 1 and 600 stay 600.
            const double share = isInPixels ? 1 : 72.0 / before.GetResolution();
            EXPECT_NEAR(after.GetOutputWidth(), share * before.GetOutputWidth(), 2) << isInPixels;
        }
    });
}

// Two equal scans with the same crop and size get the same setup on two ways, "b.qvx" in the main
// window and "a.qvx" through the dialog. Their output widths can be compared directly because
// nothing else differs.
TEST_F(BatchJourney, ASetupGivesTheSameSizeInModifyAsInTheMainWindow) {
    Run([&](User& user) {
        MakeScans(user);
        CImageDescription description;
        description.SetResolution(72);
        description.ChooseZoom(46);
        std::int32_t id = -1;
        ASSERT_TRUE(GetApp()->GetSetups()->AddSetup("Web", CImageCorrection(), description, id));
        for (const char* file : {"a.qvx", "b.qvx"}) {
            Crop(user, file, 0.5);
            GetImageDescription()->ChooseZoom(46);
        }
        // The picture cropped last is the shown one, so this changes "b.qvx". Its width is noted
        // before the dialog is opened for the other.
        user.Select(user.Control(Form(), kSetupCombo), "Web");
        const std::int32_t width = GetImageDescription()->GetOutputWidth();
        CWnd& dialog = GiveSetting(user, {"a.qvx"});
        user.Select(user.Control(dialog, 2070), "Web");
        user.Click(user.Control(dialog, IDOK));
        WaitForTasks(user);
        const CImageDescription given =
            *CRawImageFile(InFolder("a.qvx")).GetCurrentSetting()->GetDescription();
        EXPECT_EQ(given.GetResolution(), 72);
        EXPECT_NEAR(given.GetOutputWidth(), width, 2);
    });
}

// A setup's size replaces one that came from a setup without asking, but one that was typed only
// after a question. "a.qvx" stands for the first kind, "b.qvx" has no size set, and "c.qvx" has
// the typed one.
TEST_F(BatchJourney, ASetupGivesItsSizeAndOneWithoutLeavesATypedOne) {
    Run([&](User& user) {
        MakeScans(user);
        // As a setup does that is chosen by hand.
        Crop(user, "a.qvx", 0.7);
        GetImageDescription()->SetZoom(34);
        Crop(user, "b.qvx", 0.5);
        Crop(user, "c.qvx", 0.9);
        // The setup "Customer" gets exactly this value further down, so the two sizes are equal,
        // and no question may come although this one was typed.
        GetImageDescription()->ChooseZoom(46.12345f);
        CImageDescription description;
        // One was made from the picture with the typed size.
        for (const auto& [name, zoom] :
             {std::pair("Web", 34.0f), {"Colours", 100.0f}, {"Customer", 46.12345f}, {"Film", 437.0f}}) {
            description.SetZoom(zoom);
            std::int32_t id = -1;
            ASSERT_TRUE(GetApp()->GetSetups()->AddSetup(name, CImageCorrection(), description, id));
        }
        // The cases are steps of one story and not independent: each begins with the sizes that
        // the one before has left in the three files.
        struct Case {
            const char* setup;
            int zoom;
            int typedZoom;
            // To the question about the typed one.
            std::optional<int> answer = {};
        };
        // "Colours" has 100, which counts as no size, so the typed 46 stays. "Web" has 34 and
        // asks: after no the third picture keeps 46, after yes it has 34. That 34 is no longer a
        // typed size, so the next "Colours" sets it to 100 without asking. The 437 of "Film" is
        // given to none of the three.
        for (const auto& [setup, zoom, typedZoom, answer] : {Case{"Colours", 100, 46},
                                                             {"Customer", 46, 46},
                                                             {"Colours", 100, 46},
                                                             {"Web", 34, 46, IDNO},
                                                             {"Web", 34, 34, IDYES},
                                                             {"Colours", 100, 100},
                                                             {"Film", 100, 100}}) {
            CWnd& dialog = GiveSetting(user, {"a.qvx", "b.qvx", "c.qvx"});
            user.Select(user.Control(dialog, 2070), setup);
            if (answer) user.ExpectBox("output size of their own: 1.", *answer);
            user.Click(user.Control(dialog, IDOK));
            WaitForTasks(user);
            const auto getZoom = [](const char* file) {
                return CRawImageFile(InFolder(file)).GetCurrentSetting()->GetDescription()->GetZoom();
            };
            // The margin covers the fraction of 46.12345, which is compared with 46 here.
            EXPECT_NEAR(getZoom("a.qvx"), zoom, 0.2);
            EXPECT_NEAR(getZoom("b.qvx"), zoom, 0.2);
            EXPECT_NEAR(getZoom("c.qvx"), typedZoom, 0.2);
        }
    });
}

TEST_F(BatchJourney, AWholePictureKeepsItsTypedSizeUnlessItIsToGetAnother) {
    Run([&](User& user) {
        MakeScans(user);
        for (const char* name : {"b.qvx", "c.qvx"}) {
            user.Do([&] { Form().ShowImage(InFolder(name)); });
            WaitForPicture(user);
            // The comparison needs a std::string, since two plain character pointers would be
            // compared by address. Showing "c.qvx" afterwards makes the program leave "b.qvx" with
            // its typed size before the job reads it.
            if (name == std::string("b.qvx")) GetImageDescription()->ChooseZoom(46);
        }
        CWnd& dialog = GiveSetting(user, {"b.qvx"});
        user.Select(user.Control(dialog, 2070), "Standard Positive");
        user.Click(user.Control(dialog, IDOK));
        WaitForTasks(user);
        EXPECT_NEAR(CRawImageFile(InFolder("b.qvx")).GetCurrentSetting()->GetDescription()->GetZoom(), 46,
                    0.2);
    });
}

// Two setups have the same name and differ in brightness. The test chooses nothing in the dialog,
// so the 23 in the file shows that the last source was found again by its content and not just by
// the first match of its name.
TEST_F(BatchJourney, ModifyRemembersWhichOfTwoSetupsOfOneNameWasChosen) {
    Run([&](User& user) {
        MakeScans(user);
        CImageCorrection correction;
        correction.SetBrightness(23);
        std::int32_t id = -1;
        CSetupHandler& setups = *GetApp()->GetSetups();
        ASSERT_TRUE(setups.AddSetup("Standard Positive", correction, CImageDescription(), id));
        auto last = std::make_unique<CImageSetting>(std::make_unique<CImageCorrection>(),
                                                    std::make_unique<CImageDescription>());
        // The source is filled from the setup that was just added, by the id that AddSetup gave
        // back. The name would not tell the two apart.
        ASSERT_TRUE(setups.LoadSettingById(id, *last->GetCorrection(), *last->GetDescription()));
        last->SetName("Standard Positive");
        Folder().GetJobOptions().m_pSettingSource = std::move(last);
        user.Click(user.Control(GiveSetting(user, {"b.qvx"}), IDOK));
        WaitForTasks(user);
        EXPECT_EQ(CRawImageFile(InFolder("b.qvx")).GetCurrentSetting()->GetCorrection()->GetBrightness(), 23);
    });
}

TEST_F(BatchJourney, TheSettingsInUseAreGivenThoughACaptureComesDuringTheLastQuestion) {
    Run([&](User& user) {
        MakeScans(user);
        // The description is returned by value, because the file object that owns it is gone at
        // the end of the statement.
        const auto getDescription = [](const char* name) {
            return *CRawImageFile(InFolder(name)).GetCurrentSetting()->GetDescription();
        };
        Crop(user, "b.qvx", 0.5);
        Crop(user, "c.qvx", 0.9);
        GetImageDescription()->SetZoom(46);
        CWnd& dialog = GiveSetting(user, {"b.qvx"});
        user.Select(user.Control(dialog, 2070), "Current");
        {
            // The handler answers the question only after it has shown another picture, so the
            // shown one changes between the click on OK and the job itself. The block keeps the
            // handler in force until the tasks are done.
            const MessageBoxAnswers answers([](const MessageBoxRequest&) {
                Form().ShowImage(InFolder("a.qvx"));
                return IDYES;
            });
            user.Click(user.Control(dialog, IDOK));
            WaitForTasks(user);
        }
        EXPECT_EQ(getDescription("b.qvx").GetZoom(), 46);
        EXPECT_NEAR(getDescription("b.qvx").GetCropWidth(), getDescription("c.qvx").GetCropWidth(), 0.01);
    });
}

TEST_F(BatchJourney, TheSettingsOfThePictureThatWasShownAreSavedWithThoughAnotherOneComes) {
    std::filesystem::create_directory(HostInHome("out"));
    Run([&](User& user) {
        MakeScans(user);
        user.Do([] { GetImageCorrection()->SetMode(kModeGray); });
        // With individual settings off, the save uses those of the shown picture. They have to be
        // taken when the dialog opens, as "c.qvx" is shown before the button is pressed.
        Folder().GetSaveOptions().m_bIndividualSettings = false;
        CWnd& dialog = StartSaving(user, {"b.qvx"}, "Normal");
        user.Do([] { Form().ShowImage(InFolder("c.qvx")); });
        // This makes the result conclusive: the picture shown now is in colour, so a grey file can
        // only come from the settings of the one before.
        ASSERT_EQ(GetImageCorrection()->GetMode(), kModeRGB);
        user.ExpectFileDialog({InHome("out")});
        user.Click(user.Control(dialog, kSave));
        WaitForTasks(user);
        EXPECT_THAT(Ask("identify -format '%[channels]'", HostInHome("out/b.tif")), HasSubstr("gray"));

        CWnd& next = StartSaving(user, {"c.qvx"}, "Normal");
        user.ExpectFileDialog({InHome("out")});
        user.Click(user.Control(next, kSave));
        WaitForTasks(user);
        EXPECT_THAT(Ask("identify -format '%[channels]'", HostInHome("out/c.tif")), HasSubstr("rgb"))
            << "its own settings again";
    });
}

TEST_F(BatchJourney, TheShownPictureLooksAsTheSettingThatItGets) {
    Run([&](User& user) {
        MakeScans(user);
        for (const auto& [mode, brightness] :
             {std::pair(JobSettingMode::kUpdateDefault, -30), {JobSettingMode::kAddAsDefault, 20}}) {
            // What the user has changed before gives way to it.
            GetImageCorrection()->SetBrightness(17);
            CThumbnailJobOptions options;
            options.m_JobScope = JobScope::kNamedFile;
            options.m_ScopeFile = InFolder("a.qvx");
            // With this switched on, ModifyImages stops with kNoNeutralGains for these scans, as
            // AFailureOrACancelLeavesFilesWholeAndIsNoSuccess checks, and no setting would be
            // given.
            options.m_bNeutralise = false;
            options.m_bApplySetting = true;
            options.m_SettingMode = mode;
            options.m_SettingName = "Given";
            options.m_pSettingSource = std::make_unique<CImageSetting>(std::make_unique<CImageCorrection>(),
                                                                       std::make_unique<CImageDescription>());
            options.m_pSettingSource->GetCorrection()->SetBrightness(brightness);
            user.Do([&] { Folder().RunModifyJob(options, nullptr, true); });
            WaitForPicture(user);
            EXPECT_EQ(GetImageCorrection()->GetBrightness(), brightness);
        }
        // Another picture is shown so that the program has to leave this one. If it then still
        // stored the user's 17, it would overwrite the 20 that the job has written.
        user.Do([] { Form().ShowImage(InFolder("b.qvx")); });
        CRawImageFile file(InFolder("a.qvx"));
        EXPECT_EQ(file.GetCurrentSetting()->GetCorrection()->GetBrightness(), 20);
    });
}

TEST_F(BatchJourney, TheShownPictureKeepsItsFormerLookBesideTheChangedOneThatIsAdded) {
    Run([&](User& user) {
        MakeScans(user);
        user.Do([] { Form().ShowImage(InFolder("a.qvx")); });
        WaitForPicture(user);
        GetImageCorrection()->SetBrightness(17);
        // No setting source is given here, so the look of the shown picture with its unsaved 17 is
        // what gets added. The former setting at index 0 must stay at 0, although the change was
        // made while it was in use.
        CThumbnailJobOptions options;
        options.m_JobScope = JobScope::kNamedFile;
        options.m_ScopeFile = InFolder("a.qvx");
        options.m_bNeutralise = false;
        options.m_bApplySetting = true;
        options.m_SettingMode = JobSettingMode::kAddAsDefault;
        options.m_SettingName = "Given";
        user.Do([&] { Folder().RunModifyJob(options, nullptr, true); });
        WaitForPicture(user);
        EXPECT_EQ(GetImageCorrection()->GetBrightness(), 17);
        user.Do([] { Form().ShowImage(InFolder("b.qvx")); });

        CRawImageFile file(InFolder("a.qvx"));
        ASSERT_EQ(file.GetSettingCount(), 2);
        EXPECT_EQ(file.GetSetting(0)->GetCorrection()->GetBrightness(), 0);
        EXPECT_EQ(file.GetCurrentSetting()->GetCorrection()->GetBrightness(), 17);
    });
}

// An input profile describes where a picture comes from and must not be passed on to a picture of
// another origin along with the colours. The test goes through opened file, scan and capture, with
// the dialog and with direct jobs, and ends with a profile that the user has picked, which is
// passed on.
TEST_F(BatchJourney, ScansKeepTheirColoursWhenTheyGetTheSettingsOfAnOpenedFile) {
    const std::string profileOfFile = "AdobeRGB1998.icc";
    std::filesystem::create_directory(HostInHome("out"));
    Run([&](User& user) {
        MakeScans(user);
        const auto getProfile = [](const char* name) {
            return CRawImageFile(InFolder(name)).GetCurrentSetting()->GetCorrection()->GetInputProfile();
        };
        const auto addSetting = [&](const char* file) {
            CWnd& dialog = GiveSetting(user, {file});
            user.Enter(user.Control(dialog, 1818), "Given");
            user.Click(user.Control(dialog, IDOK));
            WaitForTasks(user);
            EXPECT_EQ(CRawImageFile(InFolder(file)).GetCurrentSetting()->GetName(), "Given");
        };
        CFileSpec own;
        own.SetName("sRGB Profile.icc");
        user.Do([&] {
            GetImageCorrection()->SetInputProfile(own);
            GetImageCorrection()->SetRGBProfile(own);
        });
        const CFileSpec ofScanner = getProfile("b.qvx");
        ASSERT_NE(ofScanner.GetName(), profileOfFile);

        const std::string profile = HostPath(GetInstalledProfilePath(profileOfFile.c_str()));
        // The small file carries a profile that differs from the scanner's, which the check above
        // ensures. So a wrongly passed profile can be recognised by its name.
        Ask("convert -size 60x40 gradient: -type TrueColor -compress None -profile '" + profile + "'",
            HostInHome("slide.tif"));
        // This is called again whenever another picture has been shown in between, to make the
        // opened file the source again. The check ensures that its embedded profile is really in
        // use before the next step relies on it.
        const auto open = [&] {
            user.Do([&] { Form().OpenTiff(MakeFileSpec(InHome("slide.tif"))); });
            WaitForPicture(user);
            ASSERT_EQ(GetImageCorrection()->GetInputProfile().GetName(), profileOfFile);
        };
        open();
        // The crop and the size of a film in the scanner are none of the stored pictures'.
        user.Do([] { Form().OnCapture(); });
        WaitForPicture(user);
        user.Enter(user.Control(Form(), FormItem::kZoom), "43");
        CWnd& refused = StartSaving(user, {"a.qvx"}, "Normal");
        // Ticking this box makes the save use the settings of the shown picture, which at this
        // moment is the film in the scanner. Hence the question, and with no for an answer nothing
        // is saved.
        user.Click(user.Control(refused, 1119));
        user.ExpectBox("belong to the film in the scanner", IDNO);
        user.Click(user.Control(refused, kSave));
        open();
        CWnd& dialog = StartSaving(user, {"a.qvx"}, "Normal");
        user.Click(user.Control(dialog, 1119));
        user.ExpectFileDialog({InHome("out")});
        user.Click(user.Control(dialog, kSave));
        WaitForTasks(user);
        EXPECT_THAT(Ask("exiftool -s3 -ICC_Profile:ProfileDescription", HostInHome("out/a.tif")),
                    HasSubstr("sRGB"));
        addSetting("b.qvx");
        EXPECT_EQ(getProfile("b.qvx").GetName(), ofScanner.GetName());

        // A capture gets none of the scanner's either.
        TestCapture(250, 190).Write(InFolder("capture.qvx"));
        user.WaitUntil([] { return Folder().FindImage(InFolder("capture.qvx")); });
        const auto isOfBack = HasSubstr("Solvane Default");
        user.Do([] { Form().ShowImage(InFolder("c.qvx")); });
        WaitForPicture(user);
        ASSERT_EQ(GetImageCorrection()->GetInputProfile().GetName(), ofScanner.GetName());
        addSetting("capture.qvx");
        EXPECT_THAT(getProfile("capture.qvx").GetName(), isOfBack);
        // Nor with one of the scan's looks, or with a setup that was made from it.
        CThumbnailJobOptions look;
        look.m_JobScope = JobScope::kNamedFile;
        look.m_ScopeFile = InFolder("capture.qvx");
        look.m_bNeutralise = false;
        look.m_bApplySetting = true;
        look.m_SettingMode = JobSettingMode::kUpdateDefault;
        // The setting is copied while the temporary file object still exists, so the job owns its
        // source and does not depend on that object.
        look.m_pSettingSource =
            std::make_unique<CImageSetting>(*CRawImageFile(InFolder("c.qvx")).GetCurrentSetting());
        user.Do([&] { Folder().RunModifyJob(look, nullptr, true); });
        WaitForTasks(user);
        EXPECT_THAT(getProfile("capture.qvx").GetName(), isOfBack);
        EXPECT_EQ(Flow().GetProfileOfShownPicture().GetName(), ofScanner.GetName());
        const std::int32_t place = Folder().FindImageIndex(InFolder("capture.qvx"), ImageList::kVisible);
        user.Do([&] { Form().StepImage(place, 0, true); });
        WaitForPicture(user);
        EXPECT_THAT(GetImageCorrection()->GetInputProfile().GetName(), isOfBack);
        open();

        // The settings are carried over while the user looks at one picture after the other.
        user.Do([] { Form().ShowImage(InFolder("a.qvx"), CCaptureFlow::kCurrentSetting, false); });
        WaitForPicture(user);
        EXPECT_EQ(GetImageCorrection()->GetInputProfile().GetName(), own.GetName());

        // What the user has chosen is taken along.
        open();
        const CFileSpec ofFile = GetImageCorrection()->GetInputProfile();
        user.Do([&] { GetImageCorrection()->SetInputProfile(own); });
        // The profile in use is no longer the one that came with the opened file, so it counts as
        // the user's choice and goes along with the setting.
        addSetting("c.qvx");
        EXPECT_EQ(getProfile("c.qvx").GetName(), own.GetName());
        user.Do([&] { GetImageCorrection()->SetInputProfile(ofFile); });
    });
}

// Four runs over the same three files end in different ways, and the counts at the end add up what
// they have really changed. A file that was cancelled or locked must be the same byte by byte.
TEST_F(BatchJourney, AFailureOrACancelLeavesFilesWholeAndIsNoSuccess) {
    // Cancels when it has been told of that file.
    struct Canceller : CProgress {
        void SetTitle(const char* text) override { title = text; }
        bool CheckCancel() override { return title == stopAt; }
        std::string title, stopAt = "none";
    };
    Run([&](User& user) {
        MakeScans(user);
        const std::string original = ReadFile(HostInFolder("b.qvx"));
        const auto modify = [&](const char* stopAt) {
            Canceller progress;
            // The titles are file names without their ending. "none" is no such name here, so a
            // run with it goes through to its own end.
            progress.stopAt = stopAt;
            std::optional<ModifyResult> result;
            user.Do([&] { result = Folder().ModifyImages(progress); });
            // The job works on progress and result, which are local, so the function must not
            // return before the result is there.
            user.WaitUntil([&] { return result.has_value(); });
            return *result;
        };
        CThumbnailJobOptions& options = Folder().GetJobOptions();
        options.m_JobScope = JobScope::kAll;
        options.m_bApplySetting = true;
        options.m_SettingName = "S";
        // No setting is written in this run, because neutralising is still on and the scans give
        // nothing to neutralise by.
        EXPECT_EQ(modify("none"), ModifyResult::kNoNeutralGains);
        EXPECT_TRUE(Flow().IsIdle());

        options.m_bNeutralise = false;
        EXPECT_EQ(modify("b"), ModifyResult::kCancelled);
        EXPECT_TRUE(ReadFile(HostInFolder("b.qvx")) == original);

        CRawImageFile otherWriter(InFolder("b.qvx"));
        // The file stays open for writing until the end of the test, so the later runs cannot
        // change it. It stands for another program that holds the file.
        ASSERT_TRUE(otherWriter.Open(CRawImageFile::kReadWrite));
        options.m_SettingMode = JobSettingMode::kUpdateDefault;
        EXPECT_EQ(modify("none"), ModifyResult::kFailed);
        EXPECT_TRUE(ReadFile(HostInFolder("b.qvx")) == original);
        options.m_SettingMode = JobSettingMode::kAdd;
        EXPECT_EQ(modify("b"), ModifyResult::kCancelled);

        const auto settings = [](const char* name) {
            CRawImageFile& image = *Folder().FindImage(InFolder(name));
            return std::tuple(image.GetSettingCount(), image.GetCurrentIndex(),
                              image.GetSetting(image.GetSettingCount() - 1)->GetName());
        };
        // The cancelled run has added "S" to "a.qvx" as its current setting, the failed one has
        // updated it, and the last has added "S #1" without making it current: three settings,
        // index 1. "c.qvx" was reached only by the run that updates, so it still has one setting,
        // now named "S".
        EXPECT_EQ(settings("a.qvx"), std::tuple(3, 1, "S #1"));
        EXPECT_EQ(settings("c.qvx"), std::tuple(1, 0, "S"));

        SelectOnly(Folder(), {"a.qvx", "b.qvx"});
        user.ExpectBox("2 of 3 images were changed");
        user.Do([&] { Folder().RunModifyJob(options, nullptr, true); });
        user.WaitUntilIdle();
        // Only the picture that could not be changed stays selected, so the user can try again
        // with just that one.
        EXPECT_EQ(Folder().CountSelected(), 1);
        EXPECT_EQ(Folder().GetFirstSelected()->GetFileSpec().GetName(), "b.qvx");
    });
}

TEST_F(BatchJourney, PreviewsLayersAndJpegsSpareTheFilesThatTheUserKeeps) {
    std::filesystem::create_directory(HostInHome("out"));
    Run([&](User& user) {
        MakeScans(user);
        for (const char* name : {"out/a_prv.tif", "out/b_prv.tif"})
            std::ofstream(HostInHome(name)) << "older";
        CWnd& dialog = StartSaving(user, {"a.qvx", "b.qvx", "c.qvx"}, "Preview");
        user.SavePicture("save_dialog");
        user.ExpectFileDialog({InHome("out")});
        user.Click(user.Control(dialog, kSave));
        CWnd& duplicates = user.WaitForWindow("Duplicate");
        auto& list = dynamic_cast<CListCtrl&>(user.Control(duplicates, 2013));
        CRect firstRow;
        ASSERT_TRUE(list.GetItemRect(0, &firstRow));
        // The click near the left edge of the first row changes the choice for "a_prv.tif" alone.
        // That file is then kept, "b_prv.tif" is replaced, and "c_prv.tif" does not exist yet and
        // so is no duplicate.
        user.Click(list, {firstRow.left + 10, firstRow.CenterPoint().y});
        user.SavePicture("duplicates_dialog");
        user.Click(user.Control(duplicates, IDOK));
        WaitForTasks(user);
        EXPECT_EQ(ReadFile(HostInHome("out/a_prv.tif")), "older");
        EXPECT_THAT(Ask("identify", HostInHome("out/b_prv.tif")), HasSubstr("TIFF"));

        // The document has one profile for all layers.
        user.Do([] {
            CFileSpec other;
            other.SetName("sRGB Profile.icc");
            CRawImageFile file(InFolder("c.qvx"));
            ASSERT_EQ(file.LoadInfo(), RawFileStatus::kOK);
            file.GetSetting(file.GetCurrentIndex())->GetCorrection()->SetRGBProfile(other);
            ASSERT_EQ(file.SaveChanges(), RawFileStatus::kOK);
            Folder().RefreshFile(InFolder("c.qvx"), false, true);
        });
        WaitForTasks(user);
        user.ExpectFileDialog({InHome("out/both.psd")});
        user.Click(user.Control(StartSaving(user, {"a.qvx", "c.qvx"}, "Layers"), kSave));
        WaitForTasks(user);
        const auto red = [this](const char* layer) {
            return std::stod(Ask("identify -format '%[fx:mean.r]'", HostInHome("out/both.psd") + layer));
        };
        // Index 0 of such a document is the merged picture, so the layers are 1 and 2. Both scans
        // have the same pixels but different RGB profiles; equal means show that they were brought
        // to one colour space.
        EXPECT_NEAR(red("[1]"), red("[2]"), 0.001);

        // The dialog offers the former type first. All get the crop of the shown image, but lie as they did.
        user.Drag(View(), ToView({0.1, 0.2}), ToView({0.4, 0.9}));
        WaitForPicture(user);
        Press(user, kRotateClockwise);
        Folder().GetSaveOptions().m_bSaveJpeg = true;
        CWnd& again = StartSaving(user, {"b.qvx"}, "Normal");
        user.Click(user.Control(again, 1119));
        user.ExpectFileDialog({InHome("out")});
        user.Click(user.Control(again, kSave));
        user.Click(user.Control(user.WaitForWindow("JPEG"), IDOK));
        WaitForTasks(user);
        // The crop is 0.4 - 0.1 = 0.3 of the width. Had "b.qvx" been turned with the shown
        // picture, the width would come from the 0.7 of its height instead.
        EXPECT_NEAR(Load("out/b.jpg").width, 0.3 * CRawImageFile(InFolder("b.qvx")).GetWidth(), 3);
        EXPECT_THAT(ListDisk(HostInHome("out")),
                    ElementsAre("a_prv.tif", "b.jpg", "b_prv.tif", "both.psd", "c_prv.tif"));
    });
}

TEST_F(BatchJourney, InAFolderThatIsNotWritableNoFileIsChangedByHalf) {
    Run([&](User& user) {
        MakeScans(user);
        const std::string original = ReadFile(HostInFolder("b.qvx"));
        const std::string folder = HostInFolder("");
        // Without write permission on the folder no entry can be added, renamed or removed, but
        // the files in it can still be written. A job that first wrote the text and then failed to
        // rename would leave a half changed file.
        std::filesystem::permissions(folder, std::filesystem::perms(0555));
        // An administrator passes over the permission bits, and the folder would stay writable.
        // The call goes through user.Do so that the thread which does the work loses the rights.
        user.Do(DropPrivileges);
        SelectOnly(Folder(), {"b.qvx"});
        CThumbnailJobOptions options;
        options.m_bNeutralise = false;
        options.m_bApplyIPTC = options.m_bRename = true;
        options.m_Byline = options.m_RenameBase = "Ann";
        user.ExpectBox("modification failed");
        user.Do([&] { Folder().RunModifyJob(options, nullptr, true); });
        user.WaitUntilIdle();
        EXPECT_TRUE(ReadFile(HostInFolder("b.qvx")) == original);

        // The trash cannot take it, and it is not deleted in its place.
        PressInBrowser(user, "Delete...");
        user.ExpectBox("could be moved to the recycle bin");
        user.Click(user.Control(user.WaitForWindow("Recycle"), IDOK));
        user.WaitUntilIdle();
        EXPECT_THAT(List(Folder()), ElementsAre("a.qvx", "b.qvx", "c.qvx"));

        user.ExpectFileDialog({ProgramPath(folder)});
        user.ExpectBox("not writable");
        user.Press('L', User::kControl | User::kShift);
        user.WaitUntilIdle();

        // A picture that isn't listed.
        const CFileSpec shown = InFolder("b.qvx");
        // The shown picture's folder is left, so the deletion has to work from the shown picture
        // instead of the list. As it fails, the picture must remain on the view.
        user.Do([&] { Form().ShowImage(shown); });
        user.Do([&] { Folder().ShowFolder(MakeFileSpec(InHome(""))); });
        user.WaitUntilIdle();
        user.Do([] { Form().DeleteSelectedImages(); });
        user.ExpectBox("could be moved to the recycle bin");
        user.Click(user.Control(user.WaitForWindow("Recycle"), IDOK));
        WaitForPicture(user);
        EXPECT_TRUE(View().HasImage() && Flow().IsCurrentImage(shown));
        // The owner may change the mode without special rights. Unless this is done, the files in
        // the folder could not be removed after the test.
        std::filesystem::permissions(folder, std::filesystem::perms(0755));
    });
}

TEST_F(BatchJourney, AFileThatAnEarlierRunWillWriteCountsAsADuplicate) {
    std::filesystem::create_directory(HostInHome("out"));
    Run([&](User& user) {
        user.WaitUntilIdle();
        TestCapture().Write(InFolder("a.qvx"));
        user.WaitUntil([] { return Folder().GetImageCount() == 1; });
        // Its development has to wait for this.
        user.Do([] { Flow().GetTaskManager().AcquireLock(TaskLock::kCapture, true); });
        // The first save waits for the lock, so "a.tif" is not on the disk when the second is
        // ordered. The second must therefore compare its names with the waiting orders too. Within
        // the loop only WaitUntilIdle is possible, since the tasks cannot end while the lock is
        // held.
        for (int run = 0; run < 2; ++run) {
            CWnd& dialog = StartSaving(user, {"a.qvx"}, "Normal");
            user.ExpectFileDialog({InHome("out")});
            user.Click(user.Control(dialog, kSave));
            user.WaitUntilIdle();
        }
        user.Do([] { Flow().GetTaskManager().ReleaseLock(TaskLock::kCapture); });
        user.Click(user.Control(user.WaitForWindow("Duplicate"), IDCANCEL));
        WaitForTasks(user);
    });
}

// The save is held back by the lock while both pictures are to be deleted. "b.qvx" goes, "a.qvx"
// stays with a notice, and its save finds the file when the lock is released.
TEST_F(BatchJourney, WhatIsStillToBeSavedIsNotDeleted) {
    std::filesystem::create_directory(HostInHome("out"));
    Run([&](User& user) {
        user.WaitUntilIdle();
        for (const char* name : {"a.qvx", "b.qvx"})
            TestCapture().Write(InFolder(name));
        user.WaitUntil([] { return Folder().GetImageCount() == 2; });
        user.Do([] { Flow().GetTaskManager().AcquireLock(TaskLock::kCapture, true); });
        user.ExpectFileDialog({InHome("out")});
        user.Click(user.Control(StartSaving(user, {"a.qvx"}, "Normal"), kSave));
        user.WaitUntilIdle();
        SelectOnly(Folder(), {"a.qvx", "b.qvx"});
        PressInBrowser(user, "Delete...");
        user.ExpectBox("still to be saved");
        user.Click(user.Control(user.WaitForWindow("Recycle"), IDOK));
        user.WaitUntilIdle();
        user.Do([] { Flow().GetTaskManager().ReleaseLock(TaskLock::kCapture); });
        WaitForTasks(user);
        EXPECT_THAT(List(Folder()), ElementsAre("a.qvx"));
        EXPECT_THAT(ListDisk(HostInHome("out")), ElementsAre("a.tif"));
    });
}

TEST_F(BatchJourney, ASaveThatWaitsFindsItsPictureUnderItsNewName) {
    std::filesystem::create_directory(HostInHome("out"));
    Run([&](User& user) {
        user.WaitUntilIdle();
        for (const char* name : {"a.qvx", "b.qvx", "c.qvx"})
            TestCapture().Write(InFolder(name));
        user.WaitUntil([] { return Folder().GetImageCount() == 3; });
        // The first one's development has to wait for this, and the others for the first one.
        user.Do([] { Flow().GetTaskManager().AcquireLock(TaskLock::kCapture, true); });
        user.ExpectFileDialog({InHome("out")});
        user.Click(user.Control(StartSaving(user, {"a.qvx", "b.qvx", "c.qvx"}, "Normal"), kSave));
        user.WaitUntilIdle();
        // One picture is renamed in the program and one behind its back, both while their saves
        // wait. The saves must follow the pictures, but the written files keep the names from the
        // time of the order, "b.tif" and "c.tif".
        user.Do([] { Folder().RenameImage(*Folder().FindImage(InFolder("b.qvx")), "lake.qvx"); });
        // As a file manager does.
        std::filesystem::rename(HostInFolder("c.qvx"), HostInFolder("sea.qvx"));
        user.WaitUntil([] { return Folder().FindImage(InFolder("sea.qvx")) != nullptr; });
        user.Do([] { Flow().GetTaskManager().ReleaseLock(TaskLock::kCapture); });
        WaitForTasks(user);
        EXPECT_THAT(ListDisk(HostInHome("out")), ElementsAre("a.tif", "b.tif", "c.tif"));
    });
}

TEST_F(BatchJourney, ASaveWhoseProfileIsRemovedMeanwhileWritesNoOtherColours) {
    std::filesystem::create_directory(HostInHome("out"));
    Run([&](User& user) {
        user.WaitUntilIdle();
        TestCapture().Write(InFolder("a.qvx"));
        user.WaitUntil([] { return Folder().GetImageCount() == 1; });
        const std::string profile = HostPath(GetInstalledProfilePath("Print.icc"));
        // The profile is installed as a copy under its own name, so it can be removed without
        // taking away one that others need.
        std::filesystem::copy_file(HostPath(GetInstalledProfilePath("sRGB Profile.icc")), profile);
        CFileSpec name;
        name.SetName("Print.icc");
        user.Do([&] {
            GetImageCorrection()->SetRGBProfile(name);
            Folder().GetSaveOptions().m_bIndividualSettings = false;
            Flow().GetTaskManager().AcquireLock(TaskLock::kCapture, true);
        });
        user.ExpectFileDialog({InHome("out")});
        user.Click(user.Control(StartSaving(user, {"a.qvx"}, "Normal"), kSave));
        user.WaitUntilIdle();
        // The removal must lie between the order and the release of the lock: the save was
        // accepted with the profile and finds it missing when it runs. It then writes no file at
        // all rather than one in other colours.
        std::filesystem::remove(profile);
        user.Do([] { Flow().GetTaskManager().ReleaseLock(TaskLock::kCapture); });
        WaitForTasks(user);
        EXPECT_THAT(ListDisk(HostInHome("out")), ElementsAre());
    });
}

TEST_F(BatchJourney, NoSaveGoesIntoTheEmptyFolderUnderADiskThatIsGone) {
    // This folder lies in memory, on a file system of its own, and the link makes it look like a
    // folder in the home directory. The process id keeps runs at the same time apart.
    const std::filesystem::path disk = "/dev/shm/lumivista-" + std::to_string(getpid());
    std::filesystem::create_directory(disk);
    std::filesystem::create_directory_symlink(disk, HostInHome("out"));
    Run([&](User& user) {
        user.WaitUntilIdle();
        TestCapture().Write(InFolder("a.qvx"));
        user.WaitUntil([] { return Folder().GetImageCount() == 1; });
        user.Do([] { Flow().GetTaskManager().AcquireLock(TaskLock::kCapture, true); });
        user.ExpectFileDialog({InHome("out")});
        user.Click(user.Control(StartSaving(user, {"a.qvx"}, "Normal"), kSave));
        user.WaitUntilIdle();
        // Only the link is removed, not the folder it points to. The empty folder that takes its
        // place has the same path, like a mount point without its disk, so the existence of the
        // path alone must not satisfy the waiting save.
        std::filesystem::remove(HostInHome("out"));
        std::filesystem::create_directory(HostInHome("out"));
        user.Do([] { Flow().GetTaskManager().ReleaseLock(TaskLock::kCapture); });
        WaitForTasks(user);
        EXPECT_THAT(ListDisk(HostInHome("out")), ElementsAre());
    });
    std::filesystem::remove_all(disk);
}

TEST_F(BatchJourney, AnOrderDeletesOnlyTheScansThatItHasConverted) {
    Run([&](User& user) {
        MakeScans(user);
        // The folder for number 4 is already there and the stored number is 3. The order must pass
        // over the taken number and becomes "Job000005".
        std::filesystem::create_directories(HostInHome("orders/Job000004"));
        Preferences().SetOrderFolder(MakeFileSpec(InHome("orders") + "\\"));
        Preferences().SetJobID(3);
        CWnd& dialog = StartSaving(user, {"b.qvx", "c.qvx"}, "Normal");
        user.SavePicture("order_dialog");
        user.Click(user.Control(dialog, 2097));
        CWnd& codes = user.WaitForWindow("Brisel Export");
        user.Enter(user.Control(codes, 2098), "K77");
        user.Enter(user.Control(codes, 1006), "Spring");
        user.Click(user.Control(codes, 2099));
        user.SavePicture("order_codes");
        user.ExpectBox("delete associated", IDYES);
        // Its conversion will fail.
        std::filesystem::resize_file(HostInFolder("c.qvx"), 4);
        user.Click(user.Control(codes, IDOK));
        WaitForTasks(user);

        EXPECT_THAT(ListDisk(HostInHome("orders/Job000005")), ElementsAre("b.tif", "job.inf"));
        // The list names only the picture that was converted, and its sort number is that of the
        // folder, with six digits. The lines end with carriage return and line feed.
        EXPECT_EQ(ReadFile(HostInHome("orders/Job000005/job.inf")),
                  "CustomerID = K77\r\nCode = Spring\r\nSort = 000005\r\nb.tif:1:X\r\n");
        // Although the deletion was agreed to for the order, "c.qvx" stays because its conversion
        // failed, and "a.qvx" was not part of it.
        EXPECT_THAT(ListDisk(HostInFolder("")), ElementsAre("a.qvx", "c.qvx"));
    });
}

}  // namespace
