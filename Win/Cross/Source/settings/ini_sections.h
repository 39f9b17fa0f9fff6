#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// The text of an ini file as sections of keys. Names are compared without regard to letter case and to blanks
// around them, and keep the spelling that they have in the file.

struct LTCKeyEntry {
    std::string key;
    std::string value;

    // "key=value".
    std::string GetText() const { return key + "=" + value; }
};

struct LTCSection {
    bool IsNamed(std::string_view wantedName) const;
    // The first entry with the key, null when there is none.
    LTCKeyEntry* FindKey(std::string_view key);
    // A key that is there keeps its spelling and its place.
    void SetKey(std::string_view key, std::string_view value);
    void RemoveKey(std::string_view key);
    // Without remarks and without keys that stand there a second time.
    std::int32_t CountKeys() const;

    std::string name;
    std::vector<LTCKeyEntry> entries;
    // Opened by a line with brackets inside it, such as "#[Old]". The name is the whole line.
    bool verbatim = false;
};

std::vector<LTCSection> ParseIniText(std::string_view text);
std::string FormatIniText(const std::vector<LTCSection>& sections);

// The first section with the name, null when there is none.
LTCSection* FindIniSection(std::vector<LTCSection>& sections, std::string_view name);

// Without white space and control characters at its ends.
std::string TrimString(std::string_view text);
