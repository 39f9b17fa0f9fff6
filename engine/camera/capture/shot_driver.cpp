/*
 * Carries a capture from arming the back to samples in the raw processor. Run prepares the back
 * once, then takes shot after shot until the count is reached or one fails. Each shot goes through
 * FollowExposure and, if that succeeds, through the receiver for the back's type. Old backs
 * deliver straight into the processor's planes, while bank and edition backs pass their chunks
 * through m_corrector. In a pipelined series m_startedEarly carries the start of the next exposure
 * from one shot's download to the next shot's wait.
 */
#include "engine/camera/capture/shot_driver.h"

#include "engine/camera/capture/debug_files.h"
#include "engine/camera/capture/image_download.h"
#include "engine/camera/capture/shot_waits.h"
#include "engine/camera/device/camera_switches.h"
#include "engine/camera/device/camera_texts.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/foundation/pixels/bitmap32_buffer.h"
#include "engine/rawprocessing/multishot/multi_shot_image.h"
#include "engine/rawprocessing/progress_range.h"

namespace {

// Of each shot's part of the progress.
constexpr double kExposureShare = 0.2;
constexpr std::uint8_t kTraceExposure = 2;
// A position frame that doesn't match the one before it.
constexpr BackResult kSceneMoves = BackResult::kShotError2;

// Reports only the lowest set bit of the four, counting down from kShotError0: errorBits 0b0110
// gives kShotError1, and bit 2 goes unreported. Higher bits are ignored.
BackResult GetShotError(const ShotRecord& record) {
    for (int bit = 0; bit < 4; ++bit) {
        if (record.errorBits >> bit & 1)
            return static_cast<BackResult>(static_cast<int>(BackResult::kShotError0) - bit);
    }
    return BackResult::kOK;
}

}  // namespace

CShotDriver::CShotDriver(CCamera& camera, ShotKind kind, bool expose, CProgressRange& range,
                         std::int32_t index)
    : m_camera(camera),
      m_back(*camera.GetProtocol()),
      m_processor(*camera.GetRawProcessor()),
      m_range(range),
      m_kind(kind),
      m_expose(expose),
      m_index(index),
      m_shotCount(kind == ShotKind::kFour      ? 4
                  : kind == ShotKind::kSixteen ? 16
                                               : 1) {}

// Drops the raw data stream on the paths that don't reach CloseDebugFiles, such as a failed shot.
// The stream belongs to the global preferences, so it would outlive this driver and could take the
// chunks of the next one.
CShotDriver::~CShotDriver() {
    if (gCameraPreferences) gCameraPreferences->m_pRawDataStream.reset();
}

BackResult CShotDriver::Run() {
    ShowCaption();
    BackResult result = PrepareBack();
    for (std::int32_t shot = 0; shot < m_shotCount && result == BackResult::kOK; ++shot)
        result = TakeShot(shot);
    // The next shot of a series that has failed may be under way.
    if (m_startedEarly) (void)m_back.UpdateStatusFlags(true);
    // An edition back gets no sequence end. The others get it after a failure too, unless that
    // would cost them waiting pictures.
    if (m_back.GetBackType() != BackType::kEdition && !KeepsPictures(result))
        (void)m_back.ShotDone(kSequenceEnd);
    if (result == BackResult::kOK) CloseDebugFiles();
    return result;
}

// At the end of a sequence an old back forgets the pictures that were taken at the camera and still wait.
bool CShotDriver::KeepsPictures(BackResult result) const {
    if (m_hasFoundPictures) return true;
    if (!m_camera.IsOldBack() || result == BackResult::kCancelled) return false;
    // A fetch leaves the sequence open even when it failed; after an exposure it stays open only
    // if the shot succeeded and pictures are still counted.
    return !m_expose || (result == BackResult::kOK && m_back.CountStoredImages() > 0);
}

bool CShotDriver::IsProcessed() const {
    return m_kind != ShotKind::kUnprocessed && !(m_kind == ShotKind::kBlack && m_index == kRawDarkFrame);
}

