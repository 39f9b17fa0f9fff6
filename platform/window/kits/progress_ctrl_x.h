// The progress bar kit: a bar with a colour gradient and a text in it, which can also draw itself into a
// place of another window, such as the pane of a status bar.
#pragma once

#include "platform/window/controls/progress_bar.h"

class CProgressCtrlX : public CProgressCtrl {
public:
    void SetGradientColors(COLORREF start, COLORREF end);
    void SetBkColor(COLORREF colour);
    void SetTextColor(COLORREF colour);
    // Shown in the bar. Without one the bar shows none.
    void SetShowText(bool show) { m_showText = show, Invalidate(); }

    // The whole bar as it is now.
    void Draw(CDC* dc, const CRect& rect);

protected:
    void OnPaint() override;
    bool OnEraseBkgnd(CDC* dc) override;

private:
    COLORREF m_start;
    COLORREF m_end;
    COLORREF m_background;
    COLORREF m_text;
    bool m_showText = true;
};
