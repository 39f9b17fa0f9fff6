// The end of a chain that draws into a view. It converts lines for the screen ten at a time, so the last ones
// appear with Flush.
#pragma once

#include <cstdint>
#include <vector>

#include "engine/foundation/geometry/xrect.h"
#include "engine/pipeline/lines/line_handler.h"
#include "engine/pipeline/lines/line_settings.h"
#include "engine/pipeline/view/drawn_rows.h"

class CBitMap32Buffer;

class CPreviewLineHandler : public CLineHandler {
public:
    // Room for lines of up to this width, which Setup may change.
    CPreviewLineHandler(std::int32_t width, const CLineSettings& settings);
    CPreviewLineHandler(std::int32_t width, const CLineSettings& settings, const ViewBits& view);

    // Begins a picture: the lines are those of a rectangle of the image, of which only a part may be drawn.
    // Pixels that the mask covers are painted in a signal colour; a mask pixel is 1 / maskScale of a line
    // pixel wide. The mask is not owned and may be null.
    void Setup(const ViewBits& view, const CXRect& lines, const CXRect& drawnPart,
               const CBitMap32Buffer* mask = nullptr, std::int32_t maskScale = 1);
    // The row of the image that comes next; those above it are drawn.
    std::int32_t GetNextRow() const { return m_lines.m_top + m_rows.GetCount(); }
    void SetProgressCallback(RowsDrawn callback) { m_rows = DrawnRows(std::move(callback)); }

    ScanStatus ProcessLine(std::uint16_t* line) override;
    ScanStatus Flush() override;

private:
    ScanStatus ConvertBlock();
    void DrawLine(const std::uint16_t* line, std::int32_t row) const;
    void PaintMaskedPixels(std::uint16_t* line, std::int32_t row) const;

    const CLineSettings& m_settings;
    ViewBits m_view;
    CXRect m_lines;
    CXRect m_drawnPart;
    const CBitMap32Buffer* m_mask = nullptr;
    std::int32_t m_maskScale = 1;
    std::vector<std::uint16_t> m_block;
    std::vector<std::uint16_t> m_gray;
    std::int32_t m_linesInBlock = 0;
    DrawnRows m_rows;
};
