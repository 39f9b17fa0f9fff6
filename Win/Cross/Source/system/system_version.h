#pragma once

#include <cstdint>

#include "platform/base/string.h"

// The kinds of system that the program tells apart. Files and dialogs show the numbers.
enum SystemKind : std::int32_t {
    kSystemUnknown = 0,
    kSystemWindowsNT = 1,
    kSystemWindows2000 = 2,
    kSystemWindowsXP = 3,
    kSystemWindows95 = 4,
    kSystemWindows98 = 5,
    kSystemWindows98SE = 6,
    kSystemWindowsMe = 7,
    kSystemWin32s = 8,
    kSystemServer2003 = 9,
    kSystemWindowsVista = 10,
};

// False when the system doesn't say what it is; it is unknown then.
bool GetOSVersion(CString& name, std::int32_t& kind);

// The debug option that simulates an old system makes all three true.
bool IsWindows9x();
bool IsWindowsNT();
bool IsWindows2000OrLater();

bool IsWindows98();
bool IsWindowsMe();
bool IsWindowsXP();

// Whether a system of that kind keeps a list of its scanners and cameras.
bool HasStillImageService(std::int32_t kind);
