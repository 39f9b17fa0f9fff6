/*
 * Matches background jobs to servers that each run one kind of them, and follows every job from
 * creation to deletion on the main thread. Creating a task only stores it under a rising id. Each
 * poll first handles the replies of the active tasks and then starts waiting ones in id order,
 * which is the order of creation. Loops that may call hooks work on copies from GetTasks, whose
 * shared pointers keep a task alive even when a hook erases it from the map. Tasks refer to their
 * server, so servers must outlive them.
 */
#include "engine/rawfiles/tasks/task_manager.h"

#include <algorithm>
#include <utility>

#include "engine/foundation/application/application_services.h"
#include "engine/rawfiles/tasks/task_server.h"

namespace {

// Tasks that read image files are left out: they set no changed flag, and ProcessReplies erases
// them once they have succeeded.
bool IsListed(const CTask& task) {
    return task.GetKind() != TaskKind::kReadImageFiles;
}

void LogDeletion(const char* step, const CTask& task) {
    DebugLog(kDebugLogTasks, "%s task:0x%lx taskID:%u type:%i state:%i name:%s\n", step, GetLogAddress(task),
             task.GetId(), static_cast<int>(task.GetKind()), task.GetState(), "CTask");
}

}  // namespace

CTaskManager::CTaskManager() = default;
CTaskManager::~CTaskManager() = default;

// Needs the derived object, since WaitForServer is virtual and pure here; that is why it can't be
// left to the base destructor.
void CTaskManager::StopServers() {
    m_running = false;
    // All are asked first: a job may be waiting for a lock that another one holds.
    for (const auto& server : m_servers)
        server->RequestQuit();
    // After this loop no worker runs, so no thread can still hold the address of a task that is
    // destroyed below.
    for (const auto& server : m_servers)
        WaitForServer(*server);
    for (const TaskPointer& task : GetTasks(kTaskNotStarted))
        task->Drop();
    // Tasks hold a reference to their server and so go first.
    m_tasks.clear();
    m_servers.clear();
}

// The id is used up even when the worker does not start. In that case the server is destroyed on
// return and was never in the list.
std::uint32_t CTaskManager::RegisterServer(std::unique_ptr<CTaskServer> server) {
    const std::uint32_t id = m_nextId++;
    SetChanged();
    // Creates the queues, which the worker's loop reads as soon as its thread runs, so it must
    // come before StartServer.
    server->Attach(*this);
    if (!StartServer(*server)) return 0;
    m_servers.push_back(std::move(server));
    return id;
}

// The context must not be null, for its kind picks the server; with several servers of one kind
// the first registered gets the task.
std::uint32_t CTaskManager::CreateTask(std::unique_ptr<CTaskContext> context, const std::string& name,
                                       std::int32_t userFlag) {
    const std::uint32_t id = m_nextId++;
    const auto server = std::ranges::find(m_servers, context->GetKind(), &CTaskServer::GetKind);
    if (server == m_servers.end()) return 0;
    const auto task = std::make_shared<CTask>(id, name, std::move(context), **server, userFlag, Now());
    // Stored before the thumbnail hook runs, so the hook can already find the task by its id.
    m_tasks.emplace(id, task);
    if (IsListed(*task)) SetChanged();
    (*server)->LoadTaskThumbnail(*task);
    return id;
}

// Returns a snapshot in id order. A state can change while the caller walks through it, so callers
// that run hooks in between check it again.
std::vector<CTaskManager::TaskPointer> CTaskManager::GetTasks(TaskState state) const {
    std::vector<TaskPointer> tasks;
    for (const auto& [id, task] : m_tasks) {
        if (task->GetState() == state) tasks.push_back(task);
    }
    return tasks;
}

// Replies come before starts, so a server that they leave idle can get its next job in the same
// poll.
bool CTaskManager::PollTasks() {
    if (!m_running) return false;
    bool changed = false;
    for (const TaskPointer& task : GetTasks(kTaskActive))
        changed |= ProcessReplies(*task, false);
    // Asked again because a hook called for a reply may have cancelled everything.
    if (m_running) StartWaitingTasks();
    return changed;
}

