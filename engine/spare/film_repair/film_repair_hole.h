// Holes let all the light through: pixels above a threshold in every channel. The base class fills them.
#pragma once

#include "engine/pipeline/film_repair/film_repair_damage.h"

class CFilmRepairHole : public CFilmRepairDamage {
public:
    using CFilmRepairDamage::CFilmRepairDamage;

    std::int32_t GetRingLines() const override { return 1; }
    std::int32_t Detect(std::uint8_t* mask, std::int32_t lastLine) override;
};
