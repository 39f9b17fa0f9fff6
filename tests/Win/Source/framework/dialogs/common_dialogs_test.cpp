/*
 * Runs the shared dialogs as a user would and checks what they hand back to their caller. DoModal
 * and the functions around it return only when the dialog has closed, so a test first passes its
 * actions to user::InNextDialog and then opens the dialog; the actions have to end by closing it.
 * Where message boxes are expected, user::Boxes collects their texts and supplies the answer. The
 * last tests cover the recycling of files and the folders that file dialogs remember, using
 * temporary folders on the real disk.
 */
#include <fstream>

#include "Win/Cross/Source/files/recycle_files.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/framework/dialogs/batch_save_dialogs.h"
#include "Win/Source/framework/dialogs/custom_frame_dialogs.h"
#include "Win/Source/framework/dialogs/file_dialogs.h"
#include "Win/Source/framework/dialogs/get_text.h"
#include "Win/Source/framework/dialogs/jpeg_quality_dialog.h"
#include "Win/Source/framework/dialogs/recycle_files_dialog.h"
#include "Win/Source/framework/windows/window_functions.h"
#include "platform/base/file_system.h"
#include "tests/platform/base/temporary_folder.h"
#include "tests/support/dialog_user.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

TEST(GetText, ReturnsWhatWasTypedOverTheProposal) {
    CGetText question("Name of the B&W preset:", nullptr, true);
    question.SetOKText("Create");
    user::InNextDialog([](CDialog& dialog) {
        EXPECT_EQ(dialog.GetDlgItemText(IDOK), "Create");
        user::SavePicture(dialog, "get_text");
        // The proposal must be selected when the dialog opens, so that typing replaces it;
        // otherwise the answer would contain "Untitled" as well.
        QTest::keyClicks(user::WidgetOf(dialog, 1005), "Studio");
        user::Press(dialog, 1005, Qt::Key_Return);
    });
    EXPECT_EQ(question.AskText("Untitled"), "Studio");
    user::InNextDialog([](CDialog& dialog) { user::Click(dialog, IDOK); });
    // An untouched proposal comes back as it was, including letters outside ASCII.
    EXPECT_EQ(question.AskStdText("Réglage 東京"), "Réglage 東京");
    user::InNextDialog([](CDialog& dialog) { user::Click(dialog, IDCANCEL); });
    // Cancelling gives an empty text, not the proposal.
    EXPECT_EQ(question.AskText("Untitled"), "");
}

TEST(JpegQualityDialog, MapsEntriesAndKeepsTheSwitchOnCancel) {
    CJpegQualityDialog quality;
    // 1000 matches no entry of the list; the dialog then shows "Normal".
    quality.SetQuality(static_cast<JpegQuality>(1000));
    user::InNextDialog([](CDialog& dialog) {
        EXPECT_EQ(DlgItemGetSelectedText(&dialog, 2082), "Normal");
        user::Choose(dialog, 2082, 4);
        user::Click(dialog, IDOK);
    });
    quality.DoModal();
    EXPECT_EQ(quality.GetQuality(), JpegQuality::kMaximum);
    user::InNextDialog([](CDialog& dialog) {
        EXPECT_EQ(DlgItemGetSelectedText(&dialog, 2082), "Maximum");
        // This switch takes effect at once and outlives the dialog: it is read through a static
        // method after Cancel.
        user::Click(dialog, 2095);
        user::SavePicture(dialog, "jpeg");
        user::Click(dialog, IDCANCEL);
    });
    quality.DoModal();
    EXPECT_TRUE(CJpegQualityDialog::IsShownOnlyWithAlt());
}

TEST(CustomFrameDialogs, RefuseWhatTheDeviceCannotDo) {
    user::Boxes boxes;
    CSplitCustomFrameDialog split("Split the frame 6x17", 2, 6);
    user::InNextDialog([](CDialog& dialog) {
        user::SavePicture(dialog, "split");
        // 1 and 7 lie just outside the range from 2 to 6. A refused count brings up a message box
        // and leaves the dialog open, so the loop can go on to 6, which closes it.
        for (const int count : {1, 7, 6}) {
            DlgItemSetInt(&dialog, 1736, count);
            user::Click(dialog, IDOK);
        }
    });
    EXPECT_EQ(split.DoModal(), IDOK);
    EXPECT_EQ(split.GetPartCount(), 6U);
    EXPECT_EQ(boxes.texts.size(), 2U);

    CNewCustomFrameDialog create("Untitled", true, false);
    user::InNextDialog([](CDialog& dialog) {
        // Choosing 1738 has no effect on the result here: the dialog was built with false as its
        // last argument, and GetScanHolder stays false.
        user::Click(dialog, 1738);
        user::Click(dialog, IDOK);
    });
    create.DoModal();
    EXPECT_FALSE(create.GetScanHolder());
}

