// What the modes Grayscale and Lineart make of a small picture. Thumbnails and previews are stored with their
// colours in every mode.
#pragma once

#include <cstdint>
#include <span>

class CImageCorrection;

// 8-bit RGB as the preview window shows it. False, and nothing is changed, in the modes with colours.
bool ApplyGrayMode(std::span<std::uint8_t> rgb, const CImageCorrection& correction);
