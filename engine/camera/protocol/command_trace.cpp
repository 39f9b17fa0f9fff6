#include "engine/camera/protocol/command_trace.h"

#include <cstdio>

#include "engine/foundation/streams/stream_factory.h"

namespace {

constexpr std::uint32_t kRingSize = 512;

}  // namespace

void CCommandTrace::Start() {
    m_ring.resize(kRingSize);
    m_written = m_flushed = 0;
    Append("Start\r");
}

void CCommandTrace::Stop() {
    if (!IsOn()) return;
    Flush();
    Append("Stop\r");
    m_ring.clear();
}

void CCommandTrace::Flush() {
    std::string text;
    for (; IsOn() && m_flushed != m_written; ++m_flushed) {
        char line[16];
        std::snprintf(line, sizeof line, "0x%08x\r", m_ring[m_flushed % kRingSize]);
        text += line;
    }
    if (!text.empty()) Append(text);
}

void CCommandTrace::Add(std::uint8_t kind, std::uint8_t first, std::uint8_t second, std::uint8_t third) {
    if (!IsOn()) return;
    if (m_written % kRingSize == 0) Flush();
    ++m_written;
    ReplaceLast(kind, first, second, third);
}

void CCommandTrace::ReplaceLast(std::uint8_t kind, std::uint8_t first, std::uint8_t second,
                                std::uint8_t third) {
    if (!IsOn() || m_written == 0) return;
    m_ring[(m_written - 1) % kRingSize] = std::uint32_t{kind} << 24 | first << 16 | second << 8 | third;
}

void CCommandTrace::Append(const std::string& text) {
    if (!gStreamFactory) return;
    try {
        const auto file = gStreamFactory->OpenFirmwareFile("CameraHW");
        file->Seek(file->GetSize());
        file->Write(text.data(), static_cast<std::int32_t>(text.size()));
    } catch (...) {
        // A trace that cannot be written must not disturb the command that it describes.
    }
}
