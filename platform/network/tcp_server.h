// Listens on a TCP port and carries the bytes of its connections. Nothing blocks, and nothing but the wake-up
// function is called from inside the event loop: the owner fetches what has come when it suits it. Main
// thread only.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

class CTcpServer {
public:
    // Counts from 1; a number is never used twice.
    using ConnectionId = std::int32_t;
    enum class Reach { kLoopback, kAllAddresses };

    // `wakeUp` is called when a peer has come, gone or sent something. It must not use this object.
    explicit CTcpServer(std::function<void()> wakeUp);
    ~CTcpServer();

    // Port 0 takes any free one.
    bool Listen(std::uint16_t port, Reach reach, std::string& errorText);
    // Also closes all connections.
    void Stop();
    bool IsListening() const;
    std::uint16_t GetPort() const;

    bool HasNewPeer() const;
    // The next peer that waits. Its number is valid until Close, also when the peer has gone.
    std::optional<ConnectionId> Accept();
    std::string GetPeerAddress(ConnectionId id) const;
    bool IsConnected(ConnectionId id) const;
    // What has arrived. A peer is held back while 64 KB of its data wait here.
    std::vector<std::uint8_t> Receive(ConnectionId id);
    // Something has arrived that Receive has not given yet.
    bool HasUnread(ConnectionId id) const;
    void Send(ConnectionId id, std::span<const std::uint8_t> bytes);
    // What the peer has not been willing to take so far.
    std::int64_t CountUnsentBytes(ConnectionId id) const;
    // Drops the unsent bytes.
    void Close(ConnectionId id);

private:
    struct State;
    const std::function<void()> m_wakeUp;
    ConnectionId m_lastId = 0;
    // Null unless it listens.
    std::unique_ptr<State> m_state;
};
