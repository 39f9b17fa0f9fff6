#include "Win/Cross/Source/threads/thread_message_queue_pc.h"

#include "Win/Cross/Source/diagnostics/debug_log.h"
#include "engine/foundation/application/application_services.h"
#include "platform/base/thread.h"

std::string CNotifyQ::Print(const CThreadMessage& message) const {
    return TraceXRect(message.GetRect(), "CNotifyQ::print");
}

void CThreadMessageQueuePC::CreateNotifyQueue(CNotifyQ::Callback callback, std::intptr_t userValue) {
    if (!m_queue) m_queue = std::make_unique<CNotifyQ>(callback, userValue);
}

void CThreadMessageQueuePC::SetStop(bool stop) {
    if (m_queue) m_queue->SetStop(stop);
}

bool CThreadMessageQueuePC::GetMessage(CThreadMessage& message, bool wait) {
    if (!m_queue) return false;
    if (m_queue->Pop(message)) {
        if (IsAppQuitting()) message.SetCommand(kThreadCommandQuit);
        Trace("GetMessage", message, 0);
        return true;
    }
    const bool quit = IsAppQuitting() || (wait && m_queue->Wait() == WaitResult::Stopped);
    if (quit) message.SetCommand(kThreadCommandQuit);
    return false;
}

void CThreadMessageQueuePC::PutMessage(const CThreadMessage& message) {
    if (!m_queue) return;
    // A reader may end the queue as soon as it has the message: this comes first.
    Trace("PutMessage", message, 1);
    m_queue->Push(message);
}

// Other commands come too often to be logged.
void CThreadMessageQueuePC::Trace(const char* info, const CThreadMessage& message,
                                  std::int32_t adding) const {
    const ThreadCommand command = message.GetCommand();
    if (command != kThreadCommandCancel && command != kThreadCommandRunTask) return;
    const auto value = static_cast<unsigned long>(message.GetValue());
    DebugLog(kDebugLogMessageQueues, "Id(%s):%u Inf:%s Q:0x%lx QSz:%i res:%s Cmd:%s Err:%i Task:0x%lx\n",
             CThread::GetCurrent() ? "S" : "M", GetCurrentThreadId(), info,
             reinterpret_cast<unsigned long>(this), m_queue->Count() + adding, "TRUE",
             GetThreadCommandName(command), static_cast<int>(message.GetValue()), value);
}

std::unique_ptr<CThreadMessageQueue> MakeThreadMessageQueue() {
    auto queue = std::make_unique<CThreadMessageQueuePC>();
    queue->CreateNotifyQueue();
    return queue;
}
