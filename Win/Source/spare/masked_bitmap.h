// A small picture for owner-drawn lists and buttons, one of whose colours may count as transparent.
#pragma once

#include "platform/window/drawing/gdi_objects.h"

class CMaskedBitmap : public CBitmap {
public:
    void Draw(CDC* dc, int x, int y) const;
    void DrawTransparent(CDC* dc, int x, int y, COLORREF transparent) const;
};
