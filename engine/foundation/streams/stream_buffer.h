#pragma once

#include <vector>

#include "engine/foundation/streams/stream.h"

// Puts a memory buffer in front of another stream, so that single values cost no system call.
// The inner stream is not owned. Tell and Seek are meant for reading; who changes from reading to
// writing goes on at the inner stream's position.
//
// Flush after writing: it brings the data to the disk and lets the errors of the inner stream through. The
// destructor hands over what is left, but doesn't wait for the disk and can only log what goes wrong.
class CStreamBuffer : public CStream {
public:
    // A buffer size of 0 passes everything straight through.
    CStreamBuffer(std::int32_t bufferSize, CStream* inner);
    ~CStreamBuffer() override;

    std::int32_t Read(void* destination, std::int32_t count) override;
    void Write(const void* source, std::int32_t count) override;
    void Seek(std::int64_t position) override;
    std::int64_t Tell() override;
    void Flush() override;
    std::int64_t GetSize() override;
    void SetLength(std::int64_t length) override {}

private:
    std::int32_t BufferSize() const { return static_cast<std::int32_t>(m_buffer.size()); }
    std::int32_t TakeFromBuffer(std::uint8_t* destination, std::int32_t count);
    std::int32_t ReadInner(void* destination, std::int32_t count);
    void Append(const std::uint8_t* source, std::int32_t count);
    void WritePending();

    CStream* m_inner;
    std::vector<std::uint8_t> m_buffer;
    std::int32_t m_position = 0;
    std::int32_t m_end = 0;
    bool m_writing = false;
};
