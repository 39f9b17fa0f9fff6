/*
 * Debug options come from an ini file and from the kind of system, and both sources are replaced
 * here. The options are kept between calls, so FreeDebugOptions must come before GetDebugOptions
 * when a changed source is to count. The fixture points the ini path into an empty folder and puts
 * the shared state back afterwards.
 */
#include "Win/Cross/Source/diagnostics/debug_options.h"

#include <gtest/gtest.h>

#include "Win/Cross/Source/system/system_version.h"
#include "platform/base/system_info.h"
#include "tests/platform/base/temporary_folder.h"

namespace {

class DebugOptionsTest : public testing::Test {
protected:
    DebugOptionsTest() {
        FreeDebugOptions();
        SetDebugIniPath(m_folder.Program("QZ.ini").String());
    }
    ~DebugOptionsTest() override {
        // Version, path and options outlive a single test, so they are reset for the next one. The
        // options go last, once nothing of this test can flow into them.
        SetSystemVersion(SystemVersion());
        SetDebugIniPath("");
        FreeDebugOptions();
    }

    TemporaryFolder m_folder;
};

TEST_F(DebugOptionsTest, WithoutAFileTheDefaultsHold) {
    const DebugOptions* options = GetDebugOptions();
    EXPECT_TRUE(options->ShowSplashDialog && options->useCppAllocation && options->UseSTIManager);
    EXPECT_FALSE(options->LogEvent || options->loadedFromFile || options->SimulateWin98SE);
    EXPECT_EQ(options->cameraMaxBlockSize, 65536u);
    EXPECT_FALSE(m_folder.Has("QZ.ini"));
}

TEST_F(DebugOptionsTest, AFileSetsWhatItHoldsAndClearsTheRest) {
    m_folder.Write("QZ.ini",
                   "[Debug]\nLogEvent=1\nLoopPreview=5\nLoopFinalScan=0\nDebugMessageLevels=4097\n"
                   "[Memory]\nBitmapY=2000");
    DebugOptions* options = GetDebugOptions();
    EXPECT_TRUE(options->LogEvent && options->loadedFromFile && options->UseSTIManager);
    // This option is true without a file but false once a file omits it, whereas UseSTIManager
    // keeps its default.
    EXPECT_FALSE(options->ShowSplashDialog);
    // Any nonzero number such as 5 sets the flag, and 0 leaves it out.
    EXPECT_EQ(options->loopFlags, kLoopPreview);
    EXPECT_EQ(options->DebugMessageLevels, 4097u);
    EXPECT_EQ(options->BitmapY, 2000);

    // Reading again adds to the flags: the one set by hand survives although the file says 0 for
    // it, and the old pointer sees the result.
    options->loopFlags = kLoopFinalScan;
    ReadDebugOptions();
    EXPECT_EQ(options->loopFlags, kLoopFinalScan | kLoopPreview);
}

TEST_F(DebugOptionsTest, TheSystemKindCounts) {
    using Platform = SystemVersion::Platform;
    struct Case {
        SystemVersion version;
        std::int32_t kind;
        bool old, hasSTI;
    };
    // Version 10.0 is reported as unknown and counts as old, yet GetOSVersion still succeeds for
    // it.
    const Case cases[] = {
        {{Platform::WindowsNT, 5, 1, 2600, ""}, kSystemWindowsXP, false, true},
        {{Platform::WindowsNT, 4, 0, 1381, ""}, kSystemWindowsNT, false, false},
        {{Platform::WindowsNT, 6, 1, 7600, ""}, kSystemWindowsVista, false, true},
        {{Platform::WindowsNT, 10, 0, 19045, ""}, kSystemUnknown, true, false},
        {{Platform::Windows, 4, 10, 2222, " A "}, kSystemWindows98SE, true, true},
        {{Platform::Windows, 4, 10, 1998, ""}, kSystemWindows98, true, true},
        {{Platform::Windows, 4, 0, 950, ""}, kSystemWindows95, true, false},
    };
    for (const Case& item : cases) {
        SetSystemVersion(item.version);
        // The options take two defaults from the system version when they are made, so those of
        // the previous case must go.
        FreeDebugOptions();
        CString name;
        std::int32_t kind = -1;
        EXPECT_TRUE(GetOSVersion(name, kind));
        EXPECT_EQ(kind, item.kind);
        EXPECT_EQ(IsWindows9x(), item.old) << name.String();
        EXPECT_EQ(GetDebugOptions()->useCppAllocation, !item.old) << name.String();
        EXPECT_EQ(GetDebugOptions()->UseSTIManager, item.hasSTI) << name.String();
    }
    SetSystemVersion({});
    CString name;
    std::int32_t kind = -1;
    EXPECT_FALSE(GetOSVersion(name, kind));
    EXPECT_EQ(name, "OSUnknown");
    EXPECT_FALSE(IsWindows9x());
}

TEST_F(DebugOptionsTest, AnOldSystemCanBeSimulated) {
    EXPECT_FALSE(IsWindows9x());
    EXPECT_TRUE(IsWindowsNT() && IsWindows2000OrLater() && IsWindowsXP());
    GetDebugOptions()->SimulateWin98SE = true;
    // Simulation turns IsWindows9x alone; the check for Windows 2000 still answers by the real
    // version.
    EXPECT_TRUE(IsWindows9x() && IsWindows2000OrLater());
}

}  // namespace
