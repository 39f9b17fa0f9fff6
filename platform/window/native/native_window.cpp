#include "platform/window/native/native_window.h"

#include <QApplication>
#include <QMenuBar>
#include <QTimer>
#include <QWindow>
#include <algorithm>
#include <ranges>
#include <unordered_map>

#include "common/clock.h"
#include "platform/window/application.h"
#include "platform/window/controls/native_control.h"
#include "platform/window/desktop.h"
#include "platform/window/dialogs/dialog_window.h"
#include "platform/window/drawing/drawing_surface.h"
#include "platform/window/drawing/window_dc.h"
#include "platform/window/messages/event_translator.h"
#include "platform/window/messages/message_queue.h"
#include "platform/window/native/display_server.h"
#include "platform/window/native/qt_convert.h"
#include "platform/window/user_beside_work.h"

namespace {

struct WindowTable {
    std::unordered_map<HWND, NativeWindow*> byHandle;
    std::unordered_map<const QWidget*, NativeWindow*> byWidget;
    std::vector<HWND> topLevel;  // front to back
    std::uintptr_t lastHandle = 0x10000;
    bool ended = false;
};

// Global objects may ask for their windows before main() and after it.
WindowTable& Windows() {
    static WindowTable& table = *new WindowTable;
    return table;
}

HWND NewHandle() {
    return reinterpret_cast<HWND>(Windows().lastHandle += 4);
}

void BringToFront(HWND window) {
    std::erase(Windows().topLevel, window);
    Windows().topLevel.insert(Windows().topLevel.begin(), window);
}

}  // namespace

NativeWindow::NativeWindow(QWidget* widget, Kind kind)
    : m_widget(widget), m_handle(NewHandle()), m_kind(kind), m_background(COLOR_BTNFACE) {
    Windows().byHandle[m_handle] = this;
    Windows().byWidget[widget] = this;
    MessageQueue::Get().AddWindow(m_handle);
    // What one window does not want is not for the window around it.
    widget->setAttribute(Qt::WA_NoMousePropagation);
    widget->setMouseTracking(true);
    // The user works with several windows at a time, of which only one is active.
    widget->setAttribute(Qt::WA_AlwaysShowToolTips);
    if (kind == Kind::Drawn) {
        widget->setAttribute(Qt::WA_OpaquePaintEvent);
        widget->setAttribute(Qt::WA_NoSystemBackground);
    }
}

NativeWindow::~NativeWindow() {
    if (m_object) Detach();
    if (m_ownObject) m_ownObject->m_hWnd = nullptr;
    if (m_surface) m_surface->SetPicture(nullptr);
    if (GetCaptureHandle() == m_handle) SetCaptureHandle(nullptr);
    MessageQueue::Get().RemoveWindow(m_handle);
    std::erase(Windows().topLevel, m_handle);
    Windows().byHandle.erase(m_handle);
    Windows().byWidget.erase(m_widget);
}

// Global objects of the program go after Qt has taken itself apart: they find no window any more.
void ForgetAllWindows() {
    Windows().ended = true;
    Windows().topLevel.clear();
}

void AssertMainThread() {
    if (!MessageQueue::Get().IsMainThread()) qFatal("A window was used outside the main thread.");
}

NativeWindow* NativeWindow::Find(HWND window) {
    if (!window || Windows().ended) return nullptr;
    AssertMainThread();
    const auto found = Windows().byHandle.find(window);
    return found == Windows().byHandle.end() ? nullptr : found->second;
}

NativeWindow* NativeWindow::FromWidget(const QWidget* widget) {
    for (; widget; widget = widget->parentWidget()) {
        const auto found = Windows().byWidget.find(widget);
        if (found != Windows().byWidget.end()) return found->second;
        if (widget->isWindow()) return nullptr;
    }
    return nullptr;
}

QWidget* NativeWindow::WidgetOf(const CWnd* window) {
    const NativeWindow* native = Find(window);
    return native ? native->m_widget : nullptr;
}

// ---- Messages

LRESULT NativeWindow::Send(UINT message, WPARAM wParam, LPARAM lParam) {
    return m_object ? m_object->WindowProc(message, wParam, lParam) : Procedure(message, wParam, lParam);
}

