// How a message finds its function: the message map for private messages, commands and notifications, and one
// virtual function of CWnd for each usual message.
#include "common/scope_exit.h"
#include "platform/window/application.h"
#include "platform/window/controls/notifications.h"
#include "platform/window/desktop.h"
#include "platform/window/dialogs/data_exchange.h"
#include "platform/window/menus/menu.h"
#include "platform/window/native/native_window.h"

namespace {

struct HandledMessage {
    MSG message;
    HandledMessage* outer;
};
HandledMessage* s_handled = nullptr;

HWND HandleOf(std::uintptr_t parameter) {
    return reinterpret_cast<HWND>(parameter);
}
HWND HandleOf(LPARAM parameter) {
    return reinterpret_cast<HWND>(parameter);
}

// Learns whether a command is enabled without showing it anywhere.
class CommandTest : public CCmdUI {
public:
    void Enable(bool on) override {
        m_enabled = on;
        m_bEnableChanged = true;
    }
    void SetCheck(int) override {}
    void SetRadio(bool) override {}
    void SetText(const char*) override {}

    bool m_enabled = true;
};

// The control that a message to its parent is about.
HWND ReflectedControl(UINT message, WPARAM wParam, LPARAM lParam, const CWnd* parent) {
    switch (message) {
        case WM_COMMAND:
        case WM_HSCROLL:
        case WM_VSCROLL:
        case WM_CTLCOLORMSGBOX:
        case WM_CTLCOLOREDIT:
        case WM_CTLCOLORLISTBOX:
        case WM_CTLCOLORBTN:
        case WM_CTLCOLORDLG:
        case WM_CTLCOLORSCROLLBAR:
        case WM_CTLCOLORSTATIC:
            return HandleOf(lParam);
        case WM_NOTIFY:
            return FromParameter<NMHDR>(lParam)->hwndFrom;
        case WM_DRAWITEM: {
            const auto* item = FromParameter<DRAWITEMSTRUCT>(lParam);
            return item->CtlType == ODT_MENU ? nullptr : item->hwndItem;
        }
        case WM_MEASUREITEM: {
            const CWnd* control = wParam ? parent->GetDlgItem(static_cast<UINT>(wParam)) : nullptr;
            return control ? control->m_hWnd : nullptr;
        }
        default:
            return nullptr;
    }
}

}  // namespace

LRESULT CWnd::WindowProc(UINT message, WPARAM wParam, LPARAM lParam) {
    HandledMessage handledMessage{{m_hWnd, message, wParam, lParam, 0, {}}, s_handled};
    s_handled = &handledMessage;
    const ScopeExit restore([] { s_handled = s_handled->outer; });

    bool handled = false;
    // The object may be gone afterwards, then `handled` is true.
    const LRESULT result = DispatchMessageFunction(message, wParam, lParam, handled);
    return handled ? result : DefWindowProc(message, wParam, lParam);
}

LRESULT CWnd::DefWindowProc(UINT message, WPARAM wParam, LPARAM lParam) {
    NativeWindow* window = NativeWindow::Find(m_hWnd);
    return window ? window->Procedure(message, wParam, lParam) : 0;
}

const MSG& CWnd::GetCurrentMessage() {
    static const MSG none;
    return s_handled ? s_handled->message : none;
}

LRESULT CWnd::Default() {
    const MSG message = GetCurrentMessage();
    return DefWindowProc(message.message, message.wParam, message.lParam);
}

