// The tests for the sensors of the bank backs and of the edition back.
#include <numeric>

#include "engine/spare/service/defects/column_sums.h"
#include "engine/spare/service/defects/defect_analysis.h"
#include "engine/spare/service/defects/defect_counters.h"
#include "engine/spare/service/measuring/region_statistics.h"

namespace {

using namespace Variant4Counter;

// The mean of the running medians of 7 over the columns of x's parity in a window. They are taken in the
// order of their places in a ring as long as the window.
int NeighbourLevel(const ColumnValues& means, const SensorRect& region, int x, int window) {
    // The window must be even and from 14 to 20: 12 would leave no median to divide by, and more
    // than 20 would overrun the ring's ten places.
    const int first = StartOfWindow(x, window, region.left, region.right);
    std::array<int, 10> ring{};
    // Consecutive columns have distinct remainders, so each place is written once. With window 16,
    // first 21 and an odd x, columns 21 to 31 go to places 2 to 7, and 33 and 35 to places 0 and
    // 1.
    for (int column = FirstOfParity(first, x & 1); column < first + window; column += 2) {
        // Where a window runs past the region's right edge, x's own mean stands in, which draws
        // the level towards x.
        ring[column % window / 2] = static_cast<int>(means[column < region.right ? column : x]);
    }
    // A window of 16 gives 8 places and 2 medians, one of 20 gives 10 places and 4 medians. Up to
    // three outlying columns among seven can't become the median's extreme.
    const int medians = window / 2 - 6;
    int sum = 0;
    for (int i = 0; i < medians; ++i)
        sum += MedianOf7<int>(
            {ring[i], ring[i + 1], ring[i + 2], ring[i + 3], ring[i + 4], ring[i + 5], ring[i + 6]});
    return sum / medians;
}

// Runs the tests of one shot. Columns are entered in the defect map first, and the pixel tests
// then skip them; flagged pixels also go into a bitmap, from which clusters are collected, counted
// and filled in the image some rows behind the scan.
class CVariant4Tests {
public:
    explicit CVariant4Tests(DefectAnalysis& analysis)
        : m_analysis(analysis),
          m_defects(analysis.defects),
          m_image(analysis.image),
          m_active(analysis.layout.active),
          m_darkColumns(Area(SensorArea::kDarkColumns)),
          m_flagged(m_image.width, m_image.height),
          m_isEdition(analysis.variant == 7) {}

    int GetMarked() const { return m_marked; }

    // Columns go first because FlagPixel passes over marked ones; otherwise a bright column would
    // be counted again pixel by pixel. A cancel in the column test skips the pixel test too.
    void TestDarkShot() {
        if (FindColumnsInDark())
            FindPixelsInDark(m_analysis.ToCounts(m_isEdition ? 0.007 : 0.0055), kDarkFieldPixels);
    }

    // The limit is in counts above the mean of the box, which includes the pixel itself. The scan
    // stays ahead of ExamineClusters by kClusterReach rows, so filling never changes a pixel that
    // is still to be tested in a row above.
    void FindPixelsInDark(int limit, int counter) {
        CSlidingBox box(m_image, m_active, GetWindowSize());
        for (int y = m_active.top; y < m_active.bottom; ++y) {
            if (y % 1000 == 0 && !m_analysis.step.Report()) return;
            box.MoveToRow(y);
            for (int x = m_active.left; x < m_active.right; ++x) {
                if (m_image.At(x, y) > box.MeanAround(x) + limit) FlagPixel(x, y, counter);
            }
            ExamineClusters(y - kClusterReach, box, kDarkFieldClusters);
        }
    }

    // The order matters: FindColumnsInLight looks up dead columns, the second region skips what
    // the first one marked, and the pixel test comes last because it skips marked columns and
    // fills clusters in the image that the column tests average.
    void TestWhiteShot() {
        FindDeadColumns();
        FindColumnsInLight(Area(SensorArea::kNear), "NearHCC");
        FindColumnsInLight(Area(SensorArea::kAway), "AwayHCCD");
        FindPixelsInLight();
    }

