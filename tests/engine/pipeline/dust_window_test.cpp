/*
 * Compares the labels of DustWindow with a slow reference. IsDust adds up the whole window anew
 * for each pixel, while one DustWindow object goes down line by line and is then set back for a
 * second band, so that sums carried on wrongly would show as differing labels. Both read the same
 * random lines, which the fixture puts into the manager.
 */
#include "engine/pipeline/film_repair/dust_window.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "engine/pipeline/film_repair/defect_mask.h"
#include "engine/pipeline/film_repair/film_repair_manager.h"

namespace {

constexpr std::int32_t kWidth = 61;
constexpr std::int32_t kLines = 60;

// The rule for one pixel with all sums made anew.
bool IsDust(const CFilmRepairManager& manager, std::int32_t x, std::int32_t line, std::int32_t radius,
            double k) {
    const std::int32_t side = 2 * radius + 1;
    std::int32_t shift = 0;
    // Finds the smallest power of two that reaches the side: a shift of 2 for a side of 3, 4 for
    // 9, 6 for 37. Samples lose that many low bits before they are summed.
    while (1 << shift < side) {
        ++shift;
    }
    const double count = side * side;
    for (std::int32_t channel = 0; channel < 3; ++channel) {
        double sum = 0;
        double squares = 0;
        for (std::int32_t y = line - radius; y <= line + radius; ++y) {
            for (std::int32_t i = x - radius; i <= x + radius; ++i) {
                const double value = manager.GetSample(i, y, channel) >> shift;
                sum += value;
                squares += value * value;
            }
        }
        const double value = manager.GetSample(x, line, channel) >> shift;
        const double mean = sum / count;
        // Cut to a whole number before it is squared, so a distance of 3.9 counts as 3.
        const double distance = std::trunc(mean - value);
        // The variance, with count - 1 as divisor, times k squared. Comparing squares needs no
        // root.
        const double limit = (squares - sum * sum / count) * k * k / (count - 1);
        // One channel that is not dark enough is enough to clear the pixel. In a flat window the
        // value equals the mean, so nothing there is dust.
        if (!(value < mean && distance * distance > limit)) return false;
    }
    return true;
}

class DustWindowTest : public testing::TestWithParam<std::int32_t> {
protected:
    DustWindowTest() {
        m_manager.SetWidth(kWidth);
        m_manager.SetResolution(8000);
        m_manager.ResetSettings();
        m_manager.Setup();
        // From flat to full contrast, so that every part of the range is used.
        std::mt19937 random(5);
        std::vector<std::uint16_t> line(3 * kWidth);
        for (std::int32_t y = 0; y < kLines; ++y) {
            for (std::int32_t x = 0; x < kWidth; ++x) {
                // The leading 1 keeps the modulo below from dividing by zero where x or y is 0.
                // The largest contrast is 62869, so a sample cannot fall below zero.
                const std::int32_t contrast = 1 + 65000 * x / kWidth * y / kLines;
                const std::int32_t light = static_cast<std::int32_t>(random() % contrast);
                for (std::int32_t channel = 0; channel < 3; ++channel) {
                    const std::int32_t own = static_cast<std::int32_t>(random() % (contrast / 4 + 1));
                    line[3 * x + channel] = static_cast<std::uint16_t>(std::min(65535, 65535 - light + own));
                }
            }
            m_manager.PutLine(line.data());
        }
    }

    CFilmRepairManager m_manager{16, 1.0};
};

TEST_P(DustWindowTest, FindsWhatIsDarkAgainstItsWindow) {
    const std::int32_t radius = GetParam();
    constexpr double deviations = 1.2;
    DustWindow window(m_manager, kWidth, radius);
    window.SetThreshold(deviations);
    std::int32_t found = 0;
    const auto compareLines = [&](std::int32_t first, std::int32_t last) {
        // MoveTo gets the line before the first one wanted, because LabelNextLine steps on by one.
        window.MoveTo(first - 1);
        for (std::int32_t line = first; line <= last; ++line) {
            std::vector<std::uint8_t> labels(kWidth);
            window.LabelNextLine(labels.data());
            for (std::int32_t x = 0; x < kWidth; ++x) {
                const bool isDust =
                    x >= radius && x < kWidth - radius && IsDust(m_manager, x, line, radius, deviations);
                ASSERT_EQ(labels[x], isDust ? kDust : kClean) << x << ", " << line;
                found += isDust;
            }
        }
    };
    // The last line whose window still ends inside the picture, 41 for a radius of 18.
    const std::int32_t last = kLines - 1 - radius;
    compareLines(radius + 1, last - 4);
    // The next band begins three lines earlier than the last one ended.
    compareLines(last - 6, last);
    // Without some dust the comparison would also pass for a window that labels everything clean.
    EXPECT_GT(found, 5);
}

// The sides are 3, 5, 9, 19 and 37, and each gives a different shift, from 2 to 6.
INSTANTIATE_TEST_SUITE_P(Radii, DustWindowTest, testing::Values(1, 2, 4, 9, 18));

}  // namespace
