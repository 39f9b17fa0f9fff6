/*
 * Keeps the bytes of a stream in a vector, with one position that reading and writing share.
 */
#pragma once

#include <vector>

#include "engine/foundation/streams/stream.h"

// A stream over memory of its own, which grows as it is written.
class CStreamMemory : public CStream {
public:
    CStreamMemory() = default;
    // The position starts at 0, so a first Write replaces these bytes instead of adding to them.
    explicit CStreamMemory(std::vector<std::uint8_t> bytes) : m_bytes(std::move(bytes)) {}

    std::int32_t Read(void* destination, std::int32_t count) override;
    void Write(const void* source, std::int32_t count) override;
    void Seek(std::int64_t position) override;
    std::int64_t Tell() override { return m_position; }
    void Flush() override {}
    std::int64_t GetSize() override { return static_cast<std::int64_t>(m_bytes.size()); }
    void SetLength(std::int64_t length) override;

    // The reference is to the stream's own vector: it ends with the stream, and a Write that grows
    // the vector can move the data.
    const std::vector<std::uint8_t>& GetBytes() const { return m_bytes; }

private:
    std::vector<std::uint8_t> m_bytes;
    std::int64_t m_position = 0;
};
