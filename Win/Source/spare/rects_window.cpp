/*
 * Keeps a list of coloured regions and paints them with a legend in one dialog that is made on
 * demand. The free functions at the end reach the dialog through GetRectsWindow and hand the work
 * to its viewer, so even adding or removing a region creates the window. Each change to the list
 * redraws the viewer. The list order decides the stacking, which is why painting runs backwards
 * through it.
 */
#include "Win/Source/spare/rects_window.h"

#include <algorithm>
#include <ranges>

#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/framework/windows/window_functions.h"

namespace {

constexpr UINT kTemplate = 2029;
constexpr UINT kViewer = 1890;
constexpr int kLongestLabel = 255;
constexpr COLORREF kBackground = RGB(100, 100, 100);

}  // namespace

RegionEntry::RegionEntry(const CRegionPC& source, COLORREF fill, const char* text)
    : region(source.CopyRgn()), colour(fill), label(CString(text).Left(kLongestLabel)) {}

void CRectsViewer::AddRegion(const CRegionPC& region, COLORREF colour, const char* label) {
    m_entries.emplace_back(region, colour, label);
    RedrawView(this, false);
}

void CRectsViewer::RemoveRegion(const CRegionPC& region, COLORREF colour) {
    const std::unique_ptr<CRgn> shape = region.CopyRgn();
    // Both colour and shape must match, and only the first match goes; a region added twice needs
    // two removals.
    const auto found = std::ranges::find_if(m_entries, [&](const RegionEntry& entry) {
        return entry.colour == colour && entry.region->EqualRgn(shape.get());
    });
    // Erasing the end iterator would be undefined, so an unknown region must be caught here.
    if (found != m_entries.end()) m_entries.erase(found);
    RedrawView(this, false);
}

void CRectsViewer::SetRegions(std::vector<RegionEntry> entries) {
    m_entries = std::move(entries);
    RedrawView(this, false);
}

void CRectsViewer::OnDraw(CDC* dc) {
    dc->FillSolidRect(GetClientRect(), kBackground);
    // From last to first, so that the first entry is painted last and covers the others.
    for (const RegionEntry& entry : m_entries | std::views::reverse) {
        const CBrush fill(entry.colour);
        dc->FillRgn(entry.region.get(), &fill);
        dc->FrameRgn(entry.region.get(), GetStockBrush(BLACK_BRUSH), 1, 1);
    }
    DrawLegend(*dc);
}

void CRectsViewer::DrawLegend(CDC& dc) const {
    CFont font;
    font.CreatePointFont(80, "Arial");
    // The saved state is restored before the local font is destroyed; otherwise the context would
    // still hold a deleted font.
    const int saved = dc.SaveDC();
    dc.SelectObject(&font);
    dc.SetTextColor(GetSysColor(COLOR_WINDOWTEXT));
    dc.SetBkMode(TRANSPARENT);

    CSize widest;
    // The height of the widest label serves as the line height for all of them.
    for (const RegionEntry& entry : m_entries)
        if (const CSize size = dc.GetTextExtent(entry.label); size.cx > widest.cx) widest = size;
    CRect line = GetClientRect();
    // In a client area 300 wide, a widest label of 120 starts at 180. One of 400 would start at
    // -100, so it starts at 0 and the ellipsis shortens it.
    line.left = std::max(line.right - widest.cx, 0);
    for (const RegionEntry& entry : m_entries | std::views::reverse) {
        // Entries without a label take no line in the legend.
        if (entry.label.IsEmpty()) continue;
        dc.DrawText(entry.label, &line, DT_PATH_ELLIPSIS | DT_SINGLELINE | DT_NOPREFIX);
        line.top += widest.cy;
    }
    dc.RestoreDC(saved);
}

bool CRectsWindow::OnInitDialog() {
    const bool result = CThemeDialog::OnInitDialog();
    // The viewer has no window handle until this call, so the style and the position must come
    // after it.
    m_viewer.SubclassDlgItem(kViewer, this);
    m_viewer.ModifyStyle(0, WS_CLIPSIBLINGS | WS_BORDER);
    m_viewer.MoveWindow(GetClientRect());
    return result;
}

void CRectsWindow::OnSize(UINT type, int width, int height) {
    CThemeDialog::OnSize(type, width, height);
    // WM_SIZE can arrive before OnInitDialog has attached the viewer, which then has no window to
    // move.
    if (m_viewer.m_hWnd) m_viewer.MoveWindow(GetClientRect());
}

CRectsWindow* GetRectsWindow() {
    // Never deleted: the window system is gone when static objects end.
    static CRectsWindow* const window = new CRectsWindow;
    // Runs again if the window has been destroyed. The entries belong to the viewer object and not
    // to its window, so they are still there.
    if (!window->m_hWnd) window->Create(kTemplate);
    return window;
}

void ShowRectsWindow() {
    GetRectsWindow()->EnableWindow();
    WindowShow(GetRectsWindow(), true);
}

void HideRectsWindow() {
    WindowShow(GetRectsWindow(), false);
}

void ShowRegions(std::vector<RegionEntry> entries) {
    GetRectsWindow()->GetViewer().SetRegions(std::move(entries));
    ShowRectsWindow();
}

void ClearRegions() {
    GetRectsWindow()->GetViewer().ClearRegions();
}

void AddRegion(const CRegionPC& region, COLORREF colour, const char* label) {
    GetRectsWindow()->GetViewer().AddRegion(region, colour, label);
}

void AddRect(const CRect& rect, COLORREF colour, const char* label) {
    GetRectsWindow()->GetViewer().AddRect(rect, colour, label);
}

void RemoveRegion(const CRegionPC& region, COLORREF colour) {
    GetRectsWindow()->GetViewer().RemoveRegion(region, colour);
}

void RemoveRect(const CRect& rect, COLORREF colour) {
    GetRectsWindow()->GetViewer().RemoveRect(rect, colour);
}