// For black shots the index chooses the kind: from 1 up a dark pair, below 0 a CCD calibration,
// and 0 a dark test, which is strict for exposure times under 1000 ms. kUnprocessed counts as
// kImage here although IsDark covers it, so ReceiveOldImage puts it into the raw plane.
RawShotKind CShotDriver::GetRawShotKind() const {
    if (m_kind == ShotKind::kRegionPreview) return RawShotKind::kRegionPreview;
    if (m_kind != ShotKind::kBlack) return RawShotKind::kImage;
    if (m_index != 0) return m_index > 0 ? RawShotKind::kDarkPair : RawShotKind::kCCDCalibration;
    return m_back.GetExposureTime() < 1000 ? RawShotKind::kStrictDarkTest : RawShotKind::kLooseDarkTest;
}

void CShotDriver::ShowCaption() {
    if (IsDark()) return;
    CameraText text = CameraText::kSingleShot;
    std::int32_t number = m_index + 1;
    if (!m_expose) {
        number = m_back.CountStoredImages();
        text = number >= 2 ? CameraText::kHeldImages : CameraText::kHeldImage;
    } else if (m_shotCount > 1) {
        text = m_kind == ShotKind::kFour ? CameraText::kFourShot : CameraText::kSixteenShot;
    } else if (m_kind != ShotKind::kSingle) {
        text = m_kind == ShotKind::kPosition ? CameraText::kPositionFrame : CameraText::kRegionPreview;
    }
    m_range.SetText(GetCameraText(text, number));
}

// Gives each shot an equal part of the range: shot 2 of 4 at fraction 0.2 stands at 2.2 / 4 =
// 0.55.
void CShotDriver::ReportProgress(std::int32_t shot, double fraction) {
    m_range.SetFraction((shot + fraction) / m_shotCount);
}

BackResult CShotDriver::PrepareBack() {
    const BackType type = m_back.GetBackType();
    // Nothing is armed for an image that is already held. A bank back must have a next stored
    // image to select, or the capture fails here.
    if (!m_expose)
        return type != BackType::kBank || m_back.SelectNextStoredImage(false) ? BackResult::kOK
                                                                              : BackResult::kFailed;
    if (type == BackType::kEdition) {
        // The exposure would take the place of a picture that was taken at the camera since the last poll.
        m_watch.emplace(m_back);
        return m_back.GetEvents().remoteExposure ? BackResult::kBusy : BackResult::kOK;
    }
    if (m_shotCount == 1 && m_back.GetCameraBody() == kBodyDigital && gCameraPreferences) {
        (void)m_back.WriteBodyTimings(std::span(gCameraPreferences->m_afShotParams).first<5>(), false);
    }
    // The last poll may be older than a picture.
    m_hasFoundPictures = m_camera.IsOldBack() && m_camera.HasPictureOfCamera();
    // A series can't do without a new sequence.
    if (m_hasFoundPictures) return m_shotCount == 1 ? BackResult::kOK : BackResult::kBusy;
    // The sequence before is closed first. A single shot needs no more than that; a series then
    // opens its own.
    const BackResult result = m_back.ShotDone(kSequenceEnd);
    if (result != BackResult::kOK || m_shotCount == 1) return result;
    // An old back learns only here along which path to move its sensor.
    return m_back.ShotDone(m_shotCount == 4 ? kSequenceFour : kSequenceSixteen);
}

// Tells the user what the program waits for.
BackResult CShotDriver::WaitForFlash() {
    std::uint32_t shown = 0;
    const BackResult result =
        WaitForBack(m_camera, m_range.GetProgress(), m_back.GetFlashRechargeTime(), [&] {
            // Rounds up, so that 1 ms still shows as 1 second and 2500 ms as 3. Zero is reached
            // only when no recharge time remains.
            const std::uint32_t seconds = (m_back.GetRemainingRechargeTime() + 999) / 1000;
            if (seconds == 0) return BackResult::kOK;
            // The exchange stores the new number and returns the old one, so the text is set when
            // the second changes and not at each poll.
            if (std::exchange(shown, seconds) != seconds)
                m_range.SetText(GetCameraText(CameraText::kFlashRecharge, seconds));
            return BackResult::kRunning;
        });
    if (shown != 0) ShowCaption();
    return result;
}

