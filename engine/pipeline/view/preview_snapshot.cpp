/*
 * Copies what a small preview is made of, and later corrects and sharpens it row by row into the
 * caller's bitmap. Draw keeps its working state in local objects and leaves the snapshot as it is.
 */
#include "engine/pipeline/view/preview_snapshot.h"

#include "engine/pipeline/image/image_data.h"
#include "engine/pipeline/view/display_correction.h"
#include "engine/pipeline/view/sharpened_view.h"

CPreviewSnapshot::CPreviewSnapshot(const CImageData& image)
    : m_settings(image),
      m_pixels(image.GetPreviewBuffer() ? *image.GetPreviewBuffer() : CImageBuffer()),
      m_sharpeningStrength(image.GetPreviewSharpening()) {
    // Without a source the size stays 0, and Draw returns false.
    if (!image.GetActiveSource()) return;
    m_width = image.GetActiveSource()->GetSpecPixels();
    m_height = image.GetActiveSource()->GetSpecLines();
}

bool CPreviewSnapshot::Draw(std::uint8_t* bits, std::int32_t rowBytes, bool showClipping,
                            const std::function<bool(std::int32_t row)>& isStopped) const {
    // Pixels of another size were scanned before the source or its frame changed.
    if (m_width <= 0 || m_width != m_pixels.GetWidth() || m_height != m_pixels.GetHeight()) return false;
    CDisplayCorrection correction(m_settings, m_width);
    CSharpenedView sharpened(m_settings, m_sharpeningStrength, {bits, rowBytes, m_width, m_height});
    for (std::int32_t row = 0; row < m_height; ++row) {
        // A stopped drawing leaves the rows drawn so far in the bitmap; those that sharpening
        // holds are not drained.
        if (isStopped(row)) return false;
        const std::uint16_t* const source = m_pixels.GetData() + 3 * std::size_t(row) * m_width;
        const std::uint16_t* const line = correction.Correct(source, m_width);
        // Clipping is judged by the uncorrected pixels, before the line goes on to sharpening.
        if (showClipping) correction.ShowClipping(source, m_width);
        sharpened.PutLine(line);
    }
    sharpened.Drain();
    return true;
}
