// The requests that a camera body's controllers understand, and their replies.
#include <algorithm>

#include "common/clock.h"
#include "engine/camera/camera.h"
#include "engine/camera/firmware/kvp_lib.h"
#include "engine/camera/protocol/byte_order.h"

namespace {

// The first byte of a payload.
enum MessageKind : std::uint8_t {
    kAttachedModuleRequest = 0x80,
    kAttachedModuleReply = 0x81,
    kModuleTestReply = 0xA1,
    kModuleTestRequest = 0xB1,
    kMemoryRequest = 0xC0,
    kMemoryReply = 0xC1,
    kAwake = 0xE5,
    kReset = 0xF0,
    kWakeUpAnswer = 0xF6,
};

constexpr std::uint8_t kHost = CKVPSolvane::GetOwnAddress();
constexpr std::size_t kPayloadOffset = 3;

std::array<std::uint8_t, 5> MakeModuleTest(const ModuleRequest& request) {
    return {kModuleTestRequest, request.command, request.parameters[0], request.parameters[1],
            request.parameters[2]};
}

}  // namespace

KvpResult CKVPLib::WaitForReply(Message& reply, std::uint32_t timeOut, const ReplyFilter& filter) {
    for (const std::uint32_t start = GetTickCount(); GetTickCount() - start <= timeOut; m_camera.Idle()) {
        const KvpResult result = m_link.ReceiveMessage(reply);
        if (result == KvpResult::kBufferEmpty) continue;
        if (result != KvpResult::kOK) return result;
        if (reply.size() >= filter.leastSize && reply[0] == filter.destination.value_or(reply[0]) &&
            reply[1] == filter.source && (!filter.kind || reply[kPayloadOffset] == *filter.kind))
            return KvpResult::kOK;
    }
    return KvpResult::kReplyTimeOut;
}

// The request goes to the controller from which the reply is expected.
KvpResult CKVPLib::Request(Payload payload, const ReplyFilter& filter, Message& reply,
                           std::uint32_t timeOut) {
    const auto ask = [&] {
        KvpResult result = m_link.SendMessage(filter.source, kHost, payload);
        if (result == KvpResult::kOK) result = m_link.WaitSent();
        return result == KvpResult::kOK ? WaitForReply(reply, timeOut, filter) : result;
    };
    if (ask() == KvpResult::kOK) return KvpResult::kOK;
    const KvpResult result = ask();
    // The first reply may only have been late. Then another follows, which must not answer the next request.
    if (Message second; result == KvpResult::kOK) (void)WaitForReply(second, timeOut, filter);
    return result;
}

KvpResult CKVPLib::RequestModuleTest(std::uint8_t module, const ModuleRequest& request,
                                     std::uint32_t* value) {
    Message reply;
    const KvpResult result = Request(MakeModuleTest(request), {kHost, module, kModuleTestReply, 8}, reply);
    if (result != KvpResult::kOK) return result;
    if (reply[kPayloadOffset + 1] != request.command) return KvpResult::kWrongCommand;
    if (value) *value = ReadBigEndian(reply, kPayloadOffset + 2, 3);
    return result;
}

KvpResult CKVPLib::RequestAttachedModule(std::uint8_t& information) {
    constexpr std::size_t informationOffset = 10;
    const std::uint8_t request[] = {kAttachedModuleRequest};
    Message reply;
    const KvpResult result =
        Request(request, {kHost, kMainController, kAttachedModuleReply, informationOffset + 1}, reply);
    if (result == KvpResult::kOK) information = reply[informationOffset];
    return result;
}

KvpResult CKVPLib::PrepareFlash(std::uint8_t module) {
    std::array<std::uint8_t, 4> key;
    WriteLittleEndian(key, 0, 4, m_keys.flashUnlock);
    Message reply;
    return Request(key, {kHost, module, std::nullopt, kPayloadOffset}, reply, 15000);
}

KvpResult CKVPLib::RequestFlashWrite(std::uint8_t module, std::uint32_t address, Payload data,
                                     std::uint8_t alsoGood) {
    Message payload(4 + data.size());
    WriteLittleEndian(payload, 0, 4, address);
    std::ranges::copy(data, payload.begin() + 4);
    Message reply;
    const KvpResult result = Request(payload, {kHost, module, std::nullopt}, reply);
    if (result != KvpResult::kOK) return result;
    const std::uint8_t status = reply[kPayloadOffset];
    return status == 0 || status == alsoGood ? KvpResult::kOK : KvpResult::kFlashWriteFailed;
}

