/*
 * Judges the optics from raw pixels of three channels each. Sharpness turns differences between
 * neighbours into a number per channel, and FindFocusPeak looks in a sweep of such numbers for a
 * steep rise above both sides. MeasureTargetPeriod takes a single line: FindRuns splits its red
 * channel into dark, medium and bright stretches, FindTargetPattern finds a bar or marks among
 * them, and their size or distance gives the scale.
 */
#include "engine/devices/scanner/optics/focus_target.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "common/saturate.h"

namespace {

LevelRange FindLevelRange(std::span<const std::uint16_t> pixels) {
    // The minimum starts at 16384 and so never comes out higher. Without pixels it stays above the
    // maximum, and Sharpness sees a negative contrast.
    LevelRange range{{16384, 16384, 16384}, {0, 0, 0}};
    for (std::size_t i = 0; i < pixels.size(); ++i) {
        range.minimum[i % 3] = std::min(range.minimum[i % 3], pixels[i]);
        range.maximum[i % 3] = std::max(range.maximum[i % 3], pixels[i]);
    }
    return range;
}

enum class Shade { kDark, kMedium, kBright };

struct Run {
    Shade shade;
    std::int32_t start;
    std::int32_t length;
};

// The red channel's runs of more than 15 pixels, away from the line's ends. A run survives two medium pixels.
std::vector<Run> FindRuns(std::span<const std::uint16_t> line) {
    constexpr std::int32_t border = 100;
    const auto end = static_cast<std::int32_t>(line.size() / 3) - border;
    if (end <= border) return {};
    const LevelRange range = FindLevelRange(line.subspan(3 * border, 3 * (end - border)));
    std::int64_t sum = 0;
    for (std::int32_t x = border; x < end; ++x) {
        sum += line[3 * x];
    }
    const std::int64_t mean = sum / (end - border);
    const auto classify = [&](std::int32_t x) {
        // The limits lie halfway between the mean and either extreme: with a minimum of 1000, a
        // mean of 5000 and a maximum of 13000, dark is below 3000 and bright above 9000.
        if (line[3 * x] < (range.minimum[0] + mean) / 2) return Shade::kDark;
        return line[3 * x] > (mean + range.maximum[0]) / 2 ? Shade::kBright : Shade::kMedium;
    };

    std::vector<Run> runs;
    for (std::int32_t start = border; start < end;) {
        const Shade shade = classify(start);
        std::int32_t last = start;
        // With the last match at 10, one at 13 still joins across medium pixels 11 and 12. A dark
        // or bright pixel of another shade ends the run at once.
        for (std::int32_t x = start + 1; x < end && x - last <= 3; ++x) {
            const Shade next = classify(x);
            if (next == shade) last = x;
            if (next != shade && next != Shade::kMedium) break;
        }
        if (last + 1 - start > 15) runs.push_back({shade, start, last + 1 - start});
        start = last + 1;
    }
    return runs;
}

struct TargetPattern {
    std::optional<Run> bar;
    // Where each mark starts.
    std::vector<std::int32_t> marks;
};

// Looks at three successive runs at a time. Bright, dark, bright is the bar and ends the search;
// dark, bright, dark is a mark, of which five are enough. A long medium run in between spoils
// either pattern.
TargetPattern FindTargetPattern(std::span<const std::uint16_t> line, const TargetSearch& search) {
    constexpr std::size_t mostMarks = 5;
    const double barLimit = search.expectedResolution * 0.2952756;
    const double markLimit = search.expectedResolution * 0.0196850 * 5 / 3;
    const std::vector<Run> runs = FindRuns(line);
    TargetPattern pattern;
    for (std::size_t i = 0; i + 3 <= runs.size() && pattern.marks.size() < mostMarks; ++i) {
        const Run& middle = runs[i + 1];
        const Shade outer = runs[i].shade;
        const std::int32_t widestOuter = std::max(runs[i].length, runs[i + 2].length);
        if (outer != runs[i + 2].shade) continue;
        if (outer == Shade::kBright && middle.shade == Shade::kDark && middle.length < barLimit &&
            widestOuter < barLimit * 5 / 3) {
            pattern.bar = middle;
            break;
        }
        if (outer == Shade::kDark && middle.shade == Shade::kBright && !search.onFlatbed &&
            std::max(widestOuter, middle.length) < markLimit) {
            pattern.marks.push_back(runs[i].start);
            // With the loop's own step this passes all three runs, so none counts for two marks.
            i += 2;
        }
    }
    return pattern;
}

// Takes a copy because nth_element reorders it. Of an even count it returns the upper middle
// value, the third of four. There must be at least one value.
std::int64_t GetMedian(std::vector<std::int64_t> values) {
    const auto middle = values.begin() + std::ssize(values) / 2;
    std::ranges::nth_element(values, middle);
    return *middle;
}

}  // namespace

