/*
 * Does wrapping arithmetic on three 16-bit channels and stores them under one key each. The
 * operations with a single value build a grey pixel and pass it to those that take a pixel.
 */
#include "engine/foundation/pixels/rgb_pixel.h"

#include "engine/foundation/archives/key_coder.h"

void CRGBPixel::WriteTagged(CKeyCoder& coder) const {
    coder.WriteLong("R", m_red);
    coder.WriteLong("G", m_green);
    coder.WriteLong("B", m_blue);
}

void CRGBPixel::ReadTagged(CKeyCoder& coder) {
    // The cast keeps the low 16 bits, so a stored 65537 is read as 1.
    m_red = static_cast<std::uint16_t>(coder.ReadLong("R"));
    m_green = static_cast<std::uint16_t>(coder.ReadLong("G"));
    m_blue = static_cast<std::uint16_t>(coder.ReadLong("B"));
}

void CRGBPixel::AddValue(std::uint16_t value) {
    AddPixel(CRGBPixel(value, value, value));
}

void CRGBPixel::SubtractValue(std::uint16_t value) {
    SubtractPixel(CRGBPixel(value, value, value));
}

void CRGBPixel::AddPixel(const CRGBPixel& pixel) {
    // The sum is cut to 16 bits: 65535 + 2 gives 1.
    m_red += pixel.m_red;
    m_green += pixel.m_green;
    m_blue += pixel.m_blue;
}

void CRGBPixel::SubtractPixel(const CRGBPixel& pixel) {
    m_red -= pixel.m_red;
    m_green -= pixel.m_green;
    m_blue -= pixel.m_blue;
}

// The pointer leads into this pixel, so writing through it changes the colour.
std::uint16_t* CRGBPixel::GetChannel(std::int32_t index) {
    switch (index) {
        case 0:
            return &m_red;
        case 1:
            return &m_green;
        case 2:
            return &m_blue;
    }
    return nullptr;
}
