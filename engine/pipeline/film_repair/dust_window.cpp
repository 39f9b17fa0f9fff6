/*
 * Labels dust by comparing pixels with the mean and spread of the window around them. MoveTo
 * builds the sums of the columns for a starting line; LabelNextLine then goes down a line, renews
 * each column by one entering and one leaving line, and slides the window across these columns.
 * The window keeps its own reduced copy of the samples in a ring of lines, so what is compared and
 * later taken out is what once went in, even if the picture has been repaired since.
 */
#include "engine/pipeline/film_repair/dust_window.h"

#include <algorithm>
#include <cstring>

#include "common/hot_loop.h"
#include "engine/pipeline/film_repair/defect_mask.h"
#include "engine/pipeline/film_repair/film_repair_manager.h"

DustWindow::DustWindow(const CFilmRepairManager& manager, std::int32_t width, std::int32_t radius)
    : m_manager(manager),
      m_width(width),
      m_radius(radius),
      m_samples(std::size_t(GetSide() + kReturnLines) * kLanes * width),
      m_columns(std::size_t(2) * kLanes * width),
      m_limits(width),
      m_sums(width) {
    // The smallest shift whose power of two reaches the side. For a side of 15 it is 4: samples
    // lie within 2048 of 0, and 225 squares of at most 4194304 stay below 2^30.
    while (1 << m_shift < GetSide()) {
        ++m_shift;
    }
}

void DustWindow::SetThreshold(double deviations) {
    const double pixels = GetSide() * GetSide();
    // Includes the division for the variance, so LabelBlock can compare squared distances and
    // needs no root. The radius must be at least 1, or this divides by zero.
    m_factor = deviations * deviations / (pixels - 1);
}

// --- Moving to a line ---

void DustWindow::Load(std::int32_t line) {
    const std::uint16_t* const source = m_manager.GetRingLine(line);
    std::int16_t* const samples = GetSlot(line);
    for (std::int32_t x = 0; x < m_width; ++x) {
        for (std::int32_t lane = 0; lane < kLanes; ++lane) {
            samples[kLanes * x + lane] =
                static_cast<std::int16_t>((source[3 * x + lane] >> m_shift) - GetOffset());
        }
    }
}

void DustWindow::ChangeColumns(const std::int16_t* entering, const std::int16_t* leaving) {
    for (std::int32_t x = 0; x < m_width; ++x) {
        for (std::int32_t lane = 0; lane < kLanes; ++lane) {
            const std::int32_t in = entering[kLanes * x + lane];
            const std::int32_t out = leaving[kLanes * x + lane];
            // A pixel has eight sums, four of samples and then four of squares; EnterColumn relies
            // on this layout.
            m_columns[2 * kLanes * x + lane] += in - out;
            m_columns[2 * kLanes * x + kLanes + lane] += in * in - out * out;
        }
    }
}

void DustWindow::MoveTo(std::int32_t line) {
    // Going back undoes the steps one by one with the samples still in the ring, which has just
    // enough slots for three lines. Other moves build all sums anew.
    if (m_line >= line && m_line - line <= kReturnLines) {
        for (; m_line > line; --m_line) {
            ChangeColumns(GetSlot(m_line - m_radius - 1), GetSlot(m_line + m_radius));
        }
        return;
    }
    m_line = line;
    m_columns.assign(m_columns.size(), 0);
    const std::vector<std::int16_t> nothing(std::size_t(kLanes) * m_width);
    // The line must be at least the radius, as a negative line has no slot.
    for (std::int32_t i = line - m_radius; i <= line + m_radius; ++i) {
        Load(i);
        ChangeColumns(GetSlot(i), nothing.data());
    }
}

void DustWindow::CopyFirstChannel(std::int32_t line, std::uint16_t* samples) const {
    const std::int16_t* const slot = GetSlot(line);
    for (std::int32_t x = 0; x < m_width; ++x) {
        // The offset is added back but not the shift, so these values are on the reduced scale.
        samples[x] = static_cast<std::uint16_t>(slot[kLanes * x] + GetOffset());
    }
}

// --- Labelling the next line ---

