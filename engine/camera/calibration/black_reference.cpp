// Taking the black reference, in the way that the dark-correction mode asks for.
#include <cstdlib>

#include "engine/camera/calibration/black_file.h"
#include "engine/camera/camera.h"
#include "engine/camera/capture/shot_waits.h"
#include "engine/camera/device/camera_switches.h"
#include "engine/camera/device/camera_texts.h"
#include "engine/camera/protocol/byte_order.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/streams/stream.h"
#include "engine/rawprocessing/progress_range.h"

namespace {

// Passed to MeasureDarkRows by both TakeDarkPairs and TakeStreamedBlackShot.
constexpr std::int32_t kMeasuredDarkRows = 32;

BlackFileKey GetKey(const CCameraBackProtocol& back, DarkCorrection mode) {
    // A change of firmware makes an older file unusable, just as another back or mode does.
    return {mode, back.GetSerialNumber(), back.GetFirmwareVersion()};
}

// Reads what the processor holds at this moment, so it belongs after the series has been finished
// and measured, and before InstallBlackShot.
BlackShotRecord DescribeDarkPlane(CRawProcessor& processor, std::int32_t readNoise) {
    return {static_cast<std::uint16_t>(readNoise), processor.GetDarkMean(), processor.GetDarkNoise(),
            processor.GetCCDCorrection().GetColumnRamps()};
}

}  // namespace

bool CCamera::IsAutoBlackReference() {
    return GetDarkCorrection() == DarkCorrection::kScaledBlackShot;
}

void CCamera::SetAutoBlackReference(bool on) {
    // Switching off while another mode is set changes nothing. Switching on replaces whatever mode
    // was set, and the reference taken under that mode no longer counts.
    if (!gCameraPreferences || on == IsAutoBlackReference()) return;
    gCameraPreferences->m_nDarkCorrectionMode =
        static_cast<std::uint8_t>(on ? DarkCorrection::kScaledBlackShot : DarkCorrection::kNone);
    SetFlag(kBlackReferenceValid, false);
}

bool CCamera::NeedsBlackReference(std::int32_t shutterIndex) {
    if (!IsSwitchOn(&CCameraPreferences::m_bSubtractBlack)) return false;
    if (!HasBlackReference()) return true;
    // Only the plain black shot depends on the shutter time, because TakePlainBlackShot exposes
    // for the time of the current shutter index. The other modes use fixed times.
    if (GetDarkCorrection() != DarkCorrection::kNone) return false;
    const auto toTime = CCameraBackProtocol::ShutterIndexToTime;
    // Times are compared, not indices, so two indices with the same time can share a reference.
    if (!m_nBlackTemperature || toTime(shutterIndex) != toTime(m_nShutterIndex)) return true;
    const std::optional<std::int16_t> temperature = ReadTemperature();
    // A difference of 1 is tolerated: a reference taken at 20 still serves at 21 but not at 22.
    // Without a reading a new one is taken.
    return !temperature || std::abs(*temperature - *m_nBlackTemperature) > 1;
}

void CCamera::RecordBlackReference(bool succeeded) {
    // A good shot without a temperature reading does not count as valid, as NeedsBlackReference
    // would have nothing to compare with. The earlier temperature is kept in that case, but the
    // flag is cleared.
    const std::optional<std::int16_t> temperature = succeeded ? ReadTemperature() : std::nullopt;
    if (temperature) m_nBlackTemperature = temperature;
    SetFlag(kBlackReferenceValid, temperature.has_value());
}

void CCamera::PrepareBlackCalibration(const CPlanesLease& planes, CProgress* progress) {
    if (m_bBusy || IsLiveVideoOn() || m_nBackStatus == BackStatus::kSensorTooLarge) return;
    if (HoldsOtherSensor()) PrepareCapture(planes, CaptureType::kSingleShot);
    // Checked only now, after PrepareCapture has had its chance to set things up for the other
    // sensor.
    if (!m_pRawProcessor) return;
    const BusyScope busy(*this);
    WaitForPreparation();
    // One that the user asks for is always taken anew.
    (void)TakeBlackReference(m_nBackStatus == BackStatus::kNeedsBlackReference, progress);
}