    // In bands of rows, which finds columns that are off for a short stretch only.
    void FindColumnsInBands(const char* light, double volts, bool isLowLight = false) {
        // Each row parity has 25 rows in a band, of which 23 remain after trimming. A shorter rest
        // at the bottom is not tested: of 120 rows, the last 20 are left out.
        constexpr int bandRows = 50;
        const SensorRect region = isLowLight ? Area(SensorArea::kAway) : m_active;
        const int limit = m_analysis.ToCounts(volts);
        // No black level is taken off here, since it would cancel out in the difference. That
        // differs from FindColumnsInLight, which compares ratios.
        const auto compare = [&](int x, int, int own, int level) {
            if (std::abs(own - level) <= limit) return;
            m_analysis.LogDefect(StringPrintf("%s Col in %s(%d) (v=%d a=%d d=%d)",
                                              own > level ? "Bright" : "Dark", light, x, own, level, limit));
            MarkColumn(x, ColumnDefect::kOther,
                       !isLowLight   ? kOtherColumns
                       : own > level ? kLoliteBrightColumns
                                     : kLoliteDarkColumns);
        };
        // A column that is marked in one band or phase is skipped in the later ones, so it is
        // logged and counted once.
        for (int phase = 0; phase < 4; ++phase) {
            for (int top = region.top; top + bandRows <= region.bottom; top += bandRows)
                CompareColumns(region.Rows(top, top + bandRows), phase, 16, compare);
        }
    }

private:
    // A cluster is examined when all rows that it can reach are tested.
    static constexpr int kClusterReach = 10;
    // From this size on a cluster no longer raises the cluster counter: nine pixels do, ten make a
    // bad spot or, as a streak in the dark, a bad column.
    static constexpr std::size_t kSpotSize = 10;

    SensorRect Area(SensorArea area) const { return m_analysis.layout.GetSensorAreaRect(area); }
    int GetWindowSize() const { return m_isEdition ? 300 : 111; }

    // False for a column that was marked already or that the operator has listed.
    bool MarkColumn(int x, ColumnDefect kind, int counter) {
        // The total grows by what MarkBadColumn returns but the counter by one column: a result of
        // 4000 adds 4000 to m_marked and 1 to the counter.
        const int marked = m_defects.MarkBadColumn(0, x, kind);
        m_marked += marked;
        m_analysis.Counter(counter) += marked > 0;
        return marked > 0;
    }

    // Enters the pixel in the lasting defect map and in the working bitmap for clusters. Nothing
    // here detects a pixel that comes twice, so a scan must visit each pixel once.
    void FlagPixel(int x, int y, int counter) {
        if (m_defects.HasColumnState(x)) return;
        ++m_analysis.Counter(counter);
        ++m_marked;
        m_defects.MarkDefect(x, y);
        m_flagged.Set(x, y);
    }

    // False on cancel.
    bool FindColumnsInDark() {
        const SensorRect region = Area(SensorArea::kNear);
        // All columns of the image are averaged, not just the region's, because the window of 20
        // below may reach beyond the region's sides.
        const ColumnValues values = AverageColumnMedians(m_image, region.Columns(0, m_image.width));
        const int limit = m_analysis.ToCounts(m_isEdition ? 0.0015 : 0.001);
        // Far enough to the left that the first bright column never counts as close to another.
        int lastBright = -m_image.width;
        for (int x = std::max(region.left, 10); x < region.right; ++x) {
            if (x % 1000 == 0 && !m_analysis.step.Report()) return false;
            const auto first = values.begin() + StartOfWindow(x, 20, 0, m_image.width);
            // The column's own value is part of the level and lessens its excess. With 19 columns
            // at 100 and this one at 140, the level is 2040 / 20 = 102, so 38 is compared with the
            // limit.
            const int level = std::accumulate(first, first + 20, std::int64_t{0}) / 20;
            if (values[x] <= level + limit || m_defects.HasColumnState(x)) continue;
            m_analysis.LogDefect(StringPrintf("Bright Col in dark(%d) (w=%d a=%d d=%d)", x,
                                              static_cast<int>(values[x]), level, limit));
            if (!MarkColumn(x, ColumnDefect::kBrightInDark, kDarkFieldColumns)) continue;
            // Only newly marked columns take part. Columns 100 and 104 set the flag, 100 and 105
            // don't.
            if (x - lastBright <= 4) m_defects.GetSummary().m_bTooLittleSeparation = true;
            lastBright = x;
        }
        return true;
    }

