/*
 * Small parts of the form are tested here: texts for result codes, the order of the mode list, and
 * two questions put to the user. For a question, the user's actions are handed over first and run
 * once the dialog is open; the test then checks what the closed dialog left behind.
 */
#include "Win/Source/preview/capture/result_texts.h"
#include "Win/Source/preview/dialogs/small_questions.h"
#include "Win/Source/preview/form_access.h"
#include "tests/support/dialog_user.h"

namespace {

TEST(ResultTexts, NameACodeOrGiveItsNumber) {
    // A code without a text of its own is given as a number, as -7 is, and -2 gives no text at
    // all.
    const std::pair<int, const char*> cases[] = {
        {-9, "Not enough disk space!"},
        {-7, "Capture error: -7"},
        {-2, ""},
        {0, "Capture error: 0"},
        {5, "Capture error: 5"},
        {6, "Scan timeout"},
        {17, "Scan white calibration"},
        {124, "Capture error: eErrorCaptureMemoryFull"},
        {134, "Capture error: 134"},
    };
    for (const auto& [code, text] : cases)
        EXPECT_STREQ(GetResultCodeText(code), text);
}

TEST(ModeCombo, ListsTheGreyModesTogether) {
    EXPECT_EQ(OutputTypeToModeIndex(kModeGray16), 3);
    EXPECT_EQ(ModeIndexToOutputType(4), kModeLineArt);
    EXPECT_EQ(ModeIndexToOutputType(5), kModeCMYK);
}

TEST(DropQuestion, KeepsThePresetUnlessTheUserChooses) {
    for (const bool chooses : {false, true}) {
        CDragNDropImage question(nullptr, true);
        // This must come before DoModal, which does not return until the dialog is closed.
        user::InNextDialog([&](CDialog& dialog) {
            user::SavePicture(dialog, "drop_question");
            EXPECT_EQ(dialog.GetDlgItem(1887)->GetWindowText(), "Overlay Image");
            if (chooses) user::Choose(dialog, 1887, 0);
            user::Click(dialog, IDOK);
        });
        EXPECT_EQ(question.DoModal(), IDOK);
        // Pressing OK alone leaves the answer at false; picking entry 0 makes it true.
        EXPECT_EQ(question.ShowsImage(), chooses);
    }
}

TEST(DuplicateFiles, LeavesTheFilesThatLostTheirTick) {
    // The empty path gets no row, so row 1 is the second file.
    std::vector<CString> paths{"C:\\a.tif", "", "C:\\b.tif"};
    CRect place;
    user::InNextDialog([](CDialog& dialog) {
        auto& list = dynamic_cast<CListCtrl&>(*dialog.GetDlgItem(2013));
        EXPECT_EQ(list.GetItemCount(), 2);
        list.SetCheck(1, false);
        user::SavePicture(dialog, "duplicate_files");
        user::Click(dialog, IDOK);
    });
    EXPECT_TRUE(AskDuplicateFiles(place, paths, nullptr));
    // The unticked file stays in the list, and the ticked one and the empty path are gone.
    EXPECT_EQ(paths, std::vector<CString>{"C:\\b.tif"});
    EXPECT_FALSE(place.IsRectEmpty());
}

}  // namespace
