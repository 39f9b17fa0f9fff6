/*
 * Remembers a window and the focused control inside it, shuts out input while the object lives,
 * and restores both on destruction unless the program is quitting or the window is gone or hidden.
 */
#include "Win/Source/browser/window/preserve_z_order.h"

#include "Win/Source/browser/properties/qvx_info_window.h"
#include "engine/foundation/application/application_services.h"

CPreverveZOrder::CPreverveZOrder(const CWnd& window)
    : m_window(window.m_hWnd),
      m_focus(window.IsChild(CWnd::GetFocus()) ? CWnd::GetFocus()->m_hWnd : nullptr),
      m_disabled(std::in_place) {
    for (const CWnd* other : CWnd::GetTopLevelWindows())
        if (dynamic_cast<const CQvxInfoWindow*>(other)) m_propertyWindows.emplace_back(other);
}

CPreverveZOrder::~CPreverveZOrder() {
    // Input is given back first, since a disabled window cannot take the focus below.
    m_propertyWindows.clear();
    m_disabled.reset();
    CWnd* window = CWnd::FromHandle(m_window);
    if (IsAppQuitting() || !window || !window->IsWindowVisible()) return;
    window->BringWindowToTop();
    window->SetForegroundWindow();
    if (CWnd* focus = CWnd::FromHandle(m_focus); focus && focus->IsWindowEnabled()) focus->SetFocus();
}
