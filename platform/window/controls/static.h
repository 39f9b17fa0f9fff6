// Labels, pictures, frames and rectangles that the user cannot change.
#pragma once

#include "platform/window/drawing/gdi_objects.h"
#include "platform/window/window.h"

class CStatic : public CWnd {
public:
    using CWnd::Create;
    bool Create(const char* text, std::uint32_t style, const CRect& rect, CWnd* parent, UINT id = 0xFFFF);

    // Shown with SS_ICON. Returns the former one.
    HICON SetIcon(HICON icon);
    HICON GetIcon() const;
    // Shown with SS_BITMAP.
    void SetBitmap(const CBitmap& bitmap);

    // Draws a control with SS_OWNERDRAW, unless its parent does it in OnDrawItem.
    virtual void DrawItem(DRAWITEMSTRUCT* item) { m_drawsItself = false; }

protected:
    bool OnChildNotify(UINT message, WPARAM wParam, LPARAM lParam, LRESULT* result) override;

private:
    bool m_drawsItself = true;  // no longer when the functions above are not overridden
};
