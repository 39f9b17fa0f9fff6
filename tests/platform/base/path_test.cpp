/*
 * Checks how paths change between the program's form, with drive C: and backslashes, and the
 * host's form, and how they are split, shortened and compared. Many cases are tables of input and
 * expected result. The others create files first, because the answer depends on which names exist:
 * a name may be stored in UTF-8 or in an older code page, and only StoredPath also accepts other
 * letter case.
 */
#include "platform/base/path.h"

#include <gtest/gtest.h>

#include <cstring>
#include <filesystem>

#include "tests/platform/base/temporary_folder.h"

TEST(Path, BothForms) {
    const TemporaryFolder folder;
    folder.Write("a\\b", "x");  // legal on the host
    const CString inProgram = ProgramPath(folder.Host("a\\b"));
    EXPECT_TRUE(inProgram.String().starts_with("C:\\"));
    // The backslash in the name must not look like a separator, so the last one in the program's
    // form is the one that ends the folder.
    EXPECT_EQ(inProgram.ReverseFind('\\'), folder.Program("").GetLength() - 1);
    EXPECT_EQ(HostPath(inProgram), folder.Host("a\\b"));

    // C: in either letter case is the host's root, which ".." cannot leave. Relative paths stay
    // relative, and another drive gives an empty path.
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

TEST(Path, NamesExactlyOneFile) {
    const TemporaryFolder folder;
    folder.Write("Slide.tif", "x");
    // A path in other letter case still converts, but to its own name and not to the existing
    // file. LongPath asks for an existing file and so returns nothing.
    EXPECT_EQ(HostPath(folder.Program("slide.tif")), folder.Host("slide.tif"));
    EXPECT_EQ(LongPath(folder.Program("slide.tif")), "");
    EXPECT_EQ(LongPath(folder.Program("Slide.tif")), folder.Program("Slide.tif"));
}

TEST(Path, FindsNamesInTheOlderCodePage) {
    const TemporaryFolder folder;
    // "größer" with one byte each for ö and ß. The literal is in two parts because the e would
    // otherwise be read as another digit of the escape before it.
    const std::string oldName =
        "gr\xF6\xDF"
        "er";
    folder.Write(oldName.c_str(), "x");
    // The UTF-8 name finds the file stored in the older code page. In other letter case it does
    // not, and a name given in the older page becomes UTF-8 when no such file exists.
    EXPECT_EQ(HostPath(folder.Program("größer")), folder.Host(oldName.c_str()));
    EXPECT_EQ(HostPath(folder.Program("GRÖßER")), folder.Host("GRÖßER"));
    EXPECT_EQ(HostPath(folder.Program("Men\xFC")), folder.Host("Menü"));
}

TEST(Path, AFileThatIsGoneIsNoOtherThatReadsLikeIt) {
    const TemporaryFolder folder;
    const std::string names[] = {"Käfer",
                                 "K\xE4"
                                 "fer"};
    for (const std::string& gone : names) {
        // With both spellings on disk each path finds its own file. After one is removed its path
        // must still name the missing file; taking the other would open or delete the wrong one.
        for (const std::string& name : names) {
            folder.Write(name.c_str(), "x");
            EXPECT_EQ(HostPath(folder.Program(name.c_str())), folder.Host(name.c_str()));
        }
        std::filesystem::remove(folder.Host(gone.c_str()));
        EXPECT_EQ(HostPath(folder.Program(gone.c_str())), folder.Host(gone.c_str()));
    }
}

TEST(Path, AStoredPathFindsNamesInOtherLetterCase) {
    const TemporaryFolder folder;
    std::filesystem::create_directory(folder.Host("Größe"));
    folder.Write("Größe/Scan 1.TIF", "x");
    // Two files that differ only in letter case: the one spelled exactly as stored must win.
    folder.Write("Größe/scan 2.tif", "x");
    folder.Write("Größe/Scan 2.tif", "x");
    const struct {
        const char* stored;
        const char* found;
    } cases[] = {
        {"GRÖßE\\scan 1.tif", "Größe\\Scan 1.TIF"},
        {"GRÖßE\\scan 2.tif", "Größe\\scan 2.tif"},
        {"GRÖßE\\New\\", "Größe\\New\\"},
        {"none\\größe", "none\\größe"},
    };
    // Parts that exist get their real spelling and the rest stays as stored, so "GRÖßE\New\"
    // becomes "Größe\New\". Without a matching first folder nothing changes.
    for (const auto& [stored, found] : cases)
        EXPECT_EQ(StoredPath(folder.Program(stored)), folder.Program(found));
    EXPECT_EQ(StoredPath("D:\\x"), "D:\\x");
    EXPECT_EQ(StoredPath(""), "");
}

TEST(Path, Splits) {
    // The extension starts at the last dot of the name, so "a.b.c" gives ".c", and a dot in a
    // folder's name does not count. A network path has no drive; its server and share belong to
    // the directory.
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
    // Server and share are the root of a network path, and ".." cannot go above them.
    EXPECT_EQ(CanonicalPath("\\\\srv\\pub\\..\\..\\x"), "\\\\srv\\pub\\x");
    EXPECT_EQ(FullPath("\\x"), "C:\\x");
    EXPECT_EQ(FullPath("a.tif"), GetCurrentFolder() + "\\a.tif");
    // The first path is taken as a folder and drive letters match in either case, so one step up
    // from b is enough. Below, b and B are different names.
    EXPECT_EQ(RelativePath("C:\\a\\b", "c:\\a\\x\\y.tif"), "..\\x\\y.tif");
    EXPECT_EQ(RelativePath("C:\\a\\b", "C:\\a\\B"), "..\\B");
    EXPECT_EQ(RelativePath("C:\\a\\", "C:\\a\\b\\"), "b\\");
    // A relative target has no common root with the folder, so the result is empty.
    EXPECT_EQ(RelativePath("C:\\a", "a"), "");
}

TEST(Path, CommandLine) {
    // The program's own name may be quoted and contain spaces; it is cut off, and the quotes of
    // the later arguments stay.
    EXPECT_EQ(ArgumentsOfCommandLine("\"C:\\a b\\c\" /x \"1 2\""), "/x \"1 2\"");
    EXPECT_EQ(ArgumentsOfCommandLine("C:\\c"), "");
    EXPECT_EQ(Unquoted("\"a b\""), "a b");
    EXPECT_TRUE(GetModuleFileName().String().ends_with("\\platform_base_tests"));
    // Given an address, the function names the module that contains it, here the shared library
    // with strlen.
    EXPECT_NE(GetModuleFileName(reinterpret_cast<const void*>(&std::strlen)).Find(".so"), -1);
    EXPECT_NE(GetCommandLine().Find("platform_base_tests"), -1);
}
