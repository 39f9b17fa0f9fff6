/*
 * Tests CKeyCoderPC, which keeps keyed values in an XML property list. In write mode the values
 * are collected in memory and the destructor saves them, while a copy of the old file lies beside
 * it as "-TEMP.xml". The tests therefore end a scope or use a temporary object before they read
 * the result. Several of them stop the save with a size limit, write protection, a kill or an
 * exception, and expect the former width of 7.
 */
#include "Win/Cross/Source/settings/key_coder_pc.h"

#include <gmock/gmock.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>

#include "engine/foundation/geometry/xpoint.h"
#include "tests/platform/base/temporary_folder.h"
#include "tests/support/engine/application_stand_in.h"

using testing::ElementsAre;
using testing::HasSubstr;
using Mode = CKeyCoderPC::Mode;

namespace {

// The bytes match what the coder itself writes, so a copy made by it can be compared with this
// text directly.
const std::string kOldText =
    "<plist "
    "version=\"1.0\">\r\n<dict>\r\n<key>Width</key>\r\n<integer>7</integer>\r\n</dict>\r\n</plist>\r\n";

class KeyCoderPC : public testing::Test {
protected:
    // Messages and log lines are global and would otherwise carry over from one test to the next.
    KeyCoderPC() { ResetApplicationStandIn(); }

    void WriteOldFile() const { m_folder.Write("setup.xml", kOldText); }
    // Opens the file anew for each call, so it returns what is on disk; a file that cannot be read
    // gives 0.
    std::int32_t ReadWidth() const { return CKeyCoderPC(m_path, Mode::Read).ReadLong("Width"); }
    std::vector<std::string>& Messages() const { return GetApplicationStandIn().messages; }
    // Counts what lies in the folder, so a copy that was left behind shows.
    std::ptrdiff_t CountFiles() const {
        return std::distance(std::filesystem::directory_iterator(m_folder.Host("")), {});
    }

