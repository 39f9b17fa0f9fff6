// A pass over the lines of a scan, and what comes out of it.
#include "engine/pipeline/film_detection/film_detector.h"

#include <algorithm>
#include <cmath>

#include "common/hot_loop.h"
#include "engine/pipeline/lines/sample_levels.h"
#include "engine/pipeline/statistics/median.h"

namespace {

// --- Correcting and smoothing a line ---

std::uint16_t Limit(double level, double maximum) {
    // Limited before the conversion, which is undefined for a double that the integer type cannot
    // hold.
    return static_cast<std::uint16_t>(static_cast<std::int32_t>(std::min(std::max(level, 0.0), maximum)));
}

// Gains count in ten-thousandths.
constexpr double kGainUnit = 0.0001;

HOT_LOOP void CorrectPixels(const std::uint16_t* line, std::int32_t sampleCount, const float* gains,
                            const std::int32_t* offsets, double factor, std::uint16_t* output) {
    for (std::int32_t i = 0; i < sampleCount; ++i) {
        // The fraction of a gain is dropped before use.
        const double gain = static_cast<std::int32_t>(gains[i]);
        // A sample of 5000 with offset 200, gain 12000 and factor 1 comes to about 5760. Samples
        // below their offset turn negative and end at 0.
        output[i] = Limit((line[i] - offsets[i]) * gain * factor * kGainUnit, kMaxLevel);
    }
}

HOT_LOOP void CorrectChannels(const std::uint16_t* line, std::int32_t pixelCount,
                              const std::array<float, 3>& gains, std::int32_t offset, double factor,
                              std::uint16_t* output) {
    for (std::int32_t channel = 0; channel < 3; ++channel) {
        const double gain = static_cast<std::int32_t>(gains[channel]);
        for (std::int32_t i = channel; i < 3 * pixelCount; i += 3) {
            // Unlike the correction by pixels, this one lets levels rise to the full 16 bits.
            output[i] = Limit((line[i] - offset) * gain * factor * kGainUnit, 65535);
        }
    }
}

// The middle one of each sample and the same channel of two pixels on both sides.
HOT_LOOP void FindMedians(const std::uint16_t* samples, std::int32_t count, std::uint16_t* medians) {
    // Reads six samples before the first and six beyond the last, which the caller must provide.
    // The output needs a buffer of its own, or later medians would be taken from smoothed samples.
    for (std::int32_t i = 0; i < count; ++i) {
        const std::uint16_t a = samples[i - 6];
        const std::uint16_t b = samples[i - 3];
        const std::uint16_t c = samples[i + 3];
        const std::uint16_t d = samples[i + 6];
        // Neither the smallest nor the largest of four can be the middle one of five.
        const std::uint16_t e = std::max(std::min(a, b), std::min(c, d));
        const std::uint16_t f = std::min(std::max(a, b), std::max(c, d));
        // For 1, 9, 4, 6 around a sample of 5, e is 4 and f is 6, and the median of all five is 5.
        medians[i] = MedianOf3(e, f, samples[i]);
    }
}

}  // namespace

CFilmDetector::CFilmDetector(const Setup& setup)
    : m_histograms{CStatHistogram(0, 0, 1), CStatHistogram(0, 0, 1), CStatHistogram(0, 0, 1)},
      m_colors(1, 1, 0, 1),
      m_lineStatistics(0, 0, 3) {
    // The sizes given above are placeholders; Begin sets up the histograms with their real ranges.
    Init(setup);
}

CFilmDetector::~CFilmDetector() = default;

void CFilmDetector::Init(const Setup& setup) {
    m_setup = setup;
    if (m_setup.lineResolution == 0) m_setup.lineResolution = m_setup.horizontalResolution;
    m_line.resize(3 * std::size_t(m_setup.lineWidth));
    m_lineStatistics.Init(0, 3 * m_setup.lineWidth, 3);
    // Lines are ignored until Begin is called.
    m_active = false;
    m_film = {};
    // The line count runs on over several passes; Begin notes where its pass starts instead of
    // resetting it.
    m_lineCount = m_passStart = 0;
    m_edgeLine = -1;

    // Limits the edges and jump scores that are kept: at a line resolution of 50, no more than 500
    // of each. A negative resolution would turn into a huge size without the lower limit.
    m_mostRecords = static_cast<std::size_t>(std::max(10 * m_setup.lineResolution, 0.0f));
    m_leftEdges.clear();
    m_rightEdges.clear();
    m_jumpScores.clear();

    m_lastFlatLine = 0;
    m_frames.Init(m_setup.lineResolution);
}

