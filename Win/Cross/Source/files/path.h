#pragma once

#include <cstdint>
#include <vector>

#include "platform/base/file_system.h"
#include "platform/base/string.h"

// A path taken apart: drive, directory, file title and extension, and the command-line arguments after it
// when it comes with some.
class CPath {
public:
    // "/name value" or "-name value"; a value without a name stands alone.
    class CArgument {
    public:
        CArgument() = default;
        // The name may come with its switch character.
        CArgument(const CString& name, const CString& value);

        char GetSwitch() const { return m_switch; }
        const CString& GetName() const { return m_name; }
        const CString& GetValue() const { return m_value; }
        void SetValue(const CString& value) { m_value = value; }
        // As it stands in a command line, with a blank in front of each part.
        CString GetText() const;

    private:
        char m_switch = '/';
        CString m_name;
        CString m_value;
    };

    enum class Source { CommandLine = 0, Program = 1 };

    CPath() = default;
    explicit CPath(const CString& text, bool isFolder = false, bool parseArguments = false);
    explicit CPath(Source source);

    // Of a folder everything is directory. With `parseArguments` what follows the first word or quoted part
    // is the argument text.
    void SetPath(const CString& text, bool isFolder = false, bool parseArguments = false);

    // --- Parts ---

    // "C:", empty for relative and network paths.
    const CString& GetDrive() const { return m_drive; }
    // With its backslashes; or, from 0, one of its folders. A network path begins with server and share.
    CString GetDirectory(std::int32_t index = -1) const;
    std::int32_t GetDirectoryCount() const { return static_cast<std::int32_t>(GetFolders().size()); }
    // Drive and directory.
    CString GetLocation() const { return m_drive + m_directory; }
    const CString& GetFileTitle() const { return m_fileTitle; }
    // With its dot.
    CString GetExtension() const;
    CString GetFileName() const { return m_fileTitle + GetExtension(); }
    CString GetPath(bool withArguments = false, bool asGiven = false) const;

    // The path as the folders write it; empty when it does not exist. Short names are the same here.
    CString GetLongPath() const;
    CString GetShortPath() const { return GetLongPath(); }
    // The label of the volume, or the server of a network path. Empty for relative paths.
    CString GetVolumeName(bool server = false) const;
    // The way from the folder to this path; empty when this path is relative.
    CString GetRelativePath(const CString& folder) const;
    // What this relative path means in the folder; empty when it is not relative.
    CString GetAbsolutePath(const CString& folder) const;

    // --- Questions ---

    bool IsRelative() const { return m_relative; }
    bool IsLocal() const { return !m_drive.IsEmpty() && !m_relative; }
    bool HasFileTitle() const { return !m_fileTitle.IsEmpty(); }
    bool FolderExists() const;
    bool FileExists() const;

    // False when the file is not there or may not be read.
    bool ReadFileInformation(FileInformation& information) const;
    std::uint64_t GetFileSize() const;
    enum class FileTime { Creation, LastWrite, LastAccess };
    // Seconds since 1970.
    bool GetFileTime(FileTime which, std::int64_t& time) const;

    // --- Arguments ---

    std::int32_t GetArgumentCount() const { return static_cast<std::int32_t>(m_arguments.size()); }
    // Null for an index out of range.
    const CArgument* GetArgument(std::int32_t index) const;
    // As it was given, until an argument changes.
    CString GetArgumentText() const;
    // -1 when there is none; letter case and the switch character don't count.
    std::int32_t FindArgument(const CString& name) const;
    void SetArgument(const CString& name, const CString& value);
    void RemoveArgument(std::int32_t index);
    void SetArgumentText(const CString& text);

private:
    std::vector<CString> GetFolders() const;

    CString m_given;
    CString m_drive;
    CString m_directory;
    CString m_fileTitle;
    CString m_extension;
    bool m_relative = false;
    CString m_argumentText;
    std::vector<CArgument> m_arguments;
};

// Adds a backslash, or a slash, unless the text ends in one of them.
void AppendSeparator(CString& text, bool slash = false);
// Takes one of them away from the end.
void RemoveSeparator(CString& text);
