// The main frame's share of remote control: the queue of requests and the command that shows the server.
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/remote/remote_event_queue.h"
#include "Win/Source/remote/server_dialog.h"
#include "Win/Source/shell/frame/main_frame.h"
#include "engine/camera/camera.h"
#include "engine/camera/protocol/camera_back_protocol.h"

void CMainFrame::DispatchRemoteEvent(std::unique_ptr<CEventHeader> request) {
    m_RemoteEventQueue->Add(std::move(request));
    ResumeRemoteEvents();
}

void CMainFrame::ResumeRemoteEvents() {
    m_RemoteEventQueue->CloseUnreadNotice();
    if (!m_isRemoteEventPosted && m_RemoteEventQueue->CanRun())
        m_isRemoteEventPosted = PostMessage(kMessageRemoteEventsWaiting);
}

void CMainFrame::RunRemoteEvent() {
    m_isRemoteEventPosted = false;
    m_RemoteEventQueue->RunNext();
}

void CMainFrame::OnUpdateServerSetup(CCmdUI* item) {
    const CPreviewWindow* form = m_PreviewWindow;
    const bool hasBack = form && form->IsCameraMode() && form->IsCurrentDeviceHardware(true) &&
                         form->GetCurrentCamera()->GetProtocol()->IsConnected();
    // A server that runs must stay within reach, to be stopped.
    const CQZRPServerDlg* server = GetRemoteServerDialog();
    item->Enable(hasBack || (server && server->IsServerRunning()));
}

void CMainFrame::OnServerSetup() {
    if (CQZRPServerDlg* server = GetRemoteServerDialog())
        server->ShowAndRemember(!server->m_hWnd || !server->IsWindowVisible());
}
