// A window as the program sees it. The object may live longer or shorter than the window on the screen: it is
// bound to one by Create or by attaching to a control that exists, and m_hWnd is null before and after.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "platform/base/string.h"
#include "platform/window/drawing/icons.h"
#include "platform/window/messages/command_target.h"
#include "platform/window/messages/message.h"
#include "platform/window/window_constants.h"

class CBrush;
class CDataExchange;
class CDC;
class CFont;
class CFrameWnd;
class CRgn;
class CScrollBar;
class NativeWindow;
struct CCreateContext;

// What a window is made from; PreCreateWindow may change it.
struct CREATESTRUCT {
    CString className;  // a control's kind, such as "BUTTON"; empty for a window that the program draws
    CString text;
    std::uint32_t style = 0;
    std::uint32_t dwExStyle = 0;
    CRect rect;              // in the parent's client area, or on the screen; empty lets the desktop choose
    CWnd* parent = nullptr;  // of a child; the owner of a top-level window
    UINT id = 0;
    CCreateContext* context = nullptr;
};

// 44 bytes, stored as they are.
struct WINDOWPLACEMENT {
    std::uint32_t length = 44;
    std::uint32_t flags = 0;
    std::uint32_t showCmd = SW_SHOWNORMAL;
    CPoint ptMinPosition;
    CPoint ptMaxPosition;
    CRect rcNormalPosition;
};
static_assert(sizeof(WINDOWPLACEMENT) == 44);

// Positions run from nMin to nMax - nPage + 1.
struct SCROLLINFO {
    int nMin = 0;
    int nMax = 100;
    int nPage = 0;
    int nPos = 0;
    int nTrackPos = 0;  // where the user holds the thumb
};

// Files that the user dropped from the desktop.
struct DroppedFiles {
    std::vector<CString> paths;
    CPoint point;  // in the client area
};

class CWnd : public CCmdTarget {
public:
    CWnd() = default;
    // Destroys the window if it is still there. A class that overrides OnDestroy calls DestroyWindow in its
    // own destructor, since its part of the object is gone when this one runs.
    ~CWnd() override;

    HWND m_hWnd = nullptr;
    HWND GetSafeHwnd() const { return m_hWnd; }

    // ---- Making and finding windows
    virtual bool Create(const char* className, const char* text, std::uint32_t style, const CRect& rect,
                        CWnd* parent, UINT id, CCreateContext* context = nullptr);
    // A top-level window; `owner` may be null.
    bool CreateEx(std::uint32_t exStyle, const char* className, const char* text, std::uint32_t style,
                  const CRect& rect, CWnd* parentOrOwner, UINT id = 0);
    virtual bool DestroyWindow();

    // Puts this object in front of a control that exists: its messages pass here first. A view takes the
    // place of the label or owner-drawn button that a template holds for it.
    bool SubclassDlgItem(UINT id, CWnd* parent);
    bool SubclassWindow(HWND window);
    // Leaves the control as it was before.
    HWND UnsubclassWindow();

    // The object of a window: the program's own, or one of the layer's that is right for its kind (a CEdit
    // for an edit) and lasts as long as the window. Null when there is no such window.
    static CWnd* FromHandle(HWND window);
    // Only the program's own object.
    static CWnd* FromHandlePermanent(HWND window);
    CWnd* GetDlgItem(UINT id) const;
    // Also looks inside children.
    CWnd* GetDescendantWindow(UINT id) const;

    // ---- Relatives
    CWnd* GetParent() const;  // the owner, for a top-level window
    CWnd* GetOwner() const;
    void SetOwner(CWnd* owner);
    CWnd* SetParent(CWnd* parent);
    CWnd* GetTopLevelParent() const;
    CFrameWnd* GetParentFrame() const;
    CFrameWnd* GetTopLevelFrame() const;
    bool IsChild(const CWnd* window) const;
    std::vector<CWnd*> GetChildren() const;  // in tab order
    // The program's visible and hidden top-level windows, front to back.
    static std::vector<CWnd*> GetTopLevelWindows();
    static CWnd* WindowFromPoint(CPoint screen);
    static CWnd* FindWindow(const char* text);

    // ---- Messages
    LRESULT SendMessage(UINT message, WPARAM wParam = 0, LPARAM lParam = 0) const {
        return ::SendMessage(m_hWnd, message, wParam, lParam);
    }
    bool PostMessage(UINT message, WPARAM wParam = 0, LPARAM lParam = 0) const {
        return ::PostMessage(m_hWnd, message, wParam, lParam);
    }
    LRESULT SendDlgItemMessage(UINT id, UINT message, WPARAM wParam = 0, LPARAM lParam = 0) const;
    void SendMessageToDescendants(UINT message, WPARAM wParam = 0, LPARAM lParam = 0);
    // Ticks come as WM_TIMER, also while a modal loop runs. Setting an id again starts it anew.
    std::uintptr_t SetTimer(std::uintptr_t id, UINT milliseconds);
    bool KillTimer(std::uintptr_t id);

