/*
 * Shows the shared DebugValues in edit fields and stores them back on OK. The last field is not
 * stored: when it differs from its stored value it is a command, which RunCommand turns into three
 * parameters and a channel bit for the scanner. The other fields are stored first, so a command
 * uses the parameters typed along with it.
 */
#include "Win/Source/shell/debug/debug_value_dialog.h"

#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Source/framework/application_state.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/shell/app.h"
#include "engine/devices/scanner/scanner_scsi.h"

namespace {

constexpr UINT kTemplate = 182;
constexpr UINT kFirstEdit = 1214;

constexpr UINT kCommandValue = 49;
constexpr std::size_t kFirstParameter = 40;
constexpr int kFirstChannelCommand = 10;
constexpr int kLastChannelCommand = 14;

CScannerSCSI* FindFilmScanner() {
    // Null when a link of this chain is missing or the scanner is of another class. The values can
    // still be edited then, but no command is sent.
    CImageData* image = GetApp() && GetApp()->GetPreviewWindow() ? GetApp()->GetImageData() : nullptr;
    return image ? dynamic_cast<CScannerSCSI*>(image->GetScanner(kSourceScanner)) : nullptr;
}

}  // namespace

CDebugValueDialog::CDebugValueDialog() : CDebugValueDialog(FindFilmScanner()) {}

CDebugValueDialog::CDebugValueDialog(CScannerSCSI* scanner) : CThemeDialog(kTemplate), m_scanner(scanner) {}

bool CDebugValueDialog::OnInitDialog() {
    ThemeButtons({IDOK, IDCANCEL});
    // The edit fields must have consecutive ids in the order of the values: value 40 is field
    // 1254.
    for (UINT index = 0; index < DebugValues.size(); ++index)
        DlgItemSetInt(this, kFirstEdit + index, DebugValues[index]);
    return CThemeDialog::OnInitDialog();
}

void CDebugValueDialog::OnOK() {
    const auto read = [this](UINT index) {
        return static_cast<std::uint16_t>(DlgItemGetInt(this, kFirstEdit + index));
    };
    for (UINT index = 0; index < kCommandValue; ++index)
        DebugValues[index] = read(index);
    // Its stored value is the service mode, which this dialog doesn't change.
    if (read(kCommandValue) != DebugValues[kCommandValue]) RunCommand(read(kCommandValue));
    EndDialog(IDOK);
}

void CDebugValueDialog::RunCommand(int command) {
    const std::span parameters = std::span(DebugValues).subspan<kFirstParameter, 3>();
    if (!m_scanner || command < kFirstChannelCommand || command > kLastChannelCommand) return;
    // All three are tested before one is taken, so an incomplete set keeps its values.
    if (parameters[0] == 0 || parameters[1] == 0 || parameters[2] == 0) return;
    // Taking a parameter sets it to zero, so a set is sent only once. Command 12 addresses the
    // channel bit 1 << 2, which is 4.
    const auto take = [&](std::size_t index) {
        return static_cast<std::uint8_t>(parameters[index].exchange(0));
    };
    // The scanner reports its own errors.
    m_scanner->SendDebugValues(take(0), take(1), take(2),
                               static_cast<std::uint8_t>(1 << (command - kFirstChannelCommand)));
}
