/*
 * Turns the levels for dust and scratches into integer thresholds, on scales that differ for
 * colour negatives, and keeps the modes of repair. Reset sets the film mode before the levels,
 * because both level setters read it.
 */
#include "engine/pipeline/film_repair/film_repair_settings.h"

#include <algorithm>

void CFilmRepairSettings::Reset(std::int32_t filmType) {
    m_factor = 0.5;
    m_scratchMode = m_dustMode = m_holeMode = kRepair;
    m_show = false;
    m_smoothing = true;
    m_filmMode = filmType == 2 ? 1 : filmType;
    SetSecondLevel(0.5f);
    SetDustLevel(0.5f);
}

void CFilmRepairSettings::SetDustLevel(float level) {
    m_dustLevel = std::clamp(level, 0.0f, 1.0f);
    const double x = m_dustLevel;
    // Both branches meet at 0.1. Below it the strength falls five times as fast, to -0.4 at level
    // 0, where the threshold becomes 0.9 * 13000 = 11700 for other films.
    const double strength = x < 0.1 ? 5 * x - 0.4 : x;
    m_dustThreshold = static_cast<std::int32_t>(IsColorNegative() ? (0.5 - strength) * 6000 - 800
                                                                  : (0.5 - strength) * 13000);
}

void CFilmRepairSettings::SetSecondLevel(float level) {
    m_secondLevel = std::clamp(level, 0.0f, 1.0f);
    const double x = m_secondLevel - 0.5;
    // A higher level raises the threshold, so weaker responses pass it.
    m_secondThreshold = static_cast<std::int32_t>(IsColorNegative() ? x * 40000 - 2000 : x * 60000 - 5000);
}

void CFilmRepairSettings::SetShowMode(bool show) {
    for (std::int32_t* mode : {&m_scratchMode, &m_dustMode, &m_holeMode}) {
        if (*mode != kOff) *mode = show ? kShow : kRepair;
    }
    m_show = show;
}
