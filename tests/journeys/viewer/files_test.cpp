// The viewer and the files behind it: deleting, following the folder, and the images inside a back.
#include <fstream>

#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Source/browser/bank/load_solvane_images.h"
#include "Win/Source/browser/watch/scratchpad_directory_watch.h"
#include "Win/Source/preview/controls/form_items.h"
#include "platform/window/dialogs/message_box.h"
#include "platform/window/kits/x_list_ctrl.h"
#include "simulators/back/bank_back.h"
#include "tests/journeys/viewer/viewer_journey.h"
#include "tests/support/engine/edition_raw_file.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// This ID and the next are looked up with user.Control inside the delete question, so they have to
// match the IDs of that dialog's own controls.
constexpr UINT kDeletePermanently = 2012;
constexpr UINT kDoomedFiles = 2013;

// The tests change the folder behind the viewer's back with plain file operations and touch the
// viewer itself through the user. Host and HostInHome give the paths for those file operations,
// File and MakeFileSpec the names the program works with.
class FilesJourney : public ViewerJourney {
protected:
    // Walks the whole home folder and keeps entries whose parent path ends in Trash/files, so
    // whatever else the trash holds is passed over. The extension is dropped: a trashed "a.qvx" is
    // reported as "a". With no trash folder the result is empty.
    Names InTrash() const {
        Names names;
        for (const fs::path& entry : fs::recursive_directory_iterator(HostInHome(""))) {
            if (entry.parent_path().string().ends_with("Trash/files")) names.push_back(entry.stem());
        }
        // Directory iteration has no defined order, while ElementsAre compares in order. Sorting
        // is by bytes, so capitals come before small letters.
        std::ranges::sort(names);
        return names;
    }
    // In place of waiting a second.
    static void Retry(User& user) {
        // SendMessage returns only when the timer message has been handled, so one call stands for
        // one completed turn of the watch's timer.
        user.Do([] { Icons().SendMessage(WM_TIMER, CScratchpadDirectoryWatch::kTimer); });
    }
    // Notices come in their order: when this file is listed, all before it are dealt with.
    void WaitForNotices(User& user) const {
        // The marker is completed outside the folder and then renamed into it, so it appears there
        // in one step and not as a file that is still growing. The name "marker" has to be free in
        // the shown folder.
        fs::copy_file(GetSample(), HostInHome("marker"));
        fs::rename(HostInHome("marker"), Host("marker.qvx"));
        user.WaitUntil([] { return std::ranges::count(Listed(), "marker") == 1; });
        // Taking the marker away again, and waiting for that too, leaves the list as it was for
        // the checks that follow and lets the function be called again.
        fs::remove(Host("marker.qvx"));
        user.WaitUntil([] { return std::ranges::count(Listed(), "marker") == 0; });
    }
    // Under another name first, as careful programs do it.
    void PutApprovedFile(const std::string& name) const {
        // The approved mark is set before the rename, so the file is finished when it gets its
        // listed name. The copies of the sample count as not approved, which lets IsApproved tell
        // a replacement from them. The rename replaces a file that already has the name.
        fs::copy_file(GetSample(), Host("new.tmp"));
        // A failed ASSERT leaves only this helper. The calling test goes on, but without the
        // renamed file.
        ASSERT_TRUE(CRawImageFile(File("new.tmp")).SetApproved(true));
        fs::rename(Host("new.tmp"), Host(name));
    }
    // The index counts in the list's present order and shifts when a file is added or removed, so
    // wait for the expected names before asking.
    static bool IsApproved(int index) { return Icons().GetThumbnailHandler()->GetImage(index)->IsApproved(); }
};

