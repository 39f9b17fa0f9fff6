/*
 * Builds ASPI request blocks from SCSI commands, runs them and turns their results into a status,
 * a residue and a busy state. Execute either waits and evaluates at once, or stores the request in
 * m_asyncRequest, whose result DataReady later polls and evaluates. ExecuteRequest and PollRequest
 * do the actual transfer here through the ASPI library, and a derived transport can replace them
 * while keeping the evaluation. The caller's data buffer must stay valid until an asynchronous
 * request has been evaluated, and for as long as Resend may repeat it.
 */
#include "Win/Cross/Source/devices/hw_interface_scsi_pc.h"

#include <algorithm>
#include <list>
#include <typeinfo>

#include "Win/Cross/Source/devices/device_log.h"
#include "Win/Cross/Source/devices/scsi_access.h"
#include "common/clock.h"
#include "platform/base/sync.h"

namespace {

constexpr std::int16_t kHighestUnit = 6;

ScsiStatus GetStatus(const AspiRequestBlock& block) {
    // A request that is still pending when it is evaluated has run out of time, so it counts as
    // failed.
    if (block.status == kAspiPending) return ScsiStatus::Failed;
    if (block.status != kAspiCompleted && block.status != kAspiError)
        return static_cast<ScsiStatus>(block.status);
    // An error of the adapter, such as a target that doesn't answer, leaves the target status 0.
    if (block.status == kAspiError && block.targetStatus == 0) return ScsiStatus::Failed;
    return static_cast<ScsiStatus>(block.targetStatus);
}

}  // namespace

// A request in the hands of the ASPI library. It has its own block, buffer and event, and these stay alive
// until the library lets go of them, also when the caller has given up.
class CHWInterfaceSCSIPC::AspiTransfer {
public:
    explicit AspiTransfer(const Request& request) : m_held(std::make_unique<Held>()) {
        // The library works on this copy and never on the caller's buffer, which may be gone by
        // the time a late answer arrives.
        m_held->buffer.assign(request.data.begin(), request.data.end());
        m_held->block = request.block;
        m_held->block.buffer = m_held->buffer.data();
        // The library keeps addresses inside Held. As Held lies on the heap, they stay right when
        // its owner moves to the list of abandoned transfers.
        m_held->block.completionEvent = &m_held->completed;
        m_pending = SendASPICommand(m_held->block) == kAspiPending;
    }

    ~AspiTransfer() {
        static std::mutex guard;
        static auto& abandoned = *new std::list<std::unique_ptr<Held>>;
        const std::lock_guard lock(guard);
        // A transfer that is still running is parked here instead of being freed. Each later
        // destructor call then frees the parked ones whose event has been signalled.
        if (m_pending) abandoned.push_back(std::move(m_held));
        abandoned.remove_if([](const auto& held) { return held->completed.Lock(0); });
    }

    bool Finish(Request& request, std::uint32_t milliseconds) {
        // On a timeout the request is left untouched and the transfer stays pending, so Finish can
        // be called again.
        if (m_pending && !m_held->completed.Lock(milliseconds)) return false;
        m_pending = false;
        request.block.status = m_held->block.status;
        request.block.targetStatus = m_held->block.targetStatus;
        request.block.sense = m_held->block.sense;
        // This path reports the full length whatever was moved, so the residue comes out as 0.
        request.transferred = request.data.size();
        if (request.block.flags & kAspiDataIn) std::ranges::copy(m_held->buffer, request.data.begin());
        return true;
    }

private:
    struct Held {
        AspiRequestBlock block;
        std::vector<std::uint8_t> buffer;
        CEvent completed{CEvent::Reset::Manual};
    };

    std::unique_ptr<Held> m_held;
    bool m_pending = false;
};

CHWInterfaceSCSIPC::CHWInterfaceSCSIPC() {
    // Named with its class because a constructor doesn't reach overrides. The block size is thus
    // set even for a derived transport whose own version does nothing.
    CHWInterfaceSCSIPC::ReadMaxBlockSize();
    SetBusyMarkerCheck(true);
    AddASPIUser();
    // Buses count from 0: two adapters give 1 as the highest bus, and none gives -1.
    m_maxBus = static_cast<std::int16_t>(TakeHostAdapterCount() - 1);
    m_maxUnit = kHighestUnit;
}

CHWInterfaceSCSIPC::~CHWInterfaceSCSIPC() {
    RemoveASPIUser();
}

