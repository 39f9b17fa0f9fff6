#include "Win/Cross/Source/threads/task_manager_pc.h"

#include "Win/Cross/Source/threads/mutex_pc.h"
#include "Win/Cross/Source/threads/thread_manager.h"
#include "Win/Cross/Source/threads/thread_message_queue_pc.h"
#include "engine/foundation/time/local_date_time.h"
#include "engine/rawfiles/tasks/task_server.h"

std::unique_ptr<CXMutex> CTaskManagerPC::CreateLock() {
    return std::make_unique<CMutexPC>();
}

std::unique_ptr<CThreadMessageQueue> CTaskManagerPC::CreateQueue() {
    return MakeThreadMessageQueue();
}

CDateTime CTaskManagerPC::Now() {
    return GetLocalDateTime();
}

bool CTaskManagerPC::StartServer(CTaskServer& server) {
    return CreateManagedThread(m_workers[&server], "CTaskManagerPC::LaunchTask", [&server] {
        server.ServerLoop();
        return 0u;
    });
}

void CTaskManagerPC::WaitForServer(CTaskServer& server) {
    WaitForManagedThread(m_workers[&server]);
}

void CTaskManagerPC::OnTaskDone() {
    if (m_onTaskDone) m_onTaskDone();
}
