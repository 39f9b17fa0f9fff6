// Where files of a picture's size are put while they are worked on.
#pragma once

#include "engine/foundation/streams/file_spec.h"

// Asks the stream factory for a new temporary file, which is gone with its stream.
inline constexpr const char* kNewTemporaryFilePattern = "*tempinc*";

// On the volume of the file that is to be made, where there is room for it; elsewhere there may be none.
// Without a file it lies with the program's own.
inline CFileSpec GetTemporaryBeside(const CFileSpec& file) {
    CFileSpec temporary(kNewTemporaryFilePattern, 0, 0, false, 0, 0);
    temporary.SetPath(file.GetPath());
    return temporary;
}

// For what a file of this size is made from, which is as large. Beside that file, unless its disk has room
// for one of them only.
CFileSpec GetTemporaryFor(const CFileSpec& file, double bytes);
// Whether there is room for both.
bool HasRoomForPicture(const CFileSpec& file, double bytes, bool needsTemporary);
