#include "Win/Source/browser/watch/scratchpad_directory_watch.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/browser/viewer/exact_file.h"
#include "Win/Source/browser/viewer/icon_viewer.h"
#include "Win/Source/framework/texts/text_functions.h"
#include "common/clock.h"
#include "engine/foundation/application/application_services.h"

namespace {

// Long enough for what one command of another program does.
constexpr std::uint32_t kGatherMilliseconds = 50;
constexpr std::uint32_t kRetryMilliseconds = 1000;
// Then the user has a turn.
constexpr std::uint32_t kLongestLookMilliseconds = 50;
constexpr std::uint32_t kPauseMilliseconds = 1;

using Kind = CScratchpadDirectoryWatch::FileAction::Kind;

}  // namespace

void LogFolderWatch(const CString& text, const char* ending) {
    DebugLog(kDebugLogIconViewer, "%s time: %s%s\n", text.String().c_str(),
             GetDateTimeText().String().c_str(), ending);
}

void CScratchpadDirectoryChangeHandler::On_FileAdded(const CString& name) {
    // Moved here from elsewhere, it has perhaps taken the place of a listed one, and may be just as old.
    m_Watch.QueueFileAction({Kind::kRemoved, name, name});
    m_Watch.QueueFileAction({Kind::kAdded, name, name});
}

void CScratchpadDirectoryChangeHandler::On_FileRemoved(const CString& name) {
    m_Watch.QueueFileAction({Kind::kRemoved, name, name});
}

void CScratchpadDirectoryChangeHandler::On_FileNameChanged(const CString& oldName, const CString& newName) {
    m_Watch.QueueFileAction({Kind::kNameChanged, oldName, newName});
}

// A writer has closed it. It may be a new file, or another picture under the name of a listed one.
void CScratchpadDirectoryChangeHandler::On_FileModified(const CString& name) {
    m_Watch.QueueFileAction({Kind::kAdded, name, name});
}

// Changes were lost, or the folder itself was moved away. Another one may take its place.
void CScratchpadDirectoryChangeHandler::On_ReadDirectoryChangesError(std::uint32_t, const CString&) {
    m_Viewer.Refresh();
    m_Viewer.WatchAgainSoon();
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
    if (!folder.empty() &&
        WatchDirectory(folder, FileNames | FolderNames | LastWrite, &m_Handler, filter) != 0)
        ShowSystemErrorMessage("Failed to start scratchpad watch", "LumiVista Error");
}

void CScratchpadDirectoryWatch::StopWatch() {
    UnwatchAllDirectories();
    m_QFileActions.clear();
    StopTimer();
}

void CScratchpadDirectoryWatch::QueueFileAction(FileAction action) {
    m_QFileActions.push_back(std::move(action));
    // Later notices don't put it off, or a long copy would show nothing until its end.
    if (!std::exchange(m_bLooksSoon, true)) SetTimer(kGatherMilliseconds);
}

void CScratchpadDirectoryWatch::SetTimer(std::uint32_t milliseconds) {
    if (m_Viewer.m_hWnd) m_Viewer.SetTimer(kTimer, milliseconds);
}

void CScratchpadDirectoryWatch::StopTimer() {
    m_bLooksSoon = false;
    if (m_Viewer.m_hWnd && m_Viewer.KillTimer(kTimer))
        LogFolderWatch("CScratchpadDirectoryWatch::HandleQueue STOPPED DIRECTORY TIMER");
}

void CScratchpadDirectoryWatch::HandleQueue() {
    LogFolderWatch("CScratchpadDirectoryWatch::HandleQueue m_QFileActions.size(): " +
                   std::to_string(m_QFileActions.size()));
    const std::uint32_t start = GetTickCount();
    std::deque<FileAction> waiting;
    m_Viewer.GatherChanges([&] {
        while (!m_QFileActions.empty() && GetTickCount() - start < kLongestLookMilliseconds) {
            // Taken out first, since handling it may change the queue.
            const FileAction action = m_QFileActions.front();
            m_QFileActions.pop_front();
            if (!HandleFileAction(action)) waiting.push_back(action);
        }
    });
    m_bLooksSoon = !m_QFileActions.empty();
    std::ranges::move(waiting, std::back_inserter(m_QFileActions));
    if (m_QFileActions.empty()) return StopTimer();
    SetTimer(m_bLooksSoon ? kPauseMilliseconds : kRetryMilliseconds);
}

bool CScratchpadDirectoryWatch::HandleFileAction(const FileAction& action) {
    // Renamed since: that notice, which still comes, knows where it is now.
    const bool isMoved = std::ranges::any_of(m_QFileActions, [&](const FileAction& later) {
        return later.kind == Kind::kNameChanged && later.sOldName == action.sNewName;
    });
    if (action.kind == Kind::kAdded && isMoved) return true;
    if (action.kind == Kind::kRemoved || !FindExactFile(action.sNewName)) {
        // When it was renamed, the list still has it under its former name.
        m_Viewer.On_ExploreFileRemoved(action.sOldName);
        return true;
    }
    if (!IsFileComplete(action.sNewName)) return false;
    if (action.kind == Kind::kNameChanged)
        m_Viewer.On_ExploreFileNameChanged(action.sOldName, action.sNewName);
    else
        m_Viewer.On_ExploreFileAdded(action.sNewName);
    return true;
}
