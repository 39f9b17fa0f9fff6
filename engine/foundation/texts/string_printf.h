// printf into a string of any length.
#pragma once

#include <cstdarg>
#include <string>

std::string StringPrintf(const char* format, ...) __attribute__((format(printf, 1, 2)));
std::string StringVPrintf(const char* format, std::va_list arguments) __attribute__((format(printf, 1, 0)));
