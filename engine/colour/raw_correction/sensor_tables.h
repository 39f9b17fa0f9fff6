// What has been measured of the sensors.
#pragma once

#include <array>

#include "engine/colour/raw_correction/sensor_color_corrections.h"
#include "engine/imagemodel/preferences/camera_preferences.h"

// Red, green and blue from 400 to 700 nm, every 10 nm.
using ResponseTable = std::array<std::array<float, 3>, 31>;
extern const ResponseTable kPhilipsResponse;
extern const ResponseTable kKodakResponse;

// Of both those sensors, from 440 to 620 nm.
extern const std::array<CColorVector, 19> kNarrowBandSensitivity;

// From camera RGB to XYZ, for the two colour methods with hue sectors.
struct SectorSets {
    SectorMatrices optimized;
    SectorMatrices filmCurve;
};
extern const SectorSets kEditionSectors;
extern const SectorSets kKAF16802Sectors;

// From XYZ to the output colours.
CColorMatrix GetOutputColorMatrix(OutputColors colors);
