#pragma once

// The records that remote clients and the program exchange. docs/remote-control.md gives their bytes.

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "Win/Source/remote/error_codes.h"
#include "engine/foundation/streams/streamable.h"

// Requests are odd, and each is answered with the next even type.
enum class EEventType : std::uint8_t {
    kLogon = 1,
    kLogoff = 3,
    kGetCameraSetup = 5,
    kPutCameraSetup = 7,
    kSingleShot = 9,
    kMultiShot = 11,
    kMicroStep = 13,
    kPreview = 15,
    kPing = 17,
    kScanQvx = 19,
    kLumiVistaLogon = 23,
    kLumiVistaLogoff = 25,
};

constexpr bool IsRequest(EEventType type) {
    return static_cast<int>(type) % 2 == 1;
}
constexpr EEventType GetResponseType(EEventType request) {
    return static_cast<EEventType>(static_cast<int>(request) + 1);
}
// "SingleShotRequest"; empty for an unknown type.
std::string GetEventName(EEventType type);

enum class RemoteCaptureType : std::int32_t {
    kSingleShot = 0,
    kMultiShot = 1,
    kMicroStep = 2,
    // A single shot into the temporary file.
    kPreview = 3,
    kUnchanged = 5,
};

enum class RemoteMode : std::uint8_t { kUnknown = 0, kVirtual = 1, kCamera = 2, kScanner = 4 };

// Every event begins with it, and some requests are no more.
struct CEventHeader : CStreamable {
    void Read(CStream& stream) override;
    void Write(CStream& stream) const override;
    // What a request holds besides its header, for the log. Never a password.
    virtual std::string DumpBody() const { return {}; }

    EEventType m_nType{};
    // The client's own number, which comes back in the response.
    std::int32_t m_nToken = 0;
    // The connection. The server fills it in, whatever the client has sent.
    std::int32_t m_nUserId = -1;
};

struct CEventLogonRequest : CEventHeader {
    void Read(CStream& stream) override;
    void Write(CStream& stream) const override;

    std::string m_sPassword;
};

// Also the body of the four shot requests and of the scan request.
struct CEventPutCameraSetupRequest : CEventHeader {
    // These leave a setting as it is.
    static constexpr std::int32_t kSameNumber = -1;
    static constexpr const char* kSameText = "-1.0";

    void Read(CStream& stream) override;
    void Write(CStream& stream) const override;
    std::string DumpBody() const override;

    RemoteCaptureType m_nCaptureType = RemoteCaptureType::kUnchanged;
    std::int32_t m_nAperture = kSameNumber;
    std::int32_t m_nShutterSpeed = kSameNumber;
    // The ISO value times 100.
    std::string m_sISO = kSameText;
    std::string m_sImageName = kSameText;
    std::string m_sImagePath = kSameText;
};

struct CEventHeaderResponse : CEventHeader {
    void Read(CStream& stream) override;
    void Write(CStream& stream) const override;

    std::int32_t m_lLumiVistaErrorCode = eErrorOK;
    RemoteMode m_nLumiVistaMode = RemoteMode::kUnknown;
    // Empty after a success.
    std::string m_sReason;
};

struct CEventGetCameraSetupResponse : CEventHeaderResponse {
    void Read(CStream& stream) override;
    void Write(CStream& stream) const override;

    RemoteCaptureType m_nCurrentCaptureType = RemoteCaptureType::kSingleShot;
    std::int32_t m_nCurrentAperture = 0;
    std::int32_t m_nCurrentShutterSpeed = 0;
    std::string m_sCurrentISO;
    std::string m_sCurrentImageName;
    std::string m_sCurrentImagePath;
    std::vector<std::string> m_CaptureTypes;
    std::vector<std::string> m_Apertures;
    std::vector<std::string> m_ShutterSpeeds;
    std::vector<std::string> m_ISOs;
};

struct CEventLumiVistaLogonResponse : CEventHeaderResponse {
    void Read(CStream& stream) override;
    void Write(CStream& stream) const override;

    std::string m_sProductName;
};

// Of the class that belongs to the type; null for an unknown type.
std::unique_ptr<CEventHeader> CreateEvent(EEventType type);
// With the request's token and user.
std::unique_ptr<CEventHeaderResponse> CreateResponseTo(const CEventHeader& request);
