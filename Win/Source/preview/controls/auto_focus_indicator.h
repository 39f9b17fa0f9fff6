#pragma once

#include "platform/window/controls/button.h"

// Shows how far the scanner had to correct its focus: a marker above or below a centre line.
class CAutoFocusIndicator : public CButton {
public:
    static constexpr int kBlank = -101;
    static constexpr int kNoReading = -102;

    // Per cent of half the height, or one of the two values above.
    void SetValue(int value);
    int GetValue() const { return m_value; }

    void DrawItem(DRAWITEMSTRUCT* item) override;

private:
    int m_value = kBlank;
};
