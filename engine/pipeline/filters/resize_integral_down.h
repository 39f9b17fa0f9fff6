#pragma once

#include "engine/pipeline/filters/resize.h"
#include "engine/pipeline/filters/row_sums.h"

// Averages whole cells of pixels. Cells at the right and at the bottom may be smaller.
class CResizeIntegralDown : public CResizeAC {
public:
    void Init(std::int32_t sourceWidth, std::int32_t sourceHeight, std::int32_t width, std::int32_t height,
              bool fullRange = false) override;
    void ProcessLine(const std::uint16_t* source, std::uint16_t* output, bool& taken, bool& ready) override;

private:
    RowSums m_sums;
    std::int32_t m_sourceWidth = 0;
    std::int32_t m_sourceHeight = 0;
    std::int32_t m_width = 0;
    std::int32_t m_height = 0;
    std::int32_t m_horizontalFactor = 1;
    std::int32_t m_verticalFactor = 1;
    std::int32_t m_linesTaken = 0;
    std::int32_t m_linesGiven = 0;
};
