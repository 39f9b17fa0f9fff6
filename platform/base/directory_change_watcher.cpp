/*
 * Watches folders through one inotify instance and passes what changes in them to handlers.
 * WatchDirectory starts a listening thread when none runs yet and enters a Watch in m_watches
 * under m_guard. On that thread Listen reads the host's events, and Handle and HandleNameEvent
 * turn them into calls that Watch::Tell posts to the main thread. The first half of a rename is
 * held back in m_movedAway until its second half arrives or a short wait ends. Ending a watch
 * takes it out of the map and then marks it inactive, so that calls already posted fall away.
 */
#include "platform/base/directory_change_watcher.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <sys/inotify.h>
#include <unistd.h>

#include <functional>

#include "platform/base/error.h"
#include "platform/base/folder_search.h"
#include "platform/base/host_files.h"
#include "platform/base/main_thread.h"
#include "platform/base/path.h"

// What the main thread still has to hear may outlive the watch and the watcher, so it is shared.
struct CDirectoryChangeWatcher::Watch {
    // The number that inotify gave, also the key in m_watches; it stays -1 when the watch could
    // not be set up.
    int number = -1;
    CString folder;
    std::uint32_t changes = 0;
    CDirectoryChangeHandler* handler = nullptr;
    CString filter;

    std::recursive_mutex guard;  // the handler may end its own watch
    // Read and cleared under the guard: a notification still queued when the watch ends finds
    // false here and does nothing.
    bool active = true;

    CString PathOf(const CString& name) const {
        return folder + (folder.String().ends_with('\\') ? "" : "\\") + name;
    }

    // Tell holds the same guard during a call, so this waits for one that runs on another thread.
    void Stop() {
        const std::lock_guard lock(guard);
        active = false;
    }

    // The posted function owns a share of the watch, so guard and flag still exist when it runs,
    // however late.
    static void Tell(const std::shared_ptr<Watch>& watch,
                     std::function<void(CDirectoryChangeHandler& handler)> notification) {
        PostToMainThread([watch, notification = std::move(notification)] {
            const std::lock_guard lock(watch->guard);
            if (watch->active) notification(*watch->handler);
        });
    }
};

namespace {

// The two halves of a change of name come together; a name that left the folder has no second half.
constexpr int secondHalfTimeout = 20;  // milliseconds

// The first three flags don't depend on the caller's wishes: they refuse what is not a folder and
// notice when the folder itself goes away. Names of files and of folders need the same events;
// HandleNameEvent sorts them by IN_ISDIR.
std::uint32_t HostEvents(std::uint32_t changes) {
    std::uint32_t events = IN_ONLYDIR | IN_DELETE_SELF | IN_MOVE_SELF;
    if (changes & (CDirectoryChangeWatcher::FileNames | CDirectoryChangeWatcher::FolderNames))
        events |= IN_CREATE | IN_DELETE | IN_MOVED_FROM | IN_MOVED_TO;
    if (changes & CDirectoryChangeWatcher::LastWrite) events |= IN_CLOSE_WRITE;
    return events;
}

}  // namespace

// The watches end first, while End can still use m_events. The listener is joined before the
// descriptors close, or it could poll a number that the host has given to something else.
CDirectoryChangeWatcher::~CDirectoryChangeWatcher() {
    UnwatchAllDirectories();
    if (m_listener.joinable()) {
        eventfd_write(m_stop, 1);
        m_listener.join();
    }
    if (m_events >= 0) close(m_events);
    if (m_stop >= 0) close(m_stop);
}

// May be called again after a failure: what was opened already is kept, and the missing part is
// tried anew.
bool CDirectoryChangeWatcher::Start() {
    if (m_listener.joinable()) return true;
    if (m_events < 0) m_events = inotify_init1(IN_NONBLOCK | IN_CLOEXEC);
    if (m_stop < 0) m_stop = eventfd(0, EFD_CLOEXEC);
    if (m_events < 0 || m_stop < 0) return false;
    m_listener = std::thread([this] { Listen(); });
    return true;
}

