/*
 * Keeps up to four pictures for a button and draws the one that fits its state, with the normal
 * one in place of any that is missing. LoadBitmaps fills the pictures, SizeToContent takes the
 * button's size from the normal one, and DrawItem chooses among them anew for each drawing.
 */
#include "platform/window/controls/button.h"
#include "platform/window/drawing/dc.h"

bool CBitmapButton::LoadBitmaps(const char* normal, const char* selected, const char* focus,
                                const char* disabled) {
    const auto load = [](CBitmap& bitmap, const char* name) {
        // The old picture goes first, so a missing name leaves an empty bitmap, which DrawItem
        // passes over.
        bitmap.DeleteObject();
        return name && *name && bitmap.LoadBitmap(name);
    };
    load(m_bitmapSel, selected);
    load(m_bitmapFocus, focus);
    load(m_bitmapDisabled, disabled);
    return load(m_bitmap, normal);
}

bool CBitmapButton::LoadBitmaps(UINT normal, UINT selected, UINT focus, UINT disabled) {
    // Zero becomes an empty name, which counts as no picture; 130 becomes "130".
    const auto name = [](UINT id) { return id ? std::to_string(id) : std::string(); };
    return LoadBitmaps(name(normal).c_str(), name(selected).c_str(), name(focus).c_str(),
                       name(disabled).c_str());
}

void CBitmapButton::SizeToContent() {
    if (!m_bitmap) return;
    const CSize size = m_bitmap.GetSize();
    SetWindowPos(nullptr, 0, 0, size.cx, size.cy, SWP_NOMOVE | SWP_NOZORDER | SWP_NOACTIVATE);
}

void CBitmapButton::DrawItem(DRAWITEMSTRUCT* item) {
    const bool hasFocus = item->itemState & ODS_FOCUS;
    const CBitmap* picture = &m_bitmap;
    // The order decides when several states hold: a disabled button that also has the focus shows
    // the disabled picture.
    if (item->itemState & ODS_DISABLED && m_bitmapDisabled) {
        picture = &m_bitmapDisabled;
    } else if (item->itemState & ODS_SELECTED && m_bitmapSel) {
        picture = &m_bitmapSel;
    } else if (hasFocus && m_bitmapFocus) {
        picture = &m_bitmapFocus;
    }
    if (*picture) item->pDC->DrawBitmap(item->rcItem.TopLeft(), picture);
    // The keyboard's place shows in any case.
    if (!hasFocus || m_bitmapFocus) return;
    CRect frame = item->rcItem;
    frame.DeflateRect(2, 2);
    item->pDC->DrawFocusRect(frame);
}
