#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "platform/window/window.h"

// Draws a sensor's line as three curves of level over place. The monitor window owns it.
class CLineGraph : public CWnd {
public:
    // Red, green and blue samples of 14 bits.
    void SetLine(std::span<const std::uint16_t> samples);

protected:
    void OnPaint() override;
    bool OnEraseBkgnd(CDC*) override { return true; }

private:
    std::vector<CPoint> TraceChannel(int channel, CSize size) const;

    std::vector<std::uint16_t> m_samples;
};
