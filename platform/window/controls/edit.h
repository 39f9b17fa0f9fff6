// Text fields of one or more lines. Positions count the bytes of GetWindowText(), where lines end with
// "\r\n"; one inside a character means the character's start.
#pragma once

#include "platform/window/window.h"

class CEdit : public CWnd {
public:
    using CWnd::Create;
    bool Create(std::uint32_t style, const CRect& rect, CWnd* parent, UINT id);

    // 0, -1 selects everything; -1 as start removes the selection and leaves the caret where it is.
    void SetSel(int start, int end, bool noScroll = false);
    void GetSel(int& start, int& end) const;
    void ReplaceSel(const char* text, bool canUndo = false);
    // At the end, where the caret then is; takes no longer when the field holds much.
    void AppendText(const char* text);
    // Shows the caret's place.
    void ScrollCaret();

    // In characters; 0 removes the limit. Only the user is limited.
    void SetLimitText(UINT maximum);
    void SetReadOnly(bool readOnly = true);

    CString GetLine(int line) const;
};

struct CHARRANGE {
    int cpMin = 0;
    int cpMax = 0;
};

// The text field for longer texts. It sends no EN_CHANGE.
class CRichEditCtrl : public CEdit {
public:
    using CWnd::Create;
    bool Create(std::uint32_t style, const CRect& rect, CWnd* parent, UINT id);

    using CEdit::GetSel;
    using CEdit::SetSel;
    void SetSel(const CHARRANGE& range) { SetSel(range.cpMin, range.cpMax); }
    void GetSel(CHARRANGE& range) const { GetSel(range.cpMin, range.cpMax); }
};
