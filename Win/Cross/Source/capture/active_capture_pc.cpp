/*
 * Runs one capture's processing on a worker thread, or inside Start itself when the debug value
 * asks for a single thread. Start ends an earlier run and makes new queues; the worker signals an
 * event when it leaves, and Stop cancels, waits for that event and then for the thread.
 */
#include "Win/Cross/Source/capture/active_capture_pc.h"

#include "Win/Cross/Source/threads/task_queues_pc.h"
#include "Win/Cross/Source/threads/thread_manager.h"
#include "common/scope_exit.h"
#include "engine/camera/camera.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/application/debug_values.h"
#include "platform/window/desktop.h"

bool CActiveCapturePC::Start() {
    Stop();
    m_done.ResetEvent();
    // The queues must exist before the worker starts, because CreateFull uses them at once.
    m_pQueues = std::make_unique<CTaskQueuesPC>();
    if (GetDebugValue(DebugValue::kSingleThread) == 1) {
        CreateFull();
    } else if (!CreateManagedThread(
                   m_thread, "CActiveCapturePC::CreateFull", [this] { return CreateFull(); }, {}, {},
                   kThreadPriorityLowest)) {
        return false;
    }
    m_nState = State::kStarted;
    return true;
}

// After a failure the camera's state is not "done", which is what the controller looks at.
std::uint32_t CActiveCapturePC::CreateFull() try {
    // Signals on each way out, exceptions included, since Stop would otherwise wait forever.
    const ScopeExit signal([this] { SignalDone(); });
    if (IsAppQuitting()) return 0;
    return static_cast<std::uint32_t>(
        m_camera.CreateFull(m_pQueues.get(), static_cast<std::int32_t>(m_nKind)));
} catch (const std::exception& failure) {
    DebugLog(kDebugLogAlways, "A capture was not processed: %s", failure.what());
    return 0;
}

void CActiveCapturePC::Stop() {
    if (!IsThreadAlive()) return;
    m_pQueues->RequestCancel();
    const CWaitCursor waitCursor;
    m_done.Lock();
    WaitForManagedThread(m_thread);
    m_thread = {};
}

// Also cleans up: a thread that has ended is joined and its handle cleared.
bool CActiveCapturePC::IsThreadAlive() {
    if (m_thread && !m_thread.IsRunning()) {
        WaitForManagedThread(m_thread);
        m_thread = {};
    }
    return static_cast<bool>(m_thread);
}

bool CActiveCapturePC::IsFinished() {
    return m_nState == State::kStarted && !IsThreadAlive();
}
