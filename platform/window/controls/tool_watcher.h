// Notices when the mouse rests on a tool: a window, or a rectangle of its client area. Both kinds of tool
// tips share it.
#pragma once

#include <QObject>
#include <functional>
#include <vector>

#include "platform/window/window.h"

class ToolWatcher : public QObject {
public:
    struct Tool {
        HWND window = nullptr;
        UINT id = 0;
        bool isWhole = true;
        CRect rect;
        CString text;
        HICON icon = nullptr;
    };

    void Add(const Tool& tool);
    void Remove(HWND window, UINT id);
    Tool* Find(HWND window, UINT id);
    int GetCount() const { return static_cast<int>(m_tools.size()); }
    // In the tool's client area.
    static CRect GetPlace(const Tool& tool);

    // `screen` is where the mouse rests.
    std::function<void(const Tool& tool, CPoint screen)> m_onRest;
    std::function<void()> m_onLeave;

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    std::vector<Tool> m_tools;
};
