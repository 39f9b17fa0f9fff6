#include "platform/base/registry.h"

#include <algorithm>
#include <functional>
#include <map>

#include "platform/base/error.h"
#include "platform/base/file.h"
#include "platform/base/file_system.h"
#include "platform/base/host_files.h"
#include "platform/base/known_folders.h"
#include "platform/base/path.h"

// A root's file looks like this:
//
//     [Software\Name]
//     "Folder"="C:\\Scans"
//     ""=hex(3):01,ff
//
// The number is the value's type; texts of type 1 that can be written as such are. It is read anew for each
// question, because another process may have replaced it, and is too small for that to matter.
namespace {

std::string Folded(const CString& name) {
    return CString(name).MakeLower().String();
}

// Each level of a key is kept, and takes a step of the stack where somebody walks through all keys.
constexpr int kMostLevels = 32;

bool IsKeyPath(const CString& key) {
    return key.FindOneOf("\r\n") < 0 && std::ranges::count(key.String(), '\\') < kMostLevels;
}

struct Key {
    CString name;  // the whole path as it was first written
    std::map<std::string, RegistryValue> values;
};

// Keys by their path in lower case, with a backslash at the end, so that everything below a key follows it.
struct Root {
    std::map<std::string, Key> keys;
    bool damaged = false;
};

std::string KeyIndex(const CString& key) {
    CString path = key;
    path.Trim('\\');
    return Folded(path) + '\\';
}

Key& MakeKey(Root& root, const CString& key) {
    CString path = key;
    path.Trim('\\');
    for (int end = path.Find('\\'); end >= 0; end = path.Find('\\', end + 1)) {
        const CString parent = path.Left(end);
        root.keys.try_emplace(KeyIndex(parent), Key{parent, {}});
    }
    return root.keys.try_emplace(KeyIndex(path), Key{path, {}}).first->second;
}

std::string Quoted(const std::string& text) {
    std::string quoted = "\"";
    for (const char character : text) {
        if (character == '\n') {
            quoted += "\\n";
            continue;
        }
        if (character == '"' || character == '\\') quoted += '\\';
        quoted += character;
    }
    return quoted + '"';
}

// Takes a quoted text off the front of a line; false when there is none.
bool TakeQuoted(std::string_view& line, std::string& text) {
    if (!line.starts_with('"')) return false;
    text.clear();
    for (std::size_t position = 1; position < line.size(); ++position) {
        if (line[position] == '"') {
            line.remove_prefix(position + 1);
            return true;
        }
        const bool escaped = line[position] == '\\' && position + 1 < line.size();
        if (escaped) ++position;
        text += escaped && line[position] == 'n' ? '\n' : line[position];
    }
    return false;
}

std::string WrittenData(const RegistryValue& value) {
    const bool isPlainText = value.type == REG_SZ && value.data.find('\0') == value.data.size() - 1 &&
                             !value.data.empty() && value.data.find('\r') == std::string::npos;
    if (isPlainText) return Quoted(value.data.substr(0, value.data.size() - 1));
    std::string text = "hex(" + std::to_string(value.type) + "):";
    constexpr char digits[] = "0123456789abcdef";
    for (const char character : value.data) {
        const unsigned byte = static_cast<unsigned char>(character);
        if (text.back() != ':') text += ',';
        text += digits[byte >> 4];
        text += digits[byte & 15];
    }
    return text;
}

int HexDigit(char character) {
    if (character >= '0' && character <= '9') return character - '0';
    if (character >= 'a' && character <= 'f') return character - 'a' + 10;
    return character >= 'A' && character <= 'F' ? character - 'A' + 10 : -1;
}

bool ReadData(std::string_view text, RegistryValue& value) {
    if (TakeQuoted(text, value.data)) {
        value.type = REG_SZ;
        value.data += '\0';
        return text.empty();
    }
    if (!text.starts_with("hex(")) return false;
    text.remove_prefix(4);
    std::uint32_t type = 0;
    for (; !text.empty() && text[0] >= '0' && text[0] <= '9' && type < 100; text.remove_prefix(1))
        type = type * 10 + static_cast<std::uint32_t>(text[0] - '0');
    value.type = static_cast<RegistryType>(type);
    if (!text.starts_with("):")) return false;
    text.remove_prefix(2);
    while (text.size() >= 2 && HexDigit(text[0]) >= 0 && HexDigit(text[1]) >= 0) {
        value.data += static_cast<char>(HexDigit(text[0]) * 16 + HexDigit(text[1]));
        text.remove_prefix(2);
        if (text.starts_with(',')) text.remove_prefix(1);
    }
    return text.empty();
}

void ReadLine(Root& root, Key*& key, std::string_view line) {
    if (line.empty()) return;
    if (line.starts_with('[') && line.ends_with(']')) {
        const CString path(line.substr(1, line.size() - 2));
        key = IsKeyPath(path) ? &MakeKey(root, path) : nullptr;
        if (!key) root.damaged = true;
        return;
    }
    RegistryValue value;
    std::string name;
    bool readable = key && TakeQuoted(line, name) && line.starts_with('=');
    if (readable) {
        value.name = name;
        readable = ReadData(line.substr(1), value);
    }
    if (readable)
        key->values.insert_or_assign(Folded(value.name), value);
    else
        root.damaged = true;
}

CString FileOfRoot(RegistryRoot root) {
    constexpr const char* names[] = {"classes_root", "current_user", "local_machine"};
    return GetRegistryFolder() + "\\" + names[root];
}

// The user's folders, which programs look up here. They follow the desktop's settings unless somebody wrote
// other values.
std::vector<RegistryValue> ShellFolders() {
    return {RegistryValue::Text("AppData", GetKnownFolder(KnownFolder::ApplicationData)),
            RegistryValue::Text("Local AppData", GetKnownFolder(KnownFolder::LocalApplicationData)),
            RegistryValue::Text("My Pictures", GetKnownFolder(KnownFolder::Pictures)),
            RegistryValue::Text("Desktop", GetKnownFolder(KnownFolder::Desktop))};
}
constexpr const char* shellFoldersKey =
    "Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\Shell Folders";

void AddShellFolders(Root& root) {
    Key& key = MakeKey(root, shellFoldersKey);
    for (const RegistryValue& folder : ShellFolders())
        key.values.try_emplace(Folded(folder.name), folder);
}

void RemoveShellFolders(Root& root) {
    const auto key = root.keys.find(KeyIndex(shellFoldersKey));
    if (key == root.keys.end()) return;
    for (const RegistryValue& folder : ShellFolders()) {
        const auto value = key->second.values.find(Folded(folder.name));
        if (value != key->second.values.end() && value->second.data == folder.data)
            key->second.values.erase(value);
    }
}

// Throws when there is a file that cannot be read, so that it is never replaced by an empty one.
Root Load(RegistryRoot which) {
    Root root;
    CFile file;
    CFileException error;
    if (file.Open(FileOfRoot(which), CFile::modeRead, &error)) {
        std::string text(file.GetLength(), '\0');
        text.resize(file.Read(text.data(), text.size()));
        Key* key = nullptr;
        for (std::size_t start = 0; start < text.size();) {
            const std::size_t end = std::min(text.find('\n', start), text.size());
            ReadLine(root, key, std::string_view(text).substr(start, end - start));
            start = end + 1;
        }
    } else if (error.m_cause != CFileException::fileNotFound) {
        throw error;
    }
    if (which == HKEY_CURRENT_USER) AddShellFolders(root);
    return root;
}

void Save(RegistryRoot which, Root& root) {
    const CString path = FileOfRoot(which);
    // Somebody edited it by hand: what could not be understood is not lost.
    if (root.damaged) KeepDamagedFile(path);
    if (which == HKEY_CURRENT_USER) RemoveShellFolders(root);
    std::string text;
    for (const auto& [index, key] : root.keys) {
        text += "[" + key.name.String() + "]\n";
        for (const auto& [name, value] : key.values)
            text += Quoted(value.name.String()) + "=" + WrittenData(value) + "\n";
    }
    CSafeFile file(path);
    file.Write(text.data(), text.size());
    file.Commit();
}

bool Fail(std::uint32_t error) {
    SetLastError(error);
    return false;
}

// Looks something up in a root; false with the reason as the last error.
bool Ask(RegistryRoot which, const std::function<bool(Root&)>& question) {
    try {
        Root root = Load(which);
        return question(root) || Fail(ERROR_FILE_NOT_FOUND);
    } catch (const CFileException& error) {
        return Fail(error.m_lOsError);
    }
}

// Changes a root while no other process does, and keeps the change.
bool Change(RegistryRoot which, const std::function<bool(Root&)>& change) {
    const HostFileLock lock(HostPath(FileOfRoot(which)));
    if (!lock.IsHeld()) return Fail(ErrorFromHost(errno));
    return Ask(which, [&](Root& root) {
        if (!change(root)) return false;
        Save(which, root);
        return true;
    });
}

}  // namespace

