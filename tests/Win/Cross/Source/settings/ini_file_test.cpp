/*
 * Tests LTCIniFile on real files: a test writes test.ini into a temporary folder, works on it
 * through one or more objects, and compares what they return with the bytes on disk. Loading
 * leaves the file untouched, while a successful change rewrites it in a normal form with CRLF line
 * ends and without lines that hold neither a section nor a key. Objects with one path share their
 * content and write it when the last of them goes, so the scopes in these tests decide when a
 * change reaches the disk.
 */
#include "Win/Cross/Source/settings/ini_file.h"

#include <gmock/gmock.h>

#include <thread>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/files/stream_pc.h"
#include "platform/base/file_system.h"
#include "tests/platform/base/temporary_folder.h"
#include "tests/support/full_disk.h"

namespace {

using testing::ElementsAre;

class IniFileTest : public testing::Test {
protected:
    // What the file holds after a change that was taken back. Reading alone must leave it as it is.
    std::string Normalised(const std::string& text) {
        // Adding a scratch section and deleting it again forces a rewrite whose result differs
        // from the input in form alone.
        m_folder.Write("test.ini", text);
        // The temporary object is gone at the end of this statement, so the next check also proves
        // that its destructor writes nothing without a change.
        EXPECT_TRUE(LTCIniFile(m_path).Load());
        EXPECT_EQ(m_folder.Read("test.ini"), text);
        LTCIniFile file(m_path);
        file.Load();
        file.SetInt("Scratch", "x", 1);
        // A null key deletes the whole section with its header, so no "[Scratch]" has to appear in
        // the expected texts.
        file.SetString("Scratch", nullptr, nullptr);
        return m_folder.Read("test.ini");
    }

