/*
 * Translates between the program's paths, with drive letters and backslashes, and the host's.
 * ParsedPath takes a path apart and works out its dots; HostPath, StoredPath, CanonicalPath,
 * FullPath and RelativePath build on it. HostRoot chooses the host folder to begin at, and
 * ProgramPath leads back from host to program. HostPath remembers names outside ASCII that it
 * found exactly, in a table shared by all threads. The rest splits paths, rewrites them inside
 * texts, and finds the current folder, the module file and the command line.
 */
#include "platform/base/path.h"

#include <dirent.h>
#include <dlfcn.h>
#include <sys/auxv.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <memory>
#include <mutex>
#include <optional>
#include <unordered_set>
#include <vector>

#include "platform/base/error.h"
#include "platform/base/host_mounts.h"

namespace {

// Stands for a backslash inside a name of the host: a character for private use that other systems take for
// this as well.
constexpr std::string_view backslashInName = "\xEF\x81\x9C";

bool IsSeparator(char character) {
    return character == '\\' || character == '/';
}

bool IsLetter(char character) {
    return (character >= 'A' && character <= 'Z') || (character >= 'a' && character <= 'z');
}

bool HasDrive(std::string_view path) {
    return path.size() >= 2 && path[1] == ':' && IsLetter(path[0]);
}

bool IsNetworkPath(std::string_view path) {
    return path.starts_with("\\\\");
}

// A path taken apart, with "." and ".." worked out by name: a link in between does not change what ".."
// means.
struct ParsedPath {
    // None is relative, as "a\b" or "C:a"; Drive is "C:\a", Rooted is "\a" and Network is
    // "\\server\share".
    enum class Root { None, Drive, Rooted, Network };

    explicit ParsedPath(std::string_view path) {
        endsWithSeparator = !path.empty() && IsSeparator(path.back());
        if (HasDrive(path)) {
            drive = path.substr(0, 2);
            path.remove_prefix(2);
        }
        const bool rooted = !path.empty() && IsSeparator(path[0]);
        // Only two backslashes make a network path. "//a" counts as rooted, and its empty first
        // name is dropped.
        if (drive.empty() && IsNetworkPath(path))
            root = Root::Network;
        else if (!drive.empty() && rooted)
            root = Root::Drive;
        else if (rooted)
            root = Root::Rooted;
        while (!path.empty()) {
            const std::size_t end = std::min(path.find_first_of("\\/"), path.size());
            AddName(path.substr(0, end));
            path.remove_prefix(std::min(end + 1, path.size()));
        }
    }

    void AddName(std::string_view name) {
        if (name.empty() || name == ".") return;
        // The server and the share of a network path are its root.
        const std::size_t kept = root == Root::Network ? 2 : 0;
        const bool isParent = name == "..";
        // "C:\a\..\b" gives "C:\b". A ".." that would climb above a root is dropped, while a
        // relative path keeps it: "..\..\a" stays whole because a ".." never removes another.
        if (isParent && names.size() > kept && names.back() != "..")
            names.pop_back();
        else if (!isParent || root == Root::None)
            names.emplace_back(name);
    }

    std::string Text() const {
        std::string text = drive;
        if (root != Root::None) text += root == Root::Network ? "\\\\" : "\\";
        for (const std::string& name : names)
            text += name + '\\';
        // Each name was added with a backslash. With no names only the root is left, and "C:\"
        // must keep its backslash.
        if (!names.empty() && !endsWithSeparator) text.pop_back();
        return text;
    }

