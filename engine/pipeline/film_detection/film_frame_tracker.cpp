/*
 * Turns the verdict on each line, edge line or picture, into frames and gaps with a small state
 * machine. TrackGaps records a list of gaps, from which GetFrameLength works out where the present
 * frame ends; TrackByCount follows one frame and the gap after it for GetFramePosition. Both ways
 * use the same state, line count and anchor line, so mixing them in a scan would spoil the counts.
 * Init comes first, since its resolution converts between centimetres and lines.
 */
#include "engine/pipeline/film_detection/film_frame_tracker.h"

#include <algorithm>
#include <utility>

#include "engine/pipeline/film_detection/film_diagnosis.h"

namespace {

// A single line doesn't end a frame or a gap: so many must speak for it.
constexpr std::int32_t kLinesToChange = 5;

constexpr double kCentimetresPerInch = 2.54;

}  // namespace

void FilmFrameTracker::Init(float lineResolution) {
    // A fresh tracker replaces this one, so no gap or flag of the last scan reaches the next.
    FilmFrameTracker begun;
    begun.m_lineResolution = lineResolution;
    begun.SetLengths(m_frameLength, m_gapLength);
    *this = std::move(begun);
}

void FilmFrameTracker::SetLengths(float frameLength, float gapLength) {
    m_frameLength = frameLength;
    m_gapLength = gapLength;
}

void FilmFrameTracker::EnterState(State state, std::int32_t lineCount, std::int32_t anchorLine) {
    m_state = state;
    m_stateLines = lineCount;
    m_anchorLine = anchorLine;
    // The next gap then gets an entry of its own instead of moving the last one's end.
    m_isGapRecorded = false;
}

// --- Frames and the gaps between them ---

void FilmFrameTracker::TrackGaps(const Line& line) {
    constexpr double quarterInchesPerCentimetre = 0.0984251968503937;
    // A quarter of the usual gap, rounded down: 300 lines per inch and 0.25 centimetres make 7
    // lines.
    const auto shortestGap =
        static_cast<std::int32_t>(m_lineResolution * m_gapLength * quarterInchesPerCentimetre);
    ++m_stateLines;
    if (m_state == kInFrame) {
        FollowFrame(line, shortestGap);
    } else {
        FollowGap(line, shortestGap);
    }
    // With a shortest gap of 7, the first 112 lines can't end the strip. Once set, the flag stays
    // until FollowFrame first finds frame content.
    if (!m_isStripEnd && line.number > 16 * shortestGap) m_isStripEnd = line.isLight;
}

void FilmFrameTracker::FollowFrame(const Line& line, std::int32_t shortestGap) {
    if (line.isEdgeLine) {
        if (m_anchorLine + kLinesToChange < line.number) EnterState(kInGap, kLinesToChange, line.number);
        return;
    }
    m_anchorLine = line.number;
    if (m_hasFrameContent || m_stateLines <= 16 * shortestGap) return;
    m_hasFrameContent = true;
    m_isStripEnd = false;
}

void FilmFrameTracker::FollowGap(const Line& line, std::int32_t shortestGap) {
    const std::int32_t start = line.number - m_stateLines;
    if (line.isEdgeLine) {
        m_anchorLine = line.number;
    } else if (m_anchorLine + kLinesToChange < line.number) {
        if (WritesFilmDiagnosis() && m_stateLines > shortestGap) {
            AppendFilmDiagnosis("snp", "%i\t%i\t%i\n", line.number, start, m_anchorLine);
        }
        EnterState(kInFrame, kLinesToChange, line.number);
        return;
    }
    if (m_isGapRecorded) {
        // The end also moves over the picture lines, up to five, that precede the change to a
        // frame.
        m_gaps.back().end = line.number;
    } else if (m_stateLines >= shortestGap) {
        m_gaps.push_back({start, m_anchorLine});
        m_isGapRecorded = true;
    }
}

std::int32_t FilmFrameTracker::ToLines(double centimetres) const {
    return static_cast<std::int32_t>(centimetres * m_lineResolution / kCentimetresPerInch);
}

