// The layer's own side of a window: what binds it to a Qt widget. Only the .cpp files of platform/window and
// its tests include this. There is one for each window on the screen, found by its handle; it goes with the
// window.
#pragma once

#include <QImage>
#include <QPointer>
#include <QRegion>
#include <QWidget>
#include <memory>
#include <optional>
#include <string>

#include "platform/window/window.h"

class DrawingSurface;
class QCursor;
class QMenuBar;
class QScrollBar;
class QTimer;

class NativeWindow {
public:
    // Controls that Qt draws. Containers are frames, dialogs and forms: disabling one does not grey what is
    // inside. A drawn window shows only what the program paints, and keeps it.
    enum class Kind { Control, Container, Drawn };

    // Takes the widget over.
    NativeWindow(QWidget* widget, Kind kind);
    virtual ~NativeWindow();
    NativeWindow(const NativeWindow&) = delete;
    NativeWindow& operator=(const NativeWindow&) = delete;

    static NativeWindow* Find(HWND window);
    static NativeWindow* Find(const CWnd* window) { return window ? Find(window->m_hWnd) : nullptr; }
    // The window that a widget belongs to: its own or the nearest around it, null for foreign ones such as
    // the list of a combo box.
    static NativeWindow* FromWidget(const QWidget* widget);
    // Null for windows that are gone; the other way round.
    static QWidget* WidgetOf(const CWnd* window);

    // ---- For controls to override
    // What the window does by itself with a message: a control's own ones (BM_SETCHECK, ...) and the events
    // that nobody kept from it. Hand the rest to this base version.
    virtual LRESULT Procedure(UINT message, WPARAM wParam, LPARAM lParam);
    // The object that GetDlgItem hands out when the program attached none, a CButton for a button.
    virtual std::unique_ptr<CWnd> MakeObject() const;
    virtual CString GetText() const { return m_text; }
    virtual void SetText(const CString& text);
    // After the style changed, so that the widget can follow.
    virtual void StyleChanged() {}

    // ---- Talking to the program
    // Calls the object's WindowProc, or Procedure when no object is attached.
    LRESULT Send(UINT message, WPARAM wParam = 0, LPARAM lParam = 0);
    // Sends WM_COMMAND with this notification code to the parent. Call it from Qt signals: what the program
    // throws does not pass through Qt, but comes out of the message loop.
    void NotifyParent(UINT code);
    // Sends WM_NOTIFY; fills hwndFrom, idFrom and code.
    LRESULT NotifyParent(NMHDR& notification, UINT code);

    // ---- Attached objects
    CWnd* Object();                                    // makes one when needed
    CWnd* AttachedObject() const { return m_object; }  // the program's own, or null
    void Attach(CWnd* object);
    void Detach();

    // ---- Places. The client area leaves out the border, the menu bar and the window's own scroll bars.
    QRect ClientArea() const;  // in the widget
    // Client coordinates; see CWnd::UseScreenPixels.
    void UseScreenPixels();
    double PixelScale() const;
    QRect ClientRect() const;  // starts at 0, 0
    CPoint ToClient(QPointF inWidget) const;
    QPoint ToWidget(CPoint inClient) const;
    QRegion ToWidget(const QRegion& inClient) const;  // rounded outwards
    void SetWindowRect(const CRect& rect);            // in the parent's client area, or on the screen
    CRect GetWindowRect() const;                      // on the screen
    void SetClientSize(CSize size);
    QMargins NormalMargins() const;  // what the desktop puts around it
    CRect GetNormalRect() const;     // when neither maximized nor minimized
    NativeWindow* Parent() const;    // null for a top-level window
    void SetParent(NativeWindow* parent);
    std::vector<HWND> Children() const;  // in the order of their making
    bool IsTopLevel() const { return !(m_style & WS_CHILD); }
    bool Show(int command);  // an SW_ code; returns whether it was visible
    // The program's wish, which has its effect while nobody blocks the input.
    void SetEnabled(bool enabled);
    void BlockInput(bool block);
    // Behind a window, behind all, or, without either, before all. Activates nothing.
    void PlaceInOrder(HWND front, bool atBack);
    // Sends WM_MOVE and WM_SIZE for what changed since the last time.
    void ReportPlace();
    void LayOutFrame();  // menu bar and scroll bars
    void ShowScrollBar(int bar, bool show);
    void SetScrollInfo(int bar, const SCROLLINFO& info);
    void ApplyBorder();      // of a child window
    void ApplyFrameStyle();  // title, buttons and owner of a top-level window

    // ---- The picture: what the program drew, in the pixels of the screen, as large as the client area. That
    // of a drawn window is opaque; that of another one is transparent where nothing was drawn and lies over
    // it.
    const std::shared_ptr<DrawingSurface>& Surface();
    void Invalidate(const QRegion& area, bool erase);
    void Validate(const QRegion& area);
    const QRegion& InvalidArea() const { return m_invalid; }
    // For CPaintDC: the area to paint, which is valid from now on, and whether it wants its background first.
    QRegion BeginPaint(bool& erase);
    // Paints at once what is invalid, into the picture.
    void PaintNow();
    // Moves what is in the picture, and the children with it; invalidates what comes into view.
    void Scroll(CSize by, const CRect* rect, const CRect* clip);

