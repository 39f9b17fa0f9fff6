// The application object and its message loop. There is one; it may be a global object, since nothing of the
// desktop is touched before InitInstance.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "platform/base/string.h"
#include "platform/window/messages/command_target.h"

class CDocTemplate;
class CDocument;
class CWnd;

// The main thread as a receiver of messages. Worker threads are CThread.
class CWinThread : public CCmdTarget {
public:
    CWinThread() = default;

    virtual bool InitInstance() { return true; }
    // Delivers messages until somebody posts the quit message; returns what ExitInstance returns.
    virtual int Run();
    // Called again and again, with a growing count, while there is nothing else to do; true asks for more at
    // once, false waits for the next message.
    virtual bool OnIdle(long count);
    // Whether a message is reason enough to start idle processing anew.
    virtual bool IsIdleMessage(const MSG& message) const;
    // Sees every message first; true ends it. By default it asks the message's window and its parents.
    virtual bool PreTranslateMessage(MSG* message);
    virtual int ExitInstance();
    // Start-up is over and the message loop runs.
    bool IsRunning() const { return m_isRunning; }
    virtual CWnd* GetMainWnd() { return m_pMainWnd; }

    // From any thread; arrives at the ThreadMessage entries of the message map.
    bool PostThreadMessage(UINT message, WPARAM wParam = 0, LPARAM lParam = 0);

    CWnd* m_pMainWnd = nullptr;

protected:
    int m_exitCode = 0;  // what PostQuitMessage said

private:
    bool m_isRunning = false;
};

class CWinApp : public CWinThread {
public:
    explicit CWinApp(const char* applicationName = nullptr);
    ~CWinApp() override;

    virtual bool InitApplication() { return true; }
    // Ends the program; asks the documents first when the user closes the main window.
    virtual bool SaveAllModified();
    int ExitInstance() override;

    void AddDocTemplate(CDocTemplate* documentTemplate);  // takes it over
    CDocument* OpenDocumentFile(const char* path);
    void CloseAllDocuments();
    void OnFileNew();  // a new document from the first template

    void OnFilePrintSetup();

    // Profile settings live in the registry below HKEY_CURRENT_USER\Software\<key>\<application name>.
    void SetRegistryKey(const char* key) { m_strRegistryKey = key; }
    UINT GetProfileInt(const char* section, const char* entry, int standard);
    bool WriteProfileInt(const char* section, const char* entry, int value);

    // Wait cursor with a nesting count; CWaitCursor does it for a scope.
    void BeginWaitCursor();
    void EndWaitCursor();
    void RestoreWaitCursor();

    CString m_strAppName;
    CString m_strRegistryKey;

private:
    CString GetProfileKey(const char* section) const;

    std::vector<std::unique_ptr<CDocTemplate>> m_templates;
    int m_waitCursors = 0;
};

CWinApp* AfxGetApp();
CWnd* AfxGetMainWnd();

// Starts the desktop side: called by the program (or a test) once, before its first window. Arguments are
// those of main(); without any, the program's name is used. Later calls do nothing.
void StartWindowSystem(int argumentCount = 0, char** arguments = nullptr);
