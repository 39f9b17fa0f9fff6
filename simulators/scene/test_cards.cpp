/*
 * Paints a colour chart and a card with a Siemens star above a grey wedge over a background, one
 * pixel at a time. DrawTestCards picks the card by x, blends in its stakes and then the card's own
 * drawing. Shapes are given as signed distances to their edges, which Cover turns into the
 * fractions for Mix. The getters for tests read the same constants and colours as the painting, so
 * both change together.
 */
#include "simulators/scene/test_cards.h"

#include <cmath>

#include "simulators/scene/drawing.h"

namespace {

struct Box {
    float left, top, right, bottom;

    // Negative outside.
    float GetDepth(ScenePoint point) const {
        // The distance to the nearest edge: in kStarCard, (0.765, 0.785) is 0.02 below the top and
        // farther from the other edges, so it gives 0.02.
        return std::min(std::min(point.x - left, right - point.x), std::min(point.y - top, bottom - point.y));
    }
};

constexpr float kPatchPitch = 0.05f;
// Less than half the pitch, which leaves 0.008 of ink between neighbouring patches.
constexpr float kPatchRadius = 0.021f;
constexpr ScenePoint kChartOrigin = {0.33f, 0.755f};
constexpr Box kChartCard = {0.32f, 0.745f, 0.64f, 0.965f};

constexpr Box kStarCard = {0.665f, 0.765f, 0.865f, 0.965f};
constexpr float kStepWidth = 0.015f;
// Twelve steps take 0.18, so the wedge ends at 0.855, 0.01 short of the card's edge on either
// side.
constexpr Box kWedge = {0.675f, 0.91f, 0.675f + kGreySteps* kStepWidth, 0.953f};

constexpr std::uint32_t kChartColours[kChartPatches] = {
    0x745244, 0xC49681, 0x607A9E, 0x586C42, 0x8380B0, 0x64BDAB,  //
    0xD87C2E, 0x4C5BA8, 0xC25861, 0x5D3C6B, 0x9EBC42, 0xE2A22E,  //
    0x343E95, 0x46944A, 0xB0343B, 0xE9C722, 0xBB5594, 0x1C86A4,  //
    0xF0F0F0, 0xC8C8C8, 0xA0A0A0, 0x787878, 0x555555, 0x343434,
};

struct Colours {
    Colours() {
        for (int i = 0; i < kChartPatches; ++i)
            chart[i] = FromSrgb(kChartColours[i]);
        // Step 0 is 0.8, step 2 is 0.4 and the last, step 11, about 0.018.
        for (int i = 0; i < kGreySteps; ++i)
            steps[i] = SceneColour{1, 1, 1} * (0.8f * std::exp2(-0.5f * static_cast<float>(i)));
    }
    std::array<SceneColour, kChartPatches> chart;
    std::array<SceneColour, kGreySteps> steps;
};
const Colours kColours;

constexpr SceneColour kInk = {0.014f, 0.014f, 0.014f};
constexpr SceneColour kPaper = {0.78f, 0.78f, 0.78f};
constexpr SceneColour kWood = {0.10f, 0.055f, 0.025f};

SceneColour DrawChart(ScenePoint point, float pixelSize) {
    // At x = 0.47 the quotient is 2.8, so column 2, whose centre is 0.455. The clamp gives points
    // in the card's margin to the nearest patch, which keeps the index valid.
    const int column =
        std::clamp(static_cast<int>((point.x - kChartOrigin.x) / kPatchPitch), 0, kChartColumns - 1);
    const int row = std::clamp(static_cast<int>((point.y - kChartOrigin.y) / kPatchPitch), 0, kChartRows - 1);
    const ScenePatch patch = GetChartPatch(row * kChartColumns + column);
    // The larger of the two offsets makes the patch a square.
    const float distance = std::max(std::abs(point.x - patch.centre.x), std::abs(point.y - patch.centre.y));
    return Mix(kInk, patch.colour, Cover(kPatchRadius - distance, pixelSize));
}

SceneColour DrawStarCard(ScenePoint point, float pixelSize) {
    const float wedge = Cover(kWedge.GetDepth(point), pixelSize);
    if (wedge > 0) {
        // Antialiasing can give a pixel just outside the wedge some cover, so the step needs its
        // clamp.
        const int step =
            std::clamp(static_cast<int>((point.x - kWedge.left) / kStepWidth), 0, kGreySteps - 1);
        return Mix(kPaper, kColours.steps[step], wedge);
    }
    const float x = point.x - kStarCentre.x, y = point.y - kStarCentre.y;
    const float radius = std::sqrt(x * x + y * y);
    const float disc = Cover(kStarRadius - radius, pixelSize);
    if (disc == 0) return kPaper;
    // Where the spokes get finer than the pixels they fade to grey.
    const float swing = std::min(1.0f, radius / (kStarSpokes * pixelSize));
    // Near a spoke's edge, sin(n * angle) * radius / n is about the distance to that edge along
    // the arc, which is what Cover needs. With a pixel of 0.001, swing is 0.5 at radius 0.018, and
    // 0 at the centre, where ink and paper mix evenly.
    const float spoke = Cover(std::sin(kStarSpokes * std::atan2(y, x)) * radius / kStarSpokes, pixelSize);
    return Mix(kPaper, kInk, disc * (0.5f + (spoke - 0.5f) * swing));
}

// Two stakes hold each card.
float CoverStakes(const Box& card, ScenePoint point, float pixelSize) {
    // Higher up the card hides the stakes. The overlap of 0.01 leaves no gap at its lower edge.
    if (point.y < card.bottom - 0.01f) return 0;
    return Cover(
        0.004f - std::min(std::abs(point.x - card.left - 0.03f), std::abs(point.x - card.right + 0.03f)),
        pixelSize);
}

}  // namespace

// The index must be from 0 to kChartPatches - 1; it is not checked. Index 8 is column 2 of row 1,
// centred on (0.455, 0.83).
ScenePatch GetChartPatch(int index) {
    const ScenePoint centre = {
        kChartOrigin.x + kPatchPitch * (static_cast<float>(index % kChartColumns) + 0.5f),
        kChartOrigin.y + kPatchPitch * (static_cast<float>(index / kChartColumns) + 0.5f)};
    return {centre, kPatchRadius, kColours.chart[index]};
}

ScenePatch GetGreyStep(int index) {
    return {{kWedge.left + kStepWidth * (static_cast<float>(index) + 0.5f), (kWedge.top + kWedge.bottom) / 2},
            kStepWidth / 2,
            kColours.steps[index]};
}

// True only where the pixel lies more than its own size inside a card, so the background cannot
// show through there. Stakes do not count.
bool IsCoveredByTestCards(ScenePoint point, float pixelSize) {
    return point.y > kChartCard.top &&
           std::max(kChartCard.GetDepth(point), kStarCard.GetDepth(point)) > pixelSize;
}

SceneColour DrawTestCards(ScenePoint point, float pixelSize, SceneColour background) {
    // The chart's card has the higher top edge, so this one test rules out both cards.
    if (point.y < kChartCard.top - pixelSize) return background;
    // The border is x = 0.6525, in the gap between the cards.
    const bool isChart = point.x < (kChartCard.right + kStarCard.left) / 2;
    const Box& card = isChart ? kChartCard : kStarCard;
    background = Mix(background, kWood, CoverStakes(card, point, pixelSize));
    const float cover = Cover(card.GetDepth(point), pixelSize);
    if (cover == 0) return background;
    return Mix(background, isChart ? DrawChart(point, pixelSize) : DrawStarCard(point, pixelSize), cover);
}
