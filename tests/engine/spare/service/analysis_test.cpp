// The analyses and the files, on made-up frames.
#include <numeric>
#include <random>

#include "engine/camera/protocol/byte_order.h"
#include "engine/spare/service/defects/defect_summary.h"
#include "engine/spare/service/measuring/cell_grid.h"
#include "engine/spare/service/measuring/flat_gains.h"
#include "engine/spare/service/measuring/frame_correction.h"
#include "simulators/scene/drawing.h"
#include "tests/engine/spare/service/light_box_fixture.h"

namespace {

using testing::ElementsAre;

// The points come in the order of ForEach, which the ElementsAre checks rely on. The pixels of a
// defective column are in the map too, so a test can leave that column out; the default of -1
// matches no column.
std::vector<SensorPoint> ListDefects(const CSensorDefects& defects, int skippedColumn = -1) {
    std::vector<SensorPoint> points;
    defects.GetMap().ForEach([&](int x, int y) {
        if (x != skippedColumn) points.push_back({x, y});
    });
    return points;
}

class NewerSensors : public testing::TestWithParam<int> {};

// One defect record serves the dark and the white frames, so findings add up from call to call:
// column 200 from the first frame still counts when the last one is judged.
TEST_P(NewerSensors, ShowTheirDefectsAndAreRefusedForCloseColumns) {
    const MemoryStreamFactory files;
    CCalibrationHost host{CFileSpec()};
    const CCDLayout layout = CCDLayout::OfBankBack(640, 480);
    CSensorDefects defects(layout.width, layout.height, host);
    defects.GetSummary().m_nCalibrationMode = GetParam();
    std::vector<std::uint16_t> samples(layout.SampleCount());
    DefectAnalysis analysis{.layout = layout,
                            .defects = defects,
                            .log = host,
                            .image = {samples.data(), layout.width, layout.height},
                            .variant = GetParam(),
                            .voltsPerCount = 2e-5};
    const auto analyse = [&](AnalysisKind kind, const auto& signal) {
        for (int y = 0; y < layout.height; ++y) {
            for (int x = 0; x < layout.width; ++x)
                analysis.image.At(x, y) = static_cast<std::uint16_t>(
                    1090 + 20 * Random(x, y) + (layout.active.Contains(x, y) ? signal(x, y) : 0));
        }
        DetectDefects(analysis, kind, AnalysisPass::kColumns);
        // Variant 3 needs this second pass for single pixels; with the other variants the column
        // pass has to find them as well.
        if (GetParam() == 3) DetectDefects(analysis, kind, AnalysisPass::kPixels);
    };
    analyse(AnalysisKind::kDark, [](int x, int y) { return x == 200 ? 150 : x == 91 && y == 77 ? 3000 : 0; });
    analyse(AnalysisKind::kWhite,
            [](int x, int y) { return x == 410 && y == 300 ? 24000 : 30000 + 4000 * (x & y & 1); });
    EXPECT_EQ(defects.GetColumnState(200), ColumnDefect::kBrightInDark);
    EXPECT_THAT(ListDefects(defects, 200), ElementsAre(SensorPoint{91, 77}, SensorPoint{410, 300}));
    EXPECT_TRUE(SummarizeDefects(defects, layout.active, host));

    // Column 203 reads 2000 against 30000 and is only three columns from column 200, so the sensor
    // is refused although both columns were recognised.
    analyse(AnalysisKind::kWhite, [](int x, int) { return x == 203 ? 2000 : 30000; });
    EXPECT_EQ(defects.GetColumnState(203), ColumnDefect::kDead);
    EXPECT_FALSE(SummarizeDefects(defects, layout.active, host));
    EXPECT_EQ(defects.GetSummary().m_szSummary, "Too little defect separation!");
}

INSTANTIATE_TEST_SUITE_P(Variants, NewerSensors, testing::Values(3, 4, 6, 7));

// Fixture for small frames of 440 by 400 samples, with active columns 20 to 419 and rows 10 to
// 389. A test describes a frame by a function of the position, and the defects it finds stay in
// one record until the test ends. A test that needs a further sensor area sets it in layout before
// it runs the analysis.
class MadeFrames : public testing::Test {
protected:
    template <class Value>
    SensorPlane Make(const Value& value) {
        // A plane only points at its samples, which memory owns. Further frames may move the inner
        // vectors, but their buffers stay where they are, so earlier planes remain valid as long
        // as the fixture lives.
        const SensorPlane plane{memory.emplace_back(layout.SampleCount()).data(), layout.width,
                                layout.height};
        for (int y = 0; y < layout.height; ++y) {
            for (int x = 0; x < layout.width; ++x)
                plane.At(x, y) = static_cast<std::uint16_t>(value(x, y));
        }
        return plane;
    }
    DefectAnalysis Analyse(int variant, const SensorPlane& image) {
        defects.GetSummary().m_nCalibrationMode = variant;
        return {.layout = layout,
                .defects = defects,
                .log = host,
                .image = image,
                .variant = variant,
                .voltsPerCount = 2e-5};
    }
    std::string Log() const { return host.ReadText(host.kRunLogName); }

