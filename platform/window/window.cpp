#include "platform/window/window.h"

#include <QApplication>
#include <QMenuBar>
#include <algorithm>

#include "platform/base/main_thread.h"
#include "platform/window/controls/scroll_bar.h"
#include "platform/window/controls/static.h"
#include "platform/window/desktop.h"
#include "platform/window/drawing/gdi_objects.h"
#include "platform/window/frames/frame.h"
#include "platform/window/frames/view.h"
#include "platform/window/messages/event_translator.h"
#include "platform/window/native/native_window.h"
#include "platform/window/native/qt_convert.h"

const CWnd CWnd::wndTop{};
const CWnd CWnd::wndBottom{};
const CWnd CWnd::wndTopMost{};
const CWnd CWnd::wndNoTopMost{};

// Lives on the stack of RunModalLoop, since the window's object may go while the loop runs.
struct CWnd::ModalLoop {
    bool ended = false;
    bool objectGone = false;
    int result = -1;
};

CWnd::~CWnd() {
    if (m_modalLoop) m_modalLoop->ended = m_modalLoop->objectGone = true;
    NativeWindow* window = NativeWindow::Find(m_hWnd);
    if (!window || window->AttachedObject() != this) return;
    const bool mine = window->m_madeByObject;
    const HWND handle = m_hWnd;
    window->Detach();
    // A control from a template outlives the object that was put onto it.
    if (mine) DestroyNativeWindow(handle);
}

// ---- Making and finding

bool CWnd::Create(const char* className, const char* text, std::uint32_t style, const CRect& rect,
                  CWnd* parent, UINT id, CCreateContext* context) {
    CREATESTRUCT create{className, text, style, 0, rect, parent, id, context};
    return PreCreateWindow(create) && MakeWindow(create, this);
}

bool CWnd::CreateEx(std::uint32_t exStyle, const char* className, const char* text, std::uint32_t style,
                    const CRect& rect, CWnd* parentOrOwner, UINT id) {
    CREATESTRUCT create{className, text, style, exStyle, rect, parentOrOwner, id, nullptr};
    return PreCreateWindow(create) && MakeWindow(create, this);
}

bool CWnd::PreCreateWindow(CREATESTRUCT&) {
    return true;
}

bool CWnd::DestroyWindow() {
    if (!m_hWnd) return false;
    DestroyNativeWindow(m_hWnd);
    return true;
}

bool CWnd::SubclassWindow(HWND handle) {
    NativeWindow* window = NativeWindow::Find(handle);
    if (!window || m_hWnd) return false;
    // Dialog templates hold the place of views and other drawn windows with a label or an owner-drawn button.
    const bool isLabel = window->m_className.CompareNoCase("Static") == 0;
    const bool isButton = window->m_className.CompareNoCase("Button") == 0;
    if ((isLabel && !dynamic_cast<CStatic*>(this)) || (isButton && dynamic_cast<CView*>(this)))
        window = ReplaceByDrawnWindow(*window);
    window->Attach(this);
    window->m_madeByObject = false;
    PreSubclassWindow();
    return true;
}

bool CWnd::SubclassDlgItem(UINT id, CWnd* parent) {
    const CWnd* item = parent ? parent->GetDlgItem(id) : nullptr;
    return item && SubclassWindow(item->m_hWnd);
}

HWND CWnd::UnsubclassWindow() {
    const HWND handle = m_hWnd;
    NativeWindow* window = NativeWindow::Find(handle);
    if (window && window->AttachedObject() == this) window->Detach();
    return handle;
}

CWnd* CWnd::FromHandle(HWND handle) {
    NativeWindow* window = NativeWindow::Find(handle);
    return window ? window->Object() : nullptr;
}

CWnd* CWnd::FromHandlePermanent(HWND handle) {
    const NativeWindow* window = NativeWindow::Find(handle);
    return window ? window->AttachedObject() : nullptr;
}

static CWnd* ObjectOf(NativeWindow* window) {
    return window ? window->Object() : nullptr;
}

CWnd* CWnd::GetDlgItem(UINT id) const {
    if (const NativeWindow* window = NativeWindow::Find(this))
        for (const HWND child : window->Children())
            if (NativeWindow::Find(child)->m_id == id) return FromHandle(child);
    return nullptr;
}

