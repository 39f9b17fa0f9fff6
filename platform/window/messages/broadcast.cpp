/*
 * Carries registered window messages between one user's running programs over Unix datagram
 * sockets. ReceiveBroadcasts binds a socket file in the runtime folder and lets Qt's event loop
 * call TakeDatagrams, which posts what arrives to the top-level windows. BroadcastSystemMessage
 * finds the other programs by the file names in that folder. listeningPath, empty until binding
 * succeeds, tells a program which socket is its own.
 */
#include "platform/window/messages/broadcast.h"

#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <QCoreApplication>
#include <QSocketNotifier>
#include <cstring>
#include <filesystem>
#include <optional>
#include <string>

#include "platform/base/runtime_folder.h"
#include "platform/window/window.h"

namespace {

// Each program that listens has a datagram socket of this name and its process number in the user's private
// runtime folder.
constexpr const char* kSocketPrefix = "messages-";

struct Datagram {
    UINT message;
    WPARAM wParam;
    LPARAM lParam;
};

std::string listeningPath;

std::optional<sockaddr_un> MakeAddress(const std::string& path) {
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    // The closing null must fit too: with Linux's 108 bytes, 107 characters are the most.
    if (path.size() >= sizeof address.sun_path) return {};
    std::memcpy(address.sun_path, path.c_str(), path.size() + 1);
    return address;
}

void PostToTopLevelWindows(const Datagram& datagram) {
    for (const CWnd* window : CWnd::GetTopLevelWindows())
        window->PostMessage(datagram.message, datagram.wParam, datagram.lParam);
}

void TakeDatagrams(int listener) {
    Datagram datagram;
    // Reads until nothing waits, when recv gives -1 instead of blocking the event loop.
    while (recv(listener, &datagram, sizeof datagram, MSG_DONTWAIT) == sizeof datagram)
        // Other numbers mean something else in each window.
        if (datagram.message >= 0xC000 && datagram.message <= 0xFFFF) PostToTopLevelWindows(datagram);
}

// Removes what a program that crashed has left.
bool SendDatagram(int sender, const std::string& path, const Datagram& datagram) {
    const std::optional<sockaddr_un> address = MakeAddress(path);
    if (!address) return false;
    const auto* receiver = reinterpret_cast<const sockaddr*>(&*address);
    if (sendto(sender, &datagram, sizeof datagram, MSG_DONTWAIT, receiver, sizeof *address) >= 0) return true;
    // The file is there but no socket is bound to it. After other errors, such as a full queue,
    // its owner may still be alive.
    if (errno == ECONNREFUSED) unlink(path.c_str());
    return false;
}

}  // namespace

bool ReceiveBroadcasts() {
    if (!listeningPath.empty()) return true;
    const std::string folder = GetRuntimeFolder();
    const std::string path = folder + kSocketPrefix + std::to_string(getpid());
    const std::optional<sockaddr_un> address = MakeAddress(path);
    if (folder.empty() || !address) return false;
    const int listener = socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    if (listener < 0) return false;
    // Process numbers come round again, and bind fails when a file of that name exists.
    unlink(path.c_str());
    if (bind(listener, reinterpret_cast<const sockaddr*>(&*address), sizeof *address) != 0) {
        close(listener);
        return false;
    }
    listeningPath = path;
    // atexit takes a plain function, which can't capture the path; hence the global.
    std::atexit([] { unlink(listeningPath.c_str()); });
    auto* notifier = new QSocketNotifier(listener, QSocketNotifier::Read, QCoreApplication::instance());
    QObject::connect(notifier, &QSocketNotifier::activated, [listener] { TakeDatagrams(listener); });
    return true;
}

bool BroadcastSystemMessage(UINT message, WPARAM wParam, LPARAM lParam) {
    const std::string folder = GetRuntimeFolder();
    if (folder.empty()) return false;
    const int sender = socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    if (sender < 0) return false;
    const Datagram datagram{message, wParam, lParam};
    bool received = false;
    std::error_code failure;
    // Given an error code, a folder that can't be opened makes the loop empty rather than
    // throwing.
    for (const auto& entry : std::filesystem::directory_iterator(folder, failure)) {
        const std::string path = entry.path().string();
        if (!entry.path().filename().string().starts_with(kSocketPrefix) || path == listeningPath) continue;
        // Unlike ||, this goes on sending after the first success.
        received |= SendDatagram(sender, path, datagram);
    }
    close(sender);
    return received;
}
