// A capture, from the checks before it to its file.
#include "engine/camera/camera.h"
#include "engine/camera/capture/debug_files.h"
#include "engine/camera/device/camera_switches.h"
#include "engine/camera/device/camera_texts.h"
#include "engine/camera/files/capture_file_writer.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/devices/transport/hw_interface.h"
#include "engine/foundation/texts/catalogue.h"
#include "engine/foundation/texts/message_factory.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "engine/rawprocessing/progress_range.h"
#include "engine/rawprocessing/raw_processor.h"

namespace {

// The steps of the progress for a shot, and for writing the file.
constexpr std::int32_t kSteps = 1000;

// The debug value replaces the asked type before RunCapture checks anything, so CanCapture, the
// shot count and the progress follow the test's type. Other test values leave the type alone.
CaptureType ApplyCaptureTest(CaptureType type) {
    const std::uint16_t test = GetDebugValue(DebugValue::kCaptureTest);
    return test == kTestFourShots      ? CaptureType::kFourShot
           : test == kTestSixteenShots ? CaptureType::kSixteenShot
                                       : type;
}

// The codes count downwards: kShotError0 is the upper bound and kShotError3 the lower. A new shot
// error is recognised here only if its value lies between them.
bool IsShotError(CaptureResult result) {
    return result <= CaptureResult::kShotError0 && result >= CaptureResult::kShotError3;
}

// Only a failure to write is worth asking about, as the picture is still in memory then. Without a
// message factory the answer is no, which ends the retry loop in CaptureWithBack.
bool AskToWriteAgain(CaptureResult result) {
    constexpr std::int32_t question = 13;
    const bool writeFailed = result == CaptureResult::kNoDiskSpace || result == CaptureResult::kNotWritten;
    return writeFailed && gMessageFactory && gMessageFactory->AskMessage(kMessCaptureError, question);
}

// Results without a case here leave the text of the last step standing.
void ShowResult(CProgressRange& range, CaptureResult result) {
    const auto show = [&](CameraText text) { range.SetText(GetCameraText(text)); };
    switch (result) {
        case CaptureResult::kOK:
            return show(CameraText::kDone);
        case CaptureResult::kFailed:
            return range.SetText(GetCatalogueText(kMessCaptureError, 1));
        case CaptureResult::kCancelled:
            return show(CameraText::kCancelled);
        case CaptureResult::kNoMemory:
            return show(CameraText::kNoMemory);
        case CaptureResult::kNotPossible:
            return show(CameraText::kNotPossible);
        case CaptureResult::kLightChanged:
            return show(CameraText::kLightChanged);
        case CaptureResult::kMovement:
            return show(CameraText::kMovement);
        case CaptureResult::kSimulationFailed:
            return show(CameraText::kSimulationFailed);
        case CaptureResult::kBlackReferenceNeeded:
            return show(CameraText::kBlackReferenceNeeded);
        default:
            return;
    }
}

}  // namespace

// False means that the back's sensor could not be set up. True doesn't promise that a capture is
// possible: when CanCapture refuses, the planes are ready, but the back gets neither the owed
// settings nor a capture mode.
bool CCamera::PrepareCapture(const CPlanesLease& planes, CaptureType type) {
    if (!m_pProtocol->HasInfo()) return false;
    // On an old back, firmware 6021 still has the shifted margins and 6022 no longer does. Other
    // backs have them with any firmware.
    const bool shiftedMargins = !(IsOldBack() && m_pProtocol->GetControllerFirmware() > 6021);
    // Noted before SetSensorVariant sets the planes up for this sensor, because the question is
    // who held them on entry. The calibrations follow only once the new variant is in place.
    const bool takesPlanesBack = HasFlag(kIdentitySetUp) && HoldsOtherSensor();
    if (!SetSensorVariant(planes, m_pProtocol->GetVariantCode(), shiftedMargins)) return false;
    FollowBackFrame();
    if (takesPlanesBack) {
        PrepareCalibrations(nullptr);
        if (IsOldBack() && !HasBlackReference()) ReinstallBlackFile();
    }
    if (!CanCapture(type)) return true;
    GiveOwedSettings();
    (void)m_pProtocol->SendCaptureMode(IsSeries(type) ? 2 : 1);
    return true;
}

