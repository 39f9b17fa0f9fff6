/*
 * Passes jobs, cancel and quit requests from the main thread to a worker, and progress, texts and
 * results back. The main thread calls Attach, StartJob, the requests and ReadReply; the worker
 * stays in ServerLoop, which runs one job at a time and ends each with a done reply. While a job
 * runs, only its calls of IsCancelled look at the request queue.
 */
#include "engine/rawfiles/tasks/task_server.h"

#include <exception>
#include <utility>

#include "engine/rawfiles/tasks/task_manager.h"

void CTaskServer::Attach(CTaskManager& manager) {
    m_pManager = &manager;
    m_pRequestQueue = manager.CreateQueue();
    m_pReplyQueue = manager.CreateQueue();
}

// The task travels as a bare address and must live until the done reply has been read. The busy
// mark is set at once, so that the manager offers no second job.
void CTaskServer::StartJob(CTask& client) {
    m_busy = true;
    m_pRequestQueue->PutMessage(
        CThreadMessage(kThreadCommandRunTask, reinterpret_cast<std::intptr_t>(&client)));
}

void CTaskServer::RequestCancel() {
    m_pRequestQueue->PutMessage(CThreadMessage(kThreadCommandCancel));
}

void CTaskServer::RequestQuit() {
    m_pRequestQueue->PutMessage(CThreadMessage(kThreadCommandQuit));
}

// The request must come first, or the wait would not end.
void CTaskServer::Stop() {
    RequestQuit();
    m_pManager->WaitForServer(*this);
}

CThreadMessage CTaskServer::ReadReply(bool wait) {
    CThreadMessage reply;
    m_pReplyQueue->GetMessage(reply, wait);
    return reply;
}

void CTaskServer::ServerLoop() {
    for (;;) {
        CThreadMessage request;
        m_pRequestQueue->GetMessage(request, true);
        if (request.GetCommand() == kThreadCommandQuit) break;
        // A cancel request that arrives after its job has ended matches neither test and is
        // dropped here.
        if (request.GetCommand() == kThreadCommandRunTask) {
            RunJob(*reinterpret_cast<CTask*>(request.GetValue()));
        }
    }
    // Wakes a main thread that still waits in ReadReply.
    m_pReplyQueue->PutMessage(CThreadMessage(kThreadCommandQuit));
}

// The done reply comes last: the main thread may delete the task as soon as it has it.
void CTaskServer::RunJob(CTask& client) {
    // Forgets the last job's progress, so that an equal value is sent again for this one.
    m_sentProgress = -1;
    TaskResult result = TaskResult::kFailed;
    const char* text = nullptr;
    try {
        result = RunTask(client);
    } catch (const std::exception& failure) {
        // The text of what() goes away with the exception, while the reply is read later, so a
        // copy is kept.
        text = KeepText(failure.what());
    } catch (...) {
        text = "Failure: caught an unknown exception.";
    }
    SignalTaskDone(result, text);
}

void CTaskServer::SignalTaskDone(TaskResult result, const char* text) {
    m_pReplyQueue->PutMessage(
        CThreadMessage(kThreadCommandRunTask, static_cast<std::intptr_t>(result), text));
    // The task may already be deleted by now, so the hook is not given it.
    m_pManager->OnTaskDone();
}

void CTaskServer::SendProgress(float fraction) {
    CThreadMessage reply(kThreadCommandProgress);
    reply.SetProgress(fraction);
    // Compares the value as the message stores it, so fractions that end up as the same value are
    // sent only once in a row.
    if (std::exchange(m_sentProgress, reply.GetValue()) != reply.GetValue()) m_pReplyQueue->PutMessage(reply);
}

void CTaskServer::SendStatus(const char* text) {
    m_pReplyQueue->PutMessage(CThreadMessage(kThreadCommandMessageInfo, 0, KeepText(text)));
}

// Elements of a set don't move when others are added, so the pointer stays good as long as the
// server lives. Equal texts share one copy.
const char* CTaskServer::KeepText(const char* text) {
    return text ? m_texts.emplace(text).first->c_str() : nullptr;
}

bool CTaskServer::IsCancelled() {
    CThreadMessage request;
    const bool taken = m_pRequestQueue->GetMessage(request, false);
    // Taking the message removes it from the queue. It is put back so that later calls, and then
    // ServerLoop, find it again.
    if (request.GetCommand() == kThreadCommandQuit) {
        // The loop has yet to see it.
        if (taken) m_pRequestQueue->PutMessage(request);
        return true;
    }
    if (request.GetCommand() != kThreadCommandCancel) return false;
    // The request itself goes back as the reply, now with a text.
    request.SetText(kTaskCancelledText);
    m_pReplyQueue->PutMessage(request);
    return true;
}
