/*
 * Renders a preview on a background thread and posts a message to a window when it ends. Start
 * cancels the former run, then sets the size, buffer and snapshot before the thread exists. Finish
 * and Cancel join the thread before its results are read or its snapshot is released.
 */
#include "Win/Source/preview/view/preview_update_thread.h"

#include <utility>

#include "Win/Cross/Source/threads/thread_manager.h"
#include "engine/foundation/application/application_services.h"

bool CPreviewUpdateThread::Start(const CImageData& image, CSize size, bool showOverexposed, HWND receiver) {
    Cancel();
    m_size = size;
    m_orientation = Orientation::Current();
    m_completed = false;
    m_failure = nullptr;
    if (m_shadowBuffer.GetSize() < GetByteCount())
        m_shadowBuffer.Allocate(static_cast<std::uint32_t>(GetByteCount()));
    if (!m_shadowBuffer.GetData()) return false;

    m_image.emplace(image);
    // The number is captured by value, so a late message from an earlier run still carries the old
    // one and IsCurrentRun rejects it.
    const auto procedure = [this, showOverexposed, receiver, run = ++m_run] {
        Render(showOverexposed);
        PostMessage(receiver, m_completed ? kMessageFinished : kMessageCancelled, run, m_completed);
        return 0u;
    };
    return CreateManagedThread(m_thread, "CPreview::SetUpdateThreadAlive", procedure, {}, {},
                               kThreadPriorityBelowNormal);
}

// A box from here would wait for the main thread, which may be waiting for this one.
void CPreviewUpdateThread::Render(bool showOverexposed) {
    DebugLog(kDebugLogPreview, "ENTERING PREVIEW THREAD");
    try {
        m_completed = m_image->Draw(m_shadowBuffer.GetData(), 4 * m_size.cx, showOverexposed,
                                    [](std::int32_t) { return IsThreadStopRequested(); });
    } catch (...) {
        // The exception waits here for Finish to rethrow it. m_completed stays false, so the run
        // is posted as cancelled.
        m_failure = std::current_exception();
    }
    DebugLog(kDebugLogPreview, m_completed ? "LEAVING PREVIEW THREAD" : "PREVIEW THREAD CANCELED!!!!");
}

bool CPreviewUpdateThread::Finish() {
    Join();
    if (m_failure) std::rethrow_exception(std::exchange(m_failure, nullptr));
    return m_completed;
}

void CPreviewUpdateThread::Cancel() {
    if (!m_thread) return;
    DebugLog(kDebugLogPreview, "KILL PREVIOUS PREVIEW THREAD");
    // The request comes before the wait, or Join would last until the whole picture is rendered.
    m_thread.RequestStop();
    Join();
}

void CPreviewUpdateThread::Join() {
    WaitForManagedThread(m_thread);
    m_thread = {};
    m_image.reset();
}
