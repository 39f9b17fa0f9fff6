/*
 * Runs frame windows: builds them with menu and view, arranges their contents, passes commands and
 * focus to the active view and keeps titles in step with the document. LoadFrame leads through
 * Create to OnCreate, which makes the view; InitialUpdateFrame then announces and shows it. The
 * main frame lists its child frames with the active one last and offers commands to that child
 * first. Active views and child frames are remembered by handle and looked up at each use.
 */
#include "platform/window/frames/frame.h"

#include "platform/window/application.h"
#include "platform/window/frames/status_bar.h"
#include "platform/window/frames/view.h"
#include "platform/window/resources/resources.h"

CFrameWnd::CFrameWnd() = default;
CFrameWnd::~CFrameWnd() = default;

bool CFrameWnd::LoadFrame(UINT resourceId, std::uint32_t style, CWnd* parent, CCreateContext* context) {
    const auto id = static_cast<std::int32_t>(resourceId);
    // Set before Create, because OnCreate finds the menu by this number.
    m_resourceId = resourceId;
    // The first line of the text is the title, the others belong to the documents.
    m_title = GetResourceString(id).SpanExcluding("\n");
    m_accelerators = LoadAccelerators(id);
    // After a failure the frame may already have deleted itself, so nothing here touches a member
    // again.
    if (!Create(nullptr, m_title, style, CRect(), parent, 0, context)) return false;
    if (HICON icon = LoadIcon(static_cast<int>(resourceId))) SetIcon(icon);
    return true;
}

bool CFrameWnd::Create(const char* className, const char* text, std::uint32_t style, const CRect& rect,
                       CWnd* parent, UINT id, CCreateContext* context) {
    // A title that LoadFrame took from the resources stays; only a direct call to Create takes it
    // from `text`.
    if (m_title.IsEmpty()) m_title = text;
    return CWnd::Create(className && *className ? className : "Frame", text, style, rect, parent, id,
                        context);
}

int CFrameWnd::OnCreate(CREATESTRUCT* create) {
    if (CWnd::OnCreate(create) == -1) return -1;
    // A child frame makes no menu of its own; MDIActivate puts a template's shared menu on the
    // main frame instead.
    if (!(create->style & WS_CHILD) && m_resourceId &&
        FindMenuTemplate(static_cast<std::int32_t>(m_resourceId))) {
        m_ownMenu = std::make_unique<CMenu>();
        m_ownMenu->LoadMenu(static_cast<std::int32_t>(m_resourceId));
        SetMenu(m_ownMenu.get());
    }
    // The view has to exist before the layout, which looks it up by its id. Returning -1 makes the
    // creation fail.
    if (!OnCreateClient(create, create->context)) return -1;
    RecalcLayout();
    return 0;
}

bool CFrameWnd::OnCreateClient(CREATESTRUCT*, CCreateContext* context) {
    // A frame without a view class counts as complete; otherwise the pointer from CreateView
    // decides.
    return !context || !context->m_pNewViewClass || CreateView(context);
}

CWnd* CFrameWnd::CreateView(CCreateContext* context, UINT id) {
    std::unique_ptr<CObject> object = context->m_pNewViewClass->create();
    auto* view = dynamic_cast<CWnd*>(object.get());
    // An object that is no window still belongs to `object` here and is deleted on return.
    if (!view) return nullptr;
    // From here on the view deletes itself with its window.
    object.release();
    if (view->Create(nullptr, "", WS_CHILD | WS_VISIBLE, CRect(), this, id, context)) return view;
    return nullptr;
}

void CFrameWnd::OnDestroy() {
    // Takes the menu off the window while m_ownMenu, which is deleted with the frame, still
    // exists.
    SetMenu(nullptr);
    CWnd::OnDestroy();
}

void CFrameWnd::PostNcDestroy() {
    // A frame therefore has to come from new, and nobody else may delete it once its window
    // exists.
    delete this;
}

void CFrameWnd::OnClose() {
    CDocument* document = GetActiveDocument();
    if (document && !document->CanCloseFrame(this)) return;
    CWinApp* application = AfxGetApp();
    if (application && application->GetMainWnd() == this) {
        // Without an active document nobody has been asked yet, so the application asks; a refusal
        // leaves the frame open.
        if (!document && !application->SaveAllModified()) return;
        // Closing the documents can destroy this frame and delete the object. The handle is kept
        // in a local so that the check afterwards reads no member.
        const HWND handle = m_hWnd;
        ShowWindow(SW_HIDE);
        application->CloseAllDocuments();
        if (!FromHandle(handle)) return;
    }
    DestroyWindow();
}

// ---- Views

CView* CFrameWnd::GetActiveView() const {
    return dynamic_cast<CView*>(FromHandlePermanent(m_activeView));
}

void CFrameWnd::SetActiveView(CView* view, bool notify) {
    CView* former = GetActiveView();
    if (former == view) return;
    // Cleared before the former view is told, so GetActiveView finds no view during that call.
    m_activeView = nullptr;
    if (former && notify) former->OnActivateView(false, view, former);
    if (!view) return;
    m_activeView = view->m_hWnd;
    if (notify) view->OnActivateView(true, view, former);
}

