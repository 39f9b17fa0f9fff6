#pragma once

#include "engine/foundation/streams/stream.h"

// Counts the bytes written to it and keeps none: it measures records.
class CStreamNull : public CStream {
public:
    std::int32_t Read(void* destination, std::int32_t count) override { return 0; }
    void Write(const void* source, std::int32_t count) override;
    void Seek(std::int64_t position) override { m_byteCount = position; }
    std::int64_t Tell() override { return m_byteCount; }
    void Flush() override {}
    std::int64_t GetSize() override { return m_byteCount; }
    void SetLength(std::int64_t length) override {}

private:
    std::int64_t m_byteCount = 0;
};
