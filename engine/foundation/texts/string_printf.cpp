/*
 * Formats twice: the first pass only measures, the second fills a string of that size.
 */
#include "engine/foundation/texts/string_printf.h"

#include <algorithm>
#include <cstdio>

std::string StringPrintf(const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    std::string text = StringVPrintf(format, arguments);
    va_end(arguments);
    return text;
}

std::string StringVPrintf(const char* format, std::va_list arguments) {
    std::va_list copy;
    // Each pass uses up its argument list, so measuring needs a copy.
    va_copy(copy, arguments);
    // A failed measurement is negative and counts as no text.
    std::string text(std::max(std::vsnprintf(nullptr, 0, format, copy), 0), '\0');
    va_end(copy);
    std::vsnprintf(text.data(), text.size() + 1, format, arguments);
    return text;
}