    // ---- Text, style, number
    CString GetWindowText() const;
    void GetWindowText(CString& text) const { text = GetWindowText(); }
    int GetWindowTextLength() const { return GetWindowText().GetLength(); }
    void SetWindowText(const char* text);
    std::uint32_t GetStyle() const;
    std::uint32_t GetExStyle() const;
    bool ModifyStyle(std::uint32_t remove, std::uint32_t add, UINT setWindowPosFlags = 0);
    bool ModifyStyleEx(std::uint32_t remove, std::uint32_t add, UINT setWindowPosFlags = 0);
    UINT GetDlgCtrlID() const;
    void SetDlgCtrlID(UINT id);
    // "Button", "Edit", "ComboBox" and so on; what tells the kind of a control.
    CString GetWindowClass() const;
    void SetIcon(HICON icon, bool big = true);
    void SetFont(CFont* font, bool redraw = true);
    CFont* GetFont() const;

    // ---- Place. Child windows count from the parent's client area, the others from the screen.
    CRect GetWindowRect() const;  // on the screen
    CRect GetClientRect() const;  // starts at 0, 0
    void GetWindowRect(CRect* rect) const { *rect = GetWindowRect(); }
    void GetClientRect(CRect* rect) const { *rect = GetClientRect(); }
    void MoveWindow(const CRect& rect, bool repaint = true);
    void MoveWindow(int x, int y, int width, int height, bool repaint = true) {
        MoveWindow(CRect(x, y, x + width, y + height), repaint);
    }
    // `insertAfter` is a window or one of the four below; null together with SWP_NOZORDER.
    bool SetWindowPos(const CWnd* insertAfter, int x, int y, int width, int height, UINT flags);
    static const CWnd wndTop, wndBottom, wndTopMost, wndNoTopMost;
    void ClientToScreen(CPoint* point) const;
    void ClientToScreen(CRect* rect) const;
    void ScreenToClient(CPoint* point) const;
    void ScreenToClient(CRect* rect) const;
    // Makes a client rectangle into that of the whole window, with border and visible scroll bars.
    virtual void CalcWindowRect(CRect* clientToWindow) const;
    void CenterWindow(CWnd* other = nullptr);  // over its owner without one
    bool GetWindowPlacement(WINDOWPLACEMENT* placement) const;
    bool SetWindowPlacement(const WINDOWPLACEMENT* placement);
    bool IsIconic() const;
    bool IsZoomed() const;

    // For a drawn window that shows a photograph; call it before or after the window is made. Its client
    // coordinates (size, mouse, scrolling, drawing) then count the screen's physical pixels, so that an
    // unscaled bitmap lands pixel on pixel. Screen coordinates and the window's own place stay as they are.
    // Texts and icons keep their size for the eye; pens and bitmaps don't.
    void UseScreenPixels();
    // Client pixels for each unit of the screen: 2 in such a window on a 200 % screen, otherwise 1.
    double GetPixelScale() const;
    // For lengths that are meant for the hand and the eye: handles, margins, tolerances.
    int ScaleToClient(int length) const;

    // ---- Visible, enabled, active
    bool ShowWindow(int showCommand);  // returns whether it was visible
    bool IsWindowVisible() const;
    bool EnableWindow(bool enable = true);  // returns whether it was disabled
    bool IsWindowEnabled() const;
    CWnd* SetFocus();
    static CWnd* GetFocus();
    CWnd* SetActiveWindow();
    static CWnd* GetActiveWindow();
    bool SetForegroundWindow();
    static CWnd* GetForegroundWindow();
    void BringWindowToTop();
    bool FlashWindow(bool invert);
    // 255 is opaque. Needs WS_EX_LAYERED.
    bool SetLayeredWindowAttributes(std::uint8_t alpha);

    // All mouse messages go to this window until the capture is released or taken by another one, which is
    // told by WM_CAPTURECHANGED.
    CWnd* SetCapture();
    static CWnd* GetCapture();

