// Setting up, and estimating the dark signal from the sensor's masked areas.
#include "engine/rawprocessing/corrections/ccd_correction.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/pipeline/statistics/linear_regression.h"
#include "engine/pipeline/statistics/median.h"
#include "engine/rawprocessing/corrections/ccd_model.h"
#include "engine/rawprocessing/corrections/level_table.h"
#include "engine/rawprocessing/defect_map.h"
#include "engine/rawprocessing/moments.h"
#include "engine/rawprocessing/rgb_image.h"

namespace {

// The masked rows that are far enough from both the sensor's edge and the image.
constexpr std::int32_t kReferenceRows[] = {3, 4};
constexpr std::int32_t kRowsForReferences = 6;
constexpr std::int32_t kRowsForSmearTrend = 165;
constexpr double kSteepestSlope = 0.7;
// Masked samples beyond these levels are defects, or have been flooded by a highlight.
constexpr std::int32_t kImplausibleDark = 30000;
constexpr std::int32_t kFlooded = 65000;

double Ratio(double dividend, double divisor) {
    return divisor != 0 ? dividend / divisor : 0;
}

// What is left of a standard deviation without the read noise.
double WithoutNoise(double deviation, double noise) {
    return deviation > noise ? std::sqrt(deviation * deviation - noise * noise) : 0;
}

}  // namespace

CCCDCorrection::CCCDCorrection() = default;
CCCDCorrection::~CCCDCorrection() = default;

void CCCDCorrection::Setup(const RawFrame& frame) {
    m_frame = frame;
    m_rowShift = 1;
    while ((2 << m_rowShift) < frame.height * 8 / 7) {
        ++m_rowShift;
    }
    m_columnOffsets.resize(frame.width);
    m_columnSums.resize(frame.width);
    m_noBlack.resize(frame.width, 0);
    m_unityGains.resize(frame.width, kUnityGain);
    SetReferenceRegions(m_darkRows, m_darkColumns);
}

void CCCDCorrection::SetReferenceRegions(const CXRect& darkRows, const CXRect& darkColumns) {
    const CXRect frame(0, 0, m_frame.width, m_frame.height);
    m_darkRows = darkRows;
    m_darkRows.Intersect(frame);
    m_darkColumns = darkColumns;
    m_darkColumns.Intersect(frame);
}

void CCCDCorrection::SetBlackShotLevels(std::uint16_t readNoise, std::uint16_t rowScale,
                                        std::uint16_t noiseScale) {
    m_blackNoise = readNoise;
    m_blackRowScale = rowScale;
    m_blackNoiseScale = noiseScale;
    m_blackShotDarkNoise = 0;
}

void CCCDCorrection::SetFlatField(std::span<const std::uint16_t> gains, const CDefectMap* defects) {
    m_flatField = gains;
    m_defects = defects;
}

void CCCDCorrection::SetColumnRamps(std::span<const std::uint16_t> columns) {
    if (columns.size() == m_ramps.size()) return;
    const auto height = static_cast<std::uint16_t>(m_frame.height);
    m_ramps.clear();
    for (const std::uint16_t column : columns) {
        m_ramps.push_back({column, height, height, 0, 0});
    }
}

const std::uint16_t* CCCDCorrection::BlackRow(std::int32_t row) const {
    return m_blackShot.empty() ? m_noBlack.data() : &m_blackShot[m_frame.RowStart(row)];
}

const std::uint16_t* CCCDCorrection::FlatRow(std::int32_t row) const {
    return m_flatField.empty() ? m_unityGains.data() : &m_flatField[m_frame.RowStart(row)];
}

std::uint16_t CCCDCorrection::FilteredAt(std::int32_t row, std::int32_t column) const {
    const std::uint16_t* samples = ImageRow(row);
    return MedianOf3(samples[std::max(column - 1, 0)], samples[column],
                     samples[std::min(column + 1, m_frame.width - 1)]);
}

