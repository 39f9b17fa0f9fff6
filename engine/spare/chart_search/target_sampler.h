// Samples a target of 20 x 12 patches whose place is roughly known.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "engine/rawprocessing/target_finder/target_finder.h"

class CXRect;

class CTargetSampler {
public:
    using Point = CTargetFinder::Point;
    using Sample = CTargetFinder::Sample;
    // Red, green and blue of each patch: from the bottom row up, each from right to left.
    using TargetSamples = std::array<std::array<std::uint16_t, 3>, 240>;

    // Takes a raster that may be drawn into; it is not owned. The filter is a median of three, down and then
    // across, in place.
    void SetRawImage(std::span<std::uint16_t> image, std::int32_t width, std::int32_t height, bool filter);
    // Finds the bright corner patches of a target that about fills the area, samples every patch and marks it
    // with a spot. Null when the target's middle is dark or a corner is missing.
    std::optional<TargetSamples> SampleTargetGrid(const CXRect& area);
    void DrawSpot(Point center);

private:
    std::optional<Point> FindBrightCorner(const Sample& brightest, Point seed, Point outward,
                                          std::int32_t pitch) const;

    std::span<std::uint16_t> m_image;
    std::int32_t m_width = 0;
    std::int32_t m_height = 0;
    CTargetFinder m_finder;
};
