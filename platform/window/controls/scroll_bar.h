// Controls that hold a position in a range: scroll bars and sliders. Both report the user's moves to their
// parent's OnHScroll and OnVScroll (SB_ codes) with themselves as `scrollBar`. A slider has moved by then; a
// scroll bar stays where it is until the program moves it. SB_ENDSCROLL says that the user let go.
#pragma once

#include "platform/window/window.h"

class CScrollBar : public CWnd {
public:
    using CWnd::Create;
    bool Create(std::uint32_t style, const CRect& rect, CWnd* parent, UINT id);

    int GetScrollPos() const;
    int SetScrollPos(int position, bool redraw = true);  // returns the former one
    void SetScrollRange(int minimum, int maximum, bool redraw = true);
    SCROLLINFO GetScrollInfo() const;
    void SetScrollInfo(const SCROLLINFO& info, bool redraw = true);
};

class CSliderCtrl : public CScrollBar {
public:
    using CWnd::Create;
    bool Create(std::uint32_t style, const CRect& rect, CWnd* parent, UINT id);

    int GetPos() const { return GetScrollPos(); }
    void SetPos(int position) { SetScrollPos(position); }
    void SetRange(int minimum, int maximum, bool redraw = false) { SetScrollRange(minimum, maximum, redraw); }
};

// Soon ends the pull of a slider, as if the user let go. False when none is being pulled.
bool ReleasePulledSlider();
