/*
 * CPath splits a path into drive, folders, title and extension, converts between relative and
 * absolute forms, and keeps command line arguments that may follow the path. Most checks need text
 * alone; the file system is asked in one test, which makes its own file.
 */
#include "Win/Cross/Source/files/path.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "tests/platform/base/temporary_folder.h"

namespace {

TEST(PathTest, TakesPathsApart) {
    struct Case {
        const char* path;
        bool isFolder;
        const char *drive, *directory, *title, *extension, *folders;
    };
    // The flag decides whether the last part is a file or one more folder, as with img.tif. A
    // network path has no drive, and its server and share count as folders. Quotes are removed and
    // forward slashes turned round.
    const Case cases[] = {
        {"C:\\Photos\\2004\\img.tif", false, "C:", "\\Photos\\2004\\", "img", ".tif", "Photos|2004|"},
        {"C:\\Photos\\2004\\img.tif", true, "C:", "\\Photos\\2004\\img.tif\\", "", "",
         "Photos|2004|img.tif|"},
        {"\\\\srv\\pub\\dir\\a.b.c", false, "", "\\\\srv\\pub\\dir\\", "a.b", ".c", "srv|pub|dir|"},
        {"\"sub/x\"", false, "", "sub\\", "x", "", "sub|"},
        {"", true, "", "", "", "", ""},
    };
    for (const Case& item : cases) {
        SCOPED_TRACE(item.path);
        const CPath path(item.path, item.isFolder);
        EXPECT_EQ(path.GetDrive(), item.drive);
        EXPECT_EQ(path.GetDirectory(), item.directory);
        EXPECT_EQ(path.GetFileTitle(), item.title);
        EXPECT_EQ(path.GetExtension(), item.extension);
        CString folders;
        for (int index = 0; index < path.GetDirectoryCount(); ++index)
            folders += path.GetDirectory(index) + "|";
        EXPECT_EQ(folders, item.folders);
        EXPECT_EQ(path.GetDirectory(99), "");
    }
}

TEST(PathTest, GoesFromFolderToFolder) {
    const CPath relative("sub\\..\\other\\x.dat");
    EXPECT_TRUE(relative.IsRelative());
    // The base goes in front and ".." then takes "sub" away: C:\base\sub\..\other becomes
    // C:\base\other.
    EXPECT_EQ(relative.GetAbsolutePath("C:\\base"), "C:\\base\\other\\x.dat");
    // Each conversion works in one direction; a path that already has the wanted form gives an
    // empty string.
    EXPECT_EQ(relative.GetRelativePath("C:\\base"), "");
    const CPath absolute("C:\\base\\sub\\x.dat");
    EXPECT_TRUE(absolute.IsLocal());
    EXPECT_EQ(absolute.GetRelativePath("C:\\base"), "sub\\x.dat");
    EXPECT_EQ(absolute.GetAbsolutePath("C:\\base"), "");
}

TEST(PathTest, ReadsAndRebuildsArguments) {
    // The last argument lets the text after the path be read as arguments. The quotes show where
    // the path ends, since it contains a space itself.
    CPath path("\"C:\\My Files\\a.exe\"  /a 1   -b \"two words\" /c alone", false, true);
    EXPECT_EQ(path.GetPath(), "C:\\My Files\\a.exe");
    ASSERT_EQ(path.GetArgumentCount(), 3);
    EXPECT_EQ(path.GetArgument(0)->GetValue(), "1");
    EXPECT_EQ(path.GetArgument(1)->GetSwitch(), '-');
    EXPECT_EQ(path.GetArgument(1)->GetValue(), "two words");
    // Until an argument changes, the text comes back with its original spacing. After a change it
    // is rebuilt from the parts with single spaces.
    EXPECT_EQ(path.GetArgumentText(), " /a 1   -b \"two words\" /c alone");

    // Neither the switch character nor the case counts in the search, so "-A" finds "/a", which
    // keeps its spelling and gets the new value.
    path.SetArgument("-A", "2");
    EXPECT_EQ(path.GetArgumentText(), "/a 2 -b \"two words\" /c alone");
    path.SetArgument("/new", "");
    path.RemoveArgument(path.FindArgument("b"));
    // An index out of range changes nothing.
    path.RemoveArgument(17);
    EXPECT_EQ(path.GetPath(true), "C:\\My Files\\a.exe /a 2 /c alone /new");
    path.SetArgumentText("/x /y \"never closed");
    EXPECT_EQ(path.GetArgumentText(), "/x /y \"never closed");
    // A quote that is never closed runs to the end of the text and belongs to /y, so no third
    // argument arises.
    EXPECT_EQ(path.GetArgumentCount(), 2);
    EXPECT_EQ(path.FindArgument("/"), -1);
}

TEST(PathTest, AsksTheFileSystem) {
    const TemporaryFolder folder;
    folder.Write("Image.tif", "");
    // One byte above 4 GiB needs more than 32 bits; a size cut to 32 bits would come out as 1. The
    // file is extended without writing its contents.
    std::filesystem::resize_file(folder.Host("Image.tif"), (std::uint64_t{4} << 30) + 1);
    const CPath path(folder.Program("Image.tif"));
    // FolderExists is true although the path names a file, as it concerns the folder that holds
    // it.
    EXPECT_TRUE(path.FileExists() && path.FolderExists());
    EXPECT_EQ(path.GetFileSize(), 4294967297u);
    EXPECT_EQ(path.GetLongPath(), folder.Program("Image.tif"));
    std::int64_t time = 0;
    EXPECT_TRUE(path.GetFileTime(CPath::FileTime::LastWrite, time));
    EXPECT_GT(time, 1000000000);
    const CPath missing(folder.Program("missing.tif"));
    EXPECT_FALSE(missing.FileExists() || missing.GetFileTime(CPath::FileTime::Creation, time));
    EXPECT_EQ(missing.GetLongPath(), "");
    EXPECT_TRUE(CPath(CPath::Source::Program).FileExists());
}

TEST(PathTest, SeparatorsComeOnce) {
    // Both kinds of slash count as a separator, so the length of 2 shows that none is added to one
    // already there.
    for (const char* text : {"a", "a\\", "a/"}) {
        CString path = text;
        AppendSeparator(path);
        EXPECT_EQ(path.GetLength(), 2) << text;
        RemoveSeparator(path);
        EXPECT_EQ(path, "a");
    }
}

}  // namespace
