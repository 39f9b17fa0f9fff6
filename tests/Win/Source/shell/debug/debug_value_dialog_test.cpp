/*
 * Fills in the debug value dialog, confirms it and checks which numbers reach the global
 * DebugValues.
 */
#include "Win/Source/shell/debug/debug_value_dialog.h"

#include "Win/Source/framework/application_state.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "tests/support/dialog_user.h"

namespace {

TEST(DebugValueDialog, StoresAllValuesButTheCommand) {
    constexpr UINT kFirstEdit = 1214;
    DebugValues[7] = 70;
    DebugValues[8] = 80;
    CDebugValueDialog values(nullptr);
    // Registered beforehand, because DoModal does not return until the dialog is closed.
    user::InNextDialog([](CDialog& dialog) {
        EXPECT_EQ(DlgItemGetInt(&dialog, kFirstEdit + 7), 70);
        dialog.SetDlgItemText(kFirstEdit + 8, "none");
        // 65536 + 3 comes back as 3, so only the low 16 bits are kept. Value 49 is not stored at
        // all.
        for (const auto& [index, value] : {std::pair(40U, 5), {48, 65536 + 3}, {49, 12}})
            DlgItemSetInt(&dialog, kFirstEdit + index, value);
        user::SavePicture(dialog, "debug_values");
        user::Click(dialog, IDOK);
    });
    EXPECT_EQ(values.DoModal(), IDOK);
    // Reading also sets the value back to 0 for later tests.
    const auto take = [](std::size_t index) { return DebugValues[index].exchange(0); };
    EXPECT_THAT((std::array{take(7), take(8), take(40), take(48), take(49)}),
                testing::ElementsAre(70, 0, 5, 3, 0));
}

}  // namespace
