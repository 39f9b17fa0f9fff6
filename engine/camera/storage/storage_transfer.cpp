/*
 * Brings stored bytes from a back or a stream to a vector or a sink. ReadStorage makes one bounded
 * transfer and StreamItem a chain of them, in which the next block is already on its way while the
 * sink works on the last one. Neither selects an item, so on a bank back WriteDataSelection has to
 * come before an item is read.
 */
#include "engine/camera/storage/storage_transfer.h"

#include <algorithm>
#include <memory>

#include "common/clock.h"
#include "common/scsi_device.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/foundation/streams/stream.h"

namespace {

constexpr std::uint32_t kBankTimeOut = 5000;
constexpr std::uint32_t kEditionTimeOut = 15000;

}  // namespace

std::vector<std::uint8_t> ReadStorage(CCameraBackProtocol& back, std::uint32_t address, StorageKind kind,
                                      std::uint64_t size) {
    constexpr std::uint32_t soon = 1000;
    if (size == 0 || size > kLongestScsiTransfer) return {};
    std::vector<std::uint8_t> bytes(size);
    const std::uint32_t start = GetTickCount();
    BackResult result = back.ReadMemory(address, kind, bytes);
    // Only a quick failure gets a second try; repeating one that took a second or more, such as a
    // time-out, could double the wait.
    if (result != BackResult::kOK && GetTickCount() - start < soon)
        result = back.ReadMemory(address, kind, bytes);
    if (result != BackResult::kOK) bytes.clear();
    return bytes;
}

// A slot size of 0 becomes 1, because GetNumber divides by it.
HeaderSlots::HeaderSlots(const CCameraBackProtocol& back)
    : sectorSize(back.GetIdentification().sectorSize),
      sectorsPerSlot(std::max(back.GetIdentification().fat.smallSize, 1u)),
      firstSector(back.GetIdentification().fat.firstBlock) {}

std::vector<std::uint8_t> ReadHeaderSlot(CCameraBackProtocol& back, std::uint32_t sector) {
    const HeaderSlots slots(back);
    // The address counts slots: with 4 sectors per slot from sector 100 on, sector 108 is in slot
    // 2. A sector before the first would wrap.
    return ReadStorage(back, slots.GetNumber(sector), kDiskHeaderSlots, slots.GetSize());
}

BackResult StreamItem(CCameraBackProtocol& back, const ItemTransfer& transfer, const BlockSink& sink) {
    const bool isEdition = back.GetBackType() == BackType::kEdition;
    const std::size_t unit = isEdition ? kEditionSectorSize : CCameraBackProtocol::kBankBlockSize;
    const std::uint32_t timeOut = isEdition ? kEditionTimeOut : kBankTimeOut;
    const std::size_t blockSize = back.GetMaxTransferSize();
    if (blockSize == 0) return BackResult::kUnavailable;

    const auto memory = std::make_unique_for_overwrite<std::uint8_t[]>(2 * blockSize);
    std::span<std::uint8_t> received;
    for (std::uint64_t done = 0; done < transfer.byteCount; done += received.size()) {
        const std::size_t wanted = std::min<std::uint64_t>(blockSize, transfer.byteCount - done);
        // The two halves of the memory take turns, so the block in the sink is not overwritten.
        // Whole units are requested: 1000 wanted bytes of an edition back need 1024, and the sink
        // later gets 1000.
        const std::span block(memory.get() + done / blockSize % 2 * blockSize, RoundUpTo(wanted, unit));
        const bool isFirst = done == 0 && !transfer.isContinued;
        const BackResult started = isFirst ? back.ReadMemory(transfer.fileIndex, kDiskSlotFirst, block)
                                           : back.ReadMemory(0, kDiskSlotNext, block, true);
        if (!IsAccepted(started)) return started;
        bool goesOn = false;
        // The transfer still writes into the memory, so it has to be finished before an exception
        // frees that.
        try {
            goesOn = received.empty() || sink(received);
        } catch (...) {
            (void)back.Finish(started, timeOut);
            throw;
        }
        const BackResult result = back.Finish(started, timeOut);
        if (!goesOn || result != BackResult::kOK) return goesOn ? result : BackResult::kCancelled;
        received = block.first(wanted);
    }
    // The last block is left over, as no further transfer was started beside it.
    if (!received.empty() && !sink(received)) return BackResult::kCancelled;
    // Another back that has come to the cable answers too, but has no such item.
    return back.VerifyBackInfo() ? BackResult::kOK : BackResult::kFailed;
}

BackResult StreamBytes(CStream& stream, std::uint64_t byteCount, const BlockSink& sink) {
    constexpr std::uint64_t blockSize = 256 << 10;
    std::vector<std::uint8_t> block;
    for (std::uint64_t done = 0; done < byteCount; done += block.size()) {
        block.resize(std::min(blockSize, byteCount - done));
        // A short read fails, but the blocks before it have reached the sink by then.
        if (stream.Read(block.data(), static_cast<std::int32_t>(block.size())) != std::ssize(block))
            return BackResult::kFailed;
        if (!sink(block)) return BackResult::kCancelled;
    }
    return BackResult::kOK;
}
