// What the application does between messages, and with each message before its window gets it.
#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/framework/system/tone_generator.h"
#include "Win/Source/preview/companion_windows.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/busy.h"
#include "Win/Source/shell/frame/main_frame.h"
#include "Win/Source/shell/service/service_mode.h"
#include "Win/Source/shell/splash/about_dlg.h"
#include "Win/Source/shell/tool_windows/tool_windows.h"
#include "Win/Source/tools/live_video/live_video_window.h"
#include "common/clock.h"
#include "common/scoped_value.h"
#include "engine/foundation/application/application_services.h"
#include "platform/window/user_beside_work.h"

namespace {

constexpr std::uint32_t kIdleMilliseconds = 250;
// While a capture is handed over into its file.
constexpr std::uint32_t kWorkingMilliseconds = 50;
// Live video moves one block in each pass: so many passes in a row, then a short rest.
constexpr long kLiveVideoPasses = 16;
constexpr std::uint32_t kLiveVideoMilliseconds = 2;
// A timer may tick a little early, and must not miss its turn for that.
constexpr std::uint32_t kTimerSlack = 15;

}  // namespace

bool CApp::OnIdle(long count) {
    const ScopedValue depth(m_nIdleDepth, m_nIdleDepth + 1);
    const bool more = CWinApp::OnIdle(count);
    CPreviewWindow* form = GetPreviewWindow();
    if (IsAppQuitting() || !form || !form->GetCaptureFlow()) return more;
    m_pToolWindows->TrackFocus();
    form->FinishPendingTool();
    // The work may ask something, and the loop of the question comes here again.
    if (m_nIdleDepth == 1) {
        // What needs no answer waits: the photographer may be far from the computer, and the back has room
        // for a few shots only.
        const CNoticesForLater notices(ShowNoticesSoon);
        DoPeriodicWork(*form);
        form->FollowDevice();
    }
    if (IsAppQuitting() || !CLiveVideoWindow::StepActiveWindow()) return more;
    m_pMainFrame->RequestIdleIn(kLiveVideoMilliseconds);
    return more || count < kLiveVideoPasses;
}

void CApp::DoPeriodicWork(CPreviewWindow& form) {
    const CCaptureFlow& flow = *form.GetCaptureFlow();
    const std::uint32_t interval = flow.IsIdle() ? kIdleMilliseconds : kWorkingMilliseconds;
    const std::uint32_t now = GetTickCount();
    if (now - m_dwLastIdleTick + kTimerSlack <= interval || CBusyLock::IsBusy()) return;
    m_dwLastIdleTick = now;

    form.GetPreview()->CheckOffscreen();
    form.CheckFullReady();
    if (!IsAppQuitting() && !IsModalDialogOpen() && !WouldInterruptUser()) form.FollowOpenedTiff();
    if (!IsAppQuitting()) m_pMainFrame->FollowDesktopProfile();
    if (IsAppQuitting()) return;
    form.HandleDeviceStatus(form.PollDeviceStatus());
    if (!IsAppQuitting()) Companions::FollowImage();
    if (!IsAppQuitting()) form.NoteSourceOfShownCapture();
    if (!IsAppQuitting() && !IsModalDialogOpen()) LookAfterThumbnailWindows();
    if (!IsAppQuitting()) KeepChoices(form);
    if (!IsAppQuitting() && !flow.IsIdle()) m_pMainFrame->RequestIdleIn(kWorkingMilliseconds);
}

bool CApp::PreTranslateMessage(MSG* message) {
    if (CAboutDlg::DismissOnInput(*message)) return true;
    if (const CPreviewWindow* const form = GetPreviewWindow(); form && form->IsMeantForReplaced(*message))
        return true;
    if (message->message == WM_KEYDOWN) ServiceKeySequence(static_cast<UINT>(message->wParam));
    if (m_pToneGenerator &&
        m_pToneGenerator->HandleMessage(message->message, message->lParam, message->wParam))
        return true;
    return CWinApp::PreTranslateMessage(message);
}
