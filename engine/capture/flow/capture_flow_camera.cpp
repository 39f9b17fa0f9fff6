// Taking pictures, and developing their previews again with other gains.

#include <algorithm>
#include <cmath>

#include "common/scope_exit.h"
#include "common/scoped_value.h"
#include "engine/camera/camera.h"
#include "engine/camera/device/camera_texts.h"
#include "engine/camera/device/planes_lease.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/capture/browser/thumbnail_handler.h"
#include "engine/capture/devices/device_manager.h"
#include "engine/capture/flow/camera_pixel_correction.h"
#include "engine/capture/flow/capture_flow.h"
#include "engine/capture/flow/large_copy.h"
#include "engine/capture/flow/shown_picture.h"
#include "engine/capture/flow/stored_image.h"
#include "engine/capture/task_servers/task_server_save_from_qvx.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/application/constants.h"
#include "engine/foundation/application/debug_values.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/foundation/streams/unfinished_file.h"
#include "engine/foundation/texts/catalogue.h"
#include "engine/foundation/texts/message_factory.h"
#include "engine/foundation/threads/mutex.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/imagemodel/preferences/preferences.h"
#include "engine/pipeline/image/image_data.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "engine/rawprocessing/raw_processor.h"

namespace {

// Of DebugValue::kSingleThread.
constexpr std::uint16_t kNoFullProcessing = 2;

// Only the temporary capture is processed straight away, and not even that when the debug value is
// 2. ShowNewCapture and SetCameraGain ask this before they start a job, after they have added the
// same temporary capture to m_captures.
bool ProcessesAtOnce(const CActiveCapture& capture) {
    return capture.GetFileSpec().IsTempFile() &&
           GetDebugValue(DebugValue::kSingleThread) != kNoFullProcessing;
}

// A full disk keeps its reason, since the user can act on it. Every other failure, a cancelled one
// too, becomes kFailed.
NeutralizeResult ToNeutralizeResult(CaptureResult result) {
    if (result == CaptureResult::kOK) return NeutralizeResult::kOK;
    return result == CaptureResult::kNoDiskSpace ? NeutralizeResult::kDiskFull : NeutralizeResult::kFailed;
}

// The camera returns that the disk is full, and a file throws it.
NeutralizeResult CatchDiskFull(const std::function<NeutralizeResult()>& change) try {
    return change();
} catch (const std::exception& failure) {
    // Other exceptions go on to the caller, so a caller must not take this for a general safety
    // net.
    if (!gStreamFactory->IsDiskFullError(failure)) throw;
    return NeutralizeResult::kDiskFull;
}

}  // namespace

// The index is the position in the table plus one, and 0 stands for a result without a text.
// kFailed gives 1, kNoDiskSpace 7 and kShotError3 12, so a new result can't be put in the middle
// without moving the texts behind it.
std::int32_t CCaptureFlow::ResultToMessageIndex(CaptureResult result) {
    using enum CaptureResult;
    // In the order of their texts.
    constexpr CaptureResult results[] = {
        kFailed,      kNoMemory,       kNotPossible,  kLightChanged, kMovement,  kBlackReferenceNeeded,
        kNoDiskSpace, kCameraNotReady, kNoCameraBody, kBackBusy,     kCancelled, kShotError3};
    const auto found = std::ranges::find(results, result);
    return found == std::end(results) ? 0 : static_cast<std::int32_t>(found - results) + 1;
}

// A temporary capture is never marked as sharpened, even with the sharpening switched on.
// m_bTemporary is set by PrepareCamera, so during a shot this has to be asked after it.
CaptureKind CCaptureFlow::GetCaptureKind() const {
    if (m_bTemporary) return CaptureKind::kTemporary;
    return m_imageData.GetCorrection()->GetApplyUSM() ? CaptureKind::kSharpened : CaptureKind::kNormal;
}

// Reports its own failure, so the caller need not. Without a camera it answers kOK, and the
// attempt itself then tells the user what is wrong.
CaptureResult CCaptureFlow::CheckCapture() const {
    // A picture that waits in the back has its own rules.
    if (!m_pCamera || m_pCamera->GetBackStatus() == BackStatus::kImageWaiting) return CaptureResult::kOK;
    const CaptureType type = m_imageData.GetDescription()->GetCaptureType();
    const bool isBusy = IsBusy(m_pCamera->GetBackStatus()) || m_pCamera->IsOccupied();
    // The first obstacle wins: a busy back is reported as busy even if the disk is full as well.
    // The room on the disk is estimated for the chosen type, and only when the camera can take it.
    const CaptureResult result = isBusy                         ? CaptureResult::kBackBusy
                                 : !m_pCamera->CanCapture(type) ? CaptureResult::kNotPossible
                                 : !HasRoomFor(m_pCamera->EstimateCaptureFileSize(type))
                                     ? CaptureResult::kNoDiskSpace
                                     : CaptureResult::kOK;
    if (result != CaptureResult::kOK) ReportFailure(result);
    return result;
}

// Runs a fetch or a new shot, and reports its failure once. A call that comes while a shot is
// running returns kFailed without a message, because the outer call still reports its own result.
CaptureResult CCaptureFlow::Capture(bool temporary) {
    // The progress keeps the message loop alive, and with it the command that leads here.
    if (m_bShooting) return CaptureResult::kFailed;
    const bool isFetch = m_pCamera && m_pCamera->GetBackStatus() == BackStatus::kImageWaiting;
    bool isReported = false;
    CaptureResult result = isFetch ? RunFetch(temporary, isReported) : RunCapture(temporary);
    if (result == CaptureResult::kOK) ShowCaptureWarning();
    // The same refusal gets a more useful text if the last poll found no ready back. ServeBack
    // keeps m_bCameraReady up to date.
    if (result == CaptureResult::kNotPossible && !m_bCameraReady) result = CaptureResult::kCameraNotReady;
    // The user who has stopped it knows.
    if (result != CaptureResult::kOK && result != CaptureResult::kCancelled && !isReported)
        ReportFailure(result);
    return result;
}

