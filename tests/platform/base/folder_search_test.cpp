/*
 * Checks searching folders by pattern, and asking for volumes, drive types and the temporary
 * folder. The search tests prepare files, links and a subfolder directly on the host, then compare
 * names, order and error codes. An empty result is explained by GetLastError.
 */
#include "platform/base/folder_search.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/base/error.h"
#include "platform/base/known_folders.h"
#include "platform/base/volume.h"
#include "tests/platform/base/temporary_folder.h"

namespace {

// Marks folders with a final backslash, so the expected lists also check isFolder.
std::vector<std::string> Names(const std::vector<FoundFile>& files) {
    std::vector<std::string> names;
    for (const FoundFile& file : files)
        names.push_back(file.name.String() + (file.isFolder ? "\\" : ""));
    return names;
}

}  // namespace

TEST(FolderSearch, FindsByPatternAndStaysInside) {
    const TemporaryFolder folder;
    // The last name is a single byte, é in the older Western code page and not valid UTF-8. It
    // must be found and its path must keep that byte.
    for (const char* name : {"b.TIF", "a.tif", "c.tiff", "no dot", "\xE9.tif"})
        folder.Write(name, "123");
    std::filesystem::create_directory(folder.Host("Sub"));
    // One link leads to a folder and the other to nothing. Both are listed, but without the folder
    // mark, so a caller that descends into folders stays inside.
    std::filesystem::create_directory_symlink("/usr", folder.Host("link"));
    std::filesystem::create_symlink("nowhere", folder.Host("lost"));

    const std::vector<FoundFile> images = SearchFolder(folder.Program("*.Tif"));
    EXPECT_THAT(Names(images), testing::ElementsAre("a.tif", "b.TIF", "\xE9.tif"));
    EXPECT_EQ(images[2].size, 3u);
    EXPECT_EQ(images[2].path, folder.Program("\xE9.tif"));
    // Names that need no room in other programs' eyes are there too, and links lead nowhere.
    EXPECT_THAT(
        Names(SearchFolder(folder.Program("*.*"))),
        testing::ElementsAre("a.tif", "b.TIF", "c.tiff", "link", "lost", "no dot", "Sub\\", "\xE9.tif"));
    EXPECT_TRUE(SearchFolder(folder.Program("none*")).empty());
    // Code 2 means that the folder is there but nothing matches; 3 means that the folder itself is
    // missing.
    EXPECT_EQ(GetLastError(), 2u);
    EXPECT_TRUE(SearchFolder(folder.Program("gone\\*.*")).empty());
    EXPECT_EQ(GetLastError(), 3u);
}

TEST(FolderSearch, Patterns) {
    // é takes two bytes in UTF-8, yet the two question marks match "é1": each stands for a
    // character, not a byte.
    EXPECT_TRUE(MatchesPattern("Scan é1.qvx", "scan ??.*"));
    EXPECT_TRUE(MatchesPattern("a.b.qvx", "*.QVX"));
    // The first "ab" is followed by c, so the match has to go back and try again from the second
    // "ab".
    EXPECT_TRUE(MatchesPattern("abcabd", "*abd*"));
    EXPECT_FALSE(MatchesPattern("a.qvx_DAMAGED", "*.qvx"));
    EXPECT_FALSE(MatchesPattern("", "?"));
}

TEST(Volume, AnswersForPathsThatDoNotExistYet) {
    const TemporaryFolder folder;
    std::uint64_t free = 0;
    // The folder new does not exist, so the volume has to be found from the part of the path that
    // does.
    EXPECT_TRUE(GetVolumeFreeSpace(folder.Program("new\\a.tif"), free));
    EXPECT_GT(free, 0u);
    EXPECT_EQ(GetDriveType(folder.Program("new")), DRIVE_FIXED);
    EXPECT_EQ(GetDriveType("D:\\x"), DRIVE_NO_ROOT_DIR);
    EXPECT_EQ(GetDriveType("\\\\no server\\share\\x"), DRIVE_NO_ROOT_DIR);
    EXPECT_FALSE(GetVolumeFreeSpace("D:\\x", free));
    // /proc is a mounted file system of its own, so the root is its mount point and not C:\.
    EXPECT_EQ(GetVolumeRoot("C:\\proc\\self"), "C:\\proc\\");
}

TEST(KnownFolders, TemporaryFolderIsPrivate) {
    const TemporaryFolder folder;
    setenv("TMPDIR", folder.Host("").c_str(), 1);
    const CString own = GetTemporaryFolder();
    EXPECT_TRUE(own.String().starts_with(folder.Program("").String()) && own.String().ends_with('\\'));
    // Only the owner may read, write or enter the folder.
    EXPECT_EQ(std::filesystem::status(HostPath(own)).permissions(), std::filesystem::perms(0700));
    // Somebody else's folder, or one that all may write, is not taken.
    std::filesystem::permissions(HostPath(own), std::filesystem::perms(0777));
    // The old folder is now open to all, so another one must be chosen.
    EXPECT_NE(GetTemporaryFolder(), own);
    unsetenv("TMPDIR");
}
