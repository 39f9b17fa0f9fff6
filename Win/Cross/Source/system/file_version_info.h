#pragma once

#include <cstdint>

#include "platform/base/string.h"
#include "platform/base/version_resource.h"

// The version block of a program or library, read into one record.
struct CFileVersionInfo {
    // False, and nothing changes, for a file without a version block. Texts are read in the block's own
    // language; one that the program doesn't know leaves them as they are.
    bool Read(const CString& path, std::uint16_t language, std::uint16_t codePage);

    FixedFileInfo m_fixedInfo{.signature = 0, .structureVersion = 0, .flagsMask = 0, .operatingSystem = 0};
    // Of the block, where it is another one than was asked for.
    std::uint16_t m_language = 0xFFFF;
    std::uint16_t m_codePage = 0xFFFF;

    CString m_companyName;
    CString m_fileDescription;
    CString m_fileVersion;
    CString m_internalName;
    CString m_legalCopyright;
    CString m_originalFilename;
    CString m_productName;
    CString m_productVersion;
    CString m_comments;
    CString m_legalTrademarks;
    CString m_privateBuild;
    CString m_specialBuild;
};
