/*
 * Holds three modal questions that differ in how the answer comes back. The drop dialog keeps its
 * answer in a flag that follows the list, the duplicates dialog reuses the recycle dialog's ticks
 * for files to overwrite, and the batch error dialog has no answer and closes itself when the
 * session ends.
 */
#include "Win/Source/preview/dialogs/small_questions.h"

#include <algorithm>

#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "engine/foundation/application/application_services.h"
#include "platform/window/controls/notifications.h"
#include "platform/window/desktop.h"
#include "platform/window/session.h"

namespace {

constexpr UINT kDropTemplate = 407;
constexpr UINT kDropChoices = 1887;
constexpr std::int32_t kFirstDropChoiceString = 47250;
constexpr int kShowImageEntry = 0;
constexpr int kOverlayEntry = 1;

constexpr UINT kBatchErrorTemplate = 561;
constexpr UINT kBatchErrorText = 1000;

}  // namespace

// The flag starts as the default entry, so it is valid even if the user never touches the list.
CDragNDropImage::CDragNDropImage(CWnd* parent, bool overlayDefault)
    : CThemeDialog(kDropTemplate, parent), m_bShowImage(!overlayDefault) {}

const MessageMap& CDragNDropImage::GetMessageMap() const {
    static const MessageMap map(
        CThemeDialog::GetMessageMap(),
        {On::Control(CBN_SELCHANGE, kDropChoices, &CDragNDropImage::OnChoiceChanged)});
    return map;
}

bool CDragNDropImage::OnInitDialog() {
    ThemeButtons({IDOK, IDCANCEL});
    CThemeDialog::OnInitDialog();
    m_choices.SubclassDlgItem(kDropChoices, this);
    m_choices.SyncMenu(kFirstDropChoiceString);
    m_choices.SetCurSel(m_bShowImage ? kShowImageEntry : kOverlayEntry);
    // The program that the file came from is in front.
    MessageBeep();
    ShowWindow(SW_SHOW);
    SetForegroundWindow();
    return true;
}

void CDragNDropImage::OnChoiceChanged() {
    m_bShowImage = m_choices.GetCurSel() == kShowImageEntry;
}

CDuplicateFiles::CDuplicateFiles(std::vector<CString> paths, CWnd* parent)
    : CRecycleFilesDialog(std::move(paths), DeleteMode::Recycle, true, parent) {}

bool CDuplicateFiles::OnInitDialog() {
    const bool focusFirstControl = CRecycleFilesDialog::OnInitDialog();
    HideDeleteChoice();
    SetWording(GetLocalizedString("Duplicate Files", 59110), GetLocalizedString("Overwrite", 59111));
    return focusFirstControl;
}

bool AskDuplicateFiles(CRect& rememberedRect, std::vector<CString>& paths, CWnd* owner) {
    // Empty entries go before the dialog is made, and stay gone even after a Cancel.
    std::erase(paths, CString());
    CDuplicateFiles dialog(paths, owner);
    dialog.SetRememberedRect(rememberedRect);
    const bool confirmed = DoModalWithAppDisabled(&dialog) == IDOK;
    // Taken before the answer is looked at, so a cancelled dialog is remembered too.
    rememberedRect = dialog.GetRememberedRect();
    if (!confirmed) return false;
    // A tick means overwrite, so ticked files leave the list: of a, b and c with a and c ticked, b
    // remains as the one to keep.
    for (const CString& overwritten : dialog.GetTickedPaths())
        std::erase(paths, overwritten);
    return true;
}

CQvxBatchErrorDialog::CQvxBatchErrorDialog(const CString& errors, CWnd* parent)
    : CThemeDialog(kBatchErrorTemplate, parent), m_errors(errors) {}

bool CQvxBatchErrorDialog::OnInitDialog() {
    CThemeDialog::OnInitDialog();
    SetDlgItemText(kBatchErrorText, m_errors);
    DlgItemSetFocus(this, IDOK);
    constexpr UINT milliseconds = 200;
    SetTimer(1, milliseconds);
    // The focus has been set by hand; true would let the system move it to the first control.
    return false;
}

void CQvxBatchErrorDialog::OnTimer(std::uintptr_t id) {
    CThemeDialog::OnTimer(id);
    // Asked on each tick, so the dialog goes at most about 200 ms after the request, if messages
    // are handled in time.
    if (IsAskedToEnd()) EndDialog(IDOK);
}
