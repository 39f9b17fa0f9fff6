/*
 * Translates key codes in both directions, by arithmetic where both sets run in step and by two
 * tables elsewhere. VirtualKeyOf() tries the keypad, then digits, letters and function keys, then
 * the scan code, and the general table last. QtKeyOf() has only the code to go by, so it can't
 * give back the keypad modifier or the character that was typed.
 */
#include "platform/window/messages/virtual_keys.h"

#include <QKeyEvent>

#include "platform/window/window_constants.h"

namespace {

struct KeyPair {
    int qtKey;
    UINT virtualKey;
};
// Several Qt keys share one code, and QtKeyOf() takes the first row that fits. So VK_TAB becomes
// Key_Tab and not Key_Backtab, and VK_OEM_PLUS becomes Key_Plus and not Key_Equal. A new row for a
// shared code belongs below the one that should come back.
constexpr KeyPair kKeys[] = {
    {Qt::Key_Backspace, VK_BACK},
    {Qt::Key_Tab, VK_TAB},
    {Qt::Key_Backtab, VK_TAB},
    {Qt::Key_Clear, VK_CLEAR},
    {Qt::Key_Return, VK_RETURN},
    {Qt::Key_Enter, VK_RETURN},
    {Qt::Key_Shift, VK_SHIFT},
    {Qt::Key_Control, VK_CONTROL},
    {Qt::Key_Alt, VK_MENU},
    {Qt::Key_AltGr, VK_MENU},
    {Qt::Key_Pause, VK_PAUSE},
    {Qt::Key_CapsLock, VK_CAPITAL},
    {Qt::Key_Escape, VK_ESCAPE},
    {Qt::Key_Space, VK_SPACE},
    {Qt::Key_PageUp, VK_PRIOR},
    {Qt::Key_PageDown, VK_NEXT},
    {Qt::Key_End, VK_END},
    {Qt::Key_Home, VK_HOME},
    {Qt::Key_Left, VK_LEFT},
    {Qt::Key_Up, VK_UP},
    {Qt::Key_Right, VK_RIGHT},
    {Qt::Key_Down, VK_DOWN},
    {Qt::Key_Print, VK_SNAPSHOT},
    {Qt::Key_Insert, VK_INSERT},
    {Qt::Key_Delete, VK_DELETE},
    {Qt::Key_Help, VK_HELP},
    {Qt::Key_Meta, VK_LWIN},
    {Qt::Key_Menu, VK_APPS},
    {Qt::Key_NumLock, VK_NUMLOCK},
    {Qt::Key_ScrollLock, VK_SCROLL},
    {Qt::Key_Semicolon, VK_OEM_1},
    {Qt::Key_Colon, VK_OEM_1},
    {Qt::Key_Plus, VK_OEM_PLUS},
    {Qt::Key_Equal, VK_OEM_PLUS},
    {Qt::Key_Comma, VK_OEM_COMMA},
    {Qt::Key_Minus, VK_OEM_MINUS},
    {Qt::Key_Underscore, VK_OEM_MINUS},
    {Qt::Key_Period, VK_OEM_PERIOD},
    {Qt::Key_Slash, VK_OEM_2},
    {Qt::Key_Question, VK_OEM_2},
    {Qt::Key_QuoteLeft, VK_OEM_3},
    {Qt::Key_AsciiTilde, VK_OEM_3},
    {Qt::Key_BracketLeft, VK_OEM_4},
    {Qt::Key_BraceLeft, VK_OEM_4},
    {Qt::Key_Backslash, VK_OEM_5},
    {Qt::Key_Bar, VK_OEM_5},
    {Qt::Key_BracketRight, VK_OEM_6},
    {Qt::Key_BraceRight, VK_OEM_6},
    {Qt::Key_Apostrophe, VK_OEM_7},
    {Qt::Key_QuoteDbl, VK_OEM_7},
    {Qt::Key_Less, VK_OEM_102},
    {Qt::Key_Greater, VK_OEM_102},
};
// Only for keys with the keypad modifier: + is VK_ADD here and VK_OEM_PLUS in the table above.
constexpr KeyPair kKeypad[] = {
    {Qt::Key_Asterisk, VK_MULTIPLY}, {Qt::Key_Plus, VK_ADD},      {Qt::Key_Minus, VK_SUBTRACT},
    {Qt::Key_Period, VK_DECIMAL},    {Qt::Key_Comma, VK_DECIMAL}, {Qt::Key_Slash, VK_DIVIDE},
};

}  // namespace

UINT VirtualKeyOf(const QKeyEvent& event) {
    const int key = event.key();
    // Keypad keys found neither here nor in kKeypad, such as Enter or an arrow, go on to the
    // general rules below.
    if (event.modifiers() & Qt::KeypadModifier) {
        if (key >= Qt::Key_0 && key <= Qt::Key_9) return VK_NUMPAD0 + static_cast<UINT>(key - Qt::Key_0);
        for (const KeyPair& pair : kKeypad)
            if (pair.qtKey == key) return pair.virtualKey;
    }
    // For these, both sets use the ASCII code of the digit or capital letter.
    if ((key >= Qt::Key_0 && key <= Qt::Key_9) || (key >= Qt::Key_A && key <= Qt::Key_Z))
        return static_cast<UINT>(key);
    if (key >= Qt::Key_F1 && key <= Qt::Key_F24) return VK_F1 + static_cast<UINT>(key - Qt::Key_F1);
    // Qt names the character of a digit key: the upper one with Shift, and in French always a sign or an
    // accented letter. On X11 the scan code tells the digit. Plus and minus stay what they are, since they
    // zoom.
    const quint32 code = event.nativeScanCode();
    const bool zooms = key == Qt::Key_Plus || key == Qt::Key_Minus || key == Qt::Key_Equal;
    // Codes 10 to 18 are the digits 1 to 9, and 19 gives 10 % 10, thus 0. This must come before
    // the table: a quotation mark typed with code 12 is the digit 3, not VK_OEM_7.
    if (code >= 10 && code <= 19 && !zooms) return '0' + (code - 9) % 10;
    for (const KeyPair& pair : kKeys)
        if (pair.qtKey == key) return pair.virtualKey;
    return 0;
}

int QtKeyOf(UINT virtualKey) {
    // VK_NUMPAD5 and the 5 of the main row both become Key_5.
    if (virtualKey >= VK_NUMPAD0 && virtualKey <= VK_NUMPAD9)
        return Qt::Key_0 + static_cast<int>(virtualKey - VK_NUMPAD0);
    if (virtualKey >= VK_F1 && virtualKey <= VK_F24) return Qt::Key_F1 + static_cast<int>(virtualKey - VK_F1);
    for (const KeyPair& pair : kKeys)
        if (pair.virtualKey == virtualKey) return pair.qtKey;
    for (const KeyPair& pair : kKeypad)
        if (pair.virtualKey == virtualKey) return pair.qtKey;
    // Right for letters and digits, whose codes are equal. An unknown code also comes back
    // unchanged, so the result may be no key of Qt.
    return static_cast<int>(virtualKey);
}