float FilmFrameTracker::GetFrameLength(std::int32_t lineCount) const {
    const std::int32_t frame = ToLines(m_frameLength);
    const std::int32_t gap = ToLines(m_gapLength);
    // What is cut off belongs to the gap.
    const std::int32_t margin = ToLines(m_gapLength < 0.18f ? 0.12 : 0.6 * m_gapLength);
    const double longestFrame = frame + 1.5 * gap;

    double end = lineCount - margin;
    if (!m_gaps.empty()) {
        const Gap& first = m_gaps.front();
        const auto endOf = [gap](const Gap& g) { return g.end - g.start > gap ? g.start + gap : g.end; };
        end = endOf(first);
        // A first gap that ends this early lies before the frame, whose end is then estimated.
        // With 350 lines for a frame, 25 for a gap and a first gap from 0 to 20, that is 20 +
        // 387.5 = 407.5.
        if (end < gap) end = first.end + longestFrame;
        for (std::size_t i = 1; i < m_gaps.size(); ++i) {
            const Gap& next = m_gaps[i];
            const std::int32_t distance = next.end - first.start;
            if (distance > margin + frame) {
                // A next gap from 365 to 390 then replaces the estimate: 390 exceeds 15 + 350 and
                // stays below 407.5. One ending beyond that limit gives 350 + 25 + 20 = 395.
                end = next.end <= first.end + longestFrame ? next.end : frame + gap + first.end;
                if (distance > longestFrame) break;
            } else if (end > frame + gap) {
                end = endOf(next);
            }
        }
    }
    return static_cast<float>((end - margin) * kCentimetresPerInch / m_lineResolution);
}

// --- One frame, by counting ---

void FilmFrameTracker::TrackByCount(const Line& line) {
    constexpr double inchesToCount = 0.02624671916010499;
    const auto linesToCount = static_cast<std::int32_t>(m_lineResolution * inchesToCount);
    // At 300 lines per inch a change takes 7 lines, but only 3 in a gap.
    const std::int32_t linesWanted = std::max(m_state == kInGap ? linesToCount / 2 : linesToCount, 1);
    if (m_state != kGapClosed) {
        // A frame is left by lines without film, a gap by lines with it.
        if (line.isEdgeLine == (m_state == kInFrame)) {
            ++m_stateLines;
            m_anchorLine = line.number;
        } else if (m_anchorLine != 0) {
            // Up to five contrary lines are counted along, so the count still reaches back to
            // where the change began. After more of them it starts anew.
            m_stateLines = m_anchorLine + kLinesToChange < line.number ? 0 : m_stateLines + 1;
        }
        if (m_stateLines == linesWanted) LeaveCountedState(line.number);
    }
    if (WritesFilmDiagnosis()) {
        AppendFilmDiagnosis("snp", "%i\t%i\t%i\t%i\t%i\t%i\t%i\n", line.number, m_state, line.isEdgeLine,
                            m_anchorLine, m_stateLines, m_gapStart, m_gapEnd);
    }
}

void FilmFrameTracker::LeaveCountedState(std::int32_t line) {
    const std::int32_t changeLine = line - m_stateLines;
    if (m_state == kBeforeFilm) {
        EnterState(kInFrame, 0, 0);
    } else if (m_state == kInFrame) {
        m_gapStart = changeLine;
        m_gapEnd = line;
        EnterState(kInGap, 0, 0);
    } else {
        m_gapEnd = changeLine;
        // TrackByCount counts no further from here, which keeps the measured gap.
        m_state = kGapClosed;
    }
}

float FilmFrameTracker::GetFramePosition(std::int32_t lineCount) const {
    const auto toCentimetres = [this](std::int32_t lines) {
        return static_cast<float>(lines * kCentimetresPerInch / m_lineResolution);
    };
    switch (m_state) {
        case kBeforeFilm:
            return 0;
        case kInFrame:
            // Once an edge line has been seen, the position waits there instead of following the
            // scan.
            return toCentimetres(m_anchorLine != 0 ? m_anchorLine : lineCount);
        case kInGap:
            if (m_gapEnd > m_gapStart) return toCentimetres(m_gapEnd);
            if (m_anchorLine != 0) return toCentimetres(m_anchorLine - m_stateLines);
            return toCentimetres(m_gapStart) + 0.1f;
        case kGapClosed:
            return toCentimetres(m_gapEnd);
    }
    return 0;
}