    void FindDeadColumns() {
        CSlidingBox box(m_image, m_active, 256);
        std::vector<int> hits(m_image.width);
        for (int y = m_active.top; y < m_active.bottom; ++y) {
            box.MoveToRow(y);
            // Taken from the same rows as the box's mean, so that both sides of the comparison are
            // light above the same black. The box sums whole rows, so these columns may lie
            // outside the active area.
            const int black = box.MeanOfColumns(m_darkColumns.left, m_darkColumns.right);
            for (int x = m_active.left; x < m_active.right; ++x)
                hits[x] += m_image.At(x, y) - black < (box.MeanAround(x) - black) / 2;
        }
        for (int x = m_active.left; x < m_active.right; ++x) {
            // Ten weak rows anywhere in the column are enough; they need not be adjacent. The cap
            // of 255 concerns only the logged number.
            if (hits[x] <= 9 || m_defects.HasColumnState(x)) continue;
            m_analysis.LogDefect(StringPrintf("Dead Col(%d) (n=%d)", x, std::min(hits[x], 255)));
            MarkColumn(x, ColumnDefect::kDead, kDeadColumns);
        }
    }

    void FindColumnsInLight(const SensorRect& region, const char* name) {
        const int black = MeanOf(RegionPhases(m_image, m_darkColumns.Rows(region.top, region.bottom)));
        // With a level of 1000 above black, 1030 is bright, 980 is dark and 1000 passes. A column
        // at 1020 is bright as well, but is left unmarked when its left neighbour is dead, as it
        // stays under 1022.
        const auto compare = [&](int x, int phase, int own, int level) {
            own -= black;
            level -= black;
            const bool isBright = own > 1.015 * level;
            if (!isBright && own >= 0.985 * level) return;
            m_analysis.LogDefect(StringPrintf("%s Col in bright field(%d) (v=%d a=%d roi=%s clr=%d)",
                                              isBright ? "Bright" : "Dark", x, own, level, name, phase));
            if (isBright && m_defects.GetColumnState(x - 1) == ColumnDefect::kDead && own < 1.022 * level) {
                m_analysis.LogDefect("Just right of a dead column. Ignored");
            } else {
                MarkColumn(x, ColumnDefect::kOther, isBright ? kBrightColumns : kDarkColumns);
            }
        };
        for (int phase = 0; phase < 4; ++phase)
            CompareColumns(region, phase, 20, compare);
    }

    // Limits are relative to the mean of the pixel's own colour, both above black: at a level of
    // 1000, more than 1070 is bright and less than 890 is dark.
    void FindPixelsInLight() {
        CSlidingBox box(m_image, m_active, GetWindowSize());
        for (int y = m_active.top; y < m_active.bottom; ++y) {
            box.MoveToRow(y);
            const int black = box.MeanOfColumns(m_darkColumns.left, m_darkColumns.right);
            for (int x = m_active.left; x < m_active.right; ++x) {
                const double level = box.ColourMeanAround(x, y) - black;
                const int own = m_image.At(x, y) - black;
                if (own > 1.07 * level || own < 0.89 * level)
                    FlagPixel(x, y, own > level ? kBrightPixels : kDarkPixels);
            }
            ExamineClusters(y - kClusterReach, box, kBrightFieldClusters);
        }
    }

    template <class Compare>
    void CompareColumns(const SensorRect& region, int phase, int window, const Compare& compare) {
        // The phase holds the row parity in its upper bit and the column parity in its lower one:
        // phase 2 is odd rows and even columns. Thus x is compared with columns two apart, in the
        // same rows.
        const ColumnValues means = AverageColumns(m_image, region, phase / 2, true);
        for (int x = FirstOfParity(region.left, phase & 1); x < region.right; x += 2) {
            // Looked up for each column at its turn, since compare may mark columns as it goes.
            // Marked columns still serve as neighbours, where the medians subdue them.
            if (!m_defects.HasColumnState(x))
                compare(x, phase, static_cast<int>(means[x]), NeighbourLevel(means, region, x, window));
        }
    }

    void ExamineClusters(int y, CSlidingBox& box, int counter) {
        // The callers pass a row behind their scan, so the first ten calls lie above the active
        // area.
        if (y < m_active.top) return;
        m_flagged.ForEachInRow(y, [&](int x) {
            // No cluster is started this close to the sides.
            if (x < m_active.left + kClusterReach || x >= m_active.right - kClusterReach) return;
            const std::vector<SensorPoint> cluster = m_flagged.CollectCluster({x, y}, kSpotSize + 1);
            // Cleared before the size is checked, so that no pixel starts or joins a second
            // cluster. A single pixel needs no more, as FlagPixel has counted it.
            for (const SensorPoint& point : cluster)
                m_flagged.Set(point.x, point.y, false);
            if (cluster.size() < 2) return;
            CountCluster(cluster, counter);
            FillCluster(cluster, box);
        });
    }

