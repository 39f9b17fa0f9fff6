// Reads resource scripts: the text form in which dialogs, menus, accelerators, tool bars and texts are
// written, one line for each control, menu item or text. The build uses it to refuse a faulty script, the
// library to look things up.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <unordered_map>

#include "platform/window/resources/resource_templates.h"

struct ResourceSet {
    std::unordered_map<std::int32_t, std::string> strings;
    std::map<std::int32_t, DialogTemplate> dialogs;
    std::map<std::int32_t, MenuTemplate> menus;
    std::map<std::int32_t, AcceleratorTemplate> accelerators;
    std::map<std::int32_t, ToolbarTemplate> toolbars;
};

// Adds what the script holds. Throws std::runtime_error with file name, line and reason at the first fault; a
// number that is there already with another content is one.
void ReadResourceScript(std::string_view fileName, std::string_view script, ResourceSet& resources);
