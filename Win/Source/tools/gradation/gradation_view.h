#pragma once

#include "Win/Source/preview/tools/pick_tools.h"
#include "Win/Source/preview/view/pixel_lookup.h"
#include "platform/window/controls/button.h"

class CAdjustmentWindow;
class CPointCurve;
enum PreviewUpdate : int;
struct FinePoint;

// The square in which the user shapes one of the correction's gradation curves, or sets the threshold of line
// art. The keys move the curve's selected point. The gradation window owns it.
class CGradationView : public CButton, public CGradPickToolHandler::Target {
public:
    explicit CGradationView(CAdjustmentWindow& owner) : m_owner(owner) {}

    // 0 is the master curve, 1 to 6 are red, green, blue, cyan, magenta and yellow.
    void SetChannel(int channel);
    void DeleteSelectedPoint();
    // Empty for a point that the curve doesn't have.
    CRect PointRect(int index) const;

    int GetPickedInputLevel(int red, int green, int blue) const override;
    void PlacePickedPoint(int level) override;
    void HighlightLevel(int level) override;

    void DrawItem(DRAWITEMSTRUCT* item) override;
    bool PreTranslateMessage(MSG* message) override;

protected:
    void OnLButtonDown(UINT flags, CPoint point) override;
    void OnLButtonDblClk(UINT flags, CPoint point) override { OnLButtonDown(flags, point); }
    void OnMouseMove(UINT flags, CPoint point) override;
    void OnLButtonUp(UINT flags, CPoint point) override { EndDrag(); }
    void OnCaptureChanged(CWnd* winner) override { EndDrag(); }
    void OnKeyUp(UINT key, UINT repeatCount, UINT flags) override;
    void OnKillFocus(CWnd* winner) override;

private:
    static constexpr int kNoPoint = -1;

    const CPointCurve& GetCurve() const;
    CPointCurve& EditCurve();
    bool IsLineArt() const;
    int GetSelectedPoint() const;
    void SelectPoint(int index);

    CRect GetPlot() const;
    // Input and output level; they may lie outside 0 to 255.
    CPoint ToLevels(CPoint point) const;
    int FindPoint(CPoint point) const;
    CRect GetTrackingLimits(int index, CPoint mouse) const;

    int AddPointAt(CPoint point);
    void MoveSelectedPoint(int input, int output);
    void SetThreshold(int level);
    void ShowChange(PreviewUpdate code);
    void EndDrag();
    bool Step(UINT arrowKey);
    void EndSteps();
    void SelectNextInnerPoint();

    // gradation_view_drawing.cpp
    FinePoint ToPlot(double input, double output) const;
    void DrawGrid(CDC& dc) const;
    void DrawCurve(CDC& dc) const;
    void DrawPoints(CDC& dc) const;
    void DrawReadOut(CDC& dc) const;

    CAdjustmentWindow& m_owner;
    int m_channel = 0;
    int m_gridDivisions = 4;
    int m_marker = kNoLevel;

    bool m_dragging = false;
    // From the mouse to the place that stands for the dragged point.
    CSize m_grip;
    CPoint m_lastMouse;
    CRect m_trackingLimits;
    // Steps since the last arrow key went up.
    int m_stepCount = 0;
};
