// How the points of hairs and scratches are linked to lines, and how these are traced onwards.

#include <algorithm>
#include <cstdlib>
#include <initializer_list>

#include "engine/pipeline/film_repair/film_repair_dust2.h"
#include "engine/pipeline/film_repair/film_repair_manager.h"

namespace {

// Bit n stands for label n: labels 1, 2 and 4 give 2 + 4 + 16 = 22.
constexpr std::uint32_t Accept(std::initializer_list<std::uint8_t> labels) {
    std::uint32_t set = 0;
    for (const std::uint8_t label : labels) {
        set |= 1u << label;
    }
    return set;
}

enum class Grid { kAny, kLine, kColumn };

struct Partner {
    std::int8_t dx;
    std::int8_t dy;
    // The labels that may stand there, as a set from Accept. Zero marks the end of a list, which
    // the unfilled entries of kPartners provide.
    std::uint32_t accepted;
    // The slack across a diagonal depends on the grid on which the point was found.
    Grid grid = Grid::kAny;
};

constexpr std::uint32_t kFalling = Accept({1, 2, 3, 4, 8});
constexpr std::uint32_t kRising = Accept({1, 2, 3, 5, 8});

// What may go on a line three pixels further, for each direction: backwards, then forwards. Labels are told
// by their numbers.
constexpr Partner kPartners[4][2][5] = {
    {{{0, -3, Accept({1, 2, 4, 5, 8})}, {-1, -3, Accept({1, 2, 4, 8})}, {1, -3, Accept({1, 2, 5, 8})}},
     {{0, 3, Accept({1, 2, 4, 5, 8})}, {-1, 3, Accept({1, 2, 5, 8})}, {1, 3, Accept({1, 2, 4, 8})}}},
    {{{-3, 0, Accept({1, 3, 4, 5, 8})}, {-3, -1, Accept({1, 3, 4, 8})}, {-3, 1, Accept({1, 3, 5, 8})}},
     {{3, 0, Accept({1, 3, 4, 5, 8})}, {3, -1, Accept({1, 3, 5, 8})}, {3, 1, Accept({1, 3, 4, 8})}}},
    {{{-3, -3, kFalling},
      {-3, -4, kFalling, Grid::kColumn},
      {-3, -2, kFalling, Grid::kColumn},
      {-4, -3, kFalling, Grid::kLine},
      {-2, -3, kFalling, Grid::kLine}},
     {{3, 3, kFalling},
      {3, 4, kFalling, Grid::kColumn},
      {3, 2, kFalling, Grid::kColumn},
      {4, 3, kFalling, Grid::kLine},
      {2, 3, kFalling, Grid::kLine}}},
    {{{3, -3, kRising},
      {3, -4, kRising, Grid::kColumn},
      {3, -2, kRising, Grid::kColumn},
      {4, -3, kRising, Grid::kLine},
      {2, -3, kRising, Grid::kLine}},
     {{-3, 3, kRising},
      {-3, 4, kRising, Grid::kColumn},
      {-3, 2, kRising, Grid::kColumn},
      {-4, 3, kRising, Grid::kLine},
      {-2, 3, kRising, Grid::kLine}}},
};

// The first match wins, so the place straight on is preferred to those beside it; null means that
// none fits. Offsets reach up to four pixels, and the caller has to stay that far from the mask's
// edges.
const Partner* FindPartner(const DefectMask& mask, const Partner (&candidates)[5], std::int32_t x,
                           std::int32_t line) {
    for (const Partner& partner : candidates) {
        if (partner.accepted == 0) break;
        if (partner.grid == Grid::kColumn && x % LinePointSearch::kGrid != 0) continue;
        if (partner.grid == Grid::kLine && line % LinePointSearch::kGrid != 0) continue;
        if (partner.accepted >> mask.At(x + partner.dx, line + partner.dy) & 1) return &partner;
    }
    return nullptr;
}

// One pixel further back along each direction.
constexpr std::int32_t kBackSteps[4][2] = {{0, -1}, {-1, 0}, {-1, -1}, {1, -1}};

}  // namespace

