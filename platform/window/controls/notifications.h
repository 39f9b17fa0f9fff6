// What controls report to their parent and how they answer, beyond the window messages.
//
// An edit reports a change also when the program sets its text. All others report only what the user does.
// A check box has its new state when its click arrives.
#pragma once

#include "platform/window/messages/message.h"

// Messages that buttons answer to, for those who do not know the class: what CButton's functions do.
constexpr UINT BM_GETCHECK = 0x00F0;
constexpr UINT BM_SETCHECK = 0x00F1;
constexpr UINT BM_CLICK = 0x00F5;

// Buttons (WM_COMMAND)
constexpr UINT BN_CLICKED = 0;
constexpr UINT BN_DOUBLECLICKED = 5;  // only with BS_NOTIFY, and from radio and owner-drawn buttons
constexpr UINT BN_SETFOCUS = 6;       // only with BS_NOTIFY
constexpr UINT BN_KILLFOCUS = 7;      // only with BS_NOTIFY

// Static texts and pictures with SS_NOTIFY (WM_COMMAND)
constexpr UINT STN_CLICKED = 0;
constexpr UINT STN_DBLCLK = 1;

// Edits and rich edits (WM_COMMAND)
constexpr UINT EN_SETFOCUS = 0x0100;
constexpr UINT EN_KILLFOCUS = 0x0200;
constexpr UINT EN_CHANGE = 0x0300;
constexpr UINT EN_MAXTEXT = 0x0501;  // the text limit kept something out

// Combo boxes (WM_COMMAND)
constexpr UINT CBN_SELCHANGE = 1;
constexpr UINT CBN_DBLCLK = 2;
constexpr UINT CBN_SETFOCUS = 3;
constexpr UINT CBN_KILLFOCUS = 4;
constexpr UINT CBN_EDITCHANGE = 5;
constexpr UINT CBN_DROPDOWN = 7;
constexpr UINT CBN_CLOSEUP = 8;
constexpr UINT CBN_SELENDOK = 9;
constexpr UINT CBN_SELENDCANCEL = 10;

// List boxes with LBS_NOTIFY (WM_COMMAND)
constexpr UINT LBN_SELCHANGE = 1;
constexpr UINT LBN_DBLCLK = 2;
constexpr UINT LBN_SETFOCUS = 4;
constexpr UINT LBN_KILLFOCUS = 5;

// Several controls (WM_NOTIFY)
constexpr UINT NM_CLICK = static_cast<UINT>(-2);
constexpr UINT NM_DBLCLK = static_cast<UINT>(-3);
constexpr UINT NM_RETURN = static_cast<UINT>(-4);
constexpr UINT NM_RCLICK = static_cast<UINT>(-5);
constexpr UINT NM_RELEASEDCAPTURE = static_cast<UINT>(-16);  // the user let go of a slider

// Spin buttons (WM_NOTIFY): before the position changes; any result but 0 keeps the old one.
constexpr UINT UDN_DELTAPOS = static_cast<UINT>(-722);
struct NMUPDOWN {
    NMHDR hdr;
    int iPos = 0;
    int iDelta = 0;
};

// Tabs (WM_NOTIFY). A result of 1 to the first one keeps the tab.
constexpr UINT TCN_SELCHANGING = static_cast<UINT>(-552);
constexpr UINT TCN_SELCHANGE = static_cast<UINT>(-551);

// List controls (WM_NOTIFY)
constexpr UINT LVN_ITEMCHANGED = static_cast<UINT>(-101);
constexpr UINT LVN_COLUMNCLICK = static_cast<UINT>(-108);
constexpr UINT LVIS_FOCUSED = 0x0001;
constexpr UINT LVIS_SELECTED = 0x0002;
struct NMLISTVIEW {
    NMHDR hdr;
    int iItem = -1;
    int iSubItem = 0;
    UINT uNewState = 0;
    UINT uOldState = 0;
    bool checkChanged = false;  // the box in front of the row
};

// What a control returns for WM_GETDLGCODE: the keys that it wants for itself instead of the dialog. lParam
// is the MSG in question, or 0.
constexpr LRESULT DLGC_WANTARROWS = 0x0001;
constexpr LRESULT DLGC_WANTTAB = 0x0002;
constexpr LRESULT DLGC_WANTALLKEYS = 0x0004;
constexpr LRESULT DLGC_HASSETSEL = 0x0008;  // an edit: its text is selected when the keyboard comes to it
constexpr LRESULT DLGC_DEFPUSHBUTTON = 0x0010;
constexpr LRESULT DLGC_UNDEFPUSHBUTTON = 0x0020;  // a push button that is not the default one
constexpr LRESULT DLGC_RADIOBUTTON = 0x0040;
constexpr LRESULT DLGC_WANTCHARS = 0x0080;  // letters, which press no button then
constexpr LRESULT DLGC_STATIC = 0x0100;
constexpr LRESULT DLGC_BUTTON = 0x2000;
