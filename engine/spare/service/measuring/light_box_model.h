// How evenly the light box lights the sensor, from its geometry.
#pragma once

#include <vector>

#include "engine/spare/service/sensor_plane.h"

class CalibrationStep;

// Lengths in millimetres, angles in degrees.
struct LightModel {
    float m_fLightWidth = 36;
    float m_fLightHeight = 36;
    float m_fLightOffsetX = 0;
    float m_fLightOffsetY = 0;
    std::array<float, 3> m_fLightTilt{};
    float m_fLightDistance = 117;
    // How bright each lamp is beside the usual; the first belongs to the start delay.
    std::array<float, 5> m_fLampScale{1, 1, 1, 1, 1};
    // Across and then down, each for red, green and blue.
    std::array<float, 6> m_fLightSlopes{};

    // At a point from the sensor's centre; 1 is that of a point source on the axis.
    double ExpectedIrradiance(double x, double y) const;
};

// The irradiance at every 32nd pixel.
class CLightGrid {
public:
    CLightGrid(const LightModel& model, int width, int height, double pixelPitch);

    // Bilinear.
    double Interpolate(int x, int y) const;
    double GetMean() const { return m_mean; }

private:
    static constexpr int kSpacing = 32;

    int m_columns;
    std::vector<float> m_nodes;
    double m_mean = 0;
};

// Fills the plane with the gains that even the light out. False on cancel.
bool ComputeLightBoxFlat(const LightModel& model, const CLightGrid& grid, const SensorPlane& flat,
                         const CalibrationStep& step);

// The bands at a frame's top, left, bottom and right as fractions of its centre, each by colour.
using EdgeRatios = std::array<std::array<double, 3>, 4>;
EdgeRatios MeasureEdgeRatios(const SensorPlane& image, const SensorRect& active);
// What changes sides when the back is turned by 180 degrees is the light's.
std::array<float, 6> ComputeLightSlopes(const EdgeRatios& first, const EdgeRatios& turned);
