#pragma once

#include "engine/foundation/streams/file_spec.h"
#include "platform/base/string.h"

// What files on disk add to CFileSpec, and the names that the user gives to new ones.

// The characters that other systems have no room for in a name. Files that are there may have them all the
// same.
const CString& GetIllegalNameCharacters();
bool IsLegalName(const CString& text);

// Whether there is a file that can be read.
bool Exists(const CFileSpec& spec);
bool ExistsPath(const CString& path);

// The folder of the path with its backslash, and the name after it. Empty for a folder that a CFileSpec has
// no room for: cut, it would name another place.
CFileSpec MakeFileSpec(const CString& path);
