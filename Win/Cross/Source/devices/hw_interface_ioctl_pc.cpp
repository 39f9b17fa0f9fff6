/*
 * Carries SCSI commands to a device through the scanner driver's ports and turns the outcome back
 * into the ASPI block that the base class evaluates. Before a request, the record for the current
 * address is looked up in the shared lists and its port is opened if necessary. A synchronous
 * command runs to its end under the request lock. An asynchronous one is only started under it,
 * and PollRequest or AwaitRequest fetches its result later from m_asyncPort. Both ways end in
 * TakeResult, which also closes the port of a device that has gone.
 */
#include "Win/Cross/Source/devices/hw_interface_ioctl_pc.h"

#include <algorithm>
#include <utility>

#include "Win/Cross/Source/devices/device_log.h"
#include "Win/Cross/Source/devices/scsi_access.h"
#include "Win/Cross/Source/windows/device_wait.h"
#include "platform/base/scsi/scsi_port.h"
#include "platform/window/desktop.h"

namespace {

constexpr std::int32_t kUnknownDeviceText = 41574;
constexpr std::uint32_t kBusyPause = 100;

ScsiCommand IOCTL_Aspi2IOCTL(const AspiRequestBlock& block, std::span<std::uint8_t> data,
                             std::uint32_t timeout) {
    const ScsiDirection direction = block.flags & kAspiDataIn    ? ScsiDirection::In
                                    : block.flags & kAspiDataOut ? ScsiDirection::Out
                                                                 : ScsiDirection::None;
    return {.cdb = block.cdb,
            .cdbLength = block.cdbLength,
            .direction = direction,
            .data = data,
            .timeout = timeout};
}

// The base class derives the command's status from this pair: the first value tells only success
// from error, the second one tells which error.
void SetResult(AspiRequestBlock& block, ScsiStatus status) {
    block.status = status == ScsiStatus::Good ? kAspiCompleted : kAspiError;
    block.targetStatus = static_cast<std::uint8_t>(status);
}

void IOCTL_IOCTL2Aspi(const ScsiResult& result, AspiRequestBlock& block) {
    switch (result.outcome) {
        case ScsiResult::Outcome::Good:
            // A short transfer counts as success, too. The base class learns of the missing bytes
            // from the request's transferred count and clears that part of the buffer.
            LogDevice(result.transferred == block.bufferLength
                          ? "IOCTL_IOCTL2Aspi pae->SrbStatus returned SRB_STATUS_SUCCESS"
                          : "IOCTL_IOCTL2Aspi pae->SrbStatus returned SRB_STATUS_DATA_OVERRUN");
            return SetResult(block, ScsiStatus::Good);
        case ScsiResult::Outcome::Busy:
            LogDevice("ERROR! IOCTL_IOCTL2Aspi pae->SrbStatus returned SRB_STATUS_BUSY");
            return SetResult(block, ScsiStatus::Busy);
        case ScsiResult::Outcome::CheckCondition:
            LogDevice("IOCTL_IOCTL2Aspi pae->SrbStatus & SRB_STATUS_AUTOSENSE_VALID returned TRUE");
            // The block's sense length sets how much is copied, so it must not exceed either of
            // the two arrays.
            std::copy_n(result.sense.begin(), block.senseLength, block.sense.begin());
            return SetResult(block, ScsiStatus::CheckCondition);
        default:
            LogDevice("ERROR! IOCTL_IOCTL2Aspi pae->SrbStatus returned :%d", result.outcome);
            return SetResult(block, ScsiStatus::Failed);
    }
}

void LogCdb(const AspiRequestBlock& block, Completion completion) {
    CString line = CString("Cdb: ") + GetCommandName(block.cdb[0]);
    for (std::size_t i = 0; i < Cdb().size(); ++i)
        line.AppendFormat(" 0x%x ", block.cdb[i]);
    LogDevice("%s Async command:%s", line, completion == Completion::Async ? "YES" : "NO");
}

}  // namespace

CHWInterfaceIOCTLPC::CHWInterfaceIOCTLPC(const CDeviceID& id) {
    m_deviceID = id;
    // Taking the flag also clears it, so of several transports that are constructed after one
    // request for a search, only the first one searches.
    if (m_devices.TakeSearchPending()) FindDevices();
}

