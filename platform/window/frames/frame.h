// Frames: top-level windows with a menu, bars and a view. They delete themselves with their window.
#pragma once

#include "platform/window/frames/document.h"
#include "platform/window/menus/accelerators.h"
#include "platform/window/menus/menu.h"
#include "platform/window/window.h"

class CMDIChildWnd;
class CView;

class CFrameWnd : public CWnd {
public:
    CFrameWnd();
    ~CFrameWnd() override;

    // `parent` is null for a main frame.
    bool Create(const char* className, const char* text, std::uint32_t style, const CRect& rect, CWnd* parent,
                UINT id = 0, CCreateContext* context = nullptr) override;
    // Takes the title, menu, accelerators and icon of that number.
    virtual bool LoadFrame(UINT resourceId, std::uint32_t style = WS_OVERLAPPEDWINDOW | FWS_ADDTOTITLE,
                           CWnd* parent = nullptr, CCreateContext* context = nullptr);
    // Makes what fills the frame: by default the view that the context names.
    virtual bool OnCreateClient(CREATESTRUCT* create, CCreateContext* context);
    CWnd* CreateView(CCreateContext* context, UINT id = AFX_IDW_PANE_FIRST);

    virtual CFrameWnd* GetActiveFrame() { return this; }
    CView* GetActiveView() const;
    virtual void SetActiveView(CView* view, bool notify = true);
    virtual CDocument* GetActiveDocument();

    // Bars take their place at the edges, the view gets the rest.
    virtual void RecalcLayout(bool notify = true);
    virtual CWnd* GetMessageBar();
    virtual void OnUpdateFrameTitle(bool addToTitle);
    void InitialUpdateFrame(CDocument* document, bool makeVisible);
    virtual void ActivateFrame(int showCommand = -1);

    // Active view, then the frame's own map, then the application.
    bool OnCmdMsg(UINT id, UINT code, CommandStep step, CCmdUI* item = nullptr) override;
    bool PreTranslateMessage(MSG* message) override;  // accelerators
    void PostNcDestroy() override;

    bool m_bAutoMenuEnable = true;  // menu items without a handler are disabled

protected:
    int OnCreate(CREATESTRUCT* create) override;
    void OnDestroy() override;
    void OnClose() override;  // closes the documents that have their last frame here, then the window
    void OnSize(UINT type, int width, int height) override;
    void OnActivate(UINT state, CWnd* other, bool minimized) override;
    void OnSetFocus(CWnd* loser) override;
    void OnExitSizeMove() override;  // tells the views too
    // Runs the update handler of each item.
    void OnInitMenuPopup(CMenu* popup, UINT index, bool systemMenu) override;

    // Gives the bars their place in `rect` and takes it off.
    void PlaceBars(CRect& rect);

    UINT m_resourceId = 0;
    CString m_title;  // the frame's own part of the caption
    HACCEL m_accelerators = nullptr;
    std::unique_ptr<CMenu> m_ownMenu;  // from the resources

private:
    HWND m_activeView = nullptr;
};

// The main frame: child frames live in its client area, and the active one comes first for commands.
class CMDIFrameWnd : public CFrameWnd {
public:
    bool OnCreateClient(CREATESTRUCT* create, CCreateContext* context) override;
    CFrameWnd* GetActiveFrame() override;
    CMDIChildWnd* MDIGetActive() const;
    void MDIActivate(CMDIChildWnd* child);
    void MDISetMenu(CMenu* menu) { SetMenu(menu); }
    void RecalcLayout(bool notify = true) override;
    bool OnCmdMsg(UINT id, UINT code, CommandStep step, CCmdUI* item = nullptr) override;

    // The menu without an active child.
    CMenu* m_hMenuDefault = nullptr;

private:
    friend class CMDIChildWnd;
    std::vector<HWND> m_childFrames;  // the active one last
};

// A frame inside the main frame. Child frames fill the client area; the active one is in front.
class CMDIChildWnd : public CFrameWnd {
public:
    bool Create(const char* className, const char* text, std::uint32_t style, const CRect& rect, CWnd* parent,
                UINT id = 0, CCreateContext* context = nullptr) override;
    CMDIFrameWnd* GetMDIFrame() const;
    void MDIActivate();
    void ActivateFrame(int showCommand = -1) override;
    CWnd* GetMessageBar() override;

protected:
    void OnDestroy() override;
};