CWnd* CWnd::GetDescendantWindow(UINT id) const {
    if (CWnd* item = GetDlgItem(id)) return item;
    for (const CWnd* child : GetChildren())
        if (CWnd* item = child->GetDescendantWindow(id)) return item;
    return nullptr;
}

// ---- Relatives

CWnd* CWnd::GetParent() const {
    const NativeWindow* window = NativeWindow::Find(this);
    if (!window) return nullptr;
    return window->IsTopLevel() ? FromHandle(window->m_owner) : ObjectOf(window->Parent());
}

CWnd* CWnd::GetOwner() const {
    const NativeWindow* window = NativeWindow::Find(this);
    if (!window) return nullptr;
    return window->m_owner ? FromHandle(window->m_owner) : ObjectOf(window->Parent());
}

void CWnd::SetOwner(CWnd* owner) {
    NativeWindow* window = NativeWindow::Find(this);
    if (!window) return;
    window->m_owner = owner ? owner->m_hWnd : nullptr;
    window->ApplyFrameStyle();
}

CWnd* CWnd::SetParent(CWnd* parent) {
    NativeWindow* window = NativeWindow::Find(this);
    if (!window) return nullptr;
    CWnd* former = GetParent();
    const bool visible = !window->m_widget->isHidden();
    const CRect place = window->GetWindowRect();
    NativeWindow* newParent = NativeWindow::Find(parent);
    window->SetParent(newParent);
    if (newParent) {
        CRect inParent = place;
        if (former && former->m_hWnd && !(former == parent)) parent->ScreenToClient(&inParent);
        window->SetWindowRect(inParent);
    } else {
        window->SetWindowRect(place);
    }
    if (visible && m_hWnd) window->m_widget->show();
    return former;
}

CWnd* CWnd::GetTopLevelParent() const {
    NativeWindow* window = NativeWindow::Find(this);
    while (window && window->Parent())
        window = window->Parent();
    return ObjectOf(window);
}

CFrameWnd* CWnd::GetParentFrame() const {
    for (CWnd* parent = GetParent(); parent; parent = parent->GetParent())
        if (auto* frame = dynamic_cast<CFrameWnd*>(parent)) return frame;
    return nullptr;
}

CFrameWnd* CWnd::GetTopLevelFrame() const {
    auto* frame = dynamic_cast<CFrameWnd*>(const_cast<CWnd*>(this));
    if (!frame) frame = GetParentFrame();
    while (frame && frame->GetParentFrame())
        frame = frame->GetParentFrame();
    return frame;
}

std::vector<CWnd*> CWnd::GetChildren() const {
    std::vector<CWnd*> children;
    if (const NativeWindow* window = NativeWindow::Find(this))
        for (const HWND child : window->Children())
            children.push_back(FromHandle(child));
    return children;
}

std::vector<CWnd*> CWnd::GetTopLevelWindows() {
    std::vector<CWnd*> windows;
    for (const HWND handle : TopLevelWindows())
        windows.push_back(FromHandle(handle));
    return windows;
}

bool CWnd::IsChild(const CWnd* other) const {
    const NativeWindow* window = NativeWindow::Find(other);
    while (window && (window = window->Parent()))
        if (window->m_handle == m_hWnd) return true;
    return false;
}

CWnd* CWnd::WindowFromPoint(CPoint screen) {
    return ObjectOf(NativeWindow::FromWidget(QApplication::widgetAt(ToQPoint(screen))));
}

CWnd* CWnd::FindWindow(const char* text) {
    for (CWnd* window : GetTopLevelWindows())
        if (window->GetWindowText() == text) return window;
    return nullptr;
}

// ---- Messages and timers

LRESULT CWnd::SendDlgItemMessage(UINT id, UINT message, WPARAM wParam, LPARAM lParam) const {
    const CWnd* item = GetDlgItem(id);
    return item ? item->SendMessage(message, wParam, lParam) : 0;
}

void CWnd::SendMessageToDescendants(UINT message, WPARAM wParam, LPARAM lParam) {
    const NativeWindow* window = NativeWindow::Find(this);
    if (!window) return;
    for (const HWND child : window->Children()) {
        ::SendMessage(child, message, wParam, lParam);
        if (CWnd* object = FromHandle(child)) object->SendMessageToDescendants(message, wParam, lParam);
    }
}