// Lets go of the record first, because the search replaces the lists it came from, and starts
// NextDevice over at the first entry.
void CHWInterfaceIOCTLPC::FindDevices() {
    m_pDriverId.reset();
    m_searchCursor = 0;
    m_devices.FindDevices(static_cast<std::uint32_t>(GetMaxBlockSize()));
}

bool CHWInterfaceIOCTLPC::SearchDevices() {
    const CWaitCursor wait;
    try {
        FindDevices();
        return true;
    } catch (const std::exception&) {
        return false;
    }
}

void CHWInterfaceIOCTLPC::RefreshDevices() {
    if (!CanRunIOCTL() && !CanRunFirewire()) return;
    FindDevices();
    // Takes whichever device is open, even if its address isn't the current one. The next request
    // looks the record up by address again, unless a firmware download is running.
    m_pDriverId = m_devices.FindOpenRecord();
}

bool CHWInterfaceIOCTLPC::CheckDevice(std::span<std::uint8_t> inquiry) {
    if (!CHWInterface::CheckDevice(inquiry)) {
        LogDevice("CheckDevice failed!");
        return false;
    }
    const std::string text(inquiry.begin(), inquiry.end());
    // In the standard inquiry data the vendor is in bytes 8 to 15, the product in 16 to 31 and the
    // revision in 32 to 35, so 36 bytes are needed. A shorter answer still passes, but isn't
    // logged.
    if (text.size() >= 36)
        LogDevice("CheckDevice suceeded and returned vendor:%s revision:%s product:%s", text.substr(8, 8),
                  text.substr(32, 4), text.substr(16, 16));
    return true;
}

bool CHWInterfaceIOCTLPC::IsDevicePresent(const CDeviceID& id) {
    return m_devices.FindDeviceRecord(id) != nullptr;
}

bool CHWInterfaceIOCTLPC::NextDevice() {
    const CDriverDevices::List list = m_devices.GetList(m_deviceID.IsFireWire());
    // Steps on only if the current address is the entry at the cursor. With the list A, B, C and a
    // different address at the start, the calls give A, B and C and then return false, which
    // leaves the address at C.
    if (m_searchCursor < list.size() && list[m_searchCursor]->GetID() == m_deviceID) ++m_searchCursor;
    if (m_searchCursor >= list.size()) return false;
    m_deviceID = list[m_searchCursor]->GetID();
    return true;
}

bool CHWInterfaceIOCTLPC::OpenCurrentDevice() {
    // A handle that is open already is used as it is. On failure both connection flags keep their
    // values.
    if (!m_pDriverId || (!m_pDriverId->handle && !m_pDriverId->Open())) return false;
    LogDevice("Device Connected!: %s", m_pDriverId->Describe(true));
    m_driverConnected = m_connected = true;
    return true;
}

bool CHWInterfaceIOCTLPC::JITConnect() {
    LogDevice("Calls CHWInterfaceIOCTLPC::JITConnect");
    if (!OpenCurrentDevice())
        LogDevice("3.CHWInterfaceIOCTLPC::JITConnect failed IOCTL_InitDevice returned false");
    LogDevice("CHWInterfaceIOCTLPC::JITConnect returns %d", m_driverConnected);
    return m_driverConnected;
}

bool CHWInterfaceIOCTLPC::Connect() {
    if (m_driverConnected) {
        m_connected = true;
    } else {
        // Has to be fetched before the search, which replaces the lists. The shared pointer keeps
        // the record alive meanwhile.
        const CDriverDevices::Record former = m_devices.FindDeviceRecord(m_deviceID);
        FindDevices();
        const auto lock = m_devices.Lock();
        // The search leaves the handles of all found devices open. After this, only the device of
        // the current address is opened again.
        m_devices.ReleaseAllHandles();
        m_pDriverId = m_devices.FindDeviceRecord(m_deviceID);
        if (!m_pDriverId && former && m_devices.KeepMissing(former)) m_pDriverId = former;
        OpenCurrentDevice();
    }
    LogDevice("CHWInterfaceIOCTLPC::Connect fDeviceID.GetBus():%d  fDeviceID.GetUnit():%d returns %d",
              m_deviceID.GetBus(), m_deviceID.GetUnit(), m_driverConnected);
    return m_driverConnected;
}

