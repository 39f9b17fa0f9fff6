#pragma once

// Tells a thumbnail viewer, which owns it, of the files that come, go or change their name in its folder.
// A file that somebody still writes waits in a queue, which a timer of the viewer works through. Main thread
// only.

#include <deque>

#include "platform/base/directory_change_watcher.h"

class CIconViewer;

class CScratchpadDirectoryChangeHandler : public CDirectoryChangeHandler {
public:
    explicit CScratchpadDirectoryChangeHandler(CIconViewer& viewer) : m_Viewer(viewer) {}

    void On_FileAdded(const CString& name) override;
    void On_FileRemoved(const CString& name) override;
    void On_FileNameChanged(const CString& oldName, const CString& newName) override;
    void On_FileModified(const CString& name) override;
    void On_ReadDirectoryChangesError(std::uint32_t error, const CString& folder) override;
    void On_WatchStarted(std::uint32_t error, const CString& folder) override;
    void On_WatchStopped(const CString& folder) override;

private:
    CIconViewer& m_Viewer;
};

class CScratchpadDirectoryWatch : public CDirectoryChangeWatcher {
public:
    static constexpr std::uintptr_t kTimer = 6666;

    struct FileAction {
        enum class Kind : std::int32_t { kAdded = 1, kNameChanged = 4 };
        Kind kind;
        // Full paths; the same for a file that was added.
        CString sOldName;
        CString sNewName;
    };

    explicit CScratchpadDirectoryWatch(CIconViewer& viewer) : m_Viewer(viewer), m_Handler(viewer) {}
    ~CScratchpadDirectoryWatch() override { StopWatch(); }

    // The viewer's location, in place of the folder before.
    void StartWatch();
    // Also forgets what is queued.
    void StopWatch();

    void QueueFileAction(FileAction action);
    // The next try comes a full second from now.
    void PostponeQueue();
    // For the timer: one action.
    void HandleQueue();

private:
    // False when it has to wait on.
    bool HandleQueuedFile(const FileAction& action);
    void StopTimer();

    CIconViewer& m_Viewer;
    CScratchpadDirectoryChangeHandler m_Handler;
    std::deque<FileAction> m_QFileActions;
};

// A line of the debug log, with the time between its two texts.
void LogFolderWatch(const CString& text, const char* ending = "");
