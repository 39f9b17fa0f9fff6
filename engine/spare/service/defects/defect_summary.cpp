/*
 * Turns the defects gathered during a calibration into a verdict and a report, by rules that
 * depend on the calibration mode. Mode 3 and the variant 4 modes start from counters already in
 * the summary; what the map shows of clusters, spots and dense columns is worked out here, then
 * the counters are summed into four totals and held against limits. Other modes go to the
 * small-sensor rules. The summary inside the defects object is the shared state: verdict, reasons
 * and flags are written there, and the returned value is read from it last.
 */
#include "engine/spare/service/defects/defect_summary.h"

#include "engine/spare/service/calibration_log.h"
#include "engine/spare/service/defects/defect_counters.h"

namespace {

// A column with more marked pixels is a bad column.
constexpr int kColumnPixels = 100;
constexpr int kSeparation = 4;

// In the order pixels, clusters, columns, spots. The callers compare with >, so the limit itself
// still passes: in mode 6, 4000 pixels pass and 4001 do not, and 0 spots lets none through.
DefectTotals GetLimits(int mode) {
    return mode == 6   ? DefectTotals{4000, 50, 20, 0}
           : mode == 7 ? DefectTotals{2500, 30, 10, 0}
                       : DefectTotals{3000, 40, 15, 0};
}

// The variants share one counter array, and an index has its meaning only within its variant's
// namespace, hence a using directive per block. In mode 3 the faint points and extra columns enter
// no total.
DefectTotals AddUp(const DefectSummary& summary) {
    const auto& counts = summary.m_nDefectCounts;
    const int spots = summary.m_nBadSpotCount;
    if (summary.m_nCalibrationMode == 3) {
        using namespace Variant3Counter;
        return {counts[kStrongPoints] + counts[kBrightPoints] + counts[kDarkPoints], counts[kClusters],
                counts[kBrightColumns1] + counts[kBrightColumns2] + counts[kBrightColumns3] +
                    counts[kDeadColumns] + counts[kNearColumns] + counts[kAwayColumns] +
                    counts[kLoliteColumns],
                spots};
    }
    if (UsesVariant4Analysis(summary.m_nCalibrationMode)) {
        using namespace Variant4Counter;
        return {
            counts[kDarkFieldPixels] + counts[kBrightPixels] + counts[kDarkPixels] + counts[kLongDarkPixels],
            counts[kDarkFieldClusters] + counts[kBrightFieldClusters],
            counts[kDarkFieldColumns] + counts[kSaturatedColumns] + counts[kDeadColumns] +
                counts[kBrightColumns] + counts[kDarkColumns] + counts[kLoliteBrightColumns] +
                counts[kLoliteDarkColumns] + counts[kOtherColumns],
            spots};
    }
    using namespace Variant2Counter;
    return summary.m_nCalibrationMode > 2 ? DefectTotals{}
                                          : DefectTotals{counts[kSinglePixels], counts[kClusters],
                                                         counts[kSingleColumns], counts[kSpots] + spots};
}

// Adds to the earlier reasons and cuts the text at 63 characters. After 23 for the pixels and 25
// for the clusters, 15 are left, so the columns' reason shrinks to "Too many defect".
void Refuse(DefectSummary& summary, const char* reason) {
    summary.m_szSummary = (summary.m_szSummary + reason).substr(0, 63);
    summary.m_bPassed = false;
}

void GiveReasons(DefectSummary& summary, const DefectTotals& totals) {
    const DefectTotals limits = GetLimits(summary.m_nCalibrationMode);
    summary.m_szSummary.clear();
    if (totals.pixels > limits.pixels) Refuse(summary, "Too many defect pixels ");
    if (totals.clusters > limits.clusters) Refuse(summary, "Too many defect clusters ");
    if (totals.columns > limits.columns) Refuse(summary, "Too many defect columns ");
    if (totals.spots > limits.spots) Refuse(summary, "Too many defect spots ");
}

// Without a limit when that is negative.
void LogCount(CCalibrationLog& log, const char* label, int count, int limit = -1) {
    log.LogLine(StringPrintf(" %-30s%d", label, count) +
                (limit < 0 ? "" : StringPrintf(" (Max = %d)", limit)));
}

namespace Variant3 {

using namespace Variant3Counter;

// Without a kind, a column is too close to a neighbour with enough marked pixels. With one, the
// other must have a kind too, and if either is kExtra they clash only up to two columns apart:
// kExtra at 100 clashes with kDead at 102, not at 103.
bool AreTooClose(const CSensorDefects& defects, int x, int other) {
    if (other == x || !defects.GetMap().Holds(other, 0)) return false;
    if (!defects.HasColumnState(x)) return defects.GetColumnCount(other) > kColumnPixels;
    const bool isExtra = defects.GetColumnState(x) == ColumnDefect::kExtra ||
                         defects.GetColumnState(other) == ColumnDefect::kExtra;
    return defects.HasColumnState(other) && (std::abs(other - x) <= 2 || !isExtra);
}

bool HasCloseColumns(const CSensorDefects& defects) {
    for (int x = 0; x < defects.GetMap().GetWidth(); ++x) {
        for (int other = x - kSeparation;
             other <= x + kSeparation && defects.GetColumnCount(x) > kColumnPixels; ++other) {
            if (AreTooClose(defects, x, other)) return true;
        }
    }
    return false;
}

// A 4-connected flood fill that keeps out of bad columns.
void GatherCluster(const CSensorDefects& defects, SensorPoint point, std::vector<SensorPoint>& points) {
    // The list doubles as the record of visited pixels, and the limit of 50 bounds the recursion
    // too. Positions outside the map are no defects, which ends the fill at the edges.
    if (points.size() >= 50 || !defects.IsDefect(point.x, point.y) || std::ranges::count(points, point) > 0)
        return;
    points.push_back(point);
    const auto [x, y] = point;
    if (!defects.IsBadColumn(x - 1, y)) GatherCluster(defects, {x - 1, y}, points);
    // Keeps the fill out of rows 0 and 1, which CountClusters skips as well: from row 3 it still
    // climbs to row 2, but no further.
    if (y > 2) GatherCluster(defects, {x, y - 1}, points);
    if (!defects.IsBadColumn(x + 1, y)) GatherCluster(defects, {x + 1, y}, points);
    GatherCluster(defects, {x, y + 1}, points);
}

// Sets both counters anew, so repeated calls do not add up. A single pixel is neither, 2 to 10
// make a cluster and 11 or more a spot.
void CountClusters(CSensorDefects& defects, CCalibrationLog& log, bool listSpots) {
    DefectSummary& summary = defects.GetSummary();
    summary.m_nDefectCounts[kClusters] = 0;
    summary.m_nBadSpotCount = 0;
    CPixelBitmap counted(defects.GetMap().GetWidth(), defects.GetMap().GetHeight());
    defects.GetMap().ForEach([&](int x, int y) {
        if (y < 2 || defects.HasColumnState(x)) return;
        // Must be read before the marking below. Counted pixels are still filled from, because a
        // group larger than 50 is cut short and its remainder, left unmarked, could count as
        // another group.
        const bool isNew = !counted.IsSet(x, y);
        std::vector<SensorPoint> points;
        GatherCluster(defects, {x, y}, points);
        for (const SensorPoint& point : points)
            counted.Set(point.x, point.y);
        if (!isNew || points.size() < 2) return;
        if (points.size() <= 10) {
            if (++summary.m_nDefectCounts[kClusters] < 150)
                log.LogLine(StringPrintf(" Bad Cluster(%d, %d) %zu", x, y, points.size()));
            return;
        }
        ++summary.m_nBadSpotCount;
        const bool isCorrectable = points.size() > 40 && IsClusterCorrectable(defects, points);
        if (listSpots)
            log.LogLine(StringPrintf(" Bad Spot(%d, %d) %zu%s", x, y, points.size(),
                                     isCorrectable ? " - correctable" : ""));
    });
}

// These limits are only printed, and apart from GetLimits, so a change there must be made here
// too. The verdict compares sums: 10 bright and 10 dark columns stay under 15 here, yet their 20
// fail the sensor.
void LogCounters(const DefectSummary& summary, CCalibrationLog& log) {
    const auto& counts = summary.m_nDefectCounts;
    LogCount(log, "Bright Columns (1)", counts[kBrightColumns1], 15);
    LogCount(log, "Bright Columns (2)", counts[kBrightColumns2], 15);
    LogCount(log, "Bright Columns (3)", counts[kBrightColumns3], 0);
    LogCount(log, "Bright Points (1)", counts[kFaintPoints], 100000);
    LogCount(log, "Bright Points (2)", counts[kStrongPoints], 3000);
    LogCount(log, "Bright/Dark Rows", summary.m_nBadRowCount, 0);
    LogCount(log, "Dark Columns", counts[kDeadColumns], 15);
    LogCount(log, "Bright/Dark Columns (1)", counts[kNearColumns], 15);
    LogCount(log, "Bright/Dark Columns (2)", counts[kAwayColumns], 15);
    LogCount(log, "Bright Points (3)", counts[kBrightPoints], 3000);
    LogCount(log, "Dark Points", counts[kDarkPoints], 3000);
    LogCount(log, "Bright/Dark Clusters", counts[kClusters], 40);
    LogCount(log, "Low Light Bright/Dark Columns", counts[kLoliteColumns], 15);
    LogCount(log, "Bad Spots", summary.m_nBadSpotCount);
    LogCount(log, "Extra Columns", counts[kExtraColumns]);
}

// The labels are indexed by the value of ColumnDefect, so a new kind needs an entry at the same
// place. kNone and kOther print no label.
void ListColumns(const CSensorDefects& defects, CCalibrationLog& log, int total) {
    static constexpr const char* labels[] = {"",
                                             "",
                                             " - Bright/Dark Column (1)",
                                             " - Bright/Dark Column (2)",
                                             " - Saturated (a)",
                                             " - Saturated (b)",
                                             " - Dead",
                                             " - Hilite",
                                             " - Lolite",
                                             " - Extra"};
    log.LogLine(total > 100 ? " Bad Columns: Too many to report" : " Bad Columns:");
    for (int x = 0; x < defects.GetMap().GetWidth() && total <= 100; ++x) {
        if (defects.GetColumnCount(x) > kColumnPixels)
            log.LogLine(StringPrintf(" %d%s", x, labels[static_cast<int>(defects.GetColumnState(x))]));
    }
}

// CountClusters must run before JudgeDefects, which reads its two counters, and the separation
// reason must follow GiveReasons, which clears the text.
void Summarize(CSensorDefects& defects, CCalibrationLog& log, const DefectListing& listing) {
    DefectSummary& summary = defects.GetSummary();
    summary.m_bTooLittleSeparation = HasCloseColumns(defects);
    CountClusters(defects, log, listing.spots);
    const DefectTotals totals = JudgeDefects(summary);
    GiveReasons(summary, totals);
    log.LogLine("Blemish status:");
    LogCounters(summary, log);
    if (summary.m_bTooLittleSeparation) {
        log.LogLine(" Too little defect separation!");
        Refuse(summary, "Too little defect separation!");
    }
    // Extra columns are in no total, so they are added here for a sensor that has no others.
    if (listing.columns && totals.columns + summary.m_nDefectCounts[kExtraColumns] > 0)
        ListColumns(defects, log, totals.columns);
}

}  // namespace Variant3

namespace Variant4 {

using namespace Variant4Counter;

// A list entry for the column, or for 10000 more, leaves it alone. Otherwise the column gets a
// state, which ends the caller's loop over it, and a retry is asked for whatever MarkBadColumn
// found around it.
void PromoteToColumn(CSensorDefects& defects, CCalibrationLog& log, int x) {
    if (defects.IsColumnListed(x, true))
        return log.LogLine(StringPrintf(" Column     %d could be changed to bad column. Ignorred", x));
    if (defects.MarkBadColumn(0, x, ColumnDefect::kOther) == 0) return;
    log.LogLine(StringPrintf(" Column     %d changed to bad column", x));
    ++defects.GetSummary().m_nDefectCounts[kOtherColumns];
    defects.GetSummary().m_bRetryNeeded = true;
}

// Makes bad columns of dense runs of pixels and lists the clusters of all shots together. Returns the spots.
int ExaminePixels(CSensorDefects& defects, CCalibrationLog& log) {
    // A cluster has at most 11 pixels here, so the set never holds more than 999: at 988 it still
    // admits one.
    constexpr std::size_t mostListed = 988;
    const CPixelBitmap& map = defects.GetMap();
    std::set<SensorPoint> listed;
    int spots = 0;
    for (int x = 0; x < map.GetWidth(); ++x) {
        for (int y = 0; y < map.GetHeight() && defects.GetColumnCount(x) > 0 && !defects.HasColumnState(x);
             ++y) {
            if (!map.IsSet(x, y)) continue;
            // Nine marked pixels within the 20 rows ending at this one make a column. With rows
            // 100 to 108 marked, that happens at row 108, where the window starts at row 89.
            if (defects.CountInColumn(x, y - 19, y + 1) > 8) {
                PromoteToColumn(defects, log, x);
                continue;
            }
            // A limit of 11 is enough to tell the sizes apart: up to 2 is ignored, 3 to 9 is a
            // cluster, 10 or more a spot.
            const std::vector<SensorPoint> cluster = map.CollectCluster({x, y}, 11);
            if (listed.size() > mostListed || cluster.size() <= 2 ||
                std::ranges::any_of(cluster, [&](auto point) { return listed.contains(point); }))
                continue;
            listed.insert(cluster.begin(), cluster.end());
            spots += cluster.size() >= 10;
            log.LogLine(cluster.size() >= 10
                            ? StringPrintf(" Bad spot     (%d,%d)", x, y)
                            : StringPrintf(" Cluster      (%d,%d) %zu", x, y, cluster.size()));
        }
    }
    return spots;
}

// Puts one mark behind a column for each bad neighbour within kSeparation, so 100 and 103 give
// "100! 103!". Has to follow ExaminePixels, which can add columns.
void ListColumns(CSensorDefects& defects, CCalibrationLog& log) {
    std::string line = "Bad columns:";
    for (int x = 0; x < defects.GetMap().GetWidth(); ++x) {
        if (!defects.HasColumnState(x)) continue;
        line += StringPrintf(" %d", x);
        for (int other = x - kSeparation; other <= x + kSeparation; ++other) {
            if (other == x || !defects.HasColumnState(other)) continue;
            line += '!';
            defects.GetSummary().m_bTooLittleSeparation = true;
        }
    }
    log.LogLine(line);
}

void LogCounters(const DefectSummary& summary, CCalibrationLog& log) {
    const auto& counts = summary.m_nDefectCounts;
    const DefectTotals limits = GetLimits(summary.m_nCalibrationMode);
    LogCount(log, "Dark field bright columns", counts[kDarkFieldColumns], limits.columns);
    LogCount(log, "Dark field saturated columns", counts[kSaturatedColumns], limits.columns);
    LogCount(log, "Dark field bright pixels", counts[kDarkFieldPixels], limits.pixels);
    LogCount(log, "Long dark field bright pixels", counts[kLongDarkPixels], limits.pixels);
    LogCount(log, "Dark field bright clusters", counts[kDarkFieldClusters], limits.clusters);
    LogCount(log, "Bright field dead columns", counts[kDeadColumns], limits.columns);
    LogCount(log, "Bright field bright columns", counts[kBrightColumns], limits.columns);
    LogCount(log, "Bright field dark columns", counts[kDarkColumns], limits.columns);
    LogCount(log, "Bright field bright pixels", counts[kBrightPixels], limits.pixels);
    LogCount(log, "Bright field dark pixels", counts[kDarkPixels], limits.pixels);
    LogCount(log, "Bright field clusters", counts[kBrightFieldClusters], limits.clusters);
    LogCount(log, "Lolite bright columns", counts[kLoliteBrightColumns], limits.columns);
    LogCount(log, "Lolite dark columns", counts[kLoliteDarkColumns], limits.columns);
    LogCount(log, "Other columns", counts[kOtherColumns], limits.columns);
}

void Summarize(CSensorDefects& defects, CCalibrationLog& log) {
    DefectSummary& summary = defects.GetSummary();
    const int spots = ExaminePixels(defects, log);
    ListColumns(defects, log);
    DefectTotals totals = JudgeDefects(summary);
    totals.spots += spots;
    // The spots found here are named, but only those of single shots fail a sensor.
    const bool passed = summary.m_bPassed;
    GiveReasons(summary, totals);
    // GiveReasons also clears the verdict, through Refuse, so the one from JudgeDefects is put
    // back.
    summary.m_bPassed = passed;
    log.LogLine("Blemish status:");
    if (summary.m_bTooLittleSeparation) {
        log.LogLine(" Too little defect separation!");
        // Called even when there are reasons, where it adds no text, because it also fails the
        // sensor.
        Refuse(summary, summary.m_szSummary.empty() ? "Too little defect separation!" : "");
    }
    LogCounters(summary, log);
    log.LogLine(StringPrintf(" Total                         %d single  %d clusters  %d spots  %d columns",
                             totals.pixels, totals.clusters, totals.spots, totals.columns));
}

}  // namespace Variant4

}  // namespace

