#pragma once

// What the rich tool tips of the browser's windows share.

#include "platform/window/kits/pp_tool_tip.h"

// The text as it is, with nothing in it read as a tag.
CString EscapeTipText(CString text);

// Lays the text over `area`, a part of the tool's client area, when it is too wide for it; otherwise the tip
// shows nothing.
void ShowTipIfTruncated(NM_PPTOOLTIP_DISPLAY& display, const CString& text, const CRect& area);
