#include "Win/Source/framework/diagnostics/dll_version.h"

#include <vector>

#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Cross/Source/files/special_folders.h"
#include "Win/Source/framework/texts/text_functions.h"
#include "platform/base/path.h"
#include "platform/base/version_resource.h"

namespace {

constexpr int kLongestVersionText = 250;

std::optional<FileVersion> SplitVersion(const CString& text, const char* separator) {
    std::vector<int> numbers;
    for (int position = 0; numbers.size() < 3;) {
        const CString piece = text.Tokenize(separator, position);
        if (piece.IsEmpty()) return std::nullopt;
        numbers.push_back(CStringToInt(piece));
    }
    return FileVersion{numbers[0], numbers[1], numbers[2]};
}

// Empty for a folder that this host doesn't have.
CString FindPath(CDLLVersion::Folder folder, const CString& fileName) {
    if (folder == CDLLVersion::Folder::None) return fileName;
    const CString system = GetSystemFolder().TrimRight('\\');
    const CString place = folder == CDLLVersion::Folder::Current  ? GetCurrentFolder()
                          : folder == CDLLVersion::Folder::System ? system
                                                                  : GetPathFolder(system);
    return place.IsEmpty() ? place : JoinFolder(place) + fileName;
}

}  // namespace

std::optional<FileVersion> ParseFileVersion(const CString& text) {
    const std::optional<FileVersion> version = SplitVersion(text, ".");
    return version ? version : SplitVersion(text, ",");
}

CString GetFileVersionString(const CString& path) {
    CVersionResource resource;
    if (path.IsEmpty() || !resource.Read(path)) return {};
    const auto text = resource.GetText(resource.GetLanguage(), resource.GetCodePage(), "FileVersion");
    return text.value_or("").Left(kLongestVersionText);
}

std::optional<FileVersion> CDLLVersion::ReadFileVersionInfo(Folder folder, const CString& fileName) {
    return ParseFileVersion(GetFileVersionString(FindPath(folder, fileName)));
}
