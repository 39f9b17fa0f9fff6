#pragma once

#include <array>
#include <cstdint>

#include "engine/rawprocessing/raw_frame.h"

// Turns one row of sensor samples into light: dark frame, gain map, channel gains and the highlight knee.
struct LineConversion {
    // Rows of the frame, or null. The dark values are signed.
    const std::uint16_t* dark = nullptr;
    const std::uint16_t* gainMap = nullptr;
    // Of the even and of the odd columns.
    std::array<double, 2> gains{1.0, 1.0};
    // From this output level on, the rest of the input's range is compressed into the rest of the output's.
    double knee = 2000000;
    bool signedSamples = false;

    // In place. The means are over the samples above the dark level.
    ParityMeans Convert(std::uint16_t* samples, std::int32_t firstColumn, std::int32_t endColumn) const;
};
