/*
 * Writes version blocks in several languages to a file and checks which texts and numbers
 * CFileVersionInfo takes from them when asked for language 1033 and code page 1200.
 */
#include "Win/Cross/Source/system/file_version_info.h"

#include <gtest/gtest.h>

#include "tests/platform/base/temporary_folder.h"

namespace {

TEST(FileVersionInfoTest, ReadsTheTextsOfTheBlocksOwnLanguage) {
    const TemporaryFolder folder;
    const auto write = [&](std::uint16_t language, std::uint16_t codePage, const char* company) {
        const VersionBlock block(VersionDescription{
            .fileVersion = {1, 2, 3, 4}, .language = language, .codePage = codePage, .companyName = company});
        folder.Write("library", std::string(reinterpret_cast<const char*>(&block), sizeof block));
    };
    CFileVersionInfo info;
    // Nothing has been written yet, so this has to come before the first block.
    EXPECT_FALSE(info.Read(folder.Program("library"), 1033, 1200));

    write(1033, 1200, "English");
    EXPECT_TRUE(info.Read(folder.Program("library"), 1033, 1200));
    EXPECT_EQ(info.m_companyName, "English");
    EXPECT_EQ(info.m_language, 0xFFFF);
    // Major and minor version share one number, 1 in the upper 16 bits and 2 in the lower.
    EXPECT_EQ(info.m_fixedInfo.fileVersionHigh, 0x00010002u);

    write(1053, 1200, "Swedish");
    EXPECT_TRUE(info.Read(folder.Program("library"), 1033, 1200));
    // The name is still that of the previous read, as info is used again.
    EXPECT_EQ(info.m_companyName, "English");

    write(1031, 1252, "German");
    EXPECT_TRUE(info.Read(folder.Program("library"), 1033, 1200));
    EXPECT_EQ(info.m_companyName, "German");
    EXPECT_EQ(info.m_language, 1031);
    EXPECT_EQ(info.m_codePage, 1252);
}

}  // namespace
