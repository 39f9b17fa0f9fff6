// Known faults are put into a clean scene, and the processor must give the scene back.
#include <gmock/gmock.h>

#include "engine/foundation/pixels/bitmap32_buffer.h"
#include "engine/rawprocessing/corrections/ccd_calibration_block.h"
#include "tests/engine/rawprocessing/test_sensor.h"

using testing::DoubleNear;
using testing::ElementsAre;

namespace {

// The ramp is linear, so the mean of two opposite neighbours equals the sample between them, and a
// mended defect can be compared with the true value.
double Scene(std::int32_t row, std::int32_t column) {
    constexpr double levels[] = {9000, 14000, 6000};
    return levels[ChannelAt(row, column)] + 3 * row + 2 * column;
}

double Sensitivity(std::int32_t row, std::int32_t column) {
    return 1 + NoiseAt(row, column, 100, 1) / 1000.0;
}

double DarkCurrent(std::int32_t row, std::int32_t column) {
    return 400 + NoiseAt(row, column, 300, 2);
}

double Offset(std::int32_t row, std::int32_t column) {
    // Three parts that the estimates must separate: a base of 1000, a step of 60 in every other
    // band of ten columns, and 0.3 a row. Row 100, column 15 gives 1000 + 60 + 30 = 1090.
    return 1000 + (column % 20 < 10 ? 0 : 60) + 0.3 * row;
}

class Receiving : public testing::Test {
protected:
    Receiving() {
        // The map holds the reciprocal of the sensitivity, so that the two cancel. The 0.5 makes a
        // truncating conversion round to the nearest whole sample.
        sensor.Fill(RawPlane::kGain,
                    [](auto row, auto column) { return kUnityGain / Sensitivity(row, column) + 0.5; });
        processor.SetGains(gains);
        // The marks cover a lone sample, the last row of a band of 256 rows, the first active
        // sample, which has active neighbours on two sides only, and a column that is bad down to
        // the bottom edge.
        defects.Mark(100, 100);
        defects.Mark(255, 51);
        defects.Mark(6, 3);
        for (std::int32_t row = 200; row < sensor.frame.height; ++row) {
            defects.Mark(row, 77);
        }
    }

    double Light(std::int32_t row, std::int32_t column) const {
        if (!sensor.IsActive(row, column)) return 0;
        return defects.IsMarked(row, column) ? 40000 : Scene(row, column) * Sensitivity(row, column);
    }
    double WorstError() {
        return sensor.WorstError(
            [this](auto row, auto column) { return Scene(row, column) * gains[ChannelAt(row, column)]; });
    }
    // Sends one readout in pieces of several sizes, each time after a fresh BeginCapture, and asks
    // for samples identical to those of chunk 0. As the results must be equal, one measurement
    // after the loop covers them all. 410 is the frame's width, 400 active columns and 10 masked
    // ones.
    void ExpectSceneFromAnyChunks(const TestSensor::Readout& readout, double tolerance) {
        Samples whole;
        for (const std::size_t chunk : {0, 97, 410, 70001}) {
            processor.BeginCapture(1, 3, nullptr, 0);
            EXPECT_TRUE(sensor.Shoot(readout, chunk));
            if (chunk == 0) whole = sensor.Raw();
            EXPECT_TRUE(sensor.Raw() == whole) << chunk;
        }
        EXPECT_LE(WorstError(), tolerance);
    }