// Chooses the text for a failure, where a few results don't use their place in the table.
// kBackBusy would have 10 there and gets 15, kNotWritten isn't in the table and gets 16, and
// kBodyRefused borrows the 9 of kNoCameraBody.
std::int32_t CCaptureFlow::GetFailureIndex(CaptureResult result) {
    // The text of its own index is a question for a transfer of many pictures.
    constexpr std::int32_t busyText = 15;
    constexpr std::int32_t notWrittenText = 16;
    if (result == CaptureResult::kBackBusy) return busyText;
    if (result == CaptureResult::kNotWritten) return notWrittenText;
    // The user has to choose another one.
    return ResultToMessageIndex(result == CaptureResult::kBodyRefused ? CaptureResult::kNoCameraBody
                                                                      : result);
}

void CCaptureFlow::ReportFailure(CaptureResult result) const {
    const std::int32_t index = GetFailureIndex(result);
    // A new back's calibration is copied to another disk, maybe.
    const auto hasRoom = [this](CaptureType type) {
        return HasRoomFor(m_pCamera->EstimateCaptureFileSize(type));
    };
    // If there is room for a picture of both the current and the chosen type, the pictures' disk
    // can't be the full one. The message then names the calibration folder, so that the user
    // clears the right disk.
    if (result == CaptureResult::kNoDiskSpace && m_pCamera && hasRoom(m_nCaptureType) &&
        hasRoom(m_imageData.GetDescription()->GetCaptureType()))
        return ShowMessageText((GetCatalogueText(kMessCaptureError, index) + "\n" +
                                m_pCamera->GetCalibrationFolder().GetFullPath())
                                   .c_str());
    // An index of 0 has no text in the catalogue. Such a result is shown below as a title with its
    // bare number.
    if (index != 0) return gMessageFactory->ShowMessage(kMessCaptureError, index);
    const std::string title = GetLocalizedString("Capture error:", 34000);
    ShowMessageText((title + " " + std::to_string(static_cast<int>(result))).c_str());
}

// `isReported` is set when the automatic retry fails like the attempt before it.
CaptureResult CCaptureFlow::RunFetch(bool temporary, bool& isReported) {
    // The old record is taken out before the attempt, so a fetch that succeeds or is cancelled
    // leaves none behind. A copy is needed further down to tell a retry from a first failure.
    const std::optional<FailedFetch> before = std::exchange(m_failedFetch, std::nullopt);
    const std::int32_t waitingBefore = m_pCamera->CountWaitingPictures();
    const CaptureResult result = RunCapture(temporary);
    if (result == CaptureResult::kOK || result == CaptureResult::kCancelled) return result;
    m_pCamera->GetProtocol()->KeepWaitingImage();

    // A spoilt picture has been dropped, and the next one gets its own attempts.
    const std::int32_t waiting = m_pCamera->GetProtocol()->CountStoredImages();
    if (waiting < waitingBefore) return result;
    // HoldsBackWaitingPicture compares these values at later polls to see whether anything has
    // changed that makes another attempt worthwhile. wasRetried is carried over, or each failure
    // would earn a new automatic retry and the fetching would never stop.
    m_failedFetch = FailedFetch{result,
                                waiting,
                                m_preferences.GetCameraType(),
                                m_pThumbnailHandler->GetNewImageFileSpec().GetPath(),
                                ExposureWatch(*m_pCamera->GetProtocol()),
                                before && before->wasRetried};
    // The message is left out only for the retry that a poll has let through, and only if it
    // failed for the same reason. A different reason is news to the user and gets its message.
    isReported = before && before->isRetrying && before->result == result;
    return result;
}

CaptureResult CCaptureFlow::RunCapture(bool temporary) {
    if (m_preferences.GetCameraType() == kBodyNone) return CaptureResult::kNoCameraBody;
    if (!m_pCamera) return CaptureResult::kFailed;
    // Set for the whole attempt, also while the progress handles messages. Capture, ServeBack and
    // the gain methods look at it to keep away from the camera.
    const ScopedValue shooting(m_bShooting, true);
    // This has to come before TakePicture, which writes over the temporary file. If the old
    // capture can't be put aside for its jobs, there is no shot at all.
    if (temporary && !KeepCaptureToSave()) return CaptureResult::kNotWritten;
    // The next attempt finds the crop that this one would have had.
    CImageDescription& description = *m_imageData.GetDescription();
    const CImageDescription before = description;
    const CaptureType formerType = m_nCaptureType;
    const std::shared_ptr<const FramingBefore> beforeShotBetween = m_beforeShotBetween;
    const CaptureResult result = TakePicture(temporary);
    if (result == CaptureResult::kOK) return result;
    description.SetCrop(before.GetCropLeft(), before.GetCropTop(), before.GetCropRight(),
                        before.GetCropBottom());
    // Crop and zoom are scaled together when the picture's size changes, which needs another type.
    // With the type unchanged the zoom was left alone, and there is nothing to take back.
    if (m_nCaptureType != formerType) description.TakeZoomOf(before);
    m_nCaptureType = formerType;
    // Goes back together with the type and the crop. FitToType uses all three, and a remembered
    // framing that belongs to another type would bring back the wrong crop.
    m_beforeShotBetween = beforeShotBetween;
    return result;
}

// The next temporary capture gets the file of the last one, which jobs may still have to save.
bool CCaptureFlow::KeepCaptureToSave() {
    const std::optional<CFileSpec> file = FindTemporarySource(*m_pTaskManager);
    if (!file) return true;
    WaitForConversions(*m_pTaskManager, *file);
    // Asked again after the wait, because the jobs that needed the file may have ended by now.
    // Then it can be overwritten, and no copy has to be put aside.
    if (!IsSaveSource(*m_pTaskManager, *file)) return true;
    ForgetCaptures(*file);
    // The file is renamed and the waiting jobs are pointed to its new name under one lock, so that
    // nobody who takes the lock finds a job with the old name. The wait above comes first, since a
    // job that needs the lock couldn't end while it is held here.
    const CMutexProtector lock(GetRawFileLock());
    const std::optional<CFileSpec> aside = gStreamFactory->SetTemporaryFileAside();
    if (!aside) return false;
    FollowRename(*m_pTaskManager, *file, *aside);
    m_capturesToSave.push_back(*aside);
    return true;
}

