// The tests for the sixteen-megapixel sensor of the old backs.
#include <cstdlib>
#include <numeric>

#include "engine/pipeline/statistics/median.h"
#include "engine/rawprocessing/raw_frame.h"
#include "engine/spare/service/defects/column_sums.h"
#include "engine/spare/service/defects/defect_analysis.h"
#include "engine/spare/service/defects/defect_counters.h"
#include "engine/spare/service/measuring/column_pattern.h"
#include "engine/spare/service/measuring/region_statistics.h"

namespace {

using namespace Variant3Counter;

// Adds up in 64 bits over a half-open range and truncates the quotient. A divisor of 1 gives the
// plain sum.
int Sum(const ColumnValues& values, int first, int end, std::int64_t divisor) {
    return static_cast<int>(std::accumulate(values.begin() + first, values.begin() + end, std::int64_t{0}) /
                            divisor);
}

// The mean of the running medians of three over `count` columns of one parity. Outside the region, the column
// itself stands in.
int NeighbourLevel(const ColumnValues& means, const SensorRect& region, int x, int count) {
    // For a count of 4 the columns are x - 4, x - 2, x and x + 2, which give two medians. The
    // count must be even to stay on the parity of x, and above 2 for the division below.
    const auto at = [&](int index) {
        const int column = x - count + 2 * index;
        return means[column >= region.left && column < region.right ? column : x];
    };
    std::int64_t sum = 0;
    for (int i = 0; i + 2 < count; ++i)
        sum += MedianOf3(at(i), at(i + 1), at(i + 2));
    return static_cast<int>(sum / (count - 2));
}

// Runs the column and pixel tests on one frame and adds up what they mark. The plane is a view, so
// removing a column pattern in one test changes the samples that later tests read. A cancelled
// test returns early, and what it has marked until then stays marked.
class CVariant3Tests {
public:
    explicit CVariant3Tests(DefectAnalysis& analysis)
        : m_analysis(analysis), m_image(analysis.image), m_active(analysis.layout.active) {}

    int GetMarked() const { return m_marked; }

    void FindBrightColumns() {
        const SensorRect region = WithoutPattern(m_image, Area(SensorArea::kNear));
        const int limit = m_analysis.ToCounts(0.0012);
        const ColumnValues values = AverageColumnMedians(m_image, region);
        // Stays 8 columns inside the region so that the window of 17 columns always fits.
        for (int x = region.left + 8; x < region.right - 8; ++x) {
            if (x % 1000 == 0 && !m_analysis.step.Report()) return;
            const int own = static_cast<int>(values[x]);
            // The column's own value is taken out of the 17, leaving the mean of 8 neighbours on
            // each side. A bright column thus can't raise the level it is compared with.
            const int level = (Sum(values, x - 8, x + 9, 1) - own) / 16;
            // The difference is taken without its sign, so columns that are too dark are reported
            // as well.
            if (std::abs(own - level) <= limit) continue;
            ReportColumn(StringPrintf("Bright Col1(%d) (w=%d a=%d d=%d)", x, own, level, limit), x,
                         ColumnDefect::kBrightInDark, kBrightColumns1);
        }
    }

    // Columns that turn bright somewhere down the sensor.
    void FindExtraColumns() {
        const SensorRect region = WithoutPattern(m_image, m_active);
        // The search starts in the lowest 100 rows, or in the whole region if it is shorter.
        const int lowest = std::max(region.bottom - kWindowRows, region.top);
        // MeasureExcess reads from x - 2 to x + 2, so the upper bound also keeps clear of the
        // image's right edge.
        for (int x = region.left + 3; x < std::min(region.right - 1, m_image.width - 2); ++x) {
            const Excess atBottom = MeasureExcess(x, lowest);
            // An excess of 1.8% is enough for a column standing alone. If it or a column within 2
            // of it already has a state, 2.7% is needed.
            if (!atBottom.IsOver(1.018) || (HasBadNeighbour(x) && atBottom.own < 1.027 * atBottom.level))
                continue;
            int start = lowest;
            Excess last = atBottom;
            // Climbs in steps of 100 rows until a window is no longer too bright or the top is
            // reached. `start` ends on the last window measured, so the marked part includes the
            // window in which the excess fades.
            while (region.Height() >= 2 * kWindowRows && last.IsOver(1.018) && start > region.top) {
                start = std::max(start - kWindowRows, region.top);
                last = MeasureExcess(x, start);
            }
            // With the region ending at row 4000, the windows start at 3900, 3800, 3700 and so on.
            // If the one at 3800 is already normal, the column is dropped; if that one is bright
            // and 3700 is normal, the column is reported from row 3700. A region under 200 rows is
            // never climbed, so its only window must exceed 2.7%.
            if (start >= region.bottom - 2 * kWindowRows && !last.IsOver(1.027)) continue;
            ReportColumn(
                StringPrintf("Bad Extra Col(%d, %d) (s=%d a =%d)", x, start, atBottom.own, atBottom.level), x,
                ColumnDefect::kExtra, kExtraColumns, start);
        }
    }

