// Where the frames of a film strip begin and end.
#include <algorithm>
#include <cmath>
#include <cstdio>

#include "engine/foundation/application_services.h"
#include "engine/foundation/stream_factory.h"
#include "engine/pipeline/film_detector.h"

namespace {

// A single line doesn't end a frame or a gap: so many must speak for it.
constexpr std::int32_t kLinesToChange = 5;

// A centimetre is converted to lines through the inch, as the resolutions are per inch: 2.54 cm at
// 300 lines per inch are 300 lines.
constexpr double kCentimetresPerInch = 2.54;

bool WritesDiagnosis() {
    constexpr std::int32_t diagnosisDebugValue = 40;
    return GetDebugValue(diagnosisDebugValue) == 40;
}

template <typename... Values>
void AppendDiagnosis(const char* fileName, const char* format, Values... values) {
    char text[400];
    const std::int32_t length = std::snprintf(text, sizeof text, format, values...);
    try {
        const std::unique_ptr<CStream> stream = gStreamFactory->OpenFirmwareFile(fileName);
        if (!stream->IsOK()) return;
        stream->Seek(stream->GetSize());
        // snprintf returns the length that the whole text needs, even when it had to cut it, so
        // the count is held to the 399 characters that the buffer can contain.
        stream->Write(text, std::min<std::int32_t>(length, sizeof text - 1));
    } catch (const std::exception&) {
        // A scan goes on without its diagnosis.
    }
}

}  // namespace

struct CFilmDetector::LineStatistics {
    std::array<std::int32_t, 3> means;
    std::array<std::int32_t, 3> deviations;
    // The deviations in per cent of the means, and their sum.
    std::array<double, 3> variations;
    double variationSum;
};

// --- Lines of film and lines without it ---

