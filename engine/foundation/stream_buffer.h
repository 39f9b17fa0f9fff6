#pragma once

#include <vector>

#include "engine/foundation/stream.h"

// Puts a memory buffer in front of another stream, so that single values cost no system call.
// The inner stream stays the caller's. Tell and Seek are meant for reading.
class CStreamBuffer : public CStream {
public:
    // A buffer size of 0 passes everything straight through.
    CStreamBuffer(std::int32_t bufferSize, CStream* inner);
    ~CStreamBuffer() override;

    std::int32_t Read(void* destination, std::int32_t count) override;
    std::int16_t Write(const void* source, std::int32_t count) override;
    void Seek(std::int64_t position) override;
    std::int64_t Tell() override;
    void Flush() override;
    std::int64_t GetSize() override;
    void SetLength(std::int64_t length) override {}

private:
    std::int32_t BufferSize() const { return static_cast<std::int32_t>(m_buffer.size()); }
    void WritePending();
    void Refill();

    CStream* m_inner;
    std::vector<std::uint8_t> m_buffer;
    std::int32_t m_position = 0;
    std::int32_t m_end = 0;
    bool m_writing = false;
};
