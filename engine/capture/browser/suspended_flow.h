#pragma once

#include "engine/capture/flow/capture_flow.h"

// For a scope that needs the camera's raw processor and writes raw files: the capture controller starts no
// background work, and hands nothing over.
class CSuspendedFlow {
public:
    explicit CSuspendedFlow(CCaptureFlow& flow)
        : m_flow(flow), m_wasReading(flow.IsFullImageReaderRunning()) {
        if (m_wasReading) flow.StopFullImageReader();
        flow.SuspendPending(true);
    }
    ~CSuspendedFlow() {
        m_flow.SuspendPending(false);
        // Otherwise the shown image would never get its large copy.
        if (m_wasReading && m_flow.IsLoadedProcessed() && !m_flow.IsFullImageReaderRunning())
            m_flow.StartFullImageReader(m_flow.GetCurrentImageSpec());
    }
    CSuspendedFlow(const CSuspendedFlow&) = delete;
    CSuspendedFlow& operator=(const CSuspendedFlow&) = delete;

private:
    CCaptureFlow& m_flow;
    const bool m_wasReading;
};
