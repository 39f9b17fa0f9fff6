/*
 * Labels dust and thin lines in a band by comparing pixels with the clean pixels around them.
 * Detect sets the threshold, puts the labels kept from earlier lines above the new band, and lets
 * LabelBand work on both before the band's own rows go back to the caller. The steps build on each
 * other: window labels first, then linked points, halos, closed gaps and traced line ends. Labels
 * and first-channel samples share one layout, so an offset into the one is valid in the other.
 */
#include "engine/pipeline/film_repair/film_repair_dust2.h"

#include <algorithm>
#include <cstring>

#include "common/hot_loop.h"
#include "engine/pipeline/film_repair/film_repair_manager.h"

namespace {

constexpr double kPixelsPerInchOfRadius = 450;

// Windows are read so many pixels at a time.
constexpr std::int32_t kReadAhead = 16;

// A resolution of 4000 gives 8.89 + 0.5, cut to 9. Below 225 the radius is 0, and LabelBand then
// labels nothing.
std::int32_t GetRadiusFor(double resolution) {
    return std::max(static_cast<std::int32_t>(resolution / kPixelsPerInchOfRadius + 0.5), 0);
}

}  // namespace

CFilmRepairDust2::CFilmRepairDust2(CFilmRepairManager& manager, bool shows)
    : CFilmRepairDamage(manager, shows),
      m_radius(GetRadiusFor(manager.GetResolution())),
      m_window(manager, m_width, m_radius) {
    const std::size_t windowPixels = std::size_t(m_window.GetSide()) * m_window.GetSide();
    // The extra places take what ContinuesLine copies past the last row, as it moves kReadAhead
    // pixels at a time.
    m_packed.labels.resize(windowPixels + kReadAhead);
    m_packed.samples.resize(windowPixels + kReadAhead);
    constexpr std::int32_t leastRadiusForLines = 4;
    if (manager.GetSettings().GetSecondLevel() > 0 && m_radius >= leastRadiusForLines) {
        m_lineSearch.emplace(m_window, m_width);
    }
}

std::int32_t CFilmRepairDust2::Detect(std::uint8_t* labels, std::int32_t lastLine) {
    const DefectMask band = BeginBand(labels, lastLine);
    // A level of 0.25 gives 3 deviations and a threshold of 9, so a higher level labels fainter
    // dust. The window takes the plain number, while ContinuesLine compares squares.
    const double deviations = 4 * (1 - double{m_manager.GetSettings().GetDustLevel()});
    m_threshold = deviations * deviations;
    m_window.SetThreshold(deviations);

    const DefectMask mask = BeginWorkMask(band);
    LabelBand(mask, band.firstLine);
    std::copy_n(mask.Row(band.firstLine), band.GetPixelCount(), labels);
    // Windows near the band's end are not whole yet. With lastLine 200 and radius 9, lines up to
    // 188 are final, and the next band labels from 189 again.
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
    std::uint16_t* samples = m_firstChannel.data() + contextPixels;
    for (std::int32_t line = band.firstLine; line <= band.lastLine; ++line, samples += m_width) {
        const std::uint16_t* const source = m_manager.GetRingLine(line);
        for (std::int32_t x = 0; x < m_width; ++x) {
            samples[x] = source[3 * x];
        }
    }
    return MakeMask(m_labels.data(), firstLine, band.lastLine);
}

void CFilmRepairDust2::LabelBand(const DefectMask& mask, std::int32_t openLine) {
    // Windows have to lie wholly inside the lines held. One line more is left at the top because
    // the window is first set to the line before, whose own window must fit as well.
    const std::int32_t firstLine = std::max(openLine, m_radius + 1);
    const std::int32_t lastLine = mask.lastLine - m_radius;
    if (m_radius == 0 || m_width < m_window.GetSide() || lastLine < firstLine) return;

    m_window.MoveTo(firstLine - 1);
    if (m_lineSearch) m_lineSearch->Begin();
    for (std::int32_t line = firstLine; line <= lastLine; ++line) {
        m_window.LabelNextLine(mask.Row(line));
        if (m_lineSearch) m_lineSearch->LabelPoints(mask, line);
    }
    if (m_lineSearch) LinkLinePoints(mask, openLine);
    // Halos grow from dust and closed gaps count halos as dust, so this order is needed. Each
    // label set also takes a pixel out of the clean ones that ContinuesLine measures against.
    LabelHalos(mask, openLine);
    CloseGaps(mask, openLine);
    if (m_lineSearch) ExtendLines(mask, openLine);
}

// --- The surroundings of a pixel ---

namespace {

struct CleanPixels {
    std::int32_t count = 0;
    // Of what they are brighter than the value in question.
    std::int64_t sum = 0;
    std::int64_t squares = 0;
};

HOT_LOOP CleanPixels SumCleanPixels(const std::uint16_t* __restrict samples,
                                    const std::uint8_t* __restrict labels, std::int32_t pixels,
                                    std::uint16_t value) {
    std::int32_t count = 0;
    std::int64_t sum = 0;
    std::int64_t squares = 0;
    for (std::int32_t i = 0; i < pixels; ++i) {
        const std::int32_t isClean = labels[i] == kClean ? -1 : 0;
        const std::int32_t brighter = (samples[i] - value) & isClean;
        count -= isClean;
        sum += brighter;
        // The square of 65535 does not fit a signed 32-bit number but fits an unsigned one. A
        // negative difference gives the right square too, since the product wraps modulo 2^32.
        squares += static_cast<std::uint32_t>(brighter) * static_cast<std::uint32_t>(brighter);
    }
    return {count, sum, squares};
}

}  // namespace

