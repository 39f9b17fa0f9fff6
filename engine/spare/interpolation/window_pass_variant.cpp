/*
 * Interpolates a mosaic row by row and then corrects the result with the help of flags.
 * InterpolateRow decides for each pixel between a flat average and edge-directed interpolation,
 * and treats regions of even grey as flat. CorrectRow reads the flags of its row, looks for
 * zipper, peak and staircase patterns, and writes smoothed luma and chroma to a separate row. Both
 * phases share m_inner, whose column sums also supply the average colour near strong edges. The
 * functions after the class members work on a pass without this state.
 */
#include "engine/spare/interpolation/window_pass_variant.h"

#include <cmath>
#include <tuple>

#include "engine/rawprocessing/interpolation/interpolate_cfa.h"

namespace {

// Added to the zipper bits.
enum Pattern { kIsolatedPeak = 4, kRisingStaircase = 9, kFallingStaircase = 10 };

// A diagonal edge that steps through the pixel. With side -1 it runs between the upper left and the lower
// right neighbours; with 1 it is the mirror image.
template <class Green>
bool IsStaircase(const Green& green, std::int32_t side) {
    // Alike means a ratio below 1.5 in both directions: 100 goes with 149 but not with 150. Two
    // zeros do not count as alike.
    const auto areAlike = [](std::int32_t a, std::int32_t b) { return 2 * a < 3 * b && 2 * b < 3 * a; };
    const std::int32_t centre = green(0, 0);
    const std::int32_t up = green(0, -1);
    const std::int32_t upperSide = green(side, 0);
    const std::int32_t upperNext = green(-side, -2);
    const std::int32_t down = green(0, 1);
    const std::int32_t lowerSide = green(-side, 0);
    const std::int32_t lowerNext = green(-2 * side, -1);
    if (!areAlike(upperSide, up) || !areAlike(up, upperNext) || !areAlike(lowerSide, down) ||
        !areAlike(lowerSide, lowerNext))
        return false;
    // Here the upper side is the bright one: its two near samples must exceed their lower partners
    // by half, the farther one by a third, and the centre must lie strictly between. Uppers of
    // 4000, lowers of 2000 and a centre of 3000 pass. The return below is the same test with a
    // bright lower side.
    if (2 * upperSide > 3 * down && 2 * up > 3 * lowerSide && 3 * upperNext > 4 * lowerNext) {
        return centre < std::min(upperSide, up) && centre > std::max(lowerSide, down);
    }
    return 2 * down > 3 * upperSide && 2 * lowerSide > 3 * up && 4 * upperNext < 3 * lowerNext &&
           centre > std::max(upperSide, up) && centre < std::min(lowerSide, down);
}

template <class Green>
bool IsIsolatedPeak(const Green& green) {
    const std::int32_t centre = green(0, 0);
    const auto [lowest, highest] = std::minmax({green(0, -1), green(-1, 0), green(1, 0)});
    const auto [lowestCorner, highestCorner] =
        std::minmax({green(-1, -1), green(1, -1), green(-1, 1), green(1, 1)});
    // Dark dips count as well as peaks. A centre of 1000 is a dip if the direct neighbours tested
    // are all above 1050, and a peak if they are all below 925; the corners only have to lie on
    // the same side.
    return ((269 * centre >> 8) < lowest && centre < lowestCorner) ||
           ((237 * centre >> 8) > highest && centre > highestCorner);
}

}  // namespace

// The inner window is 8 samples wide, or 10 for a cubic pass. Grey has raw levels in proportion to
// 1 / gain, and green counts twice because the mosaic has twice as many green samples. With all
// gains at 1, red and blue each get 16384 of 65536.
CAdaptiveWindowPassVariant::CAdaptiveWindowPassVariant(const CInterpolationPass& pass)
    : CAdaptiveWindowPass(pass),
      m_innerHalf(pass.m_nOptions & kCubicPass ? 5 : 4),
      m_inner(pass, 2 * m_innerHalf) {
    const ChannelGains& gains = pass.m_image.m_Gains;
    const double total = 1 / gains[0] + 2 / gains[1] + 1 / gains[2];
    m_greyFractions = {65536 / gains[0] / total, 65536 / gains[2] / total};
}

