/*
 * Keeps a popup menu parallel to the combo box's rows, one menu item for each, which draws them
 * and holds their values, ticks and pictures. Lookups by index go through FindMirrorItem, which
 * compares count and text with the box and rebuilds the menu when they differ. A rebuild has only
 * the texts to go by, so values fall back to positions, and ticks and pictures are lost. Functions
 * that change single items therefore bring the menu in step first and then change both sides.
 */
#include "Win/Source/framework/combo_boxes/theme_combo_box.h"

#include "platform/window/drawing/gdi_objects.h"
#include "platform/window/resources/resources.h"

namespace {

constexpr char kEndOfStringRun[] = "-1";
constexpr COLORREF kMaskColour = RGB(255, 0, 255);
constexpr int kIconColumnWidth = 28;
// The icon column, and the room that a menu keeps at its right.
constexpr int kMenuMargins = 56;
// Room for a picture of 16 pixels.
constexpr UINT kLeastRowHeight = 20;
constexpr UINT kSeparatorHeight = 7;

std::uint32_t Position(int index) {
    return static_cast<std::uint32_t>(index);
}

}  // namespace

CThemeComboBox::CThemeComboBox(const char* separatorText) : CSeparatorComboBox(separatorText) {
    m_menu.CreatePopupMenu();
}

// ---- The mirror

bool CThemeComboBox::SyncMenu(std::int32_t firstStringId) {
    if (firstStringId != -1) m_firstStringId = firstStringId;
    RebuildMenu();
    return GetCount() > 0 || m_firstStringId == -1 || FillFromStringTable();
}

bool CThemeComboBox::FillFromStringTable() {
    // A missing id ends the run just as "-1" does, and both count as success: with texts at 500
    // and 501 and "-1" at 502, two items are added.
    for (std::int32_t id = m_firstStringId;; ++id) {
        const std::string* text = ::FindString(id);
        if (!text || *text == kEndOfStringRun) return true;
        if (AddString(text->c_str()) == CB_ERR) return false;
    }
}

void CThemeComboBox::RelabelFromStringTable() {
    if (m_firstStringId == -1) return;
    // Row i is taken to show string m_firstStringId + i, so the rows must still be in the table's
    // order. Only the menu's labels change. m_mirroredTexts keeps the box's own texts, so the next
    // lookup sees no difference and doesn't undo the new labels.
    KeepMenuInStep();
    for (int index = 0; index < GetCount(); ++index)
        if (const std::string* text = ::FindString(m_firstStringId + index)) UpdateMirrorItem(index, *text);
    Invalidate();
}

void CThemeComboBox::RebuildMenu() const {
    m_menu.CreatePopupMenu();
    m_mirroredTexts.clear();
    for (int index = 0; index < GetCount(); ++index)
        InsertMirrorItem(index);
}

void CThemeComboBox::KeepMenuInStep() const {
    // Compares counts only; a text that was changed behind the mirror's back is noticed in
    // FindMirrorItem.
    if (m_menu.GetMenuItemCount() != GetCount()) RebuildMenu();
}

void CThemeComboBox::InsertMirrorItem(int index) const {
    m_menu.InsertMenu(Position(index), MF_BYPOSITION, 0, "");
    // The value is the position at this moment and isn't renumbered later: when row 0 of the
    // values 0, 1, 2 is deleted, 1 and 2 remain.
    m_menu.SetMenuItemData(Position(index), MF_BYPOSITION, index);
    m_mirroredTexts.insert(m_mirroredTexts.begin() + index, GetLBText(index));
    UpdateMirrorItem(index, GetDisplayText(index));
}

void CThemeComboBox::UpdateMirrorItem(int index, CString text) const {
    bool asCaption = false;
    // Asks about the box's own text, because `text` may come without its prefix or from the string
    // table.
    const bool isLine = IsSeparatorText(GetLBText(index), &asCaption) && !asCaption;
    // Only the tick is carried over. Grey and line are worked out anew, so an item that has been
    // enabled loses its grey.
    std::uint32_t state = m_menu.GetMenuState(Position(index), MF_BYPOSITION) & MF_CHECKED;
    if (isLine)
        state = MF_SEPARATOR;
    else if (!IsSelectableItem(index))
        state |= MF_DISABLED | MF_GRAYED;
    // A menu would take it for the mark of a mnemonic, and names such as "B&W" are common.
    text.Replace("&", "&&");
    m_menu.ModifyMenu(Position(index), MF_BYPOSITION | state, 0, text);
}

const CMenu::Item* CThemeComboBox::FindMirrorItem(int index) const {
    // The counts must agree before m_mirroredTexts is indexed, or the read could go past its end.
    // One differing text rebuilds the whole menu. Use the returned pointer before the menu changes
    // again.
    KeepMenuInStep();
    if (index < 0 || index >= GetCount()) return nullptr;
    if (m_mirroredTexts[Position(index)] != GetLBText(index)) RebuildMenu();
    return &m_menu.GetItems()[Position(index)];
}

// ---- Items

int CThemeComboBox::AddStringWithBitmap(const char* text, int bitmapId) {
    KeepMenuInStep();
    // Named in full, since this class's own AddString calls back here. A sorted box may place the
    // item anywhere, so the returned index decides where the mirror gets its own.
    const int index = CComboBox::AddString(text);
    if (index < 0) return CB_ERR;
    InsertMirrorItem(index);
    if (bitmapId != -1) SetItemBitmap(bitmapId, index);
    return index;
}

