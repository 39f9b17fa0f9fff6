// Copies of a bank back's storage in a folder: an index file that names one file for each item.
#include <algorithm>
#include <charconv>
#include <cstdio>
#include <exception>

#include "common/scope_exit.h"
#include "engine/backstorage/records/image_data.h"
#include "engine/camera/camera.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/camera/storage/image_directory.h"
#include "engine/camera/storage/item_file.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/foundation/threads/progress.h"
#include "engine/rawprocessing/calibrating/calibration_tables.h"
#include "engine/rawprocessing/records/ccd_calibration.h"

namespace {

constexpr std::string_view kDeviceKey = "DEVICE=";
constexpr std::string_view kNameKey = "NAME=";

struct Item {
    ItemFileHeader header;
    std::vector<std::uint8_t> headerBlock;
};

bool Select(CCameraBackProtocol& back, const StoredImageId& id) {
    return back.WriteDataSelection(id.image, id.serial) == BackResult::kOK;
}

// The size comes from the record's first block, which is read here just to learn it; CopyItem
// streams the record from the start again. Selection comes first, because kDiskSlotFirst reads
// whatever item is selected.
std::optional<Item> DescribeCalibration(CCameraBackProtocol& back, const FatEntry& entry) {
    if (!Select(back, entry.id)) return std::nullopt;
    const auto start = ReadStorage(back, 0, kDiskSlotFirst, CCameraBackProtocol::kBankBlockSize);
    if (start.empty()) return std::nullopt;
    const auto size = static_cast<std::uint32_t>(StoredSizeOfBlock(CY58_CCDCalibration::CheckBlock(start)));
    return Item{{entry, 0, size}, {}};
}

std::optional<Item> DescribeImage(CCameraBackProtocol& back, const FatEntry& entry) {
    std::vector<std::uint8_t> slot = ReadHeaderSlot(back, entry.GetHeaderSector());
    CY58_ImageData image;
    if (!image.Unpack(slot, false)) return std::nullopt;
    // The thumbnail may end beyond the size that the header block claims; taking the larger of the
    // two keeps both whole.
    const std::size_t used = *FindPreviewOffset(slot, image.version) + image.thumbnail.size();
    slot.resize(std::max<std::size_t>(image.GetHeaderBlockSize(), used));
    // Each sample takes two bytes. Braced initializers run from left to right, so slot.size() is
    // read before the move empties the slot.
    return Item{{entry, static_cast<std::uint32_t>(slot.size()),
                 static_cast<std::uint32_t>(2 * image.GetSampleCount())},
                std::move(slot)};
}

// The file gets its name only when it is whole.
bool CopyItem(CCameraBackProtocol& back, const FatEntry& entry, const CFileSpec& spec, CProgress* progress) {
    const std::optional<Item> item =
        entry.IsCalibration() ? DescribeCalibration(back, entry) : DescribeImage(back, entry);
    // Open applies the same limit, so a bigger item would make a file that cannot be opened again.
    // An image has not been selected yet, as its header slot was read by address.
    if (!item || item->header.dataSize > ItemFileHeader::kLargestData || !Select(back, entry.id))
        return false;
    const std::unique_ptr<CNewFile> file = gStreamFactory->MakeNewFile(spec);
    // Serves for the header block and as the sink of StreamItem. Cancelling makes it return false,
    // which ends the transfer and leaves the file uncommitted.
    const auto write = [&](std::span<const std::uint8_t> bytes) {
        if (!bytes.empty()) file->GetStream().Write(bytes.data(), static_cast<std::int32_t>(bytes.size()));
        return !progress || !progress->CheckCancel();
    };
    item->header.Write(file->GetStream());
    if (!write(item->headerBlock) ||
        StreamItem(back, {.byteCount = item->header.dataSize}, write) != BackResult::kOK)
        return false;
    file->Commit();
    return true;
}

// The name in a CFileSpec may begin with folders.
std::size_t FindPlainName(const CFileSpec& spec) {
    // Without a separator find_last_of gives npos, and npos + 1 wraps to 0, the start of the name.
    // For "a\b.ibi" the result is 2.
    return spec.GetName().find_last_of("\\:") + 1;
}

// Names read from an index are put into the index's own folder; a separator or ".." would lead out
// of it.
bool IsPlainFileName(std::string_view name) {
    return !name.empty() && name != "." && name != ".." && name.find_first_of("\\/:") == name.npos;
}

}  // namespace

