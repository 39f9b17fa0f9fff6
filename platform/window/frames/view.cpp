/*
 * Ties a view's window to its document and frame. OnCreate joins the document named by the
 * context, OnDestroy gives up the place as active view while the window still exists, and
 * PostNcDestroy deletes the object, whose destructor leaves the document. Painting runs from
 * OnPaint through OnPrepareDC to OnDraw. A form gets its window from a dialog template and carries
 * the context to OnCreate in a field.
 */
#include "platform/window/frames/view.h"

#include "platform/window/drawing/window_dc.h"
#include "platform/window/frames/document.h"
#include "platform/window/frames/frame.h"

CView::~CView() {
    if (m_document) m_document->RemoveView(this);
}

bool CView::PreCreateWindow(CREATESTRUCT& create) {
    if (create.className.IsEmpty()) create.className = "View";
    return CWnd::PreCreateWindow(create);
}

int CView::OnCreate(CREATESTRUCT* create) {
    // A window that failed must not join the document, so the base class comes first.
    if (CWnd::OnCreate(create) == -1) return -1;
    if (create->context && create->context->m_pCurrentDoc) create->context->m_pCurrentDoc->AddView(this);
    return 0;
}

void CView::OnDestroy() {
    CFrameWnd* frame = GetParentFrame();
    // Done before the base class so that the frame does not go on naming a view whose window is
    // going away.
    if (frame && frame->GetActiveView() == this) frame->SetActiveView(nullptr);
    CWnd::OnDestroy();
}

void CView::PostNcDestroy() {
    // No member may be used after this, so it has to stay the last step.
    if (m_bAutoDelete) delete this;
}

void CView::OnUpdate(CView*, LPARAM, CObject*) {
    Invalidate();
}

void CView::OnDraw(CDC*) {}

void CView::OnPrepareDC(CDC*, CPrintInfo*) {}

void CView::OnPaint() {
    CPaintDC dc(this);
    // Must come before OnDraw: CScrollView moves the origin here.
    OnPrepareDC(&dc);
    OnDraw(&dc);
}

void CView::OnActivateView(bool activate, CView* activateView, CView* former) {
    // A click on a control of this view has given that control the focus already.
    if (former != this && IsChild(GetFocus())) return;
    // A view in a window that is not active does not pull the focus to itself.
    if (activate && activateView == this && GetTopLevelParent() == GetActiveWindow()) SetFocus();
}

int CView::OnMouseActivate(CWnd* topLevel, UINT hitTest, UINT message) {
    const int answer = CWnd::OnMouseActivate(topLevel, hitTest, message);
    // A refused activation leaves the frame's active view as it was.
    if (answer == MA_NOACTIVATE || answer == MA_NOACTIVATEANDEAT) return answer;
    CFrameWnd* frame = GetParentFrame();
    if (frame && frame->GetActiveView() != this) frame->SetActiveView(this);
    return answer;
}

bool CView::OnCmdMsg(UINT id, UINT code, CommandStep step, CCmdUI* item) {
    // The document is asked only if the view's own route did not handle the command.
    return CWnd::OnCmdMsg(id, code, step, item) || (m_document && m_document->OnCmdMsg(id, code, step, item));
}

// ---- Forms

bool CFormView::Create(const char*, const char*, std::uint32_t style, const CRect& rect, CWnd* parent,
                       UINT id, CCreateContext* context) {
    // CreateFromTemplate takes no context, so OnCreate picks it up from this field while the call
    // runs. It is cleared afterwards because the context belongs to the caller.
    m_createContext = context;
    const bool made = CreateFromTemplate(m_templateId, parent);
    m_createContext = nullptr;
    if (!made) return false;
    SetDlgCtrlID(id);
    // Takes both bits off and sets only those the caller asked for, whatever the template had.
    ModifyStyle(WS_CAPTION | WS_BORDER, style & (WS_BORDER | WS_CAPTION));
    // The template's size becomes the scroll range, so this must come before MoveWindow changes
    // the client area.
    SetScrollSizes(MM_TEXT, GetClientRect().Size());
    if (!rect.IsRectNull()) MoveWindow(rect);
    if (style & WS_VISIBLE) ShowWindow(SW_SHOWNORMAL);
    return true;
}

bool CFormView::PreCreateWindow(CREATESTRUCT& create) {
    // Whatever the template says, the form is part of its parent.
    create.style = (create.style & ~(WS_POPUP | WS_OVERLAPPEDWINDOW)) | WS_CHILD;
    return CScrollView::PreCreateWindow(create);
}

int CFormView::OnCreate(CREATESTRUCT* create) {
    // CView::OnCreate reads the document from here.
    create->context = m_createContext;
    return CScrollView::OnCreate(create);
}

void CFormView::OnInitialUpdate() {
    UpdateData(false);
    CScrollView::OnInitialUpdate();
}

bool CFormView::PreTranslateMessage(MSG* message) {
    if (CScrollView::PreTranslateMessage(message)) return true;
    // The dialog keys would take those of the frames' accelerators.
    for (CFrameWnd* frame = GetParentFrame(); frame; frame = frame->GetParentFrame())
        if (frame->PreTranslateMessage(message)) return true;
    return IsDialogMessage(message);
}
