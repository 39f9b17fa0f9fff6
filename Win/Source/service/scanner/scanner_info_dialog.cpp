#include "Win/Source/service/scanner/scanner_info_dialog.h"

#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/framework/texts/text_functions.h"
#include "engine/devices/pages/log_page.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/texts/message_factory.h"

namespace {

constexpr UINT kTemplate = 6103;
enum Item : UINT { kTable = 1000, kResetLog };
constexpr std::int32_t kResetLogQuestion = 7;

}  // namespace

CScannerInfoDialog::CScannerInfoDialog(CScannerSCSI& scanner, CWnd* parent)
    : CScannerServiceDialog(kTemplate, scanner, parent) {}

const MessageMap& CScannerInfoDialog::GetMessageMap() const {
    static const MessageMap map(CScannerServiceDialog::GetMessageMap(),
                                {On::Clicked(kResetLog, &CScannerInfoDialog::OnResetLog)});
    return map;
}

bool CScannerInfoDialog::OnInitDialog() {
    CScannerServiceDialog::OnInitDialog();
    m_table.Attach(kTable, this, {GetLocalizedString("Item", 61030), GetLocalizedString("Value", 61013)},
                   1.3);
    Fill();
    DlgItemEnable(this, kResetLog, IsServiceCalibrationMode() && m_scanner.IsConnected());
    return true;
}

void CScannerInfoDialog::Fill() {
    m_table.DeleteAllItems();
    m_table.AddRow({GetLocalizedString("Model", 59100), CScanner::GetModelName(m_scanner.GetModel())});
    if (!RequireScanner()) return;
    m_table.AddRow({GetLocalizedString("Serial number", 61031), m_scanner.GetSerialText()});
    AddNumber("Firmware version", 61032, m_scanner.GetFirmwareVersion());
    AddCounters();
    AddHardware();
    const std::optional<ScannerTiming> timing = m_scanner.ReadTimingSettings();
    if (!timing) return;
    AddNumber("Power down after (minutes)", 61049, timing->powerDownMinutes);
    AddNumber("Light off after", 61050, timing->lightOff);
}

void CScannerInfoDialog::AddNumber(const char* name, std::int32_t stringId, std::int32_t value) {
    m_table.AddRow({GetLocalizedString(name, stringId), IntToString(value)});
}

void CScannerInfoDialog::AddCounters() {
    CLogPageInfo log;
    if (log.Read(m_scanner.GetTransport()) != ScsiStatus::Good) return;
    AddNumber("Transmission scans", 61033, log.GetTransmissionScans());
    AddNumber("Reflective scans", 61034, log.GetReflectiveScans());
    AddNumber("Transmission light time", 61035, log.GetTransmissionLightTime());
    AddNumber("Reflective light time", 61036, log.GetReflectiveLightTime());
    AddNumber("Power-ups", 61037, log.GetPowerUps());
    AddNumber("Power-on time", 61038, log.GetPowerOnTime());
}

void CScannerInfoDialog::AddHardware() {
    const auto page = m_scanner.ReadPage<CModePageExtConf>();
    if (!page) return;
    AddNumber("RAM size", 61039, page->GetRamSize());
    AddNumber("Mainboard ID", 61040, page->GetMainboardId());
    AddNumber("Mainboard FPGA hardware", 61041, page->GetMainboardFpgaHardware());
    AddNumber("Mainboard FPGA software", 61042, page->GetMainboardFpgaSoftware());
    AddNumber("Mainboard temperature", 61043, page->GetMainboardTemperature());
    AddNumber("CCD board ID", 61044, page->GetCcdBoardId());
    AddNumber("CCD FPGA software", 61045, page->GetCcdFpgaSoftware());
    AddNumber("CCD temperature", 61046, page->GetCcdTemperature());
    AddNumber("Sensor ID", 61047, page->GetSensorId());
    AddNumber("SCSI ID", 61048, page->GetScsiId());
}

void CScannerInfoDialog::OnResetLog() {
    if (!gMessageFactory->AskMessage(kMessComfirm, kResetLogQuestion) || !RequireScanner()) return;
    m_scanner.ResetLogCounters();
    Fill();
}
