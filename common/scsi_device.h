// Something that answers SCSI commands: a node of the host's SCSI driver, or a simulated device. This is all
// that the port layer and the simulators know of each other.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

// The most bytes of one transfer. A FireWire host takes 512 KiB when the buffer begins with a page of memory,
// and a little less otherwise. These are whole blocks of 512 and of 2048 bytes.
constexpr std::size_t kLongestScsiTransfer = 512'000;

enum class ScsiDirection { None, In, Out };

struct ScsiCommand {
    std::array<std::uint8_t, 16> cdb{};
    std::size_t cdbLength = 6;
    ScsiDirection direction = ScsiDirection::None;
    std::span<std::uint8_t> data{};
    std::uint32_t timeout = 20'000;
    // The program's clock, in milliseconds. The simulators' library has no other.
    std::uint64_t now = 0;
};

struct ScsiResult {
    enum class Outcome {
        Good,
        CheckCondition,
        Busy,
        TimedOut,
        Gone,
        Failed,
        // By whoever waited for it; the device may still be working on the command.
        GivenUp,
    };

    Outcome outcome = Outcome::Good;
    std::size_t transferred = 0;
    // Fixed-format sense data, after a check condition.
    std::array<std::uint8_t, 32> sense{};
    // A simulated device never waits: it says how long the command takes, and the port lets that time pass.
    std::uint32_t duration = 0;
};

struct ScsiAddress {
    std::uint8_t port = 0;
    std::uint8_t path = 0;
    std::uint8_t target = 0;
    std::uint8_t lun = 0;
};

class CScsiDevice {
public:
    virtual ~CScsiDevice() = default;

    // The data is not touched after the call has returned.
    virtual ScsiResult Execute(const ScsiCommand& command) = 0;
    // FireWire devices have none.
    virtual std::optional<ScsiAddress> GetAddress() const = 0;
    virtual bool ResetBus() = 0;
    // True when Execute waits for hardware, so that an asynchronous command needs a thread.
    virtual bool Blocks() const = 0;
};

// What the system knows of a device without opening it.
struct ScsiIdentity {
    std::string vendor;
    std::string product;
};

class CPluggableScsiDevice : public CScsiDevice {
public:
    // Empty while the device is unplugged.
    virtual std::optional<ScsiIdentity> GetIdentity() const = 0;
    // Tells the device its place on the simulated bus.
    virtual void SetTarget(std::uint8_t target) = 0;
};

// The entry point of the simulators' library. Makes the devices of a list such as "scanner,back3"; on failure
// it makes none and says why.
inline constexpr char kCreateSimulatedDevices[] = "CreateSimulatedDevices";
using CreateSimulatedDevicesFunction = void(const std::string& names,
                                            std::vector<std::shared_ptr<CPluggableScsiDevice>>& devices,
                                            std::string& error);
