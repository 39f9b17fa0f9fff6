#pragma once

#include <string>
#include <string_view>

class CFileSpec;

// Makes or replaces a file for diagnosis in the "Firmware" folder. One that cannot be written is skipped.
// Returns whether it was written.
bool WriteDumpFile(const std::string& name, std::string_view contents);
// The same, anywhere.
void WriteDumpFileAt(const CFileSpec& file, std::string_view contents);
void WriteDumpFileInWorkingFolder(const std::string& name, std::string_view contents);
// Whether the "Firmware" folder has one that holds something.
bool HasDumpFile(const std::string& name);
