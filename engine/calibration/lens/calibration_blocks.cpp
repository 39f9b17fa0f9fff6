/*
 * Takes one shot with the edition back and reduces its readout to block means while the data
 * arrive, keeping running sums rather than the image. The download hands over pieces that are
 * byte-swapped and split into rows. Each row adds its black-corrected samples to the sums, closes
 * a row of blocks when it is the last line of one, and then updates the black level for the rows
 * after it. Rows must therefore come in order from the top, and the grid is taken once, after the
 * last piece.
 */
#include "engine/calibration/lens/calibration_blocks.h"

#include <numeric>
#include <utility>

#include "engine/camera/camera.h"
#include "engine/camera/capture/image_download.h"
#include "engine/camera/capture/shot_waits.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/foundation/texts/message_factory.h"
#include "engine/foundation/threads/progress.h"
#include "engine/pipeline/statistics/median.h"
#include "engine/rawprocessing/raw_frame.h"
#include "engine/rawprocessing/sample_codes.h"

namespace {

// The measured area and the masked columns, in the readout.
constexpr std::int32_t kAreaLeft = 64;
constexpr std::int32_t kAreaTop = 48;
constexpr std::int32_t kAreaWidth = 3876;
constexpr std::int32_t kAreaHeight = 2584;
constexpr std::int32_t kFirstDarkColumn = 3960;
constexpr std::int32_t kDarkColumns = 22;

// A step that fails or is cancelled gives a null grid. The shot fills the first fifth of the
// progress, the download the rest.
std::optional<BlockGrid> Shoot(CCamera& camera, std::int32_t blockSize, CProgress& progress) {
    CCameraBackProtocol& back = *camera.GetProtocol();
    if (back.GetBackType() != BackType::kEdition ||
        WaitUntilShotDone(camera, &progress, true) != BackResult::kOK)
        return std::nullopt;
    const auto report = [&](double done) { progress.SetFraction(0.2 * done); };
    if (FollowShot(camera, back.WriteShotSettings(BackShot::kEditionPlain), &progress, report) !=
        BackResult::kOK)
        return std::nullopt;

    const EditionImageInfo image = back.GetEditionImageInfo();
    CBlockReducer reducer(image.pixelsPerLine, blockSize);
    // Swaps the bytes inside the buffer it is given, because the reducer expects host order. A
    // piece must hold whole samples, since an odd last byte would be dropped.
    const auto reduce = [&](std::span<std::uint8_t> bytes, std::size_t offset) {
        const std::span samples(reinterpret_cast<std::uint16_t*>(bytes.data()), bytes.size() / 2);
        ByteSwapInt16Array(samples);
        reducer.Add(samples);
        progress.SetFraction(0.2 + 0.8 * double(offset) / image.byteCount);
    };
    if (DownloadEditionImage(back, {.sink = reduce, .progress = &progress}) != BackResult::kOK)
        return std::nullopt;
    return reducer.TakeGrid();
}

}  // namespace

// The remainder is split between both edges: size 10 gives 387 x 258 blocks, starting at column 64
// + 6 / 2 = 67 and row 48 + 4 / 2 = 50.
BlockGrid::BlockGrid(std::int32_t size)
    : blockSize(size),
      columns(kAreaWidth / size),
      rows(kAreaHeight / size),
      firstColumn(kAreaLeft + kAreaWidth % size / 2),
      firstRow(kAreaTop + kAreaHeight % size / 2) {}

// The median at the last masked column also reads column 3982, so a line needs at least 3983
// samples.
CBlockReducer::CBlockReducer(std::int32_t lineLength, std::int32_t blockSize)
    : m_grid(blockSize),
      m_lines(lineLength > kFirstDarkColumn + kDarkColumns ? lineLength : 0),
      m_sums(m_grid.columns) {}

void CBlockReducer::Add(std::span<const std::uint16_t> samples) {
    m_lines.Add(samples, [this](std::span<const std::uint16_t> row, std::int32_t y) { AddRow(row, y); });
}

std::optional<BlockGrid> CBlockReducer::TakeGrid() {
    // Blocks are appended by whole rows, so a readout that ended early shows in their number.
    if (std::ssize(m_grid.blocks) != m_grid.columns * m_grid.rows) return std::nullopt;
    return std::move(m_grid);
}

void CBlockReducer::AddRow(std::span<const std::uint16_t> row, std::int32_t y) {
    const std::int32_t size = m_grid.blockSize;
    if (y >= m_grid.firstRow && y < m_grid.firstRow + m_grid.rows * size) {
        std::int32_t x = m_grid.firstColumn;
        // Neighbours two columns away have the same colour, so the median drops a single outlier
        // without mixing colours. Samples below black count as 0.
        for (auto& sums : m_sums) {
            for (const std::int32_t end = x + size; x < end; ++x)
                sums[SiteAt(y, x)] += std::max(MedianOf3(row[x - 2], row[x], row[x + 2]) - m_blackLevel, 0);
        }
        if ((y + 1 - m_grid.firstRow) % size == 0) FinishBlockRow(y + 1 - size);
    }
    // Must follow the sums: a row is corrected with the level of the rows before it.
    if (y >= 2) FollowBlackLevel(row, y);
}

void CBlockReducer::FinishBlockRow(std::int32_t firstRow) {
    const std::int32_t size = m_grid.blockSize;
    // In a block of odd size, the first row's and column's parity occurs once more than the other.
    const auto count = [size](std::int32_t first, std::int32_t parity) {
        // For size 5 and an even first index this gives 3 for parity 0 and 2 for parity 1; for an
        // even size both get half.
        return (size + (first % 2 == parity)) / 2;
    };
    for (std::int32_t column = 0; column < m_grid.columns; ++column) {
        CalibrationBlock& block = m_grid.blocks.emplace_back();
        for (std::int32_t site = 0; site < 4; ++site) {
            const std::int32_t pixels =
                count(firstRow, site / 2) * count(m_grid.firstColumn + column * size, site % 2);
            // With block size 1, three of the four sites have no pixel, hence the divisor of at
            // least 1. The exchange clears the sum for the next row of blocks.
            block[site] =
                static_cast<std::uint16_t>(std::exchange(m_sums[column][site], 0) / std::max(pixels, 1));
        }
    }
}

void CBlockReducer::FollowBlackLevel(std::span<const std::uint16_t> row, std::int32_t y) {
    // Overwrites the slot of the row 16 earlier, which makes the sums a sliding window.
    std::int32_t& sum = m_darkSums[y % m_darkSums.size()] = 0;
    for (std::int32_t x = kFirstDarkColumn; x < kFirstDarkColumn + kDarkColumns; ++x)
        sum += MedianOf3(row[x - 1], row[x], row[x + 1]);
    // Row 2 is the first to come here, so y - 1 slots are filled: 1 at y = 2, and all 16 from y =
    // 17 on.
    const std::int32_t rows = std::min<std::int32_t>(y - 1, m_darkSums.size());
    m_blackLevel = std::accumulate(m_darkSums.begin(), m_darkSums.end(), 0) / rows / kDarkColumns;
}

std::optional<BlockGrid> CaptureCalibrationBlocks(CCamera& camera, std::int32_t blockSize) {
    std::unique_ptr<CProgress> progress = gMessageFactory ? gMessageFactory->CreateProgress() : nullptr;
    if (!progress) progress = std::make_unique<CProgress>();
    progress->Start(500, "Lens Calibration Capture");
    std::optional<BlockGrid> grid = Shoot(camera, blockSize, *progress);
    progress->End();
    return grid;
}
