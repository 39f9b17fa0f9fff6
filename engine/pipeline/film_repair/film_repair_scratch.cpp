/*
 * Turns seeds of thin dark lines into labelled scratches, band by band, and paints them over.
 * Detect first takes up the labels carried over from the band before, then traces the seeds that
 * are still unlabelled, and last widens the labelled lines to the dark pixels around them. Repair
 * works on these labels: it draws colours across each line pixel it can bridge, marks what it has
 * written as done, and fills the rest from the direct neighbours. Two label buffers change places
 * at each Detect, so bands have to come in order from top to bottom.
 */
#include "engine/pipeline/film_repair/film_repair_scratch.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

#include "engine/pipeline/film_repair/cubic_fit.h"
#include "engine/pipeline/film_repair/film_repair_manager.h"

namespace {

constexpr double kInchesPerMillimetre = 0.03937007874015748;

}  // namespace

// With a factor of 1 and a resolution of 4000 the shortest path is 157.48 + 1, cut to 158 points,
// the grid spacing 11, the widening radius 2 and the buffer 22 lines high. Below 1500 the radius
// is 0 and nothing is widened. m_bufferHeight is computed from m_wideningRadius, which must stay
// declared before it.
CFilmRepairScratch::CFilmRepairScratch(CFilmRepairManager& manager, bool shows)
    : CFilmRepairDamage(manager, shows),
      m_minimumPathLength(static_cast<std::int32_t>(
          manager.GetSettings().GetFactor() * manager.GetResolution() * kInchesPerMillimetre + 1)),
      m_gridSpacing(std::min(16, static_cast<std::int32_t>(manager.GetResolution() / 350))),
      m_wideningRadius(static_cast<std::int32_t>(manager.GetResolution() / 1500)),
      m_bufferHeight(m_wideningRadius + 20) {}

std::int32_t CFilmRepairScratch::Detect(std::uint8_t* labels, std::int32_t lastLine) {
    for (LabelBuffer* buffer : {&m_current, &m_carried}) {
        buffer->labels.resize(std::size_t(m_bufferHeight) * m_width);
    }
    // What LabelPath stored during the last band is now read as carried labels, and the buffer
    // cleared in the last call takes the new ones.
    std::swap(m_current, m_carried);
    const bool continues = m_lastFinalLine > 0;
    const DefectMask mask = BeginBand(labels, lastLine);
    // With a radius of 2 and a last line of 1000 the buffer covers 995 to 1016: from three lines
    // above the last final line to 16 lines below the band, where paths may already have run.
    m_current.firstLine = lastLine - m_wideningRadius - 3;
    if (continues) CarryOver(mask);
    // Has to wait until CarryOver has read the labels, and has to happen before the next swap
    // makes this the buffer to write to.
    std::fill(m_carried.labels.begin(), m_carried.labels.end(), std::uint8_t{kClean});
    TraceSeeds(mask);
    Widen(mask);
    // Widening reaches up by the radius, so lines in the next band can still add labels to the
    // last lines of this one.
    m_lastFinalLine = lastLine - m_wideningRadius;
    return m_lastFinalLine;
}

// --- Widening ---

void CFilmRepairScratch::Widen(const DefectMask& mask) const {
    if (m_wideningRadius == 0) return;
    for (std::int32_t y = mask.firstLine; y <= mask.lastLine; ++y) {
        const std::uint8_t* const row = mask.Row(y);
        for (std::int32_t x = FindLabel(row, 0, m_width); x < m_width; x = FindLabel(row, x + 1, m_width)) {
            if (IsLineLabel(row[x])) WidenPixel(mask, {x, y});
        }
    }
}

void CFilmRepairScratch::WidenPixel(const DefectMask& mask, Point centre) const {
    const std::int32_t radius = m_wideningRadius;
    const std::int32_t diagonal = static_cast<std::int32_t>(radius / std::sqrt(2.0)) + 1;
    const std::int32_t value = m_manager.GetSample(centre.x, centre.y, 0);
    const std::int32_t darkLimit = 4 * value / 3;
    const std::uint8_t label = mask.At(centre.x, centre.y);

    // From the centre to the first side; the second one is opposite.
    const Point toSide = label == kVerticalLine     ? Point{-radius - 1, 0}
                         : label == kHorizontalLine ? Point{0, -radius - 1}
                         : label == kFallingLine    ? Point{-diagonal, diagonal}
                                                    : Point{-diagonal, -diagonal};
    const auto getLimit = [&](std::int32_t side) {
        const auto [x, y] = centre + side * toSide;
        // A limit of 0 shuts this side off, since no sample is below it. Otherwise the limit lies
        // halfway between the centre and the side.
        if (!mask.Contains(x, y) || IsScratchLabel(mask.At(x, y))) return 0;
        return (m_manager.GetSample(x, y, 0) + value) / 2;
    };
    const std::int32_t limits[2] = {getLimit(1), getLimit(-1)};
    const auto isOnSide = [&](std::int32_t dx, std::int32_t dy, std::int32_t side) {
        return (toSide.x == 0 || dx * toSide.x * side > 0) && (toSide.y == 0 || dy * toSide.y * side > 0);
    };
    for (std::int32_t dy = -radius; dy <= radius; ++dy) {
        for (std::int32_t dx = -radius; dx <= radius; ++dx) {
            const std::int32_t x = centre.x + dx;
            const std::int32_t y = centre.y + dy;
            if ((dx == 0 && dy == 0) || dx * dx + dy * dy > radius * radius || !mask.Contains(x, y)) continue;
            // A line label overwritten with kScratchBody would lose the direction that BridgePixel
            // needs.
            if (IsScratchLabel(mask.At(x, y))) continue;
            const std::int32_t sample = m_manager.GetSample(x, y, 0);
            // With a centre of 3000 a sample below 4000 is taken anywhere in the circle. If one
            // side has 9000, its limit is 6000, so 5000 is taken there too.
            if (sample < darkLimit || (isOnSide(dx, dy, 1) && sample < limits[0]) ||
                (isOnSide(dx, dy, -1) && sample < limits[1])) {
                mask.At(x, y) = kScratchBody;
            }
        }
    }
}

