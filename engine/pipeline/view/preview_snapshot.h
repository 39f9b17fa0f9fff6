// An image's small preview, with its pixels and settings as they were when this was made: a worker thread
// draws it while both change.
#pragma once

#include <cstdint>
#include <functional>

#include "engine/pipeline/image/image_buffer.h"
#include "engine/pipeline/lines/frozen_settings.h"

class CImageData;

class CPreviewSnapshot {
public:
    // The image's corrections are prepared. Made and destroyed on the thread that changes the image.
    explicit CPreviewSnapshot(const CImageData& image);

    // Into a view of the size that the source's preview has. False when the callback, which is asked before
    // each row, stopped it, or when the pixels are those of another source.
    bool Draw(std::uint8_t* view, std::int32_t rowBytes, bool showClipping,
              const std::function<bool(std::int32_t row)>& isStopped) const;

private:
    const CFrozenSettings m_settings;
    const CImageBuffer m_pixels;
    std::int32_t m_width = 0;
    std::int32_t m_height = 0;
    float m_sharpeningStrength = 1;
};
