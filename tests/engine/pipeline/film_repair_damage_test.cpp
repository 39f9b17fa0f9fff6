/*
 * Runs the film repair over a synthetic picture with known damage. Most tests darken a copy of the
 * undamaged picture, send it through Repair with the scratch or the dust filter and the shared
 * manager, and compare the outcome with the original. The last one goes without Repair and fills
 * the manager by hand, to look at a texture block.
 */
#include "engine/pipeline/film_repair/film_repair_damage.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "engine/pipeline/film_repair/film_repair_dust2.h"
#include "engine/pipeline/film_repair/film_repair_manager.h"
#include "engine/pipeline/film_repair/film_repair_scratch.h"
#include "tests/engine/pipeline/film_repair_fixtures.h"

namespace {

TEST_F(FilmRepairDamageTest, ScratchesInEveryDirectionAreFilledAcrossTheBands) {
    Picture picture = m_clean;
    const auto scratch = [&](double x, double y, double dx, double dy) {
        // A thousand small specks make a line. Even the longest scratch moves on by less than a
        // third of a pixel each time, so the specks overlap without holes.
        for (double t = 0; t <= 1; t += 0.001) {
            picture.Darken(x + t * dx, y + t * dy, 0.9, 0.5);
        }
    };
    // One steep, one nearly level and two diagonal scratches, which cross each other.
    scratch(40, 30, 8, 330);
    scratch(60, 60, 200, 8);
    scratch(60, 100, 200, 230);
    scratch(280, 100, -180, 230);
    const Picture repaired = Repair<CFilmRepairScratch>(m_manager, picture);
    double before = 0;
    double after = 0;
    for (std::int32_t y = 40; y < 350; ++y) {
        for (std::int32_t x = 0; x < picture.width; ++x) {
            // Pixels that no speck touched keep an opacity of exactly 1, so the sums hold damaged
            // pixels only.
            if (picture.Opacity(y, x) == 1.0f) continue;
            before += GetError(picture, m_clean, x, y);
            after += GetError(repaired, m_clean, x, y);
        }
    }
    EXPECT_LT(after, before / 5);
}

TEST_F(FilmRepairDamageTest, ScratchesAreNotLookedForAtLowResolutions) {
    Picture picture = m_clean;
    for (std::int32_t y = 0; y < picture.height; ++y) {
        picture.Darken(100, y, 0.9, 0.5);
    }
    m_manager.SetResolution(600);
    // The damage must come back sample for sample, not merely look alike.
    EXPECT_EQ(Repair<CFilmRepairScratch>(m_manager, picture).samples, picture.samples);
}

// A colour negative is inverted after the repair, so that the signal colours are painted inverted.
TEST_F(FilmRepairDamageTest, ShowsDustInGreen) {
    Picture picture = m_clean;
    picture.Darken(50, 100, 2, 0.3);
    for (const std::int32_t filmType : {0, 1, 2}) {
        m_manager.SetFilmType(filmType);
        m_manager.ResetSettings();
        m_manager.GetSettings().SetShowMode(true);
        const Picture shown = Repair<CFilmRepairDust2>(m_manager, picture);
        // Sample 150 is the first of pixel 50, the middle of the speck.
        const std::vector<std::uint16_t> pixel(shown.Line(100) + 150, shown.Line(100) + 153);
        const std::uint16_t full = 16383;
        const std::vector<std::uint16_t> green = filmType == 1 ? std::vector<std::uint16_t>{full, 0, full}
                                                               : std::vector<std::uint16_t>{0, full, 0};
        EXPECT_EQ(pixel, green) << filmType;
    }
}

// A hair that lies where one band of lines meets the next must not leave a streak.
TEST_F(FilmRepairDamageTest, LevelHairsLeaveNoStreaks) {
    // Steps of seven put the hair at nine heights, from 100 to 156, so that it meets the bands at
    // different places.
    for (std::int32_t line = 100; line < 160; line += 7) {
        Picture picture = m_clean;
        for (std::int32_t x = 20; x < 280; ++x) {
            picture.Darken(x, line, 1.2, 0.3);
        }
        const Picture repaired = Repair<CFilmRepairDust2>(m_manager, picture);
        for (std::int32_t y = line - 3; y <= line + 3; ++y) {
            double sum = 0;
            for (std::int32_t x = 40; x < 260; ++x) {
                // The sign is kept, so that errors from the grain cancel out over the 220 columns
                // while a streak adds up. The ends of the hair are left out.
                sum += double(repaired.Line(y)[3 * x]) - m_clean.Line(y)[3 * x];
            }
            EXPECT_LT(std::abs(sum / 220), 120) << "hair " << line << ", line " << y;
        }
    }
}

TEST_F(FilmRepairDamageTest, TextureKeepsOnlyTheFineStructure) {
    m_manager.Setup();
    std::vector<std::uint16_t> line(3 * m_clean.width);
    for (std::int32_t y = 0; y < 8; ++y) {
        for (std::size_t i = 0; i < line.size(); ++i) {
            // A slope in the first channel, a pattern of single pixels in the second, nothing in the third.
            line[i] = static_cast<std::uint16_t>(i % 3 == 0   ? 4000 + 10 * i
                                                 : i % 3 == 1 ? 8000 + (i + y) % 2 * 400
                                                              : 5000);
        }
        m_manager.PutLine(line.data());
    }
    // Eight by eight pixels, as many lines as were put in.
    std::array<std::uint16_t, 3 * 64> block;
    m_manager.TextureBlock(block.data(), 10, 0);
    const auto getContrast = [&](std::size_t channel) {
        std::uint16_t lowest = 65535;
        std::uint16_t highest = 0;
        for (std::size_t i = channel; i < block.size(); i += 3) {
            lowest = std::min(lowest, block[i]);
            highest = std::max(highest, block[i]);
        }
        // Texture is stored around the middle of the range, so that structure darker than its
        // surroundings fits into unsigned samples.
        EXPECT_NEAR((lowest + highest) / 2, 32768, 200);
        return highest - lowest;
    };
    // The slope rises by 30 a pixel or 210 across the block. Amplified like the pattern it would
    // come to 840.
    EXPECT_LT(getContrast(0), 300);
    // The pattern jumps by 400 from pixel to pixel and comes out four times as strong.
    EXPECT_NEAR(getContrast(1), 1600, 100);
    EXPECT_EQ(getContrast(2), 0);
}

}  // namespace
