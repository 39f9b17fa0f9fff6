#include "platform/window/application.h"

#include <QApplication>
#include <QMenuBar>
#include <QPointer>
#include <QScreen>
#include <clocale>
#include <cstdlib>
#include <mutex>

#include "platform/base/main_thread.h"
#include "platform/base/registry.h"
#include "platform/base/thread_messages.h"
#include "platform/window/desktop.h"
#include "platform/window/drawing/dc.h"
#include "platform/window/frames/document.h"
#include "platform/window/messages/event_translator.h"
#include "platform/window/messages/message_queue.h"
#include "platform/window/native/look_style.h"
#include "platform/window/native/native_window.h"
#include "platform/window/printing.h"
#include "platform/window/session.h"

static CWinApp* s_application = nullptr;

CWinApp* AfxGetApp() {
    return s_application;
}

CWnd* AfxGetMainWnd() {
    return s_application ? s_application->GetMainWnd() : nullptr;
}

// ---- The desktop side

namespace {

void FocusChanged(QWidget* from, QWidget* to) {
    NativeWindow* loser = NativeWindow::FromWidget(from);
    NativeWindow* winner = NativeWindow::FromWidget(to);
    if (loser == winner) return;
    const HWND loserHandle = loser ? loser->m_handle : nullptr;
    const HWND winnerHandle = winner ? winner->m_handle : nullptr;
    CallGuarded([&] { SendMessage(loserHandle, WM_KILLFOCUS, reinterpret_cast<WPARAM>(winnerHandle)); });
    // A menu bar only borrows the focus. Its frame would pass it on, and the control never get it back.
    if (qobject_cast<QMenuBar*>(to)) return;
    // A handler may have moved the focus on.
    if (NativeWindow::FromWidget(QApplication::focusWidget()) != winner) return;
    CallGuarded([&] { SendMessage(winnerHandle, WM_SETFOCUS, reinterpret_cast<WPARAM>(loserHandle)); });
}

void ApplicationStateChanged(Qt::ApplicationState state) {
    const bool active = state == Qt::ApplicationActive;
    if (!active) {
        ReleaseCapture();
        EndTyping();
    }
    for (const HWND window : std::vector<HWND>(TopLevelWindows()))
        CallGuarded([&] { SendMessage(window, WM_ACTIVATEAPP, active); });
}

void FollowScreens() {
    const auto refresh = [] { GetMonitors(); };
    refresh();
    QObject::connect(qApp, &QGuiApplication::screenAdded, qApp, refresh);
    QObject::connect(qApp, &QGuiApplication::screenRemoved, qApp, refresh);
    QObject::connect(qApp, &QGuiApplication::primaryScreenChanged, qApp, refresh);
    for (const QScreen* screen : QGuiApplication::screens())
        QObject::connect(screen, &QScreen::geometryChanged, qApp, refresh);
}

class DesktopApplication : public QApplication {
public:
    using QApplication::QApplication;

    // Also around what Qt's own widgets make of input, such as a menu that sends its command. A timer's work
    // has none, even while a dialog is open that a click has opened.
    bool notify(QObject* receiver, QEvent* event) override {
        const bool isInput = event->isInputEvent();
        if (!isInput && event->type() != QEvent::Timer) return QApplication::notify(receiver, event);
        const EventTranslator::HandlingInput handling(isInput);
        return QApplication::notify(receiver, event);
    }
};

// Qt would free the windows that have closed since the last idle time after its own end, and crash.
struct ClosedWindows {
    ~ClosedWindows() {
        if (qApp) QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    }
};

QtMessageHandler s_formerHandler = nullptr;

// The application object lives until the process ends. Qt 6.8 then tells of each thread storage that it has
// left, which means nothing to the user in the terminal.
void DropStorageNotes(QtMsgType type, const QMessageLogContext& context, const QString& text) {
    if (!text.startsWith(QLatin1String("QThreadStorage:"))) s_formerHandler(type, context, text);
}

void EndWindowSystem() {
    ForgetAllWindows();
    s_formerHandler = qInstallMessageHandler(DropStorageNotes);
}

}  // namespace

void StartWindowSystem(int argumentCount, char** arguments) {
    static bool started = false;
    if (std::exchange(started, true)) return;
    if (!qApp) {
        // Tool windows place and raise themselves, which Wayland refuses, even where QT_QPA_PLATFORM asks
        // for it.
        static char name[] = "LumiVista", option[] = "-platform", x11[] = "xcb";
        static char* standardArguments[] = {name, option, x11, nullptr};
        static int count = argumentCount > 0 ? argumentCount : IsOffscreen() ? 1 : 3;
        // Global objects of the program may use it until the very end.
        new DesktopApplication(count, argumentCount > 0 ? arguments : standardArguments);
    }
    // What belongs to the thread goes before all global objects, Qt's among them.
    static thread_local const ClosedWindows closedWindows;
    std::atexit(EndWindowSystem);
    // Qt takes over the user's language, but numbers in files and protocols have a point.
    std::setlocale(LC_NUMERIC, "C");
    QApplication::setQuitOnLastWindowClosed(false);
    LookStyle::Install();
    QApplication::setFont(GetStockFont(DEFAULT_GUI_FONT)->ToQFont());
    EventTranslator::Install();
    MessageQueue::Get().Start();
    SetMainThreadPoster([](std::function<void()> work) {
        // The thread sanitizer cannot see Qt's own lock, so it is shown this one.
        static std::mutex handOver;
        const std::lock_guard lock(handOver);
        QMetaObject::invokeMethod(
            qApp,
            [work = std::move(work)] {
                { const std::lock_guard posted(handOver); }
                CallGuarded(work);
            },
            Qt::QueuedConnection);
    });
    QObject::connect(qApp, &QApplication::focusChanged, qApp, FocusChanged);
    QObject::connect(qApp, &QGuiApplication::applicationStateChanged, qApp, ApplicationStateChanged);
    FollowScreens();
}

