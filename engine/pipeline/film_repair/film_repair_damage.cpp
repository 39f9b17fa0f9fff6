/*
 * Keeps account of the bands of lines that a detector labels and repairs, and replaces labelled
 * pixels from the picture around them. Repair floods connected labels into regions: small ones get
 * a weighted mean of near clean pixels, larger ones are bridged by straight runs of colour and
 * then smoothed. What is bridged loses its labels, so the mask carries the rest from one pass to
 * the next. The picture is read and written through the manager, and the line counters decide
 * where the next band opens.
 */
#include "engine/pipeline/film_repair/film_repair_damage.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "engine/pipeline/film_repair/cubic_fit.h"
#include "engine/pipeline/film_repair/film_repair_manager.h"

CFilmRepairDamage::CFilmRepairDamage(CFilmRepairManager& manager, bool shows)
    : m_manager(manager), m_shows(shows), m_width(manager.GetWidth()) {}

std::int32_t CFilmRepairDamage::GetFinishedLine() {
    m_lastFinalLine = std::min(m_lastFinalLine, m_lastRepairedLine);
    return m_lastFinalLine;
}

// Call this before m_lastFinalLine is moved on, since the band starts at the first open line.
// Lines labelled earlier without being final are cleared here and labelled anew.
DefectMask CFilmRepairDamage::BeginBand(std::uint8_t* mask, std::int32_t lastLine) {
    m_bandFirstLine = GetFirstOpenLine();
    m_bandLastLine = lastLine;
    const DefectMask band = MakeMask(mask, m_bandFirstLine, m_bandLastLine);
    std::fill_n(mask, band.GetPixelCount(), std::uint8_t{kClean});
    return band;
}

// A clean pixel gives 0 and a diagonal neighbour counts as 1. Places outside the mask do not count
// as clean. When nothing is found up to distance 19, the result is 20.
std::int32_t CFilmRepairDamage::DistanceToClean(const DefectMask& mask, std::int32_t x,
                                                std::int32_t line) const {
    constexpr std::int32_t farthest = 20;
    const auto isClean = [&](std::int32_t column, std::int32_t row) {
        return mask.Contains(column, row) && mask.At(column, row) == kClean;
    };
    for (std::int32_t distance = 0; distance < farthest; ++distance) {
        for (std::int32_t i = -distance; i <= distance; ++i) {
            if (isClean(x + i, line - distance) || isClean(x + i, line + distance) ||
                isClean(x - distance, line + i) || isClean(x + distance, line + i)) {
                return distance;
            }
        }
    }
    return farthest;
}

// --- Region repair ---

struct CFilmRepairDamage::Region {
    struct Pixel {
        std::int32_t x;
        std::int32_t line;
    };
    std::vector<Pixel> pixels;
    std::int32_t left;
    std::int32_t right;
    std::int32_t top;
    std::int32_t bottom;
    std::int32_t spreadX = 0;
    std::int32_t spreadY = 0;
};

void CFilmRepairDamage::Repair(std::uint8_t* labels, std::int32_t lastLine) {
    const DefectMask mask = MakeMask(labels, GetFirstUnrepairedLine(), lastLine);
    constexpr std::int32_t passes = 3;
    // A pass that bridges part of a region leaves a smaller one, which may then meet the
    // conditions in the next pass. The loop ends early once no region reports a way left open.
    for (std::int32_t pass = 0; pass < passes && !RepairRegions(mask); ++pass) {
    }
    m_lastRepairedLine = lastLine - 1;
}

bool CFilmRepairDamage::RepairRegions(const DefectMask& mask) {
    constexpr std::size_t smallRegion = 8;
    bool complete = true;
    // Each pass floods afresh, since labels may have been cleared in between. Within a pass the
    // marks keep a region that still has labels, such as a small one, from being flooded again.
    ClearDone(mask);
    for (std::int32_t line = mask.firstLine; line <= mask.lastLine; ++line) {
        const std::uint8_t* const row = mask.Row(line);
        for (std::int32_t x = FindLabel(row, 0, m_width); x < m_width; x = FindLabel(row, x + 1, m_width)) {
            if (IsDone(mask, x, line)) continue;
            const Region region = FloodRegion(mask, x, line);
            if (region.pixels.size() < smallRegion) {
                FillByDistance(mask, region);
            } else if (!FillByInterpolation(mask, region)) {
                complete = false;
            }
        }
    }
    return complete;
}

