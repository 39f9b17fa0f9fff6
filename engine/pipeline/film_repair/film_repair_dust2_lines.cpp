// The search for hairs and scratches that are too faint for the search for dust: points where a line through
// them is dark, links between such points, and lines traced onwards.

#include <algorithm>
#include <cstdlib>
#include <initializer_list>

#include "engine/imagemodel/hot_loop.h"
#include "engine/pipeline/film_repair/film_repair_dust2.h"
#include "engine/pipeline/film_repair/film_repair_manager.h"

namespace {

// Lines are looked for along every third line and down every third column.
constexpr std::int32_t kGrid = 3;
// More than two samples of the window, which have at most 12 bits where lines are looked for.
constexpr std::uint16_t kNever = 1 << 14;

}  // namespace

void CFilmRepairDust2::PrepareLineSearch() {
    for (auto& samples : m_search.samples) {
        samples.resize(m_width);
    }
    m_search.contrasts.resize(m_width);
    m_search.directions.resize(m_width);
    m_search.strengths.resize(m_width);
    m_search.horizontalPenalty.resize(m_width);
    for (std::int32_t x = 0; x < m_width; ++x) {
        m_search.horizontalPenalty[x] = x % kGrid == 0 ? std::uint16_t{0} : kNever;
    }
    m_search.columnPeaks.resize(m_width / kGrid + 1);
}

// --- Points ---

namespace {

// For each pixel the direction in which it and its two neighbours are darkest, and their contrast: their sum
// less a third of the six others'. It grows with the sum of the two, so that only these need to be compared.
HOT_LOOP void FindDirections(const std::vector<std::uint16_t> (&samples)[3],
                             const std::uint16_t* __restrict horizontalPenalty, std::uint16_t verticalPenalty,
                             std::uint16_t* __restrict contrasts, std::uint16_t* __restrict directions,
                             std::int32_t end) {
    const std::uint16_t* __restrict above = samples[0].data();
    const std::uint16_t* __restrict middle = samples[1].data();
    const std::uint16_t* __restrict below = samples[2].data();
    for (std::int32_t x = 1; x < end; ++x) {
        const std::uint16_t vertical = above[x] + below[x];
        const std::uint16_t horizontal = middle[x - 1] + middle[x + 1];
        const std::uint16_t falling = above[x - 1] + below[x + 1];
        const std::uint16_t rising = above[x + 1] + below[x - 1];
        const std::uint16_t all = vertical + horizontal + falling + rising;
        std::uint16_t darkest = vertical + verticalPenalty;
        std::uint16_t direction = kVerticalLine;
        const auto consider = [&](std::uint16_t pair, std::uint16_t label) {
            direction = pair < darkest ? label : direction;
            darkest = std::min(pair, darkest);
        };
        consider(horizontal + horizontalPenalty[x], kHorizontalLine);
        consider(falling, kFallingLine);
        consider(rising, kRisingLine);
        const std::uint16_t along = middle[x] + darkest;
        const std::uint16_t others = static_cast<std::uint16_t>(all - darkest) / 3;
        contrasts[x] = along > others ? along - others : 0;
        directions[x] = direction;
    }
}

// How far below the window's mean a contrast lies, squared; 0 when that is no line.
HOT_LOOP void FindStrengths(const std::uint16_t* __restrict contrasts, const std::int32_t* __restrict sums,
                            const float* __restrict limits, const std::uint8_t* __restrict labels,
                            std::int32_t* __restrict strengths, std::int32_t first, std::int32_t end,
                            std::int32_t offset, std::int32_t pixels) {
    const float share = 1.0f / static_cast<float>(pixels);
    for (std::int32_t x = first; x < end; ++x) {
        const std::int32_t darker = sums[x] - (contrasts[x] - offset) * pixels;
        const std::int32_t distance = static_cast<std::int32_t>((static_cast<float>(darker) + 0.5f) * share);
        const float strength = static_cast<float>(distance * distance);
        const bool isLine = (darker > 0) & (strength > limits[x]) & (labels[x] == kClean);
        strengths[x] = isLine ? distance * distance : 0;
    }
}

}  // namespace

void CFilmRepairDust2::FindResponses(const DefectMask& mask, std::int32_t line) {
    auto& [above, middle, below] = m_search.samples;
    if (line == m_search.line + 1) {
        above.swap(middle);
        middle.swap(below);
    } else {
        m_window.CopyFirstChannel(line - 1, above.data());
        m_window.CopyFirstChannel(line, middle.data());
    }
    m_window.CopyFirstChannel(line + 1, below.data());
    m_search.line = line;
    FindDirections(m_search.samples, m_search.horizontalPenalty.data(),
                   line % kGrid == 0 ? std::uint16_t{0} : kNever, m_search.contrasts.data(),
                   m_search.directions.data(), m_width - 1);
    FindStrengths(m_search.contrasts.data(), m_window.GetSums(), m_window.GetLimits(), mask.Row(line),
                  m_search.strengths.data(), m_radius, m_width - m_radius, m_window.GetOffset(),
                  m_window.GetSide() * m_window.GetSide());
}

