#pragma once

// The shadow, neutral and highlight points of a correction in 8-bit levels, and the rules between them.
// Channel 0 is the master, 1 to 3 are red, green and blue.

#include <array>

class CCamera;
class CImageCorrection;

// The output marks are the levels that the darkest and the brightest dot get, in all channels.
enum class LevelMark { None = -1, Shadow, Neutral, Highlight, OutputShadow, OutputHighlight };

constexpr bool IsOutputMark(LevelMark mark) {
    return mark >= LevelMark::OutputShadow;
}

int GetMarkLevel(const CImageCorrection& correction, LevelMark mark, int channel);
// Clamped to 0 to 255.
void SetMarkLevel(CImageCorrection& correction, LevelMark mark, int channel, int level);

struct MarkRange {
    int low = 0;
    int high = 255;
};

// Where a mark may go while the others stay.
MarkRange GetMarkRange(const CImageCorrection& correction, LevelMark mark, int channel);

// Keeps the master's shadow and highlight at the channels' darkest and brightest. It remembers the channels
// as they were last set by themselves, so that moving the master to and fro loses nothing to rounding.
class CChannelLevels {
public:
    void Save(const CImageCorrection& correction);
    void Reconcile(CImageCorrection& correction, bool masterChanged);

private:
    void RescaleChannels(CImageCorrection& correction) const;

    std::array<int, 3> m_shadows{};
    std::array<int, 3> m_highlights{255, 255, 255};
};

int GetDarkestShadow(const CImageCorrection& correction);
int GetBrightestHighlight(const CImageCorrection& correction);

// A camera's levels as stops below saturation.
double LevelToStops(const CCamera& camera, int level);
int StopsToLevel(const CCamera& camera, double stops);
// The text for level 0.
constexpr const char* kNoLight = "-oo";
