/*
 * Labels each pixel of a band as hole or clean by comparing its three channels with the thresholds
 * from the settings.
 */
#include "engine/spare/film_repair/film_repair_hole.h"

#include "engine/pipeline/film_repair/film_repair_manager.h"

std::int32_t CFilmRepairHole::Detect(std::uint8_t* labels, std::int32_t lastLine) {
    const DefectMask mask = BeginBand(labels, lastLine);
    const auto [red, green, blue] = m_manager.GetSettings().GetHoleThresholds();
    for (std::int32_t line = mask.firstLine; line <= lastLine; ++line) {
        const std::uint16_t* pixel = m_manager.GetRingLine(line);
        std::uint8_t* const row = mask.Row(line);
        for (std::int32_t x = 0; x < m_width; ++x, pixel += 3) {
            row[x] = pixel[0] > red && pixel[1] > green && pixel[2] > blue ? kHole : kClean;
        }
    }
    // Each pixel is judged alone, so every line up to the last one is final at once.
    m_lastFinalLine = lastLine;
    return m_lastFinalLine;
}
