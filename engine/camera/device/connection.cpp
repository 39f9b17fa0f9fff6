// The camera's life, and its transport.
#include "common/clock.h"
#include "engine/camera/calibration/back_dark_frame.h"
#include "engine/camera/camera.h"
#include "engine/camera/live_video/back_live_video.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/camera/protocol/inquiry.h"
#include "engine/foundation/application/application_services.h"
#include "engine/rawprocessing/raw_processor.h"

namespace {

// Old backs below this get new firmware before anything else is read.
constexpr std::uint32_t kOldestUsableFirmware = 6000;

}  // namespace

CCamera::CCamera(CImageData* context)
    : m_pContext(context),
      m_pProtocol(std::make_unique<CCameraBackProtocol>(this)),
      m_darkFrame(std::make_unique<CBackDarkFrame>()),
      m_liveVideo(std::make_unique<CBackLiveVideo>(*this)) {}

CCamera::~CCamera() = default;

std::uint32_t CCamera::GetMilliseconds() {
    return GetTickCount();
}

void CCamera::Idle() {
    Sleep(1);
}

CHWInterface* CCamera::GetTransport() const {
    return m_pProtocol->GetInterface();
}

BackType CCamera::GetBackType() const {
    return m_pProtocol->GetBackType();
}

std::int32_t CCamera::GetBackSerial() const {
    return static_cast<std::int32_t>(m_pProtocol->GetSerialNumber());
}

bool CCamera::IsOldBack() const {
    return GetBackType() == BackType::kOld;
}

bool CCamera::SetBusy(bool busy) {
    if (busy && IsLiveVideoOn()) return false;
    m_bBusy = busy;
    return true;
}

void CCamera::AttachInterface(CHWInterface* transport, bool readDirectory) {
    // A back that is left sending video would refuse every picture from then on.
    SwitchLiveVideoOff();
    if (!transport) return m_pProtocol->Detach();
    m_pProtocol->SetInterface(transport);
    IdentifyBack(readDirectory);
    // A device search keeps the start-up for the same back, and only a bank back's status would tell of
    // another. The search itself attaches every back for a moment, without its directory.
    const bool isOtherBack = GetBackSerial() != 0 && GetBackSerial() != m_nCalibratedSerial;
    if (readDirectory && HasFlag(kIdentitySetUp) && isOtherBack) {
        WaitForPreparation();
        ForgetStartUp();
        m_calibrationResult = CaptureResult::kShotError3;
    }
}

void CCamera::IdentifyBack(bool readDirectory) {
    const BusyScope busy(*this);
    if (m_pProtocol->InitializeBack(kOldestUsableFirmware) != BackResult::kOK ||
        m_pProtocol->HasNoImageDirectory())
        return;
    // It tells only once of a picture that waits in it, and may have told somebody else, or before a search.
    if (GetBackType() == BackType::kBank) SetFlag(kMayHoldPictures);
    // A device search only asks for names. The shown picture's colours stay those of the chosen back.
    if (!readDirectory) return;
    m_pProtocol->ExtractImageDirectory();
    ShowBackName(false);
}

std::optional<BackName> CCamera::IdentifyDevice(std::span<const std::uint8_t> inquiry,
                                                CHWInterface& transport) {
    if (!IsCameraBackInquiry(inquiry)) return std::nullopt;
    CHWInterface* const own = GetTransport();
    if (own != &transport) AttachInterface(&transport, false);
    std::optional<BackName> name;
    if (m_pProtocol->HasNoImageDirectory() || m_pProtocol->GetControllerSerial() != 0) name = GetSerialName();
    if (own != &transport) {
        m_pProtocol->SetInterface(own);
        IdentifyBack(false);
    }
    return name;
}

BackReadiness CCamera::CheckBackReady(bool reidentify) {
    if (reidentify) m_pProtocol->InquireAndIdentify(true);
    if (m_pProtocol->HasNoImageDirectory() || !m_pProtocol->HasIdentification())
        return BackReadiness::kNoCheck;
    if (GetBackType() == BackType::kEdition) return BackReadiness::kReady;
    if (IsOldBack()) return m_pProtocol->HasInfo() ? BackReadiness::kReady : BackReadiness::kNoCheck;
    const bool isReady = m_pProtocol->HasInfo() && (!reidentify || m_pProtocol->IsIdle());
    return isReady ? BackReadiness::kReady : BackReadiness::kNotReady;
}

void CCamera::RunLensCalibration(const CPlanesLease&,
                                 const std::function<bool(CCamera&, std::string& message)>& series) {
    if (GetBackType() != BackType::kEdition || IsLiveVideoOn()) return;
    const BusyScope busy(*this);
    if (std::string message; !series(*this, message))
        DebugLog(kDebugLogAlways, "The lens calibration ended early: %s", message.c_str());
}
