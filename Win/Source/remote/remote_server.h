#pragma once

#include <deque>
#include <functional>
#include <map>

#include "Win/Source/remote/event_reader.h"
#include "Win/Source/remote/server_settings.h"
#include "platform/network/tcp_server.h"

// The door for remote clients: it accepts connections, checks their logon, answers Logon, Logoff and Ping,
// and lets through only the other requests of those that have logged on. A client that misbehaves loses its
// connection, and no other client notices. The server window owns it; main thread only.
class CRemoteServer {
public:
    using UserId = CTcpServer::ConnectionId;

    // For the logon, and for the rest of an event that has begun to arrive.
    static constexpr std::uint64_t kPatienceMilliseconds = 30'000;
    static constexpr std::size_t kMostConnections = 16;
    static constexpr std::int32_t kMostOpenRequests = 64;

    // `wakeUp` asks for a call of Poll, and must not make that call itself.
    CRemoteServer(std::function<void()> wakeUp, std::function<void(const std::string&)> log);

    bool Start(const ServerSettings& settings, std::string& errorText);
    void Stop();
    bool IsRunning() const { return m_tcp.IsListening(); }
    std::uint16_t GetPort() const { return m_tcp.GetPort(); }
    std::size_t CountUsers() const;
    bool IsConnected(UserId user) const { return m_connections.contains(user) && m_tcp.IsConnected(user); }

    // After a wake-up, and a few times a second for the time limits.
    void Poll();
    // In the order of arrival; null when there is none. Each is owed one response.
    std::unique_ptr<CEventHeader> TakeRequest();
    // Nothing happens when its user has gone.
    void SendResponse(const CEventHeaderResponse& response);

private:
    struct Connection {
        std::string address;
        CEventReader reader;
        bool isLoggedOn = false;
        // Since when it owes a logon or the rest of an event.
        std::uint64_t waitStart = 0;
        std::int32_t openRequests = 0;
    };

    void AcceptConnections();
    bool HasStranger() const;
    bool DropOldestSilentStranger();
    bool MayLogOn(const Connection& connection) const;
    // These throw std::runtime_error when the connection has to end.
    void Serve(UserId user, Connection& connection);
    void Handle(Connection& connection, std::unique_ptr<CEventHeader> request);
    void LogOn(Connection& connection, const CEventLogonRequest& request);
    void Answer(const CEventHeader& request, EError error, const char* reason = "");
    void Log(UserId user, const std::string& text) const;

    CTcpServer m_tcp;
    const std::function<void(const std::string&)> m_log;
    std::string m_passwordHash;
    // A wrong password holds up the logons from its computer for a moment, so that guessing is slow. They are
    // read in the order of their connections, so that a right one among them has its turn.
    std::map<std::string, std::uint64_t> m_nextLogons;
    std::map<UserId, Connection> m_connections;
    std::deque<std::unique_ptr<CEventHeader>> m_requests;
};
