#pragma once

#include "engine/pipeline/image/image_data.h"

// Keeps the crop on the same part of the picture while the resolution changes. The crop is in centimetres,
// and how many of them a stored image measures depends on the resolution.
class CRelativeCrop {
public:
    explicit CRelativeCrop(CImageData& image)
        : m_image(image),
          m_before(*image.GetDescription()),
          m_isFile(image.GetActiveSource() && image.GetActiveSource()->GetSourceType() == kSourceFile),
          m_width(m_isFile ? image.GetActiveSource()->GetMaxWidth() : 0) {}

    void Restore() const {
        const float scale = m_width > 0 ? m_image.GetActiveSource()->GetMaxWidth() / m_width : 1;
        m_image.GetDescription()->SetCrop(std::max(m_before.GetCropLeft(), 0.0f) * scale,
                                          std::max(m_before.GetCropTop(), 0.0f) * scale,
                                          m_before.GetCropRight() * scale, m_before.GetCropBottom() * scale);
    }

private:
    CImageData& m_image;
    const CImageDescription m_before;
    const bool m_isFile;
    const float m_width;
};
