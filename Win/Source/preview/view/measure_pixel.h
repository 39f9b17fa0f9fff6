#pragma once

#include "Win/Source/tools/tool_handler.h"

// 14-bit levels before and after the whole correction.
struct MeasuredPixel {
    CToolHandler::Pixel before;
    CToolHandler::Pixel after;
};

// At a point in scroll coordinates.
MeasuredPixel MeasurePixel(CPreview& view, CPoint point);