// Takes new names until one can be reserved by its hidden file. A name whose hidden file exists
// already belongs to somebody else and is passed over. The result has an empty name if the handler
// offers the same name twice, which TakePicture turns into kFailed. The reservations live in
// m_reservedNames until the shot has ended.
CFileSpec CCaptureFlow::ReserveNewImage() {
    CFileSpec target = m_pThumbnailHandler->GetNewImageFileSpec();
    while (!target.GetName().empty()) {
        auto reserved = std::make_unique<CReservedName>(target);
        if (reserved->IsMade()) {
            m_reservedNames.push_back(std::move(reserved));
            break;
        }
        // Whoever writes the picture finds out why there can't be any.
        if (!gStreamFactory->FileExists(CReservedName::GetHiddenFile(target))) break;
        const CFileSpec next = m_pThumbnailHandler->GetNewImageFileSpec();
        if (next.IsEqual(target)) return {};
        target = next;
    }
    return target;
}

bool CCaptureFlow::MoveToOtherFolder(CRawImageFile& file) try {
    // Its name was reserved there, and is gone with the folder only.
    const auto isReserved = [](const CFileSpec& newFile) {
        return gStreamFactory->FileExists(CReservedName::GetHiddenFile(newFile));
    };
    // While the hidden file is still there, so is the folder, and moving would be pointless. A
    // temporary file has no reserved name and never moves.
    if (file.GetFileSpec().IsTempFile() || isReserved(file.GetFileSpec())) return false;
    const CFileSpec next = ReserveNewImage();
    if (!isReserved(next)) return false;
    // Making the file can throw. The name is changed only afterwards, so that after a failure the
    // capture still has its former name.
    file.UseNewFile(gStreamFactory->MakeNewFile(next));
    file.SetFileSpec(next);
    return true;
} catch (const std::exception&) {
    return false;
}

// Takes one picture from the preparation to the display. The planes are leased for all of it, as
// ShowNewCapture may start a job that needs them. The file name is chosen after PrepareCamera, and
// whatever was made for it is removed again if the shot fails.
CaptureResult CCaptureFlow::TakePicture(bool temporary) {
    const CPlanesLease planes(*m_pCamera);
    PrepareCamera(planes, temporary);
    if (!HasRoomFor(m_pCamera->EstimateCaptureFileSize(m_nCaptureType))) return CaptureResult::kNoDiskSpace;

    CFileSpec target = temporary ? m_pThumbnailHandler->GetNewImageFileSpec() : ReserveNewImage();
    if (target.GetName().empty()) return CaptureResult::kFailed;
    if (temporary) target.SetName(kTemporaryFilePattern);
    // Whatever was remembered for this name belongs to an older picture. For a temporary capture
    // that is the usual case, since the same name is used again and again.
    ForgetCaptures(target);

    const ScopeExit forgetNames([this] { m_reservedNames.clear(); });
    const CaptureResult result = ShootInto(planes, target);
    // The condition has to match the one in ShootInto, which shows a temporary capture as a single
    // shot. Otherwise another progress would be ended than the one that was begun.
    GetCaptureProgress(temporary || m_nCaptureType == CaptureType::kSingleShot).End();
    // Empty if ShootInto gave up before BeginShot, for example because the file couldn't be
    // opened. The failure branch therefore tests it.
    const CapturePointer capture = m_captures.EndShot();
    if (result == CaptureResult::kOK) {
        capture->FollowFile();
        if (!temporary) m_pThumbnailHandler->KeepName(capture->GetFileSpec());
        // Another program may have fetched the whole file by now.
        return ShowNewCapture(planes, capture) || !gStreamFactory->FileExists(capture->GetFileSpec())
                   ? result
                   : CaptureResult::kFailed;
    }
    if (capture) {
        // Closed first, since some systems don't remove a file that is still open. Afterwards both
        // names are cleared up: the one that the file has now, and the target that it started
        // with.
        capture->GetRawFile().Close();
        // It may have got another folder before it failed again.
        RemoveUnfinishedFile(capture->GetRawFile().GetFileSpec());
    }
    RemoveUnfinishedFile(target);
    RefreshInBrowser(target, true);
    return result;
}

// The order matters here. FitCropToNextCapture decides m_nCaptureType, which PrepareCapture gets,
// and m_bTemporary has to be set before GetCaptureKind is asked for the new picture. The reader of
// the full image is stopped before anything changes.
void CCaptureFlow::PrepareCamera(const CPlanesLease& planes, bool temporary) {
    StopFullImageReader();

    m_bTemporary = temporary;
    DescribeSource(GetFileScanner(), std::nullopt);
    m_pCamera->ShowBackName(true);

    FitCropToNextCapture();
    m_pCamera->PrepareCapture(planes, m_nCaptureType);
    UpdatePreviewGeometry();
}

static bool IsLarge(CaptureType type) {
    return type == CaptureType::kSixteenShot;
}

// Kept while a picture is shown that came between, in case that its own framing stays as it came.
struct CCaptureFlow::FramingBefore {
    // The framing as it was before FitToType scaled it. `between` is what became of it then, and a
    // later comparison with that shows whether anybody has changed the framing since. `back` has
    // to match too, as another back has its own settings.
    CImageDescription description;
    CImageDescription between;
    std::uint32_t back;
};

// Compares only what the framing consists of. Rotation, mirroring and resize level may differ, and
// FitToType keeps their present values. Crop edges of 10.00 and 10.04 count as equal, 10.00 and
// 10.06 don't.
static bool IsFramedAlike(const CImageDescription& one, const CImageDescription& other) {
    // The screen's pixels are coarser than those of the picture.
    constexpr float tolerance = 0.05f;
    const auto isNear = [](float a, float b) { return std::abs(a - b) < tolerance; };
    return one.GetResolution() == other.GetResolution() && one.GetZoom() == other.GetZoom() &&
           isNear(one.GetCropLeft(), other.GetCropLeft()) && isNear(one.GetCropTop(), other.GetCropTop()) &&
           isNear(one.GetCropRight(), other.GetCropRight()) &&
           isNear(one.GetCropBottom(), other.GetCropBottom());
}

