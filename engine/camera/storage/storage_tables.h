// The tables with which the backs describe their storage, decoded from their bytes.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/camera/protocol/back_records.h"
#include "engine/rawprocessing/records/packed_block.h"

// Image numbers from this one on name calibration records.
constexpr std::uint32_t kFirstCalibrationId = 0xFFFF0000;

// One entry of a bank back's file allocation table.
struct FatEntry {
    static constexpr std::uint32_t kDeletedBit = 0x80000000;

    // First sectors of the header slot, which is 0 in a free entry, and of the image slot.
    std::uint32_t smallLocation = 0;
    std::uint32_t largeLocation = 0;
    StoredImageId id;

    bool IsLive() const { return smallLocation != 0 && !(smallLocation & kDeletedBit); }
    bool IsCalibration() const { return id.image >= kFirstCalibrationId; }
    std::uint32_t GetHeaderSector() const { return smallLocation & ~kDeletedBit; }
};

std::size_t GetFatEntrySize(const FatSummary& fat);
// The entries in use, deleted ones too, whose slots lie on the disk.
std::vector<FatEntry> DecodeFat(std::span<const std::uint8_t> bytes, const FatSummary& fat);

// Drops the calibration records of impossible backs, outdated ones, and those without their counterpart.
void PurgeCalibrationRecords(std::vector<StoredImageId>& records);
// The newest pair of records of each back that has both, by serial number.
std::vector<CalibrationKey> MakeCalibrationKeys(std::vector<StoredImageId> records);

// A raw file on the edition back's card.
struct CY58_FileEntry {
    static constexpr std::size_t kStoredSize = 48;

    // By which the back knows it: its place among all entries of the table, listed or not.
    std::uint32_t tableIndex = 0;
    std::uint32_t attributes = 0;
    BackDate date;
    // In upper case, with backslashes between folders.
    std::string name;
    // Of the record that was made from its header; 0 before that.
    StoredImageId keys;

    std::string_view GetShortName() const { return std::string_view(name).substr(name.rfind('\\') + 1); }
};

// Only TIFF and DNG files, and of these only the first with each name.
std::vector<CY58_FileEntry> DecodeFileTable(std::span<const std::uint8_t> bytes);

// The sectors of a back's disk that did not answer. The text has a number, or a range "first-end", in each
// line.
class CBadSectors {
public:
    explicit CBadSectors(std::string_view text);
    bool Touches(std::int64_t first, std::int64_t count) const;
    static std::string FormatRange(std::int64_t first, std::int64_t count);

private:
    struct Range {
        std::int64_t first;
        std::int64_t end;
    };
    std::vector<Range> m_ranges;
};
