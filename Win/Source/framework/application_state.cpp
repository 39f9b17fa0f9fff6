/*
 * Holds state shared by the whole program: atomic flags and debug values, which threads can read
 * without a lock, and the folders of the program and its settings. Each folder is worked out at
 * the first request and kept in a static, so later changes on the disk do not move it.
 */
#include "Win/Source/framework/application_state.h"

#include "Win/Cross/Source/files/file_fetcher.h"
#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Cross/Source/files/special_folders.h"
#include "engine/foundation/application/application_services.h"
#include "platform/base/file_system.h"
#include "platform/base/known_folders.h"
#include "platform/base/path.h"

namespace {

std::atomic<bool> appQuitting;
std::atomic<bool> exitPending;
std::atomic<bool> serviceMode;

CString FindApplicationFolder() {
    const CString folder = GetPathFolder(GetProgramModulePath());
    const CString libraries = "DLLS\\";
    // "C:\App\DLLS\" loses its last five characters and becomes "C:\App\". The backslash in front
    // of the compared text keeps a folder such as "MYDLLS" from matching.
    return EndsWithNoCase(folder, "\\" + libraries) ? folder.Left(folder.GetLength() - libraries.GetLength())
                                                    : folder;
}

CString GetUsualSettingsFolder() {
    const CString data = GetApplicationDataFolder();
    return data.IsEmpty() ? data : JoinFolder(data, GetProductName());
}

// Where the user may not write, the program works on a copy of the settings that goes when it ends.
CString FindSettingsFolder() {
    const CString usual = GetUsualSettingsFolder();
    // The folder is created before write access is tested, because it may not exist yet at a first
    // start.
    if (!usual.IsEmpty() && CreateFolderTree(usual) && MayWriteInFolder(usual)) return usual;
    const CString copy = MakeFolderForThisRun();
    if (FolderExists(usual)) CopyFolderContents(usual.String(), copy.String());
    return copy;
}

}  // namespace

std::array<std::atomic<std::uint16_t>, kDebugValueCount> DebugValues;

void SetAppQuitting(bool quitting) {
    appQuitting = quitting;
}

bool IsAppQuitting() {
    return appQuitting;
}

void SetExitPending(bool pending) {
    exitPending = pending;
}

bool IsExitPending() {
    return exitPending;
}

void SetServiceMode(bool on) {
    serviceMode = on;
}

bool IsServiceMode() {
    return serviceMode;
}

std::uint16_t GetDebugValue(DebugValue which) {
    // An index outside the array throws std::out_of_range.
    return DebugValues.at(static_cast<std::size_t>(which));
}

void SetDebugValue(DebugValue which, std::uint16_t value) {
    DebugValues.at(static_cast<std::size_t>(which)) = value;
}

CString GetProgramModulePath() {
    // The address of this very function selects the module to be named.
    return GetModuleFileName(reinterpret_cast<const void*>(&GetProgramModulePath));
}

const CString& GetApplicationFolder() {
    static const CString folder = FindApplicationFolder();
    return folder;
}

const CString& GetSettingsFolder() {
    static const CString folder = FindSettingsFolder();
    return folder;
}

bool AreSettingsKept() {
    // If nobody has asked for the settings folder before, this call creates it or makes the
    // temporary copy.
    return GetSettingsFolder() == GetUsualSettingsFolder();
}

CFileSpec GetApplicationFolderSpec() {
    return MakeFileSpec(GetApplicationFolder());
}

CFileSpec GetSettingsFolderSpec() {
    return MakeFileSpec(GetSettingsFolder());
}
