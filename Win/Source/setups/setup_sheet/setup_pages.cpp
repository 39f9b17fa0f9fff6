/*
 * Builds the pages that edit settings by binding each control to a getter and a setter of the
 * draft's correction or description. The bindings refer to the draft itself, so it has to outlive
 * the pages. Values move in two steps, between draft and fields in LoadFields and StoreFields, and
 * between fields and controls in the base class. CDraftPage ties the first step to the page's
 * coming and going, so pages need not know of each other.
 */
#include "Win/Source/setups/setup_sheet/setup_pages.h"

#include "Win/Cross/Source/colour/icm_color_manager.h"
#include "Win/Cross/Source/colour/missing_profile.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/framework/windows/window_functions.h"
#include "Win/Source/preview/setups/device_combos.h"
#include "Win/Source/setups/forms/setting_choices.h"
#include "Win/Source/setups/setup_sheet/setup_draft.h"
#include "Win/Source/shell/app.h"
#include "engine/foundation/application/application_services.h"
#include "engine/imagemodel/preferences/preference_values.h"
#include "platform/window/controls/notifications.h"

namespace {

// Numbered in a row up to 6206 for the dialog templates, so a new page belongs at the end: one put
// in between would shift those after it.
enum Template : UINT {
    kFilmPage = 6201,
    kScanPage,
    kOutputPage,
    kAutoLevelsPage,
    kEndPointsPage,
    kColorPage
};

enum Control : UINT {
    kFilmType = 1010,
    kEnhancedShadow,

    kQuality = 1020,
    kDescreen,
    kAdaptiveLight,

    kMode = 1030,
    kResolution,

    kAutoShadow = 1040,
    kShadowCast,
    kAutoHighlight,
    kHighlightCast,

    // Each of the two is followed by the dot's red, green and blue.
    kShadowEnd = 1050,
    // The step of four leaves room for three dots after each end: 1051 to 1053 for the shadow,
    // 1055 to 1057 for the highlight.
    kHighlightEnd = 1054,

    kInputProfile = 1060,
    kRgbProfile,
    kCmykProfile,
    kGrayProfile,
    kConvert,
    kEmbedProfile,
};

using Correction = CImageCorrection;
using Description = CImageDescription;

constexpr int kHighestResolution = 20000;

// Ties a profile setting to the name shown in a list. The correction is captured by reference, the
// two member pointers by value, since they are parameters of this call.
Setting<std::string> ProfileOf(Correction& correction, CFileSpec (Correction::*get)() const,
                               void (Correction::*set)(const CFileSpec&)) {
    return {[&correction, get] { return (correction.*get)().GetName(); },
            [&correction, set](const std::string& name) { (correction.*set)(MakeProfileSpec(name)); }};
}

// The entry that stands for another profile names that one too.
std::vector<ProfilePlaceholder> MakePlaceholders(const char* key, const char* text,
                                                 const std::string& profile) {
    // With the text "Default" and the profile "Printer" the entry reads "Default (Printer)", and
    // without a profile just "Default".
    const CString shown = profile.empty() ? CString(text) : FormatText("%s (%s)", {text, profile.c_str()});
    // The second entry has an empty key, so an empty profile name stands for none.
    return {{key, shown}, {"", GetNoneText()}};
}

// Handed to BindProfile as a function and not as a list, so that the name of the device's profile
// can be asked for again when it changes.
std::vector<ProfilePlaceholder> GetInputPlaceholders() {
    return MakePlaceholders(kDeviceProfileKey, GetLocalizedString("Device profile", 62122),
                            GetApp()->GetColorManager()->GetDeviceProfileName());
}

// The returned function outlives this call, so it holds copies of both arguments. Of the key it
// copies only the pointer, whose text has to last as long.
auto OutputPlaceholders(const char* key, ProfileKind kind) {
    return [=] {
        const std::string name = GetApp()->GetPreferences()->GetDefaultOutProfile(kind).GetName();
        return MakePlaceholders(key, GetLocalizedString("Default", 62123),
                                DescribeProfile(name, *GetApp()->GetColorManager()).String());
    };
}

}  // namespace

bool CDraftPage::OnSetActive() {
    // Comes before the base class, which then finds the draft's present values when it shows the
    // page.
    LoadFields();
    return CFieldPage::OnSetActive();
}

bool CDraftPage::OnKillActive() {
    // The base class first takes over the controls' contents and checks them. If it refuses, the
    // user stays on the page and the draft is not touched.
    if (!CFieldPage::OnKillActive()) return false;
    StoreFields();
    return true;
}

CFilmPage::CFilmPage(CSetupDraft& draft, bool cameraMode) : CDraftPage(kFilmPage), m_cameraMode(cameraMode) {
    Correction& correction = draft.GetCorrection();
    BindChoice(kFilmType, GetFilmTypeChoices(),
               SettingOf(correction, &Correction::GetFilmType, &Correction::SetFilmType));
    BindCheck(kEnhancedShadow,
              SettingOf(correction, &Correction::GetEnhancedShadow, &Correction::SetEnhancedShadow));
}

bool CFilmPage::OnInitDialog() {
    if (m_cameraMode) SetChildrenState(this, kDisableChildren);
    return CDraftPage::OnInitDialog();
}

CScanPage::CScanPage(CSetupDraft& draft, bool cameraMode) : CDraftPage(kScanPage), m_cameraMode(cameraMode) {
    Description& description = draft.GetDescription();
    // The list counts from 0 and the levels from 1: level 3 is shown as item 2, and item 2 is
    // stored as level 3.
    BindIndex(kQuality,
              {[&description] { return description.GetResizeLevel() - 1; },
               [&description](int item) { description.SetResizeLevel(static_cast<ResizeLevel>(item + 1)); }});
    BindNumber(kDescreen, 0, 100,
               SettingOf(description, &Description::GetDescreen, &Description::SetDescreen));
    BindNumber(kAdaptiveLight, 0, 100,
               SettingOf(description, &Description::GetAdaptiveLight, &Description::SetAdaptiveLight));
}