    const ChannelGains gains{1.25, 1.1, 1.5};
    TestPreferences preferences;
    TestSensor sensor{400, 600};
    CRawProcessor& processor = sensor.processor;
    CDefectMap& defects = processor.GetDefectMap();
};

TEST_F(Receiving, DarkFrameGainMapAndDefectsAreUndone) {
    preferences.m_nDarkCorrectionMode = 0;
    sensor.Fill(RawPlane::kDark, DarkCurrent);
    ExpectSceneFromAnyChunks(
        [&](auto row, auto column) { return Light(row, column) + DarkCurrent(row, column); }, 8);

    // Masked samples equal a sample an even number of rows or columns away, which has the same
    // colour: column 1 equals column 3, and row 1 equals row 7.
    EXPECT_EQ(sensor.At(50, 1), sensor.At(50, 3));
    EXPECT_EQ(sensor.At(50, 409), sensor.At(50, 401));
    EXPECT_EQ(sensor.At(1, 40), sensor.At(7, 40));
    EXPECT_EQ(sensor.At(609, 40), sensor.At(607, 40));
    const auto meanOf = [&](int channel) {
        // The 1320 is the ramp's mean over the active rows 6 to 605 and columns 3 to 402: 3 *
        // 305.5 + 2 * 202.5 = 1321.5.
        return DoubleNear((Scene(channel / 2, channel > 0) + 1320) * gains[channel], 200);
    };
    const ChannelLevels means = *processor.GetShotSums(0);
    EXPECT_THAT((ChannelGains{1.0 * means[0], 1.0 * means[1], 1.0 * means[2]}),
                ElementsAre(meanOf(0), meanOf(1), meanOf(2)));
}

TEST_F(Receiving, OffsetsAndTheirTrendAreTakenFromTheMaskedAreas) {
    const auto readout = [&](auto row, auto column) { return Light(row, column) + Offset(row, column); };
    sensor.Fill(RawPlane::kRaw, Offset);
    // MeasureDarkRows works on the raw plane, which must hold the offsets alone at this moment.
    // The captures below overwrite it.
    processor.GetCCDCorrection().MeasureDarkRows(DarkCorrection::kRowTrend, 32);
    for (const std::uint8_t mode : {2, 3, 4}) {
        SCOPED_TRACE(int{mode});
        preferences.m_nDarkCorrectionMode = mode;
        // Without a black reference mode 4 has no flat field either.
        if (mode == 4) processor.InstallBlackShot(nullptr, nullptr, nullptr);
        ExpectSceneFromAnyChunks(readout, 12);
    }
}

TEST_F(Receiving, TheBlackShotIsScaledToTheExposure) {
    const auto pattern = [](auto row, auto column) {
        return column < 403 ? NoiseAt(row, column, 400, 2) : 0;
    };
    processor.BeginCapture(1, 3, nullptr, 0);
    sensor.Shoot([&](auto row, auto column) { return Offset(row, column) + pattern(row, column); }, 999, 0,
                 RawShotKind::kCCDCalibration);
    processor.FinishDarkSeries(DarkCorrection::kScaledBlackShot, nullptr);
    EXPECT_NEAR(processor.GetDarkNoise(), 232, 6);
    processor.InstallBlackShot(nullptr, nullptr, nullptr);

    ExpectSceneFromAnyChunks(
        [&](auto row, auto column) {
            return Light(row, column) + Offset(row, column) + 0.5 * pattern(row, column);
        },
        30);
    // The scale counts in units of 1/4096. The scene has half of the black shot's pattern, hence
    // 4096 / 2 = 2048.
    EXPECT_NEAR(processor.GetCCDCorrection().GetBlackScale(), 2048, 30);
}

TEST_F(Receiving, SmearOfTheBlackShotIsSummedDownTheColumns) {
    preferences.m_nDarkCorrectionMode = 1;
    // The masked rows have the black shot's noise, and each row adds a thousandth of the black shot.
    const auto black = [](auto row, auto column) {
        return row < 6 ? 400 + ((row + column) % 2 ? 50 : -50) : 400;
    };
    sensor.Fill(RawPlane::kDark, black);
    const BlackShotRecord record{0, 400, 50, {}};
    processor.InstallBlackShot(nullptr, &record, nullptr);
    ExpectSceneFromAnyChunks(
        [&](auto row, auto column) {
            return Light(row, column) + 700 + black(row, column) + 0.4 * std::max(row - 5, 0);
        },
        12);
}

TEST_F(Receiving, ChargeThatMovedDownIsGivenBack) {
    preferences.m_nDarkCorrectionMode = 0;
    // No charge is lost; 3000 / 32768 of it moves on over 512 rows.
    const CCDCalibrationBlock block{3, 2, {0, 1, 1, 0, 0, 0, 400, 0, 1, 1, 1, 0, 0, 0, 400, 0, 1, 3000}};
    processor.SetCCDCalibration(&block, false);
    // The share that moves on grows with the row: light of 10000 in row 256 loses 10000 * 256 /
    // 512 * 3000 / 32768 = 458, and the row below receives it. Light returns a double, so no
    // division here truncates.
    const auto moved = [&](std::int32_t row, std::int32_t column) {
        return Light(row, column) * row / 512 * 3000 / 32768;
    };
    // The correction knows only what is left, so an error of the second order remains.
    defects.Clear();
    ExpectSceneFromAnyChunks(
        [&](auto row, auto column) {
            return Light(row, column) - moved(row, column) + moved(row - 1, column);
        },
        450);
    // Without the curves the same readout must be more than four times as wrong, which shows that
    // they, and not the wide tolerance of 450, carry the test.
    const double corrected = WorstError();
    preferences.m_bUseCalibrationCurves = false;
    sensor.Shoot([&](auto row, auto column) {
        return Light(row, column) - moved(row, column) + moved(row - 1, column);
    });
    EXPECT_GT(WorstError(), 4 * corrected);
}

TEST_F(Receiving, SamplesBelowTheOffsetAreBlackInEveryMode) {
    preferences.m_bApplyGainMap = false;
    for (const std::uint8_t mode : {2, 3, 4}) {
        preferences.m_nDarkCorrectionMode = mode;
        // The active samples lie 100 below the masked ones. The difference must stop at 0; in 16
        // unsigned bits, -100 would wrap to 65436, nearly white.
        sensor.Shoot([&](auto row, auto column) { return sensor.IsActive(row, column) ? 900 : 1000; });
        EXPECT_EQ(sensor.WorstError([](auto, auto) { return 0; }), 0) << int{mode};
        EXPECT_EQ(processor.GetClipMap()->GetMaxX(), -1);
    }
}

TEST_F(Receiving, TheKneeCompressesHighlightsAndClippedSamplesAreMarked) {
    preferences.m_nDarkCorrectionMode = 0;
    preferences.m_bApplyGainMap = false;
    // The level counts in 8-bit steps: 200 * 257 = 51400 of 65535. Red has a gain of 2, so its
    // knee lies at a raw value of 25700.
    preferences.m_fKneeLevel = 200;
    processor.SetGains({2, 0.5, 1});
    processor.BeginCapture(1, 3, nullptr, 90);
    sensor.Shoot([](auto row, auto column) {
        return row == 20 ? 65280 : row == 100 && column == 100 ? 65535 : 45000;
    });

    // 51400 + (45000 - 25700) * (65535 - 51400) / (65535 - 25700)
    EXPECT_EQ(sensor.At(10, 10), 58248);
    EXPECT_EQ(sensor.At(20, 11), 32640);
    const CBitMap32Buffer& clipped = *processor.GetClipMap();
    // At 90 degrees, row 20 lands at x = 600 - 1 - (20 - 6) = 585, and y is the column less 3.
    // Column 3 is green and ends at only 32640, yet it is marked, as the raw value decides. The
    // sample at (100, 100) is a marked defect and adds nothing; it would have pulled the smallest
    // x to 505.
    EXPECT_THAT((std::array{clipped.GetMinX(), clipped.GetMaxX(), clipped.GetMinY(), clipped.GetMaxY()}),
                ElementsAre(585, 585, 0, 399));

    // The gain map moves the knee to 51400 / 1.5. The last capture's marks are gone.
    preferences.m_bApplyGainMap = true;
    sensor.At(11, 11, RawPlane::kGain) = 1.5 * kUnityGain;
    sensor.Shoot([](auto, auto) { return 45000; });
    // Blue has a gain of 1, so the map's 1.5 puts the knee at 34266.7: 51400 + (45000 - 34266.7) *
    // 14135 / (65535 - 34266.7) = 56252.
    EXPECT_EQ(sensor.At(11, 11), 56252);
    EXPECT_FALSE(clipped.GetBit(585, 9));
}

TEST_F(Receiving, ADefectWithoutSoundNeighboursBecomesBlack) {
    preferences.m_nDarkCorrectionMode = 0;
    for (std::int32_t i = 0; i < 29 * 29; ++i) {
        defects.Mark(286 + i / 29, 286 + i % 29);
    }
    sensor.Shoot([&](auto row, auto column) { return Light(row, column); }, 500);
    // The block covers rows and columns 286 to 314. From its centre the nearest sound samples of
    // the same colour are 16 away, which is too far. From column 302, column 316 is only 14 away
    // and supplies the value alone.
    EXPECT_EQ(sensor.At(300, 300), 0);
    EXPECT_NEAR(sensor.At(300, 302), 1.25 * Scene(300, 316), 3);
}

TEST_F(Receiving, NeutralGainsMakeAPatchGrey) {
    sensor.Fill(RawPlane::kRaw, [](auto row, auto column) {
        return row > 300 ? 0 : std::array{2000, 5000, 4000}[ChannelAt(row, column)];
    });
    // The gains raise each channel to green: 5000 / 2000 = 2.5 and 5000 / 4000 = 1.25. Rows after
    // 300 are 0, and a patch there yields 1 for each channel.
    EXPECT_THAT(processor.MeasureNeutralGains(0, 0), ElementsAre(2.5, 1, 1.25));
    EXPECT_THAT(processor.MeasureNeutralGains(1, 1), ElementsAre(1, 1, 1));
    processor.SetRotation(-90);
    EXPECT_THAT(processor.MeasureNeutralGains(0.1, 0.9), ElementsAre(2.5, 1, 1.25));
}

TEST_F(Receiving, OutputPositionsLeadBackToTheFrame) {
    // Angles go to the nearest quarter turn, and the ties here go up: 45 becomes 90, and 315
    // becomes 360, which is 0. NAN counts as 0. At 90 degrees, x = 0.25 leads to row 6 + 0.75 *
    // 600 = 456.
    const struct {
        double angle;
        std::int32_t rotation, column, row;
    } cases[] = {{315, 0, 103, 306},
                 {45, 90, 203, 456},
                 {-136, 180, 303, 306},
                 {-90, 270, 203, 156},
                 {NAN, 0, 103, 306}};
    for (const auto& one : cases) {
        processor.SetRotation(one.angle);
        const CXPoint point = processor.ToRawPosition(0.25, 0.5);
        EXPECT_THAT((std::array<int, 3>{processor.GetRotation(), point.m_x, point.m_y}),
                    ElementsAre(one.rotation, one.column, one.row));
    }
}

TEST_F(Receiving, AClippedSampleIsMarkedWhereItsShotPutsIt) {
    const std::array<std::int32_t, 4> cases[] = {
        {1, 0, 27, 14}, {4, 1, 27, 13}, {4, 2, 28, 14}, {16, 4, 54, 28}, {16, 11, 56, 28}};
    // The sample at row 20, column 30 is pixel (27, 14). Index 1 of four shots moves it by (0,
    // -1). With 16 shots the grid is twice as fine, so index 11 gives (2 * 27 + 2, 2 * 14).
    for (const auto& [shots, index, x, y] : cases) {
        processor.BeginCapture(shots, 3, nullptr, 0);
        sensor.Shoot([](auto, auto) { return 1000; });
        sensor.Shoot([](auto row, auto column) { return row == 20 && column == 30 ? 65280 : 1000; }, 0,
                     index);
        const CBitMap32Buffer& clipped = *processor.GetClipMap();
        EXPECT_THAT((std::array{clipped.GetMinX(), clipped.GetMaxX(), clipped.GetMinY(), clipped.GetMaxY()}),
                    ElementsAre(x, x, y, y));
    }
}

// Without a gain map, so that the samples are known exactly.
class DarkSignal : public testing::Test {
protected:
    DarkSignal() { preferences.m_bApplyGainMap = false; }