void NativeWindow::NotifyParent(UINT code) {
    if (NativeWindow* parent = Parent())
        CallGuarded(
            [&] { parent->Send(WM_COMMAND, MAKEWPARAM(m_id, code), reinterpret_cast<LPARAM>(m_handle)); });
}

LRESULT NativeWindow::NotifyParent(NMHDR& notification, UINT code) {
    notification.hwndFrom = m_handle;
    notification.idFrom = m_id;
    notification.code = code;
    LRESULT result = 0;
    if (NativeWindow* parent = Parent())
        CallGuarded([&] { result = parent->Send(WM_NOTIFY, m_id, ToParameter(&notification)); });
    return result;
}

LRESULT NativeWindow::Procedure(UINT message, WPARAM wParam, LPARAM lParam) {
    const auto askParent = [&] { return Parent() ? Parent()->Send(message, wParam, lParam) : 0; };
    switch (message) {
        case WM_SETTEXT:
            SetText(FromParameter<const char>(lParam));
            return 1;
        case WM_TAKEBACKTEXT:
            SetText(FromParameter<const char>(lParam));
            // Behind a text that somebody is typing.
            wParam == 0 ? SelectWholeText(*CWnd::FromHandle(m_handle))
                        : PutCaret(*CWnd::FromHandle(m_handle), static_cast<int>(wParam) - 1);
            return 1;
        case WM_GETTEXTLENGTH:
            return GetText().GetLength();
        case WM_GETTEXT:
            if (!wParam) return 0;
            CopyText(FromParameter<char>(lParam), wParam, GetText().String());
            return static_cast<LRESULT>(std::char_traits<char>::length(FromParameter<char>(lParam)));
        case WM_SETFONT:
            m_font = FromParameter<CFont>(wParam);
            m_widget->setFont(m_font ? m_font->ToQFont() : QApplication::font());
            return 0;
        case WM_GETFONT:
            return ToParameter(m_font);
        case WM_SETICON:
            m_widget->setWindowIcon(lParam ? ToQIcon(FromParameter<const IconHandle>(lParam)) : QIcon());
            return std::exchange(m_icon, lParam);
        case WM_GETICON:
            return m_icon;
        case WM_CLOSE:
            DestroyNativeWindow(m_handle);
            return 0;
        case WM_SYSCOMMAND:
            switch (wParam & 0xFFF0) {
                case SC_CLOSE:
                    return m_enabled ? Send(WM_CLOSE) : 0;
                case SC_MINIMIZE:
                    m_widget->showMinimized();
                    break;
                case SC_MAXIMIZE:
                    m_widget->showMaximized();
                    break;
                case SC_RESTORE:
                    m_widget->showNormal();
                    break;
                case SC_KEYMENU:
                    if (m_menuBar && !m_menuBar->actions().isEmpty())
                        m_menuBar->setActiveAction(m_menuBar->actions().first());
                    break;
                default:
                    break;
            }
            return 0;
        case WM_SETREDRAW:
            m_redraw = wParam != 0;
            // A window that the program draws goes on showing its last picture.
            if (m_kind != Kind::Drawn) m_widget->setUpdatesEnabled(m_redraw);
            return 0;
        case WM_ERASEBKGND: {
            CDC* dc = FromParameter<CDC>(wParam);
            CRect area;
            if (m_kind == Kind::Drawn && dc && dc->GetClipBox(&area) != NULLREGION)
                dc->FillSolidRect(area, GetSysColor(m_background));
            return 1;
        }
        case WM_PAINT:
            if (m_kind == Kind::Drawn)
                CPaintDC background(Object());
            else if (m_passedOn = true; !EventTranslator::PassOn(*this, message, wParam))
                m_widget->update();
            return 0;
        case WM_NCHITTEST: {
            const QPoint inside = m_widget->mapFromGlobal(ToQPoint(PointFromParameter(lParam)));
            if (ClientArea().contains(inside)) return HTCLIENT;
            return m_widget->rect().contains(inside) ? HTBORDER : HTNOWHERE;
        }
        case WM_SETCURSOR:
            // Those around may show their own cursor; otherwise it is that of the widget.
            if (!IsTopLevel() && askParent()) return 1;
            ForgetCursorShape();
            return 0;
        case WM_MOUSEACTIVATE:
            return !IsTopLevel() && Parent() ? askParent() : MA_ACTIVATE;
        case WM_MOUSEWHEEL:
        case WM_CONTEXTMENU:
            if (EventTranslator::PassOn(*this, message, wParam) || IsTopLevel()) return 0;
            return askParent();
        case WM_SYSKEYDOWN:
            if (wParam == VK_F10) {
                NativeWindow* top = this;
                while (top->Parent())
                    top = top->Parent();
                top->Send(WM_SYSCOMMAND, SC_KEYMENU);
            }
            break;
        case WM_CUT:
        case WM_COPY:
        case WM_PASTE:
        case WM_CLEAR:
        case WM_UNDO:
        default:
            break;
    }
    const bool isInput = (message >= WM_KEYFIRST && message <= WM_KEYLAST) ||
                         (message >= WM_MOUSEFIRST && message <= WM_MBUTTONDBLCLK);
    if (isInput && !EventTranslator::PassOn(*this, message, wParam) && m_kind == Kind::Control)
        EventTranslator::PassOnMadeUp(*this, message, wParam, lParam);
    return 0;
}

