// The scanner's records and arithmetic, with values worked out by hand.

#include <gmock/gmock.h>

#include <random>

#include "engine/devices/scanner/calibration/calibration_record.h"
#include "engine/devices/scanner/calibration/faulty_pixels.h"
#include "engine/devices/scanner/calibration/shading.h"
#include "engine/devices/scanner/calibration/white_line.h"
#include "engine/devices/scanner/calibration/white_tables.h"
#include "engine/devices/scanner/holders/frame_runs.h"
#include "engine/devices/scanner/optics/focus_target.h"
#include "engine/pipeline/source/scanner_models.h"

using namespace std::string_literals;
using testing::ElementsAre;

namespace {

// Keeps embedded zero bytes, which is why the expected texts carry the s suffix.
std::string TextAt(CCalibrationRecord& record, std::size_t offset, std::size_t size) {
    const auto bytes = record.GetBytes().subspan(offset, size);
    return {bytes.begin(), bytes.end()};
}

TEST(CalibrationRecord, KeepsEachValueInItsSlot) {
    CScannerIdentity identity;
    identity.SetText(CScannerIdentity::kSerialText, "SN12345678901");
    OpticsRows rows{};
    rows[3] = {299500, 1000000, 576000};
    rows[4] = {1, 123456789, -7000};
    FaultyPixelTable table{.colours = {}, .flag = 1};
    table.colours[1] = {1500, 35, {{17, 12}, {8000, -1500}}};

    CCalibrationRecord record;
    record.BuildCalibrationHeader(identity, true);
    record.BuildOpticsRows(rows, true);
    EXPECT_EQ(record.BuildFaultyPixelBlock(table), 1024u + 48 + 20);
    // The serial number is cut to ten characters and a zero. The first two pieces must stay
    // separate literals, because \0 followed by more zeros would be read as one octal escape.
    EXPECT_EQ(TextAt(record, 22, 44), "----------\0"s + "000000\0\0"s + "1\0\0TAVRIN    \0SN12345678\0"s);
    // A row takes 24 characters, three fields of seven and a comma after each. A number too long
    // for its field becomes the largest that fits, 9999999, so that the later columns stay in
    // place.
    EXPECT_EQ(TextAt(record, 66 + 3 * 24, 48), " 299500,1000000, 576000,      1,9999999,  -7000,");
    // The fixed part takes 48 bytes and each pixel 10 more, hence 48 + 20 above. The three pixel
    // counts come first, then a line of two numbers for each colour, followed by its pixels.
    // Numbers are held within -999 and 999 where the slot is that narrow; the column 8000 has four
    // places.
    EXPECT_EQ(TextAt(record, 1024, 68),
              "Faul Pixs\0  0\n  2\n  0\n  0\t  0\n999\t 35\n  17\t+12\n\0"
              "8000\t-999\n  0\t  0\n1\n"s);

    EXPECT_TRUE(record.IsSigned());
    EXPECT_TRUE(record.GetIdentity().HasOptionB());
    // Row 4 would not come back equal, since its middle value was limited on the way in.
    EXPECT_EQ(record.GetOpticsRows()[3], rows[3]);
    table.colours[1] = {999, 35, {{17, 12}, {8000, -999}}};
    EXPECT_EQ(record.GetFaultyPixels(), table);

    // Overwrites the first of the three pixel counts, 10 bytes into the block. The reader must
    // refuse such a count and not run past the end of the record.
    std::ranges::copy("999\n"s, &record.GetBytes()[1034]);
    EXPECT_FALSE(record.GetFaultyPixels()) << "more pixels than the record has room for";
}

// Samples are interleaved by colour, so 3 * 10 + 1 is green at index 10. The search adds its 24 to
// the index, which makes that column 34. The pass looks at the two vectors and does not copy them,
// so refilling them changes what the second call sees.
TEST(FaultyPixels, TwoPassesAreMergedAndSurviveTheLog) {
    std::vector<std::int16_t> deviations(3 * 50), trends(3 * 50);
    const CFaultyPixelSearch::Pass pass{deviations, trends, {10, 10, 10}, 19};
    CFaultyPixelSearch search({0, 0, 0}, 24);
    // The limit is 30 below and 60 above. Of two neighbours the dark one weighs double.
    deviations[3 * 10] = -40;
    // Neighbouring columns yield one entry: -40 counts as 80 and wins over 70.
    deviations[3 * 11] = 70;
    // Exactly on the upper limit, so it is not listed.
    deviations[3 * 20 + 1] = 60;
    deviations[3 * 30 + 2] = 90;
    EXPECT_TRUE(search.AnalyseFaultyPixels(pass));
    std::ranges::fill(deviations, 0);
    // Already listed with 90 from the first pass. Even doubled, 35 is the weaker, so the entry
    // stays as it was.
    deviations[3 * 30 + 2] = -35;
    deviations[3 * 40 + 1] = 5;
    // The deviation of 5 is harmless, but the trend reaches 19. Such a pixel is listed with 4000
    // added to its deviation, hence 4005.
    trends[3 * 40 + 1] = -19;
    EXPECT_TRUE(search.AnalyseFaultyPixels(pass));

    const FaultyPixelTable& table = search.GetTable();
    EXPECT_EQ(table.colours[0], (FaultyPixelList{40, 30, {{34, -40}}}));
    EXPECT_EQ(table.colours[1], (FaultyPixelList{5, 30, {{64, 4005}}}));
    EXPECT_EQ(table.colours[2], (FaultyPixelList{90, 30, {{54, 90}}}));
    // The lines put in front must leave no trace: the red pixel 5 may not turn up in the result.
    const FaultyPixelTable imported = ParseFaultyPixelLog("Blue limit: 1\nRed: 5 5\n" + search.GetLogText());
    for (int colour = 0; colour < 3; ++colour) {
        EXPECT_EQ(imported.colours[colour].pixels, table.colours[colour].pixels);
    }

    // The line starts at column 33, so its second pixel is column 34, faulty in red. Red becomes
    // the mean of its neighbours, (100 + 301) / 2 cut to 200. The faulty columns of green and
    // blue, 64 and 54, lie outside the line, so the sevens stay.
    std::vector<std::uint16_t> line = {100, 1, 1, 7, 7, 7, 301, 1, 1};
    FixFaultyPixels(table, line, 33);
    EXPECT_THAT(line, ElementsAre(100, 1, 1, 200, 7, 7, 301, 1, 1));
}

TEST(FaultyPixels, AreLimitedToWhatTheRecordHolds) {
    std::vector<std::int16_t> deviations(3 * 1000), trends(3 * 1000);
    std::string log = "limit:";
    // Every second column, so no two faults are neighbours and none is merged away. That makes 299
    // faults that grow stronger with the column.
    for (int x = 2; x < 600; x += 2) {
        deviations[3 * x] = static_cast<std::int16_t>(100 + x);
        log += " Red: " + std::to_string(x) + " 70";
    }
    CFaultyPixelSearch search({500, 450, 400}, 0);
    EXPECT_FALSE(search.AnalyseFaultyPixels({deviations, trends, {10, 10, 10}, 19}));
    EXPECT_EQ(search.GetTable().colours[0].pixels.size(), 200u);
    // The 99 weakest, columns 2 to 198, give way, and the return value reports that not everything
    // fitted.
    EXPECT_EQ(search.GetTable().colours[0].pixels.front().column, 200);
    EXPECT_EQ(ParseFaultyPixelLog(log).colours[0].pixels.size(), 200u);
}

// A single dark column among 1000 is tolerated, while 100 columns at 250 beside 350 are not. Even
// light fails too if it is as low as 42 or stands at 16383, the top of the 14-bit range.
TEST(FaultyPixels, NeedAnEvenLightThatIsNeitherDarkNorClipped) {
    std::vector<std::uint32_t> columns(1000, 350);
    columns[500] = 90;
    EXPECT_TRUE(IsClearLight(columns));
    std::fill_n(columns.begin(), 100, 250);
    EXPECT_FALSE(IsClearLight(columns));
    EXPECT_FALSE(IsClearLight(std::vector<std::uint32_t>(1000, 42)));
    EXPECT_FALSE(IsClearLight(std::vector<std::uint32_t>(1000, 16383)));
}

TEST(WhiteTables, DeviceFormsAndFile) {
    CWhiteTables tables(kScannerT55, 1);
    tables.SetVersion(5);
    tables.SetLamp(2, 77);
    std::ranges::copy(std::array{16383, 0, 16383, 0, 0x1235}, tables.GetSection(1, 1).begin());
    // The sections lie in one block of memory, so the distance between two of them can be taken
    // from their pointers.
    EXPECT_EQ(tables.GetSection(1, 3).data() - tables.GetSection(1, 1).data(), 3 * (8016 + 4008));

    const std::vector<std::uint8_t> packed = tables.Pack(WhiteSet::kGlass, 1);
    // The two halves hold 3 x 16700 values each. At 10 bits a value that is 62625 bytes, after a
    // prefix of three that begins with the version.
    ASSERT_EQ(packed.size(), 3u + 62625);
    EXPECT_THAT(std::span(packed).first(8), ElementsAre(5, 0x3F, 0xF0, 0xFF, 0xC0, 0x0F, 0xFC, 0x00));
    tables.Unpack(WhiteSet::kGlass, 0, std::span(packed).subspan(3));
    // Ten bits keep the upper part of a 14-bit value: 0x1235 is packed as 0x123 and comes back as
    // 0x1230.
    EXPECT_THAT(tables.GetSection(0, 1).first(5), ElementsAre(0x3FF0, 0, 0x3FF0, 0, 0x1230));
    // The normal set keeps 16 bits, low byte first, so the fifth value starts 8 bytes after the
    // prefix with 0x35.
    EXPECT_EQ(tables.Pack(WhiteSet::kNormal, 1)[3 + 8], 0x35);

    const std::string text = tables.ToText();
    CWhiteTables read(kScannerT55, 1);
    EXPECT_FALSE(read.FromText(text.substr(0, text.size() / 2)));
    ASSERT_TRUE(read.FromText(text));
    EXPECT_EQ(read.GetSection(1, 1)[4], 0x1235);
    EXPECT_EQ(read.GetLamp(2), 77);

    // The older text has a 1 and then the bare values of both halves. The 42 is the first value of
    // the second half, which is section 1 of half 1. Lamps are not in it, so the 77 read before
    // must be reset to 0.
    std::string firstVersion = "1";
    for (int i = 0; i < 2 * 3 * 16700; ++i) {
        firstVersion += i == 3 * 16700 ? " 42" : " 7";
    }
    ASSERT_TRUE(read.FromText(firstVersion));
    EXPECT_EQ(read.GetSection(1, 1)[0], 42);
    EXPECT_EQ(read.GetLamp(2), 0);
}

TEST(Shading, ComposesEachColourFromItsLineAndFollowsTheDrift) {
    CShading shading;
    // Only the last of the 17 pixels gets gains of its own: 2, 0.5 and 1.25 times unity. Compose
    // starts at offset 6 in the gains, and the last pixel is 48 samples into the line.
    std::ranges::copy(std::array{20000.0f, 5000.0f, 12500.0f}, &shading.GetWhiteGains()[6 + 48]);
    shading.PrepareComposing(true);
    const std::vector<std::uint16_t> red(51, 9000), green(51, 301), blue(51, 400);
    std::vector<std::uint16_t> line(51);
    shading.Compose(red.data(), green.data(), blue.data(), 6, line);
    // 9000 doubled is limited to 16383, 301 halved is 150.5 and loses its fraction, and 400
    // becomes 500.
    EXPECT_THAT(std::span(line).last(6), ElementsAre(9000, 301, 400, 16383, 150, 500));

    shading.StartDriftMonitor();
    for (int number = 0; number < 600; ++number) {
        shading.DarkMonitor(
            std::array<std::uint16_t, 1>{number < 200 ? std::uint16_t{100} : std::uint16_t{150}});
        // By now 99 lines at the new level have come in, and the factor still has not moved. It
        // follows later, to 150 / 100.
        if (number == 298) {
            EXPECT_EQ(shading.GetDarkFactor(), 1.0);
        }
    }
    EXPECT_DOUBLE_EQ(shading.GetDarkFactor(), 1.5);
    // With the factor 1.5 a level of 200 takes away 300: 1000 becomes 700, and 250 stops at 0
    // instead of wrapping round.
    std::ranges::fill(shading.GetDarkLevels().subspan(3, 2), 200);
    std::vector<std::uint16_t> samples = {1000, 250, 7};
    shading.SubtractDark(samples, 3, shading.GetDarkFactor());
    EXPECT_THAT(samples, ElementsAre(700, 0, 7));

    // A level below 0 lifts its sample.
    std::ranges::copy(std::array{200, 200, -40, -40}, &shading.GetDarkLevels()[3]);
    // Both ends are held: 150 - 200 gives 0, and 65530 + 40 gives 65535.
    samples = {1000, 150, 7, 65530};
    shading.SubtractDark(samples, 3, 1.0);
    EXPECT_THAT(samples, ElementsAre(800, 0, 47, 65535));
}

TEST(Shading, HoldsForOneSetUpUntilAnyOfItIsMeasuredAgain) {
    const ShadingConditions conditions{.model = kScannerT50, .take = 2, .opticResolution = 3200};
    ShadingConditions others = conditions;
    others.take = 4;
    CShading shading;
    // Measuring either the dark levels or the gains again must end the validity, so it is set anew
    // in each round.
    for (const auto measureAgain : {&CShading::ClearDarkSums, &CShading::SetUnityGains}) {
        shading.SetValidFor(conditions);
        EXPECT_TRUE(shading.IsValidFor(conditions));
        EXPECT_FALSE(shading.IsValidFor(others));
        (shading.*measureAgain)();
        EXPECT_FALSE(shading.IsValidFor(conditions));
    }
}

TEST(WhiteLine, EdgesDirtAndGains) {
    std::vector<float> white(3 * 600, 50);
    std::fill(&white[3 * 100], &white[3 * 520], 12000.0f);
    const LitEdges edges = FindLitEdges(white, 300, 6);
    EXPECT_EQ(edges.left, 100);
    // Both edges are lit pixels: the fill ends before pixel 520.
    EXPECT_EQ(edges.right, 519);

    // A view of 400 lit pixels from pixel 100 on, so what is written here also changes white.
    const std::span<float> lit = std::span(white).subspan(300, 1200);
    std::fill_n(&lit[3 * 200], 9, 10800.0f);
    EXPECT_TRUE(MeasureSmoothness(lit, 9, 8.3).isSmooth);
    // The drop is counted in hundredths of a percent: 1200 below 12000 is 10 percent, or 1000. The
    // 2000 tried next is nearly 17 percent and too much.
    EXPECT_EQ(MeasureSmoothness(lit, 9, 8.3).largestDrop, 1000);
    std::fill_n(&lit[3 * 200], 9, 10000.0f);
    EXPECT_FALSE(MeasureSmoothness(lit, 9, 8.3).isSmooth);
    EXPECT_FALSE(MeasureSmoothness(std::vector<float>(100), 9, 8.3).isSmooth) << "a dark lamp";

    std::vector<float> gains = {4096, 0, 0, 8192, 0, 0, 16384, 0, 0, 16384, 0, 0};
    ConvertToGains(gains, 8192);
    // Red has the gains 20000, 10000, 5000, 5000 before this call. Smoothing takes the mean of
    // three in place, so the second becomes 35000 / 3 = 11666.7, and the third already uses that
    // result: (11666.7 + 5000 + 5000) / 3 = 7222.2. A level of 0 has no quotient and gives unity.
    SmoothGains(gains);
    EXPECT_NEAR(gains[3], 11666.7, 0.1);
    EXPECT_NEAR(gains[6], 7222.2, 0.1);
    EXPECT_EQ(gains[4], kUnityWhiteGain);

    CBrightestLevels brightest(1);
    for (std::uint16_t level = 0; level < 30; ++level) {
        // Multiplying by 7 modulo 30 visits each level from 0 to 29 once, out of order. The
        // expected 24.5 is the mean of the ten highest, 20 to 29.
        brightest.AddLine(std::array{static_cast<std::uint16_t>(level * 7 % 30)});
    }
    brightest.GetMeans(gains);
    EXPECT_FLOAT_EQ(gains[0], 24.5f);

    std::vector<std::uint16_t> line(3 * 20);
    line[3 * 10] = 400;
    // An even window cannot be centred: it covers two pixels before and one after, so the peak at
    // 10 reaches pixels 9 to 12 with 400 / 4 each.
    SmoothLine(line, 4);
    for (int pixel = 7; pixel < 14; ++pixel) {
        EXPECT_EQ(line[3 * pixel], pixel >= 9 && pixel <= 12 ? 100 : 0) << pixel;
    }
}

TEST(OpticsTable, TheLensModelRecoversAThinLens) {
    // With the magnification m, a thin lens has its object at f (1 + 1/m) and its image plane at f
    // (2 + m + 1/m) from the object. Here f is 320000 steps and a sensor pixel is 0.0009 cm wide.
    const auto ideal = [](double resolution) {
        const double m = resolution * 0.0009 / 2.54;
        return OpticsRow{int(1740000 - 320000 * (2 + m + 1 / m)), int(1460000 - 320000 * (1 + 1 / m)),
                         int(100 * resolution)};
    };
    COpticsTable table(kScannerT50, 1);
    for (const std::int32_t key : GetStandardKeys(kCategoryFilm)) {
        // The rows are measured 3 percent off the nominal resolution of their keys, so the table
        // must go by the value stored in the row and not by the key.
        table.SetRow(key, ideal(1.03 * table.KeyResolution(key)));
    }
    for (const double resolution : {1000, 2000, 3200, 8000}) {
        EXPECT_NEAR(table.GetPositions(kCategoryFilm, resolution).focus, ideal(resolution).focus, 20)
            << resolution;
        EXPECT_NEAR(table.GetPositions(kCategoryFilm, resolution).zoom, ideal(resolution).zoom, 20)
            << resolution;
        EXPECT_NEAR(table.Interpolate(7, 3, resolution).focus, ideal(resolution).focus, 20) << resolution;
        EXPECT_NEAR(table.Interpolate(7, 3, resolution).zoom, ideal(resolution).zoom, 20) << resolution;
    }
    COpticsTable birch(kScannerBirchII, 1);
    for (const std::int32_t key : GetStandardKeys(kCategoryFilm)) {
        birch.SetRow(key, ideal(birch.KeyResolution(key)));
    }
    EXPECT_TRUE(birch.FillDefaultTables(kCategoryFilm));
    EXPECT_NEAR(birch.GetRow(1).zoom, ideal(3200).zoom, 20);
    EXPECT_NEAR(birch.GetRow(6).focus, ideal(1440).focus, 20);
    // The positions of row 6 fit 1440, yet its value is 25800, so the two must not be derived from
    // each other.
    EXPECT_EQ(birch.GetRow(6).value, 25800);

    EXPECT_EQ(table.GetFormatKeyForResolution(kCategoryFilm, true, 7000), 3);
    EXPECT_EQ(table.GetFormatKeyForResolution(kCategoryFilm, false, 7000), 16);
    EXPECT_EQ(table.GetFormatKeyForResolution(kCategoryFilm, false, 500), 18);
    EXPECT_EQ(COpticsTable(kScannerT20, 1).GetPositions(kCategoryFilm, 3200).zoom, 0) << "no zoom lens";
}

TEST(OpticsTable, OnlyImplausibleRowsGiveWayToTheDefaults) {
    EXPECT_EQ(GetFormatDefaults().size(), 53u);
    COpticsTable table(kScannerBirch, 0);
    table.SetRow(0, {1, 2, 100000});
    table.SetSensorCentre(3300);
    // 3300 is still accepted and 3301 is not.
    EXPECT_TRUE(table.CheckOpticsPlausible());
    table.SetSensorCentre(3301);
    EXPECT_FALSE(table.CheckOpticsPlausible());

    // Of this row just the value is replaced, by 25800; its two positions are kept.
    table.SetRow(1, {3, 4, 200000});
    table.SetRow(16, {});
    table.ApplyFormatDefaults(false);
    EXPECT_EQ(table.GetRow(0), (OpticsRow{1, 2, 100000}));
    EXPECT_EQ(table.GetRow(1), (OpticsRow{3, 4, 25800}));
    EXPECT_EQ(table.GetSensorCentre(), 3000);
    // Interpolated between keys 7 and 3, which puts it near its default.
    EXPECT_NE(table.GetRow(16).zoom, 869750);
    EXPECT_NEAR(table.GetRow(16).zoom, 869750, 3000);
    EXPECT_NEAR(table.GetRow(16).focus, 460600, 3000);
}

TEST(FocusTarget, SharpnessAndSize) {
    // One step of 6400 in green: 100 * 100 / (4 / (64 * 64 * 4096 * 1000) * 6400 * 6400).
    const std::vector<std::uint16_t> step = {9, 0, 9, 9, 0, 9, 9, 6400, 9, 9, 6400, 9};
    // Red and blue are flat and give 0. The last number is the weighted sum of the three, of which
    // green counts 0.587: 1024000 x 0.587 = 601088.
    EXPECT_THAT(Sharpness(step, 1000), ElementsAre(0, 1024000, 0, 601088));

    // Marks every half inch at 2900 ppi, of which the second is missing.
    std::vector<std::uint16_t> line(3 * 7992, 7000);
    for (const int mark : {1000, 3900, 5350}) {
        // A mark is a dark strip of 210 pixels whose middle third is then made bright.
        std::fill_n(&line[3 * mark], 3 * 3 * 70, 500);
        std::fill_n(&line[3 * (mark + 70)], 3 * 70, 14000);
    }
    const TargetMeasure target = MeasureTargetPeriod(line, {2800, 4000, false});
    // The gap of 2900 between the first two marks must count as two periods of 1450. The size is
    // in pixels per centimetre, 2900 / 2.54 cut to 1141.
    EXPECT_EQ(target.size, 1141);
    EXPECT_EQ(target.centre, 3900);
    EXPECT_EQ(MeasureTargetPeriod(line, {2800, 4000, true}).size, 0);
}

TEST(FrameRuns, ShortRunsNeitherStartNorEndAFrame) {
    CFrameRuns runs(2);
    std::string events;
    for (const char line : std::string(".###.#####..##...#")) {
        const CFrameRuns::Event event = runs.AddLine(line == '#');
        events += event == CFrameRuns::Event::kFrameStarts ? 'S'
                  : event == CFrameRuns::Event::kFrameEnds ? 'E'
                                                           : ' ';
    }
    // The run of three is too short, and the next one starts the frame on its fourth line. The gap
    // of two lines is bridged, while the third empty line of the last gap ends the frame.
    EXPECT_EQ(events, "        S       E ");
    // The top is dated back to the first line of the run, and the bottom is the first empty line
    // after the film. The film lines, 5 + 2, leave out the bridged gap.
    EXPECT_EQ(runs.GetTop(), 5);
    EXPECT_EQ(runs.GetBottom(), 14);
    EXPECT_EQ(runs.GetFilmLines(), 7);
}

}  // namespace

