/*
 * Scales small pictures line by line and compares the result with values worked out in the tests.
 * Resize feeds a CResize as a caller has to: it offers a source line again until that is taken,
 * and collects an output line whenever one is ready. The sizes cover averaging of whole cells, the
 * spline between pixels and both together, and the last tests use the integral downsizer by
 * itself.
 */
#include "engine/pipeline/filters/resize.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>

#include "engine/pipeline/filters/integral_downsizer.h"
#include "tests/support/engine/application_stand_in.h"

namespace {

using testing::Each;
using testing::ElementsAre;
using Line = std::vector<std::uint16_t>;
using Picture = std::vector<Line>;

// Three channels of different levels that rise from left to right and from top to bottom.
Picture MakeRamp(std::int32_t width, std::int32_t height) {
    Picture picture(height);
    for (std::int32_t y = 0; y < height; ++y) {
        for (std::int32_t x = 0; x < width; ++x) {
            // Levels are taken at the centre of a pixel as a share of the whole width, so ramps of
            // different sizes can be compared directly.
            const auto across = static_cast<std::uint16_t>((x + 0.5) * 10000 / width);
            const auto down = static_cast<std::uint16_t>((y + 0.5) * 10000 / height);
            picture[y].insert(picture[y].end(), {across, down, 3000});
        }
    }
    return picture;
}

Picture Resize(const Picture& source, std::int32_t width, std::int32_t height, bool fullRange = false) {
    CResize resizer(static_cast<std::int32_t>(source[0].size() / 3), static_cast<std::int32_t>(source.size()),
                    width, height, fullRange);
    Picture output;
    std::size_t y = 0;
    // The limit on calls ends the loop even if the resizer never finishes; the caller then sees
    // too few lines.
    for (std::int32_t call = 0; call < 100000 && output.size() < std::size_t(height); ++call) {
        // The odd level makes samples show that the resizer leaves unwritten.
        Line line(3 * width, 12345);
        bool taken = false;
        bool ready = false;
        resizer.ProcessLine(source[y].data(), line.data(), taken, ready);
        if (ready) output.push_back(line);
        // The last line is offered again and again, since output can still be due after all the
        // source is taken.
        if (taken && y + 1 < source.size()) ++y;
    }
    return output;
}

TEST(ResizeTest, KeepsTheWholePictureAtEverySize) {
    const std::pair<std::int32_t, std::int32_t> sizes[] = {
        {300, 100}, {100, 50}, {97, 33}, {151, 299}, {3, 1}, {1, 1}, {400, 130}, {301, 101}, {600, 20}};
    for (const auto& [width, height] : sizes) {
        const Picture output = Resize(MakeRamp(300, 100), width, height);
        ASSERT_EQ(output.size(), std::size_t(height)) << width;
        const Picture expected = MakeRamp(width, height);
        for (std::int32_t y = 0; y < height; ++y) {
            for (std::int32_t i = 0; i < 3 * width; ++i) {
                // Less than a pixel of the smaller side.
                const std::int32_t tolerance = 10000 / std::min(i % 3 == 1 ? height : width, 100) / 2 + 60;
                ASSERT_NEAR(output[y][i], expected[y][i], i % 3 == 2 ? 0 : tolerance)
                    << width << " " << i << " " << y;
            }
        }
    }
}

TEST(ResizeTest, ChoosesFactorsThatLeaveLittleOver) {
    // Here a factor of 3 would leave one pixel over, so 2 is taken. Halving 1000 in the next case
    // would give 500, less than the 501 asked for. For 160, a factor of 37 would leave 6 pixels
    // over, while 30 divides 6000 evenly.
    EXPECT_EQ(CResize::GetIntermediateSize(1000, 300), 500);
    EXPECT_EQ(CResize::GetIntermediateSize(1000, 501), 1000);
    EXPECT_EQ(CResize::GetIntermediateSize(6000, 160), 200);
}

Picture MakeNoise(std::int32_t width, std::int32_t height, std::uint16_t maximum) {
    std::mt19937 random(5);
    std::uniform_int_distribution<std::uint16_t> level(0, maximum);
    Picture picture(height, Line(3 * width));
    for (Line& line : picture) {
        std::generate(line.begin(), line.end(), [&] { return level(random); });
    }
    return picture;
}

// Each way of averaging, beside the plain sum.
TEST(ResizeTest, AveragesWholeCells) {
    struct {
        std::int32_t across;
        std::int32_t down;
        std::uint16_t maximum;
    } const cases[] = {{2, 2, 16383}, {2, 2, 65535}, {2, 3, 65535}, {3, 2, 65535},
                       {1, 2, 65535}, {2, 1, 65535}, {5, 7, 65535}};
    // An odd width that is no multiple of 4 or 8 leaves a remainder to any loop that takes several
    // pixels at once.
    constexpr std::int32_t width = 301;
    for (const auto& [across, down, maximum] : cases) {
        const Picture source = MakeNoise(width * across, 2 * down, maximum);
        // Full range, as most of the cases go beyond 16383.
        const Picture output = Resize(source, width, 2, true);
        for (std::int32_t i = 0; i < 2 * 3 * width; ++i) {
            const std::int32_t y = i / (3 * width);
            const std::int32_t x = i % (3 * width) / 3;
            std::uint32_t sum = 0;
            for (std::int32_t n = 0; n < across * down; ++n) {
                sum += source[y * down + n / across][3 * (x * across + n % across) + i % 3];
            }
            // The mean is rounded down and has to match exactly. The largest sum, 35 x 65535, fits
            // into 32 bits.
            ASSERT_EQ(output[y][i % (3 * width)], sum / (across * down)) << across << " " << down << " " << x;
        }
    }
}

TEST(ResizeTest, KeepsLinesOfTheSameSize) {
    CResize resizer(2, 2, 2, 2);
    const Line line{1, 2, 3, 65535, 5, 6};
    Line output(6);
    bool taken = false;
    bool ready = false;
    resizer.ProcessLine(line.data(), output.data(), taken, ready);
    // Without scaling, one call both takes the line and delivers it, and even 65535 passes
    // unchanged.
    EXPECT_TRUE(taken && ready);
    EXPECT_EQ(output, line);
}

TEST(ResizeTest, EnlargesLinesAsTheyCome) {
    CResize resizer(4, 2, 4, 4);
    Line output(12);
    std::vector<std::pair<bool, bool>> answers;
    for (std::int32_t call = 0; call < 6; ++call) {
        bool taken = false;
        bool ready = false;
        resizer.ProcessLine(Line(12, call == 0 ? 0 : 8000).data(), output.data(), taken, ready);
        answers.emplace_back(taken, ready);
    }
    using Answer = std::pair<bool, bool>;
    // The first line is only taken, then four calls deliver the four lines without taking the
    // second one, and after that both answers stay false.
    EXPECT_THAT(answers, ElementsAre(Answer(true, false), Answer(false, true), Answer(false, true),
                                     Answer(false, true), Answer(false, true), Answer(false, false)));
}

// Doubling samples a quarter of a pixel to each side. There the kernel weighs 7/8, 1/4, -3/32 and -1/32.
TEST(ResizeTest, CentresTheSplineOnThePixels) {
    Picture source(8, Line(3 * 8, 4000));
    for (std::int32_t i = 0; i < 8; ++i) {
        // A column brighter by 3200 in the first channel and a row in the second test both
        // directions at once.
        source[i][3 * 4] = 7200;
        source[4][3 * i + 1] = 7200;
    }
    const Picture doubled = Resize(source, 16, 16);
    // The weights times 3200 are 2800, 800, -300 and -100, added to 4000. Source pixel 4 becomes
    // pixels 8 and 9, which get the 6800.
    const std::uint16_t expected[] = {3900, 3700, 4800, 6800, 6800, 4800, 3700, 3900};
    for (std::int32_t i = 0; i < 8; ++i) {
        EXPECT_EQ(doubled[2][3 * (5 + i)], expected[i]) << i;
        EXPECT_EQ(doubled[5 + i][3 * 2 + 1], expected[i]) << i;
    }
}

TEST(ResizeTest, LimitsOvershoot) {
    Picture edge(20);
    for (std::size_t y = 0; y < edge.size(); ++y) {
        edge[y].assign(60, y < 10 ? 0 : 16383);
    }
    Line highest(1, 0);
    for (const Line& line : Resize(edge, 20, 33)) {
        highest[0] = std::max(highest[0], line[0]);
    }
    EXPECT_EQ(highest[0], 16383);
    for (const Line& line : Resize(edge, 20, 33, true)) {
        highest[0] = std::max(highest[0], line[0]);
    }
    // The highest level starts from the 16383 found above, so only real overshoot can raise it.
    EXPECT_GT(highest[0], 16383);
}

TEST(ResizeTest, KeepsFlatAreasFlat) {
    ResetApplicationStandIn();
    for (const std::uint16_t debugValue : {0, 1}) {
        GetApplicationStandIn().debugValues[10] = debugValue;
        for (const std::uint16_t level : {1, 8191, 16383}) {
            // Enlarges the width from 31 to 47 and reduces the height from 31 to 23, so both kinds
            // of scaling have to keep the level exactly.
            for (const Line& line : Resize(Picture(31, Line(93, level)), 47, 23)) {
                EXPECT_THAT(line, Each(level));
            }
        }
    }
    ResetApplicationStandIn();
}

TEST(IntegralDownsizerTest, AveragesCells) {
    // Cells of 11 pixels and a last one of 1.
    CIntegralDownsizer downsizer(10, 100, 11, 1);
    Line line(300, 100);
    std::fill(line.end() - 3, line.end(), 700);
    std::fill(line.begin(), line.begin() + 3, 1200);
    Line output(30);
    for (std::int32_t y = 0; y < 10; ++y) {
        EXPECT_EQ(downsizer.ProcessLine(line.data(), output.data()), CIntegralDownsizer::kTaken);
    }
    EXPECT_EQ(downsizer.ProcessLine(line.data(), output.data()), CIntegralDownsizer::kLineReady);
    // One pixel of 1200 and ten of 100 in each of the lines: 2200 / 11 = 200.
    EXPECT_EQ(output[0], 200);
    EXPECT_EQ(output[3], 100);
    // The last cell is divided by its own single pixel and not by 11.
    EXPECT_EQ(output[29], 700);
}

TEST(IntegralDownsizerTest, BeginsNewImages) {
    CIntegralDownsizer reused(6000, 6000, 6000, 6000);
    Line line(18000, 5);
    Line output(18000);
    EXPECT_EQ(reused.ProcessLine(line.data(), output.data()), CIntegralDownsizer::kLineReady);
    // The object has already handled a larger image, and nothing of it may be left in the sums. A
    // fresh one serves as the measure.
    reused.Init(160, 6000, 100, 2);
    CIntegralDownsizer fresh(160, 6000, 100, 2);
    for (std::size_t i = 0; i < line.size(); ++i) {
        // Each pixel has its own index as level, so the mean of a cell tells which pixels went
        // into it.
        line[i] = static_cast<std::uint16_t>(i / 3);
    }
    Line expected(480);
    for (std::int32_t y = 1; y <= 37; ++y) {
        const std::int32_t result = fresh.ProcessLine(line.data(), expected.data());
        EXPECT_EQ(reused.ProcessLine(line.data(), output.data()), result);
        EXPECT_EQ(result == CIntegralDownsizer::kLineReady, y == 37);
    }
    output.resize(480);
    EXPECT_EQ(output, expected);
    // The last 80 pixels are dropped.
    EXPECT_EQ(output.back(), 159 * 37 + 18);
    // Nine pixels can't be averaged down to ten.
    reused.Init(10, 9, 9, 10);
    EXPECT_EQ(reused.ProcessLine(line.data(), output.data()), CIntegralDownsizer::kNothingToDo);
}

}  // namespace
