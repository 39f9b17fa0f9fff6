/*
 * Decodes one character at a time without reading past the end of the text. A byte that starts no
 * valid character comes back alone as a stray code, which AppendUtf8 turns into the same byte
 * again, so decoding and encoding keep even broken text. Validation is the same decoding, ended by
 * the first stray.
 */
#include "common/utf8.h"

Utf8Character DecodeUtf8At(std::string_view text, std::size_t position) {
    auto byte = [&](std::size_t offset) {
        // Past the end this reads 0, which is no continuation byte, so a character cut off by the
        // end becomes a stray.
        return position + offset < text.size() ? static_cast<unsigned char>(text[position + offset]) : 0u;
    };
    const unsigned lead = byte(0);
    const Utf8Character stray = {kStrayByte + lead, 1};
    if (lead < 0x80) return {lead, 1};
    const std::size_t length = lead >= 0xF0 ? 4 : lead >= 0xE0 ? 3 : 2;
    // 0x80 to 0xBF only continue a character, 0xC0 and 0xC1 could only begin overlong forms, and
    // leads above 0xF4 exceed 0x10FFFF.
    if (lead < 0xC2 || lead > 0xF4) return stray;
    // Keeps the payload bits of the lead: 0x1F for two bytes, 0x0F for three, 0x07 for four. E2 82
    // AC goes from 0x2 over 0x82 to 0x20AC.
    char32_t code = lead & (0x7Fu >> length);
    for (std::size_t offset = 1; offset < length; ++offset) {
        if ((byte(offset) & 0xC0) != 0x80) return stray;
        code = code << 6 | (byte(offset) & 0x3F);
    }
    // Indexed by length, to refuse overlong forms: E0 80 80 decodes to 0, which is below 0x800.
    constexpr char32_t smallest[] = {0, 0, 0x80, 0x800, 0x10000};
    const bool surrogate = code >= 0xD800 && code < 0xE000;
    if (code < smallest[length] || code > 0x10FFFF || surrogate) return stray;
    return {code, length};
}

void AppendUtf8(std::string& text, char32_t code) {
    if (code >= kStrayByte) {
        text += static_cast<char>(code - kStrayByte);
    } else if (code < 0x80) {
        text += static_cast<char>(code);
    } else if (code < 0x800) {
        text += static_cast<char>(0xC0 | code >> 6);
        text += static_cast<char>(0x80 | (code & 0x3F));
    } else if (code < 0x10000) {
        text += static_cast<char>(0xE0 | code >> 12);
        text += static_cast<char>(0x80 | (code >> 6 & 0x3F));
        text += static_cast<char>(0x80 | (code & 0x3F));
    } else {
        text += static_cast<char>(0xF0 | code >> 18);
        text += static_cast<char>(0x80 | (code >> 12 & 0x3F));
        text += static_cast<char>(0x80 | (code >> 6 & 0x3F));
        text += static_cast<char>(0x80 | (code & 0x3F));
    }
}

bool IsValidUtf8(std::string_view text) {
    for (std::size_t position = 0; position < text.size();) {
        const Utf8Character character = DecodeUtf8At(text, position);
        if (character.code >= kStrayByte) return false;
        position += character.length;
    }
    return true;
}

std::string_view WithoutByteOrderMark(std::string_view text) {
    constexpr std::string_view mark = "\xEF\xBB\xBF";
    return text.starts_with(mark) ? text.substr(mark.size()) : text;
}
