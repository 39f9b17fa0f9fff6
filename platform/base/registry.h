// The registry: settings that last, as named values under keys, which are paths such as Software\Name below
// one of three roots. Names are found in any letter case. Each root is a readable text file among the user's
// settings; several processes may read and write at the same time. Functions that return false set the last
// error.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/base/string.h"

enum RegistryRoot { HKEY_CLASSES_ROOT, HKEY_CURRENT_USER, HKEY_LOCAL_MACHINE };

enum RegistryType : std::uint32_t {
    REG_NONE = 0,
    REG_SZ = 1,
    REG_EXPAND_SZ = 2,
    REG_BINARY = 3,
    REG_DWORD = 4,
    REG_DWORD_BIG_ENDIAN = 5,
    REG_LINK = 6,
    REG_MULTI_SZ = 7,
    REG_RESOURCE_LIST = 8,
    REG_FULL_RESOURCE_DESCRIPTOR = 9,
};

struct RegistryValue {
    CString name;  // empty for the key's default value
    RegistryType type = REG_NONE;
    std::string data;  // the bytes as they were written; texts with the zero at their end

    static RegistryValue Text(const CString& name, const CString& text) {
        return {name, REG_SZ, text.String() + '\0'};
    }
    // Up to the first zero.
    CString GetText() const { return data.c_str(); }
};

struct RegistryKeyContents {
    std::vector<RegistryValue> values;
    std::vector<CString> keys;  // one level, names only
};

// False when there is no such key.
bool ReadRegistryKey(RegistryRoot root, const CString& key, RegistryKeyContents& contents);
bool ReadRegistryValue(RegistryRoot root, const CString& key, const CString& name, RegistryValue& value);

// The folder of these files.
CString GetRegistryFolder();

// These return when the change is on the disk. Writing makes the key, and those above it.
bool WriteRegistryValue(RegistryRoot root, const CString& key, const RegistryValue& value);
bool RemoveRegistryValue(RegistryRoot root, const CString& key, const CString& name);
// With everything below it.
bool RemoveRegistryKey(RegistryRoot root, const CString& key);
