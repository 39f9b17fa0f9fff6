// A barcode reader types a text and ends it with Return, wherever the keyboard is. This notices one that is
// for no other field than the one for readings: those for words only mean one once somebody has clicked into
// them, and never beside what was typed there. The translator tells it of each key and click that come from
// the desktop.
#pragma once

#include <QAbstractItemView>
#include <QPersistentModelIndex>
#include <QPointer>
#include <QString>
#include <QWidget>
#include <cstdint>
#include <vector>

#include "platform/window/messages/accented_text.h"
#include "platform/window/window.h"

class QInputEvent;
class QKeyEvent;

// Also its inner part.
bool IsTextField(const QWidget& widget);

class LostReading {
public:
    void Add(const QKeyEvent& press);
    void NoteRelease(const QKeyEvent& release);
    // What a dead key and others have become in a field, with the time of the last one.
    void AddComposed(const QString& text, quint64 time);
    // Somebody clicks there, maybe while another one reads a text.
    void NoteUse(const QWidget& widget, quint64 time = 0);
    // A field gets the last letter, though it has no keyboard.
    void FindField() { m_isLost &= m_text.size() > 1; }
    // Its next letter or its end follows at once. The event would come between them; null asks for this
    // moment.
    bool IsGoingOn(const QInputEvent* event = nullptr) const;
    // Wherever it goes.
    bool EndsText(const QKeyEvent& press) const;
    // Whether this key ends one.
    bool IsEndedBy(const QKeyEvent& press) const { return m_isLost && EndsText(press); }
    // The same for one that the field for readings has got by itself.
    bool IsEndedInItsField(const QKeyEvent& press) const { return m_isInItsField && EndsText(press); }

    // No number is read there, whoever has use for the text.
    bool IsInNumbers() const { return m_isInNumbers; }

    // Without the letters that somebody has typed meanwhile.
    QString GetText() const;
    // That has got the letters. Null without one.
    QWidget* GetOtherField() const { return m_otherField; }
    // Its letters have chosen another file in a dialog of Qt's.
    void RestoreList() const;
    // What stood in the field before, with what somebody has typed there since.
    CString GetFormerText() const;
    // Behind that; negative when all of it is to be selected.
    int GetFormerCaret() const;
    // Somebody may go on typing there.
    bool IsTypedInto(const QWidget& field) const;

private:
    bool GoesOn(quint64 time, quint64 longestPause);
    void AddText(const QString& text);
    void Begin();
    // Somebody has clicked meanwhile.
    void GoOnElsewhere();
    void NoteTyping(quint64 pause);
    bool JoinsTypedText(const QWidget& field) const;
    // A reader lets go of each key before it presses the next one. A person's stays down for several of
    // those.
    struct Letter {
        int key;
        QString text;
        bool isDown = true;
        int pressesSince = 0;
    };
    bool IsTypedBesideIt(const Letter& letter) const;
    QString GetTypedBesideIt() const;

    QString m_text;
    // Of that text, unless an accent was composed.
    std::vector<Letter> m_letters;
    bool m_hasSeenRelease = false;
    bool m_isLost = false;
    // The keyboard may be elsewhere since the last letter.
    bool m_hasMoved = false;
    bool m_isInItsField = false;
    bool m_isInNumbers = false;
    quint64 m_time = 0;
    // When that last key was handled, which may be later.
    std::uint64_t m_handledAt = 0;
    bool m_isHeldDown = false;
    // Before its last letter.
    quint64 m_lastPause = 0;
    // By hand.
    bool m_isTyped = false;
    AccentedText m_accented;
    QPointer<QWidget> m_otherField;
    QPointer<QAbstractItemView> m_list;
    QPersistentModelIndex m_formerRow;
    CString m_formerText;
    int m_formerCaret = -1;
    // By hand, since the last click.
    QPointer<QWidget> m_typedField;
    std::uint64_t m_typingTime = 0;
    // That somebody has clicked in, the last one at the end.
    struct Use {
        QPointer<QWidget> window;
        // For texts. Whoever looks for a folder there, or goes on with Tab, doesn't mean the one that has the
        // keyboard.
        QPointer<QWidget> field;
    };
    std::vector<Use> m_uses;
};