bool CFilmRepairDust2::ContinuesLine(const DefectMask& mask, std::uint16_t value, Position place) {
    const std::int32_t left = std::max(place.x - m_radius, 0);
    const std::int32_t columns = std::min(place.x + m_radius + 1, m_width) - left;
    const std::int32_t top = std::max(place.line - m_radius, mask.firstLine);
    const std::int32_t rows = std::min(place.line + m_radius, mask.lastLine) - top + 1;

    // The window's rows are put together, so that one loop runs over all of it. What a row has too much is
    // overwritten by the next.
    const std::uint8_t* labels = &mask.At(left, top);
    const std::uint16_t* samples = m_firstChannel.data() + (labels - mask.labels);
    std::uint8_t* packedLabels = m_packed.labels.data();
    std::uint16_t* packedSamples = m_packed.samples.data();
    for (std::int32_t row = 0; row < rows; ++row) {
        // Reading on past a row's end reaches the next row, and after the last row the spare
        // places at the end of both vectors.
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
    // Squaring below would lose the sign, so a value not darker than the mean is turned away here.
    // At least two clean pixels are needed for the divisor count - 1.
    if (clean.count <= 1 || clean.sum <= 0) return false;
    const double sum = static_cast<double>(clean.sum);
    const double mean = sum / clean.count;
    const double variance = (static_cast<double>(clean.squares) - mean * sum) / (clean.count - 1);
    // Compares without a root. With a threshold of 9, a mean difference of 300 passes at a
    // deviation of 90 (90000 against 72900) and fails at 110 (108900).
    return mean * mean > m_threshold * variance;
}

// --- Halos, gaps and the ends of lines ---

namespace {

constexpr std::uint64_t kDustBits = 0x0808080808080808;
constexpr std::uint64_t kLineBits = 0x0606060606060606;

// Whether one of eight pixels has a label with one of these bits, or a pixel beside them in a row has.
inline bool HasLabelNear(const std::uint8_t* row, std::uint64_t bits) {
    std::uint64_t left, right;
    // The left word covers pixels -1 to 6 and the right one 1 to 8, so two reads take in the eight
    // and both neighbours.
    std::memcpy(&left, row - 1, 8);
    std::memcpy(&right, row + 1, 8);
    return ((left | right) & bits) != 0;
}

// Calls visit for each pixel from a line on, but not for the outermost. Where no label with one of the bits
// is near, eight pixels are passed at once.
template <class Visit>
void VisitNearLabels(const DefectMask& mask, std::int32_t openLine, std::uint64_t bits, Visit visit) {
    const std::int32_t firstLine = std::max(mask.firstLine + 1, openLine);
    const std::int32_t lastLine = mask.lastLine - 1;
    // Rounded up: a width of 100 has 98 inner pixels and 13 blocks, the last with two. Such a
    // short block is not tested as a whole but visited pixel by pixel.
    const std::int32_t blocks = (mask.width - 2 + 7) / 8;
    for (std::int32_t line = firstLine; line <= lastLine; ++line) {
        std::uint8_t* const row = mask.Row(line);
        for (std::int32_t j = 0; j < blocks; ++j) {
            const std::int32_t first = 1 + 8 * j;
            const std::int32_t count = std::min(8, mask.width - 1 - first);
            if (count == 8 && !HasLabelNear(row + first, bits) &&
                !HasLabelNear(row + first - mask.width, bits) &&
                !HasLabelNear(row + first + mask.width, bits)) {
                continue;
            }
            for (std::int32_t x = first; x < first + count; ++x) {
                // Visitors may set labels as they go, and pixels visited later see them.
                if (row[x] <= kIsolatedPoint) visit(row, x, line);
            }
        }
    }
}

}  // namespace

void CFilmRepairDust2::LabelHalos(const DefectMask& mask, std::int32_t openLine) {
    VisitNearLabels(mask, openLine, kDustBits, [&](std::uint8_t* row, std::int32_t x, std::int32_t line) {
        const bool touchesDust = row[x - 1] == kDust || row[x + 1] == kDust || row[x - m_width] == kDust ||
                                 row[x + m_width] == kDust;
        if (!touchesDust) return;
        // A halo is labelled differently from dust and so starts no further halo: the rim stays
        // one pixel wide.
        if (ContinuesLine(mask, m_firstChannel[row + x - mask.labels], {x, line})) row[x] = kDustHalo;
    });
}

void CFilmRepairDust2::CloseGaps(const DefectMask& mask, std::int32_t openLine) {
    const auto isDust = [](std::uint8_t label) { return label == kDust || label == kDustHalo; };
    VisitNearLabels(mask, openLine, kDustBits, [&](std::uint8_t* row, std::int32_t x, std::int32_t) {
        const std::int32_t dustNeighbors =
            isDust(row[x - 1]) + isDust(row[x + 1]) + isDust(row[x - m_width]) + isDust(row[x + m_width]);
        // Labels set here count at once, so a gap can close onwards to the right and down within
        // one sweep.
        if (dustNeighbors >= 3) row[x] = kDustHalo;
    });
}

void CFilmRepairDust2::ExtendLines(const DefectMask& mask, std::int32_t openLine) {
    VisitNearLabels(mask, openLine, kLineBits, [&](std::uint8_t* row, std::int32_t x, std::int32_t line) {
        const auto trace = [&](std::int32_t stepX, std::int32_t stepY, std::uint8_t label) {
            // Tested for each trace, since one started just before may have labelled this pixel.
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
