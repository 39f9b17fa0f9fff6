// What the scanner and the camera take over from the preferences, and the preferences from them.

#include "Win/Cross/Source/camera/camera_pc.h"
#include "Win/Cross/Source/devices/device_manager_pc.h"
#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/preview/controls/form_controls.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/app.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/camera/protocol/model_codes.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/devices/transport/hw_interface.h"
#include "engine/foundation/application/application_services.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"

namespace {

constexpr std::int32_t kFirstCameraBody = 100;
// Virtual devices have the units from here on.
constexpr std::int32_t kFirstVirtualUnit = 8;

// A stored delay of -1 stands for none, and the default of the chosen camera type takes its place.
// A stored 0 is a real value and is passed on.
void GiveTimings(CCamera& camera, const CPreferences& preferences) {
    const std::int16_t delay = preferences.GetCurrentFlashDelay();
    camera.SetBodyTiming(delay != -1 ? delay : CCamera::GetDefaultBodyTiming(preferences.GetCameraType()));
    camera.SetShotDurationSeconds(preferences.GetFlashDelay());
}

}  // namespace

void CPreviewWindow::InitializeCamera() {
    CPreferences& preferences = *GetApp()->GetPreferences();
    const CImageDescription& description = *GetImageDescription();
    CCamera& camera = *m_pCamera;
    // This comes first because it may switch the preferences to those of the connected back. The
    // values read from them further down are then that back's own.
    UseSettingsOfBack();
    ChooseFirstCameraBody();
    // Read once, so that the body and the shutter below take the same branch. Without a connected
    // body both go through the calls that set a code.
    const bool hasBody = ReadBackState().bodyConnected;
    // A back that refuses the body says so at the next capture.
    if (hasBody)
        (void)camera.SetCameraBody(preferences.GetCameraType(), false);
    else
        camera.SetCameraBodyCode(preferences.GetCameraType());
    GiveTimings(camera, preferences);

    camera.SetColorTemperature(preferences.GetColorTemperature());
    camera.SetLiveAperture(preferences.GetLiveVideoAperture());
    NeutralGains gains{};
    preferences.GetNeutralGains(gains[0], gains[1], gains[2]);
    camera.SetNeutralGains(gains[0], gains[1], gains[2]);
    camera.SetAperture(description.GetAperture());
    if (hasBody)
        camera.SetShutterIndex(description.GetExposure());
    else
        camera.SetShutterIndexCode(description.GetExposure());
    camera.SetExposureScale(description.GetISO());
    (void)camera.GetProtocol()->UpdateDisplaySetup();
}

// Its shots don't arrive, and the status line says the same as for the back before.
void CPreviewWindow::AskForModelOfOtherBack() {
    UpdateDeviceStatus(true);
    const CNoticesForLater notices(ShowNoticesSoon);
    ShowFormMessage(GetLocalizedString("Please select a camera model in the preferences dialog", 193));
}

// Brings the preferences, the ISO, the crop and the input profile in line with the back that is
// connected. It runs at start-up and again from SyncCameraBody, so most of its steps depend on
// whether the back is another one than before.
void CPreviewWindow::UseSettingsOfBack() {
    CPreferences& preferences = *GetApp()->GetPreferences();
    const bool isAnother = preferences.UseSettingsOfBack(m_pCamera->GetProtocol()->GetSerialNumber());
    // Without a new back, or when the new one tells no ISO, the present value stays. Otherwise the
    // image description and the camera both get it, so that they agree.
    const std::optional<float> iso = isAnother ? m_pCamera->GetProtocol()->ReadIsoOfNewBack() : std::nullopt;
    if (iso) {
        GetImageDescription()->SetISO(*iso);
        m_pCamera->SetExposureScale(*iso);
    }
    const bool isOld = m_pCamera->GetProtocol()->GetBackType() == BackType::kOld;
    // Tied to isAnother, so that repeated calls with the same back don't ask again.
    if (isAnother && isOld && preferences.GetCameraType() == kBodyNone) AskForModelOfOtherBack();
    // A shown picture keeps its crop, and its own back.
    if (m_pPreview && m_pPreview->HasImage()) return;
    // At the start the settings of the film may still be in use.
    if (isAnother && !CModeSettings::DropCropSetAsideForCamera()) {
        GetImageDescription()->DropCropAndSize();
        StraightenNextImage();
    }
    // Not reached while a picture is shown, so m_backOfImage goes on naming the back that the
    // picture's settings came from. IsBackOfImageConnected relies on that.
    m_backOfImage = preferences.GetBackOfSettings();
    UseInputProfileOfDevice();
}

