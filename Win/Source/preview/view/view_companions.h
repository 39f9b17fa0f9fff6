#pragma once

// What the view and its tools tell the windows beside them, in addition to what the form does.

#include <array>

#include "Win/Source/preview/companion_windows.h"
#include "platform/window/geometry.h"

class CString;
struct LevelTables;

namespace Companions {

// --- Tool windows ---

// Whether the preview marks the overexposed areas.
bool ShowsOverexposed();
void UpdateOutputHistogram();
void UpdateCutOffLevels();
// The 14-bit levels under the mouse, before and after the correction; the point is in scroll coordinates.
void ShowPixelValues(CPoint point, const std::array<std::uint16_t, 3>& before,
                     const std::array<std::uint16_t, 3>& after);
// Fractions of the picture as it is shown.
void TrackMagnifier(double x, double y);
// During an adjustment in real time.
void ApplyPreviewTables(const LevelTables& tables);
void ShowOverlayPath(const CString& path);

// --- The browser's windows ---

void OnPreviewEmptied();
// False when the drop is left to the preview.
bool OpenDraggedThumbnail(CWnd* source);

}  // namespace Companions
