/*
 * Averages, smooths and judges lines of interleaved colour samples, and turns white levels into
 * gains. CBrightestLevels collects lines and yields mean levels, ConvertToGains replaces such
 * levels by gains in place, and RemoveDark goes back through the levels to correct the gains.
 * IsWhiteSheet rests on MeasureSmoothness, while FindLitEdges follows the green samples alone.
 * Steps of three samples stay within one colour.
 */
#include "engine/devices/scanner/calibration/white_line.h"

#include <cmath>
#include <numeric>

#include "engine/devices/scanner/calibration/shading.h"
#include "engine/pipeline/lines/sample_levels.h"

std::int32_t AverageAround(std::span<const std::uint16_t> samples, std::size_t centre, std::size_t count) {
    // The window should lie within the samples, because the sum is divided by the full count. A
    // count of 0 is not allowed.
    const std::size_t first = std::min(centre - count / 2, samples.size());
    const auto around = samples.subspan(first, std::min(count, samples.size() - first));
    return std::accumulate(around.begin(), around.end(), 0) / static_cast<std::int32_t>(count);
}

void CBrightestLevels::AddLine(std::span<const std::uint16_t> line) {
    for (std::size_t i = 0; i < m_levels.size(); ++i) {
        // The darkest of them is kept in front.
        auto& kept = m_levels[i];
        // The front value is the one to beat. If it is 10 and 50 arrives, 50 replaces it and then
        // changes places with the new smallest.
        if (line[i] <= kept.front()) continue;
        kept.front() = line[i];
        std::iter_swap(kept.begin(), std::ranges::min_element(kept));
    }
}

void CBrightestLevels::GetMeans(std::span<float> means) const {
    std::ranges::transform(m_levels, means.begin(), [](const auto& kept) {
        // The levels start at 0, so ten lines are needed for a true mean: five lines of 1000 give
        // 500.
        return static_cast<float>(std::accumulate(kept.begin(), kept.end(), 0) * 0.1);
    });
}

void SmoothLine(std::span<std::uint16_t> line, std::int32_t width) {
    // The running sum needs unsmoothed values after their places in the line were overwritten.
    const std::vector<std::uint16_t> source(line.begin(), line.end());
    const std::int32_t border = width + width / 2;
    const auto end = static_cast<std::int32_t>(line.size() / 3) - border;
    if (end <= border) return;
    for (std::int32_t colour = 0; colour < 3; ++colour) {
        const auto at = [&](std::int32_t pixel) -> std::int32_t { return source[3 * pixel + colour]; };
        std::int32_t sum = 0;
        // The first window is centred on the border: with width 5 it covers pixels 5 to 9, and the
        // border is 7.
        for (std::int32_t pixel = width; pixel < 2 * width; ++pixel) {
            sum += at(pixel);
        }
        for (std::int32_t pixel = border; pixel < end; ++pixel) {
            line[3 * pixel + colour] = static_cast<std::uint16_t>(sum / width);
            const std::int32_t leaving = pixel - width / 2;
            sum += at(leaving + width) - at(leaving);
        }
    }
}

void SmoothGains(std::span<float> gains) {
    for (std::size_t i = 3; i + 3 < gains.size(); ++i) {
        gains[i] = (gains[i - 3] + gains[i] + gains[i + 3]) / 3;
    }
}

void ConvertToGains(std::span<float> white, float target) {
    for (float& level : white) {
        level = level > 0 ? target / level * kUnityWhiteGain : kUnityWhiteGain;
    }
}

void RemoveDark(std::span<float> gains, std::span<const std::int32_t> dark, float target) {
    for (std::size_t i = 0; i < gains.size(); ++i) {
        // Turns the gain back into its level before subtracting. With target 8000, twice the unity
        // gain means level 4000; dark 200 leaves 3800, and the gain rises to about 2.1 times
        // unity.
        gains[i] = target / gains[i] * kUnityWhiteGain - dark[i];
    }
    ConvertToGains(gains, target);
}

bool IsWhiteSheet(std::span<const float> levels, std::int32_t take) {
    constexpr float darkestWhite = kMaxLevel / 4.0f;
    // A twentieth of the pixels at each end, in whole pixels: of 8000 pixels, 400 or 1200 samples.
    const std::size_t border = levels.size() / 3 / 20 * 3;
    const std::span<const float> sheet = levels.subspan(border, levels.size() - 2 * border);
    // Single pixels of the sensor may be faulty.
    const auto darkCount = std::ranges::count_if(sheet, [](float level) { return level < darkestWhite; });
    // Less than one percent may be dark, and neighbouring windows may differ by about 12 percent.
    // The window shrinks with the take: 36 samples at 1, 18 at 2.
    return 100 * darkCount < std::ssize(sheet) && MeasureSmoothness(sheet, 36 / take, 8.3).isSmooth;
}

LitEdges FindLitEdges(std::span<const float> white, std::int32_t centre, std::int32_t first) {
    constexpr std::int32_t mostMisses = 10;
    const auto end = static_cast<std::int32_t>(white.size() / 3);
    const double mean = GetColourMeans(white, centre - 50, centre + 50)[1];
    const auto walk = [&](std::int32_t direction, std::int32_t lineEnd) {
        std::int32_t edge = centre + 50 * direction;
        std::int32_t misses = 0;
        double reference = mean;
        for (std::int32_t pixel = edge; pixel > first + 10 && pixel < end - 10; pixel += direction) {
            const float level = white[3 * pixel + 1];
            // The reference sinks until a pixel is accepted, so a slow decline is followed. After
            // a level of 1000, a lasting fall to 450 misses ten times, as the tenth reference is
            // still 459; at 500 the ninth pixel already passes.
            reference *= 0.925;
            if (level < mean / 10) {
                misses = mostMisses;
            } else if (level < reference) {
                ++misses;
            } else if (misses < 3) {
                edge = pixel;
                reference = level;
            } else {
                --misses;
            }
            if (misses >= mostMisses) return edge;
        }
        return lineEnd;
    };
    return {walk(-1, first), walk(1, end)};
}

WhiteSmoothness MeasureSmoothness(std::span<const float> white, std::size_t window, double ratio) {
    const auto sumAt = [&](std::size_t start) {
        return std::accumulate(&white[start], &white[start] + window, 0.0);
    };
    WhiteSmoothness result;
    for (std::size_t start = 0; start + 2 * window <= white.size() && result.isSmooth; start += 3) {
        const double a = sumAt(start);
        const double b = sumAt(start + window);
        const double larger = std::max(a, b);
        // With ratio 8.3, sums of 1000 and 890 pass, as 8.3 times 110 is 913; 1000 and 870 don't.
        // Two dark windows fail too, since 0 isn't greater than 0.
        result.isSmooth = larger > ratio * std::abs(a - b);
        const auto drop = static_cast<std::int32_t>(larger > 0 ? std::abs(a - b) / larger * 10000 : 10000);
        if (drop <= result.largestDrop) continue;
        result.largestDrop = drop;
        result.pixel = static_cast<std::int32_t>((start + window) / 3);
    }
    return result;
}
