// Small texts that explain what the mouse rests on. The object belongs to the window that makes it and may be
// global: nothing of the desktop is touched before the first tool.
#pragma once

#include <memory>
#include <vector>

#include "platform/window/window.h"

constexpr UINT TTDT_AUTOMATIC = 0;
constexpr UINT TTDT_RESHOW = 1;
constexpr UINT TTDT_AUTOPOP = 2;
constexpr UINT TTDT_INITIAL = 3;

class CToolTipCtrl : public CWnd {
public:
    CToolTipCtrl();
    ~CToolTipCtrl() override;

    using CWnd::Create;
    bool Create(CWnd* parent, std::uint32_t style = 0);

    // For a whole window, or for a rectangle of its client area under a number.
    bool AddTool(CWnd* window, const char* text, const CRect* rect = nullptr, UINT id = 0);
    void DelTool(CWnd* window, UINT id = 0);
    void SetToolRect(CWnd* window, UINT id, const CRect& rect);
    CString GetText(CWnd* window, UINT id = 0) const;
    int GetToolCount() const;

    void Activate(bool active);
    // Milliseconds that the mouse rests before the text shows, or that the text stays.
    void SetDelayTime(UINT kind, int milliseconds);
    void SetDelayTime(int milliseconds) { SetDelayTime(TTDT_AUTOMATIC, milliseconds); }
    // The layer sees the mouse by itself; windows need not pass their messages on.
    void RelayEvent(MSG* message) {}
    void Pop();

private:
    class Watcher;
    std::unique_ptr<Watcher> m_watcher;
};
