// Makes the program known to the user's desktop, so that its files open from the file manager.
#pragma once

#include "platform/base/string.h"

struct DesktopEntry {
    CString id;  // names the files that are written: "lumivista"
    CString name;
    CString programPath;
    int programIcon = 0;

    CString mimeType;  // "image/x-lumivista-raw"
    CString fileDescription;
    CString extension;  // ".qvx"
    int fileIcon = 0;
};

// Writes the menu entry, the MIME type and their icons into the user's data folder, where they aren't there
// already. False when a file could not be written.
bool InstallDesktopEntry(const DesktopEntry& entry);
// Takes them away again, and the viewer's entry too. False when a file has stayed.
bool RemoveDesktopEntry(const DesktopEntry& entry);
// Has the desktop open the entry's files with that program from now on. False when the desktop has no way to
// be told.
bool SetDefaultViewer(const DesktopEntry& entry, const CString& viewerPath);
