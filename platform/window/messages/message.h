// Window messages: their numbers, what travels with them, and the calls that send and post them.
#pragma once

#include <cstdint>

#include "platform/window/geometry.h"

class CWnd;
class CDC;

using UINT = std::uint32_t;
using WPARAM = std::uintptr_t;
using LPARAM = std::intptr_t;
using LRESULT = std::intptr_t;

// Names a window. It is never used again for another one, so a handle that outlived its window is harmless.
using HWND = struct WindowHandle*;

constexpr std::uint16_t LOWORD(std::uintptr_t value) {
    return static_cast<std::uint16_t>(value);
}
constexpr std::uint16_t HIWORD(std::uintptr_t value) {
    return static_cast<std::uint16_t>(value >> 16);
}
constexpr WPARAM MAKEWPARAM(unsigned low, unsigned high) {
    return (low & 0xFFFF) | (high & 0xFFFF) << 16;
}
constexpr LPARAM MAKELPARAM(int low, int high) {
    return static_cast<std::int32_t>(MAKEWPARAM(static_cast<unsigned>(low), static_cast<unsigned>(high)));
}
// Signed coordinates out of a mouse message.
constexpr CPoint PointFromParameter(LPARAM lParam) {
    return {static_cast<std::int16_t>(LOWORD(static_cast<std::uintptr_t>(lParam))),
            static_cast<std::int16_t>(HIWORD(static_cast<std::uintptr_t>(lParam)))};
}
template <class Type>
LPARAM ToParameter(Type* pointer) {
    return reinterpret_cast<LPARAM>(pointer);
}
template <class Type>
Type* FromParameter(std::uintptr_t parameter) {
    return reinterpret_cast<Type*>(parameter);
}
template <class Type>
Type* FromParameter(std::intptr_t parameter) {
    return reinterpret_cast<Type*>(parameter);
}

// A message on its way. `hwnd` is null for one that was posted to the thread.
struct MSG {
    HWND hwnd = nullptr;
    UINT message = 0;
    WPARAM wParam = 0;
    LPARAM lParam = 0;
    std::uint32_t time = 0;  // milliseconds, as GetTickCount() counts
    CPoint pt;               // the mouse on the screen
};

// From any thread. Posting to a window that is gone returns false and does nothing else; sending from another
// thread waits until the main thread has answered.
bool PostMessage(HWND window, UINT message, WPARAM wParam = 0, LPARAM lParam = 0);
LRESULT SendMessage(HWND window, UINT message, WPARAM wParam = 0, LPARAM lParam = 0);
// The same number for the same name in all processes of the user; between 0xC000 and 0xFFFF.
UINT RegisterWindowMessage(const char* name);
// Ends the innermost message loop; each loop around it sees the request too.
void PostQuitMessage(int exitCode);

// A loop of one's own inside a handler, to track the mouse for example. Input, posted messages and timers are
// taken one by one; what is not passed to DispatchMessage is dropped. What still waits when the loop ends is
// delivered next.
//
//     SetCapture();
//     MSG message;
//     while (GetCapture() == this && GetMessage(message)) {
//         if (message.message == WM_LBUTTONUP) break;
//         DispatchMessage(message);
//     }
//     ReleaseCapture();
//
// GetMessage waits and returns false for a request to quit, which it leaves for the loops outside.
// Both see only messages of `window` and its children when one is given, and only those from `first` to
// `last`.
bool GetMessage(MSG& message, const CWnd* window = nullptr, UINT first = 0, UINT last = 0);
enum class Peek { Leave, Remove };
bool PeekMessage(MSG& message, const CWnd* window = nullptr, UINT first = 0, UINT last = 0,
                 Peek peek = Peek::Remove);
LRESULT DispatchMessage(const MSG& message);
// Paints what waits to be painted and lets nothing else happen.
void DispatchPaintMessages();
// For a long wait on the main thread: also answers the desktop, which would otherwise call the program hung.
// Input, posted messages and timers are kept for later. False on other threads, which have no windows.
bool KeepWindowsAlive();

