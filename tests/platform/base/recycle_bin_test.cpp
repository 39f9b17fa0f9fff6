/*
 * Moves files to a desktop trash inside a temporary folder and checks the stored content, the
 * record for restoring it and the refusals. The fixture points XDG_DATA_HOME at the folder's data,
 * so files land in data/Trash/files and their records in data/Trash/info.
 */
#include "platform/base/recycle_bin.h"

#include <gtest/gtest.h>

#include "platform/base/error.h"
#include "platform/base/file_system.h"
#include "tests/platform/base/temporary_folder.h"

class RecycleBin : public testing::Test {
protected:
    RecycleBin() { setenv("XDG_DATA_HOME", folder.Host("data").c_str(), 1); }
    ~RecycleBin() override { unsetenv("XDG_DATA_HOME"); }

    TemporaryFolder folder;
};

TEST_F(RecycleBin, KeepsEverythingForTheDesktopToRestore) {
    std::filesystem::create_directory(folder.Host("a"));
    folder.Write("Bild 1%\xE9", "first");
    folder.Write("a/Bild 1%\xE9", "second");
    EXPECT_TRUE(MoveToRecycleBin(folder.Program("Bild 1%\xE9")));
    EXPECT_TRUE(MoveToRecycleBin(folder.Program("a\\Bild 1%\xE9")));
    EXPECT_FALSE(folder.Has("Bild 1%\xE9"));
    EXPECT_EQ(folder.Read("data/Trash/files/Bild 1%\xE9"), "first");
    // The same name from another folder gets .2 added, and its record carries the same suffix,
    // which is how the two stay paired.
    EXPECT_EQ(folder.Read("data/Trash/files/Bild 1%\xE9.2"), "second");
    const std::string information = folder.Read("data/Trash/info/Bild 1%\xE9.2.trashinfo");
    // Space, percent sign and the byte E9 are percent-coded, the slash is not. The date varies, so
    // the comparison ends at the first digit of the year.
    const std::string start = "[Trash Info]\nPath=" + folder.Host("a/Bild%201%25%E9") + "\nDeletionDate=2";
    EXPECT_EQ(information.substr(0, start.size()), start);
}

TEST_F(RecycleBin, NeverDeletesInstead) {
    folder.Write("a", "x");
    folder.Write("data", "a file where the trash should be");
    folder.Write("b", "x");
    EXPECT_FALSE(MoveToRecycleBin(folder.Program("missing")));
    EXPECT_EQ(GetLastError(), 2u);
    // No trash can be made on this volume.
    EXPECT_FALSE(MoveToRecycleBin("C:\\proc\\self\\status"));
    EXPECT_EQ(GetLastError(), 50u);
    EXPECT_TRUE(FileOrFolderExists("C:\\proc\\self\\status"));
}
