// The transport through the ASPI library, and the request machinery that the driver transport shares: how a
// CDB becomes a request, how it is waited for, and how its status and sense data are evaluated.
#pragma once

#include <memory>

#include "Win/Cross/Source/devices/aspi_request.h"
#include "engine/devices/transport/hw_interface.h"
#include "platform/base/string.h"

class CScsiPort;

class CHWInterfaceSCSIPC : public CHWInterface {
public:
    CHWInterfaceSCSIPC();
    ~CHWInterfaceSCSIPC() override;

    bool DataReady() override;
    void AwaitData() override;
    ScsiStatus Resend() override;
    std::int32_t GetMaxBlockSize() override { return m_maxBlockSize; }
    bool DeviceRemoved(const CDeviceID& id) override;

    virtual void RefreshDevices() {}
    virtual void LogDeviceList() {}
    virtual CString GetDeviceDescription();
    virtual CString GetDeviceKindName();
    // The open port, if there is one.
    virtual std::shared_ptr<CScsiPort> GetSystemHandle() { return nullptr; }
    // Takes the scanners' or the cameras' block size from the debug options, as far as it is allowed.
    virtual bool ReadMaxBlockSize();
    // Whether the last command was a read whose data begin with the busy marker's first word.
    virtual bool IsReadBusyMarker() const { return m_readBusyMarker; }
    void SetBlockSizeForScanner(bool scanner);

protected:
    struct Request {
        AspiRequestBlock block;
        // The caller's.
        std::span<std::uint8_t> data;
        std::size_t transferred = 0;
    };

    ScsiStatus Execute(const Cdb& cdb, std::span<std::uint8_t> data, Completion completion) override;
    // Hands the request to the system. A request that is waited for has its result in the block afterwards.
    virtual void ExecuteRequest(Request& request, Completion completion);
    // True when the asynchronous request has its result in the block and its data in the caller's buffer.
    virtual bool PollRequest(Request& request);
    virtual void AwaitRequest(Request& request) {}
    virtual void OnDeviceRemoved(const CDeviceID& id) {}

private:
    class AspiTransfer;

    Request MakeRequest(const Cdb& cdb, std::span<std::uint8_t> data) const;
    void ForgetBusyMarker();
    void StartAsyncRequest();
    ScsiStatus Evaluate(const Request& request);
    void CheckSense(const AspiRequestBlock& block);

    // Kept apart from the requests that are waited for, so that one of those does not disturb it.
    Request m_asyncRequest;
    std::unique_ptr<AspiTransfer> m_asyncTransfer;
    std::uint64_t m_asyncStart = 0;
    bool fCurrentAsync = false;
    std::int32_t m_maxBlockSize = 0;
    bool m_scannerBlockSize = false;
    bool m_readBusyMarker = false;
};

// False for the driver transport too.
bool IsASPITransport(const CHWInterface* transport);
