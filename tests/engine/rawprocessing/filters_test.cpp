/*
 * Runs the filters of multi-shot series and the colour corrections on small synthetic pictures,
 * mostly a flat ground with one bright dot, whose response shows the kernel directly. The filters
 * are first called on their own; then whole renderings through CMultiShotImage must give the same
 * numbers, which shows which filter a setting selects. Settings reach the engine through
 * TestPreferences rather than as arguments, so a value set for one rendering still holds for the
 * next in that test. The last tests check which correction and matrices a sensor number gets and
 * that the fast colour path follows the exact one.
 */
#include <gmock/gmock.h>

#include <cmath>

#include "engine/colour/maths/lab_converter.h"
#include "engine/colour/raw_correction/sensor_color_corrections.h"
#include "engine/rawprocessing/development/fast_color_path.h"
#include "engine/rawprocessing/development/luma_chroma.h"
#include "engine/rawprocessing/multishot/multi_shot_filters.h"
#include "engine/rawprocessing/multishot/multi_shot_image.h"
#include "engine/rawprocessing/multishot/position_kernels.h"
#include "engine/rawprocessing/multishot/series_cleanup.h"
#include "tests/engine/rawprocessing/test_sensor.h"

using testing::ElementsAre;

namespace {

// An RGB picture painted by a function of x, y and channel. The image is a view into samples, so
// samples must be declared first, and a copied Picture would still show the pixels of its source.
struct Picture {
    Picture(std::int32_t width, std::int32_t height, const std::function<double(int, int, int)>& paint)
        : samples(3 * width * height), image(RgbImage::Packed(samples.data(), width, height)) {
        for (std::int32_t i = 0; i < std::ssize(samples); ++i) {
            samples[i] = ClampToSample(paint(i / 3 % width, i / 3 / width, i % 3));
        }
    }
    std::int32_t At(std::int32_t x, std::int32_t y, std::int32_t channel = 1) const {
        return image.Pixel(x, y)[channel];
    }
    // Source and target are the same buffer, so the rendering replaces the picture. A failed
    // ASSERT_TRUE leaves just this method; the calling test goes on and compares an unrendered
    // picture.
    void Render(MultiShotKind kind, bool full, const ChannelGains& gains = {1, 1, 1},
                bool strongSharpening = false) {
        CMultiShotImage series(kind, strongSharpening);
        series.SetTarget(samples, 3 * image.width, image.width, image.height);
        ASSERT_TRUE(series.PrepareRendering(&gains, nullptr) && series.Render(full, samples, nullptr));
    }

