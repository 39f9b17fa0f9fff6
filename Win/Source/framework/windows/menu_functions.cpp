/*
 * Finds, adds, changes, copies and removes menu items, and falls back on the main window's menu
 * bar where no window or menu is given. MenuFindCommandRecursive searches all depths, while
 * MenuFindCommandPos looks at a single menu; inserting a command uses the first to find the menu
 * and the second to find the place in it. Positions are valid only until the next insertion or
 * removal. Commands inserted or removed by id redraw the bar afterwards.
 */
#include "Win/Source/framework/windows/menu_functions.h"

#include <algorithm>
#include <limits>

#include "platform/window/application.h"
#include "platform/window/menus/bc_menu.h"
#include "platform/window/window.h"

// Only the kit's menus are drawn by their owner.
static std::uint32_t GetItemFlags(CMenu* menu, std::uint32_t flags) {
    return BCMenu::From(menu) ? flags : flags & ~MF_OWNERDRAW;
}

int MenuGetItemCount(const CMenu* menu) {
    // Giving 0 for null lets the loops here pass on the result of GetSubMenu or GetMenu unchecked.
    return menu && *menu ? menu->GetMenuItemCount() : 0;
}

bool MenuAppendItem(std::uint32_t flags, CMenu* menu, std::int32_t id, const char* text) {
    return menu && *menu && menu->AppendMenu(GetItemFlags(menu, flags), id, text);
}

bool MenuRemoveItem(std::uint32_t flags, CMenu* menu, std::uint32_t item) {
    return menu && *menu && menu->RemoveMenu(item, GetItemFlags(menu, flags));
}

// Searches depth first. The position returned counts within `holder`, not within the menu the
// search began in. `holder` is written only on a match, so callers set it to null beforehand. An
// item with a popup is searched through but not matched by its own id.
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

// Note the order of the parameters: the last position comes before the first, and both are
// included. -1 for both means the whole menu. The result is the number of items left.
int MenuRemoveItemRange(CMenu* menu, int last, int first) {
    int count = MenuGetItemCount(menu);
    if (last == -1 && first == -1) {
        first = 0;
        last = count - 1;
    }
    if (first < 0 || last < first || last > count) return count;
    // Goes backwards because each removal moves the later items down. Removing 1 to 3 of five
    // items takes 3, 2 and 1, and leaves two.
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
        // The result is the menu that directly holds the command, which may be a submenu nested
        // below this title. Titles without a popup count as empty and are passed over.
        if (MenuFindCommandRecursive(bar->GetSubMenu(position), holder, commandId) >= 0) return holder;
    }
    return nullptr;
}

static CMenu* GetMenuBar(const CWnd* window) {
    if (!window) window = AfxGetMainWnd();
    return window ? window->GetMenu() : nullptr;
}

CMenu* FindMenuOfCommand(CWnd* window, std::int32_t commandId) {
    CMenu* holder = nullptr;
    // The search begins at the bar itself, so the bar is the result for a command that stands
    // directly in it.
    if (commandId != -1) MenuFindCommandRecursive(GetMenuBar(window), holder, commandId);
    return holder;
}

int MenuGetItemText(const CMenu* menu, std::uint32_t item, CString& text, std::uint32_t flags) {
    text.Empty();
    return menu ? menu->GetMenuString(item, text, flags) : 0;
}

bool MenuSetItemText(CMenu* menu, std::uint32_t item, const char* text, std::uint32_t flags) {
    // ModifyMenu replaces the flags along with the text, so the present state is read first and
    // handed back. A null menu is treated like a missing item.
    const std::uint32_t state = menu ? menu->GetMenuState(item, flags) : CMenu::noItem;
    if (state == CMenu::noItem) return false;
    const auto number = static_cast<std::int32_t>(item);
    // By position, `item` is only a place and the id has to be looked up; otherwise `item` is the
    // id already.
    const std::int32_t id = flags & MF_BYPOSITION ? menu->GetMenuItemID(number) : number;
    return menu->ModifyMenu(item, (flags & MF_BYPOSITION) | state, id, text);
}

bool MenuModifyItem(std::uint32_t flags, CMenu* menu, std::uint32_t item, std::int32_t newId,
                    const char* text) {
    return menu && menu->ModifyMenu(item, GetItemFlags(menu, flags), newId, text);
}

bool MenuInsertItem(const char* text, CMenu* menu, std::uint32_t item, std::uint32_t flags,
                    std::int32_t newId) {
    return menu && menu->InsertMenu(item, GetItemFlags(menu, flags), newId, text);
}

bool RefreshOwnerDrawMenu(const CMenu* menu) {
    return menu && *menu;
}

template <class Test>
static int FindPosition(const CMenu* menu, Test test) {
    if (!menu) return -1;
    const auto found = std::ranges::find_if(menu->GetItems(), test);
    return found == menu->GetItems().end() ? -1 : static_cast<int>(found - menu->GetItems().begin());
}

int MenuFindItemByText(const CMenu* menu, const CString& text) {
    // Stops an empty text from matching the first item that has none.
    if (text.IsEmpty()) return -1;
    return FindPosition(menu, [&](const CMenu::Item& item) { return item.text.CompareNoCase(text) == 0; });
}