void CAdaptiveWindowPassVariant::InterpolateRow(std::int32_t y) {
    // The inset centres the smaller window within the one that WindowStart places.
    const std::int32_t inset = WindowSums::kHalf - m_innerHalf;
    m_inner.MoveToRow(WindowStart(y, m_pass.m_nHeight) + inset);
    std::int32_t testedBlock = -1;
    bool isGrey = false;
    for (std::int32_t x = 0; x < m_pass.m_nWidth; ++x) {
        // The window moves before a pixel can be skipped, so its sums belong to the current x in
        // each case.
        m_inner.MoveToColumn(WindowStart(x, m_pass.m_nWidth) + inset);
        if (BeginPixel(x, y)) continue;
        bool isFlat = IsFlat(x, y);
        // The region tested reaches from at most 13 samples before the pixel to at most 9 after
        // it; these limits keep it inside the pass.
        if (!isFlat && std::min(x, y) >= 13 && x < m_pass.m_nWidth - 10 && y < m_pass.m_nHeight - 10) {
            const std::int32_t block = (x - 10) & ~3;
            // Four neighbouring pixels share a block, so the costly test runs once for them: x
            // from 14 to 17 gives block 4. Blocks are never negative, so the initial -1 matches
            // none.
            if (block != testedBlock) isGrey = IsGreyRegion(block, (y - 10) & ~3);
            if (isGrey || block == testedBlock) Flags(y)[x] |= kGreyPatch;
            testedBlock = block;
            isFlat = isGrey;
        }
        if (isFlat) {
            // The last argument is the number of red or of blue samples in the window, 16 for 8 x
            // 8.
            InterpolateFlat(x, y, m_inner.Get(), m_innerHalf * m_innerHalf);
        } else {
            InterpolateEdge(x, y, nullptr);
        }
    }
}

// Whether 5 x 5 blocks of 4 x 4 samples all have about the colour of grey.
bool CAdaptiveWindowPassVariant::IsGreyRegion(std::int32_t left, std::int32_t top) const {
    std::int64_t sums[2] = {};
    std::int64_t squares[2] = {};
    for (std::int32_t block = 0; block < 25; ++block) {
        std::int64_t channels[3] = {};
        for (std::int32_t i = 0; i < 16; ++i) {
            // The channel comes from the place within the block, which is right only if left and
            // top keep the phase of the mosaic. The caller's multiples of four see to that.
            channels[ChannelAt(i / 4, i % 4)] +=
                *m_pass.Raw(left + block % 5 * 4 + i % 4, top + block / 5 * 4 + i / 4);
        }
        const std::int64_t total = channels[0] + channels[1] + channels[2];
        // Nearly black blocks have no reliable colour, and this also rules out a division by zero.
        if (total < 256) return false;
        for (int k = 0; k < 2; ++k) {
            const std::int64_t fraction = 65536 * channels[2 * k] / total;
            // Both sums are kept at 1/32 of their size, which the tests below allow for.
            sums[k] += fraction >> 5;
            squares[k] += fraction * fraction >> 5;
        }
    }
    const auto isGrey = [&](int k) {
        const std::int64_t mean = sums[k] / 25 * 32;
        // The mean share may differ from grey by 1000 of 65536, about 1.5 %. As the squares are
        // scaled by 1/32, the shift by 11 limits the variance to 1/64 of the squared mean, a
        // deviation of an eighth: 2048 for a share of 16384.
        return std::abs(mean - m_greyFractions[k]) <= 1000 &&
               (squares[k] - mean * sums[k]) / 24 < mean * mean >> 11;
    };
    return isGrey(0) && isGrey(1);
}

