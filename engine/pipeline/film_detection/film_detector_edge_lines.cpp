// Which lines of a strip show a picture, and which lie in a gap between frames or outside of the film.
#include <algorithm>
#include <cmath>

#include "engine/pipeline/film_detection/film_detector.h"
#include "engine/pipeline/film_detection/film_diagnosis.h"

struct CFilmDetector::LineStatistics {
    std::array<std::int32_t, 3> means;
    std::array<std::int32_t, 3> deviations;
    // The deviations in per cent of the means, and their sum.
    std::array<double, 3> variations;
    double variationSum;
};

FilmFrameTracker::Line CFilmDetector::ClassifyLine() {
    std::array<std::int32_t, 3> means;
    const bool isEdgeLine = IsEdgeLine(means);
    return {m_lineCount, isEdgeLine, std::ranges::min(means) > kBrightLevel};
}

bool CFilmDetector::IsEdgeLine(std::array<std::int32_t, 3>& means) {
    const Edges edges = GetPixelLimits();
    const LineStatistics line = MeasureLine(edges);
    means = line.means;
    const bool isOutside = IsOutsideOfFilm(edges);
    const bool isEdgeLine = isOutside || IsFlat(line);
    if (WritesFilmDiagnosis()) {
        const std::int32_t angle = isOutside ? -1 : GetColorAngle(means, kFilmMaskColor);
        AppendFilmDiagnosis("OnEdge",
                            "Line: %i\t%i\t, Edge:%i\tPixlimits:\t%i\t%i\tColorAngle:\t%i\tVarSum:%.2f\t"
                            "ColorVar:\t%.2f\t%.2f\t%.2f\tColorMean:\t%i\t%i\t%i\n",
                            m_lineCount, m_passStart, isEdgeLine, edges.left, edges.right, angle,
                            isOutside ? -1.0 : line.variationSum, line.variations[0], line.variations[1],
                            line.variations[2], means[0], means[1], means[2]);
    }
    return isEdgeLine;
}

// The film is narrower than a millimetre, or much of it is bright light.
bool CFilmDetector::IsOutsideOfFilm(const Edges& edges) const {
    const std::int32_t width = edges.right - edges.left;
    if (width < 0 || width < 0.04 * m_setup.horizontalResolution) return true;
    std::int32_t brightPixels = 0;
    for (std::int32_t x = edges.left; x < edges.right; ++x) {
        const std::uint16_t* const pixel = &m_line[3 * x];
        brightPixels += std::min({pixel[0], pixel[1], pixel[2]}) >= kBrightLevel;
    }
    return brightPixels > width / 30;
}

// Looks at the middle of the film, away from the blur at its edges.
CFilmDetector::LineStatistics CFilmDetector::MeasureLine(const Edges& edges) {
    const std::int32_t start = m_setup.analysisStart;
    const std::int32_t length = m_setup.analysisLength;
    const std::int32_t left = std::clamp(edges.left, start, start + length / 8);
    const std::int32_t right = std::clamp(edges.right, start + 7 * length / 8, start + length);
    const std::int32_t first = left + length / 16;
    const std::int32_t pixelCount = std::max(right - left - length / 8, 1);
    LineStatistics line;
    line.variationSum = 0;
    for (std::int32_t channel = 0; channel < 3; ++channel) {
        m_lineStatistics.AddLine(m_line.data(), 3 * pixelCount, 3 * first + channel);
        const double mean = m_lineStatistics.GetMean();
        line.means[channel] = static_cast<std::int32_t>(mean);
        line.deviations[channel] = static_cast<std::int32_t>(std::sqrt(m_lineStatistics.GetVariance()));
        line.variations[channel] = mean < 1 ? 0 : 100 * line.deviations[channel] / mean;
        line.variationSum += line.variations[channel];
    }
    return line;
}

// Dark, or without a picture.
bool CFilmDetector::IsFlat(const LineStatistics& line) {
    constexpr std::int32_t maskAngle = 9;
    const bool isMask =
        m_setup.mayHaveMask && GetColorAngle(line.means, kFilmMaskColor) < maskAngle && line.means[0] > 6000;
    bool isFlat = isMask ? line.variationSum < 12
                         : std::ranges::max(line.variations) < 2 || std::ranges::max(line.deviations) < 15;
    // Between two slides the film is black. What is even and lighter belongs to the picture.
    constexpr std::int32_t blackest = 300;
    if (!m_setup.mayHaveMask) isFlat = isFlat && std::ranges::max(line.means) < blackest;
    if (isFlat) {
        m_lastFlatLine = m_lineCount;
        return true;
    }
    const bool isNearFlatLine =
        m_setup.mayHaveMask && m_lineCount - m_lastFlatLine < 5 && line.variationSum < 8;
    const std::int32_t darkLevel = m_correction == Correction::kNone ? 120 : 70;
    return isNearFlatLine || std::ranges::max(line.means) < darkLevel;
}
