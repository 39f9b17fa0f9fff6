/*
 * Checks the interpolation of a colour mosaic, from whole pictures down to single passes. Many
 * tests let TestMosaic divide a scene by the gains into a sensor plane, run Interpolate with one
 * byte of options, and compare the output with the scene, a bound or another run. Tests of single
 * passes fill the output by hand, run one step and compare a few pixels with worked figures.
 * Places are given as column and row of the frame, which At also finds in a turned output, so
 * pictures of different rotation compare directly.
 */
#include <gmock/gmock.h>

#include <cmath>
#include <random>

#include "engine/foundation/threads/parallel_for.h"
#include "engine/pipeline/tasks/task_queues.h"
#include "engine/rawprocessing/interpolation/adaptive/interpolate_adaptive.h"
#include "engine/rawprocessing/interpolation/bilinear.h"
#include "engine/rawprocessing/interpolation/classic/classic_chain.h"
#include "engine/rawprocessing/interpolation/cubic_midpoint.h"
#include "engine/rawprocessing/interpolation/full_frame.h"
#include "engine/rawprocessing/interpolation/green_crosstalk.h"
#include "engine/rawprocessing/interpolation/pass_area.h"
#include "engine/rawprocessing/interpolation/pixel_operations.h"
#include "engine/rawprocessing/raw_image_buffer.h"
#include "tests/engine/rawprocessing/interpolation/test_mosaic.h"

