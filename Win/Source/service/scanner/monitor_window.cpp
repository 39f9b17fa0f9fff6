#include "Win/Source/service/scanner/monitor_window.h"

#include <algorithm>
#include <utility>

#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/framework/texts/text_functions.h"
#include "Win/Source/preview/setups/device_combos.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/imagemodel/frames/frame_manager.h"
#include "platform/window/controls/combo_box.h"
#include "platform/window/controls/notifications.h"
#include "platform/window/desktop.h"

namespace {

constexpr UINT kTemplate = 6105;
enum Item : UINT {
    kGraph = 1000,
    kFrame = 1002,
    kMode,
    kLight,
    kPosition,
    kFocus,
    kMovePosition,
    kMoveFocus,
    kIntegrationTime,
    kFirstLevels
};

constexpr std::uintptr_t kLineTimer = 1;
constexpr UINT kLineMilliseconds = 100;
// In the order of ScannerMode.
constexpr const char* kModeNames[] = {
    "kModeBlackCalibration", "kModeWhiteCalibration", "kModeFrameID", "kModeMonitor", "kModeHome",
    "kModeScanStart"};

std::int16_t ToShownLevel(std::size_t level) {
    return static_cast<std::int16_t>(std::min<std::size_t>(level, INT16_MAX));
}

}  // namespace

CNewMonitorWindow::CNewMonitorWindow(CScannerSCSI& scanner, CWnd* parent)
    : CScannerServiceDialog(kTemplate, scanner, parent) {}

const MessageMap& CNewMonitorWindow::GetMessageMap() const {
    static const MessageMap map(
        CScannerServiceDialog::GetMessageMap(),
        {
            On::Control(CBN_SELCHANGE, kFrame, &CNewMonitorWindow::Start),
            On::Control(CBN_SELCHANGE, kMode, &CNewMonitorWindow::OnModeChosen),
            On::Clicked(kLight, &CNewMonitorWindow::OnLight),
            On::CommandRange(kMovePosition, kMoveFocus, &CNewMonitorWindow::OnMoveMotor),
        });
    return map;
}

bool CNewMonitorWindow::OnInitDialog() {
    CScannerServiceDialog::OnInitDialog();
    m_graph.SubclassDlgItem(kGraph, this);
    for (UINT row = 0; row < m_levels.size(); ++row) {
        m_levels[row].SubclassDlgItem(kFirstLevels + row, this);
        m_levels[row].SetExposureShown(false);
    }
    m_frames.SubclassDlgItem(kFrame, this);
    FillFrameComboBox(m_frames, false);
    for (const char* name : kModeNames)
        DlgItemAddString(this, kMode, name);
    Start();
    return true;
}

// --- Running ---

// For the chosen frame, which is prepared in a steady light.
void CNewMonitorWindow::Start() {
    KillTimer(kLineTimer);
    const CWaitCursor wait;
    if (!m_scanner.IsLightOn()) m_scanner.SwitchLight(true);
    if (m_scanner.IsLightSteady()) return Prepare();
    m_isRunning = false;
    EnableControls();
    SetTimer(kLineTimer, kLineMilliseconds);
}

void CNewMonitorWindow::Prepare() {
    m_frames.ValidateSelection();
    const int item = m_frames.GetCurSel();
    const FrameId frame =
        item < 0 ? GetFrameManager().GetDefaultFrame() : static_cast<FrameId>(m_frames.GetItemData(item));
    const CWaitCursor wait;
    m_isRunning = Succeeded(m_scanner.PrepareMonitor(frame, false, std::exchange(m_mustPark, true)));
    EnableControls();
    if (!m_isRunning) return;
    DlgItemSetCurSel(this, kMode, kModeMonitor);
    ShowMotors();
    SetTimer(kLineTimer, kLineMilliseconds);
}

// The older scanners take no commands for their motors and their light.
void CNewMonitorWindow::EnableControls() {
    const bool takesCommands = m_scanner.GetProtocolClass() == kModePageProtocol;
    for (UINT id = kMode; id <= kMoveFocus; ++id)
        DlgItemEnable(this, id, m_isRunning && takesCommands && m_scanner.IsLightSteady());
    DlgItemSetCheck(this, kLight, m_scanner.IsLightOn());
}

void CNewMonitorWindow::OnTimer(std::uintptr_t id) {
    if (id != kLineTimer) return CScannerServiceDialog::OnTimer(id);
    // A box, of this read or of another command, keeps the timer ticking.
    if (!IsWindowEnabled()) return;
    KillTimer(kLineTimer);
    if (!m_isRunning && m_scanner.IsLightSteady()) return Prepare();
    if (m_isRunning) {
        const std::span<const std::uint16_t> line = m_scanner.ReadMonitorLine();
        m_graph.SetLine(line);
        m_isRunning = !line.empty();
        EnableControls();
        if (!m_isRunning) return;
        ShowLevels(line);
    }
    SetTimer(kLineTimer, kLineMilliseconds);
}

void CNewMonitorWindow::OnDestroy() {
    if (!m_scanner.IsLightOn()) m_scanner.SwitchLight(true);
    if (m_mustPark) m_scanner.MoveHome();
    CScannerServiceDialog::OnDestroy();
}

// --- Showing ---

void CNewMonitorWindow::ShowLevels(std::span<const std::uint16_t> line) {
    CColorInfoView::Values highest, mean, lowest;
    for (std::size_t channel = 0; channel < 3; ++channel) {
        std::uint16_t low = UINT16_MAX;
        std::uint16_t high = 0;
        std::size_t sum = 0;
        for (std::size_t at = channel; at < line.size(); at += 3) {
            low = std::min(low, line[at]);
            high = std::max(high, line[at]);
            sum += line[at];
        }
        highest.colors[channel] = ToShownLevel(high);
        mean.colors[channel] = ToShownLevel(3 * sum / line.size());
        lowest.colors[channel] = ToShownLevel(low);
    }
    m_levels[0].SetValues(kModeRGB16, highest);
    m_levels[1].SetValues(kModeRGB16, mean);
    m_levels[2].SetValues(kModeRGB16, lowest);
}

void CNewMonitorWindow::ShowMotors() {
    ShowMotor(kPosition, m_scanner.ReadPositionCounter());
    ShowMotor(kFocus, m_scanner.ReadParameter(ScannerMotor::kFocus));
    DlgItemSetInt(this, kIntegrationTime, m_scanner.ReadIntegrationTime(true));
}

void CNewMonitorWindow::ShowMotor(UINT id, std::optional<std::int32_t> steps) {
    SetDlgItemText(id, steps ? IntToString(*steps) : CString());
}

// --- The technician's commands ---

void CNewMonitorWindow::OnModeChosen() {
    const CWaitCursor wait;
    m_scanner.SetScannerMode(static_cast<ScannerMode>(DlgItemGetCurSel(this, kMode)));
    ShowMotors();
}

void CNewMonitorWindow::OnLight() {
    m_scanner.SwitchLight(DlgItemGetCheck(this, kLight));
    EnableControls();
}

void CNewMonitorWindow::OnMoveMotor(UINT id) {
    const bool isFocus = id == kMoveFocus;
    std::int32_t steps = 0;
    if (!ReadNumber(isFocus ? kFocus : kPosition, -kFarthestPosition, kFarthestPosition, steps)) return;
    const CWaitCursor wait;
    m_scanner.WriteParameter(steps, MotorOperation::kMoveTo,
                             isFocus ? ScannerMotor::kFocus : ScannerMotor::kPosition);
}
