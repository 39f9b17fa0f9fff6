/*
 * Turns the scan's resolution into the lengths and distances, in pixels, that the scratch search
 * is set up with.
 */
#include "engine/pipeline/film_repair_scratch.h"

#include <algorithm>

#include "engine/pipeline/film_repair_manager.h"

namespace {
constexpr double kInchesPerMillimetre = 0.03937007874015748;
}

// At 4000 pixels per inch and a factor of 1, the path length is 157.48 + 1, cut to 158, the grid
// spacing 11, the widening radius 2 and the buffer height 22.
CFilmRepairScratch::CFilmRepairScratch(CFilmRepairManager& manager, bool shows)
    : CFilmRepairDamage(manager, shows),
      m_minimumPathLength(static_cast<std::int32_t>(
          manager.GetSettings().GetFactor() * manager.GetResolution() * kInchesPerMillimetre + 1)),
      m_gridSpacing(std::min(16, static_cast<std::int32_t>(manager.GetResolution() / 350))),
      m_wideningRadius(static_cast<std::int32_t>(manager.GetResolution() / 1500)),
      m_bufferHeight(m_wideningRadius + 20) {}
void CFilmRepairScratch::ExamineLine(std::int32_t line) {}
std::int32_t CFilmRepairScratch::Detect(std::uint8_t* mask, std::int32_t lastLine) {
    return 0;
}
void CFilmRepairScratch::Repair(std::uint8_t* mask, std::int32_t lastLine) {}
