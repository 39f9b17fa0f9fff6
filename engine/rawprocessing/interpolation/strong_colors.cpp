/*
 * Checks the finished interpolation against the mosaic it came from and replaces levels that noise
 * has pushed out of range. The mosaic is seen as cells of 2 x 2 sites: MeasureCells balances a row
 * of them, the Widen functions and MarkStrong find the cells that lie in a strong colour, and
 * CalmCell then looks at their single pixels. Three rows of widened cells are kept in a ring, so
 * Process has to read the row below before it marks a row. Limits and means come from the mosaic
 * and not from the output, so calmed pixels do not influence each other.
 */
#include "engine/rawprocessing/interpolation/strong_colors.h"

#include <algorithm>
#include <array>
#include <vector>

#include "common/hot_loop.h"
#include "engine/foundation/threads/parallel_for.h"

namespace {

constexpr std::int32_t kCellRowsPerTask = 64;
// The weaker colour has at most this part of the stronger one's level.
constexpr int kStrongRatio = 4;
// The relative spread of the darkest colour must reach this many times that of the brightest
// before a cell is calmed.
constexpr float kNoiseToDetail = 1.5f;
// Below it there is only noise.
constexpr std::uint16_t kLowestStrongLevel = 1000;

// The lowest and the highest balanced samples of each colour, for a row of cells of 2 x 2 sites.
struct CellRow {
    explicit CellRow(std::size_t cells) {
        std::ranges::fill(lowest, std::vector<std::uint16_t>(cells));
        std::ranges::fill(highest, std::vector<std::uint16_t>(cells));
    }
    // In m_single an entry stands for one cell; in m_rows it already covers the cell's neighbours
    // in the row too.
    std::array<std::vector<std::uint16_t>, 3> lowest;
    std::array<std::vector<std::uint16_t>, 3> highest;
};

using Levels = std::uint16_t* __restrict;
using ConstLevels = const std::uint16_t* __restrict;

HOT_LOOP void MeasureCells(ConstLevels upper, ConstLevels lower, const float* gains, std::size_t cells,
                           Levels red, Levels lowGreen, Levels highGreen, Levels blue) {
    const auto balance = [](std::uint16_t sample, float gain) {
        const float level = sample * gain;
        // The cap has to come before the conversion: a level of 70000 would otherwise wrap round
        // to 4464 in 16 bits and make a bright sample dark.
        return static_cast<std::uint16_t>(static_cast<std::int32_t>(level < 65535 ? level : 65535));
    };
    const float redGain = gains[0], greenGain = gains[1], blueGain = gains[2];
    for (std::size_t i = 0; i < cells; ++i) {
        // The upper row holds red and green, the lower one green and blue. Only green has two
        // samples in a cell and so needs a lowest and a highest level.
        const std::uint16_t first = balance(upper[2 * i + 1], greenGain);
        const std::uint16_t second = balance(lower[2 * i], greenGain);
        red[i] = balance(upper[2 * i], redGain);
        lowGreen[i] = first < second ? first : second;
        highGreen[i] = first < second ? second : first;
        blue[i] = balance(lower[2 * i + 1], blueGain);
    }
}

[[gnu::always_inline]] inline std::uint16_t Lowest(std::uint16_t a, std::uint16_t b, std::uint16_t c) {
    const std::uint16_t pair = a < b ? a : b;
    return pair < c ? pair : c;
}
[[gnu::always_inline]] inline std::uint16_t Highest(std::uint16_t a, std::uint16_t b, std::uint16_t c) {
    const std::uint16_t pair = a > b ? a : b;
    return pair > c ? pair : c;
}

// Over each cell and its two neighbours of the row.
HOT_LOOP void WidenLowest(ConstLevels cells, std::size_t count, Levels wide) {
    for (std::size_t i = 1; i + 1 < count; ++i)
        wide[i] = Lowest(cells[i - 1], cells[i], cells[i + 1]);
    // The end cells have one neighbour only. This needs at least two cells, which CalmStrongColors
    // ensures by its smallest width of 4.
    wide[0] = std::min(cells[0], cells[1]);
    wide[count - 1] = std::min(cells[count - 2], cells[count - 1]);
}
HOT_LOOP void WidenHighest(ConstLevels cells, std::size_t count, Levels wide) {
    for (std::size_t i = 1; i + 1 < count; ++i)
        wide[i] = Highest(cells[i - 1], cells[i], cells[i + 1]);
    wide[0] = std::max(cells[0], cells[1]);
    wide[count - 1] = std::max(cells[count - 2], cells[count - 1]);
}

// The levels of one colour in three rows.
struct ThreeRows {
    ConstLevels above, middle, below;
};

// Whether the lowest level of any colour is far above the highest of another one.
HOT_LOOP void MarkStrong(const ThreeRows (&lowest)[3], const ThreeRows (&highest)[3], std::size_t count,
                         std::uint16_t* __restrict marks) {
    const auto [lowRed, lowGreen, lowBlue] = lowest;
    const auto [highRed, highGreen, highBlue] = highest;
    for (std::size_t i = 0; i < count; ++i) {
        // Each colour's minimum is taken first, so a colour counts as bright only if it is bright
        // in all 3 x 3 cells; one dark sample, as beside an edge, pulls its result down.
        const std::uint16_t bright = Highest(Lowest(lowRed.above[i], lowRed.middle[i], lowRed.below[i]),
                                             Lowest(lowGreen.above[i], lowGreen.middle[i], lowGreen.below[i]),
                                             Lowest(lowBlue.above[i], lowBlue.middle[i], lowBlue.below[i]));
        const std::uint16_t dark =
            Lowest(Highest(highRed.above[i], highRed.middle[i], highRed.below[i]),
                   Highest(highGreen.above[i], highGreen.middle[i], highGreen.below[i]),
                   Highest(highBlue.above[i], highBlue.middle[i], highBlue.below[i]));
        // With a bright level of 8000, a dark one of 1999 is marked and 2000 is not. The &
        // evaluates both comparisons, so they need no branch.
        marks[i] = (bright / kStrongRatio > dark) & (bright > kLowestStrongLevel);
    }
}

class CStrongColors {
public:
    CStrongColors(const CInterpolationImage& image, const CXRect& area, const RgbImage& output,
                  const ChannelGains& gains)
        : m_image(image),
          m_area(area),
          m_output(output),
          m_gains{static_cast<float>(gains[0]), static_cast<float>(gains[1]), static_cast<float>(gains[2])},
          m_cells(area.Width() / 2),
          m_single(m_cells),
          m_marks(m_cells) {}

