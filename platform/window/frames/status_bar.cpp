/*
 * Shows a row of text panes. SetIndicators builds the list, GetItemRect works out each place from
 * the stored widths whenever it is asked, and OnPaint draws from both. On the idle message
 * WindowProc sends the panes that have a command number through the frame's update handlers;
 * PaneItem turns their answers into calls of the pane setters, which repaint only on a change.
 * Changing the list or a width therefore needs no other bookkeeping than an invalidation.
 */
#include "platform/window/frames/status_bar.h"

#include <algorithm>

#include "platform/window/drawing/window_dc.h"
#include "platform/window/frames/frame.h"
#include "platform/window/resources/resources.h"

namespace {

constexpr int kPaneBorder = 3;  // on each side of a pane's text
constexpr int kPaneGap = 2;
constexpr int kTopEdge = 2;
constexpr int kFirstPaneWidth = 176;

// Lets update handlers set a pane's text and look.
class PaneItem : public CCmdUI {
public:
    // OnPaint leaves out the text of a disabled pane, but its width stays, so an indicator goes on
    // and off without moving its neighbours.
    void Enable(bool on) override {
        m_bEnableChanged = true;
        ChangeStyle(SBPS_DISABLED, !on);
    }
    void SetCheck(int check) override { ChangeStyle(SBPS_POPOUT, check != 0); }
    void SetText(const char* text) override { m_bar->SetPaneText(static_cast<int>(m_nIndex), text); }

    // Must be set before DoUpdate runs, because the overrides use it without a test.
    CStatusBar* m_bar = nullptr;

private:
    // Changes one bit and keeps the others. An unchanged style ends in SetPaneInfo without a
    // repaint, which matters for something that runs at idle time.
    void ChangeStyle(UINT bit, bool on) {
        const UINT style = m_bar->GetPaneStyle(static_cast<int>(m_nIndex));
        m_bar->SetPaneStyle(static_cast<int>(m_nIndex), on ? style | bit : style & ~bit);
    }
};

}  // namespace

bool CStatusBar::Create(CWnd* parent, std::uint32_t style, UINT id) {
    return CreateEx(parent, 0, style, id);
}

bool CStatusBar::CreateEx(CWnd* parent, std::uint32_t controlStyle, std::uint32_t style, UINT id) {
    return CWnd::Create(nullptr, "", style | controlStyle | WS_CHILD, CRect(0, 0, 100, 20), parent, id);
}

bool CStatusBar::SetIndicators(const std::vector<UINT>& ids) {
    m_panes.clear();
    CClientDC dc(this);
    // OnPaint selects the same font; with another one here the measured widths would not fit the
    // drawn text.
    dc.SelectStockObject(DEFAULT_GUI_FONT);
    for (const UINT id : ids) {
        Pane pane;
        pane.id = id;
        if (id != ID_SEPARATOR) pane.text = GetResourceString(static_cast<std::int32_t>(id));
        // Measured once: SetPaneText does not widen the pane later, and text that is too long ends
        // in an ellipsis.
        pane.width = id == ID_SEPARATOR ? kFirstPaneWidth : dc.GetTextExtent(pane.text).cx;
        // The list is still empty only for the first number, so just that pane stretches.
        if (m_panes.empty()) pane.style = SBPS_STRETCH | SBPS_NOBORDERS;
        m_panes.push_back(pane);
    }
    Invalidate();
    return true;
}

UINT CStatusBar::GetItemID(int index) const {
    return m_panes.at(static_cast<std::size_t>(index)).id;
}

CRect CStatusBar::GetItemRect(int index) const {
    const CRect client = GetClientRect();
    // The last pane has no gap after it, so one gap is added up front. A client width of 400 with
    // panes of 176 and 30 leaves 402 - 184 - 38 = 180.
    int free = client.Width() + kPaneGap;
    for (const Pane& pane : m_panes)
        free -= pane.width + 2 * kPaneBorder + kPaneGap;
    CRect rect(0, kTopEdge, 0, client.bottom);
    // Each left edge depends on the pane before it, so the walk starts at 0 for any index.
    for (int i = 0; i <= index; ++i) {
        const Pane& pane = m_panes.at(static_cast<std::size_t>(i));
        rect.left = i == 0 ? 0 : rect.right + kPaneGap;
        rect.right = rect.left + pane.width + 2 * kPaneBorder;
        // The first stretching pane takes all of the rest and sets it to 0 for later ones. In the
        // example it ends at 182 + 180 = 362, and the second pane fills 364 to 400. In a narrow
        // window the rest is negative and shrinks the pane, down to no width.
        if (pane.style & SBPS_STRETCH) rect.right = std::max(rect.left, rect.right + std::exchange(free, 0));
    }
    return rect;
}

