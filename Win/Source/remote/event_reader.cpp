/*
 * Packs events for a connection and cuts received bytes back into events. Append gathers the bytes
 * in one buffer, and TakeEvent takes one whole record from it per call, which ParseEvent turns
 * into an object of the matching class.
 */
#include "Win/Source/remote/event_reader.h"

#include <stdexcept>
#include <utility>

#include "engine/foundation/streams/stream_memory.h"
#include "engine/foundation/streams/stream_strict.h"

namespace {

constexpr std::size_t kLengthBytes = 4;

// Reads the header twice: first to learn version and type, then from the start again through the
// class that CreateEvent picks.
std::unique_ptr<CEventHeader> ParseEvent(std::span<const std::uint8_t> record) {
    CStreamMemory bytes({record.begin(), record.end()});
    CStreamStrict stream(bytes);
    CEventHeader header;
    header.Read(stream);
    if (header.GetReadVersion() != header.GetVersion()) throw std::runtime_error("Unknown protocol version.");
    std::unique_ptr<CEventHeader> event = CreateEvent(header.m_nType);
    if (!event) throw std::runtime_error("Unknown event type.");
    stream.Seek(0);
    event->Read(stream);
    if (stream.Tell() != stream.GetSize()) throw std::runtime_error("The event is longer than its fields.");
    return event;
}

}  // namespace

std::vector<std::uint8_t> PackEvent(const CEventHeader& event) {
    CStreamMemory stream;
    stream.WriteInt32(event.GetSize(false));
    event.Write(stream);
    return stream.GetBytes();
}

void CEventReader::Append(std::span<const std::uint8_t> bytes) {
    // Taken bytes are dropped here and not after each event, so the rest moves once per Append.
    m_bytes.erase(m_bytes.begin(), m_bytes.begin() + static_cast<std::ptrdiff_t>(std::exchange(m_taken, 0)));
    m_bytes.insert(m_bytes.end(), bytes.begin(), bytes.end());
}

std::unique_ptr<CEventHeader> CEventReader::TakeEvent() {
    const auto waiting = std::span<const std::uint8_t>(m_bytes).subspan(m_taken);
    if (waiting.size() < kLengthBytes) return nullptr;
    std::uint32_t length = 0;
    // Highest byte first: 0, 0, 1, 10 gives 266.
    for (const std::uint8_t byte : waiting.first(kLengthBytes))
        length = length << 8 | byte;
    // Checked before waiting for the rest, so a huge length can't make the buffer grow.
    if (length > kLargestEvent) throw std::runtime_error("The event is too large.");
    if (waiting.size() < kLengthBytes + length) return nullptr;
    std::unique_ptr<CEventHeader> event = ParseEvent(waiting.subspan(kLengthBytes, length));
    m_taken += kLengthBytes + length;
    return event;
}