void CCaptureFlow::FitCropToNextCapture() {
    CImageDescription& description = *m_imageData.GetDescription();
    // A picture that waits in the back is a single shot, whatever was asked for.
    const bool isWaiting = m_pCamera && m_pCamera->GetBackStatus() == BackStatus::kImageWaiting;
    const CaptureType type = isWaiting ? CaptureType::kSingleShot : description.GetCaptureType();
    // That of a whole picture would be a part of one from a larger sensor.
    constexpr float tolerance = 0.01f;
    CScanner* const shown = m_imageData.GetActiveSource();
    const bool isWhole = shown && std::abs(description.GetCropWidth() - shown->GetMaxWidth()) < tolerance &&
                         std::abs(description.GetCropHeight() - shown->GetMaxHeight()) < tolerance;
    // Four zeros stay zeros when FitToType scales them. This comes before the copy below, so that
    // the remembered framing isn't tied to the old sensor's size either.
    if (isWhole) description.SetCrop(0, 0, 0, 0);
    const CImageDescription before = description;
    // It compares with the former m_nCaptureType and may need m_beforeShotBetween, so both are
    // updated only after it.
    FitToType(description, type);
    const bool isBetween = m_isShotBetween || type != description.GetCaptureType();
    const bool hasOtherSize = IsLarge(type) != IsLarge(m_nCaptureType);
    // The framing is remembered when a picture in between has another size than the last one. One
    // of the same size leaves the memory as it is, and a change back to the first size drops it,
    // because FitToType has used it by then. A shot of the chosen type drops it in any case.
    if (isBetween && hasOtherSize && !m_beforeShotBetween)
        m_beforeShotBetween = std::make_shared<FramingBefore>(
            FramingBefore{before, description, m_preferences.GetBackOfSettings()});
    else if (!isBetween || hasOtherSize)
        m_beforeShotBetween.reset();
    m_nCaptureType = type;
}

// The type is taken over last. The other way round FitToType would find no difference in size, and
// the crop would stay that of the old type.
void CCaptureFlow::FitCropToChosenType() {
    FitToItsType(*m_imageData.GetDescription());
    TakeOverType(*m_imageData.GetDescription());
}

void CCaptureFlow::FitToItsType(CImageDescription& description) const {
    FitToType(description, description.GetCaptureType());
}

void CCaptureFlow::TakeOverType(const CImageDescription& description) {
    m_nCaptureType = description.GetCaptureType();
    m_beforeShotBetween.reset();
}

// Adapts the crop and zoom when the type changes between normal and sixteen-shot size. From normal
// to large, a crop from 100 to 500 becomes 200 to 1000, and a zoom of 50 becomes 25. Between types
// of the same size nothing happens.
void CCaptureFlow::FitToType(CImageDescription& description, CaptureType type) const {
    const bool isLarge = IsLarge(type);
    if (isLarge == IsLarge(m_nCaptureType)) return;
    // Scaling there and back can lose something. A large picture's zoom of 50 becomes 100 for a
    // normal one, and on the way back 100 is left alone unless a size was chosen. If the framing
    // hasn't been touched in between, the remembered one brings back the 50.
    if (const FramingBefore* const before = m_beforeShotBetween.get();
        before && before->back == m_preferences.GetBackOfSettings() &&
        IsFramedAlike(description, before->between)) {
        // What the user has turned or mirrored since then is kept. Only the framing returns to its
        // former state.
        CImageDescription framed = before->description;
        framed.SetRotation(description.GetRotation());
        framed.SetMirror(description.GetMirror());
        framed.SetResizeLevel(description.GetResizeLevel());
        return description.TakeOver(framed);
    }
    // It has twice the pixels on each side, and shows the same. Crop and size stay as they are seen.
    const float scale = isLarge ? 2.0f : 0.5f;
    // All pixels stay all pixels, unless somebody has typed a size that happens to have them.
    if (description.GetZoom() != 100 || description.IsSizeChosen()) description.MultiplyZoom(1 / scale);
    description.SetCrop(description.GetCropLeft() * scale, description.GetCropTop() * scale,
                        description.GetCropRight() * scale, description.GetCropBottom() * scale);
}

