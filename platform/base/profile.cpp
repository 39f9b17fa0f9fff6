#include "platform/base/profile.h"

#include <cstdlib>
#include <string>
#include <vector>

#include "platform/base/error.h"
#include "platform/base/file.h"
#include "platform/base/host_files.h"
#include "platform/base/known_folders.h"
#include "platform/base/path.h"

namespace {

CString ProfilePath(const CString& file) {
    return file.FindOneOf("\\/:") >= 0 ? file : GetKnownFolder(KnownFolder::ApplicationData) + "\\" + file;
}

// A missing file has no lines; one that cannot be read throws.
std::vector<CString> ReadLines(const CString& path) {
    std::vector<CString> lines;
    CStdioFile file;
    CFileException error;
    if (!file.Open(path, CFile::modeRead, &error)) {
        if (error.m_cause == CFileException::fileNotFound) return lines;
        throw error;
    }
    for (CString line; file.ReadString(line);)
        lines.push_back(line);
    return lines;
}

bool IsSectionLine(const CString& line) {
    return CString(line).TrimLeft().String().starts_with('[');
}

bool IsSection(const CString& line, const CString& section) {
    const CString text = CString(line).Trim();
    return text.CompareNoCase("[" + section + "]") == 0;
}

bool IsKey(const CString& line, const CString& key) {
    const int end = line.Find('=');
    return end >= 0 && line.Left(end).Trim().CompareNoCase(key) == 0;
}

// Line numbers of a section: its heading, and the one behind its last line. Equal when there is none.
struct Range {
    std::size_t begin;
    std::size_t end;
};

Range FindSection(const std::vector<CString>& lines, const CString& section) {
    std::size_t begin = 0;
    while (begin < lines.size() && !IsSection(lines[begin], section))
        ++begin;
    std::size_t end = std::min(begin + 1, lines.size());
    while (end < lines.size() && !IsSectionLine(lines[end]))
        ++end;
    return {begin, end};
}

std::size_t FindKey(const std::vector<CString>& lines, Range section, const CString& key) {
    std::size_t line = section.begin;
    while (line < section.end && !IsKey(lines[line], key))
        ++line;
    return line;
}

void SetValue(std::vector<CString>& lines, const CString& section, const char* key, const char* value) {
    const Range range = FindSection(lines, section);
    const auto at = [&](std::size_t line) { return lines.begin() + static_cast<std::ptrdiff_t>(line); };
    if (!key) {
        lines.erase(at(range.begin), at(range.end));
        return;
    }
    const std::size_t line = FindKey(lines, range, key);
    if (!value) {
        if (line < range.end) lines.erase(at(line));
        return;
    }
    const CString text = CString(key) + "=" + value;
    if (line < range.end) {
        lines[line] = text;
    } else if (range.begin == range.end) {
        lines.push_back("[" + section + "]");
        lines.push_back(text);
    } else {
        // Before the empty lines that set off the next section.
        std::size_t last = range.end;
        while (CString(lines[last - 1]).Trim().IsEmpty())
            --last;
        lines.insert(at(last), text);
    }
}

}  // namespace

CString GetPrivateProfileString(const CString& section, const CString& key, const CString& standard,
                                const CString& file) {
    try {
        const std::vector<CString> lines = ReadLines(ProfilePath(file));
        const Range range = FindSection(lines, section);
        const std::size_t line = FindKey(lines, range, key);
        if (line == range.end) return standard;
        return Unquoted(lines[line].Mid(lines[line].Find('=') + 1).Trim());
    } catch (const CFileException&) {
        return standard;
    }
}

int GetPrivateProfileInt(const CString& section, const CString& key, int standard, const CString& file) {
    const CString value = GetPrivateProfileString(section, key, FormatText("%d", {standard}), file);
    return static_cast<int>(std::strtol(value, nullptr, 10));
}

bool WritePrivateProfileString(const char* section, const char* key, const char* value, const CString& file) {
    const CString path = ProfilePath(file);
    try {
        const HostFileLock lock(HostPath(path));
        std::vector<CString> lines = ReadLines(path);
        SetValue(lines, section, key, value);
        CSafeFile saved(path);
        for (const CString& line : lines) {
            const CString text = line + "\r\n";
            saved.Write(text, static_cast<std::size_t>(text.GetLength()));
        }
        saved.Commit();
        return true;
    } catch (const CFileException& error) {
        SetLastError(error.m_lOsError);
        return false;
    }
}

int GetProfileInt(const CString& section, const CString& key, int standard) {
    return GetPrivateProfileInt(section, key, standard, "win.ini");
}
