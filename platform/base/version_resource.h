// The version block that a program or library carries: its numbers, one language with its code page, and
// twelve texts. It can be read by the path of the file, without loading it.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>

#include "platform/base/string.h"

// 52 bytes, laid out as the callers store and compare them.
struct FixedFileInfo {
    std::uint32_t signature = 0xFEEF04BD;
    std::uint32_t structureVersion = 0x00010000;
    std::uint32_t fileVersionHigh = 0;  // major, minor
    std::uint32_t fileVersionLow = 0;   // release, build
    std::uint32_t productVersionHigh = 0;
    std::uint32_t productVersionLow = 0;
    std::uint32_t flagsMask = 0x3F;
    std::uint32_t flags = 0;
    std::uint32_t operatingSystem = 0x00040004;
    std::uint32_t fileType = 0;  // 1 program, 2 library
    std::uint32_t fileSubtype = 0;
    std::uint32_t fileDateHigh = 0;
    std::uint32_t fileDateLow = 0;
};
static_assert(sizeof(FixedFileInfo) == 52);

struct VersionDescription {
    std::uint32_t fileType = 2;
    std::array<std::uint16_t, 4> fileVersion{};
    std::array<std::uint16_t, 4> productVersion{};
    std::uint16_t language = 1033;
    std::uint16_t codePage = 1200;
    const char* companyName = "";
    const char* fileDescription = "";
    const char* fileVersionText = "";
    const char* internalName = "";
    const char* legalCopyright = "";
    const char* originalFilename = "";
    const char* productName = "";
    const char* productVersionText = "";
    const char* comments = "";
    const char* legalTrademarks = "";
    const char* privateBuild = "";
    const char* specialBuild = "";
};

// As it stands in the file.
struct VersionBlock {
    static constexpr std::size_t kTexts = 12;
    static constexpr std::size_t kTextSize = 256;
    static constexpr std::array<char, 16> kMark = {'V', 'e', 'r', 's', 'i', 'o', 'n', ' ',
                                                   'b', 'l', 'o', 'c', 'k', ' ', '1', 0};

    constexpr explicit VersionBlock(const VersionDescription& description);

    std::array<char, 16> mark = kMark;
    FixedFileInfo fixed;
    std::uint16_t language;
    std::uint16_t codePage;
    std::array<std::array<char, kTextSize>, kTexts> texts{};
};

// Gives the module its version block. It must stand in a source that is linked for certain, not in one that a
// static library may leave out.
#define MODULE_VERSION_RESOURCE(description)                                                             \
    extern "C"                                                                                           \
        [[gnu::section(".version_block"), gnu::used]] const constinit VersionBlock kModuleVersionBlock { \
        description                                                                                      \
    }

class CVersionResource {
public:
    // False when the file has no version block.
    bool Read(const CString& path);

    const FixedFileInfo& GetFixedFileInfo() const { return m_block.fixed; }
    // The one language in which there are texts, and its code page.
    std::uint16_t GetLanguage() const { return m_block.language; }
    std::uint16_t GetCodePage() const { return m_block.codePage; }
    // Value names are "CompanyName", "FileDescription" and so on, in any letter case. Nothing for an unknown
    // name or another language.
    std::optional<CString> GetText(std::uint16_t language, std::uint16_t codePage,
                                   const CString& valueName) const;

private:
    VersionBlock m_block{VersionDescription{}};
};

constexpr VersionBlock::VersionBlock(const VersionDescription& description)
    : language(description.language), codePage(description.codePage) {
    const auto pair = [](std::uint16_t high, std::uint16_t low) { return std::uint32_t{high} << 16 | low; };
    fixed.fileVersionHigh = pair(description.fileVersion[0], description.fileVersion[1]);
    fixed.fileVersionLow = pair(description.fileVersion[2], description.fileVersion[3]);
    fixed.productVersionHigh = pair(description.productVersion[0], description.productVersion[1]);
    fixed.productVersionLow = pair(description.productVersion[2], description.productVersion[3]);
    fixed.fileType = description.fileType;
    const std::array<const char*, kTexts> source = {
        description.companyName,     description.fileDescription,    description.fileVersionText,
        description.internalName,    description.legalCopyright,     description.originalFilename,
        description.productName,     description.productVersionText, description.comments,
        description.legalTrademarks, description.privateBuild,       description.specialBuild};
    for (std::size_t text = 0; text < kTexts; ++text) {
        for (std::size_t i = 0; i < kTextSize - 1 && source[text][i] != 0; ++i) {
            texts[text][i] = source[text][i];
        }
    }
}
