/*
 * Converts by way of code points: two surrogates are joined into one code, and codes from 0x10000
 * up are split into two again. Damaged input doesn't stop either direction.
 */
#include "engine/foundation/texts/utf16.h"

#include "common/utf8.h"

namespace {

constexpr char32_t kFirstHighSurrogate = 0xD800;
constexpr char32_t kFirstLowSurrogate = 0xDC00;
constexpr char32_t kSurrogateCount = 0x400;
constexpr char32_t kFirstPairedCode = 0x10000;
constexpr char16_t kReplacementCharacter = 0xFFFD;

}  // namespace

std::string Utf8FromUtf16(std::u16string_view units) {
    std::string text;
    for (std::size_t i = 0; i < units.size(); ++i) {
        // The subtraction is unsigned, so a unit below the range wraps to a huge value and one
        // comparison tests both ends.
        const char32_t high = units[i] - kFirstHighSurrogate;
        // At the end of the text the count itself stands for a missing low surrogate, as it fails
        // the test.
        const char32_t low = i + 1 < units.size() ? units[i + 1] - kFirstLowSurrogate : kSurrogateCount;
        if (high < kSurrogateCount && low < kSurrogateCount) {
            // 0xD83D and 0xDE00 give 0x3D and 0x200, and together 0x1F600.
            AppendUtf8(text, kFirstPairedCode + high * kSurrogateCount + low);
            ++i;
        } else {
            AppendUtf8(text, units[i]);
        }
    }
    return text;
}

std::u16string Utf16FromUtf8(std::string_view text) {
    std::u16string units;
    for (std::size_t position = 0; position < text.size();) {
        const auto [code, length] = DecodeUtf8At(text, position);
        position += length;
        if (code >= kStrayByte) {
            units += kReplacementCharacter;
        } else if (code >= kFirstPairedCode) {
            units += static_cast<char16_t>(kFirstHighSurrogate + (code - kFirstPairedCode) / kSurrogateCount);
            // 0x10000 is a multiple of 0x400, so the remainder needs no subtraction.
            units += static_cast<char16_t>(kFirstLowSurrogate + code % kSurrogateCount);
        } else {
            units += static_cast<char16_t>(code);
        }
    }
    return units;
}
