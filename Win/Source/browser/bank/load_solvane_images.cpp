/*
 * Gathers the options of an image transfer in a modal dialog: the scope, the deletion afterwards,
 * and, if ticked, a name and a first number. DoDataExchange moves the values between the controls
 * and the members, and GetOptions builds the TransferOptions from the members alone, so it gives
 * the user's choice only once OK has stored the fields. The two check boxes act at once through
 * EnableField, which switches their edit fields without waiting for that exchange.
 */
#include "Win/Source/browser/bank/load_solvane_images.h"

#include <algorithm>
#include <chrono>

#include "Win/Source/framework/controls/dialog_items.h"
#include "common/clock.h"
#include "engine/foundation/application/application_services.h"
#include "platform/window/dialogs/data_exchange.h"
#include "platform/window/user_beside_work.h"

namespace {

constexpr UINT kTemplate = 386;
constexpr UINT kTransferCombo = 1851;
constexpr UINT kDeleteAfterCheck = 1852;
constexpr UINT kChangeNameCheck = 1853;
constexpr UINT kRenumberCheck = 1854;
constexpr UINT kNameEdit = 1012;
constexpr UINT kNumberEdit = 1006;
constexpr std::int32_t kTransferModeTexts = 47042;
constexpr int kLongestName = 32;
constexpr UINT kHighestNumber = 99999;

// With the date in universal time.
CString ProposeName() {
    using namespace std::chrono;
    // The milliseconds are cut down to whole days before the calendar date is made of them. 5
    // March 2024 gives "240305" after the localized word.
    const year_month_day today(sys_days(floor<days>(milliseconds(CClock::Get().GetUniversalMilliseconds()))));
    CString name;
    name.Format("%s %02d%02u%02u", GetLocalizedString("Transfer", 44133),
                static_cast<int>(today.year()) % 100, static_cast<unsigned>(today.month()),
                static_cast<unsigned>(today.day()));
    return name;
}

}  // namespace

// The mode is held as an int because the combo box exchanges an index. The order of its texts must
// therefore follow the values of JobScope.
CLoadSolvaneImages::CLoadSolvaneImages(JobScope transferMode, CWnd* parent)
    : CThemeDialog(kTemplate, parent), m_TransferMode(static_cast<int>(transferMode)) {}

const MessageMap& CLoadSolvaneImages::GetMessageMap() const {
    static const MessageMap map(CThemeDialog::GetMessageMap(),
                                {On::Clicked(kChangeNameCheck, &CLoadSolvaneImages::OnChangeName),
                                 On::Clicked(kRenumberCheck, &CLoadSolvaneImages::OnRenumber)});
    return map;
}

TransferOptions CLoadSolvaneImages::GetOptions() const {
    TransferOptions options{.scope = static_cast<JobScope>(m_TransferMode), .deleteAfter = m_bDeleteAfter};
    if (m_bChangeName) options.name = m_Name.String();
    // "a/b" becomes "a_b", so that a typed name cannot lead into another folder.
    std::ranges::replace_if(
        options.name, [](char letter) { return letter == '/' || letter == '\\'; }, '_');
    if (m_bRenumber) options.firstNumber = static_cast<std::int32_t>(m_StartNumber);
    return options;
}

bool CLoadSolvaneImages::OnInitDialog() {
    ThemeButtons({IDOK, IDCANCEL});
    m_TransferCombo.SubclassDlgItem(kTransferCombo, this);
    // An index can only be chosen in a list that has its entries, so the combo box is filled
    // before the base class sets the dialog up.
    m_TransferCombo.SyncMenu(kTransferModeTexts);
    const bool result = CThemeDialog::OnInitDialog();
    DlgItemEnable(this, kNameEdit, m_bChangeName);
    DlgItemEnable(this, kNumberEdit, m_bRenumber);
    // Also while a shot comes in.
    LetUserTypeAlways(*GetDlgItem(kNameEdit));
    return result;
}

void CLoadSolvaneImages::DoDataExchange(CDataExchange* exchange) {
    DDX_CBIndex(exchange, kTransferCombo, m_TransferMode);
    DDX_Check(exchange, kDeleteAfterCheck, m_bDeleteAfter);
    DDX_Check(exchange, kChangeNameCheck, m_bChangeName);
    DDX_Text(exchange, kNameEdit, m_Name);
    DDV_MaxChars(exchange, m_Name, kLongestName);
    DDX_Check(exchange, kRenumberCheck, m_bRenumber);
    // A field that is switched off cannot be corrected.
    if (exchange->m_bSaveAndValidate && !m_bRenumber) return;
    DDX_Text(exchange, kNumberEdit, m_StartNumber);
    DDV_MinMaxUInt(exchange, m_StartNumber, 0, kHighestNumber);
}

void CLoadSolvaneImages::OnChangeName() {
    const bool change = DlgItemGetCheck(this, kChangeNameCheck);
    // Ticking the box keeps a text that is already there and proposes a name only for an empty
    // field. Unticking empties the field, so the next tick makes a new proposal.
    if (!change || GetDlgItemText(kNameEdit).IsEmpty())
        DlgItemSetWindowText(this, kNameEdit, change ? ProposeName() : CString());
    EnableField(kNameEdit, change);
}

void CLoadSolvaneImages::OnRenumber() {
    EnableField(kNumberEdit, DlgItemGetCheck(this, kRenumberCheck));
}

void CLoadSolvaneImages::EnableField(UINT id, bool enable) {
    DlgItemEnable(this, id, enable);
    if (enable) DlgItemFocusSelectAll(this, id);
}
