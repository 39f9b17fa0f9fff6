#include "engine/foundation/texts/message_factory.h"

#include <gtest/gtest.h>

#include "engine/foundation/threads/progress.h"
#include "tests/support/engine/memory_stream_factory.h"

namespace {

class Catalogue : public CMessageFactory {
public:
    void ShowText(const char* text) override { m_shown = text; }
    bool AskYesNo(const char* text) override { return *text != 0; }
    std::unique_ptr<CProgress> CreateProgress() override { return nullptr; }

    std::string m_shown;
};

class MessageFactoryTest : public testing::Test {
protected:
    MessageFactoryTest() {
        CFileSpec::SetPathSeparator('\\');
        m_folder.SetPath("C:\\Language\\");
    }
    ~MessageFactoryTest() override { CFileSpec::SetPathSeparator(':'); }

    void SetFile(const std::string& path, const std::string& text) {
        m_factory.files[path] =
            std::make_shared<CStreamMemory>(std::vector<std::uint8_t>(text.begin(), text.end()));
    }

    const std::string m_file = "C:\\Language\\messages.xml";
    MemoryStreamFactory m_factory;
    CFileSpec m_folder;
};

TEST_F(MessageFactoryTest, FindsTextsByGroupAndPlace) {
    SetFile(m_file, R"(<plist version="1.0"><dict><key>Messages</key><dict>
        <key>Camera</key><array><string>one</string><string></string><string>three…</string></array>
        <key>Scanner</key><array><string>)" +
                        std::string(254, 'x') + R"(äz</string></array></dict>
        <key>PC Menus</key><dict><key>Titles</key><dict><key>3</key><string>File</string></dict>
        <key>Items</key><dict><key>57601</key><string>Open</string></dict></dict></dict></plist>)");
    Catalogue catalogue;
    catalogue.ReadMessages(m_folder);

    EXPECT_STREQ(catalogue.GetMessage(kMessCamera, 1), "one");
    EXPECT_STREQ(catalogue.GetMessage(kMessCamera, 2), "");
    EXPECT_STREQ(catalogue.GetMessage(kMessCamera, 3), "three...");
    EXPECT_STREQ(catalogue.GetMessage(kMessCamera, 0), "");
    EXPECT_STREQ(catalogue.GetMessage(kMessCamera, 4), "");
    EXPECT_STREQ(catalogue.GetMessage(2011, 1), "");
    EXPECT_STREQ(catalogue.GetMessage(kMessDevices, 1), "");
    EXPECT_EQ(catalogue.GetMessage(kMessScanner, 1), std::string(254, 'x'));

    catalogue.ShowMessage(kMessCamera, 1);
    EXPECT_EQ(catalogue.m_shown, "one");
    EXPECT_TRUE(catalogue.AskMessage(kMessCamera, 1));
    EXPECT_FALSE(catalogue.AskMessage(kMessCamera, 2));

    EXPECT_EQ(catalogue.GetMenuText(3, true), "File");
    EXPECT_EQ(catalogue.GetMenuText(57601, false), "Open");
    EXPECT_EQ(catalogue.GetMenuText(3, false), "");
}

TEST_F(MessageFactoryTest, WritesGroupsThatHaveTexts) {
    SetFile(m_file,
            R"(<plist><dict><key>Messages</key><dict><key>Camera</key><array><string>one</string></array>
        </dict></dict></plist>)");
    Catalogue catalogue;
    catalogue.ReadMessages(m_folder);
    CFileSpec settings;
    settings.SetPath("C:\\Settings");
    SetFile("C:\\Settings\\messages.xml", std::string(5000, 'x'));
    catalogue.WriteMessages(settings);

    const std::vector<std::uint8_t>& file = m_factory.files["C:\\Settings\\messages.xml"]->GetBytes();
    const std::string text(file.begin(), file.end());
    EXPECT_NE(text.find("<key>Camera</key>"), std::string::npos);
    EXPECT_EQ(text.find("Scanner"), std::string::npos);
    EXPECT_EQ(text.find('x'), std::string::npos);
}

