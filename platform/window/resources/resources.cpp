/*
 * Keeps one process-wide store of parsed resource scripts and picture contents and answers
 * look-ups from it. The first look-up or addition builds the store from the compiled files; later
 * additions take the same path and override entries with the same key. Look-ups by number hand out
 * pointers into the store, not copies.
 */
#include "platform/window/resources/resources.h"

#include "platform/window/resources/resource_script.h"

namespace {

struct Library {
    Library() { Add(GetCompiledResources()); }

    void Add(std::span<const ResourceFile> files) {
        // Scripts are collected here first, so a throw from the reader leaves the numbered tables
        // as they were.
        ResourceSet added;
        for (const ResourceFile& file : files) {
            if (file.name.ends_with(".rc")) {
                ReadResourceScript(file.name, file.content, added);
            } else if (const std::size_t dot = file.name.rfind('.'); dot != std::string_view::npos) {
                // "icons/110.svg" gets the key "icons/110". Only a view is stored, so the content
                // must outlive the library.
                pictures.insert_or_assign(std::string(file.name.substr(0, dot)), file.content);
            }
        }
        TakeOver(added.strings, resources.strings);
        TakeOver(added.dialogs, resources.dialogs);
        TakeOver(added.menus, resources.menus);
        TakeOver(added.accelerators, resources.accelerators);
        TakeOver(added.toolbars, resources.toolbars);
    }

    template <typename Map>
    static void TakeOver(Map& added, Map& all) {
        // Moves over only the numbers that `added` lacks: {5: new} and {5: old, 7: x} give {5:
        // new, 7: x}. Nodes keep their addresses, so earlier pointers hold unless their entry was
        // replaced.
        added.merge(all);
        all = std::move(added);
    }

    ResourceSet resources;
    std::map<std::string, std::string_view> pictures;
};

Library& GetLibrary() {
    static Library library;
    return library;
}

template <typename Map>
const typename Map::mapped_type* Find(const Map& map, std::int32_t id) {
    const auto found = map.find(id);
    return found == map.end() ? nullptr : &found->second;
}

}  // namespace

const DialogTemplate* FindDialogTemplate(std::int32_t id) {
    return Find(GetLibrary().resources.dialogs, id);
}

const MenuTemplate* FindMenuTemplate(std::int32_t id) {
    return Find(GetLibrary().resources.menus, id);
}

const AcceleratorTemplate* FindAcceleratorTemplate(std::int32_t id) {
    return Find(GetLibrary().resources.accelerators, id);
}

const ToolbarTemplate* FindToolbarTemplate(std::int32_t id) {
    return Find(GetLibrary().resources.toolbars, id);
}

const std::string* FindString(std::int32_t id) {
    return Find(GetLibrary().resources.strings, id);
}

CString GetResourceString(std::int32_t id, const char* defaultText) {
    const std::string* found = FindString(id);
    // An existing but empty text still wins over the default.
    return found ? CString(*found) : CString(defaultText);
}

void AddResourceFiles(std::span<const ResourceFile> files) {
    GetLibrary().Add(files);
}

std::string_view FindPicture(std::string_view folder, std::string_view name) {
    const auto& pictures = GetLibrary().pictures;
    const auto found = pictures.find(std::string(folder) + "/" + std::string(name));
    return found == pictures.end() ? std::string_view() : found->second;
}

std::string_view FindPicture(std::string_view folder, std::int32_t id) {
    return FindPicture(folder, std::to_string(id));
}
