// The noise filters of a bank back's image. Each works down the image in place, and skips the rows and
// columns that are too close to the edge for it.
#pragma once

#include <cstdint>

#include "engine/backstorage/correction/correction_planes.h"

// The option mask of the camera preferences.
enum NoiseOption : std::uint8_t {
    // Without kLimitOutliers it selects the spike limiter.
    kRaiseCold = 0x01,
    kLowerHot = 0x02,
    kCalmShadows = 0x04,
    kLimitOutliers = 0x08,
    // A series cleans its shadows when it is assembled.
    kSeriesCleansShadows = 0x10,
    kSmooth = 0x20,
};

struct NoiseSettings {
    std::uint8_t options = 0;
    std::int32_t shadowThreshold = 0;
    // In milliseconds.
    std::int32_t integrationTime = 0;
    std::int32_t gainShift = 0;
};

// The two passes of kSmooth: the first clamps outliers, the second averages where the signal is near the
// noise.
void ClampToNeighbours(const CorrectionPlanes& planes, CRowHistory& history, std::int32_t y);
void SmoothShadows(const CorrectionPlanes& planes, CRowHistory& history, std::int32_t y,
                   std::int32_t variance);

void LimitOutliers(const CorrectionPlanes& planes, CRowHistory& history, std::int32_t y,
                   const NoiseSettings& settings);
void LimitSpikes(const CorrectionPlanes& planes, std::int32_t y, std::int32_t gainShift);