    Root root = Root::None;
    std::string drive;
    std::vector<std::string> names;
    bool endsWithSeparator = false;
};

// lstat does not follow links, so a link that leads nowhere still exists.
bool ExistsOnHost(const std::string& path) {
    struct stat status;
    return lstat(path.c_str(), &status) == 0;
}

std::string Folded(std::string_view name) {
    return ValidUtf8(name).MakeLower().String();
}

// The name in this folder that reads like the given one after both have been changed in the same way.
std::optional<std::string> FindName(const std::string& folder, const std::string& name,
                                    std::string (*change)(std::string_view)) {
    // An empty folder is the start of a relative path and means the current folder. If it cannot
    // be opened, the loop does not run and nothing is found.
    const std::unique_ptr<DIR, int (*)(DIR*)> directory(opendir(folder.empty() ? "." : folder.c_str()),
                                                        closedir);
    const std::string wanted = change(name);
    std::optional<std::string> found;
    while (const dirent* entry = directory ? readdir(directory.get()) : nullptr) {
        // Of several such names the same one is taken each time.
        if (change(entry->d_name) == wanted && (!found || *found > entry->d_name)) found = entry->d_name;
    }
    return found;
}

// For FindName: makes the bytes valid UTF-8 but keeps the case, unlike Folded.
std::string ReadableName(std::string_view name) {
    return ValidUtf8(name).String();
}

bool IsAscii(std::string_view text) {
    // The cast makes bytes from 0x80 up negative even where char is unsigned.
    return std::ranges::all_of(text, [](char character) { return static_cast<signed char>(character) >= 0; });
}

// The files and folders that were found by exactly their name. When one of them is gone, another that only
// reads like it is not taken for it.
class ExactNames {
public:
    bool Has(const std::string& path) const {
        const std::scoped_lock lock(m_mutex);
        return m_paths.contains(path);
    }
    void Add(const std::string& path) {
        const std::scoped_lock lock(m_mutex);
        m_paths.insert(path);
    }

private:
    mutable std::mutex m_mutex;
    std::unordered_set<std::string> m_paths;
};

ExactNames& GetExactNames() {
    // Threads may still ask for paths while the process ends.
    static ExactNames& names = *new ExactNames;
    return names;
}

// Undoes what ProgramPath does to a backslash inside a host name.
std::string HostName(std::string name) {
    for (std::size_t position; (position = name.find(backslashInName)) != std::string::npos;)
        name.replace(position, backslashInName.size(), "\\");
    return name;
}

// A network share appears where it is mounted, or where the desktop keeps it when the user has opened it
// there.
std::string HostFolderOfShare(const std::string& server, const std::string& share) {
    // Compared without regard to case, so \\NAS\Scans finds a mount of //nas/scans.
    const std::string device = Folded("//" + server + "/" + share);
    for (const HostMount& mount : ReadHostMounts())
        if (Folded(mount.device) == device) return mount.folder + "/";
    // Whether this folder exists is not checked here; a share that is not open shows up as a
    // missing path later. Like the mounted case it ends in a slash, so names can be appended.
    return "/run/user/" + std::to_string(getuid()) + "/gvfs/smb-share:server=" + Folded(server) +
           ",share=" + Folded(share) + "/";
}

// The host's folder that a path begins at; nothing when there is none.
std::optional<std::string> HostRoot(ParsedPath& path) {
    // Only C: has a place on the host, where it is the root folder. A path without a drive goes
    // on.
    if (!path.drive.empty() && path.drive[0] != 'C' && path.drive[0] != 'c') return std::nullopt;
    // Nothing in front leaves the path relative to the current folder; this holds for "C:a" too.
    if (path.root == ParsedPath::Root::None) return "";
    if (path.root != ParsedPath::Root::Network) return "/";
    if (path.names.size() < 2) return std::nullopt;
    const std::string root = HostFolderOfShare(path.names[0], path.names[1]);
    // Server and share are now part of the root, so they are taken out of the caller's path and
    // only the names below remain.
    path.names.erase(path.names.begin(), path.names.begin() + 2);
    return root;
}

}  // namespace

std::string HostPath(const CString& text) {
    if (text.IsEmpty()) return {};
    ParsedPath path(text.String());
    const std::optional<std::string> root = HostRoot(path);
    if (!root) return {};
    // A relative path such as ".\" or "a\.." has no names left and means the current folder.
    if (path.names.empty()) return root->empty() ? "." : *root;

    std::string resolved = *root;
    // "C:\Scans\a.tif" starts with "/", grows to "/Scans/" and "/Scans/a.tif/", and loses the last
    // slash below unless the program's path ended in a separator.
    for (const std::string& nameInProgram : path.names) {
        std::string name = HostName(nameInProgram);
        // ASCII names are taken as they stand, without a look at the disk and without correcting
        // their case; StoredPath does that.
        if (!IsAscii(name)) {
            // The order matters. An exact match wins and is remembered; a name remembered earlier
            // stays even when its file is gone, so that it does not turn into a similar one; only
            // then is the folder searched for a name that reads the same.
            if (ExistsOnHost(resolved + name)) {
                GetExactNames().Add(resolved + name);
            } else if (!GetExactNames().Has(resolved + name)) {
                // A text from before the code page was UTF-8 shall not give its old bytes to a new file.
                name = FindName(resolved, name, ReadableName).value_or(ReadableName(name));
            }
        }
        resolved += name + "/";
    }
    if (!path.endsWithSeparator) resolved.pop_back();
    return resolved;
}

