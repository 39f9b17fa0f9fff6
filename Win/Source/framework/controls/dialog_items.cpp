#include "Win/Source/framework/controls/dialog_items.h"

#include "Win/Source/framework/combo_boxes/combo_functions.h"
#include "Win/Source/framework/texts/text_functions.h"
#include "Win/Source/framework/windows/window_functions.h"
#include "platform/window/controls/edit.h"
#include "platform/window/controls/scroll_bar.h"

CWnd* DlgItemGet(const CWnd* owner, UINT id) {
    return owner ? owner->GetDlgItem(id) : nullptr;
}

// ---- Texts and numbers

void DlgItemSetWindowText(CWnd* owner, UINT id, const CString& text) {
    DlgItemSetTextChars(owner, LOWORD(id), text);
}

CString DlgItemGetWindowText(const CWnd* owner, UINT id) {
    const CWnd* item = DlgItemGet(owner, LOWORD(id));
    return item ? item->GetWindowText() : CString();
}

void DlgItemSetText(CWnd* owner, UINT id, const CString& text) {
    DlgItemSetWindowText(owner, id, text);
}

void DlgItemSetStdText(CWnd* owner, UINT id, const std::string& text) {
    DlgItemSetWindowText(owner, id, text);
}

void DlgItemSetTextChars(CWnd* owner, UINT id, const char* text) {
    if (CWnd* item = DlgItemGet(owner, id)) item->SetWindowText(text ? text : "");
}

CString DlgItemGetText(const CWnd* owner, UINT id) {
    return DlgItemGetWindowText(owner, id);
}

std::string DlgItemGetStdText(const CWnd* owner, UINT id) {
    return DlgItemGetWindowText(owner, id).String();
}

void DlgItemSetInt(CWnd* owner, UINT id, int value) {
    DlgItemSetWindowText(owner, id, IntToString(value));
}

void DlgItemSetIntText(CWnd* owner, UINT id, int value) {
    DlgItemSetTextChars(owner, id, IntToString(value));
}

int DlgItemGetInt(const CWnd* owner, UINT id) {
    return CStringToInt(DlgItemGetWindowText(owner, id));
}

// ---- State and place

void DlgItemShow(CWnd* owner, UINT id, bool show) {
    WindowShow(DlgItemGet(owner, id), show);
}

void DlgItemHide(CWnd* owner, UINT id, bool hide) {
    DlgItemShow(owner, id, !hide);
}

void DlgItemEnable(CWnd* owner, UINT id, bool enable) {
    CWnd* item = DlgItemGet(owner, id);
    if (item && item->IsWindowEnabled() != enable) item->EnableWindow(enable);
}

bool DlgItemIsEnabled(const CWnd* owner, UINT id) {
    const CWnd* item = DlgItemGet(owner, id);
    return item && item->IsWindowEnabled();
}

CWnd* DlgItemSetFocus(CWnd* owner, UINT id) {
    CWnd* item = DlgItemGet(owner, id);
    return item ? item->SetFocus() : CWnd::GetFocus();
}

void DlgItemFlash(CWnd* owner, UINT id) {
    FlashWindowOnce(DlgItemGet(owner, id), true);
}

CRect DlgItemGetClientRect(const CWnd* owner, UINT id) {
    const CWnd* item = DlgItemGet(owner, id);
    return item ? item->GetClientRect() : CRect();
}

CRect DlgItemGetWindowRect(const CWnd* owner, UINT id) {
    const CWnd* item = DlgItemGet(owner, id);
    return item ? item->GetWindowRect() : CRect();
}

void DlgItemMoveBy(CWnd* owner, UINT id, int dx, int dy) {
    MoveWindowBy(DlgItemGet(owner, id), dx, dy);
}

// ---- Edits

void DlgItemFocusSelectAll(CWnd* owner, UINT id) {
    WindowSetFocus(DlgItemGet(owner, id));
    if (auto* edit = DlgItemGetAs<CEdit>(owner, id)) edit->SetSel(0, -1);
}

void DlgItemMoveCaretToEnd(CWnd* owner, UINT id) {
    auto* edit = DlgItemGetAs<CEdit>(owner, id);
    if (!edit) return;
    const int end = edit->GetWindowTextLength();
    edit->SetSel(end, end);
}

// ---- Buttons

