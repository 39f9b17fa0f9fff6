/*
 * Reads a raw file's thumbnail, shrinks it once by a whole factor and keeps it as a bitmap, which
 * OnDraw fits into the view and centres. The factor comes from the view's height at loading time;
 * painting does the remaining scaling.
 */
#include "Win/Source/browser/properties/thumbnail.h"

#include <algorithm>
#include <vector>

#include "Win/Cross/Source/colour/icm_color_manager.h"
#include "Win/Source/shell/app.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "platform/window/drawing/dc.h"
#include "platform/window/drawing/look.h"
#include "platform/window/drawing/pixel_ratio.h"

namespace {

// In place, with a box filter. Drawing only picks pixels, which makes a much reduced picture look ragged.
CSize Reduce(std::span<std::uint8_t> rgb, CSize size, int factor) {
    // What is left over at the right and bottom is dropped: 160 x 120 by 3 gives 53 x 40.
    const CSize reduced(size.cx / factor, size.cy / factor);
    for (int at = 0; at < 3 * reduced.cx * reduced.cy; ++at) {
        const int left = at / 3 % reduced.cx * factor;
        const int top = at / 3 / reduced.cx * factor;
        int sum = 0;
        for (int y = top; y < top + factor; ++y) {
            for (int x = left; x < left + factor; ++x)
                sum += rgb[3 * (y * size.cx + x) + at % 3];
        }
        // Overwriting is possible because a block starts at or behind its result: at width 160 and
        // factor 2, byte 240 is computed from byte 960 onwards.
        rgb[at] = static_cast<std::uint8_t>(sum / (factor * factor));
    }
    return reduced;
}

}  // namespace

bool CThumbnail::LoadFromFile(CRawImageFile& file) {
    std::vector<std::uint8_t> rgb(kThumbnailBytes);
    std::int32_t width = kThumbnailSide;
    std::int32_t height = kThumbnailSide;
    bool fromCache = false;
    if (file.GetThumbnailImage(width, height, rgb, fromCache, GetApp()->GetColorManager()) <
        RawFileStatus::kOK)
        return false;
    // A back's own thumbnail can be wider than ours.
    if (std::min(width, height) <= 0 || std::size_t{3} * width * height > rgb.size()) return false;
    const double room = std::max(GetClientRect().Height(), 1) * GetScreenPixelRatio();
    // Rounded down, so some detail is left for drawing: 120 rows in a room of 50 give factor 2 and
    // 60 rows.
    const int factor = std::clamp(static_cast<int>(height / room), 1, std::min(width, height));
    const CSize size = Reduce(rgb, {width, height}, factor);
    return m_picture.Create(size.cx, size.cy) &&
           m_picture.CopyFrom(rgb, CImageDIB::PixelOrder::RedGreenBlue, CRect({}, size));
}

void CThumbnail::OnDraw(CDC* dc) {
    const CRect area = GetClientRect();
    dc->FillSolidRect(area, Look::kPhotoSurround);
    if (!m_picture.HasBits()) return;
    // A 120 x 80 picture in a 100 x 60 area becomes min(100, 90) by min(60, 66), so 90 x 60.
    const CSize size(std::min(area.Width(), area.Height() * m_picture.GetWidth() / m_picture.GetHeight()),
                     std::min(area.Height(), area.Width() * m_picture.GetHeight() / m_picture.GetWidth()));
    const CPoint corner((area.Width() - size.cx) / 2, (area.Height() - size.cy) / 2);
    m_picture.Draw(dc, CRect(corner, size), m_picture.GetRect());
}
