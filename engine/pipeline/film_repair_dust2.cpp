/*
 * Labels dust and thin dark lines in a band by comparing samples with the mean and spread of a
 * window around them. Detect sets the threshold, has BeginWorkMask lay out labels and samples with
 * some earlier lines on top, lets LabelBand run its passes over them and copies the band's labels
 * to the caller. The passes share one mask and build on each other, so their order matters.
 * Several ask ContinuesLine, which judges a value against the pixels still clean, so a label set
 * early changes later tests.
 */
#include "engine/pipeline/film_repair_dust2.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

#include "engine/imagemodel/hot_loop.h"
#include "engine/pipeline/film_repair_manager.h"

namespace {

constexpr double kPixelsPerInchOfRadius = 450;
constexpr std::int32_t kGrid = 3;
// More than two samples of the window, which have at most 12 bits where lines are looked for.
constexpr std::uint16_t kNever = 1 << 14;

// Windows are read so many pixels at a time.
constexpr std::int32_t kReadAhead = 16;
// Samples have 13 bits there, so that the squares of a block of pixels can be added up in 32.
constexpr std::int32_t kWindowShift = 3;

std::int32_t GetRadiusFor(double resolution) {
    return std::max(static_cast<std::int32_t>(resolution / kPixelsPerInchOfRadius + 0.5), 0);
}

}  // namespace

// Later initialisers read the radius, and members are initialised in the order of their
// declaration, so it has to be declared before them. Lines are looked for from a radius of 4 on,
// which is reached at 1575 pixels per inch.
CFilmRepairDust2::CFilmRepairDust2(CFilmRepairManager& manager, bool shows)
    : CFilmRepairDamage(manager, shows),
      m_radius(GetRadiusFor(manager.GetResolution())),
      m_searchesLines(manager.GetSettings().GetSecondLevel() > 0 && m_radius >= 4),
      m_window(manager, m_width, m_radius) {
    const std::size_t windowPixels = std::size_t(m_window.GetSide()) * m_window.GetSide();
    m_packed.labels.resize(windowPixels + kReadAhead);
    m_packed.samples.resize(windowPixels + kReadAhead);
    if (!m_searchesLines) return;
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
}

std::int32_t CFilmRepairDust2::Detect(std::uint8_t* labels, std::int32_t lastLine) {
    const DefectMask band = BeginBand(labels, lastLine);
    // A higher dust level asks for fewer deviations: 0.5 gives 2, and a threshold of 4. The square
    // is kept because ContinuesLine compares squares and so needs no root.
    const double deviations = 4 * (1 - double{m_manager.GetSettings().GetDustLevel()});
    m_threshold = deviations * deviations;
    m_window.SetThreshold(deviations);

    const DefectMask mask = BeginWorkMask(band);
    LabelBand(mask, band.firstLine);
    std::copy_n(mask.Row(band.firstLine), band.GetPixelCount(), labels);
    // The last m_radius lines have no full window below them yet, so the first pass leaves them
    // out; kKnownLines more are held back.
    m_lastFinalLine = lastLine - m_radius - kKnownLines;
    return m_lastFinalLine;
}

// Above the band stand the labels of the lines before it, so that dust, hairs and what links them do not end
// where one band meets the next.
DefectMask CFilmRepairDust2::BeginWorkMask(const DefectMask& band) {
    const std::int32_t firstLine = std::max(band.firstLine - GetContextLines(), 0);
    const std::size_t contextPixels = std::size_t(band.firstLine - firstLine) * m_width;
    const std::size_t pixels = contextPixels + band.GetPixelCount();
    const std::ptrdiff_t moved = std::ptrdiff_t{firstLine - m_labelsFirstLine} * m_width;
    std::copy_n(m_labels.begin() + moved, contextPixels, m_labels.begin());
    std::copy_n(m_firstChannel.begin() + moved, contextPixels, m_firstChannel.begin());
    m_labelsFirstLine = firstLine;
    m_labels.resize(pixels + kReadAhead);
    m_firstChannel.resize(pixels + kReadAhead);
    std::fill(m_labels.begin() + std::ptrdiff_t(contextPixels), m_labels.end(), std::uint8_t{kClean});
    std::int16_t* samples = m_firstChannel.data() + contextPixels;
    for (std::int32_t line = band.firstLine; line <= band.lastLine; ++line, samples += m_width) {
        const std::uint16_t* const source = m_manager.GetRingLine(line);
        for (std::int32_t x = 0; x < m_width; ++x) {
            samples[x] = static_cast<std::int16_t>(source[3 * x] >> kWindowShift);
        }
    }
    return MakeMask(m_labels.data(), firstLine, band.lastLine);
}

