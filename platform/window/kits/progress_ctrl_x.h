// The progress bar kit: a bar with a colour gradient and the window's text in it, which can also draw itself
// into a place of another window, such as the pane of a status bar.
#pragma once

#include "platform/window/controls/progress_bar.h"
#include "platform/window/drawing/colours.h"

class CProgressCtrlX : public CProgressCtrl {
public:
    CProgressCtrlX();

    // From the bar's left end to its right one when it is full.
    void SetGradientColors(COLORREF start, COLORREF end);

    // As it is now, without its frame.
    void Draw(CDC* dc, const CRect& rect);

protected:
    void OnPaint() override;

private:
    COLORREF m_start = GetSysColor(COLOR_HIGHLIGHT);
    COLORREF m_end;
    COLORREF m_background;
    bool m_showText = true;
};
