// Menus: the bars of frames and tool windows, and those that pop up. A menu owns its popups.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "platform/base/string.h"
#include "platform/window/drawing/icons.h"

class CWnd;
struct DRAWITEMSTRUCT;
struct MenuItemTemplate;

enum MenuFlag : std::uint32_t {
    MF_BYCOMMAND = 0x0,
    MF_ENABLED = 0x0,
    MF_STRING = 0x0,
    MF_UNCHECKED = 0x0,
    MF_GRAYED = 0x1,
    MF_DISABLED = 0x2,
    MF_CHECKED = 0x8,
    MF_POPUP = 0x10,
    MF_HILITE = 0x80,
    MF_OWNERDRAW = 0x100,
    MF_BYPOSITION = 0x400,
    MF_SEPARATOR = 0x800,
    MF_DEFAULT = 0x1000,
    MF_SYSMENU = 0x2000,
};

enum TrackFlag : std::uint32_t {
    TPM_LEFTALIGN = 0x0,
    TPM_LEFTBUTTON = 0x0,
    TPM_TOPALIGN = 0x0,
    TPM_RIGHTBUTTON = 0x2,
    TPM_CENTERALIGN = 0x4,
    TPM_RIGHTALIGN = 0x8,
    TPM_VCENTERALIGN = 0x10,
    TPM_BOTTOMALIGN = 0x20,
    TPM_NONOTIFY = 0x80,
    TPM_RETURNCMD = 0x100,
};

class CMenu {
public:
    // What the calls below return when there is no such item.
    static constexpr std::uint32_t noItem = 0xFFFFFFFF;

    CMenu();
    virtual ~CMenu();
    CMenu(const CMenu&) = delete;
    CMenu& operator=(const CMenu&) = delete;

    bool CreateMenu();
    bool CreatePopupMenu() { return CreateMenu(); }
    bool LoadMenu(std::int32_t resourceId);
    // False before the menu is made or loaded.
    explicit operator bool() const { return m_exists; }

    // An item is named by its position (MF_BYPOSITION) or by its command, which is also looked for in the
    // popups below. Item states are MF_ bits.
    int GetMenuItemCount() const;
    // -1 for a popup, 0 for a separator.
    std::int32_t GetMenuItemID(int position) const;
    CMenu* GetSubMenu(int position) const;
    std::uint32_t GetMenuState(std::uint32_t item, std::uint32_t flags) const;
    int GetMenuString(std::uint32_t item, CString& text, std::uint32_t flags) const;

    // The number -1 or MF_POPUP makes a new empty popup. Inserting goes before the item named, or to the end
    // when there is none. Modifying a popup leaves its items alone.
    bool AppendMenu(std::uint32_t flags, std::int32_t id = 0, const char* text = nullptr);
    bool InsertMenu(std::uint32_t item, std::uint32_t flags, std::int32_t id = 0, const char* text = nullptr);
    bool ModifyMenu(std::uint32_t item, std::uint32_t flags, std::int32_t id = 0, const char* text = nullptr);
    bool RemoveMenu(std::uint32_t item, std::uint32_t flags);

    // Each returns the former state.
    std::uint32_t CheckMenuItem(std::uint32_t item, std::uint32_t flags);
    std::uint32_t EnableMenuItem(std::uint32_t item, std::uint32_t flags);
    // Marks one of the items with a dot and none of the others.
    bool CheckMenuRadioItem(std::uint32_t first, std::uint32_t last, std::uint32_t item, std::uint32_t flags);
    // The default item is bold.
    bool SetDefaultItem(std::uint32_t item, bool byPosition = false);
    // The caller may free the icon afterwards.
    bool SetMenuItemIcon(std::uint32_t item, std::uint32_t flags, HICON icon);

    // Shows the menu at a point of the screen. With TPM_RETURNCMD the result is the chosen command, 0 for
    // none; otherwise the owner gets it as WM_COMMAND. The owner may update the menu before it opens.
    std::int32_t TrackPopupMenu(std::uint32_t flags, int x, int y, CWnd* owner);

    struct Item {
        std::int32_t id = 0;
        CString text;
        std::uint32_t state = 0;
        bool radio = false;
        std::shared_ptr<const IconHandle> icon;
        // The program's own.
        std::intptr_t data = 0;
        std::unique_ptr<CMenu> popup;
    };
    const std::vector<Item>& GetItems() const { return m_items; }
    bool SetMenuItemData(std::uint32_t item, std::uint32_t flags, std::intptr_t data);

    // Points to this menu, and to null once it is gone; for what is on the screen while the program goes on.
    const std::shared_ptr<CMenu*>& GetLink() const { return m_link; }

protected:
    // A popup of the same kind as this menu.
    virtual std::unique_ptr<CMenu> MakePopup() const;

private:
    struct Place {
        CMenu* menu = nullptr;
        std::size_t position = 0;
        explicit operator bool() const { return menu != nullptr; }
        Item& operator*() const { return menu->m_items[position]; }
        Item* operator->() const { return &menu->m_items[position]; }
    };
    Place Find(std::uint32_t item, std::uint32_t flags) const;
    Item MakeItem(std::uint32_t flags, std::int32_t id, const char* text) const;
    void AddItems(const std::vector<MenuItemTemplate>& items);

    std::vector<Item> m_items;
    bool m_exists = false;
    std::shared_ptr<CMenu*> m_link;
};
