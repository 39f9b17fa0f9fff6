// High-resolution mode: zoomed beyond the normal picture, the view renders from the capture flow's large copy
// of the image. The picture then has that copy's size divided by a whole factor, and at least the zoomed one.

#include "Win/Cross/Source/diagnostics/debug_options.h"
#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Cross/Source/system/system_version.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/preview/diagnostics/off_screen_param_window.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/preview/view/hires_renderer.h"
#include "Win/Source/preview/view/view_companions.h"
#include "Win/Source/preview/view/view_resources.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/application/debug_values.h"

namespace {

// Not 0: finished regions are left alone.
constexpr auto kFreezeRegions = DebugValue{47};

bool IsHiresAllowed() {
    if (!IsWindows9x()) return true;
    CString system;
    std::int32_t kind = 0;
    GetOSVersion(system, kind);
    DebugLog(kDebugLogPreview, "CPreview::SetHiresMode HiresMode is disabled under %s",
             system.String().c_str());
    return false;
}

}  // namespace

// m_bHiresMode is only the request; this tells whether the large copy is in use now. Both the
// picture and the large copy must be wider than the normal width, and only widths are compared:
// with a normal width of 1000 and a large copy of 3000, a picture of 1000 gives false and one of
// 1001 true.
bool CPreview::HiresMode() const {
    const int normalWidth = m_rcOffScreen.right;
    return m_bHiresMode && m_pHiresRenderer && !m_bShowShadowImage && normalWidth < m_rcImage.right &&
           normalWidth < m_szFullImage.cx;
}

bool CPreview::IsOffScreenComplete() const {
    return m_rcOffScreen.right >= m_rcImage.right || (m_bHiresMode && m_szFullImage.cx >= m_rcImage.right);
}

const CImageConverter* CPreview::GetImageConverter() const {
    return m_pHiresRenderer ? &m_pHiresRenderer->GetConverter() : nullptr;
}

// On a system where the mode is not allowed the flag stays false, so each later request to switch
// it on gets past the first test and is refused again.
void CPreview::SetHiresMode(bool on) {
    if (on == m_bHiresMode) return;
    CancelHires();
    m_bHiresMode = on && IsHiresAllowed();
    PollWhileWorking();
    if (m_pPreviewWindow && !IsAppQuitting()) m_pPreviewWindow->ShowZoomPercent();
}

// The result tells whether the flag was stored, not what it holds. Clearing it always works, while
// setting it needs force or the mode in use.
bool CPreview::SetWaitHiresResult(bool wait, bool force) {
    const bool stores = !wait || force || HiresMode();
    if (stores) m_bWaitHiresResult = wait;
    RefreshOffScreenParamWindow();
    return stores;
}

void CPreview::CancelHires() {
    if (!m_pHiresRenderer) return;
    m_pHiresRenderer->Reset();
    if (std::exchange(m_bWaitHiresResult, false) && !IsUpdateThreadAlive()) ShowStatusMessage(0, false);
    if (!IsAppQuitting()) m_pPreviewWindow->SetWorkingTitle(false);
}

// Makes the renderer's job match the present picture. It can be called on each poll, because an
// unchanged job is left running.
void CPreview::UpdateHiresDestination() {
    if (!HiresMode() || !m_bHasImage || IsUpdateThreadAlive()) return;
    if (m_bPictureLent && IsBackgroundWorkForbidden()) return;
    const CCaptureFlow* flow = GetFlowOfImage();
    if (!flow || flow->GetLargeCopy().empty()) return SetHiresMode(false);

    const CSize source(flow->GetPreviewWidthOrBuffer(), flow->GetPreviewHeightOrBuffer());
    const Orientation orientation = Orientation::Current();
    // The stored geometry belongs to another rotation or another large copy. Updating it can
    // change the widths that HiresMode compares, hence the second test.
    if (orientation.rotation != m_nRotation || orientation.Turn(source) != m_szFullImage) {
        UpdateGeometry(false);
        if (!HiresMode()) return;
    }
    // With a large copy of 6000 by 4000 and a factor of 4 the picture becomes 1500 by 1000. The
    // division rounds down, so a very flat picture needs the minimum height of 1.
    const int factor = GetDownsampleFactor();
    const CSize size(m_szFullImage.cx / factor, std::max(m_szFullImage.cy / factor, 1));
    const CHiresRenderer::Job job{flow->GetLargeCopy().data(), source,
                                  Companions::ShowsOverexposed() ? &flow->GetMask() : nullptr, size,
                                  orientation};
    if (m_pHiresRenderer->HasJob(job)) return;

    // The worker must be idle before the buffer it writes into is resized. Reset also forgets the
    // job, so if a step below fails, HasJob finds no match at the next call and everything is
    // tried again.
    m_pHiresRenderer->Reset();
    if (!ResizeOffscreen(size)) return;
    if (!m_ShadowImageDIB.SetSize(size.cx, size.cy)) return ReportLowMemory(__LINE__);
    GetImageData()->PrepareCorrections();
    m_pHiresRenderer->Begin(job, m_ShadowImageDIB);
    SetWaitHiresResult(true);
    PollWhileWorking();
}