    // ---- Painting. Outside WM_PAINT draw through a CClientDC (window_dc.h): it shows at once. Workers may
    // call the first six, which the main thread then carries out in order; anything else that touches a
    // window from a worker, except sending and posting, ends the program.
    void Invalidate(bool erase = true) { InvalidateRect(nullptr, erase); }
    void InvalidateRect(const CRect* rect, bool erase = true);
    void InvalidateRgn(CRgn* region, bool erase = true);
    void ValidateRect(const CRect* rect);
    void UpdateWindow();  // paints now what is invalid
    bool RedrawWindow(const CRect* rect = nullptr, CRgn* region = nullptr,
                      UINT flags = RDW_INVALIDATE | RDW_UPDATENOW | RDW_ERASE);
    void SetRedraw(bool redraw = true);  // false: nothing is shown until true, which does not invalidate
    bool GetUpdateRect(CRect* rect, bool erase = false);
    // Moves the picture and the children, and invalidates what comes into view. With `rect` only that part
    // moves and the children stay; nothing outside `clip` changes.
    void ScrollWindow(int dx, int dy, const CRect* rect = nullptr, const CRect* clip = nullptr);

    // ---- Scroll bars of the window itself (WS_HSCROLL, WS_VSCROLL) or its replacement controls
    void SetScrollInfo(int bar, const SCROLLINFO& info, bool redraw = true);
    SCROLLINFO GetScrollInfo(int bar) const;
    int SetScrollPos(int bar, int position, bool redraw = true);
    int GetScrollPos(int bar) const { return GetScrollInfo(bar).nPos; }
    void ShowScrollBar(int bar, bool show = true);
    virtual CScrollBar* GetScrollBarCtrl(int bar) const;

    // ---- The menu bar. The menu is not owned.
    bool SetMenu(CMenu* menu);
    CMenu* GetMenu() const;
    void DrawMenuBar();  // after changes

    // ---- Controls by number
    void SetDlgItemText(UINT id, const char* text);
    CString GetDlgItemText(UINT id) const;
    UINT GetDlgItemInt(UINT id, bool* translated = nullptr, bool isSigned = true) const;
    void CheckDlgButton(UINT id, UINT check);
    UINT IsDlgButtonChecked(UINT id) const;
    void CheckRadioButton(UINT first, UINT last, UINT checked);
    void SetDropFiles(bool accept);  // WM_DROPFILES
    void DragAcceptFiles(bool accept = true) { SetDropFiles(accept); }
    // Runs the update handlers of a menu that is about to open. Frames do it by themselves; other windows
    // with a menu call it in OnInitMenuPopup.
    void UpdateMenuItems(CMenu& popup, bool disableIfNoHandler = true);

    // ---- Data exchange and dialog templates (defined with the dialogs)
    bool UpdateData(bool saveAndValidate = true);
    virtual void DoDataExchange(CDataExchange* exchange);
    // Makes this window and its controls from a template; the window is a child when the template says so.
    bool CreateFromTemplate(UINT templateId, CWnd* parent);
    // Tab, Return, Escape, arrows and mnemonics inside a dialog or form.
    bool IsDialogMessage(MSG* message);

    // ---- Modal use: runs messages until EndModalLoop, with idle processing. The caller disables the owner.
    int RunModalLoop();
    virtual void EndModalLoop(int result);
    bool IsInModalLoop() const { return m_modalLoop != nullptr; }

    // ---- For derived classes to override
    virtual bool PreCreateWindow(CREATESTRUCT& create);
    virtual void PreSubclassWindow() {}
    // Sees every message for this window and its children before it is delivered; true ends the message.
    virtual bool PreTranslateMessage(MSG* message);
    // Every message of this window comes through here, then to the functions below and the message map.
    virtual LRESULT WindowProc(UINT message, WPARAM wParam, LPARAM lParam);
    // What the window does by itself with a message that nobody handled.
    virtual LRESULT DefWindowProc(UINT message, WPARAM wParam, LPARAM lParam);
    // A command from a menu (lParam 0) or a notification from a control; true when handled.
    virtual bool OnCommand(WPARAM wParam, LPARAM lParam);
    virtual bool OnNotify(WPARAM wParam, LPARAM lParam, LRESULT* result);
    // A control's own WM_COMMAND, WM_NOTIFY, WM_DRAWITEM, scroll and colour messages, before its parent sees
    // them; true keeps them from the parent.
    virtual bool OnChildNotify(UINT message, WPARAM wParam, LPARAM lParam, LRESULT* result);
    // The window is gone; an object that was made for it alone deletes itself here.
    virtual void PostNcDestroy() {}
    // With the left button, here or in a window within this one, while they take no input.
    virtual void OnRefusedClick(const CWnd& /*clicked*/, UINT /*flags*/, CPoint) {}
    // The same for a key. True when it was noted; else it is looked for among the shortcuts of the main
    // window.
    virtual bool OnRefusedKey(const CWnd& /*focus*/, UINT /*key*/) { return false; }
    // What a barcode reader sends there is no number, and is taken back.
    virtual bool IsNumberField() const { return false; }
    // Sent by a barcode reader while no field for words had the keyboard; see ReturnKeyboardTo. The program
    // may be at work.
    virtual void OnLostReading(const CString& /*text*/) {}
    // False while it has no use for them: then they stay where the keyboard is.
    virtual bool TakesReadings() const { return true; }
    // One has come there by itself, maybe into a text. Its Return follows.
    virtual void OnReadingInside(const CString& /*former*/, const CString& /*text*/) {}

protected:
    // The default handling of the message at hand, with the values it came with. Each function below does it.
    LRESULT Default();
    // The message at hand, for a handler that needs more than its arguments.
    static const MSG& GetCurrentMessage();