CaptureResult CCaptureFlow::ShootInto(const CPlanesLease& planes, const CFileSpec& target) try {
    // The id is 0 until the shot has succeeded, and ShowNewCapture then gives the real one.
    const CapturePointer capture = CreateActiveCapture(0, target, GetCaptureKind(), !target.IsTempFile());
    // Some network places make new files, but don't open them again to write corrections.
    const CFileSpec tried = target.IsTempFile() ? target : CReservedName::GetHiddenFile(target);
    // Tried before the exposure, so that a folder that can't be written to doesn't cost a picture.
    // For a lasting picture it is the hidden file of its reserved name, which ReserveNewImage has
    // made before.
    if (!gStreamFactory->OpenFileStream(tried)->IsOK()) return CaptureResult::kNotWritten;
    m_captures.BeginShot(capture);
    CRawImageFile& file = capture->GetRawFile();
    file.ExpectEmpty();
    if (!target.IsTempFile()) {
        // A lasting picture is written to a new file that gets its name at the end. Its previews
        // and texts are added in the last step, before the name is checked once more.
        file.UseNewFile(gStreamFactory->MakeNewFile(target));
        file.SetLastStep([&] {
            CompleteCaptureFile(file);
            // Another program may have used the name since the shot began.
            if (gStreamFactory->FileExists(file.GetFileSpec()))
                file.SetFileSpec(m_pThumbnailHandler->MakeSimilarFileSpec(file.GetFileSpec()));
        });
    }
    // The step refers to local variables, but the capture lives on in m_captures after this
    // method. It has to go on each way out, also when an exception is thrown.
    const ScopeExit forget([&file] { file.SetLastStep({}); });
    AddCaptureSetting(file, m_imageData.GetNameForNewPicture(), true);
    m_pPixelCorrection->SetEnabled(GetDebugValue(DebugValue::kCameraPixelCorrection) != 0);
    BuildPreviewChain();

    // A temporary capture is one shot, whatever type is chosen. m_nCaptureType itself stays, as
    // the crop has been fitted to it.
    const CaptureType type = m_bTemporary ? CaptureType::kSingleShot : m_nCaptureType;
    const CaptureResult result =
        m_pCamera->Capture(planes, type, &file, m_imageData.GetDescription()->GetExposure(),
                           &GetCaptureProgress(type == CaptureType::kSingleShot));
    // Counts down with each single shot and stops at 0, so 3 becomes 2. Any other type ends the
    // count at once.
    m_nPreviewRefresh = type == CaptureType::kSingleShot ? std::max(m_nPreviewRefresh - 1, 0) : 0;
    m_bLoadedProcessed = false;
    // A temporary file has no last step, so it is completed here. For the others this would do the
    // work twice.
    if (result == CaptureResult::kOK && target.IsTempFile()) CompleteCaptureFile(file);
    return result;
} catch (const std::bad_alloc&) {
    // Has to stand before the general handler, which would catch this exception as well and call
    // it a file that couldn't be written.
    return CaptureResult::kNoMemory;
} catch (const std::exception& failure) {
    // The new file is made before the shot.
    DebugLog(kDebugLogAlways, "The capture failed: %s", failure.what());
    return gStreamFactory->IsDiskFullError(failure) ? CaptureResult::kNoDiskSpace
                                                    : CaptureResult::kNotWritten;
}

// Adds custom white, texts and previews to a picture that is stored already. Nothing that fails in
// the second half changes the result of the capture: the user gets a message, and the picture
// stays.
void CCaptureFlow::CompleteCaptureFile(CRawImageFile& file) {
    UpdatePreviewGeometry();
    const CRawProcessor* processor = m_pCamera->GetRawProcessor();
    if (processor && processor->GetClipMap()) m_pLargeCopy->GetMask() = *processor->GetClipMap();
    // Sixteen shots give twice the pixels on each side, so a copy of 500 x 400 stands for 1000 x
    // 800. A temporary capture is a single shot and keeps the scale of 1.
    const std::int32_t scale = m_nCaptureType == CaptureType::kSixteenShot && !m_bTemporary ? 2 : 1;
    const ImageSize picture = m_pLargeCopy->GetSize();
    m_pLargeCopy->SetFullSize({scale * picture.width, scale * picture.height});

    // The picture itself is in the file by now, and stays there whatever becomes of its texts and previews.
    try {
        // UseAsCustomWhite reads this date later to tell whether the picture was evened out with
        // the custom white that is in use then.
        static_cast<void>(
            file.WriteCustomWhite(m_pCamera->GetDateOfCustomWhite(m_pCamera->GetBackVersions().serial)));
        // The crop of the picture before it may not fit when the camera has been turned.
        if (!ValidateCrop(file)) m_imageData.GetDescription()->DropCrop();
        StampIPTC(file, GetCurrentDateTime(), m_preferences.GetCredits());
        // Comes last because it also saves the file, and with it the custom white and the texts
        // set above.
        if (WritePreviews(file)) return;
    } catch (const std::exception& failure) {
        DebugLog(kDebugLogAlways, "The previews of a capture were not written: %s", failure.what());
    }
    gMessageFactory->ShowMessage(kMessImageStatus, 3);
}

// The small picture that the camera has stored becomes the image data's preview, and the file's two previews.
// What came through the line callback may have been the back's own, coarser one. Saves the file.
bool CCaptureFlow::WritePreviews(CRawImageFile& file) {
    const CRawImageFile::CTempOpen open(file, CRawImageFile::kReadWrite);
    const std::int32_t width = file.GetWidth();
    const std::int32_t height = file.GetHeight();
    // The count is made in size_t, so that three values for each pixel of a large picture don't
    // overflow the 32-bit product.
    std::vector<std::uint16_t> levels(3 * std::size_t(width) * height);
    const auto count = static_cast<std::int32_t>(levels.size());
    CStream* stored = file.SeekImageData();
    // A short read gives up here, before the shown preview or the file has been touched.
    if (!stored || stored->ReadInt16Array(levels.data(), count) < count) return false;
    // Drops the two lowest bits, so 65535 becomes 16383. DevelopPreview does the same to its rows,
    // which keeps both ways of making previews on one scale.
    for (std::uint16_t& level : levels)
        level >>= 2;
    // The image data get the uncorrected levels. The file gets both kinds below, and is saved only
    // if the pair could be written.
    SetPreview(levels, width, height);

    std::vector<std::uint16_t> corrected(levels.size());
    m_imageData.CorrectBlock(width, height, levels.data(), corrected.data());
    return WritePreviewPair(file, corrected, levels, width, height) &&
           file.SaveChanges() == RawFileStatus::kOK;
}

// Makes the finished capture the current picture. All steps are done even if the file couldn't be
// opened, and the return value only tells TakePicture about that.
bool CCaptureFlow::ShowNewCapture(const CPlanesLease& planes, const CapturePointer& capture) {
    const CFileSpec& file = capture->GetFileSpec();
    capture->SetId(m_captures.MakeId());
    m_nDisplayState = DisplayState::kCapture;
    m_bHasCapture = m_bCurrentUnprocessed = true;
    // Kept for each back by its serial number, so that another back doesn't replace the entry.
    m_lastCaptures[m_pCamera->GetBackVersions().serial] = file;
    m_bScanImage = false;
    if (file.IsTempFile()) m_captures.Add(capture);

    const bool opened = OpenInFileScanner(file, true);
    m_pShown->Enter(file, 0, CopySettingsInUse());
    RefreshDetailViews();
    if (ProcessesAtOnce(*capture)) m_captures.Start(planes, capture);
    RefreshInBrowser(file, false);
    SelectCurrentImage();
    return opened;
}

