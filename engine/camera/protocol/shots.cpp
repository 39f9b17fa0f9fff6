// Starting a shot and following it to its end.
#include <algorithm>

#include "common/clock.h"
#include "engine/camera/pages/bank_pages.h"
#include "engine/camera/pages/edition_pages.h"
#include "engine/camera/protocol/byte_order.h"
#include "engine/camera/protocol/camera_back_protocol.h"

namespace {

// Shorter times are made by the body's shutter alone.
constexpr std::uint32_t kShortestIntegration = 125;
constexpr std::uint32_t kSeriesStepTime = 900;

BackResult GetShotError(std::uint32_t bits) {
    if (bits & 2) return BackResult::kShotError1;
    if (bits & 1) return BackResult::kShotError0;
    if (bits & 4) return BackResult::kShotError2;
    return bits & 8 ? BackResult::kShotError3 : BackResult::kOK;
}

std::uint8_t GetSequenceType(BackShot kind, bool sixteenShots) {
    using Page = CModePageCapture;
    if (kind == BackShot::kSeries) return sixteenShots ? Page::kSixteenShot : Page::kFourShot;
    return kind == BackShot::kBlack ? Page::kBlackShot : Page::kSingleShot;
}

}  // namespace

std::uint32_t CCameraBackProtocol::ShutterIndexToTime(std::int32_t index) {
    constexpr std::int32_t firstLongIndex = 22;
    static constexpr std::uint32_t times[] = {157,  198,  250,   315,   397,   500,   650,   794,
                                              1000, 1299, 1587,  2000,  2520,  3175,  4000,  5040,
                                              6350, 8000, 10079, 12699, 16000, 20158, 25398, 32000};
    const bool isLong = index >= firstLongIndex && index - firstLongIndex < std::ssize(times);
    return isLong ? times[index - firstLongIndex] : kShortestIntegration;
}

std::uint32_t CCameraBackProtocol::GetShotDuration(bool series) const {
    const std::uint32_t duration = m_releaseDelay + m_exposureTime;
    if (!Is(BackType::kOld)) return duration;
    return duration + 51 + (HasFirmware(5012) ? 0 : m_extraShotTime) + (series ? kSeriesStepTime : 0) + 100;
}

BackResult CCameraBackProtocol::WriteShotSettings(BackShot kind, const ShotRequest& request) {
    if (HasNoImageDirectory()) return BackResult::kUnavailable;
    const BackResult result = Is(BackType::kOld)    ? WriteOldShotSettings(kind)
                              : Is(BackType::kBank) ? WriteBankShotSettings(kind, request)
                                                    : WriteEditionShotSettings(kind);
    if (!IsAccepted(result)) return result;
    m_shotStart = GetTickCount();
    m_shotEnd = *m_shotStart + GetShotDuration(kind == BackShot::kSeries);
    m_nTransferState = TransferState::kImage;
    m_events.remoteExposure = false;
    return result;
}

BackResult CCameraBackProtocol::WriteOldShotSettings(BackShot kind) {
    const bool isBlack = kind == BackShot::kBlack;
    std::array<std::uint8_t, 5> block{0, 0, 0, 0, isBlack};
    WriteLittleEndian(block, 0, 4, m_exposureTime);
    BackResult result = BackResult::kOK;
    if (HasFirmware(6000)) {
        result = SendNumberedCommand(kOldExposureTime, block);
    } else if (HasFirmware(5019, 5026) && !isBlack) {
        result = SendNumberedCommand(kOldLongExposureTime, std::span(block).first(4));
    } else {
        const std::uint32_t time = std::min(m_exposureTime, 30000u);
        result = SendOldBytes(isBlack ? kOldBlackExposureTime : kOldExposureTime,
                              {ByteOf(time, 1), ByteOf(time, 0)});
    }
    // The last status may still announce the image before this one.
    m_statusPoll.Clear();
    return result == BackResult::kOK ? SendNumberedCommand(kOldExpose, {}, !HasFirmware(5021, 5026)) : result;
}

void CCameraBackProtocol::SetShotTimes(CModePageCapture& page) const {
    const std::uint32_t time = std::max(m_exposureTime, kShortestIntegration);
    const std::int64_t postDelay = (std::int64_t{time} - 500) * 450 / 1500 + 50;
    page.Set(page.kExposureTime, time + (HasFirmware(119) ? 0 : m_releaseDelay));
    page.Set(page.kPreDelay, m_releaseDelay);
    page.Set(page.kPostDelay, static_cast<std::uint32_t>(std::clamp<std::int64_t>(postDelay, 50, 500)));
    const std::int32_t variant = GetVariantCode();
    if (variant == kSensor16M || variant == kSensor22M) {
        const std::uint16_t endLine = variant == kSensor16M ? 4108 : 5468;
        page.SetAll(page.kCrop, std::array<std::uint16_t, 4>{37, 28, 4117, endLine});
    }
}