std::uintptr_t CWnd::SetTimer(std::uintptr_t id, UINT milliseconds) {
    if (!m_hWnd) return 0;
    MessageQueue::Get().SetTimer(m_hWnd, id, milliseconds);
    return id;
}

bool CWnd::KillTimer(std::uintptr_t id) {
    return NativeWindow::Find(this) && MessageQueue::Get().KillTimer(m_hWnd, id);
}

// ---- Text, style, number

CString CWnd::GetWindowText() const {
    const NativeWindow* window = NativeWindow::Find(this);
    return window ? window->GetText() : CString();
}

void CWnd::SetWindowText(const char* text) {
    SendMessage(WM_SETTEXT, 0, ToParameter(text ? text : ""));
}

std::uint32_t CWnd::GetStyle() const {
    const NativeWindow* window = NativeWindow::Find(this);
    if (!window) return 0;
    std::uint32_t style = window->m_style & ~(WS_VISIBLE | WS_DISABLED);
    if (!window->m_widget->isHidden()) style |= WS_VISIBLE;
    if (!window->m_enabled) style |= WS_DISABLED;
    if (IsIconic()) style |= WS_MINIMIZE;
    if (IsZoomed()) style |= WS_MAXIMIZE;
    return style;
}

std::uint32_t CWnd::GetExStyle() const {
    const NativeWindow* window = NativeWindow::Find(this);
    return window ? window->m_exStyle : 0;
}

bool CWnd::ModifyStyle(std::uint32_t remove, std::uint32_t add, UINT setWindowPosFlags) {
    NativeWindow* window = NativeWindow::Find(this);
    const std::uint32_t former = GetStyle();
    const std::uint32_t style = (former & ~remove) | add;
    if (!window || style == former) return false;
    const std::uint32_t changed = style ^ former;
    window->m_style = style & ~WS_VISIBLE;
    // A bar stays until the frame is renewed: views drop its style for a moment to turn the wheel sideways.
    const std::uint32_t bars = setWindowPosFlags & SWP_FRAMECHANGED ? changed : changed & style;
    if (bars & WS_HSCROLL) window->ShowScrollBar(SB_HORZ, style & WS_HSCROLL);
    if (bars & WS_VSCROLL) window->ShowScrollBar(SB_VERT, style & WS_VSCROLL);
    if (changed & WS_DISABLED) EnableWindow(!(style & WS_DISABLED));
    if (changed & WS_VISIBLE) ShowWindow(style & WS_VISIBLE ? SW_SHOWNA : SW_HIDE);
    window->ApplyFrameStyle();
    window->ApplyBorder();
    window->StyleChanged();
    return true;
}

bool CWnd::ModifyStyleEx(std::uint32_t remove, std::uint32_t add, UINT) {
    NativeWindow* window = NativeWindow::Find(this);
    const std::uint32_t style = (GetExStyle() & ~remove) | add;
    if (!window || style == window->m_exStyle) return false;
    const std::uint32_t changed = std::exchange(window->m_exStyle, style) ^ style;
    if (changed & WS_EX_ACCEPTFILES) window->m_widget->setAcceptDrops(style & WS_EX_ACCEPTFILES);
    if (changed & WS_EX_LAYERED && !(style & WS_EX_LAYERED)) window->m_widget->setWindowOpacity(1);
    if (changed & (WS_EX_TOPMOST | WS_EX_TOOLWINDOW)) window->ApplyFrameStyle();
    window->ApplyBorder();
    window->StyleChanged();
    return true;
}

UINT CWnd::GetDlgCtrlID() const {
    const NativeWindow* window = NativeWindow::Find(this);
    return window ? window->m_id : 0;
}

void CWnd::SetDlgCtrlID(UINT id) {
    if (NativeWindow* window = NativeWindow::Find(this)) window->m_id = id;
}

CString CWnd::GetWindowClass() const {
    const NativeWindow* window = NativeWindow::Find(this);
    return window ? window->m_className : CString();
}

void CWnd::SetIcon(HICON icon, bool big) {
    SendMessage(WM_SETICON, big, ToParameter(icon));
}

void CWnd::SetFont(CFont* font, bool redraw) {
    SendMessage(WM_SETFONT, reinterpret_cast<WPARAM>(font), redraw);
}

