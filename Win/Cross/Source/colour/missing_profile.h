// Profiles that settings ask for and that cannot be used.
#pragma once

#include <string>
#include <vector>

#include "platform/base/string.h"

class CColorManager;
class CImageCorrection;
class CPreferences;

// How lists and messages call a profile: by its name, with a remark when it cannot be used.
CString DescribeProfile(const std::string& name, CColorManager& colors);

// Before pictures with these settings are saved: tells the user which profiles are missing, since the files
// would get other colours than they should. False when nothing shall be saved.
bool ConfirmOutputProfiles(const std::vector<const CImageCorrection*>& corrections,
                           const CPreferences& preferences, CColorManager& colors);
