/*
 * Tests the correction of raw readouts, first as a whole, then in single stages. RawCorrectorTest
 * makes a BankReadout from a function that gives the signal of each pixel, adds faults to samples,
 * gains or dark table, feeds it to the corrector and compares the image with the known signal. The
 * readout has to be attached before it is fed. StageTest runs one stage over the rows of a 40 by
 * 40 frame, from the top down with one CRowHistory. Other tests cover hot pixels, the binned
 * preview and the calibration set.
 */
#include <gmock/gmock.h>

#include <cmath>

#include "engine/backstorage/correction/binned_preview.h"
#include "engine/backstorage/correction/calibration_set.h"
#include "engine/backstorage/correction/noise_filters.h"
#include "engine/backstorage/records/calibration_file_spec.h"
#include "engine/backstorage/records/image_data.h"
#include "engine/foundation/pixels/bitmap32_buffer.h"
#include "engine/imagemodel/preferences/camera_preferences.h"
#include "engine/rawprocessing/records/ccd_calibration.h"
#include "tests/support/engine/bank_readout.h"
#include "tests/support/engine/memory_stream_factory.h"

namespace {

using testing::ElementsAre;
constexpr std::int32_t kWidth = BankReadout::kWidth;

std::int32_t Flat(std::int32_t x, std::int32_t y) {
    constexpr std::int32_t levels[] = {6000, 12000, 3000};
    return levels[ChannelAt(y, x)];
}

// The top eight bits of a product that wraps at 32 bits: a value from 0 to 255 that looks random
// but is the same in each run.
std::int32_t Noise(std::int32_t x, std::int32_t y) {
    return static_cast<std::int32_t>((x * 7919u + y * 104729u) * (x + 3u * y) * 2654435761u >> 24);
}

class RawCorrectorTest : public testing::Test {
protected:
    RawCorrectorTest() {
        // The global points to a member, so it is set for each test and cleared by the destructor
        // before the member goes. Flags of 0 leave the noise filters off until a test sets its
        // own.
        gCameraPreferences = &preferences;
        preferences.m_nMultiShotFlags = 0;
        corrector.SetDiffusionParameters({});
    }
    ~RawCorrectorTest() override { gCameraPreferences = nullptr; }

    void Run(BankReadout& readout) {
        // ASSERT leaves only this method, so after a failure here the calling test still goes on
        // to its own checks.
        ASSERT_TRUE(readout.Attach(corrector, image));
        readout.Feed(corrector);
        ASSERT_TRUE(corrector.IsComplete());
    }
    std::int32_t At(std::int32_t x, std::int32_t y) const { return image[y * kWidth + x]; }
    // Away from the edges.
    std::int32_t GetWorstError(std::int32_t factor = 1, std::int32_t endRow = 4080) const {
        std::int32_t worst = 0;
        for (std::int32_t y = 10; y < endRow; ++y) {
            for (std::int32_t x = 5; x < 4080; ++x)
                worst = std::max(worst, std::abs(At(x, y) - factor * Flat(x, y)));
        }
        return worst;
    }

