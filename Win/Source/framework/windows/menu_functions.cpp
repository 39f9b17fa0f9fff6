#include "Win/Source/framework/windows/menu_functions.h"

#include "platform/window/application.h"
#include "platform/window/menus/bc_menu.h"
#include "platform/window/window.h"

// Only the kit's menus are drawn by their owner.
static std::uint32_t GetItemFlags(CMenu* menu, std::uint32_t flags) {
    return BCMenu::From(menu) ? flags : flags & ~MF_OWNERDRAW;
}

int MenuGetItemCount(const CMenu* menu) {
    return menu && *menu ? menu->GetMenuItemCount() : 0;
}

bool MenuAppendItem(std::uint32_t flags, CMenu* menu, std::int32_t id, const char* text) {
    return menu && *menu && menu->AppendMenu(GetItemFlags(menu, flags), id, text);
}

bool MenuRemoveItem(std::uint32_t flags, CMenu* menu, std::uint32_t item) {
    return menu && *menu && menu->RemoveMenu(item, GetItemFlags(menu, flags));
}

int MenuFindCommandRecursive(CMenu* menu, CMenu*& holder, std::int32_t id) {
    for (int position = 0; position < MenuGetItemCount(menu); ++position) {
        if (CMenu* popup = menu->GetSubMenu(position)) {
            const int found = MenuFindCommandRecursive(popup, holder, id);
            if (found >= 0) return found;
        } else if (menu->GetMenuItemID(position) == id) {
            holder = menu;
            return position;
        }
    }
    return -1;
}

int MenuRemoveItemAt(CMenu* menu, int position) {
    if (position >= 0 && position < MenuGetItemCount(menu))
        MenuRemoveItem(MF_BYPOSITION, menu, static_cast<std::uint32_t>(position));
    return MenuGetItemCount(menu);
}

int MenuRemoveItemRange(CMenu* menu, int last, int first) {
    int count = MenuGetItemCount(menu);
    if (last == -1 && first == -1) {
        first = 0;
        last = count - 1;
    }
    if (first < 0 || last < first || last > count) return count;
    for (int position = last; position >= first; --position)
        count = MenuRemoveItemAt(menu, position);
    return count;
}

bool MenuAppendItemAndRedraw(CMenu* menu, std::uint32_t flags, std::int32_t id, const char* text) {
    return MenuAppendItem(flags, menu, id, text);
}

CMenu* FindTopPopupOfCommand(CWnd* window, std::int32_t commandId) {
    if (!window) window = AfxGetMainWnd();
    if (!window) return nullptr;
    window->DrawMenuBar();
    CMenu* bar = window->GetMenu();
    for (int position = 0; position < MenuGetItemCount(bar); ++position) {
        CMenu* holder = nullptr;
        if (MenuFindCommandRecursive(bar->GetSubMenu(position), holder, commandId) >= 0) return holder;
    }
    return nullptr;
}
