#pragma once

#include <cstdint>

#include "platform/window/menus/menu.h"

// Changes to menus while the program runs. All take a null menu, or one that was not made yet, as an empty
// one.

int MenuGetItemCount(const CMenu* menu);
// An item is named as in the menu's own functions.
bool MenuAppendItem(std::uint32_t flags, CMenu* menu, std::int32_t id, const char* text);
bool MenuRemoveItem(std::uint32_t flags, CMenu* menu, std::uint32_t item);
// The command's position in the menu that holds it: this one or, depth first, a popup below. -1 when there is
// none; `holder` stays as it was then.
int MenuFindCommandRecursive(CMenu* menu, CMenu*& holder, std::int32_t id);
// Answers the new count.
int MenuRemoveItemAt(CMenu* menu, int position);
// From `last` down to `first`, or all items when both are -1. Answers how many are left.
int MenuRemoveItemRange(CMenu* menu, int last, int first);
bool MenuAppendItemAndRedraw(CMenu* menu, std::uint32_t flags, std::int32_t id, const char* text);

// Of the menu bar of a window, or of the main window: the popup that holds the command itself. Null when
// there is none.
CMenu* FindTopPopupOfCommand(CWnd* window, std::int32_t commandId);