namespace {

std::int32_t GetSpread(double sum, double sumOfSquares, double count) {
    const double mean = sum / count;
    // Rounding can push the variance slightly below zero, where the root is no number; hence the
    // limit. Offsets 0, 1, 2 and 3 have sum 6 and squares 14: 3.5 - 2.25 = 1.25, the root is 1.12
    // and the result 1.
    return static_cast<std::int32_t>(std::sqrt(std::max(sumOfSquares / count - mean * mean, 0.0)) + 0.5);
}

}  // namespace

// The region's own list of pixels is the list of those whose neighbours are still to be looked at, so that
// its size has no limit.
CFilmRepairDamage::Region CFilmRepairDamage::FloodRegion(const DefectMask& mask, std::int32_t x,
                                                         std::int32_t line) {
    Region region{{}, x, x, line, line};
    const auto visit = [&](std::int32_t column, std::int32_t row) {
        if (!mask.Contains(column, row) || mask.At(column, row) == kClean || IsDone(mask, column, row)) {
            return;
        }
        // Marking before listing keeps a pixel that several neighbours reach from being listed
        // twice.
        SetDone(mask, column, row);
        region.pixels.push_back({column, row});
    };
    visit(x, line);
    double sumX = 0, squaresX = 0, sumY = 0, squaresY = 0;
    for (std::size_t i = 0; i < region.pixels.size(); ++i) {
        // A copy, not a reference: visit may make the vector grow and move its elements.
        const auto [column, row] = region.pixels[i];
        region.left = std::min(region.left, column);
        region.right = std::max(region.right, column);
        region.top = std::min(region.top, row);
        region.bottom = std::max(region.bottom, row);
        const double dx = column - x;
        const double dy = row - line;
        sumX += dx;
        squaresX += dx * dx;
        sumY += dy;
        squaresY += dy * dy;
        // Only the four direct neighbours are followed, so parts that touch at a corner become
        // separate regions.
        visit(column, row - 1);
        visit(column - 1, row);
        visit(column + 1, row);
        visit(column, row + 1);
    }
    const double count = static_cast<double>(region.pixels.size());
    region.spreadX = GetSpread(sumX, squaresX, count);
    region.spreadY = GetSpread(sumY, squaresY, count);
    return region;
}

// Each pixel takes the first clean one within four steps above, below, left and right, weighted by
// inverse distance. Only clean pixels are read and the labels stay, so the order does not matter.
// A pixel with no clean one in reach keeps its colour.
void CFilmRepairDamage::FillByDistance(const DefectMask& mask, const Region& region) {
    constexpr std::int32_t farthest = 4;
    constexpr std::int32_t directions[4][2] = {{0, -1}, {0, 1}, {-1, 0}, {1, 0}};
    for (const auto& [x, line] : region.pixels) {
        const std::uint16_t* found[4];
        std::int32_t distances[4];
        std::int32_t foundCount = 0;
        std::int32_t largest = 0;
        for (const auto& [dx, dy] : directions) {
            for (std::int32_t distance = 1; distance <= farthest; ++distance) {
                const std::int32_t column = x + dx * distance;
                const std::int32_t row = line + dy * distance;
                if (!mask.Contains(column, row)) break;
                if (mask.At(column, row) != kClean) continue;
                found[foundCount] = m_manager.GetPixel(column, row);
                distances[foundCount++] = distance;
                largest = std::max(largest, distance);
                break;
            }
        }
        if (foundCount == 0) continue;
        std::array<double, 3> color{};
        double weights = 0;
        for (std::int32_t i = 0; i < foundCount; ++i) {
            // At distances 1 and 3 the weights are 3 and 1, so the nearer pixel gives three
            // quarters of the colour.
            const double weight = static_cast<double>(largest) / distances[i];
            weights += weight;
            for (std::size_t channel = 0; channel < 3; ++channel) {
                color[channel] += weight * found[i][channel];
            }
        }
        m_manager.SetPixelClamped(x, line, color[0] / weights, color[1] / weights, color[2] / weights);
    }
}

