/*
 * Answers for the whole desktop by asking Qt or the display server, and keeps in statics what the
 * program itself has set: held keys, capture, last mouse position and cursor. IsKeyDown chooses
 * between the display server's present state and the stored keys, which stand for the moment of
 * the input being handled. Screens are read on the main thread and left as a copy for workers.
 * Functions that can be called before the first window start the window system before they ask.
 */
#include "platform/window/desktop.h"

#include <QApplication>
#include <QClipboard>
#include <QCursor>
#include <QMimeData>
#include <QPointer>
#include <QScreen>
#include <QScrollBar>
#include <QStyle>
#include <array>
#include <atomic>
#include <filesystem>
#include <fstream>
#include <mutex>

#include "platform/window/application.h"
#include "platform/window/messages/event_translator.h"
#include "platform/window/native/display_server.h"
#include "platform/window/native/native_window.h"
#include "platform/window/native/qt_convert.h"

// ---- Keys and buttons

// What the program was last told; worker threads read it too.
static std::array<std::atomic<bool>, HeldKeys().size()> s_keysDown;

// Each key is read atomically, the table as a whole is not. A copy taken while another thread is
// in SetHeldKeys can mix former and new keys.
HeldKeys GetHeldKeys() {
    HeldKeys keys;
    for (std::size_t key = 0; key < keys.size(); ++key)
        keys[key] = s_keysDown[key];
    return keys;
}

void SetHeldKeys(const HeldKeys& keys) {
    for (std::size_t key = 0; key < keys.size(); ++key)
        s_keysDown[key] = keys[key];
}

// Empty when the display server gives no answer. That differs from false: IsKeyDown then falls
// back to the stored keys.
static std::optional<bool> AskForButton(Qt::MouseButton button) {
    const std::optional<Qt::MouseButtons> held = QueryMouseButtons();
    return held ? std::optional(held->testFlag(button)) : std::nullopt;
}

// Only X11 (xcb) is asked. On other platforms the empty answer sends IsKeyDown to the stored keys.
static std::optional<bool> AskForModifier(Qt::KeyboardModifier modifier) {
    if (QGuiApplication::platformName() != "xcb") return {};
    return QGuiApplication::queryKeyboardModifiers().testFlag(modifier);
}

// Empty for other keys, and on other display systems.
static std::optional<bool> AskDisplayServer(int virtualKey) {
    switch (virtualKey) {
        case VK_LBUTTON:
            return AskForButton(Qt::LeftButton);
        case VK_RBUTTON:
            return AskForButton(Qt::RightButton);
        case VK_MBUTTON:
            return AskForButton(Qt::MiddleButton);
        case VK_SHIFT:
            return AskForModifier(Qt::ShiftModifier);
        case VK_CONTROL:
            return AskForModifier(Qt::ControlModifier);
        case VK_MENU:
            return AskForModifier(Qt::AltModifier);
        default:
            return {};
    }
}

bool IsKeyDown(int virtualKey) {
    // Before the first event and after work without events only the display server knows.
    if (MessageQueue::Get().IsMainThread() && !EventTranslator::IsHandlingInput()) {
        // The question may come before the first window exists, and the queries below need a
        // running window system.
        StartWindowSystem();
        if (const std::optional<bool> isHeld = AskDisplayServer(virtualKey)) return *isHeld;
    }
    // The range is tested before the cast, as -1 would otherwise become a huge index. Codes
    // outside 0 to 255 count as not held.
    return virtualKey >= 0 && virtualKey < 256 && s_keysDown[static_cast<std::size_t>(virtualKey)];
}

bool IsKeyToggled(int virtualKey) {
    // Linux names these lights after their input device, such as input3::capslock, so only the end
    // of the name is compared.
    const char* light = virtualKey == VK_CAPITAL   ? "::capslock"
                        : virtualKey == VK_NUMLOCK ? "::numlock"
                        : virtualKey == VK_SCROLL  ? "::scrolllock"
                                                   : nullptr;
    if (!light) return false;
    // Qt does not report lock keys, the keyboard's lights do.
    std::error_code error;
    // With the error code a missing folder gives an empty loop instead of an exception, and the
    // answer is false.
    for (const auto& entry : std::filesystem::directory_iterator("/sys/class/leds", error)) {
        if (!entry.path().filename().string().ends_with(light)) continue;
        int brightness = 0;
        std::ifstream(entry.path() / "brightness") >> brightness;
        // One lit light is enough: with two keyboards reading 0 and 1 the key counts as on. A file
        // that cannot be read leaves 0.
        if (brightness > 0) return true;
    }
    return false;
}

bool IsPrimaryButtonDown() {
    // Qt has swapped the buttons already when the user wants that.
    return IsKeyDown(VK_LBUTTON);
}

// ---- Mouse

static HWND s_capture = nullptr;

HWND GetCaptureHandle() {
    return s_capture;
}

void SetCaptureHandle(HWND window) {
    s_capture = window;
}

// The capture is cleared before the message goes out. A handler that calls GetCaptureHandle gets
// null, and one that calls ReleaseCapture again causes no second message.
void ReleaseCapture() {
    const HWND former = std::exchange(s_capture, nullptr);
    if (former) SendMessage(former, WM_CAPTURECHANGED);
}

CPoint GetCursorPos() {
    return FromQPoint(QCursor::pos());
}

static CPoint s_messagePosition;

void NoteMousePosition(CPoint screen) {
    s_messagePosition = screen;
}