BackResult CShotDriver::StartExposure(std::int32_t shot) {
    if (m_shotCount > 1) m_range.SetText(GetCameraText(CameraText::kExposure, shot + 1));
    m_back.TraceDownloadStep(kTraceExposure, static_cast<std::uint8_t>(shot));
    if (IsDark()) return m_back.WriteShotSettings(BackShot::kBlack);
    if (m_shotCount == 1 && m_kind != ShotKind::kPosition) return m_back.WriteShotSettings(BackShot::kSingle);
    // A position frame goes out as shot 0 of a series, with sixteenShots set, because only kFour
    // clears it.
    return m_back.WriteShotSettings(BackShot::kSeries,
                                    {.index = shot, .sixteenShots = m_kind != ShotKind::kFour});
}

// The start comes from one of three places: an early start during the download before, an exposure
// made here after the waits, or, for a held image, the initial kOK. FollowShot gets a refused
// start too and hands it back at once.
BackResult CShotDriver::FollowExposure(std::int32_t shot) {
    CProgress* const progress = m_range.GetProgress();
    BackResult started = BackResult::kOK;
    if (m_startedEarly) {
        // The value must be taken out, not just read: Run treats one that is left as an exposure
        // still under way, and the next shot would mistake it for its own start.
        started = *std::exchange(m_startedEarly, std::nullopt);
    } else if (m_expose) {
        // A bank back keeps the flash's time by itself within a series.
        const bool keepsTime = shot > 0 && m_back.GetBackType() == BackType::kBank;
        if (!keepsTime && !IsDark()) started = WaitForFlash();
        // One that was taken at the camera meanwhile is fetched first.
        if (started == BackResult::kOK && m_watch && m_watch->HasSeenShot()) started = BackResult::kBusy;
        if (!keepsTime && started == BackResult::kOK) started = WaitUntilShotDone(m_camera, progress, false);
        if (started == BackResult::kOK) started = StartExposure(shot);
    }
    const BackResult result = FollowShot(m_camera, started, progress,
                                         [&](double done) { ReportProgress(shot, kExposureShare * done); });
    // These tell of the back's last shot, which may be another one. A held image has its own in its header.
    const bool isShotError = result <= BackResult::kShotError0 && result >= BackResult::kShotError3;
    return isShotError && !m_expose ? BackResult::kOK : result;
}

BackResult CShotDriver::TakeShot(std::int32_t shot) {
    if (const BackResult result = FollowExposure(shot); result != BackResult::kOK) return result;
    if (m_back.GetBackType() == BackType::kEdition) return ReceiveEditionImage();
    return m_back.GetBackType() == BackType::kBank ? ReceiveBankImage(shot) : ReceiveOldImage(shot);
}

BackResult CShotDriver::ReceiveOldImage(std::int32_t shot) {
    const RawShotKind kind = GetRawShotKind();
    const bool isDarkTest = kind == RawShotKind::kStrictDarkTest || kind == RawShotKind::kLooseDarkTest;
    if (IsProcessed()) {
        // Dark pairs count from 1 but the processor's shots from 0, so m_index 1 becomes shot 0.
        m_processor.StartShot(kind == RawShotKind::kDarkPair ? m_index - 1 : shot, kind);
        // Merges the shot before, which the raw plane still holds.
        for (bool isMerged = IsDark(); !isMerged;)
            isMerged = m_processor.AnalyzeImage();
    }
    const std::span<std::uint16_t> target =
        isDarkTest ? m_processor.GetDarkPlane() : m_processor.GetRawPlane();
    // Is told the samples received so far and doubles them, as each has two bytes. With half of
    // the target filled, the shot stands at 0.2 + 0.8 * 0.5 = 0.6 of its part.
    const auto process = [&](std::size_t samples) {
        if (IsProcessed()) m_processor.ProcessReceivedData(2 * samples);
        ReportProgress(shot, kExposureShare + (1 - kExposureShare) * samples / target.size());
    };
    const BackResult result = ReceiveImage(m_back, target, m_range.GetProgress(), process, !m_expose);
    if (result != BackResult::kOK || !IsProcessed()) return result;
    // A series is judged when it is complete; a dark frame that saw light is useless at once.
    return m_processor.FinishShot() || !isDarkTest ? result : BackResult::kFailed;
}

