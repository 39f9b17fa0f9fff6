// Subtracting the dark signal, row by row.
#include <algorithm>

#include "common/hot_loop.h"
#include "engine/rawprocessing/corrections/ccd_correction.h"
#include "engine/rawprocessing/rgb_image.h"

namespace {

std::int32_t ScaledBlack(std::uint16_t black, std::int32_t scale) {
    return static_cast<std::int16_t>(black) * scale >> 12;
}

HOT_LOOP std::uint16_t Highest(const std::uint16_t* samples, std::int32_t first, std::int32_t end) {
    std::uint16_t highest = 0;
    for (std::int32_t column = first; column < end; ++column) {
        highest = std::max(highest, samples[column]);
    }
    return highest;
}

struct BlackShotRow {
    const std::uint16_t* offsets;
    const std::uint16_t* black;
    const std::uint16_t* flat;
    std::int32_t blackScale;
    std::array<std::uint32_t, 2> gains;
};

HOT_LOOP std::array<std::uint32_t, 2> ConvertWithBlackShot(std::uint16_t* __restrict samples,
                                                           std::int32_t first, std::int32_t end,
                                                           BlackShotRow row) {
    std::uint32_t sum = 0;
    std::uint32_t oddSum = 0;
    for (std::int32_t column = first; column < end; ++column) {
        const std::uint32_t signal = std::max(
            samples[column] - row.offsets[column] - ScaledBlack(row.black[column], row.blackScale), 0);
        const auto flattened = static_cast<std::uint32_t>(std::uint64_t{signal} * row.flat[column] >> 15);
        const std::uint32_t gain = column & 1 ? row.gains[1] : row.gains[0];
        const auto value =
            std::min(static_cast<std::uint32_t>(std::uint64_t{flattened} * gain >> 13), 0xFFFEU);
        samples[column] = static_cast<std::uint16_t>(value);
        sum += value;
        oddSum += column & 1 ? value : 0;
    }
    return {sum - oddSum, oddSum};
}

}  // namespace

void CCCDCorrection::ReportClipped(std::int32_t row, std::int32_t firstColumn, std::int32_t endColumn,
                                   const ClipReport& report) const {
    const std::uint16_t* samples = ImageRow(row);
    if (!report || Highest(samples, firstColumn, endColumn) < kClipLevel) return;
    for (std::int32_t column = firstColumn; column < endColumn; ++column) {
        if (samples[column] >= kClipLevel) report(row, column);
    }
}

void CCCDCorrection::CorrectRow(std::int32_t row) {
    if (row <= m_lastCorrectedRow || row >= m_frame.height) return;
    m_lastCorrectedRow = row;
    if (m_kind == DarkCorrection::kBlackShotWithSmear) {
        SubtractSmear(row);
    } else if (m_kind == DarkCorrection::kRowTrend) {
        SubtractRowTrend(row);
    } else if (UsesColumnOffsets()) {
        SubtractColumnOffsets(row);
    }
}

void CCCDCorrection::SubtractSmear(std::int32_t row) {
    if (m_blackShot.empty()) return;
    std::uint16_t* samples = ImageRow(row);
    const std::uint16_t* black = BlackRow(row);
    const std::uint16_t* flat = FlatRow(row);
    for (std::int32_t column = m_frame.leftMargin; column < m_frame.EndColumn(); ++column) {
        const std::int64_t sum = m_columnSums[column] += black[column];
        const std::int64_t dark =
            m_workingPattern[column % kPatternPeriod] +
            (black[column] * m_blackGain.value >> m_blackGain.shift) +
            ((sum >> m_cumulativePreShift) * m_cumulativeGain.value >> m_cumulativeGain.shift);
        samples[column] = ClampToSample((samples[column] - dark) * flat[column] >> 15);
    }
}

void CCCDCorrection::SubtractRowTrend(std::int32_t row) {
    std::uint16_t* samples = ImageRow(row);
    const std::int32_t level = ClampToSample(m_darkLevel);
    for (std::int32_t column = m_frame.leftMargin; column < m_frame.EndColumn(); ++column) {
        samples[column] = ClampToSample(samples[column] - level - m_workingPattern[column % kPatternPeriod]);
    }
    m_darkLevel += m_rowSlope;
}

void CCCDCorrection::SubtractColumnOffsets(std::int32_t row) {
    const bool withBlackShot = m_kind == DarkCorrection::kScaledBlackShot;
    if (withBlackShot && row == m_frame.topMargin - 1) MeasureBlackScale(row);

    const std::int32_t blackScale = withBlackShot && row >= m_frame.topMargin ? m_blackScale : 0;
    const bool isSigned = m_kind != DarkCorrection::kColumnOffsets;
    const std::int32_t lowest = isSigned ? -32768 : 0;
    const std::int32_t highest = isSigned ? 32767 : 65535;
    std::uint16_t* samples = ImageRow(row);
    const std::uint16_t* black = BlackRow(row);
    for (std::int32_t column = m_frame.leftMargin; column < m_frame.EndColumn(); ++column) {
        const std::int32_t signal =
            samples[column] - m_columnOffsets[column] - ScaledBlack(black[column], blackScale);
        samples[column] = static_cast<std::uint16_t>(std::clamp(signal, lowest, highest));
    }
    AdvanceDarkLevel();
    if (withBlackShot) ApplyRamps(row);
}

std::array<std::uint32_t, 2> CCCDCorrection::CorrectRowWithBlackShot(
    std::int32_t row, const std::array<std::uint32_t, 2>& gains, const ClipReport& reportClipped) {
    if (row <= m_lastCorrectedRow || row >= m_frame.height) return {};
    m_lastCorrectedRow = row;
    AdvanceDarkLevel();
    ReportClipped(row, m_frame.leftMargin, m_frame.EndColumn(), reportClipped);
    const auto sums =
        ConvertWithBlackShot(ImageRow(row), m_frame.leftMargin, m_frame.EndColumn(),
                             {m_columnOffsets.data(), BlackRow(row), FlatRow(row), m_blackScale, gains});
    ApplyRamps(row);
    return sums;
}

// The offsets follow the dark level in whole steps.
void CCCDCorrection::AdvanceDarkLevel() {
    const auto before = static_cast<std::int32_t>(m_darkLevel);
    m_darkLevel += m_rowSlope;
    const std::int32_t step = static_cast<std::int32_t>(m_darkLevel) - before;
    if (step <= 0) return;
    for (std::uint16_t& offset :
         std::span(m_columnOffsets).subspan(m_frame.leftMargin, m_frame.ActiveWidth())) {
        offset = ClampToSample(offset + step);
    }
}

void CCCDCorrection::ApplyRamps(std::int32_t row) {
    for (const ColumnRamp& ramp : m_ramps) {
        if (row < ramp.firstRow || row >= ramp.endRow || ramp.column >= m_frame.width) continue;
        const std::int64_t fall = ramp.endValue - ramp.startValue;
        const std::int32_t rows = ramp.endRow - ramp.firstRow;
        const std::int32_t done = row - ramp.firstRow;
        std::uint16_t& offset = m_columnOffsets[ramp.column];
        if (done * fall / rows < (done + 1) * fall / rows && offset > 0) --offset;
    }
}
