/*
 * Writes a window's upper left corner to an INI file as two integers and reads it back, leaving
 * the fit onto a screen to MoveWindowToStoredPosition.
 */
#include "Win/Source/framework/windows/stored_position.h"

#include "Win/Cross/Source/settings/ini_file.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Source/framework/windows/window_functions.h"

void StoredPosition::Save(const CWnd& window) const {
    LTCIniFile file(CPreferencesPC::GetUserLinksIniPath().String());
    // A minimised window isn't where the user placed it, so the position stored before stays.
    if (window.IsIconic() || !file.Load()) return;
    const CPoint corner = window.GetWindowRect().TopLeft();
    file.SetInt(section, leftKey, corner.x);
    file.SetInt(section, topKey, corner.y);
}

void StoredPosition::Restore(CWnd& window) const {
    constexpr int kNotStored = -1;
    LTCIniFile file(CPreferencesPC::GetUserLinksIniPath().String());
    if (!file.Load()) return;
    const CPoint corner(file.GetInt(section, leftKey, kNotStored), file.GetInt(section, topKey, kNotStored));
    // One missing coordinate is enough to leave the window where it is.
    if (corner.x != kNotStored && corner.y != kNotStored) MoveWindowToStoredPosition(window, corner);
}
