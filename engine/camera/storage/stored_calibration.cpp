/*
 * Fetches a calibration record that belongs to a back and writes it, converted, to a stream.
 * FindRecord gets the record's id from the image directory, the bytes come from the back itself or
 * from a local copy, and a converter unpacks them. The whole record is gathered in memory first,
 * so a failed or cancelled read leaves the output untouched. Progress runs to 0.7 while reading,
 * 0.85 after the conversion and 1 after writing.
 */
#include "engine/camera/storage/stored_calibration.h"

#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/camera/storage/image_directory.h"
#include "engine/camera/storage/item_file.h"
#include "engine/rawprocessing/calibrating/calibration_tables.h"
#include "engine/rawprocessing/records/ccd_calibration.h"
#include "engine/rawprocessing/records/color_calibration.h"

namespace {

using Block = std::vector<std::uint8_t>;

constexpr std::int64_t kLongestIncompleteFile = 25'000'000;

// A negative serial number means the back's own. Each kind but the gain map gets the dark
// reference id, so a caller has to check the kind itself.
std::optional<StoredImageId> FindRecord(CCameraBackProtocol& back, std::int32_t serial,
                                        CalibrationFile kind) {
    const std::uint32_t owner = serial < 0 ? back.GetSerialNumber() : serial;
    const CY58_ImageDirectory* directory = back.GetImageDirectory();
    const CalibrationKey* key = directory ? directory->FindCalibrationKey(owner) : nullptr;
    if (!key) return std::nullopt;
    return StoredImageId{owner,
                         kind == CalibrationFile::kGainMap ? key->gainMapCheck : key->darkReferenceCheck};
}

// The sink refers to the block, which must outlive it. Bytes already in the block count as
// progress: with 300 of 1000 there, the next 200 report 0.35.
BlockSink AppendTo(Block& block, std::size_t size, CProgress* progress) {
    block.reserve(size);
    return [&block, size, progress](std::span<const std::uint8_t> bytes) {
        block.insert(block.end(), bytes.begin(), bytes.end());
        return ReportFraction(progress, 0.7 * block.size() / size);
    };
}

BackResult ReadFromBack(CCameraBackProtocol& back, const StoredImageId& id, Block& block,
                        CProgress* progress) {
    if (back.GetBackType() != BackType::kBank || !back.IsConnected()) return BackResult::kNotSupported;
    if (const BackResult result = back.WriteDataSelection(id.image, id.serial); result != BackResult::kOK)
        return result;
    block = ReadStorage(back, 0, kDiskSlotFirst, CCameraBackProtocol::kBankBlockSize);
    const std::size_t size = StoredSizeOfBlock(CY58_CCDCalibration::CheckBlock(block));
    // The subtraction below needs size to be the larger one, so a record that ends within its
    // first block counts as failed.
    if (size <= block.size()) return BackResult::kFailed;
    // The first block is in memory already; isContinued makes StreamItem go on with the next one.
    const ItemTransfer rest{.byteCount = size - block.size(), .isContinued = true};
    const BackResult result = StreamItem(back, rest, AppendTo(block, size, progress));
    return result == BackResult::kOK || result == BackResult::kCancelled ? result : BackResult::kFailed;
}

BackResult ReadFromCopy(const CY58_ImageDirectory& directory, const StoredImageId& id, Block& block,
                        CProgress* progress) {
    const std::optional<CY58_ImageEntry> entry = directory.GetImageEntry(directory.FindImage(id));
    std::optional<CItemFile> file = entry ? CItemFile::Open(entry->localFile) : std::nullopt;
    if (!file) return BackResult::kFailed;
    const std::size_t size = file->GetHeader().dataSize;
    const BackResult result = file->StreamData(size, AppendTo(block, size, progress));
    // Open checks only the sizes, so the content is tested here. A cancellation passes through
    // unchanged.
    return result == BackResult::kOK && CY58_CCDCalibration::CheckBlock(block) == 0 ? BackResult::kFailed
                                                                                    : result;
}

template <class Record>
BackResult WriteUnlessCancelled(const Record& record, CStream& file, CProgress* progress) {
    // The last chance to cancel, before anything is written; the answer at 1 is ignored because
    // the record has been written by then.
    if (!ReportFraction(progress, 0.85)) return BackResult::kCancelled;
    record.Write(file);
    ReportFraction(progress, 1);
    return BackResult::kOK;
}

BackResult ConvertGainMap(const Block& block, CStream& file, CProgress* progress) {
    CY58_CCDCalibration record;
    // Without a buffer this only tells the size after the conversion.
    if (!record.UnpackBlock(block, true)) return BackResult::kFailed;
    // The count comes from the converted header, so the buffer can be made only between the two
    // passes.
    std::vector<std::uint16_t> gains(record.GetHeader().ValueCount());
    record.SetData(gains);
    return record.UnpackBlock(block, true) ? WriteUnlessCancelled(record, file, progress)
                                           : BackResult::kFailed;
}

BackResult ConvertDarkReference(const Block& block, CStream& file, CProgress* progress) {
    CY58_ColorCalibration record;
    if (!record.Unpack(block, false)) return BackResult::kFailed;
    if (record.GetHeader().version == 0) return BackResult::kNotSupported;
    std::vector<std::uint16_t> table(record.GetHeader().ValueCount());
    record.SetTableBuffer(table);
    return record.Unpack(block, true) ? WriteUnlessCancelled(record, file, progress) : BackResult::kFailed;
}

}  // namespace

// A file is current if it is long enough, also for the count in its own header, and its signature
// matches the listed record. Without a listed record the length alone decides. The exchange of
// bytes turns a signature 0x11223344 into 0x22114433. Once the header has been read, the stream
// goes back to its start for the caller.
bool IsCalibrationFileCurrent(CCameraBackProtocol& back, std::int32_t serial, CStream& file,
                              CalibrationFile kind) {
    if (file.GetSize() <= kLongestIncompleteFile) return false;
    const std::optional<StoredImageId> id = FindRecord(back, serial, kind);
    CalibrationHeader header;
    file.Seek(0);
    header.Read(file);
    file.Seek(0);
    if (file.GetSize() < 2 * static_cast<std::int64_t>(header.ValueCount())) return false;
    // The back lists a record by its signature, with the bytes of each half exchanged.
    return !id || id->image == ((header.signature & 0x00FF00FF) << 8 | (header.signature & 0xFF00FF00) >> 8);
}

BackResult ReadCalibrationRecord(CCameraBackProtocol& back, std::int32_t serial, CStream& file,
                                 CalibrationFile kind, CProgress* progress) {
    const std::optional<StoredImageId> id = FindRecord(back, serial, kind);
    if (!id) return BackResult::kFailed;
    if (kind != CalibrationFile::kGainMap && kind != CalibrationFile::kDarkReference)
        return BackResult::kOutOfRange;
    // Not null, since FindRecord finds nothing without a directory.
    const CY58_ImageDirectory& directory = *back.GetImageDirectory();
    Block block;
    const BackResult result = directory.HasFileSpec() ? ReadFromCopy(directory, *id, block, progress)
                                                      : ReadFromBack(back, *id, block, progress);
    if (result != BackResult::kOK) return result;
    return kind == CalibrationFile::kGainMap ? ConvertGainMap(block, file, progress)
                                             : ConvertDarkReference(block, file, progress);
}
