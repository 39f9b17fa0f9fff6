/*
 * Shows three small dialogs for custom frames: one for a new frame, one for a new name and one for
 * a number of parts. Each takes its starting values in the constructor, and DoDataExchange carries
 * them to the controls and back into the members that the getters return. The caller reads those
 * getters after the dialog has closed with OK.
 */
#include "Win/Source/framework/dialogs/custom_frame_dialogs.h"

#include "Win/Source/framework/controls/dialog_items.h"
#include "platform/window/dialogs/data_exchange.h"

namespace {

constexpr UINT kNewTemplate = 377;
constexpr UINT kNewName = 1737;
constexpr UINT kScanHolder = 1738;

constexpr UINT kRenameTemplate = 310;
constexpr UINT kRenamePrompt = 1388;
constexpr UINT kRenameName = 1389;

constexpr UINT kSplitTemplate = 378;
constexpr UINT kSplitPrompt = 1747;
constexpr UINT kPartCount = 1736;

}  // namespace

// A wish to scan the holder is dropped at once where that isn't allowed. The check box is then
// disabled as well, so the user can't bring it back.
CNewCustomFrameDialog::CNewCustomFrameDialog(const CString& name, bool scanHolder, bool holderScanAllowed,
                                             CWnd* parent)
    : CThemeDialog(kNewTemplate, parent),
      m_name(name),
      m_scanHolder(scanHolder && holderScanAllowed),
      m_holderScanAllowed(holderScanAllowed) {}

bool CNewCustomFrameDialog::OnInitDialog() {
    ThemeButtons({IDOK, IDCANCEL, kScanHolder});
    CThemeDialog::OnInitDialog();
    DlgItemEnable(this, kScanHolder, m_holderScanAllowed);
    DlgItemFocusSelectAll(this, kNewName);
    // False tells the dialog manager that the focus was set here. With true it would move to the
    // first control, away from the selected name.
    return false;
}

void CNewCustomFrameDialog::DoDataExchange(CDataExchange* exchange) {
    DDX_Text(exchange, kNewName, m_name);
    DDX_Check(exchange, kScanHolder, m_scanHolder);
}

CRenameCustomFrame::CRenameCustomFrame(const CString& prompt, const CString& name, CWnd* parent)
    : CThemeDialog(kRenameTemplate, parent), m_prompt(prompt), m_name(name) {}

bool CRenameCustomFrame::OnInitDialog() {
    ThemeButtons({IDOK, IDCANCEL});
    CThemeDialog::OnInitDialog();
    DlgItemFocusSelectAll(this, kRenameName);
    // As above, false keeps the focus on the name.
    return false;
}

// The prompt passes through the exchange like the name, which is how it reaches its label.
void CRenameCustomFrame::DoDataExchange(CDataExchange* exchange) {
    DDX_Text(exchange, kRenamePrompt, m_prompt);
    DDX_Text(exchange, kRenameName, m_name);
}

CSplitCustomFrameDialog::CSplitCustomFrameDialog(const CString& prompt, std::uint32_t partCount,
                                                 std::uint32_t maximum, CWnd* parent)
    : CThemeDialog(kSplitTemplate, parent), m_prompt(prompt), m_partCount(partCount), m_maximum(maximum) {}

bool CSplitCustomFrameDialog::OnInitDialog() {
    ThemeButtons({IDOK, IDCANCEL});
    return CThemeDialog::OnInitDialog();
}

void CSplitCustomFrameDialog::DoDataExchange(CDataExchange* exchange) {
    DDX_Text(exchange, kSplitPrompt, m_prompt);
    DDX_Text(exchange, kPartCount, m_partCount);
    // The check follows the exchange of the same field, since it tests the member just read. With
    // a maximum of 5, the values 2 to 5 pass, while 1 and 6 don't. A maximum below 2 leaves no
    // valid value.
    DDV_MinMaxUInt(exchange, m_partCount, 2, m_maximum);
}
