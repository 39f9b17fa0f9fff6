// Means over a rectangle of a frame. The rectangle is clipped to the frame, and a mean of nothing is 0.
#pragma once

#include <optional>

#include "engine/spare/service/sensor_plane.h"

class CSensorDefects;
struct Moments;

// Red, green and blue as fractions of full scale.
using LightLevels = std::array<double, 3>;

inline int MeanOf(const PhaseMeans& means) {
    return (means[0] + means[1] + means[2] + means[3] + 2) / 4;
}

inline LightLevels ToLevels(const PhaseMeans& means) {
    return {means[0] / 65535.0, (means[1] + means[2]) / 131070.0, means[3] / 65535.0};
}

std::int64_t SumRegion(const SensorPlane& image, SensorRect region);
// The mean of the rows' means, without the defects.
int RegionMean(const SensorPlane& image, SensorRect region, const CSensorDefects& defects);
// The same for each phase, with the defects.
PhaseMeans RegionPhases(const SensorPlane& image, SensorRect region);
// Of the horizontal median of three pixels of a colour, after the dark frame, if any, is subtracted.
PhaseMeans RegionMeanFiltered(const SensorPlane& image, SensorRect region, const SensorPlane& dark = {});
// Without the defects. Saturated pixels become defects; with more than 50 of them none does, and the result
// is null.
std::optional<PhaseMeans> RegionPhaseMeans(const SensorPlane& image, SensorRect region,
                                           CSensorDefects& defects);
// Of the good pixels, each less the entry of `pattern` for its column, counted from the region's left.
Moments RegionMoments(const SensorPlane& image, SensorRect region, const CSensorDefects& defects,
                      std::span<const int> pattern = {});

// Rounded, without the lowest and the highest value.
int TrimmedMean(std::span<const std::uint16_t> values);
