/*
 * Converts RGB levels with the camera's colour correction, or with the base class's conversion
 * when this one is disabled or there is no camera or raw processor.
 */
#include "engine/capture/flow/camera_pixel_correction.h"

#include <algorithm>
#include <vector>

#include "engine/camera/camera.h"

std::int32_t CCameraPixelCorrection::Convert(const std::uint16_t* source, std::uint16_t* destination,
                                             std::int32_t pixelCount) {
    if (!IsEnabled() || !m_camera || !m_camera->GetRawProcessor()) {
        return CPixelCorrection::Convert(source, destination, pixelCount);
    }
    // The camera works with 16 bits. Several threads draw the preview through this one object.
    thread_local std::vector<std::uint16_t> wide;
    wide.resize(3 * std::size_t(pixelCount));
    // From 14 to 16 bits and back: 16383 becomes 65532, and 65532 returns as 16383.
    std::transform(source, source + wide.size(), wide.begin(),
                   [](std::uint16_t level) { return level << 2; });
    m_camera->ApplyColorCorrection(destination, wide.data(), pixelCount);
    std::for_each_n(destination, wide.size(), [](std::uint16_t& level) { level >>= 2; });
    // Three 16-bit levels make six bytes a pixel.
    return 6 * pixelCount;
}
