#include "platform/window/session.h"

#include <sys/eventfd.h>
#include <unistd.h>

#include <QGuiApplication>
#include <QSessionManager>
#include <QSocketNotifier>
#include <QTimer>
#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <utility>

#include "platform/window/application.h"
#include "platform/window/dialogs/message_box.h"
#include "platform/window/messages/message_queue.h"
#include "platform/window/native/display_server.h"
#include "platform/window/window.h"

namespace {

// Carries a signal from its handler to the main thread.
int s_signalEvent = -1;
// Requests that the main thread has not seen yet.
std::atomic<int> s_unseenRequests = 0;
constexpr int kMostUnseenRequests = 2;

bool s_isFollowing = false;
// Until the user refuses. After one SIGTERM or SIGINT the next one insists.
bool s_isAskedToEnd = false;
bool s_hadRequest = false;
std::function<void()> s_store;
std::function<bool()> s_isUnwelcome;
std::function<bool()> s_confirm;

// A closing terminal sends SIGHUP more than once, which is no insisting.
void OnSignal(int signal) {
    const int error = errno;
    // The program hangs.
    if (signal != SIGHUP && ++s_unseenRequests > kMostUnseenRequests) _exit(128 + signal);
    eventfd_write(s_signalEvent, 1);
    errno = error;
}

void Store() {
    // It may run messages, and with them the next request.
    const std::function<void()> store = std::exchange(s_store, nullptr);
    if (!store) return;
    const MessageBoxAnswers nobodyAnswers([](const MessageBoxRequest&) { return IDCANCEL; });
    store();
    s_store = store;
}

void StoreAndConfirm(QSessionManager& session) {
    Store();
    if (!s_isUnwelcome || !s_isUnwelcome()) return;
    // Without this permission the session waits for a minute at most.
    const bool mayAsk = session.allowsInteraction();
    const bool mayEnd = s_confirm();
    if (!mayAsk) return;
    if (!mayEnd) session.cancel();
    session.release();
}

// What the objects of the program would still do at a regular end can't be done from within a command.
[[noreturn]] void EndAtOnce() {
    std::fflush(nullptr);
    _exit(EXIT_FAILURE);
}

void AskForExit() {
    constexpr int retryMilliseconds = 100;
    s_isAskedToEnd = true;
    // Start-up runs messages too, but can't be ended half-way.
    if (!AfxGetMainWnd() || !AfxGetApp()->IsRunning())
        QTimer::singleShot(retryMilliseconds, qApp, AskForExit);
    else
        AfxGetMainWnd()->PostMessage(WM_COMMAND, ID_APP_EXIT);
}

void AnswerSignal() {
    eventfd_t count = 0;
    if (eventfd_read(s_signalEvent, &count) != 0) return;
    const bool isRequest = s_unseenRequests.exchange(0) > 0;
    Store();
    if (isRequest && std::exchange(s_hadRequest, true)) EndAtOnce();
    AskForExit();
}

// The session's own request comes as an event, which would close all windows.
class QuitFilter : public QObject {
public:
    using QObject::QObject;

    bool eventFilter(QObject* receiver, QEvent* event) override {
        if (receiver != qApp || event->type() != QEvent::Quit) return false;
        Store();
        AskForExit();
        return true;
    }
};

// The window system calls exit() when its display has gone, from wherever the program is.
void OnExitCall() {
    constexpr unsigned secondsForStoring = 20;
    if (!s_isFollowing) return;
    // Whoever has the lock of a file may wait for the main thread.
    alarm(secondsForStoring);
    if (MessageQueue::Get().IsMainThread()) Store();
    EndAtOnce();
}

// Of a process that exits, the objects of its thread end first. All others are still there.
struct ExitWatch {
    ~ExitWatch() { OnExitCall(); }
};

// What the next login starts. The window system would name a program that doesn't exist.
void DescribeRestart(QSessionManager& session) {
    const QString program = QCoreApplication::applicationFilePath();
    session.setRestartCommand({program});
    session.setManagerProperty("Program", program);
}

void ReceiveSignals() {
    s_signalEvent = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    if (s_signalEvent < 0) return;
    auto* notifier = new QSocketNotifier(s_signalEvent, QSocketNotifier::Read, qApp);
    QObject::connect(notifier, &QSocketNotifier::activated, AnswerSignal);
    struct sigaction action {};
    action.sa_handler = OnSignal;
    action.sa_flags = SA_RESTART;
    for (const int signal : {SIGTERM, SIGINT, SIGHUP}) {
        struct sigaction former {};
        // Whoever started the program with a signal ignored, as nohup does, meant it.
        if (sigaction(signal, nullptr, &former) == 0 && former.sa_handler != SIG_IGN)
            sigaction(signal, &action, nullptr);
    }
}

}  // namespace

bool IsOffscreen() {
    return qgetenv("QT_QPA_PLATFORM").startsWith("offscreen");
}

const char* WhyNoWindows() {
    if (qApp || IsOffscreen() || CanOpenXDisplay()) return nullptr;
    if (qEnvironmentVariableIsEmpty("WAYLAND_DISPLAY")) return "there is no display to show its windows on";
    return "this Wayland desktop shows no X11 windows. Install the package xwayland, and log in again";
}

void FollowSession(std::function<void()> store, std::function<bool()> isUnwelcome,
                   std::function<bool()> confirm) {
    StartWindowSystem();
    s_store = std::move(store);
    s_isUnwelcome = std::move(isUnwelcome);
    s_confirm = std::move(confirm);
    if (std::exchange(s_isFollowing, true)) return;
    thread_local const ExitWatch watch;
    // For a second call of exit(), while the first one stores.
    std::atexit(OnExitCall);
    QObject::connect(qGuiApp, &QGuiApplication::commitDataRequest, qApp, StoreAndConfirm);
    QObject::connect(qGuiApp, &QGuiApplication::saveStateRequest, qApp, DescribeRestart);
    qApp->installEventFilter(new QuitFilter(qApp));
    ReceiveSignals();
}

bool IsAskedToEnd() {
    return s_isAskedToEnd;
}

void RefuseToEnd() {
    s_isAskedToEnd = s_hadRequest = false;
}

void LeaveSession() {
    s_isFollowing = false;
    s_store = nullptr;
    s_isUnwelcome = s_confirm = nullptr;
}
