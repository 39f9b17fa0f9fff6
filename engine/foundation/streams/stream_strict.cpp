/*
 * Throws when the inner stream returns fewer bytes than were asked for.
 */
#include "engine/foundation/streams/stream_strict.h"

#include <stdexcept>

std::int32_t CStreamStrict::Read(void* destination, std::int32_t count) {
    if (m_inner.Read(destination, count) < count) throw std::runtime_error("The data end too early.");
    return count;
}
