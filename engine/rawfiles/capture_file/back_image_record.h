// What CRawImageFile asks of an image that is still in a camera back's storage. The image records of the
// backs derive from it.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "engine/foundation/geometry/xrect.h"
#include "engine/foundation/time/date_time.h"

class CBackImageRecord {
public:
    struct Summary {
        std::string name;
        // The back's serial number, and the image's number.
        std::int32_t volumeNumber = 0;
        std::int32_t folderNumber = 0;
        CDateTime date;
        std::int32_t width = 0;
        std::int32_t height = 0;
        // 3 for four shots, 4 for sixteen.
        std::int32_t captureType = 1;
        // In degrees.
        float rotation = 0;
        CXRect crop;
        // Before the rotation.
        std::int32_t thumbnailWidth = 0;
        std::int32_t thumbnailHeight = 0;
        // It has image data and a data block.
        bool hasImage = false;
    };

    virtual ~CBackImageRecord() = default;
    virtual Summary GetSummary() const = 0;
    // 8-bit RGB, rotated.
    virtual void GetThumbnailPixels(std::span<std::uint8_t> rgb) const = 0;
};