std::unique_ptr<CWnd> NativeWindow::MakeObject() const {
    return std::make_unique<CWnd>();
}

void NativeWindow::SetText(const CString& text) {
    m_text = text;
    if (IsTopLevel()) m_widget->setWindowTitle(ToQString(text.String()));
}

// ---- Objects

CWnd* NativeWindow::Object() {
    if (m_object) return m_object;
    if (!m_ownObject) {
        m_ownObject = MakeObject();
        m_ownObject->m_hWnd = m_handle;
    }
    return m_ownObject.get();
}

void NativeWindow::Attach(CWnd* object) {
    if (m_object) Detach();
    m_object = object;
    object->m_hWnd = m_handle;
    if (object->m_usesScreenPixels) UseScreenPixels();
}

void NativeWindow::Detach() {
    if (m_object) std::exchange(m_object, nullptr)->m_hWnd = nullptr;
}
// ---- Relatives, looks, activation

NativeWindow* NativeWindow::Parent() const {
    return IsTopLevel() ? nullptr : FromWidget(m_widget->parentWidget());
}

void NativeWindow::SetParent(NativeWindow* parent) {
    std::erase(Windows().topLevel, m_handle);
    if (parent) {
        m_style = (m_style & ~WS_POPUP) | WS_CHILD;
        m_widget->setParent(parent->m_widget, Qt::Widget);
        m_widget->setMinimumSize(0, 0);
        m_widget->setMaximumSize(QWIDGETSIZE_MAX, QWIDGETSIZE_MAX);
    } else {
        m_style = (m_style & ~WS_CHILD) | WS_POPUP;
        BringToFront(m_handle);
        ApplyFrameStyle();
    }
    ApplyBorder();
}

std::vector<HWND> NativeWindow::Children() const {
    std::vector<HWND> children;
    for (QObject* child : m_widget->children()) {
        const auto found = Windows().byWidget.find(qobject_cast<QWidget*>(child));
        if (found != Windows().byWidget.end() && !found->second->IsTopLevel())
            children.push_back(found->second->m_handle);
    }
    return children;
}

static bool Owns(const NativeWindow* owner, const NativeWindow* window) {
    while (window && window != owner)
        window = NativeWindow::Find(window->m_owner);
    return window != nullptr;
}

// What the user has to answer or to wait for before this window takes input again: the modal dialog, or else
// the frontmost window that it owns, or that its own owner does. Null when there is none.
static HWND FindAwaitedWindow(const NativeWindow* disabled) {
    const auto takesInput = [](HWND handle) {
        const NativeWindow* window = NativeWindow::Find(handle);
        return window && window->m_enabled && window->m_widget->isVisible();
    };
    if (takesInput(GetModalDialog())) return GetModalDialog();
    for (; disabled && !disabled->m_enabled; disabled = NativeWindow::Find(disabled->m_owner))
        for (const HWND handle : TopLevelWindows())
            if (takesInput(handle) && Owns(disabled, NativeWindow::Find(handle))) return handle;
    return nullptr;
}