// Gives the path with the names spelled as they are on the disk. What cannot be found keeps the
// caller's spelling.
CString StoredPath(const CString& text) {
    ParsedPath path(text.String());
    // HostRoot removes server and share from the path it is given. It works on a copy, because
    // Text needs them in the result.
    ParsedPath belowRoot = path;
    const std::optional<std::string> root = HostRoot(belowRoot);
    if (!root) return text;
    std::string folder = *root;
    // The difference is 2 for a network path and 0 otherwise, so the index skips server and share.
    for (std::size_t index = path.names.size() - belowRoot.names.size(); index < path.names.size(); ++index) {
        std::string name = HostName(path.names[index]);
        if (!ExistsOnHost(folder + name)) {
            const std::optional<std::string> found = FindName(folder, name, Folded);
            // Below a missing name nothing can be looked up, so the remaining names stay as given.
            if (!found) break;
            name = *found;
            path.names[index] = ProgramPath(name).String();
        }
        folder += name + "/";
    }
    return path.Text();
}

CString ProgramPath(std::string_view hostPath) {
    // "/tmp/a" becomes "C:\tmp\a"; a relative path or a single name gets no drive.
    std::string path = hostPath.starts_with('/') ? "C:" : "";
    for (const char character : hostPath) {
        // A plain backslash would later be read as a separator and split the name in two.
        if (character == '\\')
            path += backslashInName;
        else
            path += character == '/' ? '\\' : character;
    }
    return path;
}

// Rewrites program paths inside a text for display: "See C:\Scans\a" becomes "See /Scans/a".
CString WithHostPaths(const CString& text) {
    const std::string_view source = text.String();
    if (source.find(":\\") == std::string_view::npos) return text;
    std::string shown;
    bool inPath = false;
    for (std::size_t place = 0; place < source.size(); ++place) {
        const std::string_view rest = source.substr(place);
        // Keeps the c in "abc:\" from being taken for a drive.
        const bool beginsWord = place == 0 || !std::isalnum(static_cast<unsigned char>(source[place - 1]));
        if (beginsWord && (rest.starts_with("C:\\") || rest.starts_with("c:\\"))) {
            inPath = true;
            // Together with the loop's own step this skips the letter and the colon. The backslash
            // comes next and is turned into a slash.
            ++place;
        } else if (inPath && rest.starts_with(backslashInName)) {
            shown += '\\';
            place += backslashInName.size() - 1;
        } else {
            // Names may hold blanks, so nothing but a line break ends a path. Backslashes later in
            // the same line are turned as well.
            inPath &= rest.front() != '\n';
            shown += inPath && rest.front() == '\\' ? '/' : rest.front();
        }
    }
    return shown;
}

bool LooksLikeHostPath(std::string_view text) {
    // Refuses "/" alone, a start with two slashes, and texts of several lines.
    if (text.size() < 2 || text[0] != '/' || text[1] == '/' || text.find('\n') != std::string_view::npos)
        return false;
    std::error_code error;
    // Only the first folder must exist, so "/home/new.tif" passes when /home is there, even if the
    // file is not. With the error argument a failure gives false and does not throw.
    return std::filesystem::is_directory(text.substr(0, text.find('/', 1)), error);
}

PathParts SplitPath(const CString& path) {
    std::string_view rest = path.String();
    PathParts parts;
    if (HasDrive(rest)) {
        parts.drive = CString(rest.substr(0, 2));
        rest.remove_prefix(2);
    }
    // Without a separator, npos + 1 wraps to 0 and the directory is empty.
    const std::size_t directoryLength = rest.find_last_of("\\/") + 1;
    parts.directory = CString(rest.substr(0, directoryLength));
    rest.remove_prefix(directoryLength);
    // The extension begins at the last dot and includes it: "a.tar.gz" gives "a.tar" and ".gz",
    // and ".profile" gives an empty name. The four parts joined give the path again.
    const std::size_t nameLength = std::min(rest.rfind('.'), rest.size());
    parts.name = CString(rest.substr(0, nameLength));
    parts.extension = CString(rest.substr(nameLength));
    return parts;
}

CString CanonicalPath(const CString& path) {
    return ParsedPath(path.String()).Text();
}

CString FullPath(const CString& path) {
    const ParsedPath parsed(path.String());
    switch (parsed.root) {
        case ParsedPath::Root::None: {
            // Mid(2) takes off the drive, so "C:a.tif" in "C:\Scans" becomes "C:\Scans\a.tif".
            const CString relative = parsed.drive.empty() ? path : path.Mid(2);
            return CanonicalPath(GetCurrentFolder() + "\\" + relative);
        }
        case ParsedPath::Root::Rooted:
            // A path like "\a" begins at the host's root, which is C: here.
            return "C:" + parsed.Text();
        default:
            return parsed.Text();
    }
}

