/*
 * Checks two services of CThumbnailHandlerPC's code: the wording for free disk space, and
 * renaming, which must neither move a file to another folder nor overwrite one.
 */
#include "Win/Source/browser/thumbnail_handler_pc.h"

#include <gtest/gtest.h>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "tests/platform/base/temporary_folder.h"

TEST(ThumbnailHandlerPCTest, DescribesTheFreeSpace) {
    // The unit changes at a tenth of a GB, about 107,374,182 bytes, and larger units aren't used.
    // Space counts as low up to and including 140 MB; 1024 bytes more is enough.
    const struct {
        std::uint64_t bytes;
        const char* size;
        bool isLow;
    } cases[] = {{107374181, "102.4 MB", true},
                 {107374592, "0.1 GB", true},
                 {140 << 20, "0.1 GB", true},
                 {(140 << 20) + 1024, "0.1 GB", false},
                 {std::uint64_t{5} << 40, "5120.0 GB", false}};
    for (const auto& [bytes, size, isLow] : cases) {
        const FreeSpaceText text = DescribeFreeSpace(bytes);
        EXPECT_EQ(text.size.String(), size);
        EXPECT_EQ(text.label.String(), isLow ? "Low Disk Space" : "Free Space");
    }
}

TEST(ThumbnailHandlerPCTest, RenamingStaysInTheFolderAndReplacesNothing) {
    CFileSpec::SetPathSeparator('\\');
    const TemporaryFolder folder;
    folder.Write("a.qvx", "first");
    folder.Write("b.qvx", "second");
    std::filesystem::create_directory(folder.Host("sub"));
    CThumbnailHandlerPC handler(nullptr);
    const CFileSpec file = MakeFileSpec(folder.Program("a.qvx"));
    // The first name is taken. The folder "sub" exists, so with either separator the rename would
    // otherwise succeed as a move.
    for (const char* name : {"b.qvx", "sub/a.qvx", "sub\\a.qvx"})
        EXPECT_FALSE(handler.RenameFile(file, name)) << name;
    EXPECT_TRUE(handler.RenameFile(file, "c.qvx"));
    EXPECT_EQ(folder.Read("c.qvx") + folder.Read("b.qvx"), "firstsecond");
    EXPECT_FALSE(handler.GetFileTimes(file));
}