std::array<std::int32_t, 4> Sharpness(std::span<const std::uint16_t> pixels, float opticResolution,
                                      std::optional<LevelRange> range) {
    // Differences below this many levels are noise.
    constexpr std::int32_t quantum = 64;
    if (!range) range = FindLevelRange(pixels);
    std::array<std::int64_t, 3> sums{};
    for (std::size_t i = 0; i + 3 < pixels.size(); i += 3) {
        for (std::size_t colour = 0; colour < 3; ++colour) {
            // The integer division drops small differences: 63 levels become 0 and 130 become 2.
            const std::int64_t difference = (pixels[i + colour] - pixels[i + colour + 3]) / quantum;
            sums[colour] += difference * difference;
        }
    }
    const double unit =
        static_cast<double>(pixels.size() / 3) / (quantum * quantum * 4096.0 * opticResolution);
    std::array<std::int32_t, 4> result{};
    for (std::size_t colour = 0; colour < 3; ++colour) {
        const double contrast = range->maximum[colour] - range->minimum[colour];
        if (contrast > 0) result[colour] = SaturateToInt(sums[colour] / (unit * contrast * contrast));
    }
    // The sum is cut to a whole number after red and again after green: 100, 50 and 30 give 29,
    // then 58, then 61.42.
    result[3] =
        SaturateToInt(std::trunc(std::trunc(result[0] * 0.299) + result[1] * 0.587) + result[2] * 0.114);
    return result;
}

std::optional<std::int32_t> FindFocusPeak(std::span<const std::int32_t> sharpness) {
    // The highest of some hundred values that are only noise reaches seven at most.
    constexpr std::int64_t clearPeak = 15;
    constexpr std::ptrdiff_t reach = 2;
    // The lines on either side that a peak is compared with.
    constexpr std::ptrdiff_t nearest = 6, farthest = 20;
    const std::ptrdiff_t end = std::ssize(sharpness) - reach;
    if (end <= reach) return std::nullopt;

    // For each line, the lowest level from either end up to it. A single line is noise.
    std::vector<std::int64_t> fromStart, fromEnd;
    const auto follow = [&](std::vector<std::int64_t>& lowest, std::ptrdiff_t line) {
        const std::int64_t level = GetMedian({&sharpness[line - reach], &sharpness[line] + reach + 1});
        lowest.push_back(lowest.empty() ? level : std::min(lowest.back(), level));
    };
    for (std::ptrdiff_t line = reach; line < end; ++line) {
        follow(fromStart, line);
        follow(fromEnd, end - 1 + reach - line);
    }
    // It was collected from the end backwards; once reversed, the same index means the same line
    // in both lists.
    std::ranges::reverse(fromEnd);

    std::vector<std::int64_t> changes;
    for (std::size_t i = 1; i < sharpness.size(); ++i) {
        changes.push_back(std::abs(std::int64_t{sharpness[i]} - sharpness[i - 1]));
    }
    // The median step between lines measures the noise, and the few steep steps of a peak hardly
    // move it. With a median of 4 a peak must stand out by more than 60.
    const std::int64_t clearRise = clearPeak * std::max<std::int64_t>(GetMedian(std::move(changes)), 1);

    // Film that is far out of focus has little contrast, and its noise may make a broad hill that is as high
    // as the focus. But only the focus rises steeply, so clear peaks are compared with the lines close by.
    const auto getLevel = [&](std::ptrdiff_t first, std::ptrdiff_t last) {
        const auto begin = sharpness.begin();
        return GetMedian(
            {begin + std::max<std::ptrdiff_t>(first, 0), begin + std::min(last + 1, std::ssize(sharpness))});
    };
    std::ptrdiff_t peak = 0;
    std::int64_t height = 0;
    // These bounds leave at least one line in each window of getLevel, whose median needs it. A
    // sweep of fewer than 13 lines therefore has no peak.
    for (std::ptrdiff_t line = nearest; line < std::ssize(sharpness) - nearest; ++line) {
        const std::int64_t level = std::min(sharpness[line - reach], sharpness[line + reach]);
        // The higher of the two minima demands a descent on both sides: on a slope that the sweep
        // cuts off, one of them is about as high as the line itself.
        if (level - std::max(fromStart[line - reach], fromEnd[line - reach]) <= clearRise) continue;
        const std::int64_t top =
            (std::int64_t{sharpness[line - 1]} + sharpness[line] + sharpness[line + 1]) / 3;
        const std::int64_t rise = top - std::max(getLevel(line - farthest, line - nearest),
                                                 getLevel(line + nearest, line + farthest));
        if (rise > height) peak = line, height = rise;
    }
    if (height == 0) return std::nullopt;
    const auto sharpest = std::ranges::max_element(sharpness.subspan(peak - reach, 2 * reach + 1));
    return static_cast<std::int32_t>(&*sharpest - sharpness.data());
}

TargetMeasure MeasureTargetPeriod(std::span<const std::uint16_t> line, const TargetSearch& search) {
    const TargetPattern pattern = FindTargetPattern(line, search);
    if (pattern.bar) return {pattern.bar->length, pattern.bar->start};
    if (pattern.marks.size() < 2) return {};

    // One or two marks between the first ones may have been missed.
    std::int32_t pixelsPerInch = 2 * (pattern.marks[1] - pattern.marks[0]);
    const double ratio = pixelsPerInch / search.expectedResolution;
    // With 3000 expected, first marks 3000 pixels apart give 6000, a ratio of 2: one mark was
    // missed, and the value is halved. From 2.4 on, two were missed.
    if (ratio > 1.6 && ratio < 3.6) pixelsPerInch /= ratio < 2.4 ? 2 : 3;
    const auto distance = [&](std::int32_t mark) { return std::abs(mark - search.sensorCentre); };
    return {SaturateToInt(pixelsPerInch * 0.3937), std::ranges::min(pattern.marks, {}, distance)};
}