int CAdaptiveWindowPassVariant::FindPattern(std::int32_t x, std::int32_t y, std::uint8_t flags) const {
    const auto green = GreensAround(m_pass.m_Output, m_pass.m_Output.Pixel(x, y));
    const int zipper = FindZipper(x, y);
    // Peaks are looked for only where neither flag is set, and can come together with a zipper.
    if (!(flags & (kEdgeDirected | kGreyPatch))) return zipper | (IsIsolatedPeak(green) ? kIsolatedPeak : 0);
    // A zipper takes precedence over a staircase, which is searched on directed edges only.
    // IsStaircase reads two rows up and two columns to a side, hence the margins.
    if (zipper != 0 || !(flags & kEdgeDirected) || y < 2 || x < 2 || x >= m_pass.m_nWidth - 2) return zipper;
    return (IsStaircase(green, -1) ? kRisingStaircase : 0) | (IsStaircase(green, 1) ? kFallingStaircase : 0);
}

void CAdaptiveWindowPassVariant::CorrectRow(std::int32_t y, const RgbImage& corrected) {
    // The outer columns are left out because the corrections read neighbours on both sides. Pixels
    // skipped below are not written, so the row in corrected keeps what it held there.
    for (std::int32_t x = 1; x < m_pass.m_nWidth - 1; ++x) {
        const std::uint8_t flags = Flags(y)[x];
        const int pattern = FindPattern(x, y, flags);
        if (pattern == 0 && !(flags & (kEdgeDirected | kGreyPatch))) continue;
        const Around at = GetAround(x);
        LumaChroma color{at.SmoothLuma(pattern), at(0, 0).chroma};
        // The four neighbours get two thirds of the weight: around 1600, neighbours of 1000 give
        // 1200. This is a bit test because a zipper may be present too, whereas staircases come
        // alone.
        if (pattern & kIsolatedPeak)
            color.luma =
                (at(0, -1).luma + at(0, 1).luma + at(-1, 0).luma + at(1, 0).luma + 2 * color.luma) / 6;
        // Luma is averaged along the edge, from the lower left to the upper right, so the steps
        // soften but the edge does not blur across.
        if (pattern == kRisingStaircase) color.luma = (at(-1, 1).luma + at(1, -1).luma + 2 * color.luma) >> 2;
        if (pattern == kFallingStaircase)
            color.luma = (at(-1, -1).luma + at(1, 1).luma + 2 * color.luma) >> 2;
        if (flags & kEdgeDirected) {
            CorrectEdgeChroma(at, x, y, pattern, color);
        } else if ((flags & kGreyPatch) && pattern == 0) {
            CorrectGreyPatch(at, color);
        }
        m_pass.FromLumaChroma(color, corrected.Pixel(x, 0));
    }
}

// The stronger the contrast around a pixel, the more of its colour comes from the average of its columns.
void CAdaptiveWindowPassVariant::CorrectEdgeChroma(const Around& at, std::int32_t x, std::int32_t y,
                                                   int pattern, LumaChroma& color) {
    // Without a zipper both offsets are 0, and the average below returns the chroma unchanged.
    const std::int32_t dx = pattern == kHorizontalZipper;
    const std::int32_t dy = pattern == kVerticalZipper;
    for (int k = 0; k < 2; ++k) {
        color.chroma[k] = (at(-dx, -dy).chroma[k] + 2 * color.chroma[k] + at(dx, dy).chroma[k]) >> 2;
    }
    const auto [darkest, brightest] =
        std::minmax({at(-1, 0).luma, at(1, 0).luma, at(0, -1).luma, at(0, 1).luma});
    // Below a contrast of 1.5 the pixel keeps its own colour. Beyond it, kept is always less than
    // or equal to whole.
    if (3 * darkest >= 2 * brightest) return;
    const std::int32_t shift = brightest < 4096     ? 0
                               : brightest < 8192   ? 3
                               : brightest < 16384  ? 4
                               : brightest <= 32768 ? 5
                                                    : 6;
    // The ratio of kept to whole is 1.5 * darkest / brightest. With 4000 and 12000 the shift is 4,
    // and 375 of 750 parts remain: half the pixel's own colour, half the average.
    const std::int64_t kept = 3 * darkest >> (shift + 1);
    const std::int64_t whole = brightest >> shift;
    // Whole is below 256 only if the brightest neighbour is, as each higher range starts at 512.
    // Such dark edges get a zero average and fade towards grey.
    const LumaChroma band = whole < 256 ? LumaChroma{} : BandAverageColour(x, Flags(y));
    const std::int32_t divisor = band.luma >= 4096 ? 8 : 1;
    for (int k = 0; k < 2; ++k) {
        std::int64_t own = color.chroma[k];
        if (whole >= 256) {
            const auto [lowest, highest] = std::ranges::minmax(at.DirectChroma(k));
            // Chroma outside the range of the direct values and the centre moves halfway back to
            // it: 900 with an upper end of 500 becomes 700. Only the zipper average can have moved
            // it out, since the centre's own value widens the range.
            own = (own + std::clamp<std::int64_t>(own, std::min(lowest, at(0, 0).chroma[k]),
                                                  std::max(highest, at(0, 0).chroma[k]))) /
                  2;
        }
        // The average colour is scaled to the luma of the pixel: chroma 600 at luma 8000 becomes
        // 300 at luma 4000. The limit of 256 keeps the divisor above zero.
        const std::int64_t average =
            band.luma < 256 ? 0
                            : std::int64_t{band.chroma[k]} * (color.luma / divisor) / (band.luma / divisor);
        color.chroma[k] = static_cast<std::int32_t>((kept * own + (whole - kept) * average) / whole);
    }
}

