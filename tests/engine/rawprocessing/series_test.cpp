// Series of 4 and 16 shots of a known scene.
#include <gmock/gmock.h>

#include <cmath>

#include "engine/colour/raw_correction/raw_color_correction.h"
#include "engine/foundation/pixels/bitmap32_buffer.h"
#include "engine/foundation/threads/parallel_for.h"
#include "engine/foundation/threads/progress.h"
#include "engine/rawprocessing/multishot/multi_shot_image.h"
#include "engine/rawprocessing/raw_image_buffer.h"
#include "tests/engine/rawprocessing/test_sensor.h"

namespace {

// Of a pixel of the unrotated picture, a channel and the shot.
using Scene = std::function<double(std::int32_t, std::int32_t, std::int32_t, std::int32_t)>;

// Detail down to single pixels, different in each channel: any misplaced sample shows.
double Confetti(std::int32_t x, std::int32_t y, std::int32_t channel, std::int32_t = 0) {
    // The unnamed last parameter takes the shot, which does not matter here, and its default lets
    // tests call this with three arguments.
    return 12000 + 4000 * channel + NoiseAt(y, x, 1000, channel);
}

// Begin builds a new sensor and an output buffer for a number of shots, Shoot sends a scene along
// the path of offsets, and the processor assembles the shots in the buffer. WorstError compares
// that picture with the scene, while Develop works on it in place. Begin has to come first, as the
// other methods use what it sets.
class Series : public testing::Test {
protected:
    Series() {
        preferences.m_nDarkCorrectionMode = 0;
        preferences.m_bColorDebug = true;
    }

    void Begin(std::int32_t shots, std::int32_t rotation, std::int32_t width = 120,
               std::int32_t height = 150) {
        sensor = std::make_unique<TestSensor>(width, height);
        processor = &sensor->processor;
        processor->BeginCapture(shots, 3, nullptr, rotation);
        // The output size depends on the shots and the rotation, so it is asked for after
        // BeginCapture. The fill value makes pixels that nobody writes visible. The image points
        // into this buffer, so a test that resizes the buffer has to renew what it uses of the
        // two.
        buffer.assign(3 * processor->OutputWidth(true) * processor->OutputHeight(true), 0x7777);
        processor->SetOutputBuffer(buffer);
        image = RgbImage::Packed(buffer.data(), processor->OutputWidth(true), processor->OutputHeight(true));
        path = GetDefaultShotOffsets(MultiShotKindOf(shots), false);
    }
    TestSensor::Readout ShotOf(const Scene& scene, std::int32_t shot) const {
        return [=, this](std::int32_t row, std::int32_t column) {
            if (processor->GetDefectMap().IsMarked(row, column)) return 60000.0;
            // The sensor's active area starts at column 3 and row 6. With 16 shots the picture is
            // twice as fine, so a sample covers two pixels each way: column 13 with an offset of 1
            // is x = 11 in a series of 4 and x = 21 in one of 16.
            const std::int32_t step = path.size() == 16 ? 2 : 1;
            return scene(step * (column - 3) + path[shot].x, step * (row - 6) + path[shot].y,
                         ChannelAt(row, column), shot);
        };
    }
    bool Shoot(const Scene& scene) {
        bool accepted = true;
        for (std::int32_t shot = 0; shot < std::ssize(path); ++shot) {
            // The shot is taken before its result is combined, so a refused shot does not end the
            // series.
            accepted &= sensor->Shoot(ShotOf(scene, shot), 0, shot);
        }
        return accepted;
    }
    // Rotates by hand, to check the processor's idea of it.
    double WorstError(const Scene& scene, std::int32_t border = 2) const {
        double worst = 0;
        for (std::int32_t v = border; v < image.height - border; ++v) {
            for (std::int32_t u = border; u < image.width - border; ++u) {
                const std::int32_t right = image.width - 1 - u;
                const std::int32_t up = image.height - 1 - v;
                // One entry for each quarter turn, giving the place in the unrotated picture. At
                // 90 degrees the top left pixel (0, 0) comes from x = 0 and the last row, y =
                // image.width - 1.
                const std::pair<int, int> places[] = {{u, v}, {v, right}, {right, up}, {up, u}};
                const auto [x, y] = places[processor->GetRotation() / 90];
                for (std::int32_t channel = 0; channel < 3; ++channel) {
                    worst = std::max(worst, std::abs(image.Pixel(u, v)[channel] - scene(x, y, channel, 0)));
                }
            }
        }
        return worst;
    }
    bool Develop(bool render) {
        CountingQueues queues;
        return Develop(render, queues);
    }
    bool Develop(bool render, CountingQueues& queues) {
        std::vector<std::uint8_t> scratch(CRawProcessor::ScratchSize(processor->GetWidth()));
        const bool done = processor->ProcessFullSize(scratch, buffer, queues, true, 0, render);
        EXPECT_TRUE(std::ranges::is_sorted(queues.positions));
        return done;
    }

