#pragma once

#include <string>
#include <string_view>

class CFileSpec;

// Makes or replaces a file for diagnosis in the "Firmware" folder. One that cannot be written is skipped.
void WriteDumpFile(const std::string& name, std::string_view contents);
// The same, anywhere.
void WriteDumpFileAt(const CFileSpec& file, std::string_view contents);
void WriteDumpFileInWorkingFolder(const std::string& name, std::string_view contents);
