// The single passes of the dust repair, on small hand-made pictures.
#include "engine/pipeline/film_repair/film_repair_dust2.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <string>

#include "engine/pipeline/film_repair/film_repair_manager.h"

namespace {

constexpr std::int32_t kWidth = 64;
constexpr std::int32_t kLines = 40;

class FilmRepairDust2Test : public testing::Test {
protected:
    using Levels = std::function<std::int32_t(std::int32_t x, std::int32_t line)>;

    // The window is 9 x 9 pixels.
    void Detect(float dustLevel, bool findsLines, const Levels& levelAt) {
        m_manager.SetWidth(kWidth);
        m_manager.SetResolution(1800);
        m_manager.GetSettings().SetDustLevel(dustLevel);
        m_manager.GetSettings().SetSecondLevel(findsLines ? 0.5f : 0.0f);
        ASSERT_EQ(m_manager.Setup(), CFilmRepairManager::kOK);
        std::vector<std::uint16_t> line(3 * kWidth);
        for (std::int32_t y = 0; y < kLines; ++y) {
            for (std::size_t i = 0; i < line.size(); ++i) {
                line[i] = static_cast<std::uint16_t>(levelAt(static_cast<std::int32_t>(i / 3), y));
            }
            ASSERT_EQ(m_manager.PutLine(line.data()), CFilmRepairManager::kOK);
        }
        m_dust.emplace(m_manager, false);
        m_dust->Detect(m_labels.data(), kLines - 1);
    }
    std::string LabelsOf(std::int32_t line, std::int32_t first, std::int32_t count) const {
        std::string digits;
        for (std::int32_t x = first; x < first + count; ++x) {
            digits += static_cast<char>('0' + m_labels[line * kWidth + x]);
        }
        return digits;
    }

    static std::int32_t Grain(std::int32_t x, std::int32_t line) { return 29950 + (x + line) % 2 * 100; }

    CFilmRepairManager m_manager{16, 1.0};
    std::optional<CFilmRepairDust2> m_dust;
    std::vector<std::uint8_t> m_labels = std::vector<std::uint8_t>(kWidth * kLines);
};

TEST_F(FilmRepairDust2Test, LabelsHalosAndClosesGaps) {
    Detect(0.5f, false, [](std::int32_t x, std::int32_t line) {
        if (line == 20 && x == 21) return 29000;
        const bool isDust = (line == 20 && (x == 20 || x == 39 || x == 41)) || (line == 19 && x == 40);
        return isDust ? 5000 : Grain(x, line);
    });
    // Beside a speck only what is dark itself belongs to it; between three specks, anything does.
    EXPECT_EQ(LabelsOf(20, 18, 6), "008900");
    EXPECT_EQ(LabelsOf(20, 38, 5), "08980");
    EXPECT_EQ(LabelsOf(21, 38, 5), "00000");
}

// The search finds only the darker row of a hair that is two pixels thick.
TEST_F(FilmRepairDust2Test, ExtendsALineToItsFullWidth) {
    Detect(0.2f, true, [](std::int32_t x, std::int32_t line) {
        return Grain(x, line) - (line == 20 ? 4000 : line == 21 ? 3500 : 0);
    });
    EXPECT_EQ(LabelsOf(19, 20, 12), "000000000000");
    EXPECT_EQ(LabelsOf(20, 20, 12), "333333333333");
    EXPECT_EQ(LabelsOf(21, 20, 12), "333333333333");
    EXPECT_EQ(LabelsOf(22, 20, 12), "000000000000");
}

TEST_F(FilmRepairDust2Test, BridgesWithGrainAndFillsWhatCannotBeBridged) {
    Detect(0.5f, false, [](std::int32_t x, std::int32_t line) {
        return (x >= 10 && x <= 12) || x + line == 0 ? 100 : 8000 + line % 2 * 300;
    });
    std::ranges::fill(m_labels, kClean);
    for (std::int32_t line = 0; line < kLines; ++line) {
        std::fill_n(&m_labels[line * kWidth + 10], 3, kVerticalLine);
    }
    m_labels[0] = kVerticalLine;
    m_dust->Repair(m_labels.data(), 30);
    // The lines above lie 200 below and above the mean of three lines in turn.
    EXPECT_EQ(m_manager.GetSample(10, 20, 1), 7800);
    EXPECT_EQ(m_manager.GetSample(11, 20, 1), 8200);
    EXPECT_EQ(m_manager.GetSample(12, 20, 1), 7800);
    // The corner has no clean pixel on its left or above it.
    EXPECT_EQ(m_manager.GetSample(0, 0, 1), 8150);
}

TEST_F(FilmRepairDust2Test, TakesTheTwoBrightestNeighbours) {
    Detect(0.5f, false, Grain);
    std::ranges::fill(m_labels, kClean);
    m_labels[20 * kWidth + 20] = kDust;
    m_manager.SetPixel(20, 19, 1000, 1000, 1000);
    m_manager.SetPixel(20, 21, 3001, 1, 5);
    m_manager.SetPixel(19, 20, 2001, 10, 20);
    m_manager.SetPixel(21, 20, 0, 0, 2500);
    m_dust->Repair(m_labels.data(), 30);
    const std::uint16_t* const pixel = m_manager.GetPixel(20, 20);
    EXPECT_EQ(std::vector<int>(pixel, pixel + 3), (std::vector<int>{2000, 500, 502}));
}

// The levels change along the lines only, and not evenly, so that the two ways across give other colours.
TEST_F(FilmRepairDust2Test, BridgesTheShorterWay) {
    const auto level = [](std::int32_t x) { return 1000 + 40 * std::min(x, 30) * std::min(x, 30); };
    Detect(0.5f, false, [&](std::int32_t x, std::int32_t) { return level(x); });
    std::ranges::fill(m_labels, kClean);
    for (std::int32_t line = 18; line <= 20; ++line) {
        std::fill_n(&m_labels[line * kWidth + 8], 5, kDust);
        std::fill_n(&m_labels[line * kWidth + 20], 3, kDust);
    }
    m_dust->Repair(m_labels.data(), 30);
    EXPECT_EQ(m_manager.GetSample(10, 19, 1), level(10));
    // Both ways are the same: across. The corner has clean neighbours of its own.
    EXPECT_EQ(m_manager.GetSample(21, 19, 1), (level(19) + level(23)) / 2);
    EXPECT_EQ(m_manager.GetSample(20, 18, 1), (level(19) + level(20)) / 2);
}

TEST_F(FilmRepairDust2Test, TakesGrainOnlyFromSeveralLines) {
    Detect(0.5f, false, [](std::int32_t, std::int32_t line) { return line == 1 ? 10900 : 10000; });
    std::ranges::fill(m_labels, kClean);
    m_labels[2 * kWidth + 20] = kVerticalLine;
    m_labels[3 * kWidth + 30] = kVerticalLine;
    m_dust->Repair(m_labels.data(), 30);
    EXPECT_EQ(m_manager.GetSample(20, 2, 1), 10000);
    // The second line above is 600 brighter than the mean of itself and its neighbours.
    EXPECT_EQ(m_manager.GetSample(30, 3, 1), 10600);
}

}  // namespace
