/*
 * Takes a job from its start to its end on the main thread. Run hands it to the server, and
 * ProcessMessages or a waiting Cancel turns the worker's replies into state, progress and status
 * text. A job that became active ends through Finish, which frees the server before the end is
 * announced; refused and dropped jobs never get that far.
 */
#include "engine/rawfiles/tasks/task.h"

#include <utility>

#include "engine/foundation/application/application_services.h"
#include "engine/foundation/threads/thread_message.h"
#include "engine/rawfiles/tasks/task_server.h"

CTask::CTask(std::uint32_t id, std::string name, std::unique_ptr<CTaskContext> context, CTaskServer& server,
             std::int32_t userFlag, const CDateTime& created)
    : m_id(id),
      m_name(std::move(name)),
      m_pContext(std::move(context)),
      m_server(server),
      m_userFlag(userFlag),
      m_created(created) {}

void CTask::SetThumbnail(std::int32_t width, std::int32_t height, std::span<const std::uint8_t> pixels) {
    // Copies width * height * 3 bytes, so `pixels` must have at least that many: 160 x 120 needs
    // 57600.
    m_thumbnail = {width, height, {pixels.begin(), pixels.begin() + std::size_t(width) * height * 3}};
}

void CTask::OpenResult() {
    m_server.OpenResult(*this);
}

void CTask::Run(const CDateTime& now) {
    // A refusal ends the task without Finish, since no job has begun on the server.
    m_resultCode = m_server.CheckTask(*this);
    if (m_resultCode != TaskResult::kOK) {
        m_state = kTaskFailed;
        return;
    }
    // A cancel request that came too late for the job before must not hit this one.
    if (m_server.IsCancelled()) {
        DebugLog(kDebugLogTasks,
                 "2.CTask::Run: skipped was cancelled pTask:0x%lx  taskID:%u fState:%i name:%s\n",
                 GetLogAddress(*this), m_id, m_state, m_name.c_str());
        // The state is still kTaskNotStarted, so the task can be run again later.
        return;
    }
    DebugLog(kDebugLogTasks, "1.CTask::Run: MADED ACTIVE pTask:0x%lx  taskID:%u name:%s\n",
             GetLogAddress(*this), m_id, m_name.c_str());
    m_started = now;
    m_state = kTaskActive;
    m_server.StartJob(*this);
}

bool CTask::ProcessMessages(bool wait) {
    bool changed = false;
    while (m_state == kTaskActive) {
        // Blocks for the first reply only. If three are waiting, the first satisfies `wait`, the
        // other two are fetched without blocking, and kThreadCommandNone then ends the loop.
        const CThreadMessage reply = m_server.ReadReply(wait && !changed);
        switch (reply.GetCommand()) {
            case kThreadCommandNone:
                return changed;
            case kThreadCommandQuit:
                // The worker has to stop before the task ends, as in Cancel.
                m_server.Stop();
                EndCancelled(TaskResult::kCancelled);
                break;
            case kThreadCommandRunTask:
                OnDone(reply);
                break;
            case kThreadCommandProgress:
                OnProgress(reply);
                break;
            case kThreadCommandMessageInfo:
                // The job goes on after this. A later reply of success leaves this code and text
                // in place.
                m_resultCode = static_cast<TaskResult>(reply.GetValue());
                if (reply.GetText()) m_statusText = reply.GetText();
                break;
            default:
                break;
        }
        changed = true;
    }
    return changed;
}

void CTask::OnDone(const CThreadMessage& reply) {
    const auto result = static_cast<TaskResult>(reply.GetValue());
    if (result != TaskResult::kOK) {
        m_resultCode = result;
        if (reply.GetText()) m_statusText = reply.GetText();
    }
    Finish(result == TaskResult::kOK ? kTaskSucceeded : kTaskFailed);
}

void CTask::OnProgress(const CThreadMessage& reply) {
    // The worker counts in ten-thousandths: 2500 becomes 0.25. The server hears of it only when
    // the value has changed.
    const auto progress = static_cast<float>(reply.GetValue() * 0.0001);
    if (std::exchange(m_progress, progress) != progress) m_server.OnProgress(*this);
}

// Without `wait` this just makes the request, and the end arrives later through ProcessMessages.
// With it, progress and info replies are discarded until the job has ended.
void CTask::Cancel(bool wait) {
    if (m_state != kTaskActive) return;
    m_server.RequestCancel();
    while (wait && m_state == kTaskActive) {
        const CThreadMessage reply = m_server.ReadReply(true);
        if (reply.GetCommand() == kThreadCommandRunTask) {
            // Even a job that was completed in the meantime ends as cancelled here, with the
            // result code that the worker sent.
            EndCancelled(static_cast<TaskResult>(reply.GetValue()));
        } else if (reply.GetCommand() == kThreadCommandQuit) {
            // No more replies can be read, and the worker may still be using the context.
            m_server.Stop();
            EndCancelled(TaskResult::kCancelled);
        }
    }
}

void CTask::Drop() {
    m_server.ReleaseTask(*this);
    m_state = kTaskFailed;
}

void CTask::EndCancelled(TaskResult result) {
    m_resultCode = result;
    m_statusText = kTaskCancelledText;
    Finish(kTaskFailed);
}

void CTask::Finish(TaskState state) {
    // Set first, so that HasEnded is already true when the server is told.
    m_state = state;
    m_server.EndJob();
    // The windows that the hook would tell are going away.
    if (!IsAppQuitting()) m_server.FinishTask(*this);
}
