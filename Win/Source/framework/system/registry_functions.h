#pragma once

#include "platform/base/registry.h"

// Single texts of the registry, and what the program writes or looks up there. Names are empty for a key's
// default value. CRegKey (Win/Source/framework/system/reg_key.h) knows the other types.

// False, and an empty text, when there is no such value.
bool ReadRegistryString(RegistryRoot root, const CString& subKey, const CString& valueName, CString& text);
// Makes the key when it is missing.
bool WriteRegistryString(RegistryRoot root, const CString& subKey, const CString& valueName,
                         const CString& text);

// The extension with or without its dot. Nothing is written when a text is empty or the icon's index is -1;
// the index itself is not kept.
bool RegisterFileExtension(const CString& extension, const CString& typeName, const CString& description,
                           int iconIndex);

// Whether the user chose other colours and fonts than the system's own.
bool IsNonStandardAppearance();
