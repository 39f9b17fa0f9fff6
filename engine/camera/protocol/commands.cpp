// Sending commands, and the commands of the backs with mode pages.
#include <algorithm>

#include "common/clock.h"
#include "engine/camera/pages/bank_pages.h"
#include "engine/camera/protocol/byte_order.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/camera/protocol/vendor_opcodes.h"
#include "engine/devices/transport/hw_interface.h"

namespace {

constexpr std::uint8_t kTraceModeSense = 0x80;
constexpr std::uint8_t kTraceModeSelect = 0xC0;

std::uint8_t MillisecondsForTrace(std::uint32_t start) {
    return static_cast<std::uint8_t>(std::min(GetTickCount() - start, 255u));
}

Cdb MakeMemoryCdb(std::uint8_t opcode, std::uint32_t address, std::uint8_t kind, std::size_t length) {
    Cdb cdb{opcode, static_cast<std::uint8_t>(ByteOf(address, 3) & 0x1F), kind};
    WriteBigEndian(cdb, 3, 3, address);
    WriteBigEndian(cdb, 6, 3, static_cast<std::uint32_t>(length));
    return cdb;
}

// A text is as long as it is, and a verified block tells by itself what is missing.
bool MayEndEarly(const Cdb& cdb) {
    constexpr std::uint8_t verifiedDataCode = 0x5A;
    constexpr std::uint8_t texts[] = {kMemoryBodyText, kMemoryDebugText, kMemorySelfTestText, kMemoryLogText};
    return (cdb[0] == kHwiReadExt && std::ranges::count(texts, cdb[2]) > 0) ||
           (cdb[0] == kHwiRead && cdb[5] == verifiedDataCode);
}

// The serial presence detect data of the known module.
constexpr auto kKnownMemoryModule = [] {
    std::array<std::uint8_t, 128> bytes{128, 8, 4, 13, 10,  1,  64, 0,  1,  117, 84, 0,
                                        130, 8, 0, 1,  143, 4,  6,  1,  1,  0,   14, 160,
                                        96,  0, 0, 20, 15,  20, 45, 64, 21, 8,   21, 8};
    bytes[62] = 18;
    bytes[63] = 210;
    bytes[126] = 100;
    bytes[127] = 175;
    return bytes;
}();

}  // namespace

// The transport takes one command at a time, but settings may change while a live frame is on its way.
bool CCameraBackProtocol::AwaitTransport() {
    constexpr std::uint32_t timeOut = 10000;
    for (const std::uint32_t start = GetTickCount(); IsCommandRunning(); Idle()) {
        if (GetTickCount() - start >= timeOut) AbandonCommand(BackResult::kTimeOut);
    }
    return m_pInterface != nullptr;
}

bool CCameraBackProtocol::IsCommandRunning() {
    if (m_asyncRunning && m_pInterface->DataReady()) {
        m_asyncRunning = false;
        m_asyncResult = Evaluate(m_asyncCommand.cdb, m_pInterface->GetLastStatus());
    }
    return m_asyncRunning;
}

void CCameraBackProtocol::AbandonCommand(BackResult result) {
    if (m_asyncRunning || m_pending || m_asyncResult == BackResult::kBusy) m_asyncResult = result;
    m_asyncRunning = false;
    m_pending.reset();
}

BackResult CCameraBackProtocol::Send(const Cdb& cdb, std::span<std::uint8_t> data, bool async) {
    if (!AwaitTransport()) return BackResult::kUnavailable;
    const ScsiStatus status =
        m_pInterface->SendCommand(cdb, data, async ? Completion::Async : Completion::Wait);
    if (!async) return Evaluate(cdb, status);
    m_asyncCommand = {cdb, data, true};
    m_asyncRunning = status == ScsiStatus::Pending;
    return m_asyncResult = m_asyncRunning ? BackResult::kRunning : Evaluate(cdb, status);
}

