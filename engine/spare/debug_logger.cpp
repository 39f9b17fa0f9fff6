#include "engine/spare/debug_logger.h"

#include <exception>

#include "engine/foundation/streams/stream_factory.h"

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
    const std::unique_ptr<CStream> stream = gStreamFactory->OpenFirmwareFile(m_fileName);
    stream->SetLength(0);
    stream->Write(text.data(), static_cast<std::int32_t>(text.size()));
}
