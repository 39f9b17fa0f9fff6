/*
 * Checks how a CRawProcessor takes in calibration data: gain files, defect lists, dark tables,
 * dark shots, a flat shot and the search for bad columns. A test fills a plane or a stream with a
 * computed pattern, calls one step or a series of them, and compares samples, defect marks or
 * statistics. Coordinates are row, then column, in the whole frame, which is 10 samples wider and
 * higher than the size given to TestSensor. The processor keeps its state between calls, so their
 * order within a test matters.
 */
#include <gmock/gmock.h>

#include "engine/foundation/threads/progress.h"
#include "engine/rawprocessing/records/ccd_calibration.h"
#include "engine/rawprocessing/records/color_calibration.h"
#include "engine/rawprocessing/sample_codes.h"
#include "tests/engine/rawprocessing/test_sensor.h"
#include "tests/support/engine/application_stand_in.h"
#include "tests/support/engine/memory_stream_factory.h"

using testing::ElementsAre;
using testing::FieldsAre;

namespace {

struct Cancelling : CProgress {
    bool CheckCancel() override { return true; }
};

CStreamMemory MakeGainFile(std::uint8_t version, std::uint8_t flags, const Samples& gains) {
    // A header of 32 bytes, then one word for each sample, high byte first; the words of the
    // defect list are low byte first.
    std::vector<std::uint8_t> bytes(32);
    bytes[7] = version;
    bytes[24] = flags;
    for (const std::uint16_t gain : gains) {
        bytes.push_back(gain >> 8);
        bytes.push_back(gain & 255);
    }
    return CStreamMemory(bytes);
}

// Of rows and columns. The header claims more than there are.
CStreamMemory MakeDefectList(const std::vector<std::array<std::uint16_t, 2>>& defects) {
    std::vector<std::uint8_t> bytes(32);
    bytes[18] = 0x7F;
    for (const auto& [row, column] : defects) {
        for (const std::uint16_t word : {std::uint16_t{0}, column, row}) {
            bytes.push_back(word & 255);
            bytes.push_back(word >> 8);
        }
    }
    return CStreamMemory(bytes);
}

TEST(OldCalibrationFiles, TheListMarksDefectsAndTheirGainsAreInterpolated) {
    TestSensor sensor(40, 60);
    // One less than the 50 * 70 samples of the frame, so the last one keeps kUnityGain.
    Samples gains(sensor.frame.SampleCount() - 1, 30000);
    gains[20 * 50 + 10] = 99;
    // Column 50 is just outside the 50 columns. Unchecked, it would mark row 21, column 0, which
    // is tested below.
    std::vector<std::array<std::uint16_t, 2>> defects = {{20, 10}, {20, 50}, {9000, 3}};
    // Column 30 gets twelve defects one below the other, column 35 eleven. Twelve carry the mark
    // on to row 65, past the last one listed; eleven do not.
    for (std::uint16_t row = 51; row <= 62; ++row) {
        defects.push_back({row, 30});
        if (row > 51) defects.push_back({row, 35});
    }
    CStreamMemory gainFile = MakeGainFile(5, 1, gains);
    CStreamMemory list = MakeDefectList(defects);
    sensor.processor.LoadCalibration(&gainFile, &list);

    const CDefectMap& map = sensor.processor.GetDefectMap();
    EXPECT_THAT(
        (std::array{map.IsMarked(20, 10), map.IsMarked(21, 0), map.IsMarked(65, 30), map.IsMarked(65, 35)}),
        ElementsAre(true, false, true, false));
    EXPECT_EQ(sensor.At(20, 10, RawPlane::kGain), 30000);
    EXPECT_EQ(sensor.processor.GetGainPlane().back(), kUnityGain);

    // In this file a gain of 0 itself marks a defect. The load also drops the marks of the earlier
    // list.
    gains[21 * 50 + 11] = 0;
    CStreamMemory marking = MakeGainFile(6, 1, gains);
    sensor.processor.LoadCalibration(&marking, nullptr);
    EXPECT_TRUE(map.IsMarked(21, 11) && !map.IsMarked(20, 10));
    EXPECT_EQ(sensor.processor.GetGainMapVersion(), 6);
}

TEST(OldCalibrationFiles, EarlyMapsOfTheSmallSensorAreShifted) {
    TestSensor sensor(3110, 2050);
    // The map moves by six samples, so 7 and 8 come first and column 106 becomes 100. Column 2
    // would become -4, which in rows of 3120 samples is column 3116 of the row above; that defect
    // has to be dropped.
    CStreamMemory gainFile = MakeGainFile(5, 0, {1, 2, 3, 4, 5, 6, 7, 8});
    CStreamMemory list = MakeDefectList({{30, 106}, {31, 2}});
    sensor.processor.LoadCalibration(&gainFile, &list);
    EXPECT_THAT(sensor.processor.GetGainPlane().first(3), ElementsAre(7, 8, kUnityGain));
    EXPECT_TRUE(sensor.processor.GetDefectMap().IsMarked(30, 100));
    EXPECT_FALSE(sensor.processor.GetDefectMap().IsMarked(30, 3116));
}

TEST(CalibrationRecords, AreLoadedAndTheDarkTableIsLevelled) {
    TestSensor sensor(4000, 4000);
    CStreamMemory gainFile;
    CStreamMemory darkFile;
    Samples values(sensor.frame.SampleCount(), 31000);
    values[100 * 4010 + 7] = 0;
    CY58_CCDCalibration gainMap;
    gainMap.SetGeometry(4010, 4010, 0, 77, values);
    gainMap.Write(gainFile);

    std::ranges::fill(values, 2000);
    // The level of 2000 is taken off, which leaves 5496 and 5504. The limit lies between them: the
    // first stays a dark value, the second becomes a defect with gain 0.
    values[200 * 4010 + 8] = 2000 + 5496;
    values[300 * 4010 + 9] = 2000 + 5504;
    PackTable14Bit(values);
    CY58_ColorCalibration colors;
    colors.SetVersion(3);
    colors.SetGeometry(4010, 4010, 0, 77);
    colors.SetCoefficients({0, 0, 0, 0, 0, 0, 0, 0.25});
    colors.SetTable(15000, 1, values, true);
    colors.Write(darkFile);

    CRawProcessor& processor = sensor.processor;
    ASSERT_TRUE(processor.LoadCalibrations(&gainFile, &darkFile, 77, nullptr));
    EXPECT_THAT((std::array{sensor.At(50, 50, RawPlane::kDark), sensor.At(200, 8, RawPlane::kDark),
                            sensor.At(200, 8, RawPlane::kGain), sensor.At(300, 9, RawPlane::kGain)}),
                ElementsAre(0, 5496, 31000, 0));
    EXPECT_TRUE(processor.GetDefectMap().IsMarked(100, 7) && processor.GetDefectMap().IsMarked(300, 9));
    EXPECT_EQ(processor.GetCalibrationKind(), 3);
    EXPECT_EQ(processor.GetCalibrationHeader()->coefficients[1], 0.25);

    // Without its last sample the file is refused. The planes then hold kUnityGain and 0, not what
    // was loaded before.
    gainFile.SetLength(gainFile.GetSize() - 2);
    EXPECT_FALSE(processor.LoadCalibrations(&gainFile, nullptr, 77, nullptr));
    EXPECT_EQ(sensor.At(50, 50, RawPlane::kGain), kUnityGain);
    EXPECT_EQ(sensor.At(200, 8, RawPlane::kDark), 0);
}

TEST(DarkFrames, PairsAreScaledToTheFirstAndAveraged) {
    const auto current = [](auto row, auto column) { return 300 + NoiseAt(row, column, 200); };
    for (const std::int32_t noisy : {1, 0}) {
        TestSensor sensor(60, 60);
        for (std::int32_t index = 0; index < 4; ++index) {
            // With noise the factors are 1, 0, 2, 0: the first pair differs by the dark current,
            // the second by twice that, and is halved before averaging. Without noise both pairs
            // differ by a flat 300.
            const std::int32_t factor = std::array{1, 0, 1 + noisy, 0}[index];
            sensor.Shoot(
                [&](auto row, auto column) { return 900 + factor * (noisy ? current(row, column) : 300); },
                333, index, RawShotKind::kDarkPair);
        }
        sensor.processor.FinishDarkSeries(DarkCorrection::kBlackShotWithSmear, nullptr);
        EXPECT_LE(sensor.WorstError([&](auto row, auto column) { return noisy ? current(row, column) : 300; },
                                    RawPlane::kDark),
                  2);
        EXPECT_NEAR(sensor.processor.GetDarkMean(), 300, 6);
        EXPECT_NEAR(sensor.processor.GetDarkNoise(), noisy * 116, 4);
    }
}

TEST(DarkFrames, OneThatSawLightIsRefused) {
    const struct {
        double level, slope, light;
        bool loose, strict;
    } cases[] = {{900, 0.5, 0, true, true},
                 {900, -0.5, 0, true, false},
                 {12000, 0.5, 0, true, false},
                 {40, 0.5, 0, false, false},
                 {900, 0.5, 1500, false, false}};
    TestSensor sensor(120, 200);
    for (const auto& one : cases) {
        sensor.Fill(RawPlane::kDark, [&](auto row, auto column) {
            return one.level + one.slope * row + (column >= 20 && column < 110 ? one.light : 0);
        });
        // StartShot chooses the test and FinishShot applies it to the dark plane as filled. A
        // falling or very high level passes the loose test but not the strict one.
        sensor.processor.StartShot(0, RawShotKind::kLooseDarkTest);
        EXPECT_EQ(sensor.processor.FinishShot(), one.loose);
        sensor.processor.StartShot(0, RawShotKind::kStrictDarkTest);
        EXPECT_EQ(sensor.processor.FinishShot(), one.strict);
    }

    // A level that jumps about is no straight line. The noise is that down the columns.
    sensor.Fill(RawPlane::kDark, [](auto row, auto column) {
        return 900 + ((row + 22) / 32 % 2 ? -30 : 30) + (column % 2 ? 200 : -200);
    });
    // No StartShot comes before this, so the strict test of the last case still applies.
    EXPECT_FALSE(sensor.processor.FinishShot());
    EXPECT_NEAR(sensor.processor.GetDarkMean(), 900, 2);
    EXPECT_EQ(sensor.processor.GetDarkNoise(), 30);

    // Light that comes in from the left leaves only the right side dark.
    sensor.Fill(RawPlane::kDark, [](auto, auto column) { return column < 110 ? 2400 : 900; });
    sensor.processor.StartShot(0, RawShotKind::kLooseDarkTest);
    EXPECT_FALSE(sensor.processor.FinishShot());
}

TEST(DarkFrames, TheNoiseOfOneLeavesOutTheWarmCornerAndSetsTheColourThresholds) {
    TestPreferences preferences;
    preferences.m_bMultiShotOption = true;
    TestSensor sensor(100, 400);
    sensor.Fill(RawPlane::kRaw, [](auto row, auto column) {
        // Outside the corner the rows alternate between 26 and -25, a noise of about 25. The 15000
        // would swamp it if they were counted.
        return row < 25 && column < 25 ? 15000 : row % 2 ? 26 : -25;
    });
    // Nor do defects count, known ones or such as can be no noise.
    sensor.At(200, 50) = 9000;
    sensor.processor.GetDefectMap().Mark(200, 50);
    sensor.At(201, 60) = 20000;
    sensor.processor.FinishDarkSeries(DarkCorrection::kScaledBlackShot, nullptr);
    std::int32_t low = 0;
    std::int32_t high = 0;
    EXPECT_TRUE(sensor.processor.NoiseLevels(low, high));
    EXPECT_THAT((std::array<int, 3>{sensor.processor.GetDarkNoise(), low, high}), ElementsAre(25, 35, 140));
    // Above, low rose with the noise and high was four times low. Here a noise of 900 shows that
    // low stops at 50.
    sensor.processor.SetDarkStatistics(0, 900);
    sensor.processor.NoiseLevels(low, high);
    EXPECT_EQ(low, 50);
}

TEST(DarkFrames, AStoredBlackShotReplacesTheLastOne) {
    TestSensor sensor(20, 20);
    // Holds 899 of the 900 samples. The last has to become 0 and not keep the 77, so nothing of
    // the earlier shot may remain.
    CStreamMemory stored(std::vector<std::uint8_t>(2 * sensor.frame.SampleCount() - 2, 0x12));
    sensor.At(29, 29, RawPlane::kDark) = 77;
    sensor.processor.InstallBlackShot(&stored, nullptr, nullptr);
    EXPECT_EQ(sensor.At(9, 9, RawPlane::kDark), 0x1212);
    EXPECT_EQ(sensor.At(29, 29, RawPlane::kDark), 0);
}

TEST(DarkFrames, ServiceFramesAreAddedAndSubtractedInTurn) {
    TestSensor sensor(20, 20);
    std::int32_t index = 0;
    for (const std::int32_t level : {500, 300, 70})
        sensor.Shoot([=](auto, auto) { return level; }, 99, index++, RawShotKind::kServiceAccumulation);
    // Even indices add and odd ones subtract, on top of an offset of 1100, which gives 1370.
    EXPECT_EQ(sensor.At(10, 10, RawPlane::kDark), 1100 + 500 - 300 + 70);
}

TEST(DarkFrames, BrightColumnsBecomeDefects) {
    TestSensor sensor(60, 500);
    sensor.Fill(RawPlane::kRaw, [](auto row, auto column) {
        // Column 50 steps up at row 206, columns 20 and 40 at row 306. Ramps begin 50 rows after
        // the step, at 256 and 356. The 45 of column 40 is too faint, so its ramp starts and ends
        // at 510, the height of the frame.
        if (column == 50) return 1000 + (row < 206 ? 0 : row < 406 ? 200 : 60);
        return 1000 + (row < 306 ? 0 : column == 20 ? 80 : column == 40 ? 45 : 0);
    });
    sensor.At(450, 30) = 60000;
    sensor.processor.GetDefectMap().Mark(450, 30);
    sensor.At(2, 5, RawPlane::kDark) = 9000;
    sensor.At(9, 5, RawPlane::kDark) = static_cast<std::uint16_t>(-5001);
    CCCDCorrection& correction = sensor.processor.GetCCDCorrection();
    correction.SetColumnRamps(Samples{20, 40, 50});
    sensor.processor.DetectBrightColumns();
    EXPECT_THAT(correction.GetColumnRamps(),
                ElementsAre(ColumnRamp{20, 356, 510, 80, 80}, ColumnRamp{40, 510, 510, 0, 0},
                            ColumnRamp{50, 256, 510, 140, 0}));
    // One single sample, 200 rows of column 20 and 300 of column 50, whose step lies 100 rows
    // higher. Column 40 adds nothing.
    EXPECT_EQ(sensor.processor.MarkDarkOutliers(DarkCorrection::kScaledBlackShot), 1 + 200 + 300);
    EXPECT_TRUE(sensor.processor.GetDefectMap().IsMarked(306, 20));
}

TEST(Shading, AColourCastAcrossAFlatShotGoesIntoTheGainMap) {
    TestSensor sensor(310, 61);
    const auto flat = [](auto row, auto column) {
        return ChannelAt(row, column) == kRedChannel ? 16000 + 20 * column : 20000;
    };
    sensor.Fill(RawPlane::kRaw, flat);
    sensor.At(30, 30, RawPlane::kGain) = 0;
    sensor.At(30, 20, RawPlane::kGain) = 65000;
    Cancelling cancelling;
    EXPECT_FALSE(sensor.processor.ComputeShadingMap(&cancelling));
    ASSERT_TRUE(sensor.processor.ComputeShadingMap(nullptr));

    const auto corrected = [&](auto row, auto column) {
        return 1.0 * flat(row, column) * sensor.At(row, column, RawPlane::kGain);
    };
    for (const std::int32_t column : {20, 160, 300}) {
        // Uncorrected, red beside its neighbour would run from 16400 / 20000 = 0.82 at column 20
        // to 22000 / 20000 = 1.10 at column 300. The map takes out this drift but keeps the mean
        // level of red, about 19160, so the ratio is the same at the three places.
        EXPECT_NEAR(corrected(66, column) / corrected(66, column + 1), 19160.0 / 20000, 0.004);
    }
    EXPECT_EQ(sensor.At(30, 30, RawPlane::kGain), 0);
    EXPECT_EQ(sensor.At(30, 20, RawPlane::kGain), 65000) << "It would have more than doubled the sample.";

    // Normalising takes just that drift out again.
    sensor.processor.NormalizeGainMapColor(16);
    EXPECT_NEAR(1.0 * sensor.At(66, 50, RawPlane::kGain) / sensor.At(66, 51, RawPlane::kGain), 1, 0.015);
}

class BadColumns : public testing::Test {
protected:
    // Reset before and after, so that a debug value set in one test does not reach the next.
    BadColumns() { ResetApplicationStandIn(); }
    ~BadColumns() override { ResetApplicationStandIn(); }

