#pragma once

// The page with the image's quick corrections: contrast, brightness, saturation and dust repair. A
// CControlLiteSheet owns it. A control that the page lacks is looked for on the preview window's form.

#include <array>

#include "Win/Source/framework/controls/accel_aware_edit.h"
#include "Win/Source/framework/controls/my_tool_tip_ctrl.h"
#include "Win/Source/spare/compact_sheet/feed_back_slider_ctrl.h"
#include "platform/window/dialogs/property_sheet.h"
#include "platform/window/kits/button_st.h"

class CCorrectionsPage : public CPropertyPage, public CFeedBackSliderCtrl::Page {
public:
    using Index = CFeedBackSliderCtrl::Index;

    CCorrectionsPage();

    bool OnInitDialog() override;
    void UpdateFromCorrection();
    void OnRepairSwitch();

    // As if the user read or typed them.
    int GetValue(Index index) const;
    void SetValue(Index index, int value);
    bool IsRepairOn() const;
    void SetRepair(bool on);

    void SetAdjusting(bool adjusting) override;
    void BeginCurveChange(Index index) override;
    void OnContrastChange() override { TakeValue(Index::Contrast); }
    void OnBrightnessChange() override { TakeValue(Index::Brightness); }
    void OnSliderKeyDown(UINT key, UINT repeatCount, UINT flags) override;
    void OnSliderKeyUp(UINT key, UINT repeatCount, UINT flags) override;

protected:
    const MessageMap& GetMessageMap() const override;
    void OnHScroll(UINT code, UINT position, CWnd* slider) override;

private:
    CWnd* FindControl(UINT id) const;
    void OnEditChanged(UINT id);
    void TakeValue(Index index);
    void ShowCurveChange() const;
    void OnSliderReleased();
    void OnAuto();
    void OnHistogram();

    std::array<CFeedBackSliderCtrl, 3> m_sliders;
    std::array<CAccelAwareEdit, 3> m_edits;
    CXPStyleButtonST m_histogramButton;
    CMyToolTipCtrl m_toolTip;
    // The contrast curve when the adjustment in real time began.
    std::array<std::uint8_t, 256> m_startCurve{};
    bool m_adjusting = false;
    bool m_updating = false;
    bool m_updatePending = false;
};
