#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "Win/Source/shell/save_result.h"
#include "platform/base/thread.h"
#include "platform/window/application.h"
#include "platform/window/window.h"

class CAppCommands;
class CCaptureFlow;
class CFinalSave;
class CICMColorManager;
class CIconWindow;
class CImageDataPC;
class CImageDescription;
class CMainFrame;
class CPreferencesPC;
class CPreviewWindow;
class CProgressPC;
class CSetupHandler;
class CToneGenerator;
class CToolManager;
class CToolWindows;
struct CFileVersionInfo;

// The application object. There is one, a global object of the library, and all windows reach each other
// through it. The desktop side begins and ends inside Run, so nothing of it may be a member by value.
//
// The program's folders and its quitting flag are in Win/Source/framework/application_state.h. Each group of
// functions names the file that holds it.
class CApp : public CWinApp {
public:
    CApp();
    ~CApp() override;

    bool InitInstance() override;
    // The whole program: start-up, message loop, end. 1 when start-up fails.
    int Run() override;
    bool OnIdle(long count) override;
    bool PreTranslateMessage(MSG* message) override;
    bool OnCmdMsg(UINT id, UINT code, CommandStep step, CCmdUI* item = nullptr) override;
    int ExitInstance() override;
    bool SaveAllModified() override;

    // --- What it owns (app.cpp) ---

    // Both null while there is no main window.
    CMainFrame* GetMainFrame() const { return m_pMainFrame; }
    CPreviewWindow* GetPreviewWindow() const;
    // The frame deletes itself with its window, and sets null then.
    void SetMainFrame(CMainFrame* frame);
    CPreferencesPC* GetPreferences() const { return m_pPreferences.get(); }
    CICMColorManager* GetColorManager() const { return m_pColorManager.get(); }
    // The image that the user works on.
    CImageDataPC* GetImageData() const { return m_pImageData.get(); }
    // Null while the image data reports its progress elsewhere.
    CProgressPC* GetProgressWindow() const;
    // Empty while it does not run.
    CThread GetICMPollThread() const { return m_hICMPollThread; }
    // Both null until the preview window exists.
    CSetupHandler* GetSetups() const { return m_pSetups.get(); }
    CToolManager* GetToolManager() const;
    CToolWindows& GetToolWindows() const { return *m_pToolWindows; }
    // Null until the program has been in camera mode.
    CToneGenerator* GetToneGenerator() const { return m_pToneGenerator.get(); }

    bool IsCameraMode() const;
    // Whether a worker may ask the devices and the system for something now.
    bool IsIdleForBackgroundWork() const;
    // The version of the running program, as "1.0.0".
    CString GetVersionText() const;
    // The same for the files that it writes.
    CString GetSoftwareVersionText() const;
    // The clipboard's name for images of this program; 0 without drag and drop.
    UINT GetClipboardFormat() const { return m_cfClipboardFormat; }
    void RegisterClipboardFormat();

    // --- Saving (save/) ---

    // The user is asked for an empty path; afterwards it holds the one that was used.
    SaveResult FinalScanAndSave(CString& path);
    // In bytes; 0, after a message, when it cannot be determined. From any thread.
    static std::uint64_t GetFreeDiskSpace(const CString& path);
    // Unless it is forced, the preferences decide.
    void OpenInExternalEditor(const CString& path, bool force);

    // --- Tool windows (tool_windows/) ---

    // The image or its settings have changed.
    void UpdateToolWindows();
    // Another setup is current.
    void ResetToolPresets();
    // The preview has been computed again.
    void UpdateHistogramAndExposure();
    // The tone generator and the live-video windows, once, and only in camera mode.
    void CreateCameraTools();
    // For the next start; the main window's end calls it.
    void SaveToolWindowStates();

    // --- The two browser windows (tool_windows/browser_windows.cpp) ---

    // Each is null while there is none.
    CIconWindow* GetBrowserWindow() const;
    CIconWindow* GetImportWindow() const;
    CIconWindow* GetActiveThumbnailWindow() const;
    // Those that exist.
    std::vector<CIconWindow*> GetThumbnailWindows() const;
    // The user's command: shows, raises or hides it. False when it cannot be opened.
    bool ShowImportWindow();
    // A back with a storage has started, or a memory card has come. The Import window shows it as soon as
    // nothing else runs.
    void ShowImageBankSoon() { m_showsImageBankSoon = true; }
    void ShowMediumSoon(const CString& root) { m_insertedMedium = root; }
    // The back is gone. A window that shows a folder stays open in camera mode.
    void CloseImportWindow();

