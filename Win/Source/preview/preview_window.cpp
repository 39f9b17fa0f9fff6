#include "Win/Source/preview/preview_window.h"

#include "Win/Cross/Source/camera/camera_pc.h"
#include "Win/Cross/Source/devices/device_manager_pc.h"
#include "Win/Cross/Source/files/special_folders.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/frame/main_frame.h"
#include "Win/Source/tools/tool_handler.h"
#include "engine/foundation/application_services.h"

namespace {

constexpr UINT kFormTemplate = 113;
constexpr std::uintptr_t kIdleTimer = 6666;
constexpr UINT kIdleMilliseconds = 250;

}  // namespace

CPreviewWindow::CPreviewWindow() : CFormView(kFormTemplate) {
    if (CApp* app = GetApp(); app && app->m_pMainFrame) app->m_pMainFrame->m_PreviewWindow = this;
}

CPreviewWindow::~CPreviewWindow() {
    if (CApp* app = GetApp(); app && app->GetPreviewWindow() == this) {
        StopTimer();
        app->m_pMainFrame->m_PreviewWindow = nullptr;
    }
}

CRect CPreviewWindow::GetPictureRect() const {
    return GetWindowRect();
}

CDevice* CPreviewWindow::GetCurrentDevice() const {
    return m_pDeviceManager ? m_pDeviceManager->GetSelectedDevice() : nullptr;
}

CCamera* CPreviewWindow::GetCurrentCamera() const {
    return GetCurrentDevice() ? GetCurrentDevice()->GetCamera() : nullptr;
}

bool CPreviewWindow::IsCameraMode() const {
    return m_pCamera && GetCurrentDevice() && GetCurrentDevice()->IsCamera();
}

void CPreviewWindow::SetupDevices() {
    SetMainWindowTitle("");
    GetApp()->m_pMainFrame->LayoutStatusPanes();
    StartTimer();
}

void CPreviewWindow::StartTimer() {
    GetApp()->m_nPreviewTimer = static_cast<int>(SetTimer(kIdleTimer, kIdleMilliseconds));
}

void CPreviewWindow::StopTimer() {
    CApp* app = GetApp();
    if (app->m_nPreviewTimer == -1) return;
    KillTimer(kIdleTimer);
    app->m_nPreviewTimer = -1;
}

void CPreviewWindow::OnTimer(std::uintptr_t id) {
    CApp* app = GetApp();
    if (id == kIdleTimer && !IsAppQuitting()) {
        app->OnIdle(0);
        if (app->m_bExitPending && app->m_nIdleDepth == 0) {
            app->m_bExitPending = false;
            app->m_pMainFrame->PostMessage(WM_COMMAND, ID_APP_EXIT);
            return;
        }
    }
    CFormView::OnTimer(id);
}

void CPreviewWindow::SetMainWindowTitle(const CString& text) {
    CString title = GetProductName();
    if (text == "*temp*" || text.Find("\\*temp*") >= 0)
        title += CString(" - ") + GetLocalizedString("Preview", 41753);
    else if (!text.IsEmpty())
        title += " - " + text;
    CWnd* mainWindow = AfxGetMainWnd();
    if (mainWindow && mainWindow->GetWindowText() != title) mainWindow->SetWindowText(title);
}
