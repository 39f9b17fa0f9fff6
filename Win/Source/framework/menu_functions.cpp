/*
 * Counts, removes, appends and finds menu items. The other functions rely on MenuGetItemCount,
 * which answers 0 for a null or unmade menu, so that their loops and range checks need no test of
 * their own.
 */
#include "Win/Source/framework/menu_functions.h"

#include "platform/window/application.h"
#include "platform/window/window.h"

namespace {

// The menu itself, or the first of its popups that holds the command.
CMenu* FindHolder(CMenu* menu, std::int32_t commandId) {
    for (int position = 0; position < MenuGetItemCount(menu); ++position) {
        CMenu* popup = menu->GetSubMenu(position);
        // An item that opens a popup is not compared by id; its contents are searched instead,
        // depth first.
        if (!popup && menu->GetMenuItemID(position) == commandId) return menu;
        if (CMenu* holder = popup ? FindHolder(popup, commandId) : nullptr) return holder;
    }
    return nullptr;
}

}  // namespace

int MenuGetItemCount(const CMenu* menu) {
    return menu && *menu ? menu->GetMenuItemCount() : 0;
}

int MenuRemoveItemAt(CMenu* menu, int position) {
    if (position >= 0 && position < MenuGetItemCount(menu))
        menu->RemoveMenu(static_cast<std::uint32_t>(position), MF_BYPOSITION);
    return MenuGetItemCount(menu);
}

int MenuRemoveItemRange(CMenu* menu, int last, int first) {
    int count = MenuGetItemCount(menu);
    if (last == -1 && first == -1) {
        first = 0;
        last = count - 1;
    }
    // An empty menu ends here too, as its whole range runs from 0 to -1. A `last` equal to the
    // count passes, and MenuRemoveItemAt ignores that position.
    if (first < 0 || last < first || last > count) return count;
    // Going down keeps the remaining positions valid: removing 3, 2 and 1 of five items leaves 0
    // and 4.
    for (int position = last; position >= first; --position)
        count = MenuRemoveItemAt(menu, position);
    return count;
}

bool MenuAppendItemAndRedraw(CMenu* menu, std::uint32_t flags, std::int32_t id, const char* text) {
    return menu && *menu && menu->AppendMenu(flags, id, text);
}

CMenu* FindTopPopupOfCommand(CWnd* window, std::int32_t commandId) {
    if (!window) window = AfxGetMainWnd();
    if (!window) return nullptr;
    window->DrawMenuBar();
    CMenu* bar = window->GetMenu();
    for (int position = 0; position < MenuGetItemCount(bar); ++position) {
        CMenu* popup = bar->GetSubMenu(position);
        // Commands that lie directly on the bar are not found, since only popups are searched.
        if (CMenu* holder = popup ? FindHolder(popup, commandId) : nullptr) return holder;
    }
    return nullptr;
}
