/*
 * Looks up the pixel under the mouse for two pickers and passes it to the window behind each.
 * Client points get the scroll position added before the lookup.
 */
#include "Win/Source/preview/tools/pick_tools.h"

#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/preview/preview.h"

bool CColorPickToolHandler::HandleLButtonDown(UINT flags, CPoint point) {
    m_colorWindow.SetPickedColor(m_pPreview->GetPixelValues(point + m_pPreview->GetScrollPosition(), true));
    return CToolHandler::HandleLButtonDown(flags, point);
}

int CGradPickToolHandler::GetLevel(const Pixel& pixel) const {
    // Brings 14-bit values down to the 8 bits that the editor expects: 16383 >> 6 is 255.
    return m_editor.GetPickedInputLevel(pixel[0] >> 6, pixel[1] >> 6, pixel[2] >> 6);
}

bool CGradPickToolHandler::HandleLButtonDown(UINT flags, CPoint point) {
    const int level = GetLevel(m_pPreview->GetPixelValues(point + m_pPreview->GetScrollPosition(), true));
    m_editor.PlacePickedPoint(level);
    // The mark of the hovering mouse goes away once the point is placed.
    m_editor.HighlightLevel(Target::kNoLevel);
    if (IsShiftKeyDown()) m_pPreview->SetFocus();
    return false;
}

bool CGradPickToolHandler::HandleLButtonUp(UINT flags, CPoint point) {
    if (IsShiftKeyDown()) return true;
    CToolManager* tools = m_pPreview->GetToolManager();
    // Checked first, so that a tool chosen since the button went down stays selected.
    if (tools && tools->GetActiveTool() == Tool::GradationPicker) tools->SelectTool(Tool::Crop);
    return false;
}

void CGradPickToolHandler::Activate(bool active) {
    if (!active) m_editor.HighlightLevel(Target::kNoLevel);
}

void CGradPickToolHandler::TrackPixelValue(const Pixel& before, const Pixel& after) {
    m_editor.HighlightLevel(GetLevel(after));
}
