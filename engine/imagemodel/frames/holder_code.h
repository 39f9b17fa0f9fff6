// Reads the code that a film holder carries as a row of apertures.
#pragma once

#include <cstdint>

// Looks at one scanned line across the holder: three samples a pixel, of which the second counts. The
// resolution is in pixels per inch, the line's width in centimetres; the reference level is the light's, 0
// when unknown. Returns the code (1 to 32767), 0 when the line shows none, and -1 when nothing dark lies in
// its middle.
std::int16_t DetectHolderCode(std::uint32_t referenceLevel, const std::uint16_t* line, float resolution,
                              float lineWidth);
