/*
 * Holds three tables of white levels and converts them to and from a text file and the device's
 * bytes. Each table is one run of samples, in which GetSection finds a take's part by adding up
 * the sections before it. The version number decides how much FromText expects, and the set
 * decides whether Pack and Unpack use 16 or 10 bits for a level.
 */
#include "engine/devices/scanner/calibration/white_tables.h"

#include <algorithm>
#include <charconv>

#include "engine/devices/scanner/scanner_codes.h"
#include "engine/pipeline/source/scanner_models.h"

namespace {

// The T55 keeps a second set, and has room for only the upper ten of each level's 14 bits in it.
constexpr std::size_t kPackedBits = 10;
constexpr std::size_t kDroppedBits = 4;

class NumberReader {
public:
    explicit NumberReader(const std::string& text) : m_next(text.data()), m_end(text.data() + text.size()) {}

    // 0 once the numbers have ended.
    std::int32_t Read() {
        // Anything up to a space separates numbers. A failure is remembered, so FromText can read
        // everything and ask once at the end.
        m_next = std::find_if(m_next, m_end, [](char character) { return character > ' '; });
        std::int32_t number = 0;
        const auto [after, error] = std::from_chars(m_next, m_end, number);
        m_next = after;
        m_hasFailed |= error != std::errc();
        return number;
    }
    bool HasFailed() const { return m_hasFailed; }

private:
    const char* m_next;
    const char* m_end;
    bool m_hasFailed = false;
};

}  // namespace

CWhiteTables::CWhiteTables(std::int32_t model, std::int32_t sensorKind)
    : m_model(model), m_sensorKind(sensorKind) {
    const std::size_t pixels = HasModePages(model) ? 16700 : 18667;
    m_tables.fill(std::vector<std::uint16_t>(3 * pixels));
}

std::size_t CWhiteTables::GetTableOfHolder(std::int32_t holderType) {
    if (holderType == kFrameFlatbedA3Print) return 2;
    return holderType == kFrameA4Print || holderType == kFrameFlatbedA4Print ? 1 : 0;
}

const char* CWhiteTables::GetFileName(WhiteSet set) {
    return set == WhiteSet::kGlass ? "White Calibration Glass" : "White Calibration";
}

std::span<std::uint16_t> CWhiteTables::GetSection(std::size_t table, std::int32_t take) {
    const std::int32_t sensorPixels = HasModePages(m_model) ? 8016 : 7992;
    std::size_t start = 0;
    for (std::int32_t index = 0;; ++index) {
        // The sections follow in the order of these factors, each with the sensor's pixels divided
        // by its factor. If the list begins with 1 and 2, take 2 starts at sample 24048 with 8016
        // pixels. Factor 0 ends the list and must be caught before the division.
        const std::int32_t factor = GetTakeTableFactor(m_sensorKind, index);
        if (factor == take || factor == 0) break;
        start += 3 * (sensorPixels / factor);
    }
    return std::span(m_tables[table]).subspan(std::min(start, m_tables[table].size()));
}

// --- The file ---

std::string CWhiteTables::ToText() const {
    // The three tables and lamps are written whatever the version, so FromText can read the text
    // back only from version 3 on.
    std::string text = std::to_string(m_version) + '\n';
    for (std::size_t table = 0; table < kTableCount; ++table) {
        for (std::size_t i = 0; i < m_tables[table].size(); ++i) {
            text += std::to_string(m_tables[table][i]);
            text += i % 3 == 2 ? "\t\n" : "\t";
        }
        text += std::to_string(m_lamps[table]) + '\n';
    }
    return text;
}

// Version 2 added the third table, version 3 the lamp values.
bool CWhiteTables::FromText(const std::string& text) {
    NumberReader numbers(text);
    // Filled apart and moved over at the end, so that a failure changes nothing. The move also
    // clears the loaded set, so SetLoaded has to come afterwards.
    CWhiteTables read(m_model, m_sensorKind);
    read.m_version = static_cast<std::uint8_t>(numbers.Read());
    for (std::size_t table = 0; table < (read.m_version > 1 ? kTableCount : 2); ++table) {
        for (std::uint16_t& level : read.m_tables[table]) {
            level = static_cast<std::uint16_t>(numbers.Read());
        }
        if (read.m_version >= 3) read.m_lamps[table] = static_cast<std::uint8_t>(numbers.Read());
    }
    if (numbers.HasFailed()) return false;
    *this = std::move(read);
    return true;
}

// --- The device ---

bool CWhiteTables::IsPacked(WhiteSet set) const {
    return m_model == kScannerT55 && set == WhiteSet::kGlass;
}

std::size_t CWhiteTables::WhiteTableByteSize(WhiteSet set) const {
    // Four packed samples take five bytes: 50100 samples need 62625 bytes, or 100200 unpacked.
    return m_tables[0].size() * (IsPacked(set) ? kPackedBits : 16) / 8;
}

std::uint8_t CWhiteTables::GetDataType(WhiteSet set, std::size_t table) const {
    // The tables get 0x81 to 0x83, or 0x84 to 0x86 when packed.
    return static_cast<std::uint8_t>((IsPacked(set) ? 0x84 : 0x81) + table);
}

std::vector<std::uint8_t> CWhiteTables::Pack(WhiteSet set, std::size_t table) const {
    std::vector<std::uint8_t> bytes = {m_version, 0x3F, 0xF0};
    std::uint32_t bits = 0;
    std::size_t bitCount = 0;
    for (const std::uint16_t level : m_tables[table]) {
        if (!IsPacked(set)) {
            bytes.push_back(static_cast<std::uint8_t>(level));
            bytes.push_back(static_cast<std::uint8_t>(level >> 8));
            continue;
        }
        // Levels beyond 14 bits are held at 0x3FF instead of spilling into their neighbour. At
        // most 7 bits wait from before, so 17 are in use and the older ones may be shifted out.
        bits = bits << kPackedBits | std::min<std::uint32_t>(level >> kDroppedBits, 0x3FF);
        for (bitCount += kPackedBits; bitCount >= 8; bitCount -= 8) {
            bytes.push_back(static_cast<std::uint8_t>(bits >> (bitCount - 8)));
        }
    }
    return bytes;
}

void CWhiteTables::Unpack(WhiteSet set, std::size_t table, std::span<const std::uint8_t> bytes) {
    // Bytes past the end count as 0, so a short answer leaves dark levels at the table's end.
    const auto at = [&](std::size_t offset) { return offset < bytes.size() ? bytes[offset] : 0; };
    for (std::size_t i = 0; i < m_tables[table].size(); ++i) {
        std::int32_t level = at(2 * i) | at(2 * i + 1) << 8;
        if (IsPacked(set)) {
            const std::size_t bit = i * kPackedBits;
            // Ten bits fit into two bytes because they begin at bit 0, 2, 4 or 6. Sample 1 begins
            // at bit 10, so bytes 1 and 2 are shifted right by 4. The dropped bits return as
            // zeros: 0x1237 comes back as 0x1230.
            const std::int32_t word = at(bit / 8) << 8 | at(bit / 8 + 1);
            level = (word >> (16 - kPackedBits - bit % 8) & 0x3FF) << kDroppedBits;
        }
        m_tables[table][i] = static_cast<std::uint16_t>(level);
    }
}
