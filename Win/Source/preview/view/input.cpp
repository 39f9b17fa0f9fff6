// Mouse and keyboard: the tools, panning, the grid and the shortcuts.

#include <algorithm>
#include <cmath>

#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/preview/tools/color_info_pick_tool.h"
#include "Win/Source/preview/tools/crop_tracker.h"
#include "Win/Source/preview/tools/mouse_drag.h"
#include "Win/Source/preview/undo/undo_command.h"
#include "Win/Source/preview/view/measure_pixel.h"
#include "Win/Source/preview/view/overlayer_image.h"
#include "Win/Source/preview/view/preview_grid.h"
#include "Win/Source/preview/view/view_companions.h"
#include "Win/Source/preview/view/view_resources.h"
#include "Win/Source/shell/app.h"
#include "engine/foundation/application/application_services.h"

namespace {

constexpr UINT kZoomOutButton = 1023;
constexpr UINT kZoomInButton = 1024;
constexpr UINT kFitButton = 1025;
constexpr UINT kKeypadFour = VK_NUMPAD0 + 4;
constexpr int kSmallestGridSpacing = 8;

bool IsLevelPicker(Tool tool) {
    return tool == Tool::ShadowPicker || tool == Tool::NeutralPicker || tool == Tool::HighlightPicker;
}

}  // namespace

// ---- The tools

CColorInfoPickToolHandler* CPreview::GetPointTool() const {
    if (!m_pToolManager) return nullptr;
    return dynamic_cast<CColorInfoPickToolHandler*>(m_pToolManager->GetHandler(Tool::ColorInfoPicker));
}

// The points that can be grabbed while another tool is active. With the point tool itself active
// the result is null, because GetActiveHandler already delivers the input and the points would get
// it twice.
CColorInfoPickToolHandler* CPreview::GetCompetingPointTool() const {
    CColorInfoPickToolHandler* points = m_bShowColorInfoPoints ? GetPointTool() : nullptr;
    if (!points || !points->HasPoints()) return nullptr;
    const Tool tool = m_pToolManager->GetActiveTool();
    return IsLevelPicker(tool) || tool == Tool::ColorInfoPicker ? nullptr : points;
}

// The point tool can stay selected while its points are hidden; it then gets no input.
CToolHandler* CPreview::GetActiveHandler() const {
    if (!m_pToolManager) return nullptr;
    if (m_pToolManager->GetActiveTool() == Tool::ColorInfoPicker && !m_bShowColorInfoPoints) return nullptr;
    return m_pToolManager->GetActiveHandler();
}

// The first branch that fits takes the press: the grid, the overlay, panning, then the tools.
// While an overlay is shown, a press it does not want goes no further.
void CPreview::OnLButtonDown(UINT flags, CPoint point) {
    if (IsSlideShow()) return;
    SetFocus();
    // m_rcImage is in scroll coordinates and the mouse point in client coordinates, so the scroll
    // position is added first.
    const bool isOnImage = m_bHasImage && m_pToolManager && m_rcImage.PtInRect(point + GetScrollPosition());
    if (isOnImage && IsGridDragKeyDown())
        DragNDropGrid(point);
    else if (HasOverlay())
        m_pOverlayImage->HandleLButtonDown(point);
    else if (isOnImage && IsShiftKeyDown() && CanPan())
        StartPan(point);
    else if (isOnImage && !m_bScanRunning)
        ClickWithTool(flags, point);
}

void CPreview::ClickWithTool(UINT flags, CPoint point) {
    CColorInfoPickToolHandler* points = GetCompetingPointTool();
    // A point under the mouse goes before the active tool, but only if it also accepts the press.
    if (points && points->HitTestPoints(flags, point) && points->HandleLButtonDown(flags, point)) return;
    // Kept from before the press, because the handler may select another tool while it runs.
    const Tool tool = m_pToolManager->GetActiveTool();
    if (CToolHandler* handler = GetActiveHandler()) handler->HandleLButtonDown(flags, point);
    // The detail picker serves for one click and then gives way to the crop tool. Otherwise the
    // active tool is asked for anew, so a change made by the handler stands.
    m_pToolManager->SelectTool(tool == Tool::DetailPicker ? Tool::Crop : m_pToolManager->GetActiveTool());
    if (tool == Tool::NeutralPicker || tool == Tool::NeutralizationPicker)
        Companions::OnNeutralizationPickerChosen();
}

