/*
 * Defines how each event is laid out in a stream and which class belongs to which type. One table,
 * kEventKinds, drives the names and the creation of both requests and responses. Each Read and
 * Write pair handles its base class first and then its own fields in the same order, so a change
 * to one needs the same change in the other. The fields carry no tags: their order alone tells
 * them apart.
 */
#include "Win/Source/remote/events.h"

#include <algorithm>
#include <stdexcept>

#include "engine/foundation/streams/stream.h"

namespace {

using Maker = std::unique_ptr<CEventHeader> (*)();

// Gives every event class a maker of the same signature, so that the table can hold them as plain
// function pointers.
template <class Event>
std::unique_ptr<CEventHeader> Make() {
    return std::make_unique<Event>();
}

// One row covers a request and its response. A row that names no maker gets the bare header for
// the request and the bare response header for the answer, as Ping does.
struct EventKind {
    EEventType request;
    const char* name;
    Maker makeRequest = Make<CEventHeader>;
    Maker makeResponse = Make<CEventHeaderResponse>;
};

// Setup, shots and scan share one body, so the class alone doesn't tell these requests apart;
// m_nType does.
constexpr Maker kMakeSetup = Make<CEventPutCameraSetupRequest>;
constexpr EventKind kEventKinds[] = {
    {EEventType::kLogon, "Logon", Make<CEventLogonRequest>},
    {EEventType::kLogoff, "Logoff"},
    {EEventType::kGetCameraSetup, "GetCameraSetup", Make<CEventHeader>, Make<CEventGetCameraSetupResponse>},
    {EEventType::kPutCameraSetup, "PutCameraSetup", kMakeSetup},
    {EEventType::kSingleShot, "SingleShot", kMakeSetup},
    {EEventType::kMultiShot, "MultiShot", kMakeSetup},
    {EEventType::kMicroStep, "MicroStep", kMakeSetup},
    {EEventType::kPreview, "Preview", kMakeSetup},
    {EEventType::kPing, "Ping"},
    {EEventType::kScanQvx, "ScanQvx", kMakeSetup},
    {EEventType::kLumiVistaLogon, "LumiVistaLogon", Make<CEventHeader>, Make<CEventLumiVistaLogonResponse>},
    {EEventType::kLumiVistaLogoff, "LumiVistaLogoff"},
};

// Finds the same row for both halves of a pair: 19 and 20 both give ScanQvx. 21 and 22 match no
// row and give null.
const EventKind* FindKind(EEventType type) {
    const auto found = std::ranges::find_if(kEventKinds, [type](const EventKind& kind) {
        return type == kind.request || type == GetResponseType(kind.request);
    });
    return found == std::end(kEventKinds) ? nullptr : found;
}

std::vector<std::string> ReadList(CStream& stream) {
    const std::uint32_t count = stream.ReadUInt32();
    // The count comes from the sender. Without this limit a few bytes could ask for billions of
    // strings in the next line, before the first read could fail.
    if (count > stream.GetSize() - stream.Tell())
        throw std::runtime_error("A list is longer than its event.");
    std::vector<std::string> list(count);
    std::ranges::generate(list, [&] { return stream.ReadString(); });
    return list;
}

void WriteList(CStream& stream, const std::vector<std::string>& list) {
    stream.WriteUInt32(static_cast<std::uint32_t>(list.size()));
    for (const std::string& text : list)
        stream.WriteString(text);
}

}  // namespace

// The row holds the bare name and the parity adds the ending: 9 and 10 share "SingleShot", and 10
// becomes "SingleShotResponse".
std::string GetEventName(EEventType type) {
    const EventKind* kind = FindKind(type);
    return kind ? std::string(kind->name) + (IsRequest(type) ? "Request" : "Response") : "";
}

std::unique_ptr<CEventHeader> CreateEvent(EEventType type) {
    const EventKind* kind = FindKind(type);
    if (!kind) return nullptr;
    std::unique_ptr<CEventHeader> event = IsRequest(type) ? kind->makeRequest() : kind->makeResponse();
    // The makers leave the type at zero, and one class serves several types, so it must be set
    // here.
    event->m_nType = type;
    return event;
}

std::unique_ptr<CEventHeaderResponse> CreateResponseTo(const CEventHeader& request) {
    // Keeps the cast below valid. For a response, say 10, the next number is 11, which would
    // create a MultiShot request; for an unknown type there would be no object at all.
    if (!IsRequest(request.m_nType) || !FindKind(request.m_nType))
        throw std::logic_error("This is no request.");
    // Every makeResponse in the table gives a CEventHeaderResponse or a class derived from it, so
    // the static cast holds. The new pointer takes over what release() lets go.
    std::unique_ptr<CEventHeaderResponse> response(
        static_cast<CEventHeaderResponse*>(CreateEvent(GetResponseType(request.m_nType)).release()));
    response->m_nToken = request.m_nToken;
    response->m_nUserId = request.m_nUserId;
    return response;
}

