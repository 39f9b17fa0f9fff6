/*
 * Ties documents to their views and to the template that made them. A template creates the
 * document, then a frame with its view, and only then has the document filled; closing goes
 * through the frames. Lifetime hangs on m_bAutoDelete: while it is set, losing the last view
 * deletes the document, so code that must outlast that moment clears it first. Template and
 * document hold plain pointers to each other, and each destructor clears the other's side.
 */
#include "platform/window/frames/document.h"

#include <algorithm>

#include "platform/window/application.h"
#include "platform/window/frames/frame.h"
#include "platform/window/frames/view.h"

CDocument::~CDocument() {
    // Loops over a copy, because RemoveView takes entries out of m_views.
    for (CView* view : std::vector<CView*>(m_views))
        RemoveView(view);
    if (m_template) m_template->RemoveDocument(this);
}

static void UpdateFrameTitles(const CDocument& document) {
    for (const CView* view : document.GetViews())
        if (CFrameWnd* frame = view->GetParentFrame()) frame->OnUpdateFrameTitle(true);
}

void CDocument::SetTitle(const char* title) {
    m_title = title;
    UpdateFrameTitles(*this);
}

void CDocument::SetPathName(const char* path) {
    m_path = path;
    // For "C:\a\b.txt" the last backslash is at 4 and the title becomes "b.txt". Without one the
    // result is -1, so Mid(0) keeps the whole name.
    const int slash = m_path.ReverseFind('\\');
    SetTitle(m_path.Mid(slash + 1));
}

void CDocument::AddView(CView* view) {
    m_views.push_back(view);
    view->m_document = this;
    OnChangedViewList();
}

void CDocument::RemoveView(CView* view) {
    // A view that isn't listed causes no notice, so removing one twice does no more than removing
    // it once.
    if (std::erase(m_views, view) == 0) return;
    view->m_document = nullptr;
    // This may delete the document, so no member may be touched afterwards.
    OnChangedViewList();
}

bool CDocument::OnNewDocument() {
    DeleteContents();
    m_path.Empty();
    SetModifiedFlag(false);
    return true;
}

// The base reads nothing and accepts any path. An override that returns false makes
// OpenDocumentFile discard the document.
bool CDocument::OnOpenDocument(const char*) {
    return true;
}

bool CDocument::OnSaveDocument(const char*) {
    SetModifiedFlag(false);
    return true;
}

void CDocument::OnCloseDocument() {
    // The frames take their views with them; the last view must not take the document.
    const bool deleteSelf = std::exchange(m_bAutoDelete, false);
    // Each view is unlinked before its frame goes, so the list shrinks even when a view has no
    // frame, and the loop ends.
    while (!m_views.empty()) {
        CView* view = m_views.front();
        CFrameWnd* frame = view->GetParentFrame();
        RemoveView(view);
        if (frame) frame->DestroyWindow();
    }
    m_bAutoDelete = deleteSelf;
    DeleteContents();
    if (deleteSelf) delete this;
}

// A document closes with its last frame, so only that one has to ask.
bool CDocument::CanCloseFrame(CFrameWnd* frame) {
    for (const CView* view : m_views)
        if (const CFrameWnd* other = view->GetParentFrame(); other && other != frame) return true;
    return SaveModified();
}

void CDocument::OnChangedViewList() {
    if (!m_views.empty() || !m_bAutoDelete) return;
    // Cleared first, so that a change of the view list during DeleteContents can't delete the
    // document a second time.
    m_bAutoDelete = false;
    DeleteContents();
    delete this;
}

bool CDocument::OnCmdMsg(UINT id, UINT code, CommandStep step, CCmdUI* item) {
    return CCmdTarget::OnCmdMsg(id, code, step, item) ||
           (m_template && m_template->OnCmdMsg(id, code, step, item));
}

// ---- Templates

CDocTemplate::CDocTemplate(UINT resourceId, const CRuntimeClass& documentClass,
                           const CRuntimeClass& frameClass, const CRuntimeClass& viewClass)
    : m_resourceId(resourceId),
      m_documentClass(documentClass),
      m_frameClass(frameClass),
      m_viewClass(viewClass) {}

CDocTemplate::~CDocTemplate() {
    // Documents may outlive their template; the null keeps their destructors from calling
    // RemoveDocument on it.
    for (CDocument* document : m_documents)
        document->m_template = nullptr;
}

// Makes an object of a class that is only known by name; null when it is of another kind.
template <class Class>
static std::unique_ptr<Class> MakeObject(const CRuntimeClass& runtimeClass) {
    std::unique_ptr<CObject> object = runtimeClass.create ? runtimeClass.create() : nullptr;
    Class* wanted = dynamic_cast<Class*>(object.get());
    // Ownership moves only when the cast succeeds; otherwise the object is deleted on return.
    if (wanted) object.release();
    return std::unique_ptr<Class>(wanted);
}

CDocument* CDocTemplate::CreateNewDocument() {
    std::unique_ptr<CDocument> document = MakeObject<CDocument>(m_documentClass);
    if (!document) return nullptr;
    document->m_template = this;
    m_documents.push_back(document.get());
    return document.release();
}

CFrameWnd* CDocTemplate::CreateNewFrame(CDocument* document, CFrameWnd* other) {
    std::unique_ptr<CFrameWnd> frame = MakeObject<CFrameWnd>(m_frameClass);
    if (!frame) return nullptr;
    CCreateContext context{&m_viewClass, document, this, nullptr, other};
    // The frame deletes itself with its window, also when it can't be made completely.
    CFrameWnd* made = frame.release();
    return made->LoadFrame(m_resourceId, WS_OVERLAPPEDWINDOW | FWS_ADDTOTITLE, AfxGetMainWnd(), &context)
               ? made
               : nullptr;
}

CDocument* CDocTemplate::OpenDocumentFile(const char* path, bool makeVisible) {
    CDocument* document = CreateNewDocument();
    if (!document) return nullptr;
    // Until it has a view, nothing else deletes it.
    document->m_bAutoDelete = false;
    CFrameWnd* frame = CreateNewFrame(document, nullptr);
    document->m_bAutoDelete = true;
    const bool filled = frame && (path ? document->OnOpenDocument(path) : document->OnNewDocument());
    if (!filled) {
        // Destroying the frame can remove the last view. With the flag still set, that would
        // delete the document before the explicit delete below.
        document->m_bAutoDelete = false;
        if (frame) frame->DestroyWindow();
        delete document;
        return nullptr;
    }
    if (path) document->SetPathName(path);
    InitialUpdateFrame(frame, document, makeVisible);
    return document;
}

void CDocTemplate::InitialUpdateFrame(CFrameWnd* frame, CDocument* document, bool makeVisible) {
    frame->InitialUpdateFrame(document, makeVisible);
}

bool CDocTemplate::SaveAllModified() {
    // Stops at the first refusal, so the documents after it aren't asked.
    return std::ranges::all_of(std::vector<CDocument*>(m_documents),
                               [](CDocument* document) { return document->SaveModified(); });
}

void CDocTemplate::CloseAllDocuments(bool) {
    // Needs a copy, since a document that is deleted takes itself off m_documents.
    for (CDocument* document : std::vector<CDocument*>(m_documents))
        document->OnCloseDocument();
}

void CDocTemplate::RemoveDocument(CDocument* document) {
    std::erase(m_documents, document);
}
