/*
 * Turns the tables and lists that describe a back's storage into records, and drops entries that
 * cannot be used. The functions keep no state; only CBadSectors holds the ranges it has parsed.
 * Entry counts are bounded by the bytes present, so a cut table yields fewer entries. Calibration
 * records come in two kinds, told apart by one bit, and count only as a pair with the same serial
 * number.
 */
#include "engine/camera/storage/storage_tables.h"

#include <algorithm>
#include <map>
#include <optional>

#include "engine/camera/protocol/byte_order.h"

namespace {

bool IsColorRecord(const StoredImageId& record) {
    return record.image & 0x80;
}

// The low seven bits weigh more than byte 1: 2 and 1 give 0x201, which beats 1 and 9 with 0x109.
// Bit 7 is left out because it tells the kind.
std::uint32_t GetVersionKey(std::uint32_t id) {
    return (id & 0x7F) << 8 | ByteOf(id, 1);
}

bool IsDigit(char letter) {
    return letter >= '0' && letter <= '9';
}

// In upper case; null for a name with other characters, or without an extension.
std::optional<std::string> DecodeFileName(std::span<const std::uint8_t> bytes) {
    std::string name(bytes.begin(), std::ranges::find(bytes, 0));
    bool hasExtension = false;
    for (std::size_t i = 0; i < name.size(); ++i) {
        char& letter = name[i];
        if (letter >= 'a' && letter <= 'z') letter = static_cast<char>(letter - 'a' + 'A');
        // A dot starts the extension when at most three characters follow it; an earlier one is
        // passed over. Counting the dot, "A.B.TIF" has 6 characters left at its first dot and 4 at
        // the second, which is taken. A dot or backslash after that makes the name invalid.
        if (letter == '.' && !hasExtension) {
            hasExtension = name.size() - i <= 4;
        } else if (letter == '\\' ? hasExtension
                                  : !(letter >= 'A' && letter <= 'Z') && !IsDigit(letter) && letter != '_') {
            return std::nullopt;
        }
    }
    return hasExtension ? std::optional(name) : std::nullopt;
}

}  // namespace

std::size_t GetFatEntrySize(const FatSummary& fat) {
    return fat.version < 2 ? 16 : 32;
}

std::vector<FatEntry> DecodeFat(std::span<const std::uint8_t> bytes, const FatSummary& fat) {
    const std::size_t size = GetFatEntrySize(fat);
    const auto isOnDisk = [&](std::uint32_t sector) {
        return sector >= fat.firstBlock && sector < fat.lastBlock;
    };
    std::vector<FatEntry> entries;
    for (std::size_t i = 0; i < std::min<std::size_t>(fat.entryCount, bytes.size() / size); ++i) {
        const auto word = [&](std::size_t index) { return ReadLittleEndian(bytes, i * size + 4 * index, 4); };
        const FatEntry entry{word(0), word(1), {word(2), word(3)}};
        // GetHeaderSector masks the deleted bit, so deleted entries can pass the range test as
        // well.
        if (entry.smallLocation != 0 && isOnDisk(entry.GetHeaderSector()) && isOnDisk(entry.largeLocation))
            entries.push_back(entry);
    }
    return entries;
}

void PurgeCalibrationRecords(std::vector<StoredImageId>& records) {
    // By serial number and kind.
    std::map<std::pair<std::uint32_t, bool>, StoredImageId> newest;
    for (const StoredImageId& record : records) {
        if (record.serial < 2'000'000 || record.serial > 20'000'000) continue;
        // Either the record just added or the one kept before; on a tie in byte 1 the earlier one
        // stays.
        StoredImageId& kept =
            newest.try_emplace({record.serial, IsColorRecord(record)}, record).first->second;
        if (ByteOf(record.image, 1) > ByteOf(kept.image, 1)) kept = record;
    }
    records.clear();
    for (const auto& [key, record] : newest) {
        if (newest.contains({key.first, !key.second})) records.push_back(record);
    }
}

