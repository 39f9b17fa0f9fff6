#include "Win/Source/service/service_dialog.h"

#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/application/debug_values.h"
#include "platform/window/controls/notifications.h"
#include "platform/window/desktop.h"
#include "platform/window/dialogs/data_exchange.h"

bool IsServiceCalibrationMode() {
    return GetDebugValue(DebugValue::kServiceMode) == 1;
}

// --- The table ---

void CValueTable::Attach(UINT id, CWnd* dialog, std::initializer_list<const char*> headings,
                         double firstWeight) {
    SubclassDlgItem(id, dialog);
    SetExtendedStyle(LVS_EX_FULLROWSELECT);
    const double width = (GetClientRect().Width() - GetScrollBarWidth()) /
                         (firstWeight + static_cast<double>(headings.size() - 1));
    for (const char* heading : headings) {
        const int column = GetColumnCount();
        InsertColumn(column, heading, LVCFMT_LEFT,
                     static_cast<int>(column == 0 ? firstWeight * width : width));
    }
}

// --- The dialog ---

bool CScannerServiceDialog::RequireScanner() {
    if (!Succeeded(m_scanner.EnsureConnected() ? ScanStatus::kOK : m_scanner.GetConnectionFailure()))
        return false;
    (void)m_scanner.CheckSerialNumber();
    if (m_serialNumber.empty()) m_serialNumber = m_scanner.GetSerialText();
    if (m_serialNumber == m_scanner.GetSerialText()) return true;
    Tell("Another scanner is connected now. Close this window and open it again.");
    return false;
}

bool CScannerServiceDialog::Succeeded(ScanStatus status) {
    if (const std::string text = CScanner::GetScanErrorText(status); !text.empty()) Tell(text.c_str());
    return status == ScanStatus::kOK;
}

void CScannerServiceDialog::Tell(const char* text) {
    ShowMessageBoxEx(text, -1, nullptr, MB_ICONWARNING, IsWindowVisible() ? this : nullptr);
}

bool CScannerServiceDialog::Confirm(const char* question) {
    return Ask(question) && RequireScanner();
}

std::optional<bool> CScannerServiceDialog::AskForFactoryFlash() {
    const bool isWanted =
        IsServiceCalibrationMode() &&
        Ask(GetLocalizedString("Do you want to update the factory flash values too?", 41470));
    return RequireScanner() ? std::optional(isWanted) : std::nullopt;
}

bool CScannerServiceDialog::Ask(const char* question) {
    return ShowMessageBoxEx(question, -1, nullptr, MB_OKCANCEL | MB_ICONQUESTION, this) ==
           static_cast<int>(IDOK);
}

bool CScannerServiceDialog::ReadNumber(UINT id, std::int32_t lowest, std::int32_t highest,
                                       std::int32_t& value) {
    bool isNumber = false;
    const auto typed = static_cast<std::int32_t>(GetDlgItemInt(id, &isNumber));
    if (isNumber && typed >= lowest && typed <= highest) {
        value = typed;
        return true;
    }
    ShowRangeMessage(lowest, highest);
    DlgItemFocusSelectAll(this, id);
    return false;
}