std::uint32_t CDirectoryChangeWatcher::WatchDirectory(const CString& folder, std::uint32_t changes,
                                                      CDirectoryChangeHandler* handler,
                                                      const CString& includeFilter) {
    // The handler of an earlier watch hears On_WatchStopped before the new one hears
    // On_WatchStarted.
    UnwatchDirectory(folder);
    const std::string host = HostPath(folder);
    const auto watch = std::make_shared<Watch>();
    watch->folder = folder;
    watch->changes = changes;
    watch->handler = handler;
    watch->filter = includeFilter;
    std::uint32_t error = ERROR_SUCCESS;
    {
        // The listener must not meet an event of a watch that it does not know yet.
        const std::lock_guard lock(m_guard);
        watch->number = Start() ? inotify_add_watch(m_events, host.c_str(), HostEvents(changes)) : -1;
        if (watch->number >= 0)
            m_watches[watch->number] = watch;
        else  // The host's limit of watches would read like a full disk.
            error = errno == ENOSPC ? ERROR_NOT_ENOUGH_MEMORY : ErrorOfHostPath(errno, host);
    }
    SetLastError(error);
    handler->On_WatchStarted(error, folder);
    return error;
}

std::shared_ptr<CDirectoryChangeWatcher::Watch> CDirectoryChangeWatcher::Find(const CString& folder) const {
    for (const std::shared_ptr<Watch>& watch : GetWatches())
        if (watch->folder == folder) return watch;
    return nullptr;
}

// With the entry gone, the IN_IGNORED event that inotify_rm_watch causes finds no watch in Handle
// and is dropped. The handler is called after m_guard is released, so it may call the watcher
// again.
void CDirectoryChangeWatcher::End(const std::shared_ptr<Watch>& watch) {
    {
        const std::lock_guard lock(m_guard);
        m_watches.erase(watch->number);
        inotify_rm_watch(m_events, watch->number);
    }
    watch->Stop();
    watch->handler->On_WatchStopped(watch->folder);
}

bool CDirectoryChangeWatcher::UnwatchDirectory(const CString& folder) {
    const std::shared_ptr<Watch> watch = Find(folder);
    if (watch) End(watch);
    return watch != nullptr;
}

// Returns a copy, because callers go on to End, which changes the map and takes m_guard itself.
std::vector<std::shared_ptr<CDirectoryChangeWatcher::Watch>> CDirectoryChangeWatcher::GetWatches() const {
    const std::lock_guard lock(m_guard);
    std::vector<std::shared_ptr<Watch>> watches;
    for (const auto& [number, watch] : m_watches)
        watches.push_back(watch);
    return watches;
}

void CDirectoryChangeWatcher::UnwatchAllDirectories() {
    for (const std::shared_ptr<Watch>& watch : GetWatches())
        End(watch);
}

void CDirectoryChangeWatcher::Listen() {
    alignas(inotify_event) char buffer[64 * 1024];
    for (;;) {
        pollfd sources[] = {{m_stop, POLLIN, 0}, {m_events, POLLIN, 0}};
        // Without a pending rename the wait has no limit. With one, 20 milliseconds of silence
        // mean that the name left the folder.
        const int ready = poll(sources, 2, m_movedAway ? secondHalfTimeout : -1);
        if (sources[0].revents) return;
        if (ready == 0) ReportMovedAway();
        const ssize_t length = ready > 0 ? read(m_events, buffer, sizeof(buffer)) : 0;
        for (ssize_t position = 0; position < length;) {
            const auto& event = *reinterpret_cast<const inotify_event*>(buffer + position);
            Handle(event);
            // An event is followed by len bytes of name, padding included; the next one begins
            // after both.
            position += static_cast<ssize_t>(sizeof(event) + event.len);
        }
    }
}

