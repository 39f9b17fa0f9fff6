/*
 * Marks dark specks on a film scan by their contrast in channel 0. For each band, Detect opens the
 * mask, picks single pixels that are darker than the columns on both sides and than a ring around
 * them, and lets Grow widen the result and take out thick areas. The radius set at construction
 * gives the size of these comparisons and also decides how many lines at the end of a band stay
 * open.
 */
#include "engine/spare/film_repair/film_repair_dust.h"

#include <algorithm>

#include "engine/pipeline/film_repair/film_repair_manager.h"
#include "engine/pipeline/statistics/median.h"

// The radius follows the resolution up to 4: 2400 gives 3, 3000 and more give 4. Below 750 it is
// 0, and Detect then searches for nothing.
CFilmRepairDust::CFilmRepairDust(CFilmRepairManager& manager, bool shows)
    : CFilmRepairDamage(manager, shows),
      m_radius(std::min(4, static_cast<std::int32_t>(manager.GetResolution() / 750))) {}

std::int32_t CFilmRepairDust::Detect(std::uint8_t* labels, std::int32_t lastLine) {
    const DefectMask mask = BeginBand(labels, lastLine);
    if (m_radius > 0) {
        FindCandidates(mask);
        Grow(mask, lastLine - m_radius);
    }
    m_lastFinalLine = std::max(lastLine - m_radius - 2 * kGrowth, 0);
    return m_lastFinalLine;
}

std::int32_t CFilmRepairDust::GetFinishedLine() {
    m_lastFinalLine = std::max(std::min(m_lastFinalLine, m_lastRepairedLine - m_radius - kGrowth), 0);
    return m_lastFinalLine;
}

// The base level counts in steps of 256, so 170 means samples of 43520. For colour negatives the
// demanded contrast falls towards bright surroundings, otherwise it rises.
CFilmRepairDust::Contrasts CFilmRepairDust::GetContrasts() const {
    if (m_manager.GetSettings().IsColorNegative()) {
        return {static_cast<std::int32_t>(m_manager.GetResolution() * 0.025) + 72, {3500, 3000, 2500}};
    }
    return {170, {500, 2300, 5400}};
}

namespace {

// A median of five ignores up to two outliers, so a speck in the neighbouring column hardly shifts
// the reference. The line needs two readable lines on either side.
std::int32_t MedianOfColumn(const CFilmRepairManager& manager, std::int32_t x, std::int32_t line) {
    std::array<std::uint16_t, 5> samples;
    for (std::int32_t i = 0; i < 5; ++i) {
        samples[i] = manager.GetSample(x, line - 2 + i, 0);
    }
    return MedianOf5(samples);
}

}  // namespace

void CFilmRepairDust::FindCandidates(const DefectMask& mask) const {
    const Contrasts contrasts = GetContrasts();
    const std::int32_t threshold = m_manager.GetSettings().GetDustThreshold();
    const std::int32_t distance = m_radius + 1;
    for (std::int32_t line = std::max(mask.firstLine, 2); line <= mask.lastLine - 2; ++line) {
        std::vector<std::int32_t> medians(m_width);
        for (std::int32_t x = 0; x < m_width; ++x) {
            medians[x] = MedianOfColumn(m_manager, x, line);
        }
        std::uint8_t* const row = mask.Row(line);
        for (std::int32_t x = distance; x < m_width - distance; ++x) {
            const std::int32_t surroundings = (medians[x - distance] + medians[x + distance]) / 2;
            const std::int32_t level = surroundings / 256;
            const std::size_t range = level < contrasts.baseLevel               ? 0
                                      : level < (contrasts.baseLevel + 255) / 2 ? 1
                                                                                : 2;
            // Surroundings of 51200 are level 200; with a base of 170 that is below 212, so the
            // factor is 2300, and at threshold 0 the pixel must be under 48900. The floor of 0
            // keeps a very negative threshold from accepting pixels brighter than their
            // surroundings.
            const std::int32_t contrast = std::max(contrasts.factors[range] + threshold, 0);
            if (surroundings - m_manager.GetSample(x, line, 0) > contrast && HasBrightRing(mask, x, line)) {
                row[x] = kDust;
            }
        }
    }
}

// Three pixels in a row on one side of the ring have to be clearly brighter, and the three opposite ones too.
bool CFilmRepairDust::HasBrightRing(const DefectMask& mask, std::int32_t x, std::int32_t line) const {
    constexpr std::int32_t ring[8][2] = {{-1, -1}, {0, -1}, {1, -1}, {1, 0},
                                         {1, 1},   {0, 1},  {-1, 1}, {-1, 0}};
    if (!mask.Contains(x - m_radius, line - m_radius) || !mask.Contains(x + m_radius, line + m_radius))
        return false;
    std::int32_t samples[8];
    for (std::int32_t i = 0; i < 8; ++i) {
        samples[i] = m_manager.GetSample(x + m_radius * ring[i][0], line + m_radius * ring[i][1], 0);
    }
    // The limit applies to a sum of three: around a centre of 10000 they must exceed 36000, or
    // 12000 on average.
    const double limit = 3 * 1.2 * m_manager.GetSample(x, line, 0);
    const auto isBright = [&](std::int32_t first) {
        return samples[first % 8] + samples[(first + 1) % 8] + samples[(first + 2) % 8] > limit;
    };
    for (std::int32_t i = 0; i < 4; ++i) {
        if (isBright(i) && isBright(i + 4)) return true;
    }
    return false;
}

// Dust has soft edges, which are taken along. Then what is too thick for dust loses its labels.
void CFilmRepairDust::Grow(const DefectMask& mask, std::int32_t lastLine) {
    // Growth reads a copy; in the mask itself, fresh labels would be found again and spread on.
    m_candidates.assign(mask.labels, mask.labels + mask.GetPixelCount());
    const DefectMask candidates = MakeMask(m_candidates.data(), mask.firstLine, mask.lastLine);
    for (std::int32_t line = mask.firstLine; line <= lastLine; ++line) {
        const std::uint8_t* const row = candidates.Row(line);
        for (std::int32_t x = FindLabel(row, 0, m_width); x < m_width; x = FindLabel(row, x + 1, m_width)) {
            for (std::int32_t dy = -kGrowth; dy <= kGrowth; ++dy) {
                for (std::int32_t dx = -kGrowth; dx <= kGrowth; ++dx) {
                    if (mask.Contains(x + dx, line + dy)) mask.At(x + dx, line + dy) = kDust;
                }
            }
        }
    }
    // The size is unchanged, so the buffer stays in place and candidates now shows the grown
    // labels. Measuring on this copy keeps labels cleared here from making their neighbours look
    // thinner.
    m_candidates.assign(mask.labels, mask.labels + mask.GetPixelCount());
    for (std::int32_t line = mask.firstLine; line <= mask.lastLine; ++line) {
        std::uint8_t* const row = mask.Row(line);
        for (std::int32_t x = FindLabel(row, 0, m_width); x < m_width; x = FindLabel(row, x + 1, m_width)) {
            if (DistanceToClean(candidates, x, line) > kLargestRadius) row[x] = kClean;
        }
    }
}
