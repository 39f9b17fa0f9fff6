#pragma once

#include <memory>

#include "platform/colour/color_profile.h"

// The two grey profiles that the program makes itself, so that an image from an RGB profile can become a grey
// one: an input profile whose curve comes as near as one gamma can to the neutral tones of the RGB profile,
// and an output profile without a curve. They lie among the installed profiles.
struct GrayProfiles {
    std::shared_ptr<CColorProfile> input;
    std::shared_ptr<CColorProfile> output;
};

// Makes both anew. The name is that of the RGB profile. One that carries a grey profile has no need of them:
// both are that one then. Both are null when one cannot be made; the user is told when its file cannot be
// written.
GrayProfiles MakeGrayProfiles(const CColorProfile& rgbProfile, const CString& rgbProfileName);

CString GetDefaultGrayProfileName(bool input);