    Samples samples;
    RgbImage image;
};

// The dot lies at the seam of two bands.
Picture MakeDot(double ground, double dot) {
    return Picture(20, 140, [=](auto x, auto y, auto) { return x == 10 && y == 128 ? dot : ground; });
}

TEST(SeriesFilters, ParabolasAreCrossedAtTheNearerPlace) {
    // The last three arguments are the heights of a parabola at -1, 0 and 1, the first is the
    // height to reach. 0, 1, 2 is a straight line that reaches 1.5 at 0.5; 4, 0, 4 is 4x² and
    // reaches 1 at 0.5 and at -0.5.
    EXPECT_EQ(SolveParabolaCrossing(1.5, 0, 1, 2), 0.5);
    EXPECT_EQ(SolveParabolaCrossing(1, 4, 0, 4), 0.5);
    EXPECT_EQ(SolveParabolaCrossing(-0.5, 4, 0, 0), 0.5);
    // A height below the vertex and a flat curve have no crossing.
    EXPECT_FALSE(SolveParabolaCrossing(-1, 4, 0, 4) || SolveParabolaCrossing(1, 3, 3, 3));
}

TEST(SeriesFilters, TheFullRenderingSharpensButNotBesideHighlights) {
    TestPreferences preferences;
    // Smoothed, the dot keeps 0.5 and gives 0.125 to a neighbour; the Gaussian keeps 0.3183 and gives 0.1171.
    // The luminance weights sum to 0.991, so a little of grey passes as colour.
    Picture dot = MakeDot(10000, 20000);
    dot.Render(MultiShotKind::kFourShots, true);
    // The result is the smoothed value plus four times its distance from the Gaussian, here about
    // 22268.
    EXPECT_NEAR(dot.At(10, 128), 10000 + 5000 + 4 * (5000 - 3183), 20);
    EXPECT_NEAR(dot.At(10, 127), 10000 + 1250 + 4 * (1250 - 1171), 20);
    EXPECT_NEAR(dot.At(5, 5), 10000, 1);
    Picture fineDot = MakeDot(10000, 20000);
    fineDot.Render(MultiShotKind::kSixteenShots, true);
    // For sixteen shots the Gaussian is wider and keeps just 0.1456 of the dot, so the same
    // formula sharpens more.
    EXPECT_NEAR(fineDot.At(10, 128), 10000 + 5000 + 4 * (5000 - 1456), 100);

    Picture highlight = MakeDot(62000, 63000);
    highlight.Render(MultiShotKind::kFourShots, true);
    // The dot keeps half of its 1000, which is the smoothing alone; with sharpening it would end
    // near 63227.
    EXPECT_NEAR(highlight.At(10, 128), 62500, 5);
}

TEST(SeriesFilters, EachLightKernelAnswersADot) {
    // The dot rises 9000 above the ground. The unsharp mask takes four times the smoothed value
    // less three times a broader mean: 4 * 4500 - 3 * 1500 at the dot and 4 * 1125 - 3 * 975 above
    // it.
    const struct {
        SeriesSharpening sharpening;
        std::int32_t centre, above;
    } cases[] = {{SeriesSharpening::kGentle, 19000 + 1240, 10000 - 320},
                 // After smoothing the dot has 4500 and its neighbours 1125.
                 {SeriesSharpening::kUnsharpMask, 10000 + 18000 - 3 * 1500, 10000 + 4500 - 3 * 975},
                 {SeriesSharpening::kCross, 10000 + 7500, 10000 + 2625}};
    for (const auto& one : cases) {
        Picture dot = MakeDot(10000, 19000);
        SmoothChroma(dot.image, {.sharpening = one.sharpening}, {});
        EXPECT_THAT((std::array{dot.At(10, 128), dot.At(10, 127)}), ElementsAre(one.centre, one.above));
    }
    Picture dot = MakeDot(10000, 26000);
    SmoothMicroStep(dot.image, nullptr, true, {});
    // The division is done in integers, 32000 / 15 = 2133, so the exact result is 17734.
    EXPECT_EQ(dot.At(10, 128), 10000 + 12000 - 2 * (32000 / 15));
}

TEST(SeriesFilters, TheLightRenderingBalancesAndThenFiltersAsThePreferencesSay) {
    TestPreferences preferences;
    preferences.m_bUseXYZMatrix = false;
    const auto render = [&](MultiShotKind kind, std::uint8_t smoothing, bool positionCorrection, double dot) {
        preferences.m_nSixteenShotSmoothing = smoothing;
        preferences.m_bSixteenShotPositionCorrection = positionCorrection;
        // Painted at half height, so that the gains of 2 restore the ground of 10000 and the dot
        // the single filters were tried with.
        Picture picture = MakeDot(5000, dot / 2);
        picture.Render(kind, false, {2, 2, 2});
        return picture.At(10, 128);
    };
    // 20240 is the answer of the gentle kernel, 23500 that of the unsharp mask and 17734 that of
    // SmoothMicroStep, so these numbers tell which filter ran.
    EXPECT_EQ(render(MultiShotKind::kFourShots, 1, true, 19000), 20240);
    EXPECT_EQ(render(MultiShotKind::kSixteenShots, 0, false, 19000), 23500);
    EXPECT_EQ(render(MultiShotKind::kSixteenShots, 2, false, 26000), 17734);
    Picture twice = MakeDot(10000, 19000);
    SmoothChroma(twice.image, {.sharpening = SeriesSharpening::kUnsharpMask, .twoPasses = true}, {});
    // Position correction replaces the single pass of the unsharp mask by two.
    EXPECT_EQ(render(MultiShotKind::kSixteenShots, 0, true, 19000), twice.At(10, 128));

    // The last call of render left this on, which would bring the two passes back. Off, the strong
    // sharpening gives 17500, the answer of the cross kernel.
    preferences.m_bSixteenShotPositionCorrection = false;
    Picture strong = MakeDot(10000, 19000);
    strong.Render(MultiShotKind::kSixteenShots, false, {1, 1, 1}, true);
    EXPECT_EQ(strong.At(10, 128), 17500);

    Picture zigzag(20, 20, [](auto x, auto, auto) { return x % 2 ? 12000 : 10000; });
    zigzag.Render(MultiShotKind::kFourShots, false);
    // Columns that alternate between 10000 and 12000 must merge into their mean, although the
    // kernel sharpens.
    EXPECT_EQ(zigzag.At(10, 10), 11000);
    Picture saturated(9, 9, [](auto, auto, auto channel) { return channel == kRedChannel ? 65535 : 300; });
    saturated.Render(MultiShotKind::kFourShots, false);
    EXPECT_EQ(saturated.At(4, 4), 65535);

    preferences.m_bUseXYZMatrix = true;
    preferences.m_bSharpenMultiShot = false;
    Picture speck(20, 20, [](auto x, auto y, auto channel) {
        return x == 10 && y == 10 && channel == kBlueChannel ? 19000 : 10000;
    });
    speck.Render(MultiShotKind::kFourShots, false);
    // The blue excess of 9000 is spread over nine pixels, so a neighbour gets about 1000 more blue
    // than green.
    EXPECT_NEAR(speck.At(11, 10, kBlueChannel) - speck.At(11, 10), 1000, 150);

    // Colour in the deepest shadows is noise.
    for (const bool fadesOut : {false, true}) {
        // With the option on, the blue of 30 must come close to the 20 of the other channels; with
        // it off the tint has to survive.
        preferences.m_bMultiShotOption = fadesOut;
        Picture shadow(20, 20, [](auto, auto, auto channel) { return channel == kBlueChannel ? 30 : 20; });
        shadow.Render(MultiShotKind::kFourShots, false);
        EXPECT_EQ(shadow.At(10, 10, kBlueChannel) < 24, fadesOut);
    }
}

TEST(SeriesFilters, ColourSpecksAreSpreadOrRemoved) {
    const CLabConverter converter;
    const auto speck = [](auto x, auto y, auto channel) {
        return x == 10 && y == 10 && channel == kBlueChannel ? 19000 : 10000;
    };
    const auto blueness = [](const Picture& picture, int x) {
        return picture.At(x, 10, kBlueChannel) - picture.At(x, 10);
    };
    Picture spread(20, 20, speck);
    SmoothChroma(spread.image, {.converter = &converter}, {});
    // The dot and its neighbour end with the same tint, 9000 / 9, so the speck is spread evenly
    // and not removed.
    EXPECT_NEAR(blueness(spread, 10), 1000, 150);
    EXPECT_NEAR(blueness(spread, 11), 1000, 150);
    Picture removed(20, 20, speck);
    SuppressChromaImpulses(removed.image, converter, {});
    // Here the speck itself loses its tint; the tolerance of 200 is well below the 1000 that
    // spreading would leave.
    EXPECT_NEAR(blueness(removed, 10), 0, 200);
}

TEST(SeriesFilters, DarkAreasLoseHotBlocksAndNoise) {
    Picture picture(20, 20, [](auto x, auto y, auto channel) {
        if (x / 2 == 4 && y / 2 == 4 && channel == kRedChannel) return 5000;
        return y == 14 && x == 4 ? 340 : 100;
    });
    // The red block covers two by two pixels, and its 5000 falls back to the ground of 100. The
    // single pixel at 340 is treated as noise: it keeps half of its 240 and gives 20 to the pixel
    // beside it.
    CleanDarkAreas(picture.image, 1200, 2, 0, 1);
    EXPECT_EQ(picture.At(8, 8, kRedChannel), 100);
    EXPECT_THAT((std::array{picture.At(4, 14), picture.At(5, 14)}), ElementsAre(220, 120));
}

// Dark discs, near 5000, on a bright ground near 35000, with the edge at a radius of 15; a smaller
// softness makes it steeper. The periods of 49.3 and 47.7 are not whole numbers, so the edges meet
// the pixel grid at many different fractions.
double SoftDiscs(double x, double y, double softness) {
    const double distance = std::hypot(std::fmod(x, 49.3) - 24.6, std::fmod(y, 47.7) - 23.8);
    return 20000 + 15000 * std::tanh((distance - 15) / softness);
}

// Every fourth column and row was measured too far to the right and too low.
TEST(SeriesFilters, APositionThatWasOffIsMovedBack) {
    const auto discs = [](double x, double y) { return SoftDiscs(x, y, 7); };
    const Picture picture(
        600, 600, [&](auto x, auto y, auto) { return discs(x + (x % 4 == 2 && y % 4 == 1 ? 0.4 : 0), y); });
    const CXRect area(0, 0, 600, 600);
    const auto kernels = BuildPositionKernels(*MeasurePositions(picture.image, area, {}), area);
    ASSERT_TRUE(kernels);
    // The kernels are indexed by row and column within a block of four. The samples of position
    // [1][2] were painted 0.4 pixels too far right, so its kernel must draw more from the left
    // than from the right; [0][1] was not moved and stays balanced.
    EXPECT_GT((*kernels)[1][2].left - (*kernels)[1][2].right, 0.06);
    EXPECT_NEAR((*kernels)[0][1].left - (*kernels)[0][1].right, 0, 0.03);

    // Without sharpening, the rendering only smooths once more with the neutral cross.
    TestPreferences preferences;
    preferences.m_bSharpenMultiShot = false;
    const auto renderDot = [&](bool positionCorrection) {
        preferences.m_bSixteenShotPositionCorrection = positionCorrection;
        Picture dotted(600, 600,
                       [&](auto x, auto y, auto) { return discs(x, y) + (x == 25 && y == 24 ? 16000 : 0); });
        dotted.Render(MultiShotKind::kSixteenShots, true);
        return dotted.At(25, 24) - discs(25, 24);
    };
    EXPECT_NEAR(renderDot(false), 16000 * 0.5, 200);
    // The cross applied twice: the centre keeps 0.5 * 0.5, and each of the four neighbours returns
    // 0.125 * 0.125 = 1/64. The dot sits in the middle of a disc, where the ground is nearly
    // level.
    EXPECT_NEAR(renderDot(true), 16000 * (0.25 + 4 / 64.0), 300);

    const CXRect corner(0, 0, 12, 12);
    // Twelve by twelve pixels hold too little to measure, so no kernels are built.
    EXPECT_FALSE(BuildPositionKernels(*MeasurePositions(picture.image, corner, {}), corner));
}

// By its two passes, when every second column was measured too low. Without that the error is 475.
TEST(SeriesFilters, TheLightRenderingAlsoMovesPositionsBack) {
    const auto render = [](double shift) {
        Picture picture(600, 600,
                        [=](auto x, auto y, auto) { return SoftDiscs(x, y + shift * (x % 2 - 0.5), 2); });
        SmoothChroma(picture.image, {.sharpening = SeriesSharpening::kUnsharpMask, .twoPasses = true}, {});
        return picture;
    };
    const Picture exact = render(0);
    const Picture shifted = render(0.15);
    double squares = 0;
    // The comparison leaves out a border of 20 pixels. The root of the sum divided by 560 is the
    // root of the mean square over the 560 * 560 pixels.
    for (std::int32_t i = 0; i < 560 * 560; ++i)
        squares += std::pow(shifted.At(20 + i % 560, 20 + i / 560) - exact.At(20 + i % 560, 20 + i / 560), 2);
    EXPECT_LT(std::sqrt(squares) / 560, 300);
}

TEST(ColorSetup, EachSensorGetsItsCorrection) {
    TestPreferences preferences;
    EXPECT_TRUE(dynamic_cast<CRawColorCorrectionPhilips*>(CreateColorCorrection(2, 5700).get()));
    EXPECT_TRUE(dynamic_cast<CMarloColorCorrection*>(CreateColorCorrection(7, 5700).get()));
    // At 5700 the matrix of the preferences is used unchanged; at 3200 it is adapted to the
    // temperature.
    EXPECT_EQ(CreateColorCorrection(3, 5700)->GetMatrix(), CColorMatrix(preferences.m_aafColorMatrix[3]));
    EXPECT_NE(CreateColorCorrection(3, 3200)->GetMatrix(), CColorMatrix(preferences.m_aafColorMatrix[3]));
    EXPECT_EQ(CreateColorCorrection(6, 5700)->GetToneHigh(), preferences.m_fGammaHigh);
    preferences.m_bSimpleColorCorrection = true;
    EXPECT_TRUE(dynamic_cast<CSimpleColorCorrection*>(CreateColorCorrection(4, 5700).get()));
}

TEST(ColorSetup, ACaptureTakesThePreferencesAndTheTemperatureAnew) {
    TestPreferences preferences;
    TestSensor sensor(20, 20);
    // Changed after the sensor was built, so the matrix can match just when BeginCapture builds
    // the correction again from the preferences and the temperature set before it.
    preferences.m_aafColorMatrix[3][1] += 0.25F;
    sensor.processor.SetColorTemperature(3200);
    sensor.processor.BeginCapture(1, 3, nullptr, 0);
    EXPECT_EQ(sensor.processor.GetColorCorrection()->GetMatrix(),
              CreateColorCorrection(3, 3200)->GetMatrix());
}

TEST(ColorSetup, TheLargeSensorsUseTheirFourMatricesAndNoOthers) {
    // Corrects a fixed set of colours after one element of one matrix was changed.
    const auto correct = [](std::size_t changedMatrix) {
        TestPreferences preferences;
        preferences.m_aafColorMatrix[changedMatrix][4] += 0.25F;
        Samples colors;
        // Two bits of the pixel number choose the level of a channel, 2000, 11000, 20000 or 29000,
        // so the 64 pixels hold all combinations and cover many hues.
        for (std::uint16_t i = 0; i < 3 * 64; ++i)
            colors.push_back(2000 + 9000 * (i / 3 >> 2 * (i % 3) & 3));
        CreateColorCorrection(4, 5700)->CorrectLine(colors, colors);
        return colors;
    };
    // A change to matrix 0 is the reference. If that matrix had an effect, the comparisons with 1
    // to 5, which must show no difference, would fail as well.
    for (std::size_t matrix = 1; matrix < 10; ++matrix)
        EXPECT_EQ(correct(matrix) != correct(0), matrix >= 6) << matrix;
}

TEST(ColorSetup, TheFastPathAgreesWithTheExactOne) {
    TestPreferences preferences;
    // A plain correction with a gamma of 1.
    preferences.SetGammas(1, 1, 1);
    const auto correction = CreateColorCorrection(5, 5700);
    const ChromaLimits& limits = correction->GetChromaLimits();
    // Black, deep shadow, near grey, a very saturated red and full white take both paths to the
    // ends of the range.
    const Samples colors = {0,     0,     0,     30,    90,   20,  700,   400,   300,
                            20000, 21000, 20500, 50000, 9000, 300, 65535, 65535, 65535};
    Samples fast(colors.size());
    Samples exact(colors.size());
    correction->CorrectLine(exact, colors);
    GetFastColorPath().CorrectLine(fast, colors, correction->GetMatrix().ToFloats(),
                                   limits.lumaWeights.ToFloats(), limits);
    for (std::size_t i = 0; i < colors.size(); ++i) {
        // The fast path may round differently, so a difference of 2 steps is allowed.
        EXPECT_NEAR(fast[i], exact[i], 2) << i;
    }
}

}  // namespace