    TemporaryFolder m_folder;
    const std::string m_path = m_folder.Program("test.ini").String();
};

TEST_F(IniFileTest, KeepsWhatItUnderstands) {
    // In the second case "lost=1" goes because no section is open yet and "no value" because it
    // lacks a '='. The broken header "[half" goes too and takes "lost=2" with it, so keys after it
    // do not slip into section A. A line such as "#[Old]" still opens a section, as the x=1 below
    // it survives. A key line may contain brackets without becoming a header, a leading byte order
    // mark is dropped, and a last line without a line end gets one.
    const std::pair<const char*, const char*> cases[] = {
        {"[Debug]\nShowSplashDialog = 1\n\n# note\n#old=1\n", "[Debug]\r\nShowSplashDialog=1\r\n#old=1\r\n"},
        {"lost=1\n[A]\na=b=c\nno value\n[half\nlost=2\n[B]", "[A]\r\na=b=c\r\n[B]\r\n"},
        // Keys of a repeated section go into the first; a repeated key stays.
        {"[A]\nx=1\n[B]\n[a]\nX=2\n", "[A]\r\nx=1\r\nX=2\r\n[B]\r\n[a]\r\n"},
        {"[A]\r\nfolder=C:\\Photos [old]\\\r\nnext=1", "[A]\r\nfolder=C:\\Photos [old]\\\r\nnext=1\r\n"},
        {"[A]\nsee [docs]\nx=1", "[A]\r\nsee [docs]\r\nx=1\r\n"},
        {"#[Old]\nx=1\n[A]\ny=2", "#[Old]\r\nx=1\r\n[A]\r\ny=2\r\n"},
        {"\xEF\xBB\xBF[A]\nx=1", "[A]\r\nx=1\r\n"},
        {"", ""},
    };
    for (const auto& [text, normalised] : cases)
        EXPECT_EQ(Normalised(text), normalised);
}

TEST_F(IniFileTest, ReadsAsManySectionsAsThereAre) {
    std::string text;
    // The names are all different, so no section merges with another, and the text is already in
    // normal form and must come back unchanged.
    for (int n = 0; n < 100'000; ++n)
        text += "[" + std::to_string(n) + "]\r\n";
    EXPECT_EQ(Normalised(text), text);
}

TEST_F(IniFileTest, ReadsNumbersAndTexts) {
    m_folder.Write("test.ini",
                   "[Debug]\nminus=-12\nmixed=12abc\nempty=\nplus=+5\nspaced=1 2\nmask=4294967295\n"
                   "twice=1\nTWICE=2\nlong=" +
                       std::string(258, 'x') + "äx");
    LTCIniFile file(m_path);
    EXPECT_EQ(file.GetInt("Debug", "minus", 7), 7) << "before it was loaded";
    ASSERT_TRUE(file.Load());
    // The default of 7 comes back for a missing key but not for a bad number: "12abc" and "+5"
    // give 0, while "1 2" gives 1. 4294967295 has all 32 bits set and so reads as -1. "Twice "
    // finds the key without regard to case or the trailing space, and the first of the two wins.
    const std::pair<const char*, int> numbers[] = {{"minus", -12}, {"mixed", 0}, {"empty", 0}, {"plus", 0},
                                                   {"spaced", 1},  {"mask", -1}, {"gone", 7},  {"Twice ", 1}};
    for (const auto& [key, value] : numbers)
        EXPECT_EQ(file.GetInt("DEBUG", key, 7), value) << key;
    EXPECT_EQ(file.GetString("Debug", "empty", "default"), "");
    EXPECT_EQ(file.GetString("Debug", "gone", "default"), "default");
    // The value is cut after 259 characters, which are 260 bytes because the ä takes two in UTF-8;
    // the x behind it is lost.
    EXPECT_EQ(file.GetString("Debug", "long", ""), std::string(258, 'x').append("ä"));
    // Nine lines make eight keys, since "twice" and "TWICE" count as one.
    EXPECT_EQ(file.GetKeyCount("debug"), 8);
}

TEST_F(IniFileTest, ChangesAreWrittenAtOnce) {
    m_folder.Write("test.ini", "[A]\nx=1\ny=2\n[B]\nz=3\n");
    LTCIniFile file(m_path);
    file.Load();
    // The key is found despite its case and keeps its old spelling and place, and the value loses
    // its outer spaces.
    EXPECT_TRUE(file.SetString("a", "X", " new "));
    EXPECT_TRUE(file.SetInt("C", "number", -5));
    // The line break turns into a space, or "[two]" would start a section at the next load.
    EXPECT_TRUE(file.SetString("C", "lines", "one\n[two]"));
    EXPECT_EQ(m_folder.Read("test.ini"),
              "[A]\r\nx=new\r\ny=2\r\n[B]\r\nz=3\r\n[C]\r\nnumber=-5\r\nlines=one [two]\r\n");

    EXPECT_TRUE(file.SetString("A", "y", nullptr));
    // Deleting a key that is not there succeeds as long as its section exists; below, a missing
    // section makes it fail.
    EXPECT_TRUE(file.SetString("A", "gone", nullptr));
    EXPECT_TRUE(file.SetString("B", nullptr, nullptr));
    EXPECT_FALSE(file.SetString("gone", "x", nullptr));
    // The new lines replace the former content of the section. An entry without '=' is left out,
    // and "second=2=2" is split at its first '='.
    EXPECT_TRUE(file.WriteSection("C", {"first=1", "no value", "second=2=2"}));
    EXPECT_EQ(m_folder.Read("test.ini"), "[A]\r\nx=new\r\n[C]\r\nfirst=1\r\nsecond=2=2\r\n");
    EXPECT_THAT(file.GetSection("C", false), ElementsAre("first", "second"));
    EXPECT_THAT(file.GetSection(nullptr, true), ElementsAre("x=new", "first=1", "second=2=2"));
    EXPECT_THAT(file.GetSectionNames(), ElementsAre("A", "C"));
    EXPECT_EQ(file.GetSectionName(1), "C");
    EXPECT_EQ(file.GetSectionName(2), "");
}

TEST_F(IniFileTest, FillsBuffersOfCallersWithoutOverrun) {
    using namespace std::string_literals;
    m_folder.Write("test.ini", "[A]\nx=grün\nlong=1\n[Bc]\n");
    LTCIniFile file(m_path);
    ASSERT_TRUE(file.SetFileName());
    std::string list;
    // The count is in bytes with the terminators: 7 for "x=grün", 6 for "long=1", a NUL after each
    // and one more to end the list make 16. An empty section gives 0, not 1.
    EXPECT_EQ(file.GetSection("a", list, true), 16);
    EXPECT_EQ(list, "x=grün\0long=1\0\0"s);
    EXPECT_EQ(file.GetSection("Bc", list, true), 0);
    EXPECT_EQ(file.GetSectionNames(list), 6);
    EXPECT_EQ(list, "A\0Bc\0\0"s);

    struct Case {
        const char *section, *key;
        int size, count;
        std::string written;
    };
    // With a size of 4, "grün" stops after "gr" because half of the two-byte ü must not be
    // written, yet the count is still 3. Lists are cut between entries: "x" and "long" need 8
    // bytes, so a size of 7 leaves "x" alone. A null or empty key asks for the keys, a null
    // section for the section names. A size of 0 writes nothing, not even a terminator.
    const Case cases[] = {
        {"A", "x", 20, 6, "grün\0"s},
        {"A", "x", 4, 3, "gr\0"s},
        {"A", "gone", 20, 7, "default\0"s},
        {"gone", "x", 4, 3, "def\0"s},
        {"A", "", 20, 8, "x\0long\0\0"s},
        {"A", nullptr, 7, 3, "x\0\0"s},
        {nullptr, "x", 20, 6, "A\0Bc\0\0"s},
        {"A", "x", 1, 1, "\0"s},
        {"A", "x", 0, 0, ""},
    };
    for (const Case& item : cases) {
        std::string buffer(24, '#');
        EXPECT_EQ(file.GetProfileString(item.section, item.key, "default", buffer.data(), item.size),
                  item.count);
        EXPECT_EQ(buffer.substr(0, item.written.size()), item.written);
        // The buffer is longer than the largest size passed, so a byte written at or behind the
        // given size shows as something other than '#'.
        EXPECT_EQ(buffer.find_first_not_of('#', item.size), std::string::npos);
    }

    testing::internal::CaptureStdout();
    file.Dump(false);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "[A]\r\nx=grün\r\nlong=1\r\n[Bc]\r\n");
}

TEST_F(IniFileTest, ObjectsWithOnePathShareTheFile) {
    m_folder.Write("test.ini", "[A]\nx=1\n");
    {
        LTCIniFile first(m_path);
        {
            LTCIniFile second(m_path);
            // The first object holds the path but has not loaded it.
            ASSERT_TRUE(second.Load());
            EXPECT_EQ(first.GetInt("A", "x", 0), 1);
            EXPECT_TRUE(second.SetInt("A", "x", 2));
        }
        EXPECT_EQ(first.GetInt("A", "x", 0), 2);
        // The change is still in shared memory, because the first object keeps the path in use
        // after the second has gone.
        EXPECT_EQ(m_folder.Read("test.ini"), "[A]\nx=1\n");
    }
    EXPECT_EQ(m_folder.Read("test.ini"), "[A]\r\nx=2\r\n");
}

TEST_F(IniFileTest, NeverWritesAFileThatItDidNotLoad) {
    m_folder.Write("test.ini", "[A]\nx=1\n");
    {
        LTCIniFile file(m_path);
        EXPECT_FALSE(file.SetInt("A", "x", 2));
        // Saving content that was never loaded would replace the file with an empty one, so it is
        // refused, and the destructor writes nothing either.
        EXPECT_FALSE(file.Save());
    }
    EXPECT_EQ(m_folder.Read("test.ini"), "[A]\nx=1\n");
}

TEST_F(IniFileTest, AMissingFileIsMadeOnlyWhenAsked) {
    {
        LTCIniFile file(m_path);
        EXPECT_FALSE(file.Load());
        EXPECT_FALSE(file.WasCreated());
    }
    EXPECT_FALSE(m_folder.Has("test.ini"));
    LTCIniFile file(m_path, true);
    EXPECT_TRUE(file.WasCreated());
    EXPECT_TRUE(file.Load());
    // The file exists by now, so the flag that allows creation does not count as having created
    // it.
    EXPECT_FALSE(LTCIniFile(m_path, true).WasCreated());
    EXPECT_FALSE(LTCIniFile("").Load());
}

TEST_F(IniFileTest, OnlyWritingClearsTheReadOnlyFlag) {
    m_folder.Write("test.ini", "[A]\n");
    SetFileReadOnly(m_path, true);
    LTCIniFile file(m_path);
    file.Load();
    // The separator is static and the paths here use backslashes; it is set back below so that
    // later tests find the usual one.
    CFileSpec::SetPathSeparator('\\');
    CFileSpec readOnly = MakeFileSpec(m_path);
    readOnly.SetReadOnly(true);
    EXPECT_TRUE(CStreamPC(readOnly).IsOK());
    CFileSpec::SetPathSeparator(':');
    FileInformation information;
    ASSERT_TRUE(GetFileInformation(m_path, information));
    EXPECT_TRUE(information.isReadOnly);
    EXPECT_TRUE(file.SetInt("A", "x", 1));
    EXPECT_EQ(m_folder.Read("test.ini"), "[A]\r\nx=1\r\n");
}

TEST_F(IniFileTest, AFullDiskLeavesTheOldFile) {
    std::string text = "[A]\r\n";
    for (int n = 0; n < 20000; ++n)
        text += "key" + std::to_string(n) + "=value\r\n";
    m_folder.Write("test.ini", text);
    {
        LTCIniFile file(m_path);
        file.Load();
        EXPECT_EQ(file.GetSection("A", false).size(), 20000u);
        // Half the size of the old text cannot hold the new one. This object is declared after the
        // file and so destroyed before it, which lets the file's destructor write the change that
        // failed here.
        const FullDisk full(text.size() / 2);
        EXPECT_FALSE(file.SetInt("A", "new", 1));
    }
    // The disk had room again when the object went.
    EXPECT_EQ(m_folder.Read("test.ini"), text + "new=1\r\n");
}

TEST_F(IniFileTest, ManyThreadsChangeOneFile) {
    constexpr int threadCount = 4;
    constexpr int rounds = 50;
    std::vector<std::thread> threads;
    for (int n = 0; n < threadCount; ++n) {
        threads.emplace_back([&] {
            for (int round = 0; round < rounds; ++round) {
                // Loading, counting and saving must be one step, or two threads could read the
                // same count and lose a round. The lock is declared before the file and thus
                // outlives its destructor. Four threads with 50 rounds make 200.
                const CSingleLock lock(&IniFileLock, true);
                LTCIniFile file(m_path, true);
                file.Load();
                file.SetInt("A", "count", file.GetInt("A", "count", 0) + 1);
            }
        });
    }
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(m_folder.Read("test.ini"), "[A]\r\ncount=200\r\n");
}

}  // namespace
