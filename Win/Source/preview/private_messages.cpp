// The messages through which the browser, the workers and the main frame reach the form.

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/preview/companion_windows.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/busy.h"
#include "Win/Source/shell/frame/main_frame.h"
#include "Win/Source/shell/start/single_instance.h"
#include "engine/foundation/application/application_services.h"
#include "platform/window/user_beside_work.h"

namespace {

// The handle travels as a number in the message. FromHandle may make a temporary object for a
// window that has no CWnd of its own, so the pointer serves the current message only and must not
// be stored; a zero handle gives null.
CWnd* ToWindow(WPARAM handle) {
    return CWnd::FromHandle(reinterpret_cast<HWND>(handle));
}

// Dialogs opened while saving belong to the window that asked for it. The former parent goes back
// in afterwards, or the handler would keep a pointer that need not outlive this message.
void SaveSelectedFiles(CThumbnailHandlerPC& handler, CWnd* dialogOwner) {
    CWnd* formerParent = handler.SetDialogParent(dialogOwner);
    handler.SaveSelected();
    handler.SetDialogParent(formerParent);
}

}  // namespace

LRESULT CPreviewWindow::DefWindowProc(UINT message, WPARAM wParam, LPARAM lParam) {
    // Laid out once, when the user lets go after moving or sizing, and not passed on to the base
    // class.
    if (message == WM_EXITSIZEMOVE) {
        LayoutPreviewView();
        return 0;
    }
    // Only numbers from kMessageOpenSelection to kMessageOpenPendingFile get through, so a new
    // message must lie between these two or its case is not reached. The flow is tested here
    // because the cases use it without a test of their own. The base class still sees the message
    // afterwards and gives the result, so a sender learns nothing from OnFormMessage.
    if (message >= kMessageOpenSelection && message <= kMessageOpenPendingFile && m_pCaptureFlow &&
        !IsAppQuitting())
        OnFormMessage(static_cast<FormMessage>(message), wParam, lParam);
    return CFormView::DefWindowProc(message, wParam, lParam);
}

void CPreviewWindow::OnFormMessage(FormMessage message, WPARAM wParam, LPARAM lParam) {
    switch (message) {
        case kMessageOpenSelection:
            SetMainStatusText(41937);
            ShowSelectedImage();
            return;
        case kMessageDeleteFiles:
            return RefreshAfterDelete(nullptr, false);
        case kMessageRecycleFiles:
            return RefreshAfterDelete(nullptr, true);
        case kMessageProcessFiles:
            return m_pCaptureFlow->AdoptQueuedCaptures();
        case kMessageSaveFiles:
            return SaveSelectedFiles(*m_pThumbnailHandler, ToWindow(wParam));
        case kMessageFileRenamed:
            SetImageTitle(m_pCaptureFlow->GetCurrentImageSpec().GetFullPath());
            [[fallthrough]];
        case kMessageRefreshCurrentIcon:
            // The handler gets the current file, after a rename the new spec, before the icon for
            // that same spec is invalidated.
            m_pThumbnailHandler->SetViewCurrentFile(m_pCaptureFlow->GetCurrentImageSpec());
            return m_pThumbnailHandler->InvalidateIcon(m_pCaptureFlow->GetCurrentImageSpec());
        case kMessageNewImage:
            return OnNewImage(static_cast<std::int32_t>(lParam));
        case kMessageFollowSetup:
            return FollowControllerSetup(static_cast<std::int32_t>(lParam));
        case kMessageSettingsChanged:
            return OnFileSettingsChanged();
        case kMessageRefreshBrowser:
            return m_pThumbnailHandler->UpdateControls();
        case kMessagePurgeMissingImages:
            m_pThumbnailHandler->PurgeMissingImages();
            return Companions::RefreshBrowserLists(ToWindow(wParam));
        case kMessagePropertiesClosed:
            if (wParam != 0) Companions::ClosePropertyWindows();
            return;
        case kMessageDeviceProfileChanged:
            return GetApp()->GetMainFrame()->OnColorProfileChanged();
        case kMessageBringToFront:
            return BringMainFrameToFront();
        case kMessageOutputPageChanged:
            return OnOutputPageChanged(wParam != 0);
        case kMessageOverlayOpacity:
            return ApplyOverlayOpacity();
        case kMessageOpenPendingFile:
            return OpenWaitingFiles();
        case kMessageShowNotices:
            // A client's request would swallow them, and announces them again at its end.
            return IsRemoteRequestRunning() ? void() : CNoticesForLater::Show();
        case kMessageImagesModified:
            return;
    }
}

// Files that come during a scan, a dialog or a text wait for the next tick of the timer.
void CPreviewWindow::OpenWaitingFiles() {
    // Nothing is taken from the queue before these tests are passed, so files held back by one of
    // them stay pending.
    if (!HasPendingFiles() || CBusyLock::IsBusy() || IsModalDialogOpen() || WouldInterruptUser()) return;
    // A progress window without a device's command; the end of the file's own would enable the main window.
    if (!GetTopLevelParent()->IsWindowEnabled()) return;
    // Needs a name: an unnamed temporary would be gone before OpenFiles starts, while this one
    // lasts until it has returned.
    const CCallToFront fromDesktop;
    OpenFiles(TakePendingFiles());
}