void CFilmDetector::SetBinWidth(std::int32_t width) {
    m_binWidth = std::clamp(width, 1, 16);
}

void CFilmDetector::SetPixelCorrection(const float* gains, const std::int32_t* offsets, float factor) {
    // Both tables are needed, with an entry for each sample of a line. Only the pointers are kept,
    // so the tables must live as long as lines are corrected with them.
    m_correction = gains && offsets ? Correction::kPixels : Correction::kNone;
    m_pixelGains = gains;
    m_pixelOffsets = offsets;
    m_correctionFactor = factor;
}

void CFilmDetector::SetChannelCorrection(const std::array<float, 3>* gains, std::int32_t offset,
                                         float factor) {
    m_correction = gains ? Correction::kChannels : Correction::kNone;
    // Copied, so the caller's array may go away after the call.
    if (gains) m_channelGains = *gains;
    m_channelOffset = std::max(offset, 0);
    m_correctionFactor = factor;
}

void CFilmDetector::Begin() {
    // Results and records of the last pass are dropped here, but the corrections stay, and so does
    // m_frames, whose gap tracking runs on from pass to pass.
    m_passStart = m_lineCount;
    m_film = {};
    m_levels = {};
    m_edgeLine = -1;
    m_filmEdges = {};
    m_leftEdges.clear();
    m_rightEdges.clear();
    m_jumpScores.clear();

    constexpr std::uint16_t fullScale = kMaxLevel + 1;
    constexpr std::uint16_t colorBinWidth = 4;
    // The reduced range sets the histograms up for 120 to kBrightLevel instead of the full scale.
    const std::uint16_t maximum = m_setup.reducedRange ? kBrightLevel : fullScale;
    const std::int16_t minimum = m_setup.reducedRange ? 120 : 0;
    for (CStatHistogram& histogram : m_histograms) {
        histogram.Init(maximum, minimum, static_cast<std::uint16_t>(m_binWidth));
        histogram.Begin();
    }
    if (m_setup.countsColors) {
        m_colors.Init(fullScale, maximum, minimum, colorBinWidth);
        m_colors.Begin();
    }
    m_active = true;
}

void CFilmDetector::ProcessLine(const std::uint16_t* line) {
    // Has to come first: the statistics are taken from the smoothed line that it leaves in m_line.
    AddLine(line);
    CollectStatistics();
}

void CFilmDetector::AddLine(const std::uint16_t* line) {
    // Outside a pass a line isn't counted either.
    if (!m_active) return;
    ++m_lineCount;
    // The edges found so far belong to the line before.
    m_knowsLineEdges = false;
    if (m_correction == Correction::kNone) {
        SmoothLine(line);
    } else {
        CorrectLine(line);
        SmoothLine(m_correctedLine.data());
    }
}

void CFilmDetector::CorrectLine(const std::uint16_t* line) {
    // A buffer of its own keeps the caller's line unchanged; after the first line the size is
    // already right.
    m_correctedLine.resize(m_line.size());
    if (m_correction == Correction::kPixels) {
        CorrectPixels(line, 3 * m_setup.lineWidth, m_pixelGains, m_pixelOffsets, m_correctionFactor,
                      m_correctedLine.data());
    } else {
        CorrectChannels(line, m_setup.lineWidth, m_channelGains, m_channelOffset, m_correctionFactor,
                        m_correctedLine.data());
    }
}

// The two pixels at each end take the median that lies nearest.
void CFilmDetector::SmoothLine(const std::uint16_t* line) {
    const std::int32_t sampleCount = 3 * m_setup.lineWidth;
    std::uint16_t* const smooth = m_line.data();
    // The median reaches two pixels to each side, so it starts at the third pixel and ends at the
    // third from last. The line must be at least five pixels wide.
    FindMedians(line + 6, sampleCount - 12, smooth + 6);
    // Offsets in samples, so these are the two outermost pixels. In a line of 100 pixels, 98 and
    // 99 take the values of 97.
    for (const std::int32_t pixel : {0, 3}) {
        std::copy_n(smooth + 6, 3, smooth + pixel);
        std::copy_n(smooth + sampleCount - 9, 3, smooth + sampleCount - 3 - pixel);
    }
}

