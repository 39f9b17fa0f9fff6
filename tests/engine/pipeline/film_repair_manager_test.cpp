/*
 * Drives the film repair as a stream: lines are put in one at a time and come out later, and the
 * returned status says whether to put more, to take some or to stop. The fixture sets width,
 * resolution and settings but leaves Setup to the tests, because they may change settings first.
 * Signalling the end of the input is what lets the lines still held back come out. Two tests hand
 * over a whole image instead, which is repaired in place; the last of them measures the result
 * against a picture whose clean state is known.
 */
#include "engine/pipeline/film_repair/film_repair_manager.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "engine/pipeline/film_repair/film_repair_damage.h"
#include "tests/engine/pipeline/damaged_picture.h"

namespace {

constexpr std::int32_t kWidth = 200;

using Line = std::vector<std::uint16_t>;

// When called inside a PutLine argument, the line is a temporary whose memory is gone at the end
// of that statement.
Line MakeLine(std::int32_t value) {
    return Line(3 * kWidth, static_cast<std::uint16_t>(value));
}

class FilmRepairManagerTest : public testing::Test {
protected:
    FilmRepairManagerTest() {
        m_manager.SetWidth(kWidth);
        m_manager.SetResolution(4000);
        m_manager.ResetSettings();
    }

    CFilmRepairManager m_manager{14, 2.0};
};

TEST_F(FilmRepairManagerTest, RefusesWhatItCannotWorkWith) {
    struct Case {
        std::int16_t bits;
        double gamma;
        std::int32_t filmType;
        std::int32_t width;
    };
    // Each case has one value out of range, in this order: bits twice, gamma, film type twice,
    // width. All four are set every time, so that the bad value of the case before does not
    // linger.
    for (const Case& each : {Case{17, 2, 0, 10}, Case{0, 2, 0, 10}, Case{14, 0, 0, 10}, Case{14, 2, 3, 10},
                             Case{14, 2, -1, 10}, Case{14, 2, 0, 0}}) {
        m_manager.SetInputBits(each.bits);
        m_manager.SetGamma(each.gamma);
        m_manager.SetFilmType(each.filmType);
        m_manager.SetWidth(each.width);
        EXPECT_EQ(m_manager.Setup(), CFilmRepairManager::kInvalidParameters);
        EXPECT_FALSE(m_manager.IsActive());
        Line line = MakeLine(0);
        EXPECT_EQ(m_manager.PutLine(line.data()), CFilmRepairManager::kNotActive);
        EXPECT_EQ(m_manager.GetLine(line.data()), CFilmRepairManager::kNotActive);
    }
}

// Lines have to come out complete and in order, however short the picture is and whatever the repair looks
// for.
TEST_F(FilmRepairManagerTest, DeliversEveryLineInOrder) {
    struct Case {
        std::int32_t lines;
        double resolution;
        float dustLevel;
        bool smoothing;
        bool show;
    };
    // The cases cover an empty picture, pictures too short to fill the repair's surroundings, very
    // low and high resolutions, the show mode, and a dust level of 0 with and without smoothing.
    for (const Case& each : {Case{0, 4000, 0.5f, true, false}, Case{1, 4000, 0.5f, true, false},
                             Case{5, 4000, 0.5f, true, false}, Case{23, 4000, 0.5f, false, false},
                             Case{300, 4000, 0.5f, true, false}, Case{300, 6400, 0.5f, true, true},
                             Case{300, 300, 0.5f, true, false}, Case{300, 72, 0.5f, true, false},
                             Case{300, 4000, 0, true, false}, Case{300, 4000, 0, false, false}}) {
        SCOPED_TRACE(testing::Message() << each.lines << " lines at " << each.resolution);
        m_manager.SetResolution(each.resolution);
        m_manager.GetSettings().SetDustLevel(each.dustLevel);
        m_manager.GetSettings().SetSmoothing(each.smoothing);
        m_manager.GetSettings().SetShowMode(each.show);
        ASSERT_EQ(m_manager.Setup(), CFilmRepairManager::kOK);
        Line line(3 * kWidth);
        EXPECT_EQ(m_manager.GetLine(line.data()), CFilmRepairManager::kNothingPut);

        std::int32_t got = 0;
        // Takes lines until the manager has none ready and returns the status that ended the loop,
        // so that the caller can check the reason.
        const auto takeLines = [&] {
            std::int16_t status;
            while ((status = m_manager.GetLine(line.data())) == CFilmRepairManager::kOK) {
                EXPECT_NEAR(line[3 * kWidth / 2], 2000 + 20 * got, 5);
                ++got;
            }
            return status;
        };
        for (std::int32_t i = 0; i < each.lines; ++i) {
            ASSERT_EQ(m_manager.PutLine(MakeLine(2000 + 20 * i).data()), CFilmRepairManager::kOK);
            const std::int16_t status = takeLines();
            EXPECT_TRUE(status == CFilmRepairManager::kNeedsMoreLines ||
                        status == CFilmRepairManager::kNothingPut);
        }
        m_manager.SetInputFinished();
        // Before the end is signalled an empty answer means that more input is needed; now it
        // means that nothing is left. This holds for the picture without lines too.
        EXPECT_EQ(takeLines(), CFilmRepairManager::kAllDelivered);
        EXPECT_EQ(got, each.lines);
        // Release ends the pass, so the next case has to call Setup again.
        m_manager.Release();
        EXPECT_EQ(m_manager.GetLine(line.data()), CFilmRepairManager::kNotActive);
    }
}

TEST_F(FilmRepairManagerTest, RefusesLinesWhenNoneAreTaken) {
    m_manager.Setup();
    Line line = MakeLine(8000);
    std::int32_t put = 0;
    while (m_manager.PutLine(line.data()) == CFilmRepairManager::kOK) {
        // The bound keeps the test from running forever if the manager should never refuse a line.
        ASSERT_LT(++put, 1000);
    }
    EXPECT_EQ(m_manager.PutLine(line.data()), CFilmRepairManager::kRingFull);
    // A full ring is no dead end: the lines put before are still there to be taken.
    EXPECT_EQ(m_manager.GetLine(line.data()), CFilmRepairManager::kOK);
}

// The scan's extra lines were asked for while a pass ran, which then never delivered a line.
TEST_F(FilmRepairManagerTest, AskingForExtraLinesLeavesTheRunningPassAlone) {
    m_manager.Setup();
    EXPECT_EQ(m_manager.GetScratchExtraLines(), 90);
    Line line(3 * kWidth);
    std::int32_t got = 0;
    for (std::int32_t i = 0; i < 200; ++i) {
        ASSERT_EQ(m_manager.PutLine(MakeLine(8000).data()), CFilmRepairManager::kOK);
        while (m_manager.GetLine(line.data()) == CFilmRepairManager::kOK) {
            ++got;
        }
    }
    // The input is not finished here, so the lines the manager still holds back are missing from
    // the count. That is why the bound lies well below the 200 lines put.
    EXPECT_GT(got, 100);
}

TEST_F(FilmRepairManagerTest, ScratchesAskForMoreLinesAtHigherResolutions) {
    // The expected numbers grow with the resolution, at 0.0225 lines per unit and with the
    // fraction dropped: 4000 gives 90, and 300 gives 6.75 and so 6.
    for (const auto& [resolution, lines] : {std::pair{300, 6}, {2400, 54}, {4000, 90}, {6000, 135}}) {
        m_manager.SetResolution(resolution);
        EXPECT_EQ(m_manager.GetScratchExtraLines(), lines) << resolution;
    }
    m_manager.GetSettings().SetScratchMode(CFilmRepairSettings::kOff);
    EXPECT_EQ(m_manager.GetScratchExtraLines(), 0);
}

TEST_F(FilmRepairManagerTest, SmoothingTakesSinglePixelsAndKeepsDetails) {
    // With the dust repair off, it cannot be what removes the bright pixels.
    m_manager.GetSettings().SetDustMode(CFilmRepairSettings::kOff);
    m_manager.SetGamma(1);
    constexpr std::int32_t lines = 40;
    Line image(3 * kWidth * lines);
    const auto pixel = [&](std::int32_t x, std::int32_t y) { return image.data() + 3 * (y * kWidth + x); };
    for (std::int32_t i = 0; i < kWidth * lines; ++i) {
        // The level rises by 4 per pixel and per line. At (50, 20) it is 6000 + 4 * 70 = 6280,
        // with 6276 and 6284 next to it, so a neighbour's level put in place of the 9000 is at
        // most 4 off.
        std::fill_n(&image[3 * i], 3, static_cast<std::uint16_t>(6000 + 4 * (i % kWidth + i / kWidth)));
    }
    // Bright in one channel, and bright in two.
    pixel(50, 20)[0] = 9000;
    std::fill_n(pixel(100, 20), 2, std::uint16_t{9000});
    pixel(50, 0)[0] = 9000;
    pixel(50, lines - 2)[0] = 9000;
    ASSERT_EQ(m_manager.RepairImage(kWidth, image.data(), lines), CFilmRepairManager::kOK);
    // The third channel was not touched and still shows the level that belongs here.
    EXPECT_NEAR(pixel(50, 20)[0], pixel(50, 20)[2], 4);
    // Two channels that stand out together count as a detail of the picture, so both stay.
    EXPECT_EQ(pixel(100, 20)[0], 9000);
    EXPECT_EQ(pixel(100, 20)[1], 9000);
    // The first line and the last two stay as they are.
    EXPECT_EQ(pixel(50, 0)[0], 9000);
    EXPECT_EQ(pixel(50, lines - 2)[0], 9000);
}

// --- The whole repair on a picture whose clean state is known ---

struct Errors {
    // Both values are root mean squares over single samples, in the units of the picture.
    double inDirt = 0;
    double elsewhere = 0;
};

// The samples must be laid out like the clean ones. If one of the two groups is empty, its result
// is 0 / 0, a NaN, and the comparisons in the test then fail instead of passing by chance.
Errors Compare(const Picture& picture, const std::vector<std::uint16_t>& samples) {
    double squares[2] = {};
    double counts[2] = {};
    // The repair leaves the first and the last lines as they are.
    constexpr std::int32_t margin = 15;
    for (std::int32_t i = 3 * picture.width * margin; i < 3 * picture.width * (picture.height - margin);
         ++i) {
        // Opacity is kept per pixel and samples per channel, hence the division by 3. The flag
        // serves as an index: 1 for dirt, 0 for the rest.
        const bool isDirt = picture.opacity[i / 3] < 1;
        const double error = samples[i] - picture.clean[i];
        squares[isDirt] += error * error;
        ++counts[isDirt];
    }
    return {std::sqrt(squares[1] / counts[1]), std::sqrt(squares[0] / counts[0])};
}

TEST(FilmRepair, RemovesDustHairAndScratchFromAGrainyPicture) {
    constexpr double grain = 250;
    Picture picture = MakeGrainyPicture(600, 400, grain);
    AddDirt(picture);
    // Makes sure that the dirt really spoils the picture; otherwise the limit of 2000 below would
    // prove nothing.
    ASSERT_GT(Compare(picture, picture.samples).inDirt, 4000);

    CFilmRepairManager manager(14, 1.0);
    manager.SetResolution(4000);
    manager.ResetSettings();
    // Smoothing would change samples outside the dirt as well and blur the second measurement.
    manager.GetSettings().SetSmoothing(false);
    std::vector<std::uint16_t> repaired = picture.samples;
    ASSERT_EQ(manager.RepairImage(picture.width, repaired.data(), picture.height), CFilmRepairManager::kOK);
    const Errors errors = Compare(picture, repaired);
    // What remains is mostly the half-dark edge of the dirt, which is not labelled.
    EXPECT_LT(errors.inDirt, 2000);
    // With a grain of 250 the limit is 75, so the sound part of the picture must stay nearly as it
    // was.
    EXPECT_LT(errors.elsewhere, 0.3 * grain);
}

}  // namespace
