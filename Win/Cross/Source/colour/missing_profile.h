#pragma once

#include "platform/base/string.h"

class CColorManager;
class CImageCorrection;
class CPreferences;

// The output profile that a picture with these settings would go through, by name, when it is missing or
// damaged. Empty when all is well, and when the settings ask for no conversion.
CString FindMissingOutputProfile(const CImageCorrection& correction, const CPreferences& preferences,
                                 CColorManager& colors);

// How lists and messages call such a profile.
CString DescribeMissingProfile(const CString& name);