CDocument* CFrameWnd::GetActiveDocument() {
    const CView* view = GetActiveView();
    return view ? view->GetDocument() : nullptr;
}

// Goes from the outside in: a view is updated before the views nested in it.
static void SendInitialUpdate(CWnd* window) {
    for (CWnd* child : window->GetChildren()) {
        if (auto* view = dynamic_cast<CView*>(child)) view->OnInitialUpdate();
        SendInitialUpdate(child);
    }
}

void CFrameWnd::InitialUpdateFrame(CDocument*, bool makeVisible) {
    CView* view = GetActiveView();
    if (!view) {
        view = dynamic_cast<CView*>(GetDescendantWindow(AFX_IDW_PANE_FIRST));
        // Not announced yet, because OnActivateView should follow OnInitialUpdate; the call
        // further down makes up for it.
        SetActiveView(view, false);
    }
    if (makeVisible) {
        // Views get their first update before the frame is shown, so they can prepare what they
        // will paint.
        SendInitialUpdate(this);
        if (view) view->OnActivateFrame(WA_INACTIVE, this);
        ActivateFrame();
        if (view) view->OnActivateView(true, view, view);
    }
    OnUpdateFrameTitle(true);
}

void CFrameWnd::ActivateFrame(int showCommand) {
    // -1 leaves the choice to the frame: a minimized one is restored, any other is just shown.
    if (showCommand != -1)
        ShowWindow(showCommand);
    else if (IsIconic())
        ShowWindow(SW_RESTORE);
    else
        ShowWindow(SW_SHOW);
    BringWindowToTop();
}

void CFrameWnd::OnUpdateFrameTitle(bool addToTitle) {
    if (!(GetStyle() & FWS_ADDTOTITLE)) return;
    // In the main frame this is the active child's document. With the title "Editor" and the
    // document "a.txt" the window reads "Editor - [a.txt]".
    const CDocument* document = GetActiveFrame()->GetActiveDocument();
    const bool add = addToTitle && document && !document->GetTitle().IsEmpty();
    SetWindowText(add ? m_title + " - [" + document->GetTitle() + "]" : m_title);
}

void CFrameWnd::OnActivate(UINT state, CWnd* other, bool minimized) {
    CWnd::OnActivate(state, other, minimized);
    if (CView* view = GetActiveFrame()->GetActiveView()) view->OnActivateFrame(state, this);
}

void CFrameWnd::OnSetFocus(CWnd* loser) {
    // The frame passes the keyboard on to its view and keeps it only when there is none.
    if (CView* view = GetActiveFrame()->GetActiveView())
        view->SetFocus();
    else
        CWnd::OnSetFocus(loser);
}

// Goes from the inside out: nested views get the message before the view that holds them.
static void SendToViews(CWnd* window, UINT message) {
    for (CWnd* child : window->GetChildren()) {
        SendToViews(child, message);
        if (dynamic_cast<CView*>(child)) child->SendMessage(message);
    }
}

void CFrameWnd::OnExitSizeMove() {
    CWnd::OnExitSizeMove();
    SendToViews(this, WM_EXITSIZEMOVE);
}

// ---- Layout

void CFrameWnd::PlaceBars(CRect& rect) {
    for (CWnd* child : GetChildren()) {
        auto* bar = dynamic_cast<CStatusBar*>(child);
        if (!bar || !(bar->GetStyle() & WS_VISIBLE)) continue;
        const int height = bar->GetIdealHeight();
        // In an area 600 high, a bar of 20 takes 580 to 600 and leaves 580 to the caller through
        // `rect`. A second visible bar would be stacked above it.
        bar->MoveWindow(CRect(rect.left, rect.bottom - height, rect.right, rect.bottom));
        rect.bottom -= height;
    }
}

void CFrameWnd::RecalcLayout(bool) {
    if (!m_hWnd) return;
    CRect rect = GetClientRect();
    PlaceBars(rect);
    if (CWnd* view = GetDlgItem(AFX_IDW_PANE_FIRST)) view->MoveWindow(rect);
}

void CFrameWnd::OnSize(UINT type, int width, int height) {
    CWnd::OnSize(type, width, height);
    // A minimized window reports no useful size, and laying it out would squash the view.
    if (type != SIZE_MINIMIZED) RecalcLayout();
}

CWnd* CFrameWnd::GetMessageBar() {
    return GetDlgItem(AFX_IDW_STATUS_BAR);
}

// ---- Commands

bool CFrameWnd::OnCmdMsg(UINT id, UINT code, CommandStep step, CCmdUI* item) {
    // The order is view, frame, application, and the first that handles the command ends the
    // search.
    if (CView* view = GetActiveView(); view && view->OnCmdMsg(id, code, step, item)) return true;
    if (CWnd::OnCmdMsg(id, code, step, item)) return true;
    // A frame inside another one leaves the last word to that.
    if (dynamic_cast<CMDIChildWnd*>(this)) return false;
    CWinApp* application = AfxGetApp();
    return application && application->OnCmdMsg(id, code, step, item);
}

