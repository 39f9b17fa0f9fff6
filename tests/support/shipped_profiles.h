#pragma once

#include "platform/base/path.h"

// The path of a profile that the build has made beside the test programs.
inline CString ShippedProfile(const char* name) {
    const CString program = GetModuleFileName();
    return program.Left(program.ReverseFind('\\') + 1) + "Profiles\\" + name;
}
