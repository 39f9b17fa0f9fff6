/*
 * Serves the remote clients' connections: logs them on, cuts their bytes into requests and sends
 * the responses. Poll does the regular work, first serving each known connection and then
 * accepting new ones. Requests that need the program go into m_requests, where TakeRequest fetches
 * them, and SendResponse closes the circle. A client that breaks a rule causes a
 * std::runtime_error, which Poll turns into a log line and a closed connection.
 */
#include "Win/Source/remote/remote_server.h"

#include <algorithm>
#include <stdexcept>

#include "common/clock.h"
#include "platform/network/password_hash.h"

namespace {

constexpr std::uint64_t kLogonPauseMilliseconds = 1000;
constexpr std::int64_t kMostUnsentBytes = 1024 * 1024;

}  // namespace

CRemoteServer::CRemoteServer(std::function<void()> wakeUp, std::function<void(const std::string&)> log)
    : m_tcp(std::move(wakeUp)), m_log(std::move(log)) {}

bool CRemoteServer::Start(const ServerSettings& settings, std::string& errorText) {
    using Reach = CTcpServer::Reach;
    // Also ends an earlier run, so no connection that logged on with the old password outlives a
    // change of settings.
    Stop();
    m_passwordHash = settings.passwordHash;
    return m_tcp.Listen(settings.port,
                        settings.acceptsOtherComputers ? Reach::kAllAddresses : Reach::kLoopback, errorText);
}

// The logon pauses in m_nextLogons stay, so a restart doesn't cut them short.
void CRemoteServer::Stop() {
    m_requests.clear();
    m_connections.clear();
    m_tcp.Stop();
}

std::size_t CRemoteServer::CountUsers() const {
    return std::ranges::count_if(m_connections, [](const auto& entry) { return entry.second.isLoggedOn; });
}

// The iterator moves on only after Serve has returned; after a throw, erase gives the next entry.
// One failing client thus doesn't keep the others from being served.
void CRemoteServer::Poll() {
    for (auto entry = m_connections.begin(); entry != m_connections.end();) {
        const UserId user = entry->first;
        try {
            Serve(user, entry->second);
            ++entry;
        } catch (const std::runtime_error& reason) {
            Log(user, std::string("disconnected. ") + reason.what());
            m_tcp.Close(user);
            entry = m_connections.erase(entry);
        }
    }
    // Pauses that are over go, or the map would grow with each address that ever gave a wrong
    // password.
    std::erase_if(m_nextLogons, [](const auto& entry) { return entry.second <= GetTickCount64(); });
    AcceptConnections();
}

void CRemoteServer::AcceptConnections() {
    while (m_tcp.HasNewPeer()) {
        // A stranger is dropped only when the places are full, as the second half isn't evaluated
        // before.
        const bool hasRoom = m_connections.size() < kMostConnections || DropOldestSilentStranger();
        // It stays at the door until the logons before it have been read.
        if (!hasRoom && HasStranger()) return;
        // Without room this is reached only when everyone connected is logged on. The peer is then
        // accepted just to be closed, instead of being left waiting.
        const std::optional<UserId> user = m_tcp.Accept();
        if (!user) return;
        if (!hasRoom) {
            Log(*user, "was turned away: there are too many connections.");
            m_tcp.Close(*user);
            continue;
        }
        Connection& connection = m_connections[*user];
        connection.address = m_tcp.GetPeerAddress(*user);
        connection.waitStart = GetTickCount64();
        Log(*user, "connected from " + connection.address + ".");
    }
}

bool CRemoteServer::HasStranger() const {
    return std::ranges::any_of(m_connections, [](const auto& entry) { return !entry.second.isLoggedOn; });
}

// Otherwise anybody could keep all clients out by connecting and saying nothing.
bool CRemoteServer::DropOldestSilentStranger() {
    const auto stranger = std::ranges::find_if(m_connections, [this](const auto& entry) {
        // A stranger that has sent something may be about to log on, and one with open requests
        // has logged off and is still owed responses. Neither loses its place.
        return !entry.second.isLoggedOn && entry.second.openRequests == 0 && !m_tcp.HasUnread(entry.first);
    });
    if (stranger == m_connections.end()) return false;
    Log(stranger->first, "disconnected. It has not logged on, and its place is needed.");
    m_tcp.Close(stranger->first);
    m_connections.erase(stranger);
    return true;
}

// The pause belongs to the address and not to the connection, so connecting anew doesn't get round
// it.
bool CRemoteServer::MayLogOn(const Connection& connection) const {
    const auto pause = m_nextLogons.find(connection.address);
    return pause == m_nextLogons.end() || GetTickCount64() >= pause->second;
}

