/*
 * Collects the gains and the curves of a back as byte strings, sends them block by block and, if
 * asked, reads them back to compare. Bank and edition backs take each block with a memory command.
 * An old back first receives a whole area and then moves it to flash, while its status is polled.
 * CWriteBack does the transfers for all of them, and Share divides the progress scale of 0 to 1000
 * among the steps. The functions that write only curves build their tables first and use the same
 * transfers.
 */
#include "engine/spare/service/files/write_back.h"

#include <cstring>
#include <numeric>

#include "common/scsi_device.h"
#include "engine/camera/camera.h"
#include "engine/camera/capture/shot_waits.h"
#include "engine/camera/protocol/back_file_header.h"
#include "engine/camera/protocol/byte_order.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/foundation/threads/progress.h"
#include "engine/rawprocessing/corrections/ccd_calibration_block.h"
#include "engine/rawprocessing/records/ccd_calibration.h"
#include "engine/rawprocessing/sample_codes.h"
#include "engine/spare/service/files/calibration_files.h"
#include "engine/spare/service/files/curve_tables.h"

namespace {

// What is written at once is a whole number of these.
constexpr std::size_t kBankUnit = 135168;
constexpr std::size_t kEditionUnit = 2048;
constexpr std::size_t kOldBlock = 458752;
// An old back's flash memory is slow.
constexpr std::uint32_t kFlashTimeOut = 3'600'000;

// As many as one transfer holds, in bytes.
constexpr std::size_t WholeUnits(std::size_t unit) {
    // Rounds the limit down: a limit of 300,000 bytes and a unit of 135,168 would give 270,336. A
    // unit longer than the limit gives 0, which ForEachBlock refuses.
    return kLongestScsiTransfer / unit * unit;
}

struct Share {
    int first = 0;
    int end = 0;

    int At(std::size_t done, std::size_t total) const {
        // One part of five in a share of 0 to 700 is at 140. A total of 0 is taken as 1 to avoid a
        // division by zero, and the end must not be below the first.
        return first + static_cast<int>((end - first) * done / std::max<std::size_t>(total, 1));
    }
    Share Before(std::size_t part, std::size_t total) const { return {first, At(part, total)}; }
    Share After(std::size_t part, std::size_t total) const { return {At(part, total), end}; }
};

// An old back holds its gains big-endian, and those of the large sensor in 14 bits.
FileBytes ToOldGainArea(FileBytes file, bool packed) {
    // An empty file comes back as it is, so an item with nothing to write stays empty.
    if (file.size() <= kBackFileHeaderSize) return file;
    std::vector<std::uint16_t> gains((file.size() - kBackFileHeaderSize) / 2);
    std::memcpy(gains.data(), &file[kBackFileHeaderSize], 2 * gains.size());
    if (packed) {
        // Packing comes before the swap, so that whole packed words are swapped and not samples.
        // The header gets flag 2 beside the flags it has, 1 becoming 3, and the new length in
        // bytes at 19.
        gains.resize(PackTable14Bit(gains));
        file[24] |= 2;
        WriteLittleEndian(file, 19, 4, static_cast<std::uint32_t>(2 * gains.size()));
    }
    ByteSwapInt16Array(gains);
    file.resize(kBackFileHeaderSize);
    const std::span<const std::uint8_t> bytes = AsBytes(gains);
    file.insert(file.end(), bytes.begin(), bytes.end());
    return file;
}

class CWriteBack {
public:
    CWriteBack(CCamera& camera, CProgress& progress)
        : m_camera(camera), m_back(*camera.GetProtocol()), m_progress(progress) {}

    // --- Backs with memory commands ---

    BackResult WriteRecord(FileBytes& record, MemoryKind kind, const char* name, Share share) {
        const bool isEdition = kind == kMemoryEditionGainMap;
        const std::size_t unit = isEdition ? kEditionUnit : kBankUnit;
        // The record is filled with zeros to a whole unit, 5000 bytes of an edition record to
        // 6144. It stays so, and VerifyRecord reads back and compares the longer length.
        record.resize((record.size() + unit - 1) / unit * unit);
        return ForEachBlock(
            record, WholeUnits(unit), share, [&](std::span<std::uint8_t> block, std::size_t offset) {
                const std::uint32_t start = m_camera.GetMilliseconds();
                // An edition back is given the byte offset of each block, the others only 0 for
                // the first block and 1 for those that follow.
                if (m_back.WriteMemory(isEdition ? static_cast<std::uint32_t>(offset) : offset > 0, kind,
                                       block) != BackResult::kOK)
                    return BackResult::kFailed;
                // A block that was written but took too long also ends the transfer, with its
                // offset in the title.
                if (m_camera.GetMilliseconds() - start <= (isEdition ? 10000u : 5000u))
                    return BackResult::kOK;
                m_progress.SetTitle(StringPrintf("%s timeout %zu", name, offset).c_str());
                return BackResult::kTimeOut;
            });
    }