// Reports a change only for listed tasks. The caller must hold a shared pointer to the task, since
// it may be erased from the map here.
bool CTaskManager::ProcessReplies(CTask& task, bool wait) {
    const bool changed = task.ProcessMessages(wait);
    if (changed && task.HasEnded()) {
        task.m_ended = Now();
        if (IsListed(task)) SetChanged();
    }
    if (IsListed(task)) return changed;
    // One that has failed stays, or its folder would be read again and again.
    if (task.GetState() == kTaskSucceeded) m_tasks.erase(task.GetId());
    return false;
}

void CTaskManager::StartWaitingTasks() {
    if (IsAppQuitting()) return;
    // A job that was passed over keeps its turn.
    std::vector<const CTaskServer*> asked;
    // Example: tasks 5 and 6 share an idle server. If 5 is still waiting after Run, the server
    // goes into `asked` and 6 is skipped, so 5 is first again at the next poll.
    for (const TaskPointer& task : GetTasks(kTaskNotStarted)) {
        const CTaskServer& server = task->GetServer();
        // The state is read again because a hook run for an earlier task may have cancelled this
        // one.
        if (task->GetState() != kTaskNotStarted || server.IsBusy() || std::ranges::count(asked, &server))
            continue;
        task->Run(Now());
        if (task->GetState() == kTaskNotStarted) asked.push_back(&server);
    }
}

bool CTaskManager::HasOpenTasks() const {
    return std::ranges::any_of(m_tasks, [](const auto& entry) { return !entry.second->HasEnded(); });
}

bool CTaskManager::HasOpenTasks(TaskKind kind) const {
    return std::ranges::any_of(m_tasks, [kind](const auto& entry) {
        return entry.second->GetKind() == kind && !entry.second->HasEnded();
    });
}

// The pointer is good only while the manager keeps the task; a reader of image files may be gone
// after the next poll.
CTask* CTaskManager::FindTask(std::uint32_t id) const {
    const auto found = m_tasks.find(id);
    return found == m_tasks.end() ? nullptr : found->second.get();
}

std::vector<CTask*> CTaskManager::GetOpenTasks(TaskKind kind) const {
    std::vector<CTask*> tasks;
    for (const auto& [id, task] : m_tasks) {
        if (!task->HasEnded() && task->GetKind() == kind) tasks.push_back(task.get());
    }
    return tasks;
}

std::vector<CTask*> CTaskManager::GetListedTasks() const {
    std::vector<CTask*> tasks;
    for (const auto& [id, task] : m_tasks) {
        if (IsListed(*task)) tasks.push_back(task.get());
    }
    return tasks;
}

// A task that has ended keeps its end time. Without `wait` the time set here is that of the
// request, and ProcessReplies replaces it when the end is seen in a later poll.
void CTaskManager::Cancel(CTask& task, bool wait) {
    if (task.HasEnded()) return;
    if (task.GetState() == kTaskNotStarted) task.Drop();
    task.Cancel(wait);
    task.m_ended = Now();
    SetChanged();
}

bool CTaskManager::CancelTask(std::uint32_t id, bool wait) {
    if (!m_tasks.contains(id)) return false;
    // The check above matters, as operator[] would add an empty pointer for an unknown id. The
    // copy keeps the task alive through its hooks.
    const TaskPointer task = m_tasks[id];
    Cancel(*task, wait);
    return true;
}

// An unknown id counts as ended, because readers are erased when they succeed.
bool CTaskManager::WaitForTask(std::uint32_t id, bool wait) {
    if (!m_tasks.contains(id)) return true;
    const TaskPointer task = m_tasks[id];
    if (!wait) return task->GetState() != kTaskActive;
    for (PollTasks(); !task->HasEnded(); PollTasks()) {
        // Nothing would start the task any more, so the loop would never end.
        if (task->GetState() == kTaskNotStarted && (!m_running || IsAppQuitting())) break;
        // The task itself, or the one that it waits for.
        for (const TaskPointer& active : GetTasks(kTaskActive)) {
            // A server runs one job at a time, so waiting for its active job brings the turn of
            // this task nearer. Jobs of other servers would only hold it up.
            if (&active->GetServer() == &task->GetServer()) ProcessReplies(*active, true);
        }
    }
    return true;
}

