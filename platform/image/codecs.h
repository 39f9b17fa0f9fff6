// The file formats behind CRasterImage. All throw std::runtime_error for data that they cannot handle.
#pragma once

#include "platform/image/raster_image.h"

class CFile;

// Refuses larger pictures, and sizes that only a damaged file would claim.
ImagePixels MakePixels(std::int64_t width, std::int64_t height, std::int32_t channels,
                       std::int64_t mostPixels);

// From the file, not from memory: TIFF files are as large as the picture.
ImagePixels DecodeTiff(CFile& file, std::int64_t mostPixels);
ImagePixels DecodeBmp(std::span<const std::uint8_t> file, std::int64_t mostPixels);
ImagePixels DecodePng(std::span<const std::uint8_t> file, std::int64_t mostPixels);
ImagePixels DecodeJpeg(std::span<const std::uint8_t> file, std::int64_t mostPixels);
void EncodeJpeg(const ImagePixels& pixels, std::int32_t quality, CFile& file);