    // The active area reads 5000.
    static void Shoot(TestSensor& target, const TestSensor::Readout& masked) {
        target.Shoot(
            [&](auto row, auto column) { return target.IsActive(row, column) ? 5000 : masked(row, column); });
    }

    TestPreferences preferences;
    TestSensor sensor{400, 600};
    CCCDCorrection& correction = sensor.processor.GetCCDCorrection();
};

TEST_F(DarkSignal, ATrendThatBeginsLateIsFollowedWithinItsLimits) {
    sensor.Fill(RawPlane::kDark, [](auto, auto) { return 400; });
    const BlackShotRecord record{0, 400, 50, {}};
    sensor.processor.InstallBlackShot(nullptr, &record, nullptr);
    for (const std::uint8_t mode : {2, 1, 3}) {
        preferences.m_nDarkCorrectionMode = mode;
        Shoot(sensor, [](auto row, auto) { return 1000 + 0.5 * std::max(row - 256, 0); });
        // The least-squares slopes are 0.25 for the 256 rows of the second band and 0.31 for the 94 after it.
        EXPECT_EQ(sensor.At(250, 50), 4000) << int{mode};
        // The estimate lags behind the masked rows' true rise of 174.5: it adds 0.25 * 256 = 64
        // and then 0.31 * 94 = 29, about 93.
        EXPECT_NEAR(sensor.At(605, 50), 4000 - 94, 3) << int{mode};
    }
    Shoot(sensor, [](auto row, auto) { return 1000 + 2 * row; });
    EXPECT_EQ(correction.GetRowSlope(), 0.7);
    Shoot(sensor, [](auto row, auto) { return 1000 - row; });
    EXPECT_EQ(correction.GetRowSlope(), 0);
}

TEST_F(DarkSignal, GlowAndFloodedColumnsAreNoReference) {
    preferences.m_nDarkCorrectionMode = 3;
    TestSensor wide(4080, 10);
    // The offset to be found is 1000. Columns below 399 glow at 1500 and 200 others are flooded;
    // if either entered the estimate, the result would fall below 4000.
    Shoot(wide, [](auto row, auto column) {
        if (column >= 2000 && column < 2200) return row == 2 ? 30000 : 9000;
        return column < 399 ? 1500 : 1000;
    });
    EXPECT_EQ(wide.WorstError([](auto, auto) { return 4000; }), 0);
}

TEST_F(DarkSignal, TheReadNoiseIsNoPartOfTheBlackScale) {
    sensor.Fill(RawPlane::kDark, [](auto row, auto) { return row == 3 ? 1300 : row == 4 ? -1300 : 0; });
    const BlackShotRecord record{300, 0, 0, {}};
    sensor.processor.InstallBlackShot(nullptr, &record, nullptr);
    Shoot(sensor, [](auto row, auto) { return row == 3 ? 1500 : row == 4 ? 500 : 1000; });
    // The read noise of 300 is taken out as a square from both spreads: sqrt(500^2 - 300^2) = 400
    // for the shot and sqrt(1300^2 - 300^2) = 1265 for the black shot. Left in, it would give a
    // scale of 4096 * 500 / 1300 = 1575.
    EXPECT_EQ(correction.GetBlackShotDarkNoise(), 400);
    EXPECT_NEAR(correction.GetBlackScale(), 4096 * 400 / 1265, 2);
}

TEST_F(DarkSignal, TheColumnPatternIsNoNoise) {
    sensor.Fill(RawPlane::kRaw, [](auto row, auto column) { return Offset(0, column) + (row % 2 ? 7 : -7); });
    // The step of 60 between column bands does not change from row to row. Counted as noise it
    // would give a spread near 31 instead of 7.
    EXPECT_NEAR(correction.MeasureDarkRows(DarkCorrection::kBlackShotWithSmear, 33), 7, 1);
}

TEST_F(DarkSignal, RowsAreConvertedAtTheEndWhenNoEstimateAcceptsThem) {
    preferences.m_nDarkCorrectionMode = 10;
    sensor.processor.SetGains({2, 2, 2});
    Shoot(sensor, [](auto, auto) { return 1000; });
    // No offset is subtracted in this mode: 5000 * 2 = 10000, and not 4000 * 2.
    EXPECT_EQ(sensor.WorstError([](auto, auto) { return 10000; }), 0);
}

TEST(SensorSetup, EachKindHasItsMarginsAndOnlyTheFirstHaveSeams) {
    TestSensor sensor(3110, 30);
    CRawProcessor& processor = sensor.processor;
    processor.SetupSensorKind12(true);
    EXPECT_EQ(sensor.frame, (RawFrame{3120, 40, 26, 22, 6, 6}));
    EXPECT_EQ(processor.GetCCDCorrection().GetColumnRamps().at(7), (ColumnRamp{3096, 40, 40, 0, 0}));
    // The side margins change from 26 and 22 to 24 and 24, so their sum and the frame's size stay
    // the same.
    processor.SetMarginsOfSensorKind12(false);
    EXPECT_EQ(sensor.frame, (RawFrame{3120, 40, 24, 24, 6, 6}));
    processor.SetupSensorKind7();
    EXPECT_EQ(sensor.frame, (RawFrame{3120, 40, 4, 4, 4, 4}));
    EXPECT_TRUE(processor.GetCCDCorrection().GetColumnRamps().empty());
}

}  // namespace