CFont* CWnd::GetFont() const {
    return FromParameter<CFont>(SendMessage(WM_GETFONT));
}

// ---- Place

CRect CWnd::GetWindowRect() const {
    const NativeWindow* window = NativeWindow::Find(this);
    return window ? window->GetWindowRect() : CRect();
}

CRect CWnd::GetClientRect() const {
    const NativeWindow* window = NativeWindow::Find(this);
    return window ? FromQRect(window->ClientRect()) : CRect();
}

void CWnd::MoveWindow(const CRect& rect, bool repaint) {
    if (NativeWindow* window = NativeWindow::Find(this)) window->SetWindowRect(rect);
    if (repaint) UpdateWindow();
}

bool CWnd::SetWindowPos(const CWnd* insertAfter, int x, int y, int width, int height, UINT flags) {
    NativeWindow* window = NativeWindow::Find(this);
    if (!window) return false;
    CRect place = window->GetWindowRect();
    if (NativeWindow* parent = window->Parent()) parent->Object()->ScreenToClient(&place);
    if (!(flags & SWP_NOSIZE)) place = CRect(place.TopLeft(), CSize(width, height));
    if (!(flags & SWP_NOMOVE)) place.MoveToXY(x, y);
    if (!(flags & SWP_NOSIZE) || !(flags & SWP_NOMOVE)) window->SetWindowRect(place);
    if (!m_hWnd) return true;
    if (!(flags & SWP_NOZORDER) && insertAfter) {
        if (insertAfter == &wndTopMost || insertAfter == &wndNoTopMost)
            ModifyStyleEx(WS_EX_TOPMOST, insertAfter == &wndTopMost ? WS_EX_TOPMOST : 0);
        window->PlaceInOrder(insertAfter->m_hWnd, insertAfter == &wndBottom);
    }
    if (flags & SWP_HIDEWINDOW) ShowWindow(SW_HIDE);
    if (flags & SWP_SHOWWINDOW) ShowWindow(flags & SWP_NOACTIVATE ? SW_SHOWNA : SW_SHOW);
    return true;
}

void CWnd::UseScreenPixels() {
    m_usesScreenPixels = true;
    if (NativeWindow* window = NativeWindow::Find(this)) window->UseScreenPixels();
}

double CWnd::GetPixelScale() const {
    const NativeWindow* window = NativeWindow::Find(this);
    return window ? window->PixelScale() : 1;
}

int CWnd::ScaleToClient(int length) const {
    return qRound(length * GetPixelScale());
}

void CWnd::ClientToScreen(CPoint* point) const {
    if (const NativeWindow* window = NativeWindow::Find(this))
        *point = FromQPoint(window->m_widget->mapToGlobal(window->ToWidget(*point)));
}

void CWnd::ClientToScreen(CRect* rect) const {
    CPoint corner = rect->TopLeft();
    ClientToScreen(&corner);
    *rect = CRect(corner, FromQSize(ToQSize(rect->Size()) / GetPixelScale()));
}

void CWnd::ScreenToClient(CPoint* point) const {
    if (const NativeWindow* window = NativeWindow::Find(this))
        *point = window->ToClient(window->m_widget->mapFromGlobal(ToQPoint(*point)));
}

void CWnd::ScreenToClient(CRect* rect) const {
    CPoint corner = rect->TopLeft();
    ScreenToClient(&corner);
    *rect = CRect(corner, FromQSize(ToQSize(rect->Size()) * GetPixelScale()));
}

void CWnd::CalcWindowRect(CRect* rect) const {
    const NativeWindow* window = NativeWindow::Find(this);
    if (!window) return;
    const QRect client = window->ClientArea();
    const QRect whole =
        window->m_widget->rect().marginsAdded(window->IsTopLevel() ? window->NormalMargins() : QMargins());
    rect->InflateRect(ScaleToClient(client.left() - whole.left()), ScaleToClient(client.top() - whole.top()),
                      ScaleToClient(whole.right() - client.right()),
                      ScaleToClient(whole.bottom() - client.bottom()));
}