BackResult CShotDriver::ReceiveBankImage(std::int32_t shot) {
    ShotRecord record;
    BackResult result = ReadShotRecord(m_back, shot, record);
    if (result != BackResult::kOK) return result;
    // Kept before the error bits are looked at, so that GetRecord also has the record of a shot
    // that went wrong. A record that could not be read leaves the one before it in place.
    m_record = std::move(record);
    if (shot == 0) OpenDebugFiles();
    if (result = GetShotError(*m_record); result != BackResult::kOK) return result;

    using Use = CBackImageCorrector::Use;
    const Use use = IsDark()                        ? Use::kBlackFrame
                    : m_kind == ShotKind::kPosition ? Use::kPositionFrame
                                                    : Use::kImage;
    // Images are numbered by their place in the series, black and position frames by the index
    // that the caller gave.
    if (!m_corrector.Begin(m_camera, &*m_record, use, use == Use::kImage ? shot : m_index))
        return BackResult::kFailed;
    if (use == Use::kImage) BeginCorrectedImage(shot, m_record->rotation);

    const std::size_t total = 2 * m_record->GetSampleCount(m_back.GetImageByteCount());
    // CorrectChunk divides by this total, so a record without samples has to end here.
    if (total == 0) return BackResult::kFailed;
    ImageDownload download{.byteCount = total, .progress = m_range.GetProgress(), .idIndex = shot};
    download.keepsHeldImage = !m_expose;
    download.sink = [&](std::span<std::uint8_t> bytes, std::size_t offset) {
        CorrectChunk(shot, bytes, offset, total);
    };
    // Of the shot counts used here only sixteen qualifies, and the last shot has no successor to
    // start. The outcome of the early start isn't looked at here; the next FollowExposure takes it
    // up.
    const bool isPipelined = m_shotCount > 4 && m_back.GetControllerFirmware() >= 141;
    if (isPipelined && shot + 1 < m_shotCount)
        download.onStarted = [&] { m_startedEarly = StartExposure(shot + 1); };
    result = DownloadBankImage(m_back, download);
    if (result != BackResult::kOK || use == Use::kBlackFrame) return result;
    if (use == Use::kImage) return FinishCorrectedImage(shot);
    // A position frame with index 0 has none before it to match, so it returns kSceneMoves even
    // after a good transfer.
    return m_index > 0 && m_corrector.MatchesFrameBefore() ? result : kSceneMoves;
}

BackResult CShotDriver::ReceiveEditionImage() {
    BeginCorrectedImage(0, m_back.GetOrientation());
    if (!m_corrector.Begin(m_camera, nullptr, CBackImageCorrector::Use::kImage, 0))
        return BackResult::kFailed;
    const std::size_t total = m_back.GetImageByteCount();
    const auto correct = [&](std::span<std::uint8_t> bytes, std::size_t offset) {
        CorrectChunk(0, bytes, offset, total);
    };
    // PrepareBack makes a watch only for an exposure, so a held image gets its own here. The count
    // is read before and after, because making the watch may bring news: a count going from 1 to 2
    // means that another picture has come, which is believed only if the watch can tell.
    if (!m_watch) {
        const std::uint32_t announced = m_back.GetRemoteShotCount();
        m_watch.emplace(m_back);
        const bool isAnother = m_back.GetRemoteShotCount() != announced;
        m_hasReplacedShot = m_watch->CanTell() && (isAnother || m_back.HasReplacedShot());
    }
    const BackResult result =
        DownloadEditionImage(m_back, {.sink = correct, .progress = m_range.GetProgress()});
    // Asked after the transfer, however that ended. A shot seen by then marks the image as damaged
    // but leaves the result as it is.
    m_isDamaged = m_watch->HasSeenShot();
    // The memory holds no other picture, also when a second one was announced before this one was read.
    if (result == BackResult::kOK || m_isDamaged) m_back.ForgetRemoteShot();
    return result == BackResult::kOK ? FinishCorrectedImage(0) : result;
}

