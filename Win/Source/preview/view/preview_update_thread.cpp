#include "Win/Source/preview/view/preview_update_thread.h"

#include <utility>

#include "Win/Cross/Source/threads/thread_manager.h"
#include "engine/foundation/application_services.h"
#include "engine/pipeline/image_data.h"

bool CPreviewUpdateThread::Start(CImageData& image, CSize size, bool showOverexposed, HWND receiver) {
    Cancel();
    m_image = &image;
    m_size = size;
    m_completed = false;
    m_failure = nullptr;
    if (m_shadowBuffer.GetSize() < GetByteCount())
        m_shadowBuffer.Allocate(static_cast<std::uint32_t>(GetByteCount()));
    if (!m_shadowBuffer.GetData()) return false;

    const auto procedure = [this, facts = image.GetPreviewFacts(), showOverexposed, receiver, run = ++m_run] {
        Render(facts, showOverexposed);
        PostMessage(receiver, m_completed ? kMessageFinished : kMessageCancelled, run, m_completed);
        return 0u;
    };
    return CreateManagedThread(m_thread, "CPreview::SetUpdateThreadAlive", procedure, {}, {},
                               kThreadPriorityBelowNormal);
}

// A box from here would wait for the main thread, which may be waiting for this one.
void CPreviewUpdateThread::Render(const PreviewFacts& facts, bool showOverexposed) {
    DebugLog(kDebugLogPreview, "ENTERING PREVIEW THREAD");
    try {
        m_completed =
            !IsThreadStopRequested() &&
            m_image->RenderPreparedPreview(facts, m_shadowBuffer.GetData(), 4 * m_size.cx, showOverexposed);
    } catch (...) {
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
    m_thread.RequestStop();
    // Again and again, since a rendering that is only just starting clears the request.
    while (m_thread.IsRunning()) {
        m_image->RequestStop();
        m_thread.Wait(2);
    }
    Join();
}

void CPreviewUpdateThread::Join() {
    WaitForManagedThread(m_thread);
    m_thread = {};
}
