// The text files that keep settings: the registry, ini files, and the folders' links among them.
#include <cstdlib>

#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Cross/Source/files/special_folders.h"
#include "Win/Cross/Source/settings/ini_file.h"
#include "platform/base/registry.h"
#include "platform/colour/device_profiles.h"
#include "tests/fuzz/fuzzing.h"
#include "tests/platform/base/temporary_folder.h"

namespace {

// Shared by the seeds and the runs: the registry's text and links.ini both lie in it.
const TemporaryFolder folder;

void ReadRegistry() {
    RegistryKeyContents contents;
    ReadRegistryKey(HKEY_CURRENT_USER, "", contents);
    GetDeviceProfiles("Scanner");
    GetShellFolderPath("My Pictures");
    GetShellFolderPath("%");
    // Written last, so that the calls above meet the damaged text as it came.
    WriteRegistryValue(HKEY_CURRENT_USER, "Software\\LumiVista", RegistryValue::Text("Name", "Value"));
}

void ReadIniFile(const CString& path) {
    LTCIniFile file(path.String());
    if (!file.Load()) return;
    file.GetSection(nullptr, true);
    file.GetInt("Recent", "Loc0", 1);
    file.GetString("Links", "Folder", "");
    file.SetString("Links", "Folder", "C:\\");
}

}  // namespace

std::vector<std::string> MakeSeeds() {
    // Has to come before the first use of the registry, whose text is then kept in the test's
    // folder, where it can be read as a seed and overwritten.
    setenv("XDG_CONFIG_HOME", folder.Host("").c_str(), 1);
    AssociateColorProfileWithDevice("sRGB.icc", "Scanner");
    WriteRegistryValue(HKEY_CURRENT_USER, "Software\\LumiVista\\Color Devices",
                       {"Scanner", REG_MULTI_SZ, "a.icc"});
    WriteRegistryValue(HKEY_CURRENT_USER,
                       "Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders",
                       RegistryValue::Text("My Pictures", "%HOME%\\Pictures \"\\\n"));
    const std::string links =
        "[Links]\r\nFolder=C:\\\r\n# a remark\r\n[Recent]\r\nLoc0=C:\\one\r\nLoc1=C:\\two [2]\r\n";
    // The first character is the choice that ReadDamaged takes off again: 0 for the registry, 1
    // for the ini file. The rest is the content of the file.
    return {'\0' + folder.Read("lumivista-registry/current_user"), '\1' + links};
}

void ReadDamaged(std::string_view data) {
    const std::size_t choice = TakeChoice(data, 2);
    const char* const name = choice == 0 ? "lumivista-registry/current_user" : "links.ini";
    folder.Write(name, std::string(data));
    // The file is written before this, as the readers find it by its name.
    if (choice == 0) ReadRegistry();
    if (choice == 1) ReadIniFile(folder.Program("links.ini"));
}
