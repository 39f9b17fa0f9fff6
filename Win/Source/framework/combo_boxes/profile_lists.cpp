/*
 * Fills a combo box with the installed colour profiles of one kind. Each file is first judged by
 * its name, then opened and sorted by the device class and colour space in its header. Names that
 * pass go through the combo functions, so themed and plain boxes both work.
 */
#include "Win/Source/framework/combo_boxes/profile_lists.h"

#include <optional>

#include "Win/Cross/Source/colour/gray_profiles.h"
#include "Win/Source/framework/combo_boxes/combo_functions.h"
#include "engine/foundation/application/application_services.h"
#include "platform/colour/color_profile.h"
#include "platform/colour/display_profile.h"
#include "platform/colour/gray_carrier.h"
#include "platform/colour/profile_files.h"

namespace {

// Nothing for a profile that no list offers.
std::optional<ProfileListKind> ClassifyProfile(const ColorProfileHeader& header, const CString& name) {
    const bool isInput = header.deviceClass == ProfileSignature("scnr");
    const bool isOutput =
        header.deviceClass == ProfileSignature("mntr") || header.deviceClass == ProfileSignature("prtr");
    // Other classes, such as device links and abstract profiles, are in no list, not even under
    // All.
    if (!isInput && !isOutput) return std::nullopt;
    // Grey is tested before the device class, so a grey scanner profile is listed as Gray and not
    // as Input.
    if (header.dataColorSpace == ProfileSignature("GRAY"))
        return IsGrayProfileName(name) ? std::nullopt : std::optional(ProfileListKind::Gray);
    if (isInput) return ProfileListKind::Input;
    if (header.dataColorSpace == ProfileSignature("RGB ")) return ProfileListKind::Rgb;
    if (header.dataColorSpace == ProfileSignature("CMYK")) return ProfileListKind::Cmyk;
    // A printer profile in some further colour space, Lab for instance, ends here.
    return std::nullopt;
}

}  // namespace

bool IsGrayProfileName(const CString& name) {
    return name.CompareNoCase(GetDefaultGrayProfileName(true)) == 0 ||
           name.CompareNoCase(GetDefaultGrayProfileName(false)) == 0 || name.Find("Tavrin GrayProfile") >= 0;
}

CString GetNoneText() {
    return GetLocalizedString("None", 43008);
}

CString NoneTextToEmpty(const CString& text) {
    // Compares with the localized text, so it recognises the entry only in the language now in
    // use.
    return text == GetNoneText() ? CString() : text;
}

// Without `reset` the names are appended to what the box holds, with no check for duplicates.
void FillProfileComboBox(CComboBox* combo, ProfileListKind kind, bool reset, bool addNone, int image) {
    if (reset) ResetComboContent(combo);
    if (addNone) AddComboString(combo, GetNoneText());
    for (FoundFile& file : FindInstalledProfiles()) {
        const CString& name = file.name.Trim(' ');
        // Tested by name before Open, which saves opening a file that would be skipped anyway.
        if (IsCopyOfDisplayProfile(name)) continue;
        const std::shared_ptr<CColorProfile> profile = CColorProfile::Open(file.path);
        // The program makes those for opened grey pictures.
        if (!profile || GetCarriedGrayProfile(*profile)) continue;
        const std::optional<ProfileListKind> found = ClassifyProfile(profile->GetHeader(), name);
        if (found && (kind == ProfileListKind::All || kind == found)) AddComboString(combo, name, image);
    }
}
