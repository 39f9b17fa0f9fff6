#pragma once

// What the controller and its background jobs both know about stored images.

#include <cstdint>
#include <optional>
#include <span>

#include "engine/foundation/geometry/xrect.h"
#include "engine/rawfiles/capture_file/source_info.h"

class CFileSpec;
class CImageDescription;
class CRawImageFile;
class CScannerTIFF;

// The type and creator codes of exported files: 'TIFF' and '8BIM'.
inline constexpr std::uint32_t kTiffFileType = 0x54494646;
inline constexpr std::uint32_t kTiffFileCreator = 0x3842494D;
// What a TIFF directory says of pixels that have no physical size.
inline constexpr std::uint16_t kScreenResolution = 72;
inline constexpr std::uint16_t kNoResolutionUnit = 1;

// At the description's resolution, whatever its zoom.
CXRect GetCropInPixels(const CImageDescription& description);
// Dust repair and sharpening treat a stored scan by the resolution and noise that it was made with.
void DescribeSource(CScannerTIFF& scanner, const std::optional<CSourceInfo>& source);
// Another disk may have come to its place, with a whole picture of that name.
void RemoveUnfinishedFile(const CFileSpec& file);
// Both previews of a file, from 14-bit RGB.
bool WritePreviewPair(CRawImageFile& file, std::span<const std::uint16_t> corrected,
                      std::span<const std::uint16_t> uncorrected, std::int32_t width, std::int32_t height);
