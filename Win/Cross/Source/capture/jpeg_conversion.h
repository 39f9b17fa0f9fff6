#pragma once

// The program's JPEG files. Failures go to the debug log only, and leave an older file as it was. Any thread
// may call these functions.

#include <cstdint>
#include <vector>

#include "engine/foundation/streams/file_spec.h"
#include "engine/imagemodel/jpeg_options.h"

class CColorManager;
class CImageCorrection;
struct ImagePixels;

// From 1 to 100.
std::int32_t GetEncoderQuality(const JpegOptions& options);

// The resolution and an RGB or grey profile go with the picture. Other formats than TIFF are read too.
bool ConvertTIFFToJPEG(const CFileSpec& tiff, const CFileSpec& jpeg, const JpegOptions& options);

// Takes RGB. The width is cut to a multiple of 4.
bool MakeJPEG(const CFileSpec& jpeg, ImagePixels pixels, const JpegOptions& options);

// Without a name when it isn't installed.
CFileSpec FindSRGBProfile(CColorManager& colors);

// Converts 8-bit pixels from the correction's input profile to sRGB and returns that profile. Empty, and
// nothing is converted, when one of the two is missing.
std::vector<std::uint8_t> ConvertToSRGB(std::vector<std::uint8_t>& rgb, const CImageCorrection& correction,
                                        CColorManager& colors);
