// What a pass has begun is ended with its scope, also when a write error throws in the middle: a running scan
// is stopped, the repair's memory given back, and the progress ended, which lets the user work on.
#pragma once

#include <cstdint>

#include "engine/foundation/threads/progress.h"
#include "engine/pipeline/film_repair/film_repair_manager.h"
#include "engine/pipeline/source/scanner.h"

class ProgressRun {
public:
    ProgressRun(CProgress& progress, bool shown) : m_progress(progress), m_shown(shown) {}
    ~ProgressRun() {
        if (m_shown) m_progress.End();
    }
    ProgressRun(const ProgressRun&) = delete;
    ProgressRun& operator=(const ProgressRun&) = delete;

private:
    CProgress& m_progress;
    bool m_shown;
};

class RepairRun {
public:
    RepairRun() = default;
    ~RepairRun() {
        if (m_source) m_source->SetRepairManager(nullptr);
        if (m_repair) m_repair->Release();
    }
    RepairRun(const RepairRun&) = delete;
    RepairRun& operator=(const RepairRun&) = delete;

    // The repair may be null. A source that it is handed to passes its lines through it.
    void Begin(CFilmRepairManager* repair, CScanner* source = nullptr) {
        m_repair = repair;
        m_source = source;
        if (source) source->SetRepairManager(repair);
    }

private:
    CScanner* m_source = nullptr;
    CFilmRepairManager* m_repair = nullptr;
};

// Made before the scan is started: a start that fails leaves what it has begun to whoever asked for it.
class ScanRun {
public:
    // A film scanner moves home when a final scan was stopped.
    explicit ScanRun(CScanner& source, bool movesHome = false) : m_source(source), m_movesHome(movesHome) {}
    ~ScanRun();
    ScanRun(const ScanRun&) = delete;
    ScanRun& operator=(const ScanRun&) = delete;

    // The source's next line. After the last one the source has ended its scan by itself.
    ScanStatus ReadLine(std::uint16_t* line, std::int32_t& sampleCount);
    CScanner& GetSource() const { return m_source; }

private:
    CScanner& m_source;
    bool m_movesHome;
    bool m_running = true;
};
