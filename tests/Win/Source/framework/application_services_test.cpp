/*
 * Checks the services that the whole program leans on: the debug log, the program's folders, texts
 * by number, message boxes, the fatal error exit and the check of file names. Log lines go to a
 * console callback and to a file, both of which the tests read back. Message boxes are answered by
 * a callback that keeps the request, so captions, icons and owners can be compared. Much of this
 * state is global, so the tests set it themselves and put it back.
 */
#include "engine/foundation/application/application_services.h"

#include <gmock/gmock.h>

#include "Win/Cross/Source/diagnostics/debug_log.h"
#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/framework/application_state.h"
#include "Win/Source/framework/system/fatal_error.h"
#include "Win/Source/framework/texts/code_pages.h"
#include "engine/foundation/streams/file_spec.h"
#include "platform/base/error.h"
#include "platform/base/file.h"
#include "platform/base/file_system.h"
#include "platform/window/application.h"
#include "platform/window/window.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::MatchesRegex;

// Shared by the tests and filled by the console callback, so the fixture's constructor clears it.
std::vector<std::string> consoleLines;

class DebugLogTest : public testing::Test {
protected:
    DebugLogTest() {
        consoleLines.clear();
        SetDebugConsole([](const CString& line) { consoleLines.push_back(line.String()); });
    }
    // The callback and the switches outlive the fixture, and left on they would change what later
    // tests log.
    ~DebugLogTest() override {
        SetDebugConsole(nullptr);
        DebugOptions::LogEvent = false;
        SetDebugLevelMask(0);
        SetFileLogging(false);
    }

    // Reading also deletes the file, so the next call sees just what was logged since. A missing
    // file gives an empty text. ReadString drops the line ends, hence the added "\n".
    static CString ReadLogFile() {
        CStdioFile file;
        CString text, line;
        if (file.Open(GetLogFilePath(), CFile::modeRead))
            while (file.ReadString(line))
                text += line + "\n";
        DeleteFile(GetLogFilePath());
        return text;
    }
};

TEST_F(DebugLogTest, LetsTheChosenLevelsThrough) {
    // A message passes when logging is on and its mask shares a bit with the chosen levels: 6 and
    // 3 share 2, while 4 and 3 share nothing. kDebugLogAlways passes even with no level chosen,
    // but not with logging off.
    const struct {
        bool on;
        std::uint32_t levels;
        std::uint32_t mask;
        bool shown;
    } cases[] = {
        {false, 0xFFFFFFFF, kDebugLogAlways, false},
        {true, 0, kDebugLogAlways, true},
        {true, 0, 4, false},
        {true, 4, 4, true},
        {true, 4, 3, false},
        {true, 6, 3, true},
    };
    for (const auto& testCase : cases) {
        consoleLines.clear();
        DebugOptions::LogEvent = testCase.on;
        SetDebugLevelMask(testCase.levels);
        DebugLog(testCase.mask, "%.1f%%", 2.5);
        EXPECT_EQ(consoleLines.size(), testCase.shown ? 1u : 0u) << testCase.levels << " " << testCase.mask;
        for (const std::string& line : consoleLines)
            EXPECT_THAT(line, MatchesRegex("[0-9]+\\. [0-9:]+ 2.5%"));
    }
    // File logging is off, so messages sent through DebugLog reached the console alone.
    EXPECT_THAT(ReadLogFile().String(), IsEmpty());
}

TEST_F(DebugLogTest, WritesTheFileWhenItShall) {
    DebugLogAlways("not yet");
    DebugOptions::LogEvent = true;
    DebugLogAlways("%d%%", 50);
    // DebugLogAlways gives the console the bare text, and writes to the file with a time even
    // before file logging is switched on.
    EXPECT_THAT(consoleLines, ElementsAre("50%"));
    EXPECT_THAT(ReadLogFile().String(), MatchesRegex("[0-9.:]+ 50%\n"));

    SetFileLogging(true);
    // The argument contains "%d" itself. It must come out unchanged, so the finished text may not
    // be used as a format again.
    DebugLog(kDebugLogAlways, "%s", "levelled %d");
    TraceSourceLine("here", "file.cpp", 12);
    EXPECT_THAT(ReadLogFile().String(),
                MatchesRegex("[0-9.:]+ levelled %d\n[0-9.:]+ here File:file.cpp LineNo:12\n"));
}

TEST(ApplicationServices, KnowTheProgramsFolders) {
    EXPECT_TRUE(FolderExists(GetApplicationFolderSpec().GetFullPath()));
    EXPECT_TRUE(EndsWithNoCase(GetSettingsFolderSpec().GetFullPath(), "\\LumiVista\\"));
    EXPECT_TRUE(FolderExists(GetSettingsFolderSpec().GetFullPath()));
    AppendToNamedLog("own.txt", "a line");
    EXPECT_TRUE(FileOrFolderExists(GetLogFolder(false) + "own.txt"));
}

TEST(ApplicationServices, FindTextsByNumber) {
    // The text found wins over the default. An unknown number gives the default, and a null
    // default becomes an empty string, so callers get no null pointer here.
    EXPECT_STREQ(GetLocalizedString("other", 41556), "No");
    EXPECT_STREQ(GetLocalizedString("default", 1), "default");
    EXPECT_STREQ(GetLocalizedString(nullptr, 1), "");
}

