#pragma once

// Sets the image's shadow, neutral or highlight point from a click into the preview. On a camera capture the
// neutral picker sets the camera's gains instead. The tool manager owns the pickers.

#include "Win/Source/tools/tool_handler.h"

class CCorrPickToolHandler : public CToolHandler {
public:
    enum class Mode { Shadow, Neutral, Highlight };
    using Levels = std::array<int, 3>;

    CCorrPickToolHandler(CPreview* preview, HCURSOR cursor, CModeButton* button, Mode mode)
        : CToolHandler(preview, cursor, button), m_mode(mode) {}

    bool HandleLButtonDown(UINT flags, CPoint point) override;
    // 14-bit red, green and blue.
    void ApplyPick(const Pixel& sample);
    // 8-bit.
    void SetLevels(const Levels& levels);

private:
    bool SetsCameraGains() const;
    void NeutralizeCapture(CPoint place) const;
    Pixel Sample(CPoint point) const;

    const Mode m_mode;
};
