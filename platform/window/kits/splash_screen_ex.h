// A window without a frame that has the shape of its picture, stands in the middle of the screen and fades
// out. A subclass may paint it in its own way. The shadow is the desktop's affair.
#pragma once

#include "platform/window/drawing/gdi_objects.h"
#include "platform/window/window.h"

class CSplashScreenEx : public CWnd {
public:
    ~CSplashScreenEx() override { DestroyWindow(); }

    using CWnd::Create;
    // Hidden until Show.
    bool Create(CWnd* owner);
    // Gives the window its size and shape: pixels of that colour, and transparent ones, are no part of it.
    bool SetBitmap(int resourceId, COLORREF transparent = CLR_NONE);
    CBitmap& GetBitmap() { return m_bitmap; }

    void SetText(const char* text);
    void SetTextRect(const CRect& rect) { m_textRect = rect; }
    void SetTextFont(const char* faceName, int tenthsOfPoint) {
        m_font.CreatePointFont(tenthsOfPoint, faceName);
    }
    void SetTextColor(COLORREF colour) { m_textColour = colour; }
    void SetFadeTime(int milliseconds) { m_fadeMilliseconds = milliseconds; }

    void Show();
    // Returns at once, and the object may be destroyed: a copy of the picture does the fading.
    void Hide();

protected:
    void OnPaint() override;

private:
    CBitmap m_bitmap;
    CString m_text;
    CRect m_textRect;
    CFont m_font;
    COLORREF m_textColour = RGB(0, 0, 0);
    int m_fadeMilliseconds = 0;
};
