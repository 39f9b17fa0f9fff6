// Encoding and decoding of UTF-8, the code page of all texts in the program.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

// A byte that belongs to no character decodes to this value plus the byte, which is beyond all valid code
// points, and encodes to the same byte again.
constexpr char32_t kStrayByte = 0x110000;

struct Utf8Character {
    char32_t code;
    std::size_t length;
};

// The position must lie inside the text.
Utf8Character DecodeUtf8At(std::string_view text, std::size_t position);
void AppendUtf8(std::string& text, char32_t code);
bool IsValidUtf8(std::string_view text);

std::string_view WithoutByteOrderMark(std::string_view text);
