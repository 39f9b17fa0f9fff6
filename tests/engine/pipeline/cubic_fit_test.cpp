/*
 * Checks the curves that are laid through four pixels, and the matrix inversion. FitCubic fills
 * one curve for each channel from the pixels and their positions, and EvaluateCubic turns the
 * curves back into a pixel at a given position.
 */
#include "engine/pipeline/film_repair/cubic_fit.h"

#include <gtest/gtest.h>

namespace {

RepairPixel Gray(std::int32_t value) {
    const std::uint16_t sample = static_cast<std::uint16_t>(value);
    return {sample, sample, sample};
}

TEST(CubicFit, RunsThroughItsPixels) {
    CubicSet curves;
    ASSERT_TRUE(FitCubic(1, {Gray(0), Gray(100), Gray(200), Gray(300)}, {0, 1, 2, 3}, curves));
    for (std::size_t i = 0; i < 4; ++i) {
        // The samples are 100 times the position. Coefficients run from the cube down to the
        // constant, so only the linear one at index 2 is not zero.
        EXPECT_NEAR(curves[2][i], i == 2 ? 100 : 0, 1e-9);
    }
    ASSERT_TRUE(FitCubic(1, {Gray(500), Gray(100), Gray(900), Gray(400)}, {3, 5, 11, 12}, curves));
    EXPECT_NEAR(EvaluateCubic(3, curves)[0], 500, 1);
    EXPECT_NEAR(EvaluateCubic(5, curves)[1], 100, 1);
    EXPECT_NEAR(EvaluateCubic(12, curves)[2], 400, 1);
}

TEST(CubicFit, WithoutBlendIsAStraightLine) {
    CubicSet curves;
    // Only the middle pixels count: halfway between 100 at 4 and 300 at 8 lies 200. The outer 9999
    // and 0 would pull the result away if they had weight.
    ASSERT_TRUE(FitCubic(0, {Gray(9999), Gray(100), Gray(300), Gray(0)}, {3, 4, 8, 9}, curves));
    EXPECT_EQ(EvaluateCubic(6, curves), Gray(200));
}

TEST(CubicFit, RefusesEqualPositions) {
    CubicSet curves;
    EXPECT_FALSE(FitCubic(1, {Gray(0), Gray(1), Gray(2), Gray(3)}, {0, 1, 1, 3}, curves));
}

TEST(CubicFit, StaysWithinASample) {
    // With constant terms alone the position does not matter. The fraction of 12.9 is cut off, not
    // rounded.
    const CubicSet curves{{{0, 0, 0, -5}, {0, 0, 0, 70000}, {0, 0, 0, 12.9}}};
    EXPECT_EQ(EvaluateCubic(0, curves), (RepairPixel{0, 65535, 12}));
}

TEST(CubicFit, InvertsMatricesUpToFourByFour) {
    const double matrix[16] = {2, 1, 0, 3, 0, 4, 1, 1, 5, 0, 2, 0, 1, 1, 1, 2};
    // Each size takes the first n * n values, row by row, as a matrix of its own.
    for (std::int32_t n = 1; n <= 4; ++n) {
        double inverse[16];
        ASSERT_TRUE(Invert(inverse, matrix, n));
        for (std::int32_t i = 0; i < n * n; ++i) {
            double product = 0;
            for (std::int32_t k = 0; k < n; ++k) {
                product += matrix[i / n * n + k] * inverse[k * n + i % n];
            }
            EXPECT_NEAR(product, i / n == i % n, 1e-9) << n;
        }
    }
}

}  // namespace
