// A picture file, decoded by CRasterImage and kept ready to be drawn with its alpha channel. The base of
// overlays.
#pragma once

#include <cstdint>
#include <span>

#include "platform/base/string.h"
#include "platform/window/drawing/gdi_objects.h"

class CRasterImage;

class CxImage {
public:
    virtual ~CxImage() = default;

    // The content decides the format, not the name. A failure leaves no picture.
    bool Load(const CString& path);
    bool Decode(std::span<const std::uint8_t> file);
    bool IsValid() const { return static_cast<bool>(m_bitmap); }
    const CString& GetLastError() const { return m_lastError; }

    int GetWidth() const { return m_bitmap.GetSize().cx; }
    int GetHeight() const { return m_bitmap.GetSize().cy; }
    const std::uint8_t* GetBits() const { return m_bitmap.GetBits(); }
    // Clockwise, by a multiple of 90 degrees.
    bool Rotate(int degrees) { return m_bitmap.Rotate(degrees); }

    // The opacity of the whole picture. It multiplies the alpha channel, and works without one too.
    void AlphaSetMax(std::uint8_t opacity) { m_opacity = opacity; }

    // Scaled to the place and blended with what is there.
    bool Draw(CDC* dc, const CRect& place);

private:
    bool Take(const CRasterImage& image);

    CBitmap m_bitmap;
    CString m_lastError;
    std::uint8_t m_opacity = 255;
};
