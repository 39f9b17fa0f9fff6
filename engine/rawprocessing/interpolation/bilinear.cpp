/*
 * Interpolates colours as plain means of the nearest samples, in one variant that applies the
 * gains and one that leaves the values unbalanced. Inner pixels take a short path that reads all
 * eight neighbours; where some may not exist, a general routine gets a test for which samples it
 * may use. Rows read only raw samples and write only their own pixels, so they do not depend on
 * each other. The helpers at the end work on output that is already there, or replace it.
 */
#include "engine/rawprocessing/interpolation/bilinear.h"

#include "engine/foundation/streams/stream.h"
#include "engine/rawprocessing/interpolation/pixel_operations.h"
#include "engine/rawprocessing/interpolation/rows.h"

namespace {

// From all eight neighbours. `rounding` is 1 to round the means and 0 to truncate them.
std::array<std::int32_t, 3> InterpolateInnerPixel(const std::uint16_t* p, std::ptrdiff_t pitch,
                                                  std::int32_t x, std::int32_t y, std::int32_t rounding) {
    // At a green site, the colour of the row lies to the left and right and the other one above
    // and below. At a red or blue site, green lies on the four sides and the other colour on the
    // diagonals.
    const std::int32_t across = p[-1] + p[1];
    const std::int32_t down = p[-pitch] + p[pitch];
    std::array<std::int32_t, 3> color;
    if (IsGreenSite(x, y)) {
        // Samples of 3 and 4 give 4 with rounding and 3 without. Means of four add twice the
        // rounding, which is again half of the divisor.
        color[OwnChannel(y)] = (across + rounding) >> 1;
        color[kGreenChannel] = *p;
        color[OtherChannel(y)] = (down + rounding) >> 1;
    } else {
        color[OwnChannel(y)] = *p;
        color[kGreenChannel] = (across + down + 2 * rounding) >> 2;
        color[OtherChannel(y)] =
            (p[-pitch - 1] + p[-pitch + 1] + p[pitch - 1] + p[pitch + 1] + 2 * rounding) >> 2;
    }
    return color;
}

void InterpolateBilinearRegion(const CInterpolationImage& image, const RgbImage& frame,
                               const ProgressStage& progress) {
    const auto sample = [&](std::int32_t x, std::int32_t y) { return image.Sample(x, y); };
    const CXRect& picture = image.m_PictureRect;
    // Tests against the picture, not the region, so pixels at the edge of the region still use the
    // samples beyond it.
    const auto exists = [&](std::int32_t x, std::int32_t y) {
        return x >= picture.m_left && x < picture.m_right && y >= picture.m_top && y < picture.m_bottom;
    };
    const auto interpolateRow = [&](std::int32_t y) {
        for (std::int32_t x = image.m_nLeft; x < image.m_nRight; ++x) {
            std::ranges::copy(InterpolateBilinearPixel(x, y, sample, exists, true),
                              frame.Pixel(x - image.m_SourceRect.m_left, y - image.m_SourceRect.m_top));
        }
    };
    ForRows(image.m_nTop, image.m_nBottom, interpolateRow, progress);
}

template <class Visit>
void ForEachOutputPixel(const CInterpolationImage& image, const Visit& visit) {
    for (std::int32_t y = image.m_nTop; y < image.m_nBottom; ++y) {
        for (std::int32_t x = image.m_nLeft; x < image.m_nRight; ++x) {
            visit(image.OutputPixel(x, y), x, y);
        }
    }
}

}  // namespace

void InterpolateBilinearBalanced(const CInterpolationImage& image, const ProgressStage& progress) {
    const auto sample = [&](std::int32_t x, std::int32_t y) { return image.Sample(x, y); };
    const auto exists = [&](std::int32_t x, std::int32_t y) { return image.Holds(x, y); };
    const auto interpolateRow = [&](std::int32_t y) {
        for (std::int32_t x = image.m_nLeft; x < image.m_nRight; ++x) {
            // Two opposite corners stand for all eight neighbours. The short path truncates its
            // means here.
            const auto color = exists(x - 1, y - 1) && exists(x + 1, y + 1)
                                   ? InterpolateInnerPixel(&image.Sample(x, y), image.m_nPitch, x, y, 0)
                                   : InterpolateBilinearPixel(x, y, sample, exists);
            for (int channel = 0; channel < 3; ++channel) {
                image.OutputPixel(x, y)[channel] = ApplyChannelGain(color[channel], channel, image.m_Gains);
            }
        }
    };
    ForRows(image.m_nTop, image.m_nBottom, interpolateRow, progress);
}

void InterpolateBilinear(const CInterpolationImage& image, const ProgressStage& progress) {
    const RgbImage frame = RgbImage::Packed(image.m_OutputBuffer.data(), image.m_SourceRect.Width(),
                                            image.m_SourceRect.Height());
    if (image.m_bRegion) return InterpolateBilinearRegion(image, frame, progress);
    const std::ptrdiff_t pitch = image.m_nPitch;
    const auto interpolateRow = [&](std::int32_t y) {
        // Clears the row first, because the outermost pixels lack neighbours and stay black.
        std::fill_n(frame.Row(y), 3 * frame.width, 0);
        if (y == 0 || y == frame.height - 1) return;
        for (std::int32_t x = 1; x < frame.width - 1; ++x) {
            const std::uint16_t* const p = &image.Sample(x, y);
            auto color = InterpolateInnerPixel(p, pitch, x, y, 1);
            // Mixes half of the pixel's own green with half of the mean of its diagonal greens,
            // which evens out a difference between the two kinds of green site. An own value of
            // 100 among diagonals of 120 gives 884 >> 3 = 110. Green sites in column 1 keep their
            // sample.
            if (IsGreenSite(x, y) && x > 1) {
                color[kGreenChannel] =
                    (4 * *p + p[-pitch - 1] + p[-pitch + 1] + p[pitch - 1] + p[pitch + 1] + 4) >> 3;
            }
            std::ranges::copy(color, frame.Pixel(x, y));
        }
    };
    ForRows(0, frame.height, interpolateRow, progress);
}

void FillOutput(const CInterpolationImage& image, const std::array<std::uint16_t, 3>& color) {
    ForEachOutputPixel(
        image, [&](std::uint16_t* pixel, std::int32_t, std::int32_t) { CopyPixel(color.data(), pixel); });
}

// Needs the green of the output to be interpolated already; red and blue are lost.
void GreyFromGreen(const CInterpolationImage& image) {
    ForEachOutputPixel(
        image, [](std::uint16_t* pixel, std::int32_t, std::int32_t) { pixel[0] = pixel[2] = pixel[1]; });
}

void DumpOutput(const CInterpolationImage& image, CStream& stream) {
    ForEachOutputPixel(image, [&](const std::uint16_t* pixel, std::int32_t x, std::int32_t y) {
        // The first 2 x 2 pixels of the dump are replaced by a key: full value in the channel that
        // the sensor samples there, 0 in the others. This shows how the colour pattern is aligned.
        // The output itself stays unchanged, and the pixels follow row by row, six bytes each,
        // without a header.
        std::uint16_t key[3] = {};
        key[ChannelAt(y, x)] = kSaturated;
        stream.Write(x < image.m_nLeft + 2 && y < image.m_nTop + 2 ? key : pixel, sizeof key);
    });
}