TEST_F(FilesJourney, DeleteTakesWhatWasSelectedAndTickedThoughTheFolderChanges) {
    Run([&](User& user) {
        Open(user, {"b", "c", "d", "e", "f", "g", "G"});
        // The list ignores case when it sorts, so index 1 is "c". With the Control clicks below,
        // "c" to "g" are selected, while "b" and "G" are not.
        ClickIcon(user, 1);
        // Looked up by file name and not by index, because "g" and "G" differ only in case and
        // their order in the list should not matter here.
        for (const char* name : {"d.qvx", "e.qvx", "f.qvx", "g.qvx"})
            ClickIcon(user, Icons().FindFileIndex(File(name)), User::kControl);
        user.Press(VK_DELETE);
        // Cancelling must leave all seven files. The selection stays as well, since the next click
        // on Delete asks about it again.
        user.Click(user.Control(user.WaitForWindow("Recycle"), IDCANCEL));
        EXPECT_EQ(OnDisk().size(), 7u);

        user.Click(user.Control(Window(), Viewer::kDeleteButton));
        CWnd& question = user.WaitForWindow("Recycle");
        // The rows are c, d, e, f, g, so unticking row 1 spares "d".
        user.Do(
            [&] { dynamic_cast<CXListCtrl&>(user.Control(question, kDoomedFiles)).SetCheckbox(1, false); });
        // All indices move, another picture takes the name "e", "g" leaves its twin behind, and the
        // selection grows.
        MakeFiles({"a"});
        PutApprovedFile("e.qvx");
        fs::remove(Host("g.qvx"));
        WaitForNotices(user);
        Retry(user);
        user.Do([] { Icons().SelectAll(); });
        // The box has to be announced before the click that brings it up. It is the one for "e",
        // whose name now belongs to another picture.
        user.ExpectBox("has another one now");
        user.Click(user.Control(question, IDOK));
        user.WaitUntilIdle();

        // Only "c" and "f" are left to delete: "d" was unticked, "e" is another picture, and "g"
        // is already gone and must not be mistaken for "G". "a", "b" and "G" stay too, although
        // SelectAll selected them while the question was open.
        EXPECT_THAT(OnDisk(), ElementsAre("G", "a", "b", "d", "e"));
        EXPECT_THAT(InTrash(), ElementsAre("c", "f"));
        // The same files as on the disk, but in the list's order without regard to case, so "G"
        // comes last here and first in OnDisk.
        EXPECT_THAT(Listed(), ElementsAre("a", "b", "d", "e", "G"));
    });
}

// Shift skips the question only while deleting means moving to the trash. Once the user has chosen
// permanent deletion, that choice is kept for the next delete, and Shift has to ask again.
TEST_F(FilesJourney, ShiftDeletesNothingForGoodUnasked) {
    Run([&](User& user) {
        Open(user, {"a", "b", "c", "d"});
        const auto deleteFirstWithShift = [&] {
            ClickIcon(user, 0);
            user.Click(user.Control(Window(), Viewer::kDeleteButton), User::kMiddle, User::kShift);
            user.WaitUntilIdle();
        };
        // No question appears, and "a" goes to the trash. The next icon 0 is therefore "b".
        deleteFirstWithShift();
        ClickIcon(user, 0);
        user.Press(VK_BACK);
        CWnd& question = user.WaitForWindow("Recycle");
        user.Click(user.Control(question, kDeletePermanently));
        user.ExpectBox("permanently delete");
        user.Click(user.Control(question, IDOK));
        user.WaitUntilIdle();
        // Permanent deletion is still chosen from "b", so this click opens the question "Delete
        // Files" and removes nothing yet: "c" and "d" are still on the disk.
        deleteFirstWithShift();
        EXPECT_THAT(OnDisk(), ElementsAre("c", "d"));
        EXPECT_THAT(InTrash(), ElementsAre("a"));
        CWnd& again = user.WaitForWindow("Delete Files");
        // The same control switches permanent deletion off again. "c" then goes to the trash, and
        // the next Shift click sends "d" there without a question.
        user.Click(user.Control(again, kDeletePermanently));
        user.Click(user.Control(again, IDOK));
        user.WaitUntilIdle();
        deleteFirstWithShift();
        EXPECT_THAT(OnDisk(), IsEmpty());
        // "b" is missing here because it was the one deleted permanently.
        EXPECT_THAT(InTrash(), ElementsAre("a", "c", "d"));
        EXPECT_FALSE(Window().GetDlgItem(Viewer::kDeleteButton)->IsWindowEnabled());
    });
}

