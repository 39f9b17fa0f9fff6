// What the user measures on the live picture: a neutral point, and how sharp a place is.

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "engine/pipeline/live_video/live_video_correction.h"

// Frames of 8 bits are measured at once, from what PrepareFrame left in m_prepared. For 16 bits
// only the point is stored, and FinishWhiteBalance sets the gains during the next frame.
void CLiveVideoCorrection::MeasureWhiteBalance(std::int32_t column, std::int32_t row) {
    if (m_kind == CLiveVideoParams::kSixteenBit) {
        m_whiteBalanceColumn = std::max(column, 0);
        m_whiteBalanceRow = std::max(row, 0);
        // Drops an earlier target, so SetWhiteBalanceTarget has to be called after this method.
        m_whiteBalanceTarget = nullptr;
        return;
    }
    const ChannelSums around = SumChannelsAround(column, row);
    // Without a sample of each channel the gains stay as they are. This also covers the time
    // before the first frame.
    if (*std::min_element(around.counts.begin(), around.counts.end()) == 0) return;
    std::array<std::int32_t, 3> means;
    for (std::size_t i = 0; i < 3; ++i) {
        means[i] = around.sums[i] / around.counts[i];
    }
    // A channel that is nearly dark would get an endless gain.
    const std::int32_t least = (means[0] + means[1] + means[2]) / 3 / 6;
    // Means of 120, 120 and 6 give a least value of 82 / 6 = 13. The third is raised to it, white
    // becomes 84, and the third gain is 84 * 256 / 13 = 1654.
    for (std::int32_t& mean : means) {
        mean = std::max(mean, least);
    }
    const std::int32_t white = (means[0] + means[1] + means[2]) / 3;
    constexpr std::int32_t tooDark = 10;
    constexpr std::int32_t tooBright = 240;
    // Near black or white the ratios of the channels say little about the light, so the old gains
    // are kept.
    if (white <= tooDark || white >= tooBright) return;
    for (std::size_t i = 0; i < 3; ++i) {
        m_gains[i] = white * 256 / means[i];
    }
}

CLiveVideoCorrection::ChannelSums CLiveVideoCorrection::SumChannelsAround(std::int32_t column,
                                                                          std::int32_t row) const {
    constexpr std::int32_t reach = 2;
    const std::int32_t columns = GetActiveColumns();
    const std::int32_t rows = GetActiveRows();
    ChannelSums around;
    // Too small until an 8-bit frame of this size has been prepared. The counts then stay 0, which
    // the caller takes as nothing measured.
    if (m_prepared.size() < std::size_t(rows) * m_width) return around;
    for (std::int32_t dy = -reach; dy <= reach; ++dy) {
        for (std::int32_t dx = -reach; dx <= reach; ++dx) {
            const std::int32_t y = row + dy;
            const std::int32_t x = column + dx;
            // Leaves a diamond of up to 13 samples. Its coordinates count from the active area,
            // without the margins.
            if (std::abs(dx) + std::abs(dy) > reach || x < 0 || x >= columns || y < 0 || y >= rows) continue;
            const Site site = GetSite(y, x);
            const std::size_t channel = site == Site::kFirst ? 0 : site == Site::kThird ? 2 : 1;
            around.sums[channel] += m_prepared[std::ptrdiff_t{y} * m_width + x];
            ++around.counts[channel];
        }
    }
    return around;
}

// Edges are where neighbouring samples of one colour lie on both sides of the middle brightness. The steeper
// these are against the whole contrast, the sharper the picture.
template <class Sample>
double CLiveVideoCorrection::MeasureContrast(const Sample* frame, std::int32_t stride, std::int32_t rows,
                                             std::int32_t column, std::int32_t row) const {
    constexpr std::int32_t radius = 30;
    // Two samples on, the filter has the same colour again, so all points and their neighbours are
    // of one colour.
    constexpr std::int32_t step = 2;
    const auto isUsable = [&](std::int32_t x) { return sizeof(Sample) == 1 || !IsBadColumn(x); };
    const auto at = [&](std::int32_t x, std::int32_t y) -> std::int32_t {
        return frame[std::ptrdiff_t{y} * stride + x];
    };
    const auto visitPoints = [&](auto visit) {
        for (std::int32_t dy = -radius; dy <= radius; dy += step) {
            for (std::int32_t dx = -radius; dx <= radius; dx += step) {
                const std::int32_t x = column + dx;
                const std::int32_t y = row + dy;
                // The extra step at the left and top lets the second pass read the neighbours at x
                // - step and y - step without leaving the picture.
                const bool isInside = x >= m_margins.left + step && x < m_width - m_margins.right &&
                                      y >= m_margins.top + step &&
                                      y < std::min(rows, m_height - m_margins.bottom);
                if (isInside && dx * dx + dy * dy <= radius * radius && isUsable(x)) visit(x, y);
            }
        }
    };

    std::int32_t highest = 0;
    std::int32_t lowest = 65535;
    std::int64_t sum = 0;
    std::int32_t points = 0;
    visitPoints([&](std::int32_t x, std::int32_t y) {
        const std::int32_t value = at(x, y);
        highest = std::max(highest, value);
        lowest = std::min(lowest, value);
        sum += value;
        ++points;
    });
    if (points < 2 || sum == 0) return 0;

    const std::int32_t middle = (highest + lowest) >> 1;
    double squares = 0;
    std::int32_t edges = 0;
    visitPoints([&](std::int32_t x, std::int32_t y) {
        // The left neighbour may lie in a bad column even though the point does not.
        if (!isUsable(x - step)) return;
        const std::int32_t value = at(x, y);
        for (const std::int32_t other : {at(x - step, y), at(x, y - step)}) {
            // With a highest value of 200 and a lowest of 100 the middle is 150. A pair of 180 and
            // 120 counts as an edge with a difference of 60, and if all edges are like it the
            // result is 60 / 100 = 0.6.
            if ((value < middle) == (other < middle)) continue;
            const double difference = value - other;
            squares += difference * difference;
            ++edges;
        }
    });
    return edges > 1 ? std::sqrt(squares / edges) / (highest - lowest) : 0;
}

void CLiveVideoCorrection::UseCentreWithout(std::int32_t& column, std::int32_t& row) const {
    // One negative coordinate is enough to replace both.
    if (column >= 0 && row >= 0) return;
    column = (m_margins.left + m_width - m_margins.right) / 2;
    row = (m_margins.top + m_height - m_margins.bottom) / 2;
}

double CLiveVideoCorrection::MeasureFocus(std::int32_t column, std::int32_t row,
                                          const std::uint8_t* frame) const {
    UseCentreWithout(column, row);
    // Green tells most about sharpness.
    row = (row & ~1) | (m_phase >> 1);
    // Together with the row this lands on a green sample in a row of the first channel. With phase
    // 0, column 10 and row 7 become column 11 and row 6.
    column = (column & ~1) | (~m_phase & 1);
    return MeasureContrast(frame, m_width, m_height, column, row);
}

double CLiveVideoCorrection::MeasureFocus16(const std::uint16_t* frame, std::int32_t column,
                                            std::int32_t row) const {
    UseCentreWithout(column, row);
    // The samples are compared as they stand, so the frame must already be in the machine's byte
    // order. The stride is raised to at least 1 because it is 0 until the geometry is set.
    return MeasureContrast(frame, m_stride, m_sampleCount / std::max(m_stride, 1), column, row);
}
