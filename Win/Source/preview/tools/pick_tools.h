#pragma once

// The pickers of the colour correction window and of the gradation window. Each window creates its tool for
// the tool manager, and inherits the tool's Target. Targets are not owned.

#include "Win/Source/tools/tool_handler.h"

// Hands the corrected colour under a click to its window.
class CColorPickToolHandler : public CToolHandler {
public:
    class Target {
    public:
        virtual ~Target() = default;
        // 14-bit.
        virtual void SetPickedColor(const Pixel& colour) = 0;
    };

    CColorPickToolHandler(CPreview* preview, HCURSOR cursor, CModeButton* button, Target& window)
        : CToolHandler(preview, cursor, button), m_colorWindow(window) {}

    bool HandleLButtonDown(UINT flags, CPoint point) override;

private:
    Target& m_colorWindow;
};

// Marks the tone under the mouse in the curve editor, and places a point there at a click.
class CGradPickToolHandler : public CToolHandler {
public:
    class Target {
    public:
        static constexpr int kNoLevel = -1;

        virtual ~Target() = default;
        // The input level at which the current channel's curve reaches these 8-bit values.
        virtual int GetPickedInputLevel(int red, int green, int blue) const = 0;
        virtual void PlacePickedPoint(int level) = 0;
        // A visible editor redraws at once.
        virtual void HighlightLevel(int level) = 0;
    };

    CGradPickToolHandler(CPreview* preview, HCURSOR cursor, CModeButton* button, Target& editor)
        : CToolHandler(preview, cursor, button), m_editor(editor) {}

    bool HandleLButtonDown(UINT flags, CPoint point) override;
    // Back to the crop tool, unless Shift is held.
    bool HandleLButtonUp(UINT flags, CPoint point) override;
    void Activate(bool active) override;
    void TrackPixelValue(const Pixel& before, const Pixel& after) override;

private:
    int GetLevel(const Pixel& pixel) const;

    Target& m_editor;
};
