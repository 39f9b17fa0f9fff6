/*
 * Reads the headers of a back in runs, one ahead of the caller: while the headers of m_arrived are
 * handed out, the back already fills m_arriving. When a run fails, its slots are read one by one
 * instead, so that one bad slot doesn't cost the others. Pause must come before any other command
 * to the back.
 */
#include "engine/capture/export/header_scan.h"

#include <algorithm>
#include <utility>

#include "common/scsi_device.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/camera/storage/image_directory.h"
#include "engine/camera/storage/storage_transfer.h"

namespace {

constexpr std::uint32_t kRunTimeOut = 10000;
constexpr std::uint64_t kLongestRunSlots = 32;

}  // namespace

void CHeaderScan::Pause() {
    m_arriving.result = m_back.Finish(m_arriving.result, kRunTimeOut);
}

// The span points into a buffer of the scan and holds only until the next call. It is empty at the
// end of the list and for a header that can't be read.
std::span<const std::uint8_t> CHeaderScan::Next(CY58_ImageDirectory& directory) {
    const HeaderSlots geometry(m_back);
    if (m_arrived.slots.empty()) {
        if (m_arriving.slots.empty()) StartNextRun(directory);
        Pause();
        m_arrived = std::exchange(m_arriving, {});
        if (m_arrived.slots.empty()) return {};
        // After a failed run nothing is read ahead, because ReadAlone needs the back for itself.
        if (m_arrived.result == BackResult::kOK) StartNextRun(directory);
    }
    const std::uint32_t slot = m_arrived.slots.front();
    m_arrived.slots.pop_front();
    if (m_arrived.result != BackResult::kOK) return ReadAlone(directory, m_arrived.firstSlot + slot);
    const std::uint64_t start = slot * geometry.GetSize();
    if (start + geometry.GetSize() > m_arrived.bytes.size()) return {};
    return std::span(m_arrived.bytes).subspan(start, geometry.GetSize());
}

std::span<const std::uint8_t> CHeaderScan::ReadAlone(CY58_ImageDirectory& directory, std::uint32_t slot) {
    constexpr int mostAttempts = 2;
    constexpr int mostSilentSlots = 2;
    const HeaderSlots geometry(m_back);
    m_single.resize(geometry.GetSize());
    // After two time-outs without a success between them the loop is no longer entered. The slots
    // left then count as failures at once, and none is listed as a bad sector.
    BackResult result = BackResult::kTimeOut;
    for (int attempt = 0; attempt < mostAttempts && m_silentSlots < mostSilentSlots; ++attempt) {
        result = m_back.Finish(m_back.ReadMemory(slot, kDiskHeaderSlots, m_single, true), kRunTimeOut);
        if (result == BackResult::kOK) m_silentSlots = 0;
        if (result == BackResult::kOK) return m_single;
        if (result == BackResult::kTimeOut) ++m_silentSlots;
        if (result == BackResult::kTimeOut || m_back.HadMediumError()) break;
    }
    ++m_failures;
    if (result != BackResult::kTimeOut && m_back.HadMediumError())
        directory.AddBadSectorRange(geometry.firstSector + std::int64_t{slot} * geometry.sectorsPerSlot,
                                    geometry.sectorsPerSlot);
    return {};
}

void CHeaderScan::StartNextRun(const CY58_ImageDirectory& directory) {
    const HeaderSlots geometry(m_back);
    if (geometry.GetSize() == 0) return;
    const std::uint64_t mostSlots = std::min(kLongestScsiTransfer / geometry.GetSize(), kLongestRunSlots);
    std::vector<std::uint32_t> locations;
    for (const CY58_ImageEntry& entry : directory.GetImages()) {
        if (entry.headerLocation > m_lastLocation) locations.push_back(entry.headerLocation);
    }
    if (locations.empty() || mostSlots == 0) return;
    std::ranges::sort(locations);

    Run& run = m_arriving;
    run.firstSlot = geometry.GetNumber(locations.front());
    for (const std::uint32_t location : locations) {
        // Slots 5, 6, 9 and 40 give offsets 0, 1, 4 and 35. With a limit of 32 the run ends before
        // 40, and its read covers five slots, gaps included.
        const std::uint32_t slot = geometry.GetNumber(location) - run.firstSlot;
        if (slot >= mostSlots) break;
        run.slots.push_back(slot);
        m_lastLocation = location;
    }
    run.bytes.resize((run.slots.back() + 1) * geometry.GetSize());
    run.result = m_back.ReadMemory(run.firstSlot, kDiskHeaderSlots, run.bytes, true);
}
