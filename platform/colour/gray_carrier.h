// Pictures are converted as RGB, also grey ones. A grey picture's own profile goes along with them inside an
// RGB profile that has the same tones.
#pragma once

#include <memory>

#include "platform/colour/color_profile.h"

// Null, with the last error set, for a profile that isn't grey or has no tone curve. The same profile always
// gives the same bytes.
std::shared_ptr<CColorProfile> MakeGrayCarrier(const CColorProfile& grayProfile);
// The grey profile; null when the RGB one carries none.
std::shared_ptr<CColorProfile> GetCarriedGrayProfile(const CColorProfile& rgbProfile);
