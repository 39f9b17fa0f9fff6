/*
 * Sets up the preview's view and its helpers, takes them down again, and passes on whether there
 * is a picture. SetHasImage is the point where a picture comes or goes: it changes the flag, then
 * brings the form's size fields and buttons up to date. The preview can also exist without a
 * preview window, so the methods here test for one before they use it.
 */
#include "Win/Source/preview/preview.h"

#include <utility>

#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/preview/tools/crop_tracker.h"
#include "Win/Source/preview/undo/setup_state_history.h"
#include "Win/Source/preview/view/hires_renderer.h"
#include "Win/Source/preview/view/overlayer_image.h"
#include "Win/Source/preview/view/preview_ole_drop_target.h"
#include "Win/Source/preview/view/preview_update_thread.h"
#include "Win/Source/preview/view/view_companions.h"
#include "Win/Source/preview/view/view_resources.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/frame/main_frame.h"
#include "engine/foundation/application/application_services.h"

// The crop tracker exists only with a preview window, so its pointer can be null.
CPreview::CPreview(CPreviewWindow* previewWindow)
    : m_pPreviewWindow(previewWindow),
      m_SetupHistory(std::make_unique<CSetupStateHistory>()),
      m_pCropTracker(previewWindow ? std::make_unique<CCropTracker>(*this) : nullptr),
      m_pUpdateThread(std::make_unique<CPreviewUpdateThread>()) {
    UseScreenPixels();
    SetImageSize(m_rcImage.Size());
}

// The workers come last among the members, so they end before the pictures go.
CPreview::~CPreview() = default;

const MessageMap& CPreview::GetMessageMap() const {
    static const MessageMap map(
        CScrollView::GetMessageMap(),
        {
            On::Message(CPreviewUpdateThread::kMessageFinished, &CPreview::OnUpdateThreadFinished),
            On::Message(CPreviewUpdateThread::kMessageCancelled, &CPreview::OnUpdateThreadFinished),
        });
    return map;
}

int CPreview::OnCreate(CREATESTRUCT* create) {
    // The base class goes first, as the drop target registers with a window that must exist. A -1
    // makes the window's creation fail.
    if (CScrollView::OnCreate(create) == -1) return -1;
    m_DropTarget = std::make_unique<CPreviewOleDropTarget>(*this);
    m_DropTarget->Register(this);
    DragAcceptFiles();
    return 0;
}

void CPreview::OnDestroy() {
    // The helpers end here, while the window still exists, and the base class comes last.
    m_pUpdateThread->Cancel();
    m_pHiresRenderer.reset();
    EndRealTimeAdjustment();
    m_DropTarget.reset();
    CScrollView::OnDestroy();
}

bool CPreview::IsSlideShow() const {
    return m_pPreviewWindow && m_pPreviewWindow->IsFullScreen();
}

bool CPreview::FormHasState(std::uint32_t states) const {
    return m_pPreviewWindow && m_pPreviewWindow->HasState(states);
}

// Null unless a TIFF source is active and the flow either has a named image or displays a capture.
CCaptureFlow* CPreview::GetFlowOfImage() const {
    CCaptureFlow* flow = m_pPreviewWindow ? m_pPreviewWindow->GetCaptureFlow() : nullptr;
    if (!flow || !IsTiffSourceActive()) return nullptr;
    const bool holdsFile = !flow->GetCurrentImageSpec().GetName().empty();
    return holdsFile || flow->GetDisplayState() == DisplayState::kCapture ? flow : nullptr;
}

void CPreview::SetHasImage(bool on) {
    if (!on) StopRendering();
    // Repaints only on a change, while the form below is updated on every call.
    if (ExchangeHasImage(on) != on) Invalidate(false);
    if (!m_pPreviewWindow) return;
    if (!on && m_pPreviewWindow->GetCaptureFlow()) {
        Companions::OnPreviewEmptied();
        m_pPreviewWindow->UpdateApprovalState();
    }
    // Must follow the change of the flag: the size fields ask HasImage whether a camera's first
    // capture is still to come.
    m_pPreviewWindow->UpdateOutputSize();
    m_pPreviewWindow->UpdateSaveAndCaptureButtons();
    if (!on) Companions::ResetDetailViews();
}

// Changes the flag without SetHasImage's updates and returns the former value, by which a caller
// can see whether it changed.
bool CPreview::ExchangeHasImage(bool on) {
    const bool former = std::exchange(m_bHasImage, on);
    PollWhileWorking();
    return former;
}

bool CPreview::SetShowCropTracker(bool show) {
    return std::exchange(m_bShowCropTracker, show);
}

void CPreview::ShowStatusMessage(std::int32_t stringId, bool updateNow) {
    CMainFrame* frame = GetApp() ? GetApp()->GetMainFrame() : nullptr;
    if (!frame) return;
    if (stringId == 0) {
        frame->SetStatusText(CSbEx::kPreviewPane, "", updateNow);
        frame->StopStatusTimer();
        return;
    }
    // Stands behind the case of 0, so the pane can still be cleared during such a scan while new
    // texts are held back.
    if (FormHasState(kStateScanningToRawFiles)) return;
    const char* text = GetLocalizedString("", stringId);
    frame->SetStatusText(CSbEx::kPreviewPane, text, updateNow);
    // Only this text starts the timer, which a later call with 0 stops.
    if (stringId == kStringUpdatingPreview) frame->StartStatusTimer(text);
}
