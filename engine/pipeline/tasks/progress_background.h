#pragma once

#include "engine/foundation/threads/progress.h"

// What the progress of a background job goes through. The job's task server derives from it.
class CTaskReporter {
public:
    virtual ~CTaskReporter() = default;

    // From 0 to 1.
    virtual void SendProgress(float fraction) = 0;
    virtual void SendStatus(const char* text) = 0;
    // Takes the cancel request out of the queue, so it is true once for each request.
    virtual bool IsCancelled() = 0;
};

// The progress of a background job, told to whoever started it. The reporter is not owned and may be
// none. Once a cancel was seen, the run stays cancelled.
class CProgressBackground : public CProgress {
public:
    explicit CProgressBackground(CTaskReporter* reporter) : m_reporter(reporter) {}

    void SetPosition(std::uint32_t position) override;
    void Start(std::uint32_t total, const char* title) override;
    // The job goes on after a run, and so does its progress.
    void End() override {}
    bool CheckCancel() override;
    void SetTitle(const char* text) override;

private:
    CTaskReporter* m_reporter;
    bool m_cancelled = false;
};