    void FindPointsInDark() {
        const int level = RegionMean(m_image, m_active, m_analysis.defects);
        const int faint = m_analysis.ToCounts(0.006);
        const int strong = m_analysis.ToCounts(0.02);
        for (int y = m_active.top; y < m_active.bottom; ++y) {
            if (y % 1000 == 0 && !m_analysis.step.Report(y, m_active.bottom)) return;
            for (int x = m_active.left; x < m_active.right; ++x) {
                const int value = m_image.At(x, y);
                // A value below 5 counts as strong however low the mean is, as the difference
                // alone might not show it in a dark frame.
                const bool isStrong = value < 5 || std::abs(value - level) > strong;
                if (isStrong || std::abs(value - level) > faint)
                    MarkPixel(x, y, isStrong ? kStrongPoints : kFaintPoints);
            }
        }
    }

    // False on cancel.
    bool FindDeadColumns() {
        // Gathers only the pixels that deviate, so the sums compare those pixels with the levels
        // of their own rows.
        struct Column {
            int hits = 0;
            int firstRow = 99999;
            double sum = 0;
            double sumOfLevels = 0;
        };
        std::vector<Column> columns(m_image.width);
        // The low bit of the phase picks the column parity and the other the row parity, so a
        // pixel is compared only with pixels of its own phase.
        for (int phase = 0; phase < 4; ++phase) {
            if (!m_analysis.step.Report()) return false;
            const int first = FirstOfParity(m_active.left, phase & 1);
            for (int y = FirstOfParity(m_active.top, phase / 2); y < m_active.bottom; y += 2) {
                const std::uint16_t* row = m_image.Row(y);
                int level = 0;
                for (int x = first; x < m_active.right; x += 2)
                    level += row[x];
                // The number of columns visited: from 1 to a right edge of 10 these are 1, 3, 5, 7
                // and 9, and (10 - 1 + 1) / 2 = 5.
                level /= (m_active.right - first + 1) / 2;
                for (int x = first; x < m_active.right; x += 2) {
                    // With a level of 1000, values from 500 to 1500 pass.
                    if (std::abs(row[x] - level) <= level / 2) continue;
                    Column& column = columns[x];
                    // The smallest row has to be kept, because a column's rows of one parity are
                    // all visited before those of the other. The count stops at 255 while the sums
                    // go on.
                    column = {std::min(column.hits + 1, 255), std::min(column.firstRow, y),
                              column.sum + row[x], column.sumOfLevels + level};
                }
            }
        }
        for (int x = m_active.left; x < m_active.right; ++x) {
            const Column& column = columns[x];
            // Up to four deviating pixels don't make a dead column; they are left to the pixel
            // tests.
            if (column.hits < 5) continue;
            ReportColumn(
                StringPrintf("Dead Col(%d) (n=%d)\n - Starting in row %d level = %.0f%%", x, column.hits,
                             column.firstRow, 100 * column.sum / std::max(column.sumOfLevels, 1.0)),
                x, ColumnDefect::kDead, kDeadColumns);
        }
        return true;
    }

    void FindHiliteColumns(SensorArea area) {
        const bool isNear = area == SensorArea::kNear;
        // Uses two medians over four columns. The limits are whole-number per mille: a level of
        // 1000 lets 986 to 1014 pass.
        CompareColumnsByPhase(Area(area), 4, [&](int x, int phase, int own, int level) {
            if (own >= 986 * level / 1000 && own <= 1014 * level / 1000) return;
            ReportColumn(
                StringPrintf("Hilite Col(%d) (v=%d a=%d %sHCCD rggb=%d d=%.2f%% - max deviation 1.4%%)", x,
                             own, level, isNear ? "Near" : "Away", phase,
                             100.0 * (own - level) / std::max(level, 1)),
                x, ColumnDefect::kHilite, isNear ? kNearColumns : kAwayColumns);
        });
    }

