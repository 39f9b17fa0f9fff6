/*
 * Estimates from edges in the blue channel how far each position of the four by four pattern lies
 * from its even place, and turns that into five-tap kernels. MeasurePositions adds up edge places
 * over bands of rows in parallel, each band with its own statistics. BuildPositionKernels averages
 * the sums, has them turned into deviations and makes a kernel for each position. Positions are
 * indexed by coordinates of the whole image, not of the measured area.
 */
#include "engine/rawprocessing/multishot/position_kernels.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "engine/foundation/threads/parallel_for.h"
#include "engine/rawprocessing/multishot/multi_shot_filters.h"

namespace {

constexpr std::int32_t kPeriod = kPositionPeriod;

// The place of a sample across an edge, read from the line before it, in which the samples at multiples of
// the period all come from one position. `across` and `along` are steps of one pixel.
std::optional<double> MeasureAcrossEdge(const std::uint16_t* sample, std::ptrdiff_t across,
                                        std::ptrdiff_t along, std::int32_t phase) {
    const auto at = [&](std::int32_t periodsAcross, std::int32_t periodsAlong) -> std::int32_t {
        return sample[kPeriod * (periodsAcross * across + periodsAlong * along)];
    };
    // The value must more than double over two periods, on the sample's own line and on those one
    // period to either side, so a single bright sample does not pass for an edge.
    const auto risesTowards = [&](std::int32_t side) {
        return at(-side, 0) < at(side, 0) / 2 && at(-side, -1) < at(side, -1) / 2 &&
               at(-side, 1) < at(side, 1) / 2;
    };
    const std::int32_t level = *sample;
    // Along the edge the level may change by less than about a third. At level 0 nothing passes.
    const auto isNearLevel = [&](std::int32_t value) {
        return value > 2 * level / 3 && value < 4 * level / 3;
    };
    if (!(risesTowards(1) || risesTowards(-1)) || !isNearLevel(at(0, -1)) || !isNearLevel(at(0, 1)))
        return std::nullopt;
    // The anchor lies one line back, at the last multiple of the period. With phase 3 its earlier
    // neighbour is 7 pixels before the sample, which is why MeasurePositions insets the area by 8.
    const std::uint16_t* anchor = sample - along - phase * across;
    return SolveParabolaCrossing(level, anchor[-kPeriod * across], *anchor, anchor[kPeriod * across]);
}

void MeasureRow(const RgbImage& image, std::int32_t y, std::int32_t firstX, std::int32_t endX,
                ByPosition<PositionStatistics>& statistics) {
    for (std::int32_t x = firstX; x < endX; ++x) {
        const std::uint16_t* blue = image.Pixel(x, y) + kBlueChannel;
        PositionStatistics& position = statistics[y % kPeriod][x % kPeriod];
        if (const auto place = MeasureAcrossEdge(blue, image.rowStep, image.pixelStep, y % kPeriod)) {
            position.verticalSum += *place;
            ++position.verticalCount;
        }
        if (const auto place = MeasureAcrossEdge(blue, image.pixelStep, image.rowStep, x % kPeriod)) {
            position.horizontalSum += *place;
            ++position.horizontalCount;
        }
    }
}

// Turns the places along one axis, by [phase on this axis][phase on the other], into deviations from even
// spacing. False when the places do not spread.
bool ToDeviations(ByPosition<double>& places) {
    const auto meanOf = [](const std::array<double, kPeriod>& line) {
        return (line[0] + line[1] + line[2] + line[3]) / kPeriod;
    };
    const double origin = meanOf(places[0]);
    for (std::int32_t phase = 0; phase < kPeriod; ++phase) {
        const double nominal = static_cast<double>(phase) / kPeriod;
        const double spacing = meanOf(places[phase]) - origin;
        // The earlier phases are already rewritten here, so after false the places are of no use.
        if (phase > 0 && std::abs(spacing) < 1e-9) return false;
        for (double& place : places[phase]) {
            // Each phase is stretched until its mean lands on the nominal place, and half the
            // remaining deviation is kept, in pixels. With origin 0.1, a mean of 0.5 and phase 2,
            // a place of 0.54 becomes 0.44 * 0.5 / 0.4 = 0.55, which gives 4 * 0.05 / 2 = 0.1.
            place = kPeriod * ((place - origin) * (phase > 0 ? nominal / spacing : 1) - nominal) / 2;
        }
    }
    return true;
}

// Moves three taps by a fraction of a pixel towards the first one.
void Shift(double& first, double& middle, double& last, double amount) {
    if (amount < 0) return Shift(last, middle, first, -amount);
    // Each line reads the next tap before that one is overwritten, so the order matters. What
    // moves out past the first tap is dropped: 0.1 turns 0.125, 0.5, 0.125 into 0.1625, 0.4625,
    // 0.1125.
    first = (1 - amount) * first + amount * middle;
    middle = (1 - amount) * middle + amount * last;
    last = (1 - amount) * last;
}

PositionKernel MakeKernel(double horizontal, double vertical) {
    double grid[3][3] = {{0, 0.125, 0}, {0.125, 0.5, 0.125}, {0, 0.125, 0}};
    for (auto& row : grid) {
        Shift(row[0], row[1], row[2], horizontal);
    }
    for (std::int32_t x = 0; x < 3; ++x) {
        Shift(grid[0][x], grid[1][x], grid[2][x], vertical);
    }
    const auto tap = [&](std::int32_t x, std::int32_t y) {
        return static_cast<float>(std::max(grid[y][x], 0.0));
    };
    PositionKernel kernel{tap(1, 0), tap(0, 1), 0, tap(2, 1), tap(1, 2)};
    // The corners filled by two shifts are left out, and the centre makes the sum 1 again. A
    // horizontal shift of 0.1 alone gives left 0.1625, the other three 0.1125 and the centre 0.5.
    kernel.centre = 1 - kernel.up - kernel.left - kernel.right - kernel.down;
    return kernel;
}

}  // namespace

