#pragma once

#include <cstdint>

#include "platform/base/string.h"

class CFileSpec;

// Functions on the program's paths, such as C:\folder\name.ext. None of them throws. Folders that they build
// end in a backslash.

CString GetPathDrive(const CString& path);
CString GetPathDirectory(const CString& path);
// Drive and directory.
CString GetPathFolder(const CString& path);
CString GetPathBaseName(const CString& path);
// With its dot.
CString GetPathExtension(const CString& path);
CString GetFileNameFromPath(const CString& path, bool withExtension);
CString GetExtensionAfterDot(const CString& text);

// The folder with a backslash at its end, then the sub-folder, if any, with another one. Empty for an empty
// folder.
CString JoinFolder(const CString& folder, const CString& subFolder = {});
bool LooksLikeFolderPath(const CString& path);
bool LooksLikeFilePath(const CString& path);
bool EndsWithNoCase(const CString& text, const CString& suffix);
bool IsQvxFileName(const CString& path);
// A path with a short name, which holds a tilde, as its folders write it.
CString GetLongPath(const CString& path);

// Otherwise the text tells the user what is wrong with the name.
bool ValidateFileName(const CString& name, CString& errorText);

// A DRIVE_ number of platform/base/volume.h and its name; 0 when it cannot be known.
std::uint32_t GetPathDriveType(const CString& path);
CString GetDriveTypeName(const CString& path);

// With `normalise` only a folder exists.
bool PathExists(const CString& path, bool normalise = false);
// Makes every missing folder of the path's directory part; what stands after the last backslash is a file.
// True when they are all there now.
bool CreateFolderTree(const CString& path);

// 0 when the file can be written now, -1 for an empty path, otherwise the system's error number.
int MakeFileWritable(const CString& path);
// Both make a read-only target writable first. The target can be written afterwards.
bool CopyFileWritable(const CString& source, const CString& target, bool failIfExists);
bool MoveFileWritable(const CString& from, const CString& to);

// Changes the folder and the name only, and nothing for an empty path. A path that looks like a folder goes
// whole into the CFileSpec's folder; otherwise like MakeFileSpec().
void SetFileSpecFromPath(CFileSpec& fileSpec, const CString& path);
