#pragma once

#include <array>
#include <cstdint>

#include "engine/imagemodel/image_kinds.h"
#include "platform/window/frames/view.h"

// One colour read-out: a number, an exposure value and the values of the output's colours, each in brackets.
// It is a member of the window whose label or owner-drawn button it replaces (SubclassDlgItem).
class CColorInfoView : public CView {
public:
    struct Values {
        // In stops.
        float exposure = 0;
        // Red, green, blue, or cyan, magenta, yellow, black; grey is the last. Negative ones aren't shown.
        std::array<std::int16_t, 4> colors{};
    };
    // Before each of the colour boxes.
    using Gaps = std::array<int, 4>;

    // 0 shows no number, any other shows one less.
    explicit CColorInfoView(int rowNumber = 0) : m_rowNumber(rowNumber) { m_bAutoDelete = false; }

    // Repaints, and returns true, when the change can be seen.
    bool SetValues(OutputMode mode, const Values& values);
    const Values& GetValues() const { return m_values; }
    OutputMode GetMode() const { return m_mode; }

    // These repaint.
    void SetGaps(const Gaps& gaps);
    void SetExposureShown(bool shown);
    void SetSoftProof(bool on);

    void OnDraw(CDC* dc) override;

protected:
    bool OnEraseBkgnd(CDC* dc) override { return true; }
    // It takes no focus, and never becomes the frame's active view.
    int OnMouseActivate(CWnd* topLevel, UINT hitTest, UINT message) override {
        return CWnd::OnMouseActivate(topLevel, hitTest, message);
    }

private:
    bool IsRGB() const { return m_mode == kModeRGB || m_mode == kModeRGB16; }
    // The exposure's, then the four colours'.
    std::array<CRect, 5> LayOutBoxes(const CDC& dc, const CRect& area) const;

    const int m_rowNumber;
    Values m_values;
    OutputMode m_mode = kModeRGB;
    Gaps m_gaps{3, 3, 3, 3};
    bool m_showsExposure = true;
    bool m_softProof = false;
};