void CFilmRepairDust2::FindLinePoints(const DefectMask& mask, std::int32_t line) {
    FindResponses(mask, line);
    const std::int32_t end = m_width - m_radius;
    std::uint8_t* const row = mask.Row(line);
    const std::int32_t* const strengths = m_search.strengths.data();
    const std::uint16_t* const directions = m_search.directions.data();

    // A point is where the response was strongest, which shows one pixel later.
    const auto follow = [](Peak& peak, std::int32_t strength, std::uint16_t direction, std::uint8_t* before) {
        if (strength > peak.strength) {
            peak = {strength, static_cast<std::uint8_t>(direction)};
            return;
        }
        if (strength > 0) *before = peak.direction;
        peak = {};
    };
    if (line % kGrid == 0) {
        Peak peak;
        for (std::int32_t x = m_radius; x < end; ++x) {
            follow(peak, strengths[x], directions[x], row + x - 1);
        }
    }
    for (std::int32_t x = (m_radius + kGrid - 1) / kGrid * kGrid; x < end; x += kGrid) {
        follow(m_search.columnPeaks[x / kGrid], strengths[x], directions[x], row + x - m_width);
    }
}

// --- Links ---

namespace {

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
    std::uint32_t accepted;
    // The slack across a diagonal depends on the grid on which the point was found.
    Grid grid = Grid::kAny;
};

constexpr std::uint32_t kFalling = Accept({1, 2, 3, 4, 8});
constexpr std::uint32_t kRising = Accept({1, 2, 3, 5, 8});

// What may go on a line three pixels further, for each direction: backwards, then forwards.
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

const Partner* FindPartner(const DefectMask& mask, const Partner (&candidates)[5], std::int32_t x,
                           std::int32_t line) {
    for (const Partner& partner : candidates) {
        if (partner.accepted == 0) break;
        if (partner.grid == Grid::kColumn && x % kGrid != 0) continue;
        if (partner.grid == Grid::kLine && line % kGrid != 0) continue;
        if (partner.accepted >> mask.At(x + partner.dx, line + partner.dy) & 1) return &partner;
    }
    return nullptr;
}

// One pixel further back along each direction.
constexpr std::int32_t kBackSteps[4][2] = {{0, -1}, {-1, 0}, {-1, -1}, {1, -1}};

}  // namespace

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
                row[x] = kIsolatedPoint;
                continue;
            }
            const Position from{x + ahead->dx, line + ahead->dy};
            const Position to{x + back->dx, line + back->dy};
            if (mask.At(to.x, to.line) == kIsolatedPoint) {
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
    const std::int32_t extent = std::max(std::abs(dx), std::abs(dy));
    const auto locate = [&](std::int32_t start, std::int32_t delta, std::int32_t i) {
        return (2 * i * delta / extent + 2 * start + 1) / 2;
    };
    for (std::int32_t i = 0; i <= extent; ++i) {
        std::uint8_t& pixel = mask.At(locate(from.x, dx, i), locate(from.line, dy, i));
        if (pixel <= kIsolatedPoint) pixel = label;
    }
}

void CFilmRepairDust2::TraceLine(const DefectMask& mask, std::int32_t stepX, std::int32_t stepY,
                                 std::uint8_t label, Position start) {
    // Where to look when the line is not straight ahead.
    constexpr Position sidesteps[4][3] = {{{0, 0}, {-1, 0}, {1, 0}},
                                          {{0, 0}, {0, -1}, {0, 1}},
                                          {{0, 0}, {-1, 1}, {1, -1}},
                                          {{0, 0}, {-1, -1}, {1, 1}}};
    for (;;) {
        bool found = false;
        for (const auto& [dx, dy] : sidesteps[label - kVerticalLine]) {
            const Position place{start.x + dx, start.line + dy};
            if (place.x <= 0 || place.x >= m_width - 1 || place.line <= mask.firstLine ||
                place.line >= mask.lastLine || mask.At(place.x, place.line) > kIsolatedPoint) {
                return;
            }
            const std::int32_t contrast = m_manager.DirectionalContrast(place.x, place.line, 0, label);
            if (!ContinuesLine(mask, static_cast<std::int16_t>(contrast >> kWindowShift), place)) continue;
            mask.At(place.x, place.line) = label;
            start = {place.x + stepX, place.line + stepY};
            found = true;
            break;
        }
        if (!found) return;
    }
}