bool CCCDCorrection::IsDefect(std::int32_t row, std::int32_t column) const {
    return m_defects && m_defects->IsMarked(row, column);
}

// The output amplifier of the large sensors glows into their first columns.
std::int32_t CCCDCorrection::FirstReferenceColumn() const {
    return m_frame.width > 4000 ? 400 : m_darkRows.m_left;
}

// Each sample counts against the mean of the period around it.
CCCDCorrection::ColumnPattern CCCDCorrection::ComputeColumnPattern() const {
    constexpr std::int32_t period = kPatternPeriod;
    constexpr std::int32_t half = period / 2;
    const std::int32_t first = (m_darkRows.m_left + half + period) / period * period;
    const std::int32_t end = (m_darkRows.m_right - half - 1) / period * period;
    if (end <= first || m_darkRows.IsEmpty()) return {};

    std::array<std::int64_t, period> sums{};
    for (std::int32_t row = m_darkRows.m_top; row < m_darkRows.m_bottom; ++row) {
        std::int32_t window = 0;
        for (std::int32_t column = first - half; column < first + half; ++column) {
            window += FilteredAt(row, column);
        }
        for (std::int32_t column = first; column < end; ++column) {
            sums[column % period] += FilteredAt(row, column) - (window + half) / period;
            window += FilteredAt(row, column + half) - FilteredAt(row, column - half);
        }
    }

    const std::int64_t count = std::int64_t{(end - first) / period} * m_darkRows.Height();
    std::array<std::int64_t, period> means;
    for (std::int32_t i = 0; i < period; ++i) {
        const std::int64_t smoothed =
            MedianOf3(sums[(i + period - 1) % period], sums[i], sums[(i + 1) % period]);
        means[i] = (smoothed + count / 2) / count;
    }
    const std::int64_t lowest = std::ranges::min(means);
    ColumnPattern pattern;
    std::ranges::transform(means, pattern.begin(),
                           [&](std::int64_t mean) { return ClampToSample(mean - lowest); });
    return pattern;
}

std::int32_t CCCDCorrection::MeasureDarkStatistics(double* standardDeviation) {
    std::ranges::copy(m_storedPattern, m_workingPattern.begin());
    Moments moments;
    for (std::int32_t row = m_darkRows.m_top; row < m_darkRows.m_bottom; ++row) {
        for (std::int32_t column = m_darkRows.m_left + 2; column < m_darkRows.m_right; ++column) {
            moments.Add(ImageRow(row)[column] - m_storedPattern[column % kPatternPeriod]);
        }
    }
    if (standardDeviation) *standardDeviation = moments.Deviation();
    return static_cast<std::int32_t>(std::lround(moments.Mean()));
}

std::int32_t CCCDCorrection::MeasureDarkRows(DarkCorrection mode, std::int32_t rows) {
    const std::int32_t endRow = std::exchange(m_darkRows.m_bottom, std::min(rows, m_frame.height));
    std::int32_t result = rows;
    if (mode == DarkCorrection::kBlackShotWithSmear) {
        m_storedPattern = ComputeColumnPattern();
        double deviation = 0;
        MeasureDarkStatistics(&deviation);
        result = static_cast<std::int32_t>(std::min(deviation, 32767.0));
    } else if (mode == DarkCorrection::kRowTrend) {
        std::ranges::copy(ComputeColumnPattern(), m_workingPattern.begin());
    }
    m_darkRows.m_bottom = endRow;
    return result;
}

