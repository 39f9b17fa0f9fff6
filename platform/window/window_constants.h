// States, keys and codes that windows and their messages use; the styles are in window_styles.h.
#pragma once

#include <cstdint>

#include "platform/window/window_styles.h"

// A frame that shows the document's name before its own title.
constexpr std::uint32_t FWS_ADDTOTITLE = 0x00008000;

// Values for ShowWindow and for showCmd in a WINDOWPLACEMENT. The enum is unscoped, so they turn
// into int or uint32_t without a cast. SW_SHOWMAXIMIZED and SW_MAXIMIZE are both 3, so a switch
// can't have a case for each.
enum ShowCommand : int {
    SW_HIDE = 0,
    SW_SHOWNORMAL = 1,
    SW_SHOWMINIMIZED = 2,
    SW_SHOWMAXIMIZED = 3,
    SW_MAXIMIZE = 3,
    // Shows the window at its restored size without activating it; SW_SHOWNA also leaves the
    // activation alone, but keeps the present size and state.
    SW_SHOWNOACTIVATE = 4,
    SW_SHOW = 5,
    SW_MINIMIZE = 6,
    SW_SHOWMINNOACTIVE = 7,
    SW_SHOWNA = 8,
    SW_RESTORE = 9,
    SW_SHOWDEFAULT = 10,
};

// Bits to combine. The first three switch off arguments of SetWindowPos: with SWP_NOMOVE |
// SWP_NOZORDER (0x0006) x, y and insertAfter are ignored and only the size changes.
constexpr std::uint32_t SWP_NOSIZE = 0x0001;
constexpr std::uint32_t SWP_NOMOVE = 0x0002;
constexpr std::uint32_t SWP_NOZORDER = 0x0004;
constexpr std::uint32_t SWP_NOREDRAW = 0x0008;
constexpr std::uint32_t SWP_NOACTIVATE = 0x0010;
// Needed after a change of style that alters the border, since the frame is otherwise not worked
// out again.
constexpr std::uint32_t SWP_FRAMECHANGED = 0x0020;
constexpr std::uint32_t SWP_SHOWWINDOW = 0x0040;
constexpr std::uint32_t SWP_HIDEWINDOW = 0x0080;
constexpr std::uint32_t SWP_NOOWNERZORDER = 0x0200;

// Bits to combine; the default of RedrawWindow is 0x0001 | 0x0100 | 0x0004 = 0x0105. RDW_ERASE has
// an effect only together with RDW_INVALIDATE.
constexpr std::uint32_t RDW_INVALIDATE = 0x0001;
constexpr std::uint32_t RDW_ERASE = 0x0004;
constexpr std::uint32_t RDW_VALIDATE = 0x0008;
constexpr std::uint32_t RDW_NOERASE = 0x0020;
constexpr std::uint32_t RDW_ALLCHILDREN = 0x0080;
constexpr std::uint32_t RDW_UPDATENOW = 0x0100;
constexpr std::uint32_t RDW_FRAME = 0x0400;

// WM_SIZE, wParam.
constexpr std::uint32_t SIZE_RESTORED = 0;
constexpr std::uint32_t SIZE_MINIMIZED = 1;
constexpr std::uint32_t SIZE_MAXIMIZED = 2;

// WM_ACTIVATE, low word of wParam.
constexpr std::uint32_t WA_INACTIVE = 0;
constexpr std::uint32_t WA_ACTIVE = 1;
// Activated by a mouse click. To learn whether a window becomes active, compare with WA_INACTIVE,
// because a test for WA_ACTIVE misses this case.
constexpr std::uint32_t WA_CLICKACTIVE = 2;

// Results of WM_MOUSEACTIVATE.
constexpr int MA_ACTIVATE = 1;
// The forms with EAT also discard the mouse message that caused the activation, so the click does
// nothing else.
constexpr int MA_ACTIVATEANDEAT = 2;
constexpr int MA_NOACTIVATE = 3;
constexpr int MA_NOACTIVATEANDEAT = 4;

// Results of WM_NCHITTEST.
constexpr int HTNOWHERE = 0;
constexpr int HTCLIENT = 1;
constexpr int HTCAPTION = 2;
constexpr int HTSYSMENU = 3;
constexpr int HTMENU = 5;
constexpr int HTHSCROLL = 6;
constexpr int HTVSCROLL = 7;
constexpr int HTBORDER = 18;