// The user clicked a window that takes no input. False when there is none to activate in its place.
bool NativeWindow::ActivateInstead() {
    if (!FindAwaitedWindow(this)) return false;
    // By then its work may have ended, or have opened a window of its own.
    const auto settle = [handle = m_handle] {
        NativeWindow* window = Find(handle);
        if (!window || !window->m_widget->isActiveWindow()) return;
        const HWND awaited = window->m_enabled ? nullptr : FindAwaitedWindow(window);
        awaited ? ActivateNativeWindow(awaited) : window->ActivationChanged(true);
    };
    QMetaObject::invokeMethod(qApp, settle, Qt::QueuedConnection);
    return true;
}

// The user may go on with the tool windows, but they must not hide what waits for an answer.
static void KeepModalDialogAbove(const NativeWindow& active) {
    const NativeWindow* dialog = NativeWindow::Find(GetModalDialog());
    if (!dialog || Owns(dialog, &active)) return;
    KeepAbove(*dialog->m_widget, *active.m_widget);
    dialog->m_widget->raise();
}

// KDE 5 brings the windows of a clicked owner up in the order in which they were made. Others keep them as
// they are, and some activate what is raised. Where the focus follows the mouse, what was active last needn't
// be in front, so this is for a click only.
static void KeepOrderOfOwned(const NativeWindow& clicked) {
    if (qEnvironmentVariableIntValue("KDE_SESSION_VERSION") != 5) return;
    for (const HWND handle : std::vector<HWND>(TopLevelWindows()) | std::views::reverse) {
        const NativeWindow* window = NativeWindow::Find(handle);
        if (window != &clicked && Owns(&clicked, window) && window->m_widget->isVisible())
            window->m_widget->raise();
    }
}

// How long the desktop may take to bring up another window. Meanwhile Qt may know of no active one.
constexpr std::uint32_t kLongestChange = 300;

static bool IsInText(const QWidget& window) {
    const QWidget* field = window.focusWidget();
    return field && field->inputMethodQuery(Qt::ImEnabled).toBool();
}

// Who comes back from another program by the keyboard or the taskbar is offered the main window alone, though
// the text that was left half typed is in another one.
static void ReturnToText(HWND activated, HWND left) {
    constexpr int longestClick = 60;
    const auto isStillMeant = [=, start = GetTickCount64()] {
        const NativeWindow* main = NativeWindow::Find(activated);
        const NativeWindow* window = NativeWindow::Find(left);
        const std::optional<UserPress> press = GetLastPress();
        return main && main->m_widget->isActiveWindow() && window && window->m_enabled && !main->m_owner &&
               !Owns(window, main) && IsInText(*window->m_widget) && !(press && press->time >= start) &&
               !QueryMouseButtons().value_or(Qt::NoButton);
    };
    if (!isStillMeant()) return;
    // The press that has brought it up comes after that.
    QTimer::singleShot(longestClick, qApp, [=] {
        if (isStillMeant()) ActivateNativeWindow(left);
    });
}

static std::uint64_t s_lastActivation = 0;

std::uint64_t GetLastActivation() {
    return s_lastActivation;
}

void NativeWindow::ActivationChanged(bool active) {
    if (active && !m_enabled && ActivateInstead()) return;
    if (active && QueryMouseButtons().value_or(Qt::NoButton)) KeepOrderOfOwned(*this);
    if (active) KeepModalDialogAbove(*this);
    // Whoever drags something loses it when another window comes up.
    if (!active) ReleaseCapture();
    if (active) {
        // Without a control to give it to, the window has the focus itself. Qt decides after this.
        QMetaObject::invokeMethod(
            m_widget,
            [widget = m_widget] {
                if (widget->isActiveWindow() && !QApplication::focusWidget()) widget->setFocus();
            },
            Qt::QueuedConnection);
    }
    static HWND former = nullptr;
    const HWND other = std::exchange(former, active ? nullptr : m_handle);
    const std::uint64_t now = GetTickCount64();
    if (now - std::exchange(s_lastActivation, now) > kLongestChange && active) ReturnToText(m_handle, other);
    if (active) BringToFront(m_handle);
    const UINT state = !active                                           ? WA_INACTIVE
                       : QGuiApplication::mouseButtons() != Qt::NoButton ? WA_CLICKACTIVE
                                                                         : WA_ACTIVE;
    Send(WM_ACTIVATE, MAKEWPARAM(state, m_widget->isMinimized()),
         reinterpret_cast<LPARAM>(active ? other : nullptr));
}

const std::vector<HWND>& TopLevelWindows() {
    return Windows().topLevel;
}