void CCaptureFlow::ShowCaptureWarning() const {
    // Another picture may be shown when the user reads it.
    const auto tell = [this](CameraNotice notice) {
        ShowMessageText((GetCatalogueText(kMessCamera, static_cast<std::int32_t>(notice)) + "\n" +
                         GetCurrentImageSpec().GetFullPath())
                            .c_str());
    };
    // This notice doesn't end the method, because the picture may have a second problem. The later
    // ones exclude each other, and a damaged capture hides the rest.
    if (m_pCamera->HasReplacedShot()) tell(CameraNotice::kReplacedShot);
    if (m_pCamera->IsCaptureDamaged()) return tell(CameraNotice::kTwoAtOnce);
    // The capture results that have a text, in the order of these.
    constexpr std::int32_t results[] = {static_cast<std::int32_t>(CaptureState::kLightChanged), 13, 14};
    const CaptureState result = m_pCamera->GetCaptureInfo().GetResult();
    if (result == CaptureState::kMoved) return ShowMessageText(GetCameraText(CameraText::kMovement).c_str());
    const auto found = std::ranges::find(results, static_cast<std::int32_t>(result));
    // The position gives the text: kLightChanged has 1, 13 has 2 and 14 has 3. Results outside the
    // table are passed over in silence.
    if (found != std::end(results)) {
        gMessageFactory->ShowMessage(kMessImageStatus, static_cast<std::int32_t>(found - results) + 1);
    }
}

// --- The back's status ---

BackStatus CCaptureFlow::PollCameraStatus() {
    if (!m_pCamera) return BackStatus::kNoBack;
    PollBackgroundCaptures();
    // The status is served before the back is asked again, since serving it can start the back or
    // take a black reference and so change it. A failed fetch is forgotten as soon as no picture
    // waits any more.
    const BackStatus status = m_pCamera->PollBackStatus();
    ServeBack(status);
    if (m_pCamera->GetBackStatus() != BackStatus::kImageWaiting) {
        m_failedFetch.reset();
        return status;
    }
    // A picture that is held back is reported as kReady. The caller then doesn't try to fetch it
    // at every poll.
    if (status != BackStatus::kImageWaiting || !HoldsBackWaitingPicture()) return status;
    m_pCamera->GetProtocol()->KeepWaitingImage();
    return BackStatus::kReady;
}

// Tells whether the cause of the failure is still there. It is answered by trying again, with the
// estimate for a single shot or with a new file in the current folder. Failures that have nothing
// to do with the disk have no such obstacle.
bool CCaptureFlow::HasObstacleOnDisk(CaptureResult failure) const {
    if (failure == CaptureResult::kNoDiskSpace)
        return !HasRoomFor(m_pCamera->EstimateCaptureFileSize(CaptureType::kSingleShot));
    if (failure != CaptureResult::kNotWritten) return false;
    try {
        // It vanishes without a name.
        (void)gStreamFactory->MakeNewFile(m_pThumbnailHandler->GetNewImageFileSpec());
        return false;
    } catch (const std::exception&) {
        return true;
    }
}

// With a message at every poll the user could not remove its cause. A failed fetch is retried once, and then
// again only when there is room on the disk, another camera model, or another picture.
bool CCaptureFlow::HoldsBackWaitingPicture() {
    const std::int32_t cameraType = m_preferences.GetCameraType();
    if (!m_failedFetch && cameraType != kBodyNone) return false;
    // A back that holds one picture takes no other one before it is fetched.
    const bool canWrite = m_failedFetch && m_failedFetch->result != CaptureResult::kNoCameraBody;
    // Another folder may be on another disk, so the picture gets a fresh start there. The record
    // for a missing camera model has no folder and is left out of this comparison.
    if (canWrite && m_failedFetch->folder != m_pThumbnailHandler->GetNewImageFileSpec().GetPath()) {
        m_failedFetch.reset();
        return false;
    }
    if (m_failedFetch && HasObstacleOnDisk(m_failedFetch->result)) {
        // Gives the automatic retry back. It is used when the obstacle has gone, even if one was
        // spent before.
        m_failedFetch->wasRetried = false;
        if (m_failedFetch->watch.HasSeenShot()) {
            m_hasReplacedShot = true;
            m_pCamera->GetProtocol()->ForgetReplacedShot();
            ShowCameraNotice(CameraNotice::kReplacedShot);
        }
        return true;
    }

    const std::int32_t waiting = m_pCamera->GetProtocol()->CountStoredImages();
    if (m_failedFetch && m_failedFetch->waitingPictures == waiting &&
        m_failedFetch->cameraType == cameraType) {
        // The first poll after a failure finds wasRetried false, sets it, and lets the fetch
        // through by returning false. If that fails too, RunFetch carries the flag over, and the
        // next poll finds it true and holds the picture back.
        m_failedFetch->isRetrying = !std::exchange(m_failedFetch->wasRetried, true);
        return !m_failedFetch->isRetrying;
    }
    m_failedFetch.reset();
    // Without a camera model the preview window asks for one, and doesn't call Capture.
    if (cameraType == kBodyNone) {
        // Returns false this once, so that the question is asked. The record says that the retry
        // is spent, so the next polls hold the picture back until a model is chosen or the number
        // of waiting pictures changes.
        m_failedFetch = FailedFetch{CaptureResult::kNoCameraBody,
                                    waiting,
                                    cameraType,
                                    "",
                                    ExposureWatch(*m_pCamera->GetProtocol()),
                                    true};
        m_pCamera->GetProtocol()->KeepWaitingImage();
    }
    return false;
}

