// The small pictures that a raw processor makes while a capture arrives, or afterwards.
#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "engine/foundation/geometry/xrect.h"

// Gets the first new row, the number of new rows, the width, and those rows as 16-bit RGB. A last call with
// null for the pixels ends the preview. It is called on the thread of the capture.
using PreviewSink = std::function<void(std::int32_t, std::int32_t, std::int32_t, const std::uint16_t*)>;

struct PreviewRequest {
    PreviewSink sink;
    // Samples along each side of a preview pixel; made even and at most 16.
    std::int32_t step = 4;
    // In frame coordinates; an empty one stands for the active area.
    CXRect region;
};

// Describes the preview that a back has made itself.
struct HardwarePreviewHeader {
    // Any other format has one companded byte for each sample.
    static constexpr std::uint8_t kBigEndianWords = 3;
    static constexpr std::uint8_t kEverySecondRow = 4;

    float angle = 0;
    std::uint8_t format = 0;
    std::uint16_t height = 0;
    std::uint16_t width = 0;
};

struct PreviewSize {
    std::int32_t width = 0;
    std::int32_t height = 0;
};

// The preview in the making; part of a raw processor.
struct CRawPreviewRecord {
    PreviewRequest request;
    // Of the region before it is rotated.
    PreviewSize size;
    // Rotated.
    std::vector<std::uint16_t> pixels;
    std::int32_t rowsDelivered = 0;
    // The dark level and the gain (0x8000 for 1.0) of each column, for rows that were not corrected.
    std::vector<std::uint16_t> columnOffsets;
    std::vector<std::uint16_t> columnScales;
};
