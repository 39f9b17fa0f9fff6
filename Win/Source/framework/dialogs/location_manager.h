#pragma once

#include <cstdint>
#include <map>

#include "platform/base/string.h"

// Which dialog a remembered folder belongs to. The numbers are stored in "UserLinks.ini".
using LocationId = std::int32_t;
constexpr LocationId kNoLocation = -1;

// The folder in which each file dialog was last used. There is one; for the main thread.
class CLocationManager {
public:
    static CLocationManager& Get();

    // At the program's start and end.
    void Load();
    void Save() const;

    // Ends in a backslash; empty when there is none, or the folder isn't there. It is remembered all the
    // same: its disk may come back.
    CString GetLocation(LocationId id) const;
    // Of a file's path it keeps the folder. False for one that doesn't exist, and the former one stays.
    bool SetLocation(LocationId id, const CString& path);
    void Clear() { m_folders.clear(); }

private:
    std::map<LocationId, CString> m_folders;
};