constexpr UINT WM_NULL = 0x0000;
constexpr UINT WM_CREATE = 0x0001;
constexpr UINT WM_DESTROY = 0x0002;
constexpr UINT WM_MOVE = 0x0003;
constexpr UINT WM_SIZE = 0x0005;
constexpr UINT WM_ACTIVATE = 0x0006;
constexpr UINT WM_SETFOCUS = 0x0007;
constexpr UINT WM_KILLFOCUS = 0x0008;
constexpr UINT WM_ENABLE = 0x000A;
constexpr UINT WM_SETREDRAW = 0x000B;
constexpr UINT WM_SETTEXT = 0x000C;
// The same for a field's former text, which is selected then.
constexpr UINT WM_TAKEBACKTEXT = 0x03FF;
constexpr UINT WM_GETTEXT = 0x000D;
constexpr UINT WM_GETTEXTLENGTH = 0x000E;
constexpr UINT WM_PAINT = 0x000F;
constexpr UINT WM_CLOSE = 0x0010;
constexpr UINT WM_QUIT = 0x0012;
constexpr UINT WM_ERASEBKGND = 0x0014;
constexpr UINT WM_SYSCOLORCHANGE = 0x0015;
constexpr UINT WM_SHOWWINDOW = 0x0018;
constexpr UINT WM_ACTIVATEAPP = 0x001C;
constexpr UINT WM_CANCELMODE = 0x001F;
constexpr UINT WM_SETCURSOR = 0x0020;
constexpr UINT WM_MOUSEACTIVATE = 0x0021;
constexpr UINT WM_GETMINMAXINFO = 0x0024;
constexpr UINT WM_NEXTDLGCTL = 0x0028;
constexpr UINT WM_DRAWITEM = 0x002B;
constexpr UINT WM_MEASUREITEM = 0x002C;
constexpr UINT WM_DELETEITEM = 0x002D;
constexpr UINT WM_SETFONT = 0x0030;
constexpr UINT WM_GETFONT = 0x0031;
constexpr UINT WM_COMPAREITEM = 0x0039;
constexpr UINT WM_NOTIFY = 0x004E;
constexpr UINT WM_HELP = 0x0053;
constexpr UINT WM_CONTEXTMENU = 0x007B;
constexpr UINT WM_DISPLAYCHANGE = 0x007E;
constexpr UINT WM_GETICON = 0x007F;
constexpr UINT WM_SETICON = 0x0080;
constexpr UINT WM_NCDESTROY = 0x0082;
constexpr UINT WM_NCCALCSIZE = 0x0083;
constexpr UINT WM_NCHITTEST = 0x0084;
constexpr UINT WM_NCPAINT = 0x0085;
constexpr UINT WM_NCACTIVATE = 0x0086;
constexpr UINT WM_GETDLGCODE = 0x0087;
constexpr UINT WM_NCMOUSEMOVE = 0x00A0;
constexpr UINT WM_NCLBUTTONDOWN = 0x00A1;
constexpr UINT WM_NCLBUTTONUP = 0x00A2;
constexpr UINT WM_NCLBUTTONDBLCLK = 0x00A3;
constexpr UINT WM_KEYFIRST = 0x0100;
constexpr UINT WM_KEYDOWN = 0x0100;
// In its lParam: this Return ends what a barcode reader has sent.
constexpr LPARAM kEndOfReading = 1L << 25;
constexpr UINT WM_KEYUP = 0x0101;
constexpr UINT WM_CHAR = 0x0102;
// Text that an input method or a dead key has composed, when it had to wait for what was typed before.
constexpr UINT WM_DEADCHAR = 0x0103;
constexpr UINT WM_SYSKEYDOWN = 0x0104;
constexpr UINT WM_SYSKEYUP = 0x0105;
constexpr UINT WM_SYSCHAR = 0x0106;
constexpr UINT WM_KEYLAST = 0x0108;
constexpr UINT WM_INITDIALOG = 0x0110;
constexpr UINT WM_COMMAND = 0x0111;
constexpr UINT WM_SYSCOMMAND = 0x0112;
constexpr UINT WM_TIMER = 0x0113;
constexpr UINT WM_HSCROLL = 0x0114;
constexpr UINT WM_VSCROLL = 0x0115;
constexpr UINT WM_INITMENU = 0x0116;
constexpr UINT WM_INITMENUPOPUP = 0x0117;
constexpr UINT WM_MENUSELECT = 0x011F;
constexpr UINT WM_MENUCHAR = 0x0120;
constexpr UINT WM_UNINITMENUPOPUP = 0x0125;
constexpr UINT WM_CTLCOLORMSGBOX = 0x0132;
constexpr UINT WM_CTLCOLOREDIT = 0x0133;
constexpr UINT WM_CTLCOLORLISTBOX = 0x0134;
constexpr UINT WM_CTLCOLORBTN = 0x0135;
constexpr UINT WM_CTLCOLORDLG = 0x0136;
constexpr UINT WM_CTLCOLORSCROLLBAR = 0x0137;
constexpr UINT WM_CTLCOLORSTATIC = 0x0138;
constexpr UINT WM_MOUSEFIRST = 0x0200;
constexpr UINT WM_MOUSEMOVE = 0x0200;
constexpr UINT WM_LBUTTONDOWN = 0x0201;
constexpr UINT WM_LBUTTONUP = 0x0202;
constexpr UINT WM_LBUTTONDBLCLK = 0x0203;
constexpr UINT WM_RBUTTONDOWN = 0x0204;
constexpr UINT WM_RBUTTONUP = 0x0205;
constexpr UINT WM_RBUTTONDBLCLK = 0x0206;
constexpr UINT WM_MBUTTONDOWN = 0x0207;
constexpr UINT WM_MBUTTONUP = 0x0208;
constexpr UINT WM_MBUTTONDBLCLK = 0x0209;
constexpr UINT WM_MOUSEWHEEL = 0x020A;
constexpr UINT WM_MOUSELAST = 0x020A;
constexpr UINT WM_SIZING = 0x0214;
constexpr UINT WM_CAPTURECHANGED = 0x0215;
constexpr UINT WM_MOVING = 0x0216;
constexpr UINT WM_DEVICECHANGE = 0x0219;
constexpr UINT WM_ENTERSIZEMOVE = 0x0231;
constexpr UINT WM_EXITSIZEMOVE = 0x0232;  // the user let go after moving or sizing a top-level window
constexpr UINT WM_DROPFILES = 0x0233;
constexpr UINT WM_MOUSELEAVE = 0x02A3;
constexpr UINT WM_CUT = 0x0300;
constexpr UINT WM_COPY = 0x0301;
constexpr UINT WM_PASTE = 0x0302;
constexpr UINT WM_CLEAR = 0x0303;
constexpr UINT WM_UNDO = 0x0304;
constexpr UINT WM_IDLEUPDATECMDUI = 0x0363;  // brings a frame's bars and controls up to date
constexpr UINT WM_KICKIDLE =
    0x036A;  // sent to a modal dialog when its loop has nothing to do; return 1 for more
