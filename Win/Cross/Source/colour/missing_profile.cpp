#include "Win/Cross/Source/colour/missing_profile.h"

#include <set>
#include <string>

#include "Win/Cross/Source/windows/message_boxes.h"
#include "engine/colour/color_manager.h"
#include "engine/foundation/application/application_services.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/preferences/preferences.h"
#include "platform/window/dialogs/message_box.h"

namespace {

// Of the output type. Empty for line art, and for a user who wants none.
std::string GetOutputProfile(const CImageCorrection& correction, const CPreferences& preferences) {
    ProfileKind kind = kProfileRGB;
    CFileSpec profile;
    switch (correction.GetMode()) {
        case kModeRGB:
        case kModeRGB16:
            profile = correction.GetRGBProfile();
            break;
        case kModeGray:
        case kModeGray16:
            kind = kProfileGray;
            profile = correction.GetGrayProfile();
            break;
        case kModeCMYK:
            kind = kProfileCMYK;
            profile = correction.GetCMYKProfile();
            break;
        default:
            return {};
    }
    const bool isDefault = CColorManager::IsProfileKey(kind, profile.GetName());
    return isDefault ? preferences.GetDefaultOutProfile(kind).GetName() : profile.GetName();
}

// Empty for the device's, which always is one that can be used.
std::string GetInputProfile(const CImageCorrection& correction) {
    const std::string name = correction.GetInputProfile().GetName();
    return CColorManager::IsProfileKey(kProfileInput, name) ? std::string() : name;
}

bool IsMissing(const std::string& name, CColorManager& colors) {
    return !name.empty() && colors.GetProfileFileLocation(name).GetName().empty();
}

}  // namespace

CString DescribeProfile(const std::string& name, CColorManager& colors) {
    if (!IsMissing(name, colors)) return name;
    return FormatText(GetLocalizedString("%s (missing or damaged)", 62207), {name.c_str()});
}

bool ConfirmOutputProfiles(const std::vector<const CImageCorrection*>& corrections,
                           const CPreferences& preferences, CColorManager& colors) {
    if (!colors.IsActive(false)) return true;
    std::set<std::string> missing;
    bool lacksInks = false;
    for (const CImageCorrection* correction : corrections) {
        const std::string output =
            correction->GetConvert() ? GetOutputProfile(*correction, preferences) : std::string();
        const std::string input = output.empty() ? std::string() : GetInputProfile(*correction);
        bool isMissing = false;
        for (const std::string& name : {input, output}) {
            if (!IsMissing(name, colors)) continue;
            isMissing = true;
            missing.insert(name);
        }
        lacksInks |= correction->GetMode() == kModeCMYK && (output.empty() || isMissing);
    }
    CString names;
    for (const std::string& name : missing)
        names += "\n" + DescribeProfile(name, colors);
    if (lacksInks) {
        ShowMessageBox(GetLocalizedString("CMYK files need a CMYK profile and the conversion to it. Choose "
                                          "both in the setup, under Color Management.",
                                          41462) +
                           names,
                       MB_ICONWARNING);
        return false;
    }
    return names.IsEmpty() ||
           ShowMessageBox(GetLocalizedString("A color profile cannot be used, so the file would keep the "
                                             "colors of its source. Save it all the same?",
                                             62209) +
                              names,
                          MB_YESNO | MB_ICONWARNING) == IDYES;
}
