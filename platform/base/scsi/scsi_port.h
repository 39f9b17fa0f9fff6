// An open handle of a scanner port, named "\\.\Scanner0" to "\\.\Scanner999". It runs commands one after the
// other, synchronously or in the background. One thread uses it at a time. A device that was just switched on
// or reset says so once in place of an answer; the port then repeats the command.
#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "platform/base/scsi/scsi_bus.h"
#include "platform/base/string.h"

CString GetScannerPortName(std::uint32_t number);

class CScsiPort {
public:
    // Null on failure; the last error tells why.
    static std::shared_ptr<CScsiPort> Open(std::uint32_t number, PortAccess access);

    explicit CScsiPort(std::shared_ptr<CScsiDevice> device) : m_device(std::move(device)) {}
    // Waits for a command that the hardware is still working on.
    ~CScsiPort();

    std::optional<ScsiAddress> GetAddress() const { return m_device->GetAddress(); }
    bool ResetBus() { return m_device->ResetBus(); }

    // Runs after a started command, whose result stays there for Poll.
    ScsiResult Execute(ScsiCommand command);

    // The command works on a copy of the data, so that a caller may give up on it at any time. The result of
    // an earlier one that was not fetched is dropped.
    void Start(const ScsiCommand& command);
    // Once the started command has completed: its result, and what it read in `data`. Returns it only once.
    std::optional<ScsiResult> Poll(std::span<std::uint8_t> data);

private:
    enum class State { Idle, Started, Completed };

    ScsiResult RunOnDevice(const ScsiCommand& command);
    void FinishStarted(std::unique_lock<std::mutex>& lock);
    void RunStarted();
    void RunHelper(std::stop_token stop);

    const std::shared_ptr<CScsiDevice> m_device;
    std::mutex m_guard;
    std::condition_variable_any m_changed;
    State m_state = State::Idle;
    ScsiCommand m_started;
    std::vector<std::uint8_t> m_buffer;
    ScsiResult m_result;
    // Only for devices that block; made for the first started command.
    std::jthread m_helper;
};
