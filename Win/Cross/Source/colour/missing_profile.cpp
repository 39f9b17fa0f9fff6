#include "Win/Cross/Source/colour/missing_profile.h"

#include "engine/colour/color_manager.h"
#include "engine/foundation/application/application_services.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/preferences/preferences.h"

namespace {

// Line art has none.
CFileSpec GetOutputProfile(const CImageCorrection& correction, ProfileKind& kind) {
    switch (correction.GetMode()) {
        case kModeRGB:
        case kModeRGB16:
            kind = kProfileRGB;
            return correction.GetRGBProfile();
        case kModeGray:
        case kModeGray16:
            kind = kProfileGray;
            return correction.GetGrayProfile();
        case kModeCMYK:
            kind = kProfileCMYK;
            return correction.GetCMYKProfile();
        default:
            return {};
    }
}

}  // namespace

CString FindMissingOutputProfile(const CImageCorrection& correction, const CPreferences& preferences,
                                 CColorManager& colors) {
    if (!correction.GetConvert() || !colors.IsActive(false)) return {};
    ProfileKind kind = kProfileRGB;
    CFileSpec profile = GetOutputProfile(correction, kind);
    if (CColorManager::IsProfileKey(kind, profile.GetName()))
        profile = preferences.GetDefaultOutProfile(kind);
    const std::string& name = profile.GetName();
    const bool isThere = name.empty() || !colors.GetProfileFileLocation(name).GetName().empty();
    return isThere ? std::string() : name;
}

CString DescribeMissingProfile(const CString& name) {
    return FormatText(GetLocalizedString("%s (missing or damaged)", 62207), {name});
}