    // Only the sums of the bytes are compared: a back may hold its words in another order than it got them.
    BackResult VerifyRecord(const FileBytes& record, MemoryKind kind, FileBytes& copy, Share share) {
        copy.assign(record.size(), 0);
        const BackResult result = ForEachBlock(
            copy, WholeUnits(kBankUnit), share, [&](std::span<std::uint8_t> block, std::size_t offset) {
                m_back.Wait(17);
                return m_back.ReadMemory(offset > 0, kind, block) == BackResult::kOK ? BackResult::kOK
                                                                                     : BackResult::kFailed;
            });
        const auto sumOf = [](const FileBytes& bytes) {
            // A sum of 32 bits could overflow: 25,000,000 bytes of 255 add up to 6,375,000,000.
            // The typed std::plus keeps each step in 64 bits.
            return std::reduce(bytes.begin(), bytes.end(), std::uint64_t{0}, std::plus<std::uint64_t>{});
        };
        // A failed or cancelled read keeps its own result, as the copy is then incomplete.
        return result == BackResult::kOK && sumOf(copy) != sumOf(record) ? BackResult::kFailed : result;
    }

    // --- Old backs ---

    BackResult SendBlocks(std::span<std::uint8_t> data, bool beginsArea, Share share) {
        return ForEachBlock(data, std::min<std::size_t>(kOldBlock, m_back.GetMaxTransferSize()), share,
                            [&](std::span<std::uint8_t> block, std::size_t offset) {
                                // Only the block that opens an area is marked as first; after a
                                // header sent alone, none of these is.
                                return SendBlock(block, beginsArea && offset == 0);
                            });
    }

    // The back keeps what it had until all is sent.
    BackResult WriteArea(FileBytes& area, BackFile file, Share share) {
        if (area.size() < kBackFileHeaderSize) return BackResult::kFailed;
        // The gain map's header goes alone.
        const std::size_t head = file == BackFile::kGainMap ? kBackFileHeaderSize : 0;
        BackResult result = head > 0 ? SendBlock(std::span(area).first(head), true) : BackResult::kOK;
        // Sending takes the first fifth of the share and the flash the rest; of 0 to 700, that is
        // 0 to 140. A failure or a cancel here returns before FlashArea is called.
        if (result == BackResult::kOK)
            result = SendBlocks(std::span(area).subspan(head), head == 0, share.Before(1, 5));
        if (result != BackResult::kOK) return result;
        // The gain map is never left half written.
        return WaitForFlash(m_back.FlashArea(static_cast<std::uint32_t>(area.size()), file),
                            share.After(1, 5), file == BackFile::kDefectList);
    }

    // The caller sets how much is read by the size of the area. Nine tenths of the share go to the
    // wait after SelectBackFile.
    BackResult ReadArea(FileBytes& area, BackFile file, Share share) {
        const BackResult result = WaitForFlash(
            m_back.SelectBackFile(static_cast<std::uint32_t>(area.size()), file), share.Before(9, 10), true);
        if (result != BackResult::kOK) return result;
        return ForEachBlock(area, kOldBlock / 2, share.After(9, 10),
                            [&](std::span<std::uint8_t> block, std::size_t offset) {
                                return m_back.ReadFileChunks(block, offset == 0);
                            });
    }

    BackResult VerifyArea(const FileBytes& area, BackFile file, Share share) {
        FileBytes copy(area.size());
        const BackResult result = ReadArea(copy, file, share);
        return result == BackResult::kOK && copy != area ? BackResult::kFailed : result;
    }

private:
    BackResult SendBlock(std::span<std::uint8_t> block, bool first) {
        return m_back.Finish(m_back.WriteFirmwareBlock(block, first), kBackTimeOut);
    }

    template <class Move>
    BackResult ForEachBlock(std::span<std::uint8_t> data, std::size_t blockSize, Share share,
                            const Move& move) {
        // With a block size of 0 the loop below would never advance.
        if (blockSize == 0) return BackResult::kFailed;
        // The last block takes what is left: 1,000,000 bytes in blocks of 458,752 go as two full
        // ones and one of 82,496. Without data nothing is moved and the result is kOK.
        for (std::size_t offset = 0; offset < data.size(); offset += blockSize) {
            m_progress.SetPosition(share.At(offset, data.size()));
            if (const BackResult result =
                    move(data.subspan(offset, std::min(blockSize, data.size() - offset)), offset);
                result != BackResult::kOK)
                return result;
            // The check follows each move, so a cancel after the last block still counts and keeps
            // WriteArea from starting the flash.
            if (m_progress.CheckCancel()) return BackResult::kCancelled;
        }
        return BackResult::kOK;
    }

