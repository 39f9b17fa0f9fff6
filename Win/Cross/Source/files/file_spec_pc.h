#pragma once

#include "engine/foundation/file_spec.h"
#include "platform/base/string.h"

// What files on disk add to CFileSpec: names that every system can use, and whether a file is there.

// The characters that no file name may hold.
const CString& GetIllegalNameCharacters();
bool IsLegalName(const CString& text);
// Looks at the last name of the path.
bool HasLegalName(const CFileSpec& spec);
// Takes the illegal characters out of the name of a file and renames it. False when the name had to be
// changed and could not, or was not allowed to; a file is never replaced.
bool MakeLegalName(CFileSpec& spec, bool renameAllowed);

// Whether there is a file that can be read.
bool Exists(const CFileSpec& spec);
bool ExistsPath(const CString& path);

// The folder of the path with its backslash, and the name after it. Empty for a folder that a specification
// has no room for: cut, it would name another place.
CFileSpec MakeFileSpec(const CString& path);
