/*
 * Finds pixels on faint dark lines by comparing each pixel's best direction with the mean of the
 * dust window around it. For each picture line, LabelPoints has FindResponses fill contrasts,
 * directions and strengths, then follows the strengths along the grid line and down the grid
 * columns. The window has to stand at the same line already. Column peaks are kept between calls,
 * so lines have to come in succession, with Begin before each band.
 */
#include "engine/pipeline/film_repair/line_point_search.h"

#include <algorithm>

#include "common/hot_loop.h"
#include "engine/pipeline/film_repair/dust_window.h"

namespace {

// More than two samples of the window, which have at most 12 bits where lines are looked for.
constexpr std::uint16_t kNever = 1 << 14;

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
        // With samples of at most 12 bits, eight of them reach 32760 and still fit into 16 bits.
        const std::uint16_t all = vertical + horizontal + falling + rising;
        std::uint16_t darkest = vertical + verticalPenalty;
        std::uint16_t direction = kVerticalLine;
        const auto consider = [&](std::uint16_t pair, std::uint16_t label) {
            direction = pair < darkest ? label : direction;
            darkest = std::min(pair, darkest);
        };
        consider(horizontal + horizontalPenalty[x], kHorizontalLine);
        // The diagonals carry no penalty, so a penalised direction cannot stay the darkest and no
        // penalty gets into the contrast.
        consider(falling, kFallingLine);
        consider(rising, kRisingLine);
        const std::uint16_t along = middle[x] + darkest;
        const std::uint16_t others = static_cast<std::uint16_t>(all - darkest) / 3;
        // A flat area keeps its own brightness: 3000 - 2000 = 1000. A line of 900 in it gives 2700
        // - 2000 = 700, three times the actual drop. The values are unsigned, hence the stop at 0.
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
        // Multiplying the contrast avoids dividing the sum. For 25 pixels with a sum of 25000, an
        // offset of 0 and a contrast of 700, this is 7500, the distance 300 and the strength
        // 90000.
        const std::int32_t darker = sums[x] - (contrasts[x] - offset) * pixels;
        const std::int32_t distance = static_cast<std::int32_t>((static_cast<float>(darker) + 0.5f) * share);
        const float strength = static_cast<float>(distance * distance);
        // The sign has to be tested here, since squaring loses it. Pixels already labelled give 0
        // and so interrupt a line of responses.
        const bool isLine = (darker > 0) & (strength > limits[x]) & (labels[x] == kClean);
        strengths[x] = isLine ? distance * distance : 0;
    }
}

}  // namespace

LinePointSearch::LinePointSearch(const DustWindow& window, std::int32_t width)
    : m_window(window),
      m_width(width),
      m_samples{std::vector<std::uint16_t>(width), std::vector<std::uint16_t>(width),
                std::vector<std::uint16_t>(width)},
      m_contrasts(width),
      m_directions(width),
      m_strengths(width),
      m_horizontalPenalty(width),
      m_columnPeaks(width / kGrid + 1) {
    for (std::int32_t x = 0; x < width; ++x) {
        // Horizontal lines are looked for only down the grid columns, so elsewhere that direction
        // is shut out.
        m_horizontalPenalty[x] = x % kGrid == 0 ? std::uint16_t{0} : kNever;
    }
}

void LinePointSearch::Begin() {
    // Without this a peak from the previous band could set a label above the first line of the new
    // one.
    m_columnPeaks.assign(m_columnPeaks.size(), Peak{});
}

void LinePointSearch::FindResponses(const DefectMask& mask, std::int32_t line) {
    auto& [above, middle, below] = m_samples;
    // Going down by one line needs only one new copy. The old middle becomes above, the old below
    // becomes the middle, and the buffer left over is overwritten.
    if (line == m_line + 1) {
        above.swap(middle);
        middle.swap(below);
    } else {
        m_window.CopyFirstChannel(line - 1, above.data());
        m_window.CopyFirstChannel(line, middle.data());
    }
    m_window.CopyFirstChannel(line + 1, below.data());
    m_line = line;
    FindDirections(m_samples, m_horizontalPenalty.data(), line % kGrid == 0 ? std::uint16_t{0} : kNever,
                   m_contrasts.data(), m_directions.data(), m_width - 1);
    FindStrengths(m_contrasts.data(), m_window.GetSums(), m_window.GetLimits(), mask.Row(line),
                  m_strengths.data(), m_window.GetRadius(), m_width - m_window.GetRadius(),
                  m_window.GetOffset(), m_window.GetSide() * m_window.GetSide());
}

void LinePointSearch::LabelPoints(const DefectMask& mask, std::int32_t line) {
    FindResponses(mask, line);
    const std::int32_t radius = m_window.GetRadius();
    const std::int32_t end = m_width - radius;
    std::uint8_t* const row = mask.Row(line);
    const std::int32_t* const strengths = m_strengths.data();
    const std::uint16_t* const directions = m_directions.data();

    // A point is where the response was strongest, which shows one pixel later.
    const auto follow = [](Peak& peak, std::int32_t strength, std::uint16_t direction, std::uint8_t* before) {
        // For strengths 0, 400, 900, 600 the peak moves to 900, and 600 then labels the pixel
        // before it. A peak followed directly by 0 leaves no label.
        if (strength > peak.strength) {
            peak = {strength, static_cast<std::uint8_t>(direction)};
            return;
        }
        if (strength > 0) *before = peak.direction;
        peak = {};
    };
    if (line % kGrid == 0) {
        Peak peak;
        for (std::int32_t x = radius; x < end; ++x) {
            follow(peak, strengths[x], directions[x], row + x - 1);
        }
    }
    for (std::int32_t x = (radius + kGrid - 1) / kGrid * kGrid; x < end; x += kGrid) {
        // The pixel before is the one above, a whole width back, so rows of the mask have to lie
        // directly behind one another. The peak comes from the call for the previous line.
        follow(m_columnPeaks[x / kGrid], strengths[x], directions[x], row + x - m_width);
    }
}
