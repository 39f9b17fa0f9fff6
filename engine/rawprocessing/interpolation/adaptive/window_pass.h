// The main pass of the adaptive interpolation. Where a 10 x 10 window is flat in every colour a pixel takes
// the window's hue; the others are interpolated along edges. One row later, zippers and false colour are
// corrected. Rows depend on those above them, so it runs on one thread.
#pragma once

#include "engine/rawprocessing/development/bands.h"
#include "engine/rawprocessing/interpolation/adaptive/edge_directed.h"
#include "engine/rawprocessing/interpolation/adaptive/green_detail_guard.h"
#include "engine/rawprocessing/interpolation/adaptive/sliding_window.h"

class CAdaptiveWindowPass {
public:
    explicit CAdaptiveWindowPass(const CInterpolationPass& pass);
    virtual ~CAdaptiveWindowPass() = default;

    // Returns false on cancel.
    bool Run(const ProgressStage& progress);

protected:
    enum Zipper { kVerticalZipper = 1, kHorizontalZipper = 2 };

    // The luma and chroma of a pixel's 3 x 3 neighbourhood.
    struct Around {
        const LumaChroma& operator()(std::int32_t dx, std::int32_t dy) const {
            return pixel[dy * rowStep + dx];
        }
        std::array<std::int32_t, 4> DirectChroma(int k) const {
            return {pixel[-1].chroma[k], pixel[1].chroma[k], pixel[-rowStep].chroma[k],
                    pixel[rowStep].chroma[k]};
        }
        std::int32_t SmoothLuma(int zipper) const;

        const LumaChroma* pixel;
        std::ptrdiff_t rowStep;
    };

    virtual void InterpolateRow(std::int32_t y);
    // Changes the pixels of `corrected`, a copy of row y, that need it. The row below is interpolated.
    virtual void CorrectRow(std::int32_t y, const RgbImage& corrected);

    // Moves the window to the pixel. Returns whether the guard wrote it.
    bool BeginPixel(std::int32_t x, std::int32_t y);
    bool IsFlat(std::int32_t x, std::int32_t y);
    void InterpolateFlat(std::int32_t x, std::int32_t y, const WindowSums& window, std::uint32_t count) const;
    void InterpolateEdge(std::int32_t x, std::int32_t y, const WindowSums* window);
    int FindZipper(std::int32_t x, std::int32_t y) const;
    Around GetAround(std::int32_t x) const { return {&m_lumaChroma[m_pass.m_nWidth + x], m_pass.m_nWidth}; }
    std::uint8_t* Flags(std::int32_t y) { return m_flags[y & 1].data(); }
    // Where the window of a pixel begins, on an axis of this length.
    static std::int32_t WindowStart(std::int32_t position, std::int32_t length) {
        return std::clamp(position - WindowSums::kHalf, 0, length - WindowSums::kSize);
    }

    const CInterpolationPass& m_pass;
    CSlidingWindow m_window;

private:
    void BeginRow(std::int32_t y);
    void CountDownSaturation(std::int32_t column, std::int32_t y);
    void MarkSaturation(std::int32_t row, std::uint8_t* flags) const;
    void ConvertRow(std::int32_t y);
    void CorrectWithDelay(std::int32_t y);

    CEdgeDirected m_edges;
    CGreenDetailGuard m_guard;
    std::vector<std::uint8_t> m_flags[2];
    bool m_isFlat = false;
    // No pixel of the row before this column is flat, for a saturated sample is near.
    std::int32_t m_saturationEnd = 0;
    // Of the last three rows.
    std::vector<LumaChroma> m_lumaChroma;
    // Corrected rows wait here, so that the tests of the next two rows see them unchanged.
    std::vector<std::uint16_t> m_delayed[3];
};