TEST(BatchSave, ModeDecidesWhatCanBeChosen) {
    CSaveToBriselThumbnails save;
    // The mode asked for next is one that isn't allowed, so the dialog has to cope with a
    // contradictory request.
    save.SetLayersAllowed(false);
    save.SetMode(BatchSaveMode::Layers);
    CRect place;
    user::InNextDialog([&](CDialog& dialog) {
        user::SavePicture(dialog, "batch_save");
        // Entry 2 can't be chosen while layers are disallowed, and the list goes back to "Normal".
        // The arrow key isn't held up by it: two steps down from "Normal" arrive at "DNG".
        user::Choose(dialog, 1696, 2);
        EXPECT_EQ(DlgItemGetSelectedText(&dialog, 1696), "Normal");
        user::Press(dialog, 1696, Qt::Key_Down);
        EXPECT_TRUE(DlgItemGetCheck(&dialog, 1118));
        // In this mode the choice between the radio buttons is fixed: 1118 is checked and 1119
        // can't be reached.
        EXPECT_FALSE(DlgItemIsEnabled(&dialog, 1119) || DlgItemIsEnabled(&dialog, 2097));
        user::Press(dialog, 1696, Qt::Key_Down);
        EXPECT_EQ(DlgItemGetSelectedText(&dialog, 1696), "DNG");
        user::Choose(dialog, 1696, 0);
        MoveWindowTo(&dialog, CPoint(31, 47));
        // Taken after the move, to compare with the place where the second run opens.
        place = dialog.GetWindowRect();
        user::Click(dialog, 2097);
    });
    EXPECT_EQ(save.DoModal(), 2097);
    EXPECT_TRUE(save.GetIndividualSettings()) << "as the radio buttons showed";

    user::InNextDialog([&](CDialog& dialog) {
        EXPECT_EQ(dialog.GetWindowRect(), place);
        user::Click(dialog, 1119);
        user::Click(dialog, 1258);
    });
    // The result needn't be the id of the button: 1258 ends the dialog with 1001, whereas 2097
    // above returned itself.
    EXPECT_EQ(save.DoModal(), 1001);
    EXPECT_FALSE(save.GetIndividualSettings());
}

TEST(BatchSave, ExportNeedsBothCodes) {
    user::Boxes boxes;
    CBriselCodesDialog codes;
    user::InNextDialog([](CDialog& dialog) {
        // The code in 1006 is checked before the customer ID in 2098. The first OK fails on the
        // empty code, the second on the empty ID, since a single space is enough for a code, and
        // the third closes the dialog.
        user::Click(dialog, IDOK);
        dialog.SetDlgItemText(1006, " ");
        user::Click(dialog, IDOK);
        dialog.SetDlgItemText(2098, "C17");
        user::Click(dialog, 2099);
        user::Click(dialog, IDOK);
    });
    EXPECT_EQ(codes.DoModal(), IDOK);
    EXPECT_THAT(boxes.texts, ElementsAre("Invalid code", "Invalid customer ID!"));
    EXPECT_EQ(codes.GetCustomerID(), "C17");
    EXPECT_TRUE(codes.GetDeleteAfterExport());
}

const std::vector<CString> kPaths{"C:\\scans\\a.qvx", "C:\\scans\\b.qvx", "C:\\scans\\c.qvx"};

// The rows start out ticked, so a test names just the ones to leave out.
void Untick(CDialog& dialog, std::initializer_list<int> rows) {
    for (const int row : rows)
        DlgItemGetAs<CListCtrl>(&dialog, 2013)->SetCheck(row, false);
}

TEST(RecycleDialog, GivesBackOnlyTheTickedFilesAndWarnsBeforeDeleting) {
    user::Boxes boxes;
    CRect place;
    DeleteMode mode = DeleteMode::Recycle;
    std::vector<CString> paths = kPaths;
    user::InNextDialog([&](CDialog& dialog) {
        EXPECT_EQ(dialog.GetWindowText(), "Recycle Files");
        // The list shows the path as the host system writes it, while the paths handed back keep
        // the program's spelling.
        EXPECT_EQ(DlgItemGetAs<CListCtrl>(&dialog, 2013)->GetItemText(0, 1), "/scans/a.qvx");
        Untick(dialog, {1});
        // Switches from recycling to deleting, which renames the OK button and makes the dialog
        // ask before it closes.
        user::Click(dialog, 2012);
        EXPECT_EQ(dialog.GetDlgItemText(IDOK), "Delete");
        user::SavePicture(dialog, "recycle");
        // Refusing the warning keeps the dialog open, so OK can be clicked a second time. Both
        // warnings are counted at the end of the test.
        for (const int answer : {IDCANCEL, IDOK}) {
            boxes.answer = answer;
            user::Click(dialog, IDOK);
        }
    });
    EXPECT_TRUE(RunRecycleFilesDialog(place, paths, nullptr, mode));
    EXPECT_THAT(paths, ElementsAre(kPaths[0], kPaths[2]));
    EXPECT_EQ(mode, DeleteMode::Permanent);

    user::InNextDialog([](CDialog& dialog) {
        // paths now holds two files, and both are unticked. With nothing left to delete the result
        // is false and no warning appears, although mode is still Permanent from the first run.
        Untick(dialog, {0, 1});
        user::Click(dialog, IDOK);
    });
    EXPECT_FALSE(RunRecycleFilesDialog(place, paths, nullptr, mode));
    EXPECT_EQ(boxes.texts.size(), 2U);
}

