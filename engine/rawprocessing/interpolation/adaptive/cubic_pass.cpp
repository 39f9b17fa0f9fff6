/*
 * Fills in the two missing colours of each sensor site with cubic interpolation. Each row is
 * handled pixel by pixel, with simpler methods towards the sides of the pass area, where the cubic
 * filter lacks samples. If the options ask for it, a second pass slides a window over the finished
 * output and recolours the pixels that a guard takes for green detail. That pass needs the first
 * one complete.
 */
#include "engine/rawprocessing/interpolation/adaptive/green_detail_guard.h"
#include "engine/rawprocessing/interpolation/adaptive/interpolate_adaptive.h"
#include "engine/rawprocessing/interpolation/adaptive/sliding_window.h"
#include "engine/rawprocessing/interpolation/interpolate_cfa.h"
#include "engine/rawprocessing/interpolation/rows.h"

namespace {

// The farthest sample read along a row or column is three sites away.
constexpr std::int32_t kReach = 3;

void InterpolateCubicPixel(const CInterpolationPass& pass, std::int32_t x, std::int32_t y,
                           const std::uint16_t* p, std::ptrdiff_t pitch) {
    const auto put = [&](int channel, std::int32_t value) {
        pass.m_Output.Pixel(x, y)[channel] = pass.Balance(value, channel);
    };
    put(ChannelAt(y, x), *p);
    if (IsGreenSite(x, y)) {
        // At a green site the row's own colour lies to the left and right, and the other one above
        // and below.
        put(OwnChannel(y), Cubic4(p[-1], p[-3], p[1], p[3]));
        put(OtherChannel(y), Cubic4(p[-pitch], p[-3 * pitch], p[pitch], p[3 * pitch]));
    } else {
        // At a red or blue site green is worked out along the two diagonals of the lattice, and
        // the remaining colour from the four diagonal neighbours.
        put(kGreenChannel, CubicMidpoint2DPlane(p - 1, pitch + 1, 1 - pitch));
        put(OtherChannel(y), CubicMidpoint2DPlane(p - pitch - 1, 2 * pitch, 2));
    }
}

// Reads one sample beyond the pass area, where the source may end.
void InterpolateCubicNearSide(const CInterpolationPass& pass, std::int32_t x, std::int32_t y) {
    constexpr std::int32_t side = 2 * kReach + 1;
    const CXRect area = GetPassArea(pass.m_image);
    std::uint16_t patch[side * side];
    for (std::int32_t i = 0; i < side * side; ++i) {
        // Pass coordinates become image coordinates by adding the corner of the pass area. Entry
        // 24 of the 49 is the pixel itself, so the same filter runs on the patch with a pitch of
        // 7.
        patch[i] = pass.m_image.MirroredSample(area.m_left + x + i % side - kReach,
                                               area.m_top + y + i / side - kReach);
    }
    InterpolateCubicPixel(pass, x, y, patch + side * side / 2, side);
}

void InterpolateCubicRow(const CInterpolationPass& pass, std::int32_t y) {
    // The low two option bits choose a single channel to show as grey: 0 gives -1 and normal
    // colour, 1 to 3 give channels 0 to 2.
    const std::int32_t shownChannel = (pass.m_nOptions & 3) - 1;
    for (std::int32_t x = 0; x < pass.m_nWidth; ++x) {
        // Distance to the nearest side. With x = 2 in the middle of a tall area it is 2, which
        // takes the mirrored patch; 0 and 1 fall back to bilinear.
        const std::int32_t room = std::min({x, y, pass.m_nWidth - 1 - x, pass.m_nHeight - 1 - y});
        if (room >= kReach) {
            InterpolateCubicPixel(pass, x, y, pass.Raw(x, y), pass.m_nSourcePitch);
        } else if (room == kReach - 1) {
            InterpolateCubicNearSide(pass, x, y);
        } else {
            pass.InterpolateBilinearAt(x, y);
        }
        std::uint16_t* const pixel = pass.m_Output.Pixel(x, y);
        if (shownChannel >= 0) pixel[0] = pixel[1] = pixel[2] = pixel[shownChannel];
    }
}

void GuardGreenDetail(const CInterpolationPass& pass) {
    constexpr std::int32_t half = WindowSums::kHalf;
    // Too narrow for a window centred on any pixel.
    if (pass.m_nWidth <= 2 * half) return;
    CSlidingWindow window(pass, WindowSums::kSize);
    CGreenDetailGuard guard(pass);
    for (std::int32_t y = half; y < pass.m_nHeight - half; ++y) {
        // The window is placed by its top left corner, half a window before the pixel, so that the
        // pixel is at its centre.
        window.MoveToRow(y - half);
        guard.BeginRow(y);
        // AdvancePixel both steps the guard and ends the row, so it has to run once for each x in
        // order.
        for (std::int32_t x = half; guard.AdvancePixel(x); ++x) {
            window.MoveToColumn(x - half);
            if (guard.IsGreenDetail(window.Get()))
                guard.WriteRatioColour(window.Get(), pass.m_Output.Pixel(x, y));
        }
    }
}

}  // namespace

void InterpolateCubic(const CInterpolationPass& pass) {
    ForRows(0, pass.m_nHeight, [&](std::int32_t y) { InterpolateCubicRow(pass, y); });
    if (pass.m_nOptions & kCubicWithGuard) GuardGreenDetail(pass);
}
