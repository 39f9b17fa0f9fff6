/*
 * Gives the buffer handler a thread: StartWorker runs RunWorker there, and StopWorker asks it to
 * quit and waits for it.
 */
#include "Win/Cross/Source/imaging/buffer_handler_pc.h"

#include "Win/Cross/Source/diagnostics/exception_report.h"
#include "Win/Cross/Source/threads/thread_manager.h"
#include "Win/Cross/Source/threads/thread_message_queue_pc.h"
#include "Win/Cross/Source/windows/region_pc.h"

CBufferHandlerPC::CBufferHandlerPC(CImageConverter& converter, CBufferHandler* parent)
    : CBufferHandler(converter, parent, std::make_unique<CRegionPC>(),
                     std::make_unique<CThreadMessageQueuePC>(), std::make_unique<CThreadMessageQueuePC>()) {
    SetQueueTarget(nullptr, 0);
}

void CBufferHandlerPC::SetQueueTarget(CNotifyQ::Callback callback, std::intptr_t userValue) {
    // The cast needs queues of the type that the constructor passes to the base.
    for (CThreadMessageQueue* queue : GetQueues())
        static_cast<CThreadMessageQueuePC*>(queue)->CreateNotifyQueue(callback, userValue);
}

void CBufferHandlerPC::StartWorker() {
    // A worker that ended by itself still has its handle here, so a new one starts only after
    // StopWorker has cleared it.
    if (m_hThread) return;
    const auto run = [this] {
        try {
            RunWorker();
        } catch (...) {
            ReportCurrentException(__FILE__, __LINE__);
        }
        return 0u;
    };
    CreateManagedThread(m_hThread, "CBufferHandlerPC::CBufferHandlerPC", run, {}, {},
                        kThreadPriorityBelowNormal);
}

void CBufferHandlerPC::StopWorker() {
    if (IsWorkerRunning()) RequestQuit();
    // The thread uses this object, so the handle goes only after the wait.
    WaitForManagedThread(m_hThread);
    m_hThread = {};
}
