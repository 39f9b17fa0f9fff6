/*
 * Tests a filter that takes a picture line by line, sharpens it and blurs the noise in its colors.
 * The filter needs lines below the current one, so its output lags behind by a number of delay
 * lines, and the helper Filter feeds the last line again until the rest has come out. The fixture
 * supplies the image and its correction, and the tests change the correction before they build a
 * filter or call Setup. Several tests compare the output with the tables for kernels, amounts and
 * noise that are tested here as well.
 */
#include "engine/pipeline/filters/sharpen_and_blur.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <random>

#include "tests/engine/pipeline/image_fixture.h"

namespace {

using testing::Each;
using testing::ElementsAre;
using Line = std::vector<std::uint16_t>;
using Picture = std::vector<Line>;

// Expects at least one line, as it takes the width from the first and repeats the last.
Picture Filter(CSharpenAndBlur& filter, const Picture& picture) {
    Picture output;
    Line line(picture[0].size());
    const auto take = [&](const Line& source) {
        // ProcessLine returns false while the filter is still collecting lines, and then there is
        // no output to keep.
        if (filter.ProcessLine(source.data(), line.data())) output.push_back(line);
    };
    for (const Line& source : picture) {
        take(source);
    }
    // A picture of 3 lines with a delay of 4 takes 7 calls to give its 3 lines. Repeating the last
    // line also continues the lower edge of the picture.
    for (std::int32_t i = 0; i < filter.GetDelayLines(); ++i) {
        take(picture.back());
    }
    return output;
}

// Puts each level three times, for red, green and blue, so sample 3 * x is the red of pixel x.
Line MakeGray(const std::vector<std::uint16_t>& levels) {
    Line line;
    for (const std::uint16_t level : levels) {
        line.insert(line.end(), 3, level);
    }
    return line;
}

struct SharpenTest : testing::Test {
    TestImage image{8, 8};

