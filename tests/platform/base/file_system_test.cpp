/*
 * Checks moving, copying, deleting and describing files and folders on the host's file system
 * through the program's Windows-like calls. TemporaryFolder gives each path in two forms: Host for
 * direct preparation with std::filesystem, Program for the calls under test. A failing call
 * returns false and leaves its reason in GetLastError, which has to be read before the next call.
 * Most checks also look at the files afterwards, since a refused call must leave them as they
 * were.
 */
#include "platform/base/file_system.h"

#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>

#include "common/clock.h"
#include "platform/base/error.h"
#include "platform/base/file.h"
#include "platform/base/recycle_bin.h"
#include "tests/platform/base/temporary_folder.h"

TEST(FileSystem, RenameNeverReplaces) {
    const TemporaryFolder folder;
    folder.Write("Source", "new");
    folder.Write("Target", "old");
    // The host's plain rename would silently replace the target, so this refusal, 183 for a name
    // that exists, needs a check of its own.
    EXPECT_FALSE(MoveFile(folder.Program("Source"), folder.Program("Target")));
    EXPECT_EQ(GetLastError(), 183u);
    EXPECT_EQ(folder.Read("Target"), "old");
    EXPECT_EQ(folder.Read("Source"), "new");

    // A change of letter case alone is a real renaming here, because the host treats the two
    // spellings as different names.
    EXPECT_TRUE(MoveFile(folder.Program("Source"), folder.Program("SOURCE")));
    EXPECT_TRUE(folder.Has("SOURCE") && !folder.Has("Source"));

    std::filesystem::create_directory(folder.Host("sub"));
    // A slash within the new name is refused as an invalid name, 123, even though the folder sub
    // exists.
    EXPECT_FALSE(MoveFile(folder.Program("SOURCE"), folder.Program("sub/a")));
    EXPECT_EQ(GetLastError(), 123u);
    // The code tells which side is missing: 3 for the target's folder, 2 for the source.
    EXPECT_FALSE(MoveFile(folder.Program("SOURCE"), folder.Program("gone\\a")));
    EXPECT_EQ(GetLastError(), 3u);
    EXPECT_FALSE(MoveFile(folder.Program("none"), folder.Program("b")));
    EXPECT_EQ(GetLastError(), 2u);
    EXPECT_TRUE(MoveFile(folder.Program("sub\\"), folder.Program("sub 2")));
    EXPECT_TRUE(folder.Has("sub 2"));
}

// The host may hold both spellings at once, so a path must never reach a file whose name differs
// in letter case. The four refused calls would otherwise move or delete the user's file, and the
// safe file would replace it.
TEST(FileSystem, ANameInOtherLetterCaseIsAnotherFile) {
    const TemporaryFolder folder;
    folder.Write("Slide.tif", "the user's");
    EXPECT_FALSE(FileOrFolderExists(folder.Program("slide.tif")));
    EXPECT_FALSE(DeleteFile(folder.Program("slide.tif")));
    EXPECT_FALSE(MoveFile(folder.Program("SLIDE.TIF"), folder.Program("moved.tif")));
    EXPECT_FALSE(MoveToRecycleBin(folder.Program("slide.tif")));
    CSafeFile file(folder.Program("slide.tif"));
    file.Write("new", 3);
    file.Commit();
    EXPECT_EQ(folder.Read("Slide.tif"), "the user's");
    EXPECT_EQ(folder.Read("slide.tif"), "new");
}

TEST(FileSystem, MovesToAnotherVolume) {
    const TemporaryFolder folder;
    // /dev/shm is normally a file system of its own in memory, where a rename from another one
    // fails and the bytes must be copied. The process number keeps test runs apart.
    const std::string other = "/dev/shm/lumivista-test-" + std::to_string(getpid());
    folder.Write("a", "bytes");
    const bool moved = MoveFile(folder.Program("a"), ProgramPath(other));
    // Removes the file before any check can fail, and its result tells whether the file had
    // arrived.
    const bool there = std::filesystem::remove(other);
    EXPECT_TRUE(moved && there);
    EXPECT_FALSE(folder.Has("a"));
}

