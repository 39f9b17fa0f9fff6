/*
 * Finds free names for new raw capture files and job folders. A typed base is cleaned first, then
 * the highest number among the names already known is looked up, and the next numbers are tried
 * until the disk has nothing of that name. The highest number per folder and base also goes into a
 * section of the user's ini file, so that a count can go on after its files are gone. Writing and
 * reading a number must agree on one form: the base, one character, at least three digits.
 */
#include "Win/Source/browser/new_file_names.h"

#include <algorithm>
#include <charconv>
#include <vector>

#include "Win/Cross/Source/files/file_fetcher.h"
#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Cross/Source/files/special_folders.h"
#include "Win/Cross/Source/settings/ini_file.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "engine/foundation/streams/unfinished_file.h"
#include "engine/foundation/texts/text_helpers.h"
#include "platform/base/error.h"
#include "platform/base/file.h"
#include "platform/base/file_system.h"
#include "platform/base/path.h"

namespace {

// Used both to pad a number and to accept one, so that names made here are recognised again.
constexpr std::ptrdiff_t kLeastDigits = 3;
// Slashes are not among them because ReplaceUnsuitable has already turned them into underscores.
constexpr const char* kDoubtfulCharacters = ":*?\"<>|";
// Leaves room for any number and the extension.
constexpr std::size_t kLongestBase = CFileSpec::GetMaxNameLength() - 16;
constexpr const char* kLastNumbersSection = "LastNumbers";
// The list has the newest first, so the cut in StoreLastNumber drops the oldest.
constexpr std::size_t kMostLastNumbers = 5000;

// A separator in a typed name would lead into another folder.
void ReplaceUnsuitable(std::string& name) {
    // The invisible end of a line, from a table or a mail.
    std::erase_if(name, [](char letter) { return letter >= 0 && letter < ' '; });
    std::ranges::replace_if(
        name, [](char letter) { return letter == '/' || letter == '\\'; }, '_');
    // The browser and other programs don't show such files.
    if (name.starts_with('.')) name.front() = '_';
}

// A picture must not be lost for its name.
void ReplaceRefusedCharacters(const CString& folder, std::string& name) {
    // Spares the volume the probes for an ordinary name.
    if (name.find_first_of(kDoubtfulCharacters) == name.npos) return;
    const std::string refused = GetRefusedCharacters(folder);
    std::ranges::replace_if(
        name, [&](char letter) { return refused.find(letter) != refused.npos; }, '_');
}

// 0 for a name that does not count. Digits that make too large a number are a date rather than a count.
std::int32_t GetNumberInName(const std::string& name, const std::string& base) {
    // With the base "Shoe", "Shoe 012.qvx" gives 12: one character after the base is skipped, and
    // reading stops at the dot. "Shoe 12" gives 0 for want of a third digit. The size check keeps
    // the skip from going past the end of the text.
    if (!name.starts_with(base) || name.size() <= base.size()) return 0;
    const char* digits = name.data() + base.size() + 1;
    std::uint32_t number = 0;
    const auto [end, error] = std::from_chars(digits, name.data() + name.size(), number);
    return error == std::errc() && end - digits >= kLeastDigits && number <= INT32_MAX ? number : 0;
}

// 64 bits wide, so that callers can add 1 even to INT32_MAX. It is 0 when no name counts, which
// makes the first number 1.
std::int64_t GetHighestNumber(std::span<const std::string> names, const std::string& base) {
    std::int32_t highest = 0;
    for (const std::string& name : names)
        highest = std::max(highest, GetNumberInName(name, base));
    return highest;
}

// 7 becomes "007" and 1234 stays as it is. Without the limit at 0, a longer number would give a
// negative count of zeros.
CString MakeNumberedName(const std::string& base, std::int64_t number) {
    const std::string digits = std::to_string(number);
    return base + " " + std::string(std::max<std::ptrdiff_t>(kLeastDigits - std::ssize(digits), 0), '0') +
           digits;
}

// Folders are listed along with files because job folders are counted by the same helper.
std::vector<std::string> ListEntries(const CString& folder) {
    CFileFetcher fetcher(folder.String(), {}, 0);
    fetcher.FetchFiles();
    std::vector<std::string> names;
    for (std::int32_t index = 0; index < fetcher.GetFolderCount(); ++index)
        names.push_back(fetcher.GetFolder(index, true));
    for (std::int32_t index = 0; index < fetcher.GetFileCount(); ++index)
        names.push_back(fetcher.GetFile(index, true));
    return names;
}

// The newest first. No disk is asked about them: one of them may belong to a server that doesn't answer.
std::vector<CString> ReadLastNumbers(const LTCIniFile& file) {
    std::vector<CString> paths;
    // Everything after the first equals sign is the path, so a path may have such signs of its
    // own.
    for (const std::string& entry : file.GetSection(kLastNumbersSection, true))
        paths.emplace_back(entry.substr(entry.find('=') + 1));
    return paths;
}

}  // namespace

// The second probe tells a volume that refuses the characters from a folder where nothing can be
// opened: when "plain" fails as well, the answer is empty and nothing gets replaced.
std::string GetRefusedCharacters(const CString& folder) {
    // Each kind of volume has its own error for it.
    const bool refuses =
        !CSafeFile().Open(folder + kDoubtfulCharacters) && CSafeFile().Open(folder + "plain");
    return refuses ? kDoubtfulCharacters : "";
}

