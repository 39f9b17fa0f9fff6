// Where windows are: the client area inside border and bars, the desktop's frame around, limits, and what the
// user changes.
#include <QGuiApplication>
#include <QMenuBar>
#include <QScrollBar>
#include <QTimer>
#include <QWindow>
#include <algorithm>
#include <cstdio>

#include "platform/base/registry.h"
#include "platform/window/desktop.h"
#include "platform/window/native/native_window.h"
#include "platform/window/native/qt_convert.h"

namespace {

// The desktop does not tell when moving or sizing ends. It counts as ended when the window has been still for
// this long and the mouse button is up; while the button is down it is polled.
constexpr int kEndOfSizingMilliseconds = 250;
constexpr int kButtonPollMilliseconds = 30;

constexpr const char* kMetricsKey = "Control Panel\\Desktop\\WindowMetrics";

const char* MarginsValue(bool sizable) {
    return sizable ? "FrameMargins" : "FixedFrameMargins";
}

QMargins ReadFrameMargins(bool sizable) {
    RegistryValue stored;
    int left = 0, top = 0, right = 0, bottom = 0;
    if (QGuiApplication::platformName() == "xcb" &&
        ReadRegistryValue(HKEY_CURRENT_USER, kMetricsKey, MarginsValue(sizable), stored))
        std::sscanf(stored.GetText(), "%d %d %d %d", &left, &top, &right, &bottom);
    return {left, top, right, bottom};
}

// What the desktop adds around a window with a caption; many desktops give those that can be sized a wider
// edge. It shows only some time after a first window has, so it is remembered from one start to the next:
// places of windows could not be restored exactly without it.
QMargins& FrameMargins(bool sizable) {
    static QMargins margins[] = {ReadFrameMargins(false), ReadFrameMargins(true)};
    return margins[sizable];
}

void LearnFrameMargins(const QMargins& margins, bool sizable) {
    if (std::exchange(FrameMargins(sizable), margins) == margins) return;
    if (QGuiApplication::platformName() != "xcb") return;
    CString text;
    text.Format("%d %d %d %d", margins.left(), margins.top(), margins.right(), margins.bottom());
    WriteRegistryValue(HKEY_CURRENT_USER, kMetricsKey, RegistryValue::Text(MarginsValue(sizable), text));
}

// Null as long as there is no frame, and while the desktop is about to size it: the window may have its new
// size before the frame has.
QMargins MarginsOf(const QWidget& widget) {
    constexpr int widest = 100;
    const QRect inner = widget.geometry();
    const QRect outer = widget.frameGeometry();
    const QMargins margins(inner.left() - outer.left(), inner.top() - outer.top(),
                           outer.right() - inner.right(), outer.bottom() - inner.bottom());
    const auto [least, most] =
        std::minmax({margins.left(), margins.top(), margins.right(), margins.bottom()});
    return least < 0 || most > widest ? QMargins() : margins;
}

}  // namespace

// The desktop may need some time to give back the frame of a window that was maximized.
QMargins NativeWindow::NormalMargins() const {
    if (m_widget->windowFlags() & Qt::FramelessWindowHint) return {};
    return m_margins.isNull() ? FrameMargins(m_style & WS_THICKFRAME) : m_margins;
}

CRect NativeWindow::GetNormalRect() const {
    if (m_placeBelowMaximized) return FromQRect(*m_placeBelowMaximized);
    const QRect inner = m_widget->normalGeometry();
    if (!IsTopLevel() || IsNormal() || !inner.isValid()) return GetWindowRect();
    if (m_wantedPlace) return FromQRect(*m_wantedPlace);
    // Some desktops tell the new size before the new state, and Qt takes it for the normal one.
    if (m_widget->isMaximized() && inner.size() == m_widget->size() && m_settledPlace.isValid())
        return FromQRect(m_settledPlace);
    return FromQRect(inner.marginsAdded(NormalMargins()));
}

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

void NativeWindow::UseScreenPixels() {
    if (m_kind != Kind::Drawn || std::exchange(m_usesScreenPixels, true)) return;
    ReportPlace();
}

double NativeWindow::PixelScale() const {
    return m_usesScreenPixels ? m_widget->devicePixelRatioF() : 1;
}

