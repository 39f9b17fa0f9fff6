/*
 * Lets a program read and write anywhere in a file by working on a scratch copy. Open() fills the
 * copy, Write() and SetLength() mark it as changed, and Flush() writes all of it over the
 * original's path through a CSafeFile. Close() flushes before it gives up the copy.
 */
#include "platform/base/whole_file.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <vector>

#include "common/scope_exit.h"
#include "platform/base/host_files.h"
#include "platform/base/known_folders.h"
#include "platform/base/path.h"

namespace {

void CopyAll(CFile& source, CFile& target) {
    std::vector<std::uint8_t> part(1 << 20);
    while (const std::size_t count = source.Read(part.data(), part.size()))
        target.Write(part.data(), count);
}

}  // namespace

bool CWholeFile::IsNeededFor(const CString& path) {
    const std::string host = HostPath(path);
    // O_NONBLOCK keeps the trial from waiting, for instance on a pipe. Any other failure, such as
    // a missing file, answers false.
    const int file = Uninterrupted([&] { return open(host.c_str(), O_RDWR | O_CLOEXEC | O_NONBLOCK); });
    if (file < 0) return errno == EOPNOTSUPP;
    close(file);
    return false;
}

CWholeFile::~CWholeFile() {
    // An exception that left a destructor would end the program.
    try {
        Close();
    } catch (const CFileException&) {
        // Who has to know calls Flush().
    }
}

bool CWholeFile::Open(const CString& path, std::uint32_t, CFileException* error) {
    CFile original;
    if (!original.Open(path, modeRead, error) ||
        !CScratchFile::Open(GetTemporaryFolder(), modeReadWrite, error))
        return false;
    CopyAll(original, *this);
    SeekToBegin();
    // Flush() writes to m_path, so it has to name the original and not the scratch file. The mark
    // is cleared last because CopyAll() went through Write(), which sets it.
    m_path = original.GetFilePath();
    m_isChanged = false;
    return true;
}

void CWholeFile::Close() {
    if (IsOpen()) Flush();
    CScratchFile::Close();
}

void CWholeFile::Write(const void* source, std::size_t count) {
    m_isChanged = true;
    CScratchFile::Write(source, count);
}

void CWholeFile::SetLength(std::uint64_t length) {
    m_isChanged = true;
    CScratchFile::SetLength(length);
}

void CWholeFile::Flush() {
    if (!m_isChanged) return;
    const std::uint64_t position = GetPosition();
    // Puts the position back however Flush() ends, also when it throws. The mark is cleared after
    // Commit(), so a failed attempt leaves the changes due for the next one.
    const ScopeExit goOn([&] { Seek(static_cast<std::int64_t>(position), begin); });
    SeekToBegin();
    CSafeFile whole(m_path);
    CopyAll(*this, whole);
    whole.Commit();
    m_isChanged = false;
}
