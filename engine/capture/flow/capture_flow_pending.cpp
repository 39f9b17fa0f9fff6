// The second half of a capture: its full-size processing on a worker, and the hand-over into its file, which
// goes in short steps so that the program stays responsive.

#include <algorithm>
#include <utility>

#include "common/clock.h"
#include "common/scoped_value.h"
#include "engine/camera/camera.h"
#include "engine/camera/device/planes_lease.h"
#include "engine/capture/browser/thumbnail_handler.h"
#include "engine/capture/flow/capture_flow.h"
#include "engine/capture/flow/large_copy.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/texts/message_factory.h"
#include "engine/foundation/threads/progress.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "engine/rawfiles/tasks/task_manager.h"

namespace {

constexpr std::int32_t kProcessingText = 1;
constexpr std::int32_t kNoDiskSpaceText = 2;
// Compared with the count after it has been raised: calls 1 to 50 return early, and the 51st
// updates the status and starts again from 0.
constexpr std::int32_t kPollsBetweenStatusUpdates = 50;
constexpr std::uint32_t kWaitMilliseconds = 10;
constexpr std::int64_t kUrgentMemoryMB = 16;

}  // namespace

// --- The hand-over ---

PendingStatus CCaptureFlow::ProcessPending() {
    if (m_deferredStatus != PendingStatus::kNothing)
        return std::exchange(m_deferredStatus, PendingStatus::kNothing);
    return RunPendingStep();
}

// For loops inside this class that can't pass a status on to the caller of ProcessPending. A
// result that matters is kept for its next call; kNothing and kCopying are dropped, as they would
// only hide an earlier result.
void CCaptureFlow::RunPendingStepQuietly() {
    const PendingStatus status = RunPendingStep();
    if (status != PendingStatus::kNothing && status != PendingStatus::kCopying) m_deferredStatus = status;
}

// One short step. A hand-over under way goes first, so there is just one at a time and a finished
// capture waits for its turn. The handler encloses the whole function, so a failure while the
// hand-over is set up ends in the same way as one while it writes.
PendingStatus CCaptureFlow::RunPendingStep() try {
    if (m_bSuspended) return PendingStatus::kNothing;
    if (m_pHandOver) return RunHandOverStep();
    // The end of the full-image reader is reported only when no capture is active and none is
    // being handed over.
    if (!GetActiveCapture())
        return m_pLargeCopy->TakeEndOfReading() ? PendingStatus::kReaderEnded : PendingStatus::kNothing;
    CapturePointer finished = m_captures.TakeFinished();
    if (!finished) return PendingStatus::kNothing;
    m_pHandOver = std::make_unique<CHandOver>(*m_pCamera, std::move(finished));
    return RunHandOverStep();
} catch (const std::exception& failure) {
    DebugLog(kDebugLogAlways, "A processed capture was not written: %s", failure.what());
    return DropHandOver(PendingStatus::kNotWritten);
}

// A hand-over that isn't idle after its step goes on in the next call. One that has become idle is
// over: kImageReady completes it, and with another status it is dropped.
PendingStatus CCaptureFlow::RunHandOverStep() {
    // The budget is kept in megabytes and passed in bytes: 16 becomes 16 << 20 = 16,777,216.
    const PendingStatus status = m_pHandOver->Step(m_nMemoryMB << 20);
    if (m_pHandOver->GetState() != PendingState::kIdle) return status;
    return status == PendingStatus::kImageReady ? EndHandOver() : DropHandOver(status);
}

// The file stays as it was before the hand-over.
PendingStatus CCaptureFlow::DropHandOver(PendingStatus status) {
    // The member is emptied before Discard runs. It may be empty already, if the failure came
    // before the hand-over was made; then the status is just passed through.
    if (const std::unique_ptr<CHandOver> handOver = std::exchange(m_pHandOver, nullptr)) {
        handOver->Discard();
        ShowProcessingProgress(handOver->GetFileSpec(), CThumbnailHandler::kNoProgress);
    }
    return status;
}

// File and image are fetched first, because the hand-over that supplies them is gone after the
// reset. A file that isn't the current image needs no display and counts as shown, so kNotLoaded
// can only come from the current one.
PendingStatus CCaptureFlow::EndHandOver() {
    const CFileSpec file = m_pHandOver->GetFileSpec();
    const TransferImage image = m_pHandOver->GetImage();
    // This closes the file.
    m_pHandOver.reset();
    const bool shown = !IsCurrentImage(file) || ShowFinishedCapture(file, image);
    RefreshInBrowser(file, true);
    if (IsCurrentImage(file)) SelectCurrentImage();
    return shown ? PendingStatus::kImageReady : PendingStatus::kNotLoaded;
}

