/*
 * Computes the two tables of a lens setting from block means, and converts aperture values to
 * nominal f-numbers. The vignette table comes from one grid: mean levels in rings around the
 * centre become gains, stored with their steps. The diffusion table needs a red and a blue grid of
 * equal layout, since it solves for the green difference block by block and fits lines over the
 * rows. Results are 16-bit fixed-point words, with negative values in two's complement.
 */
#include "engine/calibration/lens/lens_tables.h"

#include <cmath>
#include <numeric>

#include "engine/pipeline/statistics/linear_regression.h"

namespace {

constexpr std::size_t kRings = 21;
// In square pixels, without the factor pi.
constexpr std::int64_t kRingArea = 512 * 512;
constexpr std::int64_t kUnityGain = 8192;

// One more than there are rings, with 0 where no block lies.
std::vector<std::int64_t> MeasureRings(const BlockGrid& grid) {
    std::vector<std::int64_t> levels(kRings + 1);
    std::array<std::int64_t, kRings> counts{};
    for (std::int64_t row = 0; row < grid.rows - 1; ++row) {
        for (std::int64_t column = 0; column < grid.columns; ++column) {
            const std::int64_t x = grid.blockSize * (column - grid.columns / 2);
            const std::int64_t y = grid.blockSize * (row - grid.rows / 2);
            // Dividing the squared radius makes rings of equal area. A block at x = 500, y = 200
            // has 290000 / 262144, so it falls into ring 1.
            const std::size_t ring = (x * x + y * y) / kRingArea;
            if (ring >= kRings) continue;
            const CalibrationBlock& block = grid.blocks[row * grid.columns + column];
            levels[ring] += std::accumulate(block.begin(), block.end(), 0);
            ++counts[ring];
        }
    }
    for (std::size_t ring = 0; ring < kRings; ++ring)
        levels[ring] /= std::max<std::int64_t>(counts[ring], 1);
    return levels;
}

// The low 16 bits.
std::uint16_t ToWord(double value) {
    // A NaN fails the comparison too and gives 0, as does a value too large for the 64-bit
    // conversion. -1.0 becomes 65535.
    return std::abs(value) < 1e18 ? static_cast<std::uint16_t>(static_cast<std::int64_t>(value)) : 0;
}

}  // namespace

std::vector<std::uint16_t> VignetteGainsFromProfile(std::span<const std::int64_t> profile) {
    std::vector<std::uint16_t> gains;
    std::int64_t gain = kUnityGain;
    for (const std::int64_t level : profile) {
        // The previous gain is the lower bound, so gains don't fall towards the edge, and they
        // stop at four times unity. Levels 1000, 800, 900, 0 give 8192, 10240, 10240, 10240: the
        // 900 alone would give 9102, and an empty ring repeats its predecessor.
        if (level != 0)
            gain = std::clamp<std::int64_t>(profile[0] * kUnityGain / level, gain, 4 * kUnityGain);
        gains.push_back(static_cast<std::uint16_t>(gain));
    }
    return gains;
}

std::vector<std::uint16_t> ComputeVignetteTable(const BlockGrid& grid) {
    const std::vector<std::uint16_t> gains = VignetteGainsFromProfile(MeasureRings(grid));
    std::vector<std::uint16_t> table;
    // Each ring stores its gain and the step to the next, for example 8192 and 2048 before 10240.
    // The last step needs the extra ring, which is empty and so makes it 0.
    for (std::size_t ring = 0; ring < kRings; ++ring)
        table.insert(table.end(), {gains[ring], static_cast<std::uint16_t>(gains[ring + 1] - gains[ring])});
    return table;
}

std::vector<std::uint16_t> ComputeDiffusionTable(const BlockGrid& red, const BlockGrid& blue) {
    std::array<CLinearRegression, 3> lines;
    // The difference of the greens is fromRed x red + fromBlue x blue in both shots.
    double fromRed = 1.0 / red.columns;
    double fromBlue = fromRed;
    for (std::int32_t row = 0; row < red.rows; ++row) {
        double redMean = 0;
        double blueMean = 0;
        for (std::int32_t i = row * red.columns; i < (row + 1) * red.columns; ++i) {
            const CalibrationBlock& r = red.blocks[i];
            const CalibrationBlock& b = blue.blocks[i];
            const double inRed = r[1] - r[2];
            const double inBlue = b[1] - b[2];
            // Cramer's rule for the two shots. With red 1000 and blue 0 in the red shot, the
            // reverse in the blue one, and green differences of 20 and -10, it gives 0.02 and
            // -0.01. A zero determinant keeps the factors of the block before.
            if (const double determinant = double(r[0]) * b[3] - double(r[3]) * b[0]; determinant != 0) {
                fromRed = (inRed * b[3] - r[3] * inBlue) / determinant;
                fromBlue = (r[0] * inBlue - b[0] * inRed) / determinant;
            }
            redMean -= fromRed / red.columns;
            blueMean += fromBlue / red.columns;
        }
        // In readout rows, so the intercept belongs to row 0 of the readout rather than of the
        // grid.
        const double centre = red.firstRow + red.blockSize / 2 + red.blockSize * row;
        lines[0].Add(centre, redMean);
        lines[1].Add(centre, (redMean + blueMean) / 2);
        lines[2].Add(centre, blueMean);
    }
    std::vector<std::uint16_t> table;
    for (const CLinearRegression& line : lines) {
        double slope = 0;
        double intercept = 0;
        line.Solve(slope, intercept);
        // The intercept is scaled by 2^13 and the slope by 2^30, as a slope per row is tiny:
        // 0.00001 becomes 10737.
        table.insert(table.end(), {ToWord(intercept * kUnityGain), ToWord(std::ldexp(slope, 30))});
    }
    return table;
}

std::uint16_t ApertureValueToNominalFNumber(std::int32_t value) {
    static constexpr std::array<std::uint16_t, 28> numbers{10,  12,  14,  17,  20,  24,  28,  34,  40,  48,
                                                           56,  68,  80,  95,  110, 135, 160, 190, 220, 270,
                                                           320, 380, 450, 540, 640, 770, 900, 1070};
    // Entries are half stops, 5 units apart, and the index is rounded to the nearest: 48 to 52 all
    // give entry 10, which is 56 for f/5.6. Values outside the table take its first or last entry.
    return numbers[std::clamp<std::int32_t>((value + 2) / 5, 0, numbers.size() - 1)];
}
