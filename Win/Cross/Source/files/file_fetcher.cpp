#include "Win/Cross/Source/files/file_fetcher.h"

#include <algorithm>

#include "Win/Cross/Source/files/path.h"
#include "Win/Cross/Source/files/path_functions.h"
#include "engine/foundation/texts/text_helpers.h"
#include "platform/base/file_system.h"
#include "platform/base/folder_search.h"
#include "platform/base/path.h"

namespace {

const CFileFetcher::Extensions kAllFiles = {"*"};

std::string AsFolder(const std::string& path) {
    return JoinFolder(path).String();
}

std::string LastName(std::string path) {
    if (path.ends_with('\\')) path.pop_back();
    return path.substr(path.rfind('\\') + 1);
}

// The path of a folder in a form that can be compared; the folder need not exist.
std::string ComparableFolder(const std::string& path) {
    return AsFolder(FullPath(CPath(path, true).GetPath()).String());
}

}  // namespace

CFileFetcher::CFileFetcher(const std::string& root, Extensions extensions, std::int32_t depthLimit)
    : CFileFetcher(std::vector<std::string>{root}, std::move(extensions), depthLimit) {}

CFileFetcher::CFileFetcher(std::vector<std::string> roots, Extensions extensions, std::int32_t depthLimit)
    : m_roots(std::move(roots)), m_depthLimit(depthLimit), m_extensions(std::move(extensions)) {}

const std::vector<std::string>& CFileFetcher::FetchFiles() {
    m_files.clear();
    m_folders.clear();
    for (const std::string& root : m_roots) {
        // Without a folder's name the search would go through the current one.
        if (!root.empty()) Walk(AsFolder(root), 0);
    }
    return m_files;
}

void CFileFetcher::Walk(const std::string& folder, std::int32_t depth) {
    for (const FoundFile& found : SearchFolder(folder + "*.*")) {
        const std::string name = found.name.String();
        if (!found.isFolder) {
            if (AcceptFile(name, folder) && HasWantedExtension(name)) m_files.push_back(folder + name);
            continue;
        }
        const bool accepted = AcceptFolder(name, folder);
        const std::string path = folder + name + "\\";
        if (accepted) m_folders.push_back(path);
        const bool isDeepEnough = m_depthLimit != kAnyDepth && depth >= m_depthLimit;
        if ((accepted || m_descendIntoRejected) && !isDeepEnough) Walk(path, depth + 1);
    }
}

bool CFileFetcher::HasWantedExtension(const std::string& name) const {
    if (m_extensions.empty() || m_extensions.contains("*")) return true;
    const std::size_t dot = name.rfind('.');
    return dot != std::string::npos && m_extensions.contains(LowerCase(name.substr(dot + 1)));
}

std::string CFileFetcher::GetFile(std::int32_t index, bool nameOnly) const {
    if (index < 0 || index >= GetFileCount()) return {};
    return nameOnly ? LastName(m_files[index]) : m_files[index];
}

std::string CFileFetcher::GetFolder(std::int32_t index, bool nameOnly) const {
    if (index < 0 || index >= GetFolderCount()) return {};
    return nameOnly ? LastName(m_folders[index]) : m_folders[index];
}

bool CLumiVistaDirFetcher::AcceptFolder(const std::string& name, const std::string& parent) {
    const std::string start = LowerCase(name.substr(0, 2));
    return start == "s " || start == "c ";
}

std::int32_t CRemoveDirectory::Remove() {
    if (m_roots.empty() || !PathExists(m_roots.front())) return -1;
    SetExtensions(kAllFiles);
    SetDepthLimit(kAnyDepth);
    for (const std::string& file : FetchFiles()) {
        if (!ShouldRemove(file)) continue;
        MakeFileWritable(file);
        DeleteFile(file);
    }

    std::int32_t result = -1;
    const auto removeFolder = [&](const std::string& folder) {
        if (ShouldRemove(folder)) result = RemoveDirectory(folder) ? 0 : -1;
    };
    // Parents come before what is in them.
    for (std::int32_t index = GetFolderCount() - 1; index >= 0; --index)
        removeFolder(GetFolder(index));
    removeFolder(AsFolder(m_roots.front()));
    return result;
}

CRemoveDirectoryByName::CRemoveDirectoryByName(const std::string& root, const std::string& folderName)
    : CRemoveDirectory(root), m_pattern(LowerCase(folderName)) {
    if (!m_pattern.starts_with('\\')) m_pattern.insert(0, "\\");
    if (!m_pattern.ends_with('\\')) m_pattern += '\\';
}

bool CRemoveDirectoryByName::ShouldRemove(const std::string& path) {
    // The root may itself lie in a folder of that name, which says nothing of what is below it.
    const std::size_t rootEnd = AsFolder(m_roots.front()).size() - 1;
    if (LowerCase(path).find(m_pattern, rootEnd) == std::string::npos) return false;
    m_removalLog += path + "\r\n";
    return true;
}

std::int32_t RemoveFolderTree(const std::string& path) {
    if (!PathExists(path, true)) return -1;
    return CRemoveDirectory(path).Remove();
}

std::int32_t CountFilesInTree(const std::string& path) {
    CFileFetcher fetcher(path, kAllFiles, CFileFetcher::kAnyDepth);
    fetcher.FetchFiles();
    return fetcher.GetFileCount();
}

std::int32_t CountFoldersInTree(const std::string& path) {
    CFileFetcher fetcher(path, kAllFiles, CFileFetcher::kAnyDepth);
    fetcher.FetchFiles();
    return fetcher.GetFolderCount();
}

bool IsFolderInside(const std::string& path, const std::string& folder) {
    return ComparableFolder(path).starts_with(ComparableFolder(folder));
}

bool CopyFolderContents(const std::string& source, const std::string& target,
                        const std::function<void(double percent)>& progress) {
    if (!PathExists(source, true) || target.empty() || IsFolderInside(target, source)) return false;
    CFileFetcher fetcher(source, kAllFiles, CFileFetcher::kAnyDepth);
    fetcher.FetchFiles();

    const std::int32_t total = fetcher.GetFileCount() + fetcher.GetFolderCount();
    std::int32_t done = 0;
    bool complete = true;
    const auto report = [&](double percent) {
        if (progress) progress(percent);
    };
    const std::size_t sourceLength = AsFolder(source).size();
    const auto destination = [&](const std::string& path) {
        return AsFolder(target) + path.substr(sourceLength);
    };
    CreateFolderTree(AsFolder(target));
    for (std::int32_t index = 0; index < fetcher.GetFolderCount(); ++index) {
        CreateFolderTree(destination(fetcher.GetFolder(index)));
        report(100.0 * done++ / total);
    }
    for (std::int32_t index = 0; index < fetcher.GetFileCount(); ++index) {
        const std::string file = fetcher.GetFile(index);
        if (!CopyFileWritable(file, destination(file), true) && !PathExists(destination(file)))
            complete = false;
        report(100.0 * done++ / total);
    }
    report(100);
    return complete;
}