QRect NativeWindow::ClientRect() const {
    return {QPoint(), ClientArea().size() * PixelScale()};
}

CPoint NativeWindow::ToClient(QPointF inWidget) const {
    return FromQPoint(((inWidget - ClientArea().topLeft()) * PixelScale()).toPoint());
}

QPoint NativeWindow::ToWidget(CPoint inClient) const {
    return ToQPoint(inClient) / PixelScale() + ClientArea().topLeft();
}

QRegion NativeWindow::ToWidget(const QRegion& inClient) const {
    const double scale = PixelScale();
    if (scale == 1) return inClient.translated(ClientArea().topLeft());
    QRegion inWidget;
    // One unit more, since the widget's corner may lie between two pixels.
    for (const QRect& rect : inClient)
        inWidget += QRectF(rect.x() / scale, rect.y() / scale, rect.width() / scale, rect.height() / scale)
                        .toAlignedRect()
                        .adjusted(-1, -1, 1, 1);
    return inWidget.translated(ClientArea().topLeft()) & ClientArea();
}

CRect NativeWindow::GetWindowRect() const {
    if (!IsTopLevel()) return FromQRect(QRect(m_widget->mapToGlobal(QPoint()), m_widget->size()));
    if (!m_wantedPlace || !IsNormal()) return FromQRect(m_widget->frameGeometry());
    if (!KeepsClient()) return FromQRect(*m_wantedPlace);
    // The frame's width may have become known since the window was placed; a move must not take it from the
    // client area.
    return FromQRect(QRect(m_wantedPlace->topLeft(), m_widget->size().grownBy(NormalMargins())));
}

// What stands in a dialog needs its room, whatever frame is around it.
bool NativeWindow::KeepsClient() const {
    return m_keepsClient || (m_className == "Dialog" && !(m_style & WS_THICKFRAME));
}

void NativeWindow::SetWindowRect(const CRect& rect) {
    const HWND handle = m_handle;
    m_placing = true;
    if (IsTopLevel()) {
        PlaceTopLevel(ToQRect(rect));
    } else {
        const NativeWindow* parent = Parent();
        m_widget->setGeometry(
            parent ? QRect(parent->ToWidget(rect.TopLeft()), ToQSize(rect.Size()) / parent->PixelScale())
                   : ToQRect(rect));
    }
    if (!Find(handle)) return;
    m_placing = false;
    // Qt tells hidden widgets of their new size only when they are shown.
    LayOutFrame();
    ReportPlace();
}

// Whether the desktop has put its frame around the window, which takes some time after showing it.
bool NativeWindow::HasFrame() const {
    if (!m_widget->isVisible()) return false;
    return m_hasNoFrame || m_widget->windowFlags() & Qt::FramelessWindowHint ||
           !MarginsOf(*m_widget).isNull();
}

bool NativeWindow::IsNormal() const {
    return !m_widget->isMaximized() && !m_widget->isMinimized();
}

// The frame goes with the window when it is hidden, and comes again some time after it is shown.
void NativeWindow::RememberPlace() {
    if (!IsTopLevel() || !IsNormal()) return;
    m_hadFrame = m_hasNoFrame = false;
    m_programPlace = ToQRect(GetWindowRect());
    m_wantedPlace = m_programPlace;
}

// The rectangle includes the desktop's frame, whose width may not be known before the window was shown.
void NativeWindow::PlaceTopLevel(const QRect& outer) {
    const QMargins margins = NormalMargins();
    // At the very first start no frame is known yet, so a size cannot have counted one in.
    const bool countsFrame = !margins.isNull() || QGuiApplication::platformName() != "xcb";
    if (countsFrame) m_keepsClient &= m_widget->size() == outer.size().shrunkBy(margins);
    m_wantedPlace.reset();
    m_placeBelowMaximized.reset();
    m_widget->setMinimumSize(0, 0);
    m_widget->setMaximumSize(QWIDGETSIZE_MAX, QWIDGETSIZE_MAX);
    m_widget->resize(outer.size().shrunkBy(margins));
    m_widget->move(outer.topLeft());
    FitToLimits();
    m_settledPlace = m_programPlace = QRect(outer.topLeft(), m_widget->size().grownBy(margins));
    if (HasFrame()) return;
    m_wantedPlace = m_programPlace;
    if (m_widget->isVisible()) AwaitFrame();
}