CHWInterfaceSCSIPC::Request CHWInterfaceSCSIPC::MakeRequest(const Cdb& cdb,
                                                            std::span<std::uint8_t> data) const {
    Request request{.block = {}, .data = data};
    AspiRequestBlock& block = request.block;
    block.hostAdapter = static_cast<std::uint8_t>(m_deviceID.GetBus());
    block.target = static_cast<std::uint8_t>(m_deviceID.GetUnit());
    block.flags = kAspiNotifyByEvent;
    // A command without data gets neither direction flag.
    if (!data.empty()) block.flags |= IsDataOut(cdb[0]) ? kAspiDataOut : kAspiDataIn;
    block.bufferLength = static_cast<std::uint32_t>(data.size());
    block.cdbLength = static_cast<std::uint8_t>(GetCdbLength(cdb[0]));
    std::copy_n(cdb.begin(), block.cdbLength, block.cdb.begin());
    return request;
}

ScsiStatus CHWInterfaceSCSIPC::Execute(const Cdb& cdb, std::span<std::uint8_t> data, Completion completion) {
    if (fCurrentAsync) LogDevice("ERROR! CHWInterfaceSCSIPC::SendCommand Upps! fCurrentAsync is Ready!");
    if (completion == Completion::Async) {
        LogDevice("SendHWCommand - async");
        m_asyncRequest = MakeRequest(cdb, data);
        StartAsyncRequest();
        // This says only that the request is on its way. Its real status replaces this one when
        // DataReady evaluates it.
        return m_lastStatus = ScsiStatus::Pending;
    }
    LogDevice("SendHWCommand - sync");
    Request request = MakeRequest(cdb, data);
    ForgetBusyMarker();
    ExecuteRequest(request, Completion::Wait);
    return Evaluate(request);
}

// A scanner that had no line ready has answered. If it falls silent now, that isn't because it is busy.
void CHWInterfaceSCSIPC::ForgetBusyMarker() {
    if (m_readBusyMarker) m_wasBusy = false;
}

void CHWInterfaceSCSIPC::StartAsyncRequest() {
    ForgetBusyMarker();
    // Resend uses the same block again, so the former result has to go. Otherwise a repetition
    // that runs out of time would be taken for finished with the old status.
    m_asyncRequest.block.status = kAspiPending;
    m_asyncRequest.block.targetStatus = 0;
    m_asyncRequest.transferred = 0;
    ExecuteRequest(m_asyncRequest, Completion::Async);
    m_asyncStart = GetTickCount64();
    fCurrentAsync = true;
    m_dataReady = false;
}

ScsiStatus CHWInterfaceSCSIPC::Resend() {
    LogDevice("CHWInterfaceSCSIPC::Resend");
    // A length of 0 means that no asynchronous request has been made yet, so there is nothing to
    // repeat. Good below means only that the request was started again, not that it succeeded.
    if (m_asyncRequest.block.cdbLength == 0) return ScsiStatus::Failed;
    StartAsyncRequest();
    return ScsiStatus::Good;
}

bool CHWInterfaceSCSIPC::DataReady() {
    if (m_dataReady || !fCurrentAsync) return m_dataReady;
    // The poll comes before the time check, so a result that is there counts even if it is late.
    // After the time limit the block is evaluated as it stands, and a pending one becomes a
    // failure.
    if (!PollRequest(m_asyncRequest) && GetTickCount64() - m_asyncStart <= GetTimeout()) return false;

    static_cast<void>(Evaluate(m_asyncRequest));
    LogDevice(
        "CHWInterfaceSCSIPC::DataReady data is ready: async:%d fExecSCSICmd.SRB_Status:%d "
        "fExecSCSICmd.SRB_TargStat:%d readDataBusy:%d",
        fCurrentAsync, m_asyncRequest.block.status, m_asyncRequest.block.targetStatus, IsBusy());
    fCurrentAsync = false;
    return m_dataReady = true;
}

void CHWInterfaceSCSIPC::AwaitData() {
    // Evaluates nothing itself. DataReady has to be called afterwards to get the status.
    if (fCurrentAsync) AwaitRequest(m_asyncRequest);
}

