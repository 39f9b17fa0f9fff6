/*
 * Runs a combo box in which some items are separators or disabled. That state lives in the item's
 * text, as the separator text or a prefix, and selection, drawing and the opening list all read it
 * through the same tests. SetCurSel notes each selectable choice in m_lastValidSelection, and
 * ValidateSelection returns there when the user lands on an item that can't be chosen, then steps
 * on in the same direction. The simpler class beneath it reflects the drop-down notification and
 * works out the list's width.
 */
#include "Win/Source/framework/combo_boxes/separator_combo_box.h"

#include "Win/Source/framework/windows/drawing_functions.h"
#include "Win/Source/framework/windows/window_functions.h"
#include "platform/window/controls/notifications.h"
#include "platform/window/desktop.h"
#include "platform/window/drawing/window_dc.h"

namespace {

constexpr int kFieldHeight = 14;
constexpr int kTextMargin = 2;

CString WithoutDisabledPrefix(CString text) {
    text.Replace(kComboDisabledPrefix, "");
    return text;
}

}  // namespace

// ---- CExComboBox

const MessageMap& CExComboBox::GetMessageMap() const {
    // Windows sends CBN_DROPDOWN to the parent just before the list shows. Reflecting it lets the
    // box prepare its own items in time.
    static const MessageMap map(CComboBox::GetMessageMap(),
                                {On::Reflect(CBN_DROPDOWN, &CExComboBox::OnReflectedDropDown)});
    return map;
}

// The parent gets the notification too.
bool CExComboBox::OnReflectedDropDown() {
    OnDropDown();
    return false;
}

// Adds room for the scroll bar and one digit as a margin: texts 40 and 95 wide, a bar of 17 and a
// digit of 6 give 95 + 17 + 6 = 118.
int CExComboBox::CalcDroppedWidth(CDC* dc) {
    int widest = 0;
    for (int index = 0; index < GetCount(); ++index)
        widest = std::max(widest, GetTextWidth(GetLBText(index), dc));
    return widest + GetScrollBarWidth() + GetTextWidth("0", dc);
}

void CExComboBox::UpdateDroppedWidth() {
    CClientDC dc(this);
    // A fresh device context holds the system font, which would give the wrong widths.
    dc.SelectObject(GetFont());
    SetDroppedWidth(CalcDroppedWidth(&dc));
}

// ---- Items

bool CSeparatorComboBox::IsSeparatorText(const CString& text, bool* asCaption) const {
    // Here a separator is never a caption, so the flag is cleared whatever the text is.
    if (asCaption) *asCaption = false;
    return text.CompareNoCase(m_separatorText) == 0;
}

bool CSeparatorComboBox::IsDisabledText(const CString& text) const {
    return text.String().starts_with(kComboDisabledPrefix);
}

bool CSeparatorComboBox::IsSelectableItem(int index) const {
    const CString text = GetLBText(index);
    return !text.IsEmpty() && !IsSeparatorText(text) && !IsDisabledText(text);
}

CString CSeparatorComboBox::GetDisplayText(int index) const {
    return WithoutDisabledPrefix(GetLBText(index));
}

// Only the prefix can be taken away. An item with an empty text stays unselectable and gives
// false, as does a separator.
bool CSeparatorComboBox::EnableItem(int index) {
    if (IsSelectableItem(index)) return true;
    if (IsSeparatorItem(index) || !IsDisabledText(GetLBText(index))) return false;
    return ReplaceText(index, GetDisplayText(index));
}

bool CSeparatorComboBox::DisableItem(int index) {
    if (index < 0 || index >= GetCount() || IsSeparatorItem(index)) return false;
    // An item that is already unselectable counts as done, which keeps a second prefix from being
    // added.
    return !IsSelectableItem(index) || ReplaceText(index, kComboDisabledPrefix + GetLBText(index));
}

// A combo box has no call to change an item's text, so the item is deleted and inserted again at
// the same index. Its data and the selection would be lost with it and are saved first.
// InsertString doesn't sort, unlike AddString in a sorted box.
bool CSeparatorComboBox::ReplaceText(int index, const CString& text) {
    const int selection = GetCurSel();
    const std::uintptr_t data = GetItemData(index);
    if (DeleteString(index) == CB_ERR || InsertString(index, text) != index) return false;
    SetItemData(index, data);
    if (selection != CB_ERR) SetCurSel(selection);
    return true;
}

// ---- Selection

int CSeparatorComboBox::SetCurSel(int index) {
    const int result = CExComboBox::SetCurSel(index);
    RememberSelection();
    return result;
}

void CSeparatorComboBox::RememberSelection() {
    // An unselectable item is not noted, so the previous valid choice remains the one to return
    // to.
    if (IsSelectableItem(GetCurSel())) m_lastValidSelection = GetCurSel();
}

// Walks from `start` in steps of 1 or -1 to the first selectable item. A start outside the list
// gives false and leaves the selection alone; an empty list counts as success and resets the
// remembered index.
bool CSeparatorComboBox::SelectNearest(int start, int step) {
    if (GetCount() == 0) {
        m_lastValidSelection = 0;
        return true;
    }
    for (int index = start; index >= 0 && index < GetCount(); index += step)
        if (IsSelectableItem(index)) return SetCurSel(index) == index;
    return false;
}

bool CSeparatorComboBox::SelectFirst() {
    return SelectNearest(0, 1);
}

bool CSeparatorComboBox::SelectLast() {
    return SelectNearest(GetCount() - 1, -1);
}

bool CSeparatorComboBox::SelectNext() {
    // With no selection the walk starts at -1 and ends at once, so nothing gets selected.
    return SelectNearest(GetCurSel() == CB_ERR ? -1 : GetCurSel() + 1, 1);
}