void CFilmRepairDust2::LabelBand(const DefectMask& mask, std::int32_t openLine) {
    const std::int32_t firstLine = std::max(openLine, m_radius + 1);
    const std::int32_t lastLine = mask.lastLine - m_radius;
    if (m_radius == 0 || m_width < m_window.GetSide() || lastLine < firstLine) return;

    m_window.MoveTo(firstLine - 1);
    // Empty peaks keep a column from carrying on a response of another band. They also mean that
    // the first line writes nothing above itself, as a label needs a peak from the line before.
    m_search.columnPeaks.assign(m_searchesLines ? m_width / kGrid + 1 : 0, Peak{});
    for (std::int32_t line = firstLine; line <= lastLine; ++line) {
        m_window.LabelNextLine(mask.Row(line));
        if (m_searchesLines) FindLinePoints(mask, line);
    }
    // Linking waits until all lines have been searched, because a point's partner may lie up to
    // four lines below it. Halos come before gaps, as CloseGaps counts halo pixels as dust.
    if (m_searchesLines) LinkLinePoints(mask, openLine);
    LabelHalos(mask, openLine);
    CloseGaps(mask, openLine);
    if (m_searchesLines) ExtendLines(mask, openLine);
    LabelSoftEdges(mask, openLine);
}

// --- Line points ---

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
        // A penalised pair is at least 16384 and a diagonal one at most 8190, so a diagonal
        // replaces it and no penalty gets into the contrast.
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
        // A third of six samples is twice their mean, so an even area keeps its level: at 1000,
        // 3000 - 2000 = 1000. A line of 900 there gives 2700 - 2000 = 700. That makes contrasts
        // comparable with the window's mean.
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
        // The half keeps a whole multiple from being cut to one less when the rounded share falls
        // short: with 81 pixels, 810 gives 10.006 and thus 10.
        const std::int32_t distance = static_cast<std::int32_t>((static_cast<float>(darker) + 0.5f) * share);
        const float strength = static_cast<float>(distance * distance);
        const bool isLine = (darker > 0) & (strength > limits[x]) & (labels[x] == kClean);
        strengths[x] = isLine ? distance * distance : 0;
    }
}

}  // namespace

void CFilmRepairDust2::FindResponses(const DefectMask& mask, std::int32_t line) {
    auto& [above, middle, below] = m_search.samples;
    // When lines come in order, the swaps move two of them up, and the old top buffer ends as
    // below, to be overwritten by the one new line.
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
        // Strengths 0, 5, 9, 7 put the label on the pixel of the 9 when the 7 arrives. The pixel
        // after a peak has to respond too: 0, 9, 0 leaves no label. An equal strength ends a peak
        // as a lower one does.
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
    // The first column is m_radius rounded up to the grid, for example 6 for a radius of 4. A
    // column's peak is kept from line to line, so lines must come in order, and the label goes to
    // the line above.
    for (std::int32_t x = (m_radius + kGrid - 1) / kGrid * kGrid; x < end; x += kGrid) {
        follow(m_search.columnPeaks[x / kGrid], strengths[x], directions[x], row + x - m_width);
    }
}

