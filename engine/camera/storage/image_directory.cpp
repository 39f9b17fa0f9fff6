/*
 * Lists what a camera back or a local copy of its disk holds, and finds and deletes items in it.
 * Read picks the source: the local index, the FAT of a bank back or the file table of an edition
 * back. Images and files go into separate lists, and the searches and deletions rely on only one
 * of them being filled. An entry is dropped only after the back has accepted its deletion. Ranges
 * noted in a text file of bad sectors hide the items that touch them when a FAT is read.
 */
#include "engine/camera/storage/image_directory.h"

#include <algorithm>
#include <exception>
#include <utility>

#include "common/scsi_device.h"
#include "engine/camera/camera.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/camera/storage/storage_transfer.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/streams/stream_factory.h"

namespace {

constexpr std::size_t kDeletionsPerCommand = 32;
// An image record keeps no more of its file's name.
constexpr std::size_t kRecordNameLength = 15;

bool operator==(const StoredImageId& a, const StoredImageId& b) {
    return a.serial == b.serial && a.image == b.image;
}

template <class Entry, class Matches>
std::int32_t FindLast(const std::vector<Entry>& entries, Matches matches) {
    // Counts from the reverse end to turn the match into a forward index. With five entries and
    // the last match at index 3, the distance is 4 and the result 3; without a match it is 0 - 1,
    // which equals kNotFound.
    return static_cast<std::int32_t>(entries.rend() -
                                     std::find_if(entries.rbegin(), entries.rend(), matches)) -
           1;
}

// A negative index fails the test, so callers may pass on kNotFound without checking it first.
template <class Entry>
bool Holds(const std::vector<Entry>& entries, std::int32_t index) {
    return index >= 0 && index < std::ssize(entries);
}

}  // namespace

std::string ReadListFile(CFileSpec spec) try {
    // The limit is 16 MiB; a longer file is treated like a missing one.
    constexpr std::int64_t longest = 16 << 20;
    spec.SetReadOnly(true);
    if (!gStreamFactory || !gStreamFactory->FileExists(spec)) return {};
    const std::unique_ptr<CStream> stream = gStreamFactory->OpenFileStream(spec);
    if (!stream->IsOK() || stream->GetSize() > longest) return {};
    std::string text(stream->GetSize(), '\0');
    // The read may deliver less than the file's size, and the rest of the string would then be
    // null characters.
    text.resize(stream->Read(text.data(), static_cast<std::int32_t>(text.size())));
    return text;
} catch (const std::exception&) {
    return {};
}

// A failed first read isn't reported here and leaves an empty list; a later Read can fill it.
CY58_ImageDirectory::CY58_ImageDirectory(CCamera& camera) : m_camera(camera) {
    (void)Read();
}

CCameraBackProtocol& CY58_ImageDirectory::GetBack() const {
    return *m_camera.GetProtocol();
}

void CY58_ImageDirectory::InitBase() {
    m_serial = static_cast<std::int32_t>(GetBack().GetSerialNumber());
    m_capacity = 0;
    m_hiddenCount = 0;
    m_images.clear();
    m_files.clear();
    m_calibrationKeys.clear();
}

// A local copy takes precedence over the back and always reports success. So does a back that is
// neither of the bank nor the edition type, for which nothing is read.
bool CY58_ImageDirectory::Read(bool purge) {
    if (HasFileSpec()) {
        InitBase();
        ReadLocalIndex();
        return true;
    }
    // When another back has come, its predecessor's list is emptied before the read, so a failure
    // can't leave foreign images listed. With the same serial a failure leaves the list alone.
    if (m_serial != static_cast<std::int32_t>(GetBack().GetSerialNumber())) InitBase();
    if (GetBack().GetBackType() == BackType::kBank) return ReadFat(purge);
    return GetBack().GetBackType() != BackType::kEdition || ReadFileTable();
}

