// The steps of the default interpolation, each with values worked out by hand, and the results of all
// methods.

#include <gmock/gmock.h>

#include <cmath>

#include "engine/rawprocessing/interpolation/full_frame.h"
#include "engine/rawprocessing/interpolation/kernels/band_kernels.h"
#include "tests/engine/rawprocessing/interpolation/test_mosaic.h"

namespace {

struct Spot {
    std::int32_t dx, dy;
    std::uint16_t level;
};

// 5 x 5 pixels around a red site. Each has its level as sample and as green.
class Patch {
public:
    // The index 12 + 5 * dx + dy goes column by column, with the centre at 12, so a step in x is 5
    // samples. A later spot overwrites an earlier one at the same place.
    Patch(std::uint16_t background, const std::vector<Spot>& spots) {
        std::fill_n(m_samples, 25, background);
        for (const Spot& spot : spots)
            m_samples[12 + 5 * spot.dx + spot.dy] = spot.level;
        for (int i = 0; i < 25; ++i) {
            m_rgb[i] = {0, m_samples[i], 0};
            m_columns[i / 5] = &m_rgb[i / 5 * 5];
        }
    }
    // Points into this patch, so the patch has to outlive it. A green written through it is read
    // back with G(0, 0).
    band_kernels::Pixel Centre() const { return {&m_samples[12], 5, m_columns, 2}; }

private:
    std::uint16_t m_samples[25];
    RgbSamples m_rgb[25];
    RgbSamples* m_columns[5];
};

TEST(BandKernelsTest, GreenFollowsThePatternOfItsNeighbours) {
    // The line that ends gets the mean of the middle two of 600, 800, 1200 and 5000, which is
    // 1000, and the three bright ones get (3000 + 3400) / 2 = 3200. The rising corner mirrors the
    // falling one: (9 * (1500 + 3100) - 500 - 1000) / 16 = 2493.
    const struct {
        const char* name;
        std::uint16_t up, down, left, right;
        std::vector<Spot> others;
        std::int32_t green;
        bool isDecided = true;
    } cases[] = {
        {"a dark line along the row", 1200, 5000, 600, 800, {}, 700},
        {"a dark line along the column", 600, 800, 5000, 1200, {}, 700},
        {"a dark line that ends", 1200, 5000, 600, 800, {{-2, 1, 650}}, 1000},
        {"the end of a bright line", 600, 5000, 1000, 1200, {{0, 0, 2002}}, 3050},
        {"three bright ones", 100, 3000, 3400, 3900, {}, 3200},
        // (9 * (1500 + 3100) - 1000 - 4000) / 16
        {"a falling corner", 1400, 3000, 1600, 3200, {{2, 1, 5000}, {1, 2, 3000}}, 2275},
        {"a rising corner", 3000, 1400, 1600, 3200, {{-2, 1, 600}, {-1, 2, 400}}, 2493},
        {"a corner whose side stands out", 2000, 2600, 1000, 3600, {}, 2300},
        // 2 * (1200 + 3000) / 2 - (7 * 1000 + 5000) / 8
        {"a stripe", 3000, 3400, 800, 1200, {{2, -1, 5000}}, 2700, false},
    };
    // Copied, not referenced, because the four direct neighbours are appended to the spots. They
    // come last and so win over a spot at the same place.
    for (auto [name, up, down, left, right, spots, green, isDecided] : cases) {
        spots.insert(spots.end(), {{0, -1, up}, {0, 1, down}, {-1, 0, left}, {1, 0, right}});
        const Patch patch(1000, spots);
        // Green is written even when the answer is false, as the stripe with its 2700 shows.
        EXPECT_EQ(band_kernels::InterpolateGreenEdge(patch.Centre()), isDecided) << name;
        EXPECT_EQ(patch.Centre().G(0, 0), green) << name;
    }
}

TEST(BandKernelsTest, AZipperBetweenSmoothLinesIsClosed) {
    const Patch row(1000, {{-1, 0, 2000}, {1, 0, 2200}});
    EXPECT_EQ(band_kernels::DetectZipper(row.Centre()), PixelState::kHorizontalZipper);
    band_kernels::InterpolateRedBlue(row.Centre(), 0, 0, PixelState::kHorizontalZipper);
    // The green of 1000 gives way to the mean of left and right, (2000 + 2200) / 2.
    EXPECT_EQ(row.Centre().G(0, 0), 2100);
    EXPECT_EQ(band_kernels::DetectZipper(Patch(1000, {{0, -1, 500}, {0, 1, 520}}).Centre()),
              PixelState::kVerticalZipper);
    // Above the centre is 1000 and below it 1500, so the lines on both sides no longer agree.
    EXPECT_EQ(band_kernels::DetectZipper(Patch(1000, {{-1, 0, 2000}, {1, 0, 2200}, {0, 1, 1500}}).Centre()),
              PixelState::kUndecidedGreen);
}

TEST(BandKernelsTest, AGreenBesideMuchBrighterColourIsEvenedOut) {
    const Patch patch(1000, {{-1, 0, 5000}, {1, 0, 5000}, {1, -1, 1400}});
    band_kernels::WriteTextured(patch.Centre(), 1, 2000);
    EXPECT_EQ(patch.Centre().G(0, 0), (4800 + 4 * 2000) / 8);
}

// Fields of 24 x 24 pixels with what makes the methods take their different paths.
double SampleCard(std::int32_t x, std::int32_t y, int channel) {
    constexpr double red[] = {42000, 5000, 2500};
    constexpr double leaf[] = {9000, 19000, 14000};
    const std::uint32_t hash = (x * 7919u + y * 104729u + channel * 31u) * 2654435761u;
    // The top 10 bits of the product remain, so the noise runs from 0 to 1023.
    const double noise = (hash ^ hash >> 15) * 2246822519u >> 22;
    switch (x / 24 + 4 * (y / 24)) {
        case 1:
            return x == 36 && y == 14 ? 65535 : 30000 + noise;
        case 2:
            return noise + ((x + 2 * y) % 13 < 5 ? red : leaf)[channel];
        case 4:
            return 40 * noise;
        case 5:
            return (x % 5 == 0 || y % 7 == 0 ? 3 : 1) * leaf[channel] + noise;
        case 6:
            return (x + y) % 3 == 0 || x % 4 == 0 ? 65535 : 20000 + 8 * noise;
        case 9:
            return channel == 1 ? 12000 + 9000 * (x % 2) + noise : 16000 + 3 * noise;
        case 10:
            return channel == 1 ? 15000 + noise : 12000 + 9 * noise;
        default:
            return leaf[channel] + 40 * x + noise;
    }
}

// Old captures are developed again, and must look as they did. These figures were recorded, not derived:
// they change when any step of a method does.
TEST(InterpolationResultsTest, StayAsTheyAre) {
    constexpr std::uint8_t wholeFrame = 16;
    const std::pair<std::uint8_t, double> cases[] = {
        {7, 6747.900},  {16, 8328.482}, {32, 6795.849}, {33, 7058.946}, {54, 6891.244},
        {40, 6997.090}, {41, 7049.196}, {42, 7029.734}, {64, 7310.968}, {68, 6850.114}};
    for (const auto& [options, expected] : cases) {
        TestMosaic mosaic({96, 96}, SampleCard);
        // The 16 picks InterpolateFullFrame and is not passed as an option.
        options == wholeFrame ? InterpolateFullFrame(mosaic.image, {}) : mosaic.Interpolate(options);
        // The error covers all 96 * 96 * 3 = 27648 values, borders included; i % 3 is the channel,
        // i / 3 % 96 the column and i / 3 / 96 the row.
        double squares = 0;
        for (std::int32_t i = 0; i < std::ssize(mosaic.output); ++i)
            squares += std::pow(mosaic.output[i] - SampleCard(i / 3 % 96, i / 3 / 96, i % 3), 2);
        EXPECT_NEAR(std::sqrt(squares / mosaic.output.size()), expected, 0.01) << +options;
    }
}

}  // namespace
