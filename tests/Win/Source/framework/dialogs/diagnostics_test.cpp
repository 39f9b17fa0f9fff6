/*
 * Checks the diagnostic helpers: version parsing, system reports, the list of loaded modules and
 * two debugging windows. The reports and the module list come from the running machine and
 * process, so those tests look for patterns and relations instead of fixed values. The module test
 * feeds the paths it has found into RecordLibrariesToPreload, which works on an ini file in a
 * temporary folder.
 */
#include <fstream>

#include "Win/Cross/Source/settings/ini_file.h"
#include "Win/Source/framework/diagnostics/dlg_scsi_dbg.h"
#include "Win/Source/framework/diagnostics/dll_version.h"
#include "Win/Source/framework/diagnostics/module_check.h"
#include "Win/Source/framework/diagnostics/system_reports.h"
#include "platform/base/system_info.h"
#include "tests/platform/base/temporary_folder.h"
#include "tests/support/dialog_user.h"

namespace {

using testing::ElementsAre;

TEST(FileVersion, IsReadFromBothSpellings) {
    // Three parts are kept and a fourth is dropped; fewer than three give no version at all.
    EXPECT_EQ(ParseFileVersion("5, 1, 2600, 0"), (FileVersion{5, 1, 2600}));
    EXPECT_EQ(ParseFileVersion("5.1.2600.2180 (build, 04)"), (FileVersion{5, 1, 2600}));
    EXPECT_EQ(ParseFileVersion("5.1"), std::nullopt);
    EXPECT_EQ(CDLLVersion().ReadFileVersionInfo(CDLLVersion::Folder::System, "missing.sys"), std::nullopt);
}

TEST(SystemReports, NameMemoryAndProcessors) {
    // The pattern asks for at least six digits, that is 100000 Kbytes or more, to catch a total in
    // the wrong unit.
    EXPECT_THAT(
        GetMemoryReport().String(),
        testing::ContainsRegex("in use.\nThere are +[1-9][0-9]{5,} total Kbytes of physical memory.\n"));
    EXPECT_THAT(GetHardwareReport().String(), testing::ContainsRegex("Number of Processors: [1-9]"));
}

TEST(ModuleCheck, ListsModulesStrictlyWithinTheRangeAndRecordsEachOnce) {
    const std::vector<ModuleInfo> modules = ListModules(GetCurrentProcessId());
    // Stops here if there are too few modules, because modules[3] is read below.
    ASSERT_GT(modules.size(), 3U);
    std::vector<CString> paths;
    std::vector<CString> lines;
    // Both bounds are excluded: the modules that begin exactly at the first and last address are
    // left out, and the two between them remain.
    ListModulesInRange(GetCurrentProcessId(), paths, modules[0].baseAddress, modules[3].baseAddress, lines);
    ASSERT_THAT(paths, ElementsAre(modules[1].path, modules[2].path));
    EXPECT_THAT(lines[0].String(), testing::HasSubstr("Modules Information:"));
    EXPECT_THAT(lines[1].String(), testing::StartsWith("  Fixed"));

    const TemporaryFolder folder;
    const CString ini = folder.Program("qzvm.ini");
    RecordLibrariesToPreload(ini, paths);
    // Without an ini file nothing is recorded, and none is created.
    EXPECT_FALSE(std::ifstream(folder.Host("qzvm.ini")));
    std::ofstream(folder.Host("qzvm.ini")) << "[PreloadDLLS]\nc:\\lib\\old.so=0\n";
    // Old.so differs from the existing entry only in case, so that entry stays and keeps its 0.
    // New.so is given twice but is added once, with 1.
    const CString libraries[] = {"C:\\Lib\\Old.so", "C:\\Lib\\New.so", "C:\\Lib\\New.so"};
    RecordLibrariesToPreload(ini, libraries);
    LTCIniFile file(ini.String());
    ASSERT_TRUE(file.Load());
    EXPECT_THAT(file.GetSection("PreloadDLLS", true), ElementsAre("c:\\lib\\old.so=0", "C:\\Lib\\New.so=1"));
}

TEST(ScsiDebugWindow, IsMadeOnceThenHiddenAndShown) {
    CDlgScsiDbg window;
    window.Toggle(nullptr);
    const HWND handle = window.m_hWnd;
    EXPECT_TRUE(window.IsWindowVisible());
    EXPECT_EQ(window.GetDlgItemText(1082), "Opt: 0");
    user::SavePicture(window, "scsi_debug");
    window.SendMessage(WM_COMMAND, 100);
    EXPECT_EQ(window.GetDlgItemText(1082), "nCode: 0");
    window.Toggle(nullptr);
    EXPECT_FALSE(window.IsWindowVisible());
    window.Toggle(nullptr);
    // The same handle shows that the window was hidden and shown again, not created anew.
    EXPECT_TRUE(window.IsWindowVisible() && window.m_hWnd == handle);
}

TEST(ThemeDialog, OwnsOneButtonForEachControl) {
    CThemeTestDialog dialog;
    ASSERT_TRUE(dialog.Create(415));
    user::SavePicture(dialog, "theme_test");
    CButtonST* button = dialog.ThemeButton(1010);
    EXPECT_EQ(dialog.GetDlgItem(1010), button);
    // Asking again gives the button that already stands for the control. An id without a control
    // gives null.
    EXPECT_EQ(dialog.ThemeButton(1010, true), button);
    EXPECT_EQ(dialog.ThemeButton(999), nullptr);
    // Ends the theming only: the button object can no longer be found, but the dialog still has
    // its control.
    EXPECT_EQ(dialog.RemoveThemedButton(1010, true), nullptr);
    EXPECT_EQ(dialog.FindThemedButton(1010), nullptr);
    EXPECT_NE(dialog.GetDlgItem(1010), nullptr) << "the control stays";
}

}  // namespace