std::optional<ByPosition<PositionStatistics>> MeasurePositions(const RgbImage& image, const CXRect& area,
                                                               const ProgressStage& progress) {
    constexpr std::int32_t bandRows = 25;
    CXRect inner = area;
    inner.Inset(2 * kPeriod, 2 * kPeriod);
    // Summed in the order of the bands, whichever thread measured them.
    std::vector<ByPosition<PositionStatistics>> bands(area.Height() / bandRows + 1);
    const auto measureBand = [&](std::int32_t first, std::int32_t end) {
        for (std::int32_t y = first; y < end; ++y) {
            // The index is right only if each call starts a whole number of bands below the top.
            MeasureRow(image, y, inner.m_left, inner.m_right, bands[(first - inner.m_top) / bandRows]);
        }
    };
    if (!ParallelFor(inner.m_top, inner.m_bottom, bandRows, measureBand, progress.Over(area.Height())))
        return std::nullopt;

    ByPosition<PositionStatistics> total;
    for (const ByPosition<PositionStatistics>& band : bands) {
        for (std::int32_t i = 0; i < kPeriod * kPeriod; ++i) {
            const PositionStatistics& part = band[i / kPeriod][i % kPeriod];
            PositionStatistics& sum = total[i / kPeriod][i % kPeriod];
            sum.horizontalSum += part.horizontalSum;
            sum.verticalSum += part.verticalSum;
            sum.horizontalCount += part.horizontalCount;
            sum.verticalCount += part.verticalCount;
        }
    }
    return total;
}

std::optional<ByPosition<PositionKernel>> BuildPositionKernels(
    const ByPosition<PositionStatistics>& statistics, const CXRect& area) {
    // An area of 4050 by 6020 pixels needs 40 * 60 = 2400 measurements on each axis. The minimum
    // of 1 keeps the divisions below from dividing by zero.
    const std::int32_t needed = std::max((area.Height() / 100) * (area.Width() / 100), 1);
    ByPosition<double> horizontal;
    ByPosition<double> vertical;
    for (std::int32_t row = 0; row < kPeriod; ++row) {
        for (std::int32_t column = 0; column < kPeriod; ++column) {
            const PositionStatistics& position = statistics[row][column];
            if (std::min(position.horizontalCount, position.verticalCount) < needed) return std::nullopt;
            // ToDeviations expects the phase on the measured axis first, which for horizontal
            // places is the column.
            horizontal[column][row] = position.horizontalSum / position.horizontalCount;
            vertical[row][column] = position.verticalSum / position.verticalCount;
        }
    }
    if (!ToDeviations(horizontal) || !ToDeviations(vertical)) return std::nullopt;
    ByPosition<PositionKernel> kernels;
    for (std::int32_t row = 0; row < kPeriod; ++row) {
        for (std::int32_t column = 0; column < kPeriod; ++column) {
            kernels[row][column] = MakeKernel(horizontal[column][row], vertical[row][column]);
        }
    }
    return kernels;
}