void DlgItemSetCheck(CWnd* owner, UINT id, bool check) {
    const int state = check ? BST_CHECKED : BST_UNCHECKED;
    if (auto* themed = DlgItemGetAs<CButtonST>(owner, id))
        themed->SetCheck(state);
    else if (auto* button = DlgItemGetAs<CButton>(owner, id))
        button->SetCheck(state);
}

bool DlgItemGetCheck(const CWnd* owner, UINT id) {
    const auto* button = DlgItemGetAs<CButton>(owner, id);
    if (!button) return false;
    const bool isThemed = dynamic_cast<const CXPStyleButtonST*>(button) != nullptr;
    return isThemed ? button->GetCheck() != BST_UNCHECKED : button->GetCheck() == BST_CHECKED;
}

void DlgItemSetButtonIcon(CWnd* owner, UINT id, std::uint16_t iconId) {
    if (auto* button = DlgItemGetAs<CButton>(owner, id)) button->SetIcon(LoadIcon(iconId));
}

// ---- Combo boxes

int DlgItemFindString(const CWnd* owner, UINT id, const CString& text, bool ignoreCase) {
    const auto* combo = DlgItemGetAs<CComboBox>(owner, id);
    for (int index = 0; combo && index < combo->GetCount(); ++index) {
        const CString item = combo->GetLBText(index);
        if ((ignoreCase ? item.CompareNoCase(text) : item.Compare(text)) == 0) return index;
    }
    return CB_ERR;
}

int DlgItemSelectMatchingString(CWnd* owner, UINT id, const CString& text, bool ignoreCase) {
    const int index = DlgItemFindString(owner, id, text, ignoreCase);
    DlgItemSetCurSel(owner, id, index);
    return index;
}

void DlgItemSelectString(CWnd* owner, UINT id, const CString& text) {
    DlgItemSelectMatchingString(owner, id, text, false);
}

CString DlgItemGetSelectedText(const CWnd* owner, UINT id) {
    const auto* combo = DlgItemGetAs<CComboBox>(owner, id);
    return combo ? combo->GetLBText(combo->GetCurSel()) : CString();
}

void DlgItemSetCurSel(CWnd* owner, UINT id, int index) {
    if (index < 0) return;
    if (auto* separated = DlgItemGetAs<CSeparatorComboBox>(owner, id))
        separated->SetCurSel(index);
    else if (auto* combo = DlgItemGetAs<CComboBox>(owner, id))
        combo->SetCurSel(index);
}

int DlgItemGetCurSel(const CWnd* owner, UINT id) {
    const auto* combo = DlgItemGetAs<CComboBox>(owner, id);
    return combo ? combo->GetCurSel() : 0;
}

int DlgItemGetCount(const CWnd* owner, UINT id) {
    const auto* combo = DlgItemGetAs<CComboBox>(owner, id);
    return combo ? combo->GetCount() : 0;
}

void DlgItemResetContent(CWnd* owner, UINT id) {
    ResetComboContent(DlgItemGetAs<CComboBox>(owner, id));
}

int DlgItemAddString(CWnd* owner, UINT id, const CString& text) {
    auto* combo = DlgItemGetAs<CComboBox>(owner, id);
    return combo ? AddComboString(combo, text) : 0;
}

bool DlgItemEnableComboItem(CWnd* owner, UINT id, int index, bool enable) {
    return EnableComboItem(index, enable, DlgItemGetAs<CComboBox>(owner, id));
}

// ---- Sliders and spin buttons

void DlgItemSetSliderPos(CWnd* owner, UINT id, int position) {
    if (auto* slider = DlgItemGetAs<CSliderCtrl>(owner, id)) slider->SetPos(position);
}

int DlgItemGetSliderPos(const CWnd* owner, UINT id) {
    const auto* slider = DlgItemGetAs<CSliderCtrl>(owner, id);
    return slider ? slider->GetPos() : 0;
}

void DlgItemSetSpinRange(CWnd* owner, UINT id, int low, int high) {
    if (auto* spinButton = DlgItemGetAs<CSpinButtonCtrl>(owner, id)) spinButton->SetRange32(low, high);
}

void DlgItemGetSpinRange(const CWnd* owner, UINT id, int& low, int& high) {
    GetSpinRange32(DlgItemGetAs<CSpinButtonCtrl>(owner, id), low, high);
}