// Rendering stops before the mask and the pixels of the large copy are replaced. The pixels follow
// only when the file could be opened.
bool CCaptureFlow::ShowFinishedCapture(const CFileSpec& file, const TransferImage& image) {
    StopPreviewRendering();
    if (image.mask) {
        CBitMap32Buffer& mask = m_pLargeCopy->GetMask();
        mask = *image.mask;
        mask.SetRotation(0);
        mask.UpdateBounds();
    }
    if (!OpenInFileScanner(file, false)) return false;
    m_bLoadedProcessed = !file.IsTempFile();
    m_bCurrentUnprocessed = false;
    m_LoadedImageSpec = file;

    m_pLargeCopy->Replace(image);
    return true;
}

// While suspended this is false even without a hand-over, so callers must not wait for it alone.
bool CCaptureFlow::IsIdle() const {
    return !m_bSuspended && (!m_pHandOver || m_pHandOver->GetState() == PendingState::kIdle);
}

// Drives the steps itself on the calling thread, and covers the hand-over only, not a capture that
// is still running. The test for suspension is needed: steps then do nothing and IsIdle stays
// false, so the loop would never end.
void CCaptureFlow::WaitUntilIdle() {
    while (!m_bSuspended && !IsIdle())
        RunPendingStepQuietly();
}

bool CCaptureFlow::IsHandingOver(const CFileSpec& file) const {
    return m_pHandOver && m_pHandOver->GetFileSpec().IsEqual(file);
}

bool CCaptureFlow::WaitIfCapturing(const CFileSpec& file) {
    if (!IsHandingOver(file)) return false;
    WaitUntilIdle();
    return true;
}

// The wait has to come before the flag is set, since WaitUntilIdle returns at once when suspended.
// In this order no hand-over is left half done.
void CCaptureFlow::SuspendPending(bool suspend) {
    if (suspend) WaitUntilIdle();
    m_bSuspended = suspend;
}

// --- Running and waiting captures ---

// A capture that is too large is refused before the camera gives up the one that it holds.
bool CCaptureFlow::LoadIntoCamera(const CPlanesLease& planes, CRawImageFile& file) {
    if (!m_pCamera->CanHoldRawFile(file)) return false;
    // Its frames lie in the planes. An open window takes it up again afterwards.
    m_pCamera->SwitchLiveVideoOff();
    return m_pCamera->LoadCaptureFromFile(planes, &file) == CaptureResult::kOK;
}

// Without its own samples in the camera, the picture of another capture would be written into the file.
bool CCaptureFlow::LoadAndStart(const CapturePointer& capture) {
    const CPlanesLease planes(*m_pCamera);
    if (LoadIntoCamera(planes, capture->GetRawFile())) return m_captures.Start(planes, capture);
    m_captures.Remove(*capture);
    return false;
}

// A capture that is already being written is completed first; only the one still running is
// stopped.
void CCaptureFlow::EndDevelopment() {
    WaitUntilIdle();
    StopActiveCapture();
}

void CCaptureFlow::StopBackgroundWork() {
    EndDevelopment();
    StopFullImageReader();
}

bool CCaptureFlow::StopActiveCapture() {
    const CapturePointer capture = m_captures.Stop();
    if (!capture) return false;
    ShowProcessingProgress(capture->GetFileSpec(), CThumbnailHandler::kNoProgress);
    return true;
}

void CCaptureFlow::DeleteActiveCapture() {
    // The file spec is copied, because ForgetCaptures stops and removes the very capture from
    // which it is read.
    if (GetActiveCapture() && !m_bShooting) ForgetCaptures(CFileSpec(GetActiveCapture()->GetFileSpec()));
}

// Before the file is deleted or written anew.
void CCaptureFlow::ForgetCaptures(const CFileSpec& file) {
    WaitIfCapturing(file);
    if (m_captures.IsActive(file)) StopActiveCapture();
    m_captures.Remove(file);
}

void CCaptureFlow::AdoptQueuedCaptures() {
    if (!m_pCamera || !m_pThumbnailHandler) return;
    // Popping ends at the first empty name. Files that are skipped have been popped too and don't
    // come back in this loop.
    for (CFileSpec file; !(file = m_pThumbnailHandler->PopPendingFile()).GetName().empty();) {
        if (!file.IsTempFile() || m_captures.Find(file)) continue;
        const CapturePointer capture = CreateActiveCapture(m_captures.MakeId(), file, GetCaptureKind(), true);
        capture->StopAndMark();
        m_captures.Add(capture);
    }
}

void CCaptureFlow::PollBackgroundCaptures() {
    if (const CActiveCapture* active = GetActiveCapture()) {
        // The cast cuts off decimals: a progress of 0.57 is shown as 5.
        ShowProcessingProgress(active->GetFileSpec(), static_cast<std::int16_t>(active->GetProgress() * 10));
    } else if (IsIdle()) {
        if (const CapturePointer stopped = m_captures.GetNextStopped()) StartBackgroundCapture(stopped);
    }
    if (++m_nPollCount <= kPollsBetweenStatusUpdates) return;
    m_nPollCount = 0;
    if (m_pThumbnailHandler) m_pThumbnailHandler->UpdateStatus();
}