// --- Requests ---

void CEventHeader::Read(CStream& stream) {
    // The version is only stored. The caller compares it with GetVersion(), since fields of
    // another version may be laid out differently.
    m_readVersion = stream.ReadUInt8();
    // Any byte gets through the cast; CreateEvent returns null for one without a row.
    m_nType = static_cast<EEventType>(stream.ReadUInt8());
    m_nToken = stream.ReadInt32();
    m_nUserId = stream.ReadInt32();
}

void CEventHeader::Write(CStream& stream) const {
    stream.WriteUInt8(GetVersion());
    stream.WriteUInt8(static_cast<std::uint8_t>(m_nType));
    stream.WriteInt32(m_nToken);
    stream.WriteInt32(m_nUserId);
}

void CEventLogonRequest::Read(CStream& stream) {
    CEventHeader::Read(stream);
    m_sPassword = stream.ReadString();
}

void CEventLogonRequest::Write(CStream& stream) const {
    CEventHeader::Write(stream);
    stream.WriteString(m_sPassword);
}

void CEventPutCameraSetupRequest::Read(CStream& stream) {
    CEventHeader::Read(stream);
    m_nCaptureType = static_cast<RemoteCaptureType>(stream.ReadInt32());
    m_nAperture = stream.ReadInt32();
    m_nShutterSpeed = stream.ReadInt32();
    // ISO, name and path are all plain texts, so a changed order would swap them without an error.
    for (std::string* text : {&m_sISO, &m_sImageName, &m_sImagePath})
        *text = stream.ReadString();
}

void CEventPutCameraSetupRequest::Write(CStream& stream) const {
    CEventHeader::Write(stream);
    stream.WriteInt32(static_cast<std::int32_t>(m_nCaptureType));
    stream.WriteInt32(m_nAperture);
    stream.WriteInt32(m_nShutterSpeed);
    for (const std::string* text : {&m_sISO, &m_sImageName, &m_sImagePath})
        stream.WriteString(*text);
}

std::string CEventPutCameraSetupRequest::DumpBody() const {
    // Shows the raw values: a request that changes nothing reads 5, -1, -1 and three times "-1.0".
    return "Capture type: " + std::to_string(static_cast<int>(m_nCaptureType)) +
           ", aperture: " + std::to_string(m_nAperture) +
           ", shutter speed: " + std::to_string(m_nShutterSpeed) + ", ISO: " + m_sISO +
           ", name: " + m_sImageName + ", path: " + m_sImagePath;
}

// --- Responses ---

void CEventHeaderResponse::Read(CStream& stream) {
    // The common part comes first, so a client finds error code, mode and reason in the same place
    // in every response.
    CEventHeader::Read(stream);
    m_lLumiVistaErrorCode = stream.ReadInt32();
    m_nLumiVistaMode = static_cast<RemoteMode>(stream.ReadUInt8());
    m_sReason = stream.ReadString();
}

void CEventHeaderResponse::Write(CStream& stream) const {
    CEventHeader::Write(stream);
    stream.WriteInt32(m_lLumiVistaErrorCode);
    stream.WriteUInt8(static_cast<std::uint8_t>(m_nLumiVistaMode));
    stream.WriteString(m_sReason);
}

void CEventGetCameraSetupResponse::Read(CStream& stream) {
    CEventHeaderResponse::Read(stream);
    m_nCurrentCaptureType = static_cast<RemoteCaptureType>(stream.ReadInt32());
    m_nCurrentAperture = stream.ReadInt32();
    m_nCurrentShutterSpeed = stream.ReadInt32();
    for (std::string* text : {&m_sCurrentISO, &m_sCurrentImageName, &m_sCurrentImagePath})
        *text = stream.ReadString();
    // Each list carries its own count, so an empty one is still written and the next one is found.
    for (auto* list : {&m_CaptureTypes, &m_Apertures, &m_ShutterSpeeds, &m_ISOs})
        *list = ReadList(stream);
}

void CEventGetCameraSetupResponse::Write(CStream& stream) const {
    CEventHeaderResponse::Write(stream);
    stream.WriteInt32(static_cast<std::int32_t>(m_nCurrentCaptureType));
    stream.WriteInt32(m_nCurrentAperture);
    stream.WriteInt32(m_nCurrentShutterSpeed);
    for (const std::string* text : {&m_sCurrentISO, &m_sCurrentImageName, &m_sCurrentImagePath})
        stream.WriteString(*text);
    for (const auto* list : {&m_CaptureTypes, &m_Apertures, &m_ShutterSpeeds, &m_ISOs})
        WriteList(stream, *list);
}

void CEventLumiVistaLogonResponse::Read(CStream& stream) {
    CEventHeaderResponse::Read(stream);
    m_sProductName = stream.ReadString();
}

void CEventLumiVistaLogonResponse::Write(CStream& stream) const {
    CEventHeaderResponse::Write(stream);
    stream.WriteString(m_sProductName);
}