// Returns the command's status. The last status differs from it after a busy marker.
ScsiStatus CHWInterfaceSCSIPC::Evaluate(const Request& request) {
    const AspiRequestBlock& block = request.block;
    const ScsiStatus status = m_lastStatus = GetStatus(block);
    // The minimum keeps the unsigned subtraction from wrapping if more bytes are reported than
    // were asked for. With 500 of 512 bytes transferred the residue is 12, and the last 12 bytes
    // are cleared below.
    m_residue = request.data.size() - std::min(request.transferred, request.data.size());
    if (status == ScsiStatus::Good && (block.flags & kAspiDataIn)) {
        // Done before the marker check, so that neither it nor the caller sees old buffer contents
        // behind the received data.
        std::ranges::fill(request.data.last(m_residue), 0);
        CheckReadBusyMarker(block.cdb[0], request.data);
    }
    // Success and busy update the flag, while another error leaves it alone. A device that was
    // busy and then fails is therefore still remembered as having been busy.
    if (IsBusy() || m_lastStatus == ScsiStatus::Good) m_wasBusy = IsBusy();
    m_readBusyMarker = block.cdb[0] == kHwiReadExt && request.data.size() > 2 && request.data[0] == 0xFF &&
                       request.data[1] == 0xFF;
    if (status == ScsiStatus::Failed)
        LogDevice("ERROR! CHWInterfaceSCSIPC::SendCommand fExecSCSICmd.SRB_TargStat:%d", block.targetStatus);
    if (m_lastStatus != ScsiStatus::Good && IsDebugLogEnabled())
        LogDevice("HwiCmd:%s return status code:%s", GetCommandName(block.cdb[0]),
                  GetStatusText(m_lastStatus));
    CheckSense(block);
    return status;
}

void CHWInterfaceSCSIPC::CheckSense(const AspiRequestBlock& block) {
    if (m_lastStatus != ScsiStatus::CheckCondition) return;
    // Combines the sense key, the low four bits of byte 2, with the additional sense code in byte
    // 12. Key 5 and code 0x24 give 0x524.
    const std::int32_t code = (block.sense[2] & 0x0F) << 8 | block.sense[12];
    LogDevice("ERROR! CHWInterfaceSCSIPC::CheckSense status:%s error:%u", GetStatusText(m_lastStatus), code);
    PushError(code);
}

void CHWInterfaceSCSIPC::ExecuteRequest(Request& request, Completion completion) {
    if (completion == Completion::Async) {
        // Replacing an earlier transfer destroys it, and if the library hasn't finished it, its
        // memory is parked rather than freed.
        m_asyncTransfer = std::make_unique<AspiTransfer>(request);
        return;
    }
    AspiTransfer transfer(request);
    LogDevice("- SendHWCommand - WaitForSingleObject - sync");
    if (transfer.Finish(request, GetTimeout())) LogDevice("- SendHWCommand - WaitForSingleObject - sync ack");
}

bool CHWInterfaceSCSIPC::PollRequest(Request& request) {
    LogDevice("DataReady - WaitForSingleObject check fCompletionEvent");
    // A wait of 0 only looks at the event. A transfer must exist, which DataReady ensures by
    // polling only after a request was started.
    return m_asyncTransfer->Finish(request, 0);
}

bool CHWInterfaceSCSIPC::DeviceRemoved(const CDeviceID& id) {
    // Removal of a different device, or one while not connected, is ignored and reported as false.
    if (!m_connected || id != m_deviceID) return false;
    m_connected = false;
    OnDeviceRemoved(id);
    return true;
}

CString CHWInterfaceSCSIPC::GetDeviceDescription() {
    return FormatText("Bus:%i Unit:%i prot:%s\n", {m_deviceID.GetBus(), m_deviceID.GetUnit(), "ASPI"});
}

CString CHWInterfaceSCSIPC::GetDeviceKindName() {
    return IsASPILoaded() ? "SCSI ASPI32 device" : "Unknown device";
}

bool CHWInterfaceSCSIPC::ReadMaxBlockSize() {
    const DebugOptions& options = *GetDebugOptions();
    m_maxBlockSize = static_cast<std::int32_t>(std::min<std::size_t>(
        m_scannerBlockSize ? options.scannerMaxBlockSize : options.cameraMaxBlockSize, kLongestScsiTransfer));
    return true;
}

void CHWInterfaceSCSIPC::SetBlockSizeForScanner(bool scanner) {
    if (scanner == m_scannerBlockSize) return;
    m_scannerBlockSize = scanner;
    // This is a virtual call, so a transport that overrides it decides for itself whether the size
    // changes.
    ReadMaxBlockSize();
}

bool IsASPITransport(const CHWInterface* transport) {
    // Compares the exact type. A transport derived from this class gives false, whereas a
    // dynamic_cast would accept it.
    return transport && typeid(*transport) == typeid(CHWInterfaceSCSIPC);
}
