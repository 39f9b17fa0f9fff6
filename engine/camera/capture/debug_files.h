// The names of the copies that the debug settings have a capture write beside its file.
#pragma once

#include <string_view>

#include "engine/foundation/streams/file_spec.h"

// The source's name after the prefix, with the suffix for its last three characters. Empty for a temporary
// file.
CFileSpec MakeDebugFileSpec(const CFileSpec& source, std::string_view prefix, std::string_view suffix);
// Puts the names into the camera preferences; null empties them.
void NameDebugFiles(const CFileSpec* capture);