    // The band begins at column 10 and row 4. A trap is brightest where it begins.
    void Detect(std::int32_t startRow, std::int32_t rows = 1000, std::int32_t serial = 2000000,
                std::int32_t stripes = 0) {
        Samples frame(std::size_t{200} * rows);
        for (std::int32_t i = 0; i < 200 * rows; ++i) {
            // Counted from the start of the band, so the first four rows of the frame are negative
            // and lie before any trap.
            const std::int32_t row = i / 200 - 4;
            frame[i] = 1000 + NoiseAt(row, i % 200, 3) +
                       (i % 200 != 60 || row < startRow ? 0
                        : row == startRow               ? 900
                                                        : 300);
            // The stripes are the same in each row, so whole columns differ. Column 60 gets 20
            // times their strength on top and would stand out if such a frame were used.
            frame[i] += NoiseAt(0, i % 200, stripes) + (i % 200 == 60 ? 20 * stripes : 0);
        }
        sensor.processor.CorrectColumns({200, 12, 10, 5000, serial}, frame);
    }
    std::vector<std::tuple<std::int32_t, std::int32_t, std::int32_t>> Entries() const {
        std::vector<std::tuple<std::int32_t, std::int32_t, std::int32_t>> entries;
        for (const CColumnInfo& entry : columns.GetColumns()) {
            entries.emplace_back(entry.m_column, entry.m_startCode, entry.m_count);
        }
        return entries;
    }

