// The transport through which every device is driven: it executes one SCSI command at a time against one
// device address. A CDevice owns it and lends it to the scanner or the camera; one thread uses it at a time.
#pragma once

#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "common/scsi_device.h"
#include "engine/devices/transport/scsi.h"
#include "engine/foundation/devices/device_id.h"

enum class Completion {
    Wait,
    // The call returns ScsiStatus::Pending at once. Poll DataReady(), then read GetLastStatus().
    Async,
};

class CHWInterface {
public:
    static constexpr std::uint32_t kDefaultTimeout = 20'000;

    CHWInterface() = default;
    virtual ~CHWInterface() = default;
    CHWInterface(const CHWInterface&) = delete;
    CHWInterface& operator=(const CHWInterface&) = delete;

    // --- Commands ---

    // The opcode decides the CDB's length and the direction of the data. A transfer is never split, and only
    // repeated when the device answers that it was reset; one of more than kLongestScsiTransfer bytes fails.
    // The data of an asynchronous command is only touched inside this call, DataReady() and Resend(), so a
    // caller that gives up may free its buffer.
    ScsiStatus SendCommand(const Cdb& cdb, std::span<std::uint8_t> data, Completion completion);
    // Sends MakeCdb(opcode, address, data.size(), byte1).
    ScsiStatus SendCDB(std::uint8_t opcode, std::uint32_t address, std::span<std::uint8_t> data = {},
                       Completion completion = Completion::Wait, std::uint8_t byte1 = 0);
    // For the data-out opcodes, which only read their data. Waits.
    ScsiStatus SendData(const Cdb& cdb, std::span<const std::uint8_t> data);
    // INQUIRY.
    virtual bool CheckDevice(std::span<std::uint8_t> inquiry);

    // True once the last asynchronous command has completed, failed or timed out.
    virtual bool DataReady() { return m_dataReady; }
    // For a caller that has nothing else to do: returns once the last asynchronous command has ended, or the
    // user has given up on the device. Transports that can't tell return at once.
    virtual void AwaitData() {}
    virtual void SetDataReady(bool ready) { m_dataReady = ready; }
    // Starts the last asynchronous command again, with the same buffer.
    virtual ScsiStatus Resend() { return ScsiStatus::Good; }

    ScsiStatus GetLastStatus() const { return m_lastStatus; }
    // Also true after a READ(10) that returned Good but delivered the busy marker.
    bool IsBusy() const { return m_lastStatus == ScsiStatus::Busy; }
    // How many bytes the last completed command did NOT transfer. A short transfer has status Good, and the
    // rest of a read buffer is zeroed: check this wherever the whole length is needed.
    std::size_t GetResidue() const { return m_residue; }

    // After a failure: whether the device has said that it is busy and given no good answer since.
    bool WasBusy() const { return m_wasBusy; }
    // Whether the last command ended because the user gave up on the device, which may be merely busy.
    bool WasGivenUp() const { return m_wasGivenUp; }

    // The size that callers should cut long transfers into, where the device has no other.
    virtual std::int32_t GetMaxBlockSize() { return kLongestScsiTransfer; }
    // Bounds every command; one that takes longer ends with ScsiStatus::Failed.
    void SetTimeout(std::uint32_t milliseconds) { m_timeout = milliseconds; }
    std::uint32_t GetTimeout() const { return m_timeout; }
    // For a look at the device beside the user's work: a command that takes longer is given up on, although
    // the device may still be working on it, and all after it fail at once. 0: the time limit decides.
    void SetPatience(std::uint32_t milliseconds) { m_patience = milliseconds, m_hasLostPatience = false; }
    bool HasLostPatience() const { return m_hasLostPatience; }
    // A scanner without a line ready answers a READ(10) with FF FF FF FF. For some backs that is plain data.
    void SetBusyMarkerCheck(bool on) { m_busyMarkerCheckOff = !on; }

    // For a search, which has to go on with other devices: from here on no command takes longer than some
    // seconds, and after one that the device didn't answer, or was too busy for, all others fail at once.
    enum class ProbeResult { Answers, Busy, Silent };
    virtual void BeginProbe() {}
    virtual ProbeResult GetProbeResult() const { return ProbeResult::Answers; }

    // --- Sense errors: (sense key << 8) | additional sense code, oldest first. Only callers remove them. ---

    void PushError(std::int32_t code) { m_errors.push_back(code); }
    // 0 when there is none.
    std::int32_t PopError();
    // The newest, which stays; 0 when there is none.
    std::int32_t GetLastError() const { return m_errors.empty() ? 0 : m_errors.back(); }
    void RemoveError(std::int32_t code);
    bool HasError(std::int32_t code) const;
    std::size_t GetErrorCount() const { return m_errors.size(); }
    void ClearErrors() { m_errors = {}; }

    // --- The device ---

    const CDeviceID& GetDeviceID() const { return m_deviceID; }
    void SetDeviceID(const CDeviceID& id);
    virtual bool IsDevicePresent(const CDeviceID& id);
    // Moves on to the next address that may hold a device; false after the last.
    virtual bool NextDevice();
    virtual ScsiStatus SetBus(std::int32_t bus);
    virtual bool IsVirtual() const { return false; }

    // True when the device can be reached (again).
    virtual bool Connect();
    virtual bool Disconnect();
    bool IsConnected() const { return m_connected; }
    // Once after the device may have been switched off and on, and has forgotten what it was told.
    bool TakeRestart() { return std::exchange(m_mayHaveRestarted, false); }
    bool MayHaveRestarted() const { return m_mayHaveRestarted; }
    // Only sets the flag; the device is neither opened nor closed.
    void SetConnected(bool connected) { m_connected = connected; }
    // True when the device that left the system is this transport's.
    virtual bool DeviceRemoved(const CDeviceID& id) { return false; }
    // Looks for devices anew and forgets all open handles; false when this transport cannot search.
    virtual bool SearchDevices() { return false; }

protected:
    // SendCommand, for a transfer that isn't too long.
    virtual ScsiStatus Execute(const Cdb& cdb, std::span<std::uint8_t> data, Completion completion) = 0;
    std::uint32_t GetPatience() const { return m_patience; }
    void LosePatience() { m_hasLostPatience = true; }
    virtual void OnDeviceIDChanged() {}
    // Sets the status to Busy when the data of a READ(10) starts with the busy marker.
    bool CheckReadBusyMarker(std::uint8_t opcode, std::span<const std::uint8_t> data);

    CDeviceID m_deviceID;
    ScsiStatus m_lastStatus = ScsiStatus::Good;
    std::size_t m_residue = 0;
    bool m_wasBusy = false;
    bool m_wasGivenUp = false;
    bool m_mayHaveRestarted = false;
    // -1: there is no bus.
    std::int16_t m_maxBus = -1;
    std::int16_t m_maxUnit = -1;
    bool m_dataReady = false;
    bool m_connected = false;

private:
    std::int16_t m_currentBus = -1;
    std::vector<std::int32_t> m_errors;
    std::uint32_t m_timeout = kDefaultTimeout;
    std::uint32_t m_patience = 0;
    bool m_hasLostPatience = false;
    bool m_busyMarkerCheckOff = true;
};

// The transport of the virtual scanner and camera: every command succeeds and no data moves.
class CHWInterfaceVirtual final : public CHWInterface {
public:
    explicit CHWInterfaceVirtual(const CDeviceID& id) { SetDeviceID(id); }

    bool IsVirtual() const override { return true; }

protected:
    ScsiStatus Execute(const Cdb&, std::span<std::uint8_t>, Completion) override { return ScsiStatus::Good; }
};
