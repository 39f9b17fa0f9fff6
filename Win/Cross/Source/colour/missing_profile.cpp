#include "Win/Cross/Source/colour/missing_profile.h"

#include <set>
#include <string>

#include "Win/Cross/Source/windows/message_boxes.h"
#include "engine/colour/color_manager.h"
#include "engine/colour/conversion_profiles.h"
#include "engine/foundation/application/application_services.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/preferences/preferences.h"
#include "platform/window/dialogs/message_box.h"

CString DescribeProfile(const std::string& name, CColorManager& colors) {
    if (!IsProfileMissing(name, colors)) return name;
    return FormatText(GetLocalizedString("%s (missing or damaged)", 62207), {name.c_str()});
}

bool ConfirmOutputProfiles(const std::vector<const CImageCorrection*>& corrections,
                           const CPreferences& preferences, CColorManager& colors) {
    if (!colors.IsActive(false)) return true;
    std::set<std::string> missing;
    bool lacksInks = false;
    for (const CImageCorrection* correction : corrections) {
        const std::vector<std::string> profiles = GetConversionProfiles(*correction, preferences);
        bool isMissing = false;
        for (const std::string& name : profiles) {
            if (!IsProfileMissing(name, colors)) continue;
            isMissing = true;
            missing.insert(name);
        }
        lacksInks |= correction->GetMode() == kModeCMYK && (profiles.empty() || isMissing);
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
