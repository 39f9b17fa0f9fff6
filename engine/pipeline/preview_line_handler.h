// The end of a chain that draws into a view. It converts lines for the screen ten at a time, so the last ones
// appear with Flush.
#pragma once

#include <cstdint>
#include <vector>

#include "engine/pipeline/image_data.h"
#include "engine/pipeline/line_handler.h"

class CBitMap32Buffer;

class CPreviewLineHandler : public CLineHandler {
public:
    // Room for lines of up to this width, which Setup may change.
    CPreviewLineHandler(std::int32_t width, CImageData& imageData);
    CPreviewLineHandler(std::int32_t width, CImageData& imageData, const ViewBits& view);

    // Begins a picture whose first line starts at a place of the image. Pixels that the mask covers are
    // painted in a signal colour; a mask pixel is 1 / maskScale of a line pixel wide. The mask stays its
    // owner's and may be none.
    void Setup(std::int32_t width, const ViewBits& view, std::int32_t firstColumn = 0,
               std::int32_t firstRow = 0, const CBitMap32Buffer* mask = nullptr, std::int32_t maskScale = 1);
    void SetProgressCallback(RowsDrawn callback) { m_rows = DrawnRows(std::move(callback)); }

    std::int16_t ProcessLine(std::uint16_t* line) override;
    std::int16_t Flush() override;

private:
    std::int16_t ConvertBlock();
    void PaintMaskedPixels(std::uint16_t* line, std::int32_t row) const;

    CImageData& m_imageData;
    ViewBits m_view;
    std::int32_t m_firstColumn = 0;
    std::int32_t m_firstRow = 0;
    const CBitMap32Buffer* m_mask = nullptr;
    std::int32_t m_maskScale = 1;
    std::vector<std::uint16_t> m_block;
    std::vector<std::uint16_t> m_gray;
    std::int32_t m_linesInBlock = 0;
    DrawnRows m_rows;
};
