// Moves the lines of a running scan through a ring into a line correction, so that reading and correcting
// overlap: lines are worked on only while the source has room in its own buffer. One pass uses it once.
#pragma once

#include <cstdint>
#include <vector>

#include "engine/pipeline/image/line_buffer.h"
#include "engine/pipeline/source/scan_status.h"

class CImageBuffer;
class CLineStage;
class CProgress;
class CScanner;
class ScanRun;

struct LinePassPlan {
    std::int32_t width = 0;
    // The lines that the progress counts to.
    std::int32_t lineCount = 0;
    std::int64_t ringBytes = 0;
    // Lines wait while the source's own buffer has no more room than this, in per cent.
    std::int32_t busyPercent = 20;
    // Works on lines as soon as there are any, instead of filling the ring first.
    bool worksFirst = false;
    // Receives the lines as they were read; may be null.
    CImageBuffer* copy = nullptr;
};

class CLinePass {
public:
    CLinePass(ScanRun& scan, CProgress& progress, const LinePassPlan& plan);

    bool IsValid() const { return m_ring.IsValid(); }
    // Returns ScanStatus::kFinished, ScanStatus::kCancelled, or the status of the source or of the
    // correction's end handler.
    ScanStatus Run(CLineStage& correction);
    std::int32_t GetLinesDone() const { return m_linesDone; }

private:
    bool CanRead();
    bool CanWork();
    void ReadLine();
    void WorkOnLine(CLineStage& correction);
    void Wait();
    void CheckCancel();
    void ShowRing(const char* format);

    ScanRun& m_scan;
    CScanner& m_source;
    CProgress& m_progress;
    const LinePassPlan m_plan;
    CLineBuffer m_ring;
    std::vector<std::uint16_t> m_line;
    bool m_sourceFinished = false;
    ScanStatus m_sourceStatus = ScanStatus::kOK;
    // Ends the pass at once.
    ScanStatus m_failure = ScanStatus::kOK;
    std::int32_t m_linesRead = 0;
    std::int32_t m_linesDone = 0;
    std::int32_t m_waits = 0;
};