// Each row's level is taken once, when the row is new: converting a row overwrites its margins.
double CCCDCorrection::MeasureRowTrend(std::int32_t firstRow, std::int32_t endRow) {
    const std::int32_t columns = m_darkColumns.m_right - m_darkColumns.m_left - 2;
    if (columns <= 0) return 0;
    endRow = std::min(endRow, m_frame.height);
    for (auto row = static_cast<std::int32_t>(m_rowLevels.size()); row < endRow; ++row) {
        std::int32_t sum = 0;
        for (std::int32_t i = 1; i <= columns; ++i) {
            sum += FilteredAt(row, m_darkColumns.m_left + i);
        }
        m_rowLevels.push_back(static_cast<double>(sum) / columns);
    }
    CLinearRegression line;
    for (std::int32_t row = firstRow; row < endRow; ++row) {
        line.Add(row, m_rowLevels[row]);
    }
    return line.Slope();
}

bool CCCDCorrection::BeginCorrection(DarkCorrection kind, std::int32_t rowsReceived) {
    m_kind = kind;
    m_rowLevels.clear();
    switch (kind) {
        case DarkCorrection::kNone:
            return true;
        case DarkCorrection::kBlackShotWithSmear:
            if (rowsReceived < std::min(kRowsForSmearTrend, m_frame.height) && !m_blackShot.empty())
                return false;
            BeginSmearCorrection(rowsReceived);
            break;
        case DarkCorrection::kRowTrend:
            m_darkLevel = MeasureLowestDarkColumn();
            m_rowSlope = MeasureRowTrend(m_darkColumns.m_top, rowsReceived);
            break;
        case DarkCorrection::kColumnOffsets:
        case DarkCorrection::kScaledBlackShot:
        case DarkCorrection::kSignedColumnOffsets:
            MeasureColumnOffsets();
            m_darkLevel = 0;
            UpdateCorrection(rowsReceived);
            break;
        default:
            return false;
    }
    m_lastCorrectedRow = 0;
    return true;
}

void CCCDCorrection::UpdateCorrection(std::int32_t rowsReceived) {
    if (m_kind == DarkCorrection::kBlackShotWithSmear) {
        UpdateSmearCorrection(rowsReceived);
    } else if (m_kind == DarkCorrection::kRowTrend || UsesColumnOffsets()) {
        m_rowSlope = std::clamp(MeasureRowTrend(m_darkColumns.m_top, rowsReceived), 0.0, kSteepestSlope);
    }
}

bool CCCDCorrection::UsesColumnOffsets() const {
    return m_kind == DarkCorrection::kColumnOffsets || m_kind == DarkCorrection::kScaledBlackShot ||
           m_kind == DarkCorrection::kSignedColumnOffsets;
}

std::uint16_t CCCDCorrection::MeasureLowestDarkColumn() const {
    if (m_frame.height < kRowsForReferences || m_darkColumns.Width() <= 2) return 0;
    std::uint16_t lowest = 65535;
    for (std::int32_t column = m_darkColumns.m_left + 1; column < m_darkColumns.m_right - 1; ++column) {
        lowest = std::min(lowest, FilteredAt(kReferenceRows[0], column));
    }
    return lowest;
}

CCCDCorrection::FixedPoint CCCDCorrection::ToFixedPoint(double factor) {
    if (factor <= 0) return {0, 0};
    if (factor == 1) return {1, 0};
    std::int32_t shift = 0;
    for (; factor < 16383 && shift < 15; ++shift) {
        factor *= 2;
    }
    return {static_cast<std::int32_t>(std::min(factor, 32767.0)), shift};
}

void CCCDCorrection::SetTrendFactor(double factor) {
    m_trendFactor = factor;
    m_cumulativePreShift = factor == 1 ? 0 : 8;
    m_cumulativeGain = ToFixedPoint(factor * (1 << m_cumulativePreShift));
}

// The noise of the masked rows tells how much dark current there is, compared with the black shot.
void CCCDCorrection::BeginSmearCorrection(std::int32_t rowsReceived) {
    std::ranges::fill(m_columnSums, 0);
    double deviation = 0;
    const std::int32_t mean = MeasureDarkStatistics(&deviation);
    const double blackFactor = Ratio(deviation, m_blackNoiseScale);
    const auto offset = static_cast<std::int32_t>(std::max(mean - m_blackRowScale * blackFactor, -65535.0));
    for (std::int32_t& level : m_workingPattern) {
        level += offset;
    }
    m_blackGain = ToFixedPoint(blackFactor);
    SetTrendFactor(Ratio(MeasureRowTrend(m_darkColumns.m_top, rowsReceived), m_blackRowScale));
    m_rowsAtLastUpdate = rowsReceived;
}

