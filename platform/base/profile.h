// Single values of ini files. A file named without a folder lies among the user's settings. Sections and keys
// are found in any letter case; everything else in a file, comments included, stays as it is.
#pragma once

#include "platform/base/string.h"

// Without blanks and quotes around it; the standard when there is no such key.
CString GetPrivateProfileString(const CString& section, const CString& key, const CString& standard,
                                const CString& file);
// The number that the value begins with, else 0.
int GetPrivateProfileInt(const CString& section, const CString& key, int standard, const CString& file);
// No value removes the key, and no key the section. False with the last error when the file cannot be
// written.
bool WritePrivateProfileString(const char* section, const char* key, const char* value, const CString& file);

// The same from the settings that all programs share, win.ini.
int GetProfileInt(const CString& section, const CString& key, int standard);