void CWnd::CenterWindow(CWnd* other) {
    NativeWindow* window = NativeWindow::Find(this);
    if (!window) return;
    if (!other) other = GetParent();
    const bool child = !window->IsTopLevel();
    CRect place = window->GetWindowRect();
    CRect around = MonitorFromWindow(other).workArea;
    const CRect limits = around;
    if (child && other)
        around = other->GetClientRect();
    else if (other && other->IsWindowVisible() && !other->IsIconic())
        around = other->GetWindowRect();
    place.MoveToXY(around.left + (around.Width() - place.Width()) / 2,
                   around.top + (around.Height() - place.Height()) / 2);
    if (!child) {
        place.OffsetRect(std::min(0, limits.right - place.right), std::min(0, limits.bottom - place.bottom));
        place.OffsetRect(std::max(0, limits.left - place.left), std::max(0, limits.top - place.top));
    }
    window->SetWindowRect(place);
}

bool CWnd::GetWindowPlacement(WINDOWPLACEMENT* placement) const {
    const NativeWindow* window = NativeWindow::Find(this);
    if (!window) return false;
    *placement = WINDOWPLACEMENT();
    placement->showCmd = IsIconic() ? SW_SHOWMINIMIZED : IsZoomed() ? SW_SHOWMAXIMIZED : SW_SHOWNORMAL;
    placement->rcNormalPosition = window->GetNormalRect();
    return true;
}

bool CWnd::SetWindowPlacement(const WINDOWPLACEMENT* placement) {
    NativeWindow* window = NativeWindow::Find(this);
    if (!window) return false;
    if (IsIconic() || IsZoomed()) window->m_widget->showNormal();
    if (!placement->rcNormalPosition.IsRectEmpty()) window->SetWindowRect(placement->rcNormalPosition);
    ShowWindow(static_cast<int>(placement->showCmd));
    return true;
}

bool CWnd::IsIconic() const {
    const NativeWindow* window = NativeWindow::Find(this);
    return window && window->m_widget->isWindow() && window->m_widget->isMinimized();
}

bool CWnd::IsZoomed() const {
    const NativeWindow* window = NativeWindow::Find(this);
    return window && window->m_widget->isWindow() && window->m_widget->isMaximized();
}

// ---- Visible, enabled, active

bool CWnd::ShowWindow(int showCommand) {
    NativeWindow* window = NativeWindow::Find(this);
    return window && window->Show(showCommand);
}

bool CWnd::IsWindowVisible() const {
    const NativeWindow* window = NativeWindow::Find(this);
    return window && window->m_widget->isVisible();
}

bool CWnd::EnableWindow(bool enable) {
    NativeWindow* window = NativeWindow::Find(this);
    if (!window) return false;
    const bool wasDisabled = !window->m_wantsInput;
    window->SetEnabled(enable);
    return wasDisabled;
}

bool CWnd::IsWindowEnabled() const {
    const NativeWindow* window = NativeWindow::Find(this);
    return window && window->m_enabled;
}

CWnd* CWnd::SetFocus() {
    CWnd* former = GetFocus();
    if (NativeWindow* window = NativeWindow::Find(this)) {
        if (!window->m_widget->isActiveWindow()) ActivateNativeWindow(GetTopLevelParent()->m_hWnd);
        window->m_widget->setFocus(Qt::OtherFocusReason);
    }
    return former;
}

CWnd* CWnd::GetFocus() {
    if (CWnd* field = FromHandle(EventTranslator::GetTypedField())) return field;
    if (QWidget* focus = QApplication::focusWidget()) return ObjectOf(NativeWindow::FromWidget(focus));
    return GetActiveWindow();
}

CWnd* CWnd::SetActiveWindow() {
    CWnd* former = GetActiveWindow();
    ActivateNativeWindow(m_hWnd);
    return former;
}

CWnd* CWnd::GetActiveWindow() {
    return FromHandle(GetActiveWindowHandle());
}

bool CWnd::SetForegroundWindow() {
    if (!IsWindowVisible()) return false;
    ActivateNativeWindow(m_hWnd);
    return true;
}

CWnd* CWnd::GetForegroundWindow() {
    return GetActiveWindow();
}

void CWnd::BringWindowToTop() {
    NativeWindow* window = NativeWindow::Find(this);
    if (!window) return;
    if (window->IsTopLevel())
        ActivateNativeWindow(m_hWnd);
    else
        window->m_widget->raise();
}

