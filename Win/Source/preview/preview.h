#pragma once

#include <memory>

#include "Win/Source/preview/form_access.h"
#include "platform/window/frames/view.h"

class CPreviewWindow;
class CUndoCommand;

// The zoomable picture inside the preview window, which owns it.
//
// PENDING(preview): so far only what the tool windows, tool handlers and sliders call is declared here, with
// bodies in preview_pending.cpp that refuse. The real class keeps these functions.
class CPreview : public CScrollView {
public:
    explicit CPreview(CPreviewWindow* previewWindow) : m_pPreviewWindow(previewWindow) {}

    CPreviewWindow* GetPreviewWindow() const { return m_pPreviewWindow; }
    // The picture at its present zoom, from 0, 0.
    CRect GetImageRect() const;
    // Asks for a new rendering; false when the capture flow forbids it.
    bool UpdatePreview(int delay, bool flag);
    bool AddUndoState(std::unique_ptr<CUndoCommand> command);
    // Before an adjustment in real time begins.
    void CaptureDisplayGammaRamp();

private:
    CPreviewWindow* m_pPreviewWindow;
};
