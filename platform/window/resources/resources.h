// What the program looks up by number: texts, dialog templates, menus, accelerators and pictures. They are
// written as resource scripts in the folder `resources` and compiled into the library.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "platform/base/string.h"
#include "platform/window/geometry.h"

struct AcceleratorTemplate;
struct DialogTemplate;
struct MenuTemplate;
struct ToolbarTemplate;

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
// What the build compiled in; the last entry is empty.
std::span<const ResourceFile> GetCompiledResources();

// Adds resource files to what is found by number; the last one wins. Throws std::runtime_error with file
// and line when a script has a fault.
void AddResourceFiles(std::span<const ResourceFile> files);

// An SVG or PNG file named by its number, as "icons/110.svg", "bitmaps/136.png" or "cursors/232.svg". Empty
// when there is none.
std::string_view FindPicture(std::string_view folder, std::int32_t id);
// Some have a name in place of the number.
std::string_view FindPicture(std::string_view folder, std::string_view name);