namespace {

// Label n becomes bit n, so {1, 2, 4} gives 2 + 4 + 16 = 22 and one shift tests for a label.
// Labels have to be below 32.
constexpr std::uint32_t Accept(std::initializer_list<std::uint8_t> labels) {
    std::uint32_t set = 0;
    for (const std::uint8_t label : labels) {
        set |= 1u << label;
    }
    return set;
}

// Points found on grid columns lie three columns apart while their lines may differ by 2 to 4; for
// points on grid lines it is the other way round.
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
        // The vertical and horizontal lists fill three of the five entries; the rest are zeroed,
        // and an empty set ends the search.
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
    // The furthest partner is four pixels away, so with this margin the lookups stay inside the
    // mask.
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
                // A point without partners on both sides is demoted but not erased, as it may
                // still serve as the end of a line for its neighbour.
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

// Fills clean pixels and isolated points; other labels on the way stay. The two ends must differ,
// since their distance is a divisor; LinkLinePoints passes partners from opposite sides.
void CFilmRepairDust2::DrawSegment(const DefectMask& mask, Position from, Position to, std::uint8_t label) {
    const std::int32_t dx = to.x - from.x;
    const std::int32_t dy = to.line - from.line;
    const std::int32_t extent = std::max(std::abs(dx), std::abs(dy));
    const auto locate = [&](std::int32_t start, std::int32_t delta, std::int32_t i) {
        // Works in half pixels to round to the nearest: from 10 with a delta of 1 over 7 steps,
        // step 3 gives 21 / 2 = 10 and step 4 gives 22 / 2 = 11.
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
    // Each round labels one pixel and goes on from it, also after a sidestep: a vertical line
    // traced down and found at (51, 100) instead of (50, 100) continues at (51, 101). A labelled
    // pixel ends the walk, so it cannot go in circles.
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

namespace {

struct CleanPixels {
    std::int32_t count = 0;
    // Of what they are brighter than the value in question.
    std::int64_t sum = 0;
    std::int64_t squares = 0;
};

HOT_LOOP CleanPixels SumCleanPixels(const std::int16_t* __restrict samples,
                                    const std::uint8_t* __restrict labels, std::int32_t pixels,
                                    std::int16_t value) {
    constexpr std::int32_t blockPixels = 128;
    CleanPixels total;
    for (std::int32_t first = 0; first < pixels; first += blockPixels) {
        const std::int32_t end = std::min(first + blockPixels, pixels);
        std::int32_t count = 0;
        std::int32_t sum = 0;
        std::int32_t squares = 0;
        for (std::int32_t i = first; i < end; ++i) {
            // The mask is -1 or 0: it clears the difference of labelled pixels and, subtracted,
            // counts the clean ones, without a branch.
            const std::int16_t isClean = labels[i] == kClean ? -1 : 0;
            const std::int16_t brighter = static_cast<std::int16_t>((samples[i] - value) & isClean);
            count -= isClean;
            sum += brighter;
            squares += brighter * brighter;
        }
        total.count += count;
        total.sum += sum;
        total.squares += squares;
    }
    return total;
}

}  // namespace

// Tells whether a value lies clearly below the clean pixels around a place. Near a border the
// window is cut to the line's width and the mask's lines, so it may hold fewer pixels.
bool CFilmRepairDust2::ContinuesLine(const DefectMask& mask, std::int16_t value, Position place) {
    const std::int32_t left = std::max(place.x - m_radius, 0);
    const std::int32_t columns = std::min(place.x + m_radius + 1, m_width) - left;
    const std::int32_t top = std::max(place.line - m_radius, mask.firstLine);
    const std::int32_t rows = std::min(place.line + m_radius, mask.lastLine) - top + 1;

    // The window's rows are put together, so that one loop runs over all of it. What a row has too much is
    // overwritten by the next.
    const std::uint8_t* labels = &mask.At(left, top);
    // The samples are laid out like the work mask, so a label's offset finds its sample; the mask
    // has to be the one from BeginWorkMask.
    const std::int16_t* samples = m_firstChannel.data() + (labels - mask.labels);
    std::uint8_t* packedLabels = m_packed.labels.data();
    std::int16_t* packedSamples = m_packed.samples.data();
    for (std::int32_t row = 0; row < rows; ++row) {
        // A row of 19 columns takes two copies of 16, and the next row starts at 19. The last
        // row's surplus goes into the spare entries at the end of the packed buffers; the work
        // buffers have such entries because the copy reads beyond their last line too.
        for (std::int32_t x = 0; x < columns; x += kReadAhead) {
            std::memcpy(packedLabels + x, labels + x, kReadAhead);
            std::memcpy(packedSamples + x, samples + x, kReadAhead * sizeof *samples);
        }
        labels += m_width;
        samples += m_width;
        packedLabels += columns;
        packedSamples += columns;
    }
    const CleanPixels clean =
        SumCleanPixels(m_packed.samples.data(), m_packed.labels.data(), columns * rows, value);
    // The variance divides by the count less one, so it needs two clean pixels. A sum of zero or
    // less means that the value is not darker than its surroundings.
    if (clean.count <= 1 || clean.sum <= 0) return false;
    const double sum = static_cast<double>(clean.sum);
    const double mean = sum / clean.count;
    const double variance = (static_cast<double>(clean.squares) - mean * sum) / (clean.count - 1);
    // Compares the mean with a number of standard deviations, both squared; the sign was settled
    // above. Clean pixels 300 brighter on average with a deviation of 100 pass at a threshold of
    // 4: 90000 > 40000.
    return mean * mean > m_threshold * variance;
}

// --- Halos, gaps and the ends of lines ---

namespace {

// The same bits stand in each of the eight bytes, one byte for a label, so that one operation
// tests eight pixels.
constexpr std::uint64_t kDustBits = 0x0808080808080808;
constexpr std::uint64_t kLineBits = 0x0606060606060606;

// Whether one of eight pixels has a label with one of these bits, or a pixel beside them in a row has.
inline bool HasLabelNear(const std::uint8_t* row, std::uint64_t bits) {
    std::uint64_t left, right;
    std::memcpy(&left, row - 1, 8);
    std::memcpy(&right, row + 1, 8);
    return ((left | right) & bits) != 0;
}

// Downwards and to the right, or the whole way back.
enum Order { kForwards, kBackwards };

// Calls visit for each pixel from a line on, but not for the outermost. Where no label with one of the bits
// is near, eight pixels are passed at once.
template <class Visit>
void VisitNearLabels(const DefectMask& mask, std::int32_t openLine, Order order, std::uint64_t bits,
                     Visit visit) {
    const std::int32_t firstLine = std::max(mask.firstLine + 1, openLine);
    const std::int32_t lastLine = mask.lastLine - 1;
    const std::int32_t blocks = (mask.width - 2 + 7) / 8;
    for (std::int32_t i = firstLine; i <= lastLine; ++i) {
        const std::int32_t line = order == kForwards ? i : firstLine + lastLine - i;
        std::uint8_t* const row = mask.Row(line);
        for (std::int32_t j = 0; j < blocks; ++j) {
            const std::int32_t first = 1 + 8 * (order == kForwards ? j : blocks - 1 - j);
            const std::int32_t count = std::min(8, mask.width - 1 - first);
            // A shorter block is visited without the test, whose reads could pass the end of the
            // line. The test sees labels that earlier visits have set, so they can spread from
            // block to block.
            if (count == 8 && !HasLabelNear(row + first, bits) &&
                !HasLabelNear(row + first - mask.width, bits) &&
                !HasLabelNear(row + first + mask.width, bits)) {
                continue;
            }
            for (std::int32_t k = 0; k < count; ++k) {
                const std::int32_t x = first + (order == kForwards ? k : count - 1 - k);
                if (row[x] <= kIsolatedPoint) visit(row, x, line);
            }
        }
    }
}

}  // namespace

void CFilmRepairDust2::LabelHalos(const DefectMask& mask, std::int32_t openLine) {
    VisitNearLabels(mask, openLine, kForwards, kDustBits,
                    [&](std::uint8_t* row, std::int32_t x, std::int32_t line) {
                        // Pixels labelled kDustHalo do not count here, so the halo does not feed
                        // itself and stays one pixel wide.
                        const bool touchesDust = row[x - 1] == kDust || row[x + 1] == kDust ||
                                                 row[x - m_width] == kDust || row[x + m_width] == kDust;
                        if (!touchesDust) return;
                        if (ContinuesLine(mask, m_firstChannel[row + x - mask.labels], {x, line}))
                            row[x] = kDustHalo;
                    });
}

void CFilmRepairDust2::CloseGaps(const DefectMask& mask, std::int32_t openLine) {
    const auto isDust = [](std::uint8_t label) { return label == kDust || label == kDustHalo; };
    VisitNearLabels(
        mask, openLine, kForwards, kDustBits, [&](std::uint8_t* row, std::int32_t x, std::int32_t) {
            const std::int32_t dustNeighbors =
                isDust(row[x - 1]) + isDust(row[x + 1]) + isDust(row[x - m_width]) + isDust(row[x + m_width]);
            // A pixel filled here counts for the next ones, so a slit one pixel high and closed on
            // its left fills up to the right as long as dust lies above and below.
            if (dustNeighbors >= 3) row[x] = kDustHalo;
        });
}

void CFilmRepairDust2::ExtendLines(const DefectMask& mask, std::int32_t openLine) {
    VisitNearLabels(mask, openLine, kForwards, kLineBits,
                    [&](std::uint8_t* row, std::int32_t x, std::int32_t line) {
                        const auto trace = [&](std::int32_t stepX, std::int32_t stepY, std::uint8_t label) {
                            // The trace begins at the visited pixel and may label it, so this is
                            // asked anew before each one. Isolated points are visited but start no
                            // trace.
                            if (row[x] == kClean) TraceLine(mask, stepX, stepY, label, {x, line});
                        };
                        const std::uint8_t* const above = row - m_width;
                        if (row[x - 1] == kHorizontalLine) {
                            trace(1, 0, kHorizontalLine);
                        } else if (IsLineLabel(row[x - 1])) {
                            trace(0, -1, row[x - 1]);
                        }
                        if (above[x - 1] == kFallingLine) trace(1, 1, kFallingLine);
                        if (above[x] == kVerticalLine) {
                            trace(0, 1, kVerticalLine);
                        } else if (IsLineLabel(above[x])) {
                            trace(-1, 0, above[x]);
                        }
                        if (above[x + 1] == kRisingLine) trace(-1, 1, kRisingLine);
                    });
}

// Dust lies out of focus: its edge is half dark, and a repair that starts there would draw the dark across.
// With the dust and the lines labelled, the clean pixels around tell an edge better than in the first pass.
void CFilmRepairDust2::LabelSoftEdges(const DefectMask& mask, std::int32_t openLine) {
    constexpr std::int32_t leastNeighbors = 2;
    const auto countDefects = [](const std::uint8_t* row) {
        return (row[-1] > kIsolatedPoint) + (row[0] > kIsolatedPoint) + (row[1] > kIsolatedPoint);
    };
    // Labels set here count as defects for later pixels, so an edge can grow by several pixels in
    // the order of the visits; the backward run lets it grow upwards and to the left too.
    for (const Order order : {kForwards, kBackwards}) {
        VisitNearLabels(mask, openLine, order, kDustBits | kLineBits,
                        [&](std::uint8_t* row, std::int32_t x, std::int32_t line) {
                            const std::uint8_t* const pixel = row + x;
                            const std::int32_t defects = countDefects(pixel - m_width) + countDefects(pixel) +
                                                         countDefects(pixel + m_width);
                            if (defects >= leastNeighbors &&
                                ContinuesLine(mask, m_firstChannel[pixel - mask.labels], {x, line})) {
                                row[x] = kDustHalo;
                            }
                        });
    }
}
