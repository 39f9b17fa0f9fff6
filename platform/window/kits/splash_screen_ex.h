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

    void SetFadeTime(int milliseconds) { m_fadeMilliseconds = milliseconds; }

    void Show();
    // Returns at once, and the object may be destroyed: a copy of the picture does the fading.
    void Hide();

protected:
    void OnPaint() override;

private:
    CBitmap m_bitmap;
    int m_fadeMilliseconds = 0;
};