BackResult CCameraBackProtocol::WriteBankShotSettings(BackShot kind, const ShotRequest& request) {
    if (m_Body.sync == BodySync::kSendSettings) {
        if (const BackResult result = SyncCameraBody(true); result != BackResult::kOK) return result;
    }
    const bool isSeries = kind == BackShot::kSeries;
    if (!isSeries || request.index < 1) {
        CModePageCapture page;
        if (ReadModePage(page) != BackResult::kOK) return BackResult::kFailed;
        SetShotTimes(page);
        page.Set(page.kFlashRechargeTime, isSeries ? std::min(m_flashRechargeTime, 65535u) : 0);
        page.Set(page.kSequenceType, GetSequenceType(kind, request.sixteenShots));
        page.Set(page.kShotIndex, 0);
        m_imageHeld = request.previewScale >= 1;
        if (m_imageHeld) page.Set(page.kPreviewScale, request.previewScale);
        if (const BackResult result = WriteModePage(page); result != BackResult::kOK) return result;
        m_digitalBody.pending = false;
    }
    return SetArmImage(m_imageByteCount, request.firstArmFlag, request.secondArmFlag, request.index);
}

BackResult CCameraBackProtocol::WriteEditionShotSettings(BackShot kind) {
    CModePageMarloCapture page;
    if (ReadModePage(page) != BackResult::kOK) return BackResult::kUnavailable;
    const bool waitsForBody = m_Body.code == kBodyDigital && m_digitalBody.pending;
    const std::uint16_t mode = kind == BackShot::kEditionPlain     ? 0
                               : kind == BackShot::kEditionSpecial ? page.kModeFlag | 1
                                                                   : 1;
    page.RequestShot(mode, std::max(m_exposureTime, kShortestIntegration) + (waitsForBody ? 500 : 0));
    // The page has no place for the first timing, the delay.
    for (std::size_t i = 1; waitsForBody && i < m_digitalBody.timings.size(); ++i)
        page.Set(page.kBodyTimings, m_digitalBody.timings[i], i - 1);
    const BackResult result = WriteModePage(page);
    return result == BackResult::kOK ? ArmEditionBack() : result;
}

BackResult CCameraBackProtocol::WriteIdleCapturePage() {
    CModePageCapture page;
    if (const BackResult result = ReadModePage(page); result != BackResult::kOK) return result;
    SetShotTimes(page);
    page.Set(page.kSequenceType, page.kIdle);
    page.Set(page.kShotIndex, 0);
    return WriteModePage(page);
}

BackResult CCameraBackProtocol::WriteSequenceType(std::uint8_t type) {
    CModePageCapture page;
    if (const BackResult result = ReadModePage(page); result != BackResult::kOK) return result;
    page.Set(page.kSequenceType, type);
    return WriteModePage(page);
}

std::uint32_t CCameraBackProtocol::GetRemainingRechargeTime() const {
    if (!m_shotStart) return 0;
    return m_flashRechargeTime - std::min(GetTickCount() - *m_shotStart, m_flashRechargeTime);
}

std::uint32_t CCameraBackProtocol::GetRemainingShotTime() const {
    // Negative when the end has passed; the clock may wrap in between.
    const auto remaining = static_cast<std::int32_t>(m_shotEnd - GetTickCount());
    return (m_shotStart || m_events.remoteExposure) && remaining > 0 ? remaining : 0;
}

std::int32_t CCameraBackProtocol::GetShotPercent() const {
    const std::uint32_t start = m_shotStart.value_or(m_shotEnd);
    if (m_shotEnd == start) return 99;
    return static_cast<std::int32_t>(
        std::min<std::uint64_t>((GetTickCount() - start) * 100ull / (m_shotEnd - start), 99));
}

bool CCameraBackProtocol::IsShotDone(bool respectRechargeTime, BackResult& result) {
    result = IsConnected() && !HasNoImageDirectory() ? BackResult::kOK : BackResult::kUnavailable;
    if (result != BackResult::kOK || (respectRechargeTime && GetRemainingRechargeTime() > 0)) return false;
    if (Is(BackType::kOld)) {
        // Older firmware doesn't tell.
        if (!HasFirmware(6000)) return true;
        result = PollOldStatus(kStatusInterval);
        const auto& status = m_oldStatus;
        return result == BackResult::kOK && (status[0] & 0x0F) == 0 && status[3] != 0 &&
               (status[5] == 1 || status[5] == 4);
    }
    result = PollStatusPage(500);
    return result == BackResult::kOK && m_bankState == CModePageShortStatus::kBankReady &&
           (Is(BackType::kEdition) || m_backState == CModePageShortStatus::kReady);
}

bool CCameraBackProtocol::PollShotProgress(BackResult& result, std::int32_t& percent) {
    percent = 0;
    if (result == BackResult::kRunning && !IsBusy()) result = m_asyncResult;
    if (result != BackResult::kOK) return false;
    if (!(Is(BackType::kOld) ? PollOldShot(result, percent) : PollPageShot(result, percent))) return false;
    percent = 100;
    m_nTransferState = TransferState::kImage;
    return true;
}

