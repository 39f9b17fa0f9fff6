/*
 * Checks the shrinking of pictures by computing the same pixels in two ways and comparing them,
 * without fixed expected values. ColumnMeans has to give the same row with each set of
 * instructions, and PixelShrinker the same row at once as column by column. Both tests take their
 * geometry from kShrinkings and their pixels from MakePixels.
 */
#include "platform/window/drawing/pixel_shrink.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

namespace {

// 211 is 13 * 16 + 3, so a row does not divide evenly into groups of 4, 8 or 16 pixels.
constexpr int kSourceWidth = 211;

// Where `from` source pixels from `fromStart` on, up to the source's end, are drawn as `to` pixels.
struct Shrinking {
    int fromStart, from, to;

    CoveredPixels Cover(int first, int count) const {
        std::vector<int> nearest(count);
        // Takes the source pixel under the middle of the drawn one. With 211 drawn as 70, place 0
        // gives 1 * 211 / 140 = 1 and place 69 gives 139 * 211 / 140 = 209. Since `first` is
        // added, a single column gets the same value as in the whole row.
        for (int place = 0; place < count; ++place)
            nearest[place] = fromStart + (2 * (first + place) + 1) * from / (2 * to);
        return {fromStart, from, to, first, nearest, kSourceWidth};
    }
};

// Nearly as large as the source, the window's usual scales, and so small that fewer columns fit a register;
// the last keeps its width.
constexpr Shrinking kShrinkings[] = {{0, 211, 200}, {3, 208, 125}, {0, 211, 70}, {10, 201, 55},
                                     {0, 211, 41},  {1, 210, 9},   {5, 206, 206}};

std::vector<std::uint8_t> MakePixels(std::size_t bytes) {
    // The fixed seed gives the same pixels on every run.
    std::minstd_rand random(5);
    std::vector<std::uint8_t> pixels(bytes);
    // Every other pair of pixels is white, for sums to run over.
    for (std::size_t place = 0; place < bytes; ++place)
        pixels[place] = place / 8 % 2 ? 255 : static_cast<std::uint8_t>(random());
    return pixels;
}

}  // namespace

TEST(ColumnMeans, AreTheSameWithAllInstructions) {
    using Simd = ColumnMeans::Simd;
    const std::vector<std::uint8_t> source = MakePixels(4 * kSourceWidth);
    for (const Shrinking& shrinking : kShrinkings) {
        const auto average = [&](Simd simd) {
            ColumnMeans means(shrinking.Cover(0, shrinking.to), kSourceWidth, simd);
            // GetPixels is the input of Average and must be filled before it. It begins at the
            // first covered pixel, not at the start of the source row.
            std::copy_n(source.begin() + 4 * shrinking.fromStart, means.GetPixels().size(),
                        means.GetPixels().begin());
            std::vector<std::uint32_t> row(shrinking.to);
            means.Average(row.data());
            return row;
        };
        const std::vector<std::uint32_t> expected = average(Simd::None);
        for (const Simd simd : {Simd::Avx2, Simd::Avx512}) {
            // Relies on the order of the Simd values: sets above the one that GetSimd reports are
            // skipped.
            if (simd <= ColumnMeans::GetSimd()) {
                EXPECT_EQ(average(simd), expected) << shrinking.to << " with " << static_cast<int>(simd);
            }
        }
    }
}

TEST(PixelShrinker, MakesTheSamePixelsOneByOneAsInRows) {
    constexpr int height = 12, rowBytes = 4 * kSourceWidth;
    const std::vector<std::uint8_t> source = MakePixels(height * rowBytes);
    for (const int rowsTo : {7, 3}) {
        // Only the middle drawn row is made. Its nearest source row is 6 both times: 7 * 12 / 14
        // for row 3 of 7, and 3 * 12 / 6 for row 1 of 3.
        const int nearest[] = {height / 2};
        const CoveredPixels rows(0, height, rowsTo, rowsTo / 2, nearest, height);
        for (const Shrinking& shrinking : kShrinkings) {
            std::vector<std::uint32_t> whole(shrinking.to), single(shrinking.to);
            PixelShrinker(source.data(), rowBytes, kSourceWidth, shrinking.Cover(0, shrinking.to), rows)
                .MakeRow(0, whole.data());
            for (int column = 0; column < shrinking.to; ++column)
                PixelShrinker(source.data(), rowBytes, kSourceWidth, shrinking.Cover(column, 1), rows)
                    .MakeRow(0, &single[column]);
            EXPECT_EQ(whole, single) << shrinking.to << " in " << rowsTo;
        }
    }
}
