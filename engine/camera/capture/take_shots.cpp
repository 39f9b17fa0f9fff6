// What the camera does around its shot driver.
#include <algorithm>
#include <cmath>

#include "engine/camera/calibration/back_dark_frame.h"
#include "engine/camera/camera.h"
#include "engine/camera/capture/shot_driver.h"
#include "engine/camera/device/camera_switches.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/foundation/devices/exposure_codes.h"
#include "engine/pipeline/image/image_buffer.h"
#include "engine/pipeline/image/image_data.h"
#include "engine/rawprocessing/progress_range.h"

namespace {

// The two families give the same numbers other meanings: a back's -5 and -6 would pass for a good capture.
CaptureResult ToCaptureResult(BackResult result) {
    switch (result) {
        case BackResult::kOK:
            return CaptureResult::kOK;
        case BackResult::kBusy:
            return CaptureResult::kBackBusy;
        case BackResult::kCancelled:
            return CaptureResult::kCancelled;
        case BackResult::kShotError0:
            return CaptureResult::kShotError0;
        case BackResult::kShotError1:
            return CaptureResult::kShotError1;
        case BackResult::kShotError2:
            return CaptureResult::kShotError2;
        case BackResult::kShotError3:
            return CaptureResult::kShotError3;
        default:
            return CaptureResult::kFailed;
    }
}

}  // namespace

// Taken beside live video, for example, when nobody asks for them. They are fetched after the host's own.
bool CCamera::HasPictureOfCamera() {
    BackStatusReport report;
    (void)m_pProtocol->GetStatus(0, report);
    // Only an old back is judged by its count of ready pictures; for the others the event flag
    // decides.
    return IsOldBack() ? report.ready > 0 : m_pProtocol->GetEvents().remoteExposure;
}

// Clears the way in the back, lets a CShotDriver do the capture, then takes over what it learned.
// The driver dereferences the raw processor, so a missing one has to be turned away first.
CaptureResult CCamera::TakeShots(ShotKind kind, bool expose, CProgressRange& range, std::int32_t index) {
    if (!m_pRawProcessor) return CaptureResult::kImpossible;
    if (!m_pProtocol->IsConnected()) return CaptureResult::kFailed;
    const bool isBankBack = GetBackType() == BackType::kBank;
    if (isBankBack && expose) {
        // Old images are discarded only while the flag is unset, and not when a picture taken at
        // the camera is waiting, as it would be lost with them. The flag is set below for each
        // capture, so later ones skip this.
        if (!HasFlag(kHeldImagesCleared) && !HasPictureOfCamera()) m_pProtocol->DiscardStoredImages();
        // Within a series of calls only index 0 reads the dark frame.
        if (index == 0 && gCameraPreferences &&
            gCameraPreferences->UsesBlackShotForKind(static_cast<std::int32_t>(kind))) {
            ReadBackDarkFrame(range.GetProgress(), false, false);
        }
    }
    SetFlag(kHeldImagesCleared);
    m_heldCapture = 0;
    m_pRawProcessor->SetImageId(0);

    CShotDriver driver(*this, kind, expose, range, index);
    if (gCameraPreferences && gCameraPreferences->UsesBlackShot(static_cast<std::int32_t>(kind)))
        driver.SetBlackShot(m_darkFrame->GetBlackShot(GetBackSerial()));
    const BackResult result = driver.Run();
    m_isCaptureDamaged = driver.IsDamaged();
    m_hasReplacedShot = driver.HasReplacedShot();
    // Done for failed captures too, as long as a record was read.
    if (const std::optional<ShotRecord>& record = driver.GetRecord()) TakeOverShotRecord(*record);
    if (isBankBack) {
        // After a cancel the back may still hold the unwanted image, which a later fetch could
        // take for a picture.
        if (result == BackResult::kCancelled) m_pProtocol->DiscardStoredImages();
        SetFlag(kMayHoldPictures);
        // New columns are applied to the dark frame before the correction is saved.
        if (m_pRawProcessor->GetColumnCorrection().HasNewColumns())
            ApplyBackDarkFrame(m_nCalibratedSerial, false);
        SaveColumnCorrection(m_nCalibratedSerial, false);
        if (driver.HasChangedCalibration()) LoadCalibrationFiles(m_nCalibratedSerial, nullptr);
    }
    // Relies on the order of ShotKind: kinds declared after kRegionPreview get no preview, so
    // moving an enumerator changes this.
    if (result == BackResult::kOK && !IsOldBack() && kind <= ShotKind::kRegionPreview) CopyPreviewToContext();
    return ToCaptureResult(result);
}

void CCamera::TakeOverShotRecord(const ShotRecord& record) {
    // The min keeps the unsigned difference from wrapping: 1200 against 1000 gives 200, but 800
    // against 1000 gives 0.
    m_nExtraExposure = record.exposureTime - std::min(record.exposureTime, m_pProtocol->GetExposureTime());
    // These are the four bits that GetShotError tests. With one of them set, the aperture and
    // shutter indexes keep their earlier values.
    if (record.errorBits & 0x0F) return;
    if (record.apertureValue != ShotRecord::kUnknown)
        m_nApertureIndex = ApertureValueToIndex(record.apertureValue);
    if (record.shutterValue != ShotRecord::kUnknown)
        m_nShutterIndex = ShutterValueToIndex(record.shutterValue);
}

void CCamera::CopyPreviewToContext() {
    CImageBuffer* buffer = m_pContext ? m_pContext->GetPreviewBuffer() : nullptr;
    const std::span<const std::uint16_t> pixels = m_pRawProcessor->GetPreviewPixels();
    const PreviewSize size = m_pRawProcessor->GetSampledSize();
    // The buffer gets its size before the copy, which doesn't enlarge it. Shifting by 2 then turns
    // 65535 into 16383, the top of 14 bits.
    if (!buffer || pixels.empty() || !buffer->SetSize(size.width, size.height)) return;
    // The buffer's samples have 14 bits.
    std::ranges::transform(pixels, buffer->GetWritableData(),
                           [](std::uint16_t sample) { return sample >> 2; });
}

// The photographer has gone on shooting: the back's own preview of the next image is there long before that
// image.
void CCamera::ShowHeldImagePreview() {
    ShotRecord record;
    std::uint32_t id = 0;
    // Asks for the image after the last one shown. An offset equal to the header's size still
    // passes and gives an empty preview; a larger one would make subspan invalid.
    if (m_pProtocol->ReadStoredImage({}, record.header, m_nLastImageId + 1u, true, id) != BackResult::kOK ||
        !UnpackShotRecord(record) || record.previewOffset > record.header.size()) {
        return;
    }
    // Moves on only after a successful read, so a failed call asks for the same image next time.
    m_nLastImageId = static_cast<std::int32_t>(id);
    // The max keeps the stops from going below 0. The 0.1 added before truncation lets a value
    // just under a whole stop count as that stop: a ratio of 3.8 gives about 1.93 and becomes 2,
    // while 3.5 gives 1.81 and stays 1.
    const double stops = std::log2(std::max(GetExposureScale() / GetVariantScale(), 1.0));
    m_pRawProcessor->ProcessHardwarePreview(std::span(record.header).subspan(record.previewOffset),
                                            record.preview, static_cast<std::int32_t>(stops + 0.1),
                                            m_pProtocol->IsInternalModel());
}