// Columns with a saturated sample count as white.
LumaChroma CAdaptiveWindowPassVariant::BandAverageColour(std::int32_t column,
                                                         const std::uint8_t* flags) const {
    // Near the sides the window is pushed inwards instead of cut, which needs a pass at least 2 *
    // m_innerHalf wide. The rows are those where m_inner was last placed, as CorrectRow does not
    // move it.
    const std::int32_t left = std::clamp(column - m_innerHalf, 0, m_pass.m_nWidth - 2 * m_innerHalf);
    std::int64_t sums[3] = {};
    std::int64_t counts[3] = {};
    for (std::int32_t x = left; x < left + 2 * m_innerHalf; ++x) {
        for (std::int32_t parity = 0; parity < 2 && !(flags[x] & kSaturationCountdown); ++parity) {
            sums[ChannelAt(parity, x)] += m_inner.GetColumnSum(x, parity);
            // The window has 2 * m_innerHalf rows, so a column holds m_innerHalf samples of each
            // parity.
            counts[ChannelAt(parity, x)] += m_innerHalf;
        }
    }
    std::uint16_t rgb[3];
    for (int c = 0; c < 3; ++c) {
        const std::int64_t all = m_innerHalf * m_innerHalf * (c == kGreenChannel ? 2 : 1);
        // A channel without any usable column has a count of 0; the divisor of 1 avoids a division
        // by zero, and the channel becomes fully saturated.
        const std::int64_t average = m_pass.Balance(sums[c] / std::max<std::int64_t>(counts[c], 1), c);
        // With 12 of 16 red samples usable, their average gets 12 parts and kSaturated gets 4.
        rgb[c] = static_cast<std::uint16_t>((average * counts[c] + kSaturated * (all - counts[c])) / all);
    }
    return m_pass.ToLumaChromaPixel(rgb);
}

