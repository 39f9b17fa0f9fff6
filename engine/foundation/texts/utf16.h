// Conversion between the program's UTF-8 and the UTF-16 of some files.
#pragma once

#include <string>
#include <string_view>

std::string Utf8FromUtf16(std::u16string_view units);
// A byte that belongs to no character becomes the replacement character.
std::u16string Utf16FromUtf8(std::string_view text);