TEST_F(FilesJourney, DeleteLeavesAPictureThatWasWrittenIntoTheFileAndFollowsOneThatWasRenamed) {
    Run([&](User& user) {
        Open(user, {"a", "b", "c"});
        TestCapture other;
        // A date of its own makes this a different picture from the copies of the sample, though
        // it will lie under the name "a.qvx".
        other.source.SetDateTime(CDateTime(2011, 2, 3, 4, 5, 6));
        other.Write(MakeFileSpec(InHome("other.qvx")));
        ClickIcon(user, 0);
        ClickIcon(user, 1, User::kControl);
        user.Press(VK_DELETE);
        CWnd& question = user.WaitForWindow("Recycle");
        // Copying over the file changes its contents and keeps its name, whereas the rename below
        // keeps the contents and changes the name. The question must stick to the picture in both
        // cases: "a" stays, and the former "b" is deleted as "d".
        fs::copy_file(HostInHome("other.qvx"), Host("a.qvx"), fs::copy_options::overwrite_existing);
        fs::rename(Host("b.qvx"), Host("d.qvx"));
        WaitForNames(user, {"a", "c", "d"});
        user.ExpectBox("has another one now");
        user.Click(user.Control(question, IDOK));
        user.WaitUntilIdle();
        EXPECT_THAT(OnDisk(), ElementsAre("a", "c"));
        EXPECT_THAT(InTrash(), ElementsAre("d"));
    });
}

TEST_F(FilesJourney, AFileIsListedOnceItsWriterHasClosedIt) {
    Run([&](User& user) {
        Open(user, {"a"});
        // Another process, which goes on writing until its input ends.
        FILE* writer = popen(
            ("cat '" + GetSample().string() + "' - > '" + Host("slow.qvx").string() + "'").c_str(), "w");
        // Equal size means that nothing more is to come. From here on, only the open writer can
        // keep the file out of the list.
        user.WaitUntil([&] {
            return fs::exists(Host("slow.qvx")) &&
                   fs::file_size(Host("slow.qvx")) == fs::file_size(GetSample());
        });
        // An empty file, one without a picture and a folder, each with the right extension, must
        // stay out of the list. The name with a space, wildcards and non-Latin letters must get
        // in.
        std::ofstream(Host("empty.qvx")).close();
        std::ofstream(Host("foreign.qvx")) << "no picture";
        fs::create_directory(Host("folder.qvx"));
        MakeFiles({"写真 *?"});
        WaitForNotices(user);
        // Several timer turns show that the passing of time alone does not get "slow" listed. Only
        // the closing of the file does.
        for (int turn = 0; turn < 5; ++turn)
            Retry(user);
        EXPECT_THAT(Listed(), ElementsAre("a", "写真 *?"));
        pclose(writer);
        WaitForNames(user, {"a", "slow", "写真 *?"});

        // What waits belongs to the folder that is left.
        std::ofstream slow(Host("late.qvx"), std::ios::binary);
        // The flush puts the whole picture on the disk while the stream is still open, so "late"
        // is waiting when the location changes.
        slow << std::ifstream(GetSample(), std::ios::binary).rdbuf() << std::flush;
        WaitForNotices(user);
        // The viewer now shows the home folder. The closing of "late" and the new "later" happen
        // in the folder it left, so neither may turn up, and "sample" is all that is listed.
        user.Do([&] { Icons().SetLocation(MakeFileSpec(JoinFolder(InHome(""))), false); });
        slow.close();
        MakeFiles({"later"});
        Retry(user);
        WaitForList(user);
        // Nor does a job bring back a file of that folder.
        user.Do([&] { Icons().GetThumbnailHandler()->RefreshFile(File("a.qvx"), false, true); });
        EXPECT_THAT(Listed(), ElementsAre("sample"));
    });
}

