#pragma once

#include <array>
#include <map>
#include <memory>

#include "Win/Source/framework/combo_boxes/theme_combo_box.h"
#include "Win/Source/framework/controls/id_type_map.h"
#include "Win/Source/framework/disclosure/disclosure_window.h"
#include "engine/imagemodel/image_setting.h"
#include "platform/window/controls/list_box.h"
#include "platform/window/dialogs/dialog.h"
#include "platform/window/kits/button_st.h"
#include "platform/window/kits/pp_tool_tip.h"

class CImageData;
class CPreferencesPC;
class CSetupHandler;
class CThumbnailHandler;
struct CThumbnailJobOptions;

// Asks which images a run of the browser covers, and which of five changes it makes to them. It fills in the
// options and changes no file. The shown image can be the source of a neutralization when the first of its
// gains is not 0. True when the user confirmed.
bool RunModifySelectedDialog(CWnd* parent, CThumbnailHandler* handler, CThumbnailJobOptions& options,
                             const std::array<float, 3>& shownGains, bool offersCameraSetups);

class CNewModifySelectedDialog : public CDisclosureWindow<CDialog>, private CIDTypeMap {
public:
    // Nothing of it is owned.
    struct Context {
        CThumbnailHandler& handler;
        CThumbnailJobOptions& options;
        CPreferencesPC& preferences;
        CSetupHandler* setups;
        bool shownImageHasGains;
        bool offersCameraSetups = false;
    };

    CNewModifySelectedDialog(const Context& context, CWnd* parent);

    bool OnInitDialog() override;
    void OnOK() override;
    void OnCancel() override;
    bool PreTranslateMessage(MSG* message) override;

private:
    const MessageMap& GetMessageMap() const override;
    void InitIDTypes() override;
    void InitDisclosureGroups() override;
    std::unique_ptr<CDisclosureManager> CreateDisclosureManager() override;
    void OnDestroy() override;

    void ShowOptions();
    void ShowSettingAndPreset();
    void SetFirstFocus();
    void EnableControls();
    bool LacksNewName();
    void OnRename();
    void OnChangeIptc();
    void EnableNeutralizationList();
    void DeriveSettingName();
    void CountImages();
    // Null without a capture flow.
    CImageData* GetShownImage() const;
    bool IsSetupChosen() const { return m_settingSource.GetCurSel() > 0; }

    void FillNeutralizationList();
    void CreatePreset();
    void DeletePreset();

    void OnScopeChanged();
    void OnSettingSourceChanged();
    void OnNeutralizationChanged();
    void OnAddKeyword();
    void OnRemoveKeywords();
    void OnToolTipDisplay(NMHDR* notification);

    void ReadListedSettings();
    void StoreSetting();
    void StoreCropOfShownImage();
    void StoreTexts();
    void StoreNeutralization();
    void StoreLayout();

    const Context m_context;
    CThumbnailJobOptions& m_options;
    // What the list of neutralizations goes back to after one of its commands.
    int m_neutralizationEntry = CB_ERR;

    std::array<CDisclosureButton, 5> m_groupButtons;
    std::array<CDisclosureGroup, 5> m_groups;
    std::array<CXPStyleButtonST, 10> m_themedButtons;
    CThemeComboBox m_scope;
    CThemeComboBox m_settingMode;
    CThemeComboBox m_settingSource;
    // By their place in that list, as they were when it was filled: a shot brings its own ones.
    std::map<int, std::unique_ptr<CImageSetting>> m_listedSettings;
    CThemeComboBox m_neutralization;
    CThemeComboBox m_processing;
    CListBox m_keywords;
    CPPToolTip m_toolTip;
};