bool CCameraBackProtocol::PollOldShot(BackResult& result, std::int32_t& percent) {
    if (!HasFirmware(6000)) return true;
    BackStatusReport status;
    result = GetStatus(kStatusInterval, status);
    percent = GetShotPercent();
    return result == BackResult::kOK && status.ready > 0;
}

bool CCameraBackProtocol::PollPageShot(BackResult& result, std::int32_t& percent) {
    const bool isAnnounced = Is(BackType::kEdition) && m_events.remoteExposure && m_events.takeImage;
    if (GetRemainingShotTime() > 0 && !isAnnounced) {
        // An exposing back may refuse the page; the question after it tells whether the back is gone.
        if (m_statusPoll.IsDue(1000) && PollStatusPage(0) != BackResult::kOK) m_statusPoll.Note();
        percent = GetShotPercent();
        if (!PollBusyStatus(false, result)) {
            percent = 99;
            m_shotEnd = GetTickCount();
        }
        return false;
    }
    percent = 99;
    if (PollBusyStatus(false, result) || result != BackResult::kOK) return false;
    result = Is(BackType::kEdition) ? ReadEditionShotResult() : ReadBankShotResult();
    if (result == BackResult::kFailed) return false;
    // This image is taken care of: the status must not announce it as one that waits.
    m_events.remoteExposure = m_events.takeImage = false;
    return true;
}

// Reading the status lets the back bring its error bits up to date.
BackResult CCameraBackProtocol::ReadBankShotResult() {
    if (!HasFirmware(142)) return BackResult::kOK;
    CModePageCapture page;
    if (ReadModePage(page) != BackResult::kOK || PollStatusPage(0) != BackResult::kOK ||
        ReadModePage(page) != BackResult::kOK) {
        return BackResult::kFailed;
    }
    const bool isReady = m_backState == CModePageShortStatus::kReady;
    return isReady ? GetShotError(page.Get(page.kStatusLastTakePicture)) : BackResult::kOK;
}

BackResult CCameraBackProtocol::ReadEditionShotResult() {
    CModePageMarloCapture page;
    if (ReadModePage(page) != BackResult::kOK) return BackResult::kFailed;
    EditionImageInfo& image = m_editionImage = page.GetImageInfo();
    // Early firmware leaves these empty.
    if (image.pixelsPerLine == 0 || image.lines == 0) {
        image.pixelsPerLine = static_cast<std::uint16_t>(GetSensorWidth(kSensorEdition));
        image.lines = static_cast<std::uint16_t>(GetSensorHeight(kSensorEdition));
    }
    // A shot of mode 0 has no preview.
    if (image.mode != 0 && (image.previewWidth == 0 || image.previewHeight == 0)) {
        image.previewWidth = 310;
        image.previewHeight = 206;
    }
    if (image.byteCount == 0) image.byteCount = 2u * image.pixelsPerLine * image.lines;
    m_imageByteCount = image.byteCount;
    return BackResult::kOK;
}

bool CCameraBackProtocol::IsExposureStarted() {
    bool started = false;
    if (Is(BackType::kOld)) {
        started = PollOldStatus(0) == BackResult::kOK && m_oldStatus[4] != 0 && m_oldStatus[5] >= 3;
    } else if (Is(BackType::kBank)) {
        started = PollStatusPage(0) == BackResult::kOK && m_events.liveVideoReady;
        if (!started) m_liveVideoArmed = false;
    }
    if (started) m_nTransferState = TransferState::kLiveVideo;
    return started;
}

BackResult CCameraBackProtocol::ShotDone(std::uint8_t kind) {
    if (Is(BackType::kBank))
        return kind == kSequenceEnd ? WriteSequenceType(CModePageCapture::kIdle) : BackResult::kOK;
    if (!Is(BackType::kOld)) return BackResult::kUnavailable;
    const bool beginsPicture = kind == kSequenceSingle || kind == kSequenceFour || kind == kSequenceSixteen;
    const bool bodyMaySleep = !m_shotStart || GetTickCount() - *m_shotStart >= 15000;
    if (beginsPicture && bodyMaySleep && BodyHasControls(m_Body.code)) (void)ReadCameraBody();
    m_statusPoll.Clear();
    return SendOldBytes(kOldSequence, {kind});
}

BackResult CCameraBackProtocol::SendCaptureMode(std::uint8_t mode, std::uint8_t second, std::uint8_t third) {
    if (!Is(BackType::kOld) || !HasFirmware(6021)) return BackResult::kNotInFirmware;
    return SendOldBytes(kOldCaptureMode, {third, second, static_cast<std::uint8_t>(third + 5), second, mode});
}

BackResult CCameraBackProtocol::SetExtraShotTime(std::uint32_t milliseconds) {
    if (!Is(BackType::kOld)) return BackResult::kNotSupported;
    m_extraShotTime = 0;
    if (!HasFirmware(5026, 5026)) return BackResult::kNotSupported;
    std::array<std::uint8_t, 4> data;
    WriteLittleEndian(data, 0, 4, milliseconds);
    const BackResult result = SendNumberedCommand(kOldExtraShotTime, data);
    if (result == BackResult::kOK) m_extraShotTime = milliseconds;
    return result;
}