// Reacts to what the back has just reported. Black reference and start are left out during a shot,
// whose progress lets polls come through. While a capture is active that isn't in the state
// kStarted, a waiting picture doesn't make the camera ready.
void CCaptureFlow::ServeBack(BackStatus status) {
    CImageDescription& description = *m_imageData.GetDescription();
    switch (status) {
        case BackStatus::kReady:
        case BackStatus::kReadyWithFeature:
            m_bCameraReady = true;
            m_nPreviewRefresh = 0;
            break;
        case BackStatus::kImageWaiting:
            if (GetActiveCapture() && GetActiveCapture()->GetState() != CActiveCapture::State::kStarted)
                break;
            m_bCameraReady = true;
            break;
        case BackStatus::kNeedsBlackReference:
            if (!m_bShooting) TakeBlackReference();
            break;
        case BackStatus::kNeedsInitialization:
            if (!m_bShooting && !m_isStartHeld) StartBack();
            break;
        case BackStatus::kNotReady:
        case BackStatus::kNoBack:
            m_bCameraReady = false;
            break;
        case BackStatus::kSettingsTakenOver: {
            // The settings were changed at the camera, so the description follows them. The next
            // shot would otherwise use the old exposure.
            const CCamera::CaptureSettings settings = m_pCamera->ExportCaptureSettings(m_preferences);
            description.SetAperture(settings.aperture);
            description.SetExposure(settings.shutter);
            description.SetISO(settings.exposureScale);
            break;
        }
        default:
            break;
    }
}

void CCaptureFlow::TakeBlackReference() {
    const CPlanesLease planes(*m_pCamera);
    // The exposure is set first, because the black calibration is prepared for it.
    m_pCamera->SetShutterIndexCode(m_imageData.GetDescription()->GetExposure());
    m_pCamera->PrepareBlackCalibration(planes, m_imageData.GetProgress());
}

void CCaptureFlow::StartBack() {
    // Tells others that the back is starting for as long as this method runs, and is taken back on
    // each way out.
    const ScopedValue starting(m_isStartingBack, true);
    const CPlanesLease planes(*m_pCamera);
    if (CDevice* device = m_pDeviceManager ? m_pDeviceManager->GetSelectedDevice() : nullptr) {
        m_pDeviceManager->RefreshDeviceFolder(*device);
    }
    m_pCamera->InitializeBack(planes, m_imageData.GetProgress());
    // A back that refuses the body says so at the next capture.
    const std::uint32_t back = m_pCamera->GetProtocol()->GetSerialNumber();
    (void)m_pCamera->SetCameraBody(m_preferences.GetCameraTypeOf(back), false);
}

// --- Other gains ---

NeutralizeResult CCaptureFlow::SetCameraGain(NeutralGains& gains, NeutralGains& previous, bool findTarget,
                                             double x, double y) {
    // Changes the gains of the picture shown and develops it again. With x at 0 or more they are
    // measured at that point, and with a negative x the given gains are used. `previous` gets the
    // gains from before, for a caller that wants to return to them.
    if (!IsCaptureShown()) return NeutralizeResult::kNotACapture;
    if (!m_pCamera || m_bShooting) return NeutralizeResult::kFailed;
    // The file is about to be rewritten. The end of a job may ask a question, whose message loop can bring
    // another picture.
    const CFileSpec picked = GetCurrentImageSpec();
    WaitForConversions(*m_pTaskManager, picked);
    if (!IsCurrentImage(picked)) return NeutralizeResult::kFailed;
    const CPlanesLease planes(*m_pCamera);
    StopFullImageReader();
    // With the pixel correction switched on, only the camera's neutral is set. The file isn't
    // rewritten, and `previous` stays as the caller passed it.
    if (m_pPixelCorrection->IsEnabled()) {
        m_pCamera->SetNeutralFromPoint(planes, gains, false, x, y);
        return NeutralizeResult::kOK;
    }
    if (!gStreamFactory->FileExists(picked)) return NeutralizeResult::kFailed;

    const CMutexProtector lock(GetRawFileLock());
    const CapturePointer capture = CreateActiveCapture(m_captures.MakeId(), picked, GetCaptureKind(), true);
    if (!LoadIntoCamera(planes, capture->GetRawFile())) return NeutralizeResult::kFailed;
    // Only after the capture could be loaded. If that fails, the file hasn't changed and what is
    // remembered of it still holds.
    ForgetCaptures(picked);
    // Has to be read before the new gains are set. If the camera has none, the gains passed in
    // take their place.
    previous = m_pCamera->GetPreviewGains().value_or(gains);
    bool measured = true;
    if (x >= 0) {
        // Only a search for a target can count as not found. The picture is developed even then,
        // and the caller learns it from kNoChart at the end.
        measured = m_pCamera->SetNeutralFromPoint(planes, gains, findTarget, x, y) || !findTarget;
    } else {
        m_pCamera->SetPreviewGains(planes, gains[0], gains[1], gains[2]);
    }
    const NeutralizeResult developed =
        CatchDiskFull([&] { return Redevelop(planes, capture->GetRawFile()); });
    if (developed != NeutralizeResult::kOK) return developed;

    if (picked.IsTempFile()) m_captures.Add(capture);
    const bool opened = OpenInFileScanner(picked, true);
    if (ProcessesAtOnce(*capture)) m_captures.Start(planes, capture);
    RefreshInBrowser(picked, true);
    RefreshDetailViews();
    if (!opened) return NeutralizeResult::kFailed;
    return measured ? NeutralizeResult::kOK : NeutralizeResult::kNoChart;
}

// The camera holds the file's capture. Afterwards the file is unprocessed.
NeutralizeResult CCaptureFlow::Redevelop(const CPlanesLease& planes, CRawImageFile& file) {
    // The camera stores its capture in the file again, and its rows go through the preview chain
    // on the way. Geometry and chain must be ready before that. The chain is flushed before the
    // result is looked at, so that a failure leaves no rows behind in it.
    UpdatePreviewGeometry();
    BuildPreviewChain();
    const ScopedValue developing(m_bDeveloping, true);
    const CaptureResult result = m_pCamera->WriteCaptureToFile(planes, &file, nullptr);
    FlushPreviewChain();
    if (result != CaptureResult::kOK) return ToNeutralizeResult(result);
    m_bLoadedProcessed = false;
    m_bCurrentUnprocessed = true;
    file.InvalidateThumbnail();
    if (!WritePreviews(file)) return NeutralizeResult::kFailed;
    // Comes after WritePreviews, which has saved the file by then.
    CompactUnprocessed(file);
    return NeutralizeResult::kOK;
}

