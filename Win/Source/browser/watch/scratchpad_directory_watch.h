#pragma once

// Tells a thumbnail viewer, which owns it, of the files that come, go or change their name in its folder.
// Notices are gathered for a moment, so that hundreds of them cost the viewer one layout. A file that
// somebody still writes waits. Main thread only.

#include <deque>

#include "platform/base/directory_change_watcher.h"

class CIconViewer;

class CScratchpadDirectoryWatch;

class CScratchpadDirectoryChangeHandler : public CDirectoryChangeHandler {
public:
    CScratchpadDirectoryChangeHandler(CIconViewer& viewer, CScratchpadDirectoryWatch& watch)
        : m_Viewer(viewer), m_Watch(watch) {}

    void On_FileAdded(const CString& name) override;
    void On_FileRemoved(const CString& name) override;
    void On_FileNameChanged(const CString& oldName, const CString& newName) override;
    void On_FileModified(const CString& name) override;
    void On_ReadDirectoryChangesError(std::uint32_t error, const CString& folder) override;
    void On_WatchStarted(std::uint32_t error, const CString& folder) override;
    void On_WatchStopped(const CString& folder) override;

private:
    CIconViewer& m_Viewer;
    CScratchpadDirectoryWatch& m_Watch;
};

class CScratchpadDirectoryWatch : public CDirectoryChangeWatcher {
public:
    static constexpr std::uintptr_t kTimer = 6666;

    struct FileAction {
        enum class Kind : std::int32_t { kAdded = 1, kRemoved = 2, kNameChanged = 4 };
        Kind kind;
        // Full paths; the same unless the name has changed.
        CString sOldName;
        CString sNewName;
    };

    explicit CScratchpadDirectoryWatch(CIconViewer& viewer) : m_Viewer(viewer), m_Handler(viewer, *this) {}
    ~CScratchpadDirectoryWatch() override { StopWatch(); }

    // The viewer's location, in place of the folder before.
    void StartWatch();
    // Also forgets what is queued.
    void StopWatch();

    void QueueFileAction(FileAction action);
    // For the timer.
    void HandleQueue();

private:
    // False when it has to wait on.
    bool HandleFileAction(const FileAction& action);
    void SetTimer(std::uint32_t milliseconds);
    void StopTimer();

    CIconViewer& m_Viewer;
    CScratchpadDirectoryChangeHandler m_Handler;
    // In the order in which they happened, apart from files that are not yet whole.
    std::deque<FileAction> m_QFileActions;
    bool m_bLooksSoon = false;
};

// A line of the debug log, with the time between its two texts.
void LogFolderWatch(const CString& text, const char* ending = "");
