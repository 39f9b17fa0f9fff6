#pragma once

// Small services of the shell that need nothing of the application object but its existence.

#include <cstdint>

#include "platform/base/string.h"

// The menu items of the user's neutralization presets take their commands from this range.
constexpr std::int32_t kFirstNeutralisationCommand = 13525;
constexpr std::int32_t kLastNeutralisationCommand = 16024;

// Lists the presets below "Create Preset..." in the main menu. False without that menu.
bool BuildNeutralisationMenu();
// Only the commands that the menu has now.
bool IsNeutralisationCommand(std::int32_t id);
// The index among the preferences' presets; -1 for any other command.
std::int32_t GetNeutralisationOfCommand(std::int32_t id);

// The folder of a memory card that a camera has written to last; the root when there is none.
CString FindNewestDcimFolder(const CString& root);
// A path that leads nowhere becomes the stored one on the program's own drive. True when it was left alone.
bool RelocatePathToApplicationDrive(const CString& storedPath, CString& path);
// An entry of the message catalogue.
CString GetStringListEntry(std::int32_t group, std::int32_t number, const char* defaultText);
// From "QZ.ini" among the user's settings.
CString GetDiagnosticSetting(const char* section, const char* key, const char* defaultText);