// The order of the tests matters: bodies that cannot be released and a missing back are settled
// first, so that the protocol is asked about its sensor only when a back is there.
bool CCamera::CanCapture(CaptureType type) {
    const bool isImageWaiting = m_nBackStatus == BackStatus::kImageWaiting;
    // The back cannot release these bodies.
    if (m_nCameraBody == kBodyNone || m_nCameraBody == kBodyMamiyaRB || m_nCameraBody == kBodyFlashSync) {
        // With such a body the only picture to be had is one that already waits in the back, and
        // that is a single shot.
        return type == CaptureType::kSingleShot && isImageWaiting;
    }
    if (m_nBackStatus == BackStatus::kNoBack) return IsBackSimulated();
    const CCameraBackProtocol& back = *m_pProtocol;
    const std::int32_t variant = back.GetVariantCode();
    // One factor is widened to 64 bits before the multiplication, so that the pixel count of a
    // large sensor cannot overflow.
    if (GetMaxRawPixels() < std::int64_t{back.GetSensorWidth(variant)} * back.GetSensorHeight(variant))
        return false;
    // A waiting image stands in for a ready back, since it needs no exposure.
    if (!(IsBackReady() || isImageWaiting) || !back.CanTakePictures()) return false;
    return IsSeries(type) ? back.CanTakeSeries()
                          : type == CaptureType::kSingleShot || type == CaptureType::kRegionPreview;
}

// Wraps RunCapture: it turns a plain failure into a more exact result, applies a late cancel,
// judges the series and shows the outcome. Failures then leave through the clean-up at the end,
// while usable pictures return before it and keep their buffers.
CaptureResult CCamera::Capture(const CPlanesLease&, CaptureType type, CRawImageFile* destination,
                               std::int32_t shutterIndex, CProgress* progress) {
    // This must come before BusyScope, so that a nested call leaves without touching the running
    // capture's state.
    if (m_bBusy) return CaptureResult::kFailed;
    const BusyScope busy(*this);
    CProgressRange range(progress, 0, 0, INT32_MAX);
    // Remembered now because CaptureWithBack sets the status to kReady once it has released the
    // image, and the tests below would then take the capture for a fresh shot.
    const bool isImageWaiting = m_nBackStatus == BackStatus::kImageWaiting;

    CaptureResult result = RunCapture(ApplyCaptureTest(type), destination, shutterIndex, range);
    // Only the general kFailed is refined; a result that already names its cause stays. When the
    // transport was both busy and given up, the second test wins and the capture counts as
    // cancelled.
    if (const CHWInterface* transport = GetTransport(); transport && result == CaptureResult::kFailed) {
        if (transport->WasBusy()) result = CaptureResult::kBackBusy;
        if (transport->WasGivenUp()) result = CaptureResult::kCancelled;
    }
    // Replaces whatever result the fetch gave, even kOK. CaptureWithBack doesn't release the image
    // after a kOK without a black reference, so it can be fetched again once there is one.
    if (isImageWaiting && !HasBlackReference()) result = CaptureResult::kBlackReferenceNeeded;
    // A cancel that arrives after the last step still counts, and the images stored in the back
    // are discarded with it.
    if (result == CaptureResult::kOK && range.CheckCancel()) {
        result = CaptureResult::kCancelled;
        m_pProtocol->DiscardStoredImages();
    }
    if (result == CaptureResult::kOK) result = JudgeSeries();
    // Otherwise ApplyCaptureTest would go on replacing the type of the captures after the
    // cancelled one.
    if (result == CaptureResult::kCancelled && IsCaptureTestOn()) SetDebugValue(DebugValue::kCaptureTest, 0);
    // A waiting image that fails leaves the progress text as it is; a fresh shot shows its result
    // either way.
    if (result != CaptureResult::kOK || !isImageWaiting) ShowResult(range, result);
    m_pProtocol->FlushTrace();

    // Movement and changed light have been shown by now, but there is a picture, so the caller
    // gets kOK. The verdict lives on in the state that JudgeSeries gave m_CaptureInfo.
    if (result == CaptureResult::kOK || result == CaptureResult::kLightChanged ||
        result == CaptureResult::kMovement) {
        return CaptureResult::kOK;
    }
    FreeSecondCaptureBuffer();
    // Nobody must wait for a shot that will not come.
    if (m_CaptureInfo.GetState() == CaptureState::kWaitingForShot)
        m_CaptureInfo.SetState(CaptureState::kNoData);
    // The sixteen-shot test reports success even after a failure. A cancel that cleared the debug
    // value above still comes through as kCancelled.
    return GetDebugValue(DebugValue::kCaptureTest) == kTestSixteenShots ? CaptureResult::kOK : result;
}