TEST_F(FilesJourney, TheListFollowsRenamesReplacementsAndRemovals) {
    Run([&](User& user) {
        Open(user, {"a", "b", "c", "d", "e", "f"});
        ClickIcon(user, 0);
        ClickIcon(user, 1, User::kControl);
        fs::rename(Host("a.qvx"), Host("z.qvx"));
        fs::rename(Host("b.qvx"), Host("B.qvx"));
        // The new ending takes the file out of the list, but it stays on the disk. Without its
        // extension it is still "c", which is why OnDisk names it at the end.
        fs::rename(Host("c.qvx"), Host("c.qvx_DAMAGED"));
        WaitForNames(user, {"B", "d", "e", "f", "z"});
        // The selection goes with the files to their new names, even where only the case of a
        // letter changed.
        EXPECT_THAT(Selected(), ElementsAre("B", "z"));

        // Saved by deleting and renaming, and by renaming alone, within the same second.
        fs::remove(Host("B.qvx"));
        PutApprovedFile("B.qvx");
        PutApprovedFile("d.qvx");
        WaitForNotices(user);
        EXPECT_THAT(Selected(), ElementsAre("B", "z"));
        // The order is B, d, e, f, z. The first two were replaced by approved files, and "e" still
        // holds the plain sample.
        EXPECT_TRUE(IsApproved(0) && IsApproved(1) && !IsApproved(2));

        // The approved "d" takes the name of the listed "e", so one entry goes and index 1 has to
        // show the new contents.
        fs::rename(Host("d.qvx"), Host("e.qvx"));
        WaitForNames(user, {"B", "e", "f", "z"});
        EXPECT_TRUE(IsApproved(1));
        // Two renames in a row may be handled together. Only the last name, "h", may remain, with
        // no entry left for "g".
        fs::rename(Host("f.qvx"), Host("g.qvx"));
        fs::rename(Host("g.qvx"), Host("h.qvx"));
        // Moving a file out of the folder removes it from the list and from the selection, so only
        // "B" stays selected.
        fs::rename(Host("z.qvx"), HostInHome("z.qvx"));
        WaitForNames(user, {"B", "e", "h"});
        EXPECT_THAT(Selected(), ElementsAre("B"));

        // Overwritten in its place.
        fs::copy_file(Host("e.qvx"), Host("h.qvx"), fs::copy_options::overwrite_existing);
        // The copy may fall into the same second as the last look at the file. An hour ahead, the
        // date is sure to differ.
        fs::last_write_time(Host("h.qvx"), fs::file_time_type::clock::now() + std::chrono::hours(1));
        WaitForNotices(user);
        EXPECT_TRUE(IsApproved(2));
        EXPECT_THAT(OnDisk(), ElementsAre("B", "c", "e", "h"));
        EXPECT_THAT(InTrash(), IsEmpty());
    });
}

// The folder itself is exchanged, not its files. The path stays the same, but a watch on the
// former folder would hear nothing from the new one.
TEST_F(FilesJourney, AFolderThatTakesThePlaceOfTheShownOneIsFollowedToo) {
    Run([&](User& user) {
        Open(user, {"a"});
        const fs::path folder = Host("a.qvx").parent_path();
        for (const std::string name : {"b", "c"}) {
            fs::copy(folder, HostInHome("next " + name));
            fs::rename(HostInHome("next " + name) + "/a.qvx",
                       HostInHome("next " + name) + "/" + name + ".qvx");
            fs::rename(folder, HostInHome("former " + name));
            fs::rename(HostInHome("next " + name), folder);
            WaitForNames(user, {name});
            // A rename inside the new folder shows that it is being watched, and it restores
            // "a.qvx" for the second round. That round checks that a folder which took another's
            // place can be replaced in its turn.
            fs::rename(Host(name + ".qvx"), Host("a.qvx"));
            WaitForNames(user, {"a"});
        }
    });
}

TEST_F(FilesJourney, APictureThatIsMovedOverAListedOneTakesItsPlaceWhateverItsDate) {
    Run([&](User& user) {
        Open(user, {"a"});
        PutApprovedFile("b.qvx");
        WaitForNames(user, {"a", "b"});
        fs::copy_file(Host("b.qvx"), HostInHome("moved"));
        // With the date of the old "a.qvx", the new file cannot be recognized by its time. Its
        // approved mark, copied from "b", shows whether the list has read it again.
        fs::last_write_time(HostInHome("moved"), fs::last_write_time(Host("a.qvx")));
        // Makes sure that the wait below is not fulfilled from the start.
        EXPECT_FALSE(IsApproved(0));
        fs::rename(HostInHome("moved"), Host("a.qvx"));
        user.WaitUntil([] { return IsApproved(0); });
    });
}

