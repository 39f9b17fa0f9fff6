// The form's life: what it makes and frees, and its timer.

#include "Win/Source/preview/preview_window.h"

#include "Win/Cross/Source/camera/camera_pc.h"
#include "Win/Cross/Source/colour/monitor_info.h"
#include "Win/Cross/Source/devices/device_manager_pc.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/preview/capture/shot_names.h"
#include "Win/Source/preview/companion_windows.h"
#include "Win/Source/preview/controls/form_controls.h"
#include "Win/Source/preview/dialogs/grid_options_dialog.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/view/preview_updater.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/frame/main_frame.h"
#include "Win/Source/tools/tool_handler.h"
#include "engine/foundation/application/application_services.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/imagemodel/setups/setup_handler.h"

namespace {

constexpr UINT kFormTemplate = 113;
constexpr std::uintptr_t kIdleTimer = 6666;
// Idle work therefore runs about four times a second at most by this timer.
constexpr UINT kIdleMilliseconds = 250;

}  // namespace

// Without a CApp the form still gets its view, updater and controls, but no frame learns of it.
// The devices' objects stay null here.
CPreviewWindow::CPreviewWindow()
    : CFormView(kFormTemplate),
      m_pPreview(new CPreview(this)),
      m_pPreviewUpdater(std::make_unique<CPreviewUpdater>()),
      m_shotNames(std::make_unique<CShotNames>()) {
    SetState(kStateRefillSetups);
    CreateControls();
    CApp* app = GetApp();
    if (!app) return;
    if (app->GetMainFrame()) app->GetMainFrame()->SetPreviewWindow(this);
    if (app->GetPreferences() && !CPreviewUpdater::HasRealTimeVideo())
        app->GetPreferences()->SetUseMonitorFeedback(false);
}

CPreviewWindow::~CPreviewWindow() {
    // Another form may have taken this one's place in the main frame, and its registration must
    // survive.
    if (CApp* app = GetApp(); app && app->GetPreviewWindow() == this) {
        StopTimer();
        app->GetMainFrame()->SetPreviewWindow(nullptr);
    }
    m_pPreviewUpdater.reset();
    // Unless it had a window, and went with it.
    delete m_pPreview;
    // The view keeps a pointer to the tool manager that it doesn't own, so the manager goes after
    // it.
    m_pToolManager.reset();
    FreeDevices();
    gMonitorList.clear();
}

// The view, which goes with the form's window, renders from the capture controller's buffers.
void CPreviewWindow::OnDestroy() {
    if (m_pCaptureFlow) SaveGridSettings();
    m_pPreviewUpdater->EndAdjustment();
    // A view that never got a window is left to the destructor.
    if (m_pPreview->m_hWnd) {
        m_pPreview->DestroyWindow();
        // The view has deleted itself with its window. Without the null the destructor would
        // delete it a second time.
        m_pPreview = nullptr;
    }
    CFormView::OnDestroy();
}

// The capture flow stands for the whole set of device objects: once it is gone, another call
// returns at once.
void CPreviewWindow::FreeDevices() {
    if (!m_pCaptureFlow) return;
    Companions::ConnectBrowser(false);
    if (GetApp() && GetApp()->GetSetups()) GetApp()->GetSetups()->SetCaptureSettings(nullptr);
    // Left to the members' own destruction, which runs against the order of declaration, the flow
    // would go before this handler.
    m_pThumbnailHandler.reset();
    m_pCaptureFlow.reset();
    // Gives a back's controls to the photographer again.
    m_pDeviceManager->Select(CDeviceManager::kNoDevice);
    m_pDeviceManager.reset();
    m_pCamera.reset();
}

bool CPreviewWindow::DropOnPreview(COleDataObject* data) {
    return m_pPreview && m_pPreview->OnDrop(data);
}

// The form's own rectangle serves until the view has a window, and again after OnDestroy.
CRect CPreviewWindow::GetPictureRect() const {
    return m_pPreview && m_pPreview->m_hWnd ? m_pPreview->GetWindowRect() : GetWindowRect();
}

// --- The mouse tools ---

void CPreviewWindow::SelectCropTool() {
    if (m_pToolManager) m_pToolManager->SelectTool(Tool::Crop);
}

void CPreviewWindow::LeaveDetailPicker() {
    if (m_pToolManager && m_pToolManager->GetActiveTool() == Tool::DetailPicker) SelectCropTool();
}

void CPreviewWindow::FinishPendingTool() {
    if (m_pPreview) m_pPreview->FinishPendingTool();
}

// --- The timer ---

void CPreviewWindow::StartTimer() {
    // The number is fixed, so a second call restarts the same timer and adds none.
    SetTimer(kIdleTimer, kIdleMilliseconds);
}

void CPreviewWindow::StopTimer() {
    // The destructor comes here too, when the window and its timers may be gone already.
    if (m_hWnd) KillTimer(kIdleTimer);
}

void CPreviewWindow::OnTimer(std::uintptr_t id) {
    if (id == kIdleTimer)
        OnIdleTimer();
    else if (!OnControlsTimer(id))
        CFormView::OnTimer(id);
}

void CPreviewWindow::OnIdleTimer() {
    CApp& app = *GetApp();
    if (!IsAppQuitting()) app.OnIdle(0);
    // Asked again because the idle handler may itself have begun the program's end.
    if (IsAppQuitting()) return;
    ApplyPendingLayout();
    // Layout needs no devices, but the steps below use the flow, which is null before
    // SetupDevices.
    if (app.RetryPendingExit() || !m_pCaptureFlow) return;
    m_pCaptureFlow->PollTasks();
    OpenWaitingFiles();
}
