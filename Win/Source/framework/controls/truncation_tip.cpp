#include "Win/Source/framework/controls/truncation_tip.h"

#include <utility>

#include "Win/Source/framework/texts/text_functions.h"
#include "Win/Source/framework/windows/window_functions.h"

void CComboBoxToolTip::Relay(CWnd& control, MSG* message) {
    if (!std::exchange(m_created, true)) {
        Create(&control);
        AddTool(&control, "This text will be changing dynamically");
        SetColorBk(GetSysColor(COLOR_INFOBK));
        if (const CFont* font = control.GetFont()) SetFont(*font);
    }
    RelayEvent(message);
}

COLORREF CComboBoxToolTip::GetFrameColour() const {
    return m_highlighted ? GetSysColor(COLOR_BTNSHADOW) : CPPToolTip::GetFrameColour();
}

CString MakeColoredToolTipText(const CString& text, COLORREF textColour, COLORREF background) {
    return FormatCString("<ct=0x%x><cb=0x%x>%s</ct></cb>", textColour, background, text);
}

bool IsTextTruncated(const CString& text, const CWnd& control) {
    constexpr int kFrameAndArrow = 22;
    return !text.IsEmpty() &&
           GetWindowTextExtent(text, &control).cx >= control.GetClientRect().Width() - kFrameAndArrow;
}
