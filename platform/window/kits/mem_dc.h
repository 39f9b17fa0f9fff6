// Draws in memory and copies the result to another device context when it goes out of scope. It has that
// context's coordinates, font and text colours, and begins with its background colour.
#pragma once

#include "platform/window/drawing/dc.h"

class CMemDC : public CDC {
public:
    // The target is not owned. Without a rectangle, its clip box.
    explicit CMemDC(CDC* target, const CRect* rect = nullptr);
    ~CMemDC() override;

    // False when there was no memory, or nothing to draw on: draw on the target itself then.
    bool IsValid() const { return static_cast<bool>(m_bitmap); }

private:
    CDC* m_target;
    CRect m_rect;
    CBitmap m_bitmap;
};
