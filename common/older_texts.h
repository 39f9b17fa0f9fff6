// Stored texts from before UTF-8 was the code page, which are in Windows-1252.
#pragma once

#include <string>
#include <string_view>

// Unchanged when it is valid UTF-8, otherwise taken as Windows-1252.
std::string ToValidUtf8(std::string_view text);
