#pragma once

#include <bitset>

#include "Win/Source/framework/controls/accel_aware_edit.h"
#include "Win/Source/framework/controls/notifying_controls.h"
#include "Win/Source/framework/disclosure/disclosure_manager.h"
#include "Win/Source/tools/adjustment_window.h"

// The tool window "Texture": the unsharp mask, a camera's colour-noise filter and a scanner's dust repair.
// While a spin arrow is held only the detail window follows; the preview does at the release.
class CTextureWindow : public CAdjustmentWindow {
public:
    using CAdjustmentWindow::CAdjustmentWindow;
    ~CTextureWindow() override { DestroyWindow(); }

    bool OnInitDialog() override;
    void OnImageChanged() override;
    void OnCancel() override;
    bool HandleKeyDown(MSG* message) override;
    bool IsPreviewImageAvailable() const;

    // A filter that is not available is greyed, and shown as switched off.
    void SetNoiseFilterAvailable(bool available) { SetAvailable(kColorNoise, available); }
    void SetRepairAvailable(bool available) { SetAvailable(kRepair, available); }
    void OnCameraGainChanged();

protected:
    const MessageMap& GetMessageMap() const override;
    void OnGroupSwitched(CorrectionGroup group) override;
    void OnDestroy() override;

private:
    enum Field { kAmount, kRadius, kGrainLimit, kDarkLimit, kColorNoise, kRepair, kFieldCount };

    void AttachFields();
    void AttachGroups();
    void LoadGroupStates();
    void SaveGroupStates();

    // The radius counts tenths.
    int GetValue(Field field) const;
    void SetValue(Field field, int value);
    void ShowValue(Field field);
    void SetAvailable(Field field, bool available);
    bool IsAvailable(Field field) const { return !m_unavailable[field]; }

    void OnEditChanged(UINT id);
    void OnEditLeft(UINT id);
    void OnRadiusSpin(NMHDR* notification);
    LRESULT OnSpinReleased(WPARAM spin);
    void OnDisclosure() { m_disclosure.ToggleGroup(true, m_sharpeningGroup); }
    void Change(Field field, int value);
    void Commit(Field field);

    std::array<CAccelAwareEdit, kFieldCount> m_edits;
    std::array<CNotifySpinButtonCtrl, kFieldCount> m_spins;
    std::array<CDisclosureButton, 2> m_disclosureButtons;
    CDisclosureGroup m_sharpeningGroup;
    CDisclosureGroup m_noiseGroup;
    CUSMDisclosureManager m_disclosure;

    std::bitset<kFieldCount> m_unavailable;
    // Changed while their spin arrow is held.
    std::bitset<kFieldCount> m_deferred;
    bool m_refreshing = false;
};