std::optional<std::vector<FatEntry>> CY58_ImageDirectory::ReadFatEntries() const {
    const FatSummary& fat = GetBack().GetIdentification().fat;
    // The table is read in whole blocks, so the size is rounded up and the bytes may run on past
    // the last entry.
    const std::uint64_t size =
        RoundUpTo(GetFatEntrySize(fat) * fat.entryCount, CCameraBackProtocol::kBankBlockSize);
    const std::vector<std::uint8_t> bytes = ReadStorage(GetBack(), 0, kDiskFat, size);
    return bytes.empty() ? std::nullopt : std::optional(DecodeFat(bytes, fat));
}

bool CY58_ImageDirectory::ReadFat(bool purge) {
    // The entries are fetched before anything is cleared, which is what keeps the old list when
    // the transfer fails.
    const std::optional<std::vector<FatEntry>> entries = ReadFatEntries();
    if (!entries) return false;
    const bool holdsImages = std::ranges::any_of(
        *entries, [](const FatEntry& entry) { return entry.IsLive() && !entry.IsCalibration(); });
    // After a format the places are as good as new.
    if (!holdsImages) ForgetBadSectors();
    InitBase();
    TakeFat(*entries, purge);
    return true;
}

void CY58_ImageDirectory::TakeFat(std::span<const FatEntry> entries, bool purge) {
    const FatSummary& fat = GetBack().GetIdentification().fat;
    m_capacity = fat.entryCount;
    const CBadSectors bad(ReadListFile(GetBadSectorFile()));
    std::vector<StoredImageId> calibrations;
    for (const FatEntry& entry : entries) {
        if (!entry.IsLive()) continue;
        // An item is hidden if either its header slot or its data slot touches a bad range, since
        // it needs both.
        if (bad.Touches(entry.smallLocation, fat.smallSize) ||
            bad.Touches(entry.largeLocation, fat.largeSize)) {
            // Adds 1 for an image and 0 for a calibration record, so the hidden count covers
            // images alone.
            m_hiddenCount += !entry.IsCalibration();
        } else if (entry.IsCalibration()) {
            calibrations.push_back(entry.id);
        } else {
            m_images.push_back({.id = entry.id, .headerLocation = entry.smallLocation, .localFile = {}});
        }
    }
    // Purging has to precede the making of the keys, or doubtful records would still end up in
    // them.
    if (purge) PurgeCalibrationRecords(calibrations);
    m_calibrationKeys = MakeCalibrationKeys(std::move(calibrations));
    GetBack().SetCalibrationKeys(m_calibrationKeys);
}

bool CY58_ImageDirectory::ReadFileTable() {
    if (GetBack().ReadFileCount() != BackResult::kOK) return false;
    // No transfer holds more than some ten thousand files, and only the table's first bytes can be asked for.
    const std::uint64_t mostFiles = kLongestScsiTransfer / CY58_FileEntry::kStoredSize;
    const std::uint64_t size =
        std::min<std::uint64_t>(GetBack().GetFileCount(), mostFiles) * CY58_FileEntry::kStoredSize;
    std::vector<std::uint8_t> bytes =
        ReadStorage(GetBack(), 0, kDiskFileTable, RoundUpTo(size, kEditionSectorSize));
    // No bytes are an error only if some were expected; a back without files gives a valid empty
    // table.
    if (bytes.empty() && size > 0) return false;
    // Cuts off what the rounding to whole sectors added, so that it isn't decoded as files.
    bytes.resize(size);
    // The table doesn't supply the keys that SetFileKeys stored, so they are carried over from the
    // old list by file name.
    const std::vector<CY58_FileEntry> before = std::exchange(m_files, DecodeFileTable(bytes));
    for (CY58_FileEntry& entry : m_files) {
        const auto known = std::ranges::find(before, entry.name, &CY58_FileEntry::name);
        if (known != before.end()) entry.keys = known->keys;
    }
    return true;
}

