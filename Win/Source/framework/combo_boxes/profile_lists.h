#pragma once

#include <cstdint>

#include "platform/base/string.h"

class CComboBox;

// Fills combo boxes with the file names of the installed colour profiles.

enum class ProfileListKind : std::int32_t {
    All = -1,
    Input = 0,  // of scanners and cameras, but not grey
    Rgb = 1,    // of displays and printers, as the next one
    Cmyk = 2,
    Gray = 3,  // without the program's own two
};

// Whether it is one of the grey profiles that the program makes.
bool IsGrayProfileName(const CString& name);
// The entry that stands for no profile.
CString GetNoneText();
CString NoneTextToEmpty(const CString& text);

// `image` is the picture of each entry in a themed box, -1 for none.
void FillProfileComboBox(CComboBox* combo, ProfileListKind kind, bool reset, bool addNone, int image = -1);
