/*
 * Copies a file's version block into the record: the fixed part first, then the language and code
 * page if they differ from those asked for, and last the texts. The texts are fetched through a
 * table that pairs each name with its member. A block in an unlisted language or code page still
 * counts as read.
 */
#include "Win/Cross/Source/system/file_version_info.h"

#include <algorithm>

namespace {

constexpr std::uint16_t kLanguages[] = {1031, 1033, 1034, 1036, 1040, 1041, 2052};
constexpr std::uint16_t kCodePages[] = {1200, 1252};

constexpr std::pair<const char*, CString CFileVersionInfo::*> kTexts[] = {
    {"CompanyName", &CFileVersionInfo::m_companyName},
    {"FileDescription", &CFileVersionInfo::m_fileDescription},
    {"FileVersion", &CFileVersionInfo::m_fileVersion},
    {"InternalName", &CFileVersionInfo::m_internalName},
    {"LegalCopyright", &CFileVersionInfo::m_legalCopyright},
    {"OriginalFilename", &CFileVersionInfo::m_originalFilename},
    {"ProductName", &CFileVersionInfo::m_productName},
    {"ProductVersion", &CFileVersionInfo::m_productVersion},
    {"Comments", &CFileVersionInfo::m_comments},
    {"LegalTrademarks", &CFileVersionInfo::m_legalTrademarks},
    {"PrivateBuild", &CFileVersionInfo::m_privateBuild},
    {"SpecialBuild", &CFileVersionInfo::m_specialBuild},
};

// The two numbers are checked apart, so any listed language goes with any listed code page.
bool IsKnown(std::uint16_t language, std::uint16_t codePage) {
    return std::find(std::begin(kLanguages), std::end(kLanguages), language) != std::end(kLanguages) &&
           std::find(std::begin(kCodePages), std::end(kCodePages), codePage) != std::end(kCodePages);
}

}  // namespace

bool CFileVersionInfo::Read(const CString& path, std::uint16_t language, std::uint16_t codePage) {
    CVersionResource resource;
    if (!resource.Read(path)) return false;
    m_fixedInfo = resource.GetFixedFileInfo();
    // On a match the members keep what they held, which is 0xFFFF in a fresh record.
    if (resource.GetLanguage() != language || resource.GetCodePage() != codePage) {
        m_language = resource.GetLanguage();
        m_codePage = resource.GetCodePage();
    }
    if (!IsKnown(resource.GetLanguage(), resource.GetCodePage())) return true;
    for (const auto& [name, member] : kTexts) {
        // A text that the block lacks becomes empty, so none of an earlier Read remains.
        this->*member =
            resource.GetText(resource.GetLanguage(), resource.GetCodePage(), name).value_or(CString());
    }
    return true;
}
