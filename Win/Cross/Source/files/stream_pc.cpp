#include "Win/Cross/Source/files/stream_pc.h"

#include <atomic>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "platform/base/file_system.h"
#include "platform/base/known_folders.h"
#include "platform/base/system_info.h"

namespace {

constexpr char kTemporaryName[] = "QZTemp";

std::atomic<std::uint32_t> temporaryFileCount = 0;

}  // namespace

CString GetTemporaryStreamPath() {
    return GetTemporaryFolder() + kTemporaryName;
}

CStreamPC::CStreamPC(const CFileSpec& spec) : m_file(std::make_unique<CFile>()) {
    CString path = spec.GetFullPath();
    if (spec.IsTempFile()) {
        m_removeWhenDestroyed = path == "*tempinc*";
        const std::uint32_t number = temporaryFileCount++;
        path = GetTemporaryStreamPath();
        // All of the user's processes share the folder, and each counts from 0.
        if (m_removeWhenDestroyed) path.AppendFormat("%u-%u", GetCurrentProcessId(), number);
    }
    OpenFile(path, spec.IsReadOnly());
}

CStreamPC::CStreamPC(std::unique_ptr<CFile> file) : m_file(std::move(file)) {}

CStreamPC::~CStreamPC() {
    if (!m_removeWhenDestroyed || !IsOK()) return;
    const CString path = m_file->GetFilePath();
    m_file.reset();
    DeleteFile(path);
}

void CStreamPC::OpenFile(const CString& path, bool readOnly) {
    FileInformation information;
    const bool exists = GetFileInformation(path, information);
    if (exists && information.isReadOnly && !readOnly) SetFileReadOnly(path, false);
    const std::uint32_t mode = !exists    ? CFile::modeCreate | CFile::modeNew | CFile::modeReadWrite
                               : readOnly ? CFile::modeRead
                                          : CFile::modeReadWrite;
    m_file->Open(path, mode | CFile::shareDenyNone);
}

std::int32_t CStreamPC::Read(void* destination, std::int32_t count) {
    if (!m_file || !destination || count <= 0) return 0;
    return static_cast<std::int32_t>(m_file->Read(destination, static_cast<std::size_t>(count)));
}

void CStreamPC::Write(const void* source, std::int32_t count) {
    if (m_file && source && count > 0) m_file->Write(source, static_cast<std::size_t>(count));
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
    if (m_file) m_file->Flush();
}

void CStreamPC::SetLength(std::int64_t length) {
    if (m_file) m_file->SetLength(static_cast<std::uint64_t>(length));
}

CFileSpec CStreamPC::GetFileSpec() const {
    return m_file ? MakeFileSpec(m_file->GetFilePath()) : CFileSpec();
}

void SetMemoryStreamLength(CStream* stream, std::int64_t length) {
    const auto file = dynamic_cast<CStreamPC*>(stream);
    if (file && file->IsOK() && file->GetFileSpec().GetFullPath().empty()) file->SetLength(length);
}
