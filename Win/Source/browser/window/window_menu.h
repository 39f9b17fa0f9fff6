#pragma once

// The list of open windows at the end of the main window's Window menu. Items are known by their commands,
// since two windows can have the same title.

#include <cstdint>

#include "platform/base/string.h"

enum class WindowListPlace { First, Last };

// Adds the item, or changes its text.
void ListInWindowMenu(std::int32_t command, CString title, WindowListPlace place);
void RemoveFromWindowMenu(std::int32_t command);
bool IsInWindowMenu(std::int32_t command);
