#include "engine/pipeline/film_detection/film_detector.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/support/engine/application_stand_in.h"
#include "tests/support/engine/film_strip.h"
#include "tests/support/engine/memory_stream_factory.h"

namespace {

using testing::ElementsAre;
using Line = std::vector<std::uint16_t>;

constexpr float kResolution = 300;

// Gap tracking and the jump profile are not switched on here. Tests that need them set the flags
// on the returned Setup.
CFilmDetector::Setup MakeSetup(const FilmStrip& strip) {
    CFilmDetector::Setup setup;
    setup.findsEdges = true;
    setup.countsColors = true;
    setup.lineWidth = strip.width;
    setup.analysisLength = strip.width;
    setup.horizontalResolution = kResolution;
    setup.reducedRange = true;
    return setup;
}

// Can be called again on the same detector: Begin starts a new scan, and tests rely on edges from
// an earlier scan not showing up in the next one.
void Scan(CFilmDetector& detector, const FilmStrip& strip, std::int32_t lineCount) {
    detector.Begin();
    for (std::int32_t y = 0; y < lineCount; ++y) {
        detector.ProcessLine(strip.MakeLine(y).data());
    }
    detector.Evaluate();
}

// The reset keeps a debug value set by one test from reaching the next. Files that the detector
// writes end up in the member files, where a test can read them.
struct FilmDetectorTest : testing::Test {
    FilmDetectorTest() { ResetApplicationStandIn(); }
    MemoryStreamFactory files;
};

TEST_F(FilmDetectorTest, TellsTheTypeOfFilm) {
    // Black and white film only gets its own type, 2, when the caller asks for it; otherwise it
    // counts as 0, like a positive.
    struct {
        FilmStrip::Kind kind;
        std::int32_t type;
        std::int32_t typeWithBlackAndWhite;
    } const cases[] = {
        {FilmStrip::kPositive, 0, 0}, {FilmStrip::kColorNegative, 1, 1}, {FilmStrip::kBlackAndWhite, 0, 2}};
    for (const auto& c : cases) {
        FilmStrip strip;
        strip.kind = c.kind;
        CFilmDetector detector(MakeSetup(strip));
        Scan(detector, strip, 400);
        EXPECT_EQ(detector.GetFilmType(false), c.type) << c.kind;
        EXPECT_EQ(detector.GetFilmType(true), c.typeWithBlackAndWhite) << c.kind;
    }
}

TEST_F(FilmDetectorTest, FindsNoFilmInLight) {
    FilmStrip light;
    // Equal edges leave no room for film, so the lines show nothing but light.
    light.leftEdge = light.rightEdge = 0;
    CFilmDetector detector(MakeSetup(light));
    Scan(detector, light, 50);
    EXPECT_EQ(detector.GetFilmType(true), -1);
    std::array<std::int32_t, 3> levels;
    EXPECT_FALSE(detector.GetChannelLevels(levels, 500));
}

TEST_F(FilmDetectorTest, NeedsMoreThanASliverOfFilm) {
    FilmStrip strip;
    // Film 8 pixels wide is taken for no film, while 24 pixels are enough to find the colour
    // negative.
    for (const std::int32_t width : {8, 24}) {
        strip.leftEdge = 190;
        strip.rightEdge = 190 + width;
        CFilmDetector detector(MakeSetup(strip));
        Scan(detector, strip, 200);
        EXPECT_EQ(detector.GetFilmType(false), width == 8 ? -1 : 1) << width;
    }
}

// Once the dark current is taken away, what is left of dark film is film all the same.
TEST_F(FilmDetectorTest, FindsDarkFilmInCorrectedLines) {
    CFilmDetector detector(MakeSetup({}));
    const std::array<float, 3> gains{10000, 10000, 10000};
    // Light everywhere but for very dark film from pixel 40 up to 360.
    Line line(3 * 400, 16200);
    std::fill(line.begin() + 3 * 40, line.begin() + 3 * 360, 100);
    for (const bool isCorrected : {false, true}) {
        // A gain of 10000 stands for times one and the dark level is 0, so the samples keep their
        // values. The two rounds differ only in whether a correction is set.
        detector.SetChannelCorrection(isCorrected ? &gains : nullptr, 0, 1);
        detector.Begin();
        detector.ProcessLine(line.data());
        // Film that is found begins near pixel 40. Without a correction the same dark pixels must
        // not be taken for film, and the limit lies at 60 or further in.
        EXPECT_EQ(detector.GetPixelLimits().left < 60, isCorrected);
    }
}

TEST_F(FilmDetectorTest, FindsTheEdgesOfTheFilm) {
    const FilmStrip strip;
    CFilmDetector detector(MakeSetup(strip));
    Scan(detector, strip, 200);
    // After eight pixels of film on each side.
    EXPECT_NEAR(detector.GetFilmEdges().left, strip.leftEdge + 8, 2);
    EXPECT_NEAR(detector.GetFilmEdges().right, strip.rightEdge - 7, 2);

    // A few lines may show anything.
    Scan(detector, strip, 20);
    // Twenty lines are too few, so the result falls back to the whole line. The edges found in the
    // 200 lines before must not survive.
    EXPECT_EQ(detector.GetFilmEdges().left, 0);
    EXPECT_EQ(detector.GetFilmEdges().right, strip.width);

    // Film that covers the whole line.
    FilmStrip wide;
    wide.leftEdge = 0;
    wide.rightEdge = wide.width;
    CFilmDetector wideDetector(MakeSetup(wide));
    Scan(wideDetector, wide, 100);
    // With no light at the sides there is no edge to find, and the limits may only lie a few
    // pixels inside the line.
    EXPECT_LT(wideDetector.GetFilmEdges().left, 12);
    EXPECT_GT(wideDetector.GetFilmEdges().right, wide.width - 12);
}

TEST_F(FilmDetectorTest, StopsRecordingWhereThereIsNoRoom) {
    const FilmStrip strip;
    CFilmDetector::Setup setup = MakeSetup(strip);
    setup.profilesJumps = true;
    // So low a line resolution leaves room for few lines. Of the 100 scanned, the line reported
    // must be among the first 32, and the edges of the film must still be right.
    setup.lineResolution = 3.25f;
    CFilmDetector detector(setup);
    Scan(detector, strip, 100);
    EXPECT_NEAR(detector.GetFilmEdges().left, strip.leftEdge + 8, 2);
    EXPECT_LE(detector.GetEdgeLine(), 32);
}

TEST_F(FilmDetectorTest, SmoothsAndCorrectsLines) {
    CFilmDetector::Setup setup;
    setup.lineWidth = setup.analysisLength = 8;
    CFilmDetector detector(setup);
    // Sends one line through the detector and reads its red channel back from the line buffer. The
    // constant green and blue would show up in the result if channels were mixed.
    const auto getRed = [&](const Line& red) {
        Line line;
        for (const std::uint16_t level : red) {
            line.insert(line.end(), {level, 1, 2});
        }
        detector.Begin();
        detector.ProcessLine(line.data());
        Line smooth;
        for (std::size_t x = 0; x < red.size(); ++x) {
            smooth.push_back(detector.GetLineBuffer()[3 * x]);
        }
        return smooth;
    };
    // Each value becomes the median of five: 5, 900, 3, 4, 1 give 4, and the outlier is gone. The
    // two pixels at either end have no full window and take the value of the nearest pixel that
    // has one.
    EXPECT_THAT(getRed({5, 900, 3, 4, 1, 7, 8, 9}), ElementsAre(4, 4, 4, 4, 4, 7, 7, 7));

    // Twice the level above the dark one, up to the full scale.
    const std::vector<float> gains(24, 20000.9f);
    const std::vector<std::int32_t> offsets(24, 100);
    detector.SetPixelCorrection(gains.data(), offsets.data(), 1);
    EXPECT_THAT(getRed(Line(8, 600)), testing::Each(1000));
    EXPECT_THAT(getRed(Line(8, 50)), testing::Each(0));
    EXPECT_THAT(getRed(Line(8, 16000)), testing::Each(16383));
    // For all pixels alike the full scale is no limit, but that of the samples is.
    const std::array<float, 3> channelGains{20000, 10000, 10000};
    // Replaces the correction by pixel. Now 16000 gives the full 31800, and 60000 would give
    // 119800 but stops at 65535.
    detector.SetChannelCorrection(&channelGains, 100, 1);
    EXPECT_THAT(getRed(Line(8, 16000)), testing::Each(31800));
    EXPECT_THAT(getRed(Line(8, 60000)), testing::Each(65535));
    // A null pointer ends all correction: the gains by pixel set earlier do not come back either.
    detector.SetChannelCorrection(nullptr, 0, 1);
    EXPECT_THAT(getRed(Line(8, 600)), testing::Each(600));
}

TEST_F(FilmDetectorTest, FindsTheLineWithTheMostStructure) {
    const FilmStrip strip;
    CFilmDetector::Setup setup = MakeSetup(strip);
    setup.profilesJumps = true;
    CFilmDetector detector(setup);
    const auto scanWithStructure = [&](std::int32_t lineCount, std::int32_t structuredLine,
                                       std::int32_t otherLine = -1) {
        detector.Begin();
        // Counted from 1, so that y is the number that GetEdgeLine returns.
        for (std::int32_t y = 1; y <= lineCount; ++y) {
            Line line(3 * strip.width, 5000);
            if (y == structuredLine || y == otherLine) {
                // Samples, not pixels: ten bright pixels are followed by ten plain ones.
                for (std::size_t i = 0; i < line.size(); i += 60) {
                    std::fill_n(line.begin() + i, 30, 9000);
                }
            }
            detector.ProcessLine(line.data());
        }
        detector.Evaluate();
        return detector.GetEdgeLine();
    };
    EXPECT_EQ(scanWithStructure(60, 33), 33);
    // Structure this close to the end of the scan is not reported.
    EXPECT_EQ(scanWithStructure(60, 57), -1);
    // Of two alike the one nearer to the middle.
    EXPECT_EQ(scanWithStructure(60, 33, 10), 33);
    EXPECT_EQ(scanWithStructure(20, 10), -1);
}

TEST_F(FilmDetectorTest, FollowsTheFramesOfAStrip) {
    // Gaps of 0.2 and of 0.5 centimetres: the search for the shorter ones begins with the fewest lines.
    for (const float gap : {0.2f, 0.5f}) {
        FilmStrip strip;
        // At 300 lines an inch this makes 23 and 59 lines.
        strip.gapLength = static_cast<std::int32_t>(gap * kResolution / 2.54f);
        const std::int32_t pitch = strip.gapLength + strip.frameLength;
        CFilmDetector::Setup setup = MakeSetup(strip);
        setup.tracksGaps = true;
        CFilmDetector detector(setup);
        detector.SetFrameLengths(strip.frameLength * 2.54f / kResolution, gap);
        // Three frames with the four gaps around them, and 100 lines more so that the fourth gap
        // is over before the scan ends.
        Scan(detector, strip, 3 * pitch + strip.gapLength + 100);
        EXPECT_TRUE(detector.HasFrameContent());
        EXPECT_FALSE(detector.IsStripEnd());
        // Must be an assertion that stops the test, since the loop below indexes four gaps.
        ASSERT_EQ(detector.GetGaps().size(), 4u) << gap;
        for (std::int32_t i = 0; i < 4; ++i) {
            EXPECT_NEAR(detector.GetGaps()[i].start, i * pitch, 6) << i;
            EXPECT_NEAR(detector.GetGaps()[i].end, i * pitch + strip.gapLength, 6) << i;
        }
        // The first frame with the gaps around it, less what is cut off.
        const double expected = (pitch + strip.gapLength) * 2.54 / kResolution;
        EXPECT_NEAR(detector.GetFrameLength(), expected, 0.6 * gap + 0.1);
    }
}

TEST_F(FilmDetectorTest, TellsGapsFromPictures) {
    const struct {
        // How far the levels of the film go up and down, in per cent, and how many holes of 9 pixels it has.
        std::int32_t contrast, holes;
        bool isGap;
    } cases[] = {{3, 0, true}, {5, 0, false}, {5, 1, false}, {5, 2, true}};
    for (const auto& c : cases) {
        CFilmDetector::Setup setup = MakeSetup({});
        setup.tracksGaps = true;
        CFilmDetector detector(setup);
        detector.SetFrameLengths(3.6f, 0.2f);
        Line line;
        for (std::int32_t x = 0; x < 400; ++x) {
            // Holes begin at pixels 120 and 180 and let the light through.
            const bool isHole = x % 60 < 9 && x >= 120 && x < 120 + 60 * c.holes;
            const bool isFilm = x >= 40 && x < 360 && !isHole;
            // The level changes every ten pixels. A contrast of 3 swings the first channel between
            // 9700 and 10300.
            const std::int32_t percent = 100 + (x / 10 % 2 ? c.contrast : -c.contrast);
            for (const std::int32_t base : {10000, 5250, 2750}) {
                line.push_back(static_cast<std::uint16_t>(isFilm ? base * percent / 100 : 16200));
            }
        }
        detector.Begin();
        for (std::int32_t y = 0; y < 40; ++y) {
            detector.ProcessLine(line.data());
        }
        // A last gap that ends at the number of lines fed means that the detector is still inside
        // it. Film too uneven for a gap, at 5 per cent, counts as one with two holes but not with
        // a single one.
        const bool endsInGap = !detector.GetGaps().empty() && detector.GetGaps().back().end == 40;
        EXPECT_EQ(endsInGap, c.isGap) << c.contrast << " " << c.holes;
    }
}

TEST_F(FilmDetectorTest, SeesTheEndOfTheStrip) {
    const FilmStrip strip;
    CFilmDetector::Setup setup = MakeSetup(strip);
    setup.tracksGaps = true;
    CFilmDetector detector(setup);
    detector.SetFrameLengths(3.6f, 0.2f);
    detector.Begin();
    // Light before the strip is not its end.
    FilmStrip light;
    light.leftEdge = light.rightEdge = 0;
    detector.ProcessLine(light.MakeLine(0).data());
    EXPECT_FALSE(detector.IsStripEnd());
    for (std::int32_t y = 0; y < 400; ++y) {
        detector.ProcessLine(strip.MakeLine(y).data());
    }
    EXPECT_FALSE(detector.IsStripEnd());
    // One line of light is enough once film has been seen.
    detector.ProcessLine(light.MakeLine(400).data());
    EXPECT_TRUE(detector.IsStripEnd());
}

TEST_F(FilmDetectorTest, WithoutGapsTheFrameEndsHere) {
    // Gap tracking stays off, so the length comes from the lines scanned: 300 of them are 2.54
    // centimetres.
    CFilmDetector::Setup setup = MakeSetup({});
    CFilmDetector detector(setup);
    detector.SetFrameLengths(3.6f, 0.1f);
    Scan(detector, {}, 300);
    // 0.12 centimetres are cut off twice.
    EXPECT_NEAR(detector.GetFrameLength(), 2.54 - 0.24, 0.02);
}

TEST_F(FilmDetectorTest, FollowsOneFrameByCounting) {
    FilmStrip strip;
    strip.gapLength = 60;
    CFilmDetector::Setup setup = MakeSetup(strip);
    CFilmDetector detector(setup);
    detector.Begin();
    std::vector<float> positions;
    for (std::int32_t y = 0; y < 700; ++y) {
        // AddLine and TrackFramesByCount take the place of ProcessLine here and are called in this
        // order for each line.
        detector.AddLine(strip.MakeLine(y).data());
        detector.TrackFramesByCount();
        // Back from centimetres to lines, so that positions compare directly with y.
        positions.push_back(detector.GetFramePosition() * kResolution / 2.54f);
    }
    EXPECT_EQ(positions[50], 0);
    EXPECT_NEAR(positions[300], 300, 30);
    // The gap after the frame ends here, and later frames change nothing.
    EXPECT_NEAR(positions[600], 540, 8);
    EXPECT_EQ(positions[699], positions[600]);
}

TEST_F(FilmDetectorTest, WritesItsDecisionsForServiceStaff) {
    const FilmStrip strip;
    CFilmDetector::Setup setup = MakeSetup(strip);
    setup.tracksGaps = true;
    CFilmDetector detector(setup);
    Scan(detector, strip, 3);
    EXPECT_TRUE(files.files.empty());
    // This debug value switches the writing on; the scan before it must leave no file.
    GetApplicationStandIn().debugValues[40] = 40;
    Scan(detector, strip, 2);
    const std::vector<std::uint8_t>& bytes = files.files.at("OnEdge")->GetBytes();
    const std::string text(bytes.begin(), bytes.end());
    // One line of text for each of the two lines scanned.
    EXPECT_EQ(std::count(text.begin(), text.end(), '\n'), 2);
    EXPECT_THAT(text, testing::StartsWith("Line: 4\t3\t, Edge:1\tPixlimits:\t47\t353\tColorAngle:\t0\t"));
    // Nothing is checked after this scan. It passes if a file that cannot be opened does not break
    // the detector.
    files.lockedFile = "OnEdge";
    Scan(detector, strip, 2);
}

}  // namespace