// WM_SYSCOMMAND, wParam.
constexpr std::uint32_t SC_SIZE = 0xF000;
// The system uses the low four bits of wParam for itself, so mask before comparing: 0xF063 &
// 0xFFF0 = 0xF060, which is SC_CLOSE.
constexpr std::uint32_t SC_MINIMIZE = 0xF020;
constexpr std::uint32_t SC_MAXIMIZE = 0xF030;
constexpr std::uint32_t SC_CLOSE = 0xF060;
constexpr std::uint32_t SC_KEYMENU = 0xF100;
constexpr std::uint32_t SC_RESTORE = 0xF120;

// WM_HSCROLL and WM_VSCROLL, low word of wParam. LEFT is UP and RIGHT is DOWN.
constexpr std::uint32_t SB_LINEUP = 0;
constexpr std::uint32_t SB_LINELEFT = 0;
constexpr std::uint32_t SB_LINEDOWN = 1;
constexpr std::uint32_t SB_LINERIGHT = 1;
constexpr std::uint32_t SB_PAGEUP = 2;
constexpr std::uint32_t SB_PAGELEFT = 2;
constexpr std::uint32_t SB_PAGEDOWN = 3;
constexpr std::uint32_t SB_PAGERIGHT = 3;
// Sent when the user lets go of the thumb, while SB_THUMBTRACK comes repeatedly during the drag.
// The position argument has a meaning only with these two codes.
constexpr std::uint32_t SB_THUMBPOSITION = 4;
constexpr std::uint32_t SB_THUMBTRACK = 5;
constexpr std::uint32_t SB_TOP = 6;
constexpr std::uint32_t SB_LEFT = 6;
constexpr std::uint32_t SB_BOTTOM = 7;
constexpr std::uint32_t SB_RIGHT = 7;
constexpr std::uint32_t SB_ENDSCROLL = 8;
// Which scroll bar of a window.
constexpr int SB_HORZ = 0;
// These are numbers, not bits: SB_HORZ | SB_VERT is 1, the vertical bar alone. Both bars together
// need SB_BOTH.
constexpr int SB_VERT = 1;
constexpr int SB_CTL = 2;
constexpr int SB_BOTH = 3;

// Keys and buttons held during a mouse message.
constexpr std::uint32_t MK_LBUTTON = 0x0001;
// Bits, to be tested with &: the left button with Ctrl held gives 0x0009.
constexpr std::uint32_t MK_RBUTTON = 0x0002;
constexpr std::uint32_t MK_SHIFT = 0x0004;
constexpr std::uint32_t MK_CONTROL = 0x0008;
constexpr std::uint32_t MK_MBUTTON = 0x0010;
// One notch of the wheel. Finer devices send less, so add up the deltas: three of 40 make a notch,
// but each divided by 120 on its own gives 0.
constexpr int WHEEL_DELTA = 120;

