// Numbers in the curves' diagnostic texts.
#pragma once

#include <charconv>
#include <string>

// Like "%.*e", but with a decimal point in every locale.
inline std::string FormatScientific(double value, int digits) {
    char text[40];
    const auto end = std::to_chars(text, text + sizeof text, value, std::chars_format::scientific, digits);
    return std::string(text, end.ptr);
}
