#pragma once

#include <cstdint>
#include <map>
#include <vector>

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
// Returns the new count.
int MenuRemoveItemAt(CMenu* menu, int position);
// From `last` down to `first`, or all items when both are -1. Returns how many are left.
int MenuRemoveItemRange(CMenu* menu, int last, int first);
bool MenuAppendItemAndRedraw(CMenu* menu, std::uint32_t flags, std::int32_t id, const char* text);

// Of the menu bar of a window, or of the main window: the popup that holds the command itself. Null when
// there is none.
CMenu* FindTopPopupOfCommand(CWnd* window, std::int32_t commandId);
// The same at any depth; null for the id of a popup.
CMenu* FindMenuOfCommand(CWnd* window, std::int32_t commandId);

// Returns the text's length.
int MenuGetItemText(const CMenu* menu, std::uint32_t item, CString& text, std::uint32_t flags);
// The item keeps its command and state.
bool MenuSetItemText(CMenu* menu, std::uint32_t item, const char* text, std::uint32_t flags);
bool MenuModifyItem(std::uint32_t flags, CMenu* menu, std::uint32_t item, std::int32_t newId,
                    const char* text);
bool MenuInsertItem(const char* text, CMenu* menu, std::uint32_t item, std::uint32_t flags,
                    std::int32_t newId);
// Menus are drawn from their items each time they open, so this only tells whether there is one.
bool RefreshOwnerDrawMenu(const CMenu* menu);

// Positions in this menu itself, or -1. Letter case doesn't count.
int MenuFindItemByText(const CMenu* menu, const CString& text);
int MenuFindCommandPos(const CMenu* menu, std::int32_t id);

// The target keeps its items before that position; the source's replace the others, with their popups.
void CopyMenuItems(const CMenu* source, CMenu* target, int fromPosition);

// ---- The main window's menu bar

// False, and nothing changed, when the new command is there already.
bool InsertMenuCommandBefore(std::int32_t existingId, std::int32_t newId, const char* text);
// Looks only at the bar's own popups.
bool RemoveMenuCommand(std::int32_t id);
// Of the items of the bar's own popups. Returns their number.
int CollectMenuCommandIds(std::vector<std::int32_t>& ids);
// The first one from `start` to `limit` (-1 for none) that is not in the list, or -1. An empty list is first
// filled from the bar.
std::int32_t FindUnusedCommandId(std::vector<std::int32_t>& ids, std::int32_t start, std::int32_t limit);
// Adds the text of every command that the map lacks. With `topLevel` the menu's own titles are added too,
// under running numbers. The menu defaults to the window's, the window to the main one. Returns the map's
// size.
int CollectMenuTexts(std::map<std::int32_t, CString>& texts, bool topLevel, const CMenu* menu = nullptr,
                     const CWnd* window = nullptr);
