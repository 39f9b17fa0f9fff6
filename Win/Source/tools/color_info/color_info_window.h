#pragma once

#include <vector>

#include "Win/Source/framework/combo_boxes/theme_combo_box.h"
#include "Win/Source/framework/controls/mode_button.h"
#include "Win/Source/preview/tools/color_info_pick_tool.h"
#include "Win/Source/tools/color_info/color_info_view.h"
#include "Win/Source/tools/tool_window.h"

struct LevelTables;

// The tool window "Color info": the output's values under the cursor and at up to five measuring points. It
// also fills the form's read-out, whether it is open or not. Main thread only.
class CColorInfoWindow : public CToolWindow, public CColorInfoPickToolHandler::Target {
public:
    using Pixel = CToolHandler::Pixel;
    using CToolWindow::CToolWindow;

    bool OnInitDialog() override;
    bool PreTranslateMessage(MSG* message) override;

    // 14-bit, before and after the correction.
    void ShowCursorValues(const Pixel& before, const Pixel& after);
    // Takes the output mode and the soft-proof switch from the correction.
    void RemeasureAll();
    // The points' values as they will be when the adjustment in real time ends.
    void UpdateThroughTables(const LevelTables& tables);
    // Without the exposure value, which only a camera's image has.
    void SetCompact(bool compact);

    int GetPointCount() const override { return static_cast<int>(m_points.size()); }
    Place GetPoint(int index) const override { return m_points.at(index); }
    int GetSelectedPoint() const override { return m_selectedPoint; }
    void SelectPoint(int index) override;
    void AddPoint(CPoint point, CSize area) override;
    void DragPoint(CSize area) override;
    bool DeleteSelectedPoint() override;
    void RemoveAllPoints();

protected:
    const MessageMap& GetMessageMap() const override;
    void OnShowWindow(bool show, UINT status) override;

private:
    static constexpr int kMaxPoints = CColorInfoPickToolHandler::kMaxPoints;

    // The two that follow the cursor: this window's and the form's.
    std::array<CColorInfoView*, 2> GetCursorRows();
    void MeasurePoints(const LevelTables* tables = nullptr);
    void OnPointsChanged();
    void FitHeight();
    void OnPicker() { GetToolManager()->SelectTool(Tool::ColorInfoPicker); }
    void OnHidePoints();
    void OnSampleSize();

    std::vector<Place> m_points;
    int m_selectedPoint = CColorInfoPickToolHandler::kNoPoint;
    CColorInfoView m_cursorRow;
    std::array<CColorInfoView, kMaxPoints> m_pointRows{
        CColorInfoView(2), CColorInfoView(3), CColorInfoView(4), CColorInfoView(5), CColorInfoView(6)};
    CThemeComboBox m_sampleCombo;
    CModeButton m_pickerButton;
};
