// What reports and diagnostic windows say of the selected device.
#include "Win/Source/shell/service/device_identification.h"

#include "Win/Cross/Source/devices/device_manager_pc.h"
#include "Win/Cross/Source/devices/scsi_access.h"
#include "Win/Cross/Source/diagnostics/debug_options.h"
#include "Win/Source/preview/diagnostics/off_screen_param_window.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/remote/server_dialog.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/debug/debug_console.h"
#include "engine/camera/camera.h"
#include "engine/capture/devices/device.h"
#include "engine/devices/pages/log_page.h"
#include "engine/devices/scanner/scanner_scsi.h"

namespace {

// The id that marks a scanner without a SCSI address; its name then stands alone.
constexpr std::int32_t kNoScsiId = 255;

CDevice* GetSelectedDevice() {
    const CPreviewWindow* form = GetMainPreviewWindow();
    return form ? form->GetCurrentDevice() : nullptr;
}

// Id 4 and the name "X" give "ID 4: X", while id 255 gives just "X".
std::string DescribeScanner(CScanner& scanner) {
    std::string name;
    const std::int32_t id = scanner.GetDeviceName(name);
    return id == kNoScsiId ? name : "ID " + std::to_string(id) + ": " + name;
}

// A serial number of 0 counts as unknown and its part is left out. With back 12 and controller 34
// of version 1.2 the text is "Back S/N:12 Ctl S/N:34   1.2"; without the back's number it starts
// at "Ctl", with no leading space.
std::string DescribeBack(const CCamera& camera) {
    std::string text;
    if (camera.GetBackVersions().serial != 0) text = "Back S/N:" + camera.FormatBackVersions().serial;
    if (camera.GetBackInfo().serial == 0) return text;
    const CCamera::VersionTexts controller = camera.FormatBackInfo();
    return text + (text.empty() ? "" : " ") + "Ctl S/N:" + controller.serial + "   " + controller.version;
}

}  // namespace

// The caller's choice about the access kind holds only for cameras or when nothing is described,
// because a scanner switches it on for itself. The kind comes from the debug options, so it must
// be set there first. Without a selected device the text can be just the kind in brackets.
CString CApp::GetDeviceIdentification(bool withAccessKind) const {
    const CDevice* device = GetSelectedDevice();
    std::string text;
    if (device && device->IsCamera()) {
        text = DescribeBack(*device->GetCamera());
    } else if (device && GetDeviceScanner()) {
        text = DescribeScanner(*GetDeviceScanner());
        withAccessKind = true;
    }
    const std::string& accessKind = GetDebugOptions()->protocolName;
    return withAccessKind && !accessKind.empty() ? text + " (" + accessKind + ")" : text;
}

// Each test guards the next: a camera, an unconnected scanner or one of another protocol class is
// never asked for its log page. A failed read also gives the empty text, not a count of 0.
CString GetScanCountText() {
    const CDevice* device = GetSelectedDevice();
    const CScannerSCSI* scanner = device && !device->IsCamera() ? device->GetScanner() : nullptr;
    if (!scanner || !scanner->IsConnected() || scanner->GetProtocolClass() != kModePageProtocol) return {};
    CLogPageInfo counters;
    if (counters.Read(scanner->GetTransport()) != ScsiStatus::Good) return {};
    return "Number of scans:" + std::to_string(counters.GetScanCount());
}

void CApp::SetUpDebugWindows() {
    DebugOptions& options = *GetDebugOptions();
    if (const CDevice* device = GetSelectedDevice(); device && device->GetTransport()) {
        // Only a real camera keeps the network window; for the others the option itself is
        // cleared, which also affects the server dialog below.
        if (!device->IsCamera() || device->IsVirtual()) options.ShowNetworkActivityWindow = false;
        if (!device->IsVirtual()) {
            if (options.scsiProtocol == kScsiAccessDriver) {
                const bool isFireWire = !device->IsCamera() && !CDeviceManagerPC::IsOnSCSIBus(*device);
                options.protocolName = isFireWire ? "FireWire" : "IOCtl";
            }
            // Must follow the choice of protocolName, which this call reads. Passing false still
            // gives a scanner its suffix, such as "(FireWire)".
            options.deviceText = GetDeviceIdentification(false).String();
        }
    }
    if (options.ShowDebugWindow) ShowOffScreenParamWindow(true);
    if (options.ShowLogMessageDialog)
        ShowDebugConsole(true, static_cast<std::int32_t>(options.DebugMessageLevels));
    // Asked for again because the device above exists only inside its if. With no device, hasBack
    // is false and the dialog is told to hide, even if it was left open.
    const CDevice* selected = GetSelectedDevice();
    const bool hasBack = selected && selected->IsCamera() && !selected->IsVirtual();
    if (CQZRPServerDlg* server = GetRemoteServerDialog())
        server->Show(hasBack && (options.ShowNetworkActivityWindow || server->WasLeftOpen()));
}