void CCaptureFlow::StartBackgroundCapture(const CapturePointer& capture) {
    // Live video has the raw plane; a load that failed for that would drop the capture from the queue.
    if (m_pCamera->ArePlanesLent() || m_pCamera->IsLiveVideoOn()) return;
    // Room for the largest capture there is.
    if (!HasRoomFor(m_pCamera->EstimateCaptureFileSize(CaptureType::kSixteenShot))) {
        // The message appears once and not at each poll. The flag is cleared as soon as there is
        // room again; until then the capture stays in the queue.
        if (!std::exchange(m_bDiskSpaceWarned, true))
            gMessageFactory->ShowMessage(kMessProcessing, kNoDiskSpaceText);
        return;
    }
    m_bDiskSpaceWarned = false;
    LoadAndStart(capture);
}

// A finished capture stays active until RunPendingStep takes it into the hand-over, so the two
// tests together cover it without a gap.
bool CCaptureFlow::IsBeingProcessed(const CFileSpec& file) const {
    return (GetActiveCapture() && GetActiveCapture()->GetFileSpec().IsEqual(file)) || IsHandingOver(file);
}

ProcessResult CCaptureFlow::ProcessFileNow(CProgress& progress, const CFileSpec& file) {
    WaitUntilIdle();
    if (!m_pThumbnailHandler || !m_pThumbnailHandler->IsUnprocessedCapture(file)) return ProcessResult::kOK;
    // After the wait above, not being idle means that the hand-over is suspended.
    if (!m_pCamera || m_bShooting || !IsIdle()) return ProcessResult::kFailed;

    // A progress that is already active belongs to a longer job of the caller. Processing then
    // fills the first half of its range, and the upper half is left to the caller: 0 to 1000
    // becomes 500 to 1000.
    const bool firstHalf = progress.IsActive();
    if (!firstHalf) progress.Start(1000, gMessageFactory->GetMessage(kMessProcessing, kProcessingText));
    progress.SetTitle(file.GetName().c_str());
    const ProcessResult result = RunProcessing(progress, CFileSpec(file), firstHalf ? 0.5 : 1.0);
    if (firstHalf && result != ProcessResult::kCancelled) {
        progress.SetSubRange((progress.GetSubRangeLow() + progress.GetSubRangeHigh()) / 2,
                             progress.GetSubRangeHigh());
    } else {
        progress.End();
    }
    return result;
}

ProcessResult CCaptureFlow::RunProcessing(CProgress& progress, const CFileSpec& file, double weight) {
    // A background task may be at work on this very file.
    CXMutex& captureLock = m_pTaskManager->GetLock(TaskLock::kCapture);
    // Tried every 10 ms instead of waited for, so that the user can cancel.
    while (!captureLock.Lock(false)) {
        if (progress.CheckCancel()) return ProcessResult::kCancelled;
        Sleep(kWaitMilliseconds);
    }
    // The protector takes the lock a second time, then the loop's own hold is given back. What
    // remains is released on every return. This needs a mutex that one thread may lock twice.
    const CMutexProtector onlyOne(captureLock);
    captureLock.Unlock();
    // Opens the file anew at each call, so the last check sees what has been written meanwhile.
    const auto isProcessed = [&file] { return !CRawImageFile(file).IsUnprocessedCapture(); };
    // A file that is already under way is only waited for, not started twice.
    if (!IsBeingProcessed(file)) {
        if (isProcessed()) return ProcessResult::kOK;
        CapturePointer capture = m_captures.FindStopped(file);
        if (!capture) capture = CreateActiveCapture(m_captures.MakeId(), file, GetCaptureKind(), true);
        if (!LoadAndStart(capture)) return ProcessResult::kFailed;
    }

    const ScopedValue memory(m_nMemoryMB, kUrgentMemoryMB);
    while (IsBeingProcessed(file)) {
        // Suspended steps make no headway, so the loop has to end then. Leaving it doesn't stop
        // the capture.
        if (progress.CheckCancel() || m_bSuspended) return ProcessResult::kCancelled;
        if (const CActiveCapture* active = GetActiveCapture()) {
            progress.SetFraction(active->GetProgress() * weight);
            Sleep(kWaitMilliseconds);
        }
        RunPendingStepQuietly();
    }
    return isProcessed() ? ProcessResult::kOK : ProcessResult::kFailed;
}

// --- The full-image reader ---

void CCaptureFlow::StartFullImageReader(const CFileSpec& file) {
    StopFullImageReader();
    // With just this budget the reader arrives at the size for which there is room.
    const std::span<std::uint16_t> samples = m_pLargeCopy->GetPixels();
    if (!samples.empty())
        m_pLargeCopy->StartReader(CreateFullImageReader(file, std::ssize(samples) / 3, samples.data()));
}

bool CCaptureFlow::IsFullImageReaderRunning() const {
    return m_pLargeCopy->IsReading();
}

void CCaptureFlow::StopFullImageReader() {
    m_pLargeCopy->StopReader();
}

// The abort is noted only if a reader was really running.
bool CCaptureFlow::AbortFullImageReader() {
    if (!m_pLargeCopy->StopReader()) return false;
    SetFullImageReaderAbort();
    return true;
}