// Presses `m_button` in every message box and keeps what it said.
class MessageBoxTest : public testing::Test {
protected:
    // The window must be visible and active for the message functions to pick it as owner.
    CWnd* MakeActiveWindow() {
        m_window.CreateEx(0, "", "owner", WS_POPUP | WS_VISIBLE, CRect(0, 0, 100, 100), nullptr);
        m_window.SetActiveWindow();
        return &m_window;
    }

    int m_button = IDOK;
    std::vector<std::string> m_texts;
    MessageBoxRequest m_last;
    CWnd m_window;
    // The request is copied before the box is answered, so the tests can look at it after the call
    // has returned.
    MessageBoxAnswers m_answers{[this](const MessageBoxRequest& request) {
        m_last = request;
        m_texts.push_back(request.text.String());
        return m_button;
    }};
};

TEST_F(MessageBoxTest, ShowsTheProgramsIconAndTheCallers) {
    m_button = IDYES;
    EXPECT_EQ(ShowMessageBox("text", MB_YESNO | MB_ICONQUESTION, 0, 111), static_cast<int>(IDYES));
    EXPECT_EQ(m_last.icon, LoadIcon(111));
    EXPECT_EQ(m_last.captionIcon, LoadIcon(110));
    EXPECT_EQ(m_last.type, MB_YESNO | MB_ICONQUESTION);
    // Without an icon from the caller the request has none, although the caption icon was set
    // separately above.
    ShowMessageBoxID(41556);
    EXPECT_EQ(m_last.text, "No");
    EXPECT_EQ(m_last.icon, nullptr);
}

TEST_F(MessageBoxTest, TellsNothingWithoutAText) {
    ShowInfoMessage("");
    ShowInfoMessage(nullptr);
    ShowErrorMessage("");
    // Empty and null texts must not open a box at all, so nothing has been recorded.
    EXPECT_THAT(m_texts, IsEmpty());
    MakeActiveWindow();
    ShowInfoMessage("text");
    EXPECT_EQ(m_last.caption, "LumiVista Message");
    EXPECT_EQ(m_last.owner, &m_window);
}

TEST_F(MessageBoxTest, NamesTheLastError) {
    SetLastError(ERROR_ACCESS_DENIED);
    ShowSystemErrorMessage("C:\\file", "Copy");
    EXPECT_EQ(m_last.text, "C:\\file\n" + SystemErrorText(ERROR_ACCESS_DENIED));
    EXPECT_EQ(m_last.owner, nullptr);

    MakeActiveWindow();
    // The last error is set right before each call, because making the window and showing the
    // previous box may have changed it.
    SetLastError(ERROR_ACCESS_DENIED);
    ShowSystemErrorMessage(nullptr, "Copy");
    // The caption takes in the action and the error's number, 5 for access denied. With
    // ERROR_SUCCESS the addition is left out.
    EXPECT_EQ(m_last.caption, "Tavrin System Error Message Copy LastErr:5");
    SetLastError(ERROR_SUCCESS);
    ShowSystemErrorMessage();
    EXPECT_EQ(m_last.caption, "Tavrin System Error Message");
    EXPECT_EQ(GetLastErrorText(), "");
}

TEST_F(MessageBoxTest, EndsTheProgramAfterAFatalError) {
    FatalErrorQuit(12, "file.cpp", "m_pCamera is NULL");
    EXPECT_EQ(m_last.text,
              "A fatal error has occurred!\nReason: m_pCamera is NULL\n\nLine:12 File:file.cpp.\n\n"
              "LumiVista will quit now!");
    EXPECT_TRUE(IsAppQuitting());
    // The flag is global and would reach later tests. Even with it cleared, the loop below must
    // end.
    SetAppQuitting(false);
    // The message loop ends at once.
    EXPECT_EQ(CWinThread().Run(), 0);
}

TEST_F(MessageBoxTest, AsksBeforeCharactersAreLost) {
    m_button = IDNO;
    EXPECT_FALSE(AskUseConvertedString("a\u4E2D", "a?"));
    EXPECT_EQ(m_last.text,
              "WARNING! Data will be lost when converting the string \"a\u4E2D\"\n"
              "The string will been converted to \"a?\"\n\nUse the converted string anyway ?");
    m_button = IDYES;
    // The optional reason gets a paragraph of its own between the converted text and the question.
    EXPECT_TRUE(AskUseConvertedString("a", "b", "Reason: none."));
    EXPECT_THAT(m_last.text.String(), HasSubstr("\"b\"\n\nReason: none.\n\nUse"));
}

TEST_F(MessageBoxTest, TellsWhatIsWrongWithAFileName) {
    // Starting with an old text shows that a valid name clears it, rather than leaving the last
    // error standing.
    CString error = "old";
    EXPECT_TRUE(ValidateFileName("name.tif", error));
    EXPECT_EQ(error, "");
    EXPECT_FALSE(ValidateFileName("", error));
    EXPECT_EQ(error, "An empty name is not allowed");
    EXPECT_FALSE(ValidateFileName("a:b", error));
    EXPECT_EQ(error,
              "a:b contains illegal character(s) e.g. one or more of the following characters: "
              "\\/:*?\"<>|");
}

}  // namespace
