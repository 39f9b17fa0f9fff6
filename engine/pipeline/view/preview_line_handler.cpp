/*
 * Gathers lines into a block, converts the block for the screen, then marks masked pixels, draws
 * each line into the view and passes it on. A line carries no row number: its row follows from the
 * top of the picture and the count of lines so far, so they have to come in order from the top.
 * Setup begins a picture and Flush ends it.
 */
#include "engine/pipeline/view/preview_line_handler.h"

#include <algorithm>

#include "engine/foundation/pixels/bitmap32_buffer.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/pipeline/view/display_correction.h"

namespace {

constexpr std::int32_t kBlockLines = 10;

}  // namespace

CPreviewLineHandler::CPreviewLineHandler(std::int32_t width, const CLineSettings& settings)
    : CLineHandler(width, nullptr),
      m_settings(settings),
      m_block(kBlockLines * 3 * std::size_t(width)),
      m_gray(kBlockLines * std::size_t(width)) {
    // The mask and the drawn part are found by counting pixels from the left, which would not fit
    // a mirrored line.
    m_acceptsMirroredLines = false;
}

CPreviewLineHandler::CPreviewLineHandler(std::int32_t width, const CLineSettings& settings,
                                         const ViewBits& view)
    : CPreviewLineHandler(width, settings) {
    m_view = view;
    m_lines = m_drawnPart = CXRect(0, 0, width, view.height);
}

void CPreviewLineHandler::Setup(const ViewBits& view, const CXRect& lines, const CXRect& drawnPart,
                                const CBitMap32Buffer* mask, std::int32_t maskScale) {
    // May not exceed the width given to the constructor, as the block is not enlarged here.
    m_width = lines.Width();
    m_view = view;
    m_lines = lines;
    m_drawnPart = drawnPart;
    m_mask = mask;
    m_maskScale = maskScale;
    // Lines left from an interrupted picture are dropped undrawn.
    m_linesInBlock = 0;
    m_rows.Restart();
}

ScanStatus CPreviewLineHandler::ProcessLine(std::uint16_t* line) {
    // Lines are packed at the present width: with 100 pixels, the third begins at sample 600.
    std::copy_n(line, 3 * m_width, &m_block[3 * std::size_t(m_width) * m_linesInBlock]);
    return ++m_linesInBlock == kBlockLines ? ConvertBlock() : ScanStatus::kOK;
}

ScanStatus CPreviewLineHandler::Flush() {
    // The block may be empty here, when the number of lines was a multiple of ten.
    const ScanStatus status = ConvertBlock();
    m_rows.Finish();
    const ScanStatus nextStatus = CLineHandler::Flush();
    return status != ScanStatus::kOK ? status : nextStatus;
}

ScanStatus CPreviewLineHandler::ConvertBlock() {
    ConvertForScreen(m_settings, m_settings.GetCorrection()->GetSoftProof(), m_block.data(), m_gray.data(),
                     m_linesInBlock * m_width);
    ScanStatus status = ScanStatus::kOK;
    for (std::int32_t i = 0; i < m_linesInBlock; ++i) {
        std::uint16_t* const line = &m_block[3 * std::size_t(m_width) * i];
        const std::int32_t row = GetNextRow();
        // Painted after the conversion, which would otherwise alter the signal colour.
        if (m_mask) PaintMaskedPixels(line, row);
        DrawLine(line, row);
        m_rows.AddRow();
        // After a failure the remaining lines are still drawn but no longer passed on, and the
        // first error is returned.
        if (status == ScanStatus::kOK) status = PassOn(line);
    }
    m_linesInBlock = 0;
    return status;
}

void CPreviewLineHandler::DrawLine(const std::uint16_t* line, std::int32_t row) const {
    if (row < m_drawnPart.m_top || row >= m_drawnPart.m_bottom) return;
    // If the lines begin at column 98 and the drawn part at 103, the first 5 pixels, or 15
    // samples, are skipped.
    m_settings.PutViewLine(line + 3 * (m_drawnPart.m_left - m_lines.m_left), m_view, m_drawnPart.m_left, row,
                           m_drawnPart.Width());
}

void CPreviewLineHandler::PaintMaskedPixels(std::uint16_t* line, std::int32_t row) const {
    const std::int32_t scale = m_maskScale;
    const std::int32_t top = row * scale;
    if (top + scale <= m_mask->GetMinY() || top > m_mask->GetMaxY()) return;
    // From mask pixels to places in the line: a mask beginning at 100 with scale 3 gives 33, and
    // 13 for lines that begin at column 20.
    const std::int32_t first = std::max(m_mask->GetMinX() / scale - m_lines.m_left, 0);
    const std::int32_t last = std::min(m_mask->GetMaxX() / scale - m_lines.m_left, m_width - 1);
    for (std::int32_t i = first; i <= last; ++i) {
        const std::int32_t left = (m_lines.m_left + i) * scale;
        const bool masked = scale == 1 ? m_mask->GetBit(left, top)
                                       : m_mask->AnyBitInRect(left, top, left + scale, top + scale);
        if (masked) std::copy_n(kSignalColor, 3, line + 3 * i);
    }
}
