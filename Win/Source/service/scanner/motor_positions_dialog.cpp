#include "Win/Source/service/scanner/motor_positions_dialog.h"

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/framework/dialogs/file_dialogs.h"
#include "Win/Source/framework/texts/text_functions.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/foundation/application/application_services.h"
#include "platform/window/controls/notifications.h"
#include "platform/window/desktop.h"

namespace {

constexpr UINT kTemplate = 6101;
enum Item : UINT { kTable = 1000, kFocus, kZoom, kValue, kSet, kImportCcdLog };

bool IsStartPosition(std::int32_t key) {
    return key == 0 || key == 1 || key == 4 || key == 10;
}

}  // namespace

CNewMotorPositionsDialog::CNewMotorPositionsDialog(CScannerSCSI& scanner, CWnd* parent)
    : CScannerServiceDialog(kTemplate, scanner, parent), m_optics(scanner.GetOpticsTable()) {}

const MessageMap& CNewMotorPositionsDialog::GetMessageMap() const {
    static const MessageMap map(
        CScannerServiceDialog::GetMessageMap(),
        {
            On::Notify(LVN_ITEMCHANGED, kTable, &CNewMotorPositionsDialog::OnSelectionChanged),
            On::Clicked(kSet, &CNewMotorPositionsDialog::OnSet),
            On::Clicked(kImportCcdLog, &CNewMotorPositionsDialog::OnImportCcdLog),
        });
    return map;
}

bool CNewMotorPositionsDialog::OnInitDialog() {
    CScannerServiceDialog::OnInitDialog();
    m_table.Attach(kTable, this,
                   {GetLocalizedString("Position", 61010), GetLocalizedString("Focus", 61011),
                    GetLocalizedString("Zoom", 61012), GetLocalizedString("Value", 61013)},
                   2);
    if (RequireScanner()) {
        m_optics = m_scanner.GetOpticsTable();
        ListKeys();
    }
    for (int row = 0; row < std::ssize(m_keys); ++row)
        ShowRow(row);
    m_table.SelectRow(0);
    OnSelectionChanged();
    return true;
}

// Only what this scanner keeps.
void CNewMotorPositionsDialog::ListKeys() {
    const auto add = [this](std::int32_t key) {
        if (std::ranges::find(m_keys, key) == m_keys.end()) m_keys.push_back(key);
    };
    const ScannerKind kind = m_scanner.GetKind();
    if (kind != ScannerKind::kFixedResolution) std::ranges::for_each(GetStandardKeys(kCategoryFilm), add);
    if (kind == ScannerKind::kFlatbed) std::ranges::for_each(GetStandardKeys(kCategoryFlatbed), add);
    for (const FormatDefault& standard : GetFormatDefaults()) {
        if (m_scanner.GetProtocolClass() != kModePageProtocol &&
            (standard.modelMask & m_scanner.GetModelMask()))
            add(standard.key);
    }
    add(kSensorCentreKey);
}

CString CNewMotorPositionsDialog::DescribeKey(std::int32_t key) const {
    if (key == kSensorCentreKey) return GetLocalizedString("CCD center", 61014);
    if (IsStartPosition(key)) return FormatCString(GetLocalizedString("Start position %d", 61015), key);
    const auto isOfUnit = [key](FrameCategory category) {
        return std::ranges::count(GetStandardKeys(category), key) > 0;
    };
    const char* unit = isOfUnit(kCategoryFilm)      ? GetLocalizedString("Drum", 61002)
                       : isOfUnit(kCategoryFlatbed) ? GetLocalizedString("Flatbed", 61003)
                                                    : GetLocalizedString("Format", 61016);
    return FormatCString("%s, %d ppi", unit, static_cast<int>(m_optics.KeyResolution(key)));
}

void CNewMotorPositionsDialog::ShowRow(int row) {
    const OpticsRow& values = m_optics.GetRow(m_keys[row]);
    const bool hasMotors = m_keys[row] != kSensorCentreKey;
    const std::vector<CString> texts{
        DescribeKey(m_keys[row]), hasMotors ? IntToString(values.focus) : CString(),
        hasMotors ? IntToString(values.zoom) : CString(), IntToString(values.value)};
    m_table.SetRow(row, texts);
}

void CNewMotorPositionsDialog::OnSelectionChanged() {
    const int row = m_table.GetSelectedRow();
    for (const UINT id : {kValue, kSet})
        DlgItemEnable(this, id, row >= 0);
    for (const UINT id : {kFocus, kZoom})
        DlgItemEnable(this, id, row >= 0 && m_keys[row] != kSensorCentreKey);
    if (row < 0) return;
    const OpticsRow& values = m_optics.GetRow(m_keys[row]);
    DlgItemSetInt(this, kFocus, values.focus);
    DlgItemSetInt(this, kZoom, values.zoom);
    DlgItemSetInt(this, kValue, values.value);
}

bool CNewMotorPositionsDialog::TakeFields() {
    const int row = m_table.GetSelectedRow();
    if (row < 0) return true;
    OpticsRow values;
    const auto read = [this](UINT id, std::int32_t& value) {
        return ReadNumber(id, -kFarthestPosition, kFarthestPosition, value);
    };
    if (!read(kFocus, values.focus) || !read(kZoom, values.zoom) || !read(kValue, values.value)) return false;
    m_isChanged |= values != m_optics.GetRow(m_keys[row]);
    m_optics.SetRow(m_keys[row], values);
    ShowRow(row);
    return true;
}

void CNewMotorPositionsDialog::OnOK() {
    if (!TakeFields()) return;
    if (!m_isChanged) return CScannerServiceDialog::OnOK();
    // The next start would replace them by the model's defaults.
    if (!m_optics.CheckOpticsPlausible())
        return Tell(GetLocalizedString("A value is too far from this model's usual one.", 61017));
    const std::optional<bool> isPermanent = AskForFactoryFlash();
    if (!isPermanent) return;
    const COpticsTable former = m_scanner.GetOpticsTable();
    const CWaitCursor wait;
    m_scanner.SetOpticsTable(m_optics);
    if (m_scanner.StoreCalibration({.tables = *isPermanent})) return CScannerServiceDialog::OnOK();
    m_scanner.SetOpticsTable(former);
    Tell(GetLocalizedString("The scanner has not taken the values.", 61004));
}

void CNewMotorPositionsDialog::OnImportCcdLog() {
    const auto chooser =
        CreateFileDialog(OFN_HIDEREADONLY | OFN_FILEMUSTEXIST, nullptr, true, nullptr, nullptr, this);
    if (DoModalWithAppDisabled(chooser.get()) != static_cast<int>(IDOK)) return;
    if (!Confirm(GetLocalizedString("Replace the scanner's list of faulty pixels with the one in this log?",
                                    61018)))
        return;
    std::optional<CWaitCursor> wait(std::in_place);
    const bool isImported = m_scanner.ImportFaultyPixelLog(MakeFileSpec(chooser->GetPathName()));
    wait.reset();
    if (!isImported) Tell(GetLocalizedString("The CCD log could not be imported.", 61019));
}