bool CFilmDetector::IsEdgeLine(std::array<std::int32_t, 3>& means) {
    const Edges edges = GetPixelLimits();
    const LineStatistics line = MeasureLine(edges);
    // The means go out for lines outside the film too, since TrackFrameGaps finds the end of the
    // strip by them.
    means = line.means;
    const bool isOutside = IsOutsideOfFilm(edges);
    // IsFlat also remembers the last flat line. It isn't asked about a line outside the film, so
    // bare light can't take that place.
    const bool isEdgeLine = isOutside || IsFlat(line);
    if (WritesDiagnosis()) {
        const std::int32_t angle = isOutside ? -1 : GetColorAngle(means, kFilmMaskColor);
        AppendDiagnosis("OnEdge",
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
    // Each edge can take away an eighth of the analysis range at most, and a further sixteenth is
    // left out on both sides. With start 0, length 1600 and edges at 100 and 1500, pixels 200 to
    // 1399 are measured.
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
        // The deviation is a whole number by now: 3.9 at a mean of 100 gives 3 per cent. A mean
        // below 1 gives 0 instead of a division by nearly nothing.
        line.variations[channel] = mean < 1 ? 0 : 100 * line.deviations[channel] / mean;
        line.variationSum += line.variations[channel];
    }
    return line;
}

// Dark, or without a picture.
bool CFilmDetector::IsFlat(const LineStatistics& line) {
    constexpr std::int32_t maskAngle = 9;
    // Lines in the colour of the mask are judged by the sum of their variations. For others all
    // three channels must be even, in per cent or, which helps dark lines, in absolute terms.
    const bool isMask = GetColorAngle(line.means, kFilmMaskColor) < maskAngle && line.means[0] > 6000;
    const bool isFlat = isMask
                            ? line.variationSum < 12
                            : std::ranges::max(line.variations) < 2 || std::ranges::max(line.deviations) < 15;
    if (isFlat) {
        m_lastFlatLine = m_lineCount;
        return true;
    }
    const bool isNearFlatLine = m_lineCount - m_lastFlatLine < 5 && line.variationSum < 8;
    const std::int32_t darkLevel = m_correction == Correction::kNone ? 120 : 70;
    return isNearFlatLine || std::ranges::max(line.means) < darkLevel;
}

// --- Frames and the gaps between them ---

void CFilmDetector::EnterState(FrameState state, std::int32_t lineCount, std::int32_t anchorLine) {
    // The anchor has two uses: TrackFrameGaps keeps in it the last line that fits the state,
    // TrackFramesByCount the last one that speaks against it, with 0 for none yet.
    m_frameState = state;
    m_stateLines = lineCount;
    m_anchorLine = anchorLine;
    m_isGapRecorded = false;
}

// Follows a strip and collects its gaps in m_gaps. The factor contains a quarter, so a gap counts
// from a quarter of its nominal length on: 0.2 cm at 300 lines per inch are 23 lines, and 5 are
// enough.
void CFilmDetector::TrackFrameGaps() {
    constexpr double quarterInchesPerCentimetre = 0.0984251968503937;
    const auto shortestGap =
        static_cast<std::int32_t>(m_setup.lineResolution * m_gapLength * quarterInchesPerCentimetre);
    std::array<std::int32_t, 3> means;
    const bool isEdgeLine = IsEdgeLine(means);
    ++m_stateLines;
    if (m_frameState == kInFrame) {
        FollowFrame(isEdgeLine, shortestGap);
    } else {
        FollowGap(isEdgeLine, shortestGap);
    }
    if (!m_isStripEnd && m_lineCount > 16 * shortestGap) {
        m_isStripEnd = std::ranges::min(means) > kBrightLevel;
    }
}

void CFilmDetector::FollowFrame(bool isEdgeLine, std::int32_t shortestGap) {
    if (isEdgeLine) {
        if (m_anchorLine + kLinesToChange < m_lineCount) EnterState(kInGap, kLinesToChange, m_lineCount);
        return;
    }
    m_anchorLine = m_lineCount;
    if (m_hasFrameContent || m_stateLines <= 16 * shortestGap) return;
    // The first long frame withdraws a strip end that was seen in the light ahead of it; the flag
    // keeps later frames from doing so.
    m_hasFrameContent = true;
    m_isStripEnd = false;
}

void CFilmDetector::FollowGap(bool isEdgeLine, std::int32_t shortestGap) {
    if (isEdgeLine) {
        m_anchorLine = m_lineCount;
    } else if (m_anchorLine + kLinesToChange < m_lineCount) {
        if (WritesDiagnosis() && m_stateLines > shortestGap) {
            AppendDiagnosis("snp", "%i\t%i\t%i\n", m_lineCount, m_lineCount - m_stateLines, m_anchorLine);
        }
        EnterState(kInFrame, kLinesToChange, m_lineCount);
        return;
    }
    // A gap is listed as soon as it is long enough, while still open, and its end then moves along
    // with the lines. A shorter one leaves no entry.
    if (m_isGapRecorded) {
        m_gaps.back().end = m_lineCount;
    } else if (m_stateLines >= shortestGap) {
        m_gaps.push_back({m_lineCount - m_stateLines, m_anchorLine});
        m_isGapRecorded = true;
    }
}

std::int32_t CFilmDetector::ToLines(double centimetres) const {
    return static_cast<std::int32_t>(centimetres * m_setup.lineResolution / kCentimetresPerInch);
}

float CFilmDetector::GetFrameLength() const {
    const std::int32_t frame = ToLines(m_frameLength);
    const std::int32_t gap = ToLines(m_gapLength);
    // What is cut off belongs to the gap.
    const std::int32_t margin = ToLines(m_gapLength < 0.18f ? 0.12 : 0.6 * m_gapLength);
    const double longestFrame = frame + 1.5 * gap;

    double end = m_lineCount - margin;
    if (!m_gaps.empty()) {
        const Gap& first = m_gaps.front();
        const auto endOf = [gap](const Gap& g) { return g.end - g.start > gap ? g.start + gap : g.end; };
        end = endOf(first);
        // An end this early means that the gap lies ahead of the frame, so the longest frame
        // behind it is the first guess.
        if (end < gap) end = first.end + longestFrame;
        for (std::size_t i = 1; i < m_gaps.size(); ++i) {
            const Gap& next = m_gaps[i];
            const std::int32_t distance = next.end - first.start;
            // Take a frame of 350, a gap of 50 and a margin of 30 lines, so 425 for the longest
            // frame. Gaps from 0 to 20 and from 390 to 440 are 440 apart, more than 380, and 440
            // is within 20 + 425: the end is 440, the result 410 lines.
            if (distance > margin + frame) {
                end = next.end <= first.end + longestFrame ? next.end : frame + gap + first.end;
                if (distance > longestFrame) break;
            } else if (end > frame + gap) {
                end = endOf(next);
            }
        }
    }
    return static_cast<float>((end - margin) * kCentimetresPerInch / m_setup.lineResolution);
}

// --- One frame, by counting ---

void CFilmDetector::TrackFramesByCount() {
    constexpr double inchesToCount = 0.02624671916010499;
    std::array<std::int32_t, 3> means;
    const bool isEdgeLine = IsEdgeLine(means);
    const auto linesToCount = static_cast<std::int32_t>(m_setup.lineResolution * inchesToCount);
    // The lines to count cover two thirds of a millimetre, 7 lines at 300 per inch. Closing a gap
    // takes half of them, here 3, and the lowest resolutions still need one.
    const std::int32_t linesWanted = std::max(m_frameState == kInGap ? linesToCount / 2 : linesToCount, 1);
    if (m_frameState != kGapClosed) {
        // A frame is left by lines without film, a gap by lines with it.
        if (isEdgeLine == (m_frameState == kInFrame)) {
            ++m_stateLines;
            m_anchorLine = m_lineCount;
        } else if (m_anchorLine != 0) {
            // A contrary line within five lines of the last supporting one counts along, so a
            // single misjudged line doesn't start the count afresh.
            m_stateLines = m_anchorLine + kLinesToChange < m_lineCount ? 0 : m_stateLines + 1;
        }
        if (m_stateLines == linesWanted) LeaveCountedState();
    }
    if (WritesDiagnosis()) {
        AppendDiagnosis("snp", "%i\t%i\t%i\t%i\t%i\t%i\t%i\n", m_lineCount, m_frameState, isEdgeLine,
                        m_anchorLine, m_stateLines, m_gapStart, m_gapEnd);
    }
}

void CFilmDetector::LeaveCountedState() {
    const std::int32_t changeLine = m_lineCount - m_stateLines;
    if (m_frameState == kBeforeFilm) {
        EnterState(kInFrame, 0, 0);
    } else if (m_frameState == kInFrame) {
        m_gapStart = changeLine;
        // This end is provisional, but already behind the start, so GetFramePosition can answer
        // with it while the gap is open.
        m_gapEnd = m_lineCount;
        EnterState(kInGap, 0, 0);
    } else {
        m_gapEnd = changeLine;
        // TrackFramesByCount counts nothing in this state, so the end of the gap stays as it is.
        m_frameState = kGapClosed;
    }
}

float CFilmDetector::GetFramePosition() const {
    const auto toCentimetres = [this](std::int32_t lines) {
        return static_cast<float>(lines * kCentimetresPerInch / m_setup.lineResolution);
    };
    switch (m_frameState) {
        case kBeforeFilm:
            return 0;
        case kInFrame:
            return toCentimetres(m_anchorLine != 0 ? m_anchorLine : m_lineCount);
        case kInGap:
            if (m_gapEnd > m_gapStart) return toCentimetres(m_gapEnd);
            if (m_anchorLine != 0) return toCentimetres(m_anchorLine - m_stateLines);
            return toCentimetres(m_gapStart) + 0.1f;
        case kGapClosed:
            return toCentimetres(m_gapEnd);
    }
    return 0;
}
