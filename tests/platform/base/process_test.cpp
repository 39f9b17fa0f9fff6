/*
 * Runs small scripts and loads libraries to check what a caller sees: the arguments that arrive,
 * the result codes, the last error and the entries found. Programs and libraries made for a test
 * lie in a temporary folder; Host names them for the test's own file calls, Program for the code
 * under test. A started program reports back through a file the test polls for.
 */
#include "platform/base/process.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <sstream>

#include "platform/base/error.h"
#include "platform/base/library.h"
#include "tests/platform/base/temporary_folder.h"

namespace {

// Gives up after 5000 turns of 2 ms, about ten seconds. A file that never came yields empty text,
// so the caller's comparison fails instead of hanging.
std::string WaitForFile(const std::string& path) {
    for (int turn = 0; turn < 5000 && !std::filesystem::exists(path); ++turn) {
        usleep(2000);
    }
    std::ostringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
}

TEST(Process, ArgumentsArriveAsTheyAre) {
    const TemporaryFolder folder;
    const std::string program = folder.Host("Show Arguments");
    // The script writes to .part and renames it when done, so WaitForFile can't read half an
    // answer. The script's own name has no .exe, although StartProgram is asked for one.
    std::ofstream(program) << "#!/bin/sh\nfor argument; do echo \"<$argument>\"; done > \"$0.part\"\n"
                              "mv \"$0.part\" \"$0.txt\"\n";
    chmod(program.c_str(), 0700);
    // The last literal is split because the e would otherwise count as a further hex digit of
    // \xDF.
    const std::vector<std::string> arguments = {"two words", "$(touch pwned) `id` ; & | \"'", "",
                                                "Gr\xF6\xDF"
                                                "e"};
    EXPECT_GT(StartProgram(folder.Program("Show Arguments.exe"), arguments, ProgramWindow::Hidden), 31u);
    std::string expected;
    for (const std::string& argument : arguments) {
        expected += "<" + argument + ">\n";
    }
    EXPECT_EQ(WaitForFile(program + ".txt"), expected);
}

TEST(Process, FailuresFollowTheResultRule) {
    const TemporaryFolder folder;
    folder.Write("data", "no program");
    folder.Write("broken", "no program either");
    // With the right to execute, the unusable content is what fails (11); without it, as for data,
    // the right itself does (5).
    chmod(folder.Host("broken").c_str(), 0700);
    EXPECT_EQ(StartProgram("regsvr32", {"/s", "x.dll"}), 2u);
    EXPECT_EQ(StartProgram("", {}), 2u);
    EXPECT_EQ(StartProgram(folder.Program("missing.exe"), {}), 2u);
    EXPECT_EQ(StartProgram(folder.Program("data"), {}), 5u);
    EXPECT_EQ(GetLastError(), 5u);
    EXPECT_EQ(StartProgram(folder.Program("broken"), {}), 11u);
}

int Double(int value) {
    return 2 * value;
}

TEST(Library, TestSuppliesADriversLibrary) {
    CLibrary library;
    EXPECT_FALSE(library.Load("wnaspi32.dll"));
    EXPECT_EQ(GetLastError(), ERROR_MOD_NOT_FOUND);
    CLibrary::Supply("wnaspi32.dll", {{"Double", reinterpret_cast<void*>(Double)}});
    ASSERT_TRUE(library.Load("WNASPI32.DLL"));
    // Withdrawn while loaded: the entries must go on working, and only the next Load fails.
    CLibrary::Supply("wnaspi32.dll", {});
    EXPECT_EQ(library.GetEntry<int(int)>("Double")(21), 42);
    EXPECT_EQ(library.GetEntry<int(int)>("double"), nullptr);
    EXPECT_FALSE(library.Load("wnaspi32.dll"));
}

TEST(Library, LoadsOnlyByFullPath) {
    CLibrary library;
    const CString real = "C:\\lib\\x86_64-linux-gnu\\libz.so.1";
    if (!std::filesystem::exists("/lib/x86_64-linux-gnu/libz.so.1")) {
        GTEST_SKIP();
    }
    ASSERT_TRUE(library.Load(real));
    EXPECT_NE(library.GetEntry<const char*()>("zlibVersion"), nullptr);
    EXPECT_EQ(library.GetEntry<void()>("noSuchFunction"), nullptr);
    // The failed Load must also let go of the library held until now.
    EXPECT_FALSE(library.Load("libz.so.1"));
    EXPECT_FALSE(library.IsLoaded());

    const TemporaryFolder folder;
    std::filesystem::create_symlink("/lib/x86_64-linux-gnu/libz.so.1", folder.Host("Brannock.so"));
    // Only Brannock.so exists; the .dll name has to lead to it.
    EXPECT_TRUE(library.Load(folder.Program("Brannock.dll")));
    folder.Write("text.so", "no library");
    EXPECT_FALSE(library.Load(folder.Program("text.so")));
}

}  // namespace
