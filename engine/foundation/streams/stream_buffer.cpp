/*
 * Collects small reads and writes in m_buffer and passes them to the inner stream in larger
 * pieces. One buffer serves both directions, and m_writing tells which. While reading, the bytes
 * from m_position to m_end are still to be handed out, and the inner stream already stands behind
 * them; while writing, the bytes from 0 to m_end still wait for it. Read and Seek therefore hand
 * over waiting bytes before they rely on the inner position.
 */
#include "engine/foundation/streams/stream_buffer.h"

#include <algorithm>
#include <cstring>
#include <exception>

#include "engine/foundation/application/application_services.h"

CStreamBuffer::CStreamBuffer(std::int32_t bufferSize, CStream* inner)
    : m_inner(inner), m_buffer(std::max(bufferSize, 0)) {
    // Values are converted in this object and the inner stream sees only bytes. Its order is
    // copied once, so a later change there doesn't reach this one.
    SetBigEndian(!inner || inner->IsBigEndian());
}

CStreamBuffer::~CStreamBuffer() {
    if (!m_writing) return;
    // An exception that left the destructor would end the program. The inner stream must still
    // exist here.
    try {
        WritePending();
    } catch (const std::exception& failure) {
        DebugLog(kDebugLogAlways, "Buffered data could not be written: %s", failure.what());
    } catch (...) {
        DebugLog(kDebugLogAlways, "Buffered data could not be written");
    }
}

std::int32_t CStreamBuffer::Read(void* destination, std::int32_t count) {
    if (BufferSize() == 0) return m_inner->Read(destination, count);
    if (m_writing) WritePending();
    m_writing = false;

    auto* target = static_cast<std::uint8_t*>(destination);
    std::int32_t done = TakeFromBuffer(target, count);
    if (done >= count) return done;
    // A remainder of at least the buffer's size goes straight to the destination, which saves a
    // copy.
    if (count - done >= BufferSize()) return done + ReadInner(target + done, count - done);

    m_end = ReadInner(m_buffer.data(), BufferSize());
    return done + TakeFromBuffer(target + done, count - done);
}

std::int32_t CStreamBuffer::TakeFromBuffer(std::uint8_t* destination, std::int32_t count) {
    count = std::clamp(count, 0, m_end - m_position);
    if (count == 0) return 0;
    std::memcpy(destination, m_buffer.data() + m_position, count);
    m_position += count;
    return count;
}

// Empties the buffer. Asks only for what is there: some streams return nothing when they are asked for more.
std::int32_t CStreamBuffer::ReadInner(void* destination, std::int32_t count) {
    m_position = 0;
    m_end = 0;
    const std::int64_t left = m_inner->GetSize() - m_inner->Tell();
    if (left <= 0) return 0;
    return m_inner->Read(destination, static_cast<std::int32_t>(std::min<std::int64_t>(count, left)));
}

void CStreamBuffer::Write(const void* source, std::int32_t count) {
    if (BufferSize() == 0) return m_inner->Write(source, count);
    if (!m_writing) {
        m_position = 0;
        m_end = 0;
        m_writing = true;
    }
    const auto* bytes = static_cast<const std::uint8_t*>(source);
    // With a buffer of 8 that holds 6 bytes, a write of 20 adds 2, then 8, then 8, each followed
    // by a write of 8 to the inner stream; the last 2 stay in the buffer.
    while (count > BufferSize() - m_end) {
        const std::int32_t room = BufferSize() - m_end;
        Append(bytes, room);
        WritePending();
        bytes += room;
        count -= room;
    }
    Append(bytes, count);
}

void CStreamBuffer::Append(const std::uint8_t* source, std::int32_t count) {
    if (count <= 0) return;
    std::memcpy(m_buffer.data() + m_end, source, count);
    m_end += count;
}

// The buffer is empty afterwards, also when the inner stream threw: a second try would write at another
// place.
void CStreamBuffer::WritePending() {
    const std::int32_t pending = m_end;
    m_position = 0;
    m_end = 0;
    if (pending > 0) m_inner->Write(m_buffer.data(), pending);
}

void CStreamBuffer::Seek(std::int64_t position) {
    if (m_writing) WritePending();
    m_writing = false;
    // The inner stream stands at the window's end: with it at 4096 and m_end at 1024 the window
    // starts at 3072, and Seek(3100) only sets m_position to 28.
    const std::int64_t windowStart = Tell() - m_position;
    if (position >= windowStart && position < windowStart + m_end) {
        m_position = static_cast<std::int32_t>(position - windowStart);
        return;
    }
    m_inner->Seek(position);
    m_position = 0;
    m_end = 0;
}

std::int64_t CStreamBuffer::Tell() {
    return m_writing ? m_inner->Tell() + m_end : m_inner->Tell() + m_position - m_end;
}

void CStreamBuffer::Flush() {
    if (m_writing) WritePending();
    m_inner->Flush();
}

std::int64_t CStreamBuffer::GetSize() {
    // Waiting bytes past the inner stream's end count only after WritePending has handed them
    // over.
    return m_inner->GetSize();
}