void CPreviewWindow::UseInputProfileOfDevice() {
    // FindDeviceOfProfile may return an empty name, for a virtual device for instance. The colour
    // world is updated afterwards, since the profile in use may have changed.
    GetApp()->GetPreferences()->UseInputProfileOfDevice(IsCameraMode(), FindDeviceOfProfile());
    GetImageData()->UpdateColorWorld();
}

void CPreviewWindow::GiveInputProfileToDevice(const CFileSpec& former) {
    // `former` is the profile from before the change. If it equals the present one, nothing is
    // stored for the device.
    if (!GetImageCorrection()->GetInputProfile().IsEqual(former))
        GetApp()->GetPreferences()->GiveInputProfileToDevice(IsCameraMode(), FindDeviceOfProfile(), former);
}

std::string CPreviewWindow::FindDeviceOfProfile() {
    // Nothing tells that another scanner has taken the cable.
    if (m_pDeviceManager) m_pDeviceManager->RefreshSelectedScanner();
    // Fetched after the refresh above, so that the name below is that of the scanner now on the
    // cable.
    const CDevice* const device = GetCurrentDevice();
    if (!device || device->IsVirtual()) return {};
    if (!IsCameraMode()) return device->GetModelName() + " " + device->GetName();
    const CCameraBackProtocol& back = *m_pCamera->GetProtocol();
    const std::uint32_t serial = back.GetSerialNumber();
    // A serial number of 0 tells no back from another, so no profile is tied to it.
    if (serial == 0) return {};
    // Backs of two kinds can have the same number.
    const auto type = static_cast<int>(back.GetBackType());
    // The key is the type's number, a space and the serial: type 2 with serial 4711 gives "2
    // 4711". Profiles are looked up by this text, so a change of its form loses the ones already
    // assigned.
    return std::to_string(type) + " " + std::to_string(serial);
}

void CPreviewWindow::StraightenNextImage() {
    GetImageDescription()->SetRotation(0);
    GetImageDescription()->SetMirror(false);
    if (m_pControls->IsAttached()) m_pControls->ShowOrientation(0, false);
}

// The newer backs tell which body they sit on, but only once one has been chosen.
void CPreviewWindow::ChooseFirstCameraBody() {
    CPreferences& preferences = *GetApp()->GetPreferences();
    // The order matters: IsCameraMode has made sure of a current device before IsVirtual is called
    // on it. A body that is already chosen is never replaced here.
    if (preferences.GetCameraType() != kBodyNone || !IsCameraMode() || GetCurrentDevice()->IsVirtual())
        return;
    const BackType type = m_pCamera->GetProtocol()->GetBackType();
    if (type == BackType::kBank || type == BackType::kEdition) preferences.SetCameraType(kFirstCameraBody);
}

void CPreviewWindow::SyncCameraBody() {
    if (!IsCameraMode()) return;
    // The body of the former back stays that back's.
    UseSettingsOfBack();
    CPreferences& preferences = *GetApp()->GetPreferences();
    const std::int32_t body = m_pCamera->GetCameraBody();
    // Both sides must know a body. kBodyNone in the preferences means that none was chosen yet,
    // and kBodyNone from the camera must not wipe out a choice.
    if (preferences.GetCameraType() != kBodyNone && body != kBodyNone) preferences.SetCameraType(body);
}

bool CPreviewWindow::IsBackOfImageConnected() const {
    const CPreferences* const preferences = GetApp()->GetPreferences();
    // Without preferences there is nothing to compare, and the back counts as connected.
    return !preferences || m_backOfImage == preferences->GetBackOfSettings();
}

static std::shared_ptr<const CSourceInfo> ReadSource(const CFileSpec& file) {
    const std::optional<CSourceInfo> source = CRawImageFile(file).ReadSourceInfo();
    return source ? std::make_shared<const CSourceInfo>(*source) : nullptr;
}