    void Process(std::int32_t first, std::int32_t end) {
        // Marking needs the rows on both sides, so two are read ahead and the loop adds the third.
        // With first = 0 this asks for row -1, for which Read takes row 0.
        Read(first - 1);
        Read(first);
        for (std::int32_t row = first; row < end; ++row) {
            Read(row + 1);
            Mark(row);
            for (std::size_t cell = 0; cell < m_cells; ++cell) {
                if (m_marks[cell]) CalmCell(static_cast<std::int32_t>(cell), row);
            }
        }
    }

private:
    // Adding 3 keeps the index valid for row -1. Reading row + 1 overwrites row - 2, which is no
    // longer needed.
    CellRow& Row(std::int32_t row) { return m_rows[(row + 3) % 3]; }

    // The first and the last row also serve as their own neighbours.
    void Read(std::int32_t row) {
        const std::int32_t existing = std::clamp(row, 0, m_area.Height() / 2 - 1);
        const std::uint16_t* upper = &m_image.Sample(m_area.m_left, m_area.m_top + 2 * existing);
        auto& [lowest, highest] = m_single;
        MeasureCells(upper, upper + m_image.m_nPitch, m_gains.data(), m_cells, lowest[0].data(),
                     lowest[1].data(), highest[1].data(), lowest[2].data());
        for (int c = 0; c < 3; ++c) {
            WidenLowest(lowest[c].data(), m_cells, Row(row).lowest[c].data());
            // A cell's only red or blue sample is both its lowest and its highest, so MeasureCells
            // fills a separate highest row just for green.
            WidenHighest((c == 1 ? highest : lowest)[c].data(), m_cells, Row(row).highest[c].data());
        }
    }

