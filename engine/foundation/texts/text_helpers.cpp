/*
 * Compares, cuts and takes apart names and texts held as UTF-8 bytes. FoldCase is the base for
 * comparing: ContainsNoCase and MakeNameKey work on its result. It alone decodes characters, while
 * the cutting functions look at byte patterns. TrimTrailingBlanks, UpdateHighestNumber and
 * ReplaceEllipsis change what the caller hands them; the others return new strings or values.
 */
#include "engine/foundation/texts/text_helpers.h"

#include <wctype.h>

#include <algorithm>
#include <clocale>
#include <cstring>

#include "common/utf8.h"

namespace {

constexpr std::size_t kTextFieldSize = 255;

char Upper(char character) {
    return character >= 'a' && character <= 'z' ? static_cast<char>(character - ('a' - 'A')) : character;
}

bool IsDigit(char character) {
    return character >= '0' && character <= '9';
}

bool HasShortExtension(std::string_view name) {
    // At least one character must stand before the full stop: "a.jpg" has an extension, ".jpg" has
    // none.
    return name.size() > 4 && name[name.size() - 4] == '.';
}

// How many bytes the character that begins with this byte has; 1 for a byte that begins none.
std::size_t CharacterLength(char firstByte) {
    // A char may be signed, so the comparisons need the unsigned value. 0xC0, 0xC1 and values from
    // 0xF5 up begin no valid character.
    const auto byte = static_cast<unsigned char>(firstByte);
    if (byte >= 0xF0 && byte < 0xF5) return 4;
    if (byte >= 0xE0 && byte < 0xF0) return 3;
    if (byte >= 0xC2 && byte < 0xE0) return 2;
    return 1;
}

bool IsContinuation(char byte) {
    return (static_cast<unsigned char>(byte) & 0xC0) == 0x80;
}

}  // namespace

std::string LowerCase(std::string_view text) {
    std::string lowered(text);
    std::transform(lowered.begin(), lowered.end(), lowered.begin(), ToLower);
    return lowered;
}

std::string UpperCase(std::string_view text) {
    std::string raised(text);
    std::transform(raised.begin(), raised.end(), raised.begin(), Upper);
    return raised;
}

std::string FoldCase(std::string_view text) {
    // Made once and kept; the result doesn't depend on the user's locale. If it can't be made,
    // only the letters a to z are folded.
    static const locale_t anyScript = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    if (!anyScript || IsAscii(text)) return UpperCase(text);
    std::string folded;
    for (std::size_t position = 0; position < text.size();) {
        const Utf8Character character = DecodeUtf8At(text, position);
        const bool isCharacter = character.code < kStrayByte;
        // Bytes that form no character keep their code and skip the case change.
        AppendUtf8(folded, isCharacter ? towupper_l(character.code, anyScript) : character.code);
        position += character.length;
    }
    return folded;
}

bool ContainsNoCase(std::string_view text, std::string_view part) {
    return FoldCase(text).find(FoldCase(part)) != std::string::npos;
}

// Each number gets its length before it, so that a longer one is greater.
std::string MakeNameKey(std::string_view name) {
    const std::string folded = FoldCase(name);
    std::string key;
    for (auto at = folded.begin(); at != folded.end();) {
        if (!IsDigit(*at)) {
            key += *at++;
            continue;
        }
        const auto end = std::find_if_not(at, folded.end(), IsDigit);
        const auto number = std::find_if(at, end, [](char digit) { return digit != '0'; });
        // "998" becomes 0, the byte 3 and 998, and "1000" becomes 0, the byte 4 and 1000, so the
        // length decides first. The 0 in front sorts a number where a digit would stand. Leading
        // zeros of the number are dropped: 7 and 007 give the same key.
        key += '0';
        // The length must fit one byte. From 255 digits on it no longer grows, and the digits
        // alone decide.
        key += static_cast<char>(std::min<std::ptrdiff_t>(end - number, UINT8_MAX));
        key.append(number, end);
        at = end;
    }
    return key;
}

std::string CutText(std::string_view text, std::size_t maximum) {
    if (text.size() <= maximum) return std::string(text);
    std::size_t end = maximum;
    // The first byte left out continues a character, so the cut may fall inside one.
    if (IsContinuation(text[maximum])) {
        std::size_t start = maximum;
        // A character has at most four bytes, so its start is at most three back.
        while (start > 0 && maximum - start < 3 && IsContinuation(text[start]))
            --start;
        // With a maximum of 2, the letter a and a two-byte character are cut to 1 byte: the start
        // is 1, and 1 + 2 is more than 2. If the character ends before the cut, the bytes after it
        // are stray and the maximum holds.
        if (start + CharacterLength(text[start]) > maximum) end = start;
    }
    return std::string(text.substr(0, end));
}

std::string CutCharacters(std::string_view text, std::size_t maximum) {
    std::size_t end = 0;
    // Only bytes that begin a character use up the maximum; those that continue it come along
    // free, so the last one stays whole.
    while (end < text.size() && (IsContinuation(text[end]) || maximum-- > 0))
        ++end;
    return std::string(text.substr(0, end));
}

bool IsAscii(std::string_view text) {
    return std::ranges::all_of(text,
                               [](char character) { return static_cast<unsigned char>(character) < 0x80; });
}

std::string StripExtension(std::string_view name) {
    return std::string(HasShortExtension(name) ? name.substr(0, name.size() - 4) : name);
}

std::string GetExtension(std::string_view name) {
    return HasShortExtension(name) ? std::string(name.substr(name.size() - 3)) : std::string();
}

std::int32_t TrimTrailingBlanks(char* field) {
    const std::size_t length = strnlen(field, kTextFieldSize);
    if (length == kTextFieldSize) return kTextFieldSize;
    for (std::size_t end = length; end > 0 && field[end - 1] == ' '; --end)
        field[end - 1] = 0;
    // The length before trimming: "ab" with two blanks gives 4, though the field now ends after 2.
    return static_cast<std::int32_t>(length);
}

void UpdateHighestNumber(std::string_view name, std::string_view base, std::int32_t& highest) {
    constexpr std::size_t maximum = 254;
    name = name.substr(0, maximum);
    base = base.substr(0, maximum);
    // One separator and three digits must follow the base. This also keeps the look at three
    // digits below inside the text.
    if (!name.starts_with(base) || name.size() < base.size() + 4) return;
    // Whatever single character follows the base is passed over: with the base "Scan", "Scan 012"
    // leaves 012, which counts as 12.
    const std::string_view digits = name.substr(base.size() + 1);
    if (!std::all_of(digits.begin(), digits.begin() + 3, IsDigit)) return;

    std::int64_t number = 0;
    for (const char digit : digits) {
        if (!IsDigit(digit)) break;
        // Held at the limit in each step, so a long row of digits can't overflow even the 64 bits.
        number = std::min<std::int64_t>(number * 10 + (digit - '0'), INT32_MAX);
    }
    highest = std::max(highest, static_cast<std::int32_t>(number));
}

void ReplaceEllipsis(std::string& text) {
    constexpr std::string_view ellipsis = "\xE2\x80\xA6";
    for (std::size_t at = text.find(ellipsis); at != std::string::npos; at = text.find(ellipsis, at + 3)) {
        text.replace(at, ellipsis.size(), "...");
    }
}