BackResult CCameraBackProtocol::Evaluate(const Cdb& cdb, ScsiStatus status) {
    constexpr std::int32_t mediumErrorKey = 3;
    m_hadMediumError =
        status == ScsiStatus::CheckCondition && m_pInterface->GetLastError() >> 8 == mediumErrorKey;
    if (IsGoodOrTolerated(status) && m_pInterface->IsBusy()) status = ScsiStatus::Busy;
    if (IsGoodOrTolerated(status) && m_pInterface->GetResidue() != 0 && !MayEndEarly(cdb))
        status = ScsiStatus::Failed;
    if (NoteStatus(status) == BackResult::kOK) return BackResult::kOK;
    return status == ScsiStatus::Busy ? BackResult::kBusy : BackResult::kFailed;
}

BackResult CCameraBackProtocol::NoteStatus(ScsiStatus status) {
    m_lastStatus = status;
    if (IsGoodOrTolerated(status)) return BackResult::kOK;
    const auto code = static_cast<std::uint16_t>(status);
    m_trace.Add(CCommandTrace::kFailure, 0, ByteOf(code, 1), ByteOf(code, 0));
    return BackResult::kFailed;
}

// The command never got a status from the back, as while it restarts.
bool CCameraBackProtocol::WasRejected() const {
    return (static_cast<std::uint16_t>(m_lastStatus) & 0x8000) != 0;
}

BackResult CCameraBackProtocol::SendVendorCommand(const Cdb& cdb, std::span<std::uint8_t> data) {
    if (!CanSendVendorCommands()) return BackResult::kUnavailable;
    m_trace.Add(cdb[0], cdb[0], cdb[1], cdb[2]);
    return Send(cdb, data, false) == BackResult::kOK ? BackResult::kOK : BackResult::kFailed;
}

BackResult CCameraBackProtocol::ReadModePage(CModePage& page) {
    if (!AwaitTransport()) return BackResult::kUnavailable;
    constexpr std::uint32_t soon = 1000;
    const std::uint32_t start = GetTickCount();
    ScsiStatus status = page.Read(m_pInterface);
    // What a back says of itself is kept for long, so it may stumble once.
    if (!IsGoodOrTolerated(status) && GetTickCount() - start < soon) status = page.Read(m_pInterface);
    m_trace.Add(kTraceModeSense + page.GetPageCode(), IsGoodOrTolerated(status) ? 0 : 0xFE,
                MillisecondsForTrace(start));
    return NoteStatus(status);
}

BackResult CCameraBackProtocol::WriteModePage(CModePage& page) {
    if (!AwaitTransport()) return BackResult::kFailed;
    const std::uint32_t start = GetTickCount();
    const ScsiStatus status = page.Write(m_pInterface);
    m_trace.Add(kTraceModeSelect + page.GetPageCode(), 0, MillisecondsForTrace(start));
    if (NoteStatus(status) != BackResult::kOK) return BackResult::kFailed;
    // A body's firmware takes thousands of relay messages, which cannot afford the pauses.
    return WaitUntilReady(kReadyTimeOut,
                          Is(BackType::kBank) && page.GetPageCode() == CModePageI2Crelay::kCode);
}

BackResult CCameraBackProtocol::ReadMemory(std::uint32_t address, std::uint8_t kind,
                                           std::span<std::uint8_t> data, bool async) {
    if (!CanSendVendorCommands()) return BackResult::kUnavailable;
    const Cdb cdb = MakeMemoryCdb(kHwiReadExt, address, kind, data.size());
    m_trace.Add(cdb[0], kind, cdb[6] | cdb[7], cdb[8]);
    return Send(cdb, data, async);
}

BackResult CCameraBackProtocol::WriteMemory(std::uint32_t address, std::uint8_t kind,
                                            std::span<const std::uint8_t> data) {
    if (IsOld() || !AwaitTransport()) return BackResult::kUnavailable;
    const Cdb cdb = MakeMemoryCdb(kHwiWriteExt, address, kind, data.size());
    m_trace.Add(cdb[0], kind, cdb[6] | cdb[7], cdb[8]);
    const std::uint32_t start = GetTickCount();
    const ScsiStatus status = m_pInterface->SendData(cdb, data);
    const bool failed = NoteStatus(status) != BackResult::kOK;
    if (failed && (WasRejected() || status == ScsiStatus::Failed)) return BackResult::kFailed;
    if (data.size() < 1000 && GetTickCount() - start > 5000) return BackResult::kFailed;
    if (failed) return BackResult::kNotInFirmware;
    if (m_pInterface->GetResidue() != 0) return BackResult::kFailed;

    if (kind <= kMemoryLastChunk) return BackResult::kOK;
    if (kind == kMemoryEditionGainMap && Is(BackType::kEdition)) {
        constexpr std::size_t flashBytesPerMillisecond = 350;
        Wait(static_cast<std::uint32_t>(data.size() / flashBytesPerMillisecond));
    } else if (kind >= kMemoryGainMap) {
        Wait(kBusyPollInterval);
    }
    return WaitUntilReady(15000) == BackResult::kOK ? BackResult::kOK : BackResult::kUnavailable;
}