TEST(FileSystem, CopyReplacesOnlyWhenTold) {
    const TemporaryFolder folder;
    folder.Write("a", std::string(3'000'000, 'a'));
    folder.Write("b", "old");
    // The clock's epoch is far from the present, so the copy can only have this time if it was
    // carried over.
    std::filesystem::last_write_time(folder.Host("a"), std::filesystem::file_time_type{});
    EXPECT_FALSE(CopyFile(folder.Program("a"), folder.Program("b")));
    EXPECT_EQ(GetLastError(), 80u);
    EXPECT_EQ(folder.Read("b"), "old");
    EXPECT_TRUE(CopyFile(folder.Program("a"), folder.Program("b"), false));
    EXPECT_EQ(folder.Read("b"), folder.Read("a"));
    EXPECT_EQ(std::filesystem::last_write_time(folder.Host("b")), std::filesystem::file_time_type{});
    // Both paths name the same file. Emptying the target first would destroy the source, so the
    // copy is refused.
    EXPECT_FALSE(CopyFile(folder.Program("a"), folder.Program(".\\a"), false));
    EXPECT_EQ(folder.Read("a").size(), 3'000'000u);
}

TEST(FileSystem, ReadOnlyFilesAreSafe) {
    const TemporaryFolder folder;
    folder.Write("a", "x");
    EXPECT_TRUE(SetFileReadOnly(folder.Program("a"), true));
    FileInformation information;
    EXPECT_TRUE(GetFileInformation(folder.Program("a"), information) && information.isReadOnly);
    // On the host, deleting depends on the folder's permissions and not on the file's, so the
    // read-only state has to be checked separately. The refusal is 5, access denied.
    EXPECT_FALSE(DeleteFile(folder.Program("a")));
    EXPECT_EQ(GetLastError(), 5u);
    EXPECT_TRUE(SetFileReadOnly(folder.Program("a"), false));
    EXPECT_TRUE(DeleteFile(folder.Program("a")));
    EXPECT_FALSE(DeleteFile(folder.Program("a")));
    EXPECT_EQ(GetLastError(), 2u);
}

TEST(FileSystem, InformationOfFilesAndFolders) {
    const TemporaryFolder folder;
    const std::int64_t before = CClock::Get().GetUniversalMilliseconds();
    folder.Write("a", "12345");
    // Sets the write time back by an hour so that it cannot be mistaken for the creation time. The
    // check below adds the 3,600,000 ms again and allows five seconds.
    std::filesystem::last_write_time(folder.Host("a"),
                                     std::filesystem::file_time_type::clock::now() - std::chrono::hours(1));
    FileInformation file;
    ASSERT_TRUE(GetFileInformation(folder.Program("a"), file));
    EXPECT_EQ(file.size, 5u);
    EXPECT_FALSE(file.isFolder || file.isSystem);
    EXPECT_LT(std::llabs(file.creationTime - before), 5000);
    EXPECT_LT(std::llabs(file.writeTime + 3'600'000 - before), 5000);
    FileInformation null;
    EXPECT_TRUE(GetFileInformation("C:\\dev\\null", null) && null.isSystem);
    EXPECT_TRUE(FolderExists(folder.Program("")));
    EXPECT_FALSE(FolderExists(folder.Program("a")));
    // A final backslash asks for a folder, and this name belongs to a file.
    EXPECT_FALSE(FileOrFolderExists(folder.Program("a\\")));
}

TEST(FileSystem, FileIsCompleteWhenItsWriterIsGone) {
    const TemporaryFolder folder;
    CFile writer(folder.Program("a.qvx"), CFile::modeCreate | CFile::modeWrite);
    writer.Write("x", 1);
    // The file exists and has its byte, but a writer still holds it open. Only closing it makes it
    // complete.
    EXPECT_FALSE(IsFileComplete(folder.Program("a.qvx")));
    writer.Close();
    EXPECT_TRUE(IsFileComplete(folder.Program("a.qvx")));
    EXPECT_FALSE(IsFileComplete(folder.Program("none")));
    EXPECT_EQ(GetLastError(), 2u);
}

TEST(FileSystem, RemovingALinkKeepsItsFolder) {
    const TemporaryFolder folder;
    EXPECT_TRUE(CreateDirectory(folder.Program("kept\\")));
    EXPECT_FALSE(CreateDirectory(folder.Program("kept")));
    EXPECT_EQ(GetLastError(), 183u);
    folder.Write("kept/file", "x");
    std::filesystem::create_directory_symlink("kept", folder.Host("link"));
    // A folder that still has a file in it is refused with 145, not empty.
    EXPECT_FALSE(RemoveDirectory(folder.Program("kept")));
    EXPECT_EQ(GetLastError(), 145u);
    // With a final separator the host would follow the link to its folder. The link itself must
    // go, and the folder with its file must stay.
    EXPECT_TRUE(RemoveDirectory(folder.Program("link\\")));
    EXPECT_TRUE(folder.Has("kept/file"));
}