bool CSeparatorComboBox::SelectPrevious() {
    // On the first item the walk starts at 0 again, so a selectable first item just stays
    // selected.
    return SelectNearest(GetCurSel() == 0 ? 0 : GetCurSel() - 1, -1);
}

bool CSeparatorComboBox::ValidateSelection() {
    if (!m_hWnd) return false;
    const int chosen = GetCurSel();
    if (RevertIfUnselectable(chosen)) {
        m_lastValidSelection = chosen;
        return true;
    }
    // The selection is back at the remembered item by now, so comparing it with `chosen` tells
    // which way the user moved. With 1 remembered and a separator at 2, moving down gives chosen =
    // 2; SelectNext then starts at 2, passes the separator and takes 3.
    const bool stepped = chosen < m_lastValidSelection ? SelectPrevious() : SelectNext();
    return stepped && IsSelectableItem(GetCurSel());
}

bool CSeparatorComboBox::RevertIfUnselectable(int index) {
    if (IsSelectableItem(index)) return true;
    SetCurSel(m_lastValidSelection);
    return false;
}

// The program may have selected through a plain combo box pointer, so the selection is noted whenever the
// user is about to change it.
bool CSeparatorComboBox::PreTranslateMessage(MSG* message) {
    const bool mayChange = message->message == WM_KEYDOWN || message->message == WM_MOUSEWHEEL;
    // While the list is open the highlighted item is not yet a final choice; OnDropDown has noted
    // the one before it.
    if (mayChange && !GetDroppedState()) RememberSelection();
    return CExComboBox::PreTranslateMessage(message);
}

void CSeparatorComboBox::OnDropDown() {
    RememberSelection();
    // Marked anew at each opening, since enabling or disabling an item only changes its text.
    for (int index = 0; index < GetCount(); ++index)
        SetItemSelectable(index, IsSelectableItem(index));
    CExComboBox::OnDropDown();
}

void CSeparatorComboBox::OnKeyUp(UINT key, UINT repeatCount, UINT flags) {
    if ((key == VK_UP && HandlesUpKey()) || (key == VK_DOWN && HandlesDownKey()))
        OnArrowKeyAction();
    else
        CExComboBox::OnKeyUp(key, repeatCount, flags);
}

// ---- Drawing

void CSeparatorComboBox::PreSubclassWindow() {
    CExComboBox::PreSubclassWindow();
    // With CBS_HASSTRINGS an owner-drawn box keeps the texts itself, which the tests and the
    // drawing read back with GetLBText.
    ModifyStyle(0, CBS_OWNERDRAWFIXED | CBS_HASSTRINGS);
    // Index -1 means the field that shows the selection, not the items of the list.
    SetItemHeight(-1, kFieldHeight);
}

void CSeparatorComboBox::MeasureItem(MEASUREITEMSTRUCT* item) {
    const CSize size = GetWindowTextExtent(GetLBText(static_cast<int>(item->itemID)), this);
    item->itemWidth = static_cast<UINT>(size.cx);
    item->itemHeight = static_cast<UINT>(size.cy);
}

void CSeparatorComboBox::DrawItem(DRAWITEMSTRUCT* item) {
    const auto index = static_cast<int>(item->itemID);
    // Windows passes -1 as the item when the box is empty or nothing is selected.
    if (index < 0) return;
    if (index == GetCurSel()) m_toolTip.SetHighlighted(item->itemState & ODS_SELECTED);
    bool asCaption = false;
    // A separator shown as a caption goes on to the next branch. It isn't selectable, so its text
    // is drawn in grey.
    if (IsSeparatorText(GetLBText(index), &asCaption) && !asCaption)
        DrawSeparatorItem(*item);
    else if (!IsSelectableItem(index) || item->itemState & ODS_DISABLED)
        DrawDisabledItem(*item);
    else
        DrawPlainItem(*item);
}

void CSeparatorComboBox::DrawPlainItem(const DRAWITEMSTRUCT& item) {
    if (item.itemState & ODS_SELECTED)
        DrawItemText(item, COLOR_HIGHLIGHTTEXT, COLOR_HIGHLIGHT);
    else
        DrawItemText(item, COLOR_WINDOWTEXT, COLOR_WINDOW);
}

void CSeparatorComboBox::DrawDisabledItem(const DRAWITEMSTRUCT& item) {
    DrawItemText(item, COLOR_GRAYTEXT, COLOR_WINDOW);
}

void CSeparatorComboBox::DrawSeparatorItem(const DRAWITEMSTRUCT& item) {
    const CRect& place = item.rcItem;
    const int middle = place.CenterPoint().y;
    item.pDC->FillSolidRect(place, GetSysColor(COLOR_WINDOW));
    // One pixel high: a place from 20 to 34 has its middle at 27, and the line fills 27 to 28.
    item.pDC->FillSolidRect(CRect(place.left, middle, place.right - kTextMargin, middle + 1),
                            GetSysColor(COLOR_BTNSHADOW));
}

void CSeparatorComboBox::DrawItemText(const DRAWITEMSTRUCT& item, int textColour, int background) {
    CDC& dc = *item.pDC;
    // The device context belongs to the caller, so the text colour and background mode are put
    // back at the end.
    const int saved = dc.SaveDC();
    dc.FillSolidRect(item.rcItem, GetSysColor(background));
    dc.SetTextColor(GetSysColor(textColour));
    dc.SetBkMode(TRANSPARENT);
    CRect place = item.rcItem;
    place.DeflateRect(kTextMargin, 0);
    // DT_NOPREFIX shows an ampersand in the text as it is, instead of underlining the next letter.
    dc.DrawText(GetDisplayText(static_cast<int>(item.itemID)), &place,
                DT_SINGLELINE | DT_VCENTER | DT_NOPREFIX);
    dc.RestoreDC(saved);
}