TEST(RecycleDialog, LeavesTheTickedFilesSelectedInAView) {
    struct View : CRecycleView {
        std::vector<CString> GetJobPaths() const override { return kPaths; }
        // Notes the calls in their order. The unticked file gets a call with false; it isn't
        // merely skipped.
        void SetFileSelected(const CString&, bool isSelected) override { selected.push_back(isSelected); }
        std::vector<bool> selected;
    } view;
    user::Boxes boxes;
    CRect place;
    DeleteMode mode = DeleteMode::Recycle;
    user::InNextDialog([](CDialog& dialog) {
        EXPECT_EQ(dialog.GetWindowText(), "Delete Files");
        Untick(dialog, {0});
        user::Click(dialog, IDOK);
    });
    // The last argument rules out recycling: the title says "Delete Files" and a warning comes up,
    // even though mode starts as Recycle.
    EXPECT_TRUE(RunRecycleFilesDialogForView(place, &view, nullptr, mode, false));
    EXPECT_THAT(view.selected, ElementsAre(false, true, true));
    EXPECT_EQ(boxes.texts.size(), 1U);
}

TEST(RecycleFiles, GoesOnAfterAFailureAndReportsIt) {
    const TemporaryFolder folder;
    // The trash folder lies under XDG_DATA_HOME, so this keeps the test's files out of the user's
    // own trash.
    setenv("XDG_DATA_HOME", folder.Host("data").c_str(), 1);
    for (const char* name : {"a", "b"})
        std::ofstream(folder.Host(name)) << name;
    // The file that doesn't exist comes first, to show that its failure doesn't stop the deletion
    // of the second.
    const CString doomed[] = {folder.Program("missing"), folder.Program("a")};
    EXPECT_GT(RecycleFiles(doomed, true), 0);
    EXPECT_FALSE(FileOrFolderExists(doomed[1]));
    EXPECT_EQ(RecycleFiles(std::array{folder.Program("b")}, false), 0);
    EXPECT_TRUE(FileOrFolderExists(folder.Program("data\\Trash\\files\\b")));
    // An empty list gives -1, distinct from 0 for success and a positive value for a failure.
    EXPECT_EQ(RecycleFiles({}, false), -1);
}

TEST(FileDialogs, StartWhereTheyWereUsedLast) {
    const TemporaryFolder folder;
    ASSERT_TRUE(CreateDirectory(folder.Program("out")));
    CString startedIn;
    // Answers in place of the user and notes the folder that the dialog would start in. The names
    // it returns needn't exist as files; typed.tif is never written.
    const FileDialogAnswers answers([&](const CFileDialog& dialog) {
        startedIn = dialog.m_initialFolder;
        return std::vector{dialog.m_chooseFolder ? folder.Program("out") : folder.Program("out\\typed.tif")};
    });
    const auto save = CreateFileDialog(OFN_OVERWRITEPROMPT, "scan", false, ".tif",
                                       "TIFF (*.tif)|*.tif|JPEG (*.jpg)|*.jpg||", nullptr, 14);
    EXPECT_EQ(save->DoModal(), IDOK);
    EXPECT_EQ(save->GetChosenFolder(), folder.Program("out"));

    // Both dialogs use location 14, so the folder of the saved file wins over the one proposed
    // here.
    const auto browse = CreateFolderDialog(14, nullptr, "Browse", "C:\\elsewhere\\");
    EXPECT_EQ(browse->DoModal(), IDOK);
    EXPECT_EQ(startedIn, folder.Program("out") + "\\");
    EXPECT_EQ(browse->GetChosenFolder(), folder.Program("out"));

    // A disk that isn't there now, and a folder that never was, are no reason to forget it.
    MoveFile(folder.Program("out"), folder.Program("away"));
    // While the folder is away the location reads as empty, but the stored path remains. It
    // survives the refused SetLocation and the saving and loading, and is valid again once the
    // folder is back.
    EXPECT_EQ(CLocationManager::Get().GetLocation(14), "");
    EXPECT_FALSE(CLocationManager::Get().SetLocation(14, folder.Program("typed\\")));
    CLocationManager::Get().Save();
    CLocationManager::Get().Load();
    MoveFile(folder.Program("away"), folder.Program("out"));
    EXPECT_EQ(CLocationManager::Get().GetLocation(14), folder.Program("out") + "\\");
}

}  // namespace