// A chain in which each step runs only while the result is still kOK: check, repair of the back's
// calibration, calibration and body, black reference, start, exposure. Nothing is allocated for
// the capture before BeginCapture, so a cancel in the repair steps can simply return.
CaptureResult CCamera::RunCapture(CaptureType type, CRawImageFile* destination, std::int32_t shutterIndex,
                                  CProgressRange& range) {
    CaptureResult result = CheckCapture(type, shutterIndex);
    const CFileSpec file = destination ? destination->GetFileSpec() : CFileSpec();
    // Runs even when the check has failed. A region preview or a missing destination empties the
    // names, so that no debug copy goes under the name of an earlier capture.
    NameDebugFiles(destination && type != CaptureType::kRegionPreview ? &file : nullptr);
    // After a cancelled copy of its calibration, the back would be useless until its next restart.
    if (result == CaptureResult::kOK && GetBackType() == BackType::kBank && HasFlag(kCalibrationCopyFailed)) {
        WaitForPreparation();
        SetFlag(kCalibrationCopyFailed, false);
        SetFlag(kCalibrationsPrepared, false);
        SetUpBankIdentity(range.GetProgress());
        if (range.CheckCancel()) return CaptureResult::kCancelled;
    }
    if (result == CaptureResult::kOK && HasFlag(kCalibrationCopyStopped)) {
        SetFlag(kCalibrationsPrepared, false);
        CopyCalibrationOfOldBack(range.GetProgress());
        if (range.CheckCancel()) return CaptureResult::kCancelled;
    }
    if (result == CaptureResult::kOK) result = CheckCalibrationAndBody();
    // Old backs have kinds of their own, which a plain dark frame doesn't replace.
    const bool isImageWaiting = m_nBackStatus == BackStatus::kImageWaiting;
    // Decides only about a missing reference. One that failed earlier is taken again on any kind
    // of back, and backs that are not old get a missing one later, in TakeBlackBeforeShot.
    const bool needsOldKind = IsOldBack() && !isImageWaiting && !IsBackSimulated();
    if (result == CaptureResult::kOK &&
        (HasFlag(kBlackReferenceFailed) || (needsOldKind && NeedsBlackReference(shutterIndex))))
        result = TakeBlackReference(true, range.GetProgress());
    // An image that waits in the back is a single shot, whatever was asked for.
    if (isImageWaiting) type = CaptureType::kSingleShot;
    // Comes after the type was narrowed to a single shot, because the processor's shot count and
    // the capture info are set from it.
    if (result == CaptureResult::kOK) result = BeginCapture(type, destination, shutterIndex);
    if (result != CaptureResult::kOK) return result;
    // Asked before the back status, since a simulated back may go with kNoBack, which would
    // otherwise be a failure.
    if (IsBackSimulated()) return CaptureSimulated(type, range);
    return m_nBackStatus == BackStatus::kNoBack ? CaptureResult::kFailed
                                                : CaptureWithBack(type, shutterIndex, range);
}