std::vector<CalibrationKey> MakeCalibrationKeys(std::vector<StoredImageId> records) {
    // Sorting brings the records of a back together, so comparing with the last key is enough to
    // tell when a new one starts.
    std::ranges::sort(records, {}, [](const StoredImageId& id) { return std::pair(id.serial, id.image); });
    std::vector<CalibrationKey> keys;
    for (const StoredImageId& record : records) {
        if (keys.empty() || keys.back().serial != record.serial) keys.push_back({.serial = record.serial});
        std::uint32_t& id = IsColorRecord(record) ? keys.back().darkReferenceCheck : keys.back().gainMapCheck;
        // 0 stands for no record yet, which the last step relies on to drop incomplete pairs.
        if (id == 0 || GetVersionKey(record.image) > GetVersionKey(id)) id = record.image;
    }
    std::erase_if(
        keys, [](const CalibrationKey& key) { return key.gainMapCheck == 0 || key.darkReferenceCheck == 0; });
    return keys;
}

std::vector<CY58_FileEntry> DecodeFileTable(std::span<const std::uint8_t> bytes) {
    // Hidden and system files, volume labels and folders.
    constexpr std::uint32_t notListed = 0x1E;
    constexpr std::size_t size = CY58_FileEntry::kStoredSize;
    std::vector<CY58_FileEntry> files;
    for (std::uint32_t i = 0; i < bytes.size() / size; ++i) {
        const auto stored = bytes.subspan(i * size, size);
        const auto year = static_cast<std::uint16_t>(ReadLittleEndian(stored, 12, 2));
        CY58_FileEntry file{.tableIndex = i,
                            .attributes = ReadLittleEndian(stored, 0, 4),
                            .date = {year, stored[14], stored[15], stored[16], stored[17], stored[18]},
                            .name = DecodeFileName(stored.subspan(20)).value_or(""),
                            .keys = {}};
        // A name that could not be decoded is empty and fails here too. The test must precede the
        // cut below, which takes four characters off the short name.
        if (file.attributes & notListed || !(file.name.ends_with(".TIF") || file.name.ends_with(".DNG")))
            continue;
        const std::string_view base = file.GetShortName().substr(0, file.GetShortName().size() - 4);
        const auto hasSameBase = [&](const CY58_FileEntry& other) {
            return other.GetShortName().starts_with(base);
        };
        if (std::ranges::none_of(files, hasSameBase)) files.push_back(std::move(file));
    }
    return files;
}

// The character after a number stores it, so each line needs its line break. In "10-12\n" the dash
// keeps 10 as the first sector and the line break adds the range 10 to 12; "5\n" adds 5 to 6. Ends
// are exclusive. Reading stops at a zero byte or one above 0x7F.
CBadSectors::CBadSectors(std::string_view text) {
    std::optional<std::int64_t> first;
    std::int64_t number = 0;
    for (const char letter : text) {
        if (letter == 0 || letter & 0x80) break;
        if (IsDigit(letter)) {
            number = std::min<std::int64_t>(number * 10 + (letter - '0'), UINT32_MAX);
            continue;
        }
        if (letter != '-' && number != 0)
            m_ranges.push_back(first ? Range{*first, number} : Range{number, number + 1});
        first = letter == '-' ? std::optional(number) : std::nullopt;
        number = 0;
    }
}

bool CBadSectors::Touches(std::int64_t first, std::int64_t count) const {
    // Ranges that only meet do not touch: 10 to 12 is hit by 3 sectors from 8 on, but not by one
    // at 12.
    return std::ranges::any_of(
        m_ranges, [&](const Range& bad) { return bad.end > first && bad.first < first + count; });
}

std::string CBadSectors::FormatRange(std::int64_t first, std::int64_t count) {
    return " " + std::to_string(first) + (count < 2 ? "" : "-" + std::to_string(first + count)) + "\n";
}
