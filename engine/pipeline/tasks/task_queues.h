#pragma once

#include <cstdint>

class CProgress;

// The progress and cancel channel between a worker and its watcher. The worker adds progress and asks whether
// to stop; the watcher reads the progress and requests the stop. This base goes through a progress object;
// the application's derived class joins two threads.
//
// Progress travels packed: the total in the high 16 bits, what is done in the low ones.
class CTaskQueues {
public:
    // The progress is not owned and may be null.
    explicit CTaskQueues(CProgress* progress = nullptr) : m_progress(progress) {}
    virtual ~CTaskQueues() = default;
    CTaskQueues(const CTaskQueues&) = delete;
    CTaskQueues& operator=(const CTaskQueues&) = delete;

    virtual void RequestCancel() {}
    // Stays true once it was.
    virtual bool IsCancelRequested();
    virtual void SetProgressValue(std::int32_t packed);
    virtual std::int32_t GetProgressValue() { return m_lastValue; }

    // Begins work of so many steps.
    void SetTotal(std::uint16_t total);
    // Reports the steps that are done beyond those of SetDone; the caller counts them.
    void AddProgress(std::uint16_t steps);
    void SetDone(std::uint16_t done) { m_done = done; }
    // The work ahead ends at a step.
    void SetDoneAndLimit(std::uint16_t limit, std::uint16_t done);
    std::uint16_t GetRemaining() const { return m_remaining; }
    void ReadProgress(std::uint16_t& done, std::uint16_t& total);

protected:
    std::int32_t m_lastValue = 0;

private:
    void Report(std::int32_t done);

    std::uint16_t m_total = 0;
    std::uint16_t m_done = 0;
    std::uint16_t m_remaining = 0;
    CProgress* m_progress;
};
