#include "engine/pipeline/image/scan_guards.h"

#include <exception>

#include "engine/foundation/application/application_services.h"

ScanRun::~ScanRun() {
    if (!m_running) return;
    try {
        m_source.EndScan();
        if (m_movesHome) m_source.MoveHome();
    } catch (const std::exception& exception) {
        // The pass has failed already; its own error is the one to tell.
        DebugLog(kDebugLogAlways, "A scan could not be stopped: %s", exception.what());
    }
}

ScanStatus ScanRun::ReadLine(std::uint16_t* line, std::int32_t& sampleCount) {
    const ScanStatus status = m_source.ReadLine(line, sampleCount);
    if (status == ScanStatus::kFinished) m_running = false;
    return status;
}
