#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "platform/base/string.h"

// Finds libraries that were loaded low in the address space, where they split the room for large images, and
// lists them in "Misc\qzvm.ini" so that the next start loads them early.

// Appends the path and a line of a report for each module whose address lies strictly between the limits.
void ListModulesInRange(std::uint32_t processId, std::vector<CString>& paths, std::uint64_t low,
                        std::uint64_t high, std::vector<CString>& lines);

// Adds those that the file doesn't list yet. A missing file is not made.
void RecordLibrariesToPreload(const CString& iniPath, std::span<const CString> paths);

// Logs what it finds.
void CheckDllFragmentation();
