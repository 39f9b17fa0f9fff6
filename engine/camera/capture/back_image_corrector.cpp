#include "engine/camera/capture/back_image_corrector.h"

#include <algorithm>

#include "engine/backstorage/correction/raw_corrector.h"
#include "engine/camera/camera.h"
#include "engine/camera/device/camera_switches.h"
#include "engine/camera/protocol/byte_order.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/rawprocessing/sample_codes.h"

std::size_t ShotRecord::GetSampleCount(std::size_t imageBytes) const {
    return std::min(std::size_t(std::max(layout.stride, 0)) * std::max(rawHeight, 0), imageBytes / 2);
}

BackResult ReadShotRecord(CCameraBackProtocol& back, std::int32_t idIndex, ShotRecord& record) {
    BackResult result = back.SelectShotImage(idIndex);
    if (result == BackResult::kOK) result = back.ReadImageHeader(record.header, false, true);
    return result != BackResult::kOK || UnpackShotRecord(record) ? result : BackResult::kFailed;
}

bool UnpackShotRecord(ShotRecord& record) {
    CY58_ImageCaptureData data;
    if (!data.Unpack(true, record.header)) return false;
    record.rawHeight = data.height;
    record.layout = {data.width, data.crop.m_left, data.crop.m_top, data.crop.m_bottom, data.serial};
    record.errorBits = data.errorCode;
    record.exposureTime = data.exposureTime;
    record.apertureValue = data.apertureValue;
    record.shutterValue = data.shutterValue;
    record.rotation = data.GetQuarterTurn();
    record.preview = {data.angle, data.previewType, static_cast<std::uint16_t>(data.previewHeight),
                      static_cast<std::uint16_t>(data.previewWidth)};
    record.previewOffset = FindPreviewOffset(record.header, data.version).value_or(record.header.size());
    return true;
}

void WriteShotRecordText(const ShotRecord& record, const CFileSpec& file) {
    if (CY58_ImageCaptureData data; data.Unpack(true, record.header)) data.WriteInfoText(file);
}

CBackImageCorrector::CBackImageCorrector() = default;
CBackImageCorrector::~CBackImageCorrector() = default;

bool CBackImageCorrector::Begin(CCamera& camera, const ShotRecord* record, Use use, std::int32_t index) {
    m_processor = camera.GetRawProcessor();
    m_use = use;
    m_isBandComplete = false;
    m_hasChangedCalibration = HasChangedCalibration();
    m_corrector.reset();
    if (!record) {
        const EditionImageInfo& image = camera.GetProtocol()->GetEditionImageInfo();
        return image.pixelsPerLine == m_processor->GetWidth() && image.lines == m_processor->GetHeight();
    }

    CY58_ImageCaptureData data;
    if (!data.Unpack(true, record->header)) return false;
    const bool isOldMode = GetDarkCorrection() == kThreeDarkFrames;
    m_corrector = std::make_unique<CY58RawCorrector>(camera.GetProtocol()->IsInternalModel(), isOldMode);
    const std::span<std::uint16_t> plane = m_processor->GetRawPlane();
    data.rawBuffer = use == Use::kPositionFrame && index % 2 != 0 ? plane.subspan(plane.size() / 2) : plane;
    if (!m_corrector->Configure(data) || data.width != m_processor->GetWidth() ||
        data.height > m_processor->GetHeight())
        return false;
    m_corrector->SetCorrectionsEnabled(use == Use::kImage);
    if (use != Use::kImage) return true;

    // The picture of the short sensor fills only the top of the plane.
    RawFrame frame = m_processor->GetFrame();
    frame.bottomMargin = frame.height - data.height + 4;
    if (frame != m_processor->GetFrame()) m_processor->SetFrame(frame);
    m_corrector->SetCalibration(*m_processor);
    m_corrector->SetBlackShot(m_blackShot);
    m_corrector->FlagColumnDefects();
    m_corrector->SetIsoSpeed(camera.GetExposureScale());
    m_corrector->SetMultiShot(m_processor->GetShotCount() > 1);
    m_corrector->SetSaturationSink(
        [this](std::int32_t y, std::int32_t x) { m_processor->MarkClipped(y, x); });
    if (isOldMode) {
        // That mode corrects only while it makes a preview.
        constexpr std::int32_t binSize = 16;
        m_oldModePreview.resize(3 * data.GetSampleCount() / (binSize * binSize));
        m_corrector->SetBinnedPreview(binSize, {1, 1, 1}, m_oldModePreview);
    }
    return true;
}

void CBackImageCorrector::ProcessChunk(std::span<std::uint8_t> bytes, std::size_t offset) {
    if (!m_corrector) return PlaceEditionSamples(bytes, offset);
    if (offset == 0) m_corrector->Reset();
    const std::span samples(reinterpret_cast<const std::uint16_t*>(bytes.data()), bytes.size() / 2);
    if (m_use == Use::kPositionFrame) {
        m_isBandComplete = m_corrector->PlaceMiddleBand(samples);
    } else {
        m_corrector->ProcessChunk(samples);
    }
}

// The edition back has corrected its image itself, and sends it high byte first.
void CBackImageCorrector::PlaceEditionSamples(std::span<const std::uint8_t> bytes, std::size_t offset) {
    const std::span<std::uint16_t> plane = m_processor->GetRawPlane();
    if (offset >= plane.size_bytes()) return;
    const std::size_t end = std::min(offset + bytes.size(), plane.size_bytes());
    std::copy_n(bytes.begin(), end - offset, &AsBytes(plane)[offset]);
    ByteSwapInt16Array(plane.subspan(offset / 2, end / 2 - offset / 2));
}

bool CBackImageCorrector::IsComplete() const {
    return !m_corrector || m_corrector->IsComplete();
}

ChannelLevels CBackImageCorrector::GetChannelMeans() const {
    return m_corrector ? m_corrector->GetChannelMeans() : ChannelLevels{};
}

bool CBackImageCorrector::MatchesFrameBefore() const {
    const std::span<const std::uint16_t> plane = m_processor->GetRawPlane();
    return m_isBandComplete && m_corrector->CompareMiddleBand(plane, plane.subspan(plane.size() / 2));
}

bool CBackImageCorrector::HasChangedCalibration() const {
    return m_hasChangedCalibration || (m_corrector && m_corrector->GetColumnStatus() ==
                                                          CY58RawCorrector::ColumnStatus::kMarkedAsDefects);
}

void CBackImageCorrector::SaveBlackShot(const CFileSpec& file) const {
    if (m_corrector) m_corrector->SaveDarkTable(file);
}