// Letters and digits are their own upper-case character: 'S', '0'.
enum VirtualKey : int {
    VK_LBUTTON = 0x01,
    VK_RBUTTON = 0x02,
    VK_MBUTTON = 0x04,
    VK_BACK = 0x08,
    VK_TAB = 0x09,
    VK_CLEAR = 0x0C,
    VK_RETURN = 0x0D,
    VK_SHIFT = 0x10,
    VK_CONTROL = 0x11,
    VK_MENU = 0x12,  // Alt
    VK_PAUSE = 0x13,
    VK_CAPITAL = 0x14,
    VK_ESCAPE = 0x1B,
    VK_SPACE = 0x20,
    VK_PRIOR = 0x21,
    VK_NEXT = 0x22,
    VK_END = 0x23,
    VK_HOME = 0x24,
    VK_LEFT = 0x25,
    VK_UP = 0x26,
    VK_RIGHT = 0x27,
    VK_DOWN = 0x28,
    VK_SNAPSHOT = 0x2C,
    VK_INSERT = 0x2D,
    VK_DELETE = 0x2E,
    VK_HELP = 0x2F,
    VK_LWIN = 0x5B,
    VK_RWIN = 0x5C,
    VK_APPS = 0x5D,
    // The ten digits follow one another, so 5 is 0x60 + 5 = 0x65. The 5 of the main keyboard is
    // another key, '5' or 0x35.
    VK_NUMPAD0 = 0x60,
    VK_NUMPAD9 = 0x69,
    VK_MULTIPLY = 0x6A,
    VK_ADD = 0x6B,
    VK_SEPARATOR = 0x6C,
    VK_SUBTRACT = 0x6D,
    VK_DECIMAL = 0x6E,
    VK_DIVIDE = 0x6F,
    // Function keys are consecutive too: F12 is 0x70 + 11 = 0x7B, and F24 is 0x70 + 23 = 0x87.
    VK_F1 = 0x70,
    VK_F2 = 0x71,
    VK_F3 = 0x72,
    VK_F4 = 0x73,
    VK_F5 = 0x74,
    VK_F6 = 0x75,
    VK_F7 = 0x76,
    VK_F8 = 0x77,
    VK_F9 = 0x78,
    VK_F10 = 0x79,
    VK_F11 = 0x7A,
    VK_F12 = 0x7B,
    VK_F24 = 0x87,
    VK_NUMLOCK = 0x90,
    VK_SCROLL = 0x91,
    // The characters beside these keys are those of the US layout; other layouts put different
    // ones there. Take typed text from OnChar.
    VK_OEM_1 = 0xBA,     // ; :
    VK_OEM_PLUS = 0xBB,  // + on the main keyboard
    VK_OEM_COMMA = 0xBC,
    VK_OEM_MINUS = 0xBD,
    VK_OEM_PERIOD = 0xBE,
    VK_OEM_2 = 0xBF,    // / ?
    VK_OEM_3 = 0xC0,    // ` ~
    VK_OEM_4 = 0xDB,    // [ {
    VK_OEM_5 = 0xDC,    // backslash
    VK_OEM_6 = 0xDD,    // ] }
    VK_OEM_7 = 0xDE,    // ' "
    VK_OEM_102 = 0xE2,  // < >
};

// Zero marks a separator, so no command can have this number.
constexpr std::uint32_t ID_SEPARATOR = 0;
constexpr std::uint32_t IDOK = 1;
constexpr std::uint32_t IDCANCEL = 2;
constexpr std::uint32_t IDABORT = 3;
constexpr std::uint32_t IDRETRY = 4;
constexpr std::uint32_t IDIGNORE = 5;
constexpr std::uint32_t IDYES = 6;
constexpr std::uint32_t IDNO = 7;
constexpr std::uint32_t IDCLOSE = 8;
constexpr std::uint32_t IDHELP = 9;

// Commands and controls that frames and the application know by themselves.
constexpr std::uint32_t AFX_IDW_PANE_FIRST = 59648;  // the view inside a frame
// WM_COMMAND carries the number in the low word of wParam, so it must stay below 65536. The
// program's own numbers must not collide with these.
constexpr std::uint32_t AFX_IDW_STATUS_BAR = 59393;
constexpr std::uint32_t ID_FILE_NEW = 57600;
constexpr std::uint32_t ID_FILE_OPEN = 57601;
constexpr std::uint32_t ID_FILE_CLOSE = 57602;
constexpr std::uint32_t ID_FILE_SAVE = 57603;
constexpr std::uint32_t ID_FILE_SAVE_AS = 57604;
constexpr std::uint32_t ID_FILE_PAGE_SETUP = 57605;
constexpr std::uint32_t ID_FILE_PRINT_SETUP = 57606;
constexpr std::uint32_t ID_FILE_PRINT = 57607;
constexpr std::uint32_t ID_EDIT_CLEAR = 57632;
constexpr std::uint32_t ID_EDIT_COPY = 57634;
constexpr std::uint32_t ID_EDIT_CUT = 57635;
constexpr std::uint32_t ID_EDIT_PASTE = 57637;
constexpr std::uint32_t ID_EDIT_SELECT_ALL = 57642;
constexpr std::uint32_t ID_EDIT_UNDO = 57643;
constexpr std::uint32_t ID_EDIT_REDO = 57644;
constexpr std::uint32_t ID_WINDOW_NEW = 57648;
constexpr std::uint32_t ID_APP_ABOUT = 57664;
constexpr std::uint32_t ID_APP_EXIT = 57665;
constexpr std::uint32_t ID_HELP_INDEX = 57666;
constexpr std::uint32_t ID_HELP_FINDER = 57667;
