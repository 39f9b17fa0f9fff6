// The application's two browser windows, and the Import window's part in backs and memory cards that come and
// go.
#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/browser/viewer/icon_viewer.h"
#include "Win/Source/browser/window/icon_window.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/commands/command_ids.h"
#include "Win/Source/shell/frame/main_frame.h"
#include "Win/Source/shell/services.h"
#include "Win/Source/shell/tool_windows/tool_windows.h"
#include "engine/camera/camera.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/foundation/application/application_services.h"
#include "platform/base/file_system.h"

namespace {

// Keeps the folder in two places: the recent list, whose count tells BrowseImageLocation not to
// ask again, and the default folder, which GetImportLocation reads back.
void SetImportLocation(CPreferencesPC& preferences, const CString& folder) {
    preferences.AddToRecentList(folder.String(), CIconWindow::kImportFolders);
    CFileSpec spec;
    SetFileSpecFromPath(spec, folder);
    preferences.SetDefaultHWImageFolder(spec);
}

// Empty, which is the image bank, when it is gone.
CString GetImportLocation(const CPreferencesPC& preferences) {
    // The folder may lie on a medium that has been taken out since, so it is looked for at each
    // call.
    const CString folder = JoinFolder(preferences.GetDefaultHWImageFolder().GetFullPath());
    return !folder.IsEmpty() && FolderExists(folder) ? folder : CString();
}

// Asks only the first time. False when the user cancels.
bool BrowseImageLocation(CApp& app) {
    // One entry is enough. OpenMediaInImportWindow adds one too, so after a memory card the user
    // is not asked either.
    if (app.GetPreferences()->GetRecentCount(CIconWindow::kImportFolders) > 0) return true;
    const CString folder = CIconWindow::AskForFolder(CIconWindow::kImportFolders, app.GetMainFrame(), {});
    // A cancelled dialog stores nothing, and so the next call asks again.
    if (!folder.IsEmpty()) SetImportLocation(*app.GetPreferences(), folder);
    return !folder.IsEmpty();
}

void GiveImportModel(CIconViewer& viewer, CCaptureFlow& flow) {
    auto handler = std::make_unique<CThumbnailHandlerPC>(&viewer);
    handler->SetBankHandler(true);
    handler->SetBankWindow(true);
    handler->SetShowDNG(true);
    handler->SetCaptureFlow(&flow);
    // The flow gets a plain pointer and does not own the handler. This must come before release(),
    // after which get() would return null.
    flow.SetBankHandler(handler.get());
    viewer.SetThumbnailHandler(handler.release());
}

}  // namespace

CIconWindow* CApp::GetBrowserWindow() const {
    return dynamic_cast<CIconWindow*>(m_pToolWindows->Get(ToolWindowId::Browser));
}

// Null until the window is first needed, since its line in the table says OnFirstUse.
CIconWindow* CApp::GetImportWindow() const {
    return dynamic_cast<CIconWindow*>(m_pToolWindows->Get(ToolWindowId::Import));
}

std::vector<CIconWindow*> CApp::GetThumbnailWindows() const {
    std::vector<CIconWindow*> windows{GetBrowserWindow(), GetImportWindow()};
    // A window without its viewer is dropped as well, so callers may use GetIconViewer() without a
    // test.
    std::erase_if(windows, [](const CIconWindow* window) { return !window || !window->GetIconViewer(); });
    return windows;
}

CIconWindow* CApp::GetActiveThumbnailWindow() const {
    // The cast gives null when some other window is active, or none.
    auto* window = dynamic_cast<CIconWindow*>(CWnd::GetActiveWindow());
    return window && window->IsWindowVisible() ? window : nullptr;
}

void CApp::SaveBrowserState() {
    for (const CIconWindow* window : GetThumbnailWindows())
        window->SaveState();
}

// Both requests are taken with std::exchange, so each is acted on once, even if opening the window
// should lead back here. When both are pending, the image bank is opened last and is what the
// window ends up with.
void CApp::LookAfterThumbnailWindows() {
    if (const CString root = std::exchange(m_insertedMedium, {}); !root.IsEmpty() && IsMediaVolume(root))
        OpenMediaInImportWindow(root);
    if (std::exchange(m_showsImageBankSoon, false) && IsCameraMode()) OpenImportWindow({}, false);
    FollowReplacedBack();
    for (CIconWindow* window : GetThumbnailWindows())
        window->OnStorageChanged();
}