namespace {

using testing::ElementsAre;

// Classic; window pass plain, with guard, with dark detail and window check; kernels plain, with gradients
// and without chroma filter; cubic plain and with guard.
constexpr std::uint8_t kSettings[] = {7, 32, 33, 54, 40, 41, 42, 64, 68};
constexpr ChannelGains kGains{1.9, 1.1, 1.4};

double Flat(std::int32_t, std::int32_t, int channel) {
    return 14000 + 3000 * channel;
}
double Grey(std::int32_t, std::int32_t, int) {
    return 12000;
}
// The seed comes from the place alone, so the order of the calls does not matter. About one value
// in nine is 0, and the rest go up to 79999, beyond the 65535 that a sample can hold.
double Noise(std::int32_t x, std::int32_t y, int) {
    const std::uint32_t value = std::mt19937(x * 7919 + y)() % 90000;
    return value < 10000 ? 0 : value - 10000;
}

TEST(InterpolationTest, FlatColourStaysFlatAndARampGreyInEverySettingRotationAndSize) {
    const RawFrame frames[] = {{48, 40}, {49, 41}, {55, 47, 5, 4, 3, 5}, {52, 46, 4, 3, 4, 3}};
    const Scene ramp = [](std::int32_t x, std::int32_t y, int) { return 9000 + 20 * x + 30 * y; };
    for (const std::uint8_t options : kSettings) {
        for (const RawFrame& frame : frames) {
            for (const std::int16_t rotation : {0, 90, 180, 270}) {
                SCOPED_TRACE(testing::Message() << +options << ", width " << frame.width << ", " << rotation);
                TestMosaic flat(frame, Flat, kGains, rotation);
                flat.Interpolate(options);
                // The kernels' sharpening lifts the luma by 3.5 %, which is 570.
                const bool lifts = options & kBandKernels;
                EXPECT_LT(MeasureError(flat, Flat, 0), lifts ? 620 : 45);
                // The centre pixel is the reference here, so evenness is held to 45 even where the
                // kernels lift the level as a whole.
                const Scene lifted = [&](std::int32_t, std::int32_t, int c) { return At(flat, 20, 20)[c]; };
                EXPECT_LT(MeasureError(flat, lifted, 0), 45);
                EXPECT_NEAR(At(flat, 20, 20)[1], 17000 + lifts * 560, 45);
                TestMosaic grey(frame, ramp, kGains, rotation);
                grey.Interpolate(options);
                EXPECT_LT(MeasureFalseColor(grey, 0), 60);
            }
        }
    }
}

TEST(InterpolationTest, RotationAndThreadsChangeNoValue) {
    const RawFrame frame{67, 700, 3, 2, 1, 2};
    for (const std::uint8_t options : kSettings) {
        TestMosaic upright(frame, Noise, kGains);
        {
            // The limit ends with this block, so one thread makes the upright picture and the
            // usual number makes the turned one.
            const CThreadLimit oneThread(1);
            upright.Interpolate(options);
        }
        TestMosaic turned(frame, Noise, kGains, 90);
        turned.Interpolate(options);
        // At takes frame coordinates for both, so the rotation drops out. Among at most 67 * 700 *
        // 3 = 140700 values, a single one off by 1 gives 0.0026 or more, so 1e-9 asks for equal
        // values. The 0.1 of setting 7 lets about one value in a hundred differ by 1.
        EXPECT_LT(MeasureError(
                      turned, [&](std::int32_t x, std::int32_t y, int c) { return At(upright, x, y)[c]; }, 0),
                  options == 7 ? 0.1 : 1e-9)
            << +options;
        // Turned clockwise, the lower left corner comes first.
        EXPECT_EQ(turned.image.OutputPixel(3, 697), turned.output.data());
    }
}

TEST(InterpolationTest, SurvivesBlackSaturatedAndTinyFrames) {
    const Scene scenes[] = {[](auto...) { return 0; }, [](auto...) { return 65535; },
                            [](std::int32_t x, std::int32_t y, int) { return (x * y) % 31 == 7; }, Noise};
    for (const std::uint8_t options : kSettings) {
        for (const std::int32_t side : {1, 2, 3, 4, 5, 9, 11, 14, 17, 40}) {
            for (const Scene& scene : scenes) {
                TestMosaic mosaic({side + 1, side + 3, 1, 0, 1, 0}, scene);
                // Set after the samples were made, so these gains are not divided out: 65535 * 12
                // is far beyond 16 bits and has to end near 65535 instead of wrapping round.
                mosaic.image.m_Gains = {9.5, 1, 12};
                mosaic.Interpolate(options);
                // The scenes are told apart by their address, so the black one has to stay first
                // and the saturated one second.
                if (&scene == scenes) {
                    EXPECT_THAT(mosaic.output, testing::Each(0)) << +options << ", " << side;
                } else if (&scene == scenes + 1 && side > 1) {
                    EXPECT_THAT(mosaic.output, testing::Each(testing::Gt(65000))) << +options << ", " << side;
                }
                TestMosaic whole({side, side + 1}, scene);
                InterpolateFullFrame(whole.image, {});
                InterpolateBilinear(whole.image, {});
            }
        }
    }
}

TEST(InterpolationTest, MakesLessFalseColourAtEdgesThanBilinear) {
    const RawFrame frame{200, 200};
    const Scene rings = [](std::int32_t x, std::int32_t y, int) { return Rings(x, y, 1); };
    TestMosaic bilinear(frame, rings, kGains);
    bilinear.Interpolate(40, InterpolationMode::kBilinear);
    const double limit = MeasureFalseColor(bilinear, 14) * 0.6;
    for (const std::uint8_t options : {7, 32, 33, 48, 40, 41}) {
        TestMosaic mosaic(frame, rings, kGains);
        mosaic.Interpolate(options);
        EXPECT_LT(MeasureFalseColor(mosaic, 14), limit) << +options;
        EXPECT_LT(MeasureError(mosaic, rings, 14, options & kBandKernels ? 1.035 : 1),
                  MeasureError(bilinear, rings, 14))
            << +options;
    }
    TestMosaic whole(frame, rings);
    InterpolateFullFrame(whole.image, {});
    EXPECT_LT(MeasureFalseColor(whole, 14), limit);
    InterpolateRedBlueLog(whole.Frame());
    EXPECT_LT(MeasureFalseColor(whole, 14), limit);
}

// The dark colours say nothing of the bright ones, and their noise must not land there.
TEST(InterpolationTest, AStrongColourComesOutNoNoisierThanItWentIn) {
    constexpr std::uint8_t wholeFrame = 16;
    // A channel at -15 lies below black, so it is compared with 0, the lowest value that the
    // output can hold.
    constexpr std::array<double, 3> colours[] = {{20000, 1500, 1500}, {20000, 100, 100},
                                                 {300, 1500, 20000},  {100, 300, 3000},
                                                 {20000, 300, 16000}, {-15, 3000, 12600}};
    constexpr std::int32_t size = 64;
    // Where one method finds its own black border.
    constexpr std::int32_t border = 4;
    for (const auto& colour : colours) {
        // About 142 at a level of 20000 but 16 at 100, so a little of the bright channel's noise
        // in a dark one breaks the bound.
        const auto noise = [&](int channel) { return std::sqrt(150 + colour[channel]); };
        std::mt19937 random;
        std::normal_distribution<double> normal;
        const Scene scene = [&](auto, auto, int channel) {
            return colour[channel] + noise(channel) * normal(random);
        };
        for (const std::uint8_t options : {7, 16, 32, 33, 48, 64, 68, 40, 41, 42}) {
            TestMosaic mosaic({size, size}, scene);
            options == wholeFrame ? InterpolateFullFrame(mosaic.image, {}) : mosaic.Interpolate(options);
            for (int channel = 0; channel < 3; ++channel) {
                double squares = 0;
                // One count runs over the pixels, with i / size as row and i % size as column.
                // Without 4 at each side, 56 * 56 are left.
                for (std::int32_t i = border * size; i < size * (size - border); ++i) {
                    if (i % size >= border && i % size < size - border)
                        squares +=
                            std::pow(mosaic.output[3 * i + channel] - std::max(colour[channel], 0.0), 2);
                }
                EXPECT_LT(std::sqrt(squares) / (size - 2 * border), 1.05 * noise(channel))
                    << +options << " " << channel << " " << testing::PrintToString(colour);
            }
        }
    }
}

// Bands are interpolated apart. The picture repeats after 320 rows less 64, so it meets their borders
// elsewhere.
TEST(InterpolationTest, BandsLeaveNoSeams) {
    TestMosaic mosaic({64, 400},
                      [](std::int32_t x, std::int32_t y, int c) { return Rings(3 * x, 3 * (y % 256), c); });
    mosaic.Interpolate(40);
    // Rows 310 to 329 show the same scene as rows 54 to 73, so a step at a border near row 320 has
    // no counterpart there.
    for (std::int32_t y = 310; y < 330; ++y) {
        for (std::int32_t x = 0; x < 64; ++x) {
            ASSERT_NEAR(At(mosaic, x, y)[1], At(mosaic, x, y - 256)[1], 300) << x << ", " << y;
        }
    }
}

TEST(InterpolationTest, KernelsRemoveAHotPixelButKeepADimOne) {
    for (const double level : {4000, 30000}) {
        TestMosaic mosaic({40, 40}, [&](std::int32_t x, std::int32_t y, int) {
            return x == 20 && y == 20 ? level : 1000 + Noise(x, y, 0) / 1000;
        });
        mosaic.Interpolate(42);
        EXPECT_EQ(At(mosaic, 20, 20)[0] > 3000, level == 4000) << At(mosaic, 20, 20)[0];
    }
}

// Vertical lines one pixel apart look like plain red or blue to a sensor, but green sees them.
TEST(InterpolationTest, GradientTestAndGuardRemoveColourFromFineDetail) {
    const Scene lines = [](std::int32_t x, std::int32_t, int) { return x % 2 == 0 ? 24000 : 8000; };
    for (const std::uint8_t options : {41, 33, 68}) {
        TestMosaic mosaic(
            {60, 60}, [&](std::int32_t x, std::int32_t y, int c) { return c == 1 ? lines(x, y, c) : 16000; });
        mosaic.Interpolate(options);
        // Red follows green from the dark line to the bright one.
        EXPECT_GT(At(mosaic, 30, 31)[0], At(mosaic, 31, 30)[0] * 1.4) << +options;
    }
}

// Asks to cancel once the low 16 bits of the progress value reach cancelFrom. The default of 65536
// is more than 16 bits can hold, so nothing is cancelled until a test lowers it.
class CancellingQueues : public CTaskQueues {
public:
    bool IsCancelRequested() override { return (GetProgressValue() & 0xFFFF) >= cancelFrom; }
    std::int32_t cancelFrom = 1 << 16;
};

TEST(InterpolationTest, ReportsProgressAndStopsWhenCancelled) {
    // The exact count of 220 and the untouched row 990 depend on the order of the work, which one
    // thread keeps fixed.
    const CThreadLimit oneThread(1);
    for (const std::uint8_t options : {7, 32, 40}) {
        for (const bool cancels : {false, true}) {
            CancellingQueues queues;
            queues.SetTotal(1300);
            queues.SetDoneAndLimit(900, 50);
            if (cancels) queues.cancelFrom = 100;
            TestMosaic mosaic({32, 1000}, Flat);
            mosaic.Interpolate(options, InterpolationMode::kPreferred, &queues);
            // The output was filled with 0xABCD at the start, so that value near the last row
            // shows that the run stopped before it.
            EXPECT_EQ(At(mosaic, 16, 990)[2] == 0xABCD, cancels) << +options;
            EXPECT_EQ(queues.GetProgressValue() & 0xFFFF, cancels && options == 7 ? 220 : 900) << +options;
        }
    }
}

TEST(InterpolationTest, ARegionOfAStoredCaptureGetsItsClippedSamplesBack) {
    // Turned by 90 degrees, the sample at (12, 15) of the region (10, 10, 30, 20) is the pixel (4, 2) of it.
    std::vector<std::uint16_t> samples(40 * 30, 50001);
    std::vector<std::uint32_t> mask(2 * 20);
    // Column 30 + 4 = 34 of the mask is in the second word of row 2, at bit 34 - 32 = 2 from the
    // top. The mask has just the region's 20 rows, so the top of m_ImageRect, 7, is not added.
    mask[2 * 2 + 1] = 0x80000000u >> (30 + 4 - 32);
    RawImageBuffer buffer;
    buffer.m_Samples = samples;
    buffer.m_nPitch = 40;
    buffer.m_BufferRect = buffer.m_PictureRect = {2, 4, 42, 34};
    buffer.m_DataRect = {10, 10, 30, 20};
    buffer.m_ImageRect = {30, 7, 40, 27};
    buffer.m_nRotation = 90;
    buffer.m_ClipMask = mask;
    buffer.m_nClipMaskPitch = 2;
    std::vector<std::uint16_t> output(3 * 20 * 10);
    const CInterpolationImage image = CInterpolationImage::BuildFromBuffer(buffer, output);
    // In the region the sample is at column 2, row 5. Turned clockwise it comes to row 2 and
    // column 10 - 1 - 5 = 4, in lines of 10 pixels.
    EXPECT_EQ(image.OutputPixel(12, 15), &output[3 * (2 * 10 + 4)]);
    for (const std::uint8_t options : {7, 32, 64, 40}) {
        const DemosaicSetting setting(options);
        InterpolateCFA(false, InterpolationMode::kPreferred, image, nullptr);
        EXPECT_THAT(output, testing::Each(testing::Gt(45000)));
    }
    EXPECT_EQ(image.Sample(12, 15), 65535);
    // The clipped value is written into the caller's own samples, and four runs on the same image
    // change no other sample to it.
    EXPECT_EQ(std::ranges::count(samples, 65535), 1);
}

TEST(InterpolationTest, ThePictureIsRepeatedOverTheMaskedMargins) {
    const RawFrame frame{15, 16, 3, 4, 4, 3};
    const TestMosaic masked(frame, [&](std::int32_t x, std::int32_t y, int c) {
        return frame.IsActiveRow(y) && x >= 3 && x < frame.EndColumn() ? Flat(x, y, c) : 0;
    });
    // The plane passed in is itself changed. Flat has one level per channel, so margins filled
    // from a place of another colour would show, such as 17000 where 14000 belongs.
    EXPECT_EQ(masked.plane, TestMosaic(frame, Flat).plane);
}

TEST(GreenCrosstalkTest, IsMeasuredInRedAreasAndTakenOut) {
    const auto redField = [](double excess) -> Scene {
        return [=](std::int32_t, std::int32_t y, int c) {
            return c == 0 ? 10000 : c == 2 ? 1000 : 2000 + y % 2 * excess;
        };
    };
    // Half the excess over the red of 10000 gives 40 / 20000 = 0.002 and 990 / 20000 = 0.0495. By
    // that rule 1600 would give 0.08, but the result is 0.03, and a negative excess gives 0.
    const std::pair<double, double> cases[] = {{40, 0.002}, {990, 0.0495}, {1600, 0.03}, {-40, 0}};
    for (const auto& [excess, coefficient] : cases) {
        EXPECT_NEAR(EstimateGreenCrosstalk(TestMosaic({30, 30}, redField(excess)).image), coefficient, 1e-9);
    }
    EXPECT_EQ(EstimateGreenCrosstalk(TestMosaic({18, 18}, redField(40)).image), 0) << "98 sites are too few";
    for (const std::uint8_t options : {7, 64}) {
        TestMosaic mosaic({30, 30}, redField(400));
        mosaic.Interpolate(options);
        EXPECT_NEAR(At(mosaic, 14, 15)[1], 2000, 3) << +options;
    }
}

TEST(ClassicChainTest, EachPassGivesTheValuesWorkedOutByHand) {
    TestMosaic mosaic({16, 16}, Grey);
    const CInterpolationImage& image = mosaic.image;
    // Red is 0.9 of green on both sides of a red site, where it is 0.5: the green takes their ratio.
    FillOutput(image, {900, 1000, 600});
    image.OutputPixel(8, 8)[0] = 600;
    image.OutputPixel(8, 8)[1] = 1200;
    RefineGreenByRatios(image, false);
    // The site's red over the ratio beside it: 600 / 0.9 = 666.7, cut to 666.
    EXPECT_THAT(At(mosaic, 8, 8), ElementsAre(600, 666, 600));

    FillOutput(image, {3000, 1000, 500});
    image.OutputPixel(9, 8)[1] = 2000;
    InterpolateRedBlueByRatios(image);
    EXPECT_THAT(At(mosaic, 9, 8), ElementsAre(6000, 2000, 1000));

    FillOutput(image, {100, 100, 100});
    for (const std::int32_t x : {7, 9}) {
        std::fill_n(image.OutputPixel(x, 8), 3, 200);
    }
    SuppressZipperArtefacts(image);
    EXPECT_THAT(At(mosaic, 8, 8), ElementsAre(150, 150, 150));
    EXPECT_THAT(At(mosaic, 7, 8), ElementsAre(200, 200, 200));

    // A red spike goes; a step in brightness gets steeper by half of its distance from the blur, 177/808 of
    // 4000.
    FillOutput(image, {8000, 8000, 8000});
    image.OutputPixel(3, 3)[0] = 9000;
    for (std::int32_t i = 0; i < 6 * 16; ++i) {
        std::fill_n(image.OutputPixel(10 + i % 6, i / 6), 3, 12000);
    }
    CleanChromaAndSharpen(image, {.type = ChromaCleaning::kRemoveSpikes}, {});
    EXPECT_NEAR(At(mosaic, 3, 3)[0], At(mosaic, 3, 3)[2], 5);
    EXPECT_NEAR(At(mosaic, 10, 8)[1], 12000 + 0.5 * 4000 * 177 / 808, 8);
}

TEST(ClassicChainTest, ASmallWorkSpaceLeavesOutTheLastPasses) {
    const auto develop = [](std::size_t bytesPerColumn) {
        TestMosaic mosaic({32, 30}, Noise);
        mosaic.image.m_nWorkSize = 32 * bytesPerColumn;
        mosaic.Interpolate(7);
        return mosaic.output;
    };
    // Two limits show here, at 135 and at 60 bytes per column. The 138 that TestMosaic gives by
    // itself lies above both.
    EXPECT_NE(develop(135), develop(134));
    EXPECT_EQ(develop(134), develop(60));
    EXPECT_NE(develop(60), develop(59));
}

TEST(ClassicChainTest, SaturatedEdgesAreSharpenedOnlyWhenSpikesAreRemoved) {
    const auto developRed = [](InterpolationMode mode) {
        TestMosaic mosaic({32, 30}, [](std::int32_t x, std::int32_t, int c) {
            return (x < 16 ? 20000 : 30000) / (c == 0 ? 1 : 5);
        });
        mosaic.Interpolate(7, mode);
        return At(mosaic, 16, 14)[0];
    };
    // Column 16 is the first bright one beside the edge. Its red stays at the scene's 30000 in one
    // mode and overshoots by more than 200 in the other.
    EXPECT_NEAR(developRed(InterpolationMode::kPreferred), 30000, 5);
    EXPECT_GT(developRed(InterpolationMode::kPreferredWithoutSpikes), 30200);
}

TEST(AdaptiveTest, DarkDetailGetsDarkerAndBrightDetailStays) {
    TestMosaic mosaic({16, 16}, Grey);
    FillOutput(mosaic.image, {4000, 4000, 4000});
    std::fill_n(mosaic.image.OutputPixel(4, 4), 3, 2000);
    std::fill_n(mosaic.image.OutputPixel(11, 11), 3, 9000);
    EnhanceDarkDetail(mosaic.Frame(), 1.2, 0.8, GetLumaChromaMatrix(), {});
    EXPECT_NEAR(At(mosaic, 4, 4)[1], 783, 8);
    EXPECT_NEAR(At(mosaic, 11, 11)[1], 9000, 20);
}

TEST(BilinearTest, WholeFrameHasABlackBorderAndSmoothedGreens) {
    TestMosaic mosaic({8, 8}, [](std::int32_t x, std::int32_t y, int c) {
        return c != 1 ? 300 * x + 11 * y : y % 2 == 0 ? 2000 : 1000;
    });
    InterpolateBilinear(mosaic.image, {});
    // Red and blue rise evenly, so their mean is exact: 300 * 3 + 11 * 2 = 922. The green of 2000
    // is averaged with the 1000 of the odd rows to 1500.
    EXPECT_THAT(At(mosaic, 3, 2), ElementsAre(922, 1500, 922));
    EXPECT_THAT(At(mosaic, 1, 2), ElementsAre(322, 2000, 322));
    EXPECT_THAT(At(mosaic, 7, 2), ElementsAre(0, 0, 0));
}

TEST(InterpolationTest, ARegionIsOrderedKeptInThePictureAndBeginsTheOutput) {
    TestMosaic mosaic({12, 8}, Flat, {1, 1, 1}, 90);
    CInterpolationImage& image = mosaic.image;
    image.SetRegion(6, 9, 2, -5);
    // The corners are put in order, 2 to 6 and -5 to 9, and the -5 is raised to 0. Only the left
    // side then lies on the picture's edge.
    EXPECT_EQ(std::tuple(image.m_nTop, image.m_nLeft, image.m_nBottom, image.m_nRight),
              std::tuple(2, 0, 6, 9));
    EXPECT_EQ(std::tuple(image.m_bTopEdge, image.m_bLeftEdge, image.m_bBottomEdge, image.m_bRightEdge),
              std::tuple(false, true, false, false));
    EXPECT_EQ(image.OutputPixel(0, 5), &mosaic.output[0]);
    // The next column starts 8 pixels on: a line of the turned output is as long as the picture is
    // high, though the region has 4 rows.
    EXPECT_EQ(image.OutputPixel(1, 5), &mosaic.output[3 * 8]);
}

TEST(BilinearTest, ARegionUsesTheNeighboursThatThePictureHas) {
    TestMosaic mosaic({8, 8},
                      [](std::int32_t x, std::int32_t y, int) { return 1000 + 101 * x + 10 * y * y; });
    mosaic.image.SetRegion(0, 0, 3, 3);
    InterpolateBilinear(mosaic.image, {});
    const auto at = [&](std::int32_t x, std::int32_t y) { return std::span(mosaic.Frame().Pixel(x, y), 3); };
    EXPECT_THAT(at(0, 0), ElementsAre(1000, 1056, 1111));
    // Column 3 is outside the region but in the picture, so it counts: (1101 + 1303 + 1212) / 3 =
    // 1205.
    EXPECT_THAT(at(2, 0), ElementsAre(1202, 1205, 1212));
    EXPECT_THAT(at(2, 2), ElementsAre(1242, 1247, 1252));
    // Though read, that column is not written and keeps the fill value.
    EXPECT_THAT(at(3, 2), testing::Each(0xABCD));
}

TEST(CubicMidpointTest, TheSlidingCubicEqualsAFreshOne) {
    std::mt19937 random(7);
    std::vector<std::uint16_t> plane(12 * 4);
    std::ranges::generate(plane, [&] { return 20000 + random() % 9000; });
    CubicMidpointState sliding{1, 12};
    // After each step previous points to the pixel just left of the next p, as the sliding state
    // needs. The loop keeps to row 1 and columns 1 to 9, which leaves one sample before and two
    // after p in both directions.
    for (const std::uint16_t* p = &plane[13]; p < &plane[22]; sliding.previous = p++) {
        CubicMidpointState fresh{1, 12};
        const std::uint16_t value = CubicMidpoint2D(p, sliding);
        EXPECT_EQ(value, CubicMidpoint2D(p, fresh));
        EXPECT_EQ(value, CubicMidpoint2DPlane(p, 1, 12));
    }
    const std::uint16_t step[] = {65535, 0, 0, 0, 1600, 1600};
    // An outer sample weighs -1/16, and -17 / 16 is rounded down to -2.
    EXPECT_EQ(Cubic4Raw(0, 0, 17, 0), -2);
    EXPECT_EQ(CubicMidpoint(step + 1, 1), 0);
    // The samples 0, 0, 1600 and 1600 give (9 * (0 + 1600) - 0 - 1600) / 16 = 800.
    EXPECT_EQ(CubicMidpoint(step + 3, 1), 800);
    // The factor 6144 / 4096 is 1.5, and the 90000 is not cut to 16 bits.
    EXPECT_EQ(ScaleFixed12Unclamped(60000, 6144), 90000u);
}

}  // namespace
