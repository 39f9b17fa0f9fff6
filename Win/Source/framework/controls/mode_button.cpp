#include "Win/Source/framework/controls/mode_button.h"

#include "Win/Source/framework/texts/text_functions.h"

void CModeButton::SetMode(bool on) {
    if (on == m_mode) return;
    m_mode = on;
    LoadPictures();
    Invalidate();
}

void CModeButton::PreSubclassWindow() {
    CBitmapButton::PreSubclassWindow();
    LoadPictures();
}

void CModeButton::LoadPictures() {
    const CString name = GetWindowText();
    if (name.IsEmpty()) return;
    const bool isOnWithFocus = m_mode && GetFocus() == this;
    LoadBitmaps(name + (m_mode ? "D" : "U"), name + "D", name + (isOnWithFocus ? "DF" : "F"), name + "X");
}

bool CMultiModeButton::AttachToDialogItem(CWnd* parent, UINT id) {
    if (!SubclassDlgItem(id, parent)) return false;
    LoadPictures();
    return true;
}

void CMultiModeButton::SetModeIndex(std::int16_t index) {
    if (index == m_index) return;
    m_index = index;
    LoadPictures();
}

void CMultiModeButton::NextMode() {
    m_index = GetNextIndex();
    LoadPictures();
}

CString CMultiModeButton::GetBitmapName(int index) const {
    return FormatCString("%s_%i", GetWindowText(), index);
}

void CMultiModeButton::LoadPictures() {
    LoadBitmaps(GetBitmapName(m_index), GetBitmapName(GetNextIndex()));
    SizeToContent();
    Invalidate();
}
