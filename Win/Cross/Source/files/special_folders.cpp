/*
 * Finds folders through the current user's registry values and falls back to the host's known
 * folders. A name is looked up first where the paths are plain, then where they may hold
 * environment variables. The other functions build on these lookups with JoinFolder, which passes
 * an empty folder on as empty.
 */
#include "Win/Cross/Source/files/special_folders.h"

#include <cstdlib>
#include <string>

#include "Win/Cross/Source/files/path_functions.h"
#include "engine/foundation/application/application_services.h"
#include "platform/base/file_system.h"
#include "platform/base/known_folders.h"
#include "platform/base/path.h"
#include "platform/base/registry.h"

namespace {

constexpr const char* kExplorerKey = "Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\";

CString ReadFolderValue(const char* key, const CString& name) {
    RegistryValue value;
    return ReadRegistryValue(HKEY_CURRENT_USER, CString(kExplorerKey) + key, name, value) ? value.GetText()
                                                                                          : CString();
}

// Puts the values of environment variables in place of their names, as in "%HOME%\Pictures".
CString ExpandEnvironment(const CString& text) {
    CString expanded;
    int start = 0;
    for (;;) {
        const int first = text.Find('%', start);
        const int second = first < 0 ? -1 : text.Find('%', first + 1);
        // With fewer than two percent signs left there is no name to replace, so the rest is
        // copied as it stands.
        if (second < 0) return expanded + text.Mid(start);
        expanded += text.Mid(start, first - start);
        const char* value = std::getenv(text.Mid(first + 1, second - first - 1));
        if (value) {
            expanded += value[0] == '/' ? ProgramPath(value) : CString(value);
            start = second + 1;
        } else {
            // An unknown name stays, and its closing percent sign may open the next one: in
            // "%A%HOME%" with A unknown, "%A" is copied and the search goes on at the second sign,
            // which finds HOME.
            expanded += text.Mid(first, second - first);
            start = second;
        }
    }
}

}  // namespace

CString GetShellFolderPath(const CString& name) {
    const CString chosen = ReadFolderValue("Shell Folders", name);
    if (!chosen.IsEmpty() && FolderExists(chosen)) return chosen;
    const CString chosenByUser = ExpandEnvironment(ReadFolderValue("User Shell Folders", name));
    if (!chosenByUser.IsEmpty() && FolderExists(chosenByUser)) return chosenByUser;
    return {};
}

CString GetApplicationDataFolder() {
    const CString chosen = ReadFolderValue("Shell Folders", "AppData");
    // Unlike GetShellFolderPath(), this takes the registry's folder without checking that it
    // exists.
    return chosen.IsEmpty() ? GetKnownFolder(KnownFolder::ApplicationData) : chosen;
}

CString GetScratchpadFolder() {
    CString pictures = GetShellFolderPath("My Pictures");
    // Not every user has the folder yet; it is made together with the scratch folder.
    if (pictures.IsEmpty()) pictures = GetKnownFolder(KnownFolder::Pictures);
    return pictures.IsEmpty() ? CString("C:\\Scratchpad\\") : JoinFolder(pictures, "Scratchpad");
}

CString GetSystemFolder() {
    // The empty text makes GetDriversFolder() empty and IsQuickTimeInstalled() false.
    return {};
}

CString GetDriversFolder() {
    return JoinFolder(GetSystemFolder(), "Drivers");
}

bool IsQuickTimeInstalled() {
    const CString system = GetSystemFolder();
    return !system.IsEmpty() && PathExists(JoinFolder(system, "QuickTime"), true);
}

CString GetProductName() {
    return GetLocalizedString("LumiVista", 41525);
}