CString RelativePath(const CString& fromFolder, const CString& path) {
    const ParsedPath from(fromFolder.String());
    const ParsedPath to(path.String());
    // Between different kinds of root, or different drives, there is no relative path.
    if (from.root != to.root || CompareNoCase(from.drive, to.drive) != 0) return {};
    std::size_t common = 0;
    // Names must agree in case as well, since the host may hold both spellings.
    while (common < std::min(from.names.size(), to.names.size()) && from.names[common] == to.names[common])
        ++common;
    // Steps upward cannot leave a share, so server and share must be the same.
    if (to.root == ParsedPath::Root::Network && common < 2) return {};
    // From "C:\a\b" to "C:\a\c\d.tif" one name is common; one step up and the two names left give
    // "..\c\d.tif".
    std::string relative;
    for (std::size_t index = common; index < from.names.size(); ++index)
        relative += "..\\";
    for (std::size_t index = common; index < to.names.size(); ++index)
        relative += to.names[index] + '\\';
    if (relative.empty()) return ".";
    if (!to.endsWithSeparator) relative.pop_back();
    return relative;
}

CString LongPath(const CString& path) {
    const std::string host = HostPath(path);
    // HostPath is empty for a drive without a place on the host; that is reported like a missing
    // file.
    if (host.empty() || !ExistsOnHost(host)) {
        SetLastError(ERROR_FILE_NOT_FOUND);
        return {};
    }
    // The folder at which a share is mounted says nothing to the user.
    return IsNetworkPath(path.String()) ? path : ProgramPath(host);
}

CString GetCurrentFolder() {
    // With these arguments getcwd allocates the text itself, hence std::free.
    const std::unique_ptr<char, void (*)(void*)> folder(getcwd(nullptr, 0), std::free);
    if (!folder) SetLastErrorFromHost();
    return folder ? ProgramPath(folder.get()) : CString();
}

bool SetCurrentFolder(const CString& folder) {
    if (chdir(HostPath(folder).c_str()) == 0) return true;
    SetLastErrorFromHost();
    return false;
}

CString GetModuleFileName(const void* address) {
    // The loader knows the main program only by the name it was started with, which may be relative.
    Dl_info program = {};
    Dl_info module = {};
    // The program headers lie inside the main program, so this finds its base address. An address
    // with the same base belongs to the program and not to a library; a null address means the
    // program too.
    dladdr(reinterpret_cast<const void*>(getauxval(AT_PHDR)), &program);
    const bool isLibrary = address && dladdr(address, &module) != 0 && module.dli_fbase != program.dli_fbase;
    const std::unique_ptr<char, void (*)(void*)> real(
        realpath(isLibrary ? module.dli_fname : "/proc/self/exe", nullptr), std::free);
    return real ? ProgramPath(real.get()) : CString();
}

CString GetCommandLine() {
    std::ifstream file("/proc/self/cmdline", std::ios::binary);
    const std::string arguments{std::istreambuf_iterator<char>(file), {}};
    std::string line;
    for (std::size_t start = 0; start < arguments.size();) {
        // The arguments are separated by zero bytes, so c_str() + start reads just one, and the
        // step below goes past its zero.
        std::string argument = arguments.c_str() + start;
        start += argument.size() + 1;
        // Arguments that name something existing are given in the program's form; others, such as
        // options, stay as they are.
        if (ExistsOnHost(argument)) argument = ProgramPath(argument).String();
        // An empty argument would vanish without its quotes.
        const bool quoted = argument.empty() || argument.find(' ') != std::string::npos;
        line += (line.empty() ? "" : " ") + (quoted ? '"' + argument + '"' : argument);
    }
    return line;
}

CString ArgumentsOfCommandLine(const CString& commandLine) {
    // The first blank outside quotes ends the program's name, so "C:\My App\x.exe" in quotes
    // followed by /p gives "/p". Without such a blank the result is empty.
    bool quoted = false;
    for (int index = 0; index < commandLine.GetLength(); ++index) {
        if (commandLine[index] == '"') quoted = !quoted;
        if (commandLine[index] == ' ' && !quoted) return commandLine.Mid(index + 1);
    }
    return {};
}

CString Unquoted(const CString& text) {
    const int length = text.GetLength();
    // The length test keeps a single quote character from counting as both the opening and the
    // closing one.
    const bool quoted = length >= 2 && text[0] == '"' && text[length - 1] == '"';
    return quoted ? text.Mid(1, length - 2) : text;
}
