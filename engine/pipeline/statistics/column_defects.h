#pragma once

#include <cstdint>

#include "engine/foundation/geometry/xrect.h"

// Finds the columns of a sensor that read brighter than their neighbours along the whole of a rectangle.
// Picture content and single hot pixels don't count.
//
// The defects array gets for each column how much it is brighter when it is a defect, else 0; the profile
// gets the level of each column. Either may be null. The other results keep their values when the rectangle
// is too small to tell.
void FindColumnDefects(std::uint16_t* defects, const std::uint16_t* frame, std::int32_t stride,
                       std::uint16_t* profile, std::uint16_t& noise, std::uint16_t& threshold,
                       std::int32_t& defectCount, const CXRect& rectangle);
