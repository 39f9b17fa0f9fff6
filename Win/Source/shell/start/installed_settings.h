#pragma once

#include "platform/base/string.h"

class CPreferencesPC;

// What the installer and programs in other languages left, and the preferences take over. The installer
// writes its part into "Misc\Misc.ini" of the program's folder; without that file there is nothing to take
// over.
CString GetInstallerIniPath();

// Captures go to the folder that was chosen at installation. True when it has become the preferences' folder.
bool InitScratchFolder(CPreferencesPC& preferences, const CString& installerIniPath);

// Copies the user's presets out of folders with German, Italian and French names into those that the program
// reads now. Once, unless it is forced to.
void CollectLanguagePresets(const CString& installerIniPath, bool force = false);

// The order system has a folder among the settings when it is installed.
void SetOrderSystemFolder(CPreferencesPC& preferences);