CaptureResult CCamera::TakeBlackReference(bool mayReuse, CProgress* progress) {
    // The other modes would replace the gain map and the dark reference that newer backs bring along.
    const DarkCorrection mode = IsOldBack() ? GetDarkCorrection() : DarkCorrection::kNone;
    CProgressRange range(progress, 0, 0, 1000);
    // Call this after the valid flag has been updated. The failure flag follows HasBlackReference,
    // not the argument, and a cancel is reported only if the work did not succeed.
    const auto finish = [&](bool succeeded) {
        SetFlag(kBlackReferenceFailed, !HasBlackReference());
        return succeeded             ? CaptureResult::kOK
               : range.CheckCancel() ? CaptureResult::kCancelled
                                     : CaptureResult::kFailed;
    };
    // This asks for the setting itself, because `mode` is kNone on newer backs. If reuse is not
    // allowed, the three frames are passed over and the shot is chosen below.
    if (GetDarkCorrection() == kThreeDarkFrames && mayReuse && GetBackType() == BackType::kBank) {
        const bool succeeded = TakeThreeDarkFrames(range);
        SetFlag(kBlackReferenceValid, succeeded);
        return finish(succeeded);
    }

    BlackShotRecord record;
    const std::unique_ptr<CStream> file = mayReuse ? OpenReusableBlackFile(mode, record) : nullptr;
    const bool isScaled = mode == DarkCorrection::kScaledBlackShot;
    // A scaled reference from a file needs no shot at all. A file for kBlackShotWithSmear still
    // needs a short one, so that case does show progress.
    const bool showsProgress = !(file && isScaled);
    if (showsProgress) StartProgress(progress, CameraText::kTakingBlackReference);
    // The defects that the last black shot added go.
    if (isScaled && HasFlag(kCalibrationsPrepared)) {
        // This has to come before MarkDarkOutliers below, or the marks of successive references
        // would pile up in the gain map.
        LoadOldGainMap(false);
        LoadCustomWhite(GetBackSerial());
    }
    if (file) m_pRawProcessor->InstallBlackShot(file.get(), &record, nullptr);

    bool succeeded = true;
    if (isScaled) {
        if (file) m_pProtocol->SetRebooted(false);
        succeeded = file || TakeLongBlackShot(range);
        if (succeeded && HasFlag(kCalibrationsPrepared)) m_pRawProcessor->MarkDarkOutliers(mode);
    } else if (file || mode == DarkCorrection::kRowTrend || mode == DarkCorrection::kColumnOffsets) {
        // The dark plane of a reused kBlackShotWithSmear file is installed by now; this shot adds
        // the present pattern of the masked rows. The two other modes come here without any file.
        succeeded = TakeStreamedBlackShot(mode, range);
    } else {
        // kBlackShotWithSmear without a usable file takes the whole series. All modes not handled
        // above end in the plain shot.
        succeeded =
            mode == DarkCorrection::kBlackShotWithSmear ? TakeDarkPairs(range) : TakePlainBlackShot(range);
    }
    RecordBlackReference(succeeded);
    const CaptureResult result = finish(succeeded);
    if (showsProgress) EndProgress(progress);
    return result;
}

// The stream stands at the dark plane.
std::unique_ptr<CStream> CCamera::OpenReusableBlackFile(DarkCorrection mode, BlackShotRecord& record) {
    // Just the modes whose series end in WriteBlackFile: TakeDarkPairs and TakeLongBlackShot.
    const bool usesFile =
        mode == DarkCorrection::kBlackShotWithSmear || mode == DarkCorrection::kScaledBlackShot;
    if (!usesFile) return nullptr;
    std::unique_ptr<CStream> file =
        OpenCalibrationFile(kConnectedBack, CalibrationFile::kBlackReference, CalibrationFileUse::kFetch);
    // If no file opens, the zeros fail the parse, so a missing file and a foreign one both end in
    // a null result.
    BlackHeaderBytes header{};
    if (file) file->Read(header.data(), kBlackHeaderSize);
    return ParseBlackHeader(header, GetKey(*m_pProtocol, mode), record) ? std::move(file) : nullptr;
}

// Restores the reference without a shot. If no file matches, everything stays as it was; otherwise
// the present temperature is recorded as that of the reference.
void CCamera::ReinstallBlackFile() {
    BlackShotRecord record;
    const std::unique_ptr<CStream> file = OpenReusableBlackFile(GetDarkCorrection(), record);
    if (!file) return;
    m_pRawProcessor->InstallBlackShot(file.get(), &record, nullptr);
    if (HasFlag(kCalibrationsPrepared)) m_pRawProcessor->MarkDarkOutliers(GetDarkCorrection());
    RecordBlackReference(true);
}

