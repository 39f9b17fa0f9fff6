#include "Win/Source/service/firmware/kvp_firmware_dialog.h"

#include "Win/Cross/Source/devices/driver_devices.h"
#include "Win/Cross/Source/diagnostics/exception_report.h"
#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/framework/dialogs/file_dialogs.h"
#include "common/scope_exit.h"
#include "engine/camera/firmware/body_firmware_download.h"
#include "engine/foundation/application/application_services.h"
#include "platform/window/controls/notifications.h"
#include "platform/window/dialogs/data_exchange.h"

namespace {

constexpr UINT kTemplate = 6106;
enum Item : UINT { kPackage = 1000, kBrowse, kLog, kStatus, kBar };

}  // namespace

CKVPFirmwareDialog::CKVPFirmwareDialog(CCamera& camera, CWnd* parent)
    : CThemeDialog(kTemplate, parent), m_camera(camera) {}

const MessageMap& CKVPFirmwareDialog::GetMessageMap() const {
    static const MessageMap map(CThemeDialog::GetMessageMap(),
                                {
                                    On::Clicked(kBrowse, &CKVPFirmwareDialog::OnBrowse),
                                    On::Control(EN_CHANGE, kPackage, &CKVPFirmwareDialog::EnableControls),
                                });
    return map;
}

void CKVPFirmwareDialog::DoDataExchange(CDataExchange* exchange) {
    CThemeDialog::DoDataExchange(exchange);
    DDX_Control(exchange, kLog, m_log);
    DDX_Control(exchange, kBar, m_bar);
}

bool CKVPFirmwareDialog::OnInitDialog() {
    CThemeDialog::OnInitDialog();
    EnableControls();
    return true;
}

void CKVPFirmwareDialog::EnableControls() {
    for (const UINT id : {UINT{kPackage}, UINT{kBrowse}, UINT{IDCANCEL}})
        DlgItemEnable(this, id, !m_isDownloading);
    DlgItemEnable(this, IDOK, !m_isDownloading && !GetDlgItemText(kPackage).IsEmpty());
}

void CKVPFirmwareDialog::OnBrowse() {
    const auto chooser =
        CreateFileDialog(OFN_HIDEREADONLY | OFN_FILEMUSTEXIST, nullptr, true, "kvp",
                         GetLocalizedString("Firmware packages (*.kvp)|*.kvp||", 61080), this);
    if (DoModalWithAppDisabled(chooser.get()) == static_cast<int>(IDOK))
        SetDlgItemText(kPackage, chooser->GetPathName());
}

void CKVPFirmwareDialog::OnOK() {
    if (!DlgItemIsEnabled(this, IDOK)) return;
    m_isDownloading = true;
    EnableControls();
    const char* result = Download() ? GetLocalizedString("The camera runs its new firmware.", 61081)
                                    : GetLocalizedString("The firmware was not upgraded.", 61082);
    m_isDownloading = false;
    EnableControls();
    m_bar.SetPos(0);
    SetDlgItemText(kStatus, result);
    AppendToLog(result);
}

void CKVPFirmwareDialog::OnCancel() {
    if (!m_isDownloading) CThemeDialog::OnCancel();
}

bool CKVPFirmwareDialog::Download() try {
    CDriverDevices::Get().SetFirmwareDownload(true);
    const ScopeExit ended([] { CDriverDevices::Get().SetFirmwareDownload(false); });
    return DownloadBodyFirmware([this](const std::string& line) { AppendToLog(line); }, m_camera, this,
                                MakeFileSpec(GetDlgItemText(kPackage)));
} catch (...) {
    ReportCurrentException(__FILE__, __LINE__);
    return false;
}

void CKVPFirmwareDialog::AppendToLog(const std::string& line) {
    m_log.AppendText((line + "\r\n").c_str());
    m_log.ScrollCaret();
    CheckCancel();
}

// --- The progress ---

void CKVPFirmwareDialog::Start(std::uint32_t total, const char* title) {
    CProgress::Start(total, title);
    SetDlgItemText(kStatus, title ? title : "");
    m_bar.SetRange32(0, static_cast<int>(total));
    SetPosition(0);
}

void CKVPFirmwareDialog::SetPosition(std::uint32_t position) {
    m_bar.SetPos(static_cast<int>(position));
    CheckCancel();
}

// Only keeps the windows painted.
bool CKVPFirmwareDialog::CheckCancel() {
    if (MSG message; PeekMessage(message)) DispatchMessage(message);
    return false;
}