TEST_F(MessageFactoryTest, AMissingOrDamagedFileLeavesTheTextsAsTheyAre) {
    SetFile(m_file,
            "<plist><dict><key>Messages</key><dict><key>Camera</key><array><string>one</string></array>"
            "</dict></dict></plist>");
    Catalogue catalogue;
    catalogue.ReadMessages(m_folder);
    for (const char* text : {"", "<plist><dict><key>Mess", "<plist><dict></dict></plist>"}) {
        SetFile(m_file, text);
        catalogue.ReadMessages(m_folder);
        EXPECT_STREQ(catalogue.GetMessage(kMessCamera, 1), "one") << text;
    }
    EXPECT_FALSE(catalogue.HasMenus());
}

class StringsFileTest : public MessageFactoryTest {
protected:
    StringsFileTest() {
        SetFile(m_file,
                "<plist><dict><key>Messages</key><dict><key>Camera</key><array><string>one</string>"
                "<string>two</string></array></dict></dict></plist>");
        m_catalogue.ReadMessages(m_folder);
    }

    static std::vector<std::uint8_t> BytesOf(std::u16string_view units, bool bigEndian = true) {
        CStreamMemory stream;
        stream.SetBigEndian(bigEndian);
        for (const char16_t unit : units)
            stream.WriteUInt16(unit);
        return stream.GetBytes();
    }
    void SetStrings(std::u16string_view units, bool bigEndian = true) {
        m_factory.files["C:\\Language\\messages.strings"] =
            std::make_shared<CStreamMemory>(BytesOf(units, bigEndian));
    }

    Catalogue m_catalogue;
};

TEST_F(StringsFileTest, ExportsWhatItImported) {
    const std::u16string lines = u"\"Camera#0\" = \"ä\U0001F4F7\";\n\"Camera#1\" = \"a \\\"b\\\"\\rc\\d\";\n";
    for (const bool bigEndian : {true, false}) {
        m_catalogue.ReadMessages(m_folder);
        SetStrings(bigEndian ? lines : u"\uFEFF" + lines, bigEndian);
        ASSERT_TRUE(m_catalogue.ImportStrings(m_folder));
        EXPECT_STREQ(m_catalogue.GetMessage(kMessCamera, 1), "ä\U0001F4F7");
        EXPECT_STREQ(m_catalogue.GetMessage(kMessCamera, 2), "a \"b\"\rc\\d");
        CStreamMemory exported;
        m_catalogue.ExportStrings(exported);
        EXPECT_EQ(exported.GetBytes(), BytesOf(lines));
    }
}

TEST_F(StringsFileTest, SkipsWhatNamesNoTextAndWritesTheCatalogue) {
    EXPECT_FALSE(m_catalogue.ImportStrings(m_folder));
    SetStrings(uR"("Camera#0" = "unfinished)");
    EXPECT_FALSE(m_catalogue.ImportStrings(m_folder));

    SetStrings(
        uR"("Other#0" = "a"; "Camera#2" = "b"; "Camera" = "c"; "Camera#" = "d"; "Camera#1" = "zwei";)");
    m_catalogue.ImportAndWriteMessages(m_folder);
    Catalogue written;
    written.ReadMessages(m_folder);
    EXPECT_STREQ(written.GetMessage(kMessCamera, 1), "one");
    EXPECT_STREQ(written.GetMessage(kMessCamera, 2), "zwei");
    EXPECT_STREQ(written.GetMessage(kMessCamera, 3), "");
}

class RecordingProgress : public CProgress {
public:
    void SetPosition(std::uint32_t position) override { m_last = position; }
    std::uint32_t m_last = 0;
};

TEST(ProgressTest, FractionsCountWithinTheSubRange) {
    RecordingProgress progress;
    progress.Start(1000, "R");
    EXPECT_TRUE(progress.IsActive());
    progress.SetSubRange(0.5, 1.0);
    progress.SetFraction(0.5);
    EXPECT_EQ(progress.m_last, 750u);
    progress.Start(200, nullptr);
    progress.SetFraction(0.25);
    EXPECT_EQ(progress.m_last, 50u);
}

}  // namespace
