/*
 * Lets edit fields handle some Ctrl keys themselves and offers the others to the main window's
 * accelerators. PreTranslateMessage calls FilterMessage, which tries the Ctrl+arrow handlers, then
 * PassesAccelerator, then the accelerator table. A key that none of them uses up goes on to the
 * control, where OnKeyDown first asks HandleKeyDown about Ctrl+Q and Ctrl+W.
 */
#include "Win/Source/framework/controls/accel_aware_edit.h"

#include "Win/Cross/Source/windows/window_helpers.h"
#include "engine/foundation/application/application_services.h"
#include "platform/window/application.h"

HACCEL LoadEditAccelerators(std::int32_t resourceId) {
    static const HACCEL table = LoadAccelerators(resourceId);
    return table;
}

// The search starts one past the position, so a caret standing before a blank moves on: in "ab cd
// ef", 0 leads to 2 and 2 to 5. With no further blank both searches give npos, and the result is
// the end of the text.
int FindWordEnd(const CString& text, int position) {
    if (position >= text.GetLength()) return position;
    const std::string& bytes = text.String();
    const std::size_t blank = bytes.find(' ', static_cast<std::size_t>(position) + 1);
    const std::size_t nextWord = bytes.find_first_not_of(' ', blank);
    return nextWord == std::string::npos ? text.GetLength() : static_cast<int>(nextWord) - 1;
}

int FindWordStart(const CString& text, int position) {
    // Below 2 the subtraction further down would wrap round. In "ab cd ef", 8 leads to 6, 6 to 3
    // and 3 to 0.
    if (position <= 1) return 0;
    const std::size_t blank = text.String().rfind(' ', static_cast<std::size_t>(position) - 2);
    return blank == std::string::npos ? 0 : static_cast<int>(blank) + 1;
}

bool CEditAccelNotifier::FilterMessage(MSG* message) {
    if (IsAppQuitting()) return false;
    const bool isCandidate = message->message == WM_KEYDOWN && IsShortcutCandidate(message);
    // A key that is held back here stays with the field. Messages that aren't candidates skip this
    // test and go straight to the table.
    if (isCandidate && !PassesAccelerator(message)) return false;
    return TranslateAccelerator(AfxGetMainWnd(), LoadEditAccelerators(), message);
}

bool CEditAccelNotifier::HandleKeyDown(UINT key, UINT repeatCount, UINT flags, CWnd* parent) {
    if (!IsControlKeyDown()) return false;
    // Only the Exit command saves the preferences and stops the workers.
    if (key == 'Q') return AfxGetMainWnd() && AfxGetMainWnd()->PostMessage(WM_COMMAND, ID_APP_EXIT);
    // The close is posted, not sent, so this handler has returned before the window, and the field
    // with it, can be destroyed.
    const CWnd* window = m_ownerWindow ? m_ownerWindow : parent;
    return key == 'W' && window && window->PostMessage(WM_CLOSE);
}

bool CEditAccelNotifier::IsShortcutCandidate(const MSG* message) const {
    return IsControlKeyDown();
}

bool CEditAccelNotifier::PassesAccelerator(const MSG* message) const {
    const WPARAM key = message->wParam;
    // Ctrl+A reaches the shortcuts only if an owner window was set and has no owner itself.
    if (key == 'A') return m_ownerWindow && !m_ownerWindow->GetOwner();
    return key != 'C' && key != 'V' && key != 'X' && key != 'Z' && key != 'R';
}

CWnd* GetFocusedFieldToUndo() {
    CWnd* focus = CWnd::GetFocus();
    const auto* field = dynamic_cast<CEditAccelNotifier*>(focus);
    return field && field->HasOwnUndo() ? focus : nullptr;
}

template <class Edit>
bool CAccelAwareField<Edit>::PreTranslateMessage(MSG* message) {
    if (IsAppQuitting()) return false;
    return FilterMessage(message) || Edit::PreTranslateMessage(message);
}

template <class Edit>
bool CAccelAwareField<Edit>::FilterMessage(MSG* message) {
    const bool isCandidate =
        !IsAppQuitting() && message->message == WM_KEYDOWN && IsShortcutCandidate(message);
    // The arrows come first, so the accelerator table can't take one that the field handles.
    return (isCandidate && HandleArrowKey(message->wParam)) || CEditAccelNotifier::FilterMessage(message);
}

template <class Edit>
bool CAccelAwareField<Edit>::HandleArrowKey(WPARAM key) {
    switch (key) {
        case VK_LEFT:
            return OnCtrlLeft();
        case VK_UP:
            return OnCtrlUp();
        case VK_RIGHT:
            return OnCtrlRight();
        case VK_DOWN:
            return OnCtrlDown();
        default:
            return false;
    }
}

template <class Edit>
bool CAccelAwareField<Edit>::OnCtrlRight() {
    int start = 0;
    int end = 0;
    this->GetSel(start, end);
    const int caret = FindWordEnd(this->GetWindowText(), end);
    // With Shift the start stays as the anchor: in "ab cd ef" a selection of 0 to 2 grows to 0 to
    // 5, otherwise a bare caret lands at 5. OnCtrlLeft mirrors this from the start.
    this->SetSel(IsShiftKeyDown() ? start : caret, caret);
    return true;
}

template <class Edit>
bool CAccelAwareField<Edit>::OnCtrlLeft() {
    int start = 0;
    int end = 0;
    this->GetSel(start, end);
    const int caret = FindWordStart(this->GetWindowText(), start);
    this->SetSel(caret, IsShiftKeyDown() ? end : caret);
    return true;
}

template <class Edit>
void CAccelAwareField<Edit>::OnKeyDown(UINT key, UINT repeatCount, UINT flags) {
    if (!HandleKeyDown(key, repeatCount, flags, this->GetParent())) Edit::OnKeyDown(key, repeatCount, flags);
}

// The template's bodies are visible only here, and the header declares both instances extern, so
// another Edit type needs a line in both places.
template class CAccelAwareField<CEdit>;
template class CAccelAwareField<CRichEditCtrl>;

bool CRichAccelAwareEdit::PreTranslateMessage(MSG* message) {
    const bool isSelectAll = message->message == WM_KEYDOWN && message->wParam == 'A' && IsControlKeyDown();
    // The base call stands first so that it runs for Ctrl+A too; the false result then lets the
    // message travel on to the control.
    return CAccelAwareField::PreTranslateMessage(message) && !isSelectAll;
}