    CCameraPreferences preferences;
    CY58RawCorrector corrector{false, false};
    std::vector<std::uint16_t> image;
};

TEST_F(RawCorrectorTest, UndoesDriftingBlackDarkSignalGainsAndDefects) {
    const auto sensitivity = [](std::int32_t x, std::int32_t y) { return (x + y) % 3 == 0 ? 0.8 : 1.0; };
    BankReadout readout(
        [&](std::int32_t x, std::int32_t y) { return Flat(x, y) * sensitivity(x, y) + (x % 7 - 3) * 50; });
    for (std::int32_t y = 6; y < 4090; ++y) {
        for (std::int32_t x = 0; x < kWidth; ++x) {
            // The masked columns at the right rise with the rest, which lets the corrector see the
            // drift of the black level.
            readout.At(x, y) += y / 16;
            readout.gains[y * kWidth + x] = static_cast<std::uint16_t>(kUnityGain / sensitivity(x, y));
            // The table holds twice the dark signal because it stands for a time of 500 while the
            // readout took 250. Negative values wrap in 16 bits: -300 is stored as 65236.
            readout.dark[y * kWidth + x] = static_cast<std::uint16_t>((x % 7 - 3) * 100);
        }
        for (const std::int32_t x : {700, 1501})
            readout.At(x, y) = readout.gains[y * kWidth + x] = 0;
    }
    // A gain of 0 marks a defect. These lie close together, near an edge or beside the bad column
    // 700, so that some of the nearest neighbours of the same colour are bad too.
    for (const auto& [x, y] : {std::pair{100, 200}, {101, 200}, {103, 200}, {4078, 255}, {702, 900}}) {
        readout.At(x, y) = 60000;
        readout.gains[y * kWidth + x] = 0;
    }
    // Swapped last, since the code above works on the samples in the byte order of the machine.
    // The record then tells the corrector to swap them back.
    ByteSwapInt16Array(readout.samples);
    readout.record.imageCorrection = BackShotValues::kBigEndian;
    readout.record.integrationTime = 250;
    CCalibrationSummary parameters;
    parameters.tableParameter = 500;
    corrector.SetDiffusionParameters(parameters);
    corrector.SetIsoSpeed(100);
    Run(readout);

    // ISO 100 doubles the values, so 6000, 12000 and 3000 come out as 12000, 24000 and 6000.
    EXPECT_LE(GetWorstError(2), 10);
    EXPECT_THAT(corrector.GetChannelMeans(),
                ElementsAre(testing::AllOf(testing::Gt(11990), testing::Lt(12010)), testing::Gt(23990),
                            testing::Lt(6010)));
    // Repairs must not write to the gain map of the caller.
    EXPECT_EQ(readout.gains[200 * kWidth + 100], 0);
}

TEST_F(RawCorrectorTest, ReturnsLostChargeAndCrosstalk) {
    // By site.
    constexpr double horizontal[] = {0.012, 0.004, 0.008, 0.002}, vertical[] = {0.003, 0.010, 0.001, 0.006};
    constexpr double loss = 4e-6;
    // A pixel loses its share to two neighbours on each axis and gets theirs in return. The
    // neighbours on the left and right are of the same kind, as are the upper and lower ones, so
    // one of each is counted twice.
    const auto diffused = [&](std::int32_t x, std::int32_t y) {
        return Flat(x, y) * (1 - 2 * (horizontal[SiteAt(y, x)] + vertical[SiteAt(y, x)])) +
               2 * horizontal[SiteAt(y, x + 1)] * Flat(x + 1, y) +
               2 * vertical[SiteAt(y + 1, x)] * Flat(x, y + 1);
    };
    BankReadout readout([&](std::int32_t x, std::int32_t y) {
        // A row that is read later has been moved more often, and each move leaves a part of its
        // charge to the next row. At row 4000 this mixes in 4000 * 4e-6 = 1.6 percent of the row
        // before.
        return diffused(x, y) + y * loss * (diffused(x, y - 1) - diffused(x, y));
    });
    CCalibrationSummary parameters;
    // The inner copy returns where it stopped, so horizontal fills coefficients 0 to 3 and
    // vertical 4 to 7.
    std::ranges::copy(vertical, std::ranges::copy(horizontal, parameters.coefficients.begin()).out);
    parameters.coefficients[10] = loss;
    corrector.SetDiffusionParameters(parameters);
    Run(readout);
    // Uncorrected, each of the two faults is above 140.
    EXPECT_LE(GetWorstError(), 30);
}

TEST_F(RawCorrectorTest, FollowsTheBlackLevelThatASlowFlushBends) {
    BankReadout readout(Flat);
    readout.record.flushRate = 10000;
    // The flush has reached 1370 of the 4112 lines.
    constexpr std::int32_t bend = 4112 - 22 - 1370;
    // From row 2720 on, black rises by one in two rows, up to 684 in row 4089, in image and masked
    // columns alike. One straight line over the whole height would miss this.
    for (std::int32_t y = bend; y < 4090; ++y) {
        for (std::int32_t x = 0; x < kWidth; ++x)
            readout.At(x, y) += (y - bend) / 2;
    }
    Run(readout);
    EXPECT_LE(GetWorstError(), 8);
}

// The first band ends six rows after the bend, and one of them is bad.
TEST_F(RawCorrectorTest, AFewRowsAfterTheBendDoNotSteerTheBlackLevel) {
    BankReadout readout(Flat);
    readout.record.flushRate = 10000;
    readout.record.flushTime = 128;
    constexpr std::int32_t bend = 4112 - 22 - 1280;
    // Only masked columns are changed, so an error in the image can come from nothing but a black
    // level that followed this row.
    for (std::int32_t x = 4084; x < kWidth; ++x)
        readout.At(x, bend + 4) += 100;
    Run(readout);
    EXPECT_LE(GetWorstError(), 8);
}

TEST_F(RawCorrectorTest, HotPixelsAmongTheMaskedColumnsDoNotSteerTheBlackLevel) {
    BankReadout readout(Flat);
    // These are masked pixels again, like the raised column 4087. A plain mean over the masked
    // columns would shift the black level far beyond the allowed 1.
    for (const auto& [x, y] : {std::pair{4086, 9}, {4088, 1500}, {4089, 1500}})
        readout.At(x, y) = 60000;
    for (std::int32_t y = 2000; y < 4090; ++y)
        readout.At(4087, y) += 500;
    Run(readout);
    EXPECT_LE(GetWorstError(), 1);
}

TEST_F(RawCorrectorTest, ThePreferencesChooseTheNoiseFilter) {
    BankReadout readout(Flat);
    readout.record.integrationTime = 600;
    readout.At(100, 200) += 20000;
    readout.At(300, 200) += 700;
    readout.dark[200 * kWidth + 300] = 3000;
    // The first pixel stands 20000 above its level of 6000, and the options decide how much of
    // that stays: all with 0, nothing with 0x20. The second has 3000 in the dark table and is
    // restored under each of the options.
    for (const auto& [options, hot] : {std::pair{0, 26000}, {31, 9750}, {1, 12000}, {0x20, 6000}}) {
        preferences.m_nMultiShotFlags = static_cast<std::uint8_t>(options);
        Run(readout);
        EXPECT_THAT((std::array{At(100, 200), At(300, 200)}), ElementsAre(hot, 6000)) << options;
    }
}

TEST_F(RawCorrectorTest, ChunkSizesChangeNothing) {
    preferences.m_nMultiShotFlags = 31;
    preferences.m_nDefectInterpolation = DefectInterpolation::kAverage;
    // Stripes of nine columns with noise of 1, 21 and 41 times the basic strength, so that calm
    // and rough parts lie side by side.
    BankReadout readout([](std::int32_t x, std::int32_t y) { return Noise(x, y) * (x / 9 % 3 * 20 + 1); });
    for (std::int32_t y = 0; y < 4090; ++y) {
        readout.At(4086, y) += Noise(1, y);
        readout.gains[y * kWidth + 2000] = readout.gains[y * kWidth + Noise(0, y) + 1900] = 0;
    }
    CCalibrationSummary parameters;
    parameters.coefficients.fill(2e-6);
    parameters.coefficients[1] = 0.6;
    corrector.SetDiffusionParameters(parameters);
    ASSERT_TRUE(readout.Attach(corrector, image));
    readout.Feed(corrector, readout.samples.size());
    const std::vector<std::uint16_t> whole = image;

    // Rows that are reported as final don't change any more.
    corrector.Reset();
    // The part ends 77 samples into a line. ProcessChunk returns the number of final rows, which
    // may lag behind the lines fed.
    const std::size_t part = 1234 * 4134 + 77;
    const std::size_t rows = corrector.ProcessChunk(std::span(readout.samples).first(part));
    EXPECT_GT(rows, 900);
    EXPECT_TRUE(std::equal(whole.begin(), whole.begin() + rows * kWidth, image.begin()));
    corrector.Reset();
    // 4134 is not a multiple of 3001, so the chunks end at changing places within the lines.
    readout.Feed(corrector, 3001);
    EXPECT_TRUE(image == whole);
}

TEST_F(RawCorrectorTest, TurnsSaturationMapAndPreviewWithTheImage) {
    // The picture begins at column 3 and row 6, so the bright corner covers 8 by 8 of its pixels,
    // exactly one bin of the preview. 70000 does not fit into 16 bits and ends as 65535.
    BankReadout readout([](std::int32_t x, std::int32_t y) { return x < 11 && y < 14 ? 70000 : Flat(x, y); },
                        5450);
    readout.record.angle = 90;
    ASSERT_TRUE(readout.Attach(corrector, image));
    CBitMap32Buffer map(1, 1);
    corrector.SetSaturationMap(&map);
    std::vector<std::uint16_t> preview(3 * 680 * 510);
    corrector.SetBinnedPreview(8, {2, 1, 1.5}, preview);
    readout.Feed(corrector);

    EXPECT_EQ(At(3, 6), 0xFFFF);
    EXPECT_THAT((std::array{map.GetMinX(), map.GetMaxX(), map.GetMinY(), map.GetMaxY()}),
                ElementsAre(5432, 5439, 0, 7));
    // The corner has turned to the upper right, pixel 679 of the first line. Pixel 678 shows the
    // gains: 6000 * 2, 12000 * 1 and 3000 * 1.5.
    EXPECT_THAT(std::span(&preview[3 * 678], 6), ElementsAre(12000, 12000, 4500, 65535, 65535, 65535));
}

TEST_F(RawCorrectorTest, SubtractsTheOffsetOfABadColumnAndListsIt) {
    BankReadout readout(Flat);
    // The offset scales with the rate at which the rows were moved.
    readout.record.preFlushRate = 2 * 2320;
    // Column 500 is off by 150 in the first 18 lines and by 300 afterwards: at twice the rate the
    // rows collect half as much. The corrector has to double what it finds at the start.
    for (std::int32_t line = 0; line < 4112; ++line)
        readout.samples[line * 4134 + 34 + 500] += line < 18 ? 150 : 300;
    CColumnCorrection columns;
    corrector.SetColumnCorrection(&columns);
    Run(readout);
    EXPECT_EQ(corrector.GetColumnStatus(), CY58RawCorrector::ColumnStatus::kNewColumns);
    EXPECT_TRUE(columns.ContainsColumn(500));
    EXPECT_EQ(GetWorstError(), 0);

    // Without that knowledge a listed column becomes a defect.
    readout.record.preFlushRate = readout.record.readRate;
    Run(readout);
    EXPECT_EQ(corrector.GetColumnStatus(), CY58RawCorrector::ColumnStatus::kMarkedAsDefects);
    EXPECT_EQ(GetWorstError(), 0);
}

TEST_F(RawCorrectorTest, ABadColumnLosesWhatItsOffsetLeaves) {
    BankReadout readout(Flat);
    readout.record.preFlushRate = 2 * 2320;
    // The 300 can be derived from the first 18 lines. The further 0 to 7 cannot, as they appear
    // only later.
    for (std::int32_t line = 0; line < 4112; ++line)
        readout.samples[line * 4134 + 34 + 500] += line < 18 ? 150 : 300 + line % 8;
    // Without noise a column is no worse than the others.
    for (std::int32_t x = 0; x < kWidth; ++x)
        readout.At(x, 3) = readout.At(x, 4) = static_cast<std::uint16_t>(BankReadout::kBlack + x / 3 % 2 * 4);
    CColumnCorrection columns;
    corrector.SetColumnCorrection(&columns);
    Run(readout);
    EXPECT_LE(GetWorstError(), 2);
}

TEST_F(RawCorrectorTest, LooksForNoBadColumnsInNoiseOrAmongTooMany) {
    using Status = CY58RawCorrector::ColumnStatus;
    // Noise(x, 0) * 1 / 256 is 0, while 80 gives up to 79. The noise is the same in the 18 lines,
    // so averaging them does not reduce it. A distance of 4000 leaves column 50 alone, and 70
    // gives 57 bad columns.
    for (const auto& [noise, distance, expected] : {std::tuple{1, 4000, Status::kNewColumns},
                                                    {80, 4000, Status::kTooNoisy},
                                                    {1, 70, Status::kTooMany}}) {
        BankReadout readout(Flat);
        readout.record.preFlushRate = 2 * 2320;
        for (std::int32_t line = 0; line < 18; ++line) {
            for (std::int32_t x = 0; x < 4000; ++x)
                readout.samples[line * 4134 + 34 + x] +=
                    Noise(x, 0) * noise / 256 + (x % distance == 50) * 900;
        }
        CColumnCorrection columns;
        corrector.SetColumnCorrection(&columns);
        ASSERT_TRUE(readout.Attach(corrector, image));
        corrector.ProcessChunk(std::span(readout.samples).first(18 * 4134));
        EXPECT_EQ(corrector.GetColumnStatus(), expected) << noise << " " << distance;
        EXPECT_EQ(columns.ContainsColumn(50), expected == Status::kNewColumns);
    }
}

TEST_F(RawCorrectorTest, AnImagesRecordPlacesAndBrightensIt) {
    BankReadout readout(Flat);
    CY58_ImageData record;
    // Copies just the BackShotValues part. crop and iso are set afterwards so that the copy cannot
    // overwrite them.
    static_cast<BackShotValues&>(record) = readout.record;
    // The colours start at an even place whatever the record says.
    record.crop.m_left = 36;
    record.crop.m_top = 27;
    record.iso = 100;
    corrector.SetGainMap(readout.gains);
    corrector.SetDarkTable(readout.dark);
    ASSERT_TRUE(corrector.ConfigureForImage(record));
    image.resize(record.GetSampleCount());
    corrector.AttachImageBuffer(image);
    readout.Feed(corrector);
    EXPECT_EQ(GetWorstError(2), 0);
}

TEST_F(RawCorrectorTest, TheShortSensorTakesTheMiddleOfReadoutAndTables) {
    BankReadout readout([](std::int32_t, std::int32_t y) { return y; });
    readout.gains[516 * kWidth + 50] = 0xC000;
    CY58RawCorrector shortSensor(true, false);
    shortSensor.SetDiffusionParameters({});
    ASSERT_TRUE(readout.Attach(shortSensor, image));
    readout.Feed(shortSensor);
    // The image begins 510 rows further down: row 6 shows 516, and row 3065 shows 3575. The gain
    // set for row 516 raises column 50 by half to 774, so the tables are shifted likewise.
    EXPECT_THAT((std::array{At(50, 6), At(51, 6), At(51, 3065)}), ElementsAre(774, 516, 3575));
}

TEST_F(RawCorrectorTest, RefusesAReadoutThatCannotHoldTheImage) {
    // Each case spoils one number of a fitting 4134, 4112, 37 and 28.
    for (const auto& [width, height, left, top] :
         {std::array{4127, 4112, 37, 28}, {4134, 4111, 37, 28}, {4134, 4112, 0, 28}, {4134, 4112, 37, 3}}) {
        CY58_ImageCaptureData record;
        record.width = static_cast<std::uint16_t>(width);
        record.height = static_cast<std::uint16_t>(height);
        record.crop = CXRect(left, top, left + 4080, top + 4080);
        EXPECT_FALSE(corrector.Configure(record)) << width << " " << height << " " << left << " " << top;
    }
}

TEST_F(RawCorrectorTest, TheOldModeTakesBlackFromTheEndOfEachLine) {
    BankReadout readout(Flat);
    for (std::size_t i = 0; i < readout.samples.size(); ++i) {
        const auto x = static_cast<std::int32_t>(i % 4134) - 34, y = static_cast<std::int32_t>(i / 4134) - 1;
        // Columns 3 to 4082 hold the signal and 100 on top of a black of 700, the rest just the
        // 700. The signal alone may remain in the image.
        readout.samples[i] = static_cast<std::uint16_t>(700 + (x >= 3 && x < 4083 ? Flat(x, y) + 100 : 0));
    }
    std::ranges::fill(readout.dark, 8000);
    readout.gains[300 * kWidth + 300] = 0;
    readout.record.crop.m_top = 9;
    CY58RawCorrector old(false, true);
    old.SetDiffusionParameters({});
    ASSERT_TRUE(readout.Attach(old, image));
    std::vector<std::uint16_t> preview(3 * 510 * 510);
    old.SetBinnedPreview(8, {1, 1, 1}, preview);
    readout.Feed(old);
    EXPECT_EQ(GetWorstError(), 0);
    EXPECT_THAT(std::span(preview).first(3), ElementsAre(6000, 12000, 3000));
}

TEST_F(RawCorrectorTest, PositionFramesMatchUnlessTheSceneMoves) {
    const auto band = [&](std::int32_t shift, double light) {
        BankReadout readout(
            [&](std::int32_t x, std::int32_t) { return light * (20000 + (x + shift) / 20 % 2 * 9000); });
        EXPECT_TRUE(readout.Attach(corrector, image));
        EXPECT_TRUE(corrector.PlaceMiddleBand(readout.samples));
        return image;
    };
    const std::vector<std::uint16_t> first = band(0, 1);
    // A scene lit 20 percent brighter still matches, but stripes of 20 columns that move by one
    // column do not.
    EXPECT_TRUE(corrector.CompareMiddleBand(first, band(0, 1.2)));
    EXPECT_FALSE(corrector.CompareMiddleBand(first, band(1, 1)));
}

TEST(HotPixels, AreJudgedAgainstTheLevelOfTheirRow) {
    std::vector<std::uint16_t> frame(400 * 300), gains(frame.size(), kUnityGain);
    for (std::int32_t i = 0; i < std::ssize(frame); ++i)
        frame[i] = static_cast<std::uint16_t>(1000 + i / 400 + Noise(i % 400, i / 400) / 8);
    // At 1220 to 1251 this pixel is darker than the last row, which starts at 1299, and stands out
    // only in its own row. The 30 added in row 250 are no more than the range of the noise, 0 to
    // 31.
    frame[20 * 400 + 7] += 200;
    frame[250 * 400 + 9] += 30;
    CY58RawCorrector::DetectHotPixels(frame, gains, 400);
    EXPECT_EQ(gains[20 * 400 + 7], 0);
    EXPECT_EQ(std::ranges::count(gains, 0), 1);
}

// The stages on their own, in a small frame.
class StageTest : public testing::Test {
protected:
    template <class Signal>
    void Fill(Signal signal) {
        for (std::int32_t i = 0; i < std::ssize(image); ++i)
            image[i] = static_cast<std::uint16_t>(signal(i % 40, i / 40));
    }
    std::uint16_t& At(std::int32_t x, std::int32_t y) { return planes.Row(y)[x]; }
    template <class Stage>
    void Run(Stage stage) {
        CRowHistory history;
        for (std::int32_t y = 0; y < 40; ++y)
            stage(history, y);
    }

