// Asking for a new picture, and taking over the update thread's.

#include <utility>

#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/preview/undo/undo_command.h"
#include "Win/Source/preview/view/hires_renderer.h"
#include "Win/Source/preview/view/preview_update_thread.h"
#include "Win/Source/preview/view/preview_updater.h"
#include "Win/Source/preview/view/view_companions.h"
#include "Win/Source/preview/view/view_resources.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/busy.h"
#include "engine/foundation/application/application_services.h"
#include "platform/window/desktop.h"

namespace {

constexpr std::uintptr_t kPollTimer = 1;
constexpr UINT kPollMilliseconds = 10;
// While the form has either state, UpdatePreview refuses new requests and
// IsBackgroundWorkForbidden holds back the view's own work.
constexpr std::uint32_t kNoUpdates = kStateSwitching | kStateKeepView;

// Turned the way the view is, so that the result can be compared with the size of m_rcOffScreen.
CSize GetRenderedSize(const CScanner& source) {
    return Orientation::Current().Turn({source.GetSpecPixels(), source.GetSpecLines()});
}

}  // namespace

// False means that nothing was started. During a scan the request is not lost: m_bNeedRender keeps
// it for later. True is also returned when there is no picture yet and therefore nothing was
// rendered.
bool CPreview::UpdatePreview(int code, bool callerFlag, bool recordUndoState) {
    if (!m_pPreviewWindow || !GetImageData() || FormHasState(kNoUpdates) || IsAppQuitting()) return false;
    StopRendering();
    if (m_bScanRunning) {
        m_bNeedRender = true;
        return false;
    }
    if (m_bHasImage && !IsPrimaryButtonDown()) EndRealTimeAdjustment();
    if (code != kUpdateAndWait) m_pPreviewWindow->UpdateSetupChangedIndicator();
    if (recordUndoState) AddUndoStateOfKind(UndoKind::SetupUpdate);
    if (m_bHasImage) UpdatePreviewNow(code);
    return true;
}

void CPreview::UpdatePreviewNow(int code) {
    CImageData& image = *GetImageData();
    if (!image.GetActiveSource()) return;
    StopRendering();
    m_bPictureLent = false;
    // The geometry is rebuilt only when the rotation or the rendered size has changed since the
    // last picture.
    if (Orientation::Current().rotation != m_nRotation ||
        GetRenderedSize(*image.GetActiveSource()) != m_rcOffScreen.Size())
        UpdateGeometry();
    // Must come after StopRendering, which sets this flag again when it cancels a running thread.
    // The picture started below is the one that the flag asks for.
    m_bNeedRender = false;
    if (m_pHiresRenderer) m_pHiresRenderer->Reset();
    ShowStatusMessage(kStringUpdatingPreview);

    // In this mode the update thread is not started; the hires renderer makes the picture instead.
    if (HiresMode()) {
        SetUsingShadowBuffer(false);
        ContinueHires();
        return;
    }
    SetUpdateThreadAlive();
    if (code == kUpdateAndWait && YieldUntilUpdateThreadFinished()) UpdateWindow();
}

// ---- The update thread

void CPreview::SetUpdateThreadAlive() {
    // With no area to fill no thread starts, but the status message and the shadow buffer must
    // still be reset, which UpdateThreadFinished does.
    if (m_rcOffScreen.IsRectEmpty()) return UpdateThreadFinished(false);
    // The crop is mirrored already, and so should be what lies under it.
    if (m_ImageDIB.GetOrientation() != Orientation::Current()) ResizeOffscreen(m_rcOffScreen.Size());
    CImageData& image = *GetImageData();
    image.PrepareCorrections();
    // The thread gets m_hWnd for its message. If it cannot start, the same clean-up as for an
    // unfinished picture follows, and then the report.
    if (m_pUpdateThread->Start(image, m_rcOffScreen.Size(), Companions::ShowsOverexposed(), m_hWnd)) return;
    UpdateThreadFinished(false);
    ReportLowMemory(__LINE__);
}

bool CPreview::IsUpdateThreadAlive() const {
    return m_pUpdateThread->IsAlive();
}

// The message of a cancelled run can still arrive after a newer run has begun. The run number
// keeps it from ending the newer one early.
LRESULT CPreview::OnUpdateThreadFinished(WPARAM run, LPARAM completed) {
    if (m_pUpdateThread->IsCurrentRun(run)) YieldUntilUpdateThreadFinished();
    return 0;
}

// Takes over the picture of a running thread. True also when no thread runs or the application
// quits, so it does not prove that a new picture has arrived.
bool CPreview::YieldUntilUpdateThreadFinished() {
    if (!IsUpdateThreadAlive() || IsAppQuitting()) return true;
    bool completed = false;
    // An exception leaves `completed` false, so that UpdateThreadFinished still runs and tidies
    // up.
    try {
        completed = m_pUpdateThread->Finish();
    } catch (...) {
        ReportCommandFailure(__FILE__, __LINE__);
    }
    UpdateThreadFinished(completed);
    return completed;
}

