#pragma once

#include <memory>
#include <optional>

#include "Win/Source/shell/frame/sb_ex.h"
#include "platform/window/frames/frame.h"
#include "platform/window/menus/bc_menu.h"

class CDlgScsiDbg;
class CPreviewWindow;
class CRemoteEventQueue;
class CSetupSheet;
struct CEventHeader;

// The program's main window: the menu, the status bar, and between them the child frame with the preview
// window. It closes in two steps: the user's wish only starts the Exit command, which may refuse.
class CMainFrame : public CMDIFrameWnd {
public:
    CMainFrame();
    ~CMainFrame() override;

    bool PreCreateWindow(CREATESTRUCT& create) override;
    bool PreTranslateMessage(MSG* message) override;

    // The main menu with the pictures of its commands. It stays the frame's.
    CMenu* BuildMainMenu();

    // Null while there is none. The form enters and removes itself.
    CPreviewWindow* GetPreviewWindow() const { return m_PreviewWindow; }
    void SetPreviewWindow(CPreviewWindow* form) { m_PreviewWindow = form; }

    // The second step of closing, for the Exit command.
    void CloseForExit();
    // The application's idle handler runs after this time, even when nothing else happens.
    void RequestIdleIn(UINT milliseconds);

    // The system has another profile for the display or the device.
    void OnColorProfileChanged();
    // An open setup sheet lists the profiles anew.
    void UpdateSetupSheetICMPage();

    // --- Remote control (remote_control.cpp) ---

    // Runs the request of a client that has logged on as soon as the program is free.
    void DispatchRemoteEvent(std::unique_ptr<CEventHeader> request);
    // Wakes the requests that wait, unless the program is still busy.
    void ResumeRemoteEvents();

    // --- The status bar. Nothing here acts while the program quits. ---

    CSbEx& GetStatusBar() { return m_wndStatusBar; }
    // The first pane ends at the left edge of the preview's picture.
    void LayoutStatusPanes();
    void SetStatusText(int pane, const char* text, bool update = true);
    // A bar that moves as long as the preview is brought up to date.
    void StartStatusTimer(const char* text);
    void StopStatusTimer();
    void SetDeviceState(int state, bool force, const char* text);
    int GetDeviceState() const;
    // Shows the picture with the profile that the desktop gives the display now.
    void FollowDesktopProfile();

protected:
    const MessageMap& GetMessageMap() const override;
    bool OnCommand(WPARAM wParam, LPARAM lParam) override;
    int OnCreate(CREATESTRUCT* create) override;
    void OnClose() override;
    void OnDestroy() override;
    void OnActivateApp(bool active) override;
    void OnTimer(std::uintptr_t id) override;
    void OnGetMinMaxInfo(MINMAXINFO* info) override;
    void OnMove(int x, int y) override;
    void OnDropFiles(const DroppedFiles& files) override;

private:
    static constexpr std::uintptr_t kDeviceRescanTimer = 666;

    // frame_commands.cpp
    void OnUpdateSheetCommand(CCmdUI* item);
    void OnSetup();
    void OnPreferences();
    void OnTestScsiDbg();
    void OnDevices();
    void OnUpdateDelete(CCmdUI* item);
    void OnDelete();
    void OnUpdateCloseWindow(CCmdUI* item);
    void OnCloseWindow();

    // sheet_commands.cpp
    void RunSetupSheet(CPreviewWindow& form);
    void RunPreferencesSheet(CPreviewWindow& form);

    // device_notices.cpp
    LRESULT OnDeviceChange(WPARAM event);
    void StartDeviceTimer();
    void UpdateDeviceList();
    void OnMediaChanged(WPARAM volume, LPARAM event);

    // remote_control.cpp
    void OnUpdateServerSetup(CCmdUI* item);
    void OnServerSetup();
    void RunRemoteEvent();

    // display_profile.cpp
    void CheckMonitorProfile();
    void UseMonitorProfile();

    void OnDebugLinesWaiting();
    LRESULT OnComeToFront();
    LRESULT OnHandOverMessage(WPARAM sender);

    CPreviewWindow* m_PreviewWindow = nullptr;
    bool m_bCloseRequested = false;
    BCMenu m_MainMenu;
    CSbEx m_wndStatusBar;
    bool m_statusTimerRuns = false;
    // A notice has come, and the timer waits for the bus to be quiet.
    bool m_bDeviceListChanged = false;
    bool m_updatingDeviceList = false;
    std::unique_ptr<CDlgScsiDbg> m_pScsiDebugDialog;
    std::unique_ptr<CRemoteEventQueue> m_RemoteEventQueue;
    bool m_isRemoteEventPosted = false;
    // Not owned; null unless it is open.
    CSetupSheet* m_pSetupSheet = nullptr;
    // The sheets open where they were left.
    int m_lastSetupPage = 0;
    std::optional<int> m_lastPreferencesPage;
};
