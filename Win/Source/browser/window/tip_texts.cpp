/*
 * Escapes text for tool tips that read tags, and places a tip over text that does not fit.
 */
#include "Win/Source/browser/window/tip_texts.h"

#include "Win/Source/framework/windows/window_functions.h"

CString EscapeTipText(CString text) {
    // The ampersand goes first; otherwise "&lt;" would become "&amp;lt;".
    text.Replace("&", "&amp;");
    text.Replace("<", "&lt;");
    return text;
}

void ShowTipIfTruncated(NM_PPTOOLTIP_DISPLAY& display, const CString& text, const CRect& area) {
    const bool isTruncated = !text.IsEmpty() && GetWindowTextExtent(text, display.tool).cx >= area.Width();
    display.ti->text = isTruncated ? EscapeTipText(text) : CString();
    display.position = area.TopLeft();
    display.tool->ClientToScreen(&display.position);
}
