/*
 * Gives each window of the program a Qt widget and links what happens to the widget with messages
 * of the class library. A message sent to a window goes to the attached CWnd object if there is
 * one, and otherwise to the default behaviour in Procedure. One shared table finds windows by
 * handle or by widget and keeps the top-level ones from front to back. A message handler may
 * destroy the very window that is at work, so many methods keep the handle in a local and look it
 * up again before they touch a member. Placing, painting and destroying each depend on a fixed
 * order of steps.
 */
#include "platform/window/native_window.h"

#include <QApplication>
#include <QMenuBar>
#include <QPaintEvent>
#include <QPainter>
#include <QScreen>
#include <QScrollBar>
#include <QTimer>
#include <algorithm>
#include <unordered_map>

#include "platform/window/application.h"
#include "platform/window/desktop.h"
#include "platform/window/drawing_surface.h"
#include "platform/window/event_translator.h"
#include "platform/window/message_queue.h"
#include "platform/window/qt_convert.h"
#include "platform/window/window_dc.h"

namespace {

// How long the user must hold still before moving or sizing counts as finished: the desktop does not tell.
constexpr int kEndOfSizingMilliseconds = 250;

// The destructor of NativeWindow takes its entries out, so a handle that is not in byHandle
// belongs to no living window. That is what the many calls of Find after a message rely on.
struct WindowTable {
    std::unordered_map<HWND, NativeWindow*> byHandle;
    std::unordered_map<const QWidget*, NativeWindow*> byWidget;
    std::vector<HWND> topLevel;  // front to back
    std::uintptr_t lastHandle = 0x10000;
    bool ended = false;
};

// Global objects may ask for their windows before main() and after it.
WindowTable& Windows() {
    // Left on the heap for good: a plain static object would be destroyed at exit, perhaps before
    // the last global object asks for its window.
    static WindowTable& table = *new WindowTable;
    return table;
}

// Handles count up in steps of 4, beginning with 0x10004, and are not reused. One that is kept
// after its window has gone therefore finds nothing rather than some newer window.
HWND NewHandle() {
    return reinterpret_cast<HWND>(Windows().lastHandle += 4);
}

// Erasing first keeps a handle from standing in the list twice. This changes only the program's
// own order; raising the widget on the screen is a separate step in ActivateNativeWindow.
void BringToFront(HWND window) {
    std::erase(Windows().topLevel, window);
    Windows().topLevel.insert(Windows().topLevel.begin(), window);
}

// What the desktop adds around a window with a caption, as far as it is known.
QMargins& FrameMargins() {
    // The last margins that FitFrame measured on any window. They serve as a guess for windows
    // that have none of their own yet, and are zero until the first measurement.
    static QMargins margins;
    return margins;
}

// With the inside beginning at x = 104 and the frame at x = 100, the left margin is 4. As long as
// Qt knows of no frame, both rectangles are equal and all margins are zero.
QMargins MarginsOf(const QWidget& widget) {
    const QRect inner = widget.geometry();
    const QRect outer = widget.frameGeometry();
    return {inner.left() - outer.left(), inner.top() - outer.top(), outer.right() - inner.right(),
            outer.bottom() - inner.bottom()};
}

// Top-level windows get 0 here, because the desktop draws their frame. The styles do not add up: a
// client edge together with WS_BORDER gives 2, not 3.
int BorderWidth(std::uint32_t style, std::uint32_t exStyle) {
    if (!(style & WS_CHILD)) return 0;
    if (exStyle & WS_EX_CLIENTEDGE) return 2;
    return style & WS_BORDER || exStyle & WS_EX_STATICEDGE ? 1 : 0;
}

}  // namespace

// From here on the window can be found by handle and by widget, though it reports no place or size
// until MakeWindow sets m_created.
NativeWindow::NativeWindow(QWidget* widget, Kind kind)
    : m_widget(widget), m_handle(NewHandle()), m_kind(kind), m_background(COLOR_BTNFACE) {
    Windows().byHandle[m_handle] = this;
    Windows().byWidget[widget] = this;
    MessageQueue::Get().AddWindow(m_handle);
    // What one window does not want is not for the window around it.
    widget->setAttribute(Qt::WA_NoMousePropagation);
    // Without tracking, Qt would report mouse moves only while a button is held down.
    widget->setMouseTracking(true);
    if (kind == Kind::Drawn) {
        // PaintEvent covers the whole widget of a drawn window, with the picture and the parts
        // around it, so Qt need not fill the background first.
        widget->setAttribute(Qt::WA_OpaquePaintEvent);
        widget->setAttribute(Qt::WA_NoSystemBackground);
    }
}

// Both objects lose their handle, so that neither goes on naming a window that has gone. The
// surface is shared and may live longer than the window, while the picture it draws on is a member
// that ends here. The widget is not deleted: DestroyNativeWindow does that later.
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
    // Find gives null from here on, whatever byHandle still holds.
    Windows().ended = true;
    Windows().topLevel.clear();
}

NativeWindow* NativeWindow::Find(HWND window) {
    if (Windows().ended) return nullptr;
    const auto found = Windows().byHandle.find(window);
    return found == Windows().byHandle.end() ? nullptr : found->second;
}

// Climbs from a widget, which may be an inner part of a control, to the nearest one that has a
// NativeWindow. A widget that is a window for Qt ends the search if it has none itself, so a popup
// does not count as part of the window it hangs on.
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
    // The object that Object() makes on demand is not asked here; only an attached one is.
    // Whatever answers may destroy this window, so callers must not use members afterwards without
    // a new Find.
    return m_object ? m_object->WindowProc(message, wParam, lParam) : Procedure(message, wParam, lParam);
}

void NativeWindow::NotifyParent(UINT code) {
    if (NativeWindow* parent = Parent())
        CallGuarded(
            [&] { parent->Send(WM_COMMAND, MAKEWPARAM(m_id, code), reinterpret_cast<LPARAM>(m_handle)); });
}

