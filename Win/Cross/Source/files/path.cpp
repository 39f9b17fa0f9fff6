#include "Win/Cross/Source/files/path.h"

#include "platform/base/path.h"
#include "platform/base/volume.h"

namespace {

bool EndsWithSeparator(const CString& text) {
    const int length = text.GetLength();
    return length > 0 && (text[length - 1] == '\\' || text[length - 1] == '/');
}

// Takes the arguments of a command line apart one after the other.
class ArgumentParser {
public:
    explicit ArgumentParser(const CString& text) : m_rest(text) {}

    std::vector<CPath::CArgument> Parse() {
        m_rest.Trim();
        while (!m_rest.IsEmpty()) {
            const bool quoted = m_rest[0] == '"';
            // A quotation mark that is never closed ends the arguments.
            if (quoted && m_rest.Find('"', 1) < 0) break;
            const CString word = quoted ? TakeUpTo('"', 1) : TakeUpTo(' ', 0);
            if (!quoted && (word[0] == '/' || word[0] == '-')) {
                AddNameWithoutValue();
                m_name = word;
            } else {
                m_arguments.emplace_back(m_name, word);
                m_name.Empty();
            }
        }
        AddNameWithoutValue();
        return std::move(m_arguments);
    }

private:
    CString TakeUpTo(char end, int start) {
        const int position = m_rest.Find(end, start);
        const CString word = position < 0 ? m_rest.Mid(start) : m_rest.Mid(start, position - start);
        m_rest = position < 0 ? CString() : m_rest.Mid(position + 1);
        m_rest.TrimLeft();
        return word;
    }

    void AddNameWithoutValue() {
        if (!m_name.IsEmpty()) m_arguments.emplace_back(m_name, "");
    }

    CString m_rest;
    CString m_name;
    std::vector<CPath::CArgument> m_arguments;
};

}  // namespace

CPath::CArgument::CArgument(const CString& name, const CString& value) : m_name(name), m_value(value) {
    if (m_name.Remove('/') > 0) m_switch = '/';
    if (m_name.Remove('-') > 0) m_switch = '-';
    m_name.Remove(' ');
}

CString CPath::CArgument::GetText() const {
    CString text;
    if (!m_name.IsEmpty()) text.Format(" %c%s", m_switch, m_name);
    if (m_value.IsEmpty()) return text;
    return text + (m_value.Find(' ') < 0 ? " " + m_value : " \"" + m_value + "\"");
}

CPath::CPath(const CString& text, bool isFolder, bool parseArguments) {
    SetPath(text, isFolder, parseArguments);
}

CPath::CPath(Source source) {
    if (source == Source::CommandLine) {
        SetPath(GetCommandLine(), false, true);
    } else {
        SetPath(GetModuleFileName());
    }
}

void CPath::SetPath(const CString& text, bool isFolder, bool parseArguments) {
    *this = CPath();
    m_given = text;
    CString path = text;
    if (parseArguments) {
        const CString arguments = ArgumentsOfCommandLine(text);
        SetArgumentText(arguments);
        path = text.Left(text.GetLength() - arguments.GetLength());
        path.TrimRight(' ');
    }
    path = Unquoted(path);
    path.Replace('/', '\\');
    if (isFolder && !path.IsEmpty()) AppendSeparator(path);

    const PathParts parts = SplitPath(path);
    m_drive = parts.drive;
    m_directory = parts.directory;
    m_relative = !m_directory.IsEmpty() && m_directory[0] != '\\';
    m_fileTitle = parts.name;
    if (!m_fileTitle.IsEmpty()) m_extension = parts.extension.Mid(1);
}

std::vector<CString> CPath::GetFolders() const {
    int start = 2;  // after the backslashes of a network path
    if (m_relative) {
        start = 0;
    } else if (!m_drive.IsEmpty()) {
        start = 1;
    }
    std::vector<CString> folders;
    for (int end = m_directory.Find('\\', start); end >= 0; end = m_directory.Find('\\', start)) {
        folders.push_back(m_directory.Mid(start, end - start));
        start = end + 1;
    }
    return folders;
}

