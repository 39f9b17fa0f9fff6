#pragma once

#include <algorithm>
#include <cstdint>

#include "engine/imagemodel/image_correction.h"

// The three tables of a correction, applied to whole lines. They stay the correction's and must have been
// built.
class ChannelTables {
public:
    ChannelTables() = default;
    explicit ChannelTables(const CImageCorrection& correction)
        : m_red(correction.GetChannelTable(1)),
          m_green(correction.GetChannelTable(2)),
          m_blue(correction.GetChannelTable(3)) {}
    ChannelTables(const std::uint16_t* red, const std::uint16_t* green, const std::uint16_t* blue)
        : m_red(red), m_green(green), m_blue(blue) {}

    // The output may be the line itself. Samples above 14 bits count as the highest level.
    void Apply(const std::uint16_t* line, std::int32_t pixelCount, std::uint16_t* output) const {
        if (!m_red) return;
        constexpr std::uint16_t maximum = 16383;
        const std::uint16_t* const red = m_red;
        const std::uint16_t* const green = m_green;
        const std::uint16_t* const blue = m_blue;
        for (std::int32_t i = 0; i < 3 * pixelCount; i += 3) {
            output[i] = red[std::min(line[i], maximum)];
            output[i + 1] = green[std::min(line[i + 1], maximum)];
            output[i + 2] = blue[std::min(line[i + 2], maximum)];
        }
    }

private:
    const std::uint16_t* m_red = nullptr;
    const std::uint16_t* m_green = nullptr;
    const std::uint16_t* m_blue = nullptr;
};
