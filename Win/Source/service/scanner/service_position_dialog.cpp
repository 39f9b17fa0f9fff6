#include "Win/Source/service/scanner/service_position_dialog.h"

#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/framework/texts/text_functions.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/foundation/application/application_services.h"
#include "platform/window/controls/notifications.h"
#include "platform/window/desktop.h"

namespace {

constexpr UINT kTemplate = 6102;
enum Item : UINT {
    kTable = 1000,
    kSteps,
    kSet,
    kMoveThere,
    kFindDrumHome,
    kFindFlatbedHome,
    kParkRail,
    kNote
};

}  // namespace

CServicePositionT50Dialog::CServicePositionT50Dialog(CScannerSCSI& scanner, bool hasFlatbed, CWnd* parent)
    : CScannerServiceDialog(kTemplate, scanner, parent), m_hasFlatbed(hasFlatbed) {}

const MessageMap& CServicePositionT50Dialog::GetMessageMap() const {
    using Self = CServicePositionT50Dialog;
    static const MessageMap map(CScannerServiceDialog::GetMessageMap(),
                                {
                                    On::Notify(LVN_ITEMCHANGED, kTable, &Self::OnSelectionChanged),
                                    On::Clicked(kSet, &Self::OnSet),
                                    On::Clicked(kMoveThere, &Self::OnMoveThere),
                                    On::CommandRange(kFindDrumHome, kFindFlatbedHome, &Self::OnFindHome),
                                    On::Clicked(kParkRail, &Self::OnParkRail),
                                });
    return map;
}

bool CServicePositionT50Dialog::OnInitDialog() {
    CScannerServiceDialog::OnInitDialog();
    m_table.Attach(kTable, this, {GetLocalizedString("Position", 61010), GetLocalizedString("Steps", 61020)},
                   2);
    const bool isThere = RequireScanner();
    if (isThere) m_page = m_scanner.ReadPage<CModePageDrum>();
    if (m_page) ListPositions();
    if (isThere && m_scanner.GetProtocolClass() != kModePageProtocol)
        SetDlgItemText(kNote, GetLocalizedString(
                                  "This scanner's start positions are among its motor positions.", 61021));
    ShowPositions();
    m_table.SelectRow(0);
    OnSelectionChanged();
    DlgItemShow(this, kFindFlatbedHome, m_hasFlatbed);
    for (const UINT id : {kFindDrumHome, kFindFlatbedHome})
        DlgItemEnable(this, id, !m_positions.empty());
    DlgItemEnable(this, kParkRail, isThere && m_scanner.UsesExtendedWindow());
    return true;
}

void CServicePositionT50Dialog::ListPositions() {
    using enum DrumPosition;
    m_positions = {{Home, "Home"},
                   {WhiteCalibration, "White calibration"},
                   {BlackCalibration, "Black calibration"},
                   {FrameIdentification, "Frame identification"},
                   {Shom, "SHOM"},
                   {Fhom, "FHOM"},
                   {Slbc, "SLBC"},
                   {Slwc, "SLWC"}};
    if (m_hasFlatbed)
        m_positions.insert(m_positions.end(), {{FlatbedHome, "Flatbed home"},
                                               {Fbwc, "FBWC"},
                                               {Fbbc, "FBBC"},
                                               {Fbnh, "FBNH"},
                                               {Sflp, "SFLP"},
                                               {Sflo, "SFLO"}});
    if (m_scanner.GetModel() == kScannerTQ)
        m_positions.insert(m_positions.end(),
                           {{SecondHome, "Home, medium format"}, {ThirdHome, "Home, small format"}});
}

void CServicePositionT50Dialog::ShowPositions() {
    for (int row = 0; row < std::ssize(m_positions); ++row) {
        const std::vector<CString> texts{m_positions[row].name,
                                         IntToString(m_page->GetPosition(m_positions[row].position))};
        m_table.SetRow(row, texts);
    }
}

