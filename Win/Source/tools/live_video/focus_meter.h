#pragma once

// A bar for a measure of sharpness, with a mark at the best of its last values, so that the user sees when
// the focus has gone past its best. Its dialog owns it.

#include <array>

#include "platform/window/controls/button.h"

class CFocusMeter : public CButton {
public:
    // Clamped to 0..1.
    void SetValue(double value);
    double GetValue() const { return m_value; }
    double GetPeak() const;

    void DrawItem(DRAWITEMSTRUCT* item) override;

private:
    double m_value = 0;
    std::array<double, 12> m_lastValues{};
    std::size_t m_next = 0;
};
