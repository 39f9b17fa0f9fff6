/*
 * Turns a picture's colour settings into the names of the profiles to convert with, and tells
 * whether a named profile can be found. The picture's mode picks the output profile, the
 * preferences replace a key by a default, and without an output name the list stays empty whatever
 * the input is.
 */
#include "engine/colour/conversion_profiles.h"

#include "engine/colour/color_manager.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/preferences/preferences.h"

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
    // The key is tested against the kind of the mode, and the default is looked up by the same
    // kind, so the two must be set together in each case above.
    const bool isDefault = CColorManager::IsProfileKey(kind, profile.GetName());
    return isDefault ? preferences.GetDefaultOutProfile(kind).GetName() : profile.GetName();
}

}  // namespace

std::vector<std::string> GetConversionProfiles(const CImageCorrection& correction,
                                               const CPreferences& preferences) {
    const std::string output =
        correction.GetConvert() ? GetOutputProfile(correction, preferences) : std::string();
    if (output.empty()) return {};
    const std::string input = correction.GetInputProfile().GetName();
    // With one name in the list, that name is the output; the input comes first only when there
    // are two.
    const bool isOfDevice = input.empty() || CColorManager::IsProfileKey(kProfileInput, input);
    return isOfDevice ? std::vector{output} : std::vector{input, output};
}

// An empty name asks for no profile, so it isn't missing.
bool IsProfileMissing(const std::string& name, CColorManager& colors) {
    return !name.empty() && colors.GetProfileFileLocation(name).GetName().empty();
}