    BackResult WaitForFlash(BackResult started, Share share, bool cancelable) {
        if (const BackResult result = m_back.Finish(started, kBackTimeOut); result != BackResult::kOK)
            return result;
        // A null progress leaves the wait nothing to be cancelled by. The poll returns kRunning
        // while the back works and kOK once it has stopped; its progress counts in hundredths of
        // the share.
        return WaitForBack(m_camera, cancelable ? &m_progress : nullptr, kFlashTimeOut, [&] {
            m_back.Wait(200);
            BackStatusReport status;
            const BackResult result = m_back.GetStatus(CCameraBackProtocol::kStatusInterval, status);
            if (result != BackResult::kOK || !status.Has(kBackWorking)) return result;
            m_progress.SetPosition(share.At(status.progress, 100));
            return BackResult::kRunning;
        });
    }

    CCamera& m_camera;
    CCameraBackProtocol& m_back;
    CProgress& m_progress;
};

// One of the two things that a back holds. No bytes: it is left alone.
struct Item {
    FileBytes bytes;
    const char* writeTitle;
    const char* verifyTitle;
    const char* name;
    // Backs with memory commands are addressed by the kind, old backs by the area.
    MemoryKind kind;
    BackFile area;
    bool isDamaged = false;
};

Item MakeGainItem(const CCameraBackProtocol& back, const CCalibrationHost& host, const CBackFiles& files,
                  const WriteBackOptions& options) {
    Item item{{},
              options.quorraTarget ? "Writing CCD gain to QUORRA" : "Writing CCD gain to back",
              "Verify CCD Gain",
              "CCD Gain",
              kMemoryGainMap,
              BackFile::kGainMap};
    const BackType type = back.GetBackType();
    if (options.writeCcd)
        item.bytes = host.ReadFile(files.FindCcdFile(type == BackType::kBank)).value_or(FileBytes());
    if (type == BackType::kEdition) {
        item.writeTitle = "Writing calibration data to back";
        item.kind = kMemoryEditionGainMap;
    } else if (type != BackType::kBank) {
        item.bytes = ToOldGainArea(std::move(item.bytes), back.GetVariantCode() == kSensorOld16M);
    } else if (options.quorraTarget) {
        CY58_CCDCalibration::SwapBlockData(item.bytes, 0);
    }
    return item;
}

// An old back holds its curves after a defect list, which may be an empty one.
Item MakeCurvesItem(BackType type, const CCalibrationHost& host, const CBackFiles& files,
                    const WriteBackOptions& options) {
    Item item{
        {}, "Writing Curves to back", "Verify CCD Curves", "Curves", kMemoryCurves, BackFile::kDefectList};
    if (!options.writeMapAndCurves || type == BackType::kEdition) return item;
    item.bytes = host.ReadFile(kCurvesFileName).value_or(FileBytes());
    // A bank back gets the file as it is. An old one needs it unpacked, to be packed again
    // big-endian behind the defect list.
    if (type == BackType::kBank) return item;

    const std::optional<CCDCalibrationBlock> curves = UnpackCurvesFile(item.bytes);
    item.isDamaged = !curves && !item.bytes.empty();
    item.bytes = host.ReadFile(files.GetPixName()).value_or(FileBytes());
    item.writeTitle = item.bytes.empty() ? "Writing Curves data to back" : "Writing Pix data to back";
    if (!curves) return item;
    const BackFileHeader noDefects = MakeCalibrationFileHeader(BackFile::kDefectList, 6, 0, 0);
    if (item.bytes.empty()) item.bytes.assign(noDefects.begin(), noDefects.end());
    std::ranges::copy(PackCurvesFile(*curves, true), std::back_inserter(item.bytes));
    return item;
}

bool WriteCurves(CCamera& camera, CCalibrationHost& host, const std::string& name,
                 const CCDCalibrationBlock& tables) {
    // Without a name the tables go to the back, big-endian and not marked as the start of an area;
    // with one they become a little-endian file.
    FileBytes file = PackCurvesFile(tables, name.empty());
    if (!name.empty()) return host.WriteFile(name, {file});
    CProgress unseen;
    return CWriteBack(camera, unseen).SendBlocks(file, false, {}) == BackResult::kOK;
}

}  // namespace

