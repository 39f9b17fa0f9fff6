#pragma once

#include <cstdint>

#include "platform/window/menu.h"

// Changes to menus while the program runs. All take a null menu, or one that was not made yet, as an empty
// one.

int MenuGetItemCount(const CMenu* menu);
// Answers the new count.
int MenuRemoveItemAt(CMenu* menu, int position);
// From `last` down to `first`, or all items when both are -1. Answers how many are left.
int MenuRemoveItemRange(CMenu* menu, int last, int first);
bool MenuAppendItemAndRedraw(CMenu* menu, std::uint32_t flags, std::int32_t id, const char* text);

// Of the menu bar of a window, or of the main window: the popup that holds the command itself. Null when
// there is none.
CMenu* FindTopPopupOfCommand(CWnd* window, std::int32_t commandId);