// Keeps a point as part of a line only when it has a partner on both sides along its direction.
// Labels change in place, so later points see the outcome of earlier ones.
void CFilmRepairDust2::LinkLinePoints(const DefectMask& mask, std::int32_t openLine) {
    constexpr std::int32_t margin = 4;
    for (std::int32_t line = std::max(mask.firstLine + margin, openLine); line <= mask.lastLine - margin;
         ++line) {
        std::uint8_t* const row = mask.Row(line);
        const std::int32_t end = m_width - margin;
        for (std::int32_t x = FindLabel(row, margin, end); x < end; x = FindLabel(row, x + 1, end)) {
            const std::uint8_t label = row[x];
            if (!IsLineLabel(label)) continue;
            const std::size_t direction = label - kVerticalLine;
            const Partner* const back = FindPartner(mask, kPartners[direction][0], x, line);
            const Partner* const ahead = back ? FindPartner(mask, kPartners[direction][1], x, line) : nullptr;
            if (!ahead) {
                // The point is not lost: a later one may still take it as its partner behind and
                // is then linked through it.
                row[x] = kIsolatedPoint;
                continue;
            }
            const Position from{x + ahead->dx, line + ahead->dy};
            const Position to{x + back->dx, line + back->dy};
            if (mask.At(to.x, to.line) == kIsolatedPoint) {
                // The partner behind had been set aside itself, so the trace begins one pixel
                // beyond it and goes on backwards from there.
                const auto [stepX, stepY] = kBackSteps[direction];
                TraceLine(mask, stepX, stepY, label, {to.x + stepX, to.line + stepY});
            }
            DrawSegment(mask, from, to, label);
        }
    }
}

void CFilmRepairDust2::DrawSegment(const DefectMask& mask, Position from, Position to, std::uint8_t label) {
    const std::int32_t dx = to.x - from.x;
    const std::int32_t dy = to.line - from.line;
    // Not zero, as the two ends lie on opposite sides of the point being linked.
    const std::int32_t extent = std::max(std::abs(dx), std::abs(dy));
    const auto locate = [&](std::int32_t start, std::int32_t delta, std::int32_t i) {
        // Rounds to the nearest pixel in whole numbers. From 10 with a delta of 2 over 6 steps,
        // step 1 gives 21 / 2 = 10 and step 2 gives (1 + 21) / 2 = 11.
        return (2 * i * delta / extent + 2 * start + 1) / 2;
    };
    for (std::int32_t i = 0; i <= extent; ++i) {
        std::uint8_t& pixel = mask.At(locate(from.x, dx, i), locate(from.line, dy, i));
        // A pixel with a higher label keeps it, so a crossing line does not break one drawn
        // before.
        if (pixel <= kIsolatedPoint) pixel = label;
    }
}

// Goes on from start one pixel at a time, as long as ContinuesLine accepts a place. Every round
// either labels a pixel that had no line label or returns, so the loop ends.
void CFilmRepairDust2::TraceLine(const DefectMask& mask, std::int32_t stepX, std::int32_t stepY,
                                 std::uint8_t label, Position start) {
    // Where to look when the line is not straight ahead.
    constexpr Position sidesteps[4][3] = {{{0, 0}, {-1, 0}, {1, 0}},
                                          {{0, 0}, {0, -1}, {0, 1}},
                                          {{0, 0}, {-1, 1}, {1, -1}},
                                          {{0, 0}, {-1, -1}, {1, 1}}};
    for (;;) {
        bool found = false;
        // Straight on is tried first, then one pixel to either side. A vertical line traced down
        // from (50, 20) and found at (49, 20) goes on at (49, 21), so the trace can follow a bent
        // hair.
        for (const auto& [dx, dy] : sidesteps[label - kVerticalLine]) {
            const Position place{start.x + dx, start.line + dy};
            // The rim or a higher label ends the whole trace, even when met on a sidestep.
            if (place.x <= 0 || place.x >= m_width - 1 || place.line <= mask.firstLine ||
                place.line >= mask.lastLine || mask.At(place.x, place.line) > kIsolatedPoint) {
                return;
            }
            const std::int32_t contrast = m_manager.DirectionalContrast(place.x, place.line, 0, label);
            if (!ContinuesLine(mask, static_cast<std::uint16_t>(contrast), place)) continue;
            mask.At(place.x, place.line) = label;
            start = {place.x + stepX, place.line + stepY};
            found = true;
            break;
        }
        if (!found) return;
    }
}