bool CWnd::FlashWindow(bool) {
    const bool active = GetActiveWindow() == this;
    if (QWidget* widget = NativeWindow::WidgetOf(this)) QApplication::alert(widget);
    return active;
}

bool CWnd::SetLayeredWindowAttributes(std::uint8_t alpha) {
    const NativeWindow* window = NativeWindow::Find(this);
    if (!window || !(window->m_exStyle & WS_EX_LAYERED)) return false;
    window->m_widget->setWindowOpacity(alpha / 255.0);
    return true;
}

CWnd* CWnd::SetCapture() {
    const HWND former = GetCaptureHandle();
    SetCaptureHandle(m_hWnd);
    if (former && former != m_hWnd)
        ::SendMessage(former, WM_CAPTURECHANGED, 0, reinterpret_cast<LPARAM>(m_hWnd));
    return FromHandle(former);
}

CWnd* CWnd::GetCapture() {
    return FromHandle(GetCaptureHandle());
}

// ---- Painting

// At once on the main thread; from a worker as soon as the main thread gets to it, if the window is still
// there.
static void OnMainThread(HWND handle, std::function<void(NativeWindow&)> call) {
    auto run = [handle, call = std::move(call)] {
        if (NativeWindow* window = NativeWindow::Find(handle)) call(*window);
    };
    if (MessageQueue::Get().IsMainThread())
        run();
    else if (handle)
        PostToMainThread(std::move(run));
}

// Larger than any client area.
static QRegion RegionOrAll(const CRect* rect) {
    return rect ? ToQRect(*rect) : QRect(0, 0, QWIDGETSIZE_MAX, QWIDGETSIZE_MAX);
}

void CWnd::InvalidateRect(const CRect* rect, bool erase) {
    OnMainThread(m_hWnd,
                 [area = RegionOrAll(rect), erase](NativeWindow& window) { window.Invalidate(area, erase); });
}

void CWnd::InvalidateRgn(CRgn* region, bool erase) {
    const QRegion area = region ? region->ToQRegion() : RegionOrAll(nullptr);
    OnMainThread(m_hWnd, [area, erase](NativeWindow& window) { window.Invalidate(area, erase); });
}

void CWnd::ValidateRect(const CRect* rect) {
    OnMainThread(m_hWnd, [area = RegionOrAll(rect)](NativeWindow& window) { window.Validate(area); });
}

void CWnd::UpdateWindow() {
    OnMainThread(m_hWnd, [](NativeWindow& window) { window.PaintNow(); });
}

bool CWnd::RedrawWindow(const CRect* rect, CRgn* region, UINT flags) {
    if (!m_hWnd) return false;
    if (flags & RDW_INVALIDATE) {
        if (region)
            InvalidateRgn(region, flags & RDW_ERASE);
        else
            InvalidateRect(rect, flags & RDW_ERASE);
    }
    if (flags & RDW_VALIDATE) ValidateRect(rect);
    if (flags & RDW_ALLCHILDREN) {
        OnMainThread(m_hWnd, [flags](NativeWindow& window) {
            for (CWnd* child : window.Object()->GetChildren())
                child->RedrawWindow(nullptr, nullptr, flags);
        });
    }
    if (flags & RDW_UPDATENOW) UpdateWindow();
    return true;
}

void CWnd::SetRedraw(bool redraw) {
    SendMessage(WM_SETREDRAW, redraw);
}

bool CWnd::GetUpdateRect(CRect* rect, bool) {
    const NativeWindow* window = NativeWindow::Find(this);
    const QRegion invalid = window ? window->InvalidArea() : QRegion();
    if (rect) *rect = invalid.isEmpty() ? CRect() : FromQRect(invalid.boundingRect());
    return !invalid.isEmpty();
}

void CWnd::ScrollWindow(int dx, int dy, const CRect* rect, const CRect* clip) {
    if (NativeWindow* window = NativeWindow::Find(this)) window->Scroll({dx, dy}, rect, clip);
}

// ---- Scroll bars

void CWnd::SetScrollInfo(int bar, const SCROLLINFO& info, bool) {
    if (CScrollBar* control = GetScrollBarCtrl(bar)) {
        control->SetScrollInfo(info);
        return;
    }
    if (NativeWindow* window = NativeWindow::Find(this)) window->SetScrollInfo(bar, info);
}

