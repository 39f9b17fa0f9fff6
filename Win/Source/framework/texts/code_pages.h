#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

#include "platform/base/string.h"

// Texts in other code pages than the program's own, which is UTF-8.

constexpr std::uint32_t CP_ACP = 0;  // the program's
constexpr std::uint32_t CP_WESTERN = 1252;
constexpr std::uint32_t CP_UTF8 = 65001;

inline CString CStringFromChars(const char* text) {
    return text;
}
inline CString CharsToCString(const char* text) {
    return text;
}
// A text ends at its first zero byte.
inline CString CStringFromStdString(const std::string& text) {
    return text.c_str();
}
inline CString StdStringToCString(const std::string& text) {
    return text.c_str();
}
inline std::string StdStringFromCString(const CString& text) {
    return text.String();
}

// Both give an empty text for null, an unknown code page, and bytes that are no text in it.
std::wstring MultiByteToWideString(const char* text, std::uint32_t codePage);
// What the code page lacks becomes the default character, and `usedDefault` tells so.
std::string WideToMultiByteString(const wchar_t* text, std::uint32_t codePage, char defaultCharacter = '?',
                                  bool* usedDefault = nullptr);
std::wstring Utf8ToWide(const char* text);

// For files and programs that know one byte for each character: what stands above 255 is cut to its lower
// eight bits. The buffer, if any, gets as much as it holds with a zero at its end.
CString DecodeUtf8(const char* text, char* buffer = nullptr, std::size_t bufferSize = 0);

// Asks whether a text that lost characters may be used.
bool AskUseConvertedString(const CString& original, const CString& converted, const CString& reason = {});
