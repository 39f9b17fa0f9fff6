// Reads from a back's storage.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "engine/camera/protocol/back_codes.h"

class CCameraBackProtocol;
class CStream;

// Kinds of data of ReadMemory.
enum StorageKind : std::uint8_t {
    // Of the edition back's file with the index given as the address.
    kDiskFileStart = 7,
    // Of the item that a bank back has selected, or of the edition back's file.
    kDiskSlotFirst = 8,
    kDiskSlotNext = 9,
    kDiskFat = 61,
    // The address is the number of the first slot.
    kDiskHeaderSlots = 62,
    kDiskFileTable = 80,
};

constexpr std::size_t kEditionSectorSize = 512;

constexpr std::uint64_t RoundUpTo(std::uint64_t size, std::uint64_t unit) {
    return (size + unit - 1) / unit * unit;
}

// In one transfer, which is repeated once. Empty when it fails, or when no transfer can be that long.
std::vector<std::uint8_t> ReadStorage(CCameraBackProtocol& back, std::uint32_t address, StorageKind kind,
                                      std::uint64_t size);

// The header slots of a bank back's disk.
struct HeaderSlots {
    explicit HeaderSlots(const CCameraBackProtocol& back);
    std::uint64_t GetSize() const { return std::uint64_t{sectorSize} * sectorsPerSlot; }
    std::uint32_t GetNumber(std::uint32_t sector) const { return (sector - firstSector) / sectorsPerSlot; }

    std::uint32_t sectorSize;
    std::uint32_t sectorsPerSlot;
    std::uint32_t firstSector;
};
// Empty when it fails.
std::vector<std::uint8_t> ReadHeaderSlot(CCameraBackProtocol& back, std::uint32_t sector);

// Gets the next bytes of an item, which it may change; false cancels.
using BlockSink = std::function<bool(std::span<std::uint8_t>)>;

struct ItemTransfer {
    std::uint64_t byteCount = 0;
    // Of the edition back.
    std::uint32_t fileIndex = 0;
    // The item's first block has been read already.
    bool isContinued = false;
};

// Reads an item through two buffers: the sink works on one block while the next one arrives. No transfer is
// running afterwards.
BackResult StreamItem(CCameraBackProtocol& back, const ItemTransfer& transfer, const BlockSink& sink);
// The same for the next bytes of a file; fails when it has fewer.
BackResult StreamBytes(CStream& stream, std::uint64_t byteCount, const BlockSink& sink);
