/*
 * Reads and writes the marks of a correction as 8-bit levels and holds the rules between them. To
 * move a mark, a caller limits the level with GetMarkRange, writes it with SetMarkLevel, and then
 * lets CChannelLevels bring master and channels into agreement. SetMarkLevel does not enforce the
 * distances between marks, so skipping the first step can break them. The last functions convert
 * between levels and a camera's stops.
 */
#include "Win/Source/tools/histogram/levels.h"

#include <algorithm>

#include "engine/camera/camera.h"
#include "engine/imagemodel/image_correction.h"

using enum LevelMark;

namespace {

constexpr int kSmallestRange = 10;
// Has an effect only if the other output mark lies outside its usual limits: with the highlight at
// 180 or more, the shadow is already held by its maximum of 60.
constexpr int kSmallestOutputRange = 25;
constexpr int kHighestOutputShadow = 60;
constexpr int kLowestOutputHighlight = 180;
// Where the red, green and blue of each dot begin.
constexpr int kShadowDot = 0;
constexpr int kHighlightDot = 7;

}  // namespace

int GetMarkLevel(const CImageCorrection& correction, LevelMark mark, int channel) {
    if (mark == Shadow) return correction.GetShadow8(channel);
    if (mark == Neutral) return correction.GetGray8(channel);
    if (mark == Highlight) return correction.GetHighlight8(channel);
    // Red stands for all three colours, since SetMarkLevel writes the same value to each. The mark
    // must not be None, which would end up here as the output highlight.
    return correction.GetDotColor(mark == OutputShadow ? kShadowDot : kHighlightDot);
}

void SetMarkLevel(CImageCorrection& correction, LevelMark mark, int channel, int level) {
    // Clamped before the cast, or a level of 256, which StopsToLevel can return, would wrap to 0.
    const auto byte = static_cast<std::uint8_t>(std::clamp(level, 0, kMaxLevel8));
    if (mark == Shadow) return correction.SetShadow8(channel, byte);
    if (mark == Neutral) return correction.SetGray(channel, byte);
    if (mark == Highlight) return correction.SetHighlight8(channel, byte);
    for (int colour = 0; colour < 3; ++colour)
        correction.SetDotColor((mark == OutputShadow ? kShadowDot : kHighlightDot) + colour, byte);
}

// With the highlight at 200 the shadow may go from 0 to 190; with the highlight at 5 only 0 is
// left. Low never exceeds high, which callers need for std::clamp. The neutral mark has the full
// range.
MarkRange GetMarkRange(const CImageCorrection& correction, LevelMark mark, int channel) {
    const auto level = [&](LevelMark other) { return GetMarkLevel(correction, other, channel); };
    switch (mark) {
        case Shadow:
            return {0, std::max(level(Highlight) - kSmallestRange, 0)};
        case Highlight:
            return {std::min(level(Shadow) + kSmallestRange, kMaxLevel8), kMaxLevel8};
        case OutputShadow:
            return {0, std::clamp(level(OutputHighlight) - kSmallestOutputRange, 0, kHighestOutputShadow)};
        case OutputHighlight:
            return {
                std::clamp(level(OutputShadow) + kSmallestOutputRange, kLowestOutputHighlight, kMaxLevel8),
                kMaxLevel8};
        default:
            return {};
    }
}

int GetDarkestShadow(const CImageCorrection& correction) {
    return std::min({correction.GetShadow8(1), correction.GetShadow8(2), correction.GetShadow8(3)});
}

int GetBrightestHighlight(const CImageCorrection& correction) {
    return std::max({correction.GetHighlight8(1), correction.GetHighlight8(2), correction.GetHighlight8(3)});
}

void CChannelLevels::Save(const CImageCorrection& correction) {
    for (int channel = 1; channel <= 3; ++channel) {
        m_shadows[channel - 1] = correction.GetShadow8(channel);
        m_highlights[channel - 1] = correction.GetHighlight8(channel);
    }
}

void CChannelLevels::Reconcile(CImageCorrection& correction, bool masterChanged) {
    const bool agree = correction.GetShadow8(0) == GetDarkestShadow(correction) &&
                       correction.GetHighlight8(0) == GetBrightestHighlight(correction);
    if (masterChanged) {
        if (!agree) RescaleChannels(correction);
        // Nothing is saved here: the next move of the master again starts from the channels as
        // last set by themselves.
        return;
    }
    if (!agree) {
        // Channel shadows of 10, 20 and 30 put the master's shadow at 10.
        SetMarkLevel(correction, Shadow, 0, GetDarkestShadow(correction));
        SetMarkLevel(correction, Highlight, 0, GetBrightestHighlight(correction));
    }
    Save(correction);
}

// Highlights are scaled from 0: saved as 200, 240 and 220, they become 100, 120 and 110 for a
// master at 120. Shadows are scaled from the white end: saved as 15, 55 and 95, they become 135,
// 155 and 175 for a master at 135.
void CChannelLevels::RescaleChannels(CImageCorrection& correction) const {
    const int shadow = correction.GetShadow8(0);
    const int highlight = correction.GetHighlight8(0);
    const int shadowSpan = kMaxLevel8 - std::ranges::min(m_shadows);
    const int highlightSpan = std::ranges::max(m_highlights);
    // A side that still agrees is left alone. The span is a divisor, and is zero when all saved
    // shadows are 255 or all saved highlights are 0.
    const bool movesShadows = shadow != GetDarkestShadow(correction) && shadowSpan > 0;
    const bool movesHighlights = highlight != GetBrightestHighlight(correction) && highlightSpan > 0;
    for (int channel = 1; channel <= 3; ++channel) {
        if (movesShadows) {
            const int level =
                kMaxLevel8 - (kMaxLevel8 - m_shadows[channel - 1]) * (kMaxLevel8 - shadow) / shadowSpan;
            SetMarkLevel(correction, Shadow, channel,
                         std::min(level, GetMarkRange(correction, Shadow, channel).high));
        }
        if (movesHighlights) {
            const int level = m_highlights[channel - 1] * highlight / highlightSpan;
            SetMarkLevel(correction, Highlight, channel,
                         std::max(level, GetMarkRange(correction, Highlight, channel).low));
        }
    }
    // A channel stopped by its own opposite mark may not reach the master. If one shadow had to
    // stay at 100 while the master went to 120, the master returns to 100.
    SetMarkLevel(correction, Shadow, 0, std::min(shadow, GetDarkestShadow(correction)));
    SetMarkLevel(correction, Highlight, 0, std::max(highlight, GetBrightestHighlight(correction)));
}

double LevelToStops(const CCamera& camera, int level) {
    return camera.GetLog2Exposure(1.0 * level / kMaxLevel8);
}

// The cast cuts off the fraction: an exposure of 0.5 gives 127.
int StopsToLevel(const CCamera& camera, double stops) {
    // Above saturation there is no table, but the level must still be found too high.
    return stops > 0 ? kLevels8 : static_cast<int>(camera.ExposureFromLog2(stops) * kMaxLevel8);
}
