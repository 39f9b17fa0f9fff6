/*
 * Adds up the bytes it is given, keeps none and returns 0.
 */
#include "engine/foundation/stream_null.h"

std::int16_t CStreamNull::Write(const void* source, std::int32_t count) {
    m_byteCount += count;
    return 0;
}
