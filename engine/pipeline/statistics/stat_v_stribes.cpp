#include "engine/pipeline/statistics/stat_v_stribes.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "common/hot_loop.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/application/debug_values.h"
#include "engine/pipeline/statistics/stat_variance.h"

namespace {

HOT_LOOP void AddSamples(const std::uint16_t* line, std::int32_t count, std::uint32_t* sums) {
    for (std::int32_t i = 0; i < count; ++i) {
        sums[i] += line[i];
    }
}

// Compares each sample with the same channel of the neighbouring pixels.
HOT_LOOP std::int32_t FollowTrends(const std::uint16_t* line, std::int32_t count, std::int16_t threshold,
                                   std::int16_t* trends) {
    std::int32_t saturated = 0;
    for (std::int32_t i = 3; i < count - 3; ++i) {
        const std::int16_t trend = trends[i];
        const std::uint16_t higherNeighbor = std::max(line[i - 3], line[i + 3]);
        const std::uint16_t lowerNeighbor = std::min(line[i - 3], line[i + 3]);
        const std::int16_t peakTrend = line[i] > higherNeighbor ? std::max<std::int16_t>(trend, 0) + 1 : 0;
        const std::int16_t troughTrend = line[i] < lowerNeighbor ? std::min<std::int16_t>(trend, 0) - 1 : 0;
        const bool isSaturated = std::abs(trend) >= threshold;
        trends[i] = isSaturated ? trend : static_cast<std::int16_t>(peakTrend + troughTrend);
        saturated += isSaturated;
    }
    return saturated;
}

std::int16_t ToInt16(std::int64_t value) {
    using Limits = std::numeric_limits<std::int16_t>;
    return static_cast<std::int16_t>(std::clamp<std::int64_t>(value, Limits::min(), Limits::max()));
}

}  // namespace

CStatVStribes::CStatVStribes(std::int32_t samplesPerLine)
    : m_columns(samplesPerLine),
      m_differences(samplesPerLine),
      m_highPass(samplesPerLine),
      m_trends(samplesPerLine) {}

std::int32_t CStatVStribes::GetThreshold() {
    constexpr std::int32_t usualThreshold = 19;
    const std::int32_t chosen = GetDebugValue(DebugValue::kStripeThreshold);
    return chosen != 0 ? std::min<std::int32_t>(chosen, std::numeric_limits<std::int16_t>::max())
                       : usualThreshold;
}

void CStatVStribes::Begin() {
    std::fill(m_columns.begin(), m_columns.end(), 0);
    std::fill(m_trends.begin(), m_trends.end(), 0);
    m_maxima = m_minima = m_deviations = {};
    m_linesAdded = 0;
    m_active = true;
}

std::int32_t CStatVStribes::AddLine(const std::uint16_t* line) {
    if (!m_active) return 0;
    const auto count = static_cast<std::int32_t>(m_columns.size());
    AddSamples(line, count, m_columns.data());
    ++m_linesAdded;
    return FollowTrends(line, count, static_cast<std::int16_t>(GetThreshold()), m_trends.data());
}

void CStatVStribes::End() {
    if (!m_active) return;
    m_active = false;
    for (std::uint32_t& column : m_columns) {
        column /= std::max(m_linesAdded, 1);
    }
    FilterColumns();
    Summarize();
}

void CStatVStribes::FilterColumns() {
    const auto count = static_cast<std::int32_t>(m_columns.size());
    for (std::int32_t i = 0; i < count; ++i) {
        const bool hasNext = i + 3 < count;
        m_differences[i] = hasNext ? ToInt16(std::int64_t{m_columns[i]} - m_columns[i + 3]) : 0;
    }
    const auto difference = [&](std::int32_t i) { return i >= 0 && i < count ? m_differences[i] : 0; };
    for (std::int32_t i = 0; i < count; ++i) {
        m_highPass[i] =
            ToInt16(2 * (difference(i) - difference(i - 3)) + difference(i + 3) - difference(i - 6));
    }
}

void CStatVStribes::Summarize() {
    const auto count = static_cast<std::int32_t>(m_highPass.size());
    CStatVariance variance(0, count, 3);
    for (std::int32_t channel = 0; channel < 3; ++channel) {
        variance.AddLineSigned(m_highPass.data(), 0, channel);
        m_maxima[channel] = ToInt16(variance.GetMaximum());
        m_minima[channel] = ToInt16(variance.GetMinimum());
        m_deviations[channel] = ToInt16(static_cast<std::int64_t>(std::sqrt(variance.GetVariance())));
    }
}