// Can clear the verdict but never sets it, so an earlier failure stays. Up to mode 2 the totals
// come back without a judgement. Clusters and spots must have been counted before.
DefectTotals JudgeDefects(DefectSummary& summary) {
    const DefectTotals totals = AddUp(summary);
    const DefectTotals limits = GetLimits(summary.m_nCalibrationMode);
    const bool isOver = totals.pixels > limits.pixels || totals.clusters > limits.clusters ||
                        totals.columns > limits.columns || totals.spots > limits.spots;
    if (isOver && summary.m_nCalibrationMode > 2) summary.m_bPassed = false;
    return totals;
}

// Steps of two reach the same colour. At most two of the four may be marked; a third leaves one
// good neighbour and fails the cluster. Neighbours outside the map count as good, and an empty
// cluster passes.
bool IsClusterCorrectable(const CSensorDefects& defects, std::span<const SensorPoint> cluster) {
    return std::ranges::all_of(cluster, [&](const SensorPoint& point) {
        const auto [x, y] = point;
        return defects.IsDefect(x - 2, y) + defects.IsDefect(x + 2, y) + defects.IsDefect(x, y - 2) +
                   defects.IsDefect(x, y + 2) <
               3;
    });
}

bool SummarizeDefects(CSensorDefects& defects, const SensorRect& active, CCalibrationLog& log,
                      const DefectListing& listing) {
    const int mode = defects.GetSummary().m_nCalibrationMode;
    if (mode == 3) {
        Variant3::Summarize(defects, log, listing);
    } else if (UsesVariant4Analysis(mode)) {
        Variant4::Summarize(defects, log);
    } else {
        SummarizeSmallSensor(defects, active, log, listing);
    }
    return defects.GetSummary().m_bPassed;
}
