#pragma once

#include "engine/backstorage/records/file_data.h"

class CFileSpec;
struct CY58_ImageData;

// As much of an image's header as its correction needs.
struct CY58_ImageCaptureData : CY58_FileData, BackShotValues {
    CY58_ImageCaptureData() = default;
    explicit CY58_ImageCaptureData(const CY58_ImageData& image);

    // Without `packedOrder`, what follows the head is plain little-endian.
    bool Unpack(bool packedOrder, std::span<const std::uint8_t> bytes);
    // One field in each line, for diagnosis. A file that cannot be written is skipped.
    void WriteInfoText(const CFileSpec& file) const;

    // Where the corrected image goes; not owned.
    std::span<std::uint16_t> rawBuffer;
};
