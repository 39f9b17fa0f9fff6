/*
 * Damages made-up pictures in known places, runs repair objects over them and compares the result
 * with the undamaged picture or with values worked out by hand. Specks are darkened spots, and
 * holes are pixels at 16383, the top of the 14-bit range. The thresholds for holes are on a 16-bit
 * scale instead and have to be set before the repair runs.
 */
#include "engine/pipeline/film_repair/film_repair_dust2.h"
#include "engine/spare/film_repair/film_repair_dust.h"
#include "engine/spare/film_repair/film_repair_hole.h"
#include "tests/engine/pipeline/film_repair_fixtures.h"

namespace {

TEST_F(FilmRepairDamageTest, HolesAreFilledFromTheirSurroundings) {
    Picture picture = m_clean;
    // A single index runs over the rectangle, with i / width as the row and i % width as the
    // column; the three samples of a pixel lie side by side.
    const auto punch = [&](std::int32_t x, std::int32_t y, std::int32_t width, std::int32_t height) {
        for (std::int32_t i = 0; i < width * height; ++i) {
            std::fill_n(picture.Line(y + i / width) + 3 * (x + i % width), 3, std::uint16_t{16383});
        }
    };
    punch(30, 30, 2, 3);
    punch(100, 60, 20, 4);
    punch(200, 90, 4, 20);
    m_manager.GetSettings().SetHoleThresholds({60000, 60000, 60000});
    const Picture repaired = Repair<CFilmRepairHole>(m_manager, picture);
    for (std::int32_t y = 0; y < 300; ++y) {
        for (std::int32_t x = 0; x < picture.width; ++x) {
            EXPECT_LT(GetError(repaired, m_clean, x, y), 700) << x << ", " << y;
        }
    }
}

TEST_F(FilmRepairDamageTest, AHoleIsAboveTheThresholdInEveryChannel) {
    Picture picture = m_clean;
    const std::uint16_t above[] = {12001, 12001, 12001};
    const std::uint16_t equal[] = {12001, 12000, 12001};
    std::copy_n(above, 3, picture.Line(50) + 3 * 50);
    std::copy_n(equal, 3, picture.Line(50) + 3 * 60);
    // 12000 becomes 48002 on the 16-bit scale, so the threshold is 48003. A level of 12001 becomes
    // 48006 and lies above it, while one channel at 12000 is enough to keep the second pixel as it
    // is.
    const std::int32_t threshold = 12000 * 65535 / 16383 + 1;
    m_manager.GetSettings().SetHoleThresholds({threshold, threshold, threshold});
    const Picture repaired = Repair<CFilmRepairHole>(m_manager, picture);
    EXPECT_NE(repaired.Line(50)[3 * 50], 12001);
    EXPECT_EQ(repaired.Line(50)[3 * 60], 12001);
}

TEST_F(FilmRepairDamageTest, TheOlderSearchRemovesSpecksToo) {
    Picture picture = m_clean;
    for (std::int32_t i = 0; i < 10; ++i) {
        picture.Darken(30 + 25 * i, 30 + 30 * i, 1 + 0.2 * i, 0.3);
    }
    const Picture repaired = Repair<CFilmRepairDust>(m_manager, picture);
    for (std::int32_t i = 0; i < 10; ++i) {
        EXPECT_LT(GetError(repaired, m_clean, 30 + 25 * i, 30 + 30 * i), 1000) << i;
    }
}

TEST_F(FilmRepairDamageTest, ObjectsWorkOneAfterTheOther) {
    Picture picture = m_clean;
    picture.Darken(50, 100, 2, 0.3);
    std::fill_n(picture.Line(200) + 3 * 100, 6, std::uint16_t{16383});
    m_manager.GetSettings().SetHoleThresholds({60000, 60000, 60000});
    // One run has to mend both a dark speck and a hole of two pixels, without one object spoiling
    // the other's work.
    const Picture repaired = Repair<CFilmRepairHole, CFilmRepairDust2>(m_manager, picture);
    EXPECT_LT(GetError(repaired, m_clean, 50, 100), 1000);
    EXPECT_LT(GetError(repaired, m_clean, 100, 200), 1000);
}

TEST_F(FilmRepairValuesTest, SmallHolesTakeWhatIsNearestMost) {
    const auto level = [](std::int32_t x, std::int32_t line) {
        if (line == 20) return x < 20 ? 2100 : 3500;
        return line < 20 ? 700 : 1400;
    };
    Repair<CFilmRepairHole>(level, [](std::int32_t x, std::int32_t line) {
        return line == 20 && (x == 20 || x == 21) ? kHole : kClean;
    });
    // Three neighbours count twice as much as the one behind the other hole.
    EXPECT_EQ(At(20, 20), (2 * 700 + 2 * 1400 + 2 * 2100 + 3500) / 7);
    // For the right pixel the sides swap: 3500 is next to it and counts twice, while 2100 lies
    // behind the other hole, which gives 13300 / 7 = 1900.
    EXPECT_EQ(At(21, 20), (2 * 700 + 2 * 1400 + 2 * 3500 + 2100) / 7);
}

// The picture is curved, so that a straight line across the hole can be told from what was there.
TEST_F(FilmRepairValuesTest, LargeHolesAreCrossedOnTheShorterWay) {
    for (const bool isUpright : {false, true}) {
        SCOPED_TRACE(isUpright);
        // Both directions share one set of expectations: across counts over the hole's width of
        // two pixels, and along over its length of ten.
        const auto across = [&](std::int32_t x, std::int32_t line) { return isUpright ? x : line; };
        const auto along = [&](std::int32_t x, std::int32_t line) { return isUpright ? line : x; };
        Repair<CFilmRepairHole>(
            [&](std::int32_t x, std::int32_t line) { return 10 * across(x, line) * across(x, line); },
            [&](std::int32_t x, std::int32_t line) {
                const bool isHole = (across(x, line) == 21 || across(x, line) == 22) &&
                                    along(x, line) >= 12 && along(x, line) < 22;
                return isHole ? kHole : kClean;
            });
        const auto filled = [&](std::int32_t way, std::int32_t place) {
            return isUpright ? At(place, way) : At(way, place);
        };
        // From 4000 to 5290.
        EXPECT_EQ(filled(16, 21), 4430);
        // The straight line rises by 430 a step from 4000 at 20 to 5290 at 23, whereas the curve
        // itself would give 4410 and 4840.
        EXPECT_EQ(filled(16, 22), 4860);
        // At the end a third of the mean comes from the picture beside the hole.
        EXPECT_EQ(filled(12, 21), (2 * (4000 + 4430 + 4860) + (4000 + 4410 + 4840) + 4) / 9);
    }
}

}  // namespace
