/*
 * Alternates on one thread between reading scan lines into a ring and correcting lines taken from
 * it. Each turn of Run does one thing: correct a line, read a line, wait, or flush once the source
 * has ended and the ring is empty. Cancelling and errors of the correction go to m_failure, which
 * ends the loop without a flush. The end of the source goes to m_sourceStatus instead, so lines
 * already queued are still corrected.
 */
#include "engine/pipeline/image/line_pass.h"

#include <algorithm>
#include <cstdio>

#include "common/clock.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/application/debug_values.h"
#include "engine/foundation/threads/progress.h"
#include "engine/pipeline/image/image_buffer.h"
#include "engine/pipeline/image/image_data.h"
#include "engine/pipeline/image/scan_guards.h"
#include "engine/pipeline/lines/line_stage.h"

CLinePass::CLinePass(ScanRun& scan, CProgress& progress, const LinePassPlan& plan)
    : m_scan(scan),
      m_source(scan.GetSource()),
      m_progress(progress),
      m_plan(plan),
      m_ring(plan.width, plan.ringBytes),
      m_line(3 * std::size_t(plan.width)) {}

ScanStatus CLinePass::Run(CLineStage& correction) {
    while (m_failure == ScanStatus::kOK) {
        const bool canRead = CanRead();
        if (CanWork() && (m_plan.worksFirst || !canRead)) {
            WorkOnLine(correction);
        } else if (canRead) {
            ReadLine();
        } else if (m_sourceFinished) {
            const ScanStatus status = correction.Flush();
            return status != ScanStatus::kOK ? status : m_sourceStatus;
        } else {
            Wait();
        }
    }
    return m_failure;
}

bool CLinePass::CanRead() {
    return !m_sourceFinished && !m_ring.IsFull() && m_source.IsLineReady();
}

bool CLinePass::CanWork() {
    if (m_ring.IsEmpty()) return false;
    // With busyPercent at 20, a source buffer that is 20 per cent free keeps lines waiting and 21
    // lets them go. An ended source or a full ring overrides this, as Run could otherwise never
    // read again or finish.
    return m_sourceFinished || m_ring.IsFull() || m_source.GetBufferFreePercent() > m_plan.busyPercent;
}

void CLinePass::ReadLine() {
    std::int32_t sampleCount = 0;
    m_sourceStatus = m_scan.ReadLine(m_line.data(), sampleCount);
    // The normal end and an error are treated alike here: nothing is queued, and Run returns this
    // status after the flush.
    if (m_sourceStatus != ScanStatus::kOK) {
        m_sourceFinished = true;
        return;
    }
    m_source.ApplyOutputTable(m_line.data(), m_plan.width);
    if (m_plan.copy) m_plan.copy->PutLine(m_line.data());
    // CanRead has seen a free slot, so this line is not dropped.
    m_ring.Push(m_line.data());
    if (++m_linesRead % 16 == 0) CheckCancel();
    if (m_linesRead % 10 == 0) ShowRing("%i%%/%i%% free - w %i");
    m_waits = 0;
}

void CLinePass::WorkOnLine(CLineStage& correction) {
    const ScanStatus status = correction.ProcessLine(m_ring.Pop()).value_or(ScanStatus::kOK);
    if (status != ScanStatus::kOK) m_failure = status;
    ++m_linesDone;
    if (m_linesDone % 4 == 0) CheckCancel();
    if (m_linesDone % 10 != 0) return;
    if (m_progress.IsActive() && m_plan.lineCount > 0) {
        m_progress.SetFraction(std::min(double(m_linesDone) / m_plan.lineCount, 1.0));
    }
    ShowRing("%i%%/%i%% free - waiting %i");
}

// The source has nothing to give at the moment; the user can still stop it.
void CLinePass::Wait() {
    ++m_waits;
    Sleep(1);
    CheckCancel();
}

void CLinePass::CheckCancel() {
    // The first failure stays: a cancel does not replace an error of the correction.
    if (m_failure == ScanStatus::kOK && (m_progress.CheckCancel() || IsAppQuitting()))
        m_failure = ScanStatus::kCancelled;
}

// For service staff: how full the source's buffer and the ring are.
void CLinePass::ShowRing(const char* format) {
    if (GetDebugValue(DebugValue::kShowRing) != 2) return;
    char text[100];
    std::snprintf(text, sizeof text, format, m_source.GetBufferFreePercent(), m_ring.GetFreePercent(),
                  m_waits);
    m_progress.SetTitle(text);
}
