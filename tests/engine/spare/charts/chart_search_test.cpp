/*
 * Checks the searches for a chart of 24 patches and one of 240, and the sampler that reads the
 * larger one, on drawn pictures. A chart gives both the colour of a pixel and the place of a
 * patch, so pictures and expected places come from the same numbers. A picture is rendered as a
 * mosaic or as full RGB and averaged into a grid of cells, on which a search then runs. Patches
 * are detected before their corner points or overlay are asked for. The sampler takes the mosaic
 * itself and draws its marks into it.
 */
#include <gmock/gmock.h>

#include <cmath>
#include <functional>
#include <random>

#include "engine/colour/maths/color_matrix.h"
#include "engine/foundation/geometry/xrect.h"
#include "engine/spare/chart_search/chart_patches.h"
#include "engine/spare/chart_search/chart_tracer.h"
#include "engine/spare/chart_search/target_sampler.h"
#include "tests/support/engine/memory_stream_factory.h"

namespace {

using Color = std::array<int, 3>;
constexpr int kSize = 480;
const CXRect kAll(0, 0, kSize + 1, kSize + 1);

// A chart on a black wall, turned about its middle. Pictures are a little larger than the searched square.
struct Chart {
    static constexpr int kSide = kSize + 2;

    int columns;
    int rows;
    double pitch;
    std::function<Color(int column, int row)> color;
    // The four patches in the middle are one.
    bool hasLargePatch = false;
    // Positive angles turn the chart clockwise in the picture, since y grows downward.
    double degrees = 0;
    ChartPoint middle{kSize / 2, kSize / 2};
    // As a fraction of the pitch.
    double patchSide = 2.0 / 3;

    // The centre of a patch; fractions give places between patches. Column 0 of 6 lies 2.5 pitches
    // from the middle, which is 135 pixels at a pitch of 54.
    ChartPoint PlaceOf(double column, double row) const {
        const double u = (column - (columns - 1) / 2.0) * pitch;
        const double v = (row - (rows - 1) / 2.0) * pitch;
        const double angle = degrees * M_PI / 180;
        return middle + ChartPoint{int(std::lround(u * std::cos(angle) - v * std::sin(angle))),
                                   int(std::lround(u * std::sin(angle) + v * std::cos(angle)))};
    }

    // The inverse of PlaceOf: turns the pixel back and measures in pitches from the middle. The
    // added half samples at the pixel's centre.
    Color At(int x, int y) const {
        const double angle = degrees * M_PI / 180;
        const double dx = (x + 0.5 - middle.x) / pitch;
        const double dy = (y + 0.5 - middle.y) / pitch;
        const double u = dx * std::cos(angle) + dy * std::sin(angle);
        const double v = dy * std::cos(angle) - dx * std::sin(angle);
        // The four middle patches are centred half a pitch from the middle and reach a third
        // further, so 1/2 + 1/3 = 5/6. Testing this first also fills the gaps between them.
        if (hasLargePatch && std::max(std::abs(u), std::abs(v)) < 5.0 / 6) return {50000, 50000, 50000};
        const auto inPatch = [&](double position, int count) {
            // Compares the fraction of the position with the cell's middle: a side of 2/3 covers
            // 1/6 to 5/6 of the cell.
            return position > 0 && position < count &&
                   std::abs(position - int(position) - 0.5) < patchSide / 2;
        };
        if (!inPatch(u + columns / 2.0, columns) || !inPatch(v + rows / 2.0, rows)) return {};
        return color(int(u + columns / 2.0), int(v + rows / 2.0));
    }