// ---- The thread

int CWinThread::Run() {
    StartWindowSystem();
    MessageQueue& queue = MessageQueue::Get();
    bool idle = true;
    long idleCount = 0;
    m_isRunning = true;
    while (!queue.IsQuitRequested()) {
        const bool happened = queue.ProcessEvents(false);
        if (queue.TakeActivity()) {
            idle = true;
            idleCount = 0;
        }
        if (happened) continue;
        if (idle) {
            idle = OnIdle(idleCount++);
            // Qt leaves widgets that were destroyed outside its events to the end of its own loop.
            QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        } else {
            queue.ProcessEvents(true);
        }
    }
    m_isRunning = false;
    m_exitCode = queue.TakeQuitCode();
    return ExitInstance();
}

bool CWinThread::OnIdle(long count) {
    if (count == 0 && m_pMainWnd && m_pMainWnd->IsWindowVisible()) {
        m_pMainWnd->SendMessage(WM_IDLEUPDATECMDUI, 1);
        m_pMainWnd->SendMessageToDescendants(WM_IDLEUPDATECMDUI, 1);
    }
    return count < 1;
}

bool CWinThread::IsIdleMessage(const MSG& message) const {
    return message.message != WM_PAINT && message.message != WM_NULL;
}

bool CWinThread::PreTranslateMessage(MSG* message) {
    const CWnd* mainWindow = GetMainWnd();
    const bool isKey = message->message >= WM_KEYFIRST && message->message <= WM_KEYLAST;
    HWND handle = message->hwnd;
    while (NativeWindow* window = NativeWindow::Find(handle)) {
        if (CWnd* object = window->AttachedObject(); object && object->PreTranslateMessage(message))
            return true;
        if (mainWindow && handle == mainWindow->m_hWnd) return false;
        // The handler may have closed the window.
        if (!NativeWindow::Find(handle)) return true;
        // A dialog's keys are its own. One that wants the main menu's shortcuts translates them itself.
        if (isKey && window->IsTopLevel() && window->m_className == "Dialog") return false;
        handle = window->Parent() ? window->Parent()->m_handle : window->m_owner;
    }
    // Accelerators of the main window also work in windows without an owner.
    return message->hwnd && mainWindow && mainWindow->m_hWnd && GetMainWnd()->PreTranslateMessage(message);
}

int CWinThread::ExitInstance() {
    return m_exitCode;
}

bool CWinThread::PostThreadMessage(UINT message, WPARAM wParam, LPARAM lParam) {
    return MessageQueue::Get().Post({nullptr, message, wParam, lParam, 0, {}});
}

// ---- The application

CWinApp::CWinApp(const char* applicationName) : m_strAppName(applicationName) {
    s_application = this;
}

CWinApp::~CWinApp() {
    if (s_application == this) s_application = nullptr;
}

int CWinApp::ExitInstance() {
    return CWinThread::ExitInstance();
}

bool CWinApp::SaveAllModified() {
    for (const auto& documentTemplate : m_templates)
        if (!documentTemplate->SaveAllModified()) return false;
    return true;
}

void CWinApp::AddDocTemplate(CDocTemplate* documentTemplate) {
    m_templates.emplace_back(documentTemplate);
}

CDocument* CWinApp::OpenDocumentFile(const char* path) {
    return m_templates.empty() ? nullptr : m_templates.front()->OpenDocumentFile(path);
}

void CWinApp::CloseAllDocuments() {
    for (const auto& documentTemplate : m_templates)
        documentTemplate->CloseAllDocuments(false);
}

void CWinApp::OnFileNew() {
    OpenDocumentFile(nullptr);
}

void CWinApp::OnFilePrintSetup() {
    ShowPrintSetup(nullptr);
}

CString CWinApp::GetProfileKey(const char* section) const {
    return "Software\\" + m_strRegistryKey + "\\" + m_strAppName + "\\" + section;
}

UINT CWinApp::GetProfileInt(const char* section, const char* entry, int standard) {
    RegistryValue value;
    if (!ReadRegistryValue(HKEY_CURRENT_USER, GetProfileKey(section), entry, value) || value.data.size() != 4)
        return static_cast<UINT>(standard);
    UINT number = 0;
    value.data.copy(reinterpret_cast<char*>(&number), sizeof number);
    return number;
}

bool CWinApp::WriteProfileInt(const char* section, const char* entry, int value) {
    const std::string bytes(reinterpret_cast<const char*>(&value), sizeof value);
    return WriteRegistryValue(HKEY_CURRENT_USER, GetProfileKey(section), {entry, REG_DWORD, bytes});
}

void CWinApp::BeginWaitCursor() {
    if (m_waitCursors++ == 0 && qApp) QApplication::setOverrideCursor(Qt::WaitCursor);
}

void CWinApp::EndWaitCursor() {
    if (m_waitCursors == 0) return;
    if (--m_waitCursors == 0 && qApp) QApplication::restoreOverrideCursor();
}

void CWinApp::RestoreWaitCursor() {
    if (m_waitCursors > 0 && qApp) QApplication::changeOverrideCursor(Qt::WaitCursor);
}
