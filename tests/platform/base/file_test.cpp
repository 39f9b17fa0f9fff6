/*
 * Checks the file classes: plain files, files that replace an old one only when committed, files
 * edited as a whole in memory, memory files and text files. The tests write through a class and
 * then read the folder directly to see what has reached the disk and when. Failures come in two
 * ways: Open returns false and fills in an exception object, while the other calls throw
 * CFileException. Several tests depend on the end of a scope, where the destructor closes the
 * file.
 */
#include "platform/base/file.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include "platform/base/file_system.h"
#include "platform/base/whole_file.h"
#include "tests/platform/base/temporary_folder.h"
#include "tests/support/full_disk.h"

namespace {

// Opens a file that must not open and returns the reason that Open filled in. The file object must
// stay closed.
CFileException OpenError(const CString& path, std::uint32_t flags) {
    CFileException error;
    CFile file;
    EXPECT_FALSE(file.Open(path, flags, &error));
    EXPECT_FALSE(file.IsOpen());
    return error;
}

}  // namespace

TEST(File, ReadsWritesAndSeeksFar) {
    const TemporaryFolder folder;
    CFile file(folder.Program("a.bin"), 0x1042);  // create, read and write, share with all
    file.Write("abcdef", 6);
    // Two back from position 6 is 4, so of the four bytes asked for only "ef" is left; a short
    // read is no error.
    EXPECT_EQ(file.Seek(-2, CFile::current), 4u);
    char bytes[4] = {};
    EXPECT_EQ(file.Read(bytes, 4), 2u);
    EXPECT_STREQ(bytes, "ef");
    // Beyond the 4,294,967,296 that 32 bits can count. One byte written there makes the length
    // 5,000,000,001.
    file.Seek(5'000'000'000, CFile::begin);
    file.Write("x", 1);
    EXPECT_EQ(file.GetLength(), 5'000'000'001u);
    file.SetLength(3);
    EXPECT_EQ(file.GetFileName(), "a.bin");
    EXPECT_THROW(file.Seek(-1, CFile::begin), CFileException);
    file.Close();
    EXPECT_EQ(folder.Read("a.bin"), "abc");
    EXPECT_THROW(file.Write("x", 1), CFileException);
}

TEST(File, OpenFlagsKeepOrEmptyWhatIsThere) {
    const TemporaryFolder folder;
    folder.Write("a", "old");
    // Opens and closes at once, so any change to the content comes from the flags alone.
    const auto open = [&](std::uint32_t flags) { const CFile file(folder.Program("a"), flags); };
    open(CFile::modeCreate | CFile::modeNoTruncate | CFile::modeWrite);
    EXPECT_EQ(folder.Read("a"), "old");
    open(CFile::modeCreate | CFile::modeWrite);
    EXPECT_EQ(folder.Read("a"), "");
}

TEST(File, NeverWaitsForAPipeNorWritesThroughALink) {
    const TemporaryFolder folder;
    ASSERT_EQ(mkfifo(folder.Host("pipe").c_str(), 0600), 0);
    // On the host, opening a pipe for reading normally waits until somebody opens it for writing.
    // The test would hang here if the file were opened that way.
    OpenError(folder.Program("pipe"), CFile::modeRead);
    OpenError(folder.Program("pipe"), CFile::modeReadWrite);
    // The link's target does not exist. Creating through the link would make a file in another
    // place, so the open must fail and leave nothing there.
    ASSERT_EQ(symlink(folder.Host("elsewhere").c_str(), folder.Host("link").c_str()), 0);
    OpenError(folder.Program("link"), CFile::modeCreate | CFile::modeNew | CFile::modeWrite);
    EXPECT_FALSE(FileOrFolderExists(folder.Program("elsewhere")));
    // The temporary object is destroyed at the end of this statement, so the byte is in the file
    // before the next line reads it.
    CFile(folder.Program("new"), CFile::modeCreate | CFile::modeNew | CFile::modeWrite).Write("x", 1);
    EXPECT_EQ(folder.Read("new"), "x");
}

TEST(File, ErrorsAreThosePeopleKnow) {
    const TemporaryFolder folder;
    folder.Write("read only", "old");
    SetFileReadOnly(folder.Program("read only"), true);
    const struct {
        const char* name;
        std::uint32_t flags;
        CFileException::Cause cause;
        std::uint32_t code;
    } cases[] = {
        {"missing", CFile::modeRead, CFileException::fileNotFound, 2},
        {"missing\\file", CFile::modeCreate | CFile::modeWrite, CFileException::badPath, 3},
        {"read only", CFile::modeReadWrite, CFileException::accessDenied, 5},
        {"read only", CFile::modeCreate | CFile::modeWrite, CFileException::accessDenied, 5},
        {"", CFile::modeRead, CFileException::accessDenied, 5},  // a folder
    };
    // The exception and GetLastError must agree, and the exception keeps the path as the caller
    // gave it.
    for (const auto& [name, flags, cause, code] : cases) {
        const CFileException error = OpenError(folder.Program(name), flags);
        EXPECT_EQ(error.m_cause, cause) << name;
        EXPECT_EQ(error.m_lOsError, code) << name;
        EXPECT_EQ(GetLastError(), code) << name;
        EXPECT_EQ(error.m_strFileName, folder.Program(name));
    }
    // modeCreate would empty an existing file, so the refusal must come before the content is
    // touched.
    EXPECT_EQ(folder.Read("read only"), "old");
    // Drive D: has no place on the host, so this is a bad path and not a missing file.
    EXPECT_EQ(OpenError("D:\\x", CFile::modeCreate).m_cause, CFileException::badPath);
}

TEST(File, FullDiskIsReportedAndTheOldFileStays) {
    const TemporaryFolder folder;
    folder.Write("setup", "old and good");
    const std::string large(100'000, 'x');
    const FullDisk fullDisk(50'000);
    CFile direct(folder.Program("image"), CFile::modeCreate | CFile::modeWrite);
    try {
        direct.Write(large.data(), large.size());
        FAIL();
    } catch (const CFileException& error) {
        EXPECT_EQ(error.m_cause, CFileException::diskFull);
        EXPECT_EQ(error.m_lOsError, 112u);
    }
    {
        // Destroyed without Commit, so what was written must vanish and the old setup must stay.
        CSafeFile setup(folder.Program("setup"));
        EXPECT_THROW(setup.Write(large.data(), large.size()), CFileException);
    }
    EXPECT_EQ(folder.Read("setup"), "old and good");
    // Only image and setup may be left; an unfinished replacement would be a third entry.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.Host("")), {}), 2);
}

TEST(File, SafeFileTakesThePlaceOfTheOldOne) {
    const TemporaryFolder folder;
    folder.Write("setup", "old");
    std::filesystem::permissions(folder.Host("setup"), std::filesystem::perms(0640));
    std::filesystem::create_symlink("setup", folder.Host("link"));
    // Opened through the link, but the new content has to go to setup. Replacing the link itself
    // would leave setup old and turn the link into a plain file.
    CSafeFile file(folder.Program("link"));
    file.Write("new", 3);
    EXPECT_EQ(folder.Read("setup"), "old");
    file.Commit();
    EXPECT_EQ(folder.Read("setup"), "new");
    EXPECT_TRUE(std::filesystem::is_symlink(folder.Host("link")));
    // The replacement is a new file and would have default permissions if the old ones were not
    // carried over.
    EXPECT_EQ(std::filesystem::status(folder.Host("setup")).permissions(), std::filesystem::perms(0640));

    CSafeFile second(folder.Program("setup"));
    // With Keep, Commit refuses to replace a file that exists, even though the object could be
    // opened.
    EXPECT_THROW(second.Commit(CSafeFile::Existing::Keep), CFileException);
    EXPECT_EQ(folder.Read("setup"), "new");
    // At once, not when the picture is whole.
    EXPECT_FALSE(CSafeFile().Open(folder.Program(std::string(300, 'x'))));
}

TEST(File, WholeFileIsPutBackWhenItIsFlushedOrClosed) {
    const TemporaryFolder folder;
    folder.Write("picture", "old settings");
    {
        CWholeFile file;
        ASSERT_TRUE(file.Open(folder.Program("picture")));
        EXPECT_EQ(file.GetFilePath(), folder.Program("picture"));
        // Positions 4 to 7 of "old settings" become "seas", which gives "old seasings" after the
        // flush. "on" then goes to 8 and 9, and the length of 10 cuts off the rest: "old season".
        // That last part is written when the scope closes the file.
        file.Seek(4, CFile::begin);
        file.Write("se", 2);
        file.Write("as", 2);
        EXPECT_EQ(folder.Read("picture"), "old settings");
        file.Flush();
        EXPECT_EQ(folder.Read("picture"), "old seasings");
        file.Write("on", 2);
        file.SetLength(10);
    }
    EXPECT_EQ(folder.Read("picture"), "old season");
    CWholeFile file;
    ASSERT_TRUE(file.Open(folder.Program("picture")));
    file.Write("x", 1);
    // With its folder gone the content cannot be put back, and Flush must say so instead of losing
    // the change silently.
    std::filesystem::remove_all(folder.Host(""));
    EXPECT_THROW(file.Flush(), CFileException);
}

TEST(MemFile, BehavesLikeAFile) {
    CMemFile file;
    file.Write("abc", 3);
    // Position 5 is behind the three bytes written. The gap at 3 and 4 must read as zeros.
    file.Seek(5, CFile::begin);
    file.Write("x", 1);
    EXPECT_EQ(file.GetLength(), 6u);
    file.SeekToBegin();
    char bytes[10] = {};
    EXPECT_EQ(file.Read(bytes, 10), 6u);
    EXPECT_EQ(std::string(bytes, 6), std::string("abc\0\0x", 6));
    file.Seek(100, CFile::begin);
    EXPECT_EQ(file.Read(bytes, 10), 0u);
    // The empty read left the position at 100, so this would lead to -1.
    EXPECT_THROW(file.Seek(-101, CFile::current), CFileException);
}

TEST(StdioFile, LinesInTextAndBinary) {
    const TemporaryFolder folder;
    {
        CStdioFile file(folder.Program("t"), CFile::modeCreate | CFile::modeReadWrite);
        file.WriteString("one\ntwo\n");
        file.SeekToBegin();
        CString line;
        EXPECT_TRUE(file.ReadString(line));
        EXPECT_EQ(line, "one");
        file.SeekToEnd();
        file.WriteString("last");
        // In text mode each line end takes two bytes: 5 for "one", 5 for "two" and 4 for "last".
        EXPECT_EQ(file.GetLength(), 14u);
    }
    EXPECT_EQ(folder.Read("t"), "one\r\ntwo\r\nlast");
    // Binary mode does not change line ends, so the carriage return stays in the line.
    CStdioFile file(folder.Program("t"), CFile::modeRead | CFile::typeBinary);
    CString line;
    EXPECT_TRUE(file.ReadString(line));
    EXPECT_EQ(line, "one\r");
    // Reads "two" and then "last", which counts as a line although no line end follows it. Only
    // the next call returns false.
    EXPECT_TRUE(file.ReadString(line) && file.ReadString(line));
    EXPECT_EQ(line, "last");
    EXPECT_FALSE(file.ReadString(line));
}
