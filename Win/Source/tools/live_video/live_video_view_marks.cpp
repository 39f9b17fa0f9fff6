// The grid and the markers, which are drawn into a copy of the frame.

#include <algorithm>

#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/preview/view/preview_grid.h"
#include "Win/Source/preview/view/view_resources.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/tools/live_video/live_video_view.h"
#include "engine/camera/camera.h"
#include "engine/pipeline/live_video/live_video_drawing.h"

namespace {

// Blue, green, red, as DrawGrid fills it too, so this is green.
constexpr LiveVideoColor kMarkerColor{0, 255, 0, 0};
constexpr int kTooManyDivisions = 100;
constexpr int kSmallestCell = 8;
// No line of the grid lies nearer to the right or the lower edge.
constexpr int kGridMargin = 5;

void DrawLine(LiveVideoBlock& block, CPoint from, CPoint to, const LiveVideoColor& color) {
    DrawLiveVideoLine(block, false, from.x, from.y, to.x, to.y, color, false);
}

}  // namespace

void CLiveVideoView::Compose() {
    // Each call starts from the untouched frame, so marks do not pile up, and a changed grid or
    // marker shows without waiting for new video.
    if (!m_hasFrame || !m_frame.CopyTo(m_picture)) return;
    // Before the drawing, or grid and markers would lose their colour.
    if (s_greyPicture) m_picture.ToGrey();
    LiveVideoBlock block;
    SetLiveVideoBitmap(block, false, m_picture.GetBits(), m_picture.GetWidth(), m_picture.GetHeight(),
                       static_cast<std::int32_t>(m_picture.GetRowBytes()));
    if (m_gridShown) DrawGrid(block);
    if (m_markersShown) IsDetail() ? DrawReticle(block) : DrawDetailFrame(block);
    RedrawView(this, false);
}

// --- Markers ---

void CLiveVideoView::HideMarkers() {
    m_markersShown = false;
    Compose();
}

void CLiveVideoView::DrawReticle(LiveVideoBlock& block) const {
    constexpr int inner = 30;
    constexpr int outer = 48;
    for (const int radius : {inner, outer})
        DrawLiveVideoCircle(block, false, m_marker.x, m_marker.y, radius, kMarkerColor, false);
    // Two strokes between the circles, from -47 to -30 and from 30 to 47 beside the marker, which
    // leave the middle free.
    for (const int start : {1 - outer, inner})
        DrawLine(block, m_marker + CSize(start, 0), m_marker + CSize(start + outer - inner - 1, 0),
                 kMarkerColor);
}

// Around what the detail view shows.
void CLiveVideoView::DrawDetailFrame(LiveVideoBlock& block) const {
    CCamera* camera = GetLiveCamera();
    if (!camera) return;
    // The detail's side in overview pixels, halved: with a factor of 4, 256 sensor pixels are 64
    // here and half is 32.
    const int half = kDetailSide / std::max<int>(camera->GetLiveVideoSettings().subsampleFactor, 1) / 2;
    const auto inside = [&](int centre, int size) {
        // Keeps the whole square in the picture with a pixel to spare: for a width of 640 and a
        // half of 32 the centre stays within 33..606, and the lines within 1..638.
        return std::max(std::min(centre, size - 2 - half), half + 1);
    };
    const CPoint centre(inside(m_marker.x, m_picture.GetWidth()), inside(m_marker.y, m_picture.GetHeight()));
    for (const int side : {-half, half}) {
        DrawLine(block, centre + CSize(-half, side), centre + CSize(half, side), kMarkerColor);
        DrawLine(block, centre + CSize(side, -half), centre + CSize(side, half), kMarkerColor);
    }
}

// --- The grid ---

void CLiveVideoView::ShowGrid(bool show) {
    m_gridShown = show;
    Compose();
}

CSize CLiveVideoView::GetUnitSize() const {
    const CSize size = GetClientRect().Size();
    return {size.cx / 3, size.cy / 3};
}

// Empty for no grid.
CSize CLiveVideoView::GetGridCell() const {
    // A size in pixels, as DragGrid sets it, takes precedence over the number of lines in the
    // preferences.
    if (const GridPixels& custom = GetGridPixels(); custom.IsSet()) return {custom.x, custom.y};
    const int divisions = std::max<int>(GetApp()->GetPreferences()->GetGridLines(), 0);
    if (divisions >= kTooManyDivisions) return {};
    // The shorter side sets square cells: three lines on 640 x 480 give 480 / 4 = 120.
    const int side = std::min(m_frame.GetWidth(), m_frame.GetHeight()) / (divisions + 1);
    return {side, side};
}

void CLiveVideoView::DrawGrid(LiveVideoBlock& block) const {
    const CSize cell = GetGridCell();
    // A width of 0 stands for no grid, and would keep the loop below from ever advancing.
    if (cell.cx < 1) return;
    const COLORREF colour = ToScreenColour(GetApp()->GetPreferences()->GetGridColor());
    const LiveVideoColor color{GetBValue(colour), GetGValue(colour), GetRValue(colour), 0};
    const auto [width, height] = m_picture.GetSize();
    for (int x = cell.cx; x <= width - kGridMargin; x += cell.cx)
        DrawLine(block, {x, 0}, {x, height - 1}, color);
    // The margin drops the surplus line that rounding down leaves at the edge: six lines on a
    // height of 480 give cells of 68, and a seventh line at 476 is beyond 475.
    for (int y = cell.cy; y <= height - kGridMargin; y += cell.cy)
        DrawLine(block, {0, y}, {width - 1, y}, color);
}

// The point of the grid that the user has taken hold of follows the mouse.
void CLiveVideoView::DragGrid(CPoint press) {
    if (GetCapture()) return;
    const CSize limit = GetUnitSize();
    const CSize cell(std::max(GetGridCell().cx, kSmallestCell), std::max(GetGridCell().cy, kSmallestCell));
    // The number of cells between the origin and the pressed point stays fixed during the drag.
    // With cells of 50, a press at 150 is 3 columns in, so moving to 180 makes the cells 60 wide.
    // The lower limit of 1 prevents a division by zero later.
    const double columns = 1.0 * std::max(press.x, 1) / cell.cx;
    const double rows = 1.0 * std::max(press.y, 1) / cell.cy;
    const auto toCell = [](double size, int largest) {
        return std::max(std::min(static_cast<int>(size), largest), kSmallestCell);
    };
    GetGridPixels() = {true, cell.cx, cell.cy};

    SetCapture();
    MSG message;
    // A message loop of its own, which also ends when something else takes the capture. Keys other
    // than Escape are dropped, and other messages are dispatched so that painting goes on.
    while (GetCapture() == this && GetMessage(message)) {
        const bool isEscape = message.message == WM_KEYDOWN && message.wParam == VK_ESCAPE;
        if (message.message == WM_LBUTTONUP || message.message == WM_RBUTTONDOWN || isEscape) break;
        if (message.message == WM_MOUSEMOVE) {
            const CPoint point = ToPicture(PointFromParameter(message.lParam));
            if (point.x < 0 || point.y < 0) continue;
            GetGridPixels() = {true, toCell(point.x / columns, limit.cx), toCell(point.y / rows, limit.cy)};
            Compose();
        } else if (message.message != WM_KEYDOWN) {
            DispatchMessage(message);
        }
    }
    // The capture may have gone to another window by now, which must keep it.
    if (GetCapture() == this) ReleaseCapture();
}
