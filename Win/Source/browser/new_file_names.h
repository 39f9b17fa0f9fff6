#pragma once

// How new raw capture files and job folders are named: a base name that the user typed, a blank, and a number
// of at least three digits that is higher than those in use.

#include <span>
#include <string>
#include <vector>

#include "engine/foundation/streams/file_spec.h"
#include "platform/base/string.h"

// What the names in a folder can't have: volumes of other systems refuse some characters. The path ends with
// a separator.
std::string GetRefusedCharacters(const CString& folder);

// Where new pictures go when they have no other folder. It is made when it is missing.
CString MakeScratchFolder();

// The next free raw capture file in the folder. `listedNames` are the file names that the browser shows.
CFileSpec MakeNewFileSpec(const CFileSpec& folder, std::string base,
                          std::span<const std::string> listedNames);

// The same for a folder of which the browser doesn't show all files, and with names that are no longer there.
CFileSpec MakeNewFileSpecUnseen(const CFileSpec& folder, const std::string& base,
                                std::vector<std::string> formerNames);

// The highest number of each folder and base name is kept in the settings for the next start of the program.
void StoreLastNumber(const CFileSpec& taken);
// The file names with those numbers.
std::vector<std::string> GetLastNumbers(const CFileSpec& folder);

// Makes the next job folder inside `parent`, and returns it.
CFileSpec MakeNextJobFolder(const CFileSpec& parent, std::string base);
// Whether its name says that it was made there.
bool IsJobFolder(const CFileSpec& folder, const CFileSpec& parent);

// Where scans into raw files go. The window that starts them sets it; it is empty before.
inline CFileSpec gScanQvxDestination;
