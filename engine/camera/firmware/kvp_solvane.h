// The link to a camera body's controllers through the relay of the back that sits on it. It lives for one
// firmware download, and owns nothing of what it is given.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "engine/camera/firmware/kvp_report.h"
#include "engine/camera/pages/bank_pages.h"
#include "engine/camera/protocol/back_codes.h"

class CCamera;
class CCameraBackProtocol;
class CProgress;

class CKVPSolvane {
public:
    // Destination, source, the payload's length, and the payload.
    using Message = std::vector<std::uint8_t>;
    static constexpr std::size_t kLongestPayload = 27;

    // The progress may be null.
    CKVPSolvane(CProgress* progress, CCamera& camera, const CKVPReport& report);

    KvpResult Connect();
    void Disconnect();
    bool IsConnected() const { return m_connected; }
    // Switches the relay off, and has the back meet the body anew.
    BackResult RestoreBodyLink();

    // Whether the message got there is told by WaitSent.
    KvpResult SendMessage(std::uint8_t destination, std::uint8_t source,
                          std::span<const std::uint8_t> payload);
    KvpResult WaitSent();
    KvpResult ReceiveMessage(Message& message);
    KvpResult SetWakeUp(bool on);
    static constexpr std::uint8_t GetOwnAddress() { return 0x50; }

private:
    // Also false when the user has cancelled.
    bool Read(CModePage& page);
    bool Write(CModePage& page);
    // False when the user has cancelled.
    bool LetBodySettle();
    bool AnnounceBody();
    bool StartRelay();
    void ClearRequests();

    CProgress* m_progress;
    CCamera& m_camera;
    CCameraBackProtocol& m_protocol;
    const CKVPReport& m_report;
    CModePageI2Crelay m_relay;
    bool m_connected = false;
    bool m_writeFailed = false;
};
