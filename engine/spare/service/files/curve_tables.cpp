/*
 * Turns block means into one flat list of 16-bit words and moves that list to and from the bytes
 * of a curves file. BuildCurveTables puts a neutral table first, then the table of moved charge,
 * then the gain model if there is one. The order is fixed, because a reader finds the second table
 * only by the size of the first. PackCurvesFile can write either byte order; UnpackCurvesFile
 * reads little-endian only.
 */
#include "engine/spare/service/files/curve_tables.h"

#include <bit>

#include "engine/camera/protocol/byte_order.h"
#include "engine/pipeline/statistics/linear_regression.h"
#include "engine/rawprocessing/corrections/ccd_calibration_block.h"
#include "engine/rawprocessing/corrections/level_table.h"
#include "engine/rawprocessing/rgb_image.h"

namespace {

enum Place : std::size_t { kLength = 8, kVersion = 12, kTableCount = 14, kTables = 20 };

using Words = std::vector<std::uint16_t>;

void Append(Words& words, std::span<const int> values) {
    for (const int value : values)
        words.push_back(ClampToSample(value));
}

void AppendTableHeader(Words& words, const CurveMeasurements& measured, int levels, int threshold) {
    Append(words, std::array{levels, 1, measured.GetColumns(), measured.active.top, measured.active.left,
                             measured.blockSize, measured.blockSize, threshold});
}

// One level at 65535 with a zero for each column. With 40 columns that is 8 + 1 + 40 = 49 words.
void AppendNeutralTable(Words& words, const CurveMeasurements& measured) {
    AppendTableHeader(words, measured, 1, INT16_MAX);
    words.push_back(UINT16_MAX);
    words.resize(words.size() + measured.GetColumns());
}

// The fraction of its charge that a pixel of the last row has left to the green below it: a line fitted to
// the greens' difference down a column of blocks.
double MeasureMovedCharge(const CurveMeasurements& measured, const CurveMeasurements::Shot& shot,
                          int column) {
    CLinearRegression line;
    for (int row = 0; row < measured.GetRows(); ++row) {
        const PhaseMeans& means = shot.blocks[row * measured.GetColumns() + column];
        // The green below phase 0 is phase 2; below the other colour it is phase 1 of the next
        // row, so the difference is turned round.
        const double excess = measured.signalPhase == 0 ? means[2] - means[1] : means[1] - means[2];
        line.Add(row, excess / std::max(means[measured.signalPhase], 1));
    }
    // The slope is per row of blocks, and times the rows it gives the fraction at the last row. A
    // rise of 0.0005 over 40 rows gives 0.02.
    return line.Slope() * measured.GetRows();
}

void AppendMovedChargeTable(Words& words, const CurveMeasurements& measured) {
    // Even without shots a table has to be there, since UnpackCurvesFile expects two.
    if (measured.shots.empty()) return AppendNeutralTable(words, measured);
    AppendTableHeader(words, measured, static_cast<int>(measured.shots.size()), 0);
    for (const CurveMeasurements::Shot& shot : measured.shots) {
        words.push_back(ClampToSample(shot.average[measured.signalPhase]));
        // 32768 stands for a fraction of 1: 0.02 becomes 655.36, and the added half rounds it to
        // 655. A fraction of 1 or more is held at 32767.
        for (int column = 0; column < measured.GetColumns(); ++column)
            words.push_back(
                ClampToSample(std::min(32768 * MeasureMovedCharge(measured, shot, column) + 0.5, 32767.0)));
    }
}

// The crosstalk and the horizontal loss are the usual ones of these sensors.
void AppendGainModel(Words& words, const CurveMeasurements& measured) {
    // The six places not given are zero. The block size goes in as its exponent, 64 as 6, which is
    // why it has to be a power of two.
    Append(words, std::array<int, 16>{static_cast<int>(measured.extraShots.size()), measured.GetColumns(),
                                      measured.GetRows(),
                                      std::countr_zero(static_cast<unsigned>(measured.blockSize)),
                                      measured.active.top, measured.active.left, 793, 472, 0, 3000});
    for (const CurveMeasurements::Shot& shot : measured.extraShots) {
        Append(words, shot.average);
        for (const PhaseMeans& means : shot.blocks)
            Append(words, means);
    }
}

}  // namespace

CCDCalibrationBlock BuildCurveTables(const CurveMeasurements& measurements, int version) {
    const bool hasModel = version == 3 && !measurements.extraShots.empty();
    CCDCalibrationBlock block{
        static_cast<std::uint16_t>(hasModel ? 7 : version), static_cast<std::uint16_t>(hasModel ? 3 : 2), {}};
    // Charge that is lost for good cannot be told from uneven light.
    AppendNeutralTable(block.data, measurements);
    AppendMovedChargeTable(block.data, measurements);
    if (hasModel) AppendGainModel(block.data, measurements);
    return block;
}

std::vector<std::uint8_t> PackCurvesFile(const CCDCalibrationBlock& block, bool bigEndian) {
    const auto write = bigEndian ? WriteBigEndian : WriteLittleEndian;
    std::vector<std::uint8_t> file{'C', 'u', 'r', 'v', 'e', 's'};
    file.resize(kTables + 2 * block.data.size());
    write(file, kLength, 4, static_cast<std::uint32_t>(2 * block.data.size()));
    // The block's kind is the version of the curves, and its version is the number of tables.
    write(file, kVersion, 2, block.kind);
    write(file, kTableCount, 2, block.version);
    for (std::size_t i = 0; i < block.data.size(); ++i)
        write(file, kTables + 2 * i, 2, block.data[i]);
    return file;
}

std::optional<CCDCalibrationBlock> UnpackCurvesFile(std::span<const std::uint8_t> file) {
    // The size is tested before the subtraction, which would wrap below 20 bytes. Bytes behind the
    // stated length are ignored.
    if (!HasTextAt(file, 0, "Curves") || file.size() < kTables ||
        ReadLittleEndian(file, kLength, 4) > file.size() - kTables)
        return std::nullopt;
    const auto word = [&](std::size_t place) {
        return static_cast<std::uint16_t>(ReadLittleEndian(file, place, 2));
    };
    CCDCalibrationBlock block{word(kVersion), word(kTableCount),
                              Words(ReadLittleEndian(file, kLength, 4) / 2)};
    for (std::size_t i = 0; i < block.data.size(); ++i)
        block.data[i] = word(kTables + 2 * i);
    const std::optional<std::size_t> first = CLevelTable::PackedSize(block.data);
    // The second table begins where the first ends, so both have to parse in turn; a gain model
    // behind them isn't checked.
    if (!first || !CLevelTable::PackedSize(std::span(block.data).subspan(*first))) return std::nullopt;
    return block;
}