LRESULT CWnd::DispatchMessageFunction(UINT message, WPARAM wParam, LPARAM lParam, bool& handled) {
    const HWND control = ReflectedControl(message, wParam, lParam, this);
    if (CWnd* child = control && control != m_hWnd ? FromHandlePermanent(control) : nullptr) {
        LRESULT result = 0;
        if (child->OnChildNotify(message, wParam, lParam, &result)) {
            handled = true;
            return result;
        }
    }

    MessageMapEntry::Event event;
    event.code = message;
    event.wParam = wParam;
    event.lParam = lParam;
    if (GetMessageMap().Dispatch(*this, MessageMapEntry::Kind::Message, event) ||
        (message >= 0xC000 && GetMessageMap().Dispatch(*this, MessageMapEntry::Kind::Registered, event))) {
        handled = true;
        return event.result;
    }

    handled = true;
    const UINT low = LOWORD(wParam);
    const UINT high = HIWORD(wParam);
    const CPoint point = PointFromParameter(lParam);
    const UINT keyFlags = static_cast<UINT>(lParam >> 16) & 0xFFFF;
    const auto held = static_cast<UINT>(wParam);
    switch (message) {
        case WM_COMMAND:
            if (OnCommand(wParam, lParam)) return 1;
            break;
        case WM_NOTIFY: {
            LRESULT result = 0;
            if (OnNotify(wParam, lParam, &result)) return result;
            break;
        }
        case WM_CREATE:
            return OnCreate(FromParameter<CREATESTRUCT>(lParam));
        case WM_DESTROY:
            OnDestroy();
            return 0;
        case WM_NCDESTROY:
            OnNcDestroy();
            return 0;
        case WM_CLOSE:
            OnClose();
            return 0;
        case WM_SIZE:
            OnSize(static_cast<UINT>(wParam), LOWORD(static_cast<WPARAM>(lParam)),
                   HIWORD(static_cast<WPARAM>(lParam)));
            return 0;
        case WM_MOVE:
            OnMove(point.x, point.y);
            return 0;
        case WM_EXITSIZEMOVE:
            OnExitSizeMove();
            return 0;
        case WM_GETMINMAXINFO:
            OnGetMinMaxInfo(FromParameter<MINMAXINFO>(lParam));
            return 0;
        case WM_ACTIVATE:
            OnActivate(low, FromHandle(HandleOf(lParam)), high != 0);
            return 0;
        case WM_ACTIVATEAPP:
            OnActivateApp(wParam != 0);
            return 0;
        case WM_MOUSEACTIVATE:
            return OnMouseActivate(FromHandle(HandleOf(wParam)), LOWORD(static_cast<WPARAM>(lParam)),
                                   HIWORD(static_cast<WPARAM>(lParam)));
        case WM_SETFOCUS:
            OnSetFocus(FromHandle(HandleOf(wParam)));
            return 0;
        case WM_KILLFOCUS:
            OnKillFocus(FromHandle(HandleOf(wParam)));
            return 0;
        case WM_ENABLE:
            OnEnable(wParam != 0);
            return 0;
        case WM_SHOWWINDOW:
            OnShowWindow(wParam != 0, static_cast<UINT>(lParam));
            return 0;
        case WM_PAINT:
            OnPaint();
            return 0;
        case WM_ERASEBKGND:
            return OnEraseBkgnd(FromParameter<CDC>(wParam));
        case WM_CTLCOLORMSGBOX:
        case WM_CTLCOLOREDIT:
        case WM_CTLCOLORLISTBOX:
        case WM_CTLCOLORBTN:
        case WM_CTLCOLORDLG:
        case WM_CTLCOLORSCROLLBAR:
        case WM_CTLCOLORSTATIC:
            return ToParameter(OnCtlColor(FromParameter<CDC>(wParam), FromHandle(HandleOf(lParam)), message));
        case WM_DRAWITEM:
            OnDrawItem(static_cast<int>(wParam), FromParameter<DRAWITEMSTRUCT>(lParam));
            return 1;
        case WM_MEASUREITEM:
            OnMeasureItem(static_cast<int>(wParam), FromParameter<MEASUREITEMSTRUCT>(lParam));
            return 1;
        case WM_HSCROLL:
        case WM_VSCROLL: {
            CWnd* bar = FromHandle(HandleOf(lParam));
            if (message == WM_HSCROLL)
                OnHScroll(low, high, bar);
            else
                OnVScroll(low, high, bar);
            return 0;
        }
        case WM_TIMER:
            OnTimer(wParam);
            return 0;
        case WM_KEYDOWN:
            OnKeyDown(held, LOWORD(static_cast<WPARAM>(lParam)), keyFlags);
            return 0;
        case WM_KEYUP:
            OnKeyUp(held, LOWORD(static_cast<WPARAM>(lParam)), keyFlags);
            return 0;
        case WM_SYSKEYDOWN:
            OnSysKeyDown(held, LOWORD(static_cast<WPARAM>(lParam)), keyFlags);
            return 0;
        case WM_SYSKEYUP:
            OnSysKeyUp(held, LOWORD(static_cast<WPARAM>(lParam)), keyFlags);
            return 0;
        case WM_CHAR:
            OnChar(held, LOWORD(static_cast<WPARAM>(lParam)), keyFlags);
            return 0;
        case WM_SYSCOMMAND:
            OnSysCommand(held, lParam);
            return 0;
        case WM_MOUSEMOVE:
            OnMouseMove(held, point);
            return 0;
        case WM_MOUSELEAVE:
            OnMouseLeave();
            return 0;
        case WM_LBUTTONDOWN:
            OnLButtonDown(held, point);
            return 0;
        case WM_LBUTTONUP:
            OnLButtonUp(held, point);
            return 0;
        case WM_LBUTTONDBLCLK:
            OnLButtonDblClk(held, point);
            return 0;
        case WM_RBUTTONDOWN:
            OnRButtonDown(held, point);
            return 0;
        case WM_RBUTTONUP:
            OnRButtonUp(held, point);
            return 0;
        case WM_RBUTTONDBLCLK:
            OnRButtonDblClk(held, point);
            return 0;
        case WM_MBUTTONDOWN:
            OnMButtonDown(held, point);
            return 0;
        case WM_MBUTTONUP:
            OnMButtonUp(held, point);
            return 0;
        case WM_MOUSEWHEEL:
            return OnMouseWheel(low, static_cast<std::int16_t>(high), point);
        case WM_SETCURSOR:
            return OnSetCursor(FromHandle(HandleOf(wParam)), LOWORD(static_cast<WPARAM>(lParam)),
                               HIWORD(static_cast<WPARAM>(lParam)));
        case WM_NCHITTEST:
            return OnNcHitTest(point);
        case WM_CAPTURECHANGED:
            OnCaptureChanged(FromHandle(HandleOf(lParam)));
            return 0;
        case WM_CONTEXTMENU:
            OnContextMenu(FromHandle(HandleOf(wParam)), point);
            return 0;
        case WM_INITMENUPOPUP:
            OnInitMenuPopup(FromParameter<CMenu>(wParam), LOWORD(static_cast<WPARAM>(lParam)),
                            HIWORD(static_cast<WPARAM>(lParam)) != 0);
            return 0;
        case WM_MENUSELECT:
            OnMenuSelect(low, high, FromParameter<CMenu>(lParam));
            return 0;
        case WM_DROPFILES:
            OnDropFiles(*FromParameter<DroppedFiles>(wParam));
            return 0;
        default:
            break;
    }
    handled = false;
    return 0;
}