    void FindLoliteColumns() {
        // At low light the limit is a fixed difference and not a share of the level, and the level
        // rests on six medians over eight columns instead of two.
        const int limit = m_analysis.ToCounts(0.0015);
        CompareColumnsByPhase(Area(SensorArea::kAway), 8, [&](int x, int, int own, int level) {
            if (std::abs(own - level) <= limit) return;
            ReportColumn(StringPrintf("Lolite Col(%d) (v=%d a=%d d=%d)", x, own, level, limit), x,
                         ColumnDefect::kLolite, kLoliteColumns);
        });
    }

    // Tiles of 16 x 16 pixels against a block of 128 x 128.
    void FindPointsInLight() {
        constexpr int tile = 16;
        constexpr int block = 128;
        for (int top = m_active.top; top < m_active.bottom; top += tile) {
            // Reports once in 25 rows of tiles, which is 400 rows of pixels.
            if ((top - m_active.top) % (25 * tile) == 0 && !m_analysis.step.Report(top, m_active.bottom))
                return;
            const int blockTop = StartOfWindow(top, block, m_active.top, m_active.bottom);
            for (int left = m_active.left; left < m_active.right; left += tile) {
                const int blockLeft = StartOfWindow(left + block / 2, block, m_active.left, m_active.right);
                // The block is clipped to the active area, as is the tile, so an area smaller than
                // a block still works. The means of phases 1 and 2 are merged, leaving one level
                // per channel for TestTile.
                const PhaseMeans means = RegionPhases(
                    m_image,
                    SensorRect{blockLeft, blockTop, blockLeft + block, blockTop + block}.Within(m_active));
                TestTile(SensorRect{left, top, left + tile, top + tile}.Within(m_active),
                         {means[0], (means[1] + means[2]) / 2, means[3]});
            }
        }
    }

    // The image holds this area alone.
    void TestTransferReadout() {
        const SensorRect area = Area(SensorArea::kTransferTest);
        // The samples are packed to the area's own width, so they need a plane of that size. Its
        // columns count from 0, which is why area.left is added back in the reports.
        const SensorPlane readout{m_image.samples, area.Width(), area.Height()};
        // The pattern is removed while the arguments are evaluated, so the sums already lack it.
        // Both comparisons below share these sums.
        const ColumnValues sums = SumColumns(readout, WithoutPattern(readout, readout.Bounds()));
        CompareColumnsWithBox(
            sums, readout.Bounds(), 16, readout.height, 0.001, [&](int x, int own, int level, int limit) {
                ReportColumn(
                    StringPrintf("Bright Col2(%d) (v=%d a=%d d=%d)", x + area.left, own, level, limit),
                    x + area.left, ColumnDefect::kBrightInTransfer, kBrightColumns2);
            });
        // The same sums again, with a box twice as wide and a limit a hundred times higher, to
        // single out the extreme columns. Such a column can be reported by both tests.
        CompareColumnsWithBox(
            sums, readout.Bounds(), 32, readout.height, 0.1, [&](int x, int own, int level, int limit) {
                ReportColumn(
                    StringPrintf("Bright Col3a(%d) (v=%d a=%d d=%d)", x + area.left, own, level, limit),
                    x + area.left, ColumnDefect::kSaturatedA, kBrightColumns3);
            });
    }

    void TestClockReadout() {
        FindBadRows(Area(SensorArea::kClockTest));
        const SensorRect area = Area(SensorArea::kTransferTest);
        // Here the sums are indexed by columns of the whole readout, so x is reported without an
        // offset.
        CompareColumnsWithBox(
            SumColumns(m_image, area), area, 32, 32, 0.1, [&](int x, int own, int level, int limit) {
                ReportColumn(StringPrintf("Bright Col3b(%d) (v=%d, a=%d, d=%d)", x, own, level, limit), x,
                             ColumnDefect::kSaturatedB, kBrightColumns3);
            });
    }

private:
    static constexpr int kWindowRows = 100;
    struct Excess {
        int own = 0;
        int level = 0;
        // Multiplies instead of dividing, so a level of 0 needs no special case.
        bool IsOver(double factor) const { return own > factor * level; }
    };

