#include "engine/devices/scanner/scanner_files.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>

#include "engine/foundation/streams/stream_factory.h"

CScannerLog::CScannerLog() = default;
CScannerLog::CScannerLog(CScannerLog&&) noexcept = default;
CScannerLog& CScannerLog::operator=(CScannerLog&&) noexcept = default;
CScannerLog::~CScannerLog() = default;

CScannerLog::CScannerLog(const CFileSpec& file) {
    if (!gStreamFactory) return;
    std::unique_ptr<CStream> stream = gStreamFactory->OpenFileStream(file);
    if (!stream->IsOK()) return;
    stream->Seek(stream->GetSize());
    m_stream = std::move(stream);
}

void CScannerLog::Print(const char* format, ...) {
    if (!m_stream) return;
    char text[512];
    std::va_list arguments;
    va_start(arguments, format);
    const int length = std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    Write({text, static_cast<std::size_t>(std::clamp<int>(length, 0, sizeof text - 1))});
}

void CScannerLog::Write(std::string_view text) {
    try {
        if (m_stream) m_stream->Write(text.data(), static_cast<std::int32_t>(text.size()));
    } catch (...) {
        m_stream.reset();
    }
}

CFileSpec GetFileInFolder(CFileSpec folder, std::string_view name) {
    folder.AppendToName(name);
    return folder;
}

CFileSpec GetFirmwareFileSpec(const std::string& name) {
    const std::string path = gStreamFactory ? gStreamFactory->GetFirmwarePath(name) : name;
    const std::size_t nameStart = path.find_last_of('\\') + 1;
    CFileSpec file;
    file.SetPath(path.substr(0, nameStart));
    file.SetName(path.substr(nameStart));
    return file;
}

std::optional<std::string> ReadScannerFile(const CFileSpec& file) {
    constexpr std::int64_t largestFile = 64 << 20;
    if (!gStreamFactory || !gStreamFactory->FileExists(file)) return std::nullopt;
    CFileSpec readOnly = file;
    readOnly.SetReadOnly(true);
    const std::unique_ptr<CStream> stream = gStreamFactory->OpenFileStream(readOnly);
    const std::int64_t size = stream->IsOK() ? stream->GetSize() : -1;
    if (size < 0 || size > largestFile) return std::nullopt;
    std::string bytes(static_cast<std::size_t>(size), '\0');
    if (stream->Read(bytes.data(), static_cast<std::int32_t>(size)) != size) return std::nullopt;
    return bytes;
}

bool WriteScannerFile(const CFileSpec& file, std::string_view text) {
    return gStreamFactory &&
           gStreamFactory->WriteFile(file, {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()});
}
