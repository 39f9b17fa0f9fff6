/*
 * Log functions write to real files in a temporary folder, and the bytes left there are compared.
 * Each record begins with a time that changes from run to run, so patterns stand in for it.
 */
#include "Win/Cross/Source/diagnostics/debug_log.h"

#include <gmock/gmock.h>

#include <thread>

#include "platform/base/file.h"
#include "tests/platform/base/temporary_folder.h"

namespace {

using testing::MatchesRegex;

TEST(LogFile, AppendsNumberedRecords) {
    const TemporaryFolder folder;
    const CString path = folder.Program("device.log");
    // The argument holds "%d" itself and must come out unchanged, as only the format string is
    // expanded.
    AppendToLogFile(path, "%s at %d %%", "100%d", 5);
    AppendToLogFile(path, "");
    AppendToLogFile(path, "next");
    AppendToLogFile("", "nowhere");
    // An empty text leaves its record open.
    EXPECT_THAT(folder.Read("device.log"),
                MatchesRegex("[0-9]+\\.[0-9]+:[0-9]+:[0-9]+ 100%d at 5 %\n[0-9.:]+ [0-9.:]+ next\n"));
}

TEST(LogFile, BeginsAnewAboveFourMebibytes) {
    const TemporaryFolder folder;
    constexpr std::size_t kLimit = 4 * 1024 * 1024;
    // Exactly 4194304 bytes still count as room, so the record is appended; one byte more and the
    // old contents go.
    folder.Write("full.log", std::string(kLimit, 'x'));
    folder.Write("over.log", std::string(kLimit + 1, 'x'));
    AppendToLogFile(folder.Program("full.log"), "text");
    AppendToLogFile(folder.Program("over.log"), "text");
    EXPECT_GT(folder.Read("full.log").size(), kLimit);
    EXPECT_THAT(folder.Read("over.log"), MatchesRegex("[0-9.:]+ text\n"));
}

TEST(LogFile, CutsLongTextsBetweenCharacters) {
    const TemporaryFolder folder;
    // 998 spaces and a two-byte character make 1000 bytes. The pattern's 999 spaces are the
    // separator after the time plus these 998, so the character is dropped whole and not halved.
    CString text(' ', 998);
    text += "\u00E9";
    AppendToLogFile(folder.Program("long.log"), "%s", text);
    EXPECT_THAT(folder.Read("long.log"), MatchesRegex("[0-9.:]+ {999}\n"));
}

TEST(LogFile, HoldsOneBlockOfData) {
    const TemporaryFolder folder;
    folder.Write("block", "what was there before");
    WriteDataBlockToFile(folder.Program("block"), "a\0b", 3);
    WriteDataBlockToFile(folder.Program("block"), "ignored", 0);
    const std::string written = folder.Read("block");
    // After eight bytes come a space, a line break, three data bytes and a line break, six in all.
    // The explicit length keeps the zero byte.
    EXPECT_EQ(written.substr(8), std::string(" \na\0b\n", 6));
}

TEST(LogFile, KeepsTheRecordsOfSeveralThreadsApart) {
    const TemporaryFolder folder;
    const CString path = folder.Program("shared.log");
    std::vector<std::jthread> writers;
    for (int thread = 0; thread < 4; ++thread)
        writers.emplace_back([&path] {
            for (int i = 0; i < 100; ++i)
                AppendToLogFile(path, "%s", "abcdefgh");
        });
    // Destroying a jthread joins it, so all 400 records are written before the file is read.
    writers.clear();
    CString line;
    CStdioFile file(path, CFile::modeRead);
    int count = 0;
    for (; file.ReadString(line); ++count)
        ASSERT_THAT(line.String(), MatchesRegex("[0-9]+\\.[0-9:]+ abcdefgh"));
    EXPECT_EQ(count, 400);
}

}  // namespace