std::optional<std::uint32_t> CY58_ImageDirectory::LocateFile(std::int32_t index) {
    if (!Holds(m_files, index)) return std::nullopt;
    // The name is copied because ReadFileTable replaces m_files, after which the index may point
    // to another file.
    const std::string name = m_files[index].name;
    // All edition backs name their files alike.
    if (!GetBack().VerifyIdentification() || !ReadFileTable()) return std::nullopt;
    const auto file = std::ranges::find(m_files, name, &CY58_FileEntry::name);
    return file == m_files.end() ? std::nullopt : std::optional(file->tableIndex);
}

std::optional<CY58_ImageEntry> CY58_ImageDirectory::GetImageEntry(std::int32_t index) const {
    return Holds(m_images, index) ? std::optional(m_images[index]) : std::nullopt;
}

std::string CY58_ImageDirectory::GetFileShortName(std::int32_t index) const {
    return Holds(m_files, index) ? std::string(m_files[index].GetShortName()) : "";
}

const CalibrationKey* CY58_ImageDirectory::FindCalibrationKey(std::uint32_t serial) const {
    const auto key = std::ranges::find(m_calibrationKeys, serial, &CalibrationKey::serial);
    return key == m_calibrationKeys.end() ? nullptr : &*key;
}

// Images are matched by id alone. Files are tried by keys and name first, then by the exact name,
// then with each extension added to the full name and to the part before its first dot. "A.B" is
// looked up as "A.B", "A.B.RAW", "A.RAW", "A.B.TIF" and so on until one is found.
std::int32_t CY58_ImageDirectory::FindImage(const StoredImageId& id, std::string_view name) const {
    if (m_files.empty())
        return FindLast(m_images, [&](const CY58_ImageEntry& entry) { return entry.id == id; });
    const std::string_view base = name.substr(0, name.find('.'));
    // Copies of a file have the same keys, so the name must agree too.
    std::int32_t index = FindLast(m_files, [&](const CY58_FileEntry& file) {
        return id.serial != 0 && id.image != 0 && file.keys == id && file.GetShortName().starts_with(base);
    });
    if (index == kNotFound) index = FindFileByName(name);
    for (const char* extension : {".RAW", ".TIF", ".DNG"}) {
        if (index == kNotFound) index = FindFileByName(std::string(name) + extension);
        if (index == kNotFound) index = FindFileByName(std::string(base) + extension);
    }
    return index;
}

std::int32_t CY58_ImageDirectory::FindFileByName(std::string_view name) const {
    return FindLast(m_files, [&](const CY58_FileEntry& file) {
        // A name of exactly 15 characters may have been cut short, so it is compared as a
        // beginning: "LANDSCAPE_00012" also finds "LANDSCAPE_00012.RAW". Any other length must
        // agree in full.
        return name.size() == kRecordNameLength ? file.GetShortName().starts_with(name)
                                                : file.GetShortName() == name;
    });
}

std::int32_t CY58_ImageDirectory::FindOrAddImage(const StoredImageId& id) {
    if (!m_files.empty()) return kNotFound;
    const std::int32_t index = FindImage(id);
    // With a full list, an unknown id gives kNotFound here instead of a new entry.
    if (index != kNotFound || m_images.size() >= m_capacity) return index;
    m_images.push_back({.id = id, .localFile = {}});
    return GetCount() - 1;
}

void CY58_ImageDirectory::SetImageLocation(std::int32_t index, std::int64_t dataOffset, BackImageKind state,
                                           std::int64_t dataSize) {
    if (!Holds(m_images, index)) return;
    CY58_ImageEntry& entry = m_images[index];
    entry.state = state;
    entry.dataOffset = dataOffset;
    entry.dataEnd = dataOffset + dataSize;
    // This also takes back a deferred deletion, so CommitDeletions will pass over the entry.
    entry.marked = false;
}

void CY58_ImageDirectory::SetFileKeys(std::int32_t index, const StoredImageId& keys) {
    if (Holds(m_files, index)) m_files[index].keys = keys;
}

