#include "Win/Source/tools/tool_handler.h"

#include <algorithm>
#include <utility>

#include "Win/Source/framework/controls/mode_button.h"
#include "Win/Source/preview/preview.h"
#include "platform/window/desktop.h"

// ---- CToolHandler

bool CToolHandler::HandleLButtonDown(UINT flags, CPoint point) {
    if (m_pPreview) m_pPreview->SetFocus();
    return false;
}

bool CToolHandler::OnSetCursor(CWnd* window, UINT hitTest, UINT message) {
    if (!window || window != m_pPreview || hitTest != HTCLIENT) return false;
    SetCursor(m_cursor);
    return true;
}

void CToolHandler::SetButtonMode(bool on) {
    if (m_button) m_button->SetMode(on);
}

// ---- CToolManager

std::unique_ptr<CToolHandler> CToolManager::SetHandler(Tool tool, std::unique_ptr<CToolHandler> handler) {
    return std::exchange(m_handlers.at(static_cast<std::size_t>(tool)), std::move(handler));
}

CToolHandler* CToolManager::GetHandler(Tool tool) const {
    const auto slot = static_cast<std::size_t>(tool);
    return slot < m_handlers.size() ? m_handlers[slot].get() : nullptr;
}

void CToolManager::SelectTool(Tool tool) {
    const CToolHandler* chosen = GetHandler(tool);
    if (!chosen) return;
    m_activeTool = tool;
    for (const std::unique_ptr<CToolHandler>& handler : m_handlers) {
        if (!handler || !handler->GetButton()) continue;
        handler->Activate(handler.get() == chosen);
        handler->SetButtonMode(handler.get() == chosen);
    }
}

// ---- CPreviewPickToolHandler

bool CPreviewPickToolHandler::HandleLButtonDown(UINT flags, CPoint point) {
    if (m_detailWindow) m_detailWindow->FinishPick();
    return CToolHandler::HandleLButtonDown(flags, point);
}

bool CPreviewPickToolHandler::HandleMouseMove(UINT flags, CPoint point) {
    if (!m_pPreview || !m_detailWindow) return false;
    const CRect image = m_pPreview->GetImageRect();
    if (image.IsRectEmpty()) return false;
    point += m_pPreview->GetScrollPosition();
    const double x = std::max(std::min(point.x, image.right - 1), 0);
    const double y = std::max(std::min(point.y, image.bottom - 1), 0);
    m_detailWindow->SetPickPosition(x / image.Width(), y / image.Height());
    return false;
}
