/*
 * Decodes packed tables, answers lookups in them and can shift their levels before they are
 * decoded. The constructor turns the row-wise words into values stored section after section.
 * Lookup then interpolates twice in integers: first by level inside the two sections around a
 * column, then between their results. UseFixedSections changes an already decoded table, so it has
 * to come before the lookups that shall use it. AdjustLevels works on the packed words instead.
 */
#include "engine/rawprocessing/corrections/level_table.h"

#include <algorithm>

#include "engine/rawprocessing/corrections/ccd_calibration_block.h"
#include "engine/rawprocessing/rgb_image.h"

std::size_t CLevelTable::PackedRowSize(std::span<const std::uint16_t> data) {
    return std::size_t{data[1]} * data[2] + 1;
}

std::optional<std::size_t> CLevelTable::PackedSize(std::span<const std::uint16_t> data) {
    if (data.size() < kHeaderWords) return std::nullopt;
    // With 4 rows of 9 sections and one value each, a row takes 10 words and the table 8 + 4 * 10
    // = 48.
    const std::size_t size = kHeaderWords + data[0] * PackedRowSize(data);
    return size <= data.size() ? std::optional(size) : std::nullopt;
}

CLevelTable::CLevelTable(std::span<const std::uint16_t> data) {
    constexpr std::uint16_t unusedRow = 0xFFFF;
    const auto packedRow = [&](std::size_t row) { return &data[kHeaderWords + row * PackedRowSize(data)]; };
    std::size_t rows = PackedRowSize(data) > 1 ? data[0] : 0;
    // Rows are dropped only from the end; a table left with none stays empty, and Lookup then
    // gives 0.
    while (rows > 0 && *packedRow(rows - 1) == unusedRow) {
        --rows;
    }
    if (rows == 0) return;

    for (std::size_t row = 0; row < rows; ++row) {
        m_keys.push_back(*packedRow(row));
    }
    const std::size_t firstCentre = data[4] + data[6] / 2;
    for (std::size_t section = 0; section < data[2]; ++section) {
        m_positions.push_back(
            static_cast<std::int32_t>(std::min<std::size_t>(firstCentre + section * data[6], INT32_MAX)));
        for (std::size_t row = 0; row < rows; ++row) {
            m_values.push_back(
                std::max<std::int16_t>(static_cast<std::int16_t>(packedRow(row)[1 + section]), 0));
        }
    }
    m_threshold = data[kThresholdWord] != 0 ? data[kThresholdWord] : m_keys[0];
}

void CLevelTable::UseFixedSections() {
    constexpr std::int32_t positions[] = {141, 538, 935, 1165, 1562, 1959, 2189, 2586, 2983};
    if (m_positions.size() <= std::size(positions))
        std::copy_n(positions, m_positions.size(), m_positions.begin());

    // The new values are collected first because Interpolate still reads the old ones. With keys
    // 1000 and 2000, values 10 and 20 and a threshold of 1000, they become 0 and 18: level 900 is
    // below the threshold, and level 1800 lies 800/1000 of the way from 10 to 20.
    std::vector<std::int16_t> firstSection;
    for (const std::uint16_t key : m_keys) {
        const auto level = static_cast<std::int32_t>(0.9 * key);
        firstSection.push_back(
            static_cast<std::int16_t>(level < m_threshold ? 0 : Interpolate(0, FindRow(level), level)));
    }
    std::ranges::copy(firstSection, m_values.begin());
}

// The first row whose key is not below the level; one past the last if there is none.
std::size_t CLevelTable::FindRow(std::int32_t level) const {
    return std::ranges::find_if(m_keys, [&](std::int32_t key) { return key >= level; }) - m_keys.begin();
}

std::int32_t CLevelTable::Interpolate(std::size_t section, std::size_t row, std::int32_t level) const {
    if (row == m_keys.size()) return GetValue(section, row - 1);
    const std::int32_t lowKey = row > 0 ? m_keys[row - 1] : 0;
    const std::int32_t low = row > 0 ? GetValue(section, row - 1) : 0;
    // A first key of 0 would otherwise make the divisor below 0.
    if (m_keys[row] == lowKey) return GetValue(section, row);
    return low + (GetValue(section, row) - low) * (level - lowKey) / (m_keys[row] - lowKey);
}

std::int32_t CLevelTable::Lookup(std::int32_t level, std::int32_t column) const {
    if (m_keys.empty() || level < m_threshold) return 0;
    const std::size_t row = FindRow(level);
    const std::size_t next = std::ranges::upper_bound(m_positions, column) - m_positions.begin();
    // Beyond the first and last centre nothing is extrapolated: the value of the outer section
    // holds to the edge.
    if (next == 0) return Interpolate(0, row, level);
    const std::int32_t left = Interpolate(next - 1, row, level);
    if (next == m_positions.size()) return left;
    const std::int32_t start = m_positions[next - 1];
    return left + (Interpolate(next, row, level) - left) * (column - start) / (m_positions[next] - start);
}

void AdjustLevels(CCDCalibrationBlock& block, double offsetSetting) {
    if (block.kind != 1) return;
    // A setting of -150 gives no shift, one of -100 gives 1125.
    const double shift = (offsetSetting + 150) * 22.5;
    const auto move = [&](std::uint16_t& level) { level = ClampToSample(level + shift + 0.5); };

    std::span<std::uint16_t> rest = block.data;
    for (std::int32_t table = 0; table < block.version; ++table) {
        const std::optional<std::size_t> size = CLevelTable::PackedSize(rest);
        if (!size) break;
        // The threshold moves twice as far as the keys.
        if (std::uint16_t& threshold = rest[CLevelTable::kThresholdWord]; threshold > 0) {
            move(threshold);
            move(threshold);
        }
        for (std::size_t key = CLevelTable::kHeaderWords; key < *size;
             key += CLevelTable::PackedRowSize(rest)) {
            move(rest[key]);
        }
        rest = rest.subspan(*size);
    }
    // A second call thus returns at once and cannot shift the levels again.
    block.kind = 2;
}
