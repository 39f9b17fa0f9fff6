/*
 * Wraps a Qt server and its accepted sockets, which share one State that exists just while the
 * server listens. Qt's signals do no more than call the wake-up function; the owner then polls
 * with HasNewPeer and Accept, and works on a connection through its number. As Qt moves bytes
 * mainly in the event loop, some methods ask the system directly about a socket.
 */
#include "platform/network/tcp_server.h"

#include <poll.h>

#include <QNetworkProxy>
#include <QTcpServer>
#include <QTcpSocket>
#include <map>

namespace {

constexpr qint64 kReadBufferBytes = 64 * 1024;

}  // namespace

struct CTcpServer::State {
    QTcpServer server;
    // Must stay after the server: members are destroyed in reverse order, and a server that went
    // first would delete its sockets as its children, before these pointers delete them again.
    std::map<ConnectionId, std::unique_ptr<QTcpSocket>> sockets;
};

CTcpServer::CTcpServer(std::function<void()> wakeUp) : m_wakeUp(std::move(wakeUp)) {}

CTcpServer::~CTcpServer() = default;

bool CTcpServer::Listen(std::uint16_t port, Reach reach, std::string& errorText) {
    // Frees the old port first, so listening anew on the same one can succeed. If the new attempt
    // fails, nothing listens.
    Stop();
    auto state = std::make_unique<State>();
    state->server.setProxy(QNetworkProxy::NoProxy);
    if (!state->server.listen(reach == Reach::kLoopback ? QHostAddress::LocalHost : QHostAddress::Any,
                              port)) {
        errorText = state->server.errorString().toStdString();
        return false;
    }
    QObject::connect(&state->server, &QTcpServer::newConnection, [this] { m_wakeUp(); });
    m_state = std::move(state);
    return true;
}

void CTcpServer::Stop() {
    m_state.reset();
}

bool CTcpServer::IsListening() const {
    return m_state != nullptr;
}

std::uint16_t CTcpServer::GetPort() const {
    return m_state ? m_state->server.serverPort() : 0;
}

bool CTcpServer::HasNewPeer() const {
    return m_state && m_state->server.hasPendingConnections();
}

std::optional<CTcpServer::ConnectionId> CTcpServer::Accept() {
    QTcpSocket* socket = m_state ? m_state->server.nextPendingConnection() : nullptr;
    if (!socket) return std::nullopt;
    // The counter lives outside State, so numbers go on rising after a Stop and a new Listen.
    m_state->sockets[++m_lastId].reset(socket);
    socket->setReadBufferSize(kReadBufferBytes);
    socket->setSocketOption(QAbstractSocket::LowDelayOption, 1);
    // A peer whose cable was pulled must not keep its place for ever.
    socket->setSocketOption(QAbstractSocket::KeepAliveOption, 1);
    QObject::connect(socket, &QTcpSocket::readyRead, [this] { m_wakeUp(); });
    QObject::connect(socket, &QTcpSocket::disconnected, [this] { m_wakeUp(); });
    return m_lastId;
}

// Here and in the methods below m_state must not be null. For a closed number, at() throws.
std::string CTcpServer::GetPeerAddress(ConnectionId id) const {
    return m_state->sockets.at(id)->peerAddress().toString().toStdString();
}

bool CTcpServer::IsConnected(ConnectionId id) const {
    const QTcpSocket& socket = *m_state->sockets.at(id);
    if (socket.state() != QAbstractSocket::ConnectedState) return false;
    // Qt learns of a hang-up only in the event loop, which a busy program may not have seen for long.
    pollfd hangUp{.fd = static_cast<int>(socket.socketDescriptor()), .events = POLLRDHUP, .revents = 0};
    // With a timeout of 0 this returns at once. A peer that has merely ended its sending side
    // counts as gone too, though Receive can still fetch what Qt has read from it.
    return poll(&hangUp, 1, 0) <= 0;
}

std::vector<std::uint8_t> CTcpServer::Receive(ConnectionId id) {
    QTcpSocket& socket = *m_state->sockets.at(id);
    // Gives just what Qt has already read, so it can be empty although HasUnread says true.
    const QByteArray bytes = socket.bytesAvailable() > 0 ? socket.readAll() : QByteArray();
    return {bytes.begin(), bytes.end()};
}

bool CTcpServer::HasUnread(ConnectionId id) const {
    const QTcpSocket& socket = *m_state->sockets.at(id);
    if (socket.bytesAvailable() > 0) return true;
    // Qt reads only in the event loop, so what came a moment ago is still with the system.
    pollfd data{.fd = static_cast<int>(socket.socketDescriptor()), .events = POLLIN, .revents = 0};
    return poll(&data, 1, 0) > 0 && !(data.revents & (POLLHUP | POLLERR));
}

void CTcpServer::Send(ConnectionId id, std::span<const std::uint8_t> bytes) {
    // Bytes for a peer that has gone are dropped without an error.
    if (!IsConnected(id)) return;
    QTcpSocket& socket = *m_state->sockets.at(id);
    socket.write(reinterpret_cast<const char*>(bytes.data()), std::ssize(bytes));
    // The program may now be busy for long without coming back to the event loop.
    socket.flush();
}

std::int64_t CTcpServer::CountUnsentBytes(ConnectionId id) const {
    return m_state->sockets.at(id)->bytesToWrite();
}

void CTcpServer::Close(ConnectionId id) {
    // Deletes the socket at once, so this must not run inside one of that socket's own signals.
    m_state->sockets.erase(id);
}
