/*
 * Turns decoded picture files into a bitmap and blends it onto a device context. Load and Decode
 * both end in Take, which keeps the decoder's error text and reports whether the bitmap could be
 * made from its samples.
 */
#include "Win/Source/framework/bitmaps/cx_image.h"

#include "platform/image/raster_image.h"
#include "platform/window/drawing/dc.h"

namespace {

// More than any screen or page needs, and 400 MB in memory.
constexpr std::int64_t kMostPixels = 100'000'000;

}  // namespace

bool CxImage::Load(const CString& path) {
    CRasterImage image;
    // The limit must be set before Load, which does the decoding.
    image.SetMostPixels(kMostPixels);
    image.Load(path);
    return Take(image);
}

bool CxImage::Decode(std::span<const std::uint8_t> file) {
    CRasterImage image;
    image.Decode(file);
    return Take(image);
}

bool CxImage::Take(const CRasterImage& image) {
    m_lastError = image.GetLastError();
    const ImagePixels& pixels = image.GetPixels();
    return m_bitmap.CreateFromSamples({pixels.width, pixels.height}, pixels.channels, pixels.samples);
}

bool CxImage::Draw(CDC* dc, const CRect& place) {
    if (!dc || !IsValid()) return false;
    CDC source;
    source.CreateCompatibleDC(nullptr);
    source.SelectObject(&m_bitmap);
    // The whole bitmap is the source, so the place alone decides the scale.
    return dc->AlphaBlend(place, &source, CRect(CPoint(), m_bitmap.GetSize()), m_opacity);
}