void CServicePositionT50Dialog::OnSelectionChanged() {
    const int row = m_table.GetSelectedRow();
    for (const UINT id : {kSteps, kSet, kMoveThere})
        DlgItemEnable(this, id, row >= 0);
    if (row >= 0) DlgItemSetInt(this, kSteps, m_page->GetPosition(m_positions[row].position));
}

bool CServicePositionT50Dialog::TakeField() {
    const int row = m_table.GetSelectedRow();
    std::int32_t steps = 0;
    if (row < 0) return true;
    if (!ReadNumber(kSteps, -kFarthestPosition, kFarthestPosition, steps)) return false;
    m_isChanged |= steps != m_page->GetPosition(m_positions[row].position);
    m_page->SetPosition(m_positions[row].position, steps);
    ShowPositions();
    return true;
}

// --- Moving ---

void CServicePositionT50Dialog::OnMoveThere() {
    if (!TakeField() || !RequireScanner()) return;
    const DrumPosition position = m_positions[m_table.GetSelectedRow()].position;
    const bool isOnFlatbed = position >= DrumPosition::FlatbedHome && position <= DrumPosition::Fbnh;
    const CWaitCursor wait;
    m_mustPark = true;
    m_scanner.WriteParameter(m_page->GetPosition(position), MotorOperation::kMoveTo,
                             isOnFlatbed ? ScannerMotor::kFeeder : ScannerMotor::kPosition);
    m_scanner.ReportTransportErrors();
}

DrumPosition CServicePositionT50Dialog::GetHomeOfDrum() const {
    if (m_scanner.GetModel() != kScannerTQ) return DrumPosition::Home;
    return m_scanner.GetHolderCategory() == kCategoryMediumFormat ? DrumPosition::SecondHome
                                                                  : DrumPosition::ThirdHome;
}

void CServicePositionT50Dialog::OnFindHome(UINT id) {
    const bool flatbed = id == kFindFlatbedHome;
    if (!RequireScanner()) return;
    std::optional<CWaitCursor> wait(std::in_place);
    const std::int32_t home = m_scanner.FindHomePosition(flatbed);
    wait.reset();
    if (m_scanner.ReportTransportErrors()) return;
    if (home == 0 || home == -1) {
        return Tell(
            flatbed ? GetLocalizedString(
                          "Unable to calibrate flatbed position - verify that the flatbed is cleared!", 61023)
                    : GetLocalizedString(
                          "Unable to calibrate drum position - verify that no original holder is mounted!",
                          61022));
    }
    m_page->SetPosition(flatbed ? DrumPosition::FlatbedHome : GetHomeOfDrum(), home);
    m_isChanged = true;
    ShowPositions();
    OnSelectionChanged();
}

void CServicePositionT50Dialog::OnParkRail() {
    if (!Confirm(GetLocalizedString("The scanner will bring the calibration rail within reach and switch "
                                    "itself off. Make sure that no original holder is mounted.",
                                    61024)))
        return;
    const CWaitCursor wait;
    if (!Succeeded(m_scanner.ParkRailForCleaning())) return;
    m_mustPark = false;
    EndDialog(IDCANCEL);
}

// --- The end ---

void CServicePositionT50Dialog::OnOK() {
    if (!TakeField()) return;
    if (!m_isChanged) return CScannerServiceDialog::OnOK();
    const std::optional<bool> isPermanent = AskForFactoryFlash();
    if (!isPermanent) return;
    const CWaitCursor wait;
    if (m_scanner.WritePage(*m_page, PageSet::Working) &&
        (!*isPermanent || m_scanner.WritePage(*m_page, PageSet::Stored)))
        return CScannerServiceDialog::OnOK();
    Tell(GetLocalizedString("The scanner has not taken the values.", 61004));
}

void CServicePositionT50Dialog::OnDestroy() {
    if (m_mustPark) m_scanner.MoveHome();
    CScannerServiceDialog::OnDestroy();
}