// The handler covers the whole body, so an exception while saving never reaches the series that
// has just succeeded.
void CCamera::WriteBlackFile(DarkCorrection mode, const BlackShotRecord& record, CProgressRange& range) try {
    const auto file =
        OpenCalibrationFile(kConnectedBack, CalibrationFile::kBlackReference, CalibrationFileUse::kWrite);
    if (!file) return;
    const auto header =
        MakeBlackHeader(GetKey(*m_pProtocol, mode), GetHostDateTime(), m_pRawProcessor->GetFrame(), record);
    file->SetLength(0);
    file->Write(header.data(), kBlackHeaderSize);
    constexpr std::size_t blocks = 5;
    const std::span<const std::uint8_t> plane = AsBytes(m_pRawProcessor->GetDarkPlane());
    for (std::size_t i = 0; i < blocks; ++i) {
        // Multiplying before dividing makes the blocks meet without gaps: 1002 bytes are cut at
        // 200, 400, 601 and 801, and the last block ends exactly at 1002. The blocks exist only to
        // move the progress on.
        const std::size_t start = plane.size() * i / blocks;
        range.SetFraction(double(i) / blocks);
        file->Write(&plane[start], static_cast<std::int32_t>(plane.size() * (i + 1) / blocks - start));
    }
    file->Flush();
} catch (...) {
    // The reference is good all the same; only the next start has to take it again.
    DebugLog(kDebugLogAlways, "The black reference could not be saved.");
}

CaptureResult CCamera::TakeDarkShot(ShotKind kind, std::uint32_t exposureTime, CProgressRange& range,
                                    std::int32_t index) {
    // This must stay a named variable; a temporary would be gone before the shot is taken.
    const ExposureTimeScope exposure(*m_pProtocol, exposureTime);
    return TakeShots(kind, true, range, index);
}

// Wakes the body up.
void CCamera::ResendReleaseDelay() {
    (void)m_pProtocol->RefreshCameraSettings(m_pProtocol->GetReleaseDelay());
}

bool CCamera::TakeThreeDarkFrames(CProgressRange& range) {
    // This sample tells the correction which of the frames it gets.
    constexpr std::size_t frameNumberSample = 10;
    ResendReleaseDelay();
    bool succeeded = true;
    for (std::uint16_t frame = 0; frame < 3 && succeeded; ++frame) {
        // The number has to be in the dark plane before each shot, since the frame is processed
        // during it. Frames 0 and 2 have no exposure, frame 1 has 10000. The first failure ends
        // the loop, but the release delay is still sent again.
        m_pRawProcessor->GetDarkPlane()[frameNumberSample] = frame;
        succeeded = TakeDarkShot(ShotKind::kBlack, frame == 1 ? 10000 : 0, range, 0) == CaptureResult::kOK;
    }
    ResendReleaseDelay();
    return succeeded;
}

// Takes three frames: a long one that becomes the dark plane, a raw one without exposure to find
// bright columns in, and an unprocessed one to measure the noise. Each step uses what the
// processor holds from the one before, so they cannot be reordered. A failure or cancel returns
// before the file is touched.
bool CCamera::TakeLongBlackShot(CProgressRange& range) {
    constexpr DarkCorrection mode = DarkCorrection::kScaledBlackShot;
    CRawProcessor& processor = *m_pRawProcessor;
    const auto shoot = [&](std::int32_t low, std::int32_t high, ShotKind kind, std::uint32_t time,
                           std::int32_t index) {
        // The limits are parts of the 1000 steps that TakeBlackReference sets up; the last hundred
        // are left for saving and installing.
        range.SetRange(low, high);
        return TakeDarkShot(kind, time, range, index) == CaptureResult::kOK;
    };
    ResendReleaseDelay();
    if (!shoot(0, 400, ShotKind::kBlack, 15000, kCorrectedDarkFrame)) return false;
    range.SetRange(400, 450);
    processor.FinishDarkSeries(mode, &range);
    if (!shoot(450, 700, ShotKind::kBlack, 0, kRawDarkFrame)) return false;
    processor.DetectBrightColumns();
    if (!shoot(700, 900, ShotKind::kUnprocessed, 0, 0)) return false;
    ResendReleaseDelay();
    if (range.CheckCancel()) return false;

    // The last frame has no dark signal, only the noise of reading.
    double readNoise = 0;
    processor.GetCCDCorrection().MeasureDarkStatistics(&readNoise);
    // Adding 0.5 rounds to the nearest whole number, so a noise of 3.6 is stored as 4.
    const BlackShotRecord record = DescribeDarkPlane(processor, static_cast<std::int32_t>(readNoise + 0.5));
    range.SetRange(900, 1000);
    // The file receives the dark plane as it stands before InstallBlackShot works on it.
    WriteBlackFile(mode, record, range);
    processor.InstallBlackShot(nullptr, &record, &range);
    return true;
}

