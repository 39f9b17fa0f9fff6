// For long work on the main thread beside which the user goes on with some windows.
#pragma once

#include <cstdint>
#include <optional>

#include "platform/window/messages/message.h"

// Delivers what waits for a window and its children, shortcuts included. What is for others waits, or is
// refused at once by those that take no input (CInputBlock).
void ServeWindow(const CWnd* window, UINT first = 0, UINT last = 0);

// For a field that only waits to be read: the user can type there while the window around it is blocked.
void LetUserTypeAlways(const CWnd& field, bool always = true);

// For a window that has just come up by the user's command. What was typed while the program was opening it
// is meant for it.
void GiveEarlyKeysTo(const CWnd& window);

// For a field whose text is typed between other things: who goes from there to a list, or to a button that
// calls ReturnKeyboard, has the keyboard there again, with all selected. Otherwise the next text would be
// lost. What a barcode reader sends while no field for words has the keyboard is for this one, too,
// which gets it with OnLostReading.
void ReturnKeyboardTo(const CWnd& field);
// Null while there is none. It may be hidden, beside live video for example.
CWnd* FindFieldForReadings();
// For the handler of a click, which may have brought another window to the front. Returns whether such a
// field has the keyboard again.
bool ReturnKeyboard();
// For what began at that time, as GetTickCount64 counts.
bool ReturnKeyboard(std::uint64_t start);

// After a reading: until the next click or command, the next text is for that field as well. False when
// somebody may be about to type elsewhere. A letter that is a command in the active window stays one, without
// Shift.
bool ExpectTextFor(const CWnd& field, char command = 0);
// A click or a command has ended that.
void NoteLeftField(HWND field);

// The one that has the keyboard, or has lost it by a click at that time; null for none.
HWND FindLeftField(std::uint64_t start);

// Around a command with several dialogs: such a field has the keyboard again after the last one.
class CKeptKeyboard {
public:
    CKeptKeyboard();
    ~CKeptKeyboard();
    CKeptKeyboard(const CKeptKeyboard&) = delete;
    CKeptKeyboard& operator=(const CKeptKeyboard&) = delete;

private:
    HWND m_field = nullptr;
};

// A window that comes up may do so in the midst of a text. What is typed there is still meant for that field:
// one that always takes text gets it, others refuse the rest, which alone would be another text.
void KeepTextFrom(const CWnd& window, HWND field);
// For a message that only tells something: a name or a number that is typed or read goes on, while Return
// alone closes the message.
void KeepTextFromNotice(const CWnd& window, HWND field);
// That field, or another one that always takes text and that the user was just clicking into.
HWND GetKeptField(const CWnd& window);

// False while another program has the keyboard.
bool HasKeyboard();

// When the keyboard last went to or from one of the program's windows, as GetTickCount64 counts.
std::uint64_t GetLastActivation();

// How often the user has clicked, or pressed a key, in a window that takes no input.
int CountRefusedInput();

// One that isn't the program's own: for files, colours or printing.
bool IsDesktopDialogOpen();

// A menu, or the list of a combo box.
bool IsPopupOpen();
// What it was opened for is gone, or another one has its place.
void ClosePopups();

struct UserPress {
    // As GetTickCount64 counts; the end of it for a button that was held.
    std::uint64_t time;
    // Into a field that the user has neither left nor confirmed since.
    bool isTyping;
};
// The last key or button that the user has pressed, or turn of the wheel, in one of the program's windows.
std::optional<UserPress> GetLastPress();
// When a button of the mouse went down, if no key has since.
std::optional<std::uint64_t> GetStartOfClick();
std::uint64_t GetLastClick();
// For a handler of a key or a click: when it happened. The program may have been busy since, for example with
// the shot that has changed what the user saw.
std::uint64_t GetTimeOfInput();
// Whether what opens or begins now would cut a move in two: a crop that is drawn, a choice in a menu, or a
// text. That many milliseconds after its last key a text counts as ended; a menu that was left open, after
// half a minute.
bool IsUserInAMove(std::uint64_t longestPause);
// The user has asked for the program elsewhere: has started it, opens or drops a file, or logs out. Otherwise
// no window comes to the front while another program has the keyboard.
class CCallToFront {
public:
    CCallToFront() { ++s_calls; }
    ~CCallToFront() { --s_calls; }
    CCallToFront(const CCallToFront&) = delete;
    CCallToFront& operator=(const CCallToFront&) = delete;
    static bool IsCalled() { return s_calls > 0; }

private:
    static inline int s_calls = 0;
};
// Whether a window that came to the front would get the rest of it. Who is in another program's window by now
// has ended it.
bool WouldInterruptUser();
