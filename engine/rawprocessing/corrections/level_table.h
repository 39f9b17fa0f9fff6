#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

// A coefficient of charge-transfer loss by signal level and by section of the sensor's width.
//
// Packed, it is eight words (rows, values for each section, sections, first row, first column, band height,
// section width, threshold) and then for each row its level key and the sections' values.
class CLevelTable {
public:
    static constexpr std::size_t kHeaderWords = 8;
    static constexpr std::size_t kThresholdWord = 7;

    // The words of the packed table at the start of the data; none when it would pass their end.
    static std::optional<std::size_t> PackedSize(std::span<const std::uint16_t> data);
    static std::size_t PackedRowSize(std::span<const std::uint16_t> data);
    // The data must hold all of the table.
    explicit CLevelTable(std::span<const std::uint16_t> data);

    // For the sensors with three taps, whose sections are not evenly spaced.
    void UseFixedSections();
    // Interpolated between the levels and between the sections' centres.
    std::int32_t Lookup(std::int32_t level, std::int32_t column) const;

    std::span<const std::uint16_t> GetKeys() const { return m_keys; }
    std::span<const std::int32_t> GetSectionPositions() const { return m_positions; }
    std::int32_t GetValue(std::size_t section, std::size_t row) const {
        return m_values[section * m_keys.size() + row];
    }

private:
    std::size_t FindRow(std::int32_t level) const;
    std::int32_t Interpolate(std::size_t section, std::size_t row, std::int32_t level) const;

    std::int32_t m_threshold = 0;
    std::vector<std::uint16_t> m_keys;
    std::vector<std::int32_t> m_positions;
    std::vector<std::int16_t> m_values;
};
