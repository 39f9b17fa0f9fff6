// The header of an old back's gain map and defect list, in the back and on the disk.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string_view>

#include "engine/camera/protocol/back_codes.h"
#include "engine/camera/protocol/back_records.h"

class CStream;

constexpr std::uint32_t kBackFileHeaderSize = 32;
// A back is told a file's length in 28 bits.
constexpr std::uint32_t kMaxBackFileSize = 0x0FFFFFFF - kBackFileHeaderSize;
using BackFileHeader = std::array<std::uint8_t, kBackFileHeaderSize>;

constexpr std::string_view GetFileTag(BackFile file) {
    return file == BackFile::kGainMap ? "CCDFILE" : "PIXFILE";
}

BackFileRecord ParseBackFileHeader(const BackFileHeader& header);
// Leaves the stream at its start.
BackFileRecord ReadBackFileHeader(CStream& stream);
// It carries a fixed date. `value` is the number of records of a defect list.
BackFileHeader MakeCalibrationFileHeader(BackFile file, std::uint8_t version, std::uint32_t value,
                                         std::uint32_t length);
// Makes the header of a file with 14-bit samples describe the same file with 16-bit samples.
void MarkUnpacked(BackFileHeader& header);
