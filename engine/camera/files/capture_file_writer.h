// Puts a capture into its raw capture file: thumbnail, records, raw samples, clipping mask and main image.
// All but SaveProcessedCapture throw when the file cannot be written.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "engine/camera/camera_codes.h"

class CCamera;
class CProgressRange;
class CRawImageFile;

// Packed rows of 16-bit RGB.
struct CaptureImage {
    std::span<const std::uint16_t> samples;
    std::int32_t width = 0;
    std::int32_t height = 0;
};

struct CaptureThumbnail {
    std::int32_t width = 0;
    std::int32_t height = 0;
    std::vector<std::uint8_t> rgb;
};

// Fits the image into 300 x 300 pixels by nearest-neighbour sampling.
CaptureThumbnail MakeThumbnail(const CaptureImage& image);

struct SaveImageOptions {
    // The image is the small one of a capture that has yet to be processed. It gives the thumbnail, and its
    // white balance is stored.
    bool isPreview = false;
    // Without this the file stays open, and the caller goes on with CopyImageChunkToRawFile and
    // StoreCaptureFlags.
    bool copyData = true;
    // The records and raw samples are written even when the file has some.
    bool forceFullWrite = false;
};
void SaveImageToRawFile(CRawImageFile& file, CCamera& camera, const CaptureImage& image,
                        const SaveImageOptions& options);

// Stores the capture that the raw processor holds, with its preview as the main image. The file may be null.
CaptureResult SaveProcessedCapture(CCamera& camera, CRawImageFile* file, CProgressRange& progress,
                                   bool forceFullWrite);

// Writes up to `chunkBytes` more of the main image into the open file, and counts them in `copied`, which
// starts at 0. True when the image is complete.
bool CopyImageChunkToRawFile(CRawImageFile& file, std::span<const std::uint16_t> samples,
                             std::int64_t chunkBytes, std::int64_t& copied);
// Also makes all earlier changes of the file take effect.
void StoreCaptureFlags(CRawImageFile& file, std::uint16_t flags);
