#pragma once

#include <cstdint>
#include <memory>

#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/system/file_version_info.h"
#include "Win/Source/shell/save_result.h"
#include "platform/base/thread.h"
#include "platform/window/application.h"
#include "platform/window/window.h"

class CICMColorManager;
class CImageDataPC;
class CMainFrame;
class CPreviewWindow;
class CProgressPC;
class CSetupHandler;
class CToolManager;

// The application object. There is one, a global object of the library, and all windows reach each other
// through it. The desktop side begins and ends inside Run, so nothing of it may be a member by value.
//
// The program's folders and its quitting flag are in Win/Source/framework/application_state.h.
class CApp : public CWinApp {
public:
    CApp();
    ~CApp() override;

    bool InitInstance() override;
    // The whole program: start-up, message loop, end. 1 when start-up fails.
    int Run() override;
    bool OnIdle(long count) override;
    int ExitInstance() override;
    bool SaveAllModified() override;

    // Ends what still works and sets the quitting flag. Acts once.
    void DoAppExitStuff();
    // For the next start; the main window's end calls it.
    void SaveToolWindowStates();
    // The version of the running program, as "1.0.0".
    CString GetVersionText() const;
    // Names the selected device, for reports.
    CString GetDeviceIdentification(bool withAccessKind) const;

    // For the report of a crash.
    void SetCrashDeviceInfo(const CString& identification);

    // The user is asked for an empty path; afterwards it holds the one that was used.
    SaveResult FinalScanAndSave(CString& path);
    void OpenInExternalEditor(const CString& path, bool force);
    void UpdateToolWindows();
    void UpdateHistogramAndExposure();

    // Both null while there is no main window.
    CMainFrame* GetMainFrame() const { return m_pMainFrame; }
    CPreviewWindow* GetPreviewWindow() const;
    bool IsCameraMode() const;
    CPreferencesPC* GetPreferences() const { return m_pPreferences.get(); }
    CICMColorManager* GetColorManager() const { return m_pColorManager.get(); }
    // The image that the user works on.
    CImageDataPC* GetImageData() const { return m_pImageData.get(); }
    // Whether a worker may ask the devices and the system for something now.
    bool IsIdleForBackgroundWork() const;
    // Empty while it does not run.
    CThread GetICMPollThread() const { return m_hICMPollThread; }
    // Null until the preview window exists.
    CSetupHandler* GetSetups() const { return m_pSetups.get(); }
    CToolManager* GetToolManager() const { return m_pToolManager.get(); }

    CMainFrame* m_pMainFrame = nullptr;
    // The preview window's timer, -1 while it doesn't run.
    int m_nPreviewTimer = -1;
    // An idle handler runs now: an exit has to wait for its end, and the preview window's timer asks again.
    int m_nIdleDepth = 0;
    bool m_bExitPending = false;

    // The clipboard's name for images of this program; 0 without drag and drop.
    UINT m_cfClipboardFormat = 0;

protected:
    const MessageMap& GetMessageMap() const override;

private:
    bool StartUp();
    void PrepareFoldersAndTexts();
    void PrepareLog();
    void ReadVersionInfo();
    bool MakeProgram();
    void InitPreferences();
    void LoadFrames();
    void CreateImageData();
    bool MakeMainWindow();
    void CreateSetupList();
    void CheckRequiredFolders();
    void CreateICMPollThread();

    // The main window's place, in the registry from one run to the next.
    void LoadMainWindowPlacement();
    void ApplyMainWindowPlacement();

    // Null while the image data reports its progress elsewhere.
    CProgressPC* GetProgressWindow() const;
    // Under which number the preferences keep its place.
    static constexpr std::int32_t kProgressWindowState = 17;

    void WriteApplicationVersion();
    void FreeObjects();

    void OnExit();
    void OnRenameDamagedFiles();

    bool m_bInitialised = false;
    // Ctrl was held when the program started: it writes down what it reads.
    bool m_hasStartTrace = false;
    bool m_exitDone = false;
    std::unique_ptr<CFileVersionInfo> m_pVersionInfo;
    std::unique_ptr<CPreferencesPC> m_pPreferences;
    std::unique_ptr<CICMColorManager> m_pColorManager;
    std::unique_ptr<CImageDataPC> m_pImageData;
    CThread m_hICMPollThread;
    std::unique_ptr<CSetupHandler> m_pSetups;
    std::unique_ptr<CToolManager> m_pToolManager;
    WINDOWPLACEMENT m_MainWinPos;
    bool m_hasMainWinPos = false;
};

// Null in programs without it, such as some tests.
CApp* GetApp();
