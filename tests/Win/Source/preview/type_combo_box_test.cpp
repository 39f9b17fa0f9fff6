/*
 * Puts the capture type combo box into a dialog built from resource text and checks that a type
 * goes in as shown text and comes back out as a type.
 */
#include "Win/Source/preview/setups/type_combo_box.h"

#include "engine/camera/camera_codes.h"
#include "tests/support/dialog_user.h"

namespace {

TEST(TypeComboBox, ShowsAndReadsCaptureTypes) {
    user::AddResources(R"(
        60110 DIALOG 0, 0, 110, 30
        BEGIN
            COMBOBOX 10, 8, 8, 90, 13, CBS_DROPDOWNLIST | WS_TABSTOP
        END)");
    CDialog dialog;
    CTypeComboBox combo;
    ASSERT_TRUE(dialog.Create(60110) && combo.SubclassDlgItem(10, &dialog));
    combo.ListCaptureTypes();
    const struct {
        CaptureType type;
        bool temporary;
        const char* text;
        CaptureType read;
    } cases[] = {
        {CaptureType::kSingleShot, true, "Preview", CaptureType::kSingleShot},
        {CaptureType::kSingleShot, false, "Single Shot", CaptureType::kSingleShot},
        {CaptureType::kSixteenShot, false, "Micro Step", CaptureType::kSixteenShot},
        {CaptureType::kRegionPreview, false, "Single Shot", CaptureType::kSingleShot},
        {CaptureType::kFourShot, false, "Multi Shot", CaptureType::kFourShot},
    };
    // The type read need not be the type shown: kRegionPreview has no text of its own, appears as
    // "Single Shot" and comes back as kSingleShot.
    for (const auto& testCase : cases) {
        combo.ShowCaptureType(testCase.type, testCase.temporary);
        EXPECT_EQ(combo.GetWindowText(), testCase.text);
        EXPECT_EQ(combo.GetCaptureType(), testCase.read);
        EXPECT_EQ(combo.IsTemporaryCapture(), testCase.temporary);
    }

    // SetCurSel still lands on a disabled item, so CheckChoice has to refuse it. The type is then
    // kFourShot, the one the last row showed.
    combo.DisableItem(3);
    combo.SetCurSel(3);
    EXPECT_FALSE(combo.CheckChoice());
    EXPECT_EQ(combo.GetCaptureType(), CaptureType::kFourShot);
}

}  // namespace
