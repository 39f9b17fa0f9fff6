/*
 * Tells text that arrives as fast keystrokes from a reader apart from a person's typing, by the
 * pauses between keys, and keeps what the field held before. Add and AddComposed measure each
 * pause through GoesOn, which replaces m_time, and hand letters to AddText; the first letter of a
 * text calls Begin, which judges whether the focused widget may have it. NoteRelease shows which
 * letters a person typed meanwhile, and the Get methods split the text by that. EndsText has to be
 * asked before Add gets the same Return, since Add clears m_text.
 */
#include "platform/window/messages/lost_reading.h"

#include <QApplication>
#include <QKeyEvent>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <algorithm>
#include <utility>

#include "common/clock.h"
#include "platform/window/native/native_window.h"
#include "platform/window/native/qt_convert.h"
#include "platform/window/user_beside_work.h"

namespace {

// Nobody types a whole text and Return as fast, nor two letters or one and Return. Wireless readers are slow.
constexpr quint64 kLongestPause = 50;
constexpr quint64 kLongestPauseAfterTwo = 30;
constexpr quint64 kLongestPauseAfterOne = 20;
// Before it. The last letter and the Return of a text may come as fast.
constexpr quint64 kShortestPauseBefore = 200;

}  // namespace

static int GetKeyNumber(const QKeyEvent& event) {
    return event.nativeScanCode() != 0 ? static_cast<int>(event.nativeScanCode()) : event.key();
}

void LostReading::Add(const QKeyEvent& press) {
    m_handledAt = GetTickCount64();
    m_isHeldDown = press.isAutoRepeat();
    // Read before GoesOn, which moves m_time on to this press. The subtraction is unsigned: a
    // press stamped earlier than the last one gives a huge pause and counts as a new start.
    const quint64 pause = press.timestamp() - m_time;
    const bool goesOn = GoesOn(press.timestamp(), kLongestPause);
    m_lastPause = goesOn ? pause : 0;
    const bool isEnd = press.key() == Qt::Key_Return || press.key() == Qt::Key_Enter;
    const bool isText = !press.text().isEmpty() && press.text()[0].isPrint();
    constexpr int changes[] = {Qt::Key_Tab,  Qt::Key_Backtab, Qt::Key_Backspace, Qt::Key_Delete,
                               Qt::Key_Left, Qt::Key_Right,   Qt::Key_Home,      Qt::Key_End};
    // A slow press after letters means a person, and so does a key that edits or moves the caret
    // at any pace. Amid a running text such a key only sets m_hasMoved, and the text stays.
    const bool isTyping = (!goesOn && !m_text.isEmpty()) || std::ranges::count(changes, press.key()) > 0;
    const bool isCommand = press.modifiers() & (Qt::ControlModifier | Qt::AltModifier);
    // Somebody else's, while the reader sends its text.
    if (goesOn && !m_text.isEmpty() && (isTyping || isCommand)) {
        m_hasMoved = true;
        return;
    }
    if (isTyping) NoteTyping(pause);
    // m_letters stays until the next text begins, so GetTypedBesideIt still answers after Return
    // has emptied m_text.
    if (!goesOn || isEnd || isCommand) {
        m_text.clear();
        m_accented.Clear();
    }
    const QString text = m_accented.Add(press);
    for (Letter& letter : m_letters)
        letter.pressesSince += letter.isDown ? 1 : 0;
    if (!isText) return;
    // AddText goes first: at the start of a text it empties m_letters, and the new letter would be
    // lost with them.
    AddText(text);
    m_letters.push_back({GetKeyNumber(press), text});
}

void LostReading::NoteRelease(const QKeyEvent& release) {
    for (Letter& letter : m_letters) {
        if (!letter.isDown || letter.key != GetKeyNumber(release) || release.isAutoRepeat()) continue;
        letter.isDown = false;
        m_hasSeenRelease = true;
    }
}

bool LostReading::IsTypedBesideIt(const Letter& letter) const {
    // A person holds a key across several presses of the reader. With x held while 1 and 2 arrive,
    // x has pressesSince 2 and counts as typed; 1, released after the press of 2, has 1 and
    // belongs to the reading. Before the first release all letters look held down, so none is
    // judged.
    return m_hasSeenRelease && (letter.isDown || letter.pressesSince > 1);
}

QString LostReading::GetTypedBesideIt() const {
    QString typed;
    for (const Letter& letter : m_letters)
        if (IsTypedBesideIt(letter)) typed += letter.text;
    return typed;
}

QString LostReading::GetText() const {
    if (GetTypedBesideIt().isEmpty()) return m_text;
    QString read;
    for (const Letter& letter : m_letters)
        if (!IsTypedBesideIt(letter)) read += letter.text;
    return read;
}

