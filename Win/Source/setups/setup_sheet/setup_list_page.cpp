/*
 * Shows the setups in a table with their groups and turns clicks into calls on the draft that the
 * whole sheet shares. Selecting a row loads that setup into the draft at once. The buttons pass
 * their change to ChangeSetups, which reports a failure and then fills the table anew in either
 * case. Filling selects the row of the draft's setup, so the table follows the draft after each
 * change.
 */
#include "Win/Source/setups/setup_sheet/setup_list_page.h"

#include "Win/Cross/Source/diagnostics/exception_report.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/framework/dialogs/get_text.h"
#include "Win/Source/framework/dialogs/question_dialogs.h"
#include "Win/Source/setups/setup_sheet/setup_draft.h"
#include "common/scoped_value.h"
#include "engine/foundation/application/application_services.h"
#include "engine/imagemodel/setups/setup_handler.h"
#include "platform/window/controls/notifications.h"

namespace {

constexpr UINT kTemplate = 6200;
enum Control : UINT { kList = 1001, kSave, kSaveAs, kRename, kDelete };

std::string AskSetupName(const std::string& proposal, CWnd* parent) {
    CGetText dialog(GetLocalizedString("Name of the setup:", 62116), parent);
    dialog.SetCaption(GetLocalizedString("Setup Name", 62117));
    return dialog.AskStdText(proposal);
}

}  // namespace

CString GetSetupSheetTitle(const CSetupDraft& draft) {
    return FormatText(GetLocalizedString("Setup - %s", 62118), {draft.GetName().c_str()});
}

CSetupListPage::CSetupListPage(CSetupDraft& draft) : CPropertyPage(kTemplate), m_draft(draft) {}

const MessageMap& CSetupListPage::GetMessageMap() const {
    static const MessageMap map(CPropertyPage::GetMessageMap(),
                                {
                                    On::Notify(LVN_ITEMCHANGED, kList, &CSetupListPage::OnSelectionChanged),
                                    On::Clicked(kSave, &CSetupListPage::OnSave),
                                    On::Clicked(kSaveAs, &CSetupListPage::OnSaveAs),
                                    On::Clicked(kRename, &CSetupListPage::OnRename),
                                    On::Clicked(kDelete, &CSetupListPage::OnDelete),
                                });
    return map;
}

bool CSetupListPage::OnInitDialog() {
    CPropertyPage::OnInitDialog();
    m_list.Attach(kList, this,
                  {{GetLocalizedString("Setup", 62018), 64}, {GetLocalizedString("Group", 62119), 36}});
    FillList();
    return true;
}

void CSetupListPage::FillList() {
    // Selecting a row below sends LVN_ITEMCHANGED, which OnSelectionChanged must not take for the
    // user's choice. The flag is put back when the function ends.
    const ScopedValue filling(m_filling, true);
    const CSetupHandler& setups = m_draft.GetSetups();
    m_list.DeleteAllItems();
    CString group;
    for (std::int32_t number = 1; number <= setups.GetItemCount(); ++number) {
        const std::optional<SetupItem> item = setups.GetItem(number);
        if (!item) continue;
        if (item->isHeader) {
            group = item->name;
            // The header's name holds for all setups up to the next header. Trimming turns "==
            // Films ==" into "Films".
            group.Trim("= ");
            continue;
        }
        // Items count from 1 and include headers, rows count from 0 and do not: with a header as
        // item 1, items 2 and 3 become rows 0 and 1. That is why each row carries its setup's id.
        const int row = m_list.GetItemCount();
        m_list.SetRow(row, {item->name, group});
        m_list.SetItemData(row, item->id);
        if (item->id == m_draft.GetSetupId()) m_list.SelectRow(row);
    }
    ShowCurrentSetup();
}

void CSetupListPage::ShowCurrentSetup() {
    // Save As is not among them, so settings from a setup that is not the user's can still be
    // stored under another name.
    for (const UINT button : {kSave, kRename, kDelete})
        DlgItemEnable(this, button, m_draft.IsUserSetup());
    GetSheet()->SetTitle(GetSetupSheetTitle(m_draft));
}

void CSetupListPage::OnSelectionChanged() {
    const int row = m_list.GetSelectedRow();
    // A new selection first takes the mark off the former row, and at that moment no row may be
    // selected.
    if (m_filling || row == -1) return;
    const auto id = static_cast<std::int32_t>(m_list.GetItemData(row));
    // One click can send several notifications. Loading the same setup again would throw away what
    // was edited on the other pages.
    if (id == m_draft.GetSetupId()) return;
    // After a failure the draft still has its former setup, which the title goes on naming.
    if (!m_draft.Load(id)) ShowErrorMessage(GetLocalizedString("The setup cannot be read.", 62081));
    ShowCurrentSetup();
}

// A change that returns false gets the message, one that throws gets the report, and no exception
// reaches the message loop.
void CSetupListPage::ChangeSetups(const std::function<bool()>& change) {
    try {
        if (!change())
            ShowErrorMessage(GetLocalizedString("The file of the setup cannot be changed.", 62120));
    } catch (...) {
        ReportCurrentException(__FILE__, __LINE__);
    }
    FillList();
}

void CSetupListPage::OnSave() {
    ChangeSetups([this] { return m_draft.Save(); });
}

void CSetupListPage::OnSaveAs() {
    const std::string name = AskSetupName(m_draft.GetSetups().ProposeCopyName(m_draft.GetName()), GetSheet());
    if (name.empty()) return;
    // The same form of the name that SaveAs looks up, so the question is about the setup that
    // would really be replaced.
    const std::string storedName = CSetupHandler::MakeStorableName(name);
    const bool isTaken = m_draft.GetSetups().FindSetupByName(storedName, true) != -1;
    if (!isTaken ||
        AskYesNoMessage(GetSheet(), FormatText(GetLocalizedString("Replace the setup \"%s\"?", 62129),
                                               {storedName.c_str()})))
        ChangeSetups([&] { return m_draft.SaveAs(name); });
}

void CSetupListPage::OnRename() {
    const std::string name = AskSetupName(m_draft.GetName(), GetSheet());
    // The name can be captured by reference because ChangeSetups runs the call before it returns.
    if (!name.empty()) ChangeSetups([&] { return m_draft.Rename(name); });
}

void CSetupListPage::OnDelete() {
    if (AskYesNoMessage(GetSheet(), FormatText(GetLocalizedString("Delete the setup \"%s\"?", 62121),
                                               {m_draft.GetName().c_str()})))
        ChangeSetups([this] { return m_draft.Delete(); });
}