void NativeWindow::FitToLimits() {
    if (!IsTopLevel()) return;
    if (!(m_style & WS_THICKFRAME)) {
        m_widget->setFixedSize(m_widget->size());
        return;
    }
    MINMAXINFO limits;
    Send(WM_GETMINMAXINFO, 0, ToParameter(&limits));
    m_largestPlace = QRect();
    if (limits.ptMaxSize.x > 0 && limits.ptMaxSize.y > 0)
        m_largestPlace = QRect(ToQPoint(limits.ptMaxPosition), QSize(limits.ptMaxSize.x, limits.ptMaxSize.y));
    const QMargins margins = NormalMargins();
    const auto inner = [&](CPoint size, int unlimited) {
        return QSize(size.x > 0 ? size.x - margins.left() - margins.right() : unlimited,
                     size.y > 0 ? size.y - margins.top() - margins.bottom() : unlimited);
    };
    const QSize smallest = inner(limits.ptMinTrackSize, 0);
    m_widget->setMinimumSize(smallest.expandedTo({0, 0}));
    m_widget->setMaximumSize(inner(limits.ptMaxTrackSize, QWIDGETSIZE_MAX).expandedTo(smallest));
}

void NativeWindow::LearnMargins(const QMargins& margins) {
    if (!margins.isNull()) LearnFrameMargins(m_margins = margins, m_style & WS_THICKFRAME);
}

// The width of the desktop's frame shows only some time after the window was shown.
void NativeWindow::FitFrame() {
    if (!IsTopLevel() || !m_widget->isVisible() || !IsNormal()) return;
    const QMargins margins = MarginsOf(*m_widget);
    if (margins.isNull() || m_reportedState != SIZE_RESTORED) return;
    const std::optional<QRect> wanted = m_wantedPlace;
    // Some desktops take the frame's sides away before they tell that the window is maximized. So a frame
    // that changes later counts only once the window has come to rest.
    if (wanted || m_margins.isNull()) LearnMargins(margins);
    const bool isThere = wanted == m_widget->frameGeometry();
    if (!isThere || !m_isComingUp) m_wantedPlace.reset();
    if (!wanted || isThere) return;
    if (KeepsClient()) {
        m_widget->move(wanted->topLeft());
    } else {
        SetWindowRect(FromQRect(*wanted));
    }
}

// Of a window that was hidden Qt still knows the frame, but the desktop puts it around anew, and some move
// the window by its caption then.
void NativeWindow::AwaitPlace() {
    constexpr int longest = 400;
    m_isComingUp = true;
    QTimer::singleShot(longest, m_widget, [handle = m_handle] {
        NativeWindow* window = Find(handle);
        if (!window) return;
        window->m_isComingUp = false;
        CallGuarded([&] { window->FitFrame(); });
    });
}

// Qt does not tell when the frame comes without moving the window. It may never come: there are desktops
// without.
void NativeWindow::AwaitFrame(int milliseconds) {
    constexpr int longest = 400;
    if (milliseconds > longest) return DoWithoutFrame();
    QTimer::singleShot(milliseconds, m_widget, [handle = m_handle, milliseconds] {
        NativeWindow* window = Find(handle);
        if (!window || !window->m_wantedPlace || !window->m_widget->isVisible()) return;
        QWindow* onDesktop = window->m_widget->windowHandle();
        if (onDesktop->frameMargins().isNull()) {
            window->AwaitFrame(2 * milliseconds);
        } else if (window->HasFrame()) {
            CallGuarded([&] { window->FitFrame(); });
        } else {
            // Moving it makes Qt look.
            onDesktop->setFramePosition(window->m_wantedPlace->topLeft());
        }
    });
}

void NativeWindow::DoWithoutFrame() {
    m_hasNoFrame = true;
    m_wantedPlace.reset();
    if (m_widget->windowFlags() & Qt::FramelessWindowHint) return;
    LearnFrameMargins({}, m_style & WS_THICKFRAME);
    // Such desktops like to size windows by themselves.
    if (IsNormal() && m_widget->frameGeometry() != m_programPlace) PostMessage(m_handle, WM_EXITSIZEMOVE);
}

