#include "engine/foundation/debug_logger.h"

#include <exception>

#include "engine/foundation/stream_factory.h"

CDebugLogger::~CDebugLogger() {
    if (m_fileName.empty() || !gStreamFactory) return;
    try {
        WriteEntries();
    } catch (const std::exception&) {
        // Times are for diagnosis only; a folder that cannot be written must not stop the work.
    }
}

void CDebugLogger::WriteEntries() const {
    std::string text;
    for (const auto& [label, value] : m_entries) {
        text += label + ": " + std::to_string(std::int64_t{value} - m_entries.front().second) + "\r\n";
    }
    const std::string path = gStreamFactory->GetFirmwarePath(m_fileName);
    const std::size_t nameStart = path.find_last_of('\\') + 1;
    CFileSpec spec;
    spec.SetPath(path.substr(0, nameStart));
    spec.SetName(path.substr(nameStart));
    const std::unique_ptr<CStream> stream = gStreamFactory->OpenFileStream(spec);
    stream->SetLength(0);
    stream->Write(text.data(), static_cast<std::int32_t>(text.size()));
}
