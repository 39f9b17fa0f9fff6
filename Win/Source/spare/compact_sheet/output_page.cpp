/*
 * Mirrors the output size fields of the preview form and hands the user's input back to them.
 * RefreshFromSettings copies the texts, the resolution list and the switches, and keeps the texts
 * in m_shown. OnCommand passes finished input to Commit or OnClicked, and both end with a refresh,
 * since one change may alter other fields. Both rely on its test that the form exists.
 */
#include "Win/Source/spare/compact_sheet/output_page.h"

#include "Win/Source/preview/controls/form_controls.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview_window.h"
#include "platform/window/controls/notifications.h"

namespace {

constexpr UINT kTemplate = 451;

constexpr std::pair<UINT, OutputField> kEdits[] = {
    {FormItem::kWidth, OutputField::Width},
    {COutputPage::kHeight, OutputField::Height},
    {COutputPage::kZoom, OutputField::Zoom},
};

}  // namespace

COutputPage::COutputPage() : CPropertyPage(kTemplate) {}

bool COutputPage::OnInitDialog() {
    CPropertyPage::OnInitDialog();
    m_resolution.SubclassDlgItem(FormItem::kResolution, this);
    m_cropButton.SubclassDlgItem(FormItem::kCropTool, this);
    RefreshFromSettings();
    return true;
}

void COutputPage::RefreshFromSettings() {
    const CPreviewWindow* form = GetMainPreviewWindow();
    if (!form || !m_resolution.m_hWnd) return;
    const COutputSizeFields& fields = form->GetControls().outputSize;
    // The number of the OutputField is the subscript, as in Commit.
    for (std::size_t field = 0; field < m_shown.size(); ++field)
        m_shown[field] = fields.GetShownText(static_cast<OutputField>(field));
    for (const auto& [id, field] : kEdits)
        SetDlgItemText(id, fields.GetShownText(field));
    for (const UINT text : {FormItem::kWidthUnit, FormItem::kHeightUnit, FormItem::kFileSize})
        SetDlgItemText(text, form->GetDlgItemText(text));

    const CDPICombo& list = fields.GetResolutionCombo();
    // This empties the selection and the edit field too, so both are set again after the items.
    m_resolution.ResetContent();
    for (int item = 0; item < list.GetCount(); ++item)
        m_resolution.AddStringWithBitmap(
            list.GetLBText(item), IsResolutionItemAllowed(item, &list) ? CDPICombo::kAllowedBitmap : -1);
    const CString& resolution = fields.GetShownText(OutputField::Resolution);
    m_resolution.SetCurSel(list.GetCurSel());
    // Must follow SetCurSel, which puts the selected item's text, or nothing, into the edit field
    // and would wipe out a typed resolution that is not in the list.
    m_resolution.SetWindowText(resolution);

    const CString highest = GetHighestAllowedResolutionText(&list);
    CheckDlgButton(kMaximumResolution, resolution == highest);
    GetDlgItem(kMaximumResolution)->EnableWindow(!highest.IsEmpty());
    CheckDlgButton(FormItem::kSizeLock, form->IsSizeLocked());
    m_cropButton.SetMode(form->GetControls().cropButton.GetMode());
}

bool COutputPage::OnCommand(WPARAM wParam, LPARAM lParam) {
    const UINT id = LOWORD(wParam);
    const UINT code = HIWORD(wParam);
    // Without the form the command counts as handled and goes no further.
    if (!GetMainPreviewWindow()) return true;
    for (const auto& [edit, field] : kEdits)
        if (id == edit && code == EN_KILLFOCUS) Commit(field, GetDlgItemText(id));
    if (id == FormItem::kResolution && code == CBN_KILLFOCUS)
        Commit(OutputField::Resolution, m_resolution.GetWindowText());
    // At this notice the edit field still holds the old text, so the new one is read from the
    // list.
    if (id == FormItem::kResolution && code == CBN_SELCHANGE)
        Commit(OutputField::Resolution, m_resolution.GetLBText(m_resolution.GetCurSel()));
    if (code == BN_CLICKED) OnClicked(id);
    return CPropertyPage::OnCommand(wParam, lParam);
}

// Leaving a field whose text is still the one in m_shown commits nothing, but the page is
// refreshed all the same.
void COutputPage::Commit(OutputField field, const CString& text) {
    // The form's fields may have changed since they were copied here.
    if (text != m_shown[static_cast<std::size_t>(field)])
        GetMainPreviewWindow()->GetControls().outputSize.Commit(field, text);
    RefreshFromSettings();
}

void COutputPage::OnClicked(UINT id) {
    CPreviewWindow& form = *GetMainPreviewWindow();
    // A sent command doesn't switch the form's box as a click would, so its state is set first.
    if (id == FormItem::kSizeLock) form.CheckDlgButton(id, IsDlgButtonChecked(id));
    // The bare number leaves the high word 0, which is BN_CLICKED.
    if (id == FormItem::kSizeLock || id == FormItem::kCropTool) form.SendMessage(WM_COMMAND, id);
    // Clearing the box commits nothing; the refresh checks it again if the resolution is still the
    // highest.
    if (id == kMaximumResolution && IsDlgButtonChecked(id))
        Commit(OutputField::Resolution, GetHighestAllowedResolutionText(&m_resolution));
    RefreshFromSettings();
}
