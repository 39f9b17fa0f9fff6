#pragma once

#include "Win/Source/framework/disclosure/disclosure_group.h"
#include "Win/Source/tools/adjustment_window.h"
#include "Win/Source/tools/histogram/histogram_view.h"
#include "Win/Source/tools/histogram/static_dbl_clk_aware.h"

// The tool window "Histogram": the shadow, neutral and highlight points of the master and the three channels,
// by marks, typed values, pickers or measurement.
class CHistogramWindow : public CAdjustmentWindow {
public:
    using Pixel = std::array<std::uint16_t, 3>;
    using CAdjustmentWindow::CAdjustmentWindow;

    bool OnInitDialog() override;
    void OnImageChanged() override;
    void OnCancel() override;

    // Counts the preview's pixels, also while the window is hidden: the exposure meter reads the result.
    void UpdateHistograms();
    bool ShowsOutputHistogram() const { return m_outputButton.GetCheck() != 0; }
    // The pixel under the cursor, 14-bit, before and after the correction.
    void ShowPixelValue(const Pixel& before, const Pixel& after);

    // After a change of the master the channels are rescaled; otherwise the master follows them.
    void UpdateCutOffLevels(bool masterChanged);
    // After the channels' levels were replaced from outside.
    void SaveChannelLevels() { m_channelLevels.Save(GetCorrection()); }

    // For a camera's image the master is shown in stops, and the channels' levels are not offered.
    void SetCameraMode(bool camera);
    bool IsCameraMode() const { return m_cameraMode; }
    // The neutral picker has a button here and one on the form.
    void SyncPickerButton();

    // --- For the views ---

    void RefreshLabels();
    void CloseEditors();
    // No other view keeps a selection.
    void SelectMark(int channel, LevelMark mark);

protected:
    const MessageMap& GetMessageMap() const override;
    void OnActivate(UINT state, CWnd* other, bool minimized) override;

private:
    void AttachLabels();
    void AttachButtons();
    void ShowLevels();
    void OnAutoCorrections();
    void OnEqualLevels();
    void OnPicker(UINT id);
    void OnDisclosure();
    void OnLabelChanged(WPARAM label);
    void OnLabelMinimum(WPARAM label, LPARAM answer);
    void OnLabelMaximum(WPARAM label, LPARAM answer);
    MarkRange GetLabelRange(WPARAM label) const;

    std::array<CHistogramView, 4> m_views{{{*this, 0}, {*this, 1}, {*this, 2}, {*this, 3}}};
    // Shadow, neutral and highlight of each channel.
    std::array<CStaticDblClkAware, 12> m_labels;
    std::array<CModeButton, 3> m_pickerButtons;
    CXPStyleButtonST m_autoButton;
    CXPStyleButtonST m_equalButton;
    CXPStyleButtonST m_outputButton;
    CDisclosureButton m_disclosureButton;
    CChannelLevels m_channelLevels;
    bool m_cameraMode = true;
};