void NativeWindow::SetClientSize(CSize size) {
    const QSize bars = m_widget->size() - ClientArea().size();
    const QSize outer = (ToQSize(size) + bars).grownBy(NormalMargins());
    SetWindowRect(CRect(GetWindowRect().TopLeft(), FromQSize(outer)));
    m_keepsClient = true;
}

// A window that cannot fill the screen grows to its largest place, and goes back when it is maximized again.
void NativeWindow::GrowToLimits() {
    if (!m_largestPlace.isValid() || !m_widget->isMaximized()) return;
    const HWND handle = m_handle;
    const QRect former = ToQRect(GetNormalRect());
    const QRect place = former == m_largestPlace && m_placeBefore.isValid() ? m_placeBefore : m_largestPlace;
    m_placeBefore = former;
    m_widget->setWindowState(m_widget->windowState() & ~Qt::WindowMaximized);
    SetWindowRect(FromQRect(place));
    // Qt may not know yet that the desktop had moved it.
    if (QWindow* onDesktop = Find(handle) ? m_widget->windowHandle() : nullptr)
        onDesktop->setFramePosition(place.topLeft());
}

void NativeWindow::PlaceChanged() {
    const HWND handle = m_handle;
    if (m_placeBelowMaximized && m_reportedState == SIZE_MAXIMIZED && m_widget->isVisible() && IsNormal())
        SetWindowRect(FromQRect(*m_placeBelowMaximized));
    GrowToLimits();
    if (!Find(handle)) return;
    const bool hadFrame = std::exchange(m_hadFrame, HasFrame());
    FitFrame();
    if (!Find(handle)) return;
    LayOutFrame();
    const bool changed = m_reportedSize != FromQSize(ClientRect().size()) ||
                         m_reportedPosition != FromQPoint(m_widget->mapToGlobal(ClientArea().topLeft()));
    const UINT formerState = m_reportedState;
    ReportPlace();
    if (!Find(handle) || m_placing || !IsTopLevel() || !m_widget->isVisible()) return;
    // A window that was shown maximized has yet to go to its normal place.
    if (m_wantedPlace && formerState == SIZE_MAXIMIZED && m_reportedState == SIZE_RESTORED) AwaitFrame();
    if (!changed) return;
    // Buttons of the title size the window in one go.
    if (formerState != SIZE_RESTORED || m_reportedState != SIZE_RESTORED) return;

    // The desktop moves the window while it puts the frame around; later only the user does.
    if (!hadFrame || m_widget->frameGeometry() == m_programPlace) return;
    AwaitEndOfSizing();
}

void NativeWindow::AwaitEndOfSizing() {
    if (!m_endOfSizing) {
        m_endOfSizing = new QTimer(m_widget);
        m_endOfSizing->setSingleShot(true);
        QObject::connect(m_endOfSizing, &QTimer::timeout, m_widget, [handle = m_handle] {
            if (NativeWindow* window = Find(handle)) CallGuarded([&] { window->CheckEndOfSizing(); });
        });
    }
    m_endOfSizing->start(IsPrimaryButtonDown() ? kButtonPollMilliseconds : kEndOfSizingMilliseconds);
}

void NativeWindow::CheckEndOfSizing() {
    if (IsNormal()) {
        m_settledPlace = m_widget->frameGeometry();
        LearnMargins(MarginsOf(*m_widget));
    }
    // A late report of a place that the program asked for.
    if (m_widget->frameGeometry() == m_programPlace) return;
    if (IsPrimaryButtonDown()) return m_endOfSizing->start(kButtonPollMilliseconds);
    const HWND handle = m_handle;
    FitToLimits();
    PostMessage(handle, WM_EXITSIZEMOVE);
}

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
    const CSize size = state == SIZE_MINIMIZED ? CSize() : FromQSize(ClientRect().size());
    if (std::exchange(m_reportedPosition, position) != position)
        Send(WM_MOVE, 0, MAKELPARAM(position.x, position.y));
    if (!Find(handle)) return;
    const bool newSize = std::exchange(m_reportedSize, size) != size;
    const bool newState = std::exchange(m_reportedState, state) != state;
    if (newSize && m_kind == Kind::Drawn) Invalidate(ClientRect(), true);
    if (newSize || newState) Send(WM_SIZE, state, MAKELPARAM(size.cx, size.cy));
}

