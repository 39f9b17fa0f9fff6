#include "Win/Source/preview/tools/crop_tool.h"

#include <algorithm>
#include <cstdlib>

#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/preview/tools/crop_tracker.h"
#include "Win/Source/preview/undo/undo_command.h"
#include "Win/Source/preview/view/view_companions.h"
#include "Win/Source/shell/app.h"
#include "common/clock.h"
#include "platform/window/user_beside_work.h"

// A click that brings up the window comes with that change, a little before or after it.
static bool HasBroughtUpWindow(std::uint64_t press) {
    constexpr std::uint64_t kLongestWay = 250;
    return GetLastActivation() + kLongestWay > press;
}

bool CCropToolHandler::HandleLButtonDown(UINT flags, CPoint point) {
    const std::uint64_t press = GetTimeOfInput();
    CCropTracker& tracker = *m_pPreview->GetCropTracker();
    const bool hadCrop = m_pPreview->HasCrop();
    TrackerHandle handle = tracker.HitTest(point);
    const bool isNew = handle == TrackerHandle::Nothing;
    const CImageDescription original = *GetImageDescription();
    const bool hasZoomBack = isNew && GetImageDescription()->GiveZoomBack();
    if (isNew) {
        const CPoint corner = point + m_pPreview->GetScrollPosition();
        tracker.SetRect({corner, corner});
        handle = TrackerHandle::BottomRight;
    }
    const CImageDescription before = *GetImageDescription();
    const float aspect = isNew ? 0 : GetLockedAspect();
    tracker.SetConstraints(handle, aspect, GetImageDescription()->GetZoom());
    const bool changed = tracker.Track(point, isNew, handle);

    // Who only wants the window doesn't want to lose the crop, also with a hand that isn't still. A new one
    // of that size would hardly be seen, and the next pictures would take it.
    const int smallest = isNew ? 2 * tracker.GetMinimumSize() : tracker.GetMinimumSize();
    const CSize drawn = tracker.GetRect().Size();
    const bool isClick = isNew && std::max(std::abs(drawn.cx), std::abs(drawn.cy)) <= smallest;
    if (tracker.WasCancelled() || (isClick && HasBroughtUpWindow(press))) {
        tracker.ClearConstraints();
        GetImageDescription()->TakeOver(original);
        tracker.UpdateFromCrop();
        m_pPreview->GetPreviewWindow()->UpdateOutputSize();
        m_pPreview->Invalidate(false);
        return CToolHandler::HandleLButtonDown(flags, point);
    }
    if (!isNew && !changed) {
        // The tracker knows the crop in whole pixels only.
        tracker.ClearConstraints();
        GetImageDescription()->TakeOver(before);
        m_pPreview->GetPreviewWindow()->UpdateOutputSize();
        return CToolHandler::HandleLButtonDown(flags, point);
    }
    tracker.Normalize();
    const CSize size = tracker.GetRect().Size();
    // The longer side of a locked crop never gets as small as the shorter one.
    const auto [shorter, longer] = std::minmax({size.cx, size.cy});
    if ((aspect > 0 ? shorter : longer) <= smallest) {
        tracker.Clear();
        // A click of a hand that isn't still has made a tiny crop.
        if (!hadCrop) GetImageDescription()->TakeOver(before);
    }
    m_pPreview->GetPreviewWindow()->ApplyCropFromTracker();
    tracker.ClearConstraints();

    GetApp()->UpdateHistogramAndExposure();
    const bool measures = isNew && changed && GetApp()->GetPreferences()->GetAutoAuto() != IsControlKeyDown();
    if (measures) MeasureLevelsOfNewCrop();
    // Sharpening depends on the size of the saved picture.
    const bool isZoomed = hasZoomBack || GetImageDescription()->GetZoom() != before.GetZoom();
    if (isZoomed && !measures) m_pPreview->UpdatePreview(0, true, false);
    if (aspect > 0) m_pPreview->GetPreviewWindow()->FillResolutionCombo();
    m_pPreview->AddUndoStateOfKind(UndoKind::Crop);
    m_pPreview->Invalidate(false);
    return CToolHandler::HandleLButtonDown(flags, point);
}

float CCropToolHandler::GetLockedAspect() const {
    const CImageDescription& description = *GetImageDescription();
    if (!m_pPreview->GetPreviewWindow()->IsSizeLocked() || !description.HasCrop()) return 0;
    float width = description.GetCropWidth();
    float height = description.GetCropHeight();
    description.SwapForRotation(width, height);
    return height / width;
}

void CCropToolHandler::MeasureLevelsOfNewCrop() {
    const CCaptureFlow* flow = m_pPreview->GetPreviewWindow()->GetCaptureFlow();
    GetImageData()->MeasureLevels(flow && flow->GetDisplayState() == DisplayState::kCapture);
    Companions::UpdateCutOffLevels();
    m_pPreview->UpdatePreview(0, true, false);
}

bool CCropToolHandler::HandleLButtonUp(UINT flags, CPoint point) {
    m_pPreview->UpdateBaseSize(true);
    return false;
}

bool CCropToolHandler::OnSetCursor(CWnd* window, UINT hitTest, UINT message) {
    if (window != m_pPreview) return false;
    return m_pPreview->GetCropTracker()->SetCursor(hitTest) ||
           CToolHandler::OnSetCursor(window, hitTest, message);
}