// When a window of ours went that the user worked in. The desktop may have chosen any other one since.
static std::uint64_t s_wayBack = 0;

// Qt learns of it only when the program looks at its events, and long work may end before that.
static bool IsUserElsewhere() {
    // A click here may be quicker than the desktop.
    const std::uint64_t now = GetTickCount64();
    const std::optional<UserPress> press = GetLastPress();
    const bool isUserHere = CCallToFront::IsCalled() || now - s_wayBack < kLongestChange ||
                            (press && now - press->time < kLongestChange);
    return !isUserHere && IsOtherProgramActive();
}

void NativeWindow::PlaceInOrder(HWND front, bool atBack) {
    if (!IsTopLevel()) {
        if (atBack)
            m_widget->lower();
        else if (const NativeWindow* window = Find(front))
            m_widget->stackUnder(window->m_widget);
        else
            m_widget->raise();
        return;
    }
    std::vector<HWND>& order = Windows().topLevel;
    std::erase(order, m_handle);
    const auto above = std::ranges::find(order, front);
    const auto place = atBack ? order.end() : above == order.end() ? order.begin() : above + 1;
    const auto own = order.insert(place, m_handle);
    if (atBack) return m_widget->lower();
    // The desktop only knows how to bring windows to the front, and some activate them then.
    if (IsUserElsewhere()) return;
    for (auto window = std::make_reverse_iterator(own + 1); window != order.rend(); ++window)
        Find(*window)->m_widget->raise();
}

// What the program activated last.
static struct {
    HWND window = nullptr;
    std::uint32_t time = 0;
} s_activation;

HWND GetActiveWindowHandle() {
    if (const NativeWindow* active = NativeWindow::FromWidget(QApplication::activeWindow()))
        return active->m_handle;
    const NativeWindow* next = NativeWindow::Find(s_activation.window);
    const bool isChanging = next && GetTickCount() - s_activation.time < kLongestChange;
    return isChanging && next->m_widget->isVisible() ? next->m_handle : nullptr;
}

void ActivateNativeWindow(HWND handle) {
    NativeWindow* window = NativeWindow::Find(handle);
    if (!window || !window->m_widget->isVisible() || IsUserElsewhere()) return;
    s_activation = {handle, GetTickCount()};
    QWidget* widget = window->m_widget;
    BringToFront(handle);
    widget->raise();
    widget->activateWindow();
    MoveFocusBetweenOurWindows(*widget);
    // The desktop may take its time; the program goes on with the new active window at once.
    SetActiveWindowAtOnce(widget);
    // It may also refuse, and no click into the window that kept the keys would tell Qt.
    QTimer::singleShot(kLongestChange, qApp, FollowFocusOfDisplay);
}

// Before the active window goes: the desktop would choose any window next.
void NativeWindow::MakeWayForOwner() {
    if (GetActiveWindowHandle() != m_handle) return;
    if (!IsOtherProgramActive()) s_wayBack = GetTickCount64();
    if (m_owner) ActivateNativeWindow(m_owner);
}

void NativeWindow::SetEnabled(bool enabled) {
    m_wantsInput = enabled;
    ApplyEnabled();
}

void NativeWindow::BlockInput(bool block) {
    m_inputBlocks += block ? 1 : -1;
    ApplyEnabled();
}

// Menus and lists take their input by themselves, whatever becomes of the window that has opened them.
static void CloseListsOf(const QWidget& window) {
    const QWidget* former = nullptr;
    for (QWidget* list = QApplication::activePopupWidget(); list && list != former;
         list = QApplication::activePopupWidget()) {
        const QWidget* owner = list;
        while (owner && owner != &window)
            owner = owner->parentWidget();
        if (!owner) return;
        former = list;
        list->close();
    }
}

void NativeWindow::ApplyEnabled() {
    const bool enabled = m_wantsInput && m_inputBlocks == 0;
    if (std::exchange(m_enabled, enabled) == enabled) return;
    if (!enabled) CloseListsOf(*m_widget);
    // What is inside a container keeps its looks, as the controls of a window behind a modal dialog do.
    if (m_kind == Kind::Control) m_widget->setEnabled(enabled);
    Send(WM_ENABLE, enabled);
}

