// A client of the remote-control server on a plain socket. It never blocks on the server, which runs on the
// same thread in the tests: `waitUntil` lets that one work until a condition holds.
#pragma once

#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

#include <functional>
#include <stdexcept>

#include "Win/Source/remote/event_reader.h"

// Requests go out at once, while replies collect in `m_reader` until HasResponse takes the next
// one into `m_next`. Receive and IsClosed both rely on that call to bring the state up to date.
class RemoteClient {
public:
    using Wait = std::function<void(const std::function<bool()>&)>;
    using Response = std::unique_ptr<CEventHeaderResponse>;

    // `from` is the address that the server sees.
    RemoteClient(std::uint16_t port, Wait waitUntil, const char* host = "127.0.0.1",
                 const char* from = "127.0.0.1")
        : m_waitUntil(std::move(waitUntil)) {
        const sockaddr_in own = MakeAddress(from, 0);
        const sockaddr_in address = MakeAddress(host, port);
        // Port 0 lets the system pick the client's own port. If either call fails the client
        // counts as closed, so Receive gives null instead of waiting.
        m_isClosed = bind(m_socket, reinterpret_cast<const sockaddr*>(&own), sizeof own) != 0 ||
                     connect(m_socket, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0;
    }
    ~RemoteClient() { close(m_socket); }
    RemoteClient(const RemoteClient&) = delete;
    RemoteClient& operator=(const RemoteClient&) = delete;

    // Below those that the system gives to clients, as one may take it before the server starts.
    static std::uint16_t FindFreePort() {
        // Starting from the process number keeps test programs that run side by side apart, and
        // counting on gives later calls other ports. Process 25000 begins at 10000 + 5000 = 15000.
        static int next = getpid();
        constexpr int first = 10000, count = 20000, on = 1;
        for (int tries = 0; tries < count; ++tries) {
            const auto port = static_cast<std::uint16_t>(first + next++ % count);
            const sockaddr_in address = MakeAddress("127.0.0.1", port);
            const int probe = socket(AF_INET, SOCK_STREAM, 0);
            // Without this, a port whose old connections are still timing out would look taken.
            setsockopt(probe, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
            const bool isFree = bind(probe, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
            close(probe);
            if (isFree) return port;
        }
        throw std::runtime_error("No port is free");
    }

    void SendBytes(const std::vector<std::uint8_t>& bytes) const {
        // MSG_NOSIGNAL turns a write to a closed connection into an error; otherwise SIGPIPE would
        // end the test program.
        send(m_socket, bytes.data(), bytes.size(), MSG_NOSIGNAL);
    }
    // Both return the token, which counts from 1.
    std::int32_t Send(EEventType type, CEventHeader&& request) {
        // Type and token must be in place before PackEvent turns the request into bytes.
        request.m_nType = type;
        request.m_nToken = ++m_lastToken;
        SendBytes(PackEvent(request));
        return m_lastToken;
    }
    std::int32_t Send(EEventType type) { return Send(type, std::move(*CreateEvent(type))); }

    // Null when the server has closed the connection instead.
    Response Receive() {
        m_waitUntil([this] { return HasResponse() || m_isClosed; });
        // Releasing empties `m_next`, which lets HasResponse take the following event.
        return Response(static_cast<CEventHeaderResponse*>(m_next.release()));
    }
    template <class... Request>
    Response Ask(EEventType type, Request&&... request) {
        // An empty pack picks the overload that creates the request itself. A named request is
        // passed as an rvalue too, so Send writes type and token into the caller's object.
        const std::int32_t token = Send(type, std::move(request)...);
        Response response = Receive();
        if (!response || response->m_nToken != token || response->m_nType != GetResponseType(type))
            throw std::runtime_error("No response to " + GetEventName(type));
        return response;
    }
    Response LogOn(const std::string& password) {
        CEventLogonRequest request;
        request.m_sPassword = password;
        return Ask(EEventType::kLogon, request);
    }

    bool HasResponse() {
        std::uint8_t bytes[4096];
        // Reads until the socket has nothing more for now. A count of 0 means that the server has
        // closed the connection.
        while (!m_isClosed) {
            const ssize_t count = recv(m_socket, bytes, sizeof bytes, MSG_DONTWAIT);
            if (count < 0 && errno == EAGAIN) break;
            m_isClosed = count <= 0;
            if (count > 0) m_reader.Append(std::span(bytes).first(count));
        }
        // A response not yet fetched stays in place, and one that arrived just before the
        // connection closed is still delivered.
        if (!m_next) m_next = m_reader.TakeEvent();
        return m_next != nullptr;
    }
    // HasResponse runs first for its effect on `m_isClosed`.
    bool IsClosed() { return HasResponse(), m_isClosed; }

private:
    static sockaddr_in MakeAddress(const char* host, std::uint16_t port) {
        return {
            .sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {inet_addr(host)}, .sin_zero = {}};
    }

    const int m_socket = socket(AF_INET, SOCK_STREAM, 0);
    const Wait m_waitUntil;
    CEventReader m_reader;
    std::unique_ptr<CEventHeader> m_next;
    std::int32_t m_lastToken = 0;
    bool m_isClosed = false;
};