    std::vector<std::uint16_t> Render(bool mosaic) const {
        std::vector<std::uint16_t> samples;
        for (int i = 0; i < kSide * kSide; ++i) {
            const Color pixel = At(i % kSide, i / kSide);
            // Red on even rows and columns, blue on odd ones, green elsewhere. i % 2 is the
            // column's parity only while kSide is even.
            if (mosaic) samples.push_back(pixel[i % 2 + i / kSide % 2]);
            if (!mosaic) samples.insert(samples.end(), pixel.begin(), pixel.end());
        }
        return samples;
    }
    // The rendered samples are gone once this returns, so the grid must not refer to them. value()
    // throws if there is no grid.
    CChartGrid RawGrid() const { return CChartGrid::BuildRawCellGrid(Render(true), kSide, kAll).value(); }
    CChartGrid RgbGrid() const {
        return CChartGrid::BuildRGBCellGrid(Render(false), kSide, kAll, {}).value();
    }
};

// Covers 324 by 216 pixels before it is turned, and by default lies off the middle of the searched
// square.
Chart SmallChart(double degrees, ChartPoint middle = {250, 230}) {
    // Static, because the returned chart's function still reads it after this one has ended.
    static constexpr Color kColors[4][6] = {
        {{17, 9, 6}, {54, 30, 22}, {12, 19, 34}, {10, 15, 5}, {23, 22, 44}, {13, 51, 40}},
        {{67, 21, 3}, {8, 10, 38}, {53, 10, 12}, {11, 5, 15}, {34, 50, 5}, {74, 37, 3}},
        {{4, 5, 30}, {6, 30, 7}, {43, 3, 4}, {80, 57, 1}, {50, 9, 30}, {1, 24, 36}},
        {{90, 90, 89}, {58, 58, 58}, {35, 35, 35}, {19, 19, 19}, {9, 9, 9}, {3, 3, 3}}};
    const auto color = [](int column, int row) {
        const auto [red, green, blue] = kColors[row][column];
        // The brightest entry, 90, becomes 54000, which leaves room in 16 bits for the flare that
        // one test adds.
        return Color{600 * red, 600 * green, 600 * blue};
    };
    return {6, 4, 54, color, false, degrees, middle};
}

// Brown patches, a ring of greys around the white middle, and the landmarks that the searches go by.
Chart LargeChart(double degrees) {
    const auto color = [](int column, int row) -> Color {
        // Has to come before the ring, which includes this place. The four bright border patches
        // look the same after a half turn, while this one would land on a 9000 grey, so it tells
        // the two directions apart.
        if (column == 8 && row == 4) return {30000, 30000, 30000};
        if (column >= 8 && column <= 11 && row >= 4 && row <= 7) return {9000, 9000, 9000};
        if ((column == 4 || column == 15) && (row == 0 || row == 11)) return {28000, 28000, 28000};
        if (column == 12 && row == 4) return {30000, 26000, 2000};
        if (column == 7 && row == 8) return {3000, 9000, 20000};
        return {14000 + 100 * column, 7000 + 100 * row, 4000};
    };
    // 20 columns of 24 pixels are 480, the full side of the searched square, so the chart has to
    // stay centred.
    return {20, 12, 24, color, true, degrees};
}

MATCHER_P2(IsNear, place, pixels, "is near " + std::to_string(place.x) + ", " + std::to_string(place.y)) {
    *result_listener << arg.x << ", " << arg.y;
    return (arg - place).Length() <= pixels;
}

TEST(ChartGrid, AveragesEachFilterColourAndDumpsTheCells) {
    MemoryStreamFactory files;
    std::vector<std::uint16_t> mosaic(200 * 20);
    for (int i = 0; i < 200 * 20; ++i)
        mosaic[i] = std::array{500, 1000, 100}[i % 2 + i / 200 % 2];
    // The origin moves from (5, 3) to the even (4, 2), where a red sample lies. The bottom of 99
    // is far beyond the 20 rows there are.
    const auto grid = CChartGrid::BuildRawCellGrid(mosaic, 200, {5, 3, 175, 99});
    ASSERT_TRUE(grid);
    EXPECT_EQ(grid->GetCellSize(), 3);
    EXPECT_EQ(grid->GetOrigin(), (ChartPoint{4, 2}));
    EXPECT_THAT(grid->GetMeanColor(), testing::ElementsAre(500, 1000, 100));
    // The brightest channel becomes 255 and the others follow in proportion, cut to whole numbers:
    // 500 gives 127 and 100 gives 25.
    EXPECT_THAT(grid->MakeDump(), testing::StartsWith("\x7F\xFF\x19"));
    // Three bytes for each of 56 by 5 cells. At 3 pixels a cell that is 168 by 15 pixels, which
    // fits the clipped area.
    EXPECT_EQ(files.files.at("TargetFinder.raw")->GetSize(), 56 * 5 * 3);
    // All of its rows exist, but an area 89 pixels wide yields no grid.
    EXPECT_FALSE(CChartGrid::BuildRawCellGrid(mosaic, 200, {0, 0, 89, 20}));
}

TEST(ChartGrid, ColoursAreRelativeToTheMiddleAndGoThroughTheMatrix) {
    std::vector<std::uint16_t> rgb(3 * 40 * 30);
    // An all-black picture yields no grid.
    EXPECT_FALSE(CChartGrid::BuildRGBCellGrid(rgb, 40, kAll, {}));
    for (std::size_t i = 0; i < rgb.size(); ++i)
        rgb[i] = 1000 * (1 + i % 3);
    // Divided by the middle's 2000, the colour is 0.5, 1, 1.5. The matrix is given row by row: 0.5
    // + 1.5 = 2, 3 * 1 = 3 and -1.5, so negative results are kept.
    const auto grid = CChartGrid::BuildRGBCellGrid(rgb, 40, kAll, {1, 0, 1, 0, 3, 0, 0, 0, -1});
    EXPECT_THAT(grid.value().At({7, 9}), testing::ElementsAre(2, 3, -1.5));
}

TEST(ChartSearch, BothSearchesFindTheSmallChartInItsRotations) {
    for (const double degrees : {0.0, 90.0, 180.0, 270.0, 6.0}) {
        SCOPED_TRACE(degrees);
        const Chart chart = SmallChart(degrees);
        const CChartGrid raw = chart.RawGrid();
        CChartPatches patches(raw);
        EXPECT_EQ(patches.DetectPatches(), ChartKind::kSmall);
        // The corners follow the chart and not the picture, so the rotation must be recognised
        // too. 14 pixels is less than the 18 from a patch's centre to its edge.
        EXPECT_THAT(patches.ChartPointsToPixels(),
                    testing::ElementsAre(IsNear(chart.PlaceOf(0, 0), 14), IsNear(chart.PlaceOf(5, 0), 14),
                                         IsNear(chart.PlaceOf(5, 3), 14), IsNear(chart.PlaceOf(0, 3), 14)));
        const CChartGrid rgb = chart.RgbGrid();
        // These points are indexed by row, then column.
        const auto points = CChartTracer(rgb).LocateChart24();
        ASSERT_TRUE(points);
        for (int i = 0; i < 24; ++i)
            EXPECT_THAT((*points)[i / 6][i % 6], IsNear(chart.PlaceOf(i % 6, i / 6), 10)) << i;
    }
}

// Nearer to the middle than the chart lie three patches of its colours, but the red one is much smaller.
TEST(ChartSearch, PatchesOfUnequalSizeAreNoChart) {
    const Chart chart = SmallChart(0, {250, 360});
    std::vector<std::uint16_t> picture = chart.Render(false);
    const auto paint = [&](ChartPoint middle, int side, const Color& color) {
        for (int i = 0; i < side * side; ++i) {
            const int x = middle.x - side / 2 + i % side;
            const int y = middle.y - side / 2 + i / side;
            std::ranges::copy(color, &picture[3 * (y * Chart::kSide + x)]);
        }
    };
    // Yellow, with red to its left and purple above it, as in the chart. This yellow is 100 pixels
    // from the middle of the searched square, the real one about 147.
    paint({240, 140}, 56, {48000, 34000, 600});
    paint({180, 140}, 8, {26000, 1800, 2400});
    paint({240, 80}, 48, {6600, 3000, 9000});
    const CChartGrid grid = CChartGrid::BuildRGBCellGrid(picture, Chart::kSide, kAll, {}).value();
    const auto points = CChartTracer(grid).LocateChart24();
    ASSERT_TRUE(points);
    // The real yellow patch, near (277, 387), and not the painted one at (240, 140).
    EXPECT_THAT((*points)[2][3], IsNear(chart.PlaceOf(3, 2), 10));
}

// A frame that is not quite black falls into hundreds of small patches, which only the second pass drops.
TEST(ChartSearch, FindsASmallChartWithFlareAndNoiseThatFillsTheArea) {
    for (const int degrees : {0, 90, 180, 270}) {
        SCOPED_TRACE(degrees);
        Chart chart = SmallChart(degrees, {240, 240});
        // Patches of about 45 pixels leave gaps of only 9.
        chart.patchSide = 0.84;
        std::vector<std::uint16_t> mosaic = chart.Render(true);
        // Starts from the default seed, so each run and each rotation gets the same noise.
        std::minstd_rand random;
        for (std::uint16_t& sample : mosaic)
            sample += 800 + random() % 200;
        // Exactly the chart's 324 by 216 pixels, upright for the odd quarter turns.
        const CXRect area = degrees % 180 ? CXRect(132, 78, 348, 402) : CXRect(78, 132, 402, 348);
        const CChartGrid grid = CChartGrid::BuildRawCellGrid(mosaic, Chart::kSide, area).value();
        CChartPatches patches(grid);
        EXPECT_EQ(patches.DetectPatches(), ChartKind::kSmall);
        EXPECT_EQ(patches.GetPatches().size(), 24);
        EXPECT_THAT(patches.ChartPointsToPixels(),
                    testing::ElementsAre(IsNear(chart.PlaceOf(0, 0), 8), IsNear(chart.PlaceOf(5, 0), 8),
                                         IsNear(chart.PlaceOf(5, 3), 8), IsNear(chart.PlaceOf(0, 3), 8)));
    }
}

TEST(ChartSearch, BothSearchesFindTheLargeChartInItsRotations) {
    for (const double degrees : {0.0, 90.0, 180.0, 270.0}) {
        SCOPED_TRACE(degrees);
        const Chart chart = LargeChart(degrees);
        const CChartGrid raw = chart.RawGrid();
        CChartPatches patches(raw);
        EXPECT_EQ(patches.DetectPatches(), ChartKind::kLarge);
        // The bright border patches, eleven apart, pushed outward by a quarter and a third of that.
        EXPECT_THAT(
            patches.ChartPointsToPixels(),
            testing::ElementsAre(IsNear(chart.PlaceOf(1.25, 0), 5), IsNear(chart.PlaceOf(18.67, 0), 5),
                                 IsNear(chart.PlaceOf(17.75, 11), 5), IsNear(chart.PlaceOf(0.33, 11), 5)));
        const CChartGrid rgb = chart.RgbGrid();
        // Unlike the 24 points, these are indexed by column, then row.
        const auto points = CChartTracer(rgb).LocateChart240();
        ASSERT_TRUE(points);
        for (int i = 0; i < 240; ++i)
            ASSERT_THAT((*points)[i / 12][i % 12], IsNear(chart.PlaceOf(i / 12, i % 12), 6)) << i;
    }
}

TEST(ChartSearch, FindsNothingOnAWallOrInAChartThatIsCutOff) {
    // One patch of 667 pixels, which covers the whole picture.
    const Chart wall{1, 1, 1000, [](int, int) { return Color{9000, 9000, 9000}; }};
    // The small chart reaches 162 pixels to each side and 108 up and down, so these middles push
    // it over the right, left and top edges.
    for (const Chart& chart :
         {wall, SmallChart(0, {400, 230}), SmallChart(0, {90, 230}), SmallChart(0, {240, 40})}) {
        const CChartGrid raw = chart.RawGrid();
        EXPECT_EQ(CChartPatches(raw).DetectPatches(), ChartKind::kNone);
        const CChartGrid rgb = chart.RgbGrid();
        EXPECT_FALSE(CChartTracer(rgb).LocateChart24());
        EXPECT_FALSE(CChartTracer(rgb).LocateChart240());
    }
}

TEST(ChartSearch, GrowthMeasuresAPatchFromAnyPlaceInIt) {
    // The yellow patch is centred on 241 + 27 = 268 and reaches 18 pixels each way, from 250 to
    // 286. In cells of 4 pixels that is 62.5 to 71.5, a side of 9. The start is deliberately not
    // its centre.
    const CChartGrid grid = SmallChart(0, {241, 241}).RgbGrid();
    // Yellow covers the cells 62.5 to 71.5, and the probes that fail lie outside of them.
    const CChartTracer::Region region = CChartTracer(grid).GrowWhileBright(1, {65, 69});
    EXPECT_EQ(region.center, (ChartPoint{66, 66}));
    EXPECT_EQ(region.side, 9);
}

TEST(ChartSearch, OverlayOutlinesThePatchesAndStaysInThePicture) {
    const CChartGrid grid = LargeChart(0).RawGrid();
    CChartPatches patches(grid);
    patches.DetectPatches();
    // With 300 rows the image ends above the chart's lower patches, which reach down to row 384,
    // so the overlay has to be clipped.
    std::vector<std::uint16_t> image(kSize * 300, 777);
    patches.DrawPatchOverlay(image, kSize);
    // The white patch spans 220 to 260 both ways; the index is row * width + column.
    EXPECT_EQ(image[220 * kSize + 230], 0) << "the white patch's outline";
    EXPECT_EQ(image[225 * kSize + 225], 0) << "its diagonal";
    EXPECT_EQ(image[225 * kSize + 240], 777);
    EXPECT_EQ(image[233 * kSize + 227], 65535) << "its number's box";
}

TEST(TargetSampler, SamplesEveryPatchFromTheBottomRight) {
    const auto color = [](int column, int row) -> Color {
        // Bright are columns 0 and 18 of the top row and 1 and 19 of the bottom row, so two of
        // them are the chart's outer corners.
        const bool bright = (row == 0 && column % 18 == 0) || (row == 11 && column % 18 == 1);
        return bright ? Color{45000, 46000, 47000} : Color{1000 + 100 * column, 2000 + 100 * row, 3000};
    };
    const Chart chart{20, 12, 22, color, true};
    std::vector<std::uint16_t> mosaic = chart.Render(true);
    CTargetSampler sampler;
    sampler.SetRawImage(mosaic, Chart::kSide, Chart::kSide, false);
    EXPECT_FALSE(sampler.SampleTargetGrid({0, 0, 100, 60})) << "a dark middle";
    // The same white middle as in the area below, but its corners lie far inside the chart.
    EXPECT_FALSE(sampler.SampleTargetGrid({140, 180, 340, 300})) << "no corners";
    const auto samples = sampler.SampleTargetGrid({24, 104, 464, 376});
    ASSERT_TRUE(samples);
    for (int i = 0; i < 240; ++i) {
        // Sample 0 is column 19 of row 11, sample 19 is column 0 of that row, and sample 20 starts
        // the row above.
        const ChartPoint place = chart.PlaceOf(19 - i % 20, 11 - i / 20);
        ASSERT_THAT((*samples)[i], testing::ElementsAreArray(chart.At(place.x, place.y))) << i;
        // The sampler has marked the caller's mosaic, so the expected colours come from the chart
        // and not from the samples. 8 pixels to the right is just outside the patch, which reaches
        // 7.3.
        EXPECT_EQ(mosaic[place.y * Chart::kSide + place.x], 0);
        EXPECT_EQ(mosaic[place.y * Chart::kSide + place.x + 8], 65535);
    }
}

TEST(TargetSampler, FilterRemovesSpikesAndShortLinesButNotAtTheBorder) {
    std::vector<std::uint16_t> image(12 * 12, 100);
    // A border sample, a lone spike, and two samples in one column two rows apart, which are
    // neighbours of the same filter colour.
    image[1] = image[5 * 12 + 3] = image[4 * 12 + 6] = image[6 * 12 + 6] = 900;
    // The filter works on the caller's image, since the sampler itself is gone after this line.
    CTargetSampler().SetRawImage(image, 12, 12, true);
    EXPECT_EQ(image[1], 900);
    // 143 of 144 samples are 100, so the border spike is the only one left.
    EXPECT_EQ(std::ranges::count(image, 100), 143);
}

}  // namespace
