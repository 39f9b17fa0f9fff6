// Sorts and judges the defects of a six-megapixel sensor from its defect map alone.
#include "engine/spare/service/calibration_log.h"
#include "engine/spare/service/defects/defect_counters.h"
#include "engine/spare/service/defects/defect_summary.h"

namespace {

using namespace Variant2Counter;

// The most that still passes: 3000 single pixels are accepted, 3001 are not.
constexpr int kMostSinglePixels = 3000;
constexpr int kMostClusters = 200;
constexpr int kMostColumns = 12;
constexpr int kSeparation = 4;
// A row or column with more marked pixels is bad as a whole.
constexpr int kLinePixels = 12;

// Makes one report and is then done with. It tallies into its own summary, which starts empty, and
// hands that over at the end; the map it reads is the caller's, and ExamineColumns adds marks to
// it.
class CSmallSensorReport {
public:
    // The area must lie within the map, because its rows and columns are used as indices without a
    // check. Its right and bottom are exclusive.
    CSmallSensorReport(CSensorDefects& defects, const SensorRect& area, CCalibrationLog& log)
        : m_defects(defects), m_area(area), m_log(log), m_columnCounts(defects.GetMap().GetWidth()) {}

    void Run(const DefectListing& listing) {
        // The order matters: IsBadColumn reads the column counts taken here, the pixel groups
        // leave out bad columns, and Judge needs all the counters.
        CountLines();
        ExamineColumns();
        CountPixelGroups();
        Judge();
        LogCounters();
        // Replaces the whole summary, so whatever earlier tests left there, such as a retry
        // request, is gone.
        m_defects.GetSummary() = m_summary;
        if (m_summary.m_nBadRowCount == 0) List(listing);
        m_log.LogLine("");
    }

private:
    bool IsMarked(int x, int y) const { return m_area.Contains(x, y) && m_defects.IsDefect(x, y); }
    // Uses the counts from before ExamineColumns filled columns in, so the answer stays the same
    // throughout a run. The check on the right lets callers ask about columns beyond the area.
    bool IsBadColumn(int x) const { return x < m_area.right && m_columnCounts[x] > kLinePixels; }

    int CountNeighbours(int x, int y) const {
        // Starts at -1 to cancel the pixel itself, which the 3 by 3 loop meets at i = 4. The pixel
        // passed in must therefore be marked.
        int count = -1;
        for (int i = 0; i < 9; ++i)
            count += IsMarked(x + i % 3 - 1, y + i / 3 - 1);
        return count;
    }

    template <class Visit>
    void ForEachLoosePixel(const Visit& visit) const {
        m_defects.GetMap().ForEach([&](int x, int y) {
            if (m_area.Contains(x, y) && !IsBadColumn(x)) visit(x, y);
        });
    }

    // The bottom when there is no such row.
    int FindStartRow(int x) const {
        int y = m_area.top;
        // A column starts at the first of three marked pixels two rows apart, such as rows 40, 42
        // and 44. IsMarked is false below the area, so the last four rows cannot be a start.
        while (y < m_area.bottom && !(IsMarked(x, y) && IsMarked(x, y + 2) && IsMarked(x, y + 4)))
            ++y;
        return y;
    }

    void CountLines() {
        for (int y = m_area.top; y < m_area.bottom; ++y) {
            int inRow = 0;
            // The row is walked over the full width of the map, so pixels outside the area have to
            // be left out of both counts.
            m_defects.GetMap().ForEachInRow(y, [&](int x) {
                inRow += m_area.Contains(x, y);
                m_columnCounts[x] += m_area.Contains(x, y);
            });
            m_counts[kAllPixels] += inRow;
            m_summary.m_nBadRowCount += inRow > kLinePixels;
        }
    }

    void ExamineColumns() {
        for (int x = m_area.left; x < m_area.right; ++x) {
            if (!IsBadColumn(x)) continue;
            const bool isDouble = IsBadColumn(x + 1);
            ++m_counts[isDouble ? kDoubleColumns : kSingleColumns];
            // Steps onto the second column of a pair, so that the pair is not too close to itself.
            // With 100 to 102 bad, 100 and 101 are a pair, and 102 then raises the separation
            // flag.
            x += isDouble;
            for (int other = x + 1; other <= x + kSeparation; ++other)
                m_summary.m_bTooLittleSeparation |= IsBadColumn(other);
            for (int y = FindStartRow(x); y < m_area.bottom; ++y)
                m_defects.MarkDefect(x, y);
        }
    }

