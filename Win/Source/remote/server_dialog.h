#pragma once

#include "Win/Source/framework/dialogs/theme_dialog.h"
#include "Win/Source/remote/remote_server.h"

// The window in which the user sets up, starts and watches the remote-control server, which it owns. It hands
// the clients' requests to the main frame. Closing only hides it, and the server runs on.
class CQZRPServerDlg : public CThemeDialog {
public:
    explicit CQZRPServerDlg(CWnd* parent);

    // The window is made when it is first shown.
    void Show(bool show);
    // For the user's own commands, which the next start remembers.
    void ShowAndRemember(bool show);
    bool WasLeftOpen() const { return m_settings.isWindowOpen; }

    bool IsServerRunning() const { return m_server.IsRunning(); }
    bool IsUserConnected(CRemoteServer::UserId user) const { return m_server.IsConnected(user); }
    void SendResponse(const CEventHeaderResponse& response) { m_server.SendResponse(response); }
    // One line. It may hold what a client has sent.
    void AppendToLog(std::string text);
    bool LogsContents() const { return m_settings.logsContents; }

    bool OnInitDialog() override;
    // Starts or stops the server.
    void OnOK() override;
    void OnCancel() override { ShowAndRemember(false); }

protected:
    const MessageMap& GetMessageMap() const override;
    void DoDataExchange(CDataExchange* exchange) override;
    void OnTimer(std::uintptr_t id) override;
    void OnDestroy() override;

private:
    void StartServer();
    void StopServer();
    bool TakePassword();
    void ServeClients();
    void ShowState();
    void OnLogContents();
    void OnClearLog();

    ServerSettings m_settings;
    CRemoteServer m_server;
    bool m_isWakeUpPosted = false;
    std::size_t m_logBytes = 0;
};

// The one object, made at the first call and never deleted; null when it cannot be made.
CQZRPServerDlg* GetRemoteServerDialog();
void ShowRemoteServerDialog(bool show);
// At the program's end. The server stops with its window.
void DestroyServerWindow();