    TestPreferences preferences;
    std::unique_ptr<TestSensor> sensor;
    CRawProcessor* processor = nullptr;
    Samples buffer;
    RgbImage image;
    std::span<const ShotOffset> path;
};

// The shots' means differ a little by chance, and are matched.
constexpr double kMatchingError = 40;

TEST_F(Series, AssembleIntoTheSceneAtEveryRotation) {
    for (const std::int32_t shots : {4, 16}) {
        for (const std::int32_t rotation : {0, 90, 180, 270}) {
            SCOPED_TRACE(testing::Message() << shots << " shots at " << rotation);
            Begin(shots, rotation, 121, 150);
            ASSERT_TRUE(Shoot(Confetti));
            EXPECT_LE(WorstError(Confetti), 4 * kMatchingError);
            EXPECT_TRUE(processor->CheckMotionAmount() && processor->CheckShotBrightness(shots - 1));
            const std::int32_t frame = shots == 16 ? 2 : 1;
            // The outermost pixels repeat pixels further in, at (1, 1) for 4 shots and at (2, 2)
            // for 16. This is why WorstError leaves out a border of 2 unless told otherwise.
            EXPECT_TRUE(std::equal(image.origin, image.origin + 3, image.Pixel(frame, frame)));

            processor->ExtractShot(2);
            EXPECT_NEAR(sensor->At(50, 51), ShotOf(Confetti, 2)(50, 51), 4 * kMatchingError);
        }
    }
}

TEST_F(Series, TheProcessorsOwnPlacementFollowsATurnedSensor) {
    constexpr ShotOffset turned[] = {{1, -1}, {1, 0}, {0, -1}, {0, 0}};
    Begin(4, 90, 40, 600);
    path = turned;
    processor->SetShotOffsets(MultiShotKind::kFourShots, turned);
    for (std::int32_t shot = 0; shot < 4; ++shot) {
        processor->StartShot(shot, RawShotKind::kImage);
        // The sums say that blue has half the light in the last shot, and the scene below agrees.
        // Matching has to double it; the sums are exact, so the error stays within 1.
        processor->SetShotSums(shot, {100, 100, shot == 3 ? 50U : 100U});
        sensor->Fill(RawPlane::kRaw, ShotOf(
                                         [](auto x, auto y, auto channel, auto shot) {
                                             return Confetti(x, y, channel) *
                                                    (shot == 3 && channel == kBlueChannel ? 0.5 : 1);
                                         },
                                         shot));
        // A call places only a part of a shot this high. The caller repeats it until it returns
        // true, which takes two calls here.
        EXPECT_FALSE(processor->PlaceShot(shot, false));
        EXPECT_TRUE(processor->PlaceShot(shot, false));
    }
    EXPECT_LE(WorstError(Confetti), 1);
    EXPECT_EQ(processor->GetMotionMap(), nullptr);

    Shoot(Confetti);
    EXPECT_LE(WorstError(Confetti), 4 * kMatchingError);
}

TEST_F(Series, ChangedLightIsMatchedAndNoticed) {
    const struct {
        double light;
        bool accepted, steady;
    } cases[] = {{1.1, true, true}, {0.8, true, false}, {0.2, false, false}};
    // A shot with a tenth more light passes both checks. At 0.8 it is accepted but reported as
    // unsteady, and at 0.2 Shoot reports a refusal. The picture must still match the scene in each
    // case.
    for (const auto& one : cases) {
        Begin(4, 0);
        EXPECT_EQ(Shoot([&](auto x, auto y, auto channel, auto shot) {
                      return Confetti(x, y, channel) * (shot == 2 ? one.light : 1);
                  }),
                  one.accepted);
        EXPECT_EQ(processor->CheckShotBrightness(2), one.steady);
        EXPECT_LE(WorstError(Confetti), kMatchingError);
    }
    Begin(4, 0);
    // A first shot has no other to be compared with, so this refusal comes from its darkness
    // alone.
    EXPECT_FALSE(sensor->Shoot([](auto, auto) { return 50; }));
}

TEST_F(Series, MovementIsNoticed) {
    Begin(4, 0);
    // Stripes four pixels wide move by two between the second and the third shot. Of each eight
    // pixels, those at 2, 3, 6 and 7 change between dark and light, which is half of the picture.
    Shoot([](auto x, auto, auto, auto shot) { return (x + (shot >= 2 ? 2 : 0)) % 8 < 4 ? 9000 : 20000; });
    EXPECT_NEAR(processor->GetMovedPixels(), 120 * 150 / 2, 400);
    EXPECT_FALSE(processor->CheckMotionAmount());

    // The preferences can be more lenient about movement, and less about light.
    preferences.m_fMotionThreshold = 0.99F;
    preferences.m_fShotTolerance = 0.05F;
    Begin(4, 0);
    processor->SetMovedPixels(120 * 150);
    processor->SetShotSums(0, {1000, 1000, 1000});
    // Blue alone is 6 percent above the first shot, which exceeds the tolerance of 5 percent.
    processor->SetShotSums(1, {1000, 1000, 1060});
    EXPECT_TRUE(processor->CheckMotionAmount());
    EXPECT_FALSE(processor->CheckShotBrightness(1));
}

TEST_F(Series, TheOwnPlacementCountsGreensThatDifferByAQuarterOrInTheDarkByHalf) {
    preferences.m_bBypassCorrections = true;
    preferences.m_fMotionThreshold = 0.25F;
    // Shots 0 and 1 give one green of a pixel, shots 2 and 3 the other. From 2000, a rise of 30
    // percent counts and 20 does not; from 500, 60 percent counts and 48 does not. From 400, even
    // more than double is ignored as too dark to judge. The limit of 300 out of 400 pixels leaves
    // room for the edges.
    const std::array<std::int32_t, 3> cases[] = {
        {2000, 2600, 1}, {2000, 2400, 0}, {500, 800, 1}, {500, 740, 0}, {400, 900, 0}};
    for (const auto& [earlier, later, moved] : cases) {
        Begin(4, 0, 20, 20);
        for (std::int32_t shot = 0; shot < 4; ++shot) {
            sensor->Fill(RawPlane::kRaw, [level = shot < 2 ? earlier : later](auto, auto) { return level; });
            processor->PlaceShot(shot, true);
        }
        EXPECT_EQ(processor->GetMovedPixels() > 300, moved) << earlier << ' ' << later;
    }
}

TEST_F(Series, TheTwoGreensAreAveragedAndDarkNoiseIsSmoothed) {
    preferences.m_bBypassCorrections = true;
    Begin(4, 0, 40, 40);
    Shoot([](auto x, auto y, auto, auto shot) {
        return y >= 20 ? (shot < 2 ? 9000 : 9200) : x == 10 && y == 10 ? 340 : 100;
    });
    EXPECT_EQ(image.Pixel(10, 30)[kGreenChannel], 9100);
    // The speck of 340 lies in surroundings of 100 and ends halfway, at 220.
    EXPECT_EQ(image.Pixel(10, 10)[kGreenChannel], 220);
}

TEST_F(Series, HistogramsMatchTheBlackLevelToo) {
    const auto shadowed = [](auto x, auto y, auto channel, auto) {
        return y < 30 ? 0 : Confetti(x, y, channel);
    };
    preferences.m_nDarkLevel = 0;
    Begin(4, 0);
    CMultiShotImage series(MultiShotKind::kFourShots, false);
    series.SetTarget(buffer, 3 * image.width, image.width, image.height);
    for (std::int32_t shot = 0; shot < 4; ++shot) {
        const TestSensor::Readout readout = ShotOf(shadowed, shot);
        sensor->Fill(RawPlane::kRaw, [&](auto row, auto column) {
            // Each shot has its own brightness and its own black level: the last one reads 1.3
            // times the scene plus 900. The means alone could not tell the two apart.
            return readout(row, column) * (1 + 0.1 * shot) + 300 * shot;
        });
        EXPECT_TRUE(series.AddShot(*processor, nullptr, nullptr, true));
    }
    // The series is complete after four shots, so a fifth is refused.
    EXPECT_FALSE(series.AddShot(*processor, nullptr, nullptr, true));
    // One row more or less of the shadow is in each shot.
    EXPECT_LE(WorstError(shadowed), 400);
    EXPECT_EQ(image.Pixel(20, 20)[1], 0);
}

// A twentieth of the picture is black, then comes a gap, and at the other end lies a lamp. The samples at the
// edges of these areas must not pass for another black level or another brightness.
TEST_F(Series, AThinHistogramGivesNoGrid) {
    const auto scene = [](auto x, auto y, auto channel, auto) {
        // The shots have the same light, so the right match changes nothing, and whatever a wrong
        // one changes counts as error.
        return x < 50 ? 100.0 : y < 200 ? 60000.0 : 900.0 + 10 * channel;
    };
    preferences.m_nDarkLevel = 0;
    Begin(4, 0, 1000, 800);
    CMultiShotImage series(MultiShotKind::kFourShots, false);
    series.SetTarget(buffer, 3 * image.width, image.width, image.height);
    for (std::int32_t shot = 0; shot < 4; ++shot) {
        sensor->Fill(RawPlane::kRaw, ShotOf(scene, shot));
        series.AddShot(*processor, nullptr, nullptr, true);
    }
    EXPECT_LE(WorstError(scene), 200);
}

TEST_F(Series, LargeSensorsTakeAnotherPath) {
    // This is far too small for the pictures announced below. The test only asks which path is
    // chosen and adds no shot that fits.
    Samples memory(3 * 8160);
    CMultiShotImage series(MultiShotKind::kFourShots, false);
    series.SetTarget(memory, 3 * 6001, 6001, 3000);
    EXPECT_EQ(series.GetShotOffsets()[0], (ShotOffset{0, 0}));
    series.SetTarget(memory, 3 * 4080, 4080, 5440);
    EXPECT_EQ(series.GetShotOffsets()[0], (ShotOffset{1, 0}));
    Begin(4, 0);
    // The sensor of 120 by 150 does not have the size of the target, so its shot is refused.
    EXPECT_FALSE(series.AddShot(*processor, nullptr, nullptr, false));

    // Sixteen shots of the smallest sensor, held upright.
    CMultiShotImage upright(MultiShotKind::kSixteenShots, false);
    upright.SetTarget(memory, 3 * 4096, 4096, 6144);
    EXPECT_EQ(upright.GetShotOffsets()[0], (ShotOffset{0, 1}));
}

TEST_F(Series, DefectsTakeTheColourAroundThemAndKeepTheirBrightness) {
    const auto oneHue = [](auto x, auto y, auto channel, auto) {
        // The channels keep the ratio 1 : 1.5 : 2 while the brightness changes from pixel to
        // pixel. An average of the neighbours would miss by far more than 300; the colour around a
        // defect has to be combined with the brightness of the pixel itself.
        return (8000 + NoiseAt(y, x, 3000)) * (1 + 0.5 * channel);
    };
    for (const std::int32_t shots : {4, 16}) {
        Begin(shots, 270);
        processor->GetDefectMap().Mark(40, 40);
        processor->GetDefectMap().Mark(60, 61);
        for (std::int32_t row = 100; row < 156; ++row) {
            processor->GetDefectMap().Mark(row, 81);
        }
        Shoot(oneHue);
        EXPECT_LE(WorstError(oneHue), 300) << shots;
    }
}

TEST_F(Series, ABadColumnIsMendedFromItsSides) {
    const auto ramp = [](auto x, auto, auto channel, auto) { return (5000 + 50 * x) * (1 + channel); };
    // Marks in 15 rows at the bottom make a bad column, and 14 do not. Row 146 is marked either
    // way and reads 60000. Mended from its sides it becomes the mean of 7300 and 7400, which is
    // 5000 + 50 * 47 = 7350.
    for (const std::int32_t markedRows : {14, 15}) {
        Begin(4, 90);
        for (std::int32_t row = 156 - markedRows; row < 156; ++row) {
            processor->GetDefectMap().Mark(row, 50);
        }
        CMultiShotImage series(MultiShotKind::kFourShots, false);
        series.SetTarget(buffer, 3 * image.width, image.width, image.height);
        for (std::int32_t shot = 0; shot < 4; ++shot) {
            sensor->Fill(RawPlane::kRaw, ShotOf(ramp, shot));
            series.AddShot(*processor, nullptr, nullptr, false);
        }
        EXPECT_EQ(image.Unrotated(90).Pixel(47, 140)[kRedChannel], markedRows == 15 ? 7350 : 60000);
    }
}

TEST_F(Series, AMarkInTheFirstRowNamesABadColumnWhichMayBeAveraged) {
    const auto ramp = [](auto x, auto, auto channel, auto) { return (5000 + 50 * x) * (1 + channel); };
    preferences.m_nMultiShotFlags = 0;
    preferences.m_nDefectInterpolation = DefectInterpolation::kAverage;
    Begin(4, 0);
    processor->GetDefectMap().Mark(0, 50);
    CMultiShotImage series(MultiShotKind::kFourShots, false);
    series.SetTarget(buffer, 3 * image.width, image.width, image.height);
    for (std::int32_t shot = 0; shot < 4; ++shot) {
        sensor->Fill(RawPlane::kRaw, [&](auto row, auto column) {
            // The whole column reads 60000, although only its sample in the masked first row is
            // marked. The defective sample itself takes part in the average with its neighbours'
            // 7350, hence the expected value halfway.
            return column == 50 ? 60000 : ShotOf(ramp, shot)(row, column);
        });
        series.AddShot(*processor, nullptr, nullptr, true);
    }
    EXPECT_EQ(image.Pixel(47, 9)[kRedChannel], (7350 + 60000) / 2);
}

struct Development {
    std::int32_t shots;
    bool render;
    // The preference's usual value smooths 16 shots.
    std::uint8_t smoothing = 2;
};
// Both series with and without rendering, and 16 shots once without smoothing. Tests that go
// through this list have to copy the smoothing into the preferences.
constexpr Development kDevelopments[] = {{4, true}, {16, true}, {4, false}, {16, false, 0}, {16, false}};

TEST_F(Series, GreyDetailDevelopsWithoutFalseColourOnAnyNumberOfThreads) {
    const auto grey = [](auto x, auto y, auto channel, auto) {
        // The channels are divided by the preview gains set below, so a correct balance makes them
        // equal again. The cells alternate between 24000 and 9000, and their mean is 16500.
        return ((x / 5 + y / 7) % 2 ? 24000 : 9000) / std::array{2.0, 1.0, 1.5}[channel];
    };
    // So regular a scene gives each shot another mean, which would be matched.
    preferences.m_bBypassCorrections = true;
    for (const Development& way : kDevelopments) {
        SCOPED_TRACE(testing::Message() << way.shots << ' ' << way.render << ' ' << +way.smoothing);
        preferences.m_nSixteenShotSmoothing = way.smoothing;
        Begin(way.shots, 90, 140, 150);
        processor->SetPreviewGains({2, 1, 1.5});
        Shoot(grey);
        // Develop overwrites the picture, so a copy is kept and put back for the second run. That
        // run has one thread and must give the same samples bit by bit, so the result must not
        // depend on how the rows are divided.
        const Samples assembled = buffer;
        ASSERT_TRUE(Develop(way.render));
        double worstTint = 0;
        double sum = 0;
        for (std::size_t i = 0; i < buffer.size(); i += 3) {
            worstTint = std::max({worstTint, 1.0 * std::abs(buffer[i] - buffer[i + 1]),
                                  1.0 * std::abs(buffer[i + 2] - buffer[i + 1])});
            sum += buffer[i + 1];
        }
        // The filters smooth colour differences that are not quite 0 for grey, and overshoot more.
        EXPECT_LE(worstTint, way.render ? 400 : 2500);
        EXPECT_NEAR(sum / (buffer.size() / 3), 16500, way.render ? 500 : 1200);

        const Samples onAllThreads = buffer;
        std::ranges::copy(assembled, buffer.begin());
        const CThreadLimit oneThread(1);
        Develop(way.render);
        EXPECT_TRUE(buffer == onAllThreads);
    }
}

TEST_F(Series, EveryWayBalancesAndCorrectsTheColoursOnce) {
    preferences.m_bColorDebug = false;
    constexpr Development ways[] = {{1, true}, {4, true}, {4, false}, {16, false}};
    for (const Development& way : ways) {
        for (const std::uint8_t radius : {0, 2}) {
            preferences.m_nHighlightRepairRadius = radius;
            Begin(way.shots, 0, 40, 40);
            // A single shot is developed in a buffer that holds the whole frame, margins included.
            // Resizing can move the memory, so the processor is given the buffer again; of the
            // image, only the width is used afterwards.
            buffer.resize(std::max(buffer.size(), 3 * sensor->frame.SampleCount()));
            processor->SetOutputBuffer(buffer);
            path = path.first(way.shots);
            processor->SetPreviewGains({2, 1, 1.5});
            Shoot([](auto, auto, auto channel, auto) { return std::array{7000, 10000, 5000}[channel]; });
            ASSERT_TRUE(Develop(way.render));
            // The scene times the preview gains: 7000 * 2, 10000 * 1 and 5000 * 1.5. One pass of
            // the colour correction follows, so a way that corrects twice or not at all misses
            // these values.
            Samples expected{14000, 10000, 7500};
            processor->GetColorCorrection()->CorrectLine(expected, expected);
            // The interpolation takes a little colour away.
            const double tolerance = way.shots == 1 ? 1000 : 300;
            for (std::size_t channel = 0; channel < 3; ++channel)
                EXPECT_NEAR(buffer[3 * 20 * (image.width + 1) + channel], expected[channel], tolerance)
                    << way.shots << way.render;
        }
    }
}

TEST_F(Series, TheFiltersOfOlderSensorsAnswerADot) {
    preferences.m_bUseXYZMatrix = false;
    const auto develop = [&](std::int32_t shots, std::uint16_t dot) {
        Begin(shots, 0, 20, 20);
        // The picture is written straight into the buffer, as if assembled, so only the filters
        // act on the dot. With 4 shots they raise it from 9000 to about 10240 above its
        // surroundings; with 16 they lower it from 16000 to 7734.
        std::ranges::fill(buffer, 10000);
        std::fill_n(image.Pixel(10, 10), 3, dot);
        Develop(false);
        return image.Pixel(10, 10)[kGreenChannel];
    };
    EXPECT_NEAR(develop(4, 19000), 20240, 100);
    EXPECT_EQ(develop(16, 26000), 17734);
}

TEST_F(Series, ASingleShotIsOnlyInterpolatedWithOptionsWhenFastAndLosesSpecksAtSetting15) {
    const auto develop = [&](std::uint8_t setting, bool fast) {
        preferences.m_nDemosaicOptions = setting;
        Begin(1, 0, 40, 40);
        buffer.resize(3 * sensor->frame.SampleCount());
        sensor->Shoot([](auto row, auto column) { return row == 26 && column == 24 ? 30000 : 10000; });
        std::vector<std::uint8_t> scratch(CRawProcessor::ScratchSize(50));
        CountingQueues queues;
        processor->ProcessFullSize(scratch, buffer, queues, fast, 0, true);
        return Samples(buffer.begin(), buffer.begin() + 3 * 40 * 40);
    };
    // When not fast, setting 40 gives the same picture as 21 does when fast, so its options have
    // no effect there.
    EXPECT_TRUE(develop(40, false) == develop(21, true));
    EXPECT_FALSE(develop(40, false) == develop(40, true));
    // Row 26, column 24 of the sensor is pixel (21, 20) of the picture, which is 40 wide.
    constexpr std::size_t speck = 3 * (20 * 40 + 21);
    EXPECT_LT(develop(15, true)[speck], develop(16, true)[speck] - 1000);
}

TEST_F(Series, BlackSaturatedAndTinyFramesDevelop) {
    preferences.m_bColorDebug = false;
    for (const Development& way : kDevelopments) {
        preferences.m_nSixteenShotSmoothing = way.smoothing;
        for (const auto& [size, level] : {std::pair{24, 0}, {24, 65535}, {1, 9000}, {3, 9000}}) {
            preferences.m_nDarkCorrectionMode = size == 24 ? 0 : 4;
            Begin(way.shots, 90, size, size);
            Shoot([level = level](auto, auto, auto, auto) { return level; });
            EXPECT_TRUE(Develop(way.render));
            // The two tiny sizes only have to finish. At 24 the border is compared too, so
            // saturated samples must neither wrap round nor darken at the edge.
            if (size == 24) {
                EXPECT_LE(WorstError([level = level](auto, auto, auto, auto) { return level; }, 0), 70)
                    << level;
            }
        }
    }
}

TEST_F(Series, CancelIsSeenWithinABand) {
    // One thread keeps the number of questions small; with more, each could ask before it sees the
    // cancel.
    const CThreadLimit oneThread(1);
    for (const Development& way : kDevelopments) {
        preferences.m_nSixteenShotSmoothing = way.smoothing;
        Begin(way.shots, 0, 30, 400);
        processor->SetPreviewGains({2, 2, 2});
        Shoot(Confetti);
        CountingQueues queues(1);
        EXPECT_FALSE(Develop(way.render, queues));
        EXPECT_LE(queues.questions, 4);
        if (way.render) {
            // Red is near 12000 as assembled and would be near 24000 after the gain of 2, so a
            // value below 14000 shows that this row was never reached.
            EXPECT_LT(image.Pixel(9, 200)[0], 14000);
        }
    }
}

TEST_F(Series, HighlightsTurnWhiteAndTheirEdgesSoft) {
    preferences.m_bSharpenMultiShot = false;
    preferences.m_bUseXYZMatrix = false;
    Begin(4, 90, 40, 30);
    Shoot([](auto, auto, auto channel, auto) { return 1300 * (channel + 1); });
    processor->GetClipMap()->SetBit(20, 10);
    Develop(false);

    // The clipped pixel gains 20545 in red, and a disc of 13 pixels shares that; of 22 with the inner ones
    // doubled.
    const RgbImage unrotated = image.Unrotated(90);
    const auto redAt = [&](std::int32_t x, std::int32_t y) { return *unrotated.Pixel(x, y); };
    // 1300 + 20545 / 13 = 2880 in the inner part, and 1300 + 20545 / 22 = 2233 at its rim, two
    // pixels away. The last place is three pixels away and keeps its 1300.
    EXPECT_THAT((std::array{redAt(20, 10), redAt(21, 11), redAt(20, 12), redAt(23, 10)}),
                testing::ElementsAre(2880, 2880, 2233, 1300));

    Samples half(3 * 15 * 20);
    processor->MakeHalfSize(half, buffer, nullptr);
    // At 90 degrees, pixel (20, 10) goes to column 30 - 1 - 10 = 19 and row 20, which is (9, 10)
    // at half size.
    EXPECT_EQ(half[3 * (10 * 15 + 9)], 2880);
}

TEST_F(Series, ASingleShotThatFillsTheFrameIsCutAndTurned) {
    // No interpolation has this number, so the buffer shows what is done around one.
    preferences.m_nDemosaicOptions = 13;
    Begin(1, 270, 40, 30);
    buffer.resize(3 * sensor->frame.SampleCount());
    image.origin = buffer.data();
    for (std::int32_t i = 0; i < std::ssize(buffer); ++i) {
        // The buffer is filled as a whole frame, 50 pixels wide, with the picture starting at
        // column 3 and row 6. Index 909 is 3 * (6 * 50 + 3), the red of pixel (0, 0). Cutting and
        // turning only move pixels, so the error must be 0 up to the edges.
        buffer[i] = static_cast<std::uint16_t>(Confetti(i / 3 % 50 - 3, i / 3 / 50 - 6, i % 3));
    }
    ASSERT_TRUE(Develop(false));
    EXPECT_EQ(WorstError(Confetti, 0), 0);
}

TEST_F(Series, ARectangleOfAStoredOneDevelopsLikeTheWhole) {
    preferences.m_bColorDebug = false;
    Begin(4, 0);
    Shoot(Confetti);
    Samples stored = buffer;
    processor->SetPreviewGains({1.5, 1, 1.2});
    Develop(true);

    RawImageBuffer record;
    // The samples start at pixel (20, 10) of the stored picture, while the pitch stays that of the
    // full width. The rectangles below use the whole picture's coordinates.
    record.m_Samples = std::span(stored).subspan(3 * (120 * 10 + 20));
    record.m_nPitch = 3 * 120;
    record.m_BufferRect = record.m_PictureRect = CXRect(20, 10, 100, 140);
    record.m_DataRect = CXRect(30, 40, 70, 60);
    record.m_nShotCount = 4;
    record.m_nSensorKind = 4;
    record.m_Gains = {1.5, 1, 1.2};
    record.m_pColorCorrection = processor->GetColorCorrection();
    Samples part(3 * 40 * 20);
    ASSERT_TRUE(CRawProcessor::ProcessRawBuffer(record, part, nullptr));
    // Row 50 of the whole is row 50 - 40 = 10 of the part, and x = 32 is its column 2. Two pixels
    // at either end are left out of the comparison.
    EXPECT_TRUE(std::equal(image.Pixel(32, 50), image.Pixel(68, 50), &part[3 * (10 * 40 + 2)]));

    // From row 10 down to 151 would be 141 rows, but only 140 are stored. The call has to throw
    // before it reads past the end.
    record.m_BufferRect.m_bottom = 151;
    EXPECT_THROW(CRawProcessor::ProcessRawBuffer(record, part, nullptr), std::invalid_argument);
}

}  // namespace
