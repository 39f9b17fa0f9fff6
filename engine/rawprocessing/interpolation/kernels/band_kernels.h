// The kernels of CBandDemosaic, each for one pixel.
#pragma once

#include "engine/rawprocessing/interpolation/kernels/band_demosaic.h"
#include "engine/rawprocessing/interpolation/pixel_operations.h"

namespace band_kernels {

using Pixel = CBandDemosaic::Neighborhood;

// In a nearly black window there is no hue: the missing colours are the window's means.
inline void InterpolateDark(const Pixel& p, int site, const WindowSums& window) {
    RgbSamples& rgb = p.Rgb(0, 0);
    rgb = {static_cast<std::uint16_t>(window.sums[0] / WindowSums::kCount),
           static_cast<std::uint16_t>(window.GreenSum() / (2 * WindowSums::kCount)),
           static_cast<std::uint16_t>(window.sums[3] / WindowSums::kCount)};
    // The sample replaces the mean of its own colour, so this comes after the means. (site + 1) /
    // 2 turns the sites 0, 1, 2 and 3 into the channels 0, 1, 1 and 2.
    rgb[(site + 1) / 2] = static_cast<std::uint16_t>(p.S(0, 0));
}

// Constant hue: the sample gives the brightness, the window the colour.
inline void InterpolateFlat(const Pixel& p, int site, const WindowSums& window) {
    constexpr std::int32_t shift = WindowSums::kShift;
    const std::uint32_t own = window.sums[site] >> shift;
    // A site level of zero would make scale divide by zero.
    if (own == 0) return InterpolateDark(p, site, window);
    const std::uint32_t value = p.S(0, 0);
    // Carries the sample over to another colour's level: 1200 at a site that averages 1000, with
    // the other colour at 500, gives 600. Dividing first would truncate that ratio to 0.
    const auto scale = [&](std::uint32_t level) { return value * level / own; };
    RgbSamples& rgb = p.Rgb(0, 0);
    if (site == 0 || site == 3) {
        rgb[site == 0 ? 0 : 2] = static_cast<std::uint16_t>(value);
        rgb[1] = ClampToSample(scale((window.GreenSum() + 1) >> (shift + 1)));
        rgb[site == 0 ? 2 : 0] = ClampToSample(scale(window.sums[3 - site] >> shift));
    } else {
        // The green is the mean of the sample and of its value at the level of the other green
        // site, which evens out a difference between the two: 1000 at a level of 1000, beside a
        // level of 1040, becomes 1020.
        rgb = {ClampToSample(scale(window.sums[0] >> shift)),
               ClampToSample((value + scale(window.sums[3 - site] >> shift)) / 2),
               ClampToSample(scale(window.sums[3] >> shift))};
    }
}

// Green at a red or blue site by a separable cubic on the diagonal lattice of the greens.
inline std::int32_t Cubic45(const Pixel& p) {
    const auto cubic = [](std::int32_t a, std::int32_t b, std::int32_t c, std::int32_t d) {
        // The weights sum to one, so a flat 100 stays (1800 - 200) / 16 = 100.
        return (9 * (b + c) - a - d) / 16;
    };
    const auto line = [&](std::int32_t k) {
        // The four greens of line k have coordinates that sum to 2k - 1, and the cubic gives the
        // value at their middle, (k - 0.5, k - 0.5). Lines -1 to 2 thus yield four evenly spaced
        // values on the other diagonal, with the pixel in their centre.
        return cubic(p.S(k - 2, k + 1), p.S(k - 1, k), p.S(k, k - 1), p.S(k + 1, k - 2));
    };
    // The negative weights can overshoot at an edge, even below zero.
    return ClampToSample(cubic(line(-1), line(0), line(1), line(2)));
}

// For detail that only green sees: green gives the brightness, the window the colour.
inline void InterpolateGradient(const Pixel& p, int site, const WindowSums& window) {
    const std::uint32_t greenLevel = (window.GreenSum() + 1) / 64;
    // greenLevel divides both colours below.
    if (greenLevel == 0) return InterpolateDark(p, site, window);
    const std::uint32_t green = site == 1 || site == 2 ? p.S(0, 0) : Cubic45(p);
    p.Rgb(0, 0) = {ClampToSample(green * (window.sums[0] / 32) / greenLevel),
                   static_cast<std::uint16_t>(green),
                   ClampToSample(green * (window.sums[3] / 32) / greenLevel)};
}

// Whether green varies by more than 20 % of its level, and by 5 % more than both red and blue do.
inline bool IsGradientArea(const WindowSums& window, const CGradientWindow& gradients) {
    struct Ratio {
        Ratio Reduced() const {
            // Halves both parts until neither exceeds 0xFFFF, which keeps their ratio up to
            // rounding: 200000 to 50000 becomes 50000 to 12500. Products of two reduced parts then
            // stay below 2^32.
            return std::max(level, change) > 0xFFFF ? Ratio{level / 2, change / 2}.Reduced() : *this;
        }
        std::int64_t level, change;
    };
    constexpr std::int64_t count = WindowSums::kCount;
    constexpr std::int64_t colorPairs = CGradientWindow::kColorPairs;
    // Multiplying each sum by the other's count replaces two divisions, so change / level is the
    // mean difference over the mean level without rounding.
    const Ratio exactGreen{std::int64_t{window.GreenSum()} * CGradientWindow::kGreenPairs,
                           gradients.Green() * 2 * count};
    // Tested before the reduction, so this limit is exact. A level and change of zero leave here
    // too.
    if (exactGreen.level >= 5 * exactGreen.change) return false;
    const Ratio green = exactGreen.Reduced();
    const Ratio red = Ratio{window.sums[0] * colorPairs, gradients.Red() * count}.Reduced();
    const Ratio blue = Ratio{window.sums[3] * colorPairs, gradients.Blue() * count}.Reduced();
    // Compares change / level by cross-multiplication: green has to beat the colour that varies
    // more.
    const Ratio& color = red.level * blue.change < blue.level * red.change ? red : blue;
    // 51/1024 is just under 5 %. Green varying by 30 % against 20 % passes with its gap of 10
    // points, while 24 % against 20 % does not.
    return green.level * color.level / 1024 * 51 < green.change * color.level - green.level * color.change;
}

// Replaces a bright sample that alone makes its site's variance larger than that of the opposite site.
inline std::int32_t SuppressOutlier(const Pixel& p, int site, const WindowSums& window,
                                    bool oppositeIsTextured) {
    constexpr std::uint32_t count = WindowSums::kCount;
    const std::uint32_t value = p.S(0, 0);
    const std::uint32_t sum = window.sums[site];
    // To go on, a sample must exceed 4000 and stand out from its site's mean: above twice the mean
    // if the opposite site is textured, above four thirds of it otherwise.
    if (value <= 4000 || (oppositeIsTextured ? value * count <= 2 * sum : value * count * 3 / 4 <= sum))
        return value;
    const auto relativeVariance = [](double samples, double total, double squares) {
        // Dividing by the squared mean makes sites of different brightness comparable. A mean of
        // zero counts as no variance.
        const double mean = total / samples;
        return mean > 0 ? (32 * squares - total * mean) / (samples - 1) / (mean * mean) : 0;
    };
    const double opposite = relativeVariance(count, window.sums[3 - site], window.squares[3 - site]);
    // The sample is taken out of the count, the sum and the squares, which leaves the variance its
    // site would have without it.
    const double others =
        relativeVariance(count - 1, sum - value, window.squares[site] - WindowSums::Square(value));
    // Samples two pixels away in a row or column belong to the same site, so their mean can stand
    // in for this one.
    if (!oppositeIsTextured)
        return others < 3 * opposite ? (p.S(0, -2) + p.S(0, 2) + p.S(-2, 0) + p.S(2, 0)) / 4 : value;
    // The replacement stays a third above the mean of the other samples: a mean of 3000 gives
    // 3999.
    return opposite < 0.1 && others < opposite ? ClampToSample(1.333 * (sum - value) / (count - 1)) : value;
}

// Writes only the site's own colour. A green beside much brighter colour is evened out with its diagonals.
inline void WriteTextured(const Pixel& p, int site, std::int32_t value) {
    if (site == 1 || site == 2) {
        const std::int32_t across = (p.S(-1, 0) + p.S(1, 0)) / 2;
        const std::int32_t down = (p.S(0, -1) + p.S(0, 1)) / 2;
        // The diagonals of a green site are green too, and the weights of these three sum to four.
        const std::int32_t diagonals = p.S(-1, -1) + 2 * p.S(1, -1) + p.S(-1, 1);
        const auto [darker, brighter] = std::minmax(across, down);
        // One pair of neighbours must exceed three times the mean diagonal and about four times
        // the other pair. Sample and diagonals then count half each: 120 with a diagonal sum of
        // 400 becomes 110.
        if (brighter > 3 * (diagonals / 4) && brighter / 4 > darker) value = (diagonals + 4 * value) / 8;
    }
    // InterpolateRedBlue reads this channel from the neighbours, so they must have been written
    // before it runs.
    p.Rgb(0, 0)[(site + 1) / 2] = static_cast<std::uint16_t>(value);
}

// Leaves out the smallest: 10, 20 and 60 give 40.
inline std::int32_t MeanOfHighTwo(std::int32_t a, std::int32_t b, std::int32_t c) {
    return (a + b + c - std::min({a, b, c})) / 2;
}
// Leaves out the largest: 10, 20 and 60 give 15.
inline std::int32_t MeanOfLowTwo(std::int32_t a, std::int32_t b, std::int32_t c) {
    return (a + b + c - std::max({a, b, c})) / 2;
}

// Only the neighbour at (dx, dy) is bright: a dark line passes by it, or a bright one ends here.
inline std::int32_t GreenBesideOneBright(const Pixel& p, std::int32_t dx, std::int32_t dy) {
    const std::int32_t bright = p.G(dx, dy);
    const std::int32_t opposite = p.G(-dx, -dy);
    // Swapping dx and dy turns the direction by a right angle, so these are the neighbours on
    // either side of the axis through the bright one.
    const std::int32_t across = (p.G(dy, dx) + p.G(-dy, -dx)) / 2;
    // These greens lie two steps along the perpendicular and one step to either side of it. When
    // this limit and the opposite neighbour are both brighter than across, the pixel is on a dark
    // line and takes the level of that line.
    const std::int32_t beyond = dx == 0 ? std::min({p.G(-2, -1), p.G(-2, 1), std::max(p.S(2, -1), p.S(2, 1))})
                                        : std::min({p.G(-1, -2), p.G(-1, 2), p.G(1, -2), p.G(1, 2)});
    if (across < opposite && across < beyond) return across;
    const std::int32_t green = MeanOfHighTwo(opposite, p.G(dy, dx), p.G(-dy, -dx));
    // A bright line ends here if the neighbours across are below a third of the bright one and the
    // site's own colour drops below half in the three other directions. The bright neighbour then
    // counts for half of the green.
    const bool isLineEnd = 3 * across < bright && std::max({p.S(2 * dy, 2 * dx), p.S(-2 * dy, -2 * dx),
                                                            p.S(-2 * dx, -2 * dy)}) < p.S(0, 0) / 2;
    return isLineEnd ? (bright + green) / 2 : green;
}

// Two adjacent neighbours are bright: a cubic across the corner, unless one of them stands out alone.
inline std::int32_t GreenAtCorner(const Pixel& p, const GreenPattern& pattern) {
    const bool isDown = pattern.bits & GreenPattern::kDown;
    const bool isRight = pattern.bits & GreenPattern::kRight;
    const std::int32_t brightSide = isRight ? pattern.right : pattern.left;
    const std::int32_t darkSide = isRight ? pattern.left : pattern.right;
    const std::int32_t brightEnd = isDown ? pattern.down : pattern.up;
    const std::int32_t darkEnd = isDown ? pattern.up : pattern.down;
    const std::int32_t vertical = (pattern.up + pattern.down) / 2;
    // Strong contrast between the sides and little between the ends means a vertical edge, so the
    // mean is taken along it: sides of 100 and 300 with ends of 100 and 120 give 110.
    if (2 * darkSide < brightSide && 3 * brightEnd < 4 * darkEnd) return vertical;
    if (2 * darkEnd < brightEnd && 3 * brightSide < 4 * darkSide) {
        return isRight && !isDown ? vertical : (pattern.left + pattern.right) / 2;
    }
    // The column two to the right is not interpolated yet.
    if (pattern.IsFallingCorner()) {
        // Each argument is the mean of two greens at one step of the diagonal from upper left to
        // lower right, and the pixel lies midway between the two nearer pairs.
        return pattern.Clamp(Cubic4((pattern.left + pattern.up) / 2, (p.G(-2, -1) + p.G(-1, -2)) / 2,
                                    (pattern.right + pattern.down) / 2, (p.S(2, 1) + p.G(1, 2)) / 2));
    }
    // The same on the diagonal from upper right to lower left.
    return pattern.Clamp(Cubic4((pattern.right + pattern.up) / 2, (p.S(2, -1) + p.G(1, -2)) / 2,
                                (pattern.left + pattern.down) / 2, (p.G(-1, 2) + p.G(-2, 1)) / 2));
}

// Green at a textured red or blue site. Returns false for a stripe, whose direction is not known yet.
inline bool InterpolateGreenEdge(const Pixel& p) {
    const GreenPattern pattern(p.G(0, -1), p.G(0, 1), p.G(-1, 0), p.G(1, 0));
    const auto estimate = [&]() -> std::int32_t {
        switch (pattern.bits) {
            case GreenPattern::kDown:
                return GreenBesideOneBright(p, 0, 1);
            case GreenPattern::kUp:
                return GreenBesideOneBright(p, 0, -1);
            case GreenPattern::kRight:
                return GreenBesideOneBright(p, 1, 0);
            case GreenPattern::kLeft:
                return GreenBesideOneBright(p, -1, 0);
            // With three bright neighbours the dark one is ignored, and so is the brightest.
            case 15 - GreenPattern::kDown:
                return MeanOfLowTwo(pattern.up, pattern.left, pattern.right);
            case 15 - GreenPattern::kUp:
                return MeanOfLowTwo(pattern.down, pattern.left, pattern.right);
            case 15 - GreenPattern::kRight:
                return MeanOfLowTwo(pattern.up, pattern.down, pattern.left);
            case 15 - GreenPattern::kLeft:
                return MeanOfLowTwo(pattern.up, pattern.down, pattern.right);
            default:
                break;
        }
        if (pattern.IsFallingCorner() || pattern.IsRisingCorner()) return GreenAtCorner(p, pattern);
        // Dropping the highest and the lowest neighbour keeps a single odd one from shifting the
        // green.
        const std::int32_t middle = SumOfMiddleTwo(pattern.up, pattern.down, pattern.left, pattern.right) / 2;
        if (!pattern.IsStripe()) return middle;
        const auto green = [&](std::int32_t dx, std::int32_t dy) {
            return dx == 2 ? p.S(dx, dy) : p.G(dx, dy);
        };
        // Pushes the green away from the level of the farther greens: a middle of 100 and an
        // eighth of the far sum of 90 give 110 before the clamp.
        return pattern.Clamp(2 * middle - SumFarGreens(green) / 8);
    };
    // A stripe gets its provisional green as well, since DetectZipper compares the greens of
    // neighbouring pixels.
    p.Rgb(0, 0)[kGreenChannel] = static_cast<std::uint16_t>(estimate());
    return !pattern.IsStripe();
}

// Tells whether the undecided greens of a stripe make a zipper along its row or its column.
inline PixelState DetectZipper(const Pixel& p) {
    const auto areClose = [](std::int32_t a, std::int32_t b) {
        // Close means within an eighth: 100 and 112 are (896 < 900), 100 and 113 are not. Two
        // zeros do not count as close.
        return 8 * std::max(a, b) < 9 * std::min(a, b);
    };
    for (const PixelState zipper : {PixelState::kHorizontalZipper, PixelState::kVerticalZipper}) {
        const auto green = [&](std::int32_t along, std::int32_t across) {
            return zipper == PixelState::kHorizontalZipper ? p.G(along, across) : p.G(across, along);
        };
        // The test reaches two pixels to each side, so the greens there must be written before it
        // runs.
        const std::int32_t first = green(-2, 0);
        const std::int32_t last = green(2, 0);
        if (!IsZigzag(first, green(-1, 0), green(0, 0), green(1, 0), last) ||
            !areClose(green(-1, 0), green(1, 0)) || 4 * std::max(first, last) >= 5 * std::min(first, last)) {
            continue;
        }
        const auto isSmooth = [&](std::int32_t across) {
            return areClose(green(0, across), green(-1, across)) ||
                   areClose(green(0, across), green(1, across));
        };
        // The first direction that shows a zigzag decides: if a line beside it is not smooth, the
        // other direction is not tried.
        return isSmooth(-1) && isSmooth(1) ? zipper : PixelState::kUndecidedGreen;
    }
    return PixelState::kUndecidedGreen;
}

// The missing colours of a textured pixel from the colour ratios of the neighbours that have them.
inline void InterpolateRedBlue(const Pixel& p, std::int32_t column, std::int32_t row, PixelState state) {
    RgbSamples& rgb = p.Rgb(0, 0);
    // The green of a zipper is replaced by the mean of its neighbours along it. This has to
    // precede the lambda below, which captures the green by value.
    if (state == PixelState::kHorizontalZipper)
        rgb[1] = static_cast<std::uint16_t>((p.G(-1, 0) + p.G(1, 0)) / 2);
    if (state == PixelState::kVerticalZipper)
        rgb[1] = static_cast<std::uint16_t>((p.G(0, -1) + p.G(0, 1)) / 2);
    const auto half = [&, green = rgb[1] / 2u](std::int32_t dx, std::int32_t dy,
                                               int channel) -> std::uint32_t {
        const RgbSamples& neighbor = p.Rgb(dx, dy);
        const std::uint32_t color = neighbor[channel] / 2u;
        // Gives half the estimated colour, so that two results add up to a mean. A neighbour with
        // colour 2000 and green 1000 gives 1000 * 600 / 500 = 1200 for a green of 1200, half of
        // 2400. Below 256 the ratio is too coarse, and the test also rules out a zero divisor.
        return neighbor[1] >= 256 ? std::min<std::uint32_t>(color * green / (neighbor[1] / 2u), kSaturated)
                                  : color;
    };
    const int own = OwnChannel(row);
    const int other = OtherChannel(row);
    // A green site has the row's own colour to its left and right and the other colour above and
    // below. A red or blue site finds its missing colour on the four diagonals.
    if (IsGreenSite(column, row)) {
        rgb[own] = ClampToSample(half(-1, 0, own) + half(1, 0, own));
        rgb[other] = ClampToSample(half(0, -1, other) + half(0, 1, other));
    } else {
        rgb[other] = ClampToSample(
            (half(-1, -1, other) + half(1, -1, other) + half(-1, 1, other) + half(1, 1, other)) / 2);
    }
}

}  // namespace band_kernels