TEST(Shading, ALongLineEqualsThatOfAPlainLoop) {
    constexpr std::size_t length = 3 * 117, first = 9;
    // The default seed makes the numbers the same on each run.
    std::minstd_rand random;
    CShading shading;
    for (std::size_t i = 0; i < first + length; ++i) {
        shading.GetDarkLevels()[i] = static_cast<std::int32_t>(random() % 3000);
        shading.GetWhiteGains()[i] = static_cast<float>(5000 + random() % 15000);
    }
    shading.PrepareComposing(true);
    std::array<std::vector<std::uint16_t>, 3> raw;
    std::vector<std::uint16_t> expected(length), line(length);
    for (std::size_t colour = 0; colour < 3; ++colour) {
        std::generate_n(std::back_inserter(raw[colour]), length, [&] { return random() % 16384; });
        // Takes each colour from its own raw line but at its place in the interleaved result, with
        // the levels and gains moved on by first.
        for (std::size_t i = colour; i < length; i += 3) {
            const int signal = std::max(raw[colour][i] - shading.GetDarkLevels()[first + i], 0);
            expected[i] = std::min(signal * (shading.GetWhiteGains()[first + i] / kUnityWhiteGain), 16383.0f);
        }
        // Changes the raw line in place, so the expected values must be worked out before.
        shading.SubtractDark(raw[colour], first, 1.0);
    }
    shading.Compose(raw[0].data(), raw[1].data(), raw[2].data(), first, line);
    EXPECT_EQ(line, expected);
}