    // One function for each usual message.
    virtual int OnCreate(CREATESTRUCT* create);  // -1 gives the window up
    virtual void OnDestroy();
    virtual void OnNcDestroy();
    virtual void OnClose();
    virtual void OnSize(UINT type, int width, int height);
    virtual void OnMove(int x, int y);
    virtual void OnExitSizeMove();
    virtual void OnGetMinMaxInfo(MINMAXINFO* info);
    virtual void OnActivate(UINT state, CWnd* other, bool minimized);
    virtual void OnActivateApp(bool active);
    virtual int OnMouseActivate(CWnd* topLevel, UINT hitTest, UINT message);
    virtual void OnSetFocus(CWnd* loser);
    virtual void OnKillFocus(CWnd* winner);
    virtual void OnEnable(bool enable);
    virtual void OnShowWindow(bool show, UINT status);
    virtual void OnPaint();
    virtual bool OnEraseBkgnd(CDC* dc);
    virtual CBrush* OnCtlColor(CDC* dc, CWnd* control, UINT kind);  // kind is the WM_CTLCOLOR... message
    virtual void OnDrawItem(int id, DRAWITEMSTRUCT* item);
    virtual void OnMeasureItem(int id, MEASUREITEMSTRUCT* item);
    // `scrollBar` is the scroll bar or slider, null for the bars of the window itself.
    virtual void OnHScroll(UINT code, UINT position, CWnd* scrollBar);
    virtual void OnVScroll(UINT code, UINT position, CWnd* scrollBar);
    virtual void OnTimer(std::uintptr_t id);
    virtual void OnKeyDown(UINT key, UINT repeatCount, UINT flags);
    virtual void OnKeyUp(UINT key, UINT repeatCount, UINT flags);
    virtual void OnSysKeyDown(UINT key, UINT repeatCount, UINT flags);
    virtual void OnSysKeyUp(UINT key, UINT repeatCount, UINT flags);
    virtual void OnChar(UINT character, UINT repeatCount, UINT flags);  // a Unicode character
    virtual void OnSysCommand(UINT command, LPARAM lParam);
    virtual void OnMouseMove(UINT flags, CPoint point);
    virtual void OnMouseLeave();
    virtual void OnLButtonDown(UINT flags, CPoint point);
    virtual void OnLButtonUp(UINT flags, CPoint point);
    virtual void OnLButtonDblClk(UINT flags, CPoint point);
    virtual void OnRButtonDown(UINT flags, CPoint point);
    virtual void OnRButtonUp(UINT flags, CPoint point);
    virtual void OnRButtonDblClk(UINT flags, CPoint point);
    virtual void OnMButtonDown(UINT flags, CPoint point);
    virtual void OnMButtonUp(UINT flags, CPoint point);
    virtual bool OnMouseWheel(UINT flags, int delta, CPoint screen);
    virtual bool OnSetCursor(CWnd* window, UINT hitTest, UINT message);
    virtual UINT OnNcHitTest(CPoint screen);
    virtual void OnCaptureChanged(CWnd* winner);
    virtual void OnContextMenu(CWnd* window, CPoint screen);
    virtual void OnInitMenuPopup(CMenu* popup, UINT index, bool systemMenu);
    virtual void OnMenuSelect(UINT id, UINT flags, CMenu* menu);
    virtual void OnDropFiles(const DroppedFiles& files);

private:
    LRESULT DispatchMessageFunction(UINT message, WPARAM wParam, LPARAM lParam, bool& handled);

    friend class NativeWindow;
    bool m_usesScreenPixels = false;
    struct ModalLoop;
    ModalLoop* m_modalLoop = nullptr;
};
