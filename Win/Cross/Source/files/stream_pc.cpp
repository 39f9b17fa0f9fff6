/*
 * Reads and writes files for the engine's streams, and keeps a thread responsive while a disk is
 * slow. CStreamPC picks the file: a named one, the shared temporary one or a scratch file. Its
 * writes and flushes pass through RunWithService(), which runs them directly or hands them to the
 * thread's current CServiceDuringFlush. That object's writer thread does the work while the
 * calling thread serves and waits.
 */
#include "Win/Cross/Source/files/stream_pc.h"

#include <chrono>
#include <future>
#include <utility>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "common/clock.h"
#include "common/scope_exit.h"
#include "common/scoped_value.h"
#include "engine/foundation/streams/temporary_file.h"
#include "platform/base/file_system.h"
#include "platform/base/known_folders.h"
#include "platform/base/whole_file.h"

namespace {

constexpr char kTemporaryName[] = "QZTemp";
constexpr std::chrono::milliseconds kPauseOfService{20};
constexpr std::uint64_t kLongestWithoutService = 50;

// Each thread has its own. Objects nest through m_former, so they must be destroyed on the thread
// that made them, the last one first.
thread_local CServiceDuringFlush* s_service = nullptr;

// A disk may stand still at any block.
void RunWithService(std::function<void()> work) {
    s_service ? s_service->Run(std::move(work)) : work();
}

std::unique_ptr<CFile> OpenScratchFile(const CString& folder) {
    auto file = std::make_unique<CScratchFile>();
    // The system's folder is used when none is given or the given one refuses the file. If that
    // fails too, the stream exists but IsOK() is false.
    if (folder.IsEmpty() || !file->Open(folder)) file->Open(GetTemporaryFolder());
    return file;
}

}  // namespace

CString GetTemporaryStreamPath() {
    return GetTemporaryFolder() + kTemporaryName;
}

CStreamPC::CStreamPC(const CFileSpec& spec) : m_file(std::make_unique<CFile>()) {
    if (spec.GetName() == kNewTemporaryFilePattern) {
        m_file = OpenScratchFile(spec.GetPath());
    } else {
        OpenFile(spec.IsTempFile() ? GetTemporaryStreamPath() : CString(spec.GetFullPath()),
                 spec.IsReadOnly());
    }
}

CStreamPC::CStreamPC(std::unique_ptr<CFile> file) : m_file(std::move(file)) {}

void CStreamPC::OpenFile(const CString& path, bool readOnly) {
    FileInformation information;
    const bool exists = GetFileInformation(path, information);
    if (exists && information.isReadOnly && !readOnly) SetFileReadOnly(path, false);
    const std::uint32_t mode = readOnly  ? CFile::modeRead
                               : !exists ? CFile::modeCreate | CFile::modeNew | CFile::modeReadWrite
                                         : CFile::modeReadWrite;
    const bool isOpen = m_file->Open(path, mode | CFile::shareDenyNone);
    // A new file opens everywhere, but not everywhere again.
    const bool mayNeedWholeFile = !readOnly && isOpen != exists;
    // Two outcomes lead to this question: an existing file that did not open, and a missing one
    // that was made. An existing file that opened needs no replacement.
    if (!mayNeedWholeFile || !CWholeFile::IsNeededFor(path)) return;
    m_file = std::make_unique<CWholeFile>();
    m_file->Open(path, mode);
}

std::int32_t CStreamPC::Read(void* destination, std::int32_t count) {
    if (!m_file || !destination || count <= 0) return 0;
    return static_cast<std::int32_t>(m_file->Read(destination, static_cast<std::size_t>(count)));
}

void CStreamPC::Write(const void* source, std::int32_t count) {
    if (!m_file || !source || count <= 0) return;
    RunWithService([&] { m_file->Write(source, static_cast<std::size_t>(count)); });
}

void CStreamPC::Seek(std::int64_t position) {
    if (m_file) m_file->Seek(position, CFile::begin);
}

std::int64_t CStreamPC::Tell() {
    return m_file ? static_cast<std::int64_t>(m_file->GetPosition()) : -1;
}

std::int64_t CStreamPC::GetSize() {
    return m_file ? static_cast<std::int64_t>(m_file->GetLength()) : -1;
}

void CStreamPC::Flush() {
    if (m_file) RunWithService([this] { m_file->Flush(); });
}

void CStreamPC::SetLength(std::int64_t length) {
    if (m_file) m_file->SetLength(static_cast<std::uint64_t>(length));
}

CFileSpec CStreamPC::GetFileSpec() const {
    return m_file ? MakeFileSpec(m_file->GetFilePath()) : CFileSpec();
}

CServiceDuringFlush::CServiceDuringFlush(std::function<void()> serve)
    : m_serve(std::move(serve)), m_former(std::exchange(s_service, this)) {}

CServiceDuringFlush::~CServiceDuringFlush() {
    s_service = m_former;
}

void CServiceDuringFlush::Run(std::function<void()> work) {
    // What is served may store something itself.
    const ScopedValue serving(s_service, nullptr);
    std::packaged_task<void()> task(std::move(work));
    std::future<void> done = task.get_future();
    {
        const std::lock_guard lock(m_mutex);
        m_task = std::move(task);
    }
    // The writer checks m_task under the lock before it sleeps, so a task set before it waits is
    // not missed.
    m_hasTask.notify_one();
    // It uses what the caller has.
    const ScopeExit finish([&] {
        // If serving throws, the work may still be using the caller's variables, so leaving has to
        // wait for it. After get() the future is no longer valid and there is nothing to wait for.
        if (done.valid()) done.wait();
    });
    bool isServed = false;
    // A write of 70 ms is served after about 20, 40 and 60 ms, if serving itself takes hardly any
    // time.
    while (done.wait_for(kPauseOfService) != std::future_status::ready) {
        m_serve();
        isServed = true;
    }
    // Writes shorter than 20 ms would never be served above. In a row of 10 ms writes, this serves
    // once 50 ms have passed since the last time.
    if (!isServed && GetTickCount64() - m_lastService >= kLongestWithoutService) {
        m_serve();
        isServed = true;
    }
    if (isServed) m_lastService = GetTickCount64();
    done.get();
}

void CServiceDuringFlush::WriteBesideService(const std::stop_token& end) {
    std::unique_lock lock(m_mutex);
    // A request to stop ends the loop only when no task is left.
    while (m_hasTask.wait(lock, end, [this] { return m_task.valid(); })) {
        // Taking the task out leaves m_task empty, so it runs once. What it throws is kept for
        // get() in Run() and does not end this thread.
        std::packaged_task<void()> task = std::exchange(m_task, {});
        lock.unlock();
        task();
        lock.lock();
    }
}

void SetMemoryStreamLength(CStream* stream, std::int64_t length) {
    const auto file = dynamic_cast<CStreamPC*>(stream);
    // A null stream or one of another class fails the cast and is left alone.
    if (file && file->IsOK() && file->GetFileSpec().GetFullPath().empty()) file->SetLength(length);
}