// Looks without changing anything, from lasting obstacles to passing ones.
CaptureResult CCamera::CheckCapture(CaptureType type, std::int32_t shutterIndex) {
    if (IsLiveVideoOn()) return CaptureResult::kNotPossible;
    if (m_nBackStatus == BackStatus::kSensorTooLarge || !m_pRawProcessor) return CaptureResult::kImpossible;
    if (::IsBusy(m_nBackStatus)) return CaptureResult::kBackBusy;
    if (!CanCapture(type)) return CaptureResult::kNotPossible;
    // With the dark correction off, a missing reference is reported instead of being taken
    // unasked. After a failed one the check lets the capture through, because RunCapture takes the
    // reference again.
    const bool isManual = GetDarkCorrection() == DarkCorrection::kNone && !HasFlag(kBlackReferenceFailed);
    return isManual && NeedsBlackReference(shutterIndex) ? CaptureResult::kBlackReferenceNeeded
                                                         : CaptureResult::kOK;
}

// Clears what the former capture left, then makes sure that the calibrations fit the back as it is
// now.
CaptureResult CCamera::CheckCalibrationAndBody() {
    m_nProcessingFlags = kProcessingDefault;
    // From here until Init in BeginCapture there is no processor to be found, so CreateFull cannot
    // develop the planes while they are being prepared.
    m_CaptureInfo.SetRawProcessor(nullptr);
    // The back is asked for its status only if the calibrations count as prepared. A restart since
    // then makes that flag untrue, and it must fall before PrepareCalibrations is called.
    if (BackStatusReport status;
        HasFlag(kCalibrationsPrepared) &&
        m_pProtocol->GetStatus(CCameraBackProtocol::kStatusInterval, status) == BackResult::kOK &&
        status.Has(kBackRebooted)) {
        SetFlag(kCalibrationsPrepared, false);
    }
    FreeSecondCaptureBuffer();
    PrepareCalibrations(nullptr);
    // m_calibrationResult is read below and is final only when the preparation has ended.
    WaitForPreparation();
    if (IsBackSimulated()) return CaptureResult::kOK;
    if (m_calibrationResult != CaptureResult::kOK) return m_calibrationResult;
    return IsBodyRefused() ? CaptureResult::kBodyRefused : CaptureResult::kOK;
}

// Readies the processor, the buffers and the capture info, in this order. The state comes last:
// CreateFull waits for as long as it is kWaitingForShot, and whoever leaves early after that must
// reset it, as Capture does.
CaptureResult CCamera::BeginCapture(CaptureType type, CRawImageFile* destination, std::int32_t shutterIndex) {
    if (!m_pRawProcessor) return CaptureResult::kNoMemory;
    CRawProcessor& processor = *m_pRawProcessor;
    if (m_exposureScale) SetExposureScale(*m_exposureScale);
    processor.SetPreviewGains({m_neutralGains[0], m_neutralGains[1], m_neutralGains[2]});
    processor.BeginCapture(GetShotCount(type),
                           IsBackSimulated() ? m_nSensorVariant : m_pProtocol->GetVariantCode(),
                           &m_CaptureRect, 0.0);
    AllocateCaptureBuffers();
    // A failed allocation shows only as an empty buffer.
    if (GetCaptureBuffer().empty()) return CaptureResult::kNoMemory;
    m_CaptureInfo.Init(destination, type, shutterIndex, &processor);
    m_CaptureInfo.SetState(CaptureState::kWaitingForShot);
    m_heldCapture = 0;
    return CaptureResult::kOK;
}

