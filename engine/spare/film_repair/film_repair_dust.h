// The older search for dust. It compares single pixels with the columns beside them and with a ring around
// them. The manager creates CFilmRepairDust2; this one can be given to its Setup.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "engine/pipeline/film_repair/film_repair_damage.h"

class CFilmRepairDust : public CFilmRepairDamage {
public:
    CFilmRepairDust(CFilmRepairManager& manager, bool shows);

    std::int32_t GetLookAhead() const override { return kLargestRadius + 1; }
    std::int32_t GetRingLines() const override { return kLargestRadius + 2 * (m_radius + kGrowth) + 3; }
    std::int32_t Detect(std::uint8_t* mask, std::int32_t lastLine) override;
    std::int32_t GetFinishedLine() override;

private:
    // What is thicker is part of the picture.
    static constexpr std::int32_t kLargestRadius = 5;
    // How far dust may reach beyond the pixels that were found.
    static constexpr std::int32_t kGrowth = 2;

    // How much darker than the columns beside it dust is, for dark, middle and bright surroundings.
    struct Contrasts {
        std::int32_t baseLevel;
        std::array<std::int32_t, 3> factors;
    };
    Contrasts GetContrasts() const;
    void FindCandidates(const DefectMask& mask) const;
    bool HasBrightRing(const DefectMask& mask, std::int32_t x, std::int32_t line) const;
    void Grow(const DefectMask& mask, std::int32_t lastLine);

    const std::int32_t m_radius;
    std::vector<std::uint8_t> m_candidates;
};
