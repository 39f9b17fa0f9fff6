#include "Win/Source/service/scanner/feeder_maintenance_window.h"

#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/framework/texts/text_functions.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/foundation/application/application_services.h"
#include "platform/window/desktop.h"

namespace {

constexpr UINT kTemplate = 6104;
enum Item : UINT {
    kState = 1000,
    kDetect,
    kMount,
    kPosition,
    kGo,
    kReturnSlide,
    kReset,
    kFirstTest,
    kLastTest = kFirstTest + 4
};

// Of MoveFeederToPosition.
constexpr std::int32_t kNoSlide = 0;
constexpr std::int32_t kResetFeeder = -1;

}  // namespace

CFeederMaintenanceWindow::CFeederMaintenanceWindow(CScannerSCSI& scanner, std::function<void()> deviceChanged,
                                                   CWnd* parent)
    : CScannerServiceDialog(kTemplate, scanner, parent), m_deviceChanged(std::move(deviceChanged)) {}

const MessageMap& CFeederMaintenanceWindow::GetMessageMap() const {
    using Self = CFeederMaintenanceWindow;
    static const MessageMap map(CScannerServiceDialog::GetMessageMap(),
                                {
                                    On::Clicked(kDetect, &Self::OnDetect),
                                    On::Clicked(kMount, &Self::OnMount),
                                    On::Clicked(kGo, &Self::OnGo),
                                    On::Clicked(kReturnSlide, &Self::OnReturnSlide),
                                    On::Clicked(kReset, &Self::OnReset),
                                    On::CommandRange(kFirstTest, kLastTest, &Self::OnTest),
                                });
    return map;
}

bool CFeederMaintenanceWindow::OnInitDialog() {
    CScannerServiceDialog::OnInitDialog();
    DlgItemSetInt(this, kPosition, 1);
    OnDetect();
    return true;
}

void CFeederMaintenanceWindow::ShowState() {
    const std::optional<std::int32_t> position =
        m_scanner.IsConnected() ? m_scanner.ReadFeederPosition() : std::nullopt;
    const bool isThere = position.has_value();
    const std::int32_t places = isThere ? m_scanner.GetHolderSlotCount() : 0;
    CString state = isThere ? GetLocalizedString("No feeder is mounted.", 61061)
                            : GetLocalizedString("The scanner does not answer.", 61060);
    if (places > 0)
        state.Format(GetLocalizedString("A feeder with %d places, at position %d.", 61062), places,
                     *position);
    SetDlgItemText(kState, state);
    DlgItemEnable(this, kMount, isThere);
    for (UINT id = kPosition; id <= kLastTest; ++id)
        DlgItemEnable(this, id, places > 0);
}

void CFeederMaintenanceWindow::OnDetect() {
    const CWaitCursor wait;
    // ShowState tells of a scanner that doesn't answer.
    (void)m_scanner.EnsureConnected();
    m_deviceChanged();
    ShowState();
}

void CFeederMaintenanceWindow::OnMount() {
    m_scanner.SendFeederMountCommand();
    m_scanner.ReportTransportErrors();
    OnDetect();
}

void CFeederMaintenanceWindow::MoveTo(std::int32_t position) {
    const CWaitCursor wait;
    // The scanner shows its own failures.
    (void)m_scanner.MoveFeederToPosition(position);
    ShowState();
}

void CFeederMaintenanceWindow::OnGo() {
    std::int32_t position = 0;
    if (ReadNumber(kPosition, 1, m_scanner.GetHolderSlotCount(), position)) MoveTo(position);
}

void CFeederMaintenanceWindow::OnReturnSlide() {
    MoveTo(kNoSlide);
}

void CFeederMaintenanceWindow::OnReset() {
    MoveTo(kResetFeeder);
}

void CFeederMaintenanceWindow::OnTest(UINT id) {
    const CWaitCursor wait;
    m_scanner.SendFeederCommand(static_cast<std::int32_t>(id - kFirstTest));
    m_scanner.ReportTransportErrors();
    ShowState();
}
