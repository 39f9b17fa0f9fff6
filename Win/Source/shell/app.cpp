/*
 * Builds the application object, runs the program from start-up to the end of the session, and
 * tells other code about its windows, version and state. The preview window and the tool manager
 * are not stored here but reached through the main frame pointer, so SetMainFrame decides what
 * these getters find, and a null frame makes them null too. Commands go to the command object
 * first, and to the message map here only when that one declines them.
 */
#include "Win/Source/shell/app.h"

#include "Win/Cross/Source/colour/icm_color_manager.h"
#include "Win/Cross/Source/files/stream_factory_pc.h"
#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/system/file_version_info.h"
#include "Win/Cross/Source/system/processor.h"
#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Source/framework/application_state.h"
#include "Win/Source/framework/system/tone_generator.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/busy.h"
#include "Win/Source/shell/commands/app_commands.h"
#include "Win/Source/shell/frame/main_frame.h"
#include "Win/Source/shell/save/final_save.h"
#include "Win/Source/shell/start/single_instance.h"
#include "Win/Source/shell/tool_windows/tool_windows.h"
#include "Win/Source/tools/tool_window.h"
#include "engine/foundation/application/application_services.h"
#include "engine/imagemodel/setups/setup_handler.h"
#include "platform/window/session.h"

CApp* GetApp() {
    return dynamic_cast<CApp*>(AfxGetApp());
}

static MainWindows GetMainWindows() {
    const CApp* app = GetApp();
    if (!app) return {};
    return {.previewForm = app->GetPreviewWindow(),
            .mainFrame = app->GetMainFrame(),
            .thumbnails = app->GetToolWindows().Get(ToolWindowId::Browser),
            .importThumbnails = app->GetToolWindows().Get(ToolWindowId::Import)};
}

CApp::CApp()
    : m_pToolWindows(std::make_unique<CToolWindows>(*this, GetToolWindowTable())),
      m_pFinalSave(std::make_unique<CFinalSave>(*this)),
      m_pCommands(std::make_unique<CAppCommands>(*this)) {
    // The function is handed over, not its result: no main frame exists yet, so the windows have
    // to be looked up whenever somebody asks.
    SetMainWindowsSource(GetMainWindows);
    SetExitPending(false);
}

CApp::~CApp() {
    // Whoever left without ExitInstance has nothing to save, and what the preferences use may be gone.
    static_cast<void>(m_pPreferences.release());
    // release() gives up ownership without deleting. Otherwise the destructors of the members,
    // which run after this body, would delete both objects.
    static_cast<void>(m_pImageData.release());
}

bool CApp::InitInstance() {
    if (!CWinApp::InitInstance()) return false;
    m_bInitialised = true;
    GetCPUVectorBytes();
    return true;
}

int CApp::Run() {
    // A successful start gives the exit code of the message loop. A failed one gives 0 if this
    // start has handed over, and 1 otherwise. The session is left in all three cases.
    const int exitCode = StartUp() ? CWinApp::Run() : HasHandedOver() ? 0 : 1;
    LeaveSession();
    return exitCode;
}

void CApp::SetMainFrame(CMainFrame* frame) {
    // Both pointers have to change together: the getters here use the first, the base class its
    // own m_pMainWnd.
    m_pMainFrame = frame;
    m_pMainWnd = frame;
}

CPreviewWindow* CApp::GetPreviewWindow() const {
    return m_pMainFrame ? m_pMainFrame->GetPreviewWindow() : nullptr;
}

CToolManager* CApp::GetToolManager() const {
    return GetPreviewWindow() ? GetPreviewWindow()->GetToolManager() : nullptr;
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

CString CApp::GetSoftwareVersionText() const {
    // "1.0.0" becomes "1.0.0 (PC)". Without version information the text stays empty, so that no
    // lone suffix is returned.
    return m_pVersionInfo ? GetVersionText() + " (PC)" : CString();
}

void CApp::RegisterClipboardFormat() {
    m_cfClipboardFormat = RegisterWindowMessage(GetLocalizedString("QZ_CLIPBOARD_FORMAT", 41754));
}

SaveResult CApp::FinalScanAndSave(CString& path) {
    return m_pFinalSave->Run(path);
}

// --- Commands ---

bool CApp::OnCmdMsg(UINT id, UINT code, CommandStep step, CCmdUI* item) {
    return m_pCommands->OnCmdMsg(id, code, step, item) || CWinApp::OnCmdMsg(id, code, step, item);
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
    // The cast gives null for a missing factory as well as for one of another kind, and the
    // message then does nothing.
    if (auto* factory = dynamic_cast<CStreamFactoryPC*>(gStreamFactory)) factory->RenameDamagedFiles();
}