bool CHWInterfaceIOCTLPC::Disconnect() {
    const auto lock = m_devices.Lock();
    // The member is emptied before the port is closed, and the local copy keeps the record alive
    // for that. Without a record only the flags are cleared.
    if (const CDriverDevices::Record record = std::exchange(m_pDriverId, nullptr)) {
        LogDevice("CHWInterfaceIOCTLPC::Disconnect m_pDriverId->no:%d m_pDriverId->ae.hFileHandle:%x",
                  record->no, record->handle.get());
        record->Close();
    }
    m_driverConnected = m_connected = false;
    return false;
}

// After a change to false, the next request goes through JITConnect, which sets the flag again if
// the record is open or can be opened.
bool CHWInterfaceIOCTLPC::SetDriverConnected(bool connected) {
    return std::exchange(m_driverConnected, connected) != connected;
}

void CHWInterfaceIOCTLPC::ExecuteRequest(Request& request, Completion completion) {
    const auto lock = m_devices.Lock();
    // A search may have replaced the record since the last request, so it is looked up each time.
    // During a firmware download the record at hand is kept, and a lookup happens only if there is
    // none.
    if (!m_devices.IsFirmwareDownload() || !m_pDriverId) m_pDriverId = m_devices.FindDeviceRecord(m_deviceID);
    if (m_pDriverId && (!m_connected || !m_driverConnected || !m_pDriverId->handle)) JITConnect();

    // This copy keeps the port alive to the end of the method, although TakeResult may close the
    // record's handle before the port is used again below.
    const std::shared_ptr<CScsiPort> port = m_pDriverId ? m_pDriverId->handle : nullptr;
    // Also stored when it is null. PollRequest then reports the request as finished, and the
    // failure set below gets evaluated.
    if (completion == Completion::Async) m_asyncPort = port;
    if (!port) {
        LogDevice("SendHWCommand device Bus:%d Unit:%d not found!", m_deviceID.GetBus(),
                  m_deviceID.GetUnit());
        return SetResult(request.block, ScsiStatus::Failed);
    }

    if (IsDebugLogEnabled() && !m_devices.IsFirmwareDownload()) LogCdb(request.block, completion);
    const ScsiCommand command = IOCTL_Aspi2IOCTL(request.block, request.data, GetTimeout());
    if (completion == Completion::Async) return port->Start(command);
    TakeResult(m_probe ? Probe(*port, command) : RunCommand(*port, command), request);
    // A port that was opened anew may belong to a device that has been away.
    const bool isOtherPort = m_lastPort.lock() != port;
    // Held weakly, so that remembering the port doesn't keep it open. For the first request there
    // is no last port, which counts as a different one.
    m_lastPort = port;
    // TakeReset stands on the left so that it is called after each synchronous request, also when
    // the port has changed. The flag is only ever set here, not cleared.
    m_mayHaveRestarted |= port->TakeReset() || isOtherPort;
}

// Whoever sets a longer time limit than usual writes a flash memory, which must not end halfway.
ScsiResult CHWInterfaceIOCTLPC::RunCommand(CScsiPort& port, const ScsiCommand& command) {
    using enum CDeviceWait::GivingUp;
    CDeviceWait wait(command.timeout, command.timeout > kDefaultTimeout ? Never : Allowed);
    const auto keepsWaiting = [&wait] { return wait.Continue(); };
    // Without a patience limit the command may use its full time. Otherwise it gets at most the
    // patience, and once that is lost, later commands end as given up without reaching the port.
    if (GetPatience() == 0) return port.Execute(command, keepsWaiting);
    if (HasLostPatience()) return {.outcome = ScsiResult::Outcome::GivenUp};
    const std::uint64_t end = GetTickCount64() + GetPatience();
    const ScsiResult result = port.Glance(command, [&] { return GetTickCount64() < end && keepsWaiting(); });
    if (result.outcome == ScsiResult::Outcome::GivenUp) LosePatience();
    return result;
}