// Renders on the calling thread and straight into m_ImageDIB, without the detour through the
// shadow buffer. False means that nothing was drawn.
bool CPreview::RenderRegionNow(const CRect& region) {
    StopRendering();
    UpdateHiresDestination();
    if (!HiresMode() || !m_bHasImage || m_bPictureLent) return false;
    const CCaptureFlow& flow = *GetFlowOfImage();
    const CRect area = ViewToOffScreen(region) & m_ImageDIB.GetRect();
    if (area.IsRectEmpty()) return false;
    CPreviewWindow::RenderRawPreview(
        flow.GetLargeCopy().data(), {flow.GetPreviewWidthOrBuffer(), flow.GetPreviewHeightOrBuffer()},
        Companions::ShowsOverexposed() ? &flow.GetMask() : nullptr, m_ImageDIB, area);
    Invalidate(false);
    return true;
}

// One poll of the background work. True means only that a finished region was put into the
// picture, so false does not mean that the work is done.
bool CPreview::CheckOffscreen() {
    // The rendering that the form has kept the view for has begun.
    if (HiresMode() && m_bWaitHiresResult && m_pHiresRenderer->IsWorking())
        m_pPreviewWindow->SetState(kStateKeepView, false);
    if (!HasBackgroundWork() || IsUpdateThreadAlive() || IsBackgroundWorkForbidden()) return false;
    SetUsingShadowBuffer(false);
    if (!m_bHasImage) return false;
    if (m_bNeedRender && !IsAdjustingInRealTime()) {
        UpdatePreviewNow(0);
        return false;
    }
    if (!HiresMode() || GetDebugValue(kFreezeRegions) != 0) return false;
    const bool shown = ShowFinishedRegion();
    // Asked after ShowFinishedRegion, which calls EndRealTimeAdjustment when it has something to
    // show.
    if (!IsAdjustingInRealTime()) ContinueHires();
    return shown;
}

bool CPreview::ShowFinishedRegion() {
    const CRect finished = m_pHiresRenderer->TakeFinished();
    if (finished.IsRectEmpty()) return false;
    EndRealTimeAdjustment();
    m_ImageDIB.CopyRectFrom(m_ShadowImageDIB, finished);
    // Finished regions are in buffer pixels. They are converted to scroll coordinates first, then
    // the scroll position is taken off to get client coordinates.
    const CRect place = OffScreenToView(finished) - GetScrollPosition();
    InvalidateRect(IsSlideShow() ? nullptr : &place, false);
    return true;
}

void CPreview::ContinueHires() {
    UpdateHiresDestination();
    if (!HiresMode() || m_pHiresRenderer->IsWorking()) return;
    const CRect visible = GetVisibleOffScreenRect();
    const bool isVisibleReady = m_pHiresRenderer->IsRendered(visible);
    // True once for each wait: if the flag was set and the visible area is ready, this gives true
    // and clears the flag, so the next poll gives false. If the area is not ready, the flag is set
    // again, for instance after scrolling to a part not yet rendered.
    const bool hasJustArrived = std::exchange(m_bWaitHiresResult, !isVisibleReady) && isVisibleReady;
    if (!isVisibleReady) ShowStatusMessage(kStringUpdatingPreview);
    if (hasJustArrived) {
        DebugLog(kDebugLogPreview, "Visible area ready");
        ShowStatusMessage(0);
        Companions::UpdateOutputHistogram();
        m_pPreviewWindow->RefreshColorReadout();
        TrackMouse(m_ptLastMouse);
        Companions::ReprocessDetailViews();
    }
    m_pHiresRenderer->Continue(visible);
    m_pPreviewWindow->SetWorkingTitle(!m_pHiresRenderer->IsComplete());
    PollWhileWorking();
}
