/*
 * Compares a variant of the window pass with bilinear interpolation, then runs separate filters
 * one after another on a single mosaic. That second test depends on its order: the filters work on
 * the samples and the output that earlier steps have left, and FillOutput brings the output back
 * to a known level.
 */
#include <gmock/gmock.h>

#include "engine/foundation/streams/stream_memory.h"
#include "engine/rawprocessing/interpolation/bilinear.h"
#include "engine/rawprocessing/interpolation/green_crosstalk.h"
#include "engine/spare/interpolation/spare_filters.h"
#include "engine/spare/interpolation/window_pass_variant.h"
#include "tests/engine/rawprocessing/interpolation/test_mosaic.h"

namespace {

using testing::ElementsAre;

TEST(WindowPassVariantTest, MakesLessFalseColourAtEdgesThanBilinear) {
    constexpr RawFrame frame{200, 200};
    constexpr ChannelGains gains{1.9, 1.1, 1.4};
    const Scene rings = [](std::int32_t x, std::int32_t y, int) { return Rings(x, y, 1); };
    TestMosaic bilinear(frame, rings, gains);
    bilinear.Interpolate(40, InterpolationMode::kBilinear);
    TestMosaic variant(frame, rings, gains);
    CAdaptiveWindowPassVariant(CInterpolationPass(variant.image, 32)).Run({});
    EXPECT_LT(MeasureFalseColor(variant, 14), MeasureFalseColor(bilinear, 14) * 0.6);
}

TEST(SpareFiltersTest, DoWhatTheyPromise) {
    TestMosaic mosaic({24, 24},
                      [](std::int32_t x, std::int32_t y, int c) { return x == 9 ? 0 : 5000 + 1000 * c; });
    const CInterpolationImage& image = mosaic.image;
    const CInterpolationPass pass(image, 32);
    InterpolateBilinearPass(pass);
    EXPECT_THAT(At(mosaic, 23, 0), ElementsAre(5000, 6000, 7000));
    EXPECT_THAT(UpperHalfMeans(image, 16, 10), ElementsAre(5000u, 6000u, 7000u));
    EXPECT_FALSE(IsDetailPixel(pass, 16, 16));
    image.Sample(17, 16) = 20000;
    EXPECT_TRUE(IsDetailPixel(pass, 17, 16));
    // Column 9 was made as zeros, so the 6000 expected at row 10 can only come from the columns
    // around it.
    RepairColumn(image, 9);
    EXPECT_EQ(image.Sample(9, 10), 6000);

    FillOutput(image, {1000, 1000, 1000});
    image.OutputPixel(5, 5)[0] = 1900;
    LumaChroma spike = pass.ToLumaChromaPixel(image.OutputPixel(5, 5));
    EXPECT_EQ(ChooseChromaByDirection(pass, spike, 5, 5, 2), 2);
    EXPECT_NEAR(spike.chroma[1], 0, 5);
    // The sum of 9900 gives a weight of 36/256 to each neighbour.
    SmoothDarkAreas(image);
    // Four neighbours at 36/256 leave 112/256 for the middle: 1900 * 112 / 256 + 1000 * 144 / 256
    // is 1393.75, rounded to 1394.
    EXPECT_EQ(At(mosaic, 5, 5)[0], 1394);

    FillOutput(image, {20000, 20000, 20000});
    image.OutputPixel(8, 9)[1] = 60000;
    SmoothChromaInDetail(image);
    EXPECT_LT(At(mosaic, 8, 9)[1] - At(mosaic, 8, 9)[0], 8000);
    GreyFromGreen(image);
    CStreamMemory dump;
    DumpOutput(image, dump);
    // The first sample follows twelve other bytes and has its low byte first: 0x20, 0x4E is 20000.
    EXPECT_THAT(std::span(dump.GetBytes()).first(14),
                ElementsAre(255, 255, 0, 0, 0, 0, 0, 0, 255, 255, 0, 0, 0x20, 0x4E));
}

}  // namespace
