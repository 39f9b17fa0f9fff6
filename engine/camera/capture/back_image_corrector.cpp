// PENDING(backstorage): all but GetSampleCount and ReadShotRecord stand for CY58_ImageCaptureData and
// CY58RawCorrector. Until those are called here, captures of bank backs and of the edition back fail.
#include "engine/camera/capture/back_image_corrector.h"

#include <algorithm>

#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/foundation/application_services.h"

std::size_t ShotRecord::GetSampleCount(std::size_t imageBytes) const {
    return std::min(std::size_t(std::max(layout.stride, 0)) * std::max(rawHeight, 0), imageBytes / 2);
}

BackResult ReadShotRecord(CCameraBackProtocol& back, std::int32_t idIndex, ShotRecord& record) {
    BackResult result = back.SelectShotImage(idIndex);
    if (result == BackResult::kOK) result = back.ReadImageHeader(record.header, false, true);
    return result != BackResult::kOK || UnpackShotRecord(record) ? result : BackResult::kFailed;
}

bool UnpackShotRecord(ShotRecord& record) {
    // PENDING(backstorage): CY58_ImageCaptureData::Unpack of record.header, and its fields into the record.
    DebugLog(kDebugLogAlways, "Reading the header of a back's image is not built yet.");
    return false;
}

void WriteShotRecordText(const ShotRecord& record, const CFileSpec& file) {
    // PENDING(backstorage): CY58_ImageCaptureData::WriteInfoText.
}

bool CBackImageCorrector::Begin(CCamera& camera, const ShotRecord* record, Use use, std::int32_t index) {
    // PENDING(backstorage): set a CY58RawCorrector up from the raw processor's calibration, gains and clip
    // map, and from the record or the protocol's GetEditionImageInfo. Position frames with an odd index go
    // into the second half of the raw plane, and the black frame with index 0 into the dark plane.
    DebugLog(kDebugLogAlways, "The correction of this back's images is not built yet.");
    return false;
}

void CBackImageCorrector::ProcessChunk(std::span<std::uint8_t> bytes, std::size_t offset) {
    // PENDING(backstorage): Reset at offset 0, then ProcessChunk, or PlaceMiddleBand for a position frame.
}

ChannelLevels CBackImageCorrector::GetChannelMeans() const {
    // PENDING(backstorage): the corrector's channel sums over their counts.
    return {};
}

bool CBackImageCorrector::MatchesFrameBefore() const {
    // PENDING(backstorage): CompareMiddleBand of the two halves of the raw plane.
    return false;
}

bool CBackImageCorrector::HasChangedCalibration() const {
    // PENDING(backstorage): whether the corrector's column status is 3.
    return false;
}

void CBackImageCorrector::SaveBlackShot(const CFileSpec& file) const {
    // PENDING(backstorage): SaveDarkTable.
}