constexpr UINT WM_FLOATSTATUS = 0x036D;
constexpr UINT WM_USER = 0x0400;
constexpr UINT WM_APP = 0x8000;

// How WM_NOTIFY begins: lParam points to one, or to a longer record that starts with one.
struct NMHDR {
    HWND hwndFrom = nullptr;
    std::uintptr_t idFrom = 0;
    UINT code = 0;
};

// Carried by WM_DRAWITEM and WM_MEASUREITEM for owner-drawn controls, menus (CtlType ODT_MENU) and status
// panes.
struct DRAWITEMSTRUCT {
    UINT CtlType = 0;
    UINT CtlID = 0;
    UINT itemID = 0;
    UINT itemAction = 0;
    UINT itemState = 0;
    HWND hwndItem = nullptr;
    CDC* pDC = nullptr;
    CRect rcItem;
    std::uintptr_t itemData = 0;
};
struct MEASUREITEMSTRUCT {
    UINT CtlType = 0;
    UINT CtlID = 0;
    UINT itemID = 0;
    UINT itemWidth = 0;
    UINT itemHeight = 0;
    std::uintptr_t itemData = 0;
};
constexpr UINT ODT_MENU = 1;
constexpr UINT ODT_LISTBOX = 2;
constexpr UINT ODT_COMBOBOX = 3;
constexpr UINT ODT_BUTTON = 4;
constexpr UINT ODT_STATIC = 5;
constexpr UINT ODA_DRAWENTIRE = 1;
constexpr UINT ODA_SELECT = 2;
constexpr UINT ODA_FOCUS = 4;
constexpr UINT ODS_SELECTED = 0x0001;
constexpr UINT ODS_GRAYED = 0x0002;
constexpr UINT ODS_DISABLED = 0x0004;
constexpr UINT ODS_CHECKED = 0x0008;
constexpr UINT ODS_FOCUS = 0x0010;
constexpr UINT ODS_DEFAULT = 0x0020;
constexpr UINT ODS_HOTLIGHT = 0x0040;
constexpr UINT ODS_INACTIVE = 0x0080;
constexpr UINT ODS_NOACCEL = 0x0100;
constexpr UINT ODS_NOFOCUSRECT = 0x0200;
constexpr UINT ODS_COMBOBOXEDIT = 0x1000;

// WM_GETMINMAXINFO: what the user can do with a top-level window. Zero maxima mean no limit.
struct MINMAXINFO {
    CPoint ptReserved;
    CPoint ptMaxSize;
    CPoint ptMaxPosition;
    CPoint ptMinTrackSize;
    CPoint ptMaxTrackSize;
};