namespace {

// The region's box and a pixel more on every side, copied from the ring, so that what is filled can be
// smoothed with its surroundings.
class WorkCopy {
public:
    WorkCopy(const CFilmRepairManager& manager, std::int32_t left, std::int32_t top, std::int32_t right,
             std::int32_t bottom, std::int32_t lastLine)
        : m_left(left - 1), m_top(top - 1), m_width(right - left + 3) {
        for (std::int32_t line = top - 1; line <= bottom + 1; ++line) {
            for (std::int32_t x = left - 1; x <= right + 1; ++x) {
                const std::uint16_t* const pixel =
                    manager.GetPixel(std::clamp(x, 0, manager.GetWidth() - 1), std::clamp(line, 0, lastLine));
                m_pixels.push_back({pixel[0], pixel[1], pixel[2]});
            }
        }
    }

    RepairPixel& At(std::int32_t x, std::int32_t line) {
        return m_pixels[std::size_t(line - m_top) * m_width + (x - m_left)];
    }
    // The 3 x 3 box mean. It leaves out what is still damaged, such as the rest of a region in the next band,
    // which would be drawn back into the repair.
    std::array<std::int32_t, 3> GetMean(std::int32_t x, std::int32_t line, const DefectMask& mask) {
        std::array<std::int32_t, 3> sums{};
        std::int32_t count = 0;
        for (std::int32_t dy = -1; dy <= 1; ++dy) {
            for (std::int32_t dx = -1; dx <= 1; ++dx) {
                // Lines above the band have no labels in this mask and are taken as repaired
                // already.
                const bool isAboveBand = line + dy < mask.firstLine;
                if (!isAboveBand &&
                    (!mask.Contains(x + dx, line + dy) || mask.At(x + dx, line + dy) != kClean))
                    continue;
                for (std::size_t channel = 0; channel < 3; ++channel) {
                    sums[channel] += At(x + dx, line + dy)[channel];
                }
                ++count;
            }
        }
        for (std::int32_t& sum : sums) {
            // Adding half the count rounds to the nearest. The count is not zero, because the
            // caller clears the label of the pixel itself before asking for its mean.
            sum = (sum + count / 2) / count;
        }
        return sums;
    }

private:
    std::int32_t m_left;
    std::int32_t m_top;
    std::int32_t m_width;
    std::vector<RepairPixel> m_pixels;
};

// The fine structure of the picture left of a region, tiled over it. Only very large regions get any.
class GrainBlock {
public:
    GrainBlock(const CFilmRepairManager& manager, std::size_t regionPixels, std::int32_t left,
               std::int32_t top) {
        constexpr std::size_t largestSmoothRegion = 50'000'000;
        // With every sample at mid scale Get returns 0, so a region that gets no grain is only
        // smoothed.
        m_samples.fill(kMidScale);
        if (regionPixels > largestSmoothRegion)
            manager.TextureBlock(m_samples.data(), std::max(left - kSide, 0), top);
    }
    std::int32_t Get(std::int32_t x, std::int32_t line, std::int32_t channel) const {
        return m_samples[3 * (line % kSide * kSide + x % kSide) + channel] - kMidScale;
    }

private:
    static constexpr std::int32_t kSide = 8;
    static constexpr std::uint16_t kMidScale = 32768;
    std::array<std::uint16_t, 3 * kSide * kSide> m_samples;
};

}  // namespace

// The columns of a region, or its lines, whichever cross it on the shorter way. Places are told by where they
// lie along such a way, and by which way it is.
class CFilmRepairDamage::Crossing {
public:
    // By columns, along counts lines; otherwise a way is a line and along counts columns. The mask
    // is kept by reference and has to outlive this object.
    Crossing(const DefectMask& mask, const Region& region, bool byColumns)
        : m_mask(mask),
          m_byColumns(byColumns),
          m_first(byColumns ? region.top : region.left),
          m_last(byColumns ? region.bottom : region.right),
          m_firstWay(byColumns ? region.left : region.top),
          m_lastWay(byColumns ? region.right : region.bottom) {}

    Region::Pixel Locate(std::int32_t along, std::int32_t way) const {
        return m_byColumns ? Region::Pixel{way, along} : Region::Pixel{along, way};
    }
    bool IsLabelled(std::int32_t along, std::int32_t way) const {
        const auto [x, line] = Locate(along, way);
        return m_mask.Contains(x, line) && m_mask.At(x, line) != kClean;
    }