void CDirectoryChangeWatcher::Handle(const inotify_event& event) {
    const bool isSecondHalf =
        m_movedAway && (event.mask & IN_MOVED_TO) && event.cookie == m_movedAway->cookie;
    // Before anything else is told: the next change may be a new file of the same name.
    if (!isSecondHalf) ReportMovedAway();
    if (event.mask & IN_Q_OVERFLOW) return ReportLostChanges();

    std::shared_ptr<Watch> watch;
    {
        const std::lock_guard lock(m_guard);
        const auto found = m_watches.find(event.wd);
        if (found == m_watches.end()) return;
        watch = found->second;
        // From here on the stored path would no longer hold. As the entry is erased, a later
        // IN_IGNORED for the same number isn't found and the error is told once.
        if (event.mask & (IN_DELETE_SELF | IN_MOVE_SELF | IN_UNMOUNT | IN_IGNORED)) {
            m_watches.erase(found);
            inotify_rm_watch(m_events, event.wd);
        }
    }
    if (event.len > 0) return HandleNameEvent(watch, event);
    Watch::Tell(watch, [folder = watch->folder](CDirectoryChangeHandler& handler) {
        handler.On_ReadDirectoryChangesError(ERROR_PATH_NOT_FOUND, folder);
    });
}

void CDirectoryChangeWatcher::HandleNameEvent(const std::shared_ptr<Watch>& watch,
                                              const inotify_event& event) {
    const std::uint32_t kind = event.mask & IN_ISDIR ? FolderNames : FileNames;
    // The host reports files and folders alike, so the kind nobody asked for drops out here.
    if (!(event.mask & IN_CLOSE_WRITE) && !(watch->changes & kind)) return;
    const CString name = ProgramPath(event.name);
    const CString path = watch->PathOf(name);

    if (event.mask & IN_MOVED_FROM) {
        m_movedAway = {watch, event.cookie, name};
        return;
    }
    // Handle has cleared a pending half that doesn't belong to this event, so one still here holds
    // the old name. With the filter *.tif, a.tmp renamed to a.tif is told as a change of name.
    if (m_movedAway && m_movedAway->watch == watch) {
        const CString oldName = m_movedAway->name;
        m_movedAway.reset();
        if (MatchesPattern(oldName, watch->filter) || MatchesPattern(name, watch->filter))
            Watch::Tell(watch, [path, oldPath = watch->PathOf(oldName)](CDirectoryChangeHandler& handler) {
                handler.On_FileNameChanged(oldPath, path);
            });
        return;
    }
    // Moved from one watched folder to another.
    ReportMovedAway();
    if (!MatchesPattern(name, watch->filter)) return;
    Watch::Tell(watch, [path, mask = event.mask](CDirectoryChangeHandler& handler) {
        if (mask & IN_DELETE)
            handler.On_FileRemoved(path);
        else if (mask & IN_CLOSE_WRITE)
            handler.On_FileModified(path);
        else
            handler.On_FileAdded(path);
    });
}

void CDirectoryChangeWatcher::ReportMovedAway() {
    if (!m_movedAway) return;
    const MovedAway moved = *m_movedAway;
    m_movedAway.reset();
    if (MatchesPattern(moved.name, moved.watch->filter))
        Watch::Tell(moved.watch, [path = moved.watch->PathOf(moved.name)](CDirectoryChangeHandler& handler) {
            handler.On_FileRemoved(path);
        });
}

// An overflow doesn't say whose events were lost, so each watch gets the error; the watches
// themselves go on.
void CDirectoryChangeWatcher::ReportLostChanges() {
    for (const std::shared_ptr<Watch>& watch : GetWatches())
        Watch::Tell(watch, [folder = watch->folder](CDirectoryChangeHandler& handler) {
            handler.On_ReadDirectoryChangesError(ERROR_MORE_DATA, folder);
        });
}
