#include "platform/window/user_beside_work.h"

#include <QApplication>
#include <QTimer>
#include <algorithm>
#include <vector>

#include "common/clock.h"
#include "platform/window/controls/native_control.h"
#include "platform/window/dialogs/dialog.h"
#include "platform/window/window.h"

namespace {

// The last of the fields that get the keyboard back to have lost it.
struct LeftField {
    HWND field = nullptr;
    std::uint64_t time = 0;
};
LeftField s_left;
std::vector<HWND> s_fields;

void GiveKeyboardTo(HWND field, int attempts = 100) {
    CWnd* const object = CWnd::FromHandlePermanent(field);
    if (!object || !object->IsWindowVisible() || attempts == 0) return;
    // What is just being typed goes on there, and mustn't be selected.
    constexpr std::uint64_t pauseInText = 1000;
    const std::optional<UserPress> press = GetLastPress();
    const bool isInText = press && press->isTyping && GetTickCount64() - press->time < pauseInText;
    if (object->GetTopLevelParent()->IsWindowEnabled() && !isInText) {
        object->SetFocus();
        return SelectWholeText(*object);
    }
    // Its window takes none before the work has ended, and the user may go elsewhere meanwhile.
    constexpr int pause = 200;
    QTimer::singleShot(pause, qApp, [=, click = GetLastClick()] {
        if (GetLastClick() == click) GiveKeyboardTo(field, attempts - 1);
    });
}

}  // namespace

void ReturnKeyboardTo(const CWnd& field) {
    const NativeWindow* native = NativeWindow::Find(field.m_hWnd);
    if (!native) return;
    s_fields.push_back(native->m_handle);
    QObject::connect(qApp, &QApplication::focusChanged, native->m_widget, [native](QWidget* from, QWidget*) {
        if (NativeWindow::FromWidget(from) == native) s_left = {native->m_handle, GetTickCount64()};
    });
}

CWnd* FindFieldForReadings() {
    for (const HWND handle : s_fields)
        if (CWnd* const field = CWnd::FromHandlePermanent(handle); field && field->TakesReadings())
            return field;
    return nullptr;
}

bool ReturnKeyboard() {
    const auto start = GetStartOfClick();
    return start && ReturnKeyboard(*start);
}

// With a click into another window the field may lose it before the press or after that.
static HWND FindLostField(std::uint64_t start) {
    constexpr std::uint64_t longestChange = 500;
    const auto [first, last] = std::minmax(start, s_left.time);
    return last - first > longestChange ? nullptr : s_left.field;
}

void NoteLeftField(HWND field) {
    s_left = {field, GetTickCount64()};
}

HWND FindLeftField(std::uint64_t start) {
    const CWnd* const focus = CWnd::GetFocus();
    return focus && std::ranges::count(s_fields, focus->m_hWnd) > 0 ? focus->m_hWnd : FindLostField(start);
}

bool ReturnKeyboard(std::uint64_t start) {
    const NativeWindow* field = NativeWindow::Find(FindLostField(start));
    if (!field || !field->m_enabled || !field->m_widget->isVisible()) return false;
    GiveKeyboardTo(field->m_handle);
    return true;
}

CKeptKeyboard::CKeptKeyboard() {
    const CWnd* focus = CWnd::GetFocus();
    if (focus && std::ranges::count(s_fields, focus->m_hWnd) > 0) m_field = focus->m_hWnd;
}

CKeptKeyboard::~CKeptKeyboard() {
    if (m_field && !IsModalDialogRunning()) GiveKeyboardTo(m_field);
}
