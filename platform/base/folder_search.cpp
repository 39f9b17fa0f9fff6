/*
 * Lists the entries of one host folder whose names fit a pattern. SearchFolder splits the pattern
 * into a folder and a name part, reads the folder, turns the host names into program names,
 * filters them with MatchesPattern, fills in the file data and sorts the result. MatchesPattern
 * brings both texts to valid UTF-8 in lower case and leaves the comparison to Matches, which
 * compares bytes but lets wildcards step over whole characters.
 */
#include "platform/base/folder_search.h"

#include <dirent.h>
#include <sys/stat.h>

#include <algorithm>
#include <memory>
#include <string_view>

#include "platform/base/error.h"
#include "platform/base/host_files.h"
#include "platform/base/path.h"

namespace {

// Counts the lead byte and the UTF-8 continuation bytes (10xxxxxx) after it. An empty text also
// gives 1, so callers must pass at least one byte before removing that many.
std::size_t CharacterLength(std::string_view text) {
    std::size_t length = 1;
    while (length < text.size() && (static_cast<unsigned char>(text[length]) & 0xC0) == 0x80)
        ++length;
    return length;
}

// Both in one letter case. Goes back to the last * when what follows it does not fit.
bool Matches(std::string_view name, std::string_view pattern) {
    std::string_view afterStar;
    std::string_view nameAfterStar;
    bool hasStar = false;
    while (!name.empty()) {
        // The star first stands for nothing. For "abcb" and "*b", the b is tried at "abcb", then
        // at "bcb", where it fits but leaves "cb" over, then at "cb", and at last at "b", which
        // uses up both.
        if (pattern.starts_with('*')) {
            pattern.remove_prefix(1);
            hasStar = true;
            afterStar = pattern;
            nameAfterStar = name;
        } else if (pattern.starts_with('?')) {
            pattern.remove_prefix(1);
            name.remove_prefix(CharacterLength(name));
        } else if (!pattern.empty() && pattern[0] == name[0]) {
            pattern.remove_prefix(1);
            name.remove_prefix(1);
        } else if (hasStar) {
            nameAfterStar.remove_prefix(CharacterLength(nameAfterStar));
            name = nameAfterStar;
            pattern = afterStar;
        } else {
            return false;
        }
    }
    // The name is used up, so only stars may remain: "a" fits "a**" but not "a?".
    return pattern.find_first_not_of('*') == std::string_view::npos;
}

bool IsLink(const dirent& entry, const std::string& hostPath) {
    struct stat status;
    // Some file systems do not report the type with the entry; only then is lstat needed.
    if (entry.d_type != DT_UNKNOWN) return entry.d_type == DT_LNK;
    return lstat(hostPath.c_str(), &status) == 0 && S_ISLNK(status.st_mode);
}

}  // namespace

std::vector<FoundFile> SearchFolder(const CString& pattern) {
    const PathParts parts = SplitPath(pattern);
    const CString folder = parts.drive + parts.directory;
    const CString namePattern = parts.name + parts.extension;
    // Without a folder the current one is searched, but folder itself stays empty, so the paths
    // found are then bare names.
    const std::string hostFolder = HostPath(folder.IsEmpty() ? CString(".\\") : folder);
    const std::unique_ptr<DIR, int (*)(DIR*)> directory(opendir(hostFolder.c_str()), closedir);
    std::vector<FoundFile> found;
    if (!directory) {
        const std::uint32_t error = ErrorOfHostPath(errno, hostFolder);
        // Here the folder itself is what is missing. ERROR_FILE_NOT_FOUND is kept for a folder
        // that was read without a match.
        SetLastError(error == ERROR_FILE_NOT_FOUND ? ERROR_PATH_NOT_FOUND : error);
        return found;
    }
    while (const dirent* entry = readdir(directory.get())) {
        const std::string_view hostName = entry->d_name;
        if (hostName == "." || hostName == "..") continue;
        FoundFile file;
        file.name = ProgramPath(hostName);
        if (!MatchesPattern(file.name, namePattern)) continue;
        file.path = folder + file.name;
        // What has gone in the meantime, and links that lead nowhere, are listed without their data.
        const std::string hostPath = hostFolder + "/" + entry->d_name;
        GetHostFileInformation(hostPath, file);
        if (file.isFolder && IsLink(*entry, hostPath)) file.isFolder = false;
        found.push_back(std::move(file));
    }
    // Names that differ only in case are ordered by their exact text, so the result does not
    // depend on the order in which readdir gives them.
    std::sort(found.begin(), found.end(), [](const FoundFile& left, const FoundFile& right) {
        const int order = left.name.CompareNoCase(right.name);
        return order != 0 ? order < 0 : left.name < right.name;
    });
    if (found.empty()) SetLastError(ERROR_FILE_NOT_FOUND);
    return found;
}

bool MatchesPattern(const CString& name, const CString& pattern) {
    // Matches would insist on a dot and so leave out a name like README.
    if (pattern == "*.*") return true;
    return Matches(ValidUtf8(name.String()).MakeLower().String(),
                   ValidUtf8(pattern.String()).MakeLower().String());
}
