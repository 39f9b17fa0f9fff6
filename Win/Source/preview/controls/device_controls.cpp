// One form serves film scanners and camera backs; here it is made to fit the one in use.

#include <optional>

#include "Win/Cross/Source/devices/hw_interface_scsi_pc.h"
#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/preview/companion_windows.h"
#include "Win/Source/preview/controls/form_controls.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/busy.h"
#include "Win/Source/tools/tool_handler.h"
#include "engine/capture/devices/device.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/devices/scanner/scanner_tiff.h"
#include "engine/foundation/application/application_services.h"
#include "engine/imagemodel/setups/setup_handler.h"

using namespace FormItem;

namespace {

// Null for a missing device and for a camera, so callers need to test only the result.
const CScannerSCSI* GetScanner(const CDevice* device) {
    return device && !device->IsCamera() ? device->GetScanner() : nullptr;
}

// Empty without a scanner, and empty equals empty. FollowDevice can therefore compare two results
// to notice a scanner that came, went or changed its model.
std::optional<std::int32_t> GetScannerModelOf(const CDevice* device) {
    const CScannerSCSI* scanner = GetScanner(device);
    return scanner ? std::optional(scanner->GetModel()) : std::nullopt;
}

// The protocol class alone is not enough: two models are excluded by name. Without a scanner the
// answer is false, which hides the whole row.
bool HasAutoFocus(const CScannerSCSI* scanner) {
    return scanner && GetScannerModel(scanner->GetModel()).protocolClass == kModePageProtocol &&
           scanner->GetModel() != kScannerT20 && scanner->GetModel() != kScannerTQ;
}

// What belongs to the device that is connected.
void OfferDeviceControls(CFormControls& controls, bool camera, const CScannerSCSI* scanner) {
    controls.toolButtons.Offer(ToolButton::Import, camera);
    controls.toolButtons.Offer(ToolButton::ScanToRawFile, !camera);
    // With no scanner connected the batch scan button is still offered; only a camera or the one
    // excluded model takes it away.
    controls.toolButtons.Offer(ToolButton::BatchScan,
                               !camera && !(scanner && scanner->GetModel() == kScannerTQ));
    controls.LayoutAutoFocusRow(HasAutoFocus(scanner));
}

// What belongs to the image, which may come from a file of the other kind of device.
void OfferImageControls(CFormControls& controls, bool camera) {
    controls.toolButtons.Offer(ToolButton::Exposure, camera);
    controls.Show(kExposureMeter, camera);
    controls.Offer(kNeutralPicker, camera);
    controls.SetTip(kTypeCombo, camera ? GetLocalizedString("Capture type", 521)
                                       : GetLocalizedString("Frame Format", 522));
}

}  // namespace

// Fits the form to the connected device and to the kind of image shown. Those two can differ, so
// `camera` speaks for the image and IsCameraMode() for the device. With `reset` the shown image is
// dropped too and the new device starts afresh.
void CPreviewWindow::SetupControlsForDevice(bool reset) {
    if (!m_pControls->IsAttached() || !m_pCaptureFlow || IsAppQuitting()) return;
    const CKeepForegroundWindow foreground;
    const CDevice* device = GetCurrentDevice();
    // Without a device there is nothing to start afresh with, so only the controls are refreshed.
    reset = reset && device;
    const bool camera = reset ? IsCameraMode() : UseCameraSetups();
    if (camera || IsCameraMode()) SetState(kStateKeepCrop, false);

    // Noted before the controls are set, so that FollowDevice does not ask for the same rebuild
    // again.
    m_scannerOfControls = GetScannerModelOf(device);
    m_pControls->toolButtons.OfferCommon();
    OfferDeviceControls(*m_pControls, device ? IsCameraMode() : camera, GetScanner(device));
    OfferImageControls(*m_pControls, camera);
    SetDlgItemText(kTypeLabel,
                   camera ? GetLocalizedString("Type", 41528) : GetLocalizedString("Frame", 41529));
    // The picker's button has just been withdrawn for scanner images, so its tool must not stay
    // active.
    if (!camera && m_pToolManager && m_pToolManager->GetActiveTool() == Tool::NeutralizationPicker)
        SelectCropTool();
    // The cast is valid only because the transport was asked for its kind first.
    if (device && IsASPITransport(device->GetTransport()))
        static_cast<CHWInterfaceSCSIPC*>(device->GetTransport())->SetBlockSizeForScanner(!IsCameraMode());
    UpdateUpgradeMenuItem(IsCameraMode());
    GetImageData()->EnableDustRepair(!camera);
    Companions::SetHistogramPickers(camera);
    Companions::FollowDeviceMode(camera, IsCameraMode());

    // The reset changes the image source and the settings, so it has to come before the lists and
    // check boxes below are filled from them.
    if (reset) ResetForDevice(camera);
    camera ? RefillTypeCombo() : SelectFrame(kNoFrame);
    // With a camera the list only tells the frame of a stored scan.
    m_pControls->Enable(kTypeCombo, camera || !IsCameraMode());
    FillResolutionCombo();
    CheckDlgButton(kAutoFocus, GetImageDescription()->GetAutoFocus());
    CheckDlgButton(kAutoFrame, GetApp()->GetPreferences()->GetAutoFrame());
    UpdateSaveAndCaptureButtons();
}

// What a device can do changes when it becomes busy, goes, comes back, or tells its model at last. No event
// stands for all of that.
void CPreviewWindow::FollowDevice() {
    if (!m_pControls->IsAttached() || IsAppQuitting()) return;
    // While something runs the rebuild waits. The noted model stays as it was, so a later call
    // still finds the difference. The two updates below are made in either case.
    if (!CBusyLock::IsBusy() && GetScannerModelOf(GetCurrentDevice()) != m_scannerOfControls)
        SetupControlsForDevice(false);
    UpdateCaptureButton();
    OfferCaptureTypes();
}

// Called by SetupControlsForDevice once the flow and a device are known to exist. It clears the
// old picture first, then chooses the source, and only then loads setups and refreshes the form
// from the resulting settings.
void CPreviewWindow::ResetForDevice(bool camera) {
    ForgetShownImage();
    SetImageTitle("");
    m_pCaptureFlow->SetDisplayState(camera ? DisplayState::kCapture : DisplayState::kNothing);
    // The cast is to a reference, so it throws if the file source is not a CScannerTIFF.
    dynamic_cast<CScannerTIFF&>(*GetImageData()->GetScanner(kSourceFile)).ForgetFile();
    GetImageData()->SelectImageSource(camera ? kSourceFile : kSourceScanner);
    SetState(kStateRefillSetups);
    ReloadSetupList(true);
    if (m_pControls->modeSettings.IsStoredInUse()) m_pCaptureFlow->SelectConnectedDevice();
    m_pControls->modeSettings.Enter(*this, camera);
    if (!camera) GetImageDescription()->ValidateFrame();
    UpdateFromImageSetting(true);
    // The new image is fitted to the window unless the form's state asks for the present view to
    // be kept.
    if (!HasState(kStateKeepView)) FitNewImage();
}