// Unlike a press, a release goes to both handlers, since nothing here records which of them took
// the press.
void CPreview::OnLButtonUp(UINT flags, CPoint point) {
    if (IsSlideShow() || HasOverlay()) return;
    EndPan();
    if (CToolHandler* handler = GetActiveHandler()) handler->HandleLButtonUp(flags, point);
    if (CColorInfoPickToolHandler* points = GetCompetingPointTool()) points->HandleLButtonUp(flags, point);
}

void CPreview::OnMouseMove(UINT flags, CPoint point) {
    if (IsSlideShow() || IsAppQuitting()) return;
    if (m_pPreviewWindow) {
        CPoint onScreen = point;
        ClientToScreen(&onScreen);
        m_pPreviewWindow->TrackToolColumn(onScreen);
    }
    const bool isButtonDown = flags & MK_LBUTTON;
    if (HasOverlay() || (isButtonDown && IsGridDragKeyDown())) return;
    // Panning goes on only while the button and Shift are both down. If either was released
    // unnoticed, the next move ends it here.
    if (m_bPanning && isButtonDown && IsShiftKeyDown()) return PanPreview(point);
    if (m_bPanning) EndPan();
    MoveTool(flags, point);
}

void CPreview::MoveTool(UINT flags, CPoint point) {
    // This shifted place serves the readout and the magnifier, while the tools below get the plain
    // client point. A client point of (10, 20) with a scroll position of (100, 0) gives (111, 21).
    const CPoint place = point + GetScrollPosition() + CSize(1, 1);
    // TrackMouse stores a place only if it can measure there. A repeated move to the stored place
    // stops here and does not reach the tools either.
    if (place == m_ptLastMouse) return;
    TrackMouse(place);
    if (m_rcImage.PtInRect(place))
        Companions::TrackMagnifier(1.0 * place.x / m_rcImage.Width(), 1.0 * place.y / m_rcImage.Height());
    CColorInfoPickToolHandler* points = GetCompetingPointTool();
    if (points && points->HitTestPoints(flags, point) && points->HandleMouseMove(flags, point)) return;
    if (CToolHandler* handler = GetActiveHandler()) handler->HandleMouseMove(flags, point);
}

// The point is passed on as fractions of the picture, so the same place is found in image data of
// whatever size: x = 300 in a picture 1200 wide becomes 0.25. Without an image or with an empty
// picture the result is three zeros, which also avoids a division by zero.
std::array<std::uint16_t, 3> CPreview::GetPixelValues(CPoint point, bool corrected) {
    CImageData* image = GetImageData();
    if (!image || m_rcImage.IsRectEmpty()) return {};
    // The large copy is read only while the view renders from it, so that the values belong to the
    // pixels on screen.
    const CCaptureFlow* flow = HiresMode() ? GetFlowOfImage() : nullptr;
    CImageData::PixelSource large{};
    if (flow && !flow->GetLargeCopy().empty())
        large = {flow->GetLargeCopy().data(), flow->GetPreviewWidthOrBuffer(),
                 flow->GetPreviewHeightOrBuffer()};
    return image->GetPixelValues(corrected, GetApp()->GetPreferences()->GetPickerSize(),
                                 1.0 * point.x / m_rcImage.Width(), 1.0 * point.y / m_rcImage.Height(),
                                 large.pixels ? &large : nullptr);
}

// There must be an image correction; TrackMouse checks that before it calls. Colour correction and
// lightness then change the second reading in place, one after the other, and the first reading
// stays as it was.
MeasuredPixel MeasurePixel(CPreview& view, CPoint point) {
    const CImageCorrection& correction = *GetImageCorrection();
    MeasuredPixel pixel{view.GetPixelValues(point, false), view.GetPixelValues(point, true)};
    if (correction.HasColorCorrection())
        correction.ApplyColorCorrection(pixel.after.data(), 3, pixel.after.data());
    correction.ApplyLightness(pixel.after.data(), 1);
    return pixel;
}

// Takes scroll coordinates. ContinueHires calls it again with the last place when the visible area
// is ready, so the readout is renewed without a mouse move.
void CPreview::TrackMouse(CPoint point) {
    if (!m_bHasImage || m_bScanRunning || !GetImageCorrection() || !m_rcImage.PtInRect(point)) return;
    m_ptLastMouse = point;
    const auto [before, after] = MeasurePixel(*this, point);
    Companions::ShowPixelValues(point, before, after);
    if (CToolHandler* handler = GetActiveHandler()) handler->TrackPixelValue(before, after);
}

