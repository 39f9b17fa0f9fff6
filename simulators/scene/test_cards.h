// The known places and colours of the drawn scene, for tests. All lie within its central square, so every
// film format and sensor shows them.
#pragma once

#include "simulators/scene/scene.h"

struct ScenePatch {
    ScenePoint centre;
    // The patch is uniform at least this far from its centre, in x and in y.
    float radius = 0;
    SceneColour colour;
};

// The colour chart, row by row: natural colours, mixed colours, the primaries (blue, green, red, yellow,
// magenta, cyan), and the greys from white to black.
constexpr int kChartColumns = 6;
constexpr int kChartRows = 4;
constexpr int kChartPatches = kChartColumns * kChartRows;
constexpr int kFirstGreyPatch = 18;
ScenePatch GetChartPatch(int index);

// From light to dark, half as bright every second step.
constexpr int kGreySteps = 12;
ScenePatch GetGreyStep(int index);

// A Siemens star of black and white spokes: detail as fine as any device resolves.
constexpr ScenePoint kStarCentre = {0.765f, 0.835f};
constexpr float kStarRadius = 0.056f;
constexpr int kStarSpokes = 36;

// Draws both cards over the pixel. For the scene itself.
SceneColour DrawTestCards(ScenePoint point, float pixelSize, SceneColour background);
bool IsCoveredByTestCards(ScenePoint point, float pixelSize);
