// The rich tool tip kit. A tip's text may hold tags:
//
//     <b>bold</b>  <i>italic</i>  <u>underlined</u>  <br> new line  <t> next column
//     <hr> or <hr=120> a rule, that wide  <ct=0x0000ff>text colour</ct>  <cb=0xffffff>background</cb>
//
// Colours are 0x00BBGGRR. Columns are as wide as their widest text.
#pragma once

#include <memory>

#include "platform/window/window.h"

// Sent (WM_NOTIFY with idFrom 0) to the window that the tip was created with, when the tip is about to show.
// The receiver may change the text, the icon and the place; an empty text shows nothing.
constexpr UINT UDM_TOOLTIP_DISPLAY = 1124;
struct PPTOOLTIP_INFO {
    CString text;
    HICON icon = nullptr;
    CRect toolRect;  // on the screen
};
struct NM_PPTOOLTIP_DISPLAY {
    NMHDR hdr;
    CWnd* tool = nullptr;
    CPoint point;     // the mouse, in the tool's client area
    CPoint position;  // the tip's upper left corner on the screen; below the mouse unless it is changed
    PPTOOLTIP_INFO* ti = nullptr;
};

class CPPToolTip : public CWnd {
public:
    CPPToolTip();
    ~CPPToolTip() override;

    using CWnd::Create;
    bool Create(CWnd* parent, bool balloon = false);

    // For a whole window, or for a rectangle of its client area under a number.
    void AddTool(CWnd* window, const char* text, const CRect* rect = nullptr, UINT id = 0,
                 HICON icon = nullptr);

    // The background runs from the first colour through the second to the third.
    void SetColorBk(COLORREF start, COLORREF middle, COLORREF end);
    void SetColorBk(COLORREF colour) { SetColorBk(colour, colour, colour); }
    void SetFont(const CFont& font);

    // Hand over every message that the owner sees in PreTranslateMessage: keys and buttons hide the tip.
    void RelayEvent(MSG* message);
    bool IsTipVisible() const;
    // Shows a tool's tip at once, as if the mouse had rested there.
    void ShowTip(CWnd* window, CPoint point);
    CString GetShownText() const;  // without its tags; empty while nothing is shown

protected:
    // Asked for each key and mouse message; true keeps the tip up, or takes it down when a system key goes
    // up.
    virtual bool KeepsTipOn(const MSG& message) { return false; }
    virtual COLORREF GetFrameColour() const;

private:
    class Tip;
    friend class Tip;
    std::unique_ptr<Tip> m_tip;
};
