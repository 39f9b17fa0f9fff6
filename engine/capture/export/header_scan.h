#pragma once

#include <array>
#include <cstdint>
#include <deque>
#include <optional>
#include <span>
#include <vector>

#include "engine/camera/protocol/back_codes.h"

class CCameraBackProtocol;
class CY58_ImageDirectory;

// Reads the header slots of a bank back's images in the order of the disk. Neighbouring slots come in one
// transfer, and the next such run arrives while the headers of one are handed out. The slots of a run that
// failed are read alone. The exporter owns it.
class CHeaderScan {
public:
    explicit CHeaderScan(CCameraBackProtocol& back) : m_back(back) {}
    ~CHeaderScan() { Pause(); }
    CHeaderScan(const CHeaderScan&) = delete;
    CHeaderScan& operator=(const CHeaderScan&) = delete;

    // The next slot's bytes, valid until the next call. Empty when it could not be read, or none is left. One
    // that the back itself calls unreadable is noted as bad sectors; a back that falls silent isn't asked
    // again.
    std::span<const std::uint8_t> Next(CY58_ImageDirectory& directory);
    // How many could not be read.
    std::int32_t GetFailureCount() const { return m_failures; }
    // Waits for the running transfer, so that the back is free for other reads.
    void Pause();

private:
    struct Run {
        std::uint32_t firstSlot = 0;
        // Counted from the first slot: those whose headers have yet to be handed out.
        std::deque<std::uint32_t> slots;
        std::vector<std::uint8_t> bytes;
        BackResult result = BackResult::kOK;
    };

    void StartNextRun(const CY58_ImageDirectory& directory);
    std::span<const std::uint8_t> ReadAlone(CY58_ImageDirectory& directory, std::uint32_t slot);

    CCameraBackProtocol& m_back;
    Run m_arriving;
    Run m_arrived;
    // The header sector of the last image that was taken into a run.
    std::uint32_t m_lastLocation = 0;
    std::vector<std::uint8_t> m_single;
    std::int32_t m_failures = 0;
    // Slots in a row that got no answer.
    int m_silentSlots = 0;
};
