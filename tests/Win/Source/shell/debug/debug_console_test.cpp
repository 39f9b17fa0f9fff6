/*
 * Drives the debug console as a user would and compares its text field, the level mask and the log
 * file. Lines logged on the window's own thread appear at once, while those of other threads wait
 * in a queue until the console is flushed. Options and mask are global, so the fixture sets them
 * up before each test and resets them afterwards.
 */
#include "Win/Source/shell/debug/debug_console.h"

#include <fstream>
#include <thread>

#include "Win/Cross/Source/diagnostics/debug_log.h"
#include "Win/Source/framework/combo_boxes/theme_combo_box.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/framework/diagnostics/ui_message_poster.h"
#include "Win/Source/framework/windows/window_functions.h"
#include "engine/foundation/application/application_services.h"
#include "platform/base/file_system.h"
#include "platform/base/path.h"
#include "tests/support/dialog_user.h"

namespace {

using testing::HasSubstr;
using testing::Not;

enum : UINT { kLog = 1480, kWriteNote = 1874, kLines = 1875, kLevels = 2092 };

class DebugConsoleWindow : public testing::Test {
protected:
    void SetUp() override {
        GetDebugOptions()->LogEvent = true;
        // The file goes before the console opens, so that a test finds no notes from an earlier
        // one.
        DeleteFile(GetLogFilePath());
        ShowDebugConsole(true, 0);
        m_console = CWnd::FindWindow("Debug Log Console");
        ASSERT_NE(m_console, nullptr);
    }
    void TearDown() override {
        DestroyDebugConsole();
        DebugOptions::LogEvent = false;
        SetDebugLevelMask(0);
    }
    std::string Lines() const { return DlgItemGetStdText(m_console, kLines); }
    static std::string LogFile() {
        std::ifstream file(HostPath(GetLogFilePath()));
        return {std::istreambuf_iterator<char>(file), {}};
    }

    CWnd* m_console = nullptr;
};

TEST_F(DebugConsoleWindow, ShowsLinesOfAllThreadsWhileItIsVisible) {
    GetDebugLineQueue().SetTargetWindow(m_console->m_hWnd);
    DebugLogAlways("first");
    // Joining first makes sure that the line is in the queue. It must not be in the window yet,
    // but a message has to be waiting there that calls for a flush.
    std::thread([] { DebugLogAlways("from a worker"); }).join();
    EXPECT_EQ(Lines(), "first\r\n");
    MSG wake;
    EXPECT_TRUE(PeekMessage(wake, m_console, kMessageUITextWaiting, kMessageUITextWaiting));
    FlushDebugConsole();
    user::SavePicture(*m_console, "console");

    GetDebugOptions()->ShowLogMessageDialog = true;
    // Closing hides the console and keeps its text: the same window is used again below. A line
    // logged meanwhile is dropped and not shown later.
    m_console->SendMessage(WM_CLOSE);
    EXPECT_FALSE(GetDebugOptions()->ShowLogMessageDialog);
    DebugLogAlways("unseen");
    FlushDebugConsole();
    ShowDebugConsole(true);
    DebugLogAlways("last");
    FlushDebugConsole();
    EXPECT_EQ(Lines(), "first\r\nfrom a worker\r\nlast\r\n");
}

TEST_F(DebugConsoleWindow, LevelsSwitchSingleBits) {
    const auto& levels = *DlgItemGetAs<CThemeComboBox>(m_console, kLevels);
    // Two entries come before the bits, so bit n is item 2 + n, and item 14 is bit 12.
    EXPECT_EQ(levels.GetLBText(14), "Bitno 12 (Reserved for message queues (command and status))");
    // Item 1 turns all bits on and choosing a bit switches it over, so bit 3 goes off and leaves
    // ~8. Item 0 turns all off, after which bit 31 stands alone.
    user::Choose(*m_console, kLevels, 1);
    user::Choose(*m_console, kLevels, 2 + 3);
    EXPECT_EQ(GetDebugLevelMask(), ~8U);
    EXPECT_TRUE(levels.IsItemChecked(2 + 31) && !levels.IsItemChecked(2 + 3) && !levels.IsItemChecked(1));
    user::Choose(*m_console, kLevels, 0);
    user::Choose(*m_console, kLevels, 2 + 31);
    EXPECT_EQ(GetDebugLevelMask(), 1U << 31);
}

TEST_F(DebugConsoleWindow, WritesShortNotesOnlyWhileLoggingAndLongOnesAlways) {
    const auto write = [this](const std::string& note) {
        DlgItemSetStdText(m_console, kLines, note);
        user::Click(*m_console, kWriteNote);
        EXPECT_EQ(Lines(), "");
    };
    // The note must reach the file as typed; its "%s" is not a format.
    write("100%s sure");
    // This click turns logging off. From then on the length decides: 999 characters are dropped,
    // 1000 are written. The field is emptied in both cases.
    user::Click(*m_console, kLog);
    write(std::string(999, 'a'));
    write(std::string(1000, 'b'));
    EXPECT_THAT(LogFile(), HasSubstr("100%s sure\n"));
    EXPECT_THAT(LogFile(), Not(HasSubstr("aaaa")));
    EXPECT_THAT(LogFile(), HasSubstr(" \n" + std::string(1000, 'b') + "\n\n"));
}

TEST_F(DebugConsoleWindow, FollowsItsSize) {
    ResizeWindow(m_console, CSize(760, 420));
    const CRect client = m_console->GetClientRect();
    // The field keeps a margin of 12 on both sides, 24 in all.
    EXPECT_EQ(DlgItemGetWindowRect(m_console, kLines).Width(), client.Width() - 24);
    CRect button = DlgItemGetWindowRect(m_console, kWriteNote);
    m_console->ScreenToClient(&button);
    EXPECT_EQ(button.right, client.right - 12);
    EXPECT_NEAR(button.bottom, client.bottom - 12, 1);
}

}  // namespace
