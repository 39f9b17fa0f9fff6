/*
 * Checks the faster sharpening filter in two steps. First the weighted means are compared with
 * sums in whole numbers, then the complete filter runs beside the plain one on the same lines, and
 * the largest difference counts.
 */
#include "Win/Cross/Source/imaging/sharpen_and_blur_pc.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "Win/Cross/Source/imaging/weighted_means.h"
#include "engine/colour/color_manager.h"
#include "engine/imagemodel/image_correction.h"
#include "platform/base/system_info.h"
#include "tests/support/engine/application_stand_in.h"

namespace {

using Line = std::vector<std::uint16_t>;

// Not a multiple of 8, so the pixels left over at the end of a line are tested as well.
constexpr std::int32_t kWidth = 203;

Line MakeNoise(std::int32_t count, std::uint32_t seed) {
    std::mt19937 random(seed);
    std::uniform_int_distribution<std::uint16_t> level(0, 16383);
    Line line(count);
    std::generate(line.begin(), line.end(), [&] { return level(random); });
    return line;
}

TEST(WeightedMeansTest, AreThoseOfWholeNumbers) {
    if (!GetWeightedMeans()) GTEST_SKIP() << "The vectors are those of another processor.";
    std::vector<Line> lines;
    // Nine lines are enough for the widest kernel; narrower ones read only the first few.
    for (std::uint32_t i = 0; i < 9; ++i) {
        lines.push_back(MakeNoise(kWidth, i));
    }
    lines[4][7] = 16383;
    // 3, 5, 7 and 9 taps; a narrow kernel beside a wide one has a middle weight of more than 15 bits.
    for (const float sigma : {1.0f, 1.7f, 2.3f, 3.0f, 0.1f}) {
        const SharpeningKernels kernels = MakeSharpeningKernels(sigma, sigma == 0.1f ? 50 : 0);
        const SharpeningKernels::Taps& taps = kernels.sharp;
        const std::uint16_t* pointers[9];
        std::transform(lines.begin(), lines.end(), pointers, [](const Line& line) { return line.data(); });
        // Without wide vectors both rounds are the same.
        for (const bool wide : {false, HasWideVectors()}) {
            Line means(kWidth);
            GetWeightedMeans(wide)(pointers, taps, kWidth, means.data());
            for (std::int32_t x = 0; x < kWidth; ++x) {
                std::int64_t sum = 0;
                for (std::size_t tap = 0; tap < taps.weights.size(); ++tap) {
                    sum += std::int64_t{lines[tap][x]} * taps.weights[tap];
                }
                // The sum is exact in 64 bits, so the tolerance of about one level is for the
                // tested means alone.
                ASSERT_NEAR(means[x], static_cast<double>(sum) / taps.total, 1.01) << sigma << " " << x;
            }
        }
    }
}

struct SharpenAndBlurPCTest : testing::Test {
    CColorManager colors;
    CImageCorrection correction;

    SharpenAndBlurPCTest() {
        ResetApplicationStandIn();
        correction.SetApplyUSM(true);
        correction.SetApplyCNFilter(true);
        correction.SetUSMAmount(100);
    }
    // The largest difference between the pictures of the plain filter and of this one.
    std::int32_t Compare(std::uint32_t features) {
        // Both filters get the same lines in the same order, and their return values must agree
        // for each line.
        CSharpenAndBlur plain(&colors, kWidth, &correction, nullptr, 0, 1);
        CSharpenAndBlurPC filter(&colors, kWidth, &correction, nullptr, 0, 1);
        filter.SelectPaths(features);
        std::int32_t largest = 0;
        for (std::uint32_t y = 0; y < 40; ++y) {
            // Grain on a middle level.
            Line source = MakeNoise(3 * kWidth, y);
            for (std::uint16_t& sample : source) {
                // Leaves 8000 to 9023, far from both ends of the 14 bits, so that sharpening has
                // room in either direction.
                sample = 8000 + sample / 16;
            }
            Line expected(source.size());
            Line output(source.size());
            EXPECT_EQ(plain.ProcessLine(source.data(), expected.data()),
                      filter.ProcessLine(source.data(), output.data()));
            for (std::size_t i = 0; i < output.size(); ++i) {
                largest = std::max(largest, std::abs(output[i] - expected[i]));
            }
        }
        return largest;
    }
};

TEST_F(SharpenAndBlurPCTest, GivesThePlainFiltersPicture) {
    for (const std::int32_t radius : {10, 17, 23, 30}) {
        correction.SetColorNoiseRadius(radius);
        // One level of a mean is two or three after sharpening.
        EXPECT_LE(Compare(kProcessorSSE2), 4) << radius;
        // Without the SSE2 flag not even one level of difference is allowed.
        EXPECT_EQ(Compare(kProcessorMMX), 0) << radius;
    }
    correction.SetApplyCNFilter(false);
    // With the colour noise filter off, the SSE2 path must be exact as well.
    EXPECT_EQ(Compare(kProcessorSSE2), 0);
}

}  // namespace