CString LostReading::GetFormerText() const {
    const QString typed = GetTypedBesideIt();
    if (typed.isEmpty()) return m_formerText;
    // The caret counts one for the end of a line.
    QString text = ToQString(m_formerText.String()).replace(QStringLiteral("\r\n"), QStringLiteral("\n"));
    // With "ab" before, the caret at 1 and x typed meanwhile, this gives "axb", and GetFormerCaret
    // gives 2. Without a noted caret the typed letters stand alone.
    text = m_formerCaret < 0 ? typed : text.insert(m_formerCaret, typed);
    return FromQString(text.replace(u'\n', QStringLiteral("\r\n")));
}

int LostReading::GetFormerCaret() const {
    const auto typed = static_cast<int>(GetTypedBesideIt().size());
    return typed > 0 ? std::max(m_formerCaret, 0) + typed : m_formerCaret;
}

void LostReading::AddComposed(const QString& text, quint64 time) {
    // The dead key, and maybe Shift, are between the letters.
    constexpr quint64 mostKeys = 3;
    if (text.isEmpty() || time == 0) return;
    const quint64 pause = time - m_time;
    // Up to 150 ms still continue the text here.
    if (!GoesOn(time, mostKeys * kLongestPause)) {
        if (!m_text.isEmpty()) NoteTyping(pause);
    }
    AddText(text);
}

// The last letter came so long before.
void LostReading::NoteTyping(quint64 pause) {
    m_text.clear();
    m_hasMoved = false;
    m_typedField = QApplication::focusWidget();
    // Dates the typing back to the previous key, from which the ten seconds of IsTypedInto run:
    // after a pause of 4 s there are 6 left, after one of 30 s none.
    m_typingTime = GetTickCount64() - pause;
}

bool LostReading::IsTypedInto(const QWidget& field) const {
    constexpr std::uint64_t timeToGoOn = 10'000;
    return m_typedField == &field && GetTickCount64() - m_typingTime < timeToGoOn;
}

bool LostReading::GoesOn(quint64 time, quint64 longestPause) {
    const quint64 pause = time - std::exchange(m_time, time);
    const bool goesOn = time != 0 && pause <= longestPause;
    // A new start soon after the last key looks like typing: a pause of 120 ms sets m_isTyped, one
    // of 500 ms clears it.
    if (!goesOn) m_isTyped = pause < kShortestPauseBefore;
    return goesOn;
}

// Has to run before the letter reaches its field, because Begin and GoOnElsewhere keep what the
// field holds at that moment as its former text.
void LostReading::AddText(const QString& text) {
    const bool hasMoved = std::exchange(m_hasMoved, false);
    if (m_text.isEmpty()) {
        m_letters.clear();
        m_hasSeenRelease = false;
    }
    if (m_text.isEmpty())
        Begin();
    else if (hasMoved)
        GoOnElsewhere();
    m_text += text;
}

static CString GetTextOf(const QWidget& field) {
    if (const NativeWindow* window = NativeWindow::FromWidget(&field))
        return CWnd::FromHandle(window->m_handle)->GetWindowText();
    const auto* edit = qobject_cast<const QLineEdit*>(&field);
    return edit ? FromQString(edit->text()) : CString();
}

static bool IsForReadings(const QWidget& field) {
    const NativeWindow* const window = NativeWindow::FromWidget(&field);
    const CWnd* const wanted = FindFieldForReadings();
    return window && wanted && wanted->m_hWnd == window->m_handle;
}

static bool IsForNumbers(const QWidget& field) {
    const NativeWindow* const window = NativeWindow::FromWidget(&field);
    if (!window) return false;
    // The low style bits differ in meaning between window classes, so ES_NUMBER counts only for a
    // line edit.
    const bool takesDigitsOnly = qobject_cast<const QLineEdit*>(&field) && window->m_style & ES_NUMBER;
    return takesDigitsOnly || CWnd::FromHandle(window->m_handle)->IsNumberField();
}

bool IsTextField(const QWidget& widget) {
    // Clicks reach the inner part of a field with several lines.
    const QWidget* const field = widget.focusProxy() ? widget.focusProxy() : &widget;
    return field->testAttribute(Qt::WA_InputMethodEnabled) && !qobject_cast<const QAbstractItemView*>(field);
}

// A field types on under its list of names. Any other list or menu keeps the keys.
static QWidget* FindTypedWidget() {
    const QWidget* const popup = QApplication::activePopupWidget();
    return popup ? popup->focusProxy() : QApplication::focusWidget();
}

// Negative where a text would take the place of the selected one.
static int FindCaret(const QWidget& field) {
    if (const auto* line = qobject_cast<const QLineEdit*>(&field))
        return line->hasSelectedText() ? -1 : line->cursorPosition();
    const auto* const lines = qobject_cast<const QPlainTextEdit*>(&field);
    return !lines || lines->textCursor().hasSelection() ? -1 : lines->textCursor().position();
}

// Somebody else's, whoever has clicked there. Where all was deleted, the field waits for it.
bool LostReading::JoinsTypedText(const QWidget& field) const {
    return m_formerCaret >= 0 && !GetTextOf(field).IsEmpty();
}

// Somebody gives it another name just now, as a new folder.
static bool IsEntryOfList(const QWidget* focus) {
    const QWidget* around = focus && IsTextField(*focus) ? focus->parentWidget() : nullptr;
    while (around && !qobject_cast<const QAbstractItemView*>(around))
        around = around->parentWidget();
    return around != nullptr;
}