    // Needs a cluster that isn't empty. A large streak in a single column is treated as a column
    // only in the dark tests; in a white shot it is a bad spot.
    void CountCluster(const std::vector<SensorPoint>& cluster, int counter) {
        const auto [x, y] = cluster.front();
        m_analysis.LogDefect(StringPrintf("Cluster(%d,%d) %zu", x, y, cluster.size()));
        const bool isStreak =
            std::ranges::all_of(cluster, [x = x](const SensorPoint& point) { return point.x == x; });
        if (cluster.size() < kSpotSize) {
            ++m_analysis.Counter(counter);
        } else if (!isStreak || counter != kDarkFieldClusters) {
            ++m_defects.GetSummary().m_nBadSpotCount;
        } else if (!m_defects.IsBadColumn(x, 0)) {
            if (m_analysis.MayLog()) m_defects.GetSummary().m_bRetryNeeded = true;
            m_analysis.LogDefect(StringPrintf("Changed to bad column(%d)", x));
            MarkColumn(x, ColumnDefect::kOther, kDarkFieldColumns);
        }
    }

    void FillCluster(const std::vector<SensorPoint>& cluster, CSlidingBox& box) {
        const auto [x, y] = cluster.front();
        // The right and bottom edges are exclusive, so away from the image's borders this is 20 by
        // 20 pixels, from x - 10 to x + 9.
        const SensorRect around =
            SensorRect{x, y, x, y}.Inset(-kClusterReach, -kClusterReach).Within(m_image.Bounds());
        std::int64_t sum = SumRegion(m_image, around);
        int count = around.Width() * around.Height();
        for (const SensorPoint& point : cluster) {
            // Pixels outside the square were never in the sum. With three cluster pixels inside a
            // full square, the mean is that of the other 397.
            if (!around.Contains(point.x, point.y)) continue;
            sum -= m_image.At(point.x, point.y);
            --count;
        }
        const auto mean = static_cast<std::uint16_t>(sum / count);
        for (const SensorPoint& point : cluster) {
            // Must precede the write, as the difference needs the old value. When the row leaves
            // the box, the new value is subtracted; without this correction, the old one would
            // leave a remainder in the sums.
            box.NoteChange(point.x, point.y, mean - m_image.At(point.x, point.y));
            m_image.At(point.x, point.y) = mean;
        }
    }

    // Must stay the first member: the initializer of m_darkColumns calls Area, which reads it.
    // Likewise m_flagged takes its size from m_image.
    DefectAnalysis& m_analysis;
    CSensorDefects& m_defects;
    SensorPlane m_image;
    SensorRect m_active;
    SensorRect m_darkColumns;
    // The pixels of this shot that are not yet part of a cluster.
    CPixelBitmap m_flagged;
    bool m_isEdition;
    int m_marked = 0;
};

}  // namespace

int DetectDefectsVariant4(DefectAnalysis& analysis, AnalysisKind kind) {
    CVariant4Tests tests(analysis);
    switch (kind) {
        case AnalysisKind::kDark:
            tests.TestDarkShot();
            break;
        case AnalysisKind::kLongDark:
            // This limit is in counts already and doesn't pass through ToCounts. Clusters found
            // here add to the dark field's counter.
            tests.FindPixelsInDark(2000, kLongDarkPixels);
            break;
        case AnalysisKind::kWhite:
            tests.TestWhiteShot();
            break;
        case AnalysisKind::kRed:
            tests.FindColumnsInBands("red", 0.008);
            break;
        case AnalysisKind::kBlue:
            tests.FindColumnsInBands("blue", 0.008);
            break;
        case AnalysisKind::kLowRed:
            tests.FindColumnsInBands("low red", 0.0035);
            break;
        case AnalysisKind::kLowBlue:
            tests.FindColumnsInBands("low blue", 0.0035);
            break;
        case AnalysisKind::kLowLight:
            tests.FindColumnsInBands("low lite", 0.0015, true);
            break;
        // Kinds without a test here, such as kGreen, mark nothing and return 0.
        default:
            break;
    }
    return tests.GetMarked();
}
