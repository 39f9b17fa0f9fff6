#include "platform/base/path.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <cstring>
#include <filesystem>

#include "tests/platform/base/temporary_folder.h"

TEST(Path, BothForms) {
    const TemporaryFolder folder;
    folder.Write("a\\b", "x");  // legal on the host
    const CString inProgram = ProgramPath(folder.Host("a\\b"));
    EXPECT_TRUE(inProgram.String().starts_with("C:\\"));
    EXPECT_EQ(inProgram.ReverseFind('\\'), folder.Program("").GetLength() - 1);
    EXPECT_EQ(HostPath(inProgram), folder.Host("a\\b"));

    const struct {
        const char* program;
        const char* host;
    } cases[] = {
        {"C:\\", "/"},
        {"c:\\usr\\\\lib\\", "/usr/lib/"},
        {"\\usr\\.\\bin\\..\\lib", "/usr/lib"},
        {"C:/usr/lib", "/usr/lib"},
        {"C:\\..\\usr", "/usr"},
        {"no\\such", "no/such"},
        {"..\\no such", "../no such"},
        {"D:\\usr", ""},
        {"", ""},
    };
    for (const auto& [program, host] : cases)
        EXPECT_EQ(HostPath(program), host) << program;
}

TEST(Path, FindsNamesInOtherCaseAndCodePage) {
    const TemporaryFolder folder;
    std::filesystem::create_directory(folder.Host("Größe"));
    folder.Write("Größe/Scan 1.TIF", "x");
    folder.Write(
        "Gr\xF6\xDF"
        "er",
        "x");
    EXPECT_EQ(HostPath(folder.Program("GRÖßE\\scan 1.tif")), folder.Host("Größe/Scan 1.TIF"));
    EXPECT_EQ(HostPath(folder.Program("größer")), folder.Host("Gr\xF6\xDF"
                                                              "er"));
    EXPECT_EQ(HostPath(folder.Program("GRÖßE\\New.tif")), folder.Host("Größe/New.tif"));
    EXPECT_EQ(HostPath(folder.Program("Men\xFC")), folder.Host("Menü"));
    EXPECT_EQ(HostPathOfNewName(folder.Program("größe\\scan 1.tif")), folder.Host("Größe/scan 1.tif"));
    EXPECT_EQ(LongPath(folder.Program("größe")), folder.Program("Größe"));
    EXPECT_EQ(LongPath(folder.Program("none")), "");
}

TEST(Path, SeesNewNamesAtOnce) {
    const TemporaryFolder folder;
    // Old enough for the names to be kept between questions.
    const timespec old[2] = {{1000000000, 0}, {1000000000, 0}};
    utimensat(AT_FDCWD, folder.Host("").c_str(), old, 0);
    EXPECT_EQ(HostPath(folder.Program("IMAGE")), folder.Host("IMAGE"));
    folder.Write("image", "x");
    EXPECT_EQ(HostPath(folder.Program("IMAGE")), folder.Host("image"));
}

TEST(Path, Splits) {
    const struct {
        const char *path, *drive, *directory, *name, *extension;
    } cases[] = {
        {"C:\\Photos\\2004\\img.tif", "C:", "\\Photos\\2004\\", "img", ".tif"},
        {"\\\\srv\\pub\\dir\\a.b.c", "", "\\\\srv\\pub\\dir\\", "a.b", ".c"},
        {"sub.d\\x", "", "sub.d\\", "x", ""},
        {"C:", "C:", "", "", ""},
    };
    for (const auto& expected : cases) {
        const PathParts parts = SplitPath(expected.path);
        EXPECT_EQ(parts.drive, expected.drive);
        EXPECT_EQ(parts.directory, expected.directory);
        EXPECT_EQ(parts.name, expected.name);
        EXPECT_EQ(parts.extension, expected.extension);
    }
}

TEST(Path, FullCanonicalAndRelative) {
    EXPECT_EQ(CanonicalPath("C:\\a\\.\\b\\..\\c\\"), "C:\\a\\c\\");
    EXPECT_EQ(CanonicalPath("\\\\srv\\pub\\..\\..\\x"), "\\\\srv\\pub\\x");
    EXPECT_EQ(FullPath("\\x"), "C:\\x");
    EXPECT_EQ(FullPath("a.tif"), GetCurrentFolder() + "\\a.tif");
    EXPECT_EQ(RelativePath("C:\\a\\b", "c:\\A\\x\\y.tif"), "..\\x\\y.tif");
    EXPECT_EQ(RelativePath("C:\\a\\", "C:\\a\\b\\"), "b\\");
    EXPECT_EQ(RelativePath("C:\\a", "a"), "");
}

TEST(Path, CommandLine) {
    EXPECT_EQ(ArgumentsOfCommandLine("\"C:\\a b\\c\" /x \"1 2\""), "/x \"1 2\"");
    EXPECT_EQ(ArgumentsOfCommandLine("C:\\c"), "");
    EXPECT_EQ(Unquoted("\"a b\""), "a b");
    EXPECT_TRUE(GetModuleFileName().String().ends_with("\\platform_base_tests"));
    EXPECT_NE(GetModuleFileName(reinterpret_cast<const void*>(&std::strlen)).Find(".so"), -1);
    EXPECT_NE(GetCommandLine().Find("platform_base_tests"), -1);
}
