#pragma once

#include "engine/rawprocessing/interpolation/pixel_operations.h"

// Gives the red or blue sites of a row new greens: refine(before, site, after, pixel) sees a site and its
// neighbours of the same colour as they were before. The view's first pixel lies at (left, top) on the
// sensor. Five pixels at the start of the row and four at its end are left alone.
template <class Refine>
void RefineGreensOfRow(const RgbImage& view, std::int32_t left, std::int32_t top, std::int32_t row,
                       const Refine& refine) {
    const auto siteAt = [&, own = OwnChannel(top + row)](std::int32_t x) {
        return ColorSite{view.Pixel(x, row)[own], view.Pixel(x, row)[kGreenChannel]};
    };
    const std::int32_t first = FirstColorSite(left + 5, top + row) - left;
    if (first >= view.width - 4) return;
    ColorSite before = siteAt(first - 2);
    for (std::int32_t x = first; x < view.width - 4; x += 2) {
        const ColorSite site = siteAt(x);
        std::uint16_t* const pixel = view.Pixel(x, row);
        pixel[kGreenChannel] = static_cast<std::uint16_t>(refine(before, site, siteAt(x + 2), pixel));
        before = site;
    }
}

// The mean of the other colour at the four diagonal neighbours of a red or blue site.
inline std::uint32_t MeanOfDiagonals(const RgbImage& view, const std::uint16_t* pixel, int channel) {
    const std::uint16_t* const above = pixel + channel - view.rowStep;
    const std::uint16_t* const below = pixel + channel + view.rowStep;
    return (above[-view.pixelStep] + above[view.pixelStep] + below[-view.pixelStep] + below[view.pixelStep] +
            2) >>
           2;
}

// Fills in the reds and blues that a pixel lacks: each is the mean of transfer(dx, dy, channel) over the
// nearest pixels that have the colour.
template <class Transfer>
void FillRedBlue(std::uint16_t* pixel, std::int32_t x, std::int32_t y, const Transfer& transfer,
                 std::uint32_t highest = kSaturated) {
    const int own = OwnChannel(y);
    const int other = OtherChannel(y);
    const auto put = [&](int channel, std::uint64_t value) {
        pixel[channel] = static_cast<std::uint16_t>(std::min<std::uint64_t>(value, highest));
    };
    if (IsGreenSite(x, y)) {
        put(own, (transfer(-1, 0, own) + transfer(1, 0, own) + 1) >> 1);
        put(other, (transfer(0, -1, other) + transfer(0, 1, other) + 1) >> 1);
    } else {
        put(other, (transfer(-1, -1, other) + transfer(1, -1, other) + transfer(-1, 1, other) +
                    transfer(1, 1, other) + 2) >>
                       2);
    }
}