void CAdaptiveWindowPassVariant::CorrectGreyPatch(const Around& at, LumaChroma& color) {
    const auto sumAround = [&](const auto& valueAt) {
        std::int32_t sum = 0;
        for (std::int32_t i = 0; i < 9; ++i) {
            // The weights are 4 for the centre, 2 for direct neighbours and 1 for corners, 16 in
            // all.
            sum += valueAt(at(i % 3 - 1, i / 3 - 1), i == 4 ? 4 : i % 2 + 1);
        }
        return sum;
    };
    // The sign of the summed differences tells on which side the surroundings lie; then at least
    // seven of the eight neighbours must be on that side. The centre equals its own value and
    // never counts.
    const auto standsOut = [&](int k) {
        const std::int32_t own = color.chroma[k];
        const bool isLow =
            sumAround([&](const LumaChroma& pixel, std::int32_t) { return pixel.chroma[k] - own; }) > 0;
        return sumAround([&](const LumaChroma& pixel, std::int32_t) {
                   return isLow ? pixel.chroma[k] > own : pixel.chroma[k] < own;
               }) >= 7;
    };
    const auto varies = [&](int k) {
        const auto [lowest, highest] = std::ranges::minmax(at.DirectChroma(k));
        // The spread must exceed 500 and also half the size of the midpoint: 1000 and 2000 pass,
        // 3000 and 4000 do not.
        return highest - lowest > 500 && 4 * (highest - lowest) > std::abs(highest + lowest);
    };
    if (standsOut(0) && standsOut(1)) {
        // The 3 x 3 binomial filter.
        color.luma =
            sumAround([](const LumaChroma& pixel, std::int32_t weight) { return weight * pixel.luma; }) / 16;
        for (int k = 0; k < 2; ++k) {
            color.chroma[k] = sumAround([k](const LumaChroma& pixel, std::int32_t weight) {
                                  return weight * pixel.chroma[k];
                              }) /
                              16;
        }
    } else if ((varies(0) || varies(1)) &&
               std::max(std::abs(color.chroma[0]), std::abs(color.chroma[1])) > 1000) {
        for (int k = 0; k < 2; ++k) {
            color.chroma[k] = std::apply(SumOfMiddleTwo, at.DirectChroma(k)) / 2;
        }
    }
}

// Compares the reference with the mean of the two opposite neighbours in four directions and
// returns the index of the closest. The reference changes only in a chroma channel where all four
// means lie on the same side of it. The pixel needs a neighbour on every side.
std::int32_t ChooseChromaByDirection(const CInterpolationPass& pass, LumaChroma& reference, std::int32_t x,
                                     std::int32_t y, std::int32_t startDirection) {
    constexpr std::int32_t directions[4][2] = {{1, 0}, {1, 1}, {0, 1}, {-1, 1}};
    std::int32_t best = 0;
    std::int64_t bestDistance = INT64_MAX;
    LumaChroma bestColor{};
    std::int32_t signs[2] = {};
    for (std::int32_t i = startDirection; i < startDirection + 4; ++i) {
        const auto [dx, dy] = directions[i & 3];
        std::uint16_t mean[3];
        for (int c = 0; c < 3; ++c) {
            mean[c] = static_cast<std::uint16_t>(
                (pass.m_Output.Pixel(x - dx, y - dy)[c] + pass.m_Output.Pixel(x + dx, y + dy)[c]) / 2);
        }
        const LumaChroma candidate = pass.ToLumaChromaPixel(mean);
        std::int64_t distance = 0;
        for (int k = 0; k < 2; ++k) {
            const std::int64_t difference = candidate.chroma[k] - reference.chroma[k];
            // Dividing by 16 first makes differences below 16 count as none.
            distance += (difference / 16) * (difference / 16);
            signs[k] += (difference > 0) - (difference < 0);
        }
        // An equal distance does not replace the best one, so the direction tried first,
        // startDirection, wins ties.
        if (distance >= bestDistance) continue;
        best = i & 3;
        bestDistance = distance;
        bestColor = candidate;
    }
    for (int k = 0; k < 2; ++k) {
        // A sum of 4 or -4 means that all candidates are above or all below. With 300, 400, 500
        // and 700 around a reference of 100, the value of the closest direction is taken.
        if (std::abs(signs[k]) == 4) reference.chroma[k] = bestColor.chroma[k];
    }
    return best;
}