    SharpenTest() {
        image.correction.SetApplyUSM(true);
        // Only what a test sets itself counts.
        image.correction.SetSourceKind(kSourceFile);
        image.PrepareCorrections();
    }
    // The filter gets pointers to the fixture's image and correction, so it must not outlive the
    // test. A strength below 1 is that of a picture shown smaller.
    CSharpenAndBlur MakeFilter(std::int32_t width, float strength = 1) {
        return {&image.colors, width, &image.correction, &image, 0, strength};
    }
};

// The dark limit spares the noisy end of the scale, which for a negative is the light one of the picture.
TEST_F(SharpenTest, SparesTheDenseEndOfTheFilm) {
    image.correction.SetUSMAmount(200);
    // One step of the limit is 64 levels, so 60 stands for level 3840. Levels 1000 and 1400 lie
    // below it. For a negative the scale is turned round, so 14500 counts as 1883 and is spared
    // instead.
    image.correction.SetUSMDarkLimit(60);
    const auto stepOfEdge = [&](FilmType film, std::uint16_t level) {
        image.correction.SetFilmType(film);
        CSharpenAndBlur filter = MakeFilter(4);
        const auto brighter = static_cast<std::uint16_t>(level + 400);
        const Picture output = Filter(filter, Picture(4, MakeGray({level, level, brighter, brighter})));
        // Red of pixel 2 minus red of pixel 1 is the step across the edge: 400 in the source, and
        // more the stronger the sharpening is.
        return output[1][6] - output[1][3];
    };
    EXPECT_GT(stepOfEdge(kFilmPositive, 14500), stepOfEdge(kFilmPositive, 1000) + 200);
    EXPECT_GT(stepOfEdge(kFilmColorNegative, 1000), stepOfEdge(kFilmColorNegative, 14500) + 200);
}

// A picture that is shown smaller is sharpened with a smaller radius, but not in the same measure.
TEST_F(SharpenTest, ReducesTheRadiusWithTheStrength) {
    image.correction.SetUSMAmount(200);
    const auto sharpen = [&](float strength, std::int16_t radius) {
        image.correction.SetUSMRadius(radius);
        CSharpenAndBlur filter = MakeFilter(12, strength);
        Line line = MakeGray({6000, 6000, 6000, 6000, 6000, 6000, 9000, 9000, 9000, 9000, 9000, 9000});
        return Filter(filter, Picture(10, line))[5];
    };
    // Radii are in tenths. Half the strength takes 40 to 20, but a quarter takes it to 15 and not
    // 10, and takes 10 to 5 and not 2.5. The last check proves that radii this close can be told
    // apart in the output.
    EXPECT_EQ(sharpen(0.5f, 40), sharpen(1, 20));
    EXPECT_EQ(sharpen(0.25f, 40), sharpen(1, 15));
    EXPECT_EQ(sharpen(0.25f, 10), sharpen(1, 5));
    EXPECT_NE(sharpen(1, 15), sharpen(1, 10));
}

TEST_F(SharpenTest, SparesWhatIsDarkerThanTheShadowPoint) {
    image.correction.SetUSMAmount(200);
    // With no dark limit, whatever the second step loses comes from the shadow points of 8192,
    // which lie above both 1000 and 1400.
    image.correction.SetUSMDarkLimit(0);
    const auto stepOfEdge = [&] {
        CSharpenAndBlur filter = MakeFilter(4);
        const Picture output = Filter(filter, Picture(4, MakeGray({1000, 1000, 1400, 1400})));
        return output[1][6] - output[1][3];
    };
    const std::int32_t usual = stepOfEdge();
    for (std::int32_t channel = 1; channel <= 3; ++channel) {
        image.correction.SetShadow(channel, 8192);
    }
    EXPECT_LT(stepOfEdge(), usual - 100);
}

TEST(SharpeningTablesTest, KernelsGrowWithTheRadius) {
    // The weight of a neighbour is 10000 * exp(-1) = 3678.8, cut off. A sigma of zero leaves the
    // centre alone, yet three weights remain.
    EXPECT_THAT(MakeSharpeningKernels(1.0f, 0).sharp.weights, ElementsAre(3678, 10000, 3678));
    EXPECT_THAT(MakeSharpeningKernels(0, 0).sharp.weights, ElementsAre(0, 10000, 0));
    struct {
        float sigma;
        std::int32_t radius;
    } const cases[] = {{1.3f, 1}, {1.4f, 2}, {1.9f, 2}, {2.0f, 3}, {2.6f, 3}, {2.7f, 4}, {50, 4}};
    // The number of neighbours on each side grows with sigma and ends at 4, even for a sigma of
    // 50.
    for (const auto& c : cases) {
        EXPECT_EQ(MakeSharpeningKernels(c.sigma, 0).radius, c.radius) << c.sigma;
        // A wide blur widens both, and their sums are alike.
        const SharpeningKernels kernels = MakeSharpeningKernels(0.5f, c.sigma);
        EXPECT_EQ(kernels.radius, c.radius);
        EXPECT_NEAR(kernels.sharp.total, kernels.blur.total, kernels.blur.total / 100);
        // The sharp kernel is concentrated in its centre, so matching the sum of a wide blur puts
        // nearly all of it into this weight, which has to stay within 16 unsigned bits.
        EXPECT_LE(kernels.sharp.weights[kernels.radius], 65500);
    }
}

TEST(SharpeningTablesTest, AmountsSpareTheShadows) {
    const std::vector<std::int16_t> amounts = MakeSharpeningAmounts(200, 640, false);
    // An amount is a percentage of the difference between a level and its blurred level. At -100
    // the result is level - (level - blurred), which is the blurred level itself, so the deepest
    // shadows are smoothed instead of sharpened.
    EXPECT_EQ(amounts[0], -100);
    EXPECT_EQ(amounts[640], 0);
    EXPECT_NEAR(amounts[16383], 200, 1);
    std::vector<std::int16_t> mirrored = MakeSharpeningAmounts(200, 640, true);
    std::reverse(mirrored.begin(), mirrored.end());
    EXPECT_EQ(mirrored, amounts);
    // A negative amount blurs the whole scale alike, so neither the limit nor the direction
    // changes it.
    EXPECT_THAT(MakeSharpeningAmounts(-30, 640, true), Each(-30));
    // Limits at the ends divide nothing by zero.
    EXPECT_EQ(MakeSharpeningAmounts(200, 0, false).size(), 16384u);
    EXPECT_EQ(MakeSharpeningAmounts(200, 65535, false)[16383], 200);
}

TEST(SharpeningTablesTest, RampSparesGrain) {
    ResetApplicationStandIn();
    EXPECT_TRUE(MakeNoiseRamp(0).empty());
    const std::vector<std::uint8_t> ramp = MakeNoiseRamp(640);
    // The index is the distance from the blurred level, and the value is a factor in 255ths. It
    // rises over the last quarter of the limit: still 0 at 479, and 127 at 560, which is halfway
    // from 480 to 640.
    EXPECT_EQ(ramp[479], 0);
    EXPECT_EQ(ramp[560], 127);
    EXPECT_EQ(ramp[640], 255);
}

TEST_F(SharpenTest, PassesLinesThroughWhenItIsOff) {
    CSharpenAndBlur filter = MakeFilter(2);
    EXPECT_EQ(filter.GetDelayLines(), 0);
    // 65535 lies above the filter's usual top of 16383 and shows that nothing is clamped here.
    const Line line{1, 2, 3, 4, 5, 65535};
    Line output(6);
    EXPECT_TRUE(filter.ProcessLine(line.data(), output.data()));
    EXPECT_EQ(output, line);
}

TEST_F(SharpenTest, GivesEveryLineOutWhateverTheSize) {
    // A radius of 40 gives a kernel that reaches 4 pixels each way, more than the smallest
    // pictures hold, so their edges are repeated several times over.
    for (const std::int16_t radius : {10, 20, 40}) {
        for (const std::int32_t height : {1, 2, 3, 20}) {
            for (const std::int32_t width : {1, 2, 50}) {
                image.correction.SetUSMAmount(100);
                image.correction.SetUSMRadius(radius);
                CSharpenAndBlur filter = MakeFilter(width);
                const Picture output = Filter(filter, Picture(height, Line(3 * width, 9000)));
                // Each also holds for an empty picture, so the count has to be checked first.
                ASSERT_EQ(output.size(), std::size_t(height));
                EXPECT_THAT(output, Each(Each(9000)));
            }
        }
    }
}

// A picture computed with the formula, pixel by pixel.
TEST_F(SharpenTest, AddsTheDifferenceToTheBlur) {
    image.correction.SetUSMAmount(150);
    // The kernel and the amounts used below rely on the fixture's own radius of 1.0 and dark limit
    // of 640 levels, as nothing here sets them.
    CSharpenAndBlur filter = MakeFilter(4);
    const std::vector<std::vector<std::uint16_t>> levels{
        {8000, 8000, 12000, 12000}, {8000, 8000, 12000, 12000}, {4000, 8000, 12000, 16383}};
    Picture picture;
    for (const auto& row : levels) {
        picture.push_back(MakeGray(row));
    }
    const Picture output = Filter(filter, picture);

    const std::vector<std::int16_t> amounts = MakeSharpeningAmounts(150, 640, false);
    const auto average = [](std::int32_t a, std::int32_t b, std::int32_t c) {
        return (3678 * a + 10000 * b + 3678 * c) / 17356;
    };
    for (std::int32_t y = 0; y < 3; ++y) {
        for (std::int32_t x = 0; x < 4; ++x) {
            const auto averageRow = [&](std::int32_t row) {
                const auto& line = levels[std::clamp(row, 0, 2)];
                return average(line[std::max(x - 1, 0)], line[x], line[std::min(x + 1, 3)]);
            };
            const std::int32_t level = levels[y][x];
            // For pixel 1 of row 0 each of the three rows gives 8000 + 4000 * 3678 / 17356, cut
            // off to 8847. The pixel is 847 darker than its surroundings, and a positive amount
            // makes it darker still. Row -1 is row 0 again.
            const std::int32_t blurred = average(averageRow(y - 1), averageRow(y), averageRow(y + 1));
            const std::int32_t expected = level + (level - blurred) * amounts[level] / 100;
            // The 16383 in the corner is brighter than its surroundings and would leave the scale
            // without the clamp.
            EXPECT_EQ(output[y][3 * x], std::clamp(expected, 0, 16383)) << x << " " << y;
        }
    }
}

TEST_F(SharpenTest, LeavesGrainAlone) {
    image.correction.SetUSMAmount(200);
    image.correction.SetUSMNoiseLimit(10);
    CSharpenAndBlur filter = MakeFilter(6);
    // The limit of 10 is 640 levels. The blurred level lies between 8000 and 8200, so no pixel is
    // farther than 200 from it, well below the 480 where the ramp begins.
    const Picture picture(5, MakeGray({8000, 8200, 8000, 8200, 8000, 8200}));
    EXPECT_EQ(Filter(filter, picture), picture);
}

// The weighted mean of pixels around a place, cut off to whole levels; the edges are repeated.
std::int32_t GetMean(const SharpeningKernels::Taps& taps, std::int32_t place, std::int32_t size,
                     const std::function<std::int32_t(std::int32_t)>& getLevel) {
    const auto radius = static_cast<std::int32_t>(taps.weights.size()) / 2;
    std::int64_t sum = 0;
    for (std::int32_t offset = -radius; offset <= radius; ++offset) {
        sum +=
            std::int64_t{getLevel(std::clamp(place + offset, 0, size - 1))} * taps.weights[offset + radius];
    }
    // Used on a column of row means, this cuts off twice, once for each row and once for the
    // column, and the expected values below depend on it.
    return static_cast<std::int32_t>(sum / taps.total);
}

// The filter calculates with single precision and vectors. Here is the same in whole numbers.
TEST_F(SharpenTest, IsExactToTheLevel) {
    // 67 is odd, so work on groups of pixels leaves a rest at the end of the line.
    constexpr std::int32_t width = 67;
    constexpr std::int32_t height = 30;
    // The fixed seed gives the same picture in each run and on each platform, as the standard
    // fixes the numbers of this generator.
    std::mt19937 random(11);
    Picture picture(height, Line(3 * width));
    for (Line& line : picture) {
        std::generate(line.begin(), line.end(), [&] { return random() % 16384; });
    }
    image.correction.SetUSMDarkLimit(10);
    for (const std::int32_t noiseLimit : {0, 40}) {
        for (const std::int16_t radius : {10, 17, 23, 30}) {
            image.correction.SetUSMRadius(radius);
            image.correction.SetUSMNoiseLimit(static_cast<std::uint8_t>(noiseLimit));
            image.correction.SetUSMAmount(static_cast<std::int16_t>(10 * radius));
            CSharpenAndBlur filter = MakeFilter(width);
            const Picture output = Filter(filter, picture);

            const SharpeningKernels kernels = MakeSharpeningKernels(radius * 0.1f, 0);
            const std::vector<std::int16_t> amounts = MakeSharpeningAmounts(10 * radius, 640, false);
            std::vector<std::uint8_t> ramp = MakeNoiseRamp(static_cast<std::uint16_t>(64 * noiseLimit));
            // An empty ramp means that there is no noise limit, which is the full factor of 255
            // for each difference.
            if (ramp.empty()) ramp.assign(16384, 255);
            const auto getGray = [&](std::int32_t x, std::int32_t y) {
                const std::uint16_t* const pixel = &picture[y][3 * x];
                return (299 * pixel[0] + 587 * pixel[1] + 114 * pixel[2]) / 1000;
            };
            for (std::int32_t y = 0; y < height; ++y) {
                for (std::int32_t x = 0; x < width; ++x) {
                    const std::int32_t blurred = GetMean(kernels.sharp, y, height, [&](std::int32_t line) {
                        return GetMean(kernels.sharp, x, width,
                                       [&](std::int32_t column) { return getGray(column, line); });
                    });
                    const std::int32_t gray = getGray(x, y);
                    // The change comes from the gray level and is then added to the channel. 25500
                    // joins the percent and the 255ths: a difference of 1000 with an amount of 100
                    // and a ramp value of 127 gives 498.
                    const std::int64_t change =
                        std::int64_t{gray - blurred} * amounts[gray] * ramp[std::abs(gray - blurred)] / 25500;
                    const std::int64_t expected =
                        std::clamp<std::int64_t>(picture[y][3 * x] + change, 0, 16383);
                    ASSERT_EQ(output[y][3 * x], expected)
                        << radius << " " << noiseLimit << " " << x << " " << y;
                }
            }
        }
    }
}

TEST_F(SharpenTest, BlursColorNoiseAndKeepsLightness) {
    image.correction.SetColorNoiseRadius(30);
    CSharpenAndBlur filter = MakeFilter(40);
    EXPECT_EQ(filter.GetDelayLines(), 4);
    // Neighbouring pixels lean to red and to blue.
    Picture picture(20, Line(120));
    for (std::size_t y = 0; y < picture.size(); ++y) {
        for (std::size_t x = 0; x < 40; ++x) {
            const bool isRed = (x + y) % 2 == 0;
            picture[y][3 * x] = isRed ? 9000 : 7000;
            picture[y][3 * x + 1] = 8000;
            picture[y][3 * x + 2] = isRed ? 7000 : 9000;
        }
    }
    const Picture output = Filter(filter, picture);
    // Sample 60 of row 10 is the red of pixel 20, amid the picture. Its right neighbour leans the
    // other way, so their reds differ by 2000 before the blur.
    const std::uint16_t* const pixel = &output[10][60];
    EXPECT_LT(std::abs(pixel[0] - pixel[3]), 150);
    EXPECT_LT(std::abs(pixel[2] - pixel[5]), 150);
    EXPECT_NEAR(pixel[1], 8000, 150);

    // The preview shows it in a larger view only.
    EXPECT_EQ(MakeFilter(40, 0.8f).GetDelayLines(), 0);
}

TEST_F(SharpenTest, FilmScannersAreSharpenedAlways) {
    image.correction.SetApplyUSM(false);
    EXPECT_EQ(MakeFilter(4).GetDelayLines(), 0);
    image.correction.SetSourceKind(kSourceScanner);
    // The correction that gave no delay now needs a line below, so the filter is at work though
    // the switch is off.
    EXPECT_EQ(MakeFilter(4).GetDelayLines(), 1);
}

TEST_F(SharpenTest, BeginsANewImageWithSetup) {
    image.correction.SetUSMAmount(100);
    CSharpenAndBlur filter = MakeFilter(4);
    Filter(filter, Picture(7, Line(12, 3000)));
    image.correction.SetUSMRadius(30);
    // Setup changes both width and kernel and must drop the lines still held. A rest of the old
    // 3000 would show up among the 9000, or as an extra line.
    filter.Setup(&image.colors, 6, &image.correction, &image, 0, 1);
    const Picture output = Filter(filter, Picture(3, Line(18, 9000)));
    EXPECT_EQ(output.size(), 3u);
    EXPECT_THAT(output, Each(Each(9000)));
}

}  // namespace