CString GetRegistryFolder() {
    const CString folder = GetKnownFolder(KnownFolder::ApplicationData) + "\\lumivista-registry";
    CreateDirectory(folder);
    return folder;
}

bool ReadRegistryKey(RegistryRoot root, const CString& key, RegistryKeyContents& contents) {
    contents = {};
    return Ask(root, [&](Root& loaded) {
        const std::string index = KeyIndex(key);
        const bool isRoot = index == "\\";
        const auto found = loaded.keys.find(index);
        if (found == loaded.keys.end() && !isRoot) return false;
        if (found != loaded.keys.end())
            for (const auto& [name, value] : found->second.values)
                contents.values.push_back(value);
        const std::string below = isRoot ? "" : index;
        for (auto next = loaded.keys.lower_bound(below);
             next != loaded.keys.end() && next->first.starts_with(below); ++next) {
            const std::size_t nameEnd = next->first.find('\\', below.size());
            if (nameEnd + 1 == next->first.size() && nameEnd > below.size())
                contents.keys.push_back(next->second.name.Mid(next->second.name.ReverseFind('\\') + 1));
        }
        return true;
    });
}

bool ReadRegistryValue(RegistryRoot root, const CString& key, const CString& name, RegistryValue& value) {
    return Ask(root, [&](Root& loaded) {
        const auto foundKey = loaded.keys.find(KeyIndex(key));
        if (foundKey == loaded.keys.end()) return false;
        const auto found = foundKey->second.values.find(Folded(name));
        if (found == foundKey->second.values.end()) return false;
        value = found->second;
        return true;
    });
}

bool WriteRegistryValue(RegistryRoot root, const CString& key, const RegistryValue& value) {
    if (!IsKeyPath(key) || value.name.FindOneOf("\r\n") >= 0) return Fail(ERROR_INVALID_PARAMETER);
    return Change(root, [&](Root& loaded) {
        MakeKey(loaded, key).values.insert_or_assign(Folded(value.name), value);
        return true;
    });
}

bool RemoveRegistryValue(RegistryRoot root, const CString& key, const CString& name) {
    return Change(root, [&](Root& loaded) {
        const auto found = loaded.keys.find(KeyIndex(key));
        return found != loaded.keys.end() && found->second.values.erase(Folded(name)) > 0;
    });
}

bool RemoveRegistryKey(RegistryRoot root, const CString& key) {
    return Change(root, [&](Root& loaded) {
        const std::string index = KeyIndex(key);
        return index != "\\" && std::erase_if(loaded.keys, [&](const auto& entry) {
                                    return entry.first.starts_with(index);
                                }) > 0;
    });
}
