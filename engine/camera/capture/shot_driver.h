// Takes one shot or one series: arms the back, waits for each exposure and downloads it into the raw
// processor. CCamera::TakeShots makes one for each call.
#pragma once

#include <memory>
#include <optional>

#include "engine/camera/camera.h"
#include "engine/camera/capture/back_image_corrector.h"
#include "engine/camera/capture/exposure_watch.h"

class CMultiShotImage;

class CShotDriver {
public:
    // Without `expose` it downloads an image that the back holds. The camera has a raw processor.
    CShotDriver(CCamera& camera, ShotKind kind, bool expose, CProgressRange& range, std::int32_t index);
    ~CShotDriver();

    void SetBlackShot(std::span<const std::uint16_t> blackShot) { m_corrector.SetBlackShot(blackShot); }
    BackResult Run();
    // Of the last image of a bank back; null before one was read.
    const std::optional<ShotRecord>& GetRecord() const { return m_record; }
    bool HasChangedCalibration() const { return m_corrector.HasChangedCalibration(); }
    // By a shot at the camera that came between the exposure and the end of the transfer.
    bool IsDamaged() const { return m_isDamaged; }
    bool HasReplacedShot() const { return m_hasReplacedShot; }

private:
    bool IsDark() const { return m_kind == ShotKind::kBlack || m_kind == ShotKind::kUnprocessed; }
    bool IsProcessed() const;
    bool KeepsPictures(BackResult result) const;
    RawShotKind GetRawShotKind() const;
    void ShowCaption();
    void ReportProgress(std::int32_t shot, double fraction);

    BackResult PrepareBack();
    BackResult WaitForFlash();
    BackResult StartExposure(std::int32_t shot);
    BackResult FollowExposure(std::int32_t shot);
    BackResult TakeShot(std::int32_t shot);
    BackResult ReceiveOldImage(std::int32_t shot);
    BackResult ReceiveBankImage(std::int32_t shot);
    BackResult ReceiveEditionImage();
    void CorrectChunk(std::int32_t shot, std::span<std::uint8_t> bytes, std::size_t offset,
                      std::size_t total);
    void BeginCorrectedImage(std::int32_t shot, double rotation);
    BackResult FinishCorrectedImage(std::int32_t shot);
    void OpenDebugFiles();
    void CloseDebugFiles();

    CCamera& m_camera;
    CCameraBackProtocol& m_back;
    CRawProcessor& m_processor;
    CProgressRange& m_range;
    const ShotKind m_kind;
    const bool m_expose;
    const std::int32_t m_index;
    const std::int32_t m_shotCount;

    // How the next exposure was started, when that was done during the download before it.
    std::optional<BackResult> m_startedEarly;
    std::optional<ShotRecord> m_record;
    // Taken at the camera before this shot, and still in an old back.
    bool m_hasFoundPictures = false;
    bool m_isDamaged = false;
    bool m_hasReplacedShot = false;
    std::optional<ExposureWatch> m_watch;
    CBackImageCorrector m_corrector;
    std::unique_ptr<CMultiShotImage> m_series;
};