// Rescales the sums, so that the new factor makes no step in the picture.
void CCCDCorrection::UpdateSmearCorrection(std::int32_t rowsReceived) {
    constexpr std::int32_t trendRows = 5000;
    if (rowsReceived <= m_rowsAtLastUpdate) return;
    m_rowsAtLastUpdate = rowsReceived;
    const double factor =
        Ratio(MeasureRowTrend(std::max(0, rowsReceived - trendRows), rowsReceived), m_blackRowScale);
    if (factor == 0) return;
    for (std::uint32_t& sum : m_columnSums) {
        sum = static_cast<std::uint32_t>(
            std::clamp(sum * m_trendFactor / factor + 0.5, 0.0, double{UINT32_MAX}));
    }
    SetTrendFactor(factor);
}

bool CCCDCorrection::IsSoundReference(std::int32_t row, std::int32_t column) const {
    for (std::int32_t i = std::max(column - 1, 0); i <= std::min(column + 1, m_frame.width - 1); ++i) {
        if (IsDefect(row, i) || ImageRow(kReferenceRows[0] - 1)[i] >= kImplausibleDark) return false;
    }
    return ImageRow(row + 1)[column] < kFlooded;
}

void CCCDCorrection::MeasureColumnOffsets() {
    std::array<Moments, kPatternPeriod> classes;
    for (const std::int32_t row : kReferenceRows) {
        if (m_frame.height < kRowsForReferences) break;
        for (std::int32_t column = FirstReferenceColumn(); column < m_darkRows.m_right; ++column) {
            if (IsSoundReference(row, column)) classes[column % kPatternPeriod].Add(FilteredAt(row, column));
        }
    }
    for (std::int32_t column = 0; column < m_frame.width; ++column) {
        m_columnOffsets[column] = static_cast<std::uint16_t>(classes[column % kPatternPeriod].Mean());
    }
    for (const ColumnRamp& ramp : m_ramps) {
        if (ramp.firstRow != 0 || ramp.column >= m_frame.width) continue;
        m_columnOffsets[ramp.column] = ClampToSample(m_columnOffsets[ramp.column] - ramp.startValue);
    }
}

// Compares the fixed-pattern noise of the masked rows with that of the same rows of the black shot.
void CCCDCorrection::MeasureBlackScale(std::int32_t currentRow) {
    if (m_frame.height < kRowsForReferences) return;
    Moments image;
    Moments black;
    for (std::int32_t column = FirstReferenceColumn(); column < m_frame.EndColumn(); ++column) {
        if (IsDefect(kReferenceRows[0], column) || IsDefect(kReferenceRows[1], column)) continue;
        if (ImageRow(currentRow)[column] >= kFlooded) continue;
        for (const std::int32_t row : kReferenceRows) {
            const std::int32_t imageValue = static_cast<std::int16_t>(ImageRow(row)[column]);
            const std::int32_t blackValue = static_cast<std::int16_t>(BlackRow(row)[column]);
            if (std::abs(imageValue) >= kImplausibleDark || std::abs(blackValue) >= kImplausibleDark)
                continue;
            image.Add(imageValue);
            black.Add(blackValue);
        }
    }
    m_blackShotDarkNoise = ClampToSample(WithoutNoise(image.Deviation(), m_blackNoise));
    const double scale = Ratio(m_blackShotDarkNoise, WithoutNoise(black.Deviation(), m_blackNoise));
    m_blackScale = ClampToSample(scale * 4096 + 0.5);
}
