/*
 * Asks whether a batch may replace the file of an entry and returns the answer of the button
 * pressed. Closing the dialog in another way leaves the answer at Cancel. The dialog works on the
 * caller's entry, so a new destination is already in it on return.
 */
#include "Win/Source/batch/batch_replace_dlg.h"

#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Source/batch/batch_entry.h"
#include "engine/foundation/application/application_services.h"

namespace {

constexpr UINT kTemplate = 154;
// The buttons follow the question in the order of their answers.
enum Control : UINT { kQuestion = 1000, kReplace, kReplaceAll, kNewDestination };

}  // namespace

ReplaceAnswer CBatchReplaceDlg::AskReplaceExisting(CBatchEntry& entry, CWnd* parent) {
    CBatchReplaceDlg dialog(entry, parent);
    DoModalWithAppDisabled(&dialog);
    return dialog.m_answer;
}

CBatchReplaceDlg::CBatchReplaceDlg(CBatchEntry& entry, CWnd* parent)
    : CThemeDialog(kTemplate, parent), m_entry(entry) {}

const MessageMap& CBatchReplaceDlg::GetMessageMap() const {
    static const MessageMap map(CThemeDialog::GetMessageMap(),
                                {On::CommandRange(kReplace, kNewDestination, &CBatchReplaceDlg::OnButton)});
    return map;
}

bool CBatchReplaceDlg::OnInitDialog() {
    CThemeDialog::OnInitDialog();
    SetDlgItemText(kQuestion,
                   FormatText(GetLocalizedString("Do you want to replace existing file %s?", 62007),
                              {m_entry.GetPath()}));
    return true;
}

void CBatchReplaceDlg::OnButton(UINT id) {
    // Cancelling the file dialog leads back to the question, which stays open.
    if (id == kNewDestination && !m_entry.AskForPath(this)) return;
    // Relies on the ids following kQuestion in the order of ReplaceAnswer: kReplaceAll is 1002,
    // less 1000 gives 2, ReplaceAll.
    m_answer = static_cast<ReplaceAnswer>(id - kQuestion);
    EndDialog(IDOK);
}
