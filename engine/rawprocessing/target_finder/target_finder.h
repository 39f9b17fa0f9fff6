// Recognises a colour chart in a raw mosaic (red at even rows and columns). The caller makes one for each
// search; the samples are not owned.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

class CTargetFinder {
public:
    using Gains = std::array<double, 3>;
    // Red, green of the red rows, green of the blue rows, blue.
    using Sample = std::array<std::uint16_t, 4>;
    struct Point {
        std::int32_t x = 0;
        std::int32_t y = 0;
        bool operator==(const Point&) const = default;
    };
    struct Patch {
        Point center;
        // The distance to the first sample of another colour.
        std::int32_t clearance = 0;
    };

    // The only kind of target that FindNeutralTarget knows.
    static constexpr std::int32_t kChartMode = 1;
    static constexpr std::int32_t kChartSize = 20;

    CTargetFinder() = default;
    CTargetFinder(std::span<const std::uint16_t> raster, std::int32_t columns, std::int32_t rows);

    // True when the point lies on the third patch of the grey row of a 24-patch chart: between a lighter and
    // a darker grey, and next to the red patch. The gains are the white balance and may be null.
    bool FindNeutralTarget(std::int32_t x, std::int32_t y, const Gains* gains, std::int32_t mode,
                           std::int32_t size);

    // The weighted means of the 4 x 4 pixels around the point; null when these leave the raster.
    std::optional<Sample> SampleBayerBlock(Point point) const;
    // Walks away from the edges of the uniform area around the point. Null when the point cannot be sampled,
    // or the area is too large to be a patch.
    std::optional<Patch> CenterOnPatch(Point start);
    // Compares with the sample at the start of the last walk.
    bool IsSimilarToReference(const Sample& sample) const;
    // The centre itself when no point of the circle has any red.
    Point FindReddestOnCircle(Point center, std::int32_t radius) const;

private:
    void SetWeights(const Gains* gains);
    std::optional<Point> FindEdge(Point center) const;
    double MeasureRedness(Point point) const;
    bool HasChartNeighbors(Point grey, Point red, std::int32_t greyLevel) const;

    std::span<const std::uint16_t> m_pRaster;
    std::int32_t m_nColumns = 0;
    std::int32_t m_nRows = 0;
    Sample m_anReference{};
    Gains m_weights{1.0, 1.0, 1.0};
};
