// The Maintenance menu's calibrations, the feeder window and the camera body's upgrade.

#include <optional>
#include <utility>

#include "Win/Cross/Source/devices/device_manager_pc.h"
#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/preview/companion_windows.h"
#include "Win/Source/preview/device_command.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/service/calibration/calibration_runs.h"
#include "Win/Source/service/firmware/kvp_firmware_dialog.h"
#include "Win/Source/service/scanner/feeder_maintenance_window.h"
#include "Win/Source/service/scanner/motor_positions_dialog.h"
#include "common/scoped_value.h"
#include "engine/camera/camera.h"
#include "engine/camera/device/planes_lease.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/foundation/application/application_services.h"
#include "engine/imagemodel/image_description.h"

namespace {

constexpr std::int32_t kStringWhiteCalibrationRuns = 45048;
constexpr std::int32_t kStringFocusCalibrationRuns = 45049;

}  // namespace

// Common frame of the commands below. A modal dialog inside work goes on dispatching messages, so
// a second command could be chosen meanwhile; the flag turns it away, and its work is then not run
// at all. The text of statusId stands until work has ended.
void CPreviewWindow::RunServiceCommand(const std::function<void()>& work, std::int32_t statusId) {
    if (m_bServiceCommandRunning || IsAppQuitting()) return;
    const CDeviceCommand command;
    // What is calibrated goes into the files of the scanner that is there now.
    m_pDeviceManager->RefreshSelectedScanner();
    const ScopedValue running(m_bServiceCommandRunning, true);
    m_pPreview->StopRendering();
    m_pPreview->ShowStatusMessage(statusId);
    // Whatever work throws ends here, so the status text is cleared after a failure too.
    // EndShownProgress runs only when work comes through.
    try {
        work();
        EndShownProgress();
    } catch (...) {
        ReportCommandFailure(__FILE__, __LINE__);
    }
    m_pPreview->ShowStatusMessage(0);
}

// --- Calibrations ---

void CPreviewWindow::OnFocusCalibration() {
    CScannerSCSI* scanner = GetDeviceScanner();
    if (!scanner) return;
    RunServiceCommand(
        [&] {
            // The keys held when the work starts choose the variant. Control is tested before
            // Shift, so Alt+Control+Shift opens the motor positions, Alt+Shift runs the CCD
            // calibration, and Alt alone runs the ordinary focus calibration.
            if (IsAltKeyDown() && IsControlKeyDown()) {
                CNewMotorPositionsDialog dialog(*scanner, this);
                DoModalWithAppDisabled(&dialog);
            } else if (IsAltKeyDown() && IsShiftKeyDown()) {
                RunCCDCalibration(*scanner, this);
            } else {
                RunFocusCalibration(*scanner, this);
            }
        },
        kStringFocusCalibrationRuns);
}

void CPreviewWindow::OnWhiteCalibration() {
    CScannerSCSI* scanner = GetDeviceScanner();
    // The operation flag is tested before this calibration raises it itself, so it doesn't start
    // during another operation.
    if (!scanner || m_bOperationRunning) return;
    RunServiceCommand(
        [&] {
            const ScopedValue running(m_bOperationRunning, true);
            if (IsAltKeyDown() && IsControlKeyDown())
                RunSelectiveWhiteCalibration(*scanner, this);
            else
                RunExternalWhiteCalibration(*scanner, this);
        },
        kStringWhiteCalibrationRuns);
    // The flag was raised only inside the work, so the buttons are updated after the run, not in
    // the middle of it.
    UpdateSaveAndCaptureButtons();
}

// --- The feeder ---

bool CPreviewWindow::CanMaintainFeeder() const {
    const CScannerSCSI* scanner = GetDeviceScanner();
    // OpenFeederMaintenance repeats the tests for device and mode, but not this one for the model.
    return !IsAppQuitting() && scanner && GetCurrentDevice() && !IsCameraMode() &&
           (scanner->GetModel() == kScannerT50 || scanner->GetModel() == kScannerT70);
}

void CPreviewWindow::OpenFeederMaintenance() {
    if (!GetCurrentDevice() || IsCameraMode() || !GetDeviceScanner()) return;
    RunServiceCommand([this] {
        // The scanner is looked up at each call, because there may be none after the window has
        // closed; the pair is then an absent position and 0 slots. Two absent positions compare
        // equal, so the slot count decides in that case.
        const auto getPlace = [] {
            CScannerSCSI* scanner = GetDeviceScanner();
            return scanner ? std::pair(scanner->ReadFeederPosition(), scanner->GetHolderSlotCount())
                           : std::pair(std::optional<std::int32_t>(), 0);
        };
        const auto before = getPlace();
        CFeederMaintenanceWindow window(
            *GetDeviceScanner(), [this] { UpdateDeviceStatus(true); }, this);
        DoModalWithAppDisabled(&window);
        const CWaitCursor wait;
        // The scanner is switched off to mount a feeder.
        const bool wasSwitchedOff = !GetCurrentDevice();
        if (wasSwitchedOff) ReInititializeDeviceManager(true);
        // A preview of the film that was there would be wrong now, but not an opened picture.
        const bool hasOtherFilm = wasSwitchedOff || getPlace() != before;
        SetupControlsForDevice(hasOtherFilm && !IsTiffSourceActive());
        SyncFeederPosition();
    });
}

void CPreviewWindow::SyncFeederPosition() {
    CScannerSCSI* scanner = GetDeviceScanner();
    if (!scanner || !GetCurrentDevice() || IsCameraMode()) return;
    const std::optional<std::int32_t> position = scanner->ReadFeederPosition();
    // Without a reading the description keeps the position it has.
    if (!position) return;
    // Limited before it is narrowed to 16 bits: 0 becomes 1, and 40000 becomes 32767 instead of
    // wrapping round to a negative number.
    GetImageDescription()->SetFeederPosition(static_cast<std::int16_t>(std::clamp(*position, 1, INT16_MAX)));
    Companions::OnImageSettingChanged();
}

// --- The camera body's firmware ---

bool CPreviewWindow::IsCameraSystemUpgradeAvailable() const {
    if (!IsCurrentBackOfType(BackType::kBank)) return false;
    const CameraBackState back = ReadBackState();
    const std::int32_t body = GetCurrentCamera()->GetCameraBody();
    // The body code counts only together with both flags, so a Z7 that isn't connected offers no
    // upgrade.
    return back.controllerIdentified && back.bodyConnected && (body == kBodyZ7 || body == kBodyZ7S);
}

void CPreviewWindow::OnCameraSystemUpgrade() {
    if (!GetCurrentCamera()) return;
    RunServiceCommand([this] {
        const CPlanesLease planes(*GetCurrentCamera());
        // From here on IsCameraInUse is false, until FollowStart sees the back ready again.
        // PollCamera then syncs the body and reloads the lists.
        m_deviceWatch.AwaitBack();
        StopTimer();
        CKVPFirmwareDialog dialog(*GetCurrentCamera(), this);
        DoModalWithAppDisabled(&dialog);
        StartTimer();
    });
}
