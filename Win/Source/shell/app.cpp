#include "Win/Source/shell/app.h"

#include "Win/Cross/Source/colour/icm_color_manager.h"
#include "Win/Cross/Source/diagnostics/debug_options.h"
#include "Win/Cross/Source/files/stream_factory_pc.h"
#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Cross/Source/system/processor.h"
#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/busy.h"
#include "Win/Source/shell/frame/main_frame.h"
#include "Win/Source/tools/tool_handler.h"
#include "engine/foundation/application_services.h"
#include "engine/imagemodel/setups/setup_handler.h"

CApp* GetApp() {
    return dynamic_cast<CApp*>(AfxGetApp());
}

static MainWindows GetMainWindows() {
    const CApp* app = GetApp();
    return app ? MainWindows{.previewForm = app->GetPreviewWindow(), .mainFrame = app->GetMainFrame()}
               : MainWindows();
}

CApp::CApp() {
    SetMainWindowsSource(GetMainWindows);
}

CApp::~CApp() {
    // Whoever left without ExitInstance has nothing to save, and what the preferences use may be gone.
    static_cast<void>(m_pPreferences.release());
    static_cast<void>(m_pImageData.release());
}

bool CApp::InitInstance() {
    if (!CWinApp::InitInstance()) return false;
    m_bInitialised = true;
    GetCPUVectorBytes();
    return true;
}

int CApp::Run() {
    return StartUp() ? CWinApp::Run() : 1;
}

bool CApp::OnIdle(long count) {
    ++m_nIdleDepth;
    const bool more = CWinApp::OnIdle(count);
    if (m_nIdleDepth > 0) --m_nIdleDepth;
    return more;
}

CPreviewWindow* CApp::GetPreviewWindow() const {
    return m_pMainFrame ? m_pMainFrame->m_PreviewWindow : nullptr;
}

bool CApp::IsIdleForBackgroundWork() const {
    return !IsAppQuitting() && !CBusyLock::IsBusy();
}

bool CApp::IsCameraMode() const {
    const CPreviewWindow* previewWindow = GetPreviewWindow();
    return previewWindow && previewWindow->IsCameraMode();
}

CProgressPC* CApp::GetProgressWindow() const {
    return m_pImageData ? dynamic_cast<CProgressPC*>(m_pImageData->GetProgress()) : nullptr;
}

CString CApp::GetVersionText() const {
    return m_pVersionInfo ? m_pVersionInfo->m_productVersion : CString();
}

CString CApp::GetDeviceIdentification(bool withAccessKind) const {
    // PENDING(preview): the name or serial numbers of the preview window's selected device go before this.
    const std::string& accessKind = GetDebugOptions()->protocolName;
    return withAccessKind && !accessKind.empty() ? " (" + accessKind + ")" : "";
}

const MessageMap& CApp::GetMessageMap() const {
    static const MessageMap map(CWinApp::GetMessageMap(), {
                                                              On::Command(ID_APP_EXIT, &CApp::OnExit),
                                                              On::ThreadMessage(kMessageRenameDamagedFiles,
                                                                                &CApp::OnRenameDamagedFiles),
                                                          });
    return map;
}

void CApp::OnRenameDamagedFiles() {
    if (auto* factory = dynamic_cast<CStreamFactoryPC*>(gStreamFactory)) factory->RenameDamagedFiles();
}