// In a dialog for files.
static QLineEdit* FindNameBeside(const QWidget* list) {
    return list ? list->window()->findChild<QLineEdit*>(QStringLiteral("fileNameEdit")) : nullptr;
}

// Later the keyboard may come back to a field, which then gets the rest only.
void LostReading::Begin() {
    QWidget* const focus = FindTypedWidget();
    m_list = qobject_cast<QAbstractItemView*>(focus);
    const bool isInField = focus && IsTextField(*focus);
    // A question that has been answered leaves the window that was used before it.
    std::erase_if(m_uses, [](const Use& use) { return !use.window; });
    const bool isUsed = (focus && !m_uses.empty() && m_uses.back().field == focus) || IsEntryOfList(focus);
    const bool isInOther = isInField && !IsForReadings(*focus);
    m_isInNumbers = isInOther && IsForNumbers(*focus);
    m_formerCaret = isInOther && m_typedField == focus ? FindCaret(*focus) : -1;
    // Needs m_formerCaret from the line before. In a field not meant for readings, the text is
    // lost if the field wasn't the last one used or holds somebody's typing: after "ab" with the
    // caret at 2 it is lost, but once "ab" is deleted the used field takes it.
    m_isLost = !isInField || m_isInNumbers || (isInOther && (!isUsed || JoinsTypedText(*focus)));
    m_isInItsField = isInField && !isInOther;
    m_otherField = isInOther && m_isLost ? focus : nullptr;
    m_formerText = m_otherField || m_isInItsField ? GetTextOf(*focus) : CString();
    m_formerRow = m_list ? m_list->selectionModel()->selectedRows().value(0) : QModelIndex();
    if (const QLineEdit* const name = FindNameBeside(m_list)) m_formerText = FromQString(name->text());
}

void LostReading::GoOnElsewhere() {
    if (!m_isLost && !m_isInItsField) return;
    m_isLost = true;
    m_isInItsField = false;
    QWidget* const focus = FindTypedWidget();
    // The former text of the field already noted is known; read again, it could hold part of the
    // reading.
    if (!focus || !IsTextField(*focus) || IsForReadings(*focus) || focus == m_otherField) return;
    m_isInNumbers = IsForNumbers(*focus);
    m_otherField = focus;
    m_formerText = GetTextOf(*focus);
}

void LostReading::RestoreList() const {
    QLineEdit* const name = FindNameBeside(m_list);
    if (!name) return;
    // The row goes first, because selecting it can put its file name into the name field; the
    // former name has to be written last.
    m_formerRow.isValid() ? m_list->setCurrentIndex(m_formerRow) : m_list->clearSelection();
    name->setText(ToQString(m_formerText.String()));
}

void LostReading::NoteUse(const QWidget& widget, quint64 time) {
    // Use within 50 ms of the last key is taken for somebody beside the running text, which then
    // goes on. A time of 0 ends the text.
    m_hasMoved = time != 0 && time - m_time <= kLongestPause;
    // What comes next is no more of the last text.
    if (!m_hasMoved) m_text.clear();
    m_typedField.clear();
    if (widget.window()->windowType() == Qt::Popup) return;
    const bool isAgain = !m_uses.empty() && m_uses.back().window == widget.window();
    QPointer<QWidget> field = isAgain ? m_uses.back().field : nullptr;
    if (IsTextField(widget))
        field = widget.focusProxy() ? widget.focusProxy() : const_cast<QWidget*>(&widget);
    // Each window is listed once, the last used at the end, where Begin looks.
    std::erase_if(m_uses, [&](const Use& use) { return use.window == widget.window(); });
    m_uses.push_back({widget.window(), field});
}

bool LostReading::IsGoingOn(const QInputEvent* event) const {
    // Somebody who holds a key down may use the mouse with it.
    if (m_text.isEmpty() || m_isHeldDown) return false;
    // Without an event, the time since Add last ran decides.
    return event ? event->timestamp() >= m_time && event->timestamp() - m_time <= kLongestPause
                 : GetTickCount64() - m_handledAt <= kLongestPause;
}

bool LostReading::EndsText(const QKeyEvent& press) const {
    const bool isEnd = press.key() == Qt::Key_Return || press.key() == Qt::Key_Enter;
    const quint64 longest = m_text.size() > 2    ? kLongestPause
                            : m_text.size() == 2 ? kLongestPauseAfterTwo
                                                 : kLongestPauseAfterOne;
    constexpr qsizetype longestTyped = 3;
    // Up to three letters begun within 200 ms of an earlier key count as typed. Two letters must
    // also follow each other quickly: "12" with 40 ms between them and Return 10 ms later is no
    // reading, with 25 ms it is.
    return isEnd && !(m_isTyped && m_text.size() <= longestTyped) && !m_text.isEmpty() &&
           press.timestamp() - m_time <= longest && (m_text.size() != 2 || m_lastPause <= longest);
}