bool CFrameWnd::PreTranslateMessage(MSG* message) {
    const bool keyDown = message->message == WM_KEYDOWN || message->message == WM_SYSKEYDOWN;
    // A child frame's keys are for the menu, and that is in the main frame.
    if (keyDown && m_accelerators && TranslateAccelerator(GetTopLevelFrame(), m_accelerators, message))
        return true;
    return CWnd::PreTranslateMessage(message);
}

void CFrameWnd::OnInitMenuPopup(CMenu* popup, UINT index, bool systemMenu) {
    CWnd::OnInitMenuPopup(popup, index, systemMenu);
    if (!systemMenu && popup) UpdateMenuItems(*popup, m_bAutoMenuEnable);
}

// ---- The main frame

bool CMDIFrameWnd::OnCreateClient(CREATESTRUCT*, CCreateContext*) {
    return true;
}

CMDIChildWnd* CMDIFrameWnd::MDIGetActive() const {
    return m_childFrames.empty() ? nullptr
                                 : dynamic_cast<CMDIChildWnd*>(FromHandlePermanent(m_childFrames.back()));
}

CFrameWnd* CMDIFrameWnd::GetActiveFrame() {
    CMDIChildWnd* child = MDIGetActive();
    return child ? child : static_cast<CFrameWnd*>(this);
}

void CMDIFrameWnd::MDIActivate(CMDIChildWnd* child) {
    if (!child || MDIGetActive() == child) return;
    // Moving the handle to the end makes the child active and keeps the order of the rest:
    // activating A in A, B, C gives B, C, A. If A then closes, C is active again.
    std::erase(m_childFrames, child->m_hWnd);
    m_childFrames.push_back(child->m_hWnd);
    child->BringWindowToTop();
    const CDocument* document = child->GetActiveDocument();
    CDocTemplate* documentTemplate = document ? document->GetDocTemplate() : nullptr;
    if (documentTemplate && documentTemplate->m_pMenuShared) SetMenu(documentTemplate->m_pMenuShared);
    OnUpdateFrameTitle(true);
}

void CMDIFrameWnd::RecalcLayout(bool) {
    if (!m_hWnd) return;
    CRect rect = GetClientRect();
    PlaceBars(rect);
    // Every child gets the whole area, not just the active one. Handles are copied and looked up
    // anew, so a child that closes meanwhile is skipped.
    for (const HWND child : std::vector<HWND>(m_childFrames))
        if (CWnd* frame = FromHandle(child)) frame->MoveWindow(rect);
}

bool CMDIFrameWnd::OnCmdMsg(UINT id, UINT code, CommandStep step, CCmdUI* item) {
    CMDIChildWnd* child = MDIGetActive();
    // The child doesn't ask the application itself, so that comes last, through the base call.
    return (child && child->OnCmdMsg(id, code, step, item)) || CFrameWnd::OnCmdMsg(id, code, step, item);
}

// ---- Child frames

bool CMDIChildWnd::Create(const char* className, const char* text, std::uint32_t style, const CRect&,
                          CWnd* parent, UINT id, CCreateContext* context) {
    auto* mainFrame = dynamic_cast<CMDIFrameWnd*>(parent ? parent : AfxGetMainWnd());
    if (!mainFrame) return false;
    // Of the caller's style only FWS_ADDTOTITLE survives; the overlapped style that templates pass
    // would make no child window.
    const std::uint32_t childStyle = (style & FWS_ADDTOTITLE) | WS_CHILD | WS_VISIBLE | WS_CLIPSIBLINGS;
    if (!CFrameWnd::Create(className, text, childStyle, mainFrame->GetClientRect(), mainFrame, id, context))
        return false;
    // Only now is there a handle to put on the list, and RecalcLayout reaches just the children
    // listed there.
    mainFrame->MDIActivate(this);
    mainFrame->RecalcLayout();
    return true;
}

CMDIFrameWnd* CMDIChildWnd::GetMDIFrame() const {
    return dynamic_cast<CMDIFrameWnd*>(GetParent());
}

void CMDIChildWnd::MDIActivate() {
    if (CMDIFrameWnd* frame = GetMDIFrame()) frame->MDIActivate(this);
}

void CMDIChildWnd::ActivateFrame(int showCommand) {
    ShowWindow(showCommand == -1 ? SW_SHOW : showCommand);
    MDIActivate();
}

CWnd* CMDIChildWnd::GetMessageBar() {
    CMDIFrameWnd* frame = GetMDIFrame();
    return frame ? frame->GetMessageBar() : nullptr;
}

void CMDIChildWnd::OnDestroy() {
    if (CMDIFrameWnd* frame = GetMDIFrame()) {
        // Taken off first, so that MDIGetActive names the child that follows. The default menu
        // returns only when no child is left.
        std::erase(frame->m_childFrames, m_hWnd);
        if (CMDIChildWnd* next = frame->MDIGetActive())
            next->BringWindowToTop();
        else if (frame->m_hMenuDefault)
            frame->SetMenu(frame->m_hMenuDefault);
    }
    CFrameWnd::OnDestroy();
}
