/*
 * Checks the numbers given out for window messages and global atoms. The fixture points
 * XDG_RUNTIME_DIR at a temporary folder for each test and removes the variable afterwards. One
 * test forks processes that register the same names and compares their answers through a pipe; the
 * others add, find and delete atoms within one process, where 0 means no atom.
 */
#include "platform/base/atoms.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <set>

#include "tests/platform/base/temporary_folder.h"

namespace {

class Atoms : public testing::Test {
protected:
    void SetUp() override { setenv("XDG_RUNTIME_DIR", m_folder.Host("").c_str(), 1); }
    void TearDown() override { unsetenv("XDG_RUNTIME_DIR"); }

    TemporaryFolder m_folder;
};

TEST_F(Atoms, MessageNumbersAreTheSameInAllProcesses) {
    constexpr int kProcesses = 6;
    constexpr int kNames = 20;
    int results[2];
    ASSERT_EQ(pipe(results), 0);
    for (int process = 0; process < kProcesses; ++process) {
        if (fork() == 0) {
            std::uint32_t numbers[kNames];
            for (int i = 0; i < kNames; ++i) {
                // Every process starts three names further on, so process 5 begins with name 15
                // and wraps to 0 after 19. Numbers are stored by name, not by order, which makes
                // the arrays comparable.
                const int name = (i + process * 3) % kNames;
                numbers[name] = RegisterWindowMessage(CString("{7C2E} message ") + CString(char('a' + name)));
            }
            // _exit skips the destructors and exit handlers copied from the parent. The 80 bytes
            // are below PIPE_BUF, so answers from different processes cannot mix in the pipe.
            _exit(write(results[1], numbers, sizeof numbers) == sizeof numbers ? 0 : 1);
        }
    }
    std::set<std::vector<std::uint32_t>> answers;
    for (int process = 0; process < kProcesses; ++process) {
        std::vector<std::uint32_t> numbers(kNames);
        ASSERT_EQ(read(results[0], numbers.data(), kNames * 4), kNames * 4);
        answers.insert(numbers);
        wait(nullptr);
    }
    ASSERT_EQ(answers.size(), 1u);
    const std::set<std::uint32_t> different(answers.begin()->begin(), answers.begin()->end());
    EXPECT_EQ(different.size(), std::size_t{kNames});
    EXPECT_GE(*different.begin(), 0xC000u);
}

TEST_F(Atoms, LastUntilDeletedAsOftenAsAdded) {
    const std::uint16_t atom = GlobalAddAtom("CMainFrame");
    EXPECT_GE(atom, 0xC000);
    EXPECT_EQ(GlobalAddAtom("cmainframe"), atom);
    EXPECT_NE(GlobalAddAtom("  other name"), atom);
    // The atom was added twice, once in other letter case, so the first deletion leaves it in
    // place with its first spelling.
    EXPECT_TRUE(GlobalDeleteAtom(atom));
    EXPECT_EQ(GlobalFindAtom("CMAINFRAME"), atom);
    EXPECT_EQ(GlobalGetAtomName(atom), "CMainFrame");
    EXPECT_TRUE(GlobalDeleteAtom(atom));
    EXPECT_EQ(GlobalFindAtom("CMainFrame"), 0);
    EXPECT_FALSE(GlobalDeleteAtom(atom));
    EXPECT_NE(GlobalFindAtom("  other name"), 0);
}

TEST_F(Atoms, NamesThatCannotBeKeptAreRefused) {
    EXPECT_EQ(GlobalAddAtom(""), 0);
    EXPECT_EQ(GlobalAddAtom("two\nlines"), 0);
    // One character more than the 255 an atom name may have.
    EXPECT_EQ(GlobalAddAtom(CString('x', 256)), 0);
}

}  // namespace