void CFilmDetector::CollectStatistics() {
    if (!m_active) return;
    // Only the analysis window counts from here on, though the whole line was smoothed.
    const std::uint16_t* const window = m_line.data() + 3 * m_setup.analysisStart;
    const std::int32_t sampleCount = 3 * m_setup.analysisLength;
    for (std::size_t channel = 0; channel < m_histograms.size(); ++channel) {
        m_histograms[channel].Add(window + channel, sampleCount, 3);
    }
    if (m_setup.countsColors) m_colors.Add(window, sampleCount);
    if (m_setup.tracksGaps) m_frames.TrackGaps(ClassifyLine());
    if (m_setup.findsEdges) CollectEdges();
    // The scores are stored line by line from the start of the pass, which lets FindEdgeLine read
    // the line's number from the index.
    if (m_setup.profilesJumps && m_jumpScores.size() < m_mostRecords) {
        constexpr std::int32_t gain = kMaxLevel + 1;
        m_jumpScores.push_back(m_jumps.Measure(window, m_setup.analysisLength, {gain, gain, gain}));
    }
}

// --- The film's edges ---

// An edge near the middle is no edge of the film.
void CFilmDetector::CollectEdges() {
    const std::int32_t start = m_setup.analysisStart;
    const std::int32_t length = m_setup.analysisLength;
    const Edges edges = GetPixelLimits();
    // With a window of 900 pixels from 100 on, a left edge must lie below 400 and a right one
    // above 700. A search that found no film returns the far end of the window and is dropped by
    // the same test.
    if (m_leftEdges.size() < m_mostRecords && edges.left < start + length / 3) {
        m_leftEdges.push_back(static_cast<std::uint16_t>(edges.left));
    }
    if (m_rightEdges.size() < m_mostRecords && edges.right > start + 2 * length / 3) {
        m_rightEdges.push_back(static_cast<std::uint16_t>(edges.right));
    }
}

CFilmDetector::Edges CFilmDetector::GetPixelLimits() {
    // Searched once for each line, however often it is asked for; AddLine clears the flag.
    if (!m_knowsLineEdges) m_lineEdges = {FindLeftEdge(), FindRightEdge()};
    m_knowsLineEdges = true;
    return m_lineEdges;
}

std::int32_t CFilmDetector::FindLeftEdge() const {
    return FindEdge(m_setup.analysisStart, m_setup.analysisStart + m_setup.analysisLength - 1);
}

std::int32_t CFilmDetector::FindRightEdge() const {
    // One past the last pixel, so that right less left is the width.
    return FindEdge(m_setup.analysisStart + m_setup.analysisLength - 1, m_setup.analysisStart) + 1;
}

// Walks from the middle outwards to the bright light beyond the film, and back until there is film for some
// pixels.
std::int32_t CFilmDetector::FindEdge(std::int32_t outermost, std::int32_t innermost) const {
    constexpr std::int32_t brightPixels = 10;
    constexpr std::int32_t filmPixels = 8;
    constexpr std::int32_t leastSum = 1000;
    const std::int32_t darkLevel = m_correction == Correction::kNone ? 120 : 60;
    // The order of the two ends gives the direction, so one search serves both edges.
    const std::int32_t inwards = outermost < innermost ? 1 : -1;

    std::int32_t x = m_setup.analysisStart + m_setup.analysisLength / 2;
    std::array<std::int32_t, 3> brightRuns{};
    // Stops only when all three channels have been bright for ten pixels in a row, so that a
    // scratch or a single bright colour doesn't pass for the light beyond the film. Without such
    // light the walk ends at the outermost pixel.
    while (x != outermost && std::ranges::min(brightRuns) < brightPixels) {
        for (std::int32_t channel = 0; channel < 3; ++channel) {
            const bool isBright = m_line[3 * x + channel] > kBrightLevel;
            brightRuns[channel] = isBright ? brightRuns[channel] + 1 : 0;
        }
        x -= inwards;
    }

    std::array<std::int32_t, 3> filmRuns{};
    std::array<std::int32_t, 3> sums{};
    for (;; x += inwards) {
        for (std::int32_t channel = 0; channel < 3; ++channel) {
            const std::int32_t level = m_line[3 * x + channel];
            const bool isFilm = level > darkLevel && level < kBrightLevel;
            filmRuns[channel] = isFilm ? filmRuns[channel] + 1 : 0;
            // Starts again with the run, so the sum holds the light of the current run alone.
            sums[channel] = isFilm ? sums[channel] + level : 0;
        }
        // One channel is enough for the run, but the light of all three counts for the sum. For
        // film that starts at pixel 200 with a level of 300 the answer is 207, the eighth pixel of
        // the run.
        const bool isFound =
            std::ranges::max(filmRuns) >= filmPixels && sums[0] + sums[1] + sums[2] >= leastSum;
        if (isFound || x == innermost) return x;
    }
}

