#pragma once

#include "Win/Source/preview/view/pixel_lookup.h"
#include "Win/Source/tools/histogram/levels.h"
#include "engine/imagemodel/curves/parametric_curves.h"
#include "platform/window/controls/button.h"

class CHistogramWindow;

// The histogram of one channel, a pixel for each level, with the marks that set its levels. The composite
// view (channel 0) has the output marks too, but no neutral mark. The histogram window owns four.
class CHistogramView : public CButton {
public:
    using Bins = std::array<std::uint8_t, 256>;

    CHistogramView(CHistogramWindow& owner, int channel) : m_owner(owner), m_channel(channel) {}

    void SetBins(const Bins& bins);
    // The vertical line for the pixel under the preview's cursor; 14-bit.
    void ShowValueLevel(int value);
    void SelectMark(LevelMark mark);
    // Empty for a mark that this view doesn't show.
    CRect GetMarkRect(LevelMark mark) const;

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
    int GetLevel(LevelMark mark) const;
    CRect GetPlot() const;
    bool HasMark(LevelMark mark) const;
    LevelMark FindMark(CPoint point) const;

    void BeginMovement();
    void MoveSelectedMark(int level);
    void EndMovement();
    void EndDrag();
    void Step(UINT arrowKey);
    bool SelectOppositeMark();

    void SetNeutralCurves();
    LevelTables MakeNeutralTables();
    LevelTables MakeStretchTables() const;
    void BeginCutOffMode();
    void UpdateCutOffModeFeedback(int level);

    // histogram_view_drawing.cpp
    void DrawBins(CDC& dc) const;
    void DrawExposureScale(CDC& dc) const;
    void DrawMark(CDC& dc, LevelMark mark) const;

    CHistogramWindow& m_owner;
    const int m_channel;
    Bins m_bins{};
    int m_valueLevel = 255;
    LevelMark m_selectedMark = LevelMark::None;

    // A movement lasts from the press, or the first step, to the release.
    bool m_dragging = false;
    bool m_hasMoved = false;
    CPoint m_pressPoint;
    int m_startLevel = 0;
    int m_startShadow = 0;
    int m_startHighlight = 0;
    std::array<CSinglePointCurve, 3> m_neutralCurves;
    // The preview shows which pixels the dragged mark clips.
    bool m_cutOffMode = false;
    bool m_hiresSuspended = false;
};
