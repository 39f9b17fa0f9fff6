/*
 * Takes a dark frame from a bank back and uses it to correct columns and mark hot pixels.
 * ReadBackDarkFrame wraps the shot in a dark sequence, reads the column file and then applies the
 * frame, so that the known columns are loaded before the samples are examined. Every use of the
 * frame first checks that its serial number is that of the back in question.
 */
#include "engine/camera/calibration/back_dark_frame.h"

#include <algorithm>

#include "engine/backstorage/correction/raw_corrector.h"
#include "engine/camera/camera.h"
#include "engine/camera/capture/back_image_corrector.h"
#include "engine/camera/capture/image_download.h"
#include "engine/camera/capture/shot_waits.h"
#include "engine/camera/protocol/byte_order.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/foundation/streams/stream.h"
#include "engine/rawprocessing/sample_codes.h"

BackResult CBackDarkFrame::Shoot(CCamera& camera, std::uint32_t exposureTime, CProgress* progress) {
    CCameraBackProtocol& back = *camera.GetProtocol();
    const ExposureTimeScope exposure(back, exposureTime);
    // The old frame goes before anything can fail. The new one is stored only after a complete
    // download, so a failure leaves IsOf false.
    m_samples = {};
    m_band = {};
    ShotRecord record;
    BackResult result = WaitUntilShotDone(camera, progress, true);
    if (result == BackResult::kOK)
        result = FollowShot(camera, back.WriteShotSettings(BackShot::kBlack), progress, {});
    if (result == BackResult::kOK) result = ReadShotRecord(back, 0, record);
    if (result != BackResult::kOK) return result;

    std::vector<std::uint16_t> samples(record.GetSampleCount(back.GetImageByteCount()));
    const std::span<std::uint8_t> target = AsBytes(samples);
    // Parts are placed by their offset, and bytes beyond the announced size are dropped. The
    // buffer may be moved only once the download is over, since this refers to it.
    const auto keep = [&](std::span<std::uint8_t> bytes, std::size_t offset) {
        if (offset < target.size())
            std::copy_n(bytes.begin(), std::min(bytes.size(), target.size() - offset), &target[offset]);
    };
    result = DownloadBankImage(back, {.byteCount = target.size(), .sink = keep, .progress = progress});
    if (result != BackResult::kOK) return result;
    ByteSwapInt16Array(samples);
    m_samples = std::move(samples);
    m_layout = record.layout;
    m_bPixelMapApplied = false;
    return result;
}

void CBackDarkFrame::Apply(CRawProcessor& processor, std::int32_t serial, bool markBand) {
    if (!IsOf(serial)) return;
    // Until the band is marked the columns are corrected on each call, afterwards only when new
    // ones have turned up. The band itself is not cut again.
    if (!m_bPixelMapApplied || processor.GetColumnCorrection().HasNewColumns())
        processor.CorrectColumns(m_layout, m_samples);
    if (m_bPixelMapApplied || !markBand) return;
    m_band = CutBand(m_samples, m_layout);
    CY58RawCorrector::DetectHotPixels(m_band, processor.GetGainPlane(), kBandWidth);
    m_bPixelMapApplied = true;
}

std::span<const std::uint16_t> CBackDarkFrame::GetBlackShot(std::int32_t serial) const {
    // The span refers to the member, so the next Shoot or a marking Apply ends its validity.
    return IsOf(serial) ? std::span(m_band) : std::span<const std::uint16_t>();
}

std::vector<std::uint16_t> CBackDarkFrame::CutBand(std::span<const std::uint16_t> frame,
                                                   const DarkFrameLayout& layout) {
    const std::int64_t stride = layout.stride;
    if (stride <= 0) return {};
    const std::int64_t top = std::int64_t{layout.firstRow} - 6;
    const std::int64_t end =
        std::min<std::int64_t>(layout.lastRow + std::int64_t{4}, std::ssize(frame) / stride);
    // An even column, so that the colours keep their places.
    const std::int64_t left = std::int64_t{layout.firstColumn | 1} - 3;
    // A first row of 0 gives a top of -6, which is allowed: those six rows stay 0 in the band.
    // Only a negative first row or an empty range is refused.
    if (top < -6 || top >= end) return {};

    std::vector<std::uint16_t> band((end - top) * kBandWidth);
    // First column 10 gives (10 | 1) - 3 = 8, and so does 11. Column 0 gives -2; then copying
    // starts at source column 0 and band column 2. A band wholly to the right of the frame makes
    // the count negative, and the loop does not run.
    const std::int64_t first = std::max<std::int64_t>(left, 0);
    const std::int64_t count = std::min(left + kBandWidth, stride) - first;
    for (std::int64_t row = std::max<std::int64_t>(top, 0); row < end && count > 0; ++row) {
        std::copy_n(&frame[row * stride + first], count, &band[(row - top) * kBandWidth + first - left]);
    }
    return band;
}

void CCamera::FindBadColumns(const CPlanesLease& planes) {
    const auto waitCursor = ShowWaitCursor();
    if (PrepareCapture(planes, CaptureType::kSingleShot)) ReadBackDarkFrame(nullptr, false, true);
}

bool CCamera::ReadBackDarkFrame(CProgress* progress, bool withoutColumnFile, bool zeroExposure) {
    CCameraBackProtocol& back = *m_pProtocol;
    BackStatusReport status;
    if (back.GetStatus(CCameraBackProtocol::kStatusInterval, status) != BackResult::kOK) return false;
    // Having nothing to do counts as success; only a status that cannot be read is a failure here.
    if (!status.Has(kBackIdle) || GetBackType() != BackType::kBank || IsLiveVideoOn()) return true;
    const BusyScope busy(*this);
    WaitForPreparation();
    SetFlag(kMayHoldPictures);

    BackResult result = back.ShotDone(kSequenceDark);
    if (result == BackResult::kOK) {
        result =
            m_darkFrame->Shoot(*this, zeroExposure ? 0 : back.GetExposureTime() + m_nExtraExposure, progress);
    }
    if (result == BackResult::kOK && !withoutColumnFile && m_pRawProcessor) {
        m_pRawProcessor->ReadColumnCorrection(
            OpenCalibrationFile(kConnectedBack, CalibrationFile::kColumns, CalibrationFileUse::kRead).get());
        ApplyBackDarkFrame(GetBackSerial(), true);
    }
    if (result == BackResult::kOK) result = WaitUntilShotDone(*this, progress, false);
    // The end of the sequence is sent first, so that it also goes out after a failed shot.
    return back.ShotDone(kSequenceEnd) == BackResult::kOK && result == BackResult::kOK;
}

bool CCamera::ApplyBackDarkFrame(std::int32_t serial, bool markBand) {
    // The caller must have a raw processor.
    m_darkFrame->Apply(*m_pRawProcessor, serial, markBand);
    SaveColumnCorrection(serial, false);
    return m_darkFrame->IsOf(serial);
}
