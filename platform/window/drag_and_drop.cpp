/*
 * Carries a drag between windows of the program in a message loop of its own. DoDragDrop captures
 * the mouse and hands movements to a Drag, which finds the registered target under the pointer and
 * calls its enter, over, leave and drop methods. Windows are kept as handles and looked up again
 * at each use, since messages dispatched meanwhile may destroy them. Targets() connects the two
 * sides: Register and Revoke change it, Drag searches it.
 */
#include "platform/window/drag_and_drop.h"

#include <QApplication>

#include "common/scope_exit.h"
#include "platform/window/desktop.h"
#include "platform/window/messages/message_queue.h"
#include "platform/window/native/qt_convert.h"
#include "platform/window/window.h"

namespace {

HWND s_dragSource = nullptr;

// Targets of global objects revoke themselves after static objects are gone.
std::map<HWND, COleDropTarget*>& Targets() {
    static auto& targets = *new std::map<HWND, COleDropTarget*>;
    return targets;
}

// Climbs from the window under the pointer to the nearest registered one, but not from a popup to
// its owner. A disabled top-level window, such as one behind a modal dialog, takes no drops.
HWND FindTargetWindow(CPoint screen) {
    CWnd* window = CWnd::WindowFromPoint(screen);
    if (!window || !window->GetTopLevelParent()->IsWindowEnabled()) return nullptr;
    while (window && !Targets().contains(window->m_hWnd))
        window = window->GetStyle() & WS_CHILD ? window->GetParent() : nullptr;
    return window && window->IsWindowEnabled() ? window->m_hWnd : nullptr;
}

// One drag, from the first movement to the drop.
class Drag {
public:
    Drag(COleDataObject& data, UINT allowedEffects) : m_data(data), m_allowed(allowedEffects) {}

    void MoveTo(const MSG& mouse) {
        const HWND window = FindTargetWindow(mouse.pt);
        const bool enters = window != m_window;
        // Leave finds the old target through m_window, so it has to come before the change.
        if (enters) Leave();
        m_window = window;
        m_effect = DROPEFFECT_NONE;
        if (COleDropTarget* target = Target()) {
            const auto ask = enters ? &COleDropTarget::OnDragEnter : &COleDropTarget::OnDragOver;
            const DROPEFFECT wanted =
                (target->*ask)(Window(), &m_data, static_cast<UINT>(mouse.wParam), ToClient(mouse.pt));
            // A target that wants DROPEFFECT_MOVE (2) when only DROPEFFECT_COPY (1) is allowed
            // gets 2 & 1 = 0, hence no drop.
            m_effect = static_cast<DROPEFFECT>(wanted & m_allowed);
        }
        SetCursor(LoadCursor(m_effect == DROPEFFECT_NONE ? IDC_NO : IDC_DRAGCOPY));
    }

    void Leave() {
        if (COleDropTarget* target = Target()) target->OnDragLeave(Window());
        m_window = nullptr;
    }

    // Relies on the effect of the last MoveTo. A target gets either OnDrop or OnDragLeave, not
    // both.
    DROPEFFECT Drop(CPoint screen) {
        COleDropTarget* target = Target();
        if (target && m_effect != DROPEFFECT_NONE)
            return target->OnDrop(Window(), &m_data, m_effect, ToClient(screen)) ? m_effect : DROPEFFECT_NONE;
        Leave();
        return DROPEFFECT_NONE;
    }

private:
    // Looked up each time: any message may destroy a window.
    CWnd* Window() const { return CWnd::FromHandle(m_window); }
    COleDropTarget* Target() const {
        const auto found = Targets().find(m_window);
        return found != Targets().end() && Window() ? found->second : nullptr;
    }
    // Needs a living window; callers check Target() first.
    CPoint ToClient(CPoint screen) const {
        Window()->ScreenToClient(&screen);
        return screen;
    }

    COleDataObject& m_data;
    UINT m_allowed;
    HWND m_window = nullptr;
    DROPEFFECT m_effect = DROPEFFECT_NONE;
};

bool Cancels(const MSG& message) {
    return message.message == WM_RBUTTONDOWN ||
           (message.message == WM_KEYDOWN && message.wParam == VK_ESCAPE);
}

}  // namespace

std::optional<std::string> COleDataObject::GetGlobalData(UINT format) const {
    const auto found = m_data.find(format);
    return found == m_data.end() ? std::nullopt : std::optional(found->second);
}

CWnd* COleDataSource::GetDragSource() {
    return CWnd::FromHandle(s_dragSource);
}

DROPEFFECT COleDataSource::DoDragDrop(CWnd* source, UINT allowedEffects) {
    if (!source || !source->m_hWnd || s_dragSource || !IsPrimaryButtonDown()) return DROPEFFECT_NONE;
    s_dragSource = source->m_hWnd;
    // Runs after the return value is worked out, so GetDragSource still answers during OnDrop.
    const ScopeExit ending([] { s_dragSource = nullptr; });
    source->SetCapture();
    const CPoint start = GetMessagePos();
    Drag drag(*this, allowedEffects);
    bool hasBegun = false;
    bool isReleased = false;
    MSG message;
    // GetDragSource is tested first: with the source destroyed and no capture, both sides of the
    // comparison would be null and equal.
    while (!isReleased && GetDragSource() && CWnd::GetCapture() == GetDragSource() && GetMessage(message) &&
           !Cancels(message)) {
        isReleased = message.message == WM_LBUTTONUP;
        if (isReleased || message.message == WM_MOUSEMOVE) {
            // Once begun, a drag stays one even if the pointer returns to its start. With a start
            // distance of 10, 6 pixels across and 4 down are enough.
            hasBegun |= ToQPoint(message.pt - CSize(start.x, start.y)).manhattanLength() >=
                        QApplication::startDragDistance();
            if (hasBegun) drag.MoveTo(message);
        } else if (message.message < WM_KEYFIRST || message.message > WM_KEYLAST) {
            DispatchMessage(message);
        }
    }
    if (hasBegun) SetCursor(LoadCursor(IDC_ARROW));
    if (CWnd::GetCapture() == GetDragSource()) ReleaseCapture();
    if (isReleased && hasBegun) return drag.Drop(message.pt);
    drag.Leave();
    if (isReleased) MessageQueue::Get().Post(message);
    return DROPEFFECT_NONE;
}

bool COleDropTarget::Register(CWnd* window) {
    // A target whose former window is destroyed may register again; Revoke first clears the entry
    // left behind.
    if (!window || !window->m_hWnd || CWnd::FromHandle(m_window) || Targets().contains(window->m_hWnd))
        return false;
    Revoke();
    m_window = window->m_hWnd;
    Targets()[m_window] = this;
    return true;
}

void COleDropTarget::Revoke() {
    // A second call looks for null, which Register never stores, and erases nothing.
    Targets().erase(std::exchange(m_window, nullptr));
}
