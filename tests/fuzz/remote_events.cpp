// What a peer sends to the remote-control server, in pieces of any size.
#include <stdexcept>

#include "Win/Source/remote/event_reader.h"
#include "tests/fuzz/fuzzing.h"

namespace {

std::string Packed(const CEventHeader& event) {
    const std::vector<std::uint8_t> bytes = PackEvent(event);
    return {bytes.begin(), bytes.end()};
}

}  // namespace

std::vector<std::string> MakeSeeds() {
    std::vector<std::string> seeds;
    for (int type = 0; type <= UINT8_MAX; ++type) {
        const auto event = CreateEvent(static_cast<EEventType>(type));
        if (auto* setup = dynamic_cast<CEventGetCameraSetupResponse*>(event.get()))
            setup->m_ISOs = {"50", "100"};
        if (event) seeds.push_back("\x07" + Packed(*event) + Packed(*event));
    }
    return seeds;
}

// An event that is accepted must be exactly the bytes that it was read from.
void ReadDamaged(std::string_view data) try {
    const std::size_t pieceSize = 1 + TakeChoice(data, 64);
    std::string_view unread = data;
    CEventReader reader;
    for (std::size_t at = 0; at < data.size(); at += pieceSize) {
        const std::string_view piece = data.substr(at, pieceSize);
        reader.Append({reinterpret_cast<const std::uint8_t*>(piece.data()), piece.size()});
        while (const auto event = reader.TakeEvent()) {
            const std::string packed = Packed(*event);
            ExpectSame(std::string(unread.substr(0, packed.size())), packed);
            unread.remove_prefix(packed.size());
            event->DumpBody();
        }
    }
} catch (const std::runtime_error&) {
    // The server closes the connection.
}