// The tests run in much the same order as in OnLButtonDown, so the cursor announces what a press
// would do. True keeps the default handling from setting another cursor.
bool CPreview::OnSetCursor(CWnd* window, UINT hitTest, UINT message) {
    CPoint point = GetCursorPos();
    ScreenToClient(&point);
    const auto show = [](int cursor) {
        SetCursor(LoadCursor(cursor));
        return true;
    };
    if (hitTest != HTCLIENT || IsSlideShow()) return show(IDC_ARROW);
    if (IsGridDragKeyDown()) return show(IDC_CROSS);
    // The arrow is shown only if the overlay has set no cursor of its own.
    if (HasOverlay()) return m_pOverlayImage->SetCursor(point) || show(IDC_ARROW);
    if (m_bHasImage && IsShiftKeyDown() && CanPan()) return show(kCursorPan);
    if (!m_bHasImage || !m_rcImage.PtInRect(point + GetScrollPosition())) return show(IDC_ARROW);

    if (CColorInfoPickToolHandler* points = GetCompetingPointTool();
        points && points->HitTestPoints(0, point))
        return true;
    CToolHandler* handler = GetActiveHandler();
    return (handler && handler->OnSetCursor(window, hitTest, message)) || show(IDC_ARROW);
}

// ---- The crop

bool CPreview::HasCrop() const {
    return m_pCropTracker && !m_pCropTracker->GetRect().IsRectEmpty();
}

// The tracker is cleared before the window applies the crop from it, and the undo state is added
// after both. Without a tracker nothing happens, and no undo state is added.
void CPreview::Deselect() {
    if (!m_pCropTracker) return;
    m_pCropTracker->Clear();
    m_pPreviewWindow->ApplyCropFromTracker();
    GetApp()->UpdateHistogramAndExposure();
    AddUndoStateOfKind(UndoKind::Setup);
    Invalidate(false);
}

// ---- Panning

// Shift has another meaning for some of the pickers.
bool CPreview::CanPan() const {
    if (!m_pToolManager || GetForegroundWindow() != AfxGetMainWnd()) return false;
    // Where the window manager takes Alt+click for itself, users add Shift.
    if (IsAltKeyDown()) return false;
    const Tool tool = m_pToolManager->GetActiveTool();
    return tool != Tool::GradationPicker && tool != Tool::ShadowPicker && tool != Tool::HighlightPicker;
}

// A held Shift key repeats and comes here again and again. Only the first call saves the former
// cursor; otherwise the pan cursor would be saved over it and EndPan would bring that back.
void CPreview::ShowPanCursor() {
    const HCURSOR former = SetCursor(LoadCursor(kCursorPan));
    if (!std::exchange(m_bPanCursor, true)) m_hSavedCursor = former;
}

void CPreview::StartPan(CPoint point) {
    ShowPanCursor();
    m_bPanning = true;
    m_ptPanLast = point;
}

// The picture moves with the mouse: from x = 100 to x = 90 the scroll position grows by 10. Both
// points are client coordinates, so the scrolling itself does not falsify the next step.
void CPreview::PanPreview(CPoint point) {
    ScrollToPosition(GetScrollPosition() + (std::exchange(m_ptPanLast, point) - point));
}

void CPreview::FinishPendingTool() {
    if (m_bPanning && !IsPrimaryButtonDown()) EndPan();
}

// Can be called without a pan under way. The cursor has its own flag because Shift alone shows it,
// before a press has started a pan.
void CPreview::EndPan() {
    m_bPanning = false;
    if (std::exchange(m_bPanCursor, false)) SetCursor(m_hSavedCursor);
}

// ---- The grid

bool CPreview::IsGridDragKeyDown() const {
    return m_bShowGrid && IsAltKeyDown();
}

