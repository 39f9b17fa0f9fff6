// A copy of a bitmap that can be turned in right angles, for a view whose picture was rendered before the
// image was rotated.
#pragma once

#include "Win/Source/framework/bitmaps/cx_image.h"

class CImageDIB;

class CRotatedImageDIB {
public:
    // The new copy counts as not turned.
    bool CreateFrom(const CImageDIB& bitmap);
    // 0, 90, 180 or 270 degrees clockwise from the bitmap. False when nothing was turned.
    bool RotateTo(float angle);

    int GetWidth() const { return m_image.GetWidth(); }
    int GetHeight() const { return m_image.GetHeight(); }
    const std::uint8_t* GetBits() const { return m_image.GetBits(); }
    int GetEffWidth() const { return GetWidth() * 4; }
    bool Draw(CDC* dc, const CRect& place) { return m_image.Draw(dc, place); }

private:
    float m_angle = 0;
    CxImage m_image;
};