KvpResult CKVPLib::WriteFlash(std::uint8_t module, std::uint32_t address, Payload data) {
    return RequestFlashWrite(module, address, data, 0);
}

KvpResult CKVPLib::FinalizeFlash(std::uint8_t module) {
    const std::array guard{ByteOf(m_keys.guardValue, 0), ByteOf(m_keys.guardValue, 1)};
    return RequestFlashWrite(module, m_keys.guardAddress, guard, guard[0]);
}

KvpResult CKVPLib::WriteEeprom(std::uint8_t module, std::uint32_t address, Payload data) {
    constexpr std::uint8_t writeControl = 0x70;
    constexpr std::uint8_t writtenBits = 0x30;
    std::array<std::uint8_t, 13> payload{kMemoryRequest,
                                         static_cast<std::uint8_t>(writeControl + data.size())};
    WriteBigEndian(payload, 2, 3, address);
    std::ranges::copy(data, payload.begin() + 5);
    Message reply;
    const KvpResult result = Request(payload, {kHost, module, kMemoryReply, 5}, reply);
    if (result != KvpResult::kOK) return result;
    const bool written = (reply[kPayloadOffset + 1] & writtenBits) == writtenBits;
    return written ? KvpResult::kOK : KvpResult::kMemoryRequestFailed;
}

bool CKVPLib::ResetBody() {
    constexpr std::uint8_t everybody = 0x00;
    constexpr std::uint8_t resetSource = 0x8E;
    const std::uint8_t request[] = {kReset};
    const KvpResult result = m_link.SendMessage(everybody, resetSource, request);
    if (result != KvpResult::kOK) return m_report.Fail(KvpText::kResetNotSent, result, "sending a Reset");
    Sleep(1000);
    return true;
}

// Only a body that runs its main program reacts to the wake-up line.
std::optional<BodyMode> CKVPLib::GetBodyMode() {
    if (const KvpResult result = m_link.SetWakeUp(true); result != KvpResult::kOK) {
        m_report.Fail(KvpText::kModeUnknown, result, "setting the WUP.");
        return std::nullopt;
    }
    Message reply;
    if (WaitForReply(reply, 1000, {std::nullopt, kMainController, kAwake}) != KvpResult::kOK)
        return ProbeSilentBody();
    return GreetAwakeBody(reply[0]) ? std::optional(BodyMode::kNormal) : std::nullopt;
}

bool CKVPLib::GreetAwakeBody(std::uint8_t ownAddress) {
    constexpr ModuleRequest leaveNormalMode{0x32};
    const auto succeeds = [&](KvpResult result, const char* when) {
        return result == KvpResult::kOK || m_report.Fail(KvpText::kModeUnknown, result, when);
    };
    const std::uint8_t answer[] = {kWakeUpAnswer, 0};
    Message reply;
    return succeeds(m_link.SendMessage(kMainController, ownAddress, answer), "sending message") &&
           succeeds(WaitForReply(reply, 2000, {ownAddress, kMainController, kAwake}),
                    "waiting for wakeup reply.") &&
           succeeds(m_link.SetWakeUp(false), "setting the WUP.") &&
           succeeds(RequestModuleTest(kMainController, leaveNormalMode), "sending ModTestRequest.") &&
           succeeds(RequestModuleTest(kMainController, m_keys.downloadRequest), "sending ModTestRequest.");
}

// In service mode it replies to a module test; the boot loader only acknowledges it.
std::optional<BodyMode> CKVPLib::ProbeSilentBody() {
    (void)m_link.SetWakeUp(false);
    Sleep(1000);
    if (const KvpResult result = m_link.SendMessage(kMainController, kHost, MakeModuleTest({}));
        result != KvpResult::kOK) {
        m_report.Fail(KvpText::kModeUnknown, result, "sending ModTestRequest.");
        return std::nullopt;
    }
    if (m_link.WaitSent() != KvpResult::kOK) return BodyMode::kAbsent;
    Message reply;
    const bool replies =
        WaitForReply(reply, 1000, {kHost, kMainController, kModuleTestReply}) == KvpResult::kOK;
    return replies ? BodyMode::kService : BodyMode::kBoot;
}