// --- Repair ---

void CFilmRepairScratch::Repair(std::uint8_t* labels, std::int32_t lastLine) {
    const DefectMask mask = MakeMask(labels, GetFirstUnrepairedLine(), lastLine);
    ClearDone(mask);
    // Pixels refused because of another scratch get one more try; what is still not done is left
    // to FillFromNeighbors.
    if (!BridgeScratches(mask)) BridgeScratches(mask);
    FillFromNeighbors(mask);
    m_lastRepairedLine = lastLine - kRepairLag;
}

bool CFilmRepairScratch::BridgeScratches(const DefectMask& mask) {
    bool complete = true;
    for (std::int32_t y = mask.firstLine; y <= mask.lastLine; ++y) {
        const std::uint8_t* const row = mask.Row(y);
        for (std::int32_t x = FindLabel(row, 0, m_width); x < m_width; x = FindLabel(row, x + 1, m_width)) {
            if (IsLineLabel(row[x]) && !IsDone(mask, x, y) && !BridgePixel(mask, {x, y})) complete = false;
        }
    }
    return complete;
}

// Draws a straight line of colour across the scratch. False when another scratch is in the way.
bool CFilmRepairScratch::BridgePixel(const DefectMask& mask, Point pixel) {
    constexpr std::int32_t widest = 15;
    constexpr Point across[4] = {{1, 0}, {0, 1}, {-1, 1}, {1, 1}};
    const Point step = across[mask.At(pixel.x, pixel.y) - kVerticalLine];
    const auto at = [&](std::int32_t k) { return pixel + k * step; };
    const auto contains = [&](std::int32_t k) { return mask.Contains(at(k).x, at(k).y); };
    const auto isScratch = [&](std::int32_t k) {
        return contains(k) && IsScratchLabel(mask.At(at(k).x, at(k).y));
    };
    std::int32_t before = 0;
    std::int32_t after = 1;
    while (isScratch(before)) {
        --before;
    }
    while (isScratch(after)) {
        ++after;
    }
    // These pixels are not tried again but left to FillFromNeighbors: the scratch lies too near
    // the edge of the band or is more than 13 pixels wide. Ends at -3 and 4 enclose six pixels, -2
    // to 3.
    if (!contains(before - 1) || !contains(after + 1) || after - before >= widest) return true;
    if (isScratch(before - 1) || isScratch(after + 1)) return false;

    const CubicSet bridge =
        FitLine(before, GetColorAround(mask, at(before)), after, GetColorAround(mask, at(after)));
    for (std::int32_t k = before + 1; k < after; ++k) {
        const auto [red, green, blue] = EvaluateCubic(k, bridge);
        m_manager.SetPixel(at(k).x, at(k).y, red, green, blue);
        SetDone(mask, at(k).x, at(k).y);
    }
    return true;
}

// The mean of a pixel and its clean neighbours.
std::array<std::uint16_t, 3> CFilmRepairScratch::GetColorAround(const DefectMask& mask, Point place) const {
    std::int32_t sums[3] = {};
    std::int32_t count = 0;
    for (const Point& offset : {Point{0, 0}, Point{0, -1}, Point{-1, 0}, Point{1, 0}, Point{0, 1}}) {
        const auto [x, y] = place + offset;
        const bool isNeighbor = offset != Point{0, 0};
        // The place itself is counted whatever its label, so the count is at least 1 and the
        // division below is defined.
        if (isNeighbor && (!mask.Contains(x, y) || mask.At(x, y) != kClean)) continue;
        const std::uint16_t* const sample = m_manager.GetPixel(x, y);
        for (std::int32_t channel = 0; channel < 3; ++channel) {
            sums[channel] += sample[channel];
        }
        ++count;
    }
    RepairPixel color;
    for (std::size_t channel = 0; channel < 3; ++channel) {
        color[channel] = static_cast<std::uint16_t>(sums[channel] / count);
    }
    return color;
}

void CFilmRepairScratch::FillFromNeighbors(const DefectMask& mask) {
    for (std::int32_t y = mask.firstLine; y <= mask.lastLine; ++y) {
        const std::uint8_t* const row = mask.Row(y);
        for (std::int32_t x = FindLabel(row, 0, m_width); x < m_width; x = FindLabel(row, x + 1, m_width)) {
            if (!IsScratchLabel(row[x]) || IsDone(mask, x, y)) continue;
            std::int32_t sums[3] = {};
            std::int32_t count = 0;
            for (const auto& [dx, dy] : {Point{0, -1}, Point{-1, 0}, Point{1, 0}, Point{0, 1}}) {
                if (!mask.Contains(x + dx, y + dy)) continue;
                // Neighbours are taken whatever their label. Those above and to the left may have
                // been filled earlier in this same pass, so colour spreads down and to the right
                // through wide places.
                const std::uint16_t* const pixel = m_manager.GetPixel(x + dx, y + dy);
                for (std::int32_t channel = 0; channel < 3; ++channel) {
                    sums[channel] += pixel[channel];
                }
                ++count;
            }
            if (count > 0) m_manager.SetPixel(x, y, sums[0] / count, sums[1] / count, sums[2] / count);
        }
    }
}