// Exposes or fetches, then stores, then settles what happens to the back's own copy of a waiting
// image.
CaptureResult CCamera::CaptureWithBack(CaptureType type, std::int32_t shutterIndex, CProgressRange& range) {
    if (!IsOldBack() || BodyHasShutterControl()) m_nProcessingFlags |= kProcessingSmoothMicroSteps;
    // Later developments of the edition back's captures estimate none either.
    if (m_pRawProcessor->GetCalibrationKind() >= 2 || m_pProtocol->GetVariantCode() == kSensorEdition)
        m_nProcessingFlags |= kProcessingNoCrosstalkEstimate;
    const bool isImageWaiting = m_nBackStatus == BackStatus::kImageWaiting;
    const bool needsBlack = !isImageWaiting && NeedsBlackReference(shutterIndex);
    // On sensors below kSensor16M a region preview is stored in a file like any other capture.
    const bool isPreviewOnly =
        type == CaptureType::kRegionPreview && m_pProtocol->GetVariantCode() >= kSensor16M;
    // With a black frame and a shot count of 4 this is 1000 + 2000 + 4000 = 7000. The black frame
    // fills 0 to 1000, the shots 1000 to 6000, and StoreCapture the last 1000.
    const std::int32_t steps =
        kSteps + (needsBlack ? 2 * kSteps : 0) + (isPreviewOnly ? 0 : GetShotCount(type) * kSteps);
    StartProgress(range.GetProgress(), CameraText::kPreparing, steps);

    if (m_nCameraBody == kBodyGeneric) SetBodyTiming(m_nBodyTiming);
    m_pProtocol->SetExposureTime(CCameraBackProtocol::ShutterIndexToTime(shutterIndex));
    CaptureResult result = needsBlack ? TakeBlackBeforeShot(shutterIndex, range) : CaptureResult::kOK;
    range.SetRange(needsBlack ? kSteps : 0, isPreviewOnly ? steps : steps - kSteps);
    if (result == CaptureResult::kOK && type == CaptureType::kSixteenShot &&
        GetBackType() == BackType::kBank) {
        result = WaitForStillScene(range);
    }
    // The kinds of shots begin like the types of captures.
    if (result == CaptureResult::kOK)
        result = TakeShots(static_cast<ShotKind>(type), !isImageWaiting, range, 0);
    // Sent after every series, also one that failed or was cancelled.
    if (IsSeries(type)) (void)m_pProtocol->SetExtraShotTime(20);
    if (result == CaptureResult::kOK && !isPreviewOnly) {
        // Only a bank back keeps a picture that was taken at the camera.
        const bool mayAsk = isImageWaiting ? GetBackType() != BackType::kBank : m_isAttended;
        // Another folder is looked for only after kNotWritten, not when the disk is full.
        const auto hasOtherFolder = [&] {
            return result == CaptureResult::kNotWritten && m_findOtherFolder &&
                   m_CaptureInfo.GetDestination() && m_findOtherFolder(*m_CaptureInfo.GetDestination());
        };
        // Stores at least once. The search for another folder comes before the question, so the
        // user is asked only when it has not helped.
        do {
            result = StoreCapture(range, steps);
        } while (hasOtherFolder() || (mayAsk && AskToWriteAgain(result)));
    }
    if (!isImageWaiting) return result;

    // The back's copy goes only when the file is whole. A spoilt one would block those after it for ever.
    const bool isDone = result == CaptureResult::kOK ? HasBlackReference() : IsShotError(result);
    // An image that could not be written, or has no black reference yet, stays in the back for
    // another fetch.
    if (isDone) m_pProtocol->ReleaseFetchedImage();
    // Whoever captures before the next poll wants a picture of its own.
    if (isDone) m_nBackStatus = BackStatus::kReady;
    if (result == CaptureResult::kOK) ShowHeldImagePreview();
    return result;
}

// Needs the progress to begin with 1000 steps for it, as CaptureWithBack plans. A failure is
// recorded too, so that the next capture knows of it.
CaptureResult CCamera::TakeBlackBeforeShot(std::int32_t shutterIndex, CProgressRange& range) {
    SetShutterIndex(shutterIndex);
    range.SetText(GetCameraText(CameraText::kTakingBlackReference));
    range.SetRange(0, kSteps);
    const CaptureResult result = TakeShots(ShotKind::kBlack, true, range, 0);
    RecordBlackReference(result == CaptureResult::kOK);
    return result;
}

