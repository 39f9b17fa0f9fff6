#pragma once

#include <cstdint>

// The language of the system's own windows, as a language id: 1033 for English.
std::uint16_t GetUILanguageID();

// How the oldest systems tell it: by the language of their libraries, and by whether they have an input
// method library, which returns a call that means nothing.
std::uint16_t GetSystemResourceLanguage();
int ProbeImeContext();
