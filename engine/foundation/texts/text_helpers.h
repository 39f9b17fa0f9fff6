#pragma once

#include <algorithm>
#include <cstdint>
#include <string>
#include <string_view>

// Small helpers for 8-bit texts. Letter case is that of the letters A to Z, unless it says otherwise.

constexpr char ToLower(char character) {
    return character >= 'A' && character <= 'Z' ? static_cast<char>(character + ('a' - 'A')) : character;
}
std::string LowerCase(std::string_view text);
std::string UpperCase(std::string_view text);
// Equal for texts that differ in nothing but letter case, in any script.
std::string FoldCase(std::string_view text);
// In any script.
bool ContainsNoCase(std::string_view text, std::string_view part);
// Names whose keys are compared come in the order that people expect: letter case doesn't count, and "Image
// 998" comes before "Image 1000".
std::string MakeNameKey(std::string_view name);

// The first bytes of a text, at most `maximum`, without the beginning of a character that doesn't fit whole.
std::string CutText(std::string_view text, std::size_t maximum);
// The first characters of a text, however many bytes each of them has: a Japanese text may be as long as an
// English one.
std::string CutCharacters(std::string_view text, std::size_t maximum);
bool IsAscii(std::string_view text);

// Both know extensions of three characters only: "name.jpeg" has none.
std::string StripExtension(std::string_view name);
std::string GetExtension(std::string_view name);

// Puts zeros in place of the blanks at the end of a fixed text field of 255 characters. Returns where the
// text ended before: 255 for a field without a closing zero, which stays as it is.
std::int32_t TrimTrailingBlanks(char* field);

// Raises `highest` to the number in a name such as "Scan 012", when the name begins with `base` and the
// number has three digits or more.
void UpdateHighestNumber(std::string_view name, std::string_view base, std::int32_t& highest);

// Three full stops for each ellipsis character.
void ReplaceEllipsis(std::string& text);

constexpr std::uint32_t Clamp(std::uint32_t value, std::uint32_t low, std::uint32_t high) {
    return std::min(std::max(value, low), high);
}