namespace {

using Sums = std::int32_t __attribute__((vector_size(16)));
using Shorts = std::int16_t __attribute__((vector_size(16)));

struct Columns {
    const std::uint16_t* source;
    std::int16_t* entering;
    const std::int16_t* leaving;
    std::int32_t* sums;
    std::int32_t shift;
    std::int32_t offset;
};

// The sums over the window at the place that the line step has reached.
struct Window {
    Sums sum;
    Sums squares;
};

// Sums are kept for a block of pixels at a time, which the fastest memory holds.
constexpr std::int32_t kBlockPixels = 256;
struct BlockSums {
    alignas(32) std::int32_t sums[4 * kBlockPixels];
    alignas(32) std::int32_t squares[4 * kBlockPixels];
};

// Four samples in the lower half of a vector. Copied into the vector itself they would take the way through
// memory.
[[gnu::always_inline]] inline Shorts LoadPixel(const void* samples) {
    using Longs = std::int64_t __attribute__((vector_size(16)));
    std::int64_t pixel;
    std::memcpy(&pixel, samples, sizeof pixel);
    return reinterpret_cast<Shorts>(Longs{pixel, 0});
}

[[gnu::always_inline]] inline Sums Widen(Shorts samples) {
    // Each sample is doubled into both halves of a 32-bit value, and the arithmetic shift leaves
    // the upper one with its sign.
    return reinterpret_cast<Sums>(__builtin_shufflevector(samples, samples, 0, 0, 1, 1, 2, 2, 3, 3)) >> 16;
}

// Takes the next line into a column of the window and the oldest one out, and the column into the window.
[[gnu::always_inline]] inline void EnterColumn(const Columns& columns, std::int32_t x, Window& window) {
    // Loads four samples where a pixel has three, so the ring line needs one readable sample
    // behind its last pixel. The fourth lane is carried along and ignored.
    Shorts samples = LoadPixel(columns.source + 3 * x);
    const Shorts leaving = LoadPixel(columns.leaving + 4 * x);
    using Unsigned = std::uint16_t __attribute__((vector_size(16)));
    samples = reinterpret_cast<Shorts>(reinterpret_cast<Unsigned>(samples) >> columns.shift) -
              static_cast<std::int16_t>(columns.offset);
    std::memcpy(columns.entering + 4 * x, &samples, 8);
    const Sums in = Widen(samples);
    const Sums out = Widen(leaving);
    Window column;
    std::memcpy(&column, columns.sums + 8 * x, sizeof column);
    column.sum += in - out;
    // The same as in * in - out * out, with one multiplication.
    column.squares += (in - out) * (in + out);
    std::memcpy(columns.sums + 8 * x, &column, sizeof column);
    window.sum += column.sum;
    window.squares += column.squares;
}

[[gnu::always_inline]] inline void LeaveColumn(const Columns& columns, std::int32_t x, Window& window) {
    Window column;
    std::memcpy(&column, columns.sums + 8 * x, sizeof column);
    window.sum -= column.sum;
    window.squares -= column.squares;
}

HOT_LOOP void BeginWindow(const Columns& line, std::int32_t count, Window& start) {
    const Columns columns = line;
    Window window{};
    for (std::int32_t x = 0; x < count; ++x) {
        EnterColumn(columns, x, window);
    }
    start = window;
}

HOT_LOOP void SumBlock(const Columns& line, std::int32_t first, std::int32_t count, std::int32_t side,
                       Window& current, BlockSums& block) {
    const Columns columns = line;
    Window window = current;
    for (std::int32_t i = 0; i < count; ++i) {
        EnterColumn(columns, first + i, window);
        std::memcpy(block.sums + 4 * i, &window.sum, sizeof window.sum);
        std::memcpy(block.squares + 4 * i, &window.squares, sizeof window.squares);
        // Between two pixels the window holds one column less than its side. The next block
        // continues from this state, so blocks must follow each other without a gap.
        LeaveColumn(columns, first + i - side + 1, window);
    }
    current = window;
}

struct Threshold {
    std::int32_t pixels;
    double factor;
};

// Sets the label of the pixels that are dark enough in all three channels.
HOT_LOOP void LabelBlock(const BlockSums& block, const std::int16_t* __restrict samples, std::int32_t count,
                         const Threshold& threshold, std::uint8_t* __restrict labels,
                         float* __restrict limits, std::int32_t* __restrict sums) {
    alignas(32) float allLimits[4 * kBlockPixels];
    alignas(32) std::int32_t isDust[4 * kBlockPixels];
    const std::int32_t pixels = threshold.pixels;
    const double factor = threshold.factor;
    const double share = 1.0 / pixels;
    const float shortShare = static_cast<float>(share);
    for (std::int32_t i = 0; i < 4 * count; ++i) {
        const double sum = block.sums[i];
        // The sum of squares less the squared sum over the number of pixels, times the factor, is
        // the variance times the squared number of deviations.
        const float limit = static_cast<float>((block.squares[i] - sum * sum * share) * factor);
        // The mean less the value, times the number of pixels. Half a unit keeps whole distances whole.
        const std::int32_t darker = block.sums[i] - samples[i] * pixels;
        // With 225 pixels, darker = 2250 gives 2250.5 / 225, cut to 10. The pixel is dust if its
        // limit is below 100.
        const std::int32_t distance =
            static_cast<std::int32_t>((static_cast<float>(darker) + 0.5f) * shortShare);
        const float square = static_cast<float>(distance * distance);
        // The square has lost its sign, so without the first test pixels brighter than the mean
        // would be labelled too.
        isDust[i] = (darker > 0) & (square > limit) ? kDust : kClean;
        allLimits[i] = limit;
    }
    for (std::int32_t i = 0; i < count; ++i) {
        labels[i] = static_cast<std::uint8_t>(isDust[4 * i] & isDust[4 * i + 1] & isDust[4 * i + 2]);
        // Limits and sums are kept for the first channel, which GetLimits and GetSums hand out.
        limits[i] = allLimits[4 * i];
        sums[i] = block.sums[4 * i];
    }
}

}  // namespace

void DustWindow::LabelNextLine(std::uint8_t* row) {
    ++m_line;
    const std::int32_t side = GetSide();
    const Columns columns{m_manager.GetRingLine(m_line + m_radius),
                          GetSlot(m_line + m_radius),
                          GetSlot(m_line - m_radius - 1),
                          m_columns.data(),
                          m_shift,
                          GetOffset()};
    Window window{};
    // Takes in the first side - 1 columns, and SumBlock goes on with the next. Each column may be
    // entered once per line, since entering also updates its sums.
    BeginWindow(columns, side - 1, window);
    BlockSums block;
    // Pixels closer to the left or right border than the radius have no full window and keep their
    // zero. A width of 1000 and a radius of 7 leave 986 pixels, in blocks of 256, 256, 256 and
    // 218.
    for (std::int32_t x = m_radius; x < m_width - m_radius; x += kBlockPixels) {
        const std::int32_t count = std::min(kBlockPixels, m_width - m_radius - x);
        SumBlock(columns, x + m_radius, count, side, window, block);
        LabelBlock(block, GetSlot(m_line) + kLanes * x, count, {side * side, m_factor}, row + x,
                   m_limits.data() + x, m_sums.data() + x);
    }
}
