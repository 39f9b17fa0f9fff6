#pragma once

#include <cstdint>

#include "engine/foundation/streams/streamable.h"

// A colour of three 16-bit values. Only the keyed form stores them.
class CRGBPixel : public CStreamable {
public:
    CRGBPixel() = default;
    CRGBPixel(std::uint16_t red, std::uint16_t green, std::uint16_t blue)
        : m_red(red), m_green(green), m_blue(blue) {}
    // From three samples of a line.
    explicit CRGBPixel(const std::uint16_t* samples) : CRGBPixel(samples[0], samples[1], samples[2]) {}

    void WriteTagged(CKeyCoder& coder) const override;
    void ReadTagged(CKeyCoder& coder) override;

    // 16-bit arithmetic: results wrap around.
    void AddValue(std::uint16_t value);
    void SubtractValue(std::uint16_t value);
    void AddPixel(const CRGBPixel& pixel);
    void SubtractPixel(const CRGBPixel& pixel);
    // Red, green and blue for 0, 1 and 2; null for any other index.
    std::uint16_t* GetChannel(std::int32_t index);

    std::uint16_t m_red = 0;
    std::uint16_t m_green = 0;
    std::uint16_t m_blue = 0;
};
