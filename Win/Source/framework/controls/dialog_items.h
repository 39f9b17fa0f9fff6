#pragma once

#include <cstdint>
#include <string>

#include "platform/window/window.h"

// The controls of a dialog by their number. Every function accepts a null owner and a number that the owner
// doesn't have: it then does nothing and returns 0, false, an empty text or an empty rectangle.

CWnd* DlgItemGet(const CWnd* owner, UINT id);

// Null also when the control is of another kind.
template <class Control>
Control* DlgItemGetAs(const CWnd* owner, UINT id) {
    return dynamic_cast<Control*>(DlgItemGet(owner, id));
}

// ---- Texts and numbers

// Both use the low 16 bits of the number.
void DlgItemSetWindowText(CWnd* owner, UINT id, const CString& text);
CString DlgItemGetWindowText(const CWnd* owner, UINT id);

void DlgItemSetText(CWnd* owner, UINT id, const CString& text);
void DlgItemSetStdText(CWnd* owner, UINT id, const std::string& text);
void DlgItemSetTextChars(CWnd* owner, UINT id, const char* text);
CString DlgItemGetText(const CWnd* owner, UINT id);
std::string DlgItemGetStdText(const CWnd* owner, UINT id);

void DlgItemSetInt(CWnd* owner, UINT id, int value);
void DlgItemSetIntText(CWnd* owner, UINT id, int value);
// 0 for a text that doesn't begin with a number.
int DlgItemGetInt(const CWnd* owner, UINT id);

// Both return the text that they set.
template <typename... Arguments>
CString WindowFormatText(CWnd* window, const char* format, const Arguments&... arguments) {
    if (!window) return {};
    const CString text = FormatText(format, {FormatArgument(arguments)...});
    window->SetWindowText(text);
    return text;
}
template <typename... Arguments>
CString DlgItemFormatText(CWnd* owner, UINT id, const char* format, const Arguments&... arguments) {
    return WindowFormatText(DlgItemGet(owner, id), format, arguments...);
}

// ---- State and place

void DlgItemShow(CWnd* owner, UINT id, bool show);
void DlgItemHide(CWnd* owner, UINT id, bool hide);
void DlgItemEnable(CWnd* owner, UINT id, bool enable);
bool DlgItemIsEnabled(const CWnd* owner, UINT id);
// Returns the window that had the focus.
CWnd* DlgItemSetFocus(CWnd* owner, UINT id);
void DlgItemFlash(CWnd* owner, UINT id);
CRect DlgItemGetClientRect(const CWnd* owner, UINT id);
CRect DlgItemGetWindowRect(const CWnd* owner, UINT id);
void DlgItemMoveBy(CWnd* owner, UINT id, int dx, int dy);

// ---- Edits

void DlgItemFocusSelectAll(CWnd* owner, UINT id);
void DlgItemMoveCaretToEnd(CWnd* owner, UINT id);

// ---- Buttons

void DlgItemSetCheck(CWnd* owner, UINT id, bool check);
bool DlgItemGetCheck(const CWnd* owner, UINT id);
void DlgItemSetButtonIcon(CWnd* owner, UINT id, std::uint16_t iconId);

// ---- Combo boxes

// Searches return the first item with that whole text, or -1.
int DlgItemFindString(const CWnd* owner, UINT id, const CString& text, bool ignoreCase);
int DlgItemSelectMatchingString(CWnd* owner, UINT id, const CString& text, bool ignoreCase);
void DlgItemSelectString(CWnd* owner, UINT id, const CString& text);
CString DlgItemGetSelectedText(const CWnd* owner, UINT id);
// A negative index leaves the selection as it is.
void DlgItemSetCurSel(CWnd* owner, UINT id, int index);
int DlgItemGetCurSel(const CWnd* owner, UINT id);
int DlgItemGetCount(const CWnd* owner, UINT id);
void DlgItemResetContent(CWnd* owner, UINT id);
int DlgItemAddString(CWnd* owner, UINT id, const CString& text);
bool DlgItemEnableComboItem(CWnd* owner, UINT id, int index, bool enable);

// ---- Sliders and spin buttons

void DlgItemSetSliderPos(CWnd* owner, UINT id, int position);
int DlgItemGetSliderPos(const CWnd* owner, UINT id);
void DlgItemSetSpinRange(CWnd* owner, UINT id, int low, int high);
// Without the control both stay as they are.
void DlgItemGetSpinRange(const CWnd* owner, UINT id, int& low, int& high);