TEST_F(FilesJourney, ThePreviewFollowsItsFile) {
    Run([&](User& user) {
        Open(user, {"a", "b"});
        user.DoubleClick(Icons(), Middle(1));
        WaitForPicture(user);
        ASSERT_EQ(Flow().GetCurrentImageSpec().GetName(), "b.qvx");
        // Its name goes before the list has looked at the change.
        std::ofstream(Host("b.qvx"), std::ios::app) << "more";
        fs::rename(Host("b.qvx"), Host("c.qvx"));
        WaitForNames(user, {"a", "c"});
        EXPECT_THAT(user.MainWindow().GetWindowText().String(), HasSubstr("c.qvx"));
        EXPECT_EQ(Icons().GetCurrentIconIndex(), 1);
        fs::remove(Host("c.qvx"));
        WaitForNames(user, {"a"});
        // When the shown file is removed, the preview becomes empty and does not move on to "a".
        EXPECT_FALSE(View().HasImage());

        user.Drag(Icons(), Middle(0), View(), {View().GetClientRect().right - 50, 50});
        WaitForPicture(user);
        EXPECT_EQ(Flow().GetCurrentImageSpec().GetName(), "a.qvx");
    });
}

TEST_F(FilesJourney, ABacksImagesAreDraggedOverAndDeleted) {
    Connect([](SimulatedDevices& devices) {
        // The back has to be attached before Run, so that it is there when the program looks for
        // it. The three names tell the images apart when their indices move.
        devices.Attach<CSimulatedBankBack>(BackSetup{.stored = {{"Lake", 0}, {"Turned", 90}, {"Third", 0}}});
    });
    Run([&](User& user) {
        user.WaitUntil([] { return Form().IsCameraInUse(); });
        Open(user, {});
        // The import window may already be open, so the menu is used only when it is not there or
        // not visible.
        if (!CIconViewer::GetImportViewer() || !CIconViewer::GetImportViewer()->IsWindowVisible())
            user.Choose("Window > Import");
        user.WaitUntilIdle();
        CIconViewer& bank = *CIconViewer::GetImportViewer();
        CWnd& window = *bank.GetParent();
        user.Do([&] { window.SetWindowPos(nullptr, 700, 60, 640, 520, SWP_NOZORDER); });
        ASSERT_EQ(bank.GetIconCount(), 3);
        EXPECT_EQ(window.GetWindowText(), "Solvane - Import");

        user.Drag(bank, Middle(0, bank), Icons(), {100, 100});
        user.WaitUntil([] { return Icons().GetIconCount() == 1; });
        WaitForThumbnails(user, 1);
        user.SavePicture("viewer_bank");

        user.Click(bank, Middle(1, bank));
        user.Press(VK_DELETE);
        // Images on a back have no trash to go to, so this delete asks for confirmation of
        // permanent deletion without the user having chosen it.
        user.ExpectBox("permanently delete");
        user.Click(user.Control(user.WaitForWindow("Delete Files"), IDOK));
        user.WaitUntilIdle();
        user.Do([&] { bank.Refresh(); });
        user.WaitUntilIdle();
        EXPECT_EQ(bank.GetIconCount(), 2);

        // With "Turned" deleted, index 1 is now "Third". Dropping it on the preview both saves it
        // into the folder and shows it.
        user.Drag(bank, Middle(1, bank), View(), {View().GetClientRect().right - 50, 50});
        user.WaitUntil([] { return Icons().GetIconCount() == 2; });
        WaitForPicture(user);
        EXPECT_EQ(Flow().GetCurrentImageSpec().GetName(), "Third 0000.qvx");

        user.Click(bank, Middle(0, bank));
        user.Click(user.Control(window, Viewer::kDeleteButton), User::kMiddle, User::kShift | User::kAlt);
        user.Click(user.Control(user.WaitForWindow("Delete ALL"), "Delete All"));
        user.WaitUntilIdle();
        user.Do([&] { bank.Refresh(); });
        user.WaitUntilIdle();
        EXPECT_EQ(bank.GetIconCount(), 0);

        // The back's deletion was no choice of the user's for the folder.
        ClickIcon(user, 0);
        user.Click(user.Control(Window(), Viewer::kDeleteButton), User::kMiddle, User::kShift);
        user.WaitUntilIdle();
        // If the deletions on the back had switched the folder to permanent deletion, this Shift
        // click would have opened a question and the trash would be empty.
        EXPECT_EQ(InTrash().size(), 1u);
    });
}