bool CWnd::OnCommand(WPARAM wParam, LPARAM lParam) {
    const UINT id = LOWORD(wParam);
    if (lParam) return IsExchangingData(this) || OnCmdMsg(id, HIWORD(wParam), CommandStep::Execute);
    if (id == 0) return false;
    // Accelerators reach commands whose menu item nobody has seen greyed.
    CommandTest test;
    test.m_nID = id;
    OnCmdMsg(id, 0, CommandStep::Update, &test);
    return !test.m_enabled || OnCmdMsg(id, 0, CommandStep::Execute);
}

bool CWnd::OnNotify(WPARAM, LPARAM lParam, LRESULT* result) {
    MessageMapEntry::Event event;
    event.notification = FromParameter<NMHDR>(lParam);
    event.id = static_cast<UINT>(event.notification->idFrom);
    event.code = event.notification->code;
    if (!GetMessageMap().Dispatch(*this, MessageMapEntry::Kind::Notify, event)) return false;
    *result = event.result;
    return true;
}

bool CWnd::OnChildNotify(UINT message, WPARAM wParam, LPARAM lParam, LRESULT* result) {
    MessageMapEntry::Event event;
    event.id = GetDlgCtrlID();
    if (message == WM_COMMAND) {
        event.code = HIWORD(wParam);
        return GetMessageMap().Dispatch(*this, MessageMapEntry::Kind::Reflect, event);
    }
    if (message != WM_NOTIFY) return false;
    event.notification = FromParameter<NMHDR>(lParam);
    event.code = event.notification->code;
    if (!GetMessageMap().Dispatch(*this, MessageMapEntry::Kind::ReflectNotify, event)) return false;
    *result = event.result;
    return true;
}

