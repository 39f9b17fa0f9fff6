// Finds where frames begin and end in a sequence of lines, of which each is either film or gap.
#pragma once

#include <cstdint>

class CFrameRuns {
public:
    enum class Event { kNothing, kFrameStarts, kFrameEnds };

    // A longer gap than this many lines ends a frame.
    explicit CFrameRuns(std::int32_t longestGap) : m_longestGap(longestGap) {}

    // Lines are numbered from 0 in the order in which they come.
    Event AddLine(bool isFilm) {
        const std::int32_t line = m_lineCount++;
        m_filmRun = isFilm ? m_filmRun + 1 : 0;
        if (m_isInFrame && isFilm) {
            ++m_filmLines;
            m_bottom = line + 1;
        } else if (m_isInFrame && line + 1 - m_bottom > m_longestGap) {
            m_isInFrame = false;
            return Event::kFrameEnds;
        } else if (!m_isInFrame && m_filmRun == kLinesToStart) {
            m_isInFrame = true;
            m_bottom = line + 1;
            m_top = m_bottom - kLinesToStart;
            m_filmLines = kLinesToStart;
            return Event::kFrameStarts;
        }
        return Event::kNothing;
    }

    bool IsInFrame() const { return m_isInFrame; }
    // Of the present frame, or of the last one: its first line, and the one after its last.
    std::int32_t GetTop() const { return m_top; }
    std::int32_t GetBottom() const { return m_bottom; }
    std::int32_t GetFilmLines() const { return m_filmLines; }

private:
    static constexpr std::int32_t kLinesToStart = 4;

    std::int32_t m_longestGap;
    std::int32_t m_lineCount = 0;
    std::int32_t m_filmRun = 0;
    bool m_isInFrame = false;
    std::int32_t m_top = 0;
    std::int32_t m_bottom = 0;
    std::int32_t m_filmLines = 0;
};
