// Tells what happens to the names in a folder, whoever does it. A thread of the watcher listens to the host;
// the handler is called on the main thread.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

#include "platform/base/string.h"

struct inotify_event;

// Names are full paths, folders are as they were given to the watcher.
class CDirectoryChangeHandler {
public:
    virtual ~CDirectoryChangeHandler() = default;

    // Also for what is moved into the folder, and On_FileRemoved for what is moved out of it.
    virtual void On_FileAdded(const CString& name) {}
    virtual void On_FileRemoved(const CString& name) {}
    virtual void On_FileNameChanged(const CString& oldName, const CString& newName) {}
    virtual void On_FileModified(const CString& name) {}
    // Changes were lost, or the folder itself is gone and no longer watched.
    virtual void On_ReadDirectoryChangesError(std::uint32_t error, const CString& folder) {}
    virtual void On_WatchStarted(std::uint32_t error, const CString& folder) {}
    virtual void On_WatchStopped(const CString& folder) {}
};

class CDirectoryChangeWatcher {
public:
    enum Changes : std::uint32_t {
        FileNames = 1,
        FolderNames = 2,
        LastWrite = 16,  // each time that somebody who wrote a file closes it
    };

    CDirectoryChangeWatcher() = default;
    CDirectoryChangeWatcher(const CDirectoryChangeWatcher&) = delete;
    CDirectoryChangeWatcher& operator=(const CDirectoryChangeWatcher&) = delete;
    virtual ~CDirectoryChangeWatcher();

    // 0 or a system error, which is also the thread's last one. A folder that is watched already begins anew.
    // The handler is not owned, is told at once how it went, and hears only of names that match the
    // filter, such as *.tif; a change of name counts when the old or the new one does.
    std::uint32_t WatchDirectory(const CString& folder, std::uint32_t changes,
                                 CDirectoryChangeHandler* handler, const CString& includeFilter = "*");
    // When these return, the handler is not called any more except for On_WatchStopped, which they call.
    bool UnwatchDirectory(const CString& folder);
    void UnwatchAllDirectories();

private:
    struct Watch;
    struct MovedAway {
        std::shared_ptr<Watch> watch;
        std::uint32_t cookie = 0;
        CString name;
    };

    bool Start();
    void Listen();
    void Handle(const inotify_event& event);
    void HandleNameEvent(const std::shared_ptr<Watch>& watch, const inotify_event& event);
    void ReportMovedAway();
    void ReportLostChanges();
    void End(const std::shared_ptr<Watch>& watch);
    std::vector<std::shared_ptr<Watch>> GetWatches() const;
    std::shared_ptr<Watch> Find(const CString& folder) const;

    mutable std::mutex m_guard;
    std::map<int, std::shared_ptr<Watch>> m_watches;  // by the host's number
    std::optional<MovedAway> m_movedAway;             // waits for its new name; the listening thread's own
    int m_events = -1;
    int m_stop = -1;
    std::thread m_listener;
};
