// The file formats behind CRasterImage. All throw std::runtime_error for data that they cannot handle.
#pragma once

#include "platform/image/raster_image.h"

class CFile;

// Refuses sizes that only a damaged file would claim.
ImagePixels MakePixels(std::int64_t width, std::int64_t height, std::int32_t channels);

// From the file, not from memory: TIFF files are as large as the picture.
ImagePixels DecodeTiff(CFile& file);
ImagePixels DecodeBmp(std::span<const std::uint8_t> file);
ImagePixels DecodePng(std::span<const std::uint8_t> file);
ImagePixels DecodeJpeg(std::span<const std::uint8_t> file);
void EncodeJpeg(const ImagePixels& pixels, std::int32_t quality, CFile& file);
