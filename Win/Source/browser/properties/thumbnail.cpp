#include "Win/Source/browser/properties/thumbnail.h"

#include <algorithm>
#include <vector>

#include "Win/Cross/Source/colour/icm_color_manager.h"
#include "Win/Source/shell/app.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "platform/window/drawing/dc.h"
#include "platform/window/drawing/look.h"

bool CThumbnail::LoadFromFile(CRawImageFile& file) {
    std::vector<std::uint8_t> rgb(kThumbnailBytes);
    std::int32_t width = kThumbnailSide;
    std::int32_t height = kThumbnailSide;
    bool fromCache = false;
    if (file.GetThumbnailImage(width, height, rgb, fromCache, GetApp()->GetColorManager()) <
        RawFileStatus::kOK)
        return false;
    if (std::min(width, height) <= 0 || std::max(width, height) > kThumbnailSide) return false;
    return m_picture.Create(width, height) &&
           m_picture.CopyFrom(rgb, CImageDIB::PixelOrder::RedGreenBlue, CRect(0, 0, width, height));
}

void CThumbnail::OnDraw(CDC* dc) {
    const CRect area = GetClientRect();
    dc->FillSolidRect(area, Look::kPhotoSurround);
    if (!m_picture.HasBits()) return;
    const CSize size(std::min(area.Width(), area.Height() * m_picture.GetWidth() / m_picture.GetHeight()),
                     std::min(area.Height(), area.Width() * m_picture.GetHeight() / m_picture.GetWidth()));
    const CPoint corner((area.Width() - size.cx) / 2, (area.Height() - size.cy) / 2);
    m_picture.Draw(dc, CRect(corner, size), m_picture.GetRect());
}