// The copy is written before ProcessChunk, which may change the bytes in place, so the stream
// holds what the back sent. Shots lie one behind the other: with a total of 1000, offset 300 of
// shot 2 goes to 2300. A download that starts over at offset 0 overwrites its earlier bytes.
void CShotDriver::CorrectChunk(std::int32_t shot, std::span<std::uint8_t> bytes, std::size_t offset,
                               std::size_t total) {
    if (CStream* copy = gCameraPreferences ? gCameraPreferences->m_pRawDataStream.get() : nullptr) {
        copy->Seek(static_cast<std::int64_t>(shot * total + offset));
        copy->Write(bytes.data(), static_cast<std::int32_t>(bytes.size()));
    }
    m_corrector.ProcessChunk(bytes, offset);
    ReportProgress(
        shot, kExposureShare + (1 - kExposureShare) * std::min(1.0, double(offset + bytes.size()) / total));
}

void CShotDriver::BeginCorrectedImage(std::int32_t shot, double rotation) {
    m_processor.StartShot(shot, RawShotKind::kImage);
    // The rest is set up once for the whole series. Doing it again for a later shot would replace
    // m_series and lose the shots already added.
    if (shot > 0) return;
    m_processor.SetRotation(rotation);
    m_processor.SetPreviewSampling(m_camera.GetCaptureRect());
    m_processor.SetImageId(static_cast<std::int32_t>(m_back.GetImageId()));
    const std::int32_t width = m_processor.OutputWidth(true, m_shotCount);
    const std::int32_t height = m_processor.OutputHeight(true, m_shotCount);
    m_processor.GetClipMap()->SetSize(width, true, height);
    m_processor.GetClipMap()->SetRotation(m_processor.GetRotation());
    if (m_shotCount == 1) return;
    m_series = std::make_unique<CMultiShotImage>(MultiShotKindOf(m_shotCount), false);
    m_series->SetTarget(m_camera.GetCaptureBuffer(), 3 * width, width, height);
}

BackResult CShotDriver::FinishCorrectedImage(std::int32_t shot) {
    // A transfer that ended with kOK isn't enough; the corrector must have its whole image too.
    if (!m_corrector.IsComplete()) return BackResult::kFailed;
    const ChannelLevels means = m_corrector.GetChannelMeans();
    m_processor.SetShotSums(shot, means);
    if (shot == 0) {
        // The preview is made in four steps, for 3000 lines up to 750, 1500, 2250 and 3000.
        // Multiplying before dividing makes the last step end exactly at the height.
        constexpr std::int32_t stripes = 4;
        for (std::int32_t i = 1; i <= stripes; ++i)
            m_processor.ProducePreviewLines(m_processor.GetHeight() * i / stripes);
        const PreviewSink& sink = m_processor.GetPreviewRequest().sink;
        if (sink) sink(m_processor.GetSampledSize().height, 0, 0, nullptr);
    }
    if (!m_series) return BackResult::kOK;
    if (!m_series->AddShot(m_processor, &means, nullptr, true)) return BackResult::kFailed;
    m_processor.SetMovedPixels(m_series->GetMovedSites());
    return BackResult::kOK;
}

// Runs before the error bits are checked and before the download, so the text is written for a bad
// first shot too, and CorrectChunk finds the stream open from the first chunk.
void CShotDriver::OpenDebugFiles() {
    if (!gCameraPreferences || !gCameraPreferences->WantsRawDataSave(static_cast<std::int32_t>(m_kind)))
        return;
    WriteShotRecordText(*m_record, MakeDebugFileSpec(gCameraPreferences->m_RawDataFile, "", "txt"));
    gCameraPreferences->OpenRawDataStream();
}

void CShotDriver::CloseDebugFiles() {
    // Only ReceiveBankImage sets m_record, so after a capture from another type of back nothing is
    // saved here.
    if (!gCameraPreferences || !m_record) return;
    if (gCameraPreferences->WantsBlackShotSave(static_cast<std::int32_t>(m_kind))) {
        m_corrector.SaveBlackShot(gCameraPreferences->m_BlackShotFile);
    }
    gCameraPreferences->CloseRawDataStream();
}
