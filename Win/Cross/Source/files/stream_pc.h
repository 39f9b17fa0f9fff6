#pragma once

#include <condition_variable>
#include <cstdint>
#include <functional>
#include <future>
#include <memory>
#include <mutex>
#include <thread>

#include "engine/foundation/streams/file_spec.h"
#include "engine/foundation/streams/stream.h"
#include "platform/base/file.h"

// A stream on a file. Errors come as CFileException, also from a stream whose file could not be opened.
// Flush brings the data to the disk; without it a failing disk may go unnoticed when the stream is destroyed.
class CStreamPC : public CStream {
public:
    // Makes a file that is missing. The names "*temp*" and "*tempinc*" stand for a temporary file: one that
    // stays and is shared by all, and a new one that is gone with the stream. The latter lies in the
    // specification's folder, if that has one and takes new files.
    explicit CStreamPC(const CFileSpec& spec);
    explicit CStreamPC(std::unique_ptr<CFile> file);

    bool IsOK() const override { return m_file && m_file->IsOpen(); }

    std::int32_t Read(void* destination, std::int32_t count) override;
    void Write(const void* source, std::int32_t count) override;
    void Seek(std::int64_t position) override;
    // Both return -1 when there is no file.
    std::int64_t Tell() override;
    std::int64_t GetSize() override;
    void Flush() override;
    void SetLength(std::int64_t length) override;
    // Empty for a file in memory.
    CFileSpec GetFileSpec() const override;

private:
    void OpenFile(const CString& path, bool readOnly);

    std::unique_ptr<CFile> m_file;
};

// While it exists, the thread that has made it calls the function again and again as long as a slow disk
// takes what a stream writes: a photographer goes on typing and shooting meanwhile.
class CServiceDuringFlush {
public:
    explicit CServiceDuringFlush(std::function<void()> serve);
    ~CServiceDuringFlush();
    CServiceDuringFlush(const CServiceDuringFlush&) = delete;
    CServiceDuringFlush& operator=(const CServiceDuringFlush&) = delete;

    // In a thread of its own. Throws what the work has thrown.
    void Run(std::function<void()> work);

private:
    void WriteBesideService(const std::stop_token& end);

    const std::function<void()> m_serve;
    CServiceDuringFlush* const m_former;
    std::uint64_t m_lastService = 0;
    std::mutex m_mutex;
    std::condition_variable_any m_hasTask;
    std::packaged_task<void()> m_task;
    // The last one: it uses the others.
    std::jthread m_writer{[this](const std::stop_token& end) { WriteBesideService(end); }};
};

// Cuts or extends a stream on a file in memory; leaves all others alone.
void SetMemoryStreamLength(CStream* stream, std::int64_t length);

// The file behind the name "*temp*".
CString GetTemporaryStreamPath();
