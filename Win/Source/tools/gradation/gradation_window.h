#pragma once

#include "Win/Source/framework/combo_boxes/theme_combo_box.h"
#include "Win/Source/framework/controls/accel_aware_edit.h"
#include "Win/Source/framework/disclosure/disclosure_group.h"
#include "Win/Source/tools/adjustment_window.h"
#include "Win/Source/tools/gradation/gradation_view.h"
#include "engine/imagemodel/curves/parametric_curves.h"
#include "platform/window/controls/scroll_bar.h"

// Tells the gradation window, its parent, when the mouse or an arrow key takes it and lets it go.
class CGradationSliderCtrl : public CSliderCtrl {
protected:
    void OnLButtonDown(UINT flags, CPoint point) override;
    void OnLButtonDblClk(UINT flags, CPoint point) override;
    void OnLButtonUp(UINT flags, CPoint point) override;
    void OnKeyDown(UINT key, UINT repeatCount, UINT flags) override;
    void OnKeyUp(UINT key, UINT repeatCount, UINT flags) override;
    void OnKillFocus(CWnd* winner) override;
};

// The tool window "Gradations": contrast, brightness, gamma and shadow depth, and below them the curves.
class CGradationWindow : public CAdjustmentWindow {
public:
    using CAdjustmentWindow::CAdjustmentWindow;

    bool OnInitDialog() override;
    void OnImageChanged() override;
    bool HandleKeyDown(MSG* message) override;

    // In between the preview follows in real time.
    void BeginSliderDrag();
    void EndSliderDrag();

protected:
    const MessageMap& GetMessageMap() const override;
    void OnHScroll(UINT code, UINT position, CWnd* scrollBar) override;
    void OnKeyDown(UINT key, UINT repeatCount, UINT flags) override;

private:
    // In the order of the controls.
    enum Setting { kContrast, kBrightness, kGamma, kShadowDepth, kSettingCount };

    double GetValue(Setting setting) const;
    void SetValue(Setting setting, double value);
    void ShowInEdit(Setting setting, double value);
    void ShowOnSlider(Setting setting);
    void OnEditChanged(UINT id);
    void OnEditLeft(UINT id);
    void ShowDraggedValue(Setting setting);
    void OnChannelChanged();
    void OnDisclosure();
    void OnPicker();

    std::array<CGradationSliderCtrl, kSettingCount> m_sliders;
    std::array<CAccelAwareEdit, kSettingCount> m_edits;
    CDisclosureButton m_disclosureButton;
    CThemeComboBox m_channelCombo;
    CModeButton m_pickerButton;
    CGradationView m_editor{*this};

    // The window's own, for the feedback while a slider is dragged.
    CContrastCurve m_contrastCurve{&GetCorrection()};
    CGammaCurve m_gammaCurve{&GetCorrection()};
    bool m_refreshing = false;
    bool m_dragging = false;
};
