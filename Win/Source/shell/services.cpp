/*
 * Gives the shell its smaller services: the crop of the image, the name and profile of the current
 * device, the list of media volumes, paths and texts with fallbacks, and the menu of
 * neutralisation presets. Most functions stand alone and answer a missing object with an empty,
 * false or default result. Two groups share state: the volume functions work on one list in the
 * application, and the menu functions on a map from command to preset. That map is filled only by
 * BuildNeutralisationMenu, so the lookups find nothing before it has run.
 */
#include "Win/Source/shell/services.h"

#include <algorithm>
#include <map>
#include <tuple>

#include "Win/Cross/Source/colour/icm_color_manager.h"
#include "Win/Cross/Source/devices/device_manager_pc.h"
#include "Win/Cross/Source/files/file_fetcher.h"
#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Cross/Source/settings/ini_file.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/framework/application_state.h"
#include "Win/Source/framework/windows/menu_functions.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/preview/tools/crop_tracker.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/commands/command_ids.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/application/constants.h"
#include "engine/foundation/texts/catalogue.h"
#include "platform/base/file_system.h"

namespace {

// From command to preset.
std::map<std::int32_t, std::int32_t> neutralisationCommands;

}  // namespace

// --- The image ---

bool CApp::SetCropRect(CImageDescription* description, float left, float top, float right, float bottom) {
    // A negative edge means "not set": left and top become 0, right and bottom the active source's
    // largest size. With a source of 36 by 24, four times -1 gives 0, 0, 36, 24 and the result
    // true.
    if (!m_pImageData || !description) return false;
    // Noted before right and bottom are overwritten, or their replacement would go unreported.
    const bool replaces = left < 0 || top < 0 || right < 0 || bottom < 0;
    CScanner* source = m_pImageData->GetActiveSource();
    if (right < 0) right = source ? source->GetMaxWidth() : 0;
    if (bottom < 0) bottom = source ? source->GetMaxHeight() : 0;
    description->SetCrop(std::max(left, 0.0f), std::max(top, 0.0f), right, bottom);
    return replaces;
}

void CApp::ReapplyCurrentCrop() {
    CImageDescription* description = GetImageDescription();
    if (!description) return;
    const std::array crop{description->GetCropLeft(), description->GetCropTop(), description->GetCropRight(),
                          description->GetCropBottom()};
    // Passing the stored edges back fills in those that are still negative; a complete crop stays
    // as it is and the view is not redrawn.
    const bool changed = SetCropRect(description, crop[0], crop[1], crop[2], crop[3]);
    CPreview* view = GetPreview();
    if (!changed || !view || !view->GetCropTracker()) return;
    view->GetCropTracker()->UpdateFromCrop();
    view->Invalidate(false);
}

// --- The device ---

CString CApp::GetCurrentDeviceSystemName() const {
    const CPreviewWindow* form = GetMainPreviewWindow();
    const CDevice* device = form ? form->GetCurrentDevice() : nullptr;
    return device ? CDeviceManagerPC::GetDeviceSystemName(*device) : CString();
}

bool CApp::AssociateDeviceProfile(const CString& profile) {
    // Without a named current device nothing is registered. The colour manager reports success as
    // 0.
    return m_pColorManager && !GetCurrentDeviceSystemName().IsEmpty() &&
           m_pColorManager->RegisterDeviceProfile(profile.String()) == 0;
}

void CApp::ShowSelectCameraModelMessage() {
    ShowMessageBox(GetLocalizedString("Please select a camera model in the preferences dialog", 193));
}

// --- Volumes and paths ---

bool CApp::IsMediaVolume(const CString& root) const {
    return std::ranges::count(m_MediaFolders, root) > 0;
}

bool CApp::AddMediaVolume(const CString& root) {
    // Refusing a root that is already listed keeps the list free of duplicates.
    if (!FolderExists(root) || IsMediaVolume(root)) return false;
    m_MediaFolders.push_back(root);
    return true;
}

bool CApp::RemoveMediaVolume(const CString& root) {
    return std::erase(m_MediaFolders, root) > 0;
}

