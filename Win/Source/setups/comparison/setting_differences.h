// Compares two sets of image settings value by value, in the user's words.
#pragma once

#include <vector>

#include "platform/base/string.h"

class CImageSetting;

struct SettingDifference {
    CString name;
    CString stored;
    CString current;
};

// Both must have a correction and a description. What a setup does not carry, such as the crop, is left out.
std::vector<SettingDifference> FindDifferences(const CImageSetting& stored, const CImageSetting& current);
