/*
 * Converts text between UTF-8, the Western code page and wide strings, and narrows UTF-8 to one
 * byte for each character. Decoding to wide checks the whole text first, because DecodeCharacters
 * reads following bytes without a bounds check. Encoding goes character by character through
 * AppendCharacter, and its caller puts in the default where that fails. The Western page has no
 * table: WesternCharacter defines it and encoding searches that same function backwards, so both
 * directions agree. DecodeUtf8 stands apart: it skips bytes that begin no character instead of
 * refusing the text.
 */
#include "Win/Source/framework/texts/code_pages.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "Win/Cross/Source/windows/message_boxes.h"
#include "common/utf8.h"
#include "engine/foundation/application/application_services.h"
#include "platform/window/window_constants.h"

namespace {

bool IsUtf8Page(std::uint32_t codePage) {
    return codePage == CP_ACP || codePage == CP_UTF8;
}

// How many bytes follow this first byte of a character; -1 when no character begins so.
int CountFollowingBytes(std::uint8_t lead) {
    if (lead < 0x80) return 0;
    // 0x80 to 0xBF are following bytes and cannot begin a character. The long forms with four and
    // five following bytes are counted below too, so a count alone does not prove valid UTF-8.
    if (lead < 0xC0) return -1;
    if (lead < 0xE0) return 1;
    if (lead < 0xF0) return 2;
    if (lead < 0xF8) return 3;
    if (lead < 0xFC) return 4;
    return lead < 0xFE ? 5 : -1;
}

// Of valid UTF-8.
std::wstring DecodeCharacters(std::string_view text) {
    std::wstring wide;
    for (std::size_t i = 0; i < text.size();) {
        const auto lead = static_cast<std::uint8_t>(text[i++]);
        const int following = CountFollowingBytes(lead);
        // The mask keeps the payload of the first byte. E2 82 AC has two following bytes, so 0x0F
        // leaves 2, and the loop makes that 0x82 and then 0x20AC.
        std::uint32_t character = following == 0 ? lead : lead & (0x3F >> following);
        for (int n = 0; n < following; ++n)
            character = character << 6 | (static_cast<std::uint8_t>(text[i++]) & 0x3F);
        wide += static_cast<wchar_t>(character);
    }
    return wide;
}

// A single byte above 127 is no UTF-8 and so taken as what it was in the older code page.
wchar_t WesternCharacter(std::uint8_t byte) {
    return DecodeCharacters(ValidUtf8(std::string_view(reinterpret_cast<const char*>(&byte), 1)).String())[0];
}

void AppendUtf8(std::string& text, std::uint32_t character) {
    if (character < 0x80) {
        text += static_cast<char>(character);
        return;
    }
    const int following = character < 0x800 ? 1 : character < 0x10000 ? 2 : 3;
    // The shift builds the length mark: 0xC0, 0xE0 or 0xF0. For 0xE9 one byte follows, so 0xC0 | 3
    // gives C3 and the loop adds A9.
    text += static_cast<char>((0xFF00 >> (following + 1) & 0xFF) | character >> (6 * following));
    for (int n = following - 1; n >= 0; --n)
        text += static_cast<char>(0x80 | (character >> (6 * n) & 0x3F));
}

bool IsUnicodeCharacter(std::uint32_t character) {
    return character < 0x110000 && (character < 0xD800 || character > 0xDFFF);
}

// False when the code page has no such character.
bool AppendCharacter(std::string& text, wchar_t wide, std::uint32_t codePage) {
    const auto character = static_cast<std::uint32_t>(wide);
    if (IsUtf8Page(codePage)) {
        if (!IsUnicodeCharacter(character)) return false;
        AppendUtf8(text, character);
        return true;
    }
    if (character < 0x80) {
        text += static_cast<char>(character);
        return true;
    }
    // Tries the upper half for a byte that decodes to this character. The lowest match wins;
    // without one the text stays as it was, so the caller can add its default.
    for (int byte = 0x80; byte <= 0xFF; ++byte) {
        if (WesternCharacter(static_cast<std::uint8_t>(byte)) == wide) {
            text += static_cast<char>(byte);
            return true;
        }
    }
    return false;
}

}  // namespace

std::wstring MultiByteToWideString(const char* text, std::uint32_t codePage) {
    if (!text) return {};
    if (IsUtf8Page(codePage)) return IsValidUtf8(text) ? DecodeCharacters(text) : std::wstring();
    if (codePage != CP_WESTERN) return {};
    std::wstring wide;
    for (; *text; ++text)
        wide += WesternCharacter(static_cast<std::uint8_t>(*text));
    return wide;
}

std::string WideToMultiByteString(const wchar_t* text, std::uint32_t codePage, char defaultCharacter,
                                  bool* usedDefault) {
    // Cleared before the early return, so the caller can read it after refused input as well.
    if (usedDefault) *usedDefault = false;
    if (!text || (!IsUtf8Page(codePage) && codePage != CP_WESTERN)) return {};
    std::string converted;
    for (; *text; ++text) {
        if (AppendCharacter(converted, *text, codePage)) continue;
        converted += defaultCharacter;
        if (usedDefault) *usedDefault = true;
    }
    return converted;
}

std::wstring Utf8ToWide(const char* text) {
    return MultiByteToWideString(text, CP_UTF8);
}

CString DecodeUtf8(const char* text, char* buffer, std::size_t bufferSize) {
    const std::string_view source = text ? text : "";
    std::string decoded;
    for (std::size_t i = 0; i < source.size(); ++i) {
        const auto lead = static_cast<std::uint8_t>(source[i]);
        const int following = lead == 0x7F ? -1 : CountFollowingBytes(lead);
        if (following < 0) continue;
        if (following == 0) {
            decoded += source[i];
            continue;
        }
        // Moves to the last byte of the character. One that is cut off by the end of the text is
        // dropped.
        i += static_cast<std::size_t>(following);
        if (i >= source.size()) break;
        // Six bits come from the last byte and the low two from the byte before it: C3 A9 becomes
        // E9.
        decoded += static_cast<char>((source[i] & 0x3F) | source[i - 1] << 6);
    }
    if (buffer && bufferSize > 0 && !decoded.empty()) {
        // Clearing the whole buffer supplies the ending zero, since at most bufferSize - 1 bytes
        // are copied. An empty result leaves the buffer untouched.
        std::memset(buffer, 0, bufferSize);
        std::memcpy(buffer, decoded.data(), std::min(decoded.size(), bufferSize - 1));
    }
    return decoded;
}

bool AskUseConvertedString(const CString& original, const CString& converted, const CString& reason) {
    CString text = GetLocalizedString("WARNING! Data will be lost when converting the string", 41946);
    text += " \"" + original + "\"\n" + GetLocalizedString("The string will been converted to", 41947) +
            " \"" + converted + "\"";
    if (!reason.IsEmpty()) text += "\n\n" + reason;
    text += CString("\n\n") + GetLocalizedString("Use the converted string anyway ?", 41948);
    return ShowMessageBox(text, MB_ICONWARNING | MB_YESNO) == IDYES;
}
