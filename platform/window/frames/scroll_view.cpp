/*
 * Scrolls a view over content larger than its window. SetScrollSizes stores the sizes and
 * UpdateBars turns them into the ranges of the bars; bar messages, the wheel and ScrollToPosition
 * lead to OnScrollBy, which limits the move, sets the bars and shifts the pixels. The position has
 * no field of its own: it is read back from the bars, and OnPrepareDC makes it the origin for
 * drawing.
 */
#include <algorithm>

#include "platform/window/controls/scroll_bar.h"
#include "platform/window/desktop.h"
#include "platform/window/drawing/window_dc.h"
#include "platform/window/frames/frame.h"
#include "platform/window/frames/view.h"
#include "platform/window/native/native_window.h"
#include "platform/window/native/qt_convert.h"

// Matches no case in OnScroll, so the axis that gets it moves by 0.
constexpr UINT kNoScroll = 0xFF;
constexpr int kLinesOfWheelStep = 3;

void CScrollView::SetScrollSizes(int, CSize total, CSize page, CSize line) {
    // A total of 500 without page and line gives a page of 50 and a line of 5. The lower limit of
    // 1 keeps tiny content movable.
    const auto orPart = [](int given, int whole) { return given > 0 ? given : std::max(whole / 10, 1); };
    m_total = total;
    m_page = CSize(orPart(page.cx, total.cx), orPart(page.cy, total.cy));
    m_line = CSize(orPart(line.cx, m_page.cx), orPart(line.cy, m_page.cy));
    if (m_hWnd) UpdateBars();
}

// The border counts on both sides, and expandedTo keeps a widget smaller than its border from
// giving a negative size. Without a native window the size is zero.
CSize CScrollView::GetClientSizeWithoutBars() const {
    const NativeWindow* window = NativeWindow::Find(this);
    if (!window) return {};
    const int border = 2 * window->m_border;
    return FromQSize((window->m_widget->size() - QSize(border, border)).expandedTo({0, 0}) *
                     window->PixelScale());
}

bool CScrollView::CanScroll(int bar) const {
    if (const CScrollBar* control = GetScrollBarCtrl(bar)) return control->IsWindowEnabled();
    return GetStyle() & (bar == SB_HORZ ? WS_HSCROLL : WS_VSCROLL);
}

void CScrollView::UpdateBars() {
    // OnSize calls this method too, so a bar that changes the client size while it is being set
    // would start it again; the flag ends that round at once.
    if (m_updatingBars || !m_hWnd) return;
    m_updatingBars = true;
    // A bar that is a separate control takes no room from the view.
    const auto thickness = [&](int bar) {
        return GetScrollBarCtrl(bar) ? 0 : ScaleToClient(GetScrollBarWidth());
    };
    const CSize bars(thickness(SB_VERT), thickness(SB_HORZ));
    const CSize room = GetClientSizeWithoutBars();

    // Each bar takes room from the other direction and may so make the other one necessary.
    const bool vertical = m_total.cy > room.cy || (m_total.cx > room.cx && m_total.cy > room.cy - bars.cy);
    // With a room of 100 x 100, bars of 16 and a total of 90 x 120, the vertical bar is needed,
    // which leaves 84 for a width of 90, so the horizontal one is needed too.
    const bool horizontal = m_total.cx > room.cx - (vertical ? bars.cx : 0);
    const CSize page(std::max(room.cx - (vertical ? bars.cx : 0), 1),
                     std::max(room.cy - (horizontal ? bars.cy : 0), 1));

    const CPoint former = GetScrollPosition();
    // The range includes its last value, hence total - 1. With a total of 500 and a page of 100
    // the furthest position is 400.
    SetScrollInfo(SB_HORZ, {0, std::max(m_total.cx - 1, 0), page.cx, former.x});
    SetScrollInfo(SB_VERT, {0, std::max(m_total.cy - 1, 0), page.cy, former.y});
    m_updatingBars = false;
    // A larger page can force the position back. From 50 to 30 the content must move down by 20,
    // which is former minus new.
    if (m_hWnd && GetScrollPosition() != former) {
        const CSize moved = former - GetScrollPosition();
        ScrollWindow(moved.cx, moved.cy);
    }
}

CPoint CScrollView::GetScrollPosition() const {
    return {GetScrollPos(SB_HORZ), GetScrollPos(SB_VERT)};
}

