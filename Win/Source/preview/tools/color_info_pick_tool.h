#pragma once

// Adds, selects, drags and deletes the measuring points of the colour information window, which creates the
// tool for the tool manager. The view draws the points through it.

#include <optional>

#include "Win/Source/tools/tool_handler.h"

class CColorInfoPickToolHandler : public CToolHandler {
public:
    static constexpr int kMaxPoints = 5;
    static constexpr int kNoPoint = -1;

    // A second base class of the window. Points on the screen are in scroll coordinates, `area` is the zoomed
    // image's size.
    class Target {
    public:
        // Fractions of the upright image.
        struct Place {
            double x = 0;
            double y = 0;
        };

        virtual ~Target() = default;
        virtual int GetPointCount() const = 0;
        virtual Place GetPoint(int index) const = 0;
        virtual int GetSelectedPoint() const = 0;
        virtual void SelectPoint(int index) = 0;
        virtual void AddPoint(CPoint point, CSize area) = 0;
        // Moves the selected point with the mouse until the button goes up.
        virtual void DragPoint(CSize area) = 0;
        virtual bool DeleteSelectedPoint() = 0;
    };

    // The window is not owned.
    CColorInfoPickToolHandler(CPreview* preview, HCURSOR cursor, CModeButton* button, Target& window);

    bool HasPoints() const { return m_infoWindow.GetPointCount() > 0; }
    // Whether a point lies under the mouse or is being dragged; it shows its cursor then.
    bool HitTestPoints(UINT flags, CPoint point);
    void DrawPoints(CDC& dc) const;

    bool HandleKeyDown(UINT key, UINT repeatCount, UINT flags) override;
    bool HandleLButtonDown(UINT flags, CPoint point) override;
    bool HandleLButtonUp(UINT flags, CPoint point) override;
    bool HandleMouseMove(UINT flags, CPoint point) override;
    bool OnSetCursor(CWnd* window, UINT hitTest, UINT message) override;

private:
    CPoint GetViewPosition(int index) const;
    // For a point in the client area.
    std::optional<int> FindPoint(CPoint point) const;

    Target& m_infoWindow;
    bool m_bDragging = false;
};
