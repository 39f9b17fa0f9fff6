// What the program looks up by number: texts, dialog templates, menus, accelerators and pictures. They are
// written as resource scripts in the folder `resources` and compiled into the library.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/base/string.h"
#include "platform/window/geometry.h"
#include "platform/window/window_styles.h"

// One control of a dialog. Places count in dialog units.
struct ControlTemplate {
    std::int32_t id = -1;
    // "Button", "Edit", "Static", "ComboBox", "ListBox", "ScrollBar", "RichEdit", "SysListView32",
    // "SysTreeView32", "SysTabControl32", "msctls_trackbar32", "msctls_updown32", "msctls_progress32",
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

// Null when there is none with this number.
const DialogTemplate* FindDialogTemplate(std::int32_t id);
const MenuTemplate* FindMenuTemplate(std::int32_t id);
const AcceleratorTemplate* FindAcceleratorTemplate(std::int32_t id);
const ToolbarTemplate* FindToolbarTemplate(std::int32_t id);
const std::string* FindString(std::int32_t id);

// The text with this number, or the caller's own English one.
CString GetResourceString(std::int32_t id, const char* defaultText = "");

// Dialog units are a quarter of 6 pixels across and an eighth of 13 pixels down, whatever the font.
constexpr int DialogUnitsToPixelsX(int units) {
    return (units * 6 + 2) / 4;
}
constexpr int DialogUnitsToPixelsY(int units) {
    return (units * 13 + 4) / 8;
}
constexpr CRect DialogUnitsToPixels(const CRect& units) {
    return {DialogUnitsToPixelsX(units.left), DialogUnitsToPixelsY(units.top),
            DialogUnitsToPixelsX(units.right), DialogUnitsToPixelsY(units.bottom)};
}

// A file of the folder `resources` as it was compiled in, or of a test. `name` counts from that folder.
struct ResourceFile {
    std::string_view name;
    std::string_view content;
};
// Adds resource files to what is found by number; the last one wins. Throws std::runtime_error with file
// and line when a script has a fault.
void AddResourceFiles(std::span<const ResourceFile> files);

enum class PictureKind { Icon, Bitmap, Cursor };
struct PictureResource {
    // An SVG or PNG file.
    std::string_view content;
    // Where a cursor points at.
    CPoint hotSpot;
};
const PictureResource* FindPicture(PictureKind kind, std::int32_t id);