// True only if each chosen live entry was copied. After a cancellation or a failed item the index
// is still written, with the items copied so far, and becomes the local copy. A deleted entry that
// cannot be copied does not count as a failure.
bool CY58_ImageDirectory::CopyToFolder(std::optional<std::span<const StoredImageId>> selection, bool liveOnly,
                                       const CFileSpec& folder, CProgress* progress) try {
    if (GetBack().GetBackType() != BackType::kBank || m_camera.IsLiveVideoOn()) return false;
    // Notes the busy state before it is changed, and puts it back on every way out, exceptions
    // included.
    const ScopeExit busyAsBefore([this, wasBusy = m_camera.IsBusy()] { m_camera.SetBusy(wasBusy); });
    m_camera.SetBusy(true);
    std::optional<std::vector<FatEntry>> entries = ReadFatEntries();
    if (!entries) return false;
    std::erase_if(*entries, [&](const FatEntry& entry) {
        const auto isIt = [&](const StoredImageId& id) {
            return id.serial == entry.id.serial && id.image == entry.id.image;
        };
        return (liveOnly && !entry.IsLive()) || (selection && std::ranges::none_of(*selection, isIt));
    });

    char name[20];
    std::snprintf(name, sizeof name, "fat%08x.ibb", GetBack().GetSerialNumber());
    CFileSpec indexFile = folder;
    indexFile.AppendToName(name);
    // ReadLocalIndex uses just the DEVICE and NAME lines, so the folder can be moved although the
    // full paths no longer fit then.
    std::string index = std::string(kDeviceKey) + std::to_string(GetBack().GetSerialNumber()) +
                        "\r\nPATH=" + indexFile.GetFullPath() + "\r\n";
    bool isWhole = true;
    for (std::size_t i = 0; i < entries->size(); ++i) {
        if (!ReportFraction(progress, double(i) / entries->size())) {
            isWhole = false;
            break;
        }
        const FatEntry& entry = (*entries)[i];
        const CFileSpec spec = MakeItemFileSpec(folder, entry.id);
        if (CopyItem(GetBack(), entry, spec, progress)) {
            index += std::string(kNameKey) + spec.GetName().substr(FindPlainName(spec)) +
                     "\r\nFULLPATH=" + spec.GetFullPath() + "\r\n";
        } else if (entry.IsLive()) {
            isWhole = false;
        }
    }
    index += "\r\n";
    if (!gStreamFactory->WriteFile(indexFile,
                                   {reinterpret_cast<const std::uint8_t*>(index.data()), index.size()}))
        return false;
    m_localCopy = indexFile;
    return isWhole;
} catch (const std::exception& error) {
    DebugLog(kDebugLogAlways, "The back's storage could not be copied: %s", error.what());
    return false;
}

void CY58_ImageDirectory::SetLocalCopy(const CFileSpec& indexFile) {
    m_localCopy = indexFile;
    InitBase();
}

// Fills the directory from an index: each NAME line leads to an item file, whose header supplies
// the entry. Other lines are passed over, and the "\r\n" pairs yield empty tokens, which match no
// key.
void CY58_ImageDirectory::ReadLocalIndex() {
    const std::string text = ReadListFile(m_localCopy);
    std::vector<StoredImageId> calibrations;
    for (std::size_t start = 0, end = 0; start < text.size(); start = end + 1) {
        end = std::min(text.find_first_of("\t\r\n", start), text.size());
        const std::string_view token(&text[start], end - start);
        if (token.starts_with(kDeviceKey))
            std::from_chars(&text[start + kDeviceKey.size()], &text[end], m_serial);
        if (!token.starts_with(kNameKey) || !IsPlainFileName(token.substr(kNameKey.size()))) continue;
        // Counted before the file is opened, so missing files and deleted items add to the
        // capacity but not to the images.
        ++m_capacity;
        CFileSpec spec = m_localCopy;
        spec.SetName(spec.GetName().substr(0, FindPlainName(spec)).append(token.substr(kNameKey.size())));
        const std::optional<CItemFile> file = CItemFile::Open(spec);
        if (!file || !file->GetHeader().entry.IsLive()) continue;
        const auto& [entry, headerBlockSize, dataSize] = file->GetHeader();
        // Offsets count from the end of the 64-byte file header: a header block of 4096 bytes and
        // 1000 bytes of data give 4096 and 5096.
        m_images.push_back({.id = entry.id,
                            .dataOffset = headerBlockSize,
                            .dataEnd = std::int64_t{headerBlockSize} + dataSize,
                            .headerLocation = entry.smallLocation,
                            .localFile = spec});
        // Calibration records stay among the images too, where ReadFromCopy looks them up by id.
        if (entry.IsCalibration()) calibrations.push_back(entry.id);
    }
    m_calibrationKeys = MakeCalibrationKeys(std::move(calibrations));
}
