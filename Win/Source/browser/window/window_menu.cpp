/*
 * Maintains a list of windows below the Rearrange All command, finding the menu afresh by that
 * command on each call. The separator above the list is made with the first item and goes with the
 * last. Once the program is quitting, no menu is returned and ListInWindowMenu does nothing.
 */
#include "Win/Source/browser/window/window_menu.h"

#include "Win/Source/framework/windows/menu_functions.h"
#include "Win/Source/shell/commands/command_ids.h"
#include "engine/foundation/application/application_services.h"
#include "platform/window/application.h"
#include "platform/window/window.h"

namespace {

CMenu* GetWindowMenu() {
    return IsAppQuitting() ? nullptr : FindTopPopupOfCommand(nullptr, kCommandRearrangeAll);
}

bool IsSeparator(const CMenu& menu, int position) {
    return position < menu.GetMenuItemCount() && menu.GetMenuItemID(position) == 0;
}

}  // namespace

void ListInWindowMenu(std::int32_t command, CString title, WindowListPlace place) {
    CMenu* menu = GetWindowMenu();
    if (!menu) return;
    // A single ampersand in a menu text would underline the next letter instead of being shown.
    title.Replace("&", "&&");
    if (IsInWindowMenu(command)) {
        MenuSetItemText(menu, command, title, MF_BYCOMMAND);
    } else {
        const int separator = MenuFindCommandPos(menu, kCommandRearrangeAll) + 1;
        if (!IsSeparator(*menu, separator)) menu->InsertMenu(separator, MF_BYPOSITION | MF_SEPARATOR);
        // First means directly below the separator, Last the end of the menu.
        const int position = place == WindowListPlace::First ? separator + 1 : menu->GetMenuItemCount();
        menu->InsertMenu(position, MF_BYPOSITION, command, title);
    }
    AfxGetMainWnd()->DrawMenuBar();
}

void RemoveFromWindowMenu(std::int32_t command) {
    if (!IsInWindowMenu(command)) return;
    CMenu& menu = *GetWindowMenu();
    menu.RemoveMenu(command, MF_BYCOMMAND);
    const int last = menu.GetMenuItemCount() - 1;
    // A separator in last place has no listed windows left below it.
    if (IsSeparator(menu, last)) menu.RemoveMenu(last, MF_BYPOSITION);
    AfxGetMainWnd()->DrawMenuBar();
}

bool IsInWindowMenu(std::int32_t command) {
    return command > 0 && MenuFindCommandPos(GetWindowMenu(), command) >= 0;
}
