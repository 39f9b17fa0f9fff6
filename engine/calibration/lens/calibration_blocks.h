// A readout of the edition back, reduced to the means of square blocks.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "engine/backstorage/correction/line_splitter.h"

class CCamera;

// Red, green in a red row, green in a blue row, and blue, above black.
using CalibrationBlock = std::array<std::uint16_t, 4>;

struct BlockGrid {
    // Centred in the measured area, without blocks yet.
    explicit BlockGrid(std::int32_t size);
    const CalibrationBlock& GetCentre() const { return blocks[columns * rows / 2 + columns / 2]; }

    std::int32_t blockSize;
    std::int32_t columns;
    std::int32_t rows;
    // In the readout.
    std::int32_t firstColumn;
    std::int32_t firstRow;
    // Row by row.
    std::vector<CalibrationBlock> blocks;
};

// Reduces a readout while it arrives.
class CBlockReducer {
public:
    CBlockReducer(std::int32_t lineLength, std::int32_t blockSize);

    // In host byte order.
    void Add(std::span<const std::uint16_t> samples);
    // Null when the readout was too small for it.
    std::optional<BlockGrid> TakeGrid();

private:
    void AddRow(std::span<const std::uint16_t> row, std::int32_t y);
    void FinishBlockRow(std::int32_t firstRow);
    void FollowBlackLevel(std::span<const std::uint16_t> row, std::int32_t y);

    BlockGrid m_grid;
    CLineSplitter m_lines;
    std::vector<std::array<std::uint32_t, 4>> m_sums;
    // Of the masked columns in the last rows.
    std::array<std::int32_t, 16> m_darkSums{};
    std::int32_t m_blackLevel = 0;
};

// Takes one shot with a progress window. Null when it fails or is cancelled.
std::optional<BlockGrid> CaptureCalibrationBlocks(CCamera& camera, std::int32_t blockSize);
