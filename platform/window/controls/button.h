// Push buttons, check boxes and radio buttons, also push-like ones, and buttons that the program draws.
#pragma once

#include "platform/window/drawing/gdi_objects.h"
#include "platform/window/window.h"

constexpr int BST_UNCHECKED = 0;
constexpr int BST_CHECKED = 1;
constexpr int BST_INDETERMINATE = 2;
constexpr UINT BST_PUSHED = 0x0004;
constexpr UINT BST_FOCUS = 0x0008;

class CButton : public CWnd {
public:
    using CWnd::Create;
    bool Create(const char* text, std::uint32_t style, const CRect& rect, CWnd* parent, UINT id);

    int GetCheck() const;
    // Radio buttons of the group are left alone, as with every change by the program.
    void SetCheck(int check);
    // The check state, BST_PUSHED and BST_FOCUS.
    UINT GetState() const;
    void SetState(bool pushed);
    UINT GetButtonStyle() const;
    void SetButtonStyle(UINT style, bool redraw = true);
    // As if the user had clicked it.
    void Click();

    // A picture beside the text, or alone with BS_ICON or BS_BITMAP. Returns the former one.
    HICON SetIcon(HICON icon);
    HICON GetIcon() const;

    // Draws a button with BS_OWNERDRAW, unless its parent does it in OnDrawItem.
    virtual void DrawItem(DRAWITEMSTRUCT* item) { m_drawsItself = false; }

protected:
    bool OnChildNotify(UINT message, WPARAM wParam, LPARAM lParam, LRESULT* result) override;

private:
    bool m_drawsItself = true;  // no longer when the functions above are not overridden
};

// An owner-drawn button that shows a picture for each of its states. Pictures are resources, by name or
// number.
class CBitmapButton : public CButton {
public:
    // All but the first may be missing. False when the first one is.
    bool LoadBitmaps(const char* normal, const char* selected = nullptr, const char* focus = nullptr,
                     const char* disabled = nullptr);
    bool LoadBitmaps(UINT normal, UINT selected = 0, UINT focus = 0, UINT disabled = 0);
    void SizeToContent();

    void DrawItem(DRAWITEMSTRUCT* item) override;

protected:
    CBitmap m_bitmap;
    CBitmap m_bitmapSel;
    CBitmap m_bitmapFocus;
    CBitmap m_bitmapDisabled;
};
