#pragma once

#include "engine/foundation/streams/stream.h"

// Reads another stream, not owned, and throws std::runtime_error where that one ends too
// early. For records that are damaged unless they are there whole: from other streams what is missing reads
// as 0.
class CStreamStrict : public CStream {
public:
    explicit CStreamStrict(CStream& inner) : m_inner(inner) { SetBigEndian(inner.IsBigEndian()); }

    std::int32_t Read(void* destination, std::int32_t count) override;
    void Write(const void* source, std::int32_t count) override { return m_inner.Write(source, count); }
    void Seek(std::int64_t position) override { m_inner.Seek(position); }
    std::int64_t Tell() override { return m_inner.Tell(); }
    void Flush() override { m_inner.Flush(); }
    std::int64_t GetSize() override { return m_inner.GetSize(); }
    void SetLength(std::int64_t length) override { m_inner.SetLength(length); }

private:
    CStream& m_inner;
};
