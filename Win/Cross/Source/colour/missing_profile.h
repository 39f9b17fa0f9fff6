// Output profiles that settings ask for and that cannot be used.
#pragma once

#include <vector>

#include "platform/base/string.h"

class CColorManager;
class CImageCorrection;
class CPreferences;

// How lists and messages call such a profile.
CString DescribeMissingProfile(const CString& name);

// Before pictures with these settings are saved: tells the user which profiles are missing, since the files
// would get other colours than they should. False when nothing shall be saved.
bool ConfirmOutputProfiles(const std::vector<const CImageCorrection*>& corrections,
                           const CPreferences& preferences, CColorManager& colors);
