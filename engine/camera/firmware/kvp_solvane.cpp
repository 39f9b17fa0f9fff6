#include "engine/camera/firmware/kvp_solvane.h"

#include <algorithm>
#include <numeric>

#include "common/clock.h"
#include "engine/camera/camera.h"
#include "engine/camera/device/camera_texts.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/devices/transport/hw_interface.h"

namespace {

void NameBody(CModePageCameraBody& page) {
    page.Set(page.kCameraBody, kBodyZ7);
    page.Set(page.kAction, page.kSetBody);
}

}  // namespace

CKVPSolvane::CKVPSolvane(CProgress* progress, CCamera& camera, const CKVPReport& report)
    : m_progress(progress), m_camera(camera), m_protocol(*camera.GetProtocol()), m_report(report) {}

bool CKVPSolvane::Read(CModePage& page) {
    return m_protocol.ReadModePage(page) == BackResult::kOK && !IsCancelled(m_progress);
}

bool CKVPSolvane::Write(CModePage& page) {
    return m_protocol.WriteModePage(page) == BackResult::kOK;
}

bool CKVPSolvane::LetBodySettle() {
    m_protocol.Wait(3000);
    return !IsCancelled(m_progress);
}

KvpResult CKVPSolvane::Connect() {
    const auto waitCursor = m_camera.ShowWaitCursor();
    CHWInterface* const transport = m_protocol.GetInterface();
    if (transport && !transport->IsConnected() && transport->Connect()) m_report.Log("Camera connected!");
    if (!AnnounceBody() || !StartRelay()) return KvpResult::kNotConnected;
    m_connected = m_relay.Get(m_relay.kRelayReady) || m_report.Fail(KvpText::kRelayNotReady);
    return m_connected ? KvpResult::kOK : KvpResult::kNotConnected;
}

bool CKVPSolvane::AnnounceBody() {
    CModePageCameraBody body;
    if (!Read(body)) return false;
    NameBody(body);
    CModePageDisplaySetup display;
    if (!Write(body) || !Read(display)) return false;
    display.Set(display.kCameraBody, kBodyZ7);
    return Write(display) && !IsCancelled(m_progress) && LetBodySettle();
}

bool CKVPSolvane::StartRelay() {
    if (!Read(m_relay)) return false;
    for (const auto flag : {m_relay.kRelayEnable, m_relay.kRelayStart}) {
        m_relay.Set(flag, true);
        if (!Write(m_relay)) return false;
    }
    return Read(m_relay);
}

void CKVPSolvane::Disconnect() {
    if (!std::exchange(m_connected, false)) return;
    (void)m_protocol.ReadModePage(m_relay);
    ClearRequests();
    m_relay.Set(m_relay.kRelayEnable, false);
    Write(m_relay);
    if (CHWInterface* const transport = m_protocol.GetInterface(); transport && transport->IsConnected()) {
        transport->Disconnect();
        m_report.Log("Camera disconnected!");
    }
}

BackResult CKVPSolvane::RestoreBodyLink() {
    constexpr std::uint8_t restartWithBody = 4;
    Disconnect();
    CHWInterface* const transport = m_protocol.GetInterface();
    if (!transport || transport->IsConnected()) return BackResult::kUnavailable;
    transport->Connect();
    CModePageCameraBody body;
    if (const BackResult result = m_protocol.ReadModePage(body); result != BackResult::kOK) return result;
    if (!LetBodySettle()) return BackResult::kCancelled;
    NameBody(body);
    const BackResult result = m_protocol.WriteModePage(body);
    m_protocol.Wait(3000);
    if (result == BackResult::kOK) (void)m_protocol.RestartBack(restartWithBody);
    return result;
}

// The page is written as a whole, and must not ask again for what it asked last time.
void CKVPSolvane::ClearRequests() {
    m_relay.Set(m_relay.kRelayStart, false);
    m_relay.Set(m_relay.kRelayMode, 0);
    m_relay.Set(m_relay.kTransmitRequest, false);
    m_relay.Set(m_relay.kTransmitLength, 0);
}

KvpResult CKVPSolvane::SendMessage(std::uint8_t destination, std::uint8_t source,
                                   std::span<const std::uint8_t> payload) {
    if (!m_connected) return KvpResult::kNotConnected;
    if (payload.size() > kLongestPayload) return KvpResult::kMessageTooLong;
    Message frame{destination, source, static_cast<std::uint8_t>(payload.size())};
    std::ranges::copy(payload, std::back_inserter(frame));
    frame.push_back(
        std::accumulate(frame.begin(), frame.end(), std::uint8_t{0}, std::bit_xor<std::uint8_t>()));
    ClearRequests();
    m_relay.SetMessage(frame);
    m_relay.Set(m_relay.kRelayData, 0xFF, frame.size());
    m_writeFailed = !Write(m_relay);
    return KvpResult::kOK;
}

KvpResult CKVPSolvane::WaitSent() {
    if (!m_connected) return KvpResult::kNotConnected;
    CModePageStatus status;
    for (const std::uint32_t start = GetTickCount(); !m_writeFailed && GetTickCount() - start <= 100;
         m_camera.Idle()) {
        if (m_protocol.PollStatusPage(status) == BackResult::kOK &&
            !(status.Get(status.kStatusBits) & status.kBusy))
            return KvpResult::kOK;
    }
    return KvpResult::kNotAcknowledged;
}

KvpResult CKVPSolvane::ReceiveMessage(Message& message) {
    if (!m_connected) return KvpResult::kNotConnected;
    if (m_protocol.ReadModePage(m_relay) != BackResult::kOK || !m_relay.Get(m_relay.kReceiveReady))
        return KvpResult::kBufferEmpty;
    message = m_relay.GetReceivedMessage();
    return KvpResult::kOK;
}

KvpResult CKVPSolvane::SetWakeUp(bool on) {
    if (!m_connected) return KvpResult::kNotConnected;
    ClearRequests();
    m_relay.Set(m_relay.kRelayMode, on ? 1 : 2);
    Write(m_relay);
    return KvpResult::kOK;
}
