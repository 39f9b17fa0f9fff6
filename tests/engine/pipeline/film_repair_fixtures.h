// What the tests of the film repair share: pictures with damage, and small ones whose pixels are labelled by
// hand.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>

#include "engine/pipeline/film_repair/film_repair_damage.h"
#include "engine/pipeline/film_repair/film_repair_manager.h"
#include "tests/engine/pipeline/damaged_picture.h"

// Sends a picture through a manager that has these objects.
template <class... Damages>
Picture Repair(CFilmRepairManager& manager, const Picture& picture) {
    CFilmRepairManager::DamageList damages;
    (damages.push_back(std::make_unique<Damages>(manager, manager.GetSettings().GetShowMode())), ...);
    // The list is handed over here, so the objects are built first. They receive the show mode as
    // they are built, which is why a test has to change its settings before calling this function.
    EXPECT_EQ(manager.Setup(std::move(damages)), CFilmRepairManager::kOK);
    Picture repaired = picture;
    std::int32_t got = 0;
    const auto takeLines = [&] {
        // The row bound is tested first, so no line is requested beyond the picture. When no line
        // is ready, got stays as it is and the same row is tried again after the next line is put.
        while (got < picture.height && manager.GetLine(repaired.Line(got)) == CFilmRepairManager::kOK) {
            ++got;
        }
    };
    for (std::int32_t y = 0; y < picture.height; ++y) {
        EXPECT_EQ(manager.PutLine(picture.Line(y)), CFilmRepairManager::kOK);
        takeLines();
    }
    manager.SetInputFinished();
    takeLines();
    // The result began as a copy of the damaged picture, so a line that never came out would look
    // like one that was not repaired. The count tells the two apart.
    EXPECT_EQ(got, picture.height);
    return repaired;
}

// The worst channel decides: differences of 10, 40 and 5 give 40.
inline double GetError(const Picture& picture, const Picture& clean, std::int32_t x, std::int32_t y) {
    double error = 0;
    for (std::int32_t channel = 0; channel < 3; ++channel) {
        error = std::max(error,
                         std::abs(double(picture.Line(y)[3 * x + channel]) - clean.Line(y)[3 * x + channel]));
    }
    return error;
}

class FilmRepairDamageTest : public testing::Test {
protected:
    // With smoothing off, differences from m_clean come from the repair of the damage and not from
    // a filter that also works on sound pixels.
    FilmRepairDamageTest() {
        m_manager.SetWidth(m_clean.width);
        m_manager.SetResolution(4000);
        m_manager.ResetSettings();
        m_manager.GetSettings().SetSmoothing(false);
    }

    const Picture m_clean = MakeGrainyPicture(300, 400, 100);
    CFilmRepairManager m_manager{14, 1.0};
};

class FilmRepairValuesTest : public testing::Test {
protected:
    static constexpr std::int32_t kWidth = 64;
    using Place = std::function<std::int32_t(std::int32_t x, std::int32_t line)>;

    // All three channels get the same level, so At can do with one of them. No line is taken out
    // here, so the manager needs room for all of them at once. A failed assertion leaves this
    // method but not the test that called it.
    void Put(std::int32_t lines, const Place& levelAt) {
        std::vector<std::uint16_t> line(3 * kWidth);
        for (std::int32_t y = 0; y < lines; ++y) {
            for (std::int32_t i = 0; i < 3 * kWidth; ++i) {
                line[i] = static_cast<std::uint16_t>(levelAt(i / 3, y));
            }
            ASSERT_EQ(m_manager.PutLine(line.data()), CFilmRepairManager::kOK);
        }
    }
    // The object repairs a picture of 40 lines that has these labels.
    template <class Damage>
    void Repair(const Place& levelAt, const Place& labelAt) {
        constexpr std::int32_t lines = 40;
        m_manager.SetWidth(kWidth);
        m_manager.SetResolution(4000);
        ASSERT_EQ(m_manager.Setup(), CFilmRepairManager::kOK);
        Put(lines, levelAt);
        std::vector<std::uint8_t> labels;
        for (std::int32_t i = 0; i < kWidth * lines; ++i) {
            labels.push_back(static_cast<std::uint8_t>(labelAt(i % kWidth, i / kWidth)));
        }
        // The labels come from the test and no detection runs. The repair changes the lines held
        // by the manager, which is where At reads them.
        Damage(m_manager, false).Repair(labels.data(), lines - 1);
    }
    std::int32_t At(std::int32_t x, std::int32_t line) const { return m_manager.GetSample(x, line, 1); }

    CFilmRepairManager m_manager{16, 1.0};
};