bool CWnd::PreTranslateMessage(MSG*) {
    return false;
}

int CWnd::OnCreate(CREATESTRUCT*) {
    return static_cast<int>(Default());
}
void CWnd::OnDestroy() {
    Default();
}
void CWnd::OnNcDestroy() {
    Default();
    // The program ends with its main window.
    CWinApp* application = AfxGetApp();
    if (!application || application->m_pMainWnd != this) return;
    application->m_pMainWnd = nullptr;
    PostQuitMessage(0);
}
void CWnd::OnClose() {
    Default();
}
void CWnd::OnSize(UINT, int, int) {
    Default();
}
void CWnd::OnMove(int, int) {
    Default();
}
void CWnd::OnExitSizeMove() {
    Default();
}
void CWnd::OnGetMinMaxInfo(MINMAXINFO*) {
    Default();
}
void CWnd::OnActivate(UINT, CWnd*, bool) {
    Default();
}
void CWnd::OnActivateApp(bool) {
    Default();
}
int CWnd::OnMouseActivate(CWnd*, UINT, UINT) {
    return static_cast<int>(Default());
}
void CWnd::OnSetFocus(CWnd*) {
    Default();
}
void CWnd::OnKillFocus(CWnd*) {
    Default();
}
void CWnd::OnEnable(bool) {
    Default();
}
void CWnd::OnShowWindow(bool, UINT) {
    Default();
}
void CWnd::OnPaint() {
    Default();
}
bool CWnd::OnEraseBkgnd(CDC*) {
    return Default() != 0;
}
CBrush* CWnd::OnCtlColor(CDC*, CWnd*, UINT) {
    return FromParameter<CBrush>(Default());
}
void CWnd::OnDrawItem(int, DRAWITEMSTRUCT*) {
    Default();
}
void CWnd::OnMeasureItem(int, MEASUREITEMSTRUCT*) {
    Default();
}
void CWnd::OnHScroll(UINT, UINT, CWnd*) {
    Default();
}
void CWnd::OnVScroll(UINT, UINT, CWnd*) {
    Default();
}
void CWnd::OnTimer(std::uintptr_t) {
    Default();
}
void CWnd::OnKeyDown(UINT, UINT, UINT) {
    Default();
}
void CWnd::OnKeyUp(UINT, UINT, UINT) {
    Default();
}
void CWnd::OnSysKeyDown(UINT, UINT, UINT) {
    Default();
}
void CWnd::OnSysKeyUp(UINT, UINT, UINT) {
    Default();
}
void CWnd::OnChar(UINT, UINT, UINT) {
    Default();
}
void CWnd::OnSysCommand(UINT, LPARAM) {
    Default();
}
void CWnd::OnMouseMove(UINT, CPoint) {
    Default();
}
void CWnd::OnMouseLeave() {
    Default();
}
void CWnd::OnLButtonDown(UINT, CPoint) {
    Default();
}
void CWnd::OnLButtonUp(UINT, CPoint) {
    Default();
}
void CWnd::OnLButtonDblClk(UINT, CPoint) {
    Default();
}
void CWnd::OnRButtonDown(UINT, CPoint) {
    Default();
}
void CWnd::OnRButtonUp(UINT, CPoint) {
    Default();
}
void CWnd::OnRButtonDblClk(UINT, CPoint) {
    Default();
}
void CWnd::OnMButtonDown(UINT, CPoint) {
    Default();
}
void CWnd::OnMButtonUp(UINT, CPoint) {
    Default();
}
bool CWnd::OnMouseWheel(UINT, int, CPoint) {
    return Default() != 0;
}
bool CWnd::OnSetCursor(CWnd*, UINT, UINT) {
    return Default() != 0;
}
UINT CWnd::OnNcHitTest(CPoint) {
    return static_cast<UINT>(Default());
}
void CWnd::OnCaptureChanged(CWnd*) {
    Default();
}
void CWnd::OnContextMenu(CWnd*, CPoint) {
    Default();
}
void CWnd::OnInitMenuPopup(CMenu*, UINT, bool) {
    Default();
}
void CWnd::OnMenuSelect(UINT, UINT, CMenu*) {
    Default();
}
void CWnd::OnDropFiles(const DroppedFiles&) {
    Default();
}

