// Paths. Inside the program they have the form C:\folder\name, where C:\ is the root of the host's file
// system; HostPath() and ProgramPath() are the only two places that know the host's form. Every call that
// opens, lists, moves or starts something goes through them.
#pragma once

#include <string>
#include <string_view>

#include "platform/base/string.h"

// The host's form of a path. It names exactly this file: on the host, "Slide.tif" and "slide.tif" are two.
// Only a name that is stored in the older code page is found by its text. Empty for an empty path and for
// drives other than C:, so that every call with it fails.
std::string HostPath(const CString& path);
// For a path from a settings file, which may have been written where letter case doesn't count: the same with
// the names as they are spelled here, as far as they exist.
CString StoredPath(const CString& path);
// The program's form of what the host handed over (command line, file dialog, drop). Bytes that are no valid
// UTF-8 stay, so that the file can still be opened.
CString ProgramPath(std::string_view hostPath);

// A text for the user's eyes: every path in it has the host's form. A path reaches to the end of its line.
CString WithHostPaths(const CString& text);
// Whether what a user typed is a path in the host's form: it begins with a folder of the root, as "/home/".
bool LooksLikeHostPath(std::string_view text);

struct PathParts {
    CString drive;      // "C:", empty for relative and network paths
    CString directory;  // with its backslash at the end
    CString name;       // without extension
    CString extension;  // with its dot
};
PathParts SplitPath(const CString& path);

// Without "." and "..", doubled and foreign separators; a backslash at the end stays.
CString CanonicalPath(const CString& path);
// The same, from the root: relative paths count from the current folder.
CString FullPath(const CString& path);
// The way from a folder to another path, for example ..\other\name. Empty when they have no common root.
CString RelativePath(const CString& fromFolder, const CString& path);
// The path as its folders write it. Empty when it does not exist. There are no second, short names here.
CString LongPath(const CString& path);

CString GetCurrentFolder();
bool SetCurrentFolder(const CString& folder);

// The file that holds this code or data address, or the running program.
CString GetModuleFileName(const void* address = nullptr);
// The program and its arguments in one line, those with blanks in quotes, file names in the program's form.
CString GetCommandLine();
// What follows the first word or quoted part of a command line.
CString ArgumentsOfCommandLine(const CString& commandLine);
// Without the quotes around the whole text.
CString Unquoted(const CString& text);
