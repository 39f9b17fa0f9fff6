/*
 * Copies the version block out of a file, either from its own section or from a file that is
 * nothing but the block, and then looks up texts by name. Read must succeed first; until then the
 * defaults of an empty description are returned.
 */
#include "platform/base/version_resource.h"

#include <cstring>
#include <span>

#include "platform/base/elf_file.h"
#include "platform/base/path.h"

namespace {

// In the order of the texts in the block.
constexpr std::array<const char*, VersionBlock::kTexts> kValueNames = {
    "CompanyName", "FileDescription", "FileVersion", "InternalName",    "LegalCopyright", "OriginalFilename",
    "ProductName", "ProductVersion",  "Comments",    "LegalTrademarks", "PrivateBuild",   "SpecialBuild"};

}  // namespace

bool CVersionResource::Read(const CString& path) {
    const ElfFile file(HostPath(path).c_str());
    std::span<const char> content = file.FindSection(".version_block");
    if (content.empty()) {
        // Drivers and the like that are no programs of this system consist of the block alone.
        content = file.GetBytes();
    }
    // Size and mark are checked before the copy, so a refused file leaves the former block
    // unchanged.
    if (content.size() != sizeof(VersionBlock) ||
        std::memcmp(content.data(), VersionBlock::kMark.data(), VersionBlock::kMark.size()) != 0) {
        return false;
    }
    std::memcpy(&m_block, content.data(), sizeof m_block);
    for (auto& text : m_block.texts) {
        // GetText reads up to a zero, which the file might lack; this one keeps it within the 256
        // bytes.
        text.back() = 0;
    }
    return true;
}

std::optional<CString> CVersionResource::GetText(std::uint16_t language, std::uint16_t codePage,
                                                 const CString& valueName) const {
    if (language != m_block.language || codePage != m_block.codePage) {
        return std::nullopt;
    }
    for (std::size_t i = 0; i < kValueNames.size(); ++i) {
        // The position in kValueNames is also the position in texts, so the two orders must stay
        // the same.
        if (valueName.CompareNoCase(kValueNames[i]) == 0) {
            return CString(m_block.texts[i].data());
        }
    }
    return std::nullopt;
}
