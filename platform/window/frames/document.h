// Documents, and the template that knows which document, frame and view belong together.
#pragma once

#include <list>
#include <memory>
#include <vector>

#include "platform/base/string.h"
#include "platform/window/messages/command_target.h"

class CDocTemplate;
class CFrameWnd;
class CView;

class CDocument : public CCmdTarget {
public:
    ~CDocument() override;

    const CString& GetTitle() const { return m_title; }
    virtual void SetTitle(const char* title);
    const CString& GetPathName() const { return m_path; }
    virtual void SetPathName(const char* path);
    CDocTemplate* GetDocTemplate() const { return m_template; }

    void AddView(CView* view);
    void RemoveView(CView* view);
    const std::vector<CView*>& GetViews() const { return m_views; }

    bool IsModified() const { return m_modified; }
    virtual void SetModifiedFlag(bool modified = true) { m_modified = modified; }

    virtual bool OnNewDocument();
    virtual bool OnOpenDocument(const char* path);
    virtual bool OnSaveDocument(const char* path);
    virtual void OnCloseDocument();  // closes its frames and deletes the document
    virtual void DeleteContents() {}
    virtual bool SaveModified() { return true; }  // false keeps the document open
    virtual bool CanCloseFrame(CFrameWnd* frame);
    virtual void OnChangedViewList();

    // The document's own map, then its template's.
    bool OnCmdMsg(UINT id, UINT code, CommandStep step, CCmdUI* item = nullptr) override;

    bool m_bAutoDelete = true;  // with its last view

private:
    friend class CDocTemplate;
    CString m_title;
    CString m_path;
    std::vector<CView*> m_views;
    CDocTemplate* m_template = nullptr;
    bool m_modified = false;
};

// Travels to the frame and the view while they are made.
struct CCreateContext {
    const CRuntimeClass* m_pNewViewClass = nullptr;
    CDocument* m_pCurrentDoc = nullptr;
    CDocTemplate* m_pNewDocTemplate = nullptr;
    CView* m_pLastView = nullptr;
    CFrameWnd* m_pCurrentFrame = nullptr;
};

class CDocTemplate : public CCmdTarget {
public:
    // `resourceId` names the menu, accelerators, icon and text of the frame.
    CDocTemplate(UINT resourceId, const CRuntimeClass& documentClass, const CRuntimeClass& frameClass,
                 const CRuntimeClass& viewClass);
    ~CDocTemplate() override;

    // With a null path, a new document; null when the document refuses or a window can't be made.
    virtual CDocument* OpenDocumentFile(const char* path, bool makeVisible = true);
    virtual CDocument* CreateNewDocument();
    virtual CFrameWnd* CreateNewFrame(CDocument* document, CFrameWnd* other);
    virtual void InitialUpdateFrame(CFrameWnd* frame, CDocument* document, bool makeVisible = true);
    virtual bool SaveAllModified();
    virtual void CloseAllDocuments(bool endSession);
    void RemoveDocument(CDocument* document);

    // The menu that the main frame shows while one of these documents is active; null for the frame's own.
    CMenu* m_pMenuShared = nullptr;

private:
    UINT m_resourceId;
    const CRuntimeClass& m_documentClass;
    const CRuntimeClass& m_frameClass;
    const CRuntimeClass& m_viewClass;
    std::vector<CDocument*> m_documents;
};

// Each document has a child frame of its own inside the main frame.
class CMultiDocTemplate : public CDocTemplate {
public:
    using CDocTemplate::CDocTemplate;
};
