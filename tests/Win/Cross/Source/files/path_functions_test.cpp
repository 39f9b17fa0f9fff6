/*
 * Path helpers that work on text alone are checked with literal strings, and those that touch the
 * disk with files in a temporary folder. Results are compared as text or return codes, and the
 * folder is looked at after each change.
 */
#include "Win/Cross/Source/files/path_functions.h"

#include <gtest/gtest.h>

#include "engine/foundation/streams/file_spec.h"
#include "platform/base/file_system.h"
#include "tests/platform/base/temporary_folder.h"

TEST(PathFunctions, JoinFolders) {
    // An empty base stays empty, so that no path relative to elsewhere arises, and a lone
    // separator adds nothing.
    const char* cases[][3] = {
        {"C:\\Data", "Raw", "C:\\Data\\Raw\\"},
        {"C:\\Data\\", "", "C:\\Data\\"},
        {"", "Raw", ""},
        {"C:\\Data", "\\", "C:\\Data\\"},
    };
    for (const auto& [folder, subFolder, joined] : cases)
        EXPECT_EQ(JoinFolder(folder, subFolder), joined);
}

TEST(PathFunctions, TellFoldersFromFiles) {
    // The text alone decides: a final separator or dot means a folder, so "C:\Data" passes for a
    // file.
    for (const char* folder : {"C:\\Data\\", "C:\\Data\\..", "name."})
        EXPECT_TRUE(LooksLikeFolderPath(folder)) << folder;
    for (const char* file : {"C:\\Data\\a.tif", "C:\\Data", "a"})
        EXPECT_TRUE(LooksLikeFilePath(file)) << file;
    EXPECT_FALSE(LooksLikeFilePath(""));
    EXPECT_TRUE(IsQvxFileName("image.qvx.QVX"));
    EXPECT_FALSE(IsQvxFileName("qvx"));
    EXPECT_EQ(GetExtensionAfterDot("a.b.c"), "c");
    EXPECT_EQ(GetExtensionAfterDot("abc"), "");
}

TEST(PathFunctions, FillFileSpecs) {
    CFileSpec spec;
    SetFileSpecFromPath(spec, "C:\\Scans\\a.tif");
    EXPECT_EQ(spec.GetPath(), "C:\\Scans\\");
    EXPECT_EQ(spec.GetName(), "a.tif");
    SetFileSpecFromPath(spec, "C:\\Scans\\");
    EXPECT_EQ(spec.GetPath(), "C:\\Scans\\");
    EXPECT_EQ(spec.GetName(), "");
    // The folder name alone is longer than a CFileSpec can hold. The spec is emptied and neither
    // keeps its old path nor takes a cut one.
    SetFileSpecFromPath(spec, CString("C:\\") + CString('x', 260) + "\\a.tif");
    EXPECT_EQ(spec.GetFullPath(), "");
}

TEST(PathFunctions, MakeCopyAndMove) {
    const TemporaryFolder folder;
    // The last part is taken for a file name, so the folders end at b.
    EXPECT_TRUE(CreateFolderTree(folder.Program("a\\b\\file")));
    EXPECT_TRUE(folder.Has("a/b"));
    EXPECT_FALSE(folder.Has("a/b/file"));

    folder.Write("a/source", "new");
    folder.Write("a/target", "old");
    SetFileReadOnly(folder.Program("a\\source"), true);
    SetFileReadOnly(folder.Program("a\\target"), true);
    // The last argument, true, forbids replacing a file. With false the target is replaced even
    // though it is read-only.
    EXPECT_FALSE(CopyFileWritable(folder.Program("a\\source"), folder.Program("a\\target"), true));
    EXPECT_EQ(folder.Read("a/target"), "old");
    EXPECT_TRUE(CopyFileWritable(folder.Program("a\\source"), folder.Program("a\\target"), false));
    EXPECT_EQ(folder.Read("a/target"), "new");
    // Moving a file onto itself fails but must leave it in place, as the next move needs it.
    EXPECT_FALSE(MoveFileWritable(folder.Program("a\\source"), folder.Program("a\\source")));
    EXPECT_TRUE(MoveFileWritable(folder.Program("a\\source"), folder.Program("a\\moved")));
    // The source has moved away, and 2 is the Windows code for a file that isn't found.
    EXPECT_EQ(MakeFileWritable(folder.Program("a\\source")), 2);
    EXPECT_EQ(MakeFileWritable(""), -1);
    EXPECT_TRUE(PathExists(folder.Program("a"), true));
    EXPECT_FALSE(PathExists(folder.Program("a\\moved"), true));
    EXPECT_TRUE(PathExists(folder.Program("a\\moved")));
}
