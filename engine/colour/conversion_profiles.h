// Which profiles the settings of a picture convert its colours with.
#pragma once

#include <string>
#include <vector>

class CColorManager;
class CImageCorrection;
class CPreferences;

// The output profile, and the input one where it isn't the device's, which can always be used. Empty for a
// picture that isn't converted.
std::vector<std::string> GetConversionProfiles(const CImageCorrection& correction,
                                               const CPreferences& preferences);
bool IsProfileMissing(const std::string& name, CColorManager& colors);