    QWidget* const m_widget;  // lives as long as this
    const HWND m_handle;
    const Kind m_kind;
    CString m_className;
    CString m_text;
    std::uint32_t m_style = 0;
    std::uint32_t m_exStyle = 0;
    UINT m_id = 0;
    HWND m_owner = nullptr;
    LPARAM m_icon = 0;
    bool m_enabled = true;  // in effect
    // Also when a window around it isn't.
    bool m_takesInputAlways = false;
    bool m_wantsInput = true;
    bool m_redraw = true;
    int m_border = 0;
    QMenuBar* m_menuBar = nullptr;
    CMenu* m_menu = nullptr;
    CFont* m_font = nullptr;
    QScrollBar* m_scrollBars[2] = {};  // SB_HORZ, SB_VERT
    SCROLLINFO m_scrollInfo[2];
    int m_background;  // system colour of a window that the program draws
    bool m_madeByObject = false;

    // ---- Called for events of the widget
    // True when the window painted itself.
    bool PaintEvent(QEvent* event);
    // Moved, sized, minimized or maximized, by the program or by the user.
    void PlaceChanged();
    void ActivationChanged(bool active);

private:
    friend NativeWindow* MakeWindow(CREATESTRUCT& create, CWnd* object);
    friend void DestroyNativeWindow(HWND window);

    void TakeOver(const CREATESTRUCT& create);
    void ApplyEnabled();
    void SendPaint(QEvent* event);
    void PlaceTopLevel(const QRect& outer);
    void ScrollBarMoved(int bar, int action);
    bool ActivateInstead();
    void MakeWayForOwner();
    void SendDestroy();
    void SendLastMessage();
    void FitPicture();
    bool MovePixels(const QRect& from, QPoint offset);
    void ShowPicture(QPainter& painter) const;
    void AwaitEndOfSizing();
    void CheckEndOfSizing();
    void FitToLimits();
    void GrowToLimits();
    bool HasFrame() const;
    bool KeepsClient() const;
    bool IsNormal() const;  // neither maximized nor minimized
    void RememberPlace();
    void LearnMargins(const QMargins& margins);
    void FitFrame();
    void AwaitFrame(int milliseconds = 50);
    void AwaitPlace();
    void DoWithoutFrame();

    CWnd* m_object = nullptr;
    std::unique_ptr<CWnd> m_ownObject;
    int m_inputBlocks = 0;
    QImage m_picture;
    std::shared_ptr<DrawingSurface> m_surface;
    QRegion m_invalid;
    bool m_usesScreenPixels = false;
    bool m_erase = false;
    bool m_painting = false;
    QRegion m_shown;         // drawn over a control by the program: to be shown, not painted anew
    bool m_passedOn = true;  // the control painted itself the last time
    CPoint m_reportedPosition;
    CSize m_reportedSize;
    UINT m_reportedState = SIZE_RESTORED;
    // Of a top-level window with its frame, until the desktop has put the frame around it.
    std::optional<QRect> m_wantedPlace;
    // Of a window that was hidden while it was maximized, until the user gives it back its size: the desktop
    // has forgotten both.
    std::optional<QRect> m_placeBelowMaximized;
    QRect m_largestPlace;       // where it goes when it is maximized; the whole screen when null
    QRect m_placeBefore;        // it went there
    QRect m_programPlace;       // where the program put it last
    QRect m_settledPlace;       // where it last came to rest, neither maximized nor minimized
    QMargins m_margins;         // the desktop's frame around it, once known
    bool m_hadFrame = false;    // when the place changed the last time
    bool m_hasNoFrame = false;  // the desktop gave it none
    bool m_isComingUp = false;  // was shown a moment ago
    bool m_keepsClient = false;
    bool m_placing = false;
    bool m_created = false;
    bool m_destroying = false;
    QTimer* m_endOfSizing = nullptr;
    QPoint m_clientOrigin;
};

// Makes a window as `create` says and sends it WM_CREATE; `object` may be null, as for the controls of a
// dialog template. Class names: empty for a window that the program draws, "Dialog" and "Frame" for
// containers, any other one goes to MakeControl. Null when WM_CREATE was answered with -1 or the class is
// unknown.
NativeWindow* MakeWindow(CREATESTRUCT& create, CWnd* object);

// Puts a window that the program draws into the place of a control, with its number, text and style.
NativeWindow* ReplaceByDrawnWindow(NativeWindow& control);

// Destroys a window with all inside it and all that it owns.
void DestroyNativeWindow(HWND window);

// Defined with the controls: makes the window for a control class ("BUTTON", "EDIT", ... in any case) as a
// child of `parent`; null for a class that is none. The caller sets text, place, style and number.
std::unique_ptr<NativeWindow> MakeControl(const CREATESTRUCT& create, QWidget* parent);

// Defined with the menus: a menu bar that shows the menu and sends its commands to the window; and its
// renewal after changes.
QMenuBar* MakeMenuBar(CMenu* menu, CWnd* window);
void UpdateMenuBar(QMenuBar* bar, CMenu* menu, CWnd* window);

// For the end of the process.
void ForgetAllWindows();

// Brings a top-level window to the front and makes it the active one, unless the user works in another
// program, whose text would go into the window.
void ActivateNativeWindow(HWND window);
// Null while the user works in another program.
HWND GetActiveWindowHandle();
// Front to back, hidden ones too.
const std::vector<HWND>& TopLevelWindows();

// The cursor that the program set is no longer wanted: the widget under the mouse shows its own.
void ForgetCursorShape();

// Ends the program when called on another thread: Qt's widgets would be damaged without a trace.
void AssertMainThread();

// Calls program code from inside Qt: an exception is kept and comes out of the innermost message loop.
void CallGuarded(const std::function<void()>& call);
