/*
 * Feeds small calibration blocks to the CCD correction and compares single samples with values
 * worked out by hand. A block is a flat run of 16-bit numbers, tables first and then, for some
 * blocks, a model; its leading numbers decide how they are read. The table lookup and the curve
 * fit are called directly, while the fixture tests install a block, fill a plane of a small sensor
 * and correct it. Corrections work in place, so later expectations build on what earlier calls
 * left.
 */
#include <gmock/gmock.h>

#include "engine/rawprocessing/corrections/ccd_calibration_block.h"
#include "engine/rawprocessing/corrections/ccd_model.h"
#include "engine/rawprocessing/corrections/level_table.h"
#include "tests/engine/rawprocessing/test_sensor.h"

namespace {

// Two sections with their centres at columns 100 and 300, and one row that is not used.
const Samples kTable = {3, 1, 2, 0, 0, 0, 200, 500, 1000, 100, 300, 3000, 500, 0xFFF0, 0xFFFF, 9, 9};

Samples Joined(std::initializer_list<Samples> parts) {
    Samples all;
    for (const Samples& part : parts) {
        all.insert(all.end(), part.begin(), part.end());
    }
    return all;
}

TEST(LevelTable, InterpolatesBetweenLevelsAndSections) {
    const CLevelTable table(kTable);
    // Under the threshold of 500 the result is 0. Below the first key the value shrinks with the
    // level: 500 is half of 1000, so 100 becomes 50. Level 2000 lies midway between two keys and
    // gives (100 + 500) / 2 = 300; column 150 lies a quarter of the way between the centres and
    // gives 100 + 200 / 4 = 150. Columns outside the centres take the nearest section. The entry
    // 0xFFF0 counts as 0, so column 200 ends at (500 + 0) / 2 = 250.
    const struct {
        std::int32_t level, column, expected;
    } cases[] = {{499, 100, 0},    {500, 0, 50},     {2000, 100, 300},
                 {1000, 150, 150}, {2000, 999, 150}, {65535, 200, 250}};
    for (const auto& one : cases) {
        EXPECT_EQ(table.Lookup(one.level, one.column), one.expected) << one.level << " at " << one.column;
    }
}

TEST(LevelTable, TheOffsetMovesKeysOnceAndTheThresholdTwice) {
    CCDCalibrationBlock block{1, 2, kTable};
    // After both calls the keys 1000 and 3000 are 225 higher but the threshold is 450 higher. The
    // closing key 0xFFFF and the table values stay as they were.
    AdjustLevels(block, -140);
    AdjustLevels(block, -140);
    EXPECT_EQ(block.kind, 2);
    EXPECT_EQ(block.data,
              (Samples{3, 1, 2, 0, 0, 0, 200, 950, 1225, 100, 300, 3225, 500, 0xFFF0, 0xFFFF, 9, 9}));
}

TEST(LossCurve, IsFittedToTheRise) {
    const Samples keys = {1000, 2000, 3000, 4000, 5000, 6000};
    LossCurve curve;
    // The rise runs from the last 100, at key 2000, to the peak of 500, at key 4000. The curve
    // holds nine tenths of both keys, then the two values and their difference.
    EXPECT_TRUE(FitLossCurve(keys, std::array{100, 100, 300, 500, 400, 200}, curve));
    EXPECT_EQ(curve, (LossCurve{1800, 3600, 100, 500, 400}));
    // A refused fit still writes the curve, with breakpoints 0 and 1 that stay apart.
    EXPECT_FALSE(FitLossCurve(keys, std::array{100, 96, 50, 92, 10, 0}, curve));
    EXPECT_EQ(curve, (LossCurve{0, 1, 0, 96, 96}));
    // Two points are too few; the curve is reset, so nothing of the previous fit remains.
    EXPECT_FALSE(FitLossCurve(Samples{7, 7}, std::array{1, 2}, curve));
    EXPECT_EQ(curve, LossCurve());
}

// A section of the model is five numbers: two breakpoints, the coefficients at them and its
// column. The first goes from 1024 at level 10000 to 2048 at 20000, so 15000 gives 1536; the
// second stays at 4096 from level 1 on. The last two numbers of the data are the coefficients at
// full scale, one for each section.
class CCDModel : public testing::Test {
protected:
    // Two sections, from columns 10 and 30; two cells of 16 columns, in the second of which red fades with
    // the level.
    const Samples data = Joined({kTable,
                                 kTable,
                                 {2, 2, 1, 4, 0, 0, 6554, 0, 0, 0, 0xFFFF, 3000, 2, 0, 0, 0},
                                 {10000, 20000, 1024, 2048, 10, 0, 1, 0, 4096, 30},
                                 Samples(12, 4096),
                                 Samples(8, 8192),
                                 {7373, 8192, 8192, 8192},
                                 {2048, 4096}});
    TestSensor sensor{50, 46};
    CCCDCorrection& correction = sensor.processor.GetCCDCorrection();
};

TEST_F(CCDModel, ChargeComesBackByLevelAndSection) {
    const CCDCalibrationBlock block{7, 3, data};
    correction.SetCalibration(&block, false);
    sensor.Fill(RawPlane::kRaw, [](auto row, auto column) {
        return row == 32 || row == 33 ? 15000 : column == 4 ? 65280 : 9000;
    });
    std::vector<std::array<std::int32_t, 2>> clipped;
    const auto report = [&](std::int32_t row, std::int32_t column) { clipped.push_back({row, column}); };

    // At row 32 of 56 the coefficients count in full: 1536 in the first section, 4096 in the second.
    correction.CorrectChargeTransfer(32, 3, 50, report);
    // Charge moves up from the row below: 15000 * 1536 / 32768 = 703 is added to row 32 and taken
    // from row 33. Column 20 lies midway between the sections, so it uses (1536 + 4096) / 2 = 2816
    // and gets 1289.
    EXPECT_EQ(sensor.At(32, 10), 15000 + 703);
    EXPECT_EQ(sensor.At(33, 10), 15000 - 703);
    EXPECT_EQ(sensor.At(32, 20), 15000 + 1289);
    EXPECT_EQ(sensor.At(32, 40), 15000 + 1875);
    // A green sample of an odd row also loses a tenth of the sample below.
    correction.CorrectChargeTransfer(33, 3, 50, report);
    // Row 33 already gave 1875 to row 32 and starts at 13125. The coefficient grows with the row,
    // to 4096 * 33 / 32 = 4224, and 13125 * 4224 / 32768 = 1691.
    EXPECT_EQ(sensor.At(33, 40), 13125 - 900 + 1691);
    // Rows 32 and 33 were filled with 15000 throughout, so of the rows involved just row 34 holds
    // 65280 in column 4.
    EXPECT_THAT(clipped, testing::ElementsAre(std::array{34, 4}));
}

TEST_F(CCDModel, GainsFollowTheLevelAndTheCell) {
    const CCDCalibrationBlock block{7, 3, data};
    correction.SetCalibration(&block, false);
    sensor.Fill(RawPlane::kRaw, [](auto row, auto) { return row == 10 ? 20000 : row == 12 ? 65000 : 3000; });
    for (const std::int32_t row : {10, 12, 14}) {
        correction.CorrectGain(row, 3, 50);
    }
    // Red needs 31949 / (4 * 7373), green 31949 / 32768.
    EXPECT_EQ(sensor.At(10, 16), 20000);
    // 31949 is 7373 + 3 * 8192, so the channels are brought to their common mean, red by a factor
    // of 1.083. Column 24 lies midway between the cells and gets half of that increase.
    EXPECT_NEAR(sensor.At(10, 24), 20833, 1);
    EXPECT_NEAR(sensor.At(10, 40), 21666, 1);
    EXPECT_NEAR(sensor.At(10, 41), 19500, 1);
    // 65000 * 1.083 would pass the 16-bit range, so the sample stops at 0xFFFE.
    EXPECT_EQ(sensor.At(12, 40), 0xFFFE);
    EXPECT_EQ(sensor.At(14, 40), 3000);
}

TEST_F(CCDModel, EachKindOfDataReturnsItsCharge) {
    const Samples noTable = {0, 1, 1, 0, 0, 0, 400, 0};
    const Samples constantLoss = {2, 1, 1, 0, 0, 0, 400, 0, 1000, 8192, 3000, 8192};
    const Samples modelWithoutSections = {0, 1, 1, 4, 0, 0, 0, 0, 0, 60000, 0xFFFF, 3000, 1, 0, 0, 0};
    Samples withHighLoss = data;
    // The coefficient of the first section at full scale, raised from 2048.
    withHighLoss[data.size() - 2] = 10240;
    // With fixed sections 3000 is looked up as 2700, which gives 100 + 400 * 1700 / 2000 = 440. In
    // the last case 42768 is midway between 20000 and 65535, so the coefficient is (2048 + 10240)
    // / 2 = 6144.
    const struct {
        CCDCalibrationBlock block;
        bool fixedSections;
        std::int32_t level, fromNowhere, fromBelow, fromRight;
    } cases[] = {{{3, 1, kTable}, false, 2000, 2000 * 300 >> 15, 0, 0},
                 {{3, 2, Joined({noTable, kTable})}, false, 3000, 0, 3000 * 500 >> 15, 0},
                 // The first section is read at 0.9 times the level.
                 {{3, 2, Joined({noTable, kTable})}, true, 3000, 0, 3000 * 440 >> 15, 0},
                 // A quarter that was lost is a third of what is left.
                 {{4, 3, Joined({kTable, constantLoss, modelWithoutSections})},
                  false,
                  15000,
                  0,
                  4999,
                  10 * 60 * 15000 >> 20},
                 // Halfway from the second breakpoint to full scale.
                 {{7, 3, withHighLoss}, false, 42768, 0, 42768 * 6144 >> 15, 0}};
    for (const auto& one : cases) {
        correction.SetCalibration(&one.block, one.fixedSections);
        sensor.Fill(RawPlane::kRaw, [&](auto, auto) { return one.level; });
        correction.CorrectChargeTransfer(32, 10, 1, {});
        // The sample gains all three parts, but a neighbour loses just the part that came from it.
        EXPECT_THAT((std::array{sensor.At(32, 10) - one.level, one.level - sensor.At(33, 10),
                                one.level - sensor.At(32, 11)}),
                    testing::ElementsAre(one.fromNowhere + one.fromBelow + one.fromRight, one.fromBelow,
                                         one.fromRight));
    }
}

TEST_F(CCDModel, AShotGetsTheGainsUpToTheFirstLevelThatIsNotLinear) {
    TestPreferences preferences;
    preferences.m_nDarkCorrectionMode = 0;
    const Samples noTable = {0, 1, 1, 0, 0, 0, 400, 0};
    const CCDCalibrationBlock block{4, 3,
                                    Joined({noTable,
                                            noTable,
                                            {3, 1, 1, 4, 0, 0, 0, 0, 0, 0, 0xFFFF, 3000, 1, 0, 0, 0},
                                            Samples(8, 4096),
                                            Samples(4, 8192),
                                            {6000, 8192, 8192, 8192},
                                            Samples(8, 16384)})};
    sensor.processor.SetCCDCalibration(&block, false);
    sensor.Shoot([](auto, auto) { return 20000; });
    // 30576 is 6000 + 3 * 8192 and 24000 is 4 * 6000: red is again raised to the mean of the
    // channels.
    EXPECT_NEAR(sensor.At(10, 40), 20000 * 30576 / 24000, 1);
}

TEST_F(CCDModel, OnlyEarlyDataNormalizeTheGainMap) {
    const auto drift = [](auto row, auto column) {
        return ChannelAt(row, column) == kRedChannel && column > 27 ? 36000 : 30000;
    };
    for (const std::uint16_t kind : {3, 2}) {
        const CCDCalibrationBlock block{kind, 1, kTable};
        // Setting the calibration can rewrite the gain plane, so it is painted anew for both
        // kinds.
        sensor.Fill(RawPlane::kGain, drift);
        sensor.processor.SetCCDCalibration(&block, false);
        EXPECT_EQ(sensor.WorstError(drift, RawPlane::kGain) > 500, kind == 2);
    }
}

TEST_F(CCDModel, WhatPassesTheEndOfTheDataIsLeftOut) {
    for (std::size_t size = 0; size < data.size(); ++size) {
        const CCDCalibrationBlock block{7, 3, Samples(data.begin(), data.begin() + size)};
        correction.SetCalibration(&block, true);
        // The two tables alone, 34 samples, already count as a calibration. The gains need the
        // complete block: with even one sample missing 20000 stays, where the full data give
        // 21666.
        EXPECT_EQ(correction.HasCalibration(), size >= 2 * kTable.size());
        sensor.At(10, 40) = 20000;
        correction.CorrectGain(10, 3, 50);
        EXPECT_EQ(sensor.At(10, 40), 20000);
    }
}

TEST(ColumnRamps, LowerTheOffsetStepByStep) {
    TestPreferences preferences;
    TestSensor sensor(50, 100);
    // The offset of column 20 changes from 7 at row 0 to 57 at row 100: row 60 gets 7 + 50 * 60 /
    // 100 = 37, and rows past 100 keep 57. The ramp at column 999 lies outside the sensor and must
    // do no harm.
    const BlackShotRecord record{0, 0, 0, {{20, 0, 100, 7, 57}, {999, 0, 100, 7, 57}}};
    sensor.processor.InstallBlackShot(nullptr, &record, nullptr);
    sensor.Shoot([&](auto row, auto column) { return sensor.IsActive(row, column) ? 3000 : 1000; });
    EXPECT_EQ(sensor.At(60, 22), 2000);
    EXPECT_EQ(sensor.At(60, 20), 2000 + 7 + 30);
    EXPECT_EQ(sensor.At(105, 20), 2000 + 57);
}

}  // namespace
