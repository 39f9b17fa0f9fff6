#pragma once

// The preview's default tool: draws, moves and resizes the crop. The tool manager owns it.

#include "Win/Source/tools/tool_handler.h"

class CCropToolHandler : public CToolHandler {
public:
    using CToolHandler::CToolHandler;

    bool HandleLButtonDown(UINT flags, CPoint point) override;
    bool HandleLButtonUp(UINT flags, CPoint point) override;
    bool OnSetCursor(CWnd* window, UINT hitTest, UINT message) override;

private:
    // Height / width on the screen; 0 unless the form's lock is on.
    float GetLockedAspect() const;
    void MeasureLevelsOfNewCrop();
};