// The lines under the mouse stay under it.
void CPreview::DragNDropGrid(CPoint point) {
    GridPixels& grid = GetGridPixels();
    if (!grid.IsSet()) {
        // First use of the grid: the shorter side is divided evenly. Three lines make four
        // intervals, so a picture of 1200 by 900 gets a spacing of 225. Fewer than two lines count
        // as two.
        const int intervals = std::max<int>(GetApp()->GetPreferences()->GetGridLines(), 2) + 1;
        const double spacing = 1.0 * std::min(m_rcImage.Width(), m_rcImage.Height()) / intervals;
        grid.x = grid.y = std::max(static_cast<int>(std::lround(spacing)), 1);
        grid.used = true;
    }
    // A copy, because grid is a reference that the drag changes. Each move scales from this start,
    // so rounding errors do not add up.
    const GridPixels start = grid;
    const CPoint grabbed = point + GetScrollPosition();
    // Scales the spacing by the mouse's distance from the origin: a line grabbed at 200 with a
    // spacing of 100 and dragged to 260 gives 130, so the second line is again under the mouse. A
    // start at 0 counts as 1 to avoid dividing by zero. The smallest spacing is applied last and
    // wins over a lower limit.
    const auto follow = [](int spacing, int from, int to, int limit) {
        const auto scaled = static_cast<int>(std::lround(1.0 * spacing * to / std::max(from, 1)));
        return std::max(std::min(scaled, limit), kSmallestGridSpacing);
    };
    // The callback holds references to locals of this method, so it must not be called after the
    // method has returned.
    FollowMouseDrag(*this, [&](CPoint mouse) {
        if (mouse.x < 0 || mouse.y < 0) return;
        mouse += GetScrollPosition();
        grid.x = follow(start.x, grabbed.x, mouse.x, GetGridLimit().cx);
        grid.y = follow(start.y, grabbed.y, mouse.y, GetGridLimit().cy);
        RedrawView(this, false);
    });
}

// ---- Keys

void CPreview::OnKeyDown(UINT key, UINT repeatCount, UINT flags) {
    if (!HandleKeyDown(key, repeatCount, flags)) CScrollView::OnKeyDown(key, repeatCount, flags);
}

void CPreview::OnKeyUp(UINT key, UINT repeatCount, UINT flags) {
    if (!HandleKeyUp(key)) CScrollView::OnKeyUp(key, repeatCount, flags);
}

// False hands the key to the base class. Shift counts as handled even where panning is not
// possible.
bool CPreview::HandleKeyDown(UINT key, UINT repeatCount, UINT flags) {
    if (IsSlideShow() || !m_pPreviewWindow || IsAppQuitting()) return false;
    if (key == VK_SHIFT) {
        if (m_bHasImage && CanPan()) ShowPanCursor();
        return true;
    }
    if (HandleShortcut(key)) return true;
    const bool isDelete = key == VK_DELETE || key == VK_BACK;
    // Delete and Backspace are offered to visible points first, whichever tool is active. The
    // comparison below keeps the point tool from being asked twice when it is also the active one.
    CColorInfoPickToolHandler* points = isDelete && m_bShowColorInfoPoints ? GetPointTool() : nullptr;
    if (points && points->HandleKeyDown(key, repeatCount, flags)) return true;
    CToolHandler* handler = GetActiveHandler();
    return handler && handler != points && handler->HandleKeyDown(key, repeatCount, flags);
}

// The result tells whether the key is used up, not whether something happened. Without Ctrl, 0 and
// D go on to the tools, whereas plus and minus are swallowed without effect. The function keys
// need no Ctrl.
bool CPreview::HandleShortcut(UINT key) {
    const bool control = IsControlKeyDown();
    const auto press = [&](UINT button) {
        if (control) m_pPreviewWindow->SendMessage(WM_COMMAND, button);
    };
    switch (key) {
        case VK_INSERT:
        case '0':
        case VK_NUMPAD0:
            if (control && IsAltKeyDown())
                m_pPreviewWindow->OnZoomActualSize();
            else
                press(kFitButton);
            return control;
        case 'D':
        case kKeypadFour:
            if (control) Deselect();
            return control;
        case VK_ADD:
        case VK_OEM_PLUS:
            press(kZoomInButton);
            return true;
        case VK_SUBTRACT:
        case VK_OEM_MINUS:
            press(kZoomOutButton);
            return true;
        case VK_F5:
        case VK_F6:
        case VK_F7:
        case VK_F8:
        case VK_F9:
        case VK_F11:
            m_pPreviewWindow->OnCaptureKey(key);
            return true;
        default:
            return false;
    }
}

// Releasing Shift ends a pan even if the button is still down, and restores the cursor if only
// that was shown.
bool CPreview::HandleKeyUp(UINT key) {
    if (key != VK_SHIFT) return false;
    EndPan();
    return true;
}
