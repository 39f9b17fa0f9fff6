#include "engine/pipeline/scan_guards.h"

#include <exception>

#include "engine/foundation/application_services.h"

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

std::int16_t ScanRun::Start(std::int16_t status) {
    m_running = status == 0;
    return status;
}

std::int16_t ScanRun::Finish(std::int16_t status) {
    if (status == CScanner::kEndOfImage) m_running = false;
    return status;
}
