// The status bar at the bottom edge of a frame.
#pragma once

#include <vector>

#include "platform/window/window.h"

constexpr UINT SBPS_NORMAL = 0x0000;
constexpr UINT SBPS_NOBORDERS = 0x0100;
constexpr UINT SBPS_POPOUT = 0x0200;
constexpr UINT SBPS_OWNERDRAW = 0x1000;  // DrawItem draws it
constexpr UINT SBPS_DISABLED = 0x04000000;
constexpr UINT SBPS_STRETCH = 0x08000000;  // takes the width that is left
constexpr std::uint32_t SBT_TOOLTIPS = 0x0800;
constexpr std::uint32_t CBRS_BOTTOM = 0x8000;

class CStatusBar : public CWnd {
public:
    using CWnd::Create;
    bool Create(CWnd* parent, std::uint32_t style = WS_CHILD | WS_VISIBLE | CBRS_BOTTOM,
                UINT id = AFX_IDW_STATUS_BAR);
    bool CreateEx(CWnd* parent, std::uint32_t controlStyle,
                  std::uint32_t style = WS_CHILD | WS_VISIBLE | CBRS_BOTTOM, UINT id = AFX_IDW_STATUS_BAR);
    // One pane for each number; a separator (0) has no text of its own, and the first pane shows messages.
    bool SetIndicators(const std::vector<UINT>& ids);

    UINT GetItemID(int index) const;
    CRect GetItemRect(int index) const;
    int GetPaneCount() const { return static_cast<int>(m_panes.size()); }
    void SetPaneInfo(int index, UINT id, UINT style, int width);
    UINT GetPaneStyle(int index) const;
    void SetPaneStyle(int index, UINT style);
    bool SetPaneText(int index, const char* text, bool update = true);

    // Draws a pane with SBPS_OWNERDRAW; itemID is its index.
    virtual void DrawItem(DRAWITEMSTRUCT* item) {}
    // The height it wants in a frame.
    int GetIdealHeight() const;

protected:
    void OnPaint() override;
    void OnSize(UINT type, int width, int height) override;
    LRESULT WindowProc(UINT message, WPARAM wParam, LPARAM lParam) override;

private:
    struct Pane {
        UINT id = 0;
        UINT style = 0;
        int width = 0;
        CString text;
    };
    std::vector<Pane> m_panes;
};