    MemoryStreamFactory factory;
    TestSensor sensor{190, 20};
    // Refers into sensor and so has to be declared after it.
    CColumnCorrection& columns = sensor.processor.GetColumnCorrection();
};

TEST_F(BadColumns, AreFoundWithTheirStartAndForgetItWhenItMoves) {
    Detect(200);
    // Column 60 of the frame less the 10 in front of the band.
    EXPECT_THAT(Entries(), ElementsAre(FieldsAre(50, 200, 0)));
    EXPECT_TRUE(columns.IsChanged());
    Detect(300);
    // A start at 300 contradicts the stored 200, so it becomes unknown while the count rises. The
    // next frame fills in 300 again.
    EXPECT_THAT(Entries(), ElementsAre(FieldsAre(50, CColumnInfo::kStartUnknown, 1)));
    EXPECT_TRUE(factory.files.empty());
    GetApplicationStandIn().debugValues[13] = 1;
    Detect(300);
    EXPECT_THAT(Entries(), ElementsAre(FieldsAre(50, 300, 2)));
    EXPECT_EQ(factory.files.size(), 2U);
    // Two columns from the entry at 50 is too close, three is far enough.
    EXPECT_FALSE(columns.AddColumn(52));
    EXPECT_TRUE(columns.AddColumn(47));
}

TEST_F(BadColumns, AStripedFrameTellsNothingAndTheInternalModelsBandBeginsLower) {
    Detect(200, 1000, 2000000, 900);
    EXPECT_TRUE(Entries().empty());
    // With this number the band begins 510 rows lower, so the frame needs more rows and the start
    // code becomes 140.
    Detect(650, 1500, 2003000);
    EXPECT_THAT(Entries(), ElementsAre(FieldsAre(50, 650 - 510, 0)));
}

TEST_F(BadColumns, ALowBandGivesNoStart) {
    Detect(0, 120);
    EXPECT_THAT(Entries(), ElementsAre(FieldsAre(50, CColumnInfo::kStartUnknown, 0)));
}

TEST_F(BadColumns, AreStoredAndJoinedByTheDeadColumnsOfTheGainMap) {
    Detect(200);
    // The old content is there to show that bytes left from it do not disturb reading back.
    CStreamMemory file(std::vector<std::uint8_t>(9000, 'x'));
    sensor.processor.WriteColumnCorrection(file);
    columns.AddColumn(99);
    // Column 30 is 0 in each row and joins the list as a whole column. Column 40 still has a gain
    // in row 0 and does not. Column 99, added after writing, goes when the list is read.
    sensor.Fill(RawPlane::kGain, [](auto row, auto column) {
        return column == 30 || (column == 40 && row > 0) ? 0 : kUnityGain;
    });
    ASSERT_TRUE(sensor.processor.ReadColumnCorrection(&file));
    EXPECT_THAT(Entries(), ElementsAre(FieldsAre(30, CColumnInfo::kWholeColumn, 0), FieldsAre(50, 200, 0)));

    columns.PrepareArrays();
    // Column 32 has no entry and takes no level. The 100 of column 50 is scaled by 3 / 2 to 150.
    EXPECT_FALSE(columns.SetColumnLevel(32, 100));
    EXPECT_TRUE(columns.SetColumnLevel(50, 100));
    columns.ScaleLevels(3, 2);
    EXPECT_THAT(
        (std::array<int, 3>{columns.GetFlags()[50], columns.GetStartCodes()[50], columns.GetAmounts()[50]}),
        ElementsAre(1, 200, 150));

    // Reading fails and the stored entries are gone, but the dead column of the gain map is still
    // put in.
    file.SetLength(100);
    EXPECT_FALSE(sensor.processor.ReadColumnCorrection(&file));
    EXPECT_THAT(Entries(), ElementsAre(FieldsAre(30, CColumnInfo::kWholeColumn, 0)));
}

TEST_F(BadColumns, AStoredCountIsNotTrusted) {
    // The coder holds a count and no columns, so whatever the count claims, the list has to stay
    // empty.
    for (const std::int32_t count : {-1, 5, INT32_MAX}) {
        CXmlKeyCoder coder;
        coder.WriteLong("ColCount", count);
        columns.ReadTagged(coder);
        EXPECT_TRUE(columns.GetColumns().empty());
    }
}

}  // namespace