void CStatusBar::SetPaneInfo(int index, UINT id, UINT style, int width) {
    Pane& pane = m_panes.at(static_cast<std::size_t>(index));
    if (pane.id == id && pane.style == style && pane.width == width) return;
    pane.id = id;
    pane.style = style;
    pane.width = width;
    Invalidate();
}

UINT CStatusBar::GetPaneStyle(int index) const {
    return m_panes.at(static_cast<std::size_t>(index)).style;
}

void CStatusBar::SetPaneStyle(int index, UINT style) {
    const Pane& pane = m_panes.at(static_cast<std::size_t>(index));
    SetPaneInfo(index, pane.id, style, pane.width);
}

bool CStatusBar::SetPaneText(int index, const char* text, bool update) {
    // A wrong index gives false here, while the methods that use at() throw std::out_of_range.
    if (index < 0 || index >= GetPaneCount()) return false;
    CString& shown = m_panes[static_cast<std::size_t>(index)].text;
    if (shown == text) return true;
    shown = text;
    // Text does not affect the layout, so only this pane needs painting.
    const CRect rect = GetItemRect(index);
    InvalidateRect(&rect);
    if (update) UpdateWindow();
    return true;
}

int CStatusBar::GetIdealHeight() const {
    CClientDC dc(this);
    dc.SelectStockObject(DEFAULT_GUI_FONT);
    // "Ag" covers both a tall letter and one that reaches below the line. A text height of 15
    // gives 15 + 6 + 2 = 23.
    return dc.GetTextExtent("Ag").cy + 2 * kPaneBorder + kTopEdge;
}

void CStatusBar::OnPaint() {
    CPaintDC dc(this);
    dc.SelectStockObject(DEFAULT_GUI_FONT);
    dc.SetBkMode(TRANSPARENT);
    dc.FillSolidRect(CRect(0, 0, GetClientRect().right, 1), GetSysColor(COLOR_WINDOW));
    for (int index = 0; index < GetPaneCount(); ++index) {
        const Pane& pane = m_panes[static_cast<std::size_t>(index)];
        CRect rect = GetItemRect(index);
        if (index > 0 && !(pane.style & SBPS_NOBORDERS))
            dc.DrawEdge(CRect(rect.left, rect.top + 2, rect.right, rect.bottom - 2), EDGE_ETCHED, BF_LEFT);
        // DrawItem gets this smaller rectangle, but the clip below starts from the full pane, so
        // it can draw slightly around the text area without touching the next pane.
        rect.DeflateRect(kPaneBorder, 1);
        if (pane.style & SBPS_OWNERDRAW) {
            // Saving undoes the clip and whatever DrawItem selects; the next panes rely on the
            // font and background mode set above.
            const int saved = dc.SaveDC();
            CRect inside = GetItemRect(index);
            inside.DeflateRect(1, 1);
            dc.IntersectClipRect(inside);
            DRAWITEMSTRUCT item;
            item.CtlID = GetDlgCtrlID();
            item.itemID = static_cast<UINT>(index);
            item.itemAction = ODA_DRAWENTIRE;
            item.hwndItem = m_hWnd;
            item.pDC = &dc;
            item.rcItem = rect;
            DrawItem(&item);
            dc.RestoreDC(saved);
        } else if (!(pane.style & SBPS_DISABLED)) {
            dc.SetTextColor(GetSysColor(COLOR_BTNTEXT));
            dc.DrawText(pane.text, &rect, DT_SINGLELINE | DT_VCENTER | DT_NOPREFIX | DT_END_ELLIPSIS);
        }
    }
}

void CStatusBar::OnSize(UINT type, int width, int height) {
    CWnd::OnSize(type, width, height);
    // The stretching pane depends on the client width, so the panes after it move as well.
    Invalidate();
}

LRESULT CStatusBar::WindowProc(UINT message, WPARAM wParam, LPARAM lParam) {
    // Stays null for other messages and for a bar outside a frame; both skip the update.
    CFrameWnd* frame = message == WM_IDLEUPDATECMDUI ? GetParentFrame() : nullptr;
    if (frame) {
        PaneItem item;
        item.m_bar = this;
        item.m_nIndexMax = static_cast<UINT>(GetPaneCount());
        for (; item.m_nIndex < item.m_nIndexMax; ++item.m_nIndex) {
            item.m_nID = GetItemID(static_cast<int>(item.m_nIndex));
            if (item.m_nID != ID_SEPARATOR) item.DoUpdate(frame, false);
        }
    }
    return CWnd::WindowProc(message, wParam, lParam);
}
