// What the camera adds to its live picture.
#include "engine/camera/camera.h"
#include "engine/camera/live_video/back_live_video.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/rawprocessing/raw_processor.h"

bool CCamera::HasLiveVideo() const {
    return m_pProtocol->HasLiveVideo();
}

std::uint16_t CCamera::GetLiveVideoCapabilities() const {
    return m_pProtocol->GetLiveVideoCapabilities();
}

bool CCamera::IsLiveVideoOn() const {
    return m_liveVideo->IsOn();
}

bool CCamera::HasPictureBesideLiveVideo() const {
    return m_liveVideo->HasNewPicture();
}

CBackLiveVideo& CCamera::GetLiveVideo() {
    WaitForPreparation();
    return *m_liveVideo;
}

void CCamera::InitLiveVideoGeometry() {
    m_liveVideo->InitGeometry();
}

const CLiveVideoParams& CCamera::GetLiveVideoSettings(bool detail) {
    return GetLiveVideo().GetSettings(detail);
}

bool CCamera::ConfigureLiveVideo(const LiveVideoRequest& request) {
    return GetLiveVideo().Configure(request);
}

bool CCamera::SwitchLiveVideoOn(const CPlanesLease&) {
    // Its frames would go into the plane that a capture is filling.
    if (m_bBusy || !GetLiveVideo().SwitchOn()) return false;
    m_heldCapture = 0;
    if (m_pRawProcessor) m_pRawProcessor->SetShotKind(RawShotKind::kImage);
    // The sensor gets warm.
    if (IsOldBack()) SetFlag(kBlackReferenceValid, false);
    return true;
}

void CCamera::SwitchLiveVideoOff() {
    if (!m_liveVideo->SwitchOff()) SetFlag(kOwesExposure);
}

LiveFrame CCamera::ReadLiveFrame(const CPlanesLease& planes, bool detail, std::uint8_t* output,
                                 std::int32_t stride, std::string* rateText) {
    if (!m_pProtocol->IsConnected()) return LiveFrame::kNoBack;
    if (m_nBackStatus == BackStatus::kSensorTooLarge) return LiveFrame::kSensorTooLarge;
    return m_bBusy ? LiveFrame::kNothingNew
                   : GetLiveVideo().ReadFrame(planes, detail, output, stride, rateText);
}