BackResult WriteToBack(CCamera& camera, CCalibrationHost& host, const CBackFiles& files,
                       const WriteBackOptions& options, CProgress& progress) {
    host.LogLine(" - - - - - - Write to back - - - - - - ");
    const BackType type = camera.GetProtocol()->GetBackType();
    const bool isOld = type != BackType::kBank && type != BackType::kEdition;
    const bool verify = options.verify && type != BackType::kEdition;
    std::array items{MakeGainItem(*camera.GetProtocol(), host, files, options),
                     MakeCurvesItem(type, host, files, options)};
    // Damaged curves stop everything before the gains are sent.
    if (items[1].isDamaged) return BackResult::kFailed;
    const std::size_t gainBytes = items[0].bytes.size();
    const std::size_t total = gainBytes + items[1].bytes.size();
    // The share is split by size: of 0 to 700, gains of 3 MB and curves of 1 MB get 0 to 525 and
    // 525 to 700. The sizes are taken before WriteRecord pads the records, so both passes split
    // alike. With nothing to write the result is kOK.
    const auto forBoth = [&](Share share, const auto& move) {
        const BackResult result =
            gainBytes > 0 ? move(items[0], share.Before(gainBytes, total)) : BackResult::kOK;
        return result == BackResult::kOK && total > gainBytes ? move(items[1], share.After(gainBytes, total))
                                                              : result;
    };

    CWriteBack transfer(camera, progress);
    const BackResult written = forBoth({0, verify ? 700 : 1000}, [&](Item& item, Share share) {
        progress.SetTitle(item.writeTitle);
        return isOld ? transfer.WriteArea(item.bytes, item.area, share)
                     : transfer.WriteRecord(item.bytes, item.kind, item.name, share);
    });
    if (written != BackResult::kOK || !verify) return written;
    return forBoth({700, 1000}, [&](const Item& item, Share share) {
        progress.SetTitle(item.verifyTitle);
        if (isOld) return transfer.VerifyArea(item.bytes, item.area, share);
        FileBytes copy;
        const BackResult result = transfer.VerifyRecord(item.bytes, item.kind, copy, share);
        // What the back returned is kept even when the sums differ, and a failure to save it
        // doesn't alter the result.
        if (item.kind == kMemoryGainMap) host.WriteFile("gainVerify", {copy});
        return result;
    });
}

bool WriteCurvesToBack(CCamera& camera, CCalibrationHost& host, const CurveMeasurements& measurements,
                       CProgress& progress) {
    host.LogLine(" - - - - - - Write calibration curves to back - - - - - - ");
    CWriteBack transfer(camera, progress);
    FileBytes area(kBackFileHeaderSize);
    // The header is read alone to learn the length of the list; the second read then fetches both.
    if (transfer.ReadArea(area, BackFile::kDefectList, {0, 10}) != BackResult::kOK) return false;
    const std::uint32_t length = ReadLittleEndian(area, 19, 4);
    // The length comes from the back, and this bound keeps the buffer near 16 MiB at most.
    if (length > 0xFFFFFF) return false;
    area.resize(kBackFileHeaderSize + length);
    if (transfer.ReadArea(area, BackFile::kDefectList, {10, 20}) != BackResult::kOK) return false;
    // The area ends with the list, so the new curves take the place of any that followed it. The
    // length in the header goes on counting the list alone.
    std::ranges::copy(PackCurvesFile(BuildCurveTables(measurements, 1), true), std::back_inserter(area));
    return transfer.WriteArea(area, BackFile::kDefectList, {20, 1000}) == BackResult::kOK;
}

bool WriteCurvesV2(CCamera& camera, CCalibrationHost& host, const std::string& name,
                   const CurveMeasurements& measurements) {
    return WriteCurves(camera, host, name, BuildCurveTables(measurements, 2));
}

// Only this version can carry the gain model, which BuildCurveTables adds when there are extra
// shots.
bool WriteCurvesV3(CCamera& camera, CCalibrationHost& host, const std::string& name,
                   const CurveMeasurements& measurements) {
    return WriteCurves(camera, host, name, BuildCurveTables(measurements, 3));
}

BackResult ReadCcdHeaderFromBack(CCamera& camera, CalibrationFile file, CY58_CCDCalibration& record) {
    if (file != CalibrationFile::kGainMap && file != CalibrationFile::kDarkReference)
        return BackResult::kOutOfRange;
    const MemoryKind kind = file == CalibrationFile::kGainMap ? kMemoryGainMap : kMemoryCurves;
    // Two units, 270,336 bytes, are read from the start of the memory, and Unpack has to accept
    // these alone. For kDarkReference they come from kMemoryCurves.
    FileBytes start(2 * kBankUnit);
    return camera.GetProtocol()->ReadMemory(0, kind, start) == BackResult::kOK && record.Unpack(start)
               ? BackResult::kOK
               : BackResult::kFailed;
}
