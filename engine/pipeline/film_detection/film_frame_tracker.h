// Follows the frames of a film strip and the gaps between them while its lines arrive. The film detector owns
// a tracker and tells it what kind of line each one is.
//
// TrackGaps sees a whole strip, TrackByCount one frame; a scan uses one of them.
#pragma once

#include <cstdint>
#include <vector>

class FilmFrameTracker {
public:
    // Begins a scan. The lengths stay.
    void Init(float lineResolution);
    // What frames and gaps measure, in centimetres.
    void SetLengths(float frameLength, float gapLength);

    struct Line {
        // Counted from the start of the scan.
        std::int32_t number;
        // In a gap or outside of the film.
        bool isEdgeLine;
        // As bright as the lamp without film in front of it.
        bool isLight;
    };
    void TrackGaps(const Line& line);
    void TrackByCount(const Line& line);

    // --- After TrackGaps ---

    // From the start of the scan to the end of the present frame, in centimetres.
    float GetFrameLength(std::int32_t lineCount) const;
    // A frame has been seen; the film has ended.
    bool HasFrameContent() const { return m_hasFrameContent; }
    bool IsStripEnd() const { return m_isStripEnd; }
    struct Gap {
        std::int32_t start;
        std::int32_t end;
    };
    const std::vector<Gap>& GetGaps() const { return m_gaps; }

    // --- After TrackByCount ---

    // In centimetres.
    float GetFramePosition(std::int32_t lineCount) const;

private:
    enum State { kBeforeFilm, kInFrame, kInGap, kGapClosed };

    void FollowFrame(const Line& line, std::int32_t shortestGap);
    void FollowGap(const Line& line, std::int32_t shortestGap);
    void LeaveCountedState(std::int32_t line);
    void EnterState(State state, std::int32_t lineCount, std::int32_t anchorLine);
    std::int32_t ToLines(double centimetres) const;

    float m_lineResolution = 0;
    float m_frameLength = 0;
    float m_gapLength = 0;
    State m_state = kBeforeFilm;
    std::int32_t m_stateLines = 0;
    // The last line that spoke for the present state; 0 for none.
    std::int32_t m_anchorLine = 0;

    std::vector<Gap> m_gaps;
    bool m_isGapRecorded = false;
    bool m_hasFrameContent = false;
    bool m_isStripEnd = false;

    // The gap after the frame that is counted.
    std::int32_t m_gapStart = 0;
    std::int32_t m_gapEnd = 0;
};
