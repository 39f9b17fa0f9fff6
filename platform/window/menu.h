// Menus: the bars of frames and tool windows, and those that pop up. A menu owns its popups.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "platform/base/string.h"
#include "platform/window/geometry.h"
#include "platform/window/icons.h"

class CWnd;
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
    MF_OWNERDRAW = 0x100,
    MF_BYPOSITION = 0x400,
    MF_SEPARATOR = 0x800,
    MF_DEFAULT = 0x1000,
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
    CMenu();
    virtual ~CMenu();
    CMenu(const CMenu&) = delete;
    CMenu& operator=(const CMenu&) = delete;

    bool CreateMenu();
    bool CreatePopupMenu();
    virtual bool LoadMenu(std::int32_t resourceId);
    virtual bool DestroyMenu();
    // False before the menu is made or loaded, and after DestroyMenu.
    explicit operator bool() const { return m_exists; }

    // An item is named by its position (MF_BYPOSITION) or its command; a command is also looked for in the
    // popups below. States are MF_ bits; -1 (0xFFFFFFFF) says that there is no such item.
    int GetMenuItemCount() const;
    // -1 for a popup, 0 for a separator.
    std::int32_t GetMenuItemID(int position) const;
    CMenu* GetSubMenu(int position) const;
    std::uint32_t GetMenuState(std::uint32_t item, std::uint32_t flags) const;
    int GetMenuString(std::uint32_t item, CString& text, std::uint32_t flags) const;

    virtual bool AppendMenu(std::uint32_t flags, std::int32_t id = 0, const char* text = nullptr);
    virtual bool InsertMenu(std::uint32_t item, std::uint32_t flags, std::int32_t id = 0,
                            const char* text = nullptr);
    // Popups: the menu takes them over.
    bool AppendMenu(std::unique_ptr<CMenu> popup, const char* text, std::uint32_t flags = 0);
    bool InsertMenu(std::uint32_t item, std::uint32_t flags, std::unique_ptr<CMenu> popup, const char* text);
    virtual bool ModifyMenu(std::uint32_t item, std::uint32_t flags, std::int32_t id = 0,
                            const char* text = nullptr);
    virtual bool RemoveMenu(std::uint32_t item, std::uint32_t flags);
    bool DeleteMenu(std::uint32_t item, std::uint32_t flags) { return RemoveMenu(item, flags); }

    // Each answers the former state, or -1.
    std::uint32_t CheckMenuItem(std::uint32_t item, std::uint32_t flags);
    std::uint32_t EnableMenuItem(std::uint32_t item, std::uint32_t flags);
    bool CheckMenuRadioItem(std::uint32_t first, std::uint32_t last, std::uint32_t item, std::uint32_t flags);
    bool SetDefaultItem(std::uint32_t item, bool byPosition = false);
    std::int32_t GetDefaultItem(bool byPosition = false) const;
    bool SetMenuItemIcon(std::uint32_t item, std::uint32_t flags, HICON icon);

    // Shows the menu at a point of the screen. With TPM_RETURNCMD the answer is the chosen command, 0 for
    // none; otherwise the owner gets it as WM_COMMAND. The owner may update the menu before it opens.
    std::int32_t TrackPopupMenu(std::uint32_t flags, int x, int y, CWnd* owner);

    struct Item {
        std::int32_t id = 0;
        CString text;
        // MF_GRAYED, MF_DISABLED, MF_CHECKED, MF_SEPARATOR, MF_DEFAULT
        std::uint32_t state = 0;
        bool radio = false;
        HICON icon = nullptr;
        std::intptr_t data = 0;
        std::unique_ptr<CMenu> popup;
    };
    const std::vector<Item>& GetItems() const { return m_items; }

protected:
    // A popup of the same kind as this menu.
    virtual std::unique_ptr<CMenu> MakePopup() const;
    // The item and the menu that holds it, or null.
    Item* FindItem(std::uint32_t item, std::uint32_t flags, CMenu** holder = nullptr);

    std::vector<Item> m_items;
    bool m_exists = false;
};
