#pragma once

#include "engine/foundation/streams/stream.h"

// Reads and writes inside a block of memory, not owned. Unlike every other stream it is
// little-endian unless its user says otherwise.
class CStreamDirectMemory : public CStream {
public:
    CStreamDirectMemory(void* block, std::uint32_t blockSize);

    // All or nothing: a read that goes past the end of the block moves nothing.
    std::int32_t Read(void* destination, std::int32_t count) override;
    // Throws std::runtime_error when the bytes don't fit into the block.
    void Write(const void* source, std::int32_t count) override;
    void Seek(std::int64_t position) override;
    std::int64_t Tell() override { return m_position; }
    void Flush() override {}
    std::int64_t GetSize() override { return m_blockSize; }
    void SetLength(std::int64_t length) override {}

private:
    bool Fits(std::int32_t count) const;

    std::uint8_t* m_block;
    std::uint32_t m_position = 0;
    std::uint32_t m_blockSize;
};