// GNOME 48 never brings a window up again that was hidden before it had come up, but a new one it does.
static void HideForReturn(QWidget& window) {
    QWindow* made = window.windowHandle();
    const bool hasComeUp = !made || made->isExposed() || window.isMinimized();
    window.hide();
    if (!hasComeUp) made->destroy();
}

bool NativeWindow::Show(int command) {
    const HWND handle = m_handle;
    const bool wasVisible = !m_widget->isHidden();
    const bool show = command != SW_HIDE;
    if (show != wasVisible) Send(WM_SHOWWINDOW, show);
    if (!Find(handle)) return wasVisible;
    if (show != wasVisible && !m_placeBelowMaximized) RememberPlace();
    if (!IsTopLevel() || !show) {
        if (IsTopLevel()) {
            MakeWayForOwner();
            if (wasVisible && m_widget->isMaximized()) m_placeBelowMaximized = ToQRect(GetNormalRect());
        }
        IsTopLevel() && wasVisible ? HideForReturn(*m_widget) : m_widget->setVisible(show);
        return wasVisible;
    }
    // The desktop hasn't taken it away yet, and could leave it standing if it is hidden again soon.
    if (QWindow* former = m_widget->windowHandle(); former && !wasVisible && former->isExposed())
        former->destroy();
    const bool activate = command != SW_SHOWNOACTIVATE && command != SW_SHOWNA &&
                          command != SW_SHOWMINNOACTIVE && command != SW_MINIMIZE &&
                          command != SW_SHOWMINIMIZED && !IsUserElsewhere();
    if (m_placeBelowMaximized && (command == SW_SHOW || command == SW_SHOWNA)) command = SW_SHOWMAXIMIZED;
    FitToLimits();
    m_widget->setAttribute(Qt::WA_ShowWithoutActivating, !activate);
    // Qt hands that attribute to the desktop's window only when it makes it.
    if (QWindow* made = m_widget->windowHandle()) made->setProperty("_q_showWithoutActivating", !activate);
    switch (command) {
        case SW_SHOWMAXIMIZED:
            m_widget->showMaximized();
            break;
        case SW_MINIMIZE:
        case SW_SHOWMINIMIZED:
        case SW_SHOWMINNOACTIVE:
            m_widget->showMinimized();
            break;
        case SW_SHOWNORMAL:
        case SW_SHOWNOACTIVATE:
        case SW_RESTORE:
            // Restoring a window that was minimized while maximized makes it maximized again.
            if (command == SW_RESTORE && m_widget->isMinimized() && m_widget->isMaximized())
                m_widget->showMaximized();
            else
                m_widget->showNormal();
            break;
        default:
            m_widget->show();
            break;
    }
    if (Find(handle) && !wasVisible) AwaitPlace();
    if (Find(handle)) FitFrame();
    if (Find(handle) && m_wantedPlace) AwaitFrame();
    if (activate && Find(handle)) ActivateNativeWindow(handle);
    return wasVisible;
}

// ---- Making and destroying

// The window for a class name, in its parent's widget or on its own.
static NativeWindow* MakeOfClass(const CREATESTRUCT& create, QWidget* parent) {
    using Kind = NativeWindow::Kind;
    if (create.className.IsEmpty()) return new NativeWindow(new QWidget(parent), Kind::Drawn);
    if (create.className == "Dialog" || create.className == "Frame")
        return new NativeWindow(new QWidget(parent), Kind::Container);
    if (create.className != "View") return MakeControl(create, parent).release();
    auto* view = new NativeWindow(new QWidget(parent), Kind::Drawn);
    view->m_background = COLOR_WINDOW;
    return view;
}

void NativeWindow::TakeOver(const CREATESTRUCT& create) {
    m_className = create.className;
    m_style = create.style & ~WS_VISIBLE;
    m_exStyle = create.dwExStyle;
    m_id = create.id;
    m_widget->hide();
    m_widget->setAcceptDrops(create.dwExStyle & WS_EX_ACCEPTFILES);
    ApplyBorder();
    if (m_kind != Kind::Control) {
        if (create.style & WS_HSCROLL) ShowScrollBar(SB_HORZ, true);
        if (create.style & WS_VSCROLL) ShowScrollBar(SB_VERT, true);
    }
    if (!IsTopLevel()) return;
    // Owners are top-level windows themselves.
    for (const NativeWindow* owner = Find(create.parent); owner; owner = owner->Parent())
        m_owner = owner->m_handle;
    ApplyFrameStyle();
    BringToFront(m_handle);
}

