#pragma once

// Renders the whole preview on a thread, into a buffer of its own and with the image and its settings as they
// are when a run starts. The view owns it; there is at most one run at a time. Main thread only.

#include <exception>
#include <optional>
#include <span>

#include "Win/Source/framework/system/platform_ptr.h"
#include "Win/Source/preview/view/preview_image_dib.h"
#include "engine/pipeline/view/preview_snapshot.h"
#include "platform/base/thread.h"
#include "platform/window/messages/message.h"

class CPreviewUpdateThread {
public:
    // Posted at the end of a run; wParam is the run's number, lParam whether it completed.
    static constexpr UINT kMessageFinished = WM_APP;
    static constexpr UINT kMessageCancelled = WM_APP + 1;

    ~CPreviewUpdateThread() { Cancel(); }

    // The image's corrections must be prepared, and `size` is that of its preview after rotation. False
    // without memory or a thread.
    bool Start(const CImageData& image, CSize size, bool showOverexposed, HWND receiver);
    // From Start until Finish or Cancel.
    bool IsAlive() const { return static_cast<bool>(m_thread); }
    // False for the message of a run that was finished or cancelled before it arrived.
    bool IsCurrentRun(WPARAM run) const { return IsAlive() && run == m_run; }
    // Waits for the end. Returns whether the picture is complete, or throws what the rendering threw.
    bool Finish();
    void Cancel();

    CSize GetSize() const { return m_size; }
    Orientation GetOrientation() const { return m_orientation; }
    std::span<const std::uint8_t> GetPixels() const { return {m_shadowBuffer.GetData(), GetByteCount()}; }

private:
    std::size_t GetByteCount() const { return std::size_t{4} * m_size.cx * m_size.cy; }
    void Render(bool showOverexposed);
    void Join();

    CThread m_thread;
    WPARAM m_run = 0;
    // During a run.
    std::optional<CPreviewSnapshot> m_image;
    // It only grows.
    CPlatformPtr m_shadowBuffer;
    CSize m_size;
    Orientation m_orientation;
    // The thread's; read after its end.
    bool m_completed = false;
    std::exception_ptr m_failure;
};
