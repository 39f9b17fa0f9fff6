// The mark that the user gives to the captures worth keeping.

#include <algorithm>
#include <optional>
#include <utility>

#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/preview/controls/form_items.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/frame/main_frame.h"
#include "common/clock.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/foundation/threads/mutex.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "platform/window/user_beside_work.h"

namespace {

bool IsFileApproved(const CFileSpec& spec) {
    CRawImageFile file(spec);
    return file.IsKnownRawFile() && file.IsApproved();
}

// Hands its argument back, so that callers can show the state and return it in one step.
bool ShowApproval(bool approved) {
    if (CMainFrame* frame = IsAppQuitting() ? nullptr : GetApp()->GetMainFrame())
        frame->GetStatusBar().SetApprovalState(approved);
    return approved;
}

// Nothing is stored while a background job works on a raw file.
void StoreApproval(CCaptureFlow& flow, const CFileSpec& spec, bool approved) {
    flow.WaitIfCapturing(spec);
    CXMutex& lock = flow.GetRawFileLock();
    if (!lock.Lock(false)) return;
    const CMutexProtector held(lock);
    // The first hold only tested whether the lock was free. Once the protector has its own, the
    // first is given back, and the protector's release covers every way out, exceptions included.
    lock.Unlock();
    CRawImageFile file(spec);
    if (file.IsKnownRawFile()) file.SetApproved(approved);
}

}  // namespace

// Reads the mark from the file again instead of trusting a remembered state. Without a shown real
// capture the mark is switched off.
void CPreviewWindow::UpdateApprovalState() {
    const bool showsFile = m_pCaptureFlow && m_pCaptureFlow->IsCurrentImageReal() && m_pPreview->HasImage() &&
                           IsTiffSourceActive();
    ShowApproval(showsFile && IsFileApproved(m_pCaptureFlow->GetCurrentImageSpec()));
}

static bool ApproveFile(CPreviewWindow& form, const CFileSpec& file, bool approved) {
    // The reason is prepared before the attempt, because StoreApproval can also give up without an
    // exception. A full disk replaces it below.
    ModifyResult result =
        gStreamFactory->IsMarkedReadOnly(file) ? ModifyResult::kProtected : ModifyResult::kFailed;
    try {
        StoreApproval(*form.GetCaptureFlow(), file, approved);
        CThumbnailHandlerPC& thumbnails = *form.GetThumbnailHandler();
        if (thumbnails.FindImage(file)) thumbnails.RefreshFile(file, false, true);
    } catch (const std::exception& failure) {
        DebugLog(kDebugLogAlways, "An approval was not stored: %s", failure.what());
        if (gStreamFactory->IsDiskFullError(failure)) result = ModifyResult::kDiskFull;
    }
    // Success is judged by what the file says now. If the lock was taken and the mark stayed off,
    // a request for true is reported as failed and returns false, which the status bar then shows.
    const bool stored = IsFileApproved(file);
    if (stored != approved) CThumbnailHandler::ReportFailedModification(result);
    return stored;
}

bool CPreviewWindow::SetApproved(bool approved) {
    if (!m_pCaptureFlow || !m_pCaptureFlow->IsCurrentImageReal()) return ShowApproval(false);
    const CFileSpec file = m_pCaptureFlow->GetCurrentImageSpec();
    // The file now holds another picture than the one on the screen, so the mark would land on a
    // capture that the user hasn't judged.
    if (m_pCaptureFlow->IsShownPictureReplaced()) {
        ShowErrorMessage(DescribeReplacedPicture(file));
        return ShowApproval(false);
    }
    return ShowApproval(ApproveFile(*this, file, approved));
}

bool CPreviewWindow::IsMeantForReplaced(const MSG& press) const {
    // Nobody sees a picture and clicks for it in less.
    constexpr std::int32_t reactionTime = 300;
    const bool isPress = press.message == WM_LBUTTONDOWN || press.message == WM_LBUTTONDBLCLK;
    if (!isPress || !m_isReplacedUnasked || m_replacedPicture.GetName().empty()) return false;
    using namespace FormItem;
    constexpr int changes[] = {kRotateLeft, kRotateRight,     kMirror,
                               kSaveButton, kAutoCorrections, kReloadCorrections};
    // Control numbers count only for direct children of this window, since other windows may use
    // the same ones.
    const CWnd* const clicked = CWnd::FromHandlePermanent(press.hwnd);
    const bool isChange =
        clicked && clicked->GetParent() == this && std::ranges::count(changes, clicked->GetDlgCtrlID()) > 0;
    // The 32-bit subtraction survives the wrap of the tick counter. With a replacement at 10000, a
    // press at 10250 gives 250 and counts, as does one at 9900 with -100; one at 10300 doesn't.
    return (isChange || clicked == m_pPreview) &&
           static_cast<std::int32_t>(press.time - static_cast<std::uint32_t>(m_replacedAt)) < reactionTime;
}

void CPreviewWindow::ToggleApproved() {
    // Nobody has seen a picture and judged it in less.
    constexpr std::uint64_t reactionTime = 400;
    // With a replacement at 10000, input at 10399 still goes to the former picture, and input at
    // 10400 to the shown one.
    if (GetTimeOfInput() < m_replacedAt + reactionTime && !m_replacedPicture.GetName().empty()) {
        m_lateApprovals.push_back(m_replacedPicture);
        return ApproveLate();
    }
    const bool hasFile = m_pCaptureFlow && m_pCaptureFlow->IsCurrentImageReal();
    // Without a real file this asks for false, and SetApproved then just clears the display.
    SetApproved(hasFile && !IsFileApproved(m_pCaptureFlow->GetCurrentImageSpec()));
}

bool CPreviewWindow::OnRefusedKey(const CWnd&, UINT key) {
    const bool isShortcut = key == 'A' && IsControlKeyDown() && IsShiftKeyDown() && !IsAltKeyDown();
    if (!isShortcut || m_pictureBeforeShot.GetName().empty() || IsModalDialogOpen()) return false;
    // The file is only queued here; ApproveLate toggles its mark later. True tells the caller that
    // the key has been used.
    m_lateApprovals.push_back(m_pictureBeforeShot);
    return true;
}

void CPreviewWindow::ApproveLate() {
    if (m_lateApprovals.empty()) return;
    // The list is emptied before the loop, so a file queued while a message is open can't disturb
    // the iteration and waits for the next call. A file queued twice is toggled twice.
    for (const CFileSpec& file : std::exchange(m_lateApprovals, {}))
        ApproveFile(*this, file, !IsFileApproved(file));
    // ApproveFile leaves the status bar alone, and the shown picture may be among the files just
    // changed.
    UpdateApprovalState();
}
