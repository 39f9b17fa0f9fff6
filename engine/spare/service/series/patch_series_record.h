// What the white and the long dark series have measured on their grid of patches. The caller owns it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

struct PatchSeriesRecord {
    // Puts a patch's values into the current step. One that the data have no room for is dropped.
    void Store(int column, int row, std::span<const int> values) const {
        const std::size_t first = ((std::size_t(shot) * rows + row) * columns + column) * values.size();
        if (column >= columns || row >= rows || first + values.size() > data.size()) return;
        for (std::size_t i = 0; i < values.size(); ++i)
            data[first + i] = static_cast<std::uint16_t>(values[i]);
    }

    // Of the converter.
    double gain = 0;
    double offset = 0;
    std::int32_t patchWidth = 0;
    std::int32_t patchHeight = 0;
    std::int32_t top = 0;
    // Where the long dark grid begins; the white series has the same here.
    std::int32_t left = 30;
    std::int32_t columns = 0;
    std::int32_t rows = 0;
    // The steps that are stored.
    std::int32_t shot = 0;
    // Not owned, and may be empty. Step by step and row by row: the four phase means of a white patch, or the
    // dark signal of a dark one.
    std::span<std::uint16_t> data{};
};
