// What a calibration has found wrong with a sensor: a bit for each pixel, a count and a kind for each column,
// and the tallies. The calibration owns it.
#pragma once

#include <set>
#include <string>
#include <string_view>

#include "engine/spare/service/defects/pixel_bitmap.h"
#include "engine/spare/service/sensor_plane.h"

class CCalibrationLog;
class CDefectMap;

// The test that found a column.
enum class ColumnDefect : std::uint8_t {
    kNone = 0,
    kOther = 1,
    kBrightInDark = 2,
    kBrightInTransfer = 3,
    kSaturatedA = 4,
    kSaturatedB = 5,
    kDead = 6,
    kHilite = 7,
    kLolite = 8,
    kExtra = 9,
};

struct DefectSummary {
    std::int32_t m_nBadRowCount = 0;
    std::int32_t m_nBadSpotCount = 0;
    bool m_bTooLittleSeparation = false;
    bool m_bPassed = true;
    bool m_bRetryNeeded = false;
    // The sensor variant, with 2 for 1. It says what the counters count: see defect_counters.h.
    std::int32_t m_nCalibrationMode = 2;
    // At most 63 characters.
    std::string m_szSummary;
    std::array<std::int32_t, 14> m_nDefectCounts{};

    bool operator==(const DefectSummary&) const = default;
};

class CSensorDefects {
public:
    CSensorDefects(int width, int height, CCalibrationLog& log);

    const CPixelBitmap& GetMap() const { return m_map; }
    DefectSummary& GetSummary() { return m_summary; }
    const DefectSummary& GetSummary() const { return m_summary; }
    bool IsDefect(int x, int y) const { return m_map.IsSet(x, y); }
    int GetColumnCount(int x) const { return m_columnCounts[x]; }
    // kNone outside the sensor.
    ColumnDefect GetColumnState(int x) const {
        return m_map.Holds(x, 0) ? m_columnStates[x] : ColumnDefect::kNone;
    }
    bool HasColumnState(int x) const { return GetColumnState(x) != ColumnDefect::kNone; }
    void SetColumnState(int x, ColumnDefect kind) { m_columnStates[x] = kind; }
    // Columns that may be bad in part only count when enough of them is marked down to the row.
    bool IsBadColumn(int column, int row) const;
    // The marked pixels of a column in the rows [first, end).
    int CountInColumn(int column, int first, int end) const;

    // These return the number of pixels that were not marked before.
    int MarkDefect(int x, int y, bool logIt = false);
    int MarkBadColumn(int fromRow, int column, ColumnDefect kind);
    int MarkBadRow(int row);
    // Marks every pixel with a value below the limit.
    void MarkZeroPixels(const SensorPlane& image, int limit = 1);

    // The summary stays.
    void ClearDefects();
    // The columns' states stay too.
    void ClearPixels();
    void ImportProcessorDefects(const CDefectMap& map);
    // False, and no change, for too few bytes.
    bool LoadMap(std::span<const std::uint8_t> bytes);

    // Takes the operator's list of columns that are never made bad columns: numbers with anything between.
    void SetPositiveColumns(std::string_view text);
    // An entry of 10000 more than the column only keeps scattered pixels from becoming a bad column.
    bool IsColumnListed(int column, bool withOffsetEntries) const;

private:
    CCalibrationLog& m_log;
    CPixelBitmap m_map;
    std::vector<int> m_columnCounts;
    std::vector<ColumnDefect> m_columnStates;
    std::set<int> m_positiveColumns;
    DefectSummary m_summary;
};
