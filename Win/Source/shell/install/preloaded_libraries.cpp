/*
 * Loads the libraries that an ini file lists and keeps them in a list that lasts as long as the
 * process.
 */
#include "Win/Source/shell/install/preloaded_libraries.h"

#include <list>

#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Cross/Source/settings/ini_file.h"
#include "platform/base/library.h"

int PreloadSystemLibraries(const CString& applicationFolder) {
    constexpr const char* section = "PreloadDLLS";
    // Never destroyed, so that no library goes while the process may still use it.
    static auto& libraries = *new std::list<CLibrary>;
    LTCIniFile list((applicationFolder + "Misc\\qzvm.ini").String());
    if (!list.Load()) return 0;
    int count = 0;
    for (const std::string& name : list.GetSection(section, false)) {
        if (list.GetInt(section, name.c_str(), 0) == 0) continue;
        // A name with a drive, such as "C:\a.dll", is used as it stands, while "a.dll" is looked
        // for in the application's folder.
        const CString path = GetPathDrive(name).IsEmpty() ? applicationFolder + name : CString(name);
        // A failed load isn't counted, and the loop goes on with the next name.
        if (libraries.emplace_back().Load(path)) ++count;
    }
    return count;
}