// ---- Buttons by number

void CWnd::CheckDlgButton(UINT id, UINT check) {
    SendDlgItemMessage(id, BM_SETCHECK, check);
}

UINT CWnd::IsDlgButtonChecked(UINT id) const {
    return static_cast<UINT>(SendDlgItemMessage(id, BM_GETCHECK));
}

void CWnd::CheckRadioButton(UINT first, UINT last, UINT checked) {
    for (UINT id = first; id <= last; ++id)
        CheckDlgButton(id, id == checked);
}

// ---- The items of a menu

// The command that stands for an item: a popup is updated through its first one.
static std::int32_t CommandOf(const CMenu& menu, int position, CMenu*& popup) {
    popup = menu.GetSubMenu(position);
    return popup ? popup->GetMenuItemID(0) : menu.GetMenuItemID(position);
}

void CWnd::UpdateMenuItems(CMenu& popup, bool disableIfNoHandler) {
    CCmdUI item;
    item.m_pMenu = &popup;
    item.m_nIndexMax = static_cast<UINT>(popup.GetMenuItemCount());
    for (item.m_nIndex = 0; item.m_nIndex < item.m_nIndexMax; ++item.m_nIndex) {
        const std::int32_t id = CommandOf(popup, static_cast<int>(item.m_nIndex), item.m_pSubMenu);
        if (id == 0 || id == -1) continue;
        item.m_nID = static_cast<UINT>(id);
        // Commands of the system and popups stay enabled without a handler.
        item.DoUpdate(this, disableIfNoHandler && !item.m_pSubMenu && item.m_nID < 0xF000);

        // A handler may have put several items in the place of one, or taken some away.
        const auto count = static_cast<UINT>(popup.GetMenuItemCount());
        if (count < item.m_nIndexMax) {
            item.m_nIndex -= std::min(item.m_nIndexMax - count, item.m_nIndex + 1);
            while (item.m_nIndex + 1 < count && popup.GetMenuItemID(static_cast<int>(item.m_nIndex + 1)) ==
                                                    static_cast<std::int32_t>(item.m_nID))
                ++item.m_nIndex;
        }
        item.m_nIndexMax = count;
    }
}

// ---- The item of a command

void CCmdUI::Enable(bool on) {
    m_bEnableChanged = true;
    if (m_pMenu)
        m_pMenu->EnableMenuItem(m_nIndex, MF_BYPOSITION | (on ? MF_ENABLED : MF_GRAYED));
    else if (m_pOther)
        m_pOther->EnableWindow(on);
}

void CCmdUI::SetCheck(int check) {
    if (m_pMenu)
        m_pMenu->CheckMenuItem(m_nIndex, MF_BYPOSITION | (check ? MF_CHECKED : MF_UNCHECKED));
    else if (m_pOther)
        m_pOther->SendMessage(BM_SETCHECK, static_cast<WPARAM>(check));
}

void CCmdUI::SetRadio(bool on) {
    if (m_pMenu && on)
        m_pMenu->CheckMenuRadioItem(m_nIndex, m_nIndex, m_nIndex, MF_BYPOSITION);
    else
        SetCheck(on);
}

void CCmdUI::SetText(const char* text) {
    if (m_pMenu)
        m_pMenu->ModifyMenu(m_nIndex, MF_BYPOSITION | MF_STRING, static_cast<std::int32_t>(m_nID), text);
    else if (m_pOther)
        m_pOther->SetWindowText(text);
}
