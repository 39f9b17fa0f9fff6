#pragma once

// The controls of the preview window's form and the parts that work them. The preview window owns the one
// object; only its own files and the pages that stand in for its controls include this.

#include <map>

#include "Win/Source/framework/combo_boxes/setup_combo_box.h"
#include "Win/Source/framework/controls/mode_button.h"
#include "Win/Source/framework/controls/my_tool_tip_ctrl.h"
#include "Win/Source/framework/controls/notifying_controls.h"
#include "Win/Source/preview/controls/auto_focus_indicator.h"
#include "Win/Source/preview/controls/form_items.h"
#include "Win/Source/preview/controls/tool_buttons.h"
#include "Win/Source/preview/layout/panel_layout.h"
#include "Win/Source/preview/output/output_size_fields.h"
#include "Win/Source/preview/setups/mode_settings.h"
#include "Win/Source/preview/setups/type_combo_box.h"
#include "Win/Source/preview/slide_show/slide_show.h"
#include "Win/Source/tools/color_info/color_info_view.h"
#include "Win/Source/tools/exposure/exposure_view.h"
#include "platform/window/kits/button_st.h"

class CFormControls {
public:
    explicit CFormControls(CPreviewWindow& form);

    // Once the form has its window.
    void Attach();
    bool IsAttached() const { return setupCombo.m_hWnd != nullptr; }

    void Show(UINT id, bool show);
    void Enable(UINT id, bool enable);
    // Shows and enables, or hides and disables.
    void Offer(UINT id, bool offered);
    void SetTip(UINT id, const char* text);
    void RelayToTips(MSG* message);

    void ShowOrientation(int rotation, bool mirrored);
    void ShowViewZoom(int percent, bool bold);
    // Gives one of the two large buttons the accent colour.
    void MarkNextStep(UINT id);
    // The buttons beside the two large ones, which take their room otherwise.
    void LayoutAutoFocusRow(bool show);

    CPanelLayout layout;
    CToolButtons toolButtons;
    COutputSizeFields outputSize;
    CSlideShow slideShow;
    CModeSettings modeSettings;

    CSetupComboBox setupCombo;
    CTypeComboBox typeCombo;
    CThemeComboBox modeCombo;
    CModeButton cropButton;
    CModeButton pickerButton;
    CAutoFocusIndicator focusMeter;
    CExposureView exposureMeter;
    CNotifySliderCtrl opacitySlider;
    CColorInfoView colorReadout;

private:
    void AttachButtons();

    CPreviewWindow& m_form;
    std::map<UINT, CXPStyleButtonST> m_buttons;
    CMyToolTipCtrl m_toolTip;
    CFont m_boldFont;
};
