#include "Win/Cross/Source/files/unfinished_files.h"

#include <algorithm>
#include <array>

#include "Win/Cross/Source/files/path_functions.h"
#include "platform/base/file.h"
#include "platform/base/file_system.h"
#include "platform/base/registry.h"
#include "platform/base/system_info.h"

namespace {

// One value for each file: its path, and the computer that writes it.
constexpr const char* kUnfinishedKey = "Software\\LumiVista\\Unfinished Files";

// Its own name comes last, when it is whole.
bool HasTemporaryName(const CString& path) {
    return path.String().ends_with(".tmp");
}

// A raw capture file gets its header last, when all else is on the disk.
bool HasHeader(const CString& path) {
    std::array<std::uint8_t, 8> header{};
    CFile file;
    // What can't be read may be whole.
    if (!file.Open(path, CFile::modeRead)) return true;
    file.Read(header.data(), header.size());
    return std::ranges::any_of(header, [](std::uint8_t byte) { return byte != 0; });
}

}  // namespace

void NoteUnfinishedFile(const CString& path) {
    WriteRegistryValue(HKEY_CURRENT_USER, kUnfinishedKey, RegistryValue::Text(path, GetComputerName()));
}

void ForgetUnfinishedFile(const CString& path) {
    RemoveRegistryValue(HKEY_CURRENT_USER, kUnfinishedKey, path);
}

void RemoveUnfinishedFiles() {
    RegistryKeyContents noted;
    ReadRegistryKey(HKEY_CURRENT_USER, kUnfinishedKey, noted);
    for (const RegistryValue& file : noted.values) {
        // Another computer with the same home may be at work, and a disk may be away for a while.
        if (file.GetText() != GetComputerName() || !FolderExists(GetPathFolder(file.name))) continue;
        if (HasTemporaryName(file.name) || !HasHeader(file.name)) DeleteFile(file.name);
        ForgetUnfinishedFile(file.name);
    }
}
