#pragma once

#include <span>

#include "engine/rawprocessing/raw_frame.h"

// Repeats the picture outwards, keeping the colour of every row and column, as far as interpolating looks.
// The masked samples there would darken its border.
void FillMargins(std::span<std::uint16_t> plane, const RawFrame& frame);
