#include "platform/window/menus/accelerators.h"

#include "platform/window/desktop.h"
#include "platform/window/menus/menu.h"
#include "platform/window/messages/message.h"
#include "platform/window/resources/resource_templates.h"
#include "platform/window/resources/resources.h"
#include "platform/window/window.h"

HACCEL LoadAccelerators(std::int32_t resourceId) {
    return FindAcceleratorTemplate(resourceId);
}

static const AcceleratorEntry* FindEntry(const AcceleratorTemplate& table, WPARAM key) {
    for (const AcceleratorEntry& entry : table.entries)
        if (entry.key == key && entry.control == IsKeyDown(VK_CONTROL) &&
            entry.shift == IsKeyDown(VK_SHIFT) && entry.alt == IsKeyDown(VK_MENU))
            return &entry;
    return nullptr;
}

// Brings the popup that holds the command up to date, as opening it would, and asks whether it may be chosen.
static bool IsCommandEnabled(CWnd& window, CMenu& bar, std::uint32_t command) {
    for (int i = 0; i < bar.GetMenuItemCount(); ++i) {
        CMenu* popup = bar.GetSubMenu(i);
        if (!popup || popup->GetMenuState(command, MF_BYCOMMAND) == CMenu::noItem) continue;
        window.SendMessage(WM_INITMENUPOPUP, reinterpret_cast<WPARAM>(popup), MAKELPARAM(i, 0));
        const std::uint32_t state = bar.GetMenuState(command, MF_BYCOMMAND);
        return state == CMenu::noItem || !(state & (MF_GRAYED | MF_DISABLED));
    }
    return true;
}

bool TranslateAccelerator(CWnd* target, HACCEL accelerators, const MSG* message) {
    if (!target || !accelerators || (message->message != WM_KEYDOWN && message->message != WM_SYSKEYDOWN))
        return false;
    const AcceleratorEntry* entry = FindEntry(*accelerators, message->wParam);
    if (!entry) return false;
    const auto command = static_cast<std::uint32_t>(entry->command);
    CMenu* menu = target->GetMenu();
    // The high word tells the command from one that was chosen in a menu.
    if (!menu || IsCommandEnabled(*target, *menu, command))
        target->SendMessage(WM_COMMAND, MAKEWPARAM(command, 1));
    return true;
}
