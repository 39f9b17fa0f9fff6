/*
 * Sorts the system into a SystemKind by its platform first, then by its major and minor numbers.
 * The public questions are answered from that kind, which is worked out anew at each call. The
 * debug option for an old system affects only the three questions about families of systems, not
 * the kind itself or the questions about a single system.
 */
#include "Win/Cross/Source/system/system_version.h"

#include "Win/Cross/Source/diagnostics/debug_options.h"
#include "platform/base/system_info.h"

namespace {

// Indexed by SystemKind, so the order must follow the enum's numbers from 0 to 10. A new kind
// needs its name here, or GetOSVersion would read past the end.
constexpr const char* kSystemNames[] = {
    "OSUnknown",
    "Microsoft Windows NT",
    "Microsoft Windows 2000",
    "Microsoft Windows XP",
    "Microsoft Windows 95",
    "Microsoft Windows 98",
    "Microsoft Windows 98 SE",
    "Microsoft Windows Me",
    "Microsoft Win32s",
    "Microsoft Server 2003",
    "Microsoft Windows Vista",
};

// Only major 5 needs the minor number: 5.1 gives kSystemWindowsXP, and a minor number not listed
// gives kSystemUnknown.
SystemKind KindOfNT(std::uint32_t major, std::uint32_t minor) {
    if (major <= 4) return kSystemWindowsNT;
    if (major == 6) return kSystemWindowsVista;
    if (major != 5) return kSystemUnknown;
    switch (minor) {
        case 0:
            return kSystemWindows2000;
        case 1:
            return kSystemWindowsXP;
        case 2:
            return kSystemServer2003;
    }
    return kSystemUnknown;
}

SystemKind KindOfWindows(const SystemVersion& version) {
    if (version.major != 4) return kSystemUnknown;
    switch (version.minor) {
        case 0:
            return kSystemWindows95;
        case 10:
            // Looks at the second character of the service pack, so " A " means the Second
            // Edition.
            return version.servicePack.Mid(1, 1) == "A" ? kSystemWindows98SE : kSystemWindows98;
        case 90:
            return kSystemWindowsMe;
    }
    return kSystemUnknown;
}

SystemKind KindOf(const SystemVersion& version) {
    switch (version.platform) {
        case SystemVersion::Platform::WindowsNT:
            return KindOfNT(version.major, version.minor);
        case SystemVersion::Platform::Windows:
            return KindOfWindows(version);
        case SystemVersion::Platform::Win32s:
            return kSystemWin32s;
    }
    return kSystemUnknown;
}

std::int32_t GetSystemKind() {
    const std::optional<SystemVersion> version = GetSystemVersion();
    return version ? KindOf(*version) : kSystemUnknown;
}

// Lists the kinds one by one because their numbers are not grouped by family: kSystemServer2003 is
// 9, behind those of the other family. A new kind has to be added by hand.
bool IsOfNTFamily(std::int32_t kind) {
    return kind == kSystemWindowsNT || kind == kSystemWindows2000 || kind == kSystemWindowsXP ||
           kind == kSystemServer2003 || kind == kSystemWindowsVista;
}

bool IsOldSystemSimulated() {
    return GetDebugOptions()->SimulateWin98SE;
}

}  // namespace

bool GetOSVersion(CString& name, std::int32_t& kind) {
    kind = GetSystemKind();
    // An unknown system has the number 0 and so gets a name as well, "OSUnknown".
    name = kSystemNames[kind];
    return GetSystemVersion().has_value();
}

bool IsWindows9x() {
    return (GetSystemVersion() && !IsOfNTFamily(GetSystemKind())) || IsOldSystemSimulated();
}

bool IsWindowsNT() {
    return IsOfNTFamily(GetSystemKind()) || IsOldSystemSimulated();
}

bool IsWindows2000OrLater() {
    const std::int32_t kind = GetSystemKind();
    return (IsOfNTFamily(kind) && kind != kSystemWindowsNT) || IsOldSystemSimulated();
}

bool IsWindows98() {
    return GetSystemKind() == kSystemWindows98;
}

bool IsWindowsMe() {
    return GetSystemKind() == kSystemWindowsMe;
}

bool IsWindowsXP() {
    return GetSystemKind() == kSystemWindowsXP;
}

bool HasStillImageService(std::int32_t kind) {
    return kind != kSystemUnknown && kind != kSystemWindowsNT && kind != kSystemWindows95 &&
           kind != kSystemWin32s;
}