    void CountPixelGroups() {
        CPixelBitmap counted(m_defects.GetMap().GetWidth(), m_defects.GetMap().GetHeight());
        ForEachLoosePixel([&](int x, int y) {
            if (counted.IsSet(x, y)) return;
            // The first pixel met stands for its group: 8 marked neighbours make a bad spot, 5 to
            // 7 a spot, 1 to 4 a cluster and none a single pixel. Neighbours in bad columns count
            // too.
            const int neighbours = CountNeighbours(x, y);
            ++(neighbours == 8 ? m_summary.m_nBadSpotCount
                               : m_counts[neighbours >= 5   ? kSpots
                                          : neighbours >= 1 ? kClusters
                                                            : kSinglePixels]);
            // The three pixels below touch this one, so they must not be counted as groups of
            // their own.
            for (int below = x - 1; below <= x + 1; ++below)
                counted.Set(below, y + 1);
            if (m_counts[kSinglePixels] > 0) counted.Set(x + 1, y);
        });
    }

    // The last reason stands.
    void Judge() {
        const std::pair<bool, const char*> reasons[] = {
            {m_counts[kSinglePixels] > kMostSinglePixels, "Too many defect pixels"},
            {m_counts[kClusters] > kMostClusters, "Too many cluster defects"},
            {m_counts[kSpots] > 0, "Too many spot defects"},
            {m_summary.m_nBadSpotCount > 0, "Too many bad spots"},
            {m_counts[kSingleColumns] > kMostColumns, "Too many column defects"},
            {m_counts[kDoubleColumns] > 0, "Too many double column defects"},
            {m_summary.m_nBadRowCount > 0, "Too many row defects"},
            {m_summary.m_bTooLittleSeparation, "Too little column defect separation"}};
        // Later entries overwrite earlier ones: 3500 single pixels and one bad row give "Too many
        // row defects". The text also decides the verdict, so an entry that applies fails the
        // sensor.
        for (const auto& [applies, reason] : reasons) {
            if (applies) m_summary.m_szSummary = reason;
        }
        m_summary.m_bPassed = m_summary.m_szSummary.empty();
    }

    void LogCounters() const {
        const auto logCount = [&](const char* label, int count, int limit) {
            m_log.LogLine(StringPrintf(" %-23s%d (Max = %d)", label, count, limit));
        };
        m_log.LogLine("Blemish status:");
        m_log.LogLine(StringPrintf(" Pixel defects          %d", m_counts[kAllPixels]));
        logCount("Single pixel defects", m_counts[kSinglePixels], kMostSinglePixels);
        logCount("Cluster defects", m_counts[kClusters], kMostClusters);
        logCount("Spot defects", m_counts[kSpots], 0);
        logCount("Bad spot defects", m_summary.m_nBadSpotCount, 0);
        logCount("Row defects", m_summary.m_nBadRowCount, 0);
        logCount("Single column defects", m_counts[kSingleColumns], kMostColumns);
        logCount("Double column defects", m_counts[kDoubleColumns], 0);
        if (m_summary.m_bTooLittleSeparation) m_log.LogLine(" Too little column defect separation!");
    }

    void List(const DefectListing& listing) const {
        for (int x = m_area.left; x < m_area.right && listing.columns; ++x) {
            if (!IsBadColumn(x)) continue;
            const int start = FindStartRow(x);
            // A start that was found has its third pixel, four rows lower, inside the area, so it
            // lies above bottom - 4. Otherwise FindStartRow gave the bottom, and the count is
            // named instead.
            m_log.LogLine(start < m_area.bottom - 4
                              ? StringPrintf(" Bad column %d starting from row %d", x, start)
                              : StringPrintf(" Bad column %d with %d bad pixels", x, m_columnCounts[x]));
        }
        // Writes a line for each pixel with a marked neighbour, not for each group, and the size
        // includes the pixel itself. Pixels on their own follow in a second pass.
        ForEachLoosePixel([&](int x, int y) {
            if (listing.spots && CountNeighbours(x, y) > 0)
                m_log.LogLine(StringPrintf(" Bad spot %d %d %d", x, y, CountNeighbours(x, y) + 1));
        });
        ForEachLoosePixel([&](int x, int y) {
            if (listing.pixels && CountNeighbours(x, y) == 0)
                m_log.LogLine(StringPrintf(" Bad pixel %d %d", x, y));
        });
    }

    CSensorDefects& m_defects;
    SensorRect m_area;
    CCalibrationLog& m_log;
    std::vector<int> m_columnCounts;
    DefectSummary m_summary;
    // Refers into m_summary, so it must be declared after it, and a copied report would still
    // count into the original.
    std::array<std::int32_t, 14>& m_counts = m_summary.m_nDefectCounts;
};

}  // namespace

// The marks added to bad columns stay in the map, so a second run on the same defects can count
// more pixels.
void SummarizeSmallSensor(CSensorDefects& defects, const SensorRect& active, CCalibrationLog& log,
                          const DefectListing& listing) {
    CSmallSensorReport(defects, active, log).Run(listing);
}