// Called with false for clean-up alone: the adjustment, the shadow buffer and the status message
// are ended in either case, while the old picture stays.
void CPreview::UpdateThreadFinished(bool completed) {
    EndRealTimeAdjustment();
    const CSize size = m_pUpdateThread->GetSize();
    // If the bitmap cannot take the size of the thread's picture, the run counts as not completed
    // and no pixels are copied.
    completed = completed && SetDimensions(size.cx, size.cy);
    if (completed) {
        m_ImageDIB.CopyFrom(m_pUpdateThread->GetPixels(), CImageDIB::PixelOrder::BlueGreenRedUnused,
                            m_ImageDIB.GetRect());
        // SetUpdateThreadAlive compares this with the current orientation before the next run, so
        // it has to change together with the pixels.
        m_ImageDIB.SetOrientation(m_pUpdateThread->GetOrientation());
        Invalidate(false);
    }
    SetUsingShadowBuffer(false);
    ShowStatusMessage(0);
    if (!completed) return;

    // Remembered before ShowShadowImage turns the small picture off; the tool windows are updated
    // only if it was on display.
    const bool showedSmallPicture = m_bShowShadowImage;
    ShowShadowImage(false, true);
    GetApp()->UpdateHistogramAndExposure();
    m_pPreviewWindow->RefreshColorReadout();
    Companions::ReprocessDetailViews();
    if (showedSmallPicture) GetApp()->UpdateToolWindows();
    TrackMouse(m_ptLastMouse);
    // kStateKeepView is part of kNoUpdates, so clearing it lets updates and background work
    // through again.
    m_pPreviewWindow->SetState(kStateKeepView, false);
    PollWhileWorking();
}

void CPreview::KillPreviousPreviewThread() {
    if (!IsUpdateThreadAlive()) return;
    m_pUpdateThread->Cancel();
    ShowStatusMessage(0, false);
    // Unless the caller asks for a newer picture, this one is made again later.
    m_bNeedRender = true;
    PollWhileWorking();
}

void CPreview::StopRendering() {
    KillPreviousPreviewThread();
    if (m_pHiresRenderer) m_pHiresRenderer->Pause();
}

// The flag is set before rendering stops, so that from here on UpdatePreview merely notes its
// requests. A picture cancelled now stays noted in m_bNeedRender.
void CPreview::SetScanRunning(bool running) {
    m_bScanRunning = running;
    if (running) {
        StopRendering();
        EndRealTimeAdjustment();
    } else {
        SetUsingShadowBuffer(false);
    }
    PollWhileWorking();
}

// Returns the former value, so that a caller can put it back. Turning it off repaints once if a
// paint was skipped meanwhile.
bool CPreview::SetUsingShadowBuffer(bool on) {
    const bool former = std::exchange(m_bUsingShadowBuffer, on);
    if (!on && std::exchange(m_bPaintSkipped, false)) Invalidate(false);
    PollWhileWorking();
    return former;
}

// ---- Work that the view takes up by itself

bool CPreview::IsBackgroundWorkForbidden() const {
    return !m_pPreviewWindow || IsAppQuitting() || m_bScanRunning || CBusyLock::IsBusy() ||
           FormHasState(kNoUpdates) || m_pPreviewWindow->IsOperationRunning();
}

// Tells what is left to do, whether or not it may be done now. Polling depends on this alone, so
// the timer goes on while the work is forbidden and finds the moment when it no longer is.
bool CPreview::HasBackgroundWork() const {
    if (m_bUsingShadowBuffer) return true;
    return m_bHasImage && (m_bNeedRender || (HiresMode() && !m_pHiresRenderer->IsComplete()));
}

bool CPreview::IsRendering() const {
    return IsUpdateThreadAlive() ||
           (HasBackgroundWork() && !IsBackgroundWorkForbidden() && !IsAdjustingInRealTime());
}

// To be called after a change to anything HasBackgroundWork looks at. m_bPolling remembers whether
// the timer runs, so that it is set or killed only on a change.
void CPreview::PollWhileWorking() {
    const bool needed = m_hWnd && HasBackgroundWork();
    if (std::exchange(m_bPolling, needed) == needed) return;
    if (needed)
        SetTimer(kPollTimer, kPollMilliseconds);
    else
        KillTimer(kPollTimer);
}

void CPreview::OnTimer(std::uintptr_t id) {
    if (id != kPollTimer) return CScrollView::OnTimer(id);
    CheckOffscreen();
    // Stops the timer once CheckOffscreen has left nothing to do.
    PollWhileWorking();
}

// ---- Adjustments in real time

// The picture that the adjustment starts from must be the current one.
void CPreview::CaptureDisplayGammaRamp() {
    YieldUntilUpdateThreadFinished();
}

// Does nothing without an updater or during a scan. The tables go to the preview first and then to
// the tool windows.
void CPreview::ApplyRealTimeLUT(const LevelTable& red, const LevelTable& green, const LevelTable& blue) {
    CPreviewUpdater* updater = m_pPreviewWindow ? m_pPreviewWindow->GetPreviewUpdater() : nullptr;
    if (!updater || m_bScanRunning) return;
    // Its end would end the adjustment.
    StopRendering();
    updater->AttachPreview(*this);
    const LevelTables tables{red, green, blue};
    updater->ApplyLUT(tables);
    Companions::ApplyPreviewTables(tables);
}

bool CPreview::IsAdjustingInRealTime() const {
    return m_pPreviewWindow && m_pPreviewWindow->GetPreviewUpdater() &&
           m_pPreviewWindow->GetPreviewUpdater()->IsActive();
}

void CPreview::EndRealTimeAdjustment() {
    if (IsAdjustingInRealTime()) m_pPreviewWindow->GetPreviewUpdater()->EndAdjustment();
}