// Tells whether green varies clearly more than the other colours around a raw sample. It reads up
// to two samples away in each direction, so the caller must keep that distance from the sides.
bool IsDetailPixel(const CInterpolationPass& pass, std::int32_t x, std::int32_t y) {
    const auto at = [&](std::int32_t dx, std::int32_t dy) -> std::int64_t {
        return *pass.Raw(x + dx, y + dy);
    };
    // A level of 0 yields no gradient instead of a division by zero.
    const auto relative = [](std::int64_t change, std::int64_t factor, std::int64_t level) {
        return level > 0 ? change * factor / level : 0;
    };
    // Of the six samples of one colour in three pairs across the direction (dx, dy).
    const auto colorGradient = [&](std::int32_t dx, std::int32_t dy) {
        std::int64_t change = 0;
        std::int64_t sum = 0;
        for (std::int32_t i = -2; i <= 2; i += 2) {
            const std::int64_t first = at(i * dy - dx, i * dx - dy);
            const std::int64_t second = at(i * dy + dx, i * dx + dy);
            change += std::abs(first - second);
            if (i < 2)
                change += std::abs(first - at((i + 2) * dy - dx, (i + 2) * dx - dy)) +
                          std::abs(second - at((i + 2) * dy + dx, (i + 2) * dx + dy));
            sum += first + second;
        }
        // The change adds up seven differences and the sum six samples, so this is the mean
        // difference in percent of the mean level.
        return relative(change, 600, 7 * sum);
    };
    // Of the centre against four samples that quarter turns bring to an offset.
    const auto starGradient = [&](std::int32_t dx, std::int32_t dy) {
        const std::int64_t arms[] = {at(dx, dy), at(-dy, dx), at(-dx, -dy), at(dy, -dx)};
        const std::int64_t centre = at(0, 0);
        return relative(std::abs(arms[0] - centre) + std::abs(arms[1] - centre) + std::abs(arms[2] - centre),
                        500, 4 * (centre + arms[0] + arms[1] + arms[2] + arms[3]));
    };
    // Of the four samples among each other.
    const auto ringGradient = [&](std::int32_t dx, std::int32_t dy) {
        const std::int64_t ring[] = {at(dx, dy), at(-dy, dx), at(-dx, -dy), at(dy, -dx)};
        // Four differences over four samples give percent as well: 100, 200, 100, 200 has a change
        // of 400 on a sum of 600, which is 66.
        return relative(std::abs(ring[0] - ring[1]) + std::abs(ring[1] - ring[2]) +
                            std::abs(ring[2] - ring[3]) + std::abs(ring[3] - ring[0]),
                        100, ring[0] + ring[1] + ring[2] + ring[3]);
    };
    const bool isGreen = IsGreenSite(x, y);
    const std::int64_t green = isGreen ? starGradient(1, 1) : ringGradient(1, 0);
    const std::int64_t color = isGreen ? std::max(colorGradient(1, 0), colorGradient(0, 1))
                                       : std::max(starGradient(2, 0), ringGradient(1, 1));
    // With green at 45, a colour value of 30 makes the pixel a detail and 36 does not.
    return green > 30 && green - color > 10;
}

// Coordinates count from the pass area, so sample adds its corner. Neighbours beyond the border
// are mirrored, which is why the predicate can accept every position.
void InterpolateBilinearPass(const CInterpolationPass& pass) {
    const CXRect area = GetPassArea(pass.m_image);
    const auto sample = [&](std::int32_t x, std::int32_t y) {
        return pass.m_image.MirroredSample(area.m_left + x, area.m_top + y);
    };
    for (std::int32_t y = 0; y < pass.m_nHeight; ++y) {
        for (std::int32_t x = 0; x < pass.m_nWidth; ++x) {
            auto color =
                InterpolateBilinearPixel(x, y, sample, [](std::int32_t, std::int32_t) { return true; });
            if (IsGreenSite(x, y)) {
                // The sample itself has half the weight and the four diagonal greens, which lie in
                // the adjacent rows, share the other half: 1000 among 1200 becomes 1100.
                color[kGreenChannel] = (4 * sample(x, y) + sample(x - 1, y - 1) + sample(x + 1, y - 1) +
                                        sample(x - 1, y + 1) + sample(x + 1, y + 1)) /
                                       8;
            }
            for (int c = 0; c < 3; ++c) {
                // The balance comes last, after all averaging has been done on raw levels.
                pass.m_Output.Pixel(x, y)[c] = pass.Balance(color[c], c);
            }
        }
    }
}
