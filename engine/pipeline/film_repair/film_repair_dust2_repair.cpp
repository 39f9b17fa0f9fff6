// How labelled pixels are replaced: first those with clean neighbours, then what can be bridged from one side
// to the other, and last what is left, from the outside inwards.

#include <algorithm>
#include <array>

#include "engine/pipeline/film_repair/film_repair_dust2.h"
#include "engine/pipeline/film_repair/film_repair_manager.h"

namespace {

// Above, below, left, right.
constexpr std::int32_t kNeighbors[4][2] = {{0, -1}, {0, 1}, {-1, 0}, {1, 0}};

constexpr std::int32_t kEndless = 1 << 30;

// The mean of the two brightest pixels that were offered.
class BrightestPair {
public:
    void Offer(const std::uint16_t* pixel) {
        const std::int32_t brightness = pixel[0] + pixel[1] + pixel[2];
        ++m_count;
        if (brightness > m_brightness[0]) {
            m_pixels[1] = m_pixels[0];
            m_brightness[1] = m_brightness[0];
            m_pixels[0] = pixel;
            m_brightness[0] = brightness;
        } else if (brightness > m_brightness[1]) {
            m_pixels[1] = pixel;
            m_brightness[1] = brightness;
        }
    }
    bool IsComplete() const { return m_count >= 2; }
    std::int32_t GetMean(std::int32_t channel) const {
        return (m_pixels[0][channel] + m_pixels[1][channel]) / 2;
    }

private:
    std::int32_t m_count = 0;
    std::int32_t m_brightness[2] = {-1, -1};
    const std::uint16_t* m_pixels[2] = {};
};

}  // namespace

void CFilmRepairDust2::Repair(std::uint8_t* labels, std::int32_t lastLine) {
    const DefectMask mask = MakeMask(labels, GetFirstUnrepairedLine(), lastLine);
    m_lastRepairedLine = lastLine;
    ClearDone(mask);
    Positions open = BridgeSpans(mask, RepairFromNeighbors(mask));
    constexpr std::int32_t fillPasses = 4;
    for (std::int32_t pass = 0; pass < fillPasses && !open.empty(); ++pass) {
        open = FillFromNeighbors(mask, open);
    }
}

// The line above the band is repaired already, and the first lines below it have their labels.
bool CFilmRepairDust2::IsClean(const DefectMask& mask, std::int32_t x, std::int32_t line) const {
    if (x < 0 || x >= m_width || line < 0) return false;
    if (line < mask.firstLine) return line == mask.firstLine - 1;
    return line <= std::min(mask.lastLine + kKnownLines, m_bandLastLine) && mask.At(x, line) == kClean;
}

CFilmRepairDust2::Positions CFilmRepairDust2::RepairFromNeighbors(const DefectMask& mask) {
    Positions open;
    for (std::int32_t line = mask.firstLine; line <= mask.lastLine; ++line) {
        const std::uint8_t* const row = mask.Row(line);
        const std::uint16_t* const pixels = m_manager.GetRingLine(line);
        const std::uint16_t* const above = line > 0 ? m_manager.GetRingLine(line - 1) : nullptr;
        const std::uint16_t* const below = m_manager.GetRingLine(line + 1);
        for (std::int32_t x = FindLabel(row, 0, m_width); x < m_width; x = FindLabel(row, x + 1, m_width)) {
            BrightestPair pair;
            if (!IsLineLabel(row[x])) {
                if (IsClean(mask, x, line - 1)) pair.Offer(above + 3 * x);
                if (IsClean(mask, x, line + 1)) pair.Offer(below + 3 * x);
                if (x > 0 && row[x - 1] == kClean) pair.Offer(pixels + 3 * (x - 1));
                if (x < m_width - 1 && row[x + 1] == kClean) pair.Offer(pixels + 3 * (x + 1));
            }
            if (!pair.IsComplete()) {
                open.push_back({x, line});
                continue;
            }
            m_manager.SetPixel(x, line, pair.GetMean(0), pair.GetMean(1), pair.GetMean(2));
            SetDone(mask, x, line);
        }
    }
    return open;
}