    std::vector<std::uint16_t> image = std::vector<std::uint16_t>(1600), dark = image;
    std::vector<std::uint16_t> gains = std::vector<std::uint16_t>(1600, kUnityGain);
    // Holds pointers into the vectors, so they are declared first and must keep their size.
    CorrectionPlanes planes{image.data(), 40, 40, CXRect(3, 6, 33, 36), gains.data(), dark.data()};
};

TEST_F(StageTest, ABadColumnFollowsAnEdgeBetterThanTheMeanOfItsNeighbours) {
    for (const bool advanced : {false, true}) {
        const auto edge = [](std::int32_t x, std::int32_t y) {
            return Flat(x, y) * (2 + std::tanh((x - 21.2) / 1.6));
        };
        Fill(edge);
        for (std::int32_t y = 0; y < 40; ++y)
            At(20, y) = planes.GainRow(y)[20] = 0;
        CDefectRepair repair(advanced);
        Run([&](CRowHistory&, std::int32_t y) { repair.RepairRow(planes, y); });
        // Columns 18 and 22 are the nearest of the same colour. Their mean is off by 0.38 times
        // the flat level, as (-0.964 + 0.462) / 2 is -0.251 and the true value is -0.635. The
        // repair may miss by a third of that.
        const double errorOfMean = (edge(18, 20) + edge(22, 20)) / 2 - edge(20, 20);
        EXPECT_NEAR(At(20, 20), edge(20, 20), errorOfMean / 3) << advanced;
    }
}

TEST_F(StageTest, ABadColumnIsRepairedAlongASlantedEdge) {
    // The advanced mode looks for such an edge everywhere, the other one beside further defects.
    for (const bool advanced : {false, true}) {
        // The brightness depends on x - y alone, so 18, 18 and 22, 22, which have the same colour,
        // hold just the value lost at 20, 20.
        const auto edge = [](std::int32_t x, std::int32_t y) {
            return Flat(x, y) * (2 + std::tanh((x - y - 0.8) / 1.2));
        };
        Fill(edge);
        // Clears the mark that the first pass has put on 21, 20.
        std::ranges::fill(gains, kUnityGain);
        for (std::int32_t y = 0; y < 40; ++y)
            At(20, y) = planes.GainRow(y)[20] = 0;
        if (!advanced) At(21, 20) = planes.GainRow(20)[21] = 0;
        CDefectRepair repair(advanced);
        Run([&](CRowHistory&, std::int32_t y) { repair.RepairRow(planes, y); });
        EXPECT_NEAR(At(20, 20), edge(20, 20), 1) << advanced;
    }
}

TEST_F(StageTest, DefectCodesKeepStoredBitsOfGoodNeighbours) {
    planes.GainRow(20)[20] = kNearUpLeft | kNearUpRight;
    planes.GainRow(19)[21] = planes.GainRow(20)[18] = planes.GainRow(6)[3] = 0;
    // Stored bits survive only if the neighbour is good: 21, 19 is bad and takes kNearUpRight
    // away. 18, 20 is bad too, which leaves three far ones.
    EXPECT_EQ(ComputeDefectFlags(planes, 20, 20), kNearUpLeft | kFarUp | kFarRight | kFarDown);
    planes.GainRow(6)[5] = planes.GainRow(8)[3] = 0;
    // 3, 6 is the corner of the crop, so there is nothing to the left or above. With 5, 6 and 3, 8
    // bad, the diagonal 5, 8 is left.
    EXPECT_EQ(ComputeDefectFlags(planes, 3, 6), kFarDownRight);
}

TEST_F(StageTest, DarkOutliersAreReplaced) {
    EXPECT_THAT((std::array{GetDarkLimit(500), GetDarkLimit(800), GetDarkLimit(15000), GetDarkLimit(16000)}),
                ElementsAre(2500, 2300, 1200, 500));
    Fill([](std::int32_t x, std::int32_t y) { return 10 * x + y; });
    At(20, 20) = At(10, 10) = 9999;
    // -501 is just beyond the limit of 500, and 500 is just within it. The gradient gives 10 * 20
    // + 20 = 220 for the replaced pixel.
    dark[20 * 40 + 20] = static_cast<std::uint16_t>(-501);
    dark[10 * 40 + 10] = 500;
    Run([&](CRowHistory&, std::int32_t y) { RepairDarkOutliers(planes, y, 500); });
    EXPECT_THAT((std::array{At(20, 20), At(10, 10)}), ElementsAre(220, 9999));
}

TEST_F(StageTest, EachNoiseFilterLimitsItsOutliers) {
    // Cold and hot pixels are limited by separate options, and each leaves the other kind alone.
    // Against 4000, an excess of 5000 is cut to 3000, while one of 1000 passes.
    struct Case {
        std::uint8_t options;
        std::uint16_t level, centre, expected;
    };
    // The shadows end at 600.
    for (const Case test : {Case{kRaiseCold, 4000, 100, 4000},
                            {kRaiseCold, 4000, 9000, 9000},
                            {kLowerHot, 4000, 9000, 7000},
                            {kLowerHot, 4000, 100, 100},
                            {kCalmShadows, 450, 530, 510},
                            {kCalmShadows, 200, 301, 251},
                            {7, 4000, 9000, 7000},
                            {7, 200, 1000, 275},
                            {7, 4000, 5000, 5000}}) {
        Fill([&](std::int32_t, std::int32_t) { return test.level; });
        At(20, 20) = test.centre;
        Run([&](CRowHistory& history, std::int32_t y) {
            LimitOutliers(planes, history, y, {test.options, 1200, 100, 0});
        });
        EXPECT_EQ(At(20, 20), test.expected) << int(test.options) << " " << test.centre;
    }

    Fill([](std::int32_t, std::int32_t) { return 100; });
    At(20, 20) = 5000;
    // Four neighbours of 100 make up the 400, each with 2 parts of 64, and the centre has 56: (800
    // + 18760) / 64 is 305 in whole numbers.
    Run([&](CRowHistory&, std::int32_t y) { LimitSpikes(planes, y, 1); });
    // 100 + 175 + 60, then blended with the neighbours.
    EXPECT_EQ(At(20, 20), (2 * 400 + 56 * 335) / 64);

    Fill([](std::int32_t x, std::int32_t y) {
        return x == 18 && y == 18 ? 140 : x == 20 && y == 20 ? 900 : 100;
    });
    Run([&](CRowHistory& history, std::int32_t y) { ClampToNeighbours(planes, history, y); });
    EXPECT_EQ(At(20, 20), 160);
    // Works on the 160 that the clamp has left.
    Run([&](CRowHistory& history, std::int32_t y) { SmoothShadows(planes, history, y, 200); });
    EXPECT_EQ(At(20, 20), 1000 * 1840 / (3 * 4840));
}

TEST(BinnedPreview, SkipsTheMarginAndTurns) {
    std::vector<std::uint16_t> stream(14 * 12), rgb(3 * 2 * 3);
    for (std::int32_t i = 0; i < std::ssize(stream); ++i)
        stream[i] = static_cast<std::uint16_t>(i / 14 * 1000 + i % 14);
    stream[4 * 14 + 6] = 40000;
    CY58BinnedPreview preview(14, 1, 12, RgbImage::Packed(rgb.data(), 2, 3).Unrotated(90), 1);
    preview.SetGains({2, 1, 0.5});
    for (std::size_t i = 0; i < stream.size(); i += 3)
        preview.Add(std::span(stream).subspan(i, 3));
    EXPECT_THAT(std::span(rgb).first(12),
                ElementsAre(12008, 6504, 3502, 8008, 4504, 2502, 12012, 6506, 3503, 65535, 4506, 2503));
}

TEST(CalibrationSet, LevelsTheDarkTableAndForgetsTheBackBefore) {
    MemoryStreamFactory files;
    std::vector<std::uint16_t> table(4090 * 4090, 0x9000);
    CY58_CCDCalibration gainRecord;
    gainRecord.SetGeometry(4090, 4090, 0, 2011456, table);
    gainRecord.Write(*files.OpenFileStream(MakeCalibrationFileSpec({}, CalibrationFile::kGainMap, 2011456)));
    std::ranges::fill(table, 6000);
    const std::size_t pixel = 3500 * 4090 + 100;
    // The usual 6000 is taken off the dark table. A pixel that differs from it by 5500 in either
    // direction gets a gain of 0, while 5499 is still accepted.
    table[pixel] = 6000 + 5499;
    table[pixel + 2] = 6000 + 5500;
    table[pixel + 4] = 6000 - 5500;
    CY58_ColorCalibration colorRecord;
    colorRecord.SetVersion(2);
    colorRecord.SetGeometry(4090, 4090, 0, 2011456);
    colorRecord.SetTable(15000, 0, table, false);
    colorRecord.Write(
        *files.OpenFileStream(MakeCalibrationFileSpec({}, CalibrationFile::kDarkReference, 2011456)));

    CY58Calibration calibration(4, true);
    EXPECT_TRUE(calibration.SetSerialNumber(2011456));
    EXPECT_FALSE(calibration.SetSerialNumber(2011456));
    EXPECT_THAT(calibration.GetDarkTable().subspan(pixel, 5), ElementsAre(5499, 0, 5500, 0, 65536 - 5500));
    EXPECT_THAT(calibration.GetGainMap().subspan(pixel, 5), ElementsAre(0x9000, 0x9000, 0, 0x9000, 0));
    EXPECT_EQ(calibration.GetDiffusionParameters().tableParameter, 15000);

    calibration.GetColumnCorrection().AddColumn(77);
    // No files were written for this number, so the values of the back before must give way to
    // defaults: unity gain, no dark signal, no columns and version -1.
    EXPECT_TRUE(calibration.SetSerialNumber(2011457));
    EXPECT_EQ(calibration.GetGainMap()[pixel + 2], kUnityGain);
    EXPECT_EQ(calibration.GetDarkTable()[pixel], 0);
    EXPECT_EQ(calibration.GetDiffusionParameters().tableParameter, 0);
    EXPECT_TRUE(calibration.GetColumnCorrection().GetColumns().empty());
    EXPECT_EQ(calibration.GetCCDVersion(), -1);
}

}  // namespace
