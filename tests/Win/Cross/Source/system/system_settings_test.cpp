/*
 * Checks how the program finds the user interface language, the input method library and the
 * user's folders. Each test sets up the registry, a named library or the system version, then
 * compares what the lookups return. The fixture points XDG_CONFIG_HOME at a temporary folder and
 * puts back both that and the system version afterwards, because they belong to the whole process.
 */
#include "Win/Cross/Source/texts/ui_language.h"

#include <gmock/gmock.h>

#include "Win/Cross/Source/files/special_folders.h"
#include "platform/base/library.h"
#include "platform/base/registry.h"
#include "platform/base/system_info.h"
#include "tests/platform/base/temporary_folder.h"

namespace {

using Platform = SystemVersion::Platform;

class SystemSettings : public testing::Test {
protected:
    SystemSettings() {
        const char* former = std::getenv("XDG_CONFIG_HOME");
        // Copied before the setenv below, which may invalidate the pointer that getenv returned.
        if (former) m_formerFolder = former;
        setenv("XDG_CONFIG_HOME", m_folder.Host("").c_str(), 1);
    }
    ~SystemSettings() override {
        SetSystemVersion(SystemVersion());
        m_formerFolder.empty() ? unsetenv("XDG_CONFIG_HOME")
                               : setenv("XDG_CONFIG_HOME", m_formerFolder.c_str(), 1);
    }

    TemporaryFolder m_folder;
    std::string m_formerFolder;
};

TEST_F(SystemSettings, TellTheLanguageInEachSystemsWay) {
    EXPECT_EQ(GetUILanguageID(), GetUserLanguage());
    SetSystemVersion(SystemVersion{.platform = Platform::Windows, .major = 4, .minor = 10});
    EXPECT_EQ(GetUILanguageID(), GetUserLanguage());
    // The digits are hexadecimal: 0x0407 is 4 * 256 + 7 = 1031.
    WriteRegistryValue(HKEY_CURRENT_USER, "Default\\Control Panel\\Desktop\\ResourceLocale",
                       RegistryValue::Text("", "00000407"));
    EXPECT_EQ(GetUILanguageID(), 1031);
    SetSystemVersion({});
    EXPECT_EQ(GetUILanguageID(), 0);
}

int AnswerNothing(void*, void*) {
    return 1;
}

TEST_F(SystemSettings, AskTheInputMethodLibrary) {
    EXPECT_EQ(ProbeImeContext(), 0);
    CLibrary::Supply("imm32.dll", {{"ImmReleaseContext", reinterpret_cast<void*>(AnswerNothing)}});
    EXPECT_EQ(ProbeImeContext(), 1);
    CLibrary::Supply("imm32.dll", {});
}

TEST_F(SystemSettings, TellWhereTheUsersFoldersAre) {
    const char* const key = "Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\Shell Folders";
    const char* const userKey = "Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders";
    const CString own = m_folder.Program("");
    WriteRegistryValue(HKEY_CURRENT_USER, key, RegistryValue::Text("My Pictures", own));
    EXPECT_EQ(GetShellFolderPath("My Pictures"), own);
    EXPECT_EQ(GetScratchpadFolder(), own + "Scratchpad\\");

    WriteRegistryValue(HKEY_CURRENT_USER, key, RegistryValue::Text("My Pictures", "C:\\gone"));
    // The first key now names a folder that doesn't exist, so the lookup falls back to this one.
    // It has to expand the variable and turn the host path into the program's form, since
    // m_folder.Host is expected back as m_folder.Program.
    WriteRegistryValue(HKEY_CURRENT_USER, userKey, RegistryValue::Text("My Pictures", "%XDG_CONFIG_HOME%"));
    EXPECT_EQ(GetShellFolderPath("My Pictures"), own);
    EXPECT_EQ(GetShellFolderPath("Unknown"), "");
}

}  // namespace