bool CY58_ImageDirectory::DeleteImage(std::int32_t index, bool defer) {
    if (Holds(m_files, index)) return DeleteFile(index);
    if (!Holds(m_images, index) || HasFileSpec()) return false;
    if (defer) {
        m_images[index].marked = true;
        return true;
    }
    // The entry goes only once the back has agreed. Indexes behind it then move down by one.
    if (GetBack().DeleteImageId(m_images[index].id, false) != BackResult::kOK) return false;
    m_images.erase(m_images.begin() + index);
    return true;
}

bool CY58_ImageDirectory::DeleteFile(std::int32_t index) {
    const std::optional<std::uint32_t> place = LocateFile(index);
    if (!place || GetBack().DeleteImageId({.image = *place}, false) != BackResult::kOK) return false;
    // LocateFile has renewed the list, so the entry is found by its place and not by `index`. It
    // is removed before the table is read again, so the file is gone from the list even if that
    // read fails.
    std::erase_if(m_files, [&](const CY58_FileEntry& file) { return file.tableIndex == *place; });
    ReadFileTable();
    return true;
}

bool CY58_ImageDirectory::DeleteAll() {
    constexpr StoredImageId everything{UINT32_MAX, UINT32_MAX};
    // The back is identified again before the command, because everything on it would be lost if
    // another one had been connected.
    if (HasFileSpec() || GetBack().GetBackType() != BackType::kBank || !GetBack().VerifyIdentification() ||
        GetBack().DeleteImageId(everything, false) != BackResult::kOK)
        return false;
    m_images.clear();
    ForgetBadSectors();
    return true;
}

// Sends the marked images in batches: 70 of them go as 32, 32 and 6, and the next, empty batch
// ends the loop. A failed batch ends it too, and its images stay listed.
std::int32_t CY58_ImageDirectory::CommitDeletions() {
    for (;;) {
        std::vector<StoredImageId> batch;
        for (const CY58_ImageEntry& entry : m_images) {
            if (entry.marked && batch.size() < kDeletionsPerCommand) batch.push_back(entry.id);
        }
        if (batch.empty() || GetBack().DeleteImageIds(batch) != BackResult::kOK) break;
        std::size_t dropped = 0;
        // The list is walked in the same order as when the batch was gathered, so the first marked
        // entries, as many as the batch has, are the ones that were sent.
        std::erase_if(m_images,
                      [&](const CY58_ImageEntry& entry) { return entry.marked && dropped++ < batch.size(); });
    }
    // What the back has kept must not go with the next deletion, which is about other images.
    for (CY58_ImageEntry& entry : m_images)
        entry.marked = false;
    return GetCount();
}

CFileSpec CY58_ImageDirectory::GetBadSectorFile() const {
    CFileSpec spec = m_camera.GetCalibrationFolder();
    spec.AppendToName("BadSectors.txt");
    return spec;
}

void CY58_ImageDirectory::ForgetBadSectors() {
    if (gStreamFactory && gStreamFactory->FileExists(GetBadSectorFile()))
        gStreamFactory->RemoveFile(GetBadSectorFile());
}

// The file is read again on each call, so a range that was just added already counts.
bool CY58_ImageDirectory::IsBadSectorRange(std::int64_t first, std::int64_t count) const {
    return CBadSectors(ReadListFile(GetBadSectorFile())).Touches(first, count);
}

void CY58_ImageDirectory::AddBadSectorRange(std::int64_t first, std::int64_t count) try {
    const std::string line = CBadSectors::FormatRange(first, count);
    const std::unique_ptr<CStream> stream = gStreamFactory->OpenFileStream(GetBadSectorFile());
    // Moves to the end so that the new line is added behind the ranges already noted.
    stream->Seek(stream->GetSize());
    stream->Write(line.data(), static_cast<std::int32_t>(line.size()));
} catch (const std::exception& error) {
    DebugLog(kDebugLogAlways, "Bad sectors could not be noted: %s", error.what());
}
