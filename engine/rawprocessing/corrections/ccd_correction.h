#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "engine/foundation/geometry/xrect.h"
#include "engine/rawprocessing/raw_frame.h"

class CCCDModel;
class CDefectMap;
class CLevelTable;
struct CCDCalibrationBlock;

// How the dark signal is estimated. The numbers are those of the preferences' dark-correction mode.
enum class DarkCorrection : std::int16_t {
    kNone = 0,
    kBlackShotWithSmear = 1,
    kRowTrend = 2,
    kColumnOffsets = 3,
    kScaledBlackShot = 4,
    // For the frame that becomes the black shot.
    kSignedColumnOffsets = 104,
};

// Between two rows the offset of a column falls by the difference of the values. Black reference files store
// these five words.
struct ColumnRamp {
    std::uint16_t column = 0;
    std::uint16_t firstRow = 0;
    std::uint16_t endRow = 0;
    std::uint16_t startValue = 0;
    std::uint16_t endValue = 0;

    bool operator==(const ColumnRamp&) const = default;
};

// Removes a CCD's dark signal, charge-transfer loss and level-dependent gain from the rows of a frame, in
// place and in rising order, while they arrive. The raw processor holds one and owns the planes.
class CCCDCorrection {
public:
    static constexpr std::int32_t kPatternPeriod = 20;
    using ColumnPattern = std::array<std::uint16_t, kPatternPeriod>;
    // Is told the row and the column of a sample that has overflowed.
    using ClipReport = std::function<void(std::int32_t, std::int32_t)>;

    CCCDCorrection();
    ~CCCDCorrection();

    void Setup(const RawFrame& frame);
    // The masked rows above the image and the masked columns to its right; clipped to the frame.
    void SetReferenceRegions(const CXRect& darkRows, const CXRect& darkColumns);
    void SetImagePlane(std::span<std::uint16_t> plane) { m_image = plane; }
    void SetBlackShotPlane(std::span<const std::uint16_t> plane) { m_blackShot = plane; }
    void SetBlackShotLevels(std::uint16_t readNoise, std::uint16_t rowScale, std::uint16_t noiseScale);
    void SetFlatField(std::span<const std::uint16_t> gains, const CDefectMap* defects);

    // Makes ramps without effect at these columns, unless there are as many ramps already.
    void SetColumnRamps(std::span<const std::uint16_t> columns);
    void ReplaceColumnRamps(std::span<const ColumnRamp> ramps) { m_ramps.assign(ramps.begin(), ramps.end()); }
    const std::vector<ColumnRamp>& GetColumnRamps() const { return m_ramps; }

    // Measurements in the masked rows. The pattern's lowest value is 0.
    ColumnPattern ComputeColumnPattern() const;
    // Returns the mean without the stored pattern.
    std::int32_t MeasureDarkStatistics(double* standardDeviation = nullptr);
    // Takes the pattern from the first rows of a dark frame. Returns the noise for kBlackShotWithSmear, else
    // the row count.
    std::int32_t MeasureDarkRows(DarkCorrection mode, std::int32_t rows);
    std::uint16_t GetBlackShotDarkNoise() const { return m_blackShotDarkNoise; }
    // The factor of the black shot, 4096 for 1.0.
    std::int32_t GetBlackScale() const { return m_blackScale; }
    double GetRowSlope() const { return m_rowSlope; }
    // The offset of each column at the last corrected row.
    std::span<const std::uint16_t> GetColumnOffsets() const { return m_columnOffsets; }

    // False while more rows are needed, and for a kind that is not known.
    bool BeginCorrection(DarkCorrection kind, std::int32_t rowsReceived);
    void UpdateCorrection(std::int32_t rowsReceived);
    // kScaledBlackShot and kSignedColumnOffsets leave signed values; the others stop at 0.
    void CorrectRow(std::int32_t row);
    // kScaledBlackShot with the flat field and the gains of the even and the odd columns (8192 for 1.0) in
    // one step. Returns the sums of the even and of the odd columns.
    std::array<std::uint32_t, 2> CorrectRowWithBlackShot(std::int32_t row,
                                                         const std::array<std::uint32_t, 2>& gains,
                                                         const ClipReport& reportClipped);
    // Reports the samples of a row that have overflowed, before anything is subtracted from them.
    void ReportClipped(std::int32_t row, std::int32_t firstColumn, std::int32_t endColumn,
                       const ClipReport& report) const;