CTaskManager::DeleteResult CTaskManager::DeleteTask(std::uint32_t id) {
    CTask* task = FindTask(id);
    if (!task) return DeleteResult::kUnknown;
    // The worker was given the bare address of an active task, so it must not be destroyed yet.
    if (task->GetState() == kTaskActive) return DeleteResult::kActive;
    if (task->GetState() == kTaskNotStarted) task->Drop();
    m_tasks.erase(id);
    return DeleteResult::kDeleted;
}

// Works in two passes: cancel the active readers, then delete the readers that are no longer
// active. Without `wait` a cancelled one may still be active in the second pass; it then stays and
// is not counted.
std::int32_t CTaskManager::DeleteTasks(bool wait) {
    DebugLog(kDebugLogTasks, "CTaskManagerPC::DeleteTasks:ENTRY\n");
    DebugLog(kDebugLogTasks, "DeleteTasks: CANCELLING SECTION:\n");
    for (const TaskPointer& task : GetTasks(kTaskActive)) {
        if (task->GetKind() != TaskKind::kReadImageFiles) {
            LogDeletion("DeleteTasks(CANCELLING): SKIPPED(Other taskType)!!", *task);
            continue;
        }
        LogDeletion("DeleteTasks(CANCELLING...): Cancel on", *task);
        Cancel(*task, wait);
        LogDeletion("DeleteTasks(CANCELLED): AFTER Cancel", *task);
    }

    DebugLog(kDebugLogTasks, "DeleteTasks: DELETING SECTION:\n");
    std::int32_t deleted = 0;
    // Walks a copy, since DeleteTask erases from the map. The copy also keeps the task alive for
    // the log line after its deletion.
    for (const auto& [id, task] : std::map(m_tasks)) {
        if (task->GetKind() != TaskKind::kReadImageFiles) {
            LogDeletion("3.DeleteTasks(DELETING): SKIPPED (Other taskType)!!", *task);
        } else if (DeleteTask(id) == DeleteResult::kDeleted) {
            LogDeletion("1.DeleteTasks(DELETING): deleting", *task);
            ++deleted;
        } else {
            LogDeletion("2.DeleteTasks(DELETING): SKIPPED (Active)!!", *task);
        }
    }
    DebugLog(kDebugLogTasks, "DeleteTasks: DONE\n");
    return deleted;
}

void CTaskManager::CancelAllTasks() {
    // Comes first, so that a poll made from a hook starts no further job.
    m_running = false;
    const std::vector<TaskPointer> active = GetTasks(kTaskActive);
    // All are asked first: a job may be waiting for a lock that another one holds.
    for (const TaskPointer& task : active)
        task->Cancel(false);
    // Cancel returns at once for those that have ended in the meantime.
    for (const TaskPointer& task : active)
        Cancel(*task, true);
    for (const TaskPointer& task : GetTasks(kTaskNotStarted))
        Cancel(*task, true);
}

// Each caller has a flag of its own: after one change both flags are set, and taking this one
// leaves the other for TakeChangedFlag2.
bool CTaskManager::TakeChangedFlag1() {
    return std::exchange(m_changed[0], false);
}

bool CTaskManager::TakeChangedFlag2() {
    return std::exchange(m_changed[1], false);
}

// Creates the lock on first use. The guard covers only that step, not the use of the lock, and the
// reference stays good because a filled slot is never replaced. The highest value, 4, takes the
// last of the 5 slots.
CXMutex& CTaskManager::GetLock(TaskLock lock) {
    const std::lock_guard guard(m_locksGuard);
    std::unique_ptr<CXMutex>& mutex = m_locks[static_cast<std::size_t>(lock)];
    if (!mutex) mutex = CreateLock();
    return *mutex;
}
