#pragma once

// Processes a capture on a worker thread of the lowest priority.

#include "engine/capture/flow/active_capture.h"
#include "platform/base/sync.h"
#include "platform/base/thread.h"

class CActiveCapturePC : public CActiveCapture {
public:
    using CActiveCapture::CActiveCapture;
    ~CActiveCapturePC() override { CActiveCapturePC::Stop(); }

    bool Start() override;
    void Stop() override;
    bool IsFinished() override;
    // Tells Stop that the processing has ended. Any thread may call it.
    void SignalDone() { m_done.SetEvent(); }

private:
    std::uint32_t CreateFull();
    bool IsThreadAlive();

    CEvent m_done;
    // Only the main thread uses the handle.
    CThread m_thread;
};