NativeWindow* MakeWindow(CREATESTRUCT& create, CWnd* object) {
    StartWindowSystem();
    AssertMainThread();
    const bool isChild = create.style & WS_CHILD;
    const NativeWindow* parent = NativeWindow::Find(create.parent);
    if (isChild && !parent) return nullptr;
    NativeWindow* window = MakeOfClass(create, isChild ? parent->m_widget : nullptr);
    if (!window) return nullptr;
    window->TakeOver(create);
    if (object) {
        window->m_madeByObject = true;
        window->Attach(object);
        object->PreSubclassWindow();
    }
    window->SetText(create.text);
    if (!create.rect.IsRectNull()) window->SetWindowRect(create.rect);
    if (create.style & WS_DISABLED) window->SetEnabled(false);

    // From here on the program may destroy the window at any step.
    const HWND handle = window->m_handle;
    if (window->Send(WM_CREATE, 0, ToParameter(&create)) == -1) DestroyNativeWindow(handle);
    if (!(window = NativeWindow::Find(handle))) return nullptr;
    window->m_created = true;
    window->m_reportedSize = CSize(-1, -1);
    window->ReportPlace();
    if (create.style & WS_VISIBLE && (window = NativeWindow::Find(handle))) window->Show(SW_SHOW);
    return NativeWindow::Find(handle);
}

NativeWindow* ReplaceByDrawnWindow(NativeWindow& control) {
    NativeWindow* parent = control.Parent();
    if (!parent) return &control;
    CRect place = control.GetWindowRect();
    parent->Object()->ScreenToClient(&place);
    const std::uint32_t shared = WS_BORDER | WS_TABSTOP | WS_GROUP | WS_HSCROLL | WS_VSCROLL;
    CREATESTRUCT create{"View",
                        control.GetText(),
                        (control.m_style & shared) | WS_CHILD,
                        control.m_exStyle,
                        place,
                        parent->Object(),
                        control.m_id,
                        nullptr};
    NativeWindow* drawn = MakeWindow(create, nullptr);
    if (!drawn) return &control;
    drawn->m_background = COLOR_BTNFACE;
    drawn->SetEnabled(control.m_wantsInput);
    drawn->m_widget->setVisible(!control.m_widget->isHidden());
    // The order of the controls is that of the keys.
    drawn->m_widget->stackUnder(control.m_widget);
    DestroyNativeWindow(control.m_handle);
    return drawn;
}

void DestroyNativeWindow(HWND handle) {
    NativeWindow* window = NativeWindow::Find(handle);
    if (!window || std::exchange(window->m_destroying, true)) return;
    if (GetCaptureHandle() == handle) ReleaseCapture();
    if (window->IsTopLevel()) {
        window->MakeWayForOwner();
        window->m_widget->hide();
        for (const HWND owned : std::vector<HWND>(TopLevelWindows())) {
            const NativeWindow* other = NativeWindow::Find(owned);
            if (other && other->m_owner == handle) DestroyNativeWindow(owned);
        }
    }
    window->SendDestroy();
    if (!(window = NativeWindow::Find(handle))) return;
    QWidget* widget = window->m_widget;
    window->SendLastMessage();
    // The event at hand may still be using it.
    widget->hide();
    widget->deleteLater();
}

// WM_DESTROY reaches the outer window first, WM_NCDESTROY the inner ones.
void NativeWindow::SendDestroy() {
    const HWND handle = m_handle;
    Send(WM_DESTROY);
    if (!Find(handle)) return;
    for (const HWND child : Children())
        if (NativeWindow* window = Find(child)) window->SendDestroy();
}

void NativeWindow::SendLastMessage() {
    for (const HWND child : Children())
        if (NativeWindow* window = Find(child)) window->SendLastMessage();
    m_widget->blockSignals(true);
    for (QObject* part : m_widget->findChildren<QObject*>())
        part->blockSignals(true);
    const HWND handle = m_handle;
    CWnd* object = m_object;
    Send(WM_NCDESTROY);
    // The object, if it still lives, may make itself a new window in PostNcDestroy.
    const bool attached = Find(handle) == this && m_object == object;
    if (attached) Detach();
    delete this;
    if (attached && object) object->PostNcDestroy();
}
