// The faulty elements of a film scanner's sensor: finding them, reading them from a log, and hiding them in a
// line.
//
// A deviation of 3000 or more carries a tag: the column stood out in many lines running. 6000 is added when
// it was beyond the limit as well, else 4000.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <string>

#include "engine/devices/pages/scanner_pages.h"

// For each colour; the stored record has no room for more.
constexpr std::size_t kMostFaultyPixels = 200;

// Interpolates them from their neighbours. The line starts at that column of the sensor. With a line number
// they are drawn as dashed lines instead, for service staff to see.
void FixFaultyPixels(const FaultyPixelTable& table, std::span<std::uint16_t> line, std::int32_t firstColumn,
                     std::optional<std::int32_t> patternLine = std::nullopt);

// Reads the last entry of a log that CFaultyPixelSearch wrote.
FaultyPixelTable ParseFaultyPixelLog(const std::string& log);

// Whether the columns' mean levels are those of the empty light path: lit, below full scale, and alike. Film
// or a holder in the way would be taken for faults of the sensor.
bool IsClearLight(std::vector<std::uint32_t> columnMeans);

// Combines the two passes of a sensor calibration, one at a short and one at a long exposure.
class CFaultyPixelSearch {
public:
    // The statistics of a calibration scan, with one value for each sample.
    struct Pass {
        std::span<const std::int16_t> deviations;
        std::span<const std::int16_t> trends;
        std::array<std::int16_t, 3> noise;
        std::int32_t trendThreshold;
    };

    // The limits are in per cent of each colour's noise. The scanned line starts at that column of the
    // sensor.
    CFaultyPixelSearch(std::array<std::int32_t, 3> percents, std::int32_t firstColumn)
        : m_percents(percents), m_firstColumn(firstColumn) {}

    // False when the sensor has too many faults, or too much noise.
    bool AnalyseFaultyPixels(const Pass& pass);
    const FaultyPixelTable& GetTable() const { return m_table; }
    // The last pass's result.
    std::string GetLogText() const;

private:
    // Deviations by column.
    using Candidates = std::map<std::int32_t, std::int32_t>;

    Candidates FindCandidates(const Pass& pass, std::size_t colour) const;
    void Tabulate(const Candidates& candidates, std::size_t colour);

    std::array<std::int32_t, 3> m_percents;
    std::int32_t m_firstColumn;
    bool m_isSecondPass = false;
    std::array<std::int32_t, 3> m_limits{};
    std::array<Candidates, 3> m_firstPass;
    FaultyPixelTable m_table;
};
