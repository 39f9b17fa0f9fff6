/*
 * Runs the base class's ReadStep again and again, on a thread of the lowest priority or, by a
 * debug value, inside Start. Poll and Wait both collect the ended thread and clear m_running.
 */
#include "Win/Cross/Source/imaging/full_image_reader_pc.h"

#include "Win/Cross/Source/diagnostics/exception_report.h"
#include "Win/Cross/Source/threads/task_queues_pc.h"
#include "Win/Cross/Source/threads/thread_manager.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/application/debug_values.h"

CFullImageReaderPC::~CFullImageReaderPC() {
    Stop();
}

void CFullImageReaderPC::Start() {
    m_taskQueues = std::make_unique<CTaskQueuesPC>();
    m_taskQueues->SetTotal(100);
    if (GetDebugValue(DebugValue::kSingleThread) == 1) {
        // The reading is over when Start returns, and m_running isn't set for it.
        ReadImage();
        return;
    }
    m_running = CreateManagedThread(
        m_thread, "CFullImageReaderPC::Start", [this] { return ReadImage(); }, {}, {}, kThreadPriorityLowest);
    if (!m_running) m_failed = true;
}

std::uint32_t CFullImageReaderPC::ReadImage() {
    try {
        // The work is done in the condition: ReadStep answers true when no further step is needed.
        while (!IsAppQuitting() && !IsThreadStopRequested() && !ReadStep()) {
        }
    } catch (...) {
        m_failed = true;
        ReportCurrentException(__FILE__, __LINE__);
    }
    return 0;
}

void CFullImageReaderPC::Wait() {
    if (!m_running) return;
    // Until it has ended, the thread writes into the caller's memory.
    WaitForManagedThread(m_thread);
    m_thread = {};
    m_running = false;
}

bool CFullImageReaderPC::Poll() {
    // The thread has ended, so this Wait doesn't hold up the caller.
    if (m_running && !m_thread.IsRunning()) Wait();
    return m_running;
}
