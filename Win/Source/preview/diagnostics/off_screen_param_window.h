#pragma once

// For developers: a window that shows the inner state of the preview's view and of the image's description,
// and switches some of the view's flags. There is one at most. Main thread only.

#include "platform/window/geometry.h"

class CDC;

// Makes it when it is first asked for; nothing happens without a preview.
void ShowOffScreenParamWindow(bool show);
void DestroyOffScreenParamWindow();

// These do nothing while it is hidden.
void RefreshOffScreenParamWindow();
// For each drawing of the picture; the context may be null.
void TraceOffScreenParamRects(CDC* dc, const CRect& source, const CRect& destination);
void TraceOffScreenParam(const char* text, int line);