void CApp::FollowReplacedBack() const {
    const CIconWindow* window = GetImportWindow();
    CThumbnailHandlerPC* handler = window ? window->GetThumbnailHandler() : nullptr;
    // Only a visible window on the live image bank is switched. One that lists a folder stays with
    // it.
    if (!handler || !window->IsWindowVisible() || !window->GetIconViewer()->IsLiveImageBank()) return;
    CCamera* camera = handler->GetCamera();
    // A back that is not ready yet is left to a later call.
    if (camera && camera->GetBackStatus() == BackStatus::kReady && handler->ListsAnotherBack())
        window->GetIconViewer()->SetImageBankSource(camera);
}

// --- The Import window ---

bool CApp::OpenImportWindow(const CString& folder, bool activate) {
    const CPreviewWindow* form = GetPreviewWindow();
    // The capture flow is needed because GiveImportModel ties the new handler to it.
    if (IsAppQuitting() || !form || !form->GetCaptureFlow()) return false;
    // Does nothing when the window is there already. It can also fail, so the window is looked up
    // afterwards and tested.
    m_pToolWindows->CreateHidden(ToolWindowId::Import);
    CIconWindow* window = GetImportWindow();
    if (!window) return false;
    // The handler is made once. Later openings only give it the current camera again, which
    // CloseImportWindow has taken away.
    if (!window->GetThumbnailHandler()) GiveImportModel(*window->GetIconViewer(), *form->GetCaptureFlow());
    window->GetThumbnailHandler()->SetCamera(form->GetCurrentCamera());
    m_importIsClosed = false;
    window->ShowAndList(activate);
    window->SwitchToFolder(folder, true);
    return true;
}

bool CApp::ShowImportWindow() {
    if (IsAppQuitting() || !IsCameraMode()) return false;
    if (!m_importIsClosed) {
        // Relies on the table's line for this window carrying kCommandImport, as FindCommand
        // returns null for an unknown command.
        m_pToolWindows->Toggle(*m_pToolWindows->FindCommand(kCommandImport));
        return true;
    }
    // A back that was away for a moment shows its pictures only when the user asks for them.
    CCamera* back = GetPreviewWindow()->GetCurrentCamera();
    if (back && back->GetProtocol()->GetImageDirectory()) return OpenImportWindow({}, true);
    // The order matters: the location is read after the dialog may have stored a new one, and a
    // cancelled dialog opens nothing.
    return BrowseImageLocation(*this) && OpenImportWindow(GetImportLocation(*m_pPreferences), true);
}

// The window itself stays: this may be called from under one of its own commands.
void CApp::CloseImportWindow() {
    // Otherwise LookAfterThumbnailWindows would open the window again on a request from before the
    // closing.
    m_showsImageBankSoon = false;
    CIconWindow* window = GetImportWindow();
    CThumbnailHandlerPC* handler = window ? window->GetThumbnailHandler() : nullptr;
    if (!handler) return;
    handler->SetCamera(nullptr);
    // The handler has lost its camera in any case, but the window is hidden only if it showed the
    // live image bank or camera mode is over. A folder listed in camera mode stays open.
    if (window->GetIconViewer()->IsLiveImageBank() || !IsCameraMode()) {
        m_importIsClosed = true;
        // Taken before the window is hidden and its pictures are deleted.
        window->SaveState();
        window->ShowWindow(SW_HIDE);
        handler->CloseAllInfoWindows();
        handler->DeleteAllImages();
    }
    if (!IsAppQuitting()) window->FillLocationCombo();
}

void CApp::OpenMediaInImportWindow(const CString& root) {
    const CString folder = JoinFolder(FindNewestDcimFolder(root));
    // Stored first, so that ShowImportWindow can come back to this folder later, as long as it
    // exists.
    SetImportLocation(*m_pPreferences, folder);
    OpenImportWindow(folder, true);
}
