// The offsets that an old back adds to its columns, which repeat every 20. The lowest offset is always 0.
#pragma once

#include <vector>

#include "engine/spare/service/sensor_plane.h"

class CSensorDefects;

constexpr int kColumnPatternPeriod = 20;

// From the medians of three column means. Entry 0 is that of the region's left column.
std::vector<int> ColumnOffsetProfile(const SensorPlane& image, const SensorRect& region);
void RemovePeriodicColumnOffsets(const SensorPlane& image, const SensorRect& region);

// From the means of the good pixels. Entry 0 is that of the frame's column 0.
std::vector<int> ColumnPatternProfile(const SensorPlane& image, SensorRect region,
                                      const CSensorDefects& defects, int period = kColumnPatternPeriod);
int MeanAbovePattern(const SensorPlane& image, SensorRect region, const CSensorDefects& defects);