    const TemporaryFolder m_folder;
    const CString m_path = m_folder.Program("setup.xml");
};

TEST_F(KeyCoderPC, WritesItsFileWhenItIsDestroyed) {
    WriteOldFile();
    {
        CKeyCoderPC coder(m_path, Mode::Write);
        coder.WriteLong("Width", 1200);
        // While the coder lives, nothing has reached the file yet, and the copy already exists.
        EXPECT_EQ(m_folder.Read("setup.xml"), kOldText);
        EXPECT_EQ(m_folder.Read("setup.xml-TEMP.xml"), kOldText);
    }
    EXPECT_EQ(ReadWidth(), 1200);
    // After a successful save the copy is gone again.
    EXPECT_EQ(CountFiles(), 1);
    EXPECT_THAT(Messages(), ElementsAre());
}

TEST_F(KeyCoderPC, KeepsWhatStandsBeforeThePropertyList) {
    m_folder.Write("setup.xml", "\xEF\xBB\xBF<?xml version=\"1.0\"?>\n<!-- mine -->\n" + kOldText);
    // The temporary coder is destroyed at the end of the statement, and that is what saves the
    // file.
    CKeyCoderPC(m_path, Mode::Write).WriteLong("Width", 1200);
    EXPECT_TRUE(m_folder.Read("setup.xml")
                    .starts_with("\xEF\xBB\xBF<?xml version=\"1.0\"?>\n<!-- mine -->\n<plist "));
    EXPECT_EQ(ReadWidth(), 1200);
}

TEST_F(KeyCoderPC, ADiskThatFillsUpLeavesTheOldFile) {
    WriteOldFile();
    // Just the soft limit is lowered. The hard one stays unlimited, so that the process may raise
    // the soft one again.
    const rlimit oneBlock = {1000, RLIM_INFINITY};
    const rlimit unlimited = {RLIM_INFINITY, RLIM_INFINITY};
    {
        CKeyCoderPC coder(m_path, Mode::Write);
        // Each call adds an entry. The key element alone has 16 characters, so 100 entries pass
        // 1,600 bytes and exceed the limit of 1,000.
        for (int i = 0; i < 100; ++i)
            coder.WriteLong("Width", i);
        setrlimit(RLIMIT_FSIZE, &oneBlock);
    }
    // The limit holds for the whole process, so it must go before other tests write.
    setrlimit(RLIMIT_FSIZE, &unlimited);
    EXPECT_THAT(Messages(), ElementsAre(HasSubstr("There is not enough space on the disk")));
    EXPECT_EQ(ReadWidth(), 7);
    // Unlike after a successful save, the copy stays behind when the save fails.
    EXPECT_EQ(m_folder.Read("setup.xml-TEMP.xml"), kOldText);
}

TEST_F(KeyCoderPC, AWriteProtectedFileStays) {
    WriteOldFile();
    chmod(m_folder.Host("setup.xml").c_str(), 0444);
    CKeyCoderPC(m_path, Mode::Write).WriteLong("Width", 1200);
    EXPECT_THAT(Messages(), ElementsAre("Saving XML file m_sXMLFilePath:" + m_path.String() + " failed!"));
    EXPECT_EQ(m_folder.Read("setup.xml"), kOldText);
    EXPECT_EQ(CountFiles(), 1);
}

TEST_F(KeyCoderPC, AProcessThatIsKilledWhileItSavesLeavesTheOldFile) {
    WriteOldFile();
    const pid_t child = fork();
    if (child == 0) {
        CKeyCoderPC coder(m_path, Mode::Write);
        coder.WriteLong("Width", 1200);
        // SIGKILL cannot be caught, so the destructor does not run in the child and the parent
        // finds the file as it was.
        raise(SIGKILL);
    }
    int status = 0;
    waitpid(child, &status, 0);
    EXPECT_EQ(WTERMSIG(status), SIGKILL);
    EXPECT_EQ(ReadWidth(), 7);
}

struct ThrowingRecord : CStreamable {
    void WriteTagged(CKeyCoder& coder) const override { throw std::runtime_error("no more"); }
};

TEST_F(KeyCoderPC, ARecordThatThrowsLeavesTheOldFile) {
    WriteOldFile();
    const ThrowingRecord record;
    try {
        // The exception destroys the coder while its record is incomplete, and its destructor must
        // not save that.
        CKeyCoderPC coder(m_path, Mode::Write);
        coder.WriteObject("Record", &record);
    } catch (const std::runtime_error&) {
    }
    EXPECT_EQ(ReadWidth(), 7);
}

TEST_F(KeyCoderPC, SaysWhatItCannotRead) {
    EXPECT_EQ(ReadWidth(), 0);
    EXPECT_THAT(Messages(), ElementsAre("unable to open xml file",
                                        "Loading XML file m_sXMLFilePath:" + m_path.String() + " failed!"));

    Messages().clear();
    // The text breaks off inside the property list and goes on with NUL bytes, so the file opens
    // but cannot be taken as text.
    m_folder.Write("setup.xml", kOldText.substr(0, 60) + std::string(1000, '\0'));
    EXPECT_EQ(ReadWidth(), 0);
    EXPECT_THAT(Messages(), ElementsAre("Error converting file to string (may contain binary data)",
                                        HasSubstr("Loading XML file")));
}

TEST_F(KeyCoderPC, WritesACopyToAnotherFile) {
    WriteOldFile();
    CKeyCoderPC coder(m_path, Mode::Read);
    EXPECT_TRUE(coder.WriteToFile(m_folder.Program("copy.xml")));
    EXPECT_EQ(m_folder.Read("copy.xml"), kOldText);
    EXPECT_FALSE(coder.WriteToFile(m_folder.Program("missing\\copy.xml")));
    EXPECT_EQ(Messages().size(), 1U);
}

TEST_F(KeyCoderPC, LogsItsKeysInAFile) {
    WriteOldFile();
    CKeyCoderPC::SetXmlLog(true);
    ReadWidth();
    // The switch is static. The second read runs with it off and must add no line to the log.
    CKeyCoderPC::SetXmlLog(false);
    ReadWidth();
    EXPECT_THAT(GetApplicationStandIn().logLines,
                ElementsAre("xmllog.txt: ReadKeyEntry: Now searching for XML key:Width...\n"));
}

}  // namespace
