#pragma once

#include <cstdint>

class CImageCorrection;

// The three tables of a correction, applied to whole lines. They stay the correction's; without them lines
// keep their levels.
class ChannelTables {
public:
    ChannelTables() = default;
    explicit ChannelTables(const CImageCorrection& correction);
    ChannelTables(const std::uint16_t* red, const std::uint16_t* green, const std::uint16_t* blue)
        : m_red(red), m_green(green), m_blue(blue) {}

    // The output may be the line itself. Samples above 14 bits count as the highest level.
    void Apply(const std::uint16_t* line, std::int32_t pixelCount, std::uint16_t* output) const;

private:
    template <class Limit>
    void LookUp(const std::uint16_t* line, std::int32_t pixelCount, std::uint16_t* output, Limit limit) const;

    const std::uint16_t* m_red = nullptr;
    const std::uint16_t* m_green = nullptr;
    const std::uint16_t* m_blue = nullptr;
};
