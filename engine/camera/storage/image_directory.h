// The list of what a back keeps in its own storage: the images of a bank back, the raw files of the edition
// back, or the items of a local copy of a bank back's disk. The camera's protocol object owns it; the thread
// that drives the back uses it.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/backstorage/records/file_data.h"
#include "engine/camera/storage/storage_tables.h"
#include "engine/foundation/streams/file_spec.h"

class CCamera;
class CCameraBackProtocol;
class CProgress;

// An item of a bank back, or of a local copy.
struct CY58_ImageEntry {
    StoredImageId id;
    // Where the readout begins and ends in the item; 0 until its header was read.
    std::int64_t dataOffset = 0;
    std::int64_t dataEnd = 0;
    // The first sector of its header slot.
    std::uint32_t headerLocation = 0;
    // The header's kind, once that was read.
    BackImageKind state = BackImageKind::kSingleShot;
    // For CommitDeletions.
    bool marked = false;
    CFileSpec localFile;
};

class CY58_ImageDirectory {
public:
    static constexpr std::int32_t kNotFound = -1;

    // Reads the back's list. The camera is not owned.
    explicit CY58_ImageDirectory(CCamera& camera);

    // Makes the list anew, without marks. False when the back fails, whose list then stays as it was. With
    // `purge`, doubtful calibration records are passed over.
    [[nodiscard]] bool Read(bool purge = false);
    std::int32_t GetCount() const { return static_cast<std::int32_t>(m_images.size() + m_files.size()); }
    std::int32_t GetSerial() const { return m_serial; }
    // At most one of these two holds anything.
    const std::vector<CY58_ImageEntry>& GetImages() const { return m_images; }
    const std::vector<CY58_FileEntry>& GetFiles() const { return m_files; }
    // Null for an index outside the list of images.
    std::optional<CY58_ImageEntry> GetImageEntry(std::int32_t index) const;
    // Empty for an index outside the list of files.
    std::string GetFileShortName(std::int32_t index) const;
    // Null unless the storage holds both calibration records of that back.
    const CalibrationKey* FindCalibrationKey(std::uint32_t serial) const;

    // These return an index or kNotFound. A file that the id doesn't find is looked up by its name, with or
    // without the extension.
    std::int32_t FindImage(const StoredImageId& id, std::string_view name = {}) const;
    std::int32_t FindFileByName(std::string_view name) const;
    std::int32_t FindOrAddImage(const StoredImageId& id);
    // The back knows a file only by its place in the table, which every new or deleted file may change. This
    // reads the table again, so indexes of the list change too. Null when the file has gone, the back fails,
    // or another one has taken its place.
    std::optional<std::uint32_t> LocateFile(std::int32_t index);

    // What the item's header told.
    void SetImageLocation(std::int32_t index, std::int64_t dataOffset, BackImageKind state,
                          std::int64_t dataSize);
    void SetFileKeys(std::int32_t index, const StoredImageId& keys);

    // --- Deleting on the back. What the back did not delete stays listed; a local copy deletes nothing. ---

    // With `defer` an image is only marked; a file is always deleted at once.
    bool DeleteImage(std::int32_t index, bool defer);
    bool DeleteAll();
    // Returns how many entries remain.
    std::int32_t CommitDeletions();

    // --- The list of bad sectors in the camera's folder. The images there aren't listed. ---

    std::int32_t GetHiddenCount() const { return m_hiddenCount; }
    void ForgetBadSectors();
    bool IsBadSectorRange(std::int64_t first, std::int64_t count) const;
    void AddBadSectorRange(std::int64_t first, std::int64_t count);

    // --- Local copies (local_copy.cpp) ---

    // Copies the chosen items of a bank back, or all, and becomes that copy; Read lists it. With `liveOnly`
    // deleted items are left out. False unless every item is whole on the disk: one that is not has no file.
    // The progress may be null.
    bool CopyToFolder(std::optional<std::span<const StoredImageId>> selection, bool liveOnly,
                      const CFileSpec& folder, CProgress* progress);
    // Empties the list; the next Read lists the copy with that index file, or the back for an empty one.
    void SetLocalCopy(const CFileSpec& indexFile);
    bool HasFileSpec() const { return !m_localCopy.GetFullPath().empty(); }
    const CFileSpec& GetLocalCopy() const { return m_localCopy; }

private:
    CCameraBackProtocol& GetBack() const;
    void InitBase();
    bool ReadFat(bool purge);
    // Null when the transfer fails.
    std::optional<std::vector<FatEntry>> ReadFatEntries() const;
    void TakeFat(std::span<const FatEntry> entries, bool purge);
    // False, with the list unchanged, when no table comes. Files that stay keep their keys.
    bool ReadFileTable();
    void ReadLocalIndex();
    bool DeleteFile(std::int32_t index);
    CFileSpec GetBadSectorFile() const;

    CCamera& m_camera;
    CFileSpec m_localCopy;
    std::int32_t m_serial = 0;
    // The most images that the list can have.
    std::size_t m_capacity = 0;
    std::vector<CY58_ImageEntry> m_images;
    std::vector<CY58_FileEntry> m_files;
    std::vector<CalibrationKey> m_calibrationKeys;
    std::int32_t m_hiddenCount = 0;
};

// Empty for a file that is missing, cannot be read, or is too long for a list.
std::string ReadListFile(CFileSpec spec);
