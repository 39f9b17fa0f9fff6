// Views: windows inside a frame that show a document. They delete themselves with their window.
#pragma once

#include "platform/window/window.h"

class CDocument;
struct CPrintInfo;

class CView : public CWnd {
public:
    CView() = default;
    ~CView() override;

    CDocument* GetDocument() const { return m_document; }

    // The first call after the frame and its views exist.
    virtual void OnInitialUpdate() { OnUpdate(nullptr, 0, nullptr); }
    // The document changed; redraws everything unless overridden.
    virtual void OnUpdate(CView* sender, LPARAM hint, CObject* hintObject);
    // Draws into a window or a printer; WM_PAINT comes here with the device context prepared.
    virtual void OnDraw(CDC* dc);
    virtual void OnPrepareDC(CDC* dc, CPrintInfo* print = nullptr);
    virtual void OnActivateView(bool activate, CView* activateView, CView* deactiveView);
    virtual void OnActivateFrame(UINT state, CFrameWnd* frame) {}

    // Asks the user for printer and pages, and prints them through the four functions below (printing.h).
    void OnFilePrint();
    // False prints nothing. Set the range of pages and the title here; the default shows the print dialog.
    virtual bool OnPreparePrinting(CPrintInfo* print);
    virtual void OnBeginPrinting(CDC* dc, CPrintInfo* print) {}
    virtual void OnPrint(CDC* dc, CPrintInfo* print) { OnDraw(dc); }
    virtual void OnEndPrinting(CDC* dc, CPrintInfo* print) {}

    // The view's own map, then its document's.
    bool OnCmdMsg(UINT id, UINT code, CommandStep step, CCmdUI* item = nullptr) override;
    bool PreCreateWindow(CREATESTRUCT& create) override;
    void PostNcDestroy() override;

protected:
    int OnCreate(CREATESTRUCT* create) override;
    void OnDestroy() override;
    void OnPaint() override;
    int OnMouseActivate(CWnd* topLevel, UINT hitTest, UINT message) override;

    // False for a view that is a member of another object or owned by it.
    bool m_bAutoDelete = true;

private:
    friend class CDocument;
    CDocument* m_document = nullptr;
};

constexpr int MM_TEXT = 1;

// A view on something larger than its window. Sizes are pixels (MM_TEXT). Scroll bars come and go as needed.
class CScrollView : public CView {
public:
    // Page and line are how far a click moves; without them a tenth of the size and a tenth of that.
    void SetScrollSizes(int mapMode, CSize total, CSize page = {}, CSize line = {});
    CSize GetTotalSize() const { return m_total; }
    // The room that the view would have if it needed no scroll bars.
    CSize GetClientSizeWithoutBars() const;
    CPoint GetScrollPosition() const;
    void ScrollToPosition(CPoint position);

    void OnPrepareDC(CDC* dc, CPrintInfo* print = nullptr) override;
    // Moves by an amount, as far as possible; false and nothing moved at the end.
    virtual bool OnScrollBy(CSize by, bool scroll = true);
    // One step of a scroll bar for each axis (SB_ codes, 0xFF for none).
    virtual bool OnScroll(UINT codes, UINT position, bool scroll = true);
    bool DoMouseWheel(UINT flags, int delta, CPoint screen);

protected:
    void OnSize(UINT type, int width, int height) override;
    void OnHScroll(UINT code, UINT position, CWnd* scrollBar) override;
    void OnVScroll(UINT code, UINT position, CWnd* scrollBar) override;
    bool OnMouseWheel(UINT flags, int delta, CPoint screen) override;

    // Decides which bars are needed and how far they reach.
    void UpdateBars();

    CSize m_total;
    CSize m_page;
    CSize m_line;

private:
    bool CanScroll(int bar) const;

    bool m_updatingBars = false;
};

// A view that holds the controls of a dialog template.
class CFormView : public CScrollView {
public:
    explicit CFormView(UINT templateId) : m_templateId(templateId) {}

    bool Create(const char* className, const char* text, std::uint32_t style, const CRect& rect, CWnd* parent,
                UINT id, CCreateContext* context = nullptr) override;
    void OnInitialUpdate() override;  // also fills the controls from the data members
    void OnDraw(CDC* dc) override {}
    bool PreCreateWindow(CREATESTRUCT& create) override;
    bool PreTranslateMessage(MSG* message) override;

protected:
    int OnCreate(CREATESTRUCT* create) override;

private:
    UINT m_templateId;
    CCreateContext* m_createContext = nullptr;
};
