#pragma once

#include "platform/window/controls/edit.h"
#include "platform/window/controls/static.h"
#include "platform/window/kits/pp_tool_tip.h"

// Controls that show their whole text in a tool tip when it doesn't fit.

// The tip itself; its control owns it.
class CComboBoxToolTip : public CPPToolTip {
public:
    // Makes the tip on the first call; the control hands over every message that it pre-translates.
    void Relay(CWnd& control, MSG* message);
    // Whether the control shows its text as selected; the tip then does too.
    void SetHighlighted(bool highlighted) { m_highlighted = highlighted; }
    bool IsHighlighted() const { return m_highlighted; }

protected:
    COLORREF GetFrameColour() const override;

private:
    bool m_created = false;
    bool m_highlighted = false;
};

// The text with the tip's tags for these colours.
CString MakeColoredToolTipText(const CString& text, COLORREF textColour, COLORREF background);
// Whether the text needs the tip: the control keeps some room for its frame and arrow.
bool IsTextTruncated(const CString& text, const CWnd& control);

template <class Control>
class CWithTruncationTip : public Control {
public:
    bool PreTranslateMessage(MSG* message) override {
        m_toolTip.Relay(*this, message);
        return Control::PreTranslateMessage(message);
    }

    bool OnNotify(WPARAM wParam, LPARAM lParam, LRESULT* result) override {
        if (FromParameter<NMHDR>(lParam)->code != UDM_TOOLTIP_DISPLAY)
            return Control::OnNotify(wParam, lParam, result);
        auto& display = *FromParameter<NM_PPTOOLTIP_DISPLAY>(lParam);
        const CString text = GetTextForToolTip();
        display.ti->text = IsTextTruncated(text, *this) ? MakeToolTipText(text) : CString();
        display.position = display.ti->toolRect.TopLeft() + CSize(2 + GetToolTipIndent(), 2);
        return true;
    }

    virtual CString MakeToolTipText(const CString& text) const {
        if (!this->IsWindowEnabled())
            return MakeColoredToolTipText(text, GetSysColor(COLOR_GRAYTEXT), GetSysColor(COLOR_INFOBK));
        if (m_toolTip.IsHighlighted())
            return MakeColoredToolTipText(text, GetSysColor(COLOR_HIGHLIGHTTEXT),
                                          GetSysColor(COLOR_HIGHLIGHT));
        return MakeColoredToolTipText(text, GetSysColor(COLOR_INFOTEXT), GetSysColor(COLOR_INFOBK));
    }

protected:
    virtual CString GetTextForToolTip() const { return this->GetWindowText(); }
    // How far from the control's left edge its text begins, so that the tip lies over it.
    virtual int GetToolTipIndent() const { return 0; }

    CComboBoxToolTip m_toolTip;
};

class CExStatic : public CWithTruncationTip<CStatic> {};
class CExEdit : public CWithTruncationTip<CEdit> {};
