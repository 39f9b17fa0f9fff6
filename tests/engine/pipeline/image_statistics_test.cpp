/*
 * Feeds small, hand-made lines and counts to the statistics classes and compares the results with
 * values that can be worked out on paper. Histograms and variances take either a single line,
 * which replaces the earlier result, or several lines between a begin and an end call, after which
 * the result is ready. The samples sit just inside and just outside the limits, so that a shifted
 * bin edge or threshold shows up. The stripe test also depends on debug values shared by the whole
 * program and therefore resets them before and after.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/pipeline/statistics/picture_histograms.h"
#include "engine/pipeline/statistics/stat_histogram.h"
#include "engine/pipeline/statistics/stat_line_variance.h"
#include "engine/pipeline/statistics/stat_rolling_average.h"
#include "engine/pipeline/statistics/stat_v_stribes.h"
#include "engine/pipeline/statistics/stat_variance.h"
#include "engine/pipeline/statistics/stat_ycc_histogram.h"
#include "engine/pipeline/statistics/stat_ycc_variance.h"
#include "tests/support/engine/application_stand_in.h"

namespace {

using testing::DoubleEq;
using testing::Each;
using testing::ElementsAre;
using Line = std::vector<std::uint16_t>;

TEST(HistogramTest, FindsClippedLevels) {
    CHistogram histogram;
    // Without counts the shadow search ends at the top and the highlight search at the bottom, so
    // the two levels are crossed.
    EXPECT_EQ(histogram.GetShadowLevel(0), 255);
    EXPECT_EQ(histogram.GetHighlightLevel(0), 0);
    CHistogram::Counts counts{};
    counts[10] = 1000;
    histogram.SetCounts(counts);
    EXPECT_EQ(histogram.GetShadowLevel(0), 10);
    EXPECT_EQ(histogram.GetHighlightLevel(0), 10);
    // 5 per cent of 1100 are 55.
    counts[3] = 55;
    counts[200] = 45;
    histogram.SetCounts(counts);
    // A share has to be exceeded, not just reached: the 55 pixels at level 3 equal the limit, so
    // the search goes on to 10. From above, the 45 pixels at 200 stay below it as well.
    EXPECT_EQ(histogram.GetShadowLevel(5), 10);
    EXPECT_EQ(histogram.GetShadowLevel(0), 3);
    EXPECT_EQ(histogram.GetHighlightLevel(5), 10);
    // A negative share acts like 0. Taken literally it would be a limit of -11, which even the
    // empty level 255 exceeds.
    EXPECT_EQ(histogram.GetHighlightLevel(-1), 200);
}

TEST(PictureHistogramsTest, MeasureAllColoursTogether) {
    std::array<CHistogram::Counts, 3> counts{};
    // Six levels with equal counts across the three colours, so each has a weight of one sixth.
    counts[0][100] = counts[0][200] = counts[1][50] = counts[1][200] = counts[2][10] = counts[2][255] = 1000;
    const CPictureHistograms histograms(counts);
    EXPECT_NEAR(histograms.GetAverageLevel(), (100 + 50 + 10 + 200 + 200 + 255) / 6.0, 0.01);
    EXPECT_EQ(histograms.GetMaximumLevel(), 255);
    EXPECT_FLOAT_EQ(histograms.GetClippedShare(), 1 / 6.0f);
    EXPECT_EQ(histograms.GetHistogramClipLevel(), 255);

    // With no pixels the averages and shares have a divisor of zero, and the results must still be
    // 0.
    const CPictureHistograms nothing({});
    EXPECT_EQ(nothing.GetAverageLevel(), 0);
    EXPECT_EQ(nothing.GetMaximumLevel(), 0);
    EXPECT_EQ(nothing.GetClippedShare(), 0);
    EXPECT_EQ(nothing.GetHistogramClipLevel(), 0);
}

TEST(PictureHistogramsTest, DrawRareLevelsBesideClippedOnes) {
    std::array<CHistogram::Counts, 3> counts{};
    counts[0][255] = 90000;
    counts[0][100] = 1600;
    counts[0][50] = 2;
    counts[0][60] = 1;
    counts[1][100] = 800;
    // The bins are copied here, so they remain valid after the temporary object is gone.
    const auto [all, red, green, blue] = CPictureHistograms(counts).GetBins();
    EXPECT_EQ(red[255], 255) << "does not set the scale";
    // The 1600 pixels at 100 set the scale, 16 pixels to a step. Two pixels would be 0.125 of a
    // step but are raised to 1 to stay visible.
    EXPECT_EQ(red[100], 100);
    EXPECT_EQ(red[50], 1) << "two pixels";
    EXPECT_EQ(red[60], 0) << "a single one";
    // The colours have one scale, and all together another.
    EXPECT_EQ(green[100], 50);
    // All colours together have 2400 pixels here, which set a scale of their own with 24 pixels to
    // a step.
    EXPECT_EQ(all[100], 100);
    EXPECT_EQ(blue, CPictureHistograms::Bins());
}

TEST(StatHistogramTest, CountsEveryValueInItsBin) {
    // Differences from -10 to 10.
    CStatHistogram histogram(10, -10, 2);
    const Line samples{100, 99, 98, 97, 110, 109, 89, 90, 5000};
    const Line reference(samples.size(), 100);
    histogram.Add(samples.data(), 9, 1, reference.data());
    // The bin is (difference + 10) / 2, so 0 falls into bin 5, and -1 and -2 share bin 4. The
    // lower limit -10 belongs to bin 0, but the upper limit 10 is already outside.
    EXPECT_THAT(histogram.GetBins(), ElementsAre(1, 0, 0, 1, 2, 1, 0, 0, 0, 1));
    EXPECT_EQ(histogram.GetSampleCount(), 9u);
    // One is below the range and two are above.
    EXPECT_FLOAT_EQ(histogram.GetInRangePercent(), 600 / 9.0f);

    // Widths that are no power of two, up to the largest values.
    for (const std::uint16_t width : {1, 3, 7, 100, 16384}) {
        CStatHistogram all(65535, 0, width);
        // The loop stops at the last full bin: for a width of 100 that is 65535 / 100 * 100 =
        // 65500.
        for (std::int32_t value = 0; value < 65535 / width * width; value += 11) {
            const auto sample = static_cast<std::uint16_t>(value);
            all.Add(&sample, 1, 1);
            // The count stays 1 although 0, 11 and 22 share a bin of width 100, because outside of
            // begin and end each call starts afresh.
            ASSERT_EQ(all.GetBins()[value / width], 1u) << value << " " << width;
        }
    }
}

TEST(StatHistogramTest, AddsLinesBetweenBeginAndEnd) {
    CStatHistogram histogram(100, 0, 10);
    const Line pixels{5, 99, 99, 15, 99, 99};
    histogram.Begin();
    // The step of 3 picks the values 5 and 15 and skips the 99s.
    histogram.Add(pixels.data(), 6, 3);
    histogram.Add(pixels.data(), 6, 3);
    EXPECT_TRUE(histogram.IsAccumulating());
    // The lines are collected separately and show up in the result only after the end call.
    EXPECT_EQ(histogram.GetSampleCount(), 0u);
    histogram.End();
    EXPECT_EQ(histogram.GetSampleCount(), 4u);
    EXPECT_THAT(histogram.GetBins(), ElementsAre(2, 2, 0, 0, 0, 0, 0, 0, 0, 0));
    // Two of four samples become 500 of 1000. The first bin then covers the 400 asked for below,
    // and its upper edge 10 is the answer.
    histogram.Rescale(1000);
    EXPECT_THAT(histogram.GetBins(), ElementsAre(500, 500, 0, 0, 0, 0, 0, 0, 0, 0));
    EXPECT_EQ(histogram.GetPercentileValue(400, true), 10);
}

TEST(StatHistogramTest, TellsPercentiles) {
    CStatHistogram histogram(100, 0, 10);
    Line samples;
    for (std::uint16_t value = 0; value < 200; ++value) {
        samples.push_back(value);
    }
    histogram.Add(samples.data(), 200, 1);
    // The lower half of all, and of what is in range.
    EXPECT_EQ(histogram.GetPercentileValue(250, false), 50);
    EXPECT_EQ(histogram.GetPercentileValue(500, true), 50);
    EXPECT_EQ(histogram.GetPercentileValue(0, true), 10);
    // Shares above 1000 end at the upper limit of the range.
    EXPECT_EQ(histogram.GetPercentileValue(5000, true), 100);
    // The bin with the value counts in full, so 49 takes in the samples from 0 to 49.
    EXPECT_EQ(histogram.GetCumulativePermille(49, true), 500);
    EXPECT_EQ(histogram.GetCumulativePermille(49, false), 250);

    // Hardly anything in range.
    samples.assign(samples.size(), 5000);
    samples[0] = 5;
    histogram.Add(samples.data(), 200, 1);
    // One sample of 200 in range is too few to judge by: the answer is not 10, the upper edge of
    // its bin.
    EXPECT_EQ(histogram.GetPercentileValue(500, true), 40);
    EXPECT_EQ(histogram.GetCumulativePermille(49, true), 0);
}

TEST(StatYccHistogramTest, CountsColorsOfPixelsInRange) {
    CStatYccHistogram histogram(1000, 500, 0, 10);
    // Grey, reddish, bluish and too light.
    const Line pixels{100, 100, 100, 400, 100, 100, 100, 100, 400, 900, 900, 900};
    histogram.Add(pixels.data(), 12);
    EXPECT_EQ(histogram.GetPixelCount(), 4u);
    EXPECT_FLOAT_EQ(histogram.GetInRangePercent(), 75);
    const auto& luma = histogram.GetBins(CStatYccHistogram::kLuma);
    // The reddish pixel has a luma of 0.299 * 400 + 0.701 * 100 = 189.7 and falls into bin 18; the
    // bluish one has 134.2 and falls into bin 13.
    EXPECT_EQ(luma[10], 1u);
    EXPECT_EQ(luma[18], 1u);
    EXPECT_EQ(luma[13], 1u);
    const auto& red = histogram.GetBins(CStatYccHistogram::kRedDifference);
    // Bin 70 stands for no difference. Red minus luma is 210.3 for the reddish pixel, 21 bins up,
    // and -34.2 for the bluish one, 3 bins down. The light pixel is left out of the bins, so they
    // add up to 3.
    EXPECT_EQ(red[70], 1u);
    EXPECT_EQ(red[70 + 21], 1u);
    EXPECT_EQ(red[70 - 3], 1u);
    EXPECT_EQ(std::accumulate(red.begin(), red.end(), 0u), 3u);
    // Blue minus luma reaches 265.8 in the bluish pixel, and the upper edge of that bin is 270.
    EXPECT_EQ(histogram.GetPercentileValue(1000, CStatYccHistogram::kBlueDifference, true), 270);
    EXPECT_EQ(histogram.GetPercentileValue(0, CStatYccHistogram::kRedDifference, true), -10);

    const Line light(300, 900);
    histogram.Add(light.data(), 300);
    // No pixel is in range, so there is nothing to take a share of.
    EXPECT_EQ(histogram.GetPercentileValue(500, CStatYccHistogram::kLuma, true), 0);
}

TEST(StatVarianceTest, MeasuresLinesAndRemembersTheFirst) {
    CStatVariance variance(2, 6, 3);
    const Line first{1, 10, 0, 3, 30, 0};
    // The last argument picks the colour: starting at 1 with a step of 3, the values are 10 and
    // 30, with mean 20 and variance 100.
    variance.AddLine(first.data(), 0, 1);
    EXPECT_EQ(variance.GetMean(), 20);
    EXPECT_EQ(variance.GetVariance(), 100);
    const Line second{1, 50, 0, 3, 50, 0};
    variance.AddLine(second.data(), 0, 1);
    // Without further arguments the first colour is measured, here 1 and 3.
    variance.AddLine(first.data());
    EXPECT_EQ(variance.GetMinimum(), 1);
    EXPECT_EQ(variance.GetMaximum(), 3);
    EXPECT_EQ(variance.GetLineCount(), 3);
    // Three lines are counted, but the list has room for two and keeps the earliest.
    EXPECT_THAT(variance.GetMeans().lines, ElementsAre(20, 50));
    EXPECT_EQ(variance.GetVariances().smallest, 0);
    EXPECT_EQ(variance.GetMaxima().largest, 50);

    const std::vector<std::int16_t> differences{-4, 0, 0, 4, 0, 0};
    variance.AddLineSigned(differences.data());
    EXPECT_EQ(variance.GetMinimum(), -4);
    EXPECT_EQ(variance.GetVariance(), 16);
    // The two values add up to more than 32 bits can hold, and their squares to more than 64 bits
    // can.
    const std::vector<std::uint32_t> large{4000000000u, 0, 0, 4000000000u, 0, 0};
    variance.AddLine32(large.data());
    EXPECT_EQ(variance.GetMean(), 4e9);
    EXPECT_EQ(variance.GetVariance(), 0);
}

TEST(StatLineVarianceTest, MeasuresNoiseAndNoDrift) {
    // Blocks have 5 lines at least. The first column is noisy, the second drifts from block to block.
    CStatLineVariance variance(6, 3, 3);
    variance.Begin();
    for (std::uint16_t y = 0; y < 23; ++y) {
        const std::uint16_t noise = y % 5 == 0 ? 150 : 100;
        // The second column is constant within a block of 5 lines and jumps by 1000 between
        // blocks.
        const Line line{noise, 0, 0, static_cast<std::uint16_t>(y / 5 * 1000), 0, 0};
        variance.AddLine(line.data());
    }
    variance.End();
    // One 150 and four 100s have mean 110 and variance (1600 + 4 * 100) / 5 = 400. The last 3 of
    // the 23 lines don't fill a block and must not count, or the result would differ.
    EXPECT_THAT(variance.GetVariances(), ElementsAre(DoubleEq(400), 0));
}

TEST(StatYccVarianceTest, CountsJumps) {
    CStatYCCVariance statistics;
    Line flat(300, 8000);
    EXPECT_EQ(statistics.Measure(flat.data(), 100, {16384, 16384, 16384}), 0);
    EXPECT_THAT(statistics.GetMeans(), Each(8000));
    // Steps within the tolerance of 163 don't count.
    std::fill(flat.begin() + 150, flat.end(), 8163);
    EXPECT_EQ(statistics.Measure(flat.data(), 100, {16384, 16384, 16384}), 0);
    std::fill(flat.begin() + 150, flat.end(), 8164);
    // A single step of 164 in the middle of the line, one more than the tolerance, is found.
    EXPECT_NEAR(statistics.Measure(flat.data(), 100, {16384, 16384, 16384}), 1, 0.001);
    const Line black(300, 1);
    EXPECT_EQ(statistics.Measure(black.data(), 100, {16384, 16384, 16384}), 0);
}

TEST(StatRollingAverageTest, ForgetsTheOldest) {
    CStatRollingAverage average(3);
    average.Add(1);
    average.Add(2);
    EXPECT_FALSE(average.IsFull());
    average.Add(3);
    EXPECT_TRUE(average.IsFull());
    EXPECT_EQ(average.GetAverage(), 2);
    average.Add(7);
    // The 7 pushes out the 1, which leaves (2 + 3 + 7) / 3 = 4.
    EXPECT_EQ(average.GetAverage(), 4);
}

TEST(StatVStribesTest, FindsColumnsThatStandOut) {
    ResetApplicationStandIn();
    constexpr std::int32_t width = 40;
    Line line(3 * width, 1000);
    line[3 * 20] = 1100;
    line[3 * 30 + 1] = 950;
    CStatVStribes stripes(3 * width);
    // Starts a new measurement and returns what the last line reported. It leaves the measurement
    // open, so that trends can be read before it ends.
    const auto countSaturated = [&](std::int32_t lineCount) {
        stripes.Begin();
        std::int32_t saturated = 0;
        for (std::int32_t y = 0; y < lineCount; ++y) {
            saturated = stripes.AddLine(line.data());
        }
        return saturated;
    };
    EXPECT_EQ(countSaturated(19), 0);
    EXPECT_EQ(countSaturated(20), 2);
    // The trend of a column that stands out is one less than the number of lines, up for a light
    // column and down for a dark one. That is why 19 lines are not enough above.
    EXPECT_EQ(stripes.GetTrends()[3 * 20], 19);
    EXPECT_EQ(stripes.GetTrends()[3 * 30 + 1], -19);
    stripes.End();
    EXPECT_EQ(stripes.GetColumnMeans()[3 * 20], 1100u);
    // The filter takes four times the column less its two neighbours on either side: 4 * 1100 - 4
    // * 1000 = 400. Those neighbours get -100 each, and the dark column gives -200 and 50 in the
    // same way.
    EXPECT_EQ(stripes.GetHighPass()[3 * 20], 400);
    EXPECT_THAT(stripes.GetMaxima(), ElementsAre(400, 50, 0));
    EXPECT_THAT(stripes.GetMinima(), ElementsAre(-100, -200, 0));
    EXPECT_GT(stripes.GetDeviations()[0], stripes.GetDeviations()[1]);
    EXPECT_EQ(stripes.GetDeviations()[2], 0);

    // The debug value replaces the limit for the trend, so 200 lines with a trend of 199 fall just
    // short of it.
    GetApplicationStandIn().debugValues[19] = 200;
    EXPECT_EQ(countSaturated(200), 0);
    EXPECT_EQ(countSaturated(201), 2);
    ResetApplicationStandIn();
}

}  // namespace