// Fills in the header, so callers need to set only what follows it. The result stays 0 for a
// window without a parent.
LRESULT NativeWindow::NotifyParent(NMHDR& notification, UINT code) {
    notification.hwndFrom = m_handle;
    notification.idFrom = m_id;
    notification.code = code;
    LRESULT result = 0;
    if (NativeWindow* parent = Parent())
        CallGuarded([&] { result = parent->Send(WM_NOTIFY, m_id, ToParameter(&notification)); });
    return result;
}

// The default behaviour. Cases that return are finished; those that break, and messages without a
// case, reach the end, where keys and mouse input are passed on to Qt.
LRESULT NativeWindow::Procedure(UINT message, WPARAM wParam, LPARAM lParam) {
    const auto askParent = [&] { return Parent() ? Parent()->Send(message, wParam, lParam) : 0; };
    switch (message) {
        case WM_SETTEXT:
            SetText(FromParameter<const char>(lParam));
            return 1;
        case WM_GETTEXTLENGTH:
            return GetText().GetLength();
        case WM_GETTEXT:
            // Without any room not even the terminating zero could be written.
            if (!wParam) return 0;
            CopyText(FromParameter<char>(lParam), wParam, GetText().String());
            // Measured in the buffer after copying, so the answer is what the caller really got
            // and not the length of the whole text.
            return static_cast<LRESULT>(std::char_traits<char>::length(FromParameter<char>(lParam)));
        case WM_SETFONT:
            // Only the pointer is kept, and WM_GETFONT hands the same one back, so the CFont must
            // live as long as it is set here. Null returns the widget to the application's font.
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
            // Windows reserves the low four bits of a system command for itself, so they are
            // masked off before comparing.
            switch (wParam & 0xFFF0) {
                case SC_CLOSE:
                    // Sent as a message rather than destroying at once, so that an attached object
                    // can handle WM_CLOSE and keep the window open.
                    return Send(WM_CLOSE);
                case SC_MINIMIZE:
                    m_widget->showMinimized();
                    break;
                case SC_MAXIMIZE:
                    m_widget->showMaximized();
                    break;
                case SC_RESTORE:
                    m_widget->showNormal();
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
            // The clip box limits the fill to what is being painted. Other kinds fill nothing, yet
            // also answer 1, which tells the sender that the background is done.
            if (m_kind == Kind::Drawn && dc && dc->GetClipBox(&area) != NULLREGION)
                dc->FillSolidRect(area, GetSysColor(m_background));
            return 1;
        }
        case WM_PAINT:
            // For the other kinds, m_passedOn notes that the painting was left to the widget;
            // PaintEvent reads it when a later paint finds nothing stale. Where PassOn returns
            // false, an ordinary repaint is asked for instead.
            if (m_kind == Kind::Drawn)
                CPaintDC background(Object());
            else if (m_passedOn = true; !EventTranslator::PassOn(*this, message, wParam))
                m_widget->update();
            return 0;
        case WM_NCHITTEST: {
            // Border, menu bar and visible scroll bars lie inside the widget but outside the
            // client area, so they all answer HTBORDER.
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
            // The constructor stops Qt from handing mouse events to the widget around, so the
            // climb is made here: parent by parent, until PassOn returns true, a window handles
            // the message itself or the top-level window ends it.
            if (EventTranslator::PassOn(*this, message, wParam) || IsTopLevel()) return 0;
            return askParent();
        case WM_SYSKEYDOWN:
            if (wParam == VK_F10) {
                // Parent() is null for a top-level window, which ends the climb. Procedure does
                // nothing with SC_KEYMENU, so an effect depends on the object of that window. The
                // key itself still goes on to the end of this method.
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
    // The mouse range ends before the wheel, which has its own case above. When PassOn returns
    // false, only controls get the input through PassOnMadeUp; drawn windows and containers do
    // not.
    const bool isInput = (message >= WM_KEYFIRST && message <= WM_KEYLAST) ||
                         (message >= WM_MOUSEFIRST && message <= WM_MBUTTONDBLCLK);
    if (isInput && !EventTranslator::PassOn(*this, message, wParam) && m_kind == Kind::Control)
        EventTranslator::PassOnMadeUp(*this, message, wParam, lParam);
    return 0;
}

std::unique_ptr<CWnd> NativeWindow::MakeObject() const {
    return std::make_unique<CWnd>();
}

// m_text keeps the form that the program gave, while the title gets paths in the host's form.
// Reading the title back would therefore not always return the same text.
void NativeWindow::SetText(const CString& text) {
    m_text = text;
    if (IsTopLevel()) m_widget->setWindowTitle(ToQString(text.String()));
}

// ---- Objects

CWnd* NativeWindow::Object() {
    // Makes a plain object the first time one is needed for a window that has none attached, and
    // keeps it until the window goes. An object attached later takes precedence. The window owns
    // what it made here, so callers must not delete it.
    if (m_object) return m_object;
    if (!m_ownObject) {
        m_ownObject = MakeObject();
        m_ownObject->m_hWnd = m_handle;
    }
    return m_ownObject.get();
}

// The former object loses its handle before the new one gets it. In this order, attaching the same
// object again also ends with a valid handle.
void NativeWindow::Attach(CWnd* object) {
    if (m_object) Detach();
    m_object = object;
    object->m_hWnd = m_handle;
}

void NativeWindow::Detach() {
    if (m_object) std::exchange(m_object, nullptr)->m_hWnd = nullptr;
}

// ---- Places

NativeWindow* NativeWindow::Parent() const {
    // An owner is not a parent: a top-level window gives null here and keeps its owner in m_owner.
    // Plain Qt widgets that lie in between are skipped.
    return IsTopLevel() ? nullptr : FromWidget(m_widget->parentWidget());
}

// Direct children only. Helpers such as the scroll bars and the timer have no entry in byWidget
// and drop out. Handles are returned instead of pointers, because a caller that sends messages in
// a loop may lose a child on the way.
std::vector<HWND> NativeWindow::Children() const {
    std::vector<HWND> children;
    for (QObject* child : m_widget->children()) {
        const auto found = Windows().byWidget.find(qobject_cast<QWidget*>(child));
        if (found != Windows().byWidget.end() && !found->second->IsTopLevel())
            children.push_back(found->second->m_handle);
    }
    return children;
}

// The desktop may need some time to give back the frame of a window that was maximized.
QMargins NativeWindow::NormalMargins() const {
    // What was measured on this window comes first; until then the margins of the last window
    // measured must do.
    if (m_widget->windowFlags() & Qt::FramelessWindowHint) return {};
    return m_margins.isNull() ? FrameMargins() : m_margins;
}

// Qt's normal geometry leaves out the frame, so the margins are added. A window that is neither
// maximized nor minimized, or has no valid normal geometry, answers with its present rectangle.
CRect NativeWindow::GetNormalRect() const {
    const QRect inner = m_widget->normalGeometry();
    if (!IsTopLevel() || !(m_widget->isMaximized() || m_widget->isMinimized()) || !inner.isValid())
        return GetWindowRect();
    return FromQRect(inner.marginsAdded(NormalMargins()));
}

// In the coordinates of the widget. A widget of 200 by 100 with a border of 2 and a vertical bar
// 16 wide leaves 180 by 96, beginning at (2, 2). The parts are asked with isHidden and not
// isVisible, since they count as invisible while the window around them is not shown, yet need
// their room. A window smaller than its parts gets an empty area, not a negative one.
QRect NativeWindow::ClientArea() const {
    QRect area = m_widget->rect().adjusted(m_border, m_border, -m_border, -m_border);
    if (m_menuBar && !m_menuBar->isHidden()) area.setTop(m_menuBar->geometry().bottom() + 1);
    const QScrollBar* horizontal = m_scrollBars[SB_HORZ];
    const QScrollBar* vertical = m_scrollBars[SB_VERT];
    if (horizontal && !horizontal->isHidden())
        area.setBottom(area.bottom() - horizontal->sizeHint().height());
    if (vertical && !vertical->isHidden()) area.setRight(area.right() - vertical->sizeHint().width());
    return {area.topLeft(), area.size().expandedTo({0, 0})};
}

CPoint NativeWindow::ToClient(QPoint inWidget) const {
    return FromQPoint(inWidget - ClientArea().topLeft());
}

// Until the frame is known, a top-level window answers with the place that was asked for, so the
// program reads back what it set. A child's rectangle is in screen coordinates too, although
// SetWindowRect takes one relative to the parent's client area.
CRect NativeWindow::GetWindowRect() const {
    if (IsTopLevel()) {
        return FromQRect(m_wantedPlace.isValid() ? m_wantedPlace : m_widget->frameGeometry());
    }
    return FromQRect(QRect(m_widget->mapToGlobal(QPoint()), m_widget->size()));
}

void NativeWindow::SetWindowRect(const CRect& rect) {
    const HWND handle = m_handle;
    // While this is set, PlaceChanged does not take the changes for the user's doing and starts no
    // timer.
    m_placing = true;
    if (IsTopLevel()) {
        PlaceTopLevel(ToQRect(rect));
    } else {
        const QPoint origin = Parent() ? Parent()->ClientArea().topLeft() : QPoint();
        m_widget->setGeometry(ToQRect(rect).translated(origin));
    }
    // Placing can send messages, WM_GETMINMAXINFO among them, and a handler may have destroyed the
    // window.
    if (!Find(handle)) return;
    m_placing = false;
    // Qt tells hidden widgets of their new size only when they are shown.
    LayOutFrame();
    ReportPlace();
}

// The rectangle includes the desktop's frame, whose width may not be known before the window was shown.
void NativeWindow::PlaceTopLevel(const QRect& outer) {
    const QMargins margins = NormalMargins();
    // Stays set only if this placing leaves the size of the widget alone. FitFrame then knows that
    // the client size counts and not the outer one.
    m_keepsClient &= m_widget->size() == outer.size().shrunkBy(margins);
    m_wantedPlace = QRect();
    // The former limits must go first, or Qt would cut the new size to them. FitToLimits sets them
    // anew.
    m_widget->setMinimumSize(0, 0);
    m_widget->setMaximumSize(QWIDGETSIZE_MAX, QWIDGETSIZE_MAX);
    // With margins of 4 at the sides and below and 24 above, an outer size of 300 by 200 leaves
    // 292 by 172 for the widget.
    m_widget->resize(outer.size().shrunkBy(margins));
    m_widget->move(outer.topLeft());
    FitToLimits();
    // Remembered only for a window that is not visible, with the size that the limits left of it.
    // FitFrame puts it right once the frame can be measured.
    m_wantedPlace =
        m_widget->isVisible() ? QRect() : QRect(outer.topLeft(), m_widget->size().grownBy(margins));
}

void NativeWindow::FitToLimits() {
    if (!IsTopLevel()) return;
    // A window without a sizing border is held at its present size, and the program is not asked
    // for limits.
    if (!(m_style & WS_THICKFRAME)) {
        m_widget->setFixedSize(m_widget->size());
        return;
    }
    MINMAXINFO limits;
    // The program's limits include the frame, while Qt's do not. With margins of 4 at the sides
    // and below and 24 above, a smallest size of 320 by 240 becomes 312 by 212. A limit of 0 or
    // less counts as none.
    Send(WM_GETMINMAXINFO, 0, ToParameter(&limits));
    const QMargins margins = MarginsOf(*m_widget);
    const auto inner = [&](CPoint size, int unlimited) {
        return QSize(size.x > 0 ? size.x - margins.left() - margins.right() : unlimited,
                     size.y > 0 ? size.y - margins.top() - margins.bottom() : unlimited);
    };
    const QSize smallest = inner(limits.ptMinTrackSize, 0);
    m_widget->setMinimumSize(smallest.expandedTo({0, 0}));
    // If the two limits contradict each other, the smallest size wins.
    m_widget->setMaximumSize(inner(limits.ptMaxTrackSize, QWIDGETSIZE_MAX).expandedTo(smallest));
}

// The width of the desktop's frame shows only some time after the window was shown.
void NativeWindow::FitFrame() {
    if (!IsTopLevel() || !m_widget->isVisible() || m_widget->isMaximized() || m_widget->isMinimized()) return;
    const QMargins margins = MarginsOf(*m_widget);
    // Zero margins mean that the frame is not known yet or that there is none. A window last
    // reported as maximized is passed over as well, since its margins may not have settled.
    if (margins.isNull() || m_reportedState != SIZE_RESTORED) return;
    FrameMargins() = m_margins = margins;
    // Taken out before the window is moved, so that the correction is made once and the changes it
    // causes do not start it again.
    const QRect wanted = std::exchange(m_wantedPlace, QRect());
    if (!wanted.isValid() || wanted == m_widget->frameGeometry()) return;
    // The wanted place was reckoned with guessed margins. If the program had set the client size,
    // that size is right already and only the corner moves; otherwise the widget is sized again to
    // make the outer rectangle fit.
    if (m_keepsClient) {
        m_widget->move(wanted.topLeft());
    } else {
        SetWindowRect(FromQRect(wanted));
    }
}

void NativeWindow::SetClientSize(CSize size) {
    // The room taken by border, menu bar and scroll bars, found as the difference between widget
    // and client area. The desktop's margins come on top.
    const QSize bars = m_widget->size() - ClientArea().size();
    const QSize outer = (ToQSize(size) + bars).grownBy(NormalMargins());
    SetWindowRect(CRect(GetWindowRect().TopLeft(), FromQSize(outer)));
    // Must follow SetWindowRect, because PlaceTopLevel clears the flag when the size of the widget
    // changes.
    m_keepsClient = true;
}

void NativeWindow::PlaceChanged() {
    const HWND handle = m_handle;
    FitFrame();
    if (!Find(handle)) return;
    LayOutFrame();
    // Compared before ReportPlace, which overwrites the reported values. The same goes for the
    // former state below.
    const bool changed = m_reportedSize != FromQSize(ClientArea().size()) ||
                         m_reportedPosition != FromQPoint(m_widget->mapToGlobal(ClientArea().topLeft()));
    const UINT formerState = m_reportedState;
    ReportPlace();
    if (!Find(handle) || m_placing || !IsTopLevel() || !m_widget->isVisible() || !changed) return;
    // Buttons of the title size the window in one go.
    if (formerState != SIZE_RESTORED || m_reportedState != SIZE_RESTORED) return;

    // Only the user can have done this.
    if (!m_endOfSizing) {
        // The widget owns the timer. The function keeps the handle instead of `this`, as the
        // window may have gone when the time is up.
        m_endOfSizing = new QTimer(m_widget);
        m_endOfSizing->setSingleShot(true);
        QObject::connect(m_endOfSizing, &QTimer::timeout, m_widget, [handle] {
            if (NativeWindow* window = Find(handle))
                CallGuarded([&] {
                    window->FitToLimits();
                    PostMessage(handle, WM_EXITSIZEMOVE);
                });
        });
    }
    // Each further change starts the time again, so WM_EXITSIZEMOVE is posted once, 250
    // milliseconds after the last one.
    m_endOfSizing->start(kEndOfSizingMilliseconds);
}

// Sends WM_MOVE and WM_SIZE only for what differs from the last report. The new values are stored
// before each message, so a handler that places the window again does not get the same report
// twice. Positions are on the screen for top-level windows and in the parent's client area for
// children.
void NativeWindow::ReportPlace() {
    if (!m_created) return;
    const HWND handle = m_handle;
    const QRect client = ClientArea();
    CPoint position = FromQPoint(m_widget->mapToGlobal(client.topLeft()));
    if (const NativeWindow* parent = Parent())
        position = parent->ToClient(m_widget->mapToParent(client.topLeft()));
    const UINT state = !IsTopLevel()             ? SIZE_RESTORED
                       : m_widget->isMinimized() ? SIZE_MINIMIZED
                       : m_widget->isMaximized() ? SIZE_MAXIMIZED
                                                 : SIZE_RESTORED;
    // A minimized window reports an empty client area, whatever size the widget still has.
    const CSize size = state == SIZE_MINIMIZED ? CSize() : FromQSize(client.size());
    if (std::exchange(m_reportedPosition, position) != position)
        Send(WM_MOVE, 0, MAKELPARAM(position.x, position.y));
    if (!Find(handle)) return;
    const bool newSize = std::exchange(m_reportedSize, size) != size;
    const bool newState = std::exchange(m_reportedState, state) != state;
    // Marked before WM_SIZE is sent, so a handler that paints at once finds the whole new area
    // invalid.
    if (newSize && m_kind == Kind::Drawn) Invalidate(QRect(QPoint(), client.size()), true);
    if (newSize || newState) Send(WM_SIZE, state, MAKELPARAM(size.cx, size.cy));
}

void NativeWindow::LayOutFrame() {
    const QRect inner = m_widget->rect().adjusted(m_border, m_border, -m_border, -m_border);
    if (m_menuBar) {
        // A menu bar may need more rows when it is narrow, so its height follows from the width.
        // It must be placed before ClientArea is asked, which reads its geometry.
        const int height = m_menuBar->heightForWidth(inner.width());
        m_menuBar->setGeometry(inner.left(), inner.top(), inner.width(),
                               height > 0 ? height : m_menuBar->sizeHint().height());
    }
    const QRect client = ClientArea();
    if (QScrollBar* bar = m_scrollBars[SB_HORZ])
        bar->setGeometry(client.left(), client.bottom() + 1, client.width(), bar->sizeHint().height());
    if (QScrollBar* bar = m_scrollBars[SB_VERT])
        bar->setGeometry(client.right() + 1, client.top(), bar->sizeHint().width(), client.height());
    // Children keep their place in the client area when that begins elsewhere.
    const QPoint moved = client.topLeft() - std::exchange(m_clientOrigin, client.topLeft());
    // If the menu bar grows from 20 to 40 pixels, `moved` is (0, 20) and each child goes down by
    // as much. Its client coordinates stay the same.
    if (moved.isNull()) return;
    for (const HWND handle : Children()) {
        QWidget* child = Find(handle)->m_widget;
        child->move(child->pos() + moved);
    }
}

void NativeWindow::ApplyFrameStyle() {
    if (!IsTopLevel()) return;
    NativeWindow* owner = Find(m_owner);
    Qt::WindowFlags flags = m_exStyle & WS_EX_TOOLWINDOW ? Qt::Tool : owner ? Qt::Dialog : Qt::Window;
    // WS_CAPTION is made of two bits, one of which is WS_BORDER. A test for any of them would give
    // a title to a window that has only a border.
    if ((m_style & WS_CAPTION) == WS_CAPTION) {
        flags |= Qt::CustomizeWindowHint | Qt::WindowTitleHint;
        if (m_style & WS_SYSMENU) flags |= Qt::WindowSystemMenuHint | Qt::WindowCloseButtonHint;
        if (m_style & WS_MINIMIZEBOX) flags |= Qt::WindowMinimizeButtonHint;
        if (m_style & WS_MAXIMIZEBOX) flags |= Qt::WindowMaximizeButtonHint;
    } else if (!(m_style & WS_THICKFRAME)) {
        flags |= Qt::FramelessWindowHint;
    }
    if (m_exStyle & WS_EX_TOPMOST) flags |= Qt::WindowStaysOnTopHint;
    QWidget* ownerWidget = owner ? owner->m_widget->window() : nullptr;
    // Giving a widget a new parent or new flags hides it and can move it. So this is skipped when
    // nothing differs, and place and visibility are restored afterwards.
    if (m_widget->windowFlags() == flags && m_widget->parentWidget() == ownerWidget) return;
    const bool visible = m_widget->isVisible();
    const QPoint place = m_widget->pos();
    m_widget->setParent(ownerWidget, flags);
    m_widget->move(place);
    if (visible) m_widget->show();
}

// ---- Scroll bars

void NativeWindow::ShowScrollBar(int bar, bool show) {
    const std::uint32_t style = bar == SB_HORZ ? WS_HSCROLL : WS_VSCROLL;
    // The style follows the call even when the bar has never been made or already is as wanted.
    m_style = show ? m_style | style : m_style & ~style;
    QScrollBar*& scrollBar = m_scrollBars[bar];
    if (!scrollBar) {
        if (!show) return;
        scrollBar = new QScrollBar(bar == SB_HORZ ? Qt::Horizontal : Qt::Vertical, m_widget);
        // Dragging then leaves the bar's value alone until the thumb is released; the program
        // hears of each move through actionTriggered.
        scrollBar->setTracking(false);
        scrollBar->setCursor(Qt::ArrowCursor);
        QObject::connect(scrollBar, &QScrollBar::actionTriggered, m_widget,
                         [this, bar](int action) { ScrollBarMoved(bar, action); });
        QObject::connect(scrollBar, &QScrollBar::sliderReleased, m_widget,
                         [this, bar] { ScrollBarMoved(bar, QAbstractSlider::SliderNoAction); });
    }
    // The two differ when the bar already is as wanted. Stopping here saves laying out the frame
    // and reporting a client area that did not change.
    if (scrollBar->isHidden() != show) return;
    scrollBar->setVisible(show);
    LayOutFrame();
    ReportPlace();
}

void NativeWindow::SetScrollInfo(int bar, const SCROLLINFO& info) {
    SCROLLINFO& stored = m_scrollInfo[bar];
    stored = info;
    // The last position is the one where the page just reaches the end: a range of 0 to 99 with a
    // page of 10 gives 90, and a wanted position of 95 becomes 90. With a page of 100 the result
    // is 0, nothing is left to scroll, and the bar is hidden.
    const int last = std::max(info.nMin, info.nMax - std::max(info.nPage - 1, 0));
    stored.nPos = std::clamp(info.nPos, info.nMin, last);
    const HWND handle = m_handle;
    ShowScrollBar(bar, last > info.nMin);
    if (!Find(handle) || !m_scrollBars[bar]) return;
    // Keeps the program's own change from coming back as a message. While the user holds the thumb
    // its place is left alone, or it would jump away from the mouse.
    const QSignalBlocker quiet(m_scrollBars[bar]);
    m_scrollBars[bar]->setRange(info.nMin, last);
    m_scrollBars[bar]->setPageStep(std::max(info.nPage, 1));
    if (!m_scrollBars[bar]->isSliderDown()) m_scrollBars[bar]->setValue(stored.nPos);
}

// The program decides where the thumb goes, so every step is a message and the bar itself stays.
void NativeWindow::ScrollBarMoved(int bar, int action) {
    QScrollBar* scrollBar = m_scrollBars[bar];
    // When Qt reports an action, the slider position is already the new one, but the value is not.
    // That leaves time to put it back below.
    const int position = scrollBar->sliderPosition();
    UINT code = SB_ENDSCROLL;
    switch (action) {
        case QAbstractSlider::SliderSingleStepAdd:
            code = SB_LINEDOWN;
            break;
        case QAbstractSlider::SliderSingleStepSub:
            code = SB_LINEUP;
            break;
        case QAbstractSlider::SliderPageStepAdd:
            code = SB_PAGEDOWN;
            break;
        case QAbstractSlider::SliderPageStepSub:
            code = SB_PAGEUP;
            break;
        case QAbstractSlider::SliderToMinimum:
            code = SB_TOP;
            break;
        case QAbstractSlider::SliderToMaximum:
            code = SB_BOTTOM;
            break;
        case QAbstractSlider::SliderMove:
            code = SB_THUMBTRACK;
            break;
        default:
            // Reached with SliderNoAction when the user lets go of the thumb.
            code = SB_THUMBPOSITION;
            break;
    }
    m_scrollInfo[bar].nTrackPos = position;
    // Undoes Qt's own step, except while the thumb is dragged. The thumb moves when the program
    // answers the message with SetScrollInfo.
    if (code != SB_THUMBTRACK) scrollBar->setSliderPosition(m_scrollInfo[bar].nPos);
    const UINT message = bar == SB_HORZ ? WM_HSCROLL : WM_VSCROLL;
    const HWND handle = m_handle;
    CallGuarded([&] {
        // The message has only 16 bits for the position: 70000 arrives as 4464. The full number is
        // in nTrackPos, which is why that is set first.
        Send(message, MAKEWPARAM(code, static_cast<unsigned>(position)));
        // Goes by the handle, since the message before may have destroyed this window.
        if (code != SB_THUMBTRACK) SendMessage(handle, message, SB_ENDSCROLL);
    });
}

// ---- Painting

void NativeWindow::FitPicture() {
    // Makes the picture anew when client size or scale has changed. A client area of 100 by 50 at
    // a scale of 1.5 needs 150 by 75 pixels. The old contents are lost, so everything becomes
    // invalid. At least one pixel is kept, because an image without any would be null.
    const QSize client = ClientArea().size().expandedTo({1, 1});
    const qreal scale = m_widget->devicePixelRatioF();
    const QSize pixels = (QSizeF(client) * scale).toSize();
    if (m_picture.size() == pixels && m_picture.devicePixelRatio() == scale) return;
    const bool opaque = m_kind == Kind::Drawn;
    m_picture = QImage(pixels, opaque ? QImage::Format_RGB32 : QImage::Format_ARGB32_Premultiplied);
    m_picture.fill(opaque ? ToQColor(GetSysColor(m_background)) : QColor(Qt::transparent));
    m_picture.setDevicePixelRatio(scale);
    m_invalid = QRect(QPoint(), client);
    m_erase = true;
}

const std::shared_ptr<DrawingSurface>& NativeWindow::Surface() {
    if (!m_surface) {
        m_surface = std::make_shared<DrawingSurface>(&m_picture);
        // During a paint message nothing needs to be done, as PaintEvent shows the picture right
        // afterwards. Outside of one, the widget must be updated. For controls and containers the
        // area is noted in m_shown, so that the coming PaintEvent does not take the fresh drawing
        // for stale and wipe it out.
        m_surface->m_onDrawn = [this](const QRect& area) {
            if (m_painting) return;
            if (m_kind != Kind::Drawn) m_shown += area;
            m_widget->update(area.translated(ClientArea().topLeft()));
        };
    }
    FitPicture();
    return m_surface;
}

void NativeWindow::Invalidate(const QRegion& area, bool erase) {
    const QRect client = ClientArea();
    // The area is in client coordinates; only what lies inside counts. It is recorded even while
    // redrawing is off, so that nothing is forgotten, but the widget is not updated then.
    const QRegion inside = area & QRect(QPoint(), client.size());
    if (inside.isEmpty()) return;
    m_invalid += inside;
    m_erase |= erase;
    if (!m_redraw) return;
    m_widget->update(inside.translated(client.topLeft()));
    if (m_kind != Kind::Control) return;
    for (QObject* child : m_widget->children())
        if (auto* part = qobject_cast<QWidget*>(child); part && !part->isWindow()) part->update();
}

void NativeWindow::Validate(const QRegion& area) {
    m_invalid -= area;
    // With nothing left to paint, a request to erase must not linger and wipe some later area.
    if (m_invalid.isEmpty()) m_erase = false;
}

QRegion NativeWindow::BeginPaint(bool& erase) {
    // Both marks are cleared as they are handed over. What becomes invalid during the painting is
    // then kept for the next time.
    erase = std::exchange(m_erase, false);
    return std::exchange(m_invalid, QRegion());
}

void NativeWindow::PaintNow() {
    if (m_painting || m_invalid.isEmpty() || !m_redraw || !m_widget->isVisible()) return;
    const HWND handle = m_handle;
    // Taken before SendPaint, because painting empties m_invalid. For a drawn window the repaint
    // below then only has to show the finished picture.
    const QRegion area = m_invalid.translated(ClientArea().topLeft());
    // The picture can be drawn also while the desktop does not show the window yet.
    if (m_kind == Kind::Drawn) {
        FitPicture();
        SendPaint(nullptr);
    }
    if (Find(handle)) m_widget->repaint(area);
}

void NativeWindow::Scroll(CSize by) {
    const QPoint offset(by.cx, by.cy);
    const QRect client(QPoint(), ClientArea().size());
    if (!m_picture.isNull()) {
        FitPicture();
        // A copy is needed since the picture is source and target at once.
        const QImage former = m_picture.copy();
        QPainter(&m_picture).drawImage(offset, former);
    }
    for (const HWND child : Children())
        if (NativeWindow* window = Find(child)) window->m_widget->move(window->m_widget->pos() + offset);
    m_invalid.translate(offset);
    // Only the strip that was uncovered needs painting: scrolling a client area 100 high by -20
    // leaves rows 80 to 99. What was invalid before has moved along with the contents.
    Invalidate(QRegion(client) - client.translated(offset), true);
    m_widget->update();
}

void NativeWindow::SendPaint(QEvent* event) {
    const HWND handle = m_handle;
    // Holds off PaintNow and the surface's updates while the program paints.
    m_painting = true;
    const InputEvent input{
        {handle, WM_PAINT, 0, 0, 0, {}}, std::shared_ptr<QEvent>(event, [](QEvent*) {}), m_widget};
    // The event still belongs to Qt, or is null when PaintNow calls, so the shared pointer must
    // not delete it.
    CallGuarded([&] { EventTranslator::Dispatch(input); });
    if (Find(handle)) m_painting = false;
}

bool NativeWindow::PaintEvent(QEvent* event) {
    const bool drawn = m_kind == Kind::Drawn;
    // With neither an object nor a picture there is nothing of the program's to show, and false
    // leaves the painting to the caller.
    if (!drawn && !m_object && m_picture.isNull()) return false;
    const HWND handle = m_handle;
    const QRegion exposed = static_cast<QPaintEvent*>(event)->region();
    const QPoint origin = ClientArea().topLeft();
    if (drawn) {
        FitPicture();
        if (!m_invalid.isEmpty() && m_redraw) SendPaint(event);
    } else {
        // What the program drew outside a paint message since the last time is still good. Only
        // the rest of the exposed area is wiped out of the picture and painted again by message.
        const QRegion stale = exposed.translated(-origin) - std::exchange(m_shown, QRegion());
        if (m_object && !stale.isEmpty()) {
            if (!m_picture.isNull()) {
                QPainter eraser(&m_picture);
                eraser.setClipRegion(stale);
                eraser.setCompositionMode(QPainter::CompositionMode_Clear);
                eraser.fillRect(stale.boundingRect(), Qt::transparent);
            }
            m_invalid += stale;
            m_passedOn = false;
            SendPaint(event);
            // The program may have painted without taking over the invalid area; left in place, it
            // would count as unpainted for good.
            if (Find(handle)) m_invalid = QRegion();
        } else if (m_passedOn) {
            EventTranslator::SendToWidget(*this, m_widget, event);
        }
    }
    if (!Find(handle)) return true;
    QPainter painter(m_widget);
    painter.setClipRegion(exposed);
    if (drawn) {
        // Around the client area: the border, and the corner between the scroll bars.
        const QRect whole = m_widget->rect();
        for (const QRect& part : QRegion(whole) - ClientArea())
            painter.fillRect(part, m_widget->palette().color(QPalette::Window));
        painter.setPen(m_widget->palette().color(QPalette::Mid));
        if (m_border > 0) painter.drawRect(whole.adjusted(0, 0, -1, -1));
    }
    if (!m_picture.isNull()) painter.drawImage(origin, m_picture);
    return true;
}

// The user clicked a window behind a modal one: that one belongs in front. False when there is none.
bool NativeWindow::ActivateInstead() {
    // Looks from front to back for an enabled, visible window whose chain of owners leads to this
    // one. The caller is disabled itself, so it is not found as its own answer. Activation is
    // queued because Qt is still busy with the present one.
    for (const HWND handle : TopLevelWindows()) {
        const NativeWindow* other = Find(handle);
        if (!other->m_enabled || !other->m_widget->isVisible()) continue;
        const NativeWindow* owner = other;
        while (owner && owner != this)
            owner = Find(owner->m_owner);
        if (!owner) continue;
        QMetaObject::invokeMethod(
            qApp, [handle] { ActivateNativeWindow(handle); }, Qt::QueuedConnection);
        return true;
    }
    return false;
}

void NativeWindow::ActivationChanged(bool active) {
    if (active && !m_enabled && ActivateInstead()) return;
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
    // If A loses activation and B then gains it, `former` holds A in between, and B's WM_ACTIVATE
    // names A. The message to A itself names no window, since the next one is not known yet.
    const HWND other = std::exchange(former, active ? nullptr : m_handle);
    if (active) BringToFront(m_handle);
    const UINT state = !active                                           ? WA_INACTIVE
                       : QGuiApplication::mouseButtons() != Qt::NoButton ? WA_CLICKACTIVE
                                                                         : WA_ACTIVE;
    Send(WM_ACTIVATE, MAKEWPARAM(state, m_widget->isMinimized()),
         reinterpret_cast<LPARAM>(active ? other : nullptr));
}

const std::vector<HWND>& TopLevelWindows() {
    // This is the living list, which changes when a window is activated, made or destroyed. Copy
    // it before a loop that can do any of these.
    return Windows().topLevel;
}

void ActivateNativeWindow(HWND handle) {
    NativeWindow* window = NativeWindow::Find(handle);
    if (!window || !window->m_widget->isVisible()) return;
    QWidget* widget = window->m_widget;
    BringToFront(handle);
    widget->raise();
    widget->activateWindow();
    // The desktop may take its time; the program goes on with the new active window at once.
    QApplication::setActiveWindow(widget);
}

void NativeWindow::SetEnabled(bool enabled) {
    m_enabled = enabled;
    // What is inside a container keeps its looks, as the controls of a window behind a modal dialog do.
    if (m_kind == Kind::Control) m_widget->setEnabled(enabled);
}

// Returns whether the window was shown before. WM_SHOWWINDOW is sent only when that changes, and
// before the widget follows. Children know only shown and hidden; the other commands make a
// difference for top-level windows alone.
bool NativeWindow::Show(int command) {
    const HWND handle = m_handle;
    const bool wasVisible = !m_widget->isHidden();
    const bool show = command != SW_HIDE;
    if (show != wasVisible) Send(WM_SHOWWINDOW, show);
    if (!Find(handle)) return wasVisible;
    if (!IsTopLevel() || !show) {
        m_widget->setVisible(show);
        return wasVisible;
    }
    FitToLimits();
    const bool activate = command != SW_SHOWNOACTIVATE && command != SW_SHOWNA &&
                          command != SW_SHOWMINNOACTIVE && command != SW_MINIMIZE &&
                          command != SW_SHOWMINIMIZED;
    m_widget->setAttribute(Qt::WA_ShowWithoutActivating, !activate);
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
    if (Find(handle)) FitFrame();
    if (activate && Find(handle)) ActivateNativeWindow(handle);
    return wasVisible;
}

// ---- Making and destroying

NativeWindow* MakeWindow(CREATESTRUCT& create, CWnd* object) {
    // A new window stays hidden until WM_CREATE has been answered and the first place reported.
    // The result is null when a child has no parent, when no control can be made, or when the
    // window does not outlive its making.
    StartWindowSystem();
    const bool child = create.style & WS_CHILD;
    NativeWindow* parent = NativeWindow::Find(create.parent);
    if (child && !parent) return nullptr;
    QWidget* parentWidget = child ? parent->m_widget : nullptr;

    const bool isView = create.className == "View";
    NativeWindow* window;
    if (create.className.IsEmpty() || isView) {
        window = new NativeWindow(new QWidget(parentWidget), NativeWindow::Kind::Drawn);
        if (isView) window->m_background = COLOR_WINDOW;
    } else if (create.className == "Dialog" || create.className == "Frame") {
        window = new NativeWindow(new QWidget(parentWidget), NativeWindow::Kind::Container);
    } else {
        window = MakeControl(create, parentWidget).release();
        if (!window) return nullptr;
    }
    const HWND handle = window->m_handle;
    window->m_className = create.className;
    window->m_style = create.style & ~WS_VISIBLE;
    window->m_exStyle = create.dwExStyle;
    window->m_id = create.id;
    window->m_widget->hide();
    if (window->m_kind != NativeWindow::Kind::Control) {
        window->m_border = BorderWidth(create.style, create.dwExStyle);
        if (create.style & WS_HSCROLL) window->ShowScrollBar(SB_HORZ, true);
        if (create.style & WS_VSCROLL) window->ShowScrollBar(SB_VERT, true);
    }
    // m_owner is overwritten at each step up, so the outermost window remains.
    if (!child) {
        // Owners are top-level windows themselves.
        for (NativeWindow* owner = parent; owner; owner = owner->Parent())
            window->m_owner = owner->m_handle;
        window->ApplyFrameStyle();
        BringToFront(handle);
    }
    if (create.dwExStyle & WS_EX_ACCEPTFILES) window->m_widget->setAcceptDrops(true);
    // Attached before text, place and WM_CREATE, so that the object receives the messages these
    // cause.
    if (object) {
        window->m_madeByObject = true;
        window->Attach(object);
        object->PreSubclassWindow();
    }
    window->SetText(create.text);
    if (!create.rect.IsRectNull()) window->SetWindowRect(create.rect);
    if (create.style & WS_DISABLED) window->SetEnabled(false);

    // The handler may destroy the window or refuse it with -1; the pointer is fetched anew in
    // either case.
    const LRESULT answer = window->Send(WM_CREATE, 0, ToParameter(&create));
    window = NativeWindow::Find(handle);
    if (!window) return nullptr;
    if (answer == -1) {
        DestroyNativeWindow(handle);
        return nullptr;
    }
    window->m_created = true;
    // No real client area has this size, so ReportPlace is certain to send a first WM_SIZE.
    window->m_reportedSize = CSize(-1, -1);
    window->ReportPlace();
    window = NativeWindow::Find(handle);
    if (window && create.style & WS_VISIBLE) window->Show(SW_SHOW);
    return NativeWindow::Find(handle);
}

// Use only the returned window afterwards: on success `control` has been destroyed. Without a
// parent, or if no new window can be made, the control itself stays and is returned.
NativeWindow* ReplaceByDrawnWindow(NativeWindow& control) {
    NativeWindow* parent = control.Parent();
    if (!parent) return &control;
    CRect place = control.GetWindowRect();
    // MakeWindow expects a child's place in the client area of its parent, while GetWindowRect
    // gives it on the screen.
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
    // The class "View" brings the colour of a text window with it, which a control's replacement
    // should not have.
    drawn->m_background = COLOR_BTNFACE;
    drawn->SetEnabled(control.m_enabled);
    drawn->m_widget->setVisible(!control.m_widget->isHidden());
    // The order of the controls is that of the keys.
    drawn->m_widget->stackUnder(control.m_widget);
    DestroyNativeWindow(control.m_handle);
    return drawn;
}

void DestroyNativeWindow(HWND handle) {
    NativeWindow* window = NativeWindow::Find(handle);
    // A handler may ask for the same window to be destroyed again while this is going on; the
    // second call ends here.
    if (!window || std::exchange(window->m_destroying, true)) return;
    if (GetCaptureHandle() == handle) ReleaseCapture();
    const bool wasActive = window->m_widget->isActiveWindow() && window->IsTopLevel();
    const HWND owner = window->m_owner;
    if (window->IsTopLevel()) {
        // The desktop would choose any window next.
        if (wasActive && owner) ActivateNativeWindow(owner);
        window->m_widget->hide();
        // Owned windows go before their owner. The loop runs over a copy, as each of them leaves
        // the list when it is destroyed.
        for (const HWND owned : std::vector<HWND>(TopLevelWindows())) {
            const NativeWindow* other = NativeWindow::Find(owned);
            if (other && other->m_owner == handle) DestroyNativeWindow(owned);
        }
    }
    window->SendDestroy();
    if (!(window = NativeWindow::Find(handle))) return;
    // Kept in a local, because SendLastMessage deletes the NativeWindow.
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
    // Each child is looked up again, as the message to one may have destroyed another.
    for (const HWND child : Children())
        if (NativeWindow* window = Find(child)) window->SendDestroy();
}

void NativeWindow::SendLastMessage() {
    for (const HWND child : Children())
        if (NativeWindow* window = Find(child)) window->SendLastMessage();
    // Scroll bars have functions connected that hold `this`. The widget outlives this object until
    // Qt deletes it, and no signal may reach them in that time.
    m_widget->blockSignals(true);
    for (QObject* part : m_widget->findChildren<QObject*>())
        part->blockSignals(true);
    const HWND handle = m_handle;
    CWnd* object = m_object;
    Send(WM_NCDESTROY);
    // The object, if it still lives, may make itself a new window in PostNcDestroy.
    const bool attached = Find(handle) == this && m_object == object;
    // Detached before the deletion, so that the object no longer has a handle when PostNcDestroy
    // runs. After `delete this` only locals may be used.
    if (attached) Detach();
    delete this;
    if (attached && object) object->PostNcDestroy();
}