    // Replaces the tables; null leaves none. What does not fit into the block's data is left out.
    void SetCalibration(const CCDCalibrationBlock* block, bool fixedSections);
    bool HasCalibration() const;
    // Changes the row below too.
    void CorrectChargeTransfer(std::int32_t row, std::int32_t firstColumn, std::int32_t columnCount,
                               const ClipReport& reportClipped);
    void CorrectGain(std::int32_t row, std::int32_t firstColumn, std::int32_t columnCount);

private:
    // A factor as value / 2^shift.
    struct FixedPoint {
        std::int32_t value = 1;
        std::int32_t shift = 0;
    };
    static FixedPoint ToFixedPoint(double factor);

    std::uint16_t* ImageRow(std::int32_t row) const { return m_image.data() + m_frame.RowStart(row); }
    const std::uint16_t* BlackRow(std::int32_t row) const;
    const std::uint16_t* FlatRow(std::int32_t row) const;
    std::uint16_t FilteredAt(std::int32_t row, std::int32_t column) const;
    bool IsDefect(std::int32_t row, std::int32_t column) const;
    std::int32_t FirstReferenceColumn() const;
    bool IsSoundReference(std::int32_t row, std::int32_t column) const;
    bool UsesColumnOffsets() const;

    double MeasureRowTrend(std::int32_t firstRow, std::int32_t endRow);
    std::uint16_t MeasureLowestDarkColumn() const;
    void BeginSmearCorrection(std::int32_t rowsReceived);
    void UpdateSmearCorrection(std::int32_t rowsReceived);
    void SetTrendFactor(double factor);
    void MeasureColumnOffsets();
    void MeasureBlackScale(std::int32_t row);

    void SubtractSmear(std::int32_t row);
    void SubtractRowTrend(std::int32_t row);
    void SubtractColumnOffsets(std::int32_t row);
    void AdvanceDarkLevel();
    void ApplyRamps(std::int32_t row);
    void ReturnChargeByModel(std::int32_t row, std::int32_t firstColumn, std::int32_t endColumn,
                             std::uint16_t* below);
    void ReturnChargeByTables(std::int32_t row, std::int32_t firstColumn, std::int32_t endColumn,
                              std::uint16_t* below);

    RawFrame m_frame;
    // A coefficient that grows with the row contributes row * coefficient >> m_rowShift.
    std::int32_t m_rowShift = 0;
    CXRect m_darkRows;
    CXRect m_darkColumns;
    std::span<std::uint16_t> m_image;
    std::span<const std::uint16_t> m_blackShot;
    std::span<const std::uint16_t> m_flatField;
    const CDefectMap* m_defects = nullptr;
    // Rows that stand in for the two planes until there is a black reference.
    std::vector<std::uint16_t> m_noBlack;
    std::vector<std::uint16_t> m_unityGains;

    std::vector<std::uint16_t> m_columnOffsets;
    // The black shot summed down each column, which is what has smeared into a row.
    std::vector<std::uint32_t> m_columnSums;
    ColumnPattern m_storedPattern{};
    std::array<std::int32_t, kPatternPeriod> m_workingPattern{};
    // The mean of the masked columns in each row that has arrived.
    std::vector<double> m_rowLevels;
    std::vector<ColumnRamp> m_ramps;

    std::uint16_t m_blackNoise = 0;
    std::uint16_t m_blackRowScale = 0;
    std::uint16_t m_blackNoiseScale = 0;
    std::uint16_t m_blackShotDarkNoise = 0;

    DarkCorrection m_kind = DarkCorrection::kNone;
    std::int32_t m_rowsAtLastUpdate = 0;
    std::int32_t m_lastCorrectedRow = 999999999;
    double m_darkLevel = 0;
    double m_rowSlope = 0;
    double m_trendFactor = 0;
    std::int32_t m_blackScale = 0;
    FixedPoint m_blackGain;
    FixedPoint m_cumulativeGain;
    std::int32_t m_cumulativePreShift = 0;

    std::unique_ptr<CCCDModel> m_model;
    // The charge that a pixel has lost for good, and the charge that went into the row below.
    std::unique_ptr<CLevelTable> m_lostCharge;
    std::unique_ptr<CLevelTable> m_movedCharge;
};