CFilmRepairDust2::ColumnSpan CFilmRepairDust2::FindColumnSpan(const DefectMask& mask, Position place,
                                                              bool mayBeCut) const {
    const auto [x, line] = place;
    const std::int32_t lastKnown = mask.lastLine + kKnownLines;
    std::int32_t top = line - 1;
    std::int32_t bottom = line + 1;
    while (top >= mask.firstLine && !IsClean(mask, x, top)) {
        --top;
    }
    while (bottom <= lastKnown && !IsClean(mask, x, bottom)) {
        ++bottom;
    }
    const bool isCut = mayBeCut && bottom > lastKnown;
    const bool hasEnds = IsClean(mask, x, top) && (isCut || IsClean(mask, x, bottom));
    return {top, bottom, hasEnds ? bottom - top : kEndless, isCut};
}

// Pixels whose runs are endless in both directions are left over.
CFilmRepairDust2::Positions CFilmRepairDust2::BridgeSpans(const DefectMask& mask, const Positions& open) {
    // The labelled pixels of a line fraction their horizontal run, which is measured once.
    std::int32_t runLine = -1;
    std::int32_t left = 0;
    std::int32_t right = 0;
    Positions leftOver;
    for (const auto& [x, line] : open) {
        if (IsDone(mask, x, line)) continue;
        if (line != runLine || x >= right) {
            const std::uint8_t* const row = mask.Row(line);
            runLine = line;
            for (left = x; left >= 0 && row[left] != kClean; --left) {
            }
            for (right = x; right < m_width && row[right] != kClean; ++right) {
            }
        }
        const std::int32_t across = left < 0 || right >= m_width ? kEndless : right - left;
        // A hair that lies across the end of the band goes on from its clean side; the next band does the
        // rest.
        const bool mayBeCut = across > m_window.GetSide();
        const ColumnSpan down = FindColumnSpan(mask, {x, line}, mayBeCut);
        if (std::min(across, down.length) == kEndless) {
            leftOver.push_back({x, line});
        } else if (across <= down.length) {
            Bridge(mask, {left, line}, {right, line}, {right, line});
        } else {
            Bridge(mask, {x, down.top}, {x, down.bottom}, {x, down.isCut ? down.top : down.bottom});
        }
    }
    return leftOver;
}

// A straight line of colour between the clean pixels on both sides would look smooth in a grainy picture: it
// gets the grain of the pixels above its start.
void CFilmRepairDust2::Bridge(const DefectMask& mask, Position from, Position to, Position endColor) {
    const std::int32_t length = to.x - from.x + to.line - from.line;
    const std::int32_t stepX = to.x > from.x;
    const std::int32_t stepY = to.line > from.line;
    constexpr std::int32_t mostDetails = 8;
    std::array<std::array<std::int32_t, 3>, mostDetails> details{};
    // One line alone would shift the whole bridge.
    const std::int32_t detailCount = from.line > 2 ? std::min(from.line - 1, mostDetails) : 0;
    if (detailCount > 0) m_manager.ColumnDetail(from.x, from.line, details.data(), detailCount);

    const std::uint16_t* const start = m_manager.GetPixel(from.x, from.line);
    const std::uint16_t* const end = m_manager.GetPixel(endColor.x, endColor.line);
    for (std::int32_t i = 1; i < length; ++i) {
        const std::int32_t x = from.x + stepX * i;
        const std::int32_t line = from.line + stepY * i;
        if (line < mask.firstLine || line > mask.lastLine || IsDone(mask, x, line)) continue;
        const double fraction = static_cast<double>(i) / length;
        const auto& grain = details[detailCount > 0 ? i % detailCount : 0];
        const auto blend = [&](std::size_t channel) {
            return start[channel] + fraction * (end[channel] - start[channel]) + grain[channel];
        };
        m_manager.SetPixelClamped(x, line, blend(0), blend(1), blend(2));
        SetDone(mask, x, line);
    }
}

CFilmRepairDust2::Positions CFilmRepairDust2::FillFromNeighbors(const DefectMask& mask,
                                                                const Positions& open) {
    Positions leftOver;
    for (const auto& [x, line] : open) {
        BrightestPair pair;
        for (const auto& [dx, dy] : kNeighbors) {
            if (IsClean(mask, x + dx, line + dy) || IsDone(mask, x + dx, line + dy)) {
                pair.Offer(m_manager.GetPixel(x + dx, line + dy));
            }
        }
        if (!pair.IsComplete()) {
            leftOver.push_back({x, line});
            continue;
        }
        m_manager.SetPixel(x, line, pair.GetMean(0), pair.GetMean(1), pair.GetMean(2));
        SetDone(mask, x, line);
    }
    return leftOver;
}
