/*
 * Checks how stored lens data becomes gains that brighten a picture away from its centre, and how
 * a capture is flattened without such data. A lens setting is looked up as an entry of values at
 * rings; these are interpolated into profiles and maps or applied straight to raw samples. The
 * analysis instead measures the fall-off in the capture itself, corrects it there and writes a
 * report beside it. Gains count 8192 as 1.
 */
#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>

#include "engine/spare/vignetting/radial_gains.h"
#include "engine/spare/vignetting/vignetting_analysis.h"
#include "tests/support/engine/memory_stream_factory.h"

namespace {

using testing::HasSubstr;

constexpr LensSetting kWideOpen{1, 0, 28};

VignettingEntry Lookup(const LensSetting& setting) {
    VignettingEntry entry;
    EXPECT_TRUE(LookupVignettingEntry(setting, entry));
    return entry;
}

TEST(VignettingDataBase, ChoosesByLensFocalLengthAndAperture) {
    VignettingEntry entry = Lookup(kWideOpen);
    EXPECT_EQ(entry.base[1], 2 * 4179);
    EXPECT_THAT(entry.slopes, testing::ElementsAre(490, 206, 152, 154, 140, 140, 138, 142, 150, 152, 166, 176,
                                                   192, 208, 236, 264, 264, 0, 0, 0, 0, 0));
    EXPECT_EQ(Lookup({2, 0, 10}).base[16], 2 * 8677);
    EXPECT_EQ(Lookup({3, 5000, 320}).base[16], 2 * 4302);
    // Aperture 24 lies halfway between 20 and 28 and gets the mean of their values, with 1 allowed
    // for rounding.
    EXPECT_NEAR(Lookup({2, 0, 24}).base[16], (Lookup({2, 0, 20}).base[16] + Lookup({2, 0, 28}).base[16]) / 2,
                1);
    // Focal lengths aren't interpolated: 450, halfway between 400 and 500, takes the values of 500
    // unchanged.
    EXPECT_EQ(Lookup({4, 450, 56}).base, Lookup({4, 500, 56}).base);
    EXPECT_NE(Lookup({4, 450, 56}).base, Lookup({4, 400, 56}).base);
    EXPECT_EQ(Lookup({4, 950, 56}).base, Lookup({4, 900, 56}).base);
    EXPECT_FALSE(LookupVignettingEntry({5, 0, 28}, entry));
}

TEST(VignettingDataBase, ConvertsThousandths) {
    VignettingEntry entry{.base = {1000, 2000, 100}};
    VignettingValues offsets = entry.base;
    EXPECT_TRUE(ToSignedOffsets(2, offsets));
    EXPECT_EQ(offsets[1], 128);
    EXPECT_TRUE(ToGainsAndSlopes(2, entry));
    // A gain is 8192 * 1000 / value, so 1000 gives 8192 and 2000 gives 4096. For 100 that would be
    // 81920, so the limit of 24576 holds, as it does for the fourth value, which the initializer
    // leaves at zero.
    EXPECT_THAT(std::span(entry.base).first(4), testing::ElementsAre(8192, 4096, 24576, 24576));
    EXPECT_EQ(entry.slopes[0], -12091);
}

TEST(RadialGains, MapsAndProfilesInterpolateBetweenTheRings) {
    const VignettingEntry entry = Lookup(kWideOpen);
    std::vector<std::uint16_t> profile(2500);
    RadialProfileBySquare(kWideOpen, profile);
    // 1000 pixels lie between the limits 894 (10150) and 1043 (10764).
    EXPECT_EQ(profile[1000], 10572);
    EXPECT_GT(profile[2499], 24576);
    RadialProfileByRadius(kWideOpen, profile);
    // Linear in the radius, 10150 + 614 * 106 / 149 gives 10586. The square of the radius has
    // covered a smaller part of the step at this point, hence the lower 10572 above.
    EXPECT_EQ(profile[1000], 10586);

    // The map holds a gain as its distance from 1 in units of 1/128: 10572 * 128 / 8192 is 165,
    // and less 128 that is 37.
    constexpr int kOffset = 10572 * 128 / 8192 - 128;
    std::vector<std::int16_t> entries(810 * 900);
    const GainMap map{entries, 810};
    BuildGainMap(entry, 700, 100, 104, map, 2);
    EXPECT_EQ(entries[100 * 810 + 800], kOffset);
    EXPECT_EQ(entries[101 * 810 + 800], 0);
    BuildGainMapPaired(entry, 0, 1, 700, map);
    EXPECT_EQ(entries[98 * 810 + 801], kOffset);
    BuildQuarterMapPhase(entry, 1, 1, map);
    EXPECT_EQ(entries[299 * 810 + 801], kOffset);
    EXPECT_EQ(entries[99 * 810 + 601], kOffset);
}

TEST(RadialGains, EachWayBrightensTheUpperHalfAwayFromTheCentre) {
    MemoryStreamFactory files;
    using Raw = std::span<std::uint16_t>;
    // At 400 pixels to the left and 300 up, for a level of 8192.
    const std::pair<void (*)(Raw, std::int32_t), int> ways[] = {
        {[](Raw raw, std::int32_t width) { ApplySeparableProfile(kWideOpen, raw, width); },
         8744 * 8571 / 8192},
        {[](Raw raw, std::int32_t width) { ApplySeparableProfileBySquare(kWideOpen, raw, width); },
         8733 * 8570 / 8192},
        {ApplyGainTableBySquare, 8798},
        {ApplyGainTableByRadius, 8444},
        {TestVignettingCorrection, 8896}};
    // The two separable ways multiply a horizontal by a vertical gain; the others take a single
    // gain for the distance of 500 pixels.
    for (const auto& [apply, expected] : ways) {
        std::vector<std::uint16_t> raw(1000 * 800, 8192);
        raw[0] = 65000;
        apply(raw, 1000);
        EXPECT_EQ(raw[99 * 1000 + 101], expected);
        EXPECT_EQ(raw[99 * 1000 + 901], expected);
        EXPECT_LT(raw[99 * 1000 + 501], 8600) << "the middle column is multiplied once";
        EXPECT_EQ(raw[0], 65535);
        EXPECT_EQ(raw[400 * 1000], 8192);
    }
    EXPECT_TRUE(files.files.contains("VignData_01_0000_028.txt"));
}

TEST(VignettingAnalysis, FlattensEachColourAndReports) {
    MemoryStreamFactory files;
    constexpr int kWidth = 1200;
    std::vector<std::uint16_t> raw(kWidth * 900);
    for (int i = 0; i < std::ssize(raw); ++i) {
        const int x = i % kWidth;
        const int y = i / kWidth;
        // hypot(600, 450) is 750, so a corner loses 20 percent, or 40 percent at sites where both
        // coordinates are odd.
        const double fallOff = x % 2 && y % 2 ? 0.4 : 0.2;
        raw[i] = std::uint16_t((20000 + 5000 * (x % 2)) *
                               (1 - fallOff * std::pow(std::hypot(x - 600, y - 450) / 750, 2)));
    }
    CFileSpec capture;
    capture.SetPath("folder");
    capture.SetName("shot.tif");
    const std::string report = CVignettingAnalysis(&capture).Analyse(raw, kWidth);
    for (const int i : {0, 1, kWidth + 1, 450 * kWidth + 300, 451 * kWidth + 601, 900 * kWidth - 1})
        EXPECT_NEAR(raw[i] / (20000.0 + 5000 * (i % 2)), 1.04, 0.09) << i;
    EXPECT_THAT(report, HasSubstr("Center Y\t450\t450\t450\t450\nCenter  deviation X\t0\t0\t0\t0\n"));
    EXPECT_THAT(report, HasSubstr("\n0\t256\t256\t256\t256\t256\n149\t247\t251\t251\t251\t250\n"));
    EXPECT_THAT(report, testing::EndsWith("\n1341\t0\t0\t0\t0\t169\n"));
    capture.SetName("shot.txt");
    EXPECT_EQ(files.files.at(capture.GetFullPath())->GetSize(), std::ssize(report));
}

TEST(VignettingAnalysis, LeavesFlatAndSmallCapturesAsTheyAre) {
    for (const int width : {701, 300, 2}) {
        std::vector<std::uint16_t> raw(width * width, 3000);
        CVignettingAnalysis().Analyse(raw, width);
        EXPECT_EQ(std::ranges::count(raw, 3000), std::ssize(raw)) << width;
    }
}

TEST(VignettingAnalysis, FindsTheBrightestWindow) {
    std::vector<std::uint16_t> raw(500 * 400, 100);
    for (int y = 120; y < 250; ++y)
        std::fill_n(&raw[y * 500 + 300], 130, 60000);
    // The bright square covers columns 300 to 429 and rows 120 to 249, so its middle is at 364.5
    // and 184.5; the search comes within two pixels of it.
    const CXPoint found = FindBrightestWindow(raw, 500).value();
    EXPECT_EQ(found.m_x, 364);
    EXPECT_EQ(found.m_y, 186);
    EXPECT_FALSE(FindBrightestWindow(raw, 100));
}

}  // namespace
