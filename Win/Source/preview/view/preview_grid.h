#pragma once

// The grid that is laid over a picture. The preferences have its colour and number of lines.

#include "platform/window/geometry.h"

class CDC;

// A spacing in pixels, which takes the place of the number of lines. The grid options dialog edits and stores
// it, and dragging the grid changes it.
struct GridPixels {
    bool used = false;
    int x = 0;
    int y = 0;

    bool IsSet() const { return used && x >= 1 && y >= 1; }
};
GridPixels& GetGridPixels();

// Over a picture of that size at 0, 0.
void DrawGrid(CDC& dc, CSize size);
