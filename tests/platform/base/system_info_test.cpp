/*
 * Checks version data, system figures, the user's language and the list of loaded modules, mostly
 * against the running test program itself. The version block placed in this module below serves
 * twice: it is read back through the program's path, and its address identifies the program among
 * the modules. Tests that change the system version or LC_ALL put them back to a neutral state,
 * since both hold for the whole process.
 */
#include "platform/base/system_info.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>

#include "platform/base/path.h"
#include "platform/base/version_resource.h"
#include "tests/platform/base/temporary_folder.h"

// The inner parentheses keep the macro from taking the commas between the braces for its own.
MODULE_VERSION_RESOURCE((VersionDescription{.fileType = 1,
                                            .fileVersion = {5, 0, 2134, 1},
                                            .productVersion = {3, 6, 0, 0},
                                            .fileVersionText = "5, 0, 2134, 1",
                                            .productName = "LumiVista \xC3\xA9",
                                            .specialBuild = "last"}));

namespace {

TEST(VersionResource, OwnModuleIsReadByItsPath) {
    CVersionResource version;
    ASSERT_TRUE(version.Read(GetModuleFileName()));
    EXPECT_EQ(version.GetFixedFileInfo().signature, 0xFEEF04BDu);
    // Two numbers share 32 bits: 5 and 0 give 0x00050000, 2134 and 1 the lower half.
    EXPECT_EQ(version.GetFixedFileInfo().fileVersionHigh, 0x00050000u);
    EXPECT_EQ(version.GetFixedFileInfo().fileVersionLow, 2134u << 16 | 1);
    // The description names neither language nor code page, so these are the defaults.
    EXPECT_EQ(version.GetLanguage(), 1033);
    EXPECT_EQ(version.GetCodePage(), 1200);
    EXPECT_EQ(version.GetText(1033, 1200, "fileversion"), CString("5, 0, 2134, 1"));
    EXPECT_EQ(version.GetText(1033, 1200, "ProductName"), CString("LumiVista \xC3\xA9"));
    EXPECT_EQ(version.GetText(1033, 1200, "SpecialBuild"), CString("last"));
    // A known field that was left out is an empty text, but an unknown field or another language
    // is no value at all.
    EXPECT_EQ(version.GetText(1033, 1200, "CompanyName"), CString());
    EXPECT_EQ(version.GetText(1033, 1200, "Unknown"), std::nullopt);
    EXPECT_EQ(version.GetText(1031, 1200, "ProductName"), std::nullopt);
}

TEST(VersionResource, OtherFilesHaveNone) {
    const TemporaryFolder folder;
    folder.Write("text", "no program");
    // A program's beginning whose section table lies outside the file.
    folder.Write("cut", std::string("\x7F"
                                    "ELF") +
                            std::string(60, '\xFF'));
    CVersionResource version;
    for (const char* name : {"text", "cut", "missing", ""}) {
        EXPECT_FALSE(version.Read(folder.Program(name))) << name;
    }
    EXPECT_FALSE(version.Read("C:\\lib\\x86_64-linux-gnu\\libc.so.6"));

    const VersionBlock block(VersionDescription{.language = 1031, .codePage = 1252});
    // The bare block is the whole file, with no program around it, and must still be found.
    folder.Write("scsiscan.sys", std::string(reinterpret_cast<const char*>(&block), sizeof block));
    ASSERT_TRUE(version.Read(folder.Program("scsiscan.sys")));
    EXPECT_EQ(version.GetLanguage(), 1031);
}

TEST(SystemInfo, SystemIsTheOneThatTakesTheModernPaths) {
    ASSERT_TRUE(GetSystemVersion());
    EXPECT_EQ(GetSystemVersion()->platform, SystemVersion::Platform::WindowsNT);
    EXPECT_EQ(GetSystemVersion()->major, 5u);
    EXPECT_EQ(GetSystemVersion()->minor, 1u);
    SetSystemVersion(std::nullopt);
    EXPECT_FALSE(GetSystemVersion());
    // Ends the unknown state for the tests that follow.
    SetSystemVersion(SystemVersion{});
}

TEST(SystemInfo, FiguresFitTogether) {
    MemoryStatus memory;
    ASSERT_TRUE(GetMemoryStatus(memory));
    EXPECT_GT(memory.availablePhysical, 0u);
    EXPECT_LE(memory.availablePhysical, memory.totalPhysical);
    EXPECT_LE(memory.totalPhysical, memory.totalPageFile);
    // Strictly less, because the running program itself takes up address space.
    EXPECT_LT(memory.availableVirtual, memory.totalVirtual);
    EXPECT_LE(memory.percentInUse, 100u);

    const HardwareInfo hardware = GetHardwareInfo();
    EXPECT_GT(hardware.processorCount, 0u);
    EXPECT_EQ(hardware.pageSize, static_cast<std::uint32_t>(sysconf(_SC_PAGESIZE)));
    EXPECT_NE(hardware.activeProcessorMask, 0u);
#if defined(__x86_64__)
    ProcessorInfo processor;
    EXPECT_EQ(DetectProcessor(&processor) & 7, 7u);
    // Also shows that the twelve characters are followed by a zero.
    EXPECT_EQ(std::string(processor.vendor).size(), 12u);
    EXPECT_EQ(processor.systemFeatures & 7, 7u);
#endif
}

TEST(SystemInfo, LanguageFollowsTheUsersSettings) {
    // Austria gets the id of German and Britain that of the C locale, while the two Chinese
    // locales differ by country. The code deo begins like de but must not be taken for German.
    const struct {
        const char* locale;
        std::uint16_t id;
    } cases[] = {{"de_AT.UTF-8", 1031}, {"zh_CN.UTF-8", 2052}, {"zh_TW", 1028},      {"C", 1033},
                 {"en_GB", 1033},       {"deo", 1033},         {"ja_JP.UTF-8", 1041}};
    for (const auto& [locale, id] : cases) {
        setenv("LC_ALL", locale, 1);
        EXPECT_EQ(GetUserLanguage(), id) << locale;
    }
    unsetenv("LC_ALL");
}

TEST(SystemInfo, ModulesOfAProcess) {
    const std::vector<ModuleInfo> modules = ListModules(static_cast<std::uint32_t>(getpid()));
    const auto inModule = [](const void* address) {
        return [address](const ModuleInfo& module) {
            // An address below the module wraps round to a huge unsigned number, so one comparison
            // checks both ends. With base 1000 and size 100, 1050 gives 50 and is inside, while
            // 990 is far beyond 100.
            return reinterpret_cast<std::uint64_t>(address) - module.baseAddress < module.size;
        };
    };
    const auto own = std::find_if(modules.begin(), modules.end(), inModule(&kModuleVersionBlock));
    ASSERT_NE(own, modules.end());
    EXPECT_EQ(own->path, GetModuleFileName());
    EXPECT_GT(modules.size(), 3u);
    EXPECT_TRUE(ListModules(0).empty());
}

}  // namespace
