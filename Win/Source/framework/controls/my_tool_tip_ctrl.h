#pragma once

#include "platform/window/controls/tool_tip.h"

// The tool tips of a form or tool window, which owns this object. Null windows are ignored.
class CMyToolTipCtrl : public CToolTipCtrl {
public:
    bool AddWindowTool(CWnd* child, const char* text) { return child && AddTool(child, text); }
    // In place of the child's former text.
    bool SetWindowTool(CWnd* child, const char* text) {
        if (GetText(child) == text) return true;
        RemoveWindowTool(child);
        return AddWindowTool(child, text);
    }
    void RemoveWindowTool(CWnd* child) {
        if (child) DelTool(child);
    }
    bool AddRectTool(CWnd* window, UINT toolId, const CRect& rect, const char* text) {
        return window && AddTool(window, text, &rect, toolId);
    }
};