CString MakeScratchFolder() {
    const CString folder = JoinFolder(GetScratchpadFolder());
    CreateFolderTree(folder);
    return folder;
}

CFileSpec MakeNewFileSpec(const CFileSpec& folder, std::string base,
                          std::span<const std::string> listedNames) {
    const CString folderPath = JoinFolder(folder.GetFullPath());
    if (folderPath.IsEmpty()) return {};
    // The base gets its final form before the count, since existing names start with that form and
    // not with the typed one.
    ReplaceUnsuitable(base);
    // A name that lost its number to a cut would be the same for every capture.
    base = CutText(base, kLongestBase);
    ReplaceRefusedCharacters(folderPath, base);
    // The listed names only give the start. With "Shoe 004.qvx" as the highest, 005 is tried
    // first; if that file or its hidden counterpart exists, 006 follows.
    for (std::int64_t number = GetHighestNumber(listedNames, base) + 1;; ++number) {
        const CFileSpec file = MakeFileSpec(folderPath + MakeNumberedName(base, number) + ".qvx");
        const CString reserved = CReservedName::GetHiddenFile(file).GetFullPath();
        if (!IsNameTaken(file.GetFullPath()) && !IsNameTaken(reserved)) return file;
    }
}

CFileSpec MakeNewFileSpecUnseen(const CFileSpec& folder, const std::string& base,
                                std::vector<std::string> formerNames) {
    // The names on disk join the former ones, so a number counts whether its file is still there
    // or not.
    std::ranges::move(ListEntries(JoinFolder(folder.GetFullPath())), std::back_inserter(formerNames));
    return MakeNewFileSpec(folder, base, formerNames);
}

void StoreLastNumber(const CFileSpec& taken) {
    const CString path = taken.GetFullPath();
    // The whole path up to its last blank serves as the base, so "D:\Shots\Shoe 012.qvx" is
    // compared by folder and name at once. A path without a blank gives 0 and is not stored.
    const std::string base = path.String().substr(0, path.String().rfind(' '));
    const std::int32_t number = GetNumberInName(path.String(), base);
    if (number == 0) return;
    LTCIniFile file(CPreferencesPC::GetUserLinksIniPath().String());
    if (!file.Load()) return;
    std::vector<CString> paths = ReadLastNumbers(file);
    const auto former = std::ranges::find_if(
        paths, [&](const CString& other) { return GetNumberInName(other.String(), base) > 0; });
    // One entry is kept per folder and base. A number that isn't higher leaves the ini file
    // untouched; a higher one replaces the entry and moves to the front.
    if (former != paths.end()) {
        if (GetNumberInName(former->String(), base) >= number) return;
        paths.erase(former);
    }
    paths.insert(paths.begin(), path);
    if (paths.size() > kMostLastNumbers) paths.resize(kMostLastNumbers);
    std::vector<std::string> entries;
    // The keys are numbered afresh from 0, since an insertion at the front shifts the places.
    for (const CString& kept : paths)
        entries.push_back(std::to_string(entries.size()) + "=" + kept.String());
    file.WriteSection(kLastNumbersSection, entries);
}

std::vector<std::string> GetLastNumbers(const CFileSpec& folder) {
    LTCIniFile file(CPreferencesPC::GetUserLinksIniPath().String());
    std::vector<std::string> names;
    if (!file.Load()) return names;
    for (const CString& path : ReadLastNumbers(file)) {
        // JoinFolder gives both paths the same form before they are compared. Names of other bases
        // are returned too; the count later skips them.
        if (JoinFolder(GetPathFolder(path)) == JoinFolder(folder.GetFullPath()))
            names.push_back(MakeFileSpec(path).GetName());
    }
    return names;
}

CFileSpec MakeNextJobFolder(const CFileSpec& parent, std::string base) {
    const CString parentPath = JoinFolder(parent.GetFullPath());
    if (parentPath.IsEmpty()) return {};
    ReplaceUnsuitable(base);
    ReplaceRefusedCharacters(parentPath, base);
    std::int64_t number = GetHighestNumber(ListEntries(parentPath), base) + 1;
    // A file may have the name.
    while (IsNameTaken(parentPath + MakeNumberedName(base, number)))
        ++number;
    const CString path = JoinFolder(parentPath, MakeNumberedName(base, number));
    CreateFolderTree(path);
    return MakeFileSpec(path);
}

bool IsJobFolder(const CFileSpec& folder, const CFileSpec& parent) {
    const std::string start = JoinFolder(parent.GetFullPath()).String();
    std::string name = folder.GetFullPath();
    if (start.empty() || !name.starts_with(start)) return false;
    name.erase(0, start.size());
    // Once the trailing separators are gone, one that is left means a deeper folder. Inside
    // "D:\Jobs\", "Shoe 003\" passes and "Shoe 003\Raw" doesn't. The parent itself leaves an empty
    // text, which fails for want of a blank.
    name.erase(name.find_last_not_of("\\/") + 1);
    const std::size_t number = name.rfind(' ');
    return name.find_first_of("\\/") == name.npos && number != name.npos &&
           GetNumberInName(name, name.substr(0, number)) > 0;
}