    // What has to be bridged on a way. The pixels beside the region count too.
    struct Span {
        std::int32_t way;
        std::int32_t first;
        std::int32_t last;
    };
    // Each span runs from the first to the last place labelled on the way or on one beside it,
    // holes included. The widening moves the supporting pixels away from damage next to them.
    std::vector<Span> FindSpans() const {
        std::vector<Span> spans;
        for (std::int32_t way = m_firstWay; way <= m_lastWay; ++way) {
            Span span{way, m_last + 1, m_first - 1};
            for (std::int32_t along = m_first; along <= m_last; ++along) {
                if (!IsLabelled(along, way) && !IsLabelled(along, way - 1) && !IsLabelled(along, way + 1)) {
                    continue;
                }
                span.first = std::min(span.first, along);
                span.last = along;
            }
            if (span.first <= span.last) spans.push_back(span);
        }
        return spans;
    }
    // A straight line of colour between the pixels around a span. False when there are none.
    bool FitBridge(const CFilmRepairManager& manager, const Span& span, CubicSet& bridge) const {
        const std::int32_t before = span.first - 1;
        const std::int32_t after = span.last + 1;
        const std::int32_t end = m_byColumns ? m_mask.lastLine : m_mask.width;
        // Two places are wanted beyond each end, though the colour comes from the nearer one: a
        // span starting at 2 passes, one starting at 1 does not. The start is tested against 0 and
        // not the band's first line, so a bridge may rest on lines above the band.
        if (before - 1 < 0 || after + 1 >= end) return false;
        const auto getColor = [&](std::int32_t along) -> RepairPixel {
            const auto [x, line] = Locate(along, span.way);
            const std::uint16_t* const pixel = manager.GetPixel(x, line);
            return {pixel[0], pixel[1], pixel[2]};
        };
        bridge = FitLine(before, getColor(before), after, getColor(after));
        return true;
    }

private:
    const DefectMask& m_mask;
    const bool m_byColumns;
    const std::int32_t m_first;
    const std::int32_t m_last;
    const std::int32_t m_firstWay;
    const std::int32_t m_lastWay;
};

// Columns or lines that cannot be bridged keep their labels for the next pass, where they are a smaller
// region.
bool CFilmRepairDamage::FillByInterpolation(const DefectMask& mask, const Region& region) {
    constexpr std::int32_t margin = 4;
    // The smaller spread gives the shorter bridges: a flat scratch with spreadX 40 and spreadY 1
    // is crossed by columns. Equal spreads, or a region close to the band's end, are crossed along
    // the lines, which needs room at both sides; without it the labels stay.
    const bool byColumns = region.spreadY < region.spreadX && region.bottom < mask.lastLine - margin;
    if (!byColumns && (region.left < margin || region.right > m_width - margin)) return false;

    const Crossing crossing(mask, region, byColumns);
    WorkCopy copy(m_manager, region.left, region.top, region.right, region.bottom, mask.lastLine);
    std::vector<Region::Pixel> filled;
    bool complete = true;
    // All spans are found before the first is filled, which clears its labels.
    for (const Crossing::Span& span : crossing.FindSpans()) {
        CubicSet bridge;
        if (!crossing.FitBridge(m_manager, span, bridge)) {
            complete = false;
            continue;
        }
        for (std::int32_t along = span.first; along <= span.last; ++along) {
            // Holes in the region keep their own colour. Labelled pixels of another region that
            // lie on this span are filled too, as the mask does not tell regions apart.
            if (!crossing.IsLabelled(along, span.way)) continue;
            const auto [x, line] = crossing.Locate(along, span.way);
            // Clearing the label lets GetMean use this pixel and keeps it out of the next pass.
            mask.At(x, line) = kClean;
            copy.At(x, line) = EvaluateCubic(along, bridge);
            filled.push_back({x, line});
        }
    }
    const GrainBlock grain(m_manager, region.pixels.size(), region.left, region.top);
    // Smoothing waits until all bridges are in the copy. Means are read from the copy and written
    // to the manager, so no mean contains another mean.
    for (const auto& [x, line] : filled) {
        const auto [red, green, blue] = copy.GetMean(x, line, mask);
        m_manager.SetPixelClamped(x, line, red + grain.Get(x, line, 0), green + grain.Get(x, line, 1),
                                  blue + grain.Get(x, line, 2));
    }
    return complete;
}
