// Dialogs, menus, accelerators and tool bars as the resource scripts describe them.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/window/geometry.h"
#include "platform/window/window_styles.h"

// One control of a dialog. Places count in dialog units.
struct ControlTemplate {
    std::int32_t id = -1;
    // "Button", "Edit", "Static", "ComboBox", "ListBox", "ScrollBar", "RichEdit", "SysListView32",
    // "SysTabControl32", "msctls_trackbar32", "msctls_updown32", "msctls_progress32",
    // or a class of the program.
    std::string windowClass;
    std::string text;
    std::uint32_t style = 0;
    std::uint32_t exStyle = 0;
    CRect place;
    // The icon or bitmap that a static control shows; 0 without one.
    std::int32_t picture = 0;
};

struct DialogTemplate {
    std::int32_t id = 0;
    CRect place;
    std::string caption;
    std::uint32_t style = 0;
    std::uint32_t exStyle = 0;
    std::string fontName = "MS Sans Serif";
    int fontSize = 8;
    std::int32_t menu = 0;
    // In tab order, which is also the order from back to front.
    std::vector<ControlTemplate> controls;
};

struct MenuItemTemplate {
    // 0 for a separator, -1 for a popup.
    std::int32_t id = 0;
    // With the shortcut after a tab.
    std::string text;
    bool checked = false;
    bool grayed = false;
    std::vector<MenuItemTemplate> popup;

    bool IsSeparator() const { return id == 0; }
    bool IsPopup() const { return id == -1; }
};

struct MenuTemplate {
    std::int32_t id = 0;
    std::vector<MenuItemTemplate> items;
};

struct AcceleratorEntry {
    // A virtual-key code.
    std::uint16_t key = 0;
    bool control = false;
    bool shift = false;
    bool alt = false;
    std::int32_t command = 0;
};

struct AcceleratorTemplate {
    std::int32_t id = 0;
    std::vector<AcceleratorEntry> entries;
};

// The commands of a tool bar, 0 for a separator; their pictures are also those of the menu items.
struct ToolbarTemplate {
    std::int32_t id = 0;
    CSize buttonSize;
    std::vector<std::int32_t> commands;
};