    // --- Services for other windows (services.cpp) ---

    // In centimetres; a negative edge stands for that of the whole area. True when there was such an edge.
    bool SetCropRect(CImageDescription* description, float left, float top, float right, float bottom);
    void ReapplyCurrentCrop();
    // Empty for a virtual device. Main thread only.
    CString GetCurrentDeviceSystemName() const;
    bool AssociateDeviceProfile(const CString& profile);
    static void ShowSelectCameraModelMessage();
    // The roots of the removable volumes that were inserted while the program runs. The first two return
    // whether the list has changed.
    bool AddMediaVolume(const CString& root);
    bool RemoveMediaVolume(const CString& root);
    bool IsMediaVolume(const CString& root) const;

    // --- Diagnosis (service/) ---

    // Names the selected device, for reports.
    CString GetDeviceIdentification(bool withAccessKind) const;
    // For the report of a crash.
    void SetCrashDeviceInfo(const CString& identification);
    // After a device search.
    void SetUpDebugWindows();

    // --- The end (start/shut_down.cpp) ---

    // What the user has done and no file has yet, as the end of the session needs it. The program may go on.
    void StoreWork();
    // Whether the end of the session would stop a scan or a save, or lose what StoreWork can't store; and
    // whether the user lets it, which is asked as long as a save takes.
    bool IsEndUnwelcome();
    bool ConfirmEndOfSession();
    // Ends what still works and sets the quitting flag, unless a calibration runs. Acts once.
    void DoAppExitStuff();
    // For a timer: repeats an Exit command that had to wait. True when it did.
    bool RetryPendingExit();
    // Warns the user. The program asks again when it ends, and then deletes its settings folder.
    void WarnPreferencesFolderZap();

protected:
    const MessageMap& GetMessageMap() const override;

private:
    // start/start_up.cpp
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
    bool StartPreviewWindow();
    void CheckRequiredFolders();
    void CreateICMPollThread();

    // The main window's place, in the registry from one run to the next.
    void LoadMainWindowPlacement();
    void ApplyMainWindowPlacement();

    // tool_windows/browser_windows.cpp
    // The empty folder is the image bank.
    bool OpenImportWindow(const CString& folder, bool activate);
    void OpenMediaInImportWindow(const CString& root);
    void LookAfterThumbnailWindows();
    // Lists the images of the back that has taken another one's place.
    void FollowReplacedBack() const;
    void SaveBrowserState();

    // idle.cpp
    void DoPeriodicWork(CPreviewWindow& form);

    // start/shut_down.cpp
    void OnExit();
    bool MustDeferExit() const;
    bool ConfirmExit();
    static bool ConfirmStoppingTasks(CCaptureFlow& flow);
    void WriteApplicationVersion();
    void SaveSettings();
    void KeepChoices(const CPreviewWindow& form);
    void FreeObjects();

    void OnRenameDamagedFiles();

    bool m_bInitialised = false;
    // Ctrl was held when the program started: it writes down what it reads.
    bool m_hasStartTrace = false;
    int m_nIdleDepth = 0;
    bool m_isExiting = false;
    std::uint32_t m_dwLastIdleTick = 0;
    // Folder and name of new images, the setup, and the shown picture, when the preferences were last kept.
    std::array<std::string, 4> m_keptChoices;
    // After which the shown picture's changes were last stored.
    std::uint64_t m_keptPress = 0;
    bool m_zapSettings = false;
    bool m_exitDone = false;
    bool m_importIsClosed = true;
    bool m_showsImageBankSoon = false;
    CString m_insertedMedium;
    UINT m_cfClipboardFormat = 0;

    CMainFrame* m_pMainFrame = nullptr;
    std::unique_ptr<CFileVersionInfo> m_pVersionInfo;
    std::unique_ptr<CPreferencesPC> m_pPreferences;
    std::unique_ptr<CICMColorManager> m_pColorManager;
    std::unique_ptr<CImageDataPC> m_pImageData;
    CThread m_hICMPollThread;
    std::unique_ptr<CSetupHandler> m_pSetups;
    std::unique_ptr<CToolWindows> m_pToolWindows;
    std::unique_ptr<CToneGenerator> m_pToneGenerator;
    std::unique_ptr<CFinalSave> m_pFinalSave;
    std::unique_ptr<CAppCommands> m_pCommands;
    std::vector<CString> m_MediaFolders;
    WINDOWPLACEMENT m_MainWinPos;
    bool m_hasMainWinPos = false;
};

// Null in programs without it, such as some tests.
CApp* GetApp();
