/*
 * Copies the GPS directory of one TIFF file into another as one block with new offsets.
 * ReadEntries collects the entries whose data lie within the source file. CopyPlaceDirectory
 * reserves the block, writes the entries with their new places, and then the data in the same
 * order. Numbers are read and written as numbers, so each file keeps its own byte order.
 */
#include "engine/rawfiles/tiff/place_directory.h"

#include <cstdint>
#include <utility>
#include <vector>

#include "engine/foundation/streams/stream.h"
#include "engine/rawfiles/tiff/image_file_directory.h"
#include "engine/rawfiles/tiff/tag.h"

namespace {

// Each block begins at an even place.
std::uint32_t GetBlockBytes(const CTag& tag) {
    // Data in the entry itself need no block. An odd size is rounded up: 5 bytes take 6.
    const std::uint64_t size = tag.IsOutOfLine() ? tag.GetDataSize() : 0;
    return static_cast<std::uint32_t>(size + size % 2);
}

std::vector<CTag> ReadEntries(const CImageFileDirectory& from) {
    constexpr std::uint16_t mostEntries = 100;
    CStream& file = *from.GetStream();
    const std::int64_t offset = from.GetTagValue(kTagGPSDirectory), fileSize = file.GetSize();
    if (offset == 0 || offset + 2 > fileSize) return {};
    file.Seek(static_cast<std::uint32_t>(offset));
    const std::uint16_t count = file.ReadUInt16();
    // Reckoned in 64 bits, so that an offset near the 32-bit limit can't wrap round and pass.
    if (count > mostEntries || offset + 2 + std::int64_t{count} * CTag::kEntryBytes > fileSize) return {};
    std::vector<CTag> entries;
    for (std::uint16_t i = 0; i < count; ++i)
        entries.emplace_back(file);
    // Only the entry whose data reach past the end of the file is dropped; the others are still
    // copied.
    std::erase_if(entries, [fileSize](const CTag& tag) {
        return tag.IsOutOfLine() && tag.m_nValue + tag.GetDataSize() > static_cast<std::uint64_t>(fileSize);
    });
    return entries;
}

void CopyData(CStream& source, const CTag& tag, CStream& target) {
    source.Seek(tag.m_nValue);
    std::uint64_t left = tag.GetDataSize();
    // The files may differ in their byte order.
    const bool isText = tag.GetTypeSize() == 1;
    // Needs a size divisible by 4, or the unsigned count would pass zero and wrap. The caller's
    // filter sees to that: what isn't bytes is rationals, 8 bytes each, copied as two 32-bit
    // numbers.
    for (; !isText && left > 0; left -= 4)
        target.WriteUInt32(source.ReadUInt32());
    for (; left > 0; --left)
        target.WriteUInt8(source.ReadUInt8());
    if (tag.GetDataSize() % 2 != 0) target.WriteUInt8(0);
}

}  // namespace

bool CopyPlaceDirectory(const CImageFileDirectory& from, CImageFileDirectory& to) {
    std::vector<CTag> entries = ReadEntries(from);
    // There are no other kinds in such a directory.
    std::erase_if(entries, [](const CTag& tag) {
        return tag.IsOutOfLine() && tag.GetTypeSize() != 1 && tag.m_nType != kTiffRational;
    });
    if (entries.empty()) return true;
    // The count, the entries and the offset of a next directory: two entries make 2 + 24 + 4 = 30
    // bytes.
    const auto ownBytes = static_cast<std::uint32_t>(2 + entries.size() * CTag::kEntryBytes + 4);
    std::uint32_t size = ownBytes;
    for (const CTag& tag : entries)
        size += GetBlockBytes(tag);

    CStream* const target = to.AddTagBlock(kTagGPSDirectory, kTiffUndefined, size);
    if (!target) return false;
    const std::uint32_t start = to.FindTag(kTagGPSDirectory)->m_nValue;
    target->WriteUInt16(static_cast<std::uint16_t>(entries.size()));
    std::uint32_t place = start + ownBytes;
    for (const CTag& tag : entries) {
        CTag placed = tag;
        // Takes the current place and moves it on. With a start of 1000 and two entries of 24
        // bytes each, the data go to 1030 and 1054.
        if (tag.IsOutOfLine()) placed.m_nValue = std::exchange(place, place + GetBlockBytes(tag));
        placed.Write(*target);
    }
    // No further directory follows this one.
    target->WriteUInt32(0);
    for (const CTag& tag : entries) {
        if (tag.IsOutOfLine()) CopyData(*from.GetStream(), tag, *target);
    }
    // The block was reserved as plain bytes; now the tag becomes a single offset that points to
    // it.
    to.AddTagEntry(kTagGPSDirectory, kTiffLong, 1, start);
    return true;
}