bool CThemeComboBox::SetItemBitmap(int resourceId, int index) {
    if (!FindMirrorItem(index)) return false;
    HICON picture = nullptr;
    CImageList masked;
    // An id that doesn't load as a bitmap is tried as an icon. In a bitmap, pixels of kMaskColour
    // become transparent.
    if (CBitmap bitmap; bitmap.LoadBitmap(resourceId)) {
        masked.Create(bitmap.GetSize().cx, bitmap.GetSize().cy);
        picture = masked.GetIcon(masked.Add(&bitmap, kMaskColour));
    } else {
        picture = LoadIcon(resourceId);
    }
    return picture && m_menu.SetMenuItemIcon(Position(index), MF_BYPOSITION, picture);
}

bool CThemeComboBox::ReplaceItemText(int index, UINT flags, const CString& text) {
    return flags & MF_BYPOSITION && ReplaceText(index, text);
}

bool CThemeComboBox::ReplaceText(int index, const CString& text) {
    // The lookup has to come before the change: afterwards the texts would differ, and it would
    // rebuild the menu and lose its values. The stored text is renewed at once for the same
    // reason.
    if (!FindMirrorItem(index) || !CSeparatorComboBox::ReplaceText(index, text)) return false;
    m_mirroredTexts[Position(index)] = GetLBText(index);
    UpdateMirrorItem(index, GetDisplayText(index));
    return true;
}

int CThemeComboBox::DeleteItem(int index) {
    if (!FindMirrorItem(index)) return CB_ERR;
    // The mirror's row goes first, so a redraw during the box's own deletion finds equal counts
    // and causes no rebuild.
    m_menu.RemoveMenu(Position(index), MF_BYPOSITION);
    m_mirroredTexts.erase(m_mirroredTexts.begin() + index);
    return CSeparatorComboBox::DeleteItem(index);
}

void CThemeComboBox::ResetContent() {
    CComboBox::ResetContent();
    RebuildMenu();
}

// ---- Values and ticks

int CThemeComboBox::ItemValueAt(int index) const {
    const CMenu::Item* item = FindMirrorItem(index);
    return item ? static_cast<int>(item->data) : -1;
}

int CThemeComboBox::ItemPositionOf(int value) const {
    // When several rows share a value, the topmost one is found.
    for (int index = 0; index < GetCount(); ++index)
        if (ItemValueAt(index) == value) return index;
    return -1;
}

bool CThemeComboBox::SetItemValue(int item, int value, UINT flags) {
    const int index = ToPosition(item, flags);
    return FindMirrorItem(index) && m_menu.SetMenuItemData(Position(index), MF_BYPOSITION, value);
}

int CThemeComboBox::GetItemValue(int item, UINT flags) const {
    return ItemValueAt(ToPosition(item, flags));
}

int CThemeComboBox::CheckItem(int item, UINT flags) {
    const int index = ToPosition(item, flags);
    if (!FindMirrorItem(index)) return -1;
    // Without MF_CHECKED the masked flag is 0, which is MF_UNCHECKED, so the tick is removed.
    return static_cast<int>(m_menu.CheckMenuItem(Position(index), MF_BYPOSITION | (flags & MF_CHECKED)));
}

bool CThemeComboBox::IsItemChecked(int index) const {
    const CMenu::Item* item = FindMirrorItem(index);
    return item && item->state & MF_CHECKED;
}

// ---- Drawing

int CThemeComboBox::CalcDroppedWidth(CDC* dc) {
    return CSeparatorComboBox::CalcDroppedWidth(dc) + kMenuMargins;
}

int CThemeComboBox::GetToolTipIndent() const {
    return ShowIconColumnInField() ? kIconColumnWidth : 0;
}

void CThemeComboBox::MeasureItem(MEASUREITEMSTRUCT* item) {
    CSeparatorComboBox::MeasureItem(item);
    // The closed field is measured with itemID -1; it has no mirror item and counts as an ordinary
    // row. A base height of 16 becomes 20, while a line gets 7 whatever the base class says.
    const CMenu::Item* mirror = FindMirrorItem(static_cast<int>(item->itemID));
    const bool isLine = mirror && mirror->state & MF_SEPARATOR;
    item->itemHeight = isLine ? kSeparatorHeight : std::max(item->itemHeight, kLeastRowHeight);
}

void CThemeComboBox::DrawItem(DRAWITEMSTRUCT* item) {
    const auto index = static_cast<int>(item->itemID);
    const CMenu::Item* mirror = FindMirrorItem(index);
    // An empty box can be asked to draw item -1.
    if (!mirror) return;
    const bool isField = item->itemState & ODS_COMBOBOXEDIT;
    DRAWITEMSTRUCT request = *item;
    if (mirror->state & MF_GRAYED) request.itemState |= ODS_GRAYED;
    if (mirror->state & MF_CHECKED) request.itemState |= ODS_CHECKED;
    if (isField)
        request.itemState &= ~ODS_SELECTED;
    else if (index == GetCurSel())
        request.itemState |= ODS_DEFAULT;
    // The same menu draws field and list, so both columns are set again before each drawing.
    m_menu.m_showIconColumn = !isField || ShowIconColumnInField();
    m_menu.m_showShortcutColumn = !isField;
    m_menu.DrawItem(request);
}
