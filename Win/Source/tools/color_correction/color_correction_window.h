#pragma once

#include <optional>

#include "Win/Source/framework/combo_boxes/theme_combo_box.h"
#include "Win/Source/framework/controls/accel_aware_edit.h"
#include "Win/Source/framework/controls/color_swatches.h"
#include "Win/Source/framework/controls/notifying_controls.h"
#include "Win/Source/preview/tools/pick_tools.h"
#include "Win/Source/tools/adjustment_window.h"

// The tool window "Color Correction": six amounts for each of six hues, and the saturation. A colour picked
// in the preview chooses the hue, and is shown before and after the correction.
class CColorCorrectionWindow : public CAdjustmentWindow,
                               public CExSliderCtrl::Owner,
                               public CColorPickToolHandler::Target {
public:
    using CAdjustmentWindow::CAdjustmentWindow;

    bool OnInitDialog() override;
    void OnImageChanged() override;

    void SetPickedColor(const CToolHandler::Pixel& colour) override;
    void OnSliderChanged(UINT sliderId) override;

protected:
    const MessageMap& GetMessageMap() const override;
    void OnGroupSwitched(CorrectionGroup group) override;
    void OnHScroll(UINT code, UINT position, CWnd* scrollBar) override;

private:
    static constexpr int kAmountCount = 6;

    // The wheel has no release that would end its movement.
    class CSaturationSlider : public CExSliderCtrl {
        bool OnMouseWheel(UINT flags, int delta, CPoint screen) override;
    };

    // The correction's entry for an amount of the chosen hue.
    int GetEntry(int amount) const;
    void ShowValues();
    void ShowCorrectedColor();
    void OnHueChanged();
    void OnAmountChanged(UINT id);
    void OnEditLeft(UINT id);
    void OnSaturationChanged();
    LRESULT OnSpinReleased();
    void OnPicker() { GetToolManager()->SelectTool(Tool::ColorPicker); }

    CThemeComboBox m_hueCombo;
    std::array<CAccelAwareEdit, kAmountCount> m_edits;
    std::array<CNotifySpinButtonCtrl, kAmountCount> m_spins;
    CSaturationSlider m_saturationSlider;
    CAccelAwareEdit m_saturationEdit;
    CColorPickButton m_pickButton;
    CColorView m_correctedColor;

    std::optional<CToolHandler::Pixel> m_pickedColor;
    bool m_refreshing = false;
    // Until the spin arrow is let go.
    bool m_updatePending = false;
};
