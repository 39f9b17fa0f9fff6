#include "Win/Source/browser/window/preserve_z_order.h"

#include "Win/Source/browser/properties/qvx_info_window.h"
#include "engine/foundation/application_services.h"

CPreverveZOrder::CPreverveZOrder(const CWnd& window)
    : m_window(window.m_hWnd),
      m_focus(window.IsChild(CWnd::GetFocus()) ? CWnd::GetFocus()->m_hWnd : nullptr),
      m_disabled(std::in_place) {
    for (CWnd* other : CWnd::GetTopLevelWindows()) {
        if (dynamic_cast<CQvxInfoWindow*>(other) && !other->EnableWindow(false))
            m_propertyWindows.push_back(other->m_hWnd);
    }
}

CPreverveZOrder::~CPreverveZOrder() {
    for (const HWND handle : m_propertyWindows) {
        if (CWnd* other = CWnd::FromHandle(handle)) other->EnableWindow();
    }
    m_disabled.reset();
    CWnd* window = CWnd::FromHandle(m_window);
    if (IsAppQuitting() || !window || !window->IsWindowVisible()) return;
    window->BringWindowToTop();
    window->SetForegroundWindow();
    if (CWnd* focus = CWnd::FromHandle(m_focus); focus && focus->IsWindowEnabled()) focus->SetFocus();
}
