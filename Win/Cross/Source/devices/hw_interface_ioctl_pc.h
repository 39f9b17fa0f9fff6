// The transport through the scanner driver's ports, which is the one that this system uses. It finds its
// device in CDriverDevices before every command and opens it when it is needed.
#pragma once

#include "Win/Cross/Source/devices/driver_devices.h"
#include "Win/Cross/Source/devices/hw_interface_scsi_pc.h"

class CHWInterfaceIOCTLPC : public CHWInterfaceSCSIPC {
public:
    // Searches for devices first when a search is pending.
    explicit CHWInterfaceIOCTLPC(const CDeviceID& id);

    bool CheckDevice(std::span<std::uint8_t> inquiry) override;
    bool IsDevicePresent(const CDeviceID& id) override;
    // Walks the list that the current address belongs to: SCSI or FireWire.
    bool NextDevice() override;
    // Searches anew unless the device is open already.
    bool Connect() override;
    bool Disconnect() override;
    bool SearchDevices() override;
    void BeginProbe() override { m_probe = ProbeResult::Answers; }
    ProbeResult GetProbeResult() const override { return m_probe.value_or(ProbeResult::Answers); }

    void RefreshDevices() override;
    void LogDeviceList() override;
    CString GetDeviceDescription() override;
    CString GetDeviceKindName() override;
    std::shared_ptr<CScsiPort> GetSystemHandle() override;
    bool ReadMaxBlockSize() override { return false; }

    // Only sets the flag; returns whether it changed.
    bool SetDriverConnected(bool connected);

protected:
    void ExecuteRequest(Request& request, Completion completion) override;
    bool PollRequest(Request& request) override;
    void AwaitRequest(Request& request) override;
    void OnDeviceRemoved(const CDeviceID& id) override;

private:
    void FindDevices();
    ScsiResult RunCommand(CScsiPort& port, const ScsiCommand& command);
    ScsiResult Probe(CScsiPort& port, ScsiCommand command);
    void TakeResult(const ScsiResult& result, Request& request);
    bool JITConnect();
    bool OpenCurrentDevice();

    CDriverDevices& m_devices = CDriverDevices::Get();
    bool m_driverConnected = false;
    // Only for a transport that belongs to a search.
    std::optional<ProbeResult> m_probe;
    std::size_t m_searchCursor = 0;
    CDriverDevices::Record m_pDriverId;
    // The port of the asynchronous request; it stays open for it whatever happens to the record.
    std::shared_ptr<CScsiPort> m_asyncPort;
    std::weak_ptr<CScsiPort> m_lastPort;
};
