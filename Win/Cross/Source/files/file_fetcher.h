#pragma once

#include <cstdint>
#include <functional>
#include <set>
#include <string>
#include <vector>

// Walks folders and lists the files and folders below them. Links to folders are listed as files and never
// followed.
class CFileFetcher {
public:
    // Lower-case extensions without their dot. An empty set, or "*" in it, lets every file through.
    using Extensions = std::set<std::string>;
    static constexpr std::int32_t kAnyDepth = -1;

    CFileFetcher() = default;
    // A depth of 0 looks only into the roots themselves, 1 also into their folders.
    explicit CFileFetcher(const std::string& root, Extensions extensions = {}, std::int32_t depthLimit = 1);
    CFileFetcher(std::vector<std::string> roots, Extensions extensions, std::int32_t depthLimit);
    virtual ~CFileFetcher() = default;

    void SetExtensions(Extensions extensions) { m_extensions = std::move(extensions); }
    void SetDepthLimit(std::int32_t depthLimit) { m_depthLimit = depthLimit; }
    void SetDescendIntoRejected(bool descend) { m_descendIntoRejected = descend; }

    // The full paths of the files, which stay until the next call.
    const std::vector<std::string>& FetchFiles();

    std::int32_t GetFileCount() const { return static_cast<std::int32_t>(m_files.size()); }
    std::int32_t GetFolderCount() const { return static_cast<std::int32_t>(m_folders.size()); }
    // Both are empty for an index out of range. Paths of folders end in a backslash.
    std::string GetFile(std::int32_t index, bool nameOnly = false) const;
    std::string GetFolder(std::int32_t index, bool nameOnly = false) const;

protected:
    virtual bool AcceptFile(const std::string& name, const std::string& folder) { return true; }
    virtual bool AcceptFolder(const std::string& name, const std::string& parent) { return true; }

    std::vector<std::string> m_roots;

private:
    void Walk(const std::string& folder, std::int32_t depth);
    bool HasWantedExtension(const std::string& name) const;

    std::int32_t m_depthLimit = 1;
    bool m_descendIntoRejected = true;
    Extensions m_extensions;
    std::vector<std::string> m_files;
    std::vector<std::string> m_folders;
};

// The folders of single devices in a settings folder: "S 1234" of a scanner, "C 200" of a camera.
class CLumiVistaDirFetcher : public CFileFetcher {
public:
    explicit CLumiVistaDirFetcher(const std::string& root) : CFileFetcher(root) {}

protected:
    bool AcceptFolder(const std::string& name, const std::string& parent) override;
};

// Deletes a folder with all that is in it.
class CRemoveDirectory : public CFileFetcher {
public:
    explicit CRemoveDirectory(const std::string& root) : CFileFetcher(root) {}

    // 0 when the last folder that it wanted to remove is gone, otherwise -1.
    std::int32_t Remove();

protected:
    // Paths of folders end in a backslash.
    virtual bool ShouldRemove(const std::string& path) { return true; }
};

// Deletes only what lies in folders of one name, wherever they are below the root.
class CRemoveDirectoryByName : public CRemoveDirectory {
public:
    CRemoveDirectoryByName(const std::string& root, const std::string& folderName);

    // A line for each file and folder that was deleted.
    const std::string& GetRemovalLog() const { return m_removalLog; }

protected:
    bool ShouldRemove(const std::string& path) override;

private:
    std::string m_removalLog = "Removed following CVS directories:\r\n";
    std::string m_pattern;
};

// -1 when there is no such folder or something of it stays.
std::int32_t RemoveFolderTree(const std::string& path);
std::int32_t CountFilesInTree(const std::string& path);
std::int32_t CountFoldersInTree(const std::string& path);

// Also true for the folder itself.
bool IsFolderInside(const std::string& path, const std::string& folder);

// Copies a folder's contents with all that is below, and makes the target where it is missing; files that the
// target has already stay as they are, and a folder is never copied into itself. The progress goes from 0 to
// 100. False when the target lacks a file afterwards: who wanted to move the folder must not remove it then.
bool CopyFolderContents(const std::string& source, const std::string& target,
                        const std::function<void(double percent)>& progress = {});
