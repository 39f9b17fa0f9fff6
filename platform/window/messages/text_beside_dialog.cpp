/*
 * Routes keys typed at a dialog to a field outside it, and decides when a letter may answer a
 * message box. Begin() or BeginAfterReading() stores one window and one field handle, both forms
 * of Find() turn a receiver, and if given a key, into that field or null, and End() drops the
 * window. LetterForQuestion keeps its own state: it delays a first letter and drops it when more
 * typing follows.
 */
#include "platform/window/messages/text_beside_dialog.h"

#include <QApplication>
#include <QKeyEvent>
#include <QMessageBox>
#include <QTimer>
#include <algorithm>
#include <memory>

#include "common/clock.h"
#include "common/scoped_value.h"
#include "platform/window/messages/accented_text.h"
#include "platform/window/native/native_window.h"

// In milliseconds. Keys closer together than this belong to one text.
constexpr std::uint64_t kLongestPause = 1000;

static bool IsLetter(const QKeyEvent& press) {
    return !press.text().isEmpty() && press.text()[0].isLetterOrNumber();
}

void FieldBesideDialog::Begin(QWidget& dialog, const NativeWindow& field) {
    // A field within that same window is no field beside it; a pair stored earlier stays as it is.
    if (&dialog == field.m_widget->window()) return;
    m_dialog = &dialog;
    m_field = field.m_handle;
    m_isAfterReading = m_awaitsText = false;
}

void FieldBesideDialog::BeginAfterReading(QWidget& window, const NativeWindow& field, char command) {
    m_command = command;
    m_dialog = &window;
    m_field = field.m_handle;
    m_isAfterReading = m_awaitsText = true;
}

HWND FieldBesideDialog::End() {
    const bool isRunning = std::exchange(m_dialog, nullptr) != nullptr;
    return isRunning && m_isAfterReading ? m_field : nullptr;
}

NativeWindow* FieldBesideDialog::Find(const QWidget& receiver) const {
    // The field is looked up by its handle for each key. A deleted dialog leaves m_dialog null,
    // which matches no receiver.
    NativeWindow* const field = m_dialog == receiver.window() ? NativeWindow::Find(m_field) : nullptr;
    return field && field->m_takesInputAlways && field->m_enabled ? field : nullptr;
}

NativeWindow* FieldBesideDialog::Find(const QWidget& receiver, const QKeyEvent& press) const {
    // A Return that comes late would otherwise answer the dialog.
    constexpr int keys[] = {Qt::Key_Return, Qt::Key_Enter, Qt::Key_Backspace, Qt::Key_Delete,
                            Qt::Key_Left,   Qt::Key_Right, Qt::Key_Home,      Qt::Key_End};
    const bool isText = !press.text().isEmpty() && press.text()[0].isPrint();
    // Many press these alone, to enlarge what is shown.
    const bool beginsText =
        isText && !press.text()[0].isSpace() && press.key() != Qt::Key_Plus && press.key() != Qt::Key_Minus;
    // Qt's codes of letters are those of the capitals, so 'P' matches a typed p, while Shift+P
    // counts as text.
    const bool isCommand = press.key() == m_command && !(press.modifiers() & Qt::ShiftModifier);
    // After a reading, + still goes to the window and 5 to the field. Once BeginText() has been
    // called, + goes to the field too.
    if (m_awaitsText && (isCommand || !beginsText) && FindAccent(press.key()).isNull()) return nullptr;
    const bool isForField = isText || IsEditing(press) || std::ranges::count(keys, press.key()) > 0 ||
                            !FindAccent(press.key()).isNull();
    return isForField ? Find(receiver) : nullptr;
}

bool FieldBesideDialog::IsEditing(const QKeyEvent& press) {
    constexpr QKeySequence::StandardKey keys[] = {QKeySequence::SelectAll, QKeySequence::Cut,
                                                  QKeySequence::Copy, QKeySequence::Paste};
    return std::ranges::any_of(keys, [&](QKeySequence::StandardKey key) { return press.matches(key); });
}

bool LetterForQuestion::Takes(QWidget& receiver, const QKeyEvent& press) {
    constexpr int pause = 300;
    auto* const question = qobject_cast<QMessageBox*>(receiver.window());
    const bool isCommand = press.modifiers() & (Qt::ControlModifier | Qt::AltModifier);
    const bool isEnd =
        press.key() == Qt::Key_Space || press.key() == Qt::Key_Return || press.key() == Qt::Key_Enter;
    // m_isGiving lets the delayed letter through when the timer below sends it.
    if (!question || m_isGiving || isCommand || press.type() != QEvent::KeyPress) return false;
    const std::uint64_t now = GetTickCount64();
    const bool goesOn = now - m_time < kLongestPause;
    // Space and Return count only as the end of a text; pressed alone they answer the question at
    // once.
    if (!IsLetter(press) && !(isEnd && goesOn)) return false;
    m_time = now;
    const int number = ++m_letters;
    if (goesOn) return true;
    // A letter at 5000 with nothing after it is sent at 5300. If another comes at 5200, m_letters
    // is 2 by then, the first is dropped, and the second had no timer at all. The event is cloned
    // because Qt's own is gone by then, and the timer ends with the question.
    QTimer::singleShot(pause, question, [=, this, letter = std::shared_ptr<QKeyEvent>(press.clone())] {
        if (number != m_letters) return;
        const ScopedValue giving(m_isGiving, true);
        QApplication::sendEvent(question, letter.get());
    });
    return true;
}