int MenuFindCommandPos(const CMenu* menu, std::int32_t id) {
    return FindPosition(menu, [id](const CMenu::Item& item) { return item.id == id; });
}

void CopyMenuItems(const CMenu* source, CMenu* target, int fromPosition) {
    // Copying a menu onto itself is refused because the removal below would delete the items still
    // to be read.
    if (!source || !*source || !target || !*target || source == target || fromPosition < 0) return;
    // Items before `fromPosition` stay. For an empty target and position 0 the range is last -1,
    // first 0, which removes nothing and is not mistaken for the -1 pair.
    MenuRemoveItemRange(target, target->GetMenuItemCount() - 1, fromPosition);
    for (int position = fromPosition; position < source->GetMenuItemCount(); ++position) {
        const CMenu::Item& item = source->GetItems()[static_cast<std::size_t>(position)];
        MenuAppendItem(item.state, target, item.id, item.text);
        const int copy = target->GetMenuItemCount() - 1;
        target->SetMenuItemIcon(static_cast<std::uint32_t>(copy), MF_BYPOSITION, item.icon.get());
        // Fills the popup of the new item. For a plain item there is no popup, and the call
        // returns at once.
        CopyMenuItems(item.popup.get(), target->GetSubMenu(copy), 0);
    }
}

bool InsertMenuCommandBefore(std::int32_t existingId, std::int32_t newId, const char* text) {
    // An id already in the menu bar, at any depth, is refused, so a repeated call adds no second
    // item.
    if (FindMenuOfCommand(nullptr, newId)) return false;
    CMenu* menu = FindMenuOfCommand(nullptr, existingId);
    // When the existing command is not found, the menu is null and the position is -1 cast to
    // unsigned; MenuInsertItem then refuses the null menu before using it.
    const auto position = static_cast<std::uint32_t>(MenuFindCommandPos(menu, existingId));
    if (!MenuInsertItem(text, menu, position, MF_BYPOSITION | MF_STRING, newId)) return false;
    AfxGetMainWnd()->DrawMenuBar();
    return true;
}

// Looks only at the popups directly below the bar, not at nested submenus, and removes the first
// match.
bool RemoveMenuCommand(std::int32_t id) {
    const CMenu* bar = GetMenuBar(nullptr);
    for (int title = 0; title < MenuGetItemCount(bar); ++title) {
        CMenu* popup = bar->GetSubMenu(title);
        const int position = MenuFindCommandPos(popup, id);
        if (position < 0) continue;
        MenuRemoveItemAt(popup, position);
        AfxGetMainWnd()->DrawMenuBar();
        return true;
    }
    return false;
}

// Reads the same single level below the bar; commands in nested submenus are not collected.
int CollectMenuCommandIds(std::vector<std::int32_t>& ids) {
    ids.clear();
    const CMenu* bar = GetMenuBar(nullptr);
    for (int title = 0; title < MenuGetItemCount(bar); ++title) {
        const CMenu* popup = bar->GetSubMenu(title);
        for (int position = 0; position < MenuGetItemCount(popup); ++position)
            ids.push_back(popup->GetMenuItemID(position));
    }
    return static_cast<int>(ids.size());
}

// `ids` works as a cache: it is collected only when empty. A chosen id is not added to it, so a
// caller that wants several must add each one itself. With 100 and 101 in use, a start of 100
// gives 102.
std::int32_t FindUnusedCommandId(std::vector<std::int32_t>& ids, std::int32_t start, std::int32_t limit) {
    // With no ids in the menus there is nothing to compare with; start 105 and limit 100 give 5.
    if (ids.empty() && CollectMenuCommandIds(ids) == 0) return limit > 0 ? start % limit : start;
    // -1 means no limit. Stopping one below the largest number keeps the loop's last increment
    // from overflowing.
    const std::int32_t last = limit == -1 ? std::numeric_limits<std::int32_t>::max() - 1 : limit;
    for (std::int32_t candidate = start; candidate <= last; ++candidate)
        if (std::ranges::find(ids, candidate) == ids.end()) return candidate;
    return -1;
}

int CollectMenuTexts(std::map<std::int32_t, CString>& texts, bool topLevel, const CMenu* menu,
                     const CWnd* window) {
    // The titles' keys go on counting across calls, so collecting again gives the titles new keys.
    static std::int32_t nextTitleId = 0;
    if (!menu) menu = GetMenuBar(window);
    if (!menu) return static_cast<int>(texts.size());
    if (topLevel)
        for (const CMenu::Item& title : menu->GetItems())
            texts.emplace(nextTitleId++, title.text);
    // A popup adds its contents but not its own text. emplace keeps an entry that exists, so the
    // first text found for an id stays.
    for (const CMenu::Item& item : menu->GetItems()) {
        if (item.popup)
            CollectMenuTexts(texts, false, item.popup.get(), window);
        else
            texts.emplace(item.id, item.text);
    }
    return static_cast<int>(texts.size());
}
