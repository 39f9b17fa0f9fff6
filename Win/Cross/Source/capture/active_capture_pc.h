#pragma once

// Processes a capture on a worker thread of the lowest priority.

#include "engine/capture/flow/active_capture.h"
#include "platform/base/thread.h"

class CActiveCapturePC : public CActiveCapture {
public:
    using CActiveCapture::CActiveCapture;
    ~CActiveCapturePC() override { CActiveCapturePC::Stop(); }

    bool Start() override;
    void Stop() override;
    bool IsFinished() override;

private:
    std::uint32_t CreateFull();
    bool IsThreadAlive();

    // Only the main thread uses the handle.
    CThread m_thread;
};
