#include "engine/camera/protocol/back_file_header.h"

#include <algorithm>
#include <numeric>

#include "engine/camera/protocol/byte_order.h"
#include "engine/foundation/streams/stream.h"

namespace {

enum Place : std::size_t {
    kVersion = 7,
    kYear = 8,
    kDate = 10,
    kValue = 15,
    kLength = 19,
    kFlags = 24,
    kSum = 30
};
constexpr std::uint8_t kMarksDefects = 1;
constexpr std::uint8_t kPacked = 2;

}  // namespace

BackFileRecord ParseBackFileHeader(const BackFileHeader& header) {
    BackFileRecord record{.version = header[kVersion],
                          .year = static_cast<std::uint16_t>(header[kYear + 1] + 1900),
                          .marksDefects = (header[kFlags] & kMarksDefects) != 0,
                          .packed = (header[kFlags] & kPacked) != 0,
                          .recordCount = ReadLittleEndian(header, kValue, 4),
                          .dataSize = ReadLittleEndian(header, kLength, 4),
                          .checkSum = static_cast<std::uint16_t>(ReadLittleEndian(header, kSum, 2))};
    std::copy_n(&header[kDate], record.date.size(), record.date.begin());
    return record;
}

BackFileRecord ReadBackFileHeader(CStream& stream) {
    BackFileHeader header{};
    stream.Seek(0);
    stream.Read(header.data(), kBackFileHeaderSize);
    stream.Seek(0);
    return ParseBackFileHeader(header);
}

BackFileHeader MakeCalibrationFileHeader(BackFile file, std::uint8_t version, std::uint32_t value,
                                         std::uint32_t length) {
    constexpr std::uint8_t fixedDate[] = {0, 100, 8, 30, 17, 6, 59};
    BackFileHeader header{};
    std::ranges::copy(GetFileTag(file), header.begin());
    header[kVersion] = version;
    std::ranges::copy(fixedDate, &header[kYear]);
    WriteLittleEndian(header, kValue, 4, value);
    WriteLittleEndian(header, kLength, 4, length);
    WriteBigEndian(header, kSum, 2, std::accumulate(header.begin(), header.begin() + kSum, 0u));
    return header;
}

void MarkUnpacked(BackFileHeader& header) {
    header[kFlags] &= ~kPacked;
    const std::uint64_t packedLength = ReadLittleEndian(header, kLength, 4);
    WriteLittleEndian(header, kLength, 4, static_cast<std::uint32_t>(packedLength * 8 / 14 * 2));
}
