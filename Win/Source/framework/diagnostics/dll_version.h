#pragma once

#include <compare>
#include <optional>

#include "platform/base/string.h"

// The version numbers of a library or driver, from the text in its version block.

struct FileVersion {
    int major = 0;
    int minor = 0;
    int build = 0;
    auto operator<=>(const FileVersion&) const = default;
};

// The first three numbers of "5.1.2600.2180 (text)" or "5, 1, 2600, 0".
std::optional<FileVersion> ParseFileVersion(const CString& text);
// Empty for a file without one.
CString GetFileVersionString(const CString& path);

class CDLLVersion {
public:
    // Where the file lies; with None its name is the whole path.
    enum class Folder { Windows, System, Current, None };

    std::optional<FileVersion> ReadFileVersionInfo(Folder folder, const CString& fileName);

private:
    CString m_versionText;
};
