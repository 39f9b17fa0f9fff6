#include "platform/window/menus/menu.h"

#include <utility>

#include "platform/window/resources/resource_templates.h"
#include "platform/window/resources/resources.h"

constexpr std::uint32_t itemStates = MF_GRAYED | MF_DISABLED | MF_CHECKED | MF_OWNERDRAW | MF_DEFAULT;

CMenu::CMenu() : m_link(std::make_shared<CMenu*>(this)) {}

CMenu::~CMenu() {
    *m_link = nullptr;
}

std::unique_ptr<CMenu> CMenu::MakePopup() const {
    return std::make_unique<CMenu>();
}

bool CMenu::CreateMenu() {
    m_items.clear();
    return m_exists = true;
}

bool CMenu::LoadMenu(std::int32_t resourceId) {
    const MenuTemplate* menu = FindMenuTemplate(resourceId);
    if (!menu) return false;
    CreateMenu();
    AddItems(menu->items);
    return true;
}

void CMenu::AddItems(const std::vector<MenuItemTemplate>& items) {
    for (const MenuItemTemplate& item : items) {
        const std::uint32_t states = (item.checked ? MF_CHECKED : 0U) | (item.grayed ? MF_GRAYED : 0U);
        AppendMenu(item.IsSeparator() ? MF_SEPARATOR : states, item.id, item.text.c_str());
        if (item.IsPopup()) m_items.back().popup->AddItems(item.popup);
    }
}

CMenu::Place CMenu::Find(std::uint32_t item, std::uint32_t flags) const {
    CMenu* self = *m_link;
    if (flags & MF_BYPOSITION) return item < m_items.size() ? Place{self, item} : Place{};
    for (std::size_t i = 0; i < m_items.size(); ++i) {
        const Item& candidate = m_items[i];
        if (candidate.popup) {
            if (const Place below = candidate.popup->Find(item, flags)) return below;
        } else if (candidate.id == static_cast<std::int32_t>(item) && !(candidate.state & MF_SEPARATOR)) {
            return {self, i};
        }
    }
    return {};
}

int CMenu::GetMenuItemCount() const {
    return m_exists ? static_cast<int>(m_items.size()) : -1;
}

std::int32_t CMenu::GetMenuItemID(int position) const {
    const Place place = Find(static_cast<std::uint32_t>(position), MF_BYPOSITION);
    return place ? place->id : -1;
}

CMenu* CMenu::GetSubMenu(int position) const {
    const Place place = Find(static_cast<std::uint32_t>(position), MF_BYPOSITION);
    return place ? place->popup.get() : nullptr;
}

std::uint32_t CMenu::GetMenuState(std::uint32_t item, std::uint32_t flags) const {
    const Place place = Find(item, flags);
    return place ? place->state | (place->popup ? MF_POPUP : 0U) : noItem;
}

int CMenu::GetMenuString(std::uint32_t item, CString& text, std::uint32_t flags) const {
    const Place place = Find(item, flags);
    text = place ? place->text : CString();
    return text.GetLength();
}

CMenu::Item CMenu::MakeItem(std::uint32_t flags, std::int32_t id, const char* text) const {
    Item item;
    if (flags & MF_SEPARATOR) {
        item.state = MF_SEPARATOR;
        return item;
    }
    item.state = flags & itemStates;
    item.text = text;
    item.id = flags & MF_POPUP ? -1 : id;
    if (item.id == -1) {
        item.popup = MakePopup();
        item.popup->CreatePopupMenu();
    }
    return item;
}

bool CMenu::AppendMenu(std::uint32_t flags, std::int32_t id, const char* text) {
    if (!m_exists) return false;
    m_items.push_back(MakeItem(flags, id, text));
    return true;
}

bool CMenu::InsertMenu(std::uint32_t item, std::uint32_t flags, std::int32_t id, const char* text) {
    const Place place = Find(item, flags);
    if (!place) return flags & MF_BYPOSITION && AppendMenu(flags, id, text);
    std::vector<Item>& items = place.menu->m_items;
    items.insert(items.begin() + static_cast<std::ptrdiff_t>(place.position), MakeItem(flags, id, text));
    return true;
}

bool CMenu::ModifyMenu(std::uint32_t item, std::uint32_t flags, std::int32_t id, const char* text) {
    const Place place = Find(item, flags);
    if (!place) return false;
    Item changed = MakeItem(flags, id, text);
    if (changed.popup && place->popup) changed.popup = std::move(place->popup);
    changed.icon = place->icon;
    changed.data = place->data;
    *place = std::move(changed);
    return true;
}

bool CMenu::RemoveMenu(std::uint32_t item, std::uint32_t flags) {
    const Place place = Find(item, flags);
    if (!place) return false;
    std::vector<Item>& items = place.menu->m_items;
    items.erase(items.begin() + static_cast<std::ptrdiff_t>(place.position));
    return true;
}

std::uint32_t CMenu::CheckMenuItem(std::uint32_t item, std::uint32_t flags) {
    const Place place = Find(item, flags);
    if (!place) return noItem;
    place->radio = false;
    return std::exchange(place->state, (place->state & ~MF_CHECKED) | (flags & MF_CHECKED)) & MF_CHECKED;
}

std::uint32_t CMenu::EnableMenuItem(std::uint32_t item, std::uint32_t flags) {
    constexpr std::uint32_t mask = MF_GRAYED | MF_DISABLED;
    const Place place = Find(item, flags);
    if (!place) return noItem;
    return std::exchange(place->state, (place->state & ~mask) | (flags & mask)) & mask;
}

bool CMenu::CheckMenuRadioItem(std::uint32_t first, std::uint32_t last, std::uint32_t item,
                               std::uint32_t flags) {
    for (std::uint32_t other = first; other <= last; ++other)
        CheckMenuItem(other, flags & MF_BYPOSITION);
    if (CheckMenuItem(item, (flags & MF_BYPOSITION) | MF_CHECKED) == noItem) return false;
    Find(item, flags)->radio = true;
    return true;
}

bool CMenu::SetDefaultItem(std::uint32_t item, bool byPosition) {
    for (Item& other : m_items)
        other.state &= ~MF_DEFAULT;
    const Place place = Find(item, byPosition ? MF_BYPOSITION : MF_BYCOMMAND);
    if (place) place->state |= MF_DEFAULT;
    return place || item == noItem;
}

bool CMenu::SetMenuItemIcon(std::uint32_t item, std::uint32_t flags, HICON icon) {
    const Place place = Find(item, flags);
    if (place) place->icon = ShareIcon(icon);
    return static_cast<bool>(place);
}

bool CMenu::SetMenuItemData(std::uint32_t item, std::uint32_t flags, std::intptr_t data) {
    const Place place = Find(item, flags);
    if (place) place->data = data;
    return static_cast<bool>(place);
}
