// The base of all simulated devices. A subclass answers commands; this class checks their form, keeps a
// trace, and injects the faults that a test asks for. Any thread may call it.
//
// Simulators share no packing code with the drivers, so that a wrong offset cannot cancel itself out, and
// they refuse a malformed command as a device would.
#pragma once

#include <functional>
#include <limits>
#include <mutex>
#include <vector>

#include "common/scsi_device.h"
#include "simulators/exchange.h"

struct Fault {
    enum class Kind {
        // The device is gone until Plug() is called.
        Unplug,
        // Status BUSY; the command is not executed.
        Busy,
        // Half of the data arrives, with good status. Waits for a command that reads.
        ShortAnswer,
        // Check condition with `sense`; the command is not executed.
        SenseError,
        // No answer until the command times out.
        Hang,
    };
    static constexpr std::size_t kForever = std::numeric_limits<std::size_t>::max();

    Kind kind = Kind::Unplug;
    // How many commands pass before the fault, and how many it then hits.
    std::size_t after = 0;
    std::size_t count = 1;
    // Only commands with this opcode are counted and hit.
    std::optional<std::uint8_t> opcode{};
    std::uint16_t sense = kSenseHardwareError;
};

struct TracedCommand {
    std::array<std::uint8_t, 10> cdb{};
    std::size_t length = 0;
    // Why the device itself refused it, else 0. Injected faults don't show here.
    std::uint16_t refusal = 0;
    // What the host has sent with it, when the device took it.
    Bytes written{};
};

class CSimulatedDevice : public CPluggableScsiDevice {
public:
    ScsiResult Execute(const ScsiCommand& command) final;
    std::optional<ScsiAddress> GetAddress() const final;
    bool ResetBus() final;
    bool Blocks() const final { return false; }
    std::optional<ScsiIdentity> GetIdentity() const final;
    void SetTarget(std::uint8_t target) final;

    // --- For tests ---

    // Replaces the previous fault.
    void Inject(const Fault& fault);
    bool HasFaultStruck() const;
    // Also plugs the device in.
    void ClearFaults();
    void Unplug();
    // An unplugged device has lost its power.
    void Plug();
    // May change whatever a command has read: for fuzzers. Empty for none.
    void SetAnswerFilter(std::function<void(std::uint8_t opcode, std::span<std::uint8_t> answer)> filter);
    // No address: a FireWire device.
    void SetAddress(std::optional<ScsiAddress> address);

    std::size_t GetCommandCount() const;
    // Commands that the device refused as malformed (sense key 5): a driver should never cause one.
    std::vector<TracedCommand> GetMalformedCommands() const;
    void StartTrace();
    std::vector<TracedCommand> GetTrace() const;

protected:
    // Called with the lock held. INQUIRY is answered by this class. To refuse a command, call Refuse().
    virtual void Answer(Exchange& exchange) = 0;
    virtual std::array<std::uint8_t, 96> GetInquiry() const = 0;
    // After a loss of power: forget what isn't stored.
    virtual void OnPowerUp() {}

    // For the functions that a subclass offers to tests.
    std::unique_lock<std::recursive_mutex> Lock() const { return std::unique_lock(m_guard); }
    // Vendor, product and revision in their places; the rest is 0.
    static std::array<std::uint8_t, 96> MakeInquiry(std::uint8_t deviceType, std::string_view vendor,
                                                    std::string_view product, std::string_view revision);

private:
    bool TakeResetNotice(const ScsiCommand& command);
    std::optional<Fault::Kind> TakeFault(const ScsiCommand& command);
    ScsiResult Run(const ScsiCommand& command, TracedCommand& traced);

    mutable std::recursive_mutex m_guard;
    std::optional<ScsiAddress> m_address = ScsiAddress{};
    bool m_plugged = true;
    // Only one that stands on a bus tells of its start or reset, in place of its next answer.
    bool m_isOnBus = false;
    bool m_mustTellOfReset = false;
    std::optional<Fault> m_fault;
    bool m_faultStruck = false;
    std::function<void(std::uint8_t, std::span<std::uint8_t>)> m_answerFilter;
    std::size_t m_commandCount = 0;
    std::vector<TracedCommand> m_malformed;
    std::optional<std::vector<TracedCommand>> m_trace;
};