// Picks the best folder by comparing tuples from left to right: one with pictures beats one
// without, then the later write time wins, then the greater name. Of "100" and "101" with equal
// times and pictures in both, "101" is chosen. If no folder qualifies, the root itself comes back.
CString FindNewestDcimFolder(const CString& root) {
    CFileFetcher fetcher(root.String());
    fetcher.FetchFiles();
    // Cameras give all their folders the same time.
    using Rank = std::tuple<bool, std::int64_t, CString>;
    Rank best;
    for (std::int32_t index = 0; index < fetcher.GetFolderCount(); ++index) {
        const CString folder = fetcher.GetFolder(index);
        CString lowerCase = folder;
        lowerCase.MakeLower();
        FileInformation information;
        // The name must stand after the start of the path: Find gives -1 when it is absent, and 3
        // for "E:\DCIM".
        if (lowerCase.Find("dcim") < 1 || !GetFileInformation(folder, information)) continue;
        const bool hasPictures = !CFileFetcher(folder.String(), {"dng", "qvx"}, 0).FetchFiles().empty();
        best = std::max(best, Rank(hasPictures, information.writeTime, folder));
    }
    const CString& newest = std::get<CString>(best);
    return newest.IsEmpty() ? root : newest;
}

// True means that the path can stay as it is, which includes an empty one. False means it was not
// found, and path may now hold the stored path on the application's drive: "D:\a\b.icc" becomes
// "E:\a\b.icc" for a program on E:. The new path is not tested, so the caller has to do that.
bool RelocatePathToApplicationDrive(const CString& storedPath, CString& path) {
    if (path.IsEmpty() || PathExists(path)) return true;
    const CString drive = GetPathDrive(GetApplicationFolder());
    if (!drive.IsEmpty()) path = drive + storedPath.Mid(GetPathDrive(storedPath).GetLength());
    return false;
}

CString GetStringListEntry(std::int32_t group, std::int32_t number, const char* defaultText) {
    const std::string text = GetCatalogueText(static_cast<MessageGroupId>(group), number);
    return text.empty() ? defaultText : text.c_str();
}

// The file is loaded afresh for each call, so an edit counts from the next one. If it can't be
// loaded, the default is returned.
CString GetDiagnosticSetting(const char* section, const char* key, const char* defaultText) {
    LTCIniFile settings((GetSettingsFolder() + kDebugIniFileName).String());
    return settings.Load() ? settings.GetString(section, key, defaultText) : defaultText;
}

// --- Menus ---

bool BuildNeutralisationMenu() {
    CMenu* menu = FindMenuOfCommand(nullptr, kCommandCreatePreset);
    const CPreferences* preferences = GetApp()->GetPreferences();
    if (!menu || !preferences) return false;
    // The first item stays, since it is the command by which the menu is found the next time.
    while (MenuGetItemCount(menu) > 1)
        MenuRemoveItemAt(menu, 1);
    neutralisationCommands.clear();

    std::int32_t id = kFirstNeutralisationCommand;
    for (std::int32_t index = 0; index < preferences->GetNeutralizationCount(); ++index) {
        CString name = preferences->GetNeutralization(index)->GetName();
        // Unnamed presets use up no command id, so ids stay consecutive while preset numbers may
        // skip. With presets "", "A" and "B" the first id leads to 1 and the second to 2. Presets
        // beyond the last id are left out.
        if (name.IsEmpty() || id > kLastNeutralisationCommand) continue;
        // Added with the first usable preset, so that an empty list leaves no stray separator.
        if (neutralisationCommands.empty()) MenuAppendItem(MF_SEPARATOR, menu, 0, nullptr);
        // A single & in a menu text would underline the next letter instead of being shown.
        name.Replace("&", "&&");
        MenuAppendItem(MF_STRING, menu, id, name);
        neutralisationCommands[id++] = index;
    }
    AfxGetMainWnd()->DrawMenuBar();
    return true;
}

bool IsNeutralisationCommand(std::int32_t id) {
    return neutralisationCommands.contains(id);
}

std::int32_t GetNeutralisationOfCommand(std::int32_t id) {
    // Preset 0 is valid, so -1 stands for a foreign command; the test first also keeps at() from
    // throwing.
    return IsNeutralisationCommand(id) ? neutralisationCommands.at(id) : -1;
}
