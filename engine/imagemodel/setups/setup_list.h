// The list of stored settings that the user chooses from: setups, presets of one part of the correction, and
// presets of batch scans. Each is a file in one of a few fixed folders; some come with the program, the
// others lie in the user's own folder. The concrete handlers know the folders and what the files hold.
//
// Handlers are used on the main thread. Whoever changes files behind a handler's back reads the list again.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/foundation/streams/file_spec.h"

class CKeyCoder;
class CStreamMemory;

struct CSetupListEntry {
    // The setup's file, or the folder for a group header.
    CFileSpec file;
    std::string name;
    std::int32_t id = -1;
    bool isGroupHeader = false;
    // Lies in the user's own folder. Only such entries are changed or deleted.
    bool isUserSetup = false;
    std::int32_t group = 0;
    std::string sortKey;
    // 1 for the default setup, above 0 for the default of its film type.
    std::int32_t defaultValue = 0;
    // -1 when it isn't known.
    std::int32_t filmType = -1;
};

// What a combo box shows of an entry.
struct SetupItem {
    std::int32_t id = -1;
    std::string name;
    bool isHeader = false;
    bool isUserSetup = false;
};

struct SetupFolder {
    std::string displayName;
    std::int32_t group = 0;
    // The folder, or the file in it that was asked for.
    CFileSpec file;
};

class CSetupListHandler {
public:
    // Ids from here on belong to the settings of the current capture.
    static constexpr std::int32_t kFirstCaptureId = 500;
    static constexpr std::int32_t kAnyFilmType = -1;

    CSetupListHandler(const CSetupListHandler&) = delete;
    CSetupListHandler& operator=(const CSetupListHandler&) = delete;
    virtual ~CSetupListHandler();

    // Scans the folders when that has not been done yet, or always.
    void ReadSetupList(bool rescan = false);

    // --- The items of a combo box: setups of a film type below the headers of their groups ---

    virtual std::int32_t GetItemCount(std::int32_t filmType = kAnyFilmType) const;
    // Counts from 1.
    virtual std::optional<SetupItem> GetItem(std::int32_t index, std::int32_t filmType = kAnyFilmType) const;

    // --- Entries by their ids, which stay valid until the next scan ---

    virtual std::optional<SetupItem> GetEntryInfo(std::int32_t id) const;
    virtual bool IsGroupHeader(std::int32_t id) const;
    virtual bool IsUserSetup(std::int32_t id) const;
    // Empty for an unknown id, like the two that follow.
    virtual std::string GetSetupName(std::int32_t id) const;
    CFileSpec GetFileSpec(std::int32_t id) const;
    // With its dot.
    std::string GetExtension(std::int32_t id) const;
    // Both return -1 when there is none.
    virtual std::int32_t GetDefaultSetupId() const;
    std::int32_t FindSetupByName(const std::string& name, bool isUserSetup) const;

    // --- The user's own setups ---

    // True when the file is gone, and the entry with it.
    bool DeleteSetup(std::int32_t id);
    // The name as a file can have it.
    static std::string MakeStorableName(std::string name);
    // One that no setup of the user has, either; empty when there is none.
    std::string MakeUniqueName(std::string name) const;
    // The name to propose for a copy of a setup: no shipped setup has it either.
    std::string ProposeCopyName(const std::string& name) const;
    // To be called when the file has its new name. The file name has its extension.
    void RenameEntry(std::int32_t id, const std::string& fileName, const std::string& name);

    virtual std::string GetUserFolderName() const = 0;
    // The folders count from 0. With `create` a missing one is made, when it belongs to the user.
    virtual std::optional<SetupFolder> GetFolder(std::int32_t index, const std::string& fileName,
                                                 bool create) const = 0;
    virtual std::optional<SetupFolder> GetUserFolder(const std::string& fileName) const = 0;

protected:
    CSetupListHandler(std::string extension, std::uint32_t fileType);

    // Whether a file that was found becomes an entry; fills in its film type. The archive is what the file
    // holds, null when that is no keyed archive.
    virtual bool AcceptFile(CSetupListEntry& entry, CKeyCoder* archive) const = 0;
    // Whether a file can be opened at all, by its name.
    virtual bool IsOwnFile(const CFileSpec& file) const = 0;

    // The whole contents of a file; null for one that isn't this handler's, is missing or cannot be read.
    std::unique_ptr<CStreamMemory> OpenSetupFile(const CFileSpec& file) const;
    // The same as a keyed archive, which only files with the handler's own extension hold.
    std::unique_ptr<CKeyCoder> OpenArchive(const CFileSpec& file) const;

    // Fills an archive with what a file shall hold.
    using ArchiveWriter = std::function<void(CKeyCoder&)>;
    // Adds a new file to the user's folder, and its entry to the list. Both return false when the file
    // cannot be made; what goes wrong later comes as an exception, and the former file is still there.
    bool AddFile(const std::string& name, std::int32_t filmType, const ArchiveWriter& write,
                 std::int32_t& id);
    // Gives a setup of the user new contents. A file in an older form gives way to a new one.
    bool ReplaceFile(std::int32_t id, const ArchiveWriter& write);

    bool WriteArchive(const CFileSpec& file, const ArchiveWriter& write) const;

    CFileSpec MakeFileSpec(const CFileSpec& folder, const std::string& fileName) const;
    bool HasOwnCodes(const CFileSpec& file) const;
    const std::string& GetOwnExtension() const { return m_extension; }

    const CSetupListEntry* FindEntry(std::int32_t id) const;
    CSetupListEntry* FindEntry(std::int32_t id);
    // Null for an entry that isn't the user's, or is a header.
    CSetupListEntry* FindUserSetup(std::int32_t id);

    using SetupList = std::vector<CSetupListEntry>;
    // Null until it is read.
    std::unique_ptr<SetupList> m_list;
    bool m_showGroupHeaders = true;

private:
    void ScanFolder(const SetupFolder& folder);
    void ScanFile(const CFileSpec& file, CSetupListEntry entry);
    bool IsFull() const;
    void Append(CSetupListEntry entry);
    void Sort();
    std::int32_t FindFreeId() const;
    // Returns the new entry's id, -1 when the list is full.
    std::int32_t AddEntry(CSetupListEntry entry);
    // Writes a new file into the user's folder and returns where it lies. The name gets a number when a file
    // there has it.
    std::optional<SetupFolder> CreateSetupFile(std::string& name, const ArchiveWriter& write) const;
    bool ReplaceOldForm(CSetupListEntry& entry, const ArchiveWriter& write);

    // Calls the visitor with each item in turn until it returns false.
    void VisitItems(std::int32_t filmType, const std::function<bool(SetupItem)>& visit) const;

    std::string m_extension;
    std::uint32_t m_fileType;
};

// From the last dot on; empty for a name without one.
std::string GetSetupExtension(const std::string& fileName);
