#pragma once

// Finds the place of a crash address in a linker's map file, by its sections "Publics by Value" and "Line
// numbers for".

#include <cstdint>
#include <optional>
#include <string>

class CStdioFile;

// The names are in capitals.
struct SourcePlace {
    std::string module;
    std::string function;
    // "120", or "120 - 124" for an address between the code of two lines.
    std::string line;
};

// Nothing when the file does not tell the line. Throws std::invalid_argument for a malformed number.
std::optional<SourcePlace> FindInMapFile(CStdioFile& file, std::uint32_t address);

// One hexadecimal number, with nothing but blanks around it; throws std::invalid_argument otherwise.
std::uint32_t HexStringToInt(const std::string& text);