void CScrollView::ScrollToPosition(CPoint position) {
    OnScrollBy(position - GetScrollPosition());
}

void CScrollView::OnPrepareDC(CDC* dc, CPrintInfo* print) {
    // At position (0, 40) the origin is (0, -40), so row 40 of the content lands on the window's
    // top row. A printed page has no scroll position and keeps its origin.
    if (!print) dc->SetViewportOrg(-GetScrollPosition());
}

bool CScrollView::OnScrollBy(CSize by, bool scroll) {
    const CPoint former = GetScrollPosition();
    const CSize room = GetClientRect().Size();
    const auto limit = [](int position, int total, int visible) {
        // Content smaller than the window would give a negative upper limit, which std::clamp does
        // not allow; it becomes 0.
        return std::clamp(position, 0, std::max(total - visible, 0));
    };
    const CPoint position(limit(former.x + by.cx, m_total.cx, room.cx),
                          limit(former.y + by.cy, m_total.cy, room.cy));
    if (position == former) return false;
    // Without `scroll` the call only answers whether there is a way to go.
    if (!scroll) return true;
    SetScrollPos(SB_HORZ, position.x);
    SetScrollPos(SB_VERT, position.y);
    // Pixels go against the position: from 0 to 30 shifts them by -30.
    ScrollWindow(former.x - position.x, former.y - position.y);
    return true;
}

// The low byte of `codes` is for the horizontal bar, the next one for the vertical bar. Thumb
// positions come from the bar's own info, not from the parameter.
bool CScrollView::OnScroll(UINT codes, UINT, bool scroll) {
    const auto step = [&](UINT code, int bar, int total, int page, int line) {
        const SCROLLINFO info = GetScrollInfo(bar);
        switch (code) {
            case SB_TOP:
                // Further than needed on purpose of reach: OnScrollBy stops the move at the edge.
                return -total;
            case SB_BOTTOM:
                return total;
            case SB_LINEUP:
                return -line;
            case SB_LINEDOWN:
                return line;
            case SB_PAGEUP:
                return -page;
            case SB_PAGEDOWN:
                return page;
            case SB_THUMBTRACK:
            case SB_THUMBPOSITION:
                return info.nTrackPos - info.nPos;
            default:
                return 0;
        }
    };
    return OnScrollBy({step(codes & 0xFF, SB_HORZ, m_total.cx, m_page.cx, m_line.cx),
                       step(codes >> 8 & 0xFF, SB_VERT, m_total.cy, m_page.cy, m_line.cy)},
                      scroll);
}

void CScrollView::OnSize(UINT type, int width, int height) {
    CView::OnSize(type, width, height);
    UpdateBars();
}

void CScrollView::OnHScroll(UINT code, UINT position, CWnd* scrollBar) {
    // A scroll bar that is just a control in the view must not move the view, so its message goes
    // to the base class.
    if (scrollBar && scrollBar != GetScrollBarCtrl(SB_HORZ))
        CView::OnHScroll(code, position, scrollBar);
    else
        OnScroll(code | kNoScroll << 8, position);
}

void CScrollView::OnVScroll(UINT code, UINT position, CWnd* scrollBar) {
    if (scrollBar && scrollBar != GetScrollBarCtrl(SB_VERT))
        CView::OnVScroll(code, position, scrollBar);
    else
        OnScroll(kNoScroll | code << 8, position);
}

bool CScrollView::OnMouseWheel(UINT flags, int delta, CPoint screen) {
    if (flags & (MK_SHIFT | MK_CONTROL)) return false;
    // At the end of the range DoMouseWheel returns false, and the base class gets the message.
    return DoMouseWheel(flags, delta, screen) || CView::OnMouseWheel(flags, delta, screen);
}

// Sideways when there is nothing to scroll up and down.
bool CScrollView::DoMouseWheel(UINT, int delta, CPoint) {
    // One notch (120) with a line of 5 gives -15, towards the top. Multiplying first keeps parts
    // of a notch: 40 gives -5.
    const auto distance = [&](int line) { return -delta * kLinesOfWheelStep * line / WHEEL_DELTA; };
    if (CanScroll(SB_VERT)) return OnScrollBy({0, distance(m_line.cy)});
    if (CanScroll(SB_HORZ)) return OnScrollBy({distance(m_line.cx), 0});
    return false;
}
