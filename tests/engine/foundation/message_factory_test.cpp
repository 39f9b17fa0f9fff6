#include "engine/foundation/message_factory.h"

#include <gtest/gtest.h>

#include <map>
#include <stdexcept>
#include <vector>

#include "engine/foundation/progress.h"
#include "engine/foundation/stream_factory.h"
#include "engine/foundation/stream_memory.h"
#include "engine/foundation/xml_key_coder.h"

namespace {

using Files = std::map<std::string, std::vector<std::uint8_t>>;

// Puts what was written to it back among the files.
class FileInMemory : public CStreamMemory {
public:
    explicit FileInMemory(std::vector<std::uint8_t>& file) : CStreamMemory(file), m_file(file) {}
    ~FileInMemory() override { m_file = GetBytes(); }

private:
    std::vector<std::uint8_t>& m_file;
};

class FactoryInMemory : public CStreamFactory {
public:
    explicit FactoryInMemory(Files& files) : m_files(files) {}

    std::unique_ptr<CStream> OpenFileStream(const CFileSpec& spec) override {
        return std::make_unique<FileInMemory>(m_files[spec.GetFullPath()]);
    }
    std::unique_ptr<CKeyCoder> CreateKeyCoder(CStream* stream, std::int32_t byteCount) override {
        if (!stream) return std::make_unique<CXmlKeyCoder>();
        try {
            return std::make_unique<CXmlKeyCoder>(*stream, byteCount);
        } catch (const std::runtime_error&) {
            return nullptr;
        }
    }

    std::unique_ptr<CStream> OpenMemoryStream(std::int32_t) override { return nullptr; }
    std::int16_t RemoveFile(const CFileSpec&) override { return 217; }
    double GetFreeSpace(const CFileSpec&) override { return 0; }
    bool IsTemporaryLocation(const CFileSpec&) override { return false; }
    std::vector<CFileSpec> ListFiles(const CFileSpec&, const std::vector<std::string>&, bool) override {
        return {};
    }
    bool CreateFolder(const CFileSpec&) override { return false; }
    CFileSpec CreateNumberedFolder(const CFileSpec&, const std::string&) override { return {}; }

private:
    Files& m_files;
};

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
        gStreamFactory = &m_factory;
        m_folder.SetPath("C:\\Language\\");
        CFileSpec::SetPathSeparator('\\');
    }
    ~MessageFactoryTest() override {
        gStreamFactory = nullptr;
        CFileSpec::SetPathSeparator(':');
    }

    void SetFile(const std::string& text) {
        m_files["C:\\Language\\messages.xml"].assign(text.begin(), text.end());
    }

    Files m_files;
    FactoryInMemory m_factory{m_files};
    CFileSpec m_folder;
};

TEST_F(MessageFactoryTest, FindsTextsByGroupAndPlace) {
    SetFile(R"(<plist version="1.0"><dict><key>Messages</key><dict>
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
    SetFile(R"(<plist><dict><key>Messages</key><dict><key>Camera</key><array><string>one</string></array>
        </dict></dict></plist>)");
    Catalogue catalogue;
    catalogue.ReadMessages(m_folder);
    CFileSpec settings;
    settings.SetPath("C:\\Settings");
    m_files["C:\\Settings\\messages.xml"].assign(5000, 'x');
    catalogue.WriteMessages(settings);

    const std::vector<std::uint8_t>& file = m_files["C:\\Settings\\messages.xml"];
    const std::string text(file.begin(), file.end());
    EXPECT_NE(text.find("<key>Camera</key>"), std::string::npos);
    EXPECT_EQ(text.find("Scanner"), std::string::npos);
    EXPECT_EQ(text.find('x'), std::string::npos);
}

TEST_F(MessageFactoryTest, AMissingOrDamagedFileLeavesTheTextsAsTheyAre) {
    SetFile(
        "<plist><dict><key>Messages</key><dict><key>Camera</key><array><string>one</string></array>"
        "</dict></dict></plist>");
    Catalogue catalogue;
    catalogue.ReadMessages(m_folder);
    for (const char* text : {"", "<plist><dict><key>Mess", "<plist><dict></dict></plist>"}) {
        SetFile(text);
        catalogue.ReadMessages(m_folder);
        EXPECT_STREQ(catalogue.GetMessage(kMessCamera, 1), "one") << text;
    }
    EXPECT_FALSE(catalogue.HasMenus());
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