    void Mark(std::int32_t row) {
        const auto lowest = [&](int c) {
            return ThreeRows{Row(row - 1).lowest[c].data(), Row(row).lowest[c].data(),
                             Row(row + 1).lowest[c].data()};
        };
        const auto highest = [&](int c) {
            return ThreeRows{Row(row - 1).highest[c].data(), Row(row).highest[c].data(),
                             Row(row + 1).highest[c].data()};
        };
        MarkStrong({lowest(0), lowest(1), lowest(2)}, {highest(0), highest(1), highest(2)}, m_cells,
                   m_marks.data());
    }

    struct Range {
        // Relative to the highest level, so that dark and bright colours can be compared. The
        // divisor of at least 1 gives 0 for a colour that is black throughout.
        float GetSpread() const { return (highest - lowest) / std::max(highest, 1.0f); }
        float lowest;
        float highest;
    };
    Range GetRange(std::int32_t cell, std::int32_t row, int c) {
        return {static_cast<float>(Lowest(Row(row - 1).lowest[c][cell], Row(row).lowest[c][cell],
                                          Row(row + 1).lowest[c][cell])),
                static_cast<float>(Highest(Row(row - 1).highest[c][cell], Row(row).highest[c][cell],
                                           Row(row + 1).highest[c][cell]))};
    }

    // Detail changes all colours alike, and noise the darkest one most. Where that one is black, its noise is
    // cut off.
    void CalmCell(std::int32_t cell, std::int32_t row) {
        const Range ranges[] = {GetRange(cell, row, 0), GetRange(cell, row, 1), GetRange(cell, row, 2)};
        const auto [darkest, brightest] = std::ranges::minmax_element(ranges, {}, &Range::highest);
        // A dark colour from 100 to 200 spreads by 0.5. Beside a bright one from 6000 to 8000 the
        // limit is 1.5 * 0.25 = 0.375, and the cell is calmed; beside one from 4000 to 8000 it is
        // 0.75, and the cell stays as it is.
        if (darkest->highest > 0 && darkest->GetSpread() < kNoiseToDetail * brightest->GetSpread()) return;
        for (int c = 0; c < 3; ++c) {
            for (std::int32_t y = 2 * row; y < 2 * row + 2; ++y) {
                for (std::int32_t x = 2 * cell; x < 2 * cell + 2; ++x) {
                    std::uint16_t& level = m_output.Pixel(x, y)[c];
                    if (level < ranges[c].lowest || level > ranges[c].highest)
                        level = GetMeanOfNearest(x, y, c);
                }
            }
        }
    }

    std::uint16_t GetMeanOfNearest(std::int32_t x, std::int32_t y, int channel) const {
        std::int32_t sum = 0;
        std::int32_t count = 0;
        for (std::int32_t dy = -1; dy <= 1; ++dy) {
            for (std::int32_t dx = -1; dx <= 1; ++dx) {
                // Any 3 x 3 sites of the Bayer pattern hold all three colours, so count cannot
                // stay 0. At a red site, red comes from one sample, green and blue from four each.
                if (ChannelAt(y + dy, x + dx) != channel) continue;
                sum += m_image.MirroredSample(m_area.m_left + x + dx, m_area.m_top + y + dy);
                ++count;
            }
        }
        // The mosaic's samples are not balanced yet, but the output's levels are.
        return ClampToSample(sum * m_gains[channel] / static_cast<float>(count));
    }

    const CInterpolationImage& m_image;
    const CXRect m_area;
    const RgbImage m_output;
    const std::array<float, 3> m_gains;
    // Must be declared before the rows below, which take their size from it.
    const std::size_t m_cells;
    CellRow m_single;
    CellRow m_rows[3] = {CellRow(m_cells), CellRow(m_cells), CellRow(m_cells)};
    std::vector<std::uint16_t> m_marks;
};

}  // namespace

void CalmStrongColors(const CInterpolationImage& image, const CXRect& area, const RgbImage& output,
                      const ChannelGains& gains) {
    if (area.Width() < 4 || area.Height() < 4) return;
    ParallelFor(0, area.Height() / 2, kCellRowsPerTask, [&](std::int32_t first, std::int32_t end) {
        // Each task has its own ring of rows. It writes only its own cell rows and reads one more
        // on either side from the mosaic, so tasks do not meet in the output.
        CStrongColors(image, area, output, gains).Process(first, end);
    });
}
