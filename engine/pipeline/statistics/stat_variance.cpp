#include "engine/pipeline/statistics/stat_variance.h"

#include <algorithm>
#include <limits>

void CStatVariance::Init(std::int32_t lineCount, std::int32_t sampleSpan, std::int32_t stride) {
    m_sampleSpan = sampleSpan;
    m_stride = stride;
    m_linesAdded = 0;
    for (Record* record : {&m_variances, &m_means, &m_maxima, &m_minima}) {
        record->lines.assign(lineCount, 0);
        record->smallest = record->largest = 0;
    }
}

void CStatVariance::AddLine(const std::uint16_t* samples, std::int32_t sampleCount, std::int32_t first) {
    Measure<std::uint64_t>(samples, sampleCount, first, 65535, 0);
}

void CStatVariance::AddLine32(const std::uint32_t* samples, std::int32_t sampleCount, std::int32_t first) {
    // The squares of a long line are too large for whole numbers.
    Measure<double>(samples, sampleCount, first, std::numeric_limits<std::uint32_t>::max(), 0);
}

void CStatVariance::AddLineSigned(const std::int16_t* samples, std::int32_t sampleCount, std::int32_t first) {
    constexpr std::int64_t start = 32765;
    Measure<std::int64_t>(samples, sampleCount, first, start, -start);
}

template <typename Sum, typename Sample>
void CStatVariance::Measure(const Sample* samples, std::int32_t sampleCount, std::int32_t first,
                            std::int64_t highStart, std::int64_t lowStart) {
    const std::int32_t pixelCount = (sampleCount == 0 ? m_sampleSpan : sampleCount) / m_stride;
    Sum sum = 0;
    Sum squares = 0;
    auto minimum = static_cast<Sample>(highStart);
    auto maximum = static_cast<Sample>(lowStart);
    const Sample* sample = samples + first;
    for (std::int32_t i = 0; i < pixelCount; ++i, sample += m_stride) {
        const Sum value = *sample;
        sum += value;
        squares += value * value;
        minimum = std::min(minimum, *sample);
        maximum = std::max(maximum, *sample);
    }
    m_mean = m_variance = 0;
    m_minimum = minimum;
    m_maximum = maximum;
    if (pixelCount > 0) {
        const double total = static_cast<double>(sum);
        m_mean = total / pixelCount;
        m_variance = std::max((static_cast<double>(squares) - total * total / pixelCount) / pixelCount, 0.0);
    }
    Note(m_variances, m_variance);
    Note(m_means, m_mean);
    Note(m_maxima, static_cast<double>(m_maximum));
    Note(m_minima, static_cast<double>(m_minimum));
    ++m_linesAdded;
}

void CStatVariance::Note(Record& record, double value) const {
    if (m_linesAdded >= static_cast<std::int32_t>(record.lines.size())) return;
    constexpr double limit = std::numeric_limits<std::int32_t>::max();
    const auto whole = static_cast<std::int32_t>(std::min(value, limit));
    record.lines[m_linesAdded] = whole;
    record.smallest = m_linesAdded == 0 ? whole : std::min(record.smallest, whole);
    record.largest = m_linesAdded == 0 ? whole : std::max(record.largest, whole);
}