void CRemoteServer::Serve(UserId user, Connection& connection) {
    const std::uint64_t now = GetTickCount64();
    // For a logged-on client the clock runs only while part of an event is in the reader. An idle
    // client can stay as long as it likes.
    if (connection.isLoggedOn && connection.reader.IsEmpty()) connection.waitStart = now;
    if (!connection.isLoggedOn && !MayLogOn(connection)) {
        // During a pause its bytes stay unread in m_tcp. Time that the server makes it wait isn't
        // held against it, but a silent one still runs out of patience.
        if (m_tcp.HasUnread(user)) connection.waitStart = now;
    } else {
        connection.reader.Append(m_tcp.Receive(user));
        while (std::unique_ptr<CEventHeader> request = connection.reader.TakeEvent()) {
            connection.waitStart = now;
            // Replaces whatever number the client sent. Answers, the log and the check for
            // departed clients go by it.
            request->m_nUserId = user;
            Handle(connection, std::move(request));
        }
    }
    if (!m_tcp.IsConnected(user)) throw std::runtime_error("The client has closed the connection.");
    // Responses pile up for a client that doesn't read them; beyond 1 MiB it is dropped to bound
    // the memory.
    if (m_tcp.CountUnsentBytes(user) > kMostUnsentBytes) throw std::runtime_error("It reads no responses.");
    // After a logoff it may still wait for responses.
    if (!connection.isLoggedOn && connection.openRequests > 0) connection.waitStart = now;
    if (now - connection.waitStart > kPatienceMilliseconds)
        throw std::runtime_error(connection.isLoggedOn ? "An event has stalled." : "It has not logged on.");
}

void CRemoteServer::Handle(Connection& connection, std::unique_ptr<CEventHeader> request) {
    const EEventType type = request->m_nType;
    if (!IsRequest(type)) throw std::runtime_error("It has sent a response.");
    // Comes before the check below, as a logon is the one request allowed from a stranger.
    if (const auto* logon = dynamic_cast<const CEventLogonRequest*>(request.get()))
        return LogOn(connection, *logon);
    if (!connection.isLoggedOn) throw std::runtime_error("It has not logged on.");

    if (type == EEventType::kLogoff) {
        connection.isLoggedOn = false;
        Log(request->m_nUserId, "logged off.");
    }
    // These are answered at once, ahead of requests still waiting, and don't count as open. A ping
    // therefore works while the program is busy.
    if (type == EEventType::kLogoff || type == EEventType::kPing) return Answer(*request, eErrorOK);
    if (connection.openRequests >= kMostOpenRequests)
        return Answer(*request, eErrorLumiVistaBusy, "Too many requests are waiting.");
    // Taken back in SendResponse, so each request queued here needs exactly one response. A client
    // whose count stayed at the limit would get nothing but busy answers.
    ++connection.openRequests;
    m_requests.push_back(std::move(request));
}

void CRemoteServer::LogOn(Connection& connection, const CEventLogonRequest& request) {
    if (!connection.isLoggedOn && !IsPasswordRight(request.m_sPassword, m_passwordHash)) {
        // Set before the throw, since the connection and its address are gone once Poll has caught
        // it.
        m_nextLogons[connection.address] = GetTickCount64() + kLogonPauseMilliseconds;
        // The answer must come first: the throw makes Poll close the connection.
        Answer(request, eErrorNOK, "Wrong password.");
        throw std::runtime_error("Wrong password.");
    }
    if (!connection.isLoggedOn) Log(request.m_nUserId, "logged on.");
    connection.isLoggedOn = true;
    Answer(request, eErrorOK);
}

void CRemoteServer::Answer(const CEventHeader& request, EError error, const char* reason) {
    const std::unique_ptr<CEventHeaderResponse> response = CreateResponseTo(request);
    response->m_lLumiVistaErrorCode = error;
    response->m_sReason = reason;
    m_tcp.Send(request.m_nUserId, PackEvent(*response));
}

// Skips requests whose client has left in the meantime, and gives null when none is left.
std::unique_ptr<CEventHeader> CRemoteServer::TakeRequest() {
    while (!m_requests.empty()) {
        std::unique_ptr<CEventHeader> request = std::move(m_requests.front());
        m_requests.pop_front();
        if (IsConnected(request->m_nUserId)) return request;
    }
    return nullptr;
}

void CRemoteServer::SendResponse(const CEventHeaderResponse& response) {
    const auto found = m_connections.find(response.m_nUserId);
    // The client may have gone while its request ran; its count went with the connection.
    if (found == m_connections.end()) return;
    --found->second.openRequests;
    m_tcp.Send(response.m_nUserId, PackEvent(response));
}

void CRemoteServer::Log(UserId user, const std::string& text) const {
    m_log("User " + std::to_string(user) + " " + text);
}