// The kernel repeats a command for a busy device until the time limit. Other drivers may not.
ScsiResult CHWInterfaceIOCTLPC::Probe(CScsiPort& port, ScsiCommand command) {
    using enum ScsiResult::Outcome;
    // Once a command of this probe has found the device busy or silent, the following ones fail at
    // once, so a dead device costs its waiting time only once. BeginProbe starts afresh.
    if (m_probe != ProbeResult::Answers) return {.outcome = Failed};
    command.timeout = CDriverDevices::kSearchTimeout;
    const std::uint64_t start = GetTickCount64();
    ScsiResult result = RunCommand(port, command);
    // The time is checked before each repetition. One that begins after 4900 ms is still sent with
    // its own limit of 5000 ms, so a probe can last clearly longer than that limit.
    while (result.outcome == Busy && GetTickCount64() - start < command.timeout) {
        Sleep(kBusyPause);
        result = RunCommand(port, command);
    }
    if (result.outcome == Busy) m_probe = ProbeResult::Busy;
    if (result.outcome == TimedOut) m_probe = ProbeResult::Silent;
    return result;
}

void CHWInterfaceIOCTLPC::TakeResult(const ScsiResult& result, Request& request) {
    request.transferred = result.transferred;
    m_wasGivenUp = result.outcome == ScsiResult::Outcome::GivenUp;
    IOCTL_IOCTL2Aspi(result, request.block);
    if (result.outcome != ScsiResult::Outcome::Gone) return;
    m_wasBusy = false;
    // The handle of a device that has left never works again, even when the device returns.
    const auto lock = m_devices.Lock();
    if (m_pDriverId) m_pDriverId->Close();
    m_driverConnected = false;
}

bool CHWInterfaceIOCTLPC::PollRequest(Request& request) {
    // Without a port there is nothing to wait for: the request couldn't be started, or its result
    // has been taken already.
    if (!m_asyncPort) return true;
    const std::optional<ScsiResult> result = m_asyncPort->Poll(request.data);
    if (!result) return false;
    m_asyncPort.reset();
    TakeResult(*result, request);
    return true;
}

void CHWInterfaceIOCTLPC::AwaitRequest(Request& request) {
    // Windows that are painted meanwhile may ask for the result, too.
    const std::shared_ptr<CScsiPort> port = m_asyncPort;
    if (!port) return;
    CDeviceWait wait(GetTimeout(), CDeviceWait::GivingUp::Allowed);
    const ScsiResult result = port->Finish(request.data, [&wait] { return wait.Continue(); });
    // If PollRequest took the result during the wait, the request is filled in already and must
    // not be processed a second time.
    if (!m_asyncPort) return;
    m_asyncPort.reset();
    TakeResult(result, request);
}

void CHWInterfaceIOCTLPC::OnDeviceRemoved(const CDeviceID& id) {
    const auto lock = m_devices.Lock();
    const CDriverDevices::Record record = m_devices.FindDeviceRecord(id);
    if (!record) return;
    // The current record goes through Disconnect, which also clears the member and the connection
    // flags. For another device, closing its port is enough.
    if (record == m_pDriverId)
        Disconnect();
    else if (record->handle)
        record->Close();
    m_devices.Remove(record);
}

void CHWInterfaceIOCTLPC::LogDeviceList() {
    const auto lock = m_devices.Lock();
    for (const bool fireWire : {true, false}) {
        for (const CDriverDevices::Record& record : m_devices.GetList(fireWire))
            LogDevice("%s", record->Describe(record == m_pDriverId));
    }
}

CString CHWInterfaceIOCTLPC::GetDeviceDescription() {
    const auto lock = m_devices.Lock();
    if (m_pDriverId && m_pDriverId->handle) return m_pDriverId->Describe(true);
    return GetLocalizedString("Unknown device\n", kUnknownDeviceText);
}

CString CHWInterfaceIOCTLPC::GetDeviceKindName() {
    const auto lock = m_devices.Lock();
    if (!m_pDriverId || !m_pDriverId->handle || !m_driverConnected) return "Unknown device";
    return m_pDriverId->kind == CDriverDevice::kFireWire ? "FireWire IOCtl device" : "SCSI IOCtl device";
}

// Looks the address up anew instead of using m_pDriverId, and opens nothing: the result is null
// for an unlisted device and for a closed one.
std::shared_ptr<CScsiPort> CHWInterfaceIOCTLPC::GetSystemHandle() {
    const auto lock = m_devices.Lock();
    const CDriverDevices::Record record = m_devices.FindDeviceRecord(m_deviceID);
    return record ? record->handle : nullptr;
}