CString CPath::GetDirectory(std::int32_t index) const {
    if (index < 0) return m_directory;
    const std::vector<CString> folders = GetFolders();
    return index < static_cast<std::int32_t>(folders.size()) ? folders[index] : CString();
}

CString CPath::GetExtension() const {
    return m_extension.IsEmpty() ? CString() : "." + m_extension;
}

CString CPath::GetPath(bool withArguments, bool asGiven) const {
    const CString path = asGiven ? m_given : GetLocation() + GetFileName();
    if (!withArguments) return path;
    const CString arguments = GetArgumentText();
    return arguments.IsEmpty() ? path : path + " " + arguments;
}

CString CPath::GetLongPath() const {
    return LongPath(GetPath());
}

CString CPath::GetVolumeName(bool server) const {
    if (m_relative) return {};
    if (server && m_drive.IsEmpty()) return GetDirectory(0);
    return GetVolumeLabel(GetPath());
}

CString CPath::GetRelativePath(const CString& folder) const {
    return m_relative ? CString() : RelativePath(folder, GetPath());
}

CString CPath::GetAbsolutePath(const CString& folder) const {
    if (!m_relative || folder.IsEmpty()) return {};
    CString base = folder;
    AppendSeparator(base);
    return CanonicalPath(base + GetPath());
}

bool CPath::FolderExists() const {
    return ::FolderExists(GetLocation());
}

bool CPath::FileExists() const {
    return HasFileTitle() && FileOrFolderExists(GetPath());
}

bool CPath::ReadFileInformation(FileInformation& information) const {
    return GetFileInformation(GetPath(), information);
}

std::uint64_t CPath::GetFileSize() const {
    FileInformation information;
    return ReadFileInformation(information) ? information.size : 0;
}

bool CPath::GetFileTime(FileTime which, std::int64_t& time) const {
    FileInformation information;
    if (!ReadFileInformation(information)) return false;
    const std::int64_t milliseconds = which == FileTime::Creation    ? information.creationTime
                                      : which == FileTime::LastWrite ? information.writeTime
                                                                     : information.accessTime;
    time = milliseconds / 1000;
    return true;
}

const CPath::CArgument* CPath::GetArgument(std::int32_t index) const {
    return index >= 0 && index < GetArgumentCount() ? &m_arguments[index] : nullptr;
}

CString CPath::GetArgumentText() const {
    if (!m_argumentText.IsEmpty()) return m_argumentText;
    CString text;
    for (const CArgument& argument : m_arguments)
        text += argument.GetText();
    return text.TrimLeft(' ');
}

std::int32_t CPath::FindArgument(const CString& name) const {
    const CString wanted = CArgument(name, "").GetName();
    if (wanted.IsEmpty()) return -1;
    for (std::int32_t index = 0; index < GetArgumentCount(); ++index) {
        if (m_arguments[index].GetName().CompareNoCase(wanted) == 0) return index;
    }
    return -1;
}

void CPath::SetArgument(const CString& name, const CString& value) {
    const std::int32_t index = FindArgument(name);
    if (index >= 0) {
        m_arguments[index].SetValue(value);
    } else {
        m_arguments.emplace_back(name, value);
    }
    m_argumentText.Empty();
}

void CPath::RemoveArgument(std::int32_t index) {
    if (!GetArgument(index)) return;
    m_arguments.erase(m_arguments.begin() + index);
    m_argumentText.Empty();
}

void CPath::SetArgumentText(const CString& text) {
    m_argumentText = text;
    m_arguments = ArgumentParser(text).Parse();
}

void AppendSeparator(CString& text, bool slash) {
    if (!EndsWithSeparator(text)) text += slash ? '/' : '\\';
}

void RemoveSeparator(CString& text) {
    if (EndsWithSeparator(text)) text.Delete(text.GetLength() - 1);
}