    MemoryStreamFactory disk;
    TestHost host{CFileSpec()};
    CCDLayout layout = CCDLayout::Plain(440, 400, {20, 10, 420, 390});
    CSensorDefects defects{layout.width, layout.height, host};
    std::vector<std::vector<std::uint16_t>> memory;
};

TEST_F(MadeFrames, Variant3FindsAColumnThatTurnsBrightAndABadRow) {
    DefectAnalysis dark =
        Analyse(3, Make([](int x, int y) {
                    // Column 150 is 40 brighter for its last 270 rows and must be found; column
                    // 250 is 25 brighter for only 110 rows and must not.
                    return 1000 + (x == 150 && y >= 130 ? 40 : x == 250 && y >= 290 ? 25 : 0);
                }));
    DetectDefects(dark, AnalysisKind::kDark, AnalysisPass::kColumns);
    EXPECT_EQ(defects.GetColumnState(150), ColumnDefect::kExtra);
    EXPECT_EQ(defects.GetColumnCount(150), 400 - 10);
    EXPECT_EQ(defects.GetColumnCount(250), 0);

    DefectAnalysis clock = Analyse(3, Make([](int, int y) { return y == 200 ? 1100 : 1000; }));
    EXPECT_EQ(DetectDefects(clock, AnalysisKind::kClockTest, AnalysisPass::kColumns), 440 - 1);
    EXPECT_EQ(defects.GetSummary().m_nBadRowCount, 1);
}

TEST_F(MadeFrames, Variant3NamesTheColumnsOfATransferReadoutByTheirPlaceOnTheSensor) {
    layout.areas[SensorArea::kTransferTest] = {100, 10, 300, 60};
    const SensorPlane readout = Make([&](int x, int y) {
        // The readout is stored without gaps, 200 samples to a row, while the plane is 440 wide;
        // the running index modulo 200 therefore gives its column. Column 30 of an area that
        // begins at 100 is column 130 on the sensor.
        const int column = (y * layout.width + x) % 200;
        return column == 30 ? 1060 : column == 90 ? 1040 : 1000;
    });
    DefectAnalysis analysis = Analyse(3, readout);
    EXPECT_EQ(DetectDefects(analysis, AnalysisKind::kTransferTest, AnalysisPass::kColumns), layout.height);
    EXPECT_EQ(defects.GetColumnState(130), ColumnDefect::kBrightInTransfer);
    EXPECT_THAT(Log(), testing::HasSubstr("Bright Col2(130) (v=1060 a=1003 d=50)"));
}

TEST_F(MadeFrames, Variant4TellsClustersStreaksAndSpotsApart) {
    // Four pixels form the cluster, ten the streak, ten the spot and one stands alone, 25 in all;
    // the right and bottom ends of a SensorRect are exclusive.
    const auto isHot = [](int x, int y) {
        return SensorRect{100, 50, 102, 52}.Contains(x, y) || SensorRect{200, 300, 201, 310}.Contains(x, y) ||
               SensorRect{300, 100, 305, 102}.Contains(x, y) || (x == 50 && y == 250);
    };
    const auto make = [&] { return Make([&](int x, int y) { return isHot(x, y) ? 1500 : 1000; }); };
    DefectAnalysis analysis = Analyse(4, make());
    DetectDefects(analysis, AnalysisKind::kDark, AnalysisPass::kColumns);
    const DefectSummary& summary = defects.GetSummary();
    EXPECT_EQ(JudgeDefects(defects.GetSummary()),
              (DefectTotals{.pixels = 25, .clusters = 1, .columns = 1, .spots = 1}));
    EXPECT_TRUE(summary.m_bRetryNeeded);
    // The analysis has put the background level over the hot pixels of its image, so the count
    // below needs a freshly made frame.
    EXPECT_EQ(analysis.image.At(101, 51), 1000);
    EXPECT_EQ(CountDarkBrightPoints(Analyse(4, make())), 1);
    EXPECT_FALSE(SummarizeDefects(defects, layout.active, host));
    EXPECT_EQ(summary.m_szSummary, "Too many defect spots ");
}

TEST_F(MadeFrames, Variant4ForgivesALittleSpillBesideADeadColumn) {
    layout.areas[SensorArea::kDarkColumns] = {0, 10, 16, 390};
    DefectAnalysis analysis =
        Analyse(4, Make([](int x, int) {
                    // Measured from the 1000 of the dark columns, the signal is 20000 and the
                    // excess of 350 is 1.75 percent. Column 151 is let off because of its dead
                    // neighbour, while column 251 is marked for the same excess.
                    return x < 20 ? 1000 : x == 150 ? 2000 : x == 151 || x == 251 ? 21350 : 21000;
                }));
    DetectDefects(analysis, AnalysisKind::kWhite, AnalysisPass::kColumns);
    EXPECT_EQ(defects.GetColumnState(150), ColumnDefect::kDead);
    EXPECT_FALSE(defects.HasColumnState(151));
    EXPECT_EQ(defects.GetColumnState(251), ColumnDefect::kOther);
}

TEST_F(MadeFrames, ChargeTransferIsJudgedWithoutTheOuterColumns) {
    // The green beside red falls down the rows of one of the fifteen bands.
    const auto measure = [&](int band) {
        return MeasureVerticalCte(Make([&](int x, int y) {
                                      const bool loses = (x - 20) / 26 == band;
                                      // The 400 active columns hold fifteen bands of 26 and ten
                                      // columns over. Site 1 loses one count per row within the
                                      // chosen band; in the outer bands, 0 and 14, this must have
                                      // no influence, and the result is exactly 1.
                                      constexpr int levels[] = {20000, 5000, 4000, 1000};
                                      return levels[SiteAt(y, x)] - (loses && SiteAt(y, x) == 1 ? y : 0);
                                  }),
                                  layout.active, host);
    };
    EXPECT_EQ(measure(0), 1);
    EXPECT_EQ(measure(14), 1);
    // 361 of 16000 over 361 rows.
    EXPECT_NEAR(measure(7), 1 - 1.0 / 16000, 1e-6);
}

TEST_F(MadeFrames, TheFlatFieldFollowsTheLightsSlopes) {
    LightModel model;
    // A slope is the whole change across the frame: 0.2 runs from 0.9 at the top to 1.1 at the
    // bottom, and 0.1 from 0.95 at the left to 1.05 at the right. Both are for red, so blue stays
    // even.
    model.m_fLightSlopes = {0.1f, 0, 0, 0.2f, 0, 0};
    const SensorPlane flat = Make([](int, int) { return 0; });
    ASSERT_TRUE(ComputeLightBoxFlat(model, {model, layout.width, layout.height, 0.009}, flat, {}));
    const auto ratio = [&](int x, int y, int otherX, int otherY) {
        return 1.0 * flat.At(x, y) / flat.At(otherX, otherY);
    };
    // Red, then blue.
    EXPECT_NEAR(ratio(220, 0, 220, 398), 0.9 / 1.1, 0.005);
    EXPECT_NEAR(ratio(0, 200, 438, 200), 0.95 / 1.05, 0.005);
    EXPECT_NEAR(ratio(221, 1, 221, 399), 1, 0.005);
}

TEST_F(MadeFrames, EachModeHasItsOwnLimitOfPixelsAndTheSummaryStaysShort) {
    for (const auto [mode, counter, limit] :
         {std::array{3, 4, 3000}, {4, 2, 3000}, {6, 13, 4000}, {7, 8, 2500}}) {
        for (const int count : {limit, limit + 1}) {
            // The summary is made anew for each count, so that nothing counted or judged before
            // remains; the limit itself still passes and one more fails.
            defects.GetSummary() = {.m_nCalibrationMode = mode, .m_szSummary = ""};
            defects.GetSummary().m_nDefectCounts[counter] = count;
            EXPECT_EQ(SummarizeDefects(defects, layout.active, host), count == limit) << mode;
        }
    }
    defects.GetSummary().m_nDefectCounts.fill(9999);
    SummarizeDefects(defects, layout.active, host);
    // The text is cut after 63 characters, in the middle of the third complaint.
    EXPECT_EQ(defects.GetSummary().m_szSummary,
              "Too many defect pixels Too many defect clusters Too many defect");
}

TEST_F(MadeFrames, FiftySaturatedPixelsBecomeDefectsButNotFiftyOne) {
    const auto measure = [&](int count) {
        return RegionPhaseMeans(Make([&](int x, int y) {
                                    return y == 20 && x >= 100 && x < 100 + count ? 65535
                                                                                  : 700 + SiteAt(y, x);
                                }),
                                layout.active, defects);
    };
    // The refused frame comes first, so that the zero count after it shows that a refusal marks
    // nothing.
    EXPECT_FALSE(measure(51));
    EXPECT_EQ(defects.GetColumnCount(100), 0);
    EXPECT_EQ(measure(50), (PhaseMeans{700, 701, 702, 703}));
    EXPECT_EQ(ListDefects(defects).size(), 50);
}

TEST_F(MadeFrames, DustStaysOutOfTheGainsAndADeadPixelBecomesADefect) {
    const SensorPlane white = Make([](int x, int y) {
        return x == 77 && y == 77 ? 0 : SensorRect{200, 180, 248, 228}.Contains(x, y) ? 18000 : 20000;
    });
    const SensorPlane clean = Make([](int, int) { return 0; });
    ASSERT_TRUE(RemoveDustShadows(clean, white, layout.active, 48, 48, {}));
    // The ring around the shadow still has its rim.
    EXPECT_NEAR(clean.At(224, 204), 20000, 250);
    // From here on white holds gains instead of samples, so the shadows have to be removed before.
    // 0x8000 stands for a gain of 1, which a pixel outside the active area gets, while the dead
    // pixel gets 0.
    ASSERT_TRUE(ComputeFlatGains(white, clean, layout.active, true, defects, {}));
    EXPECT_NEAR(white.At(324, 204), 33275, 20);
    EXPECT_EQ(white.At(77, 77), 0);
    EXPECT_EQ(white.At(5, 5), 0x8000);
    EXPECT_THAT(ListDefects(defects), ElementsAre(SensorPoint{77, 77}));
}

TEST_F(MadeFrames, LocalGainsEvenOutSinglePixelsButKeepTheShading) {
    const SensorPlane white = Make([](int x, int y) {
        const double flaw = x == 201 && y == 100 ? 0.8 : x == 300 && y == 301 ? 0.4 : 1;
        // A pixel at 0.8 of its surroundings gets the gain 0x8000 / 0.8 = 40960, but one at 0.4
        // becomes a defect. The level rises by 10 per column, so column 20 has 20200 and column
        // 51, 31 further on, has 20510.
        return flaw * (20000 + 10 * x + 9000 * SiteAt(y, x));
    });
    const SensorPlane gains = Make([](int, int) { return 0; });
    ASSERT_TRUE(ComputeLocalFlatGains(gains, white, layout.active, defects, {}));
    EXPECT_NEAR(gains.At(201, 100), 0x8000 / 0.8, 40);
    EXPECT_NEAR(gains.At(60, 10), 0x8000, 40);
    EXPECT_NEAR(gains.At(381, 389), 0x8000, 40);
    // At the edge the window stays inside, where its middle is 31 columns away.
    EXPECT_NEAR(gains.At(20, 200), 0x8000 * 20510.0 / 20200, 2);
    EXPECT_THAT(ListDefects(defects), ElementsAre(SensorPoint{300, 301}));
}

TEST_F(MadeFrames, TheBlockPicturesShowDefectsAndGains) {
    CCDBlockMap map(layout.active);
    const auto listBlocks = [&](bool withNeighbours) {
        map.DrawDefectBlockBitmap(defects, withNeighbours);
        std::vector<SensorPoint> blocks;
        map.GetDefectBlocks().ForEach([&](int x, int y) { blocks.push_back({x, y}); });
        return blocks;
    };
    // A pair in the corner, and a single pixel.
    for (const auto [x, y] : {SensorPoint{22, 12}, {23, 12}, {105, 60}})
        defects.MarkDefect(x, y);
    using Blocks = std::vector<SensorPoint>;
    EXPECT_EQ(listBlocks(false), (Blocks{{0, 0}, {5, 3}}));
    EXPECT_EQ(listBlocks(true), (Blocks{{0, 0}, {1, 0}, {0, 1}, {1, 1}, {5, 3}}));

    const SensorPlane gains = Make([](int x, int) { return x < 220 ? 32000 : 32600; });
    map.DrawFlatBlockMap(gains, nullptr, defects);
    // Half of the active area is at 32000 and half at 32600, so the mean is 32300; the distance of
    // 300 is drawn as 30 steps from 128.
    EXPECT_EQ(map.GetFlatPlane().front(), 128 - 30);
    EXPECT_EQ(map.GetFlatPlane().back(), 128 + 30);
    const CLightGrid grid({}, layout.width, layout.height, 0.2);
    map.DrawFlatBlockMap(gains, &grid, defects);
    EXPECT_LT(map.GetFlatPlane().front(), 124);
    EXPECT_GT(map.GetFlatPlane()[12 * map.GetColumns() + 12], 132);
}

TEST_F(MadeFrames, OneGainThatIsSixPercentOffFailsTheUniformityUnlessItIsADefect) {
    // 1.06 * 32768 is cut to 34734, which is still logged as +6.00 percent.
    const SensorPlane gains = Make([](int x, int y) { return x == 60 && y == 61 ? 1.06 * 32768 : 32768; });
    EXPECT_FALSE(CheckGainUniformity(gains, layout.active, defects, host));
    EXPECT_THAT(Log(), testing::HasSubstr("Random Non-Uniformity(RNU)   -0.00% +6.00%"));
    defects.MarkDefect(60, 61);
    EXPECT_TRUE(CheckGainUniformity(gains, layout.active, defects, host));
}

TEST_F(MadeFrames, TheBrighterHalfOfTheRoundsMakesTheCleanImage) {
    const std::uint16_t rounds[] = {900, 1000, 400, 1010, 1030};
    std::uint16_t clean = 0;
    AverageBrightFrames(std::array{&rounds[0], &rounds[1], &rounds[2], &rounds[3], &rounds[4]}, {&clean, 1});
    // Of five rounds the two darkest, 400 and 900, are dropped; 1000, 1010 and 1030 have the mean
    // 1013.3, which is cut to 1013.
    EXPECT_EQ(clean, 1013);
}

TEST(CleanImage, EqualsThatOfAPlainSort) {
    std::minstd_rand random;
    for (const std::size_t rounds : {2, 3, 6, 13, 32}) {
        std::vector<std::array<std::uint16_t, 601>> frames(rounds);
        std::vector<const std::uint16_t*> starts;
        for (auto& frame : frames) {
            // std::ref lets the frames draw from one generator. Without it the generator would be
            // copied, and the frames would all be equal.
            std::ranges::generate(frame, std::ref(random));
            starts.push_back(frame.data());
        }
        std::vector<std::uint16_t> clean(601), expected;
        for (std::size_t i = 0; i < clean.size(); ++i) {
            std::vector<int> values;
            for (const auto& frame : frames)
                values.push_back(frame[i]);
            std::ranges::sort(values);
            expected.push_back(std::reduce(values.begin() + rounds / 2, values.end()) /
                               (rounds - rounds / 2));
        }
        AverageBrightFrames(starts, clean);
        EXPECT_EQ(clean, expected) << rounds;
    }
}

// The search holds the sums of only some rows at a time.
TEST(DustShadows, AreLiftedAlikeAllTheWayDownATallFrame) {
    constexpr int width = 120, period = 120, height = 12 * period;
    std::vector<std::uint16_t> white(width * height), clean(white.size());
    for (int i = 0; i < std::ssize(white); ++i)
        white[i] = SensorRect{50, 50, 68, 68}.Contains(i % width, i / width % period) ? 18000 : 20000;
    const SensorPlane target{clean.data(), width, height};
    ASSERT_TRUE(RemoveDustShadows(target, {white.data(), width, height}, target.Bounds(), 18, 18, {}));
    EXPECT_NEAR(target.At(59, 59), 20000, 300);
    // Compares the pixels from row 120 down with those 120 rows higher, so a shadow treated
    // differently from the one above it would show.
    EXPECT_TRUE(std::equal(clean.begin() + width * period, clean.end(), clean.begin()));
}

TEST_F(MadeFrames, RowsLoseTheirPatternTheirDarkCurrentAndThatOfTheRowsAbove) {
    const SensorPlane image = Make([](int x, int) { return x == 3 ? 100 : 1000; });
    std::vector<std::uint32_t> sums(layout.width);
    CorrectRows(image, {0, 0, 4, 3},
                {.profile = std::array{0, 30},
                 .dark = Make([](int, int) { return 64; }),
                 .ownFactor = {3, 1},
                 .sumShift = 2,
                 .sumFactor = {1, 1}},
                Make([](int, int) { return 0xC000; }), sums);
    // Column 1 loses 30 by the profile, 64 * 3 / 2 = 96 by its own dark current and 24 by the
    // sums, which leaves 850; a gain of 0xC000, 1.5 times 0x8000, makes that 1275.
    EXPECT_EQ(image.At(1, 2), (1000 - 30 - 96 - 24) * 3 / 2);
    EXPECT_EQ(image.At(3, 2), 0);
}

TEST_F(MadeFrames, TheFilesOfAnOldBackHaveTheirLayoutAndDamagedOnesAreIgnored) {
    CBackFiles files(host, "12");
    defects.MarkDefect(10, 300);
    ASSERT_TRUE(files.WritePixelMapFile(defects, CBackFiles::kLatePixels));
    FileBytes list = host.ReadFile("Back_12.pix").value();
    EXPECT_THAT(std::span(list).subspan(15, 8), ElementsAre(1, 0, 0, 0, 6, 0, 0, 0));
    // Columns are 6 higher in the file: x = 10 is stored as 16. Row 300 follows as 44 and 1, low
    // byte first, and 61 is the sum of these bytes. The gain file below has the same shift, with
    // sensor column 20 as sample 26.
    EXPECT_THAT(std::span(list).subspan(30), ElementsAre(0, 16 + 44 + 1, 0, 0, 16, 0, 44, 1));

    const SensorPlane gains = Make([](int x, int) { return 30000 + x; });
    ASSERT_TRUE(files.WriteCcdFile(gains, defects, 2));
    EXPECT_EQ(ReadLittleEndian(host.ReadFile("Back_12.ccd").value(), 32 + 2 * 26, 2), 30020);

    ASSERT_TRUE(SaveBlemishFile(host, defects));
    FileBytes blemishes = host.ReadFile(kBlemishFileName).value();
    // A missing last byte here and a changed count in the pixel list below both make a file
    // unusable; the point already in the record must survive the attempts to load them.
    host.WriteFile(kBlemishFileName, {std::span(blemishes).first(blemishes.size() - 1)});
    EXPECT_FALSE(LoadBlemishFile(host, defects));
    list[15] = 2;
    host.WriteFile("Back_12.pix", {list});
    files.LoadOldBackFiles(gains, defects);
    EXPECT_THAT(ListDefects(defects), ElementsAre(SensorPoint{10, 300}));
}

TEST_F(MadeFrames, AGainFileGetsOtherGainsUnderItsKindAndFlags) {
    CBackFiles files(host, "12");
    const SensorPlane gains = Make([](int x, int y) { return x == 1 && y == 0 ? 0x1234 : 0; });
    EXPECT_FALSE(files.RewriteCcdFile(gains));
    ASSERT_TRUE(files.WriteCcdFile(Make([](int, int) { return 30000; }), defects, 3));
    ASSERT_TRUE(files.RewriteCcdFile(gains));
    const FileBytes file = host.ReadFile("Back_12.ccd").value();
    EXPECT_EQ(file[7], 6);
    // 0x12 + 0x34 is the sum of the gain bytes, as the other gains are zero; the gain itself
    // follows as sample 1, low byte first.
    EXPECT_THAT(std::span(file).subspan(23, 13),
                ElementsAre(0xB5, 1, 0, 0, 0, 0, 0, 0, 0x12 + 0x34, 0, 0, 0x34, 0x12));
}

TEST_F(MadeFrames, OnlyABankBacksRecordsGetSignatures) {
    CBackFiles files(host, "12");
    host.WriteFile("Back_SV12.ccd", {FileBytes(100, 9)});
    host.WriteFile(kCurvesFileName, {FileBytes(100, 9)});
    EXPECT_FALSE(files.SetCalibrationSignatures(1, 2));
    disk.files["Back_SV12.ccd"]->SetLength(25'000'000);
    ASSERT_TRUE(files.SetCalibrationSignatures(0xFFFF0102, 0xFFFE0304));
    const FileBytes gains = host.ReadFile("Back_SV12.ccd").value();
    const FileBytes curves = host.ReadFile(kCurvesFileName).value();
    EXPECT_THAT(std::span(gains).subspan(3, 6), ElementsAre(9, 1, 2, 0xFF, 0xFF, 9));
    // A signature is stored with its low word first, but with the high byte first within a word:
    // 0xFFFE0304 becomes 3, 4, 0xFF, 0xFE. The nines on both sides must stay.
    EXPECT_THAT(std::span(curves).subspan(3, 6), ElementsAre(9, 3, 4, 0xFF, 0xFE, 9));
    EXPECT_EQ(gains.size(), 25'000'000);
}

}  // namespace
