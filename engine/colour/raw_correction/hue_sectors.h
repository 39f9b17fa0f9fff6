// The colour methods that choose one of twelve matrices by a pixel's hue.
#pragma once

#include "engine/colour/raw_correction/sensor_tables.h"

// By the signs of six differences, each truncated to a whole number.
inline std::size_t SectorOf(const CColorVector& color) {
    static constexpr auto sectorOfSigns = [] {
        constexpr std::pair<int, std::uint8_t> sectors[] = {{11, 10}, {15, 9}, {20, 5}, {22, 6},
                                                            {30, 7},  {31, 8}, {32, 2}, {33, 1},
                                                            {43, 11}, {48, 3}, {52, 4}, {58, 2}};
        std::array<std::uint8_t, 64> table{};
        for (const auto& [signs, sector] : sectors)
            table[signs] = sector;
        return table;
    }();
    const double r = color[0], g = color[1], b = color[2];
    return sectorOfSigns[(2 * b - (g + r) <= -1) << 5 | (2 * g - (r + b) <= -1) << 4 |
                         (2 * r - (g + b) <= -1) << 3 | (g - b <= -1) << 2 | (r - b <= -1) << 1 |
                         (r - g <= -1)];
}

inline const CColorMatrix& SectorMatrix(const SectorMatrices& matrices, const CColorVector& color) {
    return matrices[SectorOf(color)];
}

// From camera RGB, with these gains, to the output colours. The preferences choose the set and the colours.
inline SectorMatrices MakeSectorMatrices(const SectorSets& sets, const CColorVector& gains,
                                         const CCameraPreferences& preferences) {
    const CColorMatrix output = GetOutputColorMatrix(preferences.m_nOutputColors);
    SectorMatrices matrices =
        preferences.m_nColorMethod == ColorMethod::kSectorsOptimized ? sets.optimized : sets.filmCurve;
    for (CColorMatrix& matrix : matrices)
        matrix = output.Multiply(matrix.ScaleColumns(gains));
    return matrices;
}
