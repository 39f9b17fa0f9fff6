#include "Win/Cross/Source/texts/ui_language.h"

#include <cstdlib>
#include <optional>

#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Cross/Source/files/special_folders.h"
#include "platform/base/library.h"
#include "platform/base/registry.h"
#include "platform/base/system_info.h"
#include "platform/base/version_resource.h"

namespace {

constexpr std::uint16_t kEnglish = 1033;
constexpr std::uint16_t kChineseHongKong = 3076;

// The value is a hexadecimal text such as "00000409".
std::uint16_t ReadResourceLocale() {
    RegistryValue value;
    if (!ReadRegistryValue(HKEY_CURRENT_USER, "Default\\Control Panel\\Desktop\\ResourceLocale", "", value) ||
        value.type != REG_SZ)
        return 0;
    return static_cast<std::uint16_t>(std::strtoul(value.GetText(), nullptr, 16));
}

std::uint16_t FindLanguage(const SystemVersion& version) {
    if (version.platform == SystemVersion::Platform::Windows) return ReadResourceLocale();
    if (version.platform != SystemVersion::Platform::WindowsNT || version.major >= 5) return 0;
    const std::uint16_t language = GetSystemResourceLanguage();
    return language == kEnglish && ProbeImeContext() != 0 ? kChineseHongKong : language;
}

}  // namespace

std::uint16_t GetUILanguageID() {
    const std::optional<SystemVersion> version = GetSystemVersion();
    if (!version) return 0;
    const std::uint16_t language = FindLanguage(*version);
    return language != 0 ? language : GetUserLanguage();
}

std::uint16_t GetSystemResourceLanguage() {
    CVersionResource resource;
    const CString system = GetSystemFolder();
    return !system.IsEmpty() && resource.Read(JoinFolder(system) + "ntdll.dll") ? resource.GetLanguage() : 0;
}

int ProbeImeContext() {
    CLibrary library;
    if (!library.Load("imm32.dll")) return 0;
    const auto release = library.GetEntry<int(void* window, void* context)>("ImmReleaseContext");
    return release ? release(nullptr, nullptr) : 0;
}
