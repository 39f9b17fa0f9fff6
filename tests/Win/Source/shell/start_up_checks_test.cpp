/*
 * Checks by the version, place and absence of scsiscan.sys whether the program may start. The
 * fixture writes driver files that consist of a version block into a temporary folder. It also
 * keeps the text of a message box and answers it with IDOK, so an empty m_message means no
 * complaint.
 */
#include "Win/Source/shell/start/start_up_checks.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "Win/Cross/Source/diagnostics/debug_options.h"
#include "platform/base/version_resource.h"
#include "platform/window/dialogs/message_box.h"
#include "tests/platform/base/temporary_folder.h"

namespace {

using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

class ScannerDriver : public testing::Test {
protected:
    ScannerDriver() { GetDebugOptions()->SimulateWin98SE = true; }
    ~ScannerDriver() override { FreeDebugOptions(); }

    void WriteDriver(const char* file, const char* version) {
        const VersionBlock block(VersionDescription{.language = 1030, .fileVersionText = version});
        m_folder.Write(file, std::string(reinterpret_cast<const char*>(&block), sizeof block));
    }

    TemporaryFolder m_folder;
    std::string m_message;
    // Declared after m_message, which the answer writes to, so that the answers are destroyed
    // first.
    MessageBoxAnswers m_answers{[this](const MessageBoxRequest& request) {
        m_message = request.text.String();
        return IDOK;
    }};
};

TEST_F(ScannerDriver, OldOneStopsTheStart) {
    // Parts compare as numbers from the left: 4.99.9999 fails at its 4, while 5.1.0 passes at its
    // 1 although 0 is less than 2134. Commas serve as dots, and an unreadable version passes.
    const struct {
        const char* version;
        bool isGood;
    } cases[] = {{"5.0.2133", false}, {"5.0.2134", true},   {"5, 0, 2133, 1", false}, {"5, 0, 2134, 1", true},
                 {"5.1.0", true},     {"4.99.9999", false}, {"unknown", true}};
    for (const auto& [version, isGood] : cases) {
        WriteDriver("scsiscan.sys", version);
        m_message.clear();
        EXPECT_EQ(CheckScannerDriver(m_folder.Program("")), isGood) << version;
        EXPECT_EQ(m_message.empty(), isGood) << version;
    }
    WriteDriver("scsiscan.sys", "4.10.1998");
    CheckScannerDriver(m_folder.Program(""));
    EXPECT_THAT(m_message, HasSubstr("Found version: v.4.10.1998\n\nRequired version: v.5.0.2134\n\n"));
}

TEST_F(ScannerDriver, MissingOneStopsTheStartOfOldSystemsOnly) {
    const CString folder = m_folder.Program("");
    EXPECT_FALSE(CheckScannerDriver(folder));
    EXPECT_THAT(m_message,
                AllOf(StartsWith("LumiVista requires the scsiscan.sys driver"), EndsWith(folder.String())));
    EXPECT_TRUE(CheckScannerDriver(""));
    GetDebugOptions()->SimulateWin98SE = false;
    EXPECT_TRUE(CheckScannerDriver(folder));
}

TEST_F(ScannerDriver, IsFoundInTheOtherSystemFolder) {
    std::filesystem::create_directories(m_folder.Host("System32/Drivers"));
    // The text is no version block, so the file passes once it is found, here in System32 although
    // System was asked for.
    m_folder.Write("System32/Drivers/scsiscan.sys", "no version");
    EXPECT_TRUE(CheckScannerDriver(m_folder.Program("System\\Drivers\\")));
}

}  // namespace