// --- Results ---

void CFilmDetector::Evaluate() {
    // A second call changes nothing, and the results of the first one stay.
    if (!m_active) return;
    m_active = false;
    if (m_setup.countsColors) {
        m_colors.End();
        const auto measure = [this](CStatYccHistogram::Channel channel) {
            const auto level = [&](std::int32_t permille) {
                return m_colors.GetPercentileValue(permille, channel, true);
            };
            return FilmLevels::Difference{level(950), level(500), level(50)};
        };
        m_levels.red = measure(CStatYccHistogram::kRedDifference);
        m_levels.blue = measure(CStatYccHistogram::kBlueDifference);
    }
    bool hasFilmLevels = false;
    for (std::size_t channel = 0; channel < m_histograms.size(); ++channel) {
        CStatHistogram& histogram = m_histograms[channel];
        histogram.End();
        m_levels.highlight[channel] = histogram.GetPercentileValue(950, true);
        m_levels.shadow[channel] = histogram.GetPercentileValue(50, true);
        // One channel with enough samples in range is enough.
        hasFilmLevels |= histogram.GetInRangePercent() > 3.3f;
    }
    m_film = ClassifyFilm(m_levels, m_setup.countsColors);
    // Has to follow ClassifyFilm, which sets the whole result anew. The other flags may stay set,
    // so `found` must be asked first.
    m_film.found &= hasFilmLevels;

    if (m_setup.findsEdges) {
        const std::int32_t start = m_setup.analysisStart;
        // Without enough edges the film is taken to fill the whole analysis window.
        m_filmEdges = {GetMedian(m_leftEdges, start),
                       GetMedian(m_rightEdges, start + m_setup.analysisLength)};
    }
    if (m_setup.profilesJumps) m_edgeLine = FindEdgeLine();
}

// Some positions only may be chance: then it is the usual one.
std::int32_t CFilmDetector::GetMedian(const std::vector<std::uint16_t>& positions, std::int32_t usual) {
    constexpr std::size_t tooFew = 20;
    if (positions.size() <= tooFew) return usual;
    CStatHistogram histogram(static_cast<std::uint16_t>(m_setup.lineWidth), 0, 1);
    histogram.Add(positions.data(), static_cast<std::int32_t>(positions.size()), 1);
    // The median, so that a few stray lines don't shift the edge.
    return histogram.GetPercentileValue(500, true);
}

// Structure in the middle of the pass counts ten times as much as at its ends.
std::int32_t CFilmDetector::FindEdgeLine() const {
    const std::int32_t lineCount = m_lineCount - m_passStart;
    // Too few lines to tell an edge from chance.
    if (lineCount <= 20) return -1;
    constexpr std::int32_t margin = 5;
    const double half = lineCount / 2;
    // Lines of the pass are counted from 1.
    const std::int32_t end = std::min(lineCount - margin, static_cast<std::int32_t>(m_jumpScores.size()) + 1);
    double best = 0;
    std::int32_t bestLine = -1;
    for (std::int32_t line = margin; line < end; ++line) {
        const double weight = 1 + 9.0 * line * (lineCount - 1 - line) / (half * half);
        const double score = weight * m_jumpScores[line - 1];
        // The first of equal scores stays, and a score of 0 doesn't count, so a pass without any
        // structure gives -1.
        if (score <= best) continue;
        best = score;
        bestLine = line;
    }
    return bestLine;
}

std::int32_t CFilmDetector::GetFilmType(bool allowBlackAndWhite) const {
    if (!m_film.found) return -1;
    // Asked first, since a film can carry both flags.
    if (allowBlackAndWhite && m_film.isBlackAndWhite) return 2;
    return m_film.isColorNegative ? 1 : 0;
}

bool CFilmDetector::GetChannelLevels(std::array<std::int32_t, 3>& levels, std::int32_t permille) const {
    // The levels are left as they were. A film is found only by Evaluate, so the histograms are
    // complete when they are read below.
    if (!m_film.found) return false;
    for (std::size_t channel = 0; channel < levels.size(); ++channel) {
        levels[channel] = m_histograms[channel].GetPercentileValue(permille, true);
    }
    return true;
}