// Three images share the name "Lake", so only the ID can say which one is meant. A delete by name
// could hit the wrong one and still leave two.
TEST_F(FilesJourney, OfABacksImagesWithOneNameOnlyTheChosenOneIsDeleted) {
    // The pointer is filled in when the devices are connected. The device belongs to the
    // simulation, so it is used only inside Run.
    CSimulatedBankBack* back = nullptr;
    Connect([&](SimulatedDevices& devices) {
        back = &devices.Attach<CSimulatedBankBack>(BackSetup{.stored = {{"Lake"}, {"Lake"}, {"Lake"}}});
    });
    Run([&](User& user) {
        user.WaitUntil([] { return CIconViewer::GetImportViewer() != nullptr; });
        user.WaitUntilIdle();
        CIconViewer& bank = *CIconViewer::GetImportViewer();
        user.Do([&] { bank.GetParent()->SetWindowPos(nullptr, 700, 60, 640, 520, SWP_NOZORDER); });
        user.Click(bank, Middle(0, bank));
        user.Click(bank, Middle(1, bank), User::kControl);
        // The ID is read before the delete, because afterwards index 1 stands for another image.
        const auto meant = static_cast<std::uint32_t>(bank.GetIconFileSpec(1).GetParID());
        user.Press(VK_DELETE);
        CWnd& question = user.WaitForWindow("Delete Files");
        // Row 0 is unticked, which leaves only the second of the two selected images to be
        // deleted.
        user.Do(
            [&] { dynamic_cast<CXListCtrl&>(user.Control(question, kDoomedFiles)).SetCheckbox(0, false); });
        user.ExpectBox("permanently delete");
        user.Click(user.Control(question, IDOK));
        user.WaitUntilIdle();
        EXPECT_THAT(back->GetStoredIds(),
                    testing::AllOf(testing::SizeIs(2), testing::Not(testing::Contains(meant))));
        EXPECT_EQ(bank.GetIconCount(), 2);
    });
}

TEST_F(FilesJourney, TheMainMenusDeleteTakesOnlyThePictureThatWasShown) {
    Run([&](User& user) {
        Open(user, {"a", "A"});
        // "A" is opened last and is therefore the one File > Delete asks about. When another file
        // takes its name during the question, neither that file nor the similarly named "a" may go
        // in its place.
        for (const char* name : {"a.qvx", "A.qvx"}) {
            user.DoubleClick(Icons(), Middle(Icons().FindFileIndex(File(name))));
            WaitForPicture(user);
            EXPECT_EQ(Flow().GetCurrentImageSpec().GetName(), name);
        }
        user.Do([&] { user.MainWindow().SetForegroundWindow(); });
        user.Choose("File > Delete");
        CWnd& question = user.WaitForWindow("Recycle");
        PutApprovedFile("A.qvx");
        user.ExpectBox("has another one now");
        user.Click(user.Control(question, IDOK));
        user.WaitUntilIdle();
        EXPECT_THAT(OnDisk(), ElementsAre("A", "a"));
    });
}

TEST_F(FilesJourney, AnotherMemoryCardsPictureIsNeitherSavedNorDeletedForTheShownOne) {
    const fs::path card = HostInHome("card");
    fs::create_directory(card);
    Run([&](User& user) {
        fs::copy_file(GetSample(), card / "Image 001.qvx");
        const CFileSpec picture = MakeFileSpec(InHome("card/Image 001.qvx"));
        Open(user, {"a"});
        user.Do([&] { Form().ShowImage(picture); });
        WaitForPicture(user);
        // The same path now holds another picture, as when cards with equal file names are
        // exchanged. The preview still shows the first one, so commands that would work on the
        // file have to refuse.
        fs::remove(card / "Image 001.qvx");
        TestCapture other(250, 190);
        other.source.SetDateTime(CDateTime(2011, 2, 3, 4, 5, 6));
        other.Write(picture);

        user.ExpectBox("no longer in its file");
        SaveAs(user, "wrong.tif");
        EXPECT_FALSE(fs::exists(HostInHome("wrong.tif")));
        user.ExpectBox("no longer in its file");
        user.Choose("File > Delete");
        user.WaitUntilIdle();
        EXPECT_TRUE(fs::exists(card / "Image 001.qvx"));

        user.Do([&] { Icons().SetLocation(MakeFileSpec(JoinFolder(InHome("card"))), false); });
        WaitForNames(user, {"Image 001"});
        // With the card's folder listed, Properties and Modify must refuse too. Each command
        // brings its own box, so each needs its own announcement.
        for (const char* command : {"File > Properties", "Image > Modify"}) {
            user.ExpectBox("no longer in its file");
            user.Choose(command);
        }
    });
}