std::size_t CCameraBackProtocol::GetBlockSize(std::uint8_t kind) {
    if (kind == 1) return 0x4000;
    if (kind == 2 || kind == 3) return 0x2000;
    if (kind == 4) return 0x8000;
    return kind >= 5 && kind <= 19 ? 0x10000 : 0;
}

BackResult CCameraBackProtocol::SendBlock(std::uint8_t kind, std::span<const std::uint8_t> data) {
    const std::size_t size = GetBlockSize(kind);
    if (size == 0) return BackResult::kUnavailable;
    if (!data.empty() && data.size() < size) return BackResult::kOutOfRange;
    std::vector<std::uint8_t> block(data.begin(), data.begin() + (data.empty() ? 0 : size));
    return SendVendorCommand({kOpSendBlock, 0, !data.empty(), kind}, block);
}

BackResult CCameraBackProtocol::RestartBack(std::uint8_t mode) {
    return SendVendorCommand({kOpRestart, 0, 0, mode});
}

BackResult CCameraBackProtocol::RelayI2C(bool write, std::uint8_t device, std::uint8_t deviceRegister,
                                         std::uint16_t& value) {
    const std::uint8_t length = write ? 0 : device == 0 || device == 5 ? 2 : 1;
    std::array<std::uint8_t, 2> reply{};
    const Cdb cdb{kOpRelayI2C, 0,      write ? ByteOf(value, 0) : std::uint8_t{0},
                  write,       device, deviceRegister,
                  0,           0,      length};
    const BackResult result = SendVendorCommand(cdb, std::span(reply).first(length));
    if (result == BackResult::kOK && !write)
        value = static_cast<std::uint16_t>(ReadLittleEndian(reply, 0, 2));
    return result;
}

BackResult CCameraBackProtocol::SendDiagnostic(std::uint8_t test) {
    if (Is(BackType::kEdition) && test == 3) {
        test = 5;
    } else if (!Is(BackType::kBank)) {
        return BackResult::kNotSupported;
    }
    if (SendVendorCommand({kHwiSendDiagnostic, 0, test}) != BackResult::kOK) return BackResult::kFailed;
    return test == 4 || test == 7 || test == 8 ? BackResult::kOK : WaitUntilReady(kReadyTimeOut);
}

bool CCameraBackProtocol::CheckMemoryModule() {
    constexpr std::uint8_t memoryModuleDevice = 4;
    if (!HasBankPages()) return true;
    std::array<std::uint8_t, kKnownMemoryModule.size()> bytes;
    for (std::size_t i = 0; i < bytes.size(); ++i) {
        std::uint16_t value = 0;
        if (RelayI2C(false, memoryModuleDevice, static_cast<std::uint8_t>(i), value) != BackResult::kOK)
            return true;
        bytes[i] = ByteOf(value, 0);
    }
    return bytes != kKnownMemoryModule;
}

std::uint32_t CCameraBackProtocol::GetMaxTransferSize() const {
    if (!IsConnected()) return 0;
    constexpr std::int32_t longest = kLongestScsiTransfer;
    if (Is(BackType::kBank) || Is(BackType::kEdition)) return longest;
    return static_cast<std::uint32_t>(std::clamp(m_pInterface->GetMaxBlockSize(), 0, longest)) & ~1u;
}

void CCameraBackProtocol::SetTraceEnabled(bool on) {
    on ? m_trace.Start() : m_trace.Stop();
}

void CCameraBackProtocol::TraceDownloadStep(std::uint8_t step, std::uint8_t shot) {
    m_trace.Add(CCommandTrace::kFailure, step, 0, shot);
}
