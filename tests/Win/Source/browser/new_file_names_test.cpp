/*
 * Checks how new file and folder names are formed: a cleaned base, a space and a number of at
 * least three digits, one above the highest in use. Numbers come from the listed names and from
 * what is on the disk, in a temporary folder. The replaced open function makes a subfolder "stick"
 * refuse colons, so that names adapted to such a volume can be tested on any disk.
 */
#include "Win/Source/browser/new_file_names.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <fstream>
#include <string_view>
#include <vector>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "platform/base/file.h"
#include "platform/base/path.h"
#include "tests/platform/base/temporary_folder.h"

// Takes the place of the system's in this program. A folder "stick" is like a volume of other systems: it
// refuses colons, and knows no files without a name.
extern "C" int open(const char* path, int flags, ...) {
    const std::string_view text(path);
    const std::size_t stick = text.find("/stick/");
    // O_TMPFILE shares a bit with O_DIRECTORY, so all of its bits are compared; otherwise opening
    // an ordinary folder would be refused too.
    if (stick != text.npos && (text.find(':', stick) != text.npos || (flags & O_TMPFILE) == O_TMPFILE)) {
        errno = text.ends_with('/') ? EOPNOTSUPP : EINVAL;
        return -1;
    }
    // The system call is made directly, since calling open would come back here. The mode argument
    // is not read: 0666 stands in for it, still reduced by the umask.
    return static_cast<int>(syscall(SYS_openat, AT_FDCWD, path, flags, 0666));
}

namespace {

class NewFileNames : public testing::Test {
protected:
    CFileSpec Folder() const { return MakeFileSpec(ProgramPath(m_folder.Host(""))); }
    TemporaryFolder m_folder;
};

TEST_F(NewFileNames, CountOnFromTheHighestNumberAndSkipFilesThatAreNotListed) {
    std::ofstream(m_folder.Host("Taken 003.qvx")) << "x";
    // The link points to nothing, so a check that follows links would call the name free. With 002
    // listed and 003 and 004 taken, the next is 005.
    std::filesystem::create_symlink("/not-mounted/old.qvx", m_folder.Host("Taken 004.qvx"));
    const std::string longestBase(240, 'x');
    // Case matters, so "shoot 500" doesn't count. Neither do two digits, a minus sign or a number
    // as long as a date and time, while 1234 does and an underscore may replace the space. Path
    // separators and a leading dot become underscores, and a long base is cut to 240 characters.
    const struct {
        std::string base;
        std::vector<std::string> listed;
        std::string name;
    } cases[] = {
        {"Shoot", {"Shoot 017.qvx", "Shoot 001.qvx", "shoot 500.qvx", "Other 900.qvx"}, "Shoot 018.qvx"},
        {"Shoot", {"Shoot 1234.qvx"}, "Shoot 1235.qvx"},
        {"Shoot", {"Shoot 12.qvx", "Shoot", "Shoot -123.qvx"}, "Shoot 001.qvx"},
        {"Shoot", {"Shoot 20261226130500.qvx", "Shoot_004.qvx"}, "Shoot 005.qvx"},
        {"Taken", {"Taken 002.qvx"}, "Taken 005.qvx"},
        {"", {}, " 001.qvx"},
        {"Hansen\r\n", {}, "Hansen 001.qvx"},
        {"Shoot.qvx", {}, "Shoot.qvx 001.qvx"},
        {"../a\\b", {"_._a_b 007.qvx"}, "_._a_b 008.qvx"},
        {std::string(300, 'x'), {longestBase + " 001.qvx"}, longestBase + " 002.qvx"},
    };
    for (const auto& [base, listed, name] : cases) {
        const CFileSpec file = MakeNewFileSpec(Folder(), base, listed);
        EXPECT_EQ(file.GetName(), name);
        EXPECT_EQ(file.GetPath(), Folder().GetPath());
    }
    EXPECT_EQ(MakeNewFileSpec({}, "Shoot", {}).GetName(), "");
}

TEST_F(NewFileNames, LeaveOutWhatAVolumeRefuses) {
    EXPECT_EQ(MakeNewFileSpec(Folder(), "Hall 12:30", {}).GetName(), "Hall 12:30 001.qvx");
    std::filesystem::create_directory(m_folder.Host("stick"));
    const CString stick = m_folder.Program("stick\\");
    // The listed name has the underscore already, so counting must use the adapted base: 004 leads
    // to 005.
    EXPECT_EQ(
        MakeNewFileSpec(MakeFileSpec(stick), "Hall 12:30", std::vector<std::string>{"Hall 12_30 004.qvx"})
            .GetName(),
        "Hall 12_30 005.qvx");
    EXPECT_EQ(MakeNextJobFolder(MakeFileSpec(stick), "Roll 4:5").GetFullPath(),
              (stick + "Roll 4_5 001\\").String());
    EXPECT_THAT(GetRefusedCharacters(stick), testing::HasSubstr(":"));
    EXPECT_EQ(GetRefusedCharacters(m_folder.Program("")), "");
    // A typed name is refused before the work, not when the picture is whole.
    EXPECT_FALSE(CSafeFile().Open(stick + "Hall 12:30.tif"));
}

TEST_F(NewFileNames, MakeTheNextJobFolder) {
    // Text after the digits is allowed here, so "Roll 012x" counts as 12 and gives 013. The two
    // digits of "Roll 99" don't count.
    for (const char* name : {"Roll 007", "Roll 012x", "Rollover", "Roll 99"})
        std::filesystem::create_directory(m_folder.Host(name));
    EXPECT_EQ(MakeNextJobFolder(Folder(), "Roll").GetFullPath(), Folder().GetPath() + "Roll 013\\");
    EXPECT_TRUE(std::filesystem::is_directory(m_folder.Host("Roll 013")));
}

}  // namespace
