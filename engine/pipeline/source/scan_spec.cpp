/*
 * Fits a preview to a limit by changing its resolution, with size and offset following in
 * proportion. A resolution of 0 leaves everything as it is.
 */
#include "engine/pipeline/source/scan_spec.h"

#include <algorithm>

void CScanSpec::Rescale(std::uint32_t resolution) {
    if (m_resolution == 0) return;
    for (std::uint32_t* size : {&m_width, &m_height, &m_left, &m_top}) {
        *size = static_cast<std::uint32_t>(std::uint64_t{*size} * resolution / m_resolution);
    }
    m_resolution = resolution;
}

void CScanSpec::FitPixelCount(std::uint32_t limit) {
    const std::uint64_t pixels = std::uint64_t{m_width} * m_height;
    if (pixels > 0) Rescale(static_cast<std::uint32_t>(std::uint64_t{m_resolution} * limit / pixels));
}

void CScanSpec::FitLongSide(std::uint32_t limit) {
    const std::uint32_t longSide = std::max(m_width, m_height);
    if (longSide > limit) {
        // At resolution 1000, 1000 by 1500 pixels with a limit of 750 become 500 by 750.
        Rescale(static_cast<std::uint32_t>(std::uint64_t{m_resolution} * limit / longSide));
    }
}
