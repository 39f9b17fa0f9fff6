// The arithmetic on a film scanner's white line: three samples for each pixel.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>
#include <vector>

// The mean of each colour over the pixels from `first` up to `end`, as far as the line has them; 0 without
// any.
template <class Sample>
std::array<double, 3> GetColourMeans(std::span<Sample> line, std::int32_t first, std::int32_t end) {
    first = std::max(first, 0);
    end = std::min(end, static_cast<std::int32_t>(line.size() / 3));
    std::array<double, 3> means{};
    for (std::int32_t i = 3 * first; i < 3 * end; ++i) {
        means[i % 3] += line[i];
    }
    for (double& mean : means) {
        mean /= std::max(end - first, 1);
    }
    return means;
}

// The integer mean of so many samples, of any colour, around one.
std::int32_t AverageAround(std::span<const std::uint16_t> samples, std::size_t centre, std::size_t count);

// The mean of each sample's ten brightest values: dust on a white strip that moves past only ever darkens.
class CBrightestLevels {
public:
    explicit CBrightestLevels(std::size_t sampleCount) : m_levels(sampleCount) {}
    void AddLine(std::span<const std::uint16_t> line);
    void GetMeans(std::span<float> means) const;

private:
    std::vector<std::array<std::uint16_t, 10>> m_levels;
};

// A box filter of so many pixels. One and a half of its widths at each end stay as they are.
void SmoothLine(std::span<std::uint16_t> line, std::int32_t width);
// Three pixels wide and in place, so that each pixel's left neighbour is smoothed already.
void SmoothGains(std::span<float> gains);
// Turns white levels into the gains, in ten-thousandths, that bring them to the target. No light gives
// gain 1.
void ConvertToGains(std::span<float> white, float target);
// Corrects such gains when the dark level was still in the white.
void RemoveDark(std::span<float> gains, std::span<const std::int32_t> dark, float target);

// Whether a line of mean levels may show a white sheet: bright, and without a picture's edges. Beside the
// sheet the holder may be seen.
bool IsWhiteSheet(std::span<const float> levels, std::int32_t take);

struct LitEdges {
    std::int32_t left = 0;
    std::int32_t right = 0;
};
// Walks outwards from 50 pixels beside the centre until the green level falls off. The line's pixels begin at
// `first`.
LitEdges FindLitEdges(std::span<const float> white, std::int32_t centre, std::int32_t first);

struct WhiteSmoothness {
    bool isSmooth = true;
    // In ten-thousandths, and the pixel where it lies.
    std::int32_t largestDrop = 0;
    std::int32_t pixel = 0;
};
// Slides two neighbouring windows of so many samples along the line. They must never differ by the larger one
// divided by the ratio, as they do at dirt on the white strip.
WhiteSmoothness MeasureSmoothness(std::span<const float> white, std::size_t window, double ratio);