    SensorRect Area(SensorArea area) const { return m_analysis.layout.GetSensorAreaRect(area); }

    // Returns the region unchanged so that the call can stand where the region is needed. The
    // correction works on the shared samples and not on a copy.
    SensorRect WithoutPattern(const SensorPlane& image, const SensorRect& region) const {
        if (m_analysis.hasColumnPattern) RemovePeriodicColumnOffsets(image, region);
        return region;
    }

    // A column that already has a count of 100 or more is logged but neither marked nor counted.
    // The counter goes up with each accepted report, even when the marking adds nothing to the
    // total.
    void ReportColumn(const std::string& message, int x, ColumnDefect kind, int counter, int fromRow = 0) {
        m_analysis.LogDefect(message);
        if (m_analysis.defects.GetColumnCount(x) >= 100) return;
        m_marked += m_analysis.defects.MarkBadColumn(fromRow, x, kind);
        ++m_analysis.Counter(counter);
    }

    // Both totals grow by what MarkDefect returns, so a pixel that it doesn't take as new is not
    // counted again under another counter.
    void MarkPixel(int x, int y, int counter) {
        const int isNew = m_analysis.defects.MarkDefect(x, y);
        m_marked += isNew;
        m_analysis.Counter(counter) += isNew;
    }

    // Includes x itself, so a column with a state from an earlier test also counts.
    bool HasBadNeighbour(int x) const {
        for (int column = x - 2; column <= x + 2; ++column) {
            if (m_analysis.defects.HasColumnState(column)) return true;
        }
        return false;
    }

    // The sums of a column and of its median-filtered surroundings in a window of rows.
    Excess MeasureExcess(int x, int top) const {
        Excess excess;
        for (int y = top; y < std::min(top + kWindowRows, m_active.bottom); ++y) {
            const std::uint16_t* pixel = &m_image.At(x, y);
            excess.own += *pixel;
            for (int i = -1; i <= 1; ++i)
                excess.level += MedianOf3(pixel[i - 1], pixel[i], pixel[i + 1]);
        }
        excess.level /= 3;
        return excess;
    }

    template <class Compare>
    void CompareColumnsByPhase(const SensorRect& region, int neighbours, const Compare& compare) {
        ColumnValues means;
        for (int phase = 0; phase < 4 && m_analysis.step.Report(); ++phase) {
            // One pass over the rows of a parity yields the means for both column parities, so
            // phases 1 and 3 reuse those of phases 0 and 2.
            if (phase % 2 == 0) means = AverageColumns(m_image, region, phase / 2, false);
            for (int x = FirstOfParity(region.left, phase & 1); x < region.right; x += 2) {
                compare(x, phase, static_cast<int>(means[x]), NeighbourLevel(means, region, x, neighbours));
            }
        }
    }

    template <class Report>
    void CompareColumnsWithBox(const ColumnValues& sums, const SensorRect& region, int box, int rows,
                               double volts, const Report& report) {
        // A box wider than the region would run past the sums, so it shrinks to the region.
        box = std::min(box, region.Width());
        const int limit = m_analysis.ToCounts(volts);
        for (int x = region.left; x < region.right; ++x) {
            const int first = StartOfWindow(x, box, region.left, region.right);
            // The sums are totals over `rows` rows, so 16 columns of 32 rows are divided by 512.
            // The column is part of its own box: one that is 160 counts brighter lifts a box of 16
            // by 10, and the difference found is 150.
            const int level = Sum(sums, first, first + box, rows * box);
            const int own = Sum(sums, x, x + 1, rows);
            if (std::abs(own - level) > limit) report(x, own, level, limit);
        }
    }

    void FindBadRows(const SensorRect& region) {
        // Sized by the image and not by the region, so that the rows keep their numbers as
        // indexes.
        ColumnValues sums(m_image.height);
        for (int y = region.top; y < region.bottom; ++y)
            sums[y] = std::accumulate(&m_image.At(region.left, y), m_image.Row(y) + region.right, 0);
        const int box = std::min(128, region.Height());
        const int limit = m_analysis.ToCounts(0.0015);
        for (int y = region.top; y < region.bottom; ++y) {
            // The same comparison as for columns, turned by 90 degrees: a row's mean against the
            // mean of up to 128 rows around it, with the row itself included.
            const int first = StartOfWindow(y, box, region.top, region.bottom);
            const int level = Sum(sums, first, first + box, box * region.Width());
            const int own = Sum(sums, y, y + 1, region.Width());
            if (std::abs(own - level) <= limit) continue;
            m_analysis.LogDefect(StringPrintf("Bad Row(%d) (%d w=%d d=%d)", y, own, level, limit));
            m_marked += m_analysis.defects.MarkBadRow(y);
            ++m_analysis.defects.GetSummary().m_nBadRowCount;
        }
    }

