/*
 * Adds up byte counts and never touches the source.
 */
#include "engine/foundation/streams/stream_null.h"

void CStreamNull::Write(const void* source, std::int32_t count) {
    m_byteCount += count;
}
