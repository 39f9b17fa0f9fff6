/*
 * Models how unevenly a light source lights the sensor and derives the flat that evens it out.
 * CLightGrid samples LightModel::ExpectedIrradiance at coarse nodes, because summing 300 source
 * points for every pixel would be slow, and ComputeLightBoxFlat interpolates between them. The
 * remaining linear fall-off of each colour comes from measurement: MeasureEdgeRatios reduces a
 * shot to its four edges, and ComputeLightSlopes combines two such results into six slopes in the
 * order in which ComputeLightBoxFlat reads them.
 */
#include "engine/spare/service/measuring/light_box_model.h"

#include <cmath>
#include <numbers>
#include <numeric>

#include "engine/rawprocessing/raw_frame.h"
#include "engine/rawprocessing/rgb_image.h"
#include "engine/spare/service/calibration_step.h"
#include "engine/spare/service/measuring/region_statistics.h"

// The inverse square and cosine laws, summed over a grid of points on the source.
double LightModel::ExpectedIrradiance(double x, double y) const {
    constexpr int across = 20;
    constexpr int down = 15;
    const auto angle = [&](int i) { return m_fLightTilt[i] * std::numbers::pi / 180; };
    const double distance = m_fLightDistance;
    // The third angle turns x and y within the plane, and the other two then tilt the turned axes.
    // The depth depends only on the sensor point, so it is computed once for all source points.
    const double depth = distance + (std::cos(angle(2)) * y - std::sin(angle(2)) * x) * std::sin(angle(1)) +
                         std::sin(angle(0)) * (std::sin(angle(2)) * y + std::cos(angle(2)) * x);
    double sum = 0;
    for (int row = 0; row < down; ++row) {
        const double dy = m_fLightOffsetY + m_fLightHeight * ((row + 0.5) / down - 0.5) - y;
        for (int column = 0; column < across; ++column) {
            const double dx = m_fLightOffsetX + m_fLightWidth * ((column + 0.5) / across - 0.5) - x;
            const double aside = dx * dx + dy * dy;
            // A source point straight ahead without tilt counts 1. One that lies as far aside as
            // the distance counts 0.707 for the angle times 0.5 for the range, or about 0.354.
            sum += distance / std::sqrt(aside + distance * distance) * distance * distance /
                   (aside + depth * depth);
        }
    }
    return sum / (across * down);
}

CLightGrid::CLightGrid(const LightModel& model, int width, int height, double pixelPitch)
    : m_columns(width / kSpacing + 2) {
    // Two more nodes than whole spacings, so that even the last pixel has a node to its right and
    // one below for Interpolate to read.
    for (int row = 0; row < height / kSpacing + 2; ++row) {
        for (int column = 0; column < m_columns; ++column) {
            m_nodes.push_back(static_cast<float>(model.ExpectedIrradiance(
                pixelPitch * (column * kSpacing - width / 2), pixelPitch * (row * kSpacing - height / 2))));
        }
    }
    m_mean = std::accumulate(m_nodes.begin(), m_nodes.end(), 0.0) / m_nodes.size();
}

double CLightGrid::Interpolate(int x, int y) const {
    // Bilinear between the four surrounding nodes, first along x and then along y. Valid only for
    // pixels inside the frame the grid was built for.
    const float* node = &m_nodes[y / kSpacing * m_columns + x / kSpacing];
    const auto blend = [](double from, double to, int place) {
        return from + (to - from) * (place % kSpacing) / kSpacing;
    };
    return blend(blend(node[0], node[1], x), blend(node[m_columns], node[m_columns + 1], x), y);
}

bool ComputeLightBoxFlat(const LightModel& model, const CLightGrid& grid, const SensorPlane& flat,
                         const CalibrationStep& step) {
    for (int y = 0; y < flat.height; ++y) {
        if (y % 100 == 0 && !step.Report(y, flat.height)) return false;
        const double down = static_cast<double>(y) / flat.height - 0.5;
        for (int x = 0; x < flat.width; ++x) {
            const double across = static_cast<double>(x) / flat.width - 0.5;
            const int colour = ChannelAt(y, x);
            // An irradiance of 0.8 gives 40960, or 1.25. Slopes act around the centre: 0.02 scales
            // from 0.99 at one side to almost 1.01 at the other.
            flat.At(x, y) = ClampToSample(ClampToSample(kUnityGain / grid.Interpolate(x, y)) *
                                          (down * model.m_fLightSlopes[colour + 3] + 1) *
                                          (across * model.m_fLightSlopes[colour] + 1));
        }
    }
    return true;
}

EdgeRatios MeasureEdgeRatios(const SensorPlane& image, const SensorRect& active) {
    constexpr int size = 300;
    const SensorRect outer = active.Inset(10, 10);
    const SensorRect middle = active.Inset(active.Width() / 4, active.Height() / 4);
    // The order top, left, bottom, right must match the enum in ComputeLightSlopes.
    const SensorRect bands[] = {
        middle.Rows(outer.top, outer.top + size), middle.Columns(outer.left, outer.left + size),
        middle.Rows(outer.bottom - size, outer.bottom), middle.Columns(outer.right - size, outer.right)};
    const PhaseMeans centre =
        RegionPhases(image, active.Inset((active.Width() - size) / 2, (active.Height() - size) / 2));
    EdgeRatios ratios;
    for (std::size_t i = 0; i < ratios.size(); ++i) {
        const PhaseMeans means = RegionPhases(image, bands[i]);
        const auto ratio = [&](int phase) {
            // The floor of 1 avoids a division by zero in a black centre.
            return static_cast<double>(means[phase]) / std::max(centre[phase], 1);
        };
        ratios[i] = {ratio(0), (ratio(1) + ratio(2)) / 2, ratio(3)};
    }
    return ratios;
}

std::array<float, 6> ComputeLightSlopes(const EdgeRatios& first, const EdgeRatios& turned) {
    enum { kTop, kLeft, kBottom, kRight };
    std::array<float, 6> slopes;
    for (int colour = 0; colour < 3; ++colour) {
        const auto slope = [&](int start, int end) {
            // Pairs opposite edges of the two shots, so a gradient that turns with the light adds
            // up while one that stays with the sensor cancels. With 1.02 and 0.98 in the first
            // shot and the reverse in the second, the sums are 2.04 and 1.96 and the slope is
            // 0.01. If both shots read 1.02 and 0.98, it is 0.
            const double atStart = first[start][colour] + turned[end][colour];
            const double atEnd = first[end][colour] + turned[start][colour];
            return static_cast<float>(atStart + atEnd > 0 ? (atStart - atEnd) / (atStart + atEnd) / 2 : 0);
        };
        slopes[colour] = slope(kLeft, kRight);
        slopes[colour + 3] = slope(kTop, kBottom);
    }
    return slopes;
}