SCROLLINFO CWnd::GetScrollInfo(int bar) const {
    if (const CScrollBar* control = GetScrollBarCtrl(bar)) return control->GetScrollInfo();
    const NativeWindow* window = NativeWindow::Find(this);
    return window ? window->m_scrollInfo[bar] : SCROLLINFO();
}

int CWnd::SetScrollPos(int bar, int position, bool redraw) {
    SCROLLINFO info = GetScrollInfo(bar);
    const int former = std::exchange(info.nPos, position);
    SetScrollInfo(bar, info, redraw);
    return former;
}

void CWnd::ShowScrollBar(int bar, bool show) {
    NativeWindow* window = NativeWindow::Find(this);
    if (!window) return;
    if (bar != SB_VERT) window->ShowScrollBar(SB_HORZ, show);
    if (bar != SB_HORZ) window->ShowScrollBar(SB_VERT, show);
}

CScrollBar* CWnd::GetScrollBarCtrl(int) const {
    return nullptr;
}

// ---- Menu bar

bool CWnd::SetMenu(CMenu* menu) {
    NativeWindow* window = NativeWindow::Find(this);
    if (!window) return false;
    window->m_menu = menu;
    DrawMenuBar();
    return true;
}

void CWnd::DrawMenuBar() {
    NativeWindow* window = NativeWindow::Find(this);
    if (!window) return;
    if (window->m_menu && window->m_menuBar) {
        UpdateMenuBar(window->m_menuBar, window->m_menu, this);
    } else if (window->m_menu) {
        window->m_menuBar = MakeMenuBar(window->m_menu, this);
        window->m_menuBar->show();
    } else if (QMenuBar* bar = std::exchange(window->m_menuBar, nullptr)) {
        // One of its menus may have asked for this.
        bar->hide();
        bar->deleteLater();
    }
    window->LayOutFrame();
    window->ReportPlace();
}

CMenu* CWnd::GetMenu() const {
    const NativeWindow* window = NativeWindow::Find(this);
    return window ? window->m_menu : nullptr;
}

// ---- Controls by number

void CWnd::SetDlgItemText(UINT id, const char* text) {
    if (CWnd* item = GetDlgItem(id)) item->SetWindowText(text);
}

CString CWnd::GetDlgItemText(UINT id) const {
    const CWnd* item = GetDlgItem(id);
    return item ? item->GetWindowText() : CString();
}

UINT CWnd::GetDlgItemInt(UINT id, bool* translated, bool isSigned) const {
    bool valid = false;
    const QString text = ToQString(GetDlgItemText(id).String()).trimmed();
    const UINT value = isSigned ? static_cast<UINT>(text.toInt(&valid)) : text.toUInt(&valid);
    if (translated) *translated = valid;
    return valid ? value : 0;
}

void CWnd::SetDropFiles(bool accept) {
    ModifyStyleEx(accept ? 0 : WS_EX_ACCEPTFILES, accept ? WS_EX_ACCEPTFILES : 0);
}

void CWnd::DoDataExchange(CDataExchange*) {}

// ---- Modal use

int CWnd::RunModalLoop() {
    ModalLoop loop;
    ModalLoop* const outer = std::exchange(m_modalLoop, &loop);
    const auto restore = [&] {
        if (!loop.objectGone) m_modalLoop = outer;
    };
    MessageQueue& queue = MessageQueue::Get();
    const HWND handle = m_hWnd;
    bool idle = true;
    WPARAM idleCount = 0;
    try {
        while (!loop.ended && !queue.IsQuitRequested() && NativeWindow::Find(handle)) {
            const bool happened = queue.ProcessEvents(false);
            if (queue.TakeActivity()) {
                idle = true;
                idleCount = 0;
            }
            if (happened) continue;
            if (idle)
                idle = ::SendMessage(handle, WM_KICKIDLE, 0, static_cast<LPARAM>(idleCount++)) != 0;
            else
                queue.ProcessEvents(true);
        }
    } catch (...) {
        restore();
        throw;
    }
    restore();
    return loop.result;
}

void CWnd::EndModalLoop(int result) {
    if (!m_modalLoop) return;
    m_modalLoop->result = result;
    m_modalLoop->ended = true;
    // The loop may be waiting for an event.
    if (m_hWnd) PostMessage(WM_NULL);
}
