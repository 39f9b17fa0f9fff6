#include "Win/Cross/Source/colour/profile_installation.h"

#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "engine/foundation/texts/text_helpers.h"
#include "platform/base/error.h"
#include "platform/base/file.h"
#include "platform/base/file_system.h"
#include "platform/base/folder_search.h"
#include "platform/colour/color_profile.h"
#include "platform/colour/gray_carrier.h"
#include "platform/colour/profile_files.h"

namespace {

constexpr std::string_view kInstalledText = "Profiles installed";

bool IsInstalled(const CString& fileName) {
    return FileOrFolderExists(GetInstalledProfilePath(fileName));
}

void InstallProfiles(const CString& folder, bool onlyMissing) {
    // One message for all: where the user may not write, none can be installed.
    CString failures;
    for (const char* pattern : {"*.ICM", "*.ICC"}) {
        for (const FoundFile& file : SearchFolder(folder + pattern)) {
            if ((onlyMissing && IsInstalled(file.name)) || InstallColorProfile(file.path)) continue;
            CString text;
            text.Format("Unable to install profile %s - error:%i", file.path, GetLastError());
            failures += (failures.IsEmpty() ? "" : "\n") + text;
        }
    }
    if (!failures.IsEmpty()) ShowMessageBox(failures);
}

}  // namespace

void InstallShippedProfiles(const CString& applicationFolder) {
    const CString folder = JoinFolder(applicationFolder, "Profiles");
    // Start-up has told the user of a read-only home.
    const bool writable = MakeColorDirectory() && MayWriteInFolder(GetColorDirectory());
    SetSpareColorDirectory(writable ? CString() : folder.Left(folder.GetLength() - 1));
    if (!writable) return;
    const CString controlPath = folder + "Install.txt";
    // Only administrators may write to some program folders: nobody can note there what was done.
    CFile control;
    const bool mayNote = control.Open(controlPath, CFile::modeReadWrite);
    if (!mayNote && !control.Open(controlPath, CFile::modeRead)) return;
    char text[64] = {};
    control.Read(text, sizeof text - 1);
    int start = 0;
    const bool asked = CString(text).Tokenize(" \t\r\n", start) == "Install";
    const bool done = std::string_view(text).starts_with(kInstalledText);
    if (!asked && !done) return;
    const bool installAll = asked && mayNote;
    InstallProfiles(folder, !installAll);
    if (!installAll) return;
    try {
        control.SeekToBegin();
        control.Write(kInstalledText.data(), kInstalledText.size());
    } catch (const CFileException&) {
        // The next start installs them once more.
    }
}

CString FindOrInstallRGBProfile(const std::string& pictureProfile) {
    std::shared_ptr<CColorProfile> profile = CColorProfile::Read(pictureProfile);
    if (profile && profile->GetHeader().dataColorSpace == ProfileSignature("GRAY"))
        profile = MakeGrayCarrier(*profile);
    if (!profile || profile->GetHeader().dataColorSpace != ProfileSignature("RGB ")) return {};
    const std::string& bytes = profile->GetBytes();
    for (const FoundFile& file : FindInstalledProfiles()) {
        const std::shared_ptr<CColorProfile> installed = CColorProfile::Open(file.path);
        if (installed && installed->GetBytes() == bytes) return file.name;
    }
    // Room is left for a number and the extension.
    constexpr std::size_t longestStem = 200;
    CString stem = CutText(profile->GetDescription().String(), longestStem);
    if (stem.IsEmpty()) stem = "RGB";
    for (const char separator : {'/', '\\', ':'})
        stem.Replace(separator, '-');
    CString name = stem + ".icc";
    for (int number = 2; IsInstalled(name); ++number)
        name = stem + " " + std::to_string(number).c_str() + ".icc";
    try {
        if (!MakeColorDirectory()) return {};
        CSafeFile file(GetColorDirectory() + "\\" + name);
        file.Write(bytes.data(), bytes.size());
        file.Commit();
        return name;
    } catch (const CFileException&) {
        return {};
    }
}