TEST_F(FilesJourney, ACardThatComesBackDuringTheQuestionShowsItsOwnPicture) {
    const fs::path card = HostInHome("card"), pocket = HostInHome("pocket"), other = HostInHome("other");
    fs::create_directory(card);
    fs::create_directory(other);
    Run([&](User& user) {
        fs::copy_file(GetSample(), card / "Image 001.qvx");
        TestCapture(250, 190).Write(MakeFileSpec(InHome("other/Image 001.qvx")));
        const CFileSpec picture = MakeFileSpec(InHome("card/Image 001.qvx"));
        Open(user, {"a"});
        const auto show = [&] {
            user.Do([&] { Form().ShowImage(picture); });
            WaitForPicture(user);
            // The width tells the two pictures apart, as the other one is written with 250 by 190.
            return GetImageData()->GetActiveSource()->GetMaxWidth();
        };
        const double width = show();
        // The changed contrast is not saved yet, which is what makes the second show() ask a
        // question.
        user.Do([] { GetImageCorrection()->SetContrast(31); });
        fs::rename(card, pocket);
        fs::rename(other, card);
        // A handler is used here because the folders must change while the question is open. The
        // present card has to move away first, since its name must be free before the pocket can
        // take it.
        const MessageBoxAnswers answers([&](const MessageBoxRequest&) {
            fs::rename(card, other);
            fs::rename(pocket, card);
            return IDYES;
        });
        EXPECT_EQ(show(), width);
        // The answer was yes, so the contrast must have been saved in the picture it was set for,
        // which is back in its place by then.
        EXPECT_EQ(CRawImageFile(picture).GetCurrentSetting()->GetCorrection()->GetContrast(), 31);
    });
}

TEST_F(FilesJourney, ADeletedPictureKeepsItsCorrectionsInTheTrash) {
    Run([&](User& user) {
        Open(user, {"a"});
        user.DoubleClick(Icons(), Middle(0));
        WaitForPicture(user);
        // The contrast is so far set only in the open picture. Deleting has to write it into the
        // file before the file goes to the trash.
        user.Do([] { GetImageCorrection()->SetContrast(31); });
        user.Choose("File > Delete");
        user.Click(user.Control(user.WaitForWindow("Recycle"), IDOK));
        user.WaitUntilIdle();
        // ASSERT and not EXPECT, because the rename below throws if the file is not there.
        ASSERT_THAT(InTrash(), ElementsAre("a"));
        fs::rename(HostInHome(".local/share/Trash/files/a.qvx"), Host("a.qvx"));
        EXPECT_EQ(CRawImageFile(File("a.qvx")).GetCurrentSetting()->GetCorrection()->GetContrast(), 31);
    });
}

// While paging, Shift takes the settings along.
TEST_F(FilesJourney, AfterADeleteWithShiftTheNextPictureKeepsItsOwnSettings) {
    Run([&](User& user) {
        Open(user, {"a", "b"});
        user.DoubleClick(Icons(), Middle(1));
        WaitForPicture(user);
        user.Click(user.Control(Form(), FormItem::kRotateRight));
        const auto rotation = GetImageDescription()->GetRotation();
        user.DoubleClick(Icons(), Middle(0));
        WaitForPicture(user);
        // Shift stays down until the next key or click.
        user.Click(user.Control(Form(), FormItem::kZoomLabel), User::kMiddle, User::kShift);
        user.Choose("File > Delete");
        WaitForPicture(user);
        EXPECT_THAT(OnDisk(), ElementsAre("b"));
        // If the rotation were 0, "b" would look like a picture that was never turned, and the
        // next check could not show that it kept its own setting.
        EXPECT_NE(rotation, 0);
        EXPECT_EQ(GetImageDescription()->GetRotation(), rotation);
    });
}