// Takes position frames until two in a row match; after five the series is taken anyway.
CaptureResult CCamera::WaitForStillScene(CProgressRange& range) {
    // Takes the first 1000 steps of the shots' range: 1000 to 2000 after a black frame, otherwise
    // 0 to 1000.
    CProgressRange start(range.GetProgress(), 0, range.GetLow(), range.GetLow() + kSteps);
    for (std::int32_t frame = 0; frame < 5; ++frame) {
        const CaptureResult result = TakeShots(ShotKind::kPosition, true, start, frame);
        // Only kShotError2 leads to another frame. Success, a cancel and the other errors end the
        // wait at once.
        if (result != CaptureResult::kShotError2) return result;
    }
    return CaptureResult::kOK;
}

SimulationResult CCamera::LoadSimulatedShot(CRawProcessor&, CProgressRange&) {
    return SimulationResult::kNotAvailable;
}

SimulationResult CCamera::LoadSimulatedMultiShot(CRawProcessor&, CProgressRange&, std::int32_t) {
    return SimulationResult::kNotAvailable;
}

CaptureResult CCamera::CaptureSimulated(CaptureType type, CProgressRange& range) {
    const bool isVariant = IsSwitchOn(&CCameraPreferences::m_bCaptureVariant);
    // The plain simulation has 2000 steps, loading from 0 to 1000 and storing from 1000 to 2000.
    // The variant has 1000, all of them for storing, so its loading range is 0 to 0.
    const std::int32_t steps = isVariant ? kSteps : 2 * kSteps;
    StartProgress(range.GetProgress(),
                  isVariant ? CameraText::kSimulatedVariant : CameraText::kSimulatedCapture, steps);
    range.SetRange(0, steps - kSteps);
    range.SetText(GetCameraText(!IsSeries(type)                  ? CameraText::kSingleShot
                                : type == CaptureType::kFourShot ? CameraText::kFourShot
                                                                 : CameraText::kSixteenShot));
    const SimulationResult result = IsSeries(type)
                                        ? LoadSimulatedMultiShot(*m_pRawProcessor, range, GetShotCount(type))
                                        : LoadSimulatedShot(*m_pRawProcessor, range);
    if (result == SimulationResult::kOK) return StoreCapture(range, steps);
    // A simulation that is not available counts as a plain failure; only one that went wrong has a
    // result of its own.
    return result == SimulationResult::kFailed ? CaptureResult::kSimulationFailed : CaptureResult::kFailed;
}

// Uses the 1000 steps before the end. The range is set anew on each call, so the bar goes back
// when CaptureWithBack stores again, and it reaches the end even after a failure.
CaptureResult CCamera::StoreCapture(CProgressRange& range, std::int32_t end) {
    range.SetRange(end - kSteps, end);
    const CaptureResult result = SaveProcessedCapture(*this, m_CaptureInfo.GetDestination(), range, true);
    range.SetPosition(end);
    range.SetText("");
    return result;
}

// Movement outranks changed light: once it is found, the brightness loop doesn't start. That loop
// begins at shot 1, so a single shot is judged by the motion check alone.
CaptureResult CCamera::JudgeSeries() {
    CaptureState state =
        m_pRawProcessor->CheckMotionAmount() ? CaptureState::kImageReady : CaptureState::kMoved;
    for (std::int32_t shot = 1; shot < m_pRawProcessor->GetShotCount() && state == CaptureState::kImageReady;
         ++shot) {
        if (!m_pRawProcessor->CheckShotBrightness(shot)) state = CaptureState::kLightChanged;
    }
    // The result says kDone for a good capture, but the state must be kImageReady, from which
    // CreateFull starts. CreateFull also develops kMoved and leaves kLightChanged as it is.
    m_CaptureInfo.SetResult(state == CaptureState::kImageReady ? CaptureState::kDone : state);
    m_CaptureInfo.SetState(state);
    if (state == CaptureState::kImageReady) return CaptureResult::kOK;
    return state == CaptureState::kMoved ? CaptureResult::kMovement : CaptureResult::kLightChanged;
}