    void TestTile(const SensorRect& tile, const std::array<int, 3>& levels) {
        for (int y = tile.top; y < tile.bottom; ++y) {
            for (int x = tile.left; x < tile.right; ++x) {
                // Whole-number limits: with a level of 1000, values from 890 to 1070 pass.
                const int level = levels[ChannelAt(y, x)];
                if (m_image.At(x, y) > 107 * level / 100) MarkPixel(x, y, kBrightPoints);
                if (m_image.At(x, y) < 89 * level / 100) MarkPixel(x, y, kDarkPoints);
            }
        }
    }

    DefectAnalysis& m_analysis;
    SensorPlane m_image;
    SensorRect m_active;
    int m_marked = 0;
};

}  // namespace

// The pixel pass has tests for dark and white frames only; all other tests belong to the column
// pass. Kinds without a test return 0.
int DetectDefectsVariant3(DefectAnalysis& analysis, AnalysisKind kind, AnalysisPass pass) {
    CVariant3Tests tests(analysis);
    if (pass == AnalysisPass::kPixels) {
        if (kind == AnalysisKind::kDark) tests.FindPointsInDark();
        if (kind == AnalysisKind::kWhite) tests.FindPointsInLight();
    } else if (kind == AnalysisKind::kDark) {
        // Must come before the search for extra columns, which is stricter next to columns that
        // already have a state.
        tests.FindBrightColumns();
        tests.FindExtraColumns();
    } else if (kind == AnalysisKind::kWhite && tests.FindDeadColumns()) {
        tests.FindHiliteColumns(SensorArea::kNear);
        tests.FindHiliteColumns(SensorArea::kAway);
    } else if (kind == AnalysisKind::kLowLight) {
        tests.FindLoliteColumns();
    } else if (kind == AnalysisKind::kTransferTest) {
        tests.TestTransferReadout();
    } else if (kind == AnalysisKind::kClockTest) {
        tests.TestClockReadout();
    }
    return tests.GetMarked();
}

// Counts pixels that exceed the mean of their surroundings by more than the limit, and marks
// nothing. Works on copies, so the frame stays as it is.
int CountDarkBrightPoints(const DefectAnalysis& analysis) {
    constexpr int window = 111;
    const SensorPlane& image = analysis.image;
    const SensorRect& area = analysis.layout.active;
    // One plane has the values outside the clusters, the other counts them.
    std::vector<std::uint16_t> values(image.All().begin(), image.All().end());
    std::vector<std::uint16_t> weights(values.size(), 1);
    const SensorPlane valuePlane{values.data(), image.width, image.height};
    const SensorPlane weightPlane{weights.data(), image.width, image.height};
    // Tests the area first, so neighbours beyond its edge are never looked up.
    const auto isMarked = [&](int x, int y) {
        return area.Contains(x, y) && analysis.defects.IsDefect(x, y);
    };
    // Only defects that touch another one above, below or beside them are taken out. A single
    // defect stays in and can be counted as a point.
    analysis.defects.GetMap().ForEach([&](int x, int y) {
        if (isMarked(x - 1, y) || isMarked(x + 1, y) || isMarked(x, y - 1) || isMarked(x, y + 1))
            valuePlane.At(x, y) = weightPlane.At(x, y) = 0;
    });

    CSlidingBox sums(valuePlane, area, window);
    CSlidingBox counts(weightPlane, area, window);
    const int limit = analysis.ToCounts(0.007);
    int points = 0;
    // Both boxes move down together, so the sum and the count cover the same window.
    for (int y = area.top; y < area.bottom; ++y) {
        sums.MoveToRow(y);
        counts.MoveToRow(y);
        for (int x = area.left; x < area.right; ++x)
            points += (valuePlane.At(x, y) - limit) * counts.SumAround(x) > sums.SumAround(x);
    }
    return points;
}
