/*
 * Uses the ratio between a colour and green, first to correct greens and then to fill in the
 * missing reds and blues. RefineGreenByRatios handles one direction per call and reaches columns
 * through a transposed view. InterpolateRedBlueByRatios scales neighbouring colours by the greens,
 * so it needs the greens in place.
 */
#include "engine/rawprocessing/interpolation/classic/classic_chain.h"
#include "engine/rawprocessing/interpolation/ratio_lines.h"
#include "engine/rawprocessing/interpolation/rows.h"

void RefineGreenByRatios(const CInterpolationImage& image, bool alongRows) {
    // Colour sites have x and y both even or both odd, so the mosaic looks the same transposed.
    // Swapping left and top along with the view keeps the parities right.
    const RgbImage view = alongRows ? image.m_Output : Transposed(image.m_Output);
    const std::int32_t left = alongRows ? image.m_nLeft : image.m_nTop;
    const std::int32_t top = alongRows ? image.m_nTop : image.m_nLeft;
    ForRows(0, view.height, [&](std::int32_t row) {
        const bool isInner = row > 0 && row < view.height - 1;
        RefineGreensOfRow(view, left, top, row,
                          [&](const ColorSite& before, const ColorSite& site, const ColorSite& after,
                              const std::uint16_t* pixel) {
                              if (!FindRatioNeighbor(before, site, after)) return site.green;
                              return BlendGreenByRatio(
                                  before, site, after,
                                  isInner ? MeanOfDiagonals(view, pixel, OtherChannel(top + row)) : site.own);
                          });
    });
}

void InterpolateRedBlueByRatios(const CInterpolationImage& image) {
    ForRows(image.m_nTop, image.m_nBottom, [&](std::int32_t y) {
        for (std::int32_t x = image.m_nLeft; x < image.m_nRight; ++x) {
            std::uint16_t* const pixel = image.OutputPixel(x, y);
            FillRedBlue(pixel, x, y, [&](std::int32_t dx, std::int32_t dy, int channel) {
                // At the sides the neighbour that exists counts twice.
                if (x + dx < image.m_nLeft || x + dx >= image.m_nRight) dx = -dx;
                // The turned step lands on the same colour, as the mosaic repeats every two
                // pixels.
                if (y + dy < image.m_nTop || y + dy >= image.m_nBottom) dy = -dy;
                return TransferRatio(image.OutputPixel(x + dx, y + dy), pixel, channel);
            });
        }
    });
}