TEST_F(FilesJourney, TheTransferDialogChecksNameAndNumber) {
    Run([&](User& user) {
        CLoadSolvaneImages dialog(JobScope::kApproved, &user.MainWindow());
        // Do has to come back while DoModal is still running, as the following steps work in the
        // open dialog. They end it with the last OK.
        user.Do([&] { dialog.DoModal(); });
        user.WaitForWindow("Load Images");
        EXPECT_EQ(dialog.GetDlgItemText(1851), "Approved");
        // The name field is disabled until "Change name:" is clicked. It then offers a default of
        // "Transfer" and six digits, which the typed text replaces.
        EXPECT_FALSE(dialog.GetDlgItem(1012)->IsWindowEnabled());
        user.Select(user.Control(dialog, 1851), "All");
        user.Click(user.Control(dialog, "Change name:"));
        EXPECT_THAT(dialog.GetDlgItemText(1012).String(), testing::MatchesRegex("Transfer [0-9]{6}"));
        user.SavePicture("load_images");
        user.Type("../Lake");
        user.Click(user.Control(dialog, "Renumber from:"));
        user.Type("100000");
        // 100000 is above the highest number allowed, 99999, so OK brings a box and the dialog
        // stays open for the correction to 41.
        user.ExpectBox("99999");
        user.Click(user.Control(dialog, IDOK));
        user.Enter(user.Control(dialog, 1006), "41");
        user.Click(user.Control(dialog, IDOK));
        user.WaitUntilIdle();
        const TransferOptions options = dialog.GetOptions();
        EXPECT_EQ(options.scope, JobScope::kAll);
        // The slash became an underscore, so the name cannot lead out of the target folder.
        EXPECT_EQ(options.name, ".._Lake");
        EXPECT_EQ(options.firstNumber, 41);
        EXPECT_FALSE(options.deleteAfter);
    });
}

TEST_F(FilesJourney, ARawTiffIsImportedAndAFailureLeavesNoFile) {
    Run([&](User& user) {
        Open(user, {"Lake 017"});
        user.Enter(user.Control(Window(), Viewer::kNewImageNameEdit), "Lake");
        // The next number follows the highest one in use and keeps its three digits: 017 gives
        // 018.
        EXPECT_EQ(Icons().MakeNewFileSpec().GetName(), "Lake 018.qvx");
        Form().GetThumbnailHandler()->SetFilterText("Nobody");
        // The filter hides "Lake 017", but its number still counts. Otherwise the new name could
        // be one that is already taken.
        EXPECT_EQ(Icons().MakeNewFileSpec().GetName(), "Lake 018.qvx");
        Form().GetThumbnailHandler()->SetFilterText("");
        std::ofstream(HostInHome("junk.tif")) << "no picture";
        user.ExpectFileDialog({InHome("junk.tif")});
        user.ExpectBox("failed");
        user.Do([] { Icons().ImportRawTIFF(&Window()); });
        WaitForList(user);
        // The failed import must not leave a started "Lake 018" behind, which would also use up
        // the number expected below.
        EXPECT_THAT(OnDisk(), ElementsAre("Lake 017"));

        const std::vector<std::uint8_t> bytes = MakeEditionRawFile(8, 4);
        // Built from the iterators, the string keeps zero bytes, which a conversion from a
        // character pointer would take for its end.
        std::ofstream(HostInHome("raw.tif")) << std::string(bytes.begin(), bytes.end());
        user.ExpectFileDialog({InHome("raw.tif")});
        // With Control and Alt, the Modify button starts the same import that was called directly
        // above.
        user.Click(user.Control(Window(), Viewer::kModifyButton), User::kMiddle, User::kControl | User::kAlt);
        WaitForNames(user, {"Lake 017", "Lake 018"});
        CRawImageFile imported(File("Lake 018.qvx"));
        EXPECT_EQ(imported.GetRawSampleCount(), 200U);
        EXPECT_EQ(imported.GetCurrentSetting()->GetName(), "Initial");
    });
}

}  // namespace
