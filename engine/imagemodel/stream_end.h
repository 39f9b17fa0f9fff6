// Tells whether a stream still holds a record whole, so that a file that was cut short invents none.
#pragma once

#include "engine/foundation/stream.h"

inline bool HasBytes(CStream& stream, std::int64_t count) {
    return stream.GetSize() - stream.Tell() >= count;
}
