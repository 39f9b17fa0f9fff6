/*
 * A worker of lowest priority compares the system's profile for the current device with the last
 * one it knew, and posts a message to the preview window when the name differs.
 */
#include "Win/Source/shell/icm_poll_thread.h"

#include "Win/Cross/Source/colour/icm_color_manager.h"
#include "Win/Cross/Source/threads/thread_manager.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/app.h"
#include "common/clock.h"
#include "engine/foundation/application/application_services.h"
#include "platform/base/thread.h"

static constexpr std::uint32_t kPollMilliseconds = 10000;

std::uint32_t PollDeviceProfile(CICMColorManager& colorManager, const std::function<bool()>& isIdle,
                                const std::function<void()>& profileChanged) {
    CString current = colorManager.RefreshAssociatedProfile();
    // Waiting stands in the loop's condition, so that a `continue` below also waits the full
    // interval.
    while (!IsAppQuitting() && SleepUnlessStopped(kPollMilliseconds) && PassThreadGate()) {
        if (!isIdle()) continue;
        DebugLog(kDebugLogColorManager, "ICMPollThread: Calling GetAssociateColorProfileFromCurrentDevice");
        const CString profile = colorManager.RefreshAssociatedProfile();
        // Names that differ in case alone count as equal. Since `current` moves on after a report,
        // one change is told once.
        if (IsAppQuitting() || profile.CompareNoCase(current) == 0) continue;
        profileChanged();
        current = profile;
    }
    return 0;
}

void CApp::CreateICMPollThread() {
    // A handle that is set means that a worker exists. The thread's last callback clears it, so
    // that a later call can start another.
    if (m_hICMPollThread || !m_pColorManager || !GetPreviewWindow()) return;
    // Posting to a window that is gone does no harm; its object must not be asked then.
    const HWND previewWindow = GetPreviewWindow()->m_hWnd;
    CreateManagedThread(
        m_hICMPollThread, "CPreview::CreateICMPollThread",
        [this, previewWindow] {
            return PollDeviceProfile(
                *m_pColorManager, [this] { return IsIdleForBackgroundWork(); },
                [previewWindow] { ::PostMessage(previewWindow, kMessageDeviceProfileChanged); });
        },
        [this] { m_hICMPollThread = {}; }, {}, kThreadPriorityLowest);
}