const MessageMap& CScanPage::GetMessageMap() const {
    static const MessageMap map(CDraftPage::GetMessageMap(),
                                {On::Control(CBN_SELCHANGE, kQuality, &CScanPage::OnQualityChanged)});
    return map;
}

bool CScanPage::OnInitDialog() {
    m_quality.SubclassDlgItem(kQuality, this);
    // The list must be filled before the base class runs below, since an index can only be
    // selected among items that exist.
    FillQualityComboBox(&m_quality);
    // Item data of 0 marks a quality that is listed but cannot be chosen. OnQualityChanged has the
    // box validate each new selection.
    for (int item = 0; item < m_quality.GetCount(); ++item)
        m_quality.SetItemEnabled(item, m_quality.GetItemData(item) != 0);
    if (m_cameraMode) SetChildrenState(this, kDisableChildren);
    return CDraftPage::OnInitDialog();
}

COutputFormatPage::COutputFormatPage(CSetupDraft& draft) : CDraftPage(kOutputPage) {
    BindChoice(kMode, GetOutputModeChoices(),
               SettingOf(draft.GetCorrection(), &Correction::GetMode, &Correction::SetMode));
    // The range starts at 1, so a resolution of 0 is not accepted.
    BindNumber(kResolution, 1, kHighestResolution,
               SettingOf(draft.GetDescription(), &Description::GetResolution, &Description::SetResolution));
}

CAutoLevelsPage::CAutoLevelsPage(CSetupDraft& draft) : CDraftPage(kAutoLevelsPage) {
    Correction& correction = draft.GetCorrection();
    // Both ends have a signed range around 0, so the automatic result can be shifted either way.
    BindNumber(kAutoShadow, -50, 50,
               SettingOf(correction, &Correction::GetAutoShadow, &Correction::SetAutoShadow));
    BindCheck(kShadowCast,
              SettingOf(correction, &Correction::GetRemoveCastShadow, &Correction::SetRemoveCastShadow));
    BindNumber(kAutoHighlight, -50, 50,
               SettingOf(correction, &Correction::GetAutoHighlight, &Correction::SetAutoHighlight));
    BindCheck(kHighlightCast, SettingOf(correction, &Correction::GetRemoveCastHighlight,
                                        &Correction::SetRemoveCastHighlight));
}

CEndPointsPage::CEndPointsPage(CSetupDraft& draft) : CDraftPage(kEndPointsPage) {
    Correction& correction = draft.GetCorrection();
    // One array holds the dots of both ends, the shadow's half first. If it had eight, the
    // highlight's green would be 4 + 1 = 5.
    constexpr int dotsOfAnEnd = Correction::kDotColorCount / 2;
    for (const int end : {0, 1}) {
        const UINT control = end == 0 ? kShadowEnd : kHighlightEnd;
        // The setters run long after the loop, so end and dot are captured by value and only the
        // correction by reference.
        BindChoice(control, GetEndPointChoices(),
                   {[&correction, end] { return correction.GetEndPoint(end); },
                    [&correction, end](int mode) { correction.SetEndPoint(end, mode); }});
        for (int channel = 0; channel < 3; ++channel) {
            const int dot = end * dotsOfAnEnd + channel;
            BindNumber(control + 1 + channel, 0, 255,
                       {[&correction, dot] { return correction.GetDotColor(dot); },
                        [&correction, dot](int level) {
                            // The bound range of 0 to 255 makes the level fit into a byte.
                            correction.SetDotColor(dot, static_cast<std::uint8_t>(level));
                        }});
        }
    }
}

CColorManagementPage::CColorManagementPage(CSetupDraft& draft) : CDraftPage(kColorPage) {
    Correction& correction = draft.GetCorrection();
    // The input list offers the device's profile as its special entry, while the three output
    // lists offer the default from the preferences for their own kind.
    BindProfile(kInputProfile, ProfileListKind::Input, GetInputPlaceholders,
                ProfileOf(correction, &Correction::GetInputProfile, &Correction::SetInputProfile));
    BindProfile(kRgbProfile, ProfileListKind::Rgb, OutputPlaceholders(kDefaultRGBKey, kProfileRGB),
                ProfileOf(correction, &Correction::GetRGBProfile, &Correction::SetRGBProfile));
    BindProfile(kCmykProfile, ProfileListKind::Cmyk, OutputPlaceholders(kDefaultCMYKKey, kProfileCMYK),
                ProfileOf(correction, &Correction::GetCMYKProfile, &Correction::SetCMYKProfile));
    BindProfile(kGrayProfile, ProfileListKind::Gray, OutputPlaceholders(kDefaultGrayKey, kProfileGray),
                ProfileOf(correction, &Correction::GetGrayProfile, &Correction::SetGrayProfile));
    BindCheck(kConvert, SettingOf(correction, &Correction::GetConvert, &Correction::SetConvert));
    BindCheck(kEmbedProfile,
              SettingOf(correction, &Correction::GetEmbedProfile, &Correction::SetEmbedProfile));
}

void CColorManagementPage::Refresh() {
    // A page that has not been shown yet has no window and needs no refresh. Otherwise the user's
    // choices are first read from the controls and then written back; if the reading fails, the
    // controls are left as they are.
    if (m_hWnd && UpdateData(true)) UpdateData(false);
}
