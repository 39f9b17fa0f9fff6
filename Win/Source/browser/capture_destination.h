#pragma once

#include <string>

#include "engine/foundation/streams/file_spec.h"

// Where new captures go. Their names are the given one and a number.
struct CaptureDestination {
    CFileSpec folder;
    std::string name;
};
