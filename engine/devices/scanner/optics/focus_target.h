// What a raw line says of the optics: how sharp it is, and how large the calibration target appears in it.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "engine/pipeline/source/scan_line_analyzer.h"

// Red, green, blue and their weighted sum: the squared differences of neighbouring pixels, relative to the
// range of levels. Without a range it is that of the pixels themselves.
std::array<std::int32_t, 4> Sharpness(std::span<const std::uint16_t> pixels, float opticResolution,
                                      std::optional<LevelRange> range = std::nullopt);

// The index of the sharpest line of the steepest peak in a sweep that stands out from both its sides. So the
// slope of a peak outside, which the sweep cuts off, is none, however high. Nothing when all is hardly more
// than noise.
std::optional<std::int32_t> FindFocusPeak(std::span<const std::int32_t> sharpness);

struct TargetMeasure {
    // Pixels per centimetre; 0 when the target was not recognised.
    std::int32_t size = 0;
    // The pixel of the mark that lies nearest to the sensor's centre.
    std::int32_t centre = 0;
};

struct TargetSearch {
    float expectedResolution = 0;
    std::int32_t sensorCentre = 0;
    bool onFlatbed = false;
};

// The target shows either one dark bar between two bright ones, or fine marks every half inch.
TargetMeasure MeasureTargetPeriod(std::span<const std::uint16_t> line, const TargetSearch& search);