void NativeWindow::LayOutFrame() {
    const QRect inner = m_widget->rect().adjusted(m_border, m_border, -m_border, -m_border);
    if (m_menuBar) {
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
    if (moved.isNull()) return;
    for (const HWND handle : Children()) {
        QWidget* child = Find(handle)->m_widget;
        child->move(child->pos() + moved);
    }
}

void NativeWindow::ApplyBorder() {
    if (m_kind == Kind::Control) return;
    const int width = IsTopLevel()                                          ? 0
                      : m_exStyle & WS_EX_CLIENTEDGE                        ? 2
                      : m_style & WS_BORDER || m_exStyle & WS_EX_STATICEDGE ? 1
                                                                            : 0;
    if (std::exchange(m_border, width) == width) return;
    LayOutFrame();
    ReportPlace();
    m_widget->update();
}

void NativeWindow::ApplyFrameStyle() {
    if (!IsTopLevel()) return;
    NativeWindow* owner = Find(m_owner);
    Qt::WindowFlags flags = m_exStyle & WS_EX_TOOLWINDOW ? Qt::Tool : owner ? Qt::Dialog : Qt::Window;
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
    m_style = show ? m_style | style : m_style & ~style;
    QScrollBar*& scrollBar = m_scrollBars[bar];
    if (!scrollBar) {
        if (!show) return;
        scrollBar = new QScrollBar(bar == SB_HORZ ? Qt::Horizontal : Qt::Vertical, m_widget);
        scrollBar->setCursor(Qt::ArrowCursor);
        QObject::connect(scrollBar, &QScrollBar::actionTriggered, m_widget,
                         [this, bar](int action) { ScrollBarMoved(bar, action); });
        QObject::connect(scrollBar, &QScrollBar::sliderReleased, m_widget,
                         [this, bar] { ScrollBarMoved(bar, QAbstractSlider::SliderNoAction); });
    }
    if (scrollBar->isHidden() != show) return;
    scrollBar->setVisible(show);
    LayOutFrame();
    ReportPlace();
}

void NativeWindow::SetScrollInfo(int bar, const SCROLLINFO& info) {
    SCROLLINFO& stored = m_scrollInfo[bar];
    stored = info;
    const int last = std::max(info.nMin, info.nMax - std::max(info.nPage - 1, 0));
    stored.nPos = std::clamp(info.nPos, info.nMin, last);
    const HWND handle = m_handle;
    ShowScrollBar(bar, last > info.nMin);
    if (!Find(handle) || !m_scrollBars[bar]) return;
    const QSignalBlocker quiet(m_scrollBars[bar]);
    m_scrollBars[bar]->setRange(info.nMin, last);
    m_scrollBars[bar]->setPageStep(std::max(info.nPage, 1));
    if (!m_scrollBars[bar]->isSliderDown()) m_scrollBars[bar]->setValue(stored.nPos);
}

// The program decides where the thumb goes, so every step is a message and the bar itself stays.
void NativeWindow::ScrollBarMoved(int bar, int action) {
    QScrollBar* scrollBar = m_scrollBars[bar];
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
            code = SB_THUMBPOSITION;
            break;
    }
    m_scrollInfo[bar].nTrackPos = position;
    if (code != SB_THUMBTRACK) {
        const QSignalBlocker quiet(scrollBar);
        scrollBar->setSliderPosition(m_scrollInfo[bar].nPos);
    }
    const UINT message = bar == SB_HORZ ? WM_HSCROLL : WM_VSCROLL;
    const HWND handle = m_handle;
    CallGuarded([&] {
        Send(message, MAKEWPARAM(code, static_cast<unsigned>(position)));
        if (code != SB_THUMBTRACK) SendMessage(handle, message, SB_ENDSCROLL);
    });
}
