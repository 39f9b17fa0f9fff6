// A stream that remembers whether a write has failed, also when somebody else caught the exception. It keeps
// the underlying stream and, of a file that is open for writing, the claim on it.
#pragma once

#include <memory>

#include "engine/foundation/streams/file_spec.h"
#include "engine/foundation/streams/stream.h"
#include "engine/rawfiles/capture_file/write_claim.h"

class CWatchedStream : public CStream {
public:
    CWatchedStream(std::shared_ptr<CStream> inner, std::unique_ptr<CWriteClaim> claim)
        : m_claim(std::move(claim)), m_inner(std::move(inner)) {}

    bool HasFailed() const { return m_hasFailed; }

    std::int32_t Read(void* destination, std::int32_t count) override {
        return m_inner->Read(destination, count);
    }
    void Write(const void* source, std::int32_t count) override {
        Watch([&] { m_inner->Write(source, count); });
    }
    void Flush() override {
        Watch([&] { m_inner->Flush(); });
    }
    void SetLength(std::int64_t length) override {
        Watch([&] { m_inner->SetLength(length); });
    }
    void Seek(std::int64_t position) override { m_inner->Seek(position); }
    std::int64_t Tell() override { return m_inner->Tell(); }
    std::int64_t GetSize() override { return m_inner->GetSize(); }
    CFileSpec GetFileSpec() const override { return m_inner->GetFileSpec(); }

private:
    template <class Operation>
    void Watch(Operation operation) {
        try {
            operation();
        } catch (...) {
            m_hasFailed = true;
            throw;
        }
    }

    // Given up only after the file is closed.
    std::unique_ptr<CWriteClaim> m_claim;
    std::shared_ptr<CStream> m_inner;
    bool m_hasFailed = false;
};
