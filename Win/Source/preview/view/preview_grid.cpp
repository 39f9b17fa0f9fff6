/*
 * Draws the grid's lines over a picture, limited to the part that is being repainted. The spacing
 * comes from the one shared GridPixels when that is set, otherwise from the number of lines in the
 * preferences.
 */
#include "Win/Source/preview/view/preview_grid.h"

#include <cmath>

#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/preview/view/view_resources.h"
#include "Win/Source/shell/app.h"

namespace {

constexpr int kTooManyLines = 100;

// Calls draw(position) for the lines from `first` to before `end`.
template <class Draw>
void ForEachLine(double spacing, int first, int end, Draw draw) {
    for (int line = std::max(static_cast<int>(first / spacing), 1); line * spacing < end; ++line)
        draw(static_cast<int>(std::lround(line * spacing)));
}

}  // namespace

GridPixels& GetGridPixels() {
    static GridPixels pixels;
    return pixels;
}

void DrawGrid(CDC& dc, CSize size) {
    const CPreferences* preferences = GetApp() ? GetApp()->GetPreferences() : nullptr;
    if (!preferences || preferences->GetGridLines() >= kTooManyLines) return;
    const int intervals = std::max<int>(preferences->GetGridLines(), 2) + 1;
    // The shorter side sets the spacing for both directions, which makes the cells square: 3 lines
    // on 600 x 400 give 4 intervals of 100 pixels, so 5 upright lines and 3 level ones.
    const double even = std::max(1.0 * std::min(size.cx, size.cy) / intervals, 1.0);
    const GridPixels& pixels = GetGridPixels();

    const COLORREF colour = ToScreenColour(preferences->GetGridColor());
    const int width = std::max(static_cast<int>(dc.GetPixelScale()), 1);
    const CRect area = GetClipBox(&dc) & CRect(CPoint(), size);
    // Starting one line width early catches a line that begins before the clip box and reaches
    // into it.
    ForEachLine(pixels.IsSet() ? pixels.x : even, area.left - width, area.right,
                [&](int x) { dc.FillSolidRect(CRect(x, area.top, x + width, area.bottom) & area, colour); });
    ForEachLine(pixels.IsSet() ? pixels.y : even, area.top - width, area.bottom,
                [&](int y) { dc.FillSolidRect(CRect(area.left, y, area.right, y + width) & area, colour); });
}
