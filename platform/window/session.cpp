#include "platform/window/session.h"

#include <sys/eventfd.h>

#include <QGuiApplication>
#include <QSocketNotifier>
#include <QTimer>
#include <cerrno>
#include <csignal>

#include "platform/window/application.h"
#include "platform/window/native/display_server.h"
#include "platform/window/window.h"

namespace {

// Carries a signal from its handler to the main thread.
int s_signalEvent = -1;

void OnSignal(int) {
    const int error = errno;
    eventfd_write(s_signalEvent, 1);
    errno = error;
}

void AskForExit() {
    constexpr int retryMilliseconds = 100;
    // Start-up runs messages too, but can't be ended half-way.
    if (!AfxGetMainWnd() || !AfxGetApp()->IsRunning())
        QTimer::singleShot(retryMilliseconds, qApp, AskForExit);
    else
        AfxGetMainWnd()->PostMessage(WM_COMMAND, ID_APP_EXIT);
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

void AskForExitOnSystemRequest() {
    if (s_signalEvent >= 0) return;
    StartWindowSystem();
    QObject::connect(qGuiApp, &QGuiApplication::commitDataRequest, qApp, AskForExit);
    s_signalEvent = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    if (s_signalEvent < 0) return;
    auto* notifier = new QSocketNotifier(s_signalEvent, QSocketNotifier::Read, qApp);
    QObject::connect(notifier, &QSocketNotifier::activated, [] {
        eventfd_t count = 0;
        if (eventfd_read(s_signalEvent, &count) == 0) AskForExit();
    });
    struct sigaction action {};
    action.sa_handler = OnSignal;
    action.sa_flags = static_cast<int>(SA_RESTART | SA_RESETHAND);
    for (const int signal : {SIGTERM, SIGINT, SIGHUP}) {
        struct sigaction former {};
        // Whoever started the program with a signal ignored, as nohup does, meant it.
        if (sigaction(signal, nullptr, &former) == 0 && former.sa_handler != SIG_IGN)
            sigaction(signal, &action, nullptr);
    }
}
