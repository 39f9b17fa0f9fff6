// An open handle of a scanner port, named "\\.\Scanner0" to "\\.\Scanner999". It runs commands one after the
// other, synchronously or in the background. One thread uses it at a time. A device that was just switched on
// or reset says so once in place of an answer; the port then repeats the command.
#pragma once

#include <functional>
#include <memory>
#include <utility>
#include <vector>

#include "platform/base/scsi/scsi_bus.h"
#include "platform/base/string.h"

CString GetScannerPortName(std::uint32_t number);

class CScsiPort {
public:
    // Asked every few hundredths of a second while a command runs; false gives up on the command.
    using KeepsWaiting = std::function<bool()>;

    // Null on failure; the last error tells why.
    static std::shared_ptr<CScsiPort> Open(std::uint32_t number, PortAccess access);

    explicit CScsiPort(std::shared_ptr<CScsiDevice> device) : m_device(std::move(device)) {}
    // Doesn't wait for a command that the hardware is still working on.
    ~CScsiPort();

    std::optional<ScsiAddress> GetAddress() const { return m_device->GetAddress(); }
    // On failure the last error tells why; only an administrator may do it.
    bool ResetBus() { return m_device->ResetBus(); }

    // Runs after a started command, whose result stays there for Poll. A device that doesn't answer within
    // the command's time limit is given up on, although the kernel may still be trying to wake it. What is
    // sent to tidy up right after that ends at once in the same way; a later command first waits for the
    // unanswered one.
    ScsiResult Execute(const ScsiCommand& command, const KeepsWaiting& keepsWaiting = {});
    // For a look at the device beside other work: gives up at once while a command is unanswered.
    ScsiResult Glance(const ScsiCommand& command, const KeepsWaiting& keepsWaiting);

    // The result of an earlier started command that was not fetched is dropped.
    void Start(const ScsiCommand& command);
    // Once the started command has completed: its result, and what it read in `data`. Returns it only once.
    std::optional<ScsiResult> Poll(std::span<std::uint8_t> data);
    // Waits for the started command, and gives up on it as Execute does.
    ScsiResult Finish(std::span<std::uint8_t> data, const KeepsWaiting& keepsWaiting);

    // Once after the device has told that it was switched on or reset. The command that it told so has been
    // repeated.
    bool TakeReset() { return std::exchange(m_wasReset, false); }

private:
    struct Transfer;
    class Worker;
    struct GivenUp {
        std::uint64_t time;
        ScsiResult::Outcome outcome;
    };

    std::shared_ptr<Transfer> Send(const ScsiCommand& command);
    ScsiResult Deliver(const Transfer& transfer, std::span<std::uint8_t> data);
    ScsiResult Run(const ScsiCommand& command, const KeepsWaiting& keepsWaiting);
    static std::optional<ScsiResult::Outcome> Await(Transfer& transfer, std::uint64_t deadline,
                                                    const KeepsWaiting& keepsWaiting);
    void NoteGivingUp(ScsiResult::Outcome outcome);
    // By a command that hasn't ended.
    bool IsOccupied() const;

    const std::shared_ptr<CScsiDevice> m_device;
    // Only for devices that block; made for the first command.
    std::shared_ptr<Worker> m_worker;
    std::shared_ptr<Transfer> m_started;
    // The last command of Execute or Glance while it hasn't ended or its end hasn't been noticed.
    std::shared_ptr<Transfer> m_unanswered;
    std::optional<GivenUp> m_givenUp;
    bool m_wasReset = false;
};