std::shared_ptr<const CSourceInfo> CPreviewWindow::ReadSourceOfShownCapture() const try {
    // Null stands for "not known" to the callers: no camera, no real picture, or a file that tells
    // nothing.
    if (!IsCameraMode() || !m_pCaptureFlow->IsCurrentImageReal()) return nullptr;
    const CFileSpec file = m_pCaptureFlow->GetCurrentImageSpec();
    // The entry is made before the file is read. Even if reading throws, the file counts as noted,
    // and NoteSourceOfShownCapture doesn't try again on each call.
    if (!m_sourceOfShown || !m_sourceOfShown->first.IsEqual(file)) m_sourceOfShown.emplace(file, nullptr);
    // It may have been in the making when it was last read.
    if (!m_sourceOfShown->second) m_sourceOfShown->second = ReadSource(file);
    return m_sourceOfShown->second;
} catch (const std::exception&) {
    // Its file has gone.
    return nullptr;
}

// Once: it is called all the time.
void CPreviewWindow::NoteSourceOfShownCapture() const {
    const bool isNoted =
        m_sourceOfShown && m_sourceOfShown->first.IsEqual(m_pCaptureFlow->GetCurrentImageSpec());
    if (!isNoted) static_cast<void>(ReadSourceOfShownCapture());
}

bool CPreviewWindow::IsPictureOfConnectedBack() const {
    const std::shared_ptr<const CSourceInfo> source = ReadSourceOfShownCapture();
    // An unknown source gives false. That does not make it a picture of another back, which
    // IsPictureOfOtherBack decides by itself.
    return source && m_pCaptureFlow->IsOfConnectedBack(*source);
}

bool CPreviewWindow::IsPictureOfOtherModel() const {
    const std::shared_ptr<const CSourceInfo> source = ReadSourceOfShownCapture();
    const CRawCaptureInfo* const capture = source ? source->GetCaptureInfo() : nullptr;
    const std::int32_t model = m_pCamera->GetProtocol()->GetBackModel();
    // Two known models are needed for a difference; an unknown one on either side gives false.
    return capture && capture->m_nModelCode != kModelUnknown && model != kModelUnknown &&
           capture->m_nModelCode != model;
}

bool CPreviewWindow::IsPictureOfOtherBack() const {
    const std::shared_ptr<const CSourceInfo> source = ReadSourceOfShownCapture();
    const CRawCaptureInfo* const capture = source ? source->GetCaptureInfo() : nullptr;
    // A serial of 0 in the file is no evidence of another back. Without capture information both
    // parts are false.
    return IsPictureOfOtherModel() ||
           (capture && capture->m_nBackSerial != 0 && !m_pCaptureFlow->IsOfConnectedBack(*source));
}

void CPreviewWindow::RememberCurrentDevice() {
    const CHWInterface* transport = GetCurrentDevice() ? GetCurrentDevice()->GetTransport() : nullptr;
    // A virtual device doesn't replace the remembered one: unit 7 is stored, unit 8 is not. The
    // next start then still looks for the hardware used last.
    if (transport && transport->GetDeviceID().GetUnit() < kFirstVirtualUnit)
        GetApp()->GetPreferences()->SetSelectedDevice(transport->GetDeviceID());
}

void CPreviewWindow::ApplyPreferencesToDevice() {
    PrepareScanner();
    if (IsCameraMode()) ApplyCameraPreferences();
    SelectSetup(m_nCurrentSetupId, false);
    GetImageDescription()->ValidateFrame();
}

void CPreviewWindow::ApplyCameraPreferences() {
    CCamera* camera = GetCurrentCamera();
    CPreferences* preferences = GetApp()->GetPreferences();
    if (!camera || !preferences) return;
    (void)camera->SetCameraBody(preferences->GetCameraType(), true);
    // Follows the choice of the body above, as the default timing depends on the camera type.
    GiveTimings(*camera, *preferences);
    const CImageDescription& description = *GetImageDescription();
    // Aperture and shutter are each sent only to a body that has control of them. On others they
    // stay as set by hand.
    if (camera->BodyHasApertureControl()) {
        camera->SetAperture(description.GetAperture());
        camera->SetLiveAperture(preferences->GetLiveVideoAperture());
    }
    if (camera->BodyHasShutterControl()) camera->SetShutterIndex(description.GetExposure());
}

CameraLinkState CPreviewWindow::GetCameraLinkState() const {
    const CCamera* camera = GetCurrentCamera();
    // Without a current camera the state is value-initialised, so all of its numbers are those of
    // an empty CameraLinkState.
    if (!camera) return {};
    return {.status = static_cast<std::int32_t>(camera->GetBackStatus()),
            .linkKind = static_cast<std::int32_t>(camera->GetProtocol()->GetBackType()),
            .bodyCode = camera->GetCameraBody()};
}
