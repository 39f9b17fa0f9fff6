#pragma once

#include <algorithm>
#include <charconv>
#include <cmath>
#include <string>

#include "platform/base/string.h"

// The decimal number that a text begins with, or 0. A comma counts as the point.
inline double ReadTypedNumber(const CString& text) {
    std::string digits = text.String();
    std::ranges::replace(digits, ',', '.');
    digits.erase(0, digits.find_first_not_of(" +"));
    double value = 0;
    std::from_chars(digits.data(), digits.data() + digits.size(), value, std::chars_format::fixed);
    return std::isfinite(value) ? value : 0;
}
