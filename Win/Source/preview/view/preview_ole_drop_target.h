#pragma once

// Takes the images that are dragged from the two thumbnail windows onto the preview, which owns it.

#include "platform/window/drag_and_drop.h"

class CPreview;

class CPreviewOleDropTarget : public COleDropTarget {
public:
    explicit CPreviewOleDropTarget(CPreview& view) : m_view(view) {}

    DROPEFFECT OnDragOver(CWnd* window, COleDataObject* data, UINT keys, CPoint point) override;
    bool OnDrop(CWnd* window, COleDataObject* data, DROPEFFECT effect, CPoint point) override;

private:
    CPreview& m_view;
};
