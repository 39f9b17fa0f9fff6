#include "Win/Source/service/service_commands.h"

#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/service/calibration/calibration_runs.h"
#include "Win/Source/service/scanner/monitor_window.h"
#include "Win/Source/service/scanner/motor_positions_dialog.h"
#include "Win/Source/service/scanner/scanner_info_dialog.h"
#include "Win/Source/service/scanner/service_position_dialog.h"
#include "engine/devices/scanner/scanner_scsi.h"

namespace {

template <class Dialog>
void RunServiceDialogModal(CPreviewWindow& form) {
    CScannerSCSI* scanner = GetDeviceScanner();
    if (!scanner) return;
    form.RunServiceCommand([&] {
        Dialog dialog(*scanner, &form);
        DoModalWithAppDisabled(&dialog);
    });
}

}  // namespace

void OpenCCDCalibration(CPreviewWindow& form) {
    if (CScannerSCSI* scanner = GetDeviceScanner())
        form.RunServiceCommand([&] { RunCCDCalibration(*scanner, &form); });
}

void OpenScannerMonitor(CPreviewWindow& form) {
    RunServiceDialogModal<CNewMonitorWindow>(form);
}

void OpenMotorPositions(CPreviewWindow& form) {
    RunServiceDialogModal<CNewMotorPositionsDialog>(form);
}

void OpenServicePositions(CPreviewWindow& form) {
    if (GetDeviceScanner() && GetDeviceScanner()->GetKind() == ScannerKind::kFlatbed)
        RunServiceDialogModal<CServicePositionDialog>(form);
    else
        RunServiceDialogModal<CServicePositionT50Dialog>(form);
}

void OpenScannerInfo(CPreviewWindow& form) {
    RunServiceDialogModal<CScannerInfoDialog>(form);
}