// The planes may hold live video or another capture by now.
WhiteResult CCaptureFlow::UseAsCustomWhite(CProgress& progress) {
    if (!m_pCamera || m_bShooting) return WhiteResult::kNotDone;
    if (!IsCaptureShown()) return WhiteResult::kNotWhite;
    CRawImageFile file(GetCurrentImageSpec());
    const std::optional<CSourceInfo> source = file.ReadSourceInfo();
    if (!source || !IsOfConnectedBack(*source)) return WhiteResult::kNotWhite;
    const CDateTime present = m_pCamera->GetDateOfCustomWhite(m_pCamera->GetBackVersions().serial);
    // What it has to even out is in the camera's calibration already.
    if (m_pCamera->HasCustomWhite() && source->GetDateTime().IsEqual(present)) return WhiteResult::kOK;
    // The picture was evened out with the custom white whose date it carries. If that isn't the
    // present one, the two can't be combined.
    if (!file.ReadCustomWhite().IsEqual(present)) return WhiteResult::kOtherWhite;
    const CPlanesLease planes(*m_pCamera);
    // The custom white is added to the back's calibration, which another back's picture may have driven out.
    if (!m_pCamera->PrepareCapture(planes, CaptureType::kSingleShot)) return WhiteResult::kNoBack;
    // Follows PrepareCapture, so that the right calibration is there when the picture's own planes
    // are loaded.
    if (!LoadIntoCamera(planes, file)) return WhiteResult::kNotWhite;
    return m_pCamera->ApplyCustomWhite(planes, source->GetDateTime(), &progress);
}

NeutralizeResult CCaptureFlow::ApplyNeutralGainsToFile(CRawImageFile& file, const NeutralGains& gains,
                                                       CProgress& progress,
                                                       const std::function<bool()>& alsoChange) {
    progress.SetFraction(0);
    if (file.GetSourceKind() != RawSourceKind::kCameraCapture) return NeutralizeResult::kNotACapture;
    // Unlike SetCameraGain this doesn't wait for a conversion, but refuses at once. The file may
    // be any camera capture, not just the one shown.
    if (!m_pCamera || m_bShooting || IsBeingConverted(*m_pTaskManager, file.GetFileSpec()))
        return NeutralizeResult::kFailed;
    const CPlanesLease planes(*m_pCamera);
    if (IsCurrentImage(file.GetFileSpec())) StopFullImageReader();
    if (file.LoadInfo() != RawFileStatus::kOK || !LoadIntoCamera(planes, file)) {
        return NeutralizeResult::kFailed;
    }
    m_pCamera->SetPreviewGains(planes, gains[0], gains[1], gains[2]);
    progress.SetFraction(0.5);

    const CMutexProtector lock(GetRawFileLock());
    // Kept outside the change, because ChangeAtOnce only returns the status of the file. If
    // developing failed with kNoDiskSpace, the caller gets kDiskFull. If it went well and saving
    // failed, the caller gets kFailed.
    CaptureResult developed = CaptureResult::kFailed;
    const auto change = [&] {
        const RawPreview preview = DevelopPreview(planes, file);
        developed = preview.result;
        if (preview.result != CaptureResult::kOK || preview.pixels.empty() ||
            !WritePreviewPair(file, preview.pixels, preview.pixels, preview.width, preview.GetHeight())) {
            return false;
        }
        const CImageSetting* setting = file.GetCurrentSetting();
        // A picture with a setting of its own gets a preview with that correction. Without one,
        // the developed pixels written above remain.
        if (setting && file.RenderPreview(*setting->GetCorrection(), m_imageData, true) != RawFileStatus::kOK)
            return false;
        progress.SetFraction(0.8);
        // The caller's own change comes last and only after a successful save. If it returns
        // false, the whole change counts as failed.
        return file.SaveChanges() == RawFileStatus::kOK && (!alsoChange || alsoChange());
    };
    const NeutralizeResult result = CatchDiskFull([&] {
        if (file.ChangeAtOnce(change) == RawFileStatus::kOK) return NeutralizeResult::kOK;
        return developed == CaptureResult::kOK ? NeutralizeResult::kFailed : ToNeutralizeResult(developed);
    });
    if (result != NeutralizeResult::kOK) return result;
    CompactUnprocessed(file);
    file.InvalidateThumbnail();
    progress.SetFraction(1);
    return result;
}

// Lets the camera store its capture, and takes the preview that it makes on the way.
CCaptureFlow::RawPreview CCaptureFlow::DevelopPreview(const CPlanesLease& planes, CRawImageFile& file) {
    RawPreview preview;
    const auto collect = [&preview](std::int32_t firstRow, std::int32_t rowCount, std::int32_t width,
                                    const std::uint16_t* pixels) {
        if (!pixels) return;
        preview.width = width;
        // Cuts or fills the buffer so that the new rows begin at their place. With a width of 100
        // and a first row of 20 it holds 6000 values, and 10 more rows make 9000. Rows that are
        // sent again replace the old ones and all that followed.
        preview.pixels.resize(3 * std::size_t(width) * firstRow);
        std::transform(pixels, pixels + 3 * std::size_t(width) * rowCount, std::back_inserter(preview.pixels),
                       [](std::uint16_t level) { return level >> 2; });
    };
    CRawProcessor& processor = *m_pCamera->GetRawProcessor();
    const CXRect area = processor.GetActiveRect();
    m_pCamera->SetCaptureRect({collect, CLargeCopy::GetSubsample({area.Width(), area.Height()}), area});
    // Neither the camera nor its processor may keep the sink.
    const ScopeExit restore([&] {
        // The sink refers to the local preview, so it must be gone before this method ends,
        // whatever the result. The camera's request is set first, because the processor is then
        // given the camera's current one.
        SetCameraPreviewRequest();
        processor.SetPreviewSampling(m_pCamera->GetCaptureRect());
    });
    preview.result = m_pCamera->WriteCaptureToFile(planes, &file, nullptr);
    return preview;
}
