#include "Win/Source/browser/watch/scratchpad_directory_watch.h"

#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/browser/viewer/exact_file.h"
#include "Win/Source/browser/viewer/icon_viewer.h"
#include "Win/Source/framework/texts/text_functions.h"
#include "engine/foundation/application_services.h"

namespace {

constexpr UINT kRetryMilliseconds = 1000;

}  // namespace

void LogFolderWatch(const CString& text, const char* ending) {
    DebugLog(kDebugLogIconViewer, "%s time: %s%s\n", text.String().c_str(),
             GetDateTimeText().String().c_str(), ending);
}

void CScratchpadDirectoryChangeHandler::On_FileAdded(const CString& name) {
    m_Viewer.On_ExploreFileAdded(name);
}

void CScratchpadDirectoryChangeHandler::On_FileRemoved(const CString& name) {
    m_Viewer.On_ExploreFileRemoved(name);
}

void CScratchpadDirectoryChangeHandler::On_FileNameChanged(const CString& oldName, const CString& newName) {
    m_Viewer.On_ExploreFileNameChanged(oldName, newName);
}

void CScratchpadDirectoryChangeHandler::On_FileModified(const CString& name) {
    m_Viewer.On_ExploreFileModified(name);
}

// Changes were lost.
void CScratchpadDirectoryChangeHandler::On_ReadDirectoryChangesError(std::uint32_t, const CString&) {
    m_Viewer.Refresh();
}

void CScratchpadDirectoryChangeHandler::On_WatchStarted(std::uint32_t, const CString& folder) {
    LogFolderWatch("On_WatchStarted: " + folder);
}

void CScratchpadDirectoryChangeHandler::On_WatchStopped(const CString& folder) {
    LogFolderWatch("On_WatchStopped" + folder);
}

void CScratchpadDirectoryWatch::StartWatch() {
    StopWatch();
    std::string folder = m_Viewer.GetLocation().GetFullPath();
    if (folder.ends_with('\\')) folder.pop_back();
    const char* filter = m_Viewer.IsImageBankShown() ? "*.dng" : "*.qvx";
    if (!folder.empty() && WatchDirectory(folder, FileNames | FolderNames, &m_Handler, filter) != 0)
        ShowSystemErrorMessage("Failed to start scratchpad watch", "LumiVista Error");
}

void CScratchpadDirectoryWatch::StopWatch() {
    UnwatchAllDirectories();
    m_QFileActions.clear();
    StopTimer();
}

void CScratchpadDirectoryWatch::QueueFileAction(FileAction action) {
    m_QFileActions.push_back(std::move(action));
    PostponeQueue();
}

void CScratchpadDirectoryWatch::PostponeQueue() {
    if (m_QFileActions.empty()) return;
    LogFolderWatch("CIconViewer::RestartDirectoryWatchTimer RESTARTING DIRECTORY TIMER");
    m_Viewer.SetTimer(kTimer, kRetryMilliseconds);
}

void CScratchpadDirectoryWatch::StopTimer() {
    if (m_Viewer.m_hWnd && m_Viewer.KillTimer(kTimer))
        LogFolderWatch("CScratchpadDirectoryWatch::HandleQueue STOPPED DIRECTORY TIMER");
}

void CScratchpadDirectoryWatch::HandleQueue() {
    LogFolderWatch("CIconViewer::OnTimer TIMEOUT!");
    if (!m_QFileActions.empty()) {
        LogFolderWatch("CScratchpadDirectoryWatch::HandleQueue m_QFileActions.size(): " +
                       std::to_string(m_QFileActions.size()));
        // Taken out first, since handling it may change the queue.
        const FileAction action = m_QFileActions.front();
        m_QFileActions.pop_front();
        if (!HandleQueuedFile(action)) m_QFileActions.push_back(action);
    }
    if (m_QFileActions.empty()) StopTimer();
}

bool CScratchpadDirectoryWatch::HandleQueuedFile(const FileAction& action) {
    const bool isRename = action.kind == FileAction::Kind::kNameChanged;
    if (!FindExactFile(action.sNewName)) {
        // The list still has it under its former name.
        if (isRename) m_Viewer.On_ExploreFileRemoved(action.sOldName);
        return true;
    }
    if (!IsFileComplete(action.sNewName)) return false;
    LogFolderWatch(CString("CScratchpadDirectoryWatch::HandleQueuedFile -> ") +
                   (isRename ? "On_ExploreFileNameChanged()" : "On_ExploreFileAdded()") +
                   " pFileAction->sNewName: " + action.sNewName);
    if (isRename)
        m_Viewer.On_ExploreFileNameChanged(action.sOldName, action.sNewName);
    else
        m_Viewer.On_ExploreFileAdded(action.sNewName);
    return true;
}
