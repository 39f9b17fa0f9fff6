#pragma once

// The rubber band of a thumbnail viewer, which owns the tool: it selects the cells that it touches.

#include "Win/Source/preview/tools/crop_tracker.h"
#include "Win/Source/tools/tool_handler.h"

class CIconViewer;

class CIconFetcherTracker : public CCropTracker {
public:
    explicit CIconFetcherTracker(CIconViewer& viewer);
    // In content coordinates, with its edges in order.
    CRect GetBand() const;

protected:
    // A band has no least size, and may leave the window.
    bool AdjustRect(TrackerHandle, const CRect&) override { return true; }
    void DrawTrackerRect(const CRect& rect) override;
    void OnChangedRect() override;

private:
    CIconViewer& m_Viewer;
    CRect m_Drawn;
};

class CIconFetcherToolHandler : public CToolHandler {
public:
    explicit CIconFetcherToolHandler(CIconViewer& viewer);

    // Returns when the button is up again; true when the band was not empty.
    bool HandleLButtonDown(UINT flags, CPoint point) override;
    // For the viewer's painting.
    void DrawBand(CDC& dc) const { m_Tracker.Draw(dc); }

private:
    CIconViewer& m_Viewer;
    CIconFetcherTracker m_Tracker;
};