// Four frames of a second, each less one without exposure.
bool CCamera::TakeDarkPairs(CProgressRange& range) {
    constexpr DarkCorrection mode = DarkCorrection::kBlackShotWithSmear;
    constexpr std::int32_t frames = 8;
    CRawProcessor& processor = *m_pRawProcessor;
    // Unlike in ResendReleaseDelay, the answer counts here: without it the series does not begin.
    if (m_pProtocol->RefreshCameraSettings(m_pProtocol->GetReleaseDelay()) != BackResult::kOK) return false;
    AllocateCaptureBuffers();
    std::int32_t levelSum = 0;
    for (std::int32_t i = 0; i < frames; ++i) {
        // Frames 0, 2, 4 and 6 are exposed and the others are not. The shot index passed on runs
        // from 1 to 8.
        const bool isExposed = i % 2 == 0;
        // Whole-number division still leaves no gap: frame 0 covers 0 to 112 and frame 1 covers
        // 112 to 225.
        range.SetRange(i * 900 / frames, (i + 1) * 900 / frames);
        if (TakeDarkShot(ShotKind::kBlack, isExposed ? 1000 : 0, range, i + 1) != CaptureResult::kOK)
            return false;
        const std::int32_t level = processor.MeasureCCDDarkStatistics();
        // Only the four unexposed frames give the read noise. Their sum is divided by 4 and
        // rounded down below, so 43 gives 10.
        if (!isExposed) levelSum += level;
        if (i == 0) processor.GetCCDCorrection().MeasureDarkRows(mode, kMeasuredDarkRows);
    }
    processor.FinishDarkSeries(mode, nullptr);
    FreeSecondCaptureBuffer();
    SetBodyTiming(m_nBodyTiming);

    BlackShotRecord record = DescribeDarkPlane(processor, levelSum / (frames / 2));
    // The header stores no ramps for this mode. Clearing them makes the record installed now agree
    // with one read back from the file.
    record.ramps.clear();
    range.SetRange(900, 1000);
    WriteBlackFile(mode, record, range);
    processor.InstallBlackShot(nullptr, &record, &range);
    return true;
}

bool CCamera::TakePlainBlackShot(CProgressRange& range) {
    if (m_nBackStatus == BackStatus::kNoBack) return false;
    if (m_nCameraBody != kBodyNone) {
        SendCameraBody();
        if (m_nCameraBody == kBodyGeneric) SetBodyTiming(m_nBodyTiming);
        // The exposure is that of the coming picture, which is why a new shutter time calls for a
        // new reference. With no camera body the time is left alone.
        m_pProtocol->SetExposureTime(CCameraBackProtocol::ShutterIndexToTime(m_nShutterIndex));
    }
    return TakeShots(ShotKind::kBlack, true, range, 0) == CaptureResult::kOK;
}

// Only the pattern of the masked rows is wanted.
bool CCamera::TakeStreamedBlackShot(DarkCorrection mode, CProgressRange& range) {
    ResendReleaseDelay();
    range.SetRange(200, 1000);
    const bool succeeded = TakeDarkShot(ShotKind::kUnprocessed, 0, range, 0) == CaptureResult::kOK;
    // Nothing is measured after a failed shot, and no file is written in this mode of working.
    if (succeeded) m_pRawProcessor->GetCCDCorrection().MeasureDarkRows(mode, kMeasuredDarkRows);
    ResendReleaseDelay();
    return succeeded;
}