CPoint GetMessagePos() {
    return s_messagePosition;
}

// QPointer turns null when its widget is destroyed, so unsetCursor is not called on a dead widget.
static QPointer<QWidget> s_cursorWidget;
static HCURSOR s_cursor = nullptr;

// The widget of the capturing window comes first, otherwise the one under the mouse. The widget
// that had the cursor before loses it, or the shape would come back whenever the mouse returned
// there. A null cursor hides the pointer. The result is the handle from the previous call, even if
// that call found no widget.
HCURSOR SetCursor(HCURSOR cursor) {
    const NativeWindow* capture = NativeWindow::Find(s_capture);
    QWidget* widget = capture ? capture->m_widget : QApplication::widgetAt(QCursor::pos());
    if (s_cursorWidget && s_cursorWidget != widget) s_cursorWidget->unsetCursor();
    s_cursorWidget = widget;
    if (widget) widget->setCursor(cursor ? ToQCursor(cursor) : QCursor(Qt::BlankCursor));
    return std::exchange(s_cursor, cursor);
}

void ForgetCursorShape() {
    if (s_cursorWidget) s_cursorWidget->unsetCursor();
    s_cursorWidget = nullptr;
    s_cursor = nullptr;
}

void MessageBeep(UINT) {
    QApplication::beep();
}

// Null for a worker, whose waiting doesn't keep the user.
static CWinApp* GetWaitingApp() {
    return MessageQueue::Get().IsMainThread() ? AfxGetApp() : nullptr;
}

CWaitCursor::CWaitCursor() {
    if (CWinApp* application = GetWaitingApp()) application->BeginWaitCursor();
}

// The thread is asked again here, so the object must end on the thread that made it, or begin and
// end would not pair.
CWaitCursor::~CWaitCursor() {
    if (CWinApp* application = GetWaitingApp()) application->EndWaitCursor();
}

void CWaitCursor::Restore() {
    if (CWinApp* application = GetWaitingApp()) application->RestoreWaitCursor();
}

// ---- Monitors

static std::vector<Monitor> ReadMonitors() {
    std::vector<Monitor> monitors;
    for (const QScreen* screen : QGuiApplication::screens()) {
        Monitor monitor;
        monitor.bounds = FromQRect(screen->geometry());
        monitor.workArea = FromQRect(screen->availableGeometry());
        monitor.primary = screen == QGuiApplication::primaryScreen();
        monitor.name = FromQString(screen->name());
        monitors.push_back(monitor);
    }
    return monitors;
}

// The mutex and the copy are never destroyed, so a worker that is still running at program exit
// can use them. A worker that asks before the main thread ever has gets an empty list.
std::vector<Monitor> GetMonitors() {
    static std::mutex& guard = *new std::mutex;
    static std::vector<Monitor>& copy = *new std::vector<Monitor>;
    if (!MessageQueue::Get().IsMainThread()) {
        const std::lock_guard lock(guard);
        return copy;
    }
    StartWindowSystem();
    std::vector<Monitor> monitors = ReadMonitors();
    // The screens were read without the lock, which covers just the exchange. The result is copied
    // out before the lock is released.
    const std::lock_guard lock(guard);
    return copy = std::move(monitors);
}

// Horizontal plus vertical steps to the nearest pixel inside, 0 within the bounds. Right and
// bottom lie just outside, hence the + 1: for bounds from 0 to 1920, x = 1919 gives 0 and x = 1920
// gives 1.
static int Distance(const CRect& bounds, CPoint point) {
    const int dx = std::max({bounds.left - point.x, 0, point.x - bounds.right + 1});
    const int dy = std::max({bounds.top - point.y, 0, point.y - bounds.bottom + 1});
    return dx + dy;
}

// A point outside all screens gets the nearest one, and the first in the list wins a tie. Without
// screens the result is a default Monitor.
Monitor MonitorFromPoint(CPoint screen) {
    const std::vector<Monitor> monitors = GetMonitors();
    const auto nearest = std::ranges::min_element(
        monitors, {}, [&](const Monitor& monitor) { return Distance(monitor.bounds, screen); });
    return nearest == monitors.end() ? Monitor() : *nearest;
}

Monitor MonitorFromRect(const CRect& screen) {
    return MonitorFromPoint(screen.CenterPoint());
}

// Null and a window without a handle both count as being on the primary screen.
Monitor MonitorFromWindow(const CWnd* window) {
    return MonitorFromRect(window && window->m_hWnd ? window->GetWindowRect() : GetPrimaryScreenRect());
}

CRect GetPrimaryScreenRect() {
    for (const Monitor& monitor : GetMonitors())
        if (monitor.primary) return monitor.bounds;
    return {};
}

CRect GetVirtualScreenRect() {
    CRect all;
    for (const Monitor& monitor : GetMonitors())
        all |= monitor.bounds;
    return all;
}

int GetScrollBarWidth() {
    StartWindowSystem();
    // The scroll bar is a temporary that is never shown; it only tells its width in the current
    // style.
    return QScrollBar(Qt::Vertical).sizeHint().width();
}

// ---- Clipboard

bool Clipboard::HasText() {
    StartWindowSystem();
    const QMimeData* content = QApplication::clipboard()->mimeData();
    return content && content->hasText();
}

CString Clipboard::GetText() {
    StartWindowSystem();
    return FromQString(QApplication::clipboard()->text());
}

void Clipboard::SetText(const char* text) {
    StartWindowSystem();
    QApplication::clipboard()->setText(ToQString(text));
}
