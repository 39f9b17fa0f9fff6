#pragma once

// The exposure meter: how far the brightest part of the picture reaches into the sensor's range. The exposure
// window and the control form have one each, and the exposure window sets both.

#include "platform/window/controls/button.h"

class CExposureView : public CButton {
public:
    // The levels of a good exposure; the second is the sensor's full scale.
    static constexpr int kLowestGoodLevel = 75;
    static constexpr int kHighestGoodLevel = 90;

    // From the highlight (0 to 255) and the fraction of the samples that are clipped.
    static int ComputeLevel(int highlight, double clipped);

    // Per cent of the scale; 0 shows no needle.
    void SetLevel(int level);
    int GetLevel() const { return m_level; }

    void DrawItem(DRAWITEMSTRUCT* item) override;

private:
    void DrawStopTicks(CDC& dc) const;
    void DrawNeedle(CDC& dc, const CRect& scale) const;

    int m_level = 85;
};
