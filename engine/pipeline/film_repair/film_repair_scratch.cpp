#include "engine/pipeline/film_repair/film_repair_scratch.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

#include "engine/pipeline/film_repair/cubic_fit.h"
#include "engine/pipeline/film_repair/film_repair_manager.h"

namespace {

constexpr double kInchesPerMillimetre = 0.03937007874015748;
constexpr std::int32_t kMargin = 4;

}  // namespace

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
    std::swap(m_current, m_carried);
    const bool continues = m_lastFinalLine > 0;
    const DefectMask mask = BeginBand(labels, lastLine);
    m_current.firstLine = lastLine - m_wideningRadius - 3;
    if (continues) CarryOver(mask);
    std::fill(m_carried.labels.begin(), m_carried.labels.end(), std::uint8_t{kClean});
    TraceSeeds(mask);
    Widen(mask);
    m_lastFinalLine = lastLine - m_wideningRadius;
    return m_lastFinalLine;
}

// --- Examination ---

void CFilmRepairScratch::FillLineTable(std::int32_t firstLine, std::int32_t lastLine) {
    m_tableFirstLine = firstLine;
    m_lineTable.clear();
    for (std::int32_t line = firstLine; line <= lastLine; ++line) {
        m_lineTable.push_back(m_manager.GetRingLine(line));
    }
}

// Each direction compares the line through the pixel with seven pixels on both sides. The dark has to be thin
// as well: two pixels beside the line the picture must be as bright as three pixels beside it.
CFilmRepairScratch::Response CFilmRepairScratch::LineResponse(std::int32_t x, std::int32_t line,
                                                              std::int32_t channel) const {
    const std::uint16_t* const* const lines = m_lineTable.data() + (line - m_tableFirstLine);
    const std::ptrdiff_t first = 3 * std::ptrdiff_t{x} + channel;
    const auto P = [&](std::int32_t i, std::int32_t j) -> std::int32_t { return lines[i][first + 3 * j]; };

    struct Direction {
        std::int32_t centre;
        std::int32_t side1;
        std::int32_t side2;
        std::int32_t GetResponse() const { return centre - side1 - side2; }
    };
    const std::int32_t middle = 6 * P(0, 0);
    const Direction directions[4] = {
        {middle + 5 * P(-1, 0) + 5 * P(1, 0),
         P(-1, -1) + P(0, -1) + P(1, -1) + P(-2, -2) + P(-1, -2) + P(1, -2) + P(2, -2),
         P(-1, 1) + P(0, 1) + P(1, 1) + P(-2, 2) + P(-1, 2) + P(1, 2) + P(2, 2)},
        {middle + 5 * P(0, -1) + 5 * P(0, 1),
         P(-1, -1) + P(-1, 0) + P(-1, 1) + P(-2, -2) + P(-2, -1) + P(-2, 1) + P(-2, 2),
         P(1, -1) + P(1, 0) + P(1, 1) + P(2, -2) + P(2, -1) + P(2, 1) + P(2, 2)},
        {middle + 5 * P(-1, -1) + 5 * P(1, 1),
         P(-1, 0) + P(0, 1) + P(-1, 1) + P(-2, 0) + P(0, 2) + P(-2, 1) + P(-1, 2),
         P(1, 0) + P(0, -1) + P(1, -1) + P(2, 0) + P(0, -2) + P(2, -1) + P(1, -2)},
        {middle + 5 * P(-1, 1) + 5 * P(1, -1),
         P(-1, 0) + P(0, -1) + P(-1, -1) + P(-2, 0) + P(0, -2) + P(-2, -1) + P(-1, -2),
         P(1, 0) + P(0, 1) + P(1, 1) + P(2, 0) + P(0, 2) + P(2, 1) + P(1, 2)}};

    std::int32_t best = 0;
    bool isAlone = true;
    for (std::int32_t i = 1; i < 4; ++i) {
        const std::int32_t difference = directions[i].GetResponse() - directions[best].GetResponse();
        if (difference == 0) isAlone = false;
        if (difference < 0) {
            best = i;
            isAlone = true;
        }
    }
    const Direction& darkest = directions[best];
    const std::int32_t response = darkest.GetResponse();
    if (!isAlone || response >= 0 || darkest.centre >= 2 * darkest.side1 ||
        darkest.centre >= 2 * darkest.side2) {
        return {};
    }

    std::int32_t thinness = 0;
    switch (best + kVerticalLine) {
        case kVerticalLine:
            thinness = 2 * P(0, -2) + 2 * P(0, 2) + P(-1, -2) + P(1, -2) + P(-1, 2) + P(1, 2) - P(-1, -3) -
                       P(0, -3) - P(1, -3) - P(-1, 3) - P(0, 3) - P(1, 3);
            break;
        case kHorizontalLine:
            thinness = 2 * P(-2, 0) + 2 * P(2, 0) + P(-2, -1) + P(-2, 1) + P(2, -1) + P(2, 1) - P(-3, -1) -
                       P(-3, 0) - P(-3, 1) - P(3, -1) - P(3, 0) - P(3, 1);
            break;
        case kFallingLine:
            thinness = 2 * P(-1, 1) + 2 * P(1, -1) + P(-2, 1) + P(-1, 2) + P(1, -2) + P(2, -1) - P(-3, 1) -
                       P(-1, 3) - P(1, -3) - P(3, -1) - P(-2, 2) - P(2, -2);
            break;
        default:
            thinness = 2 * P(-1, -1) + 2 * P(1, 1) + P(-2, -1) + P(-1, -2) + P(2, 1) + P(1, 2) - P(-3, -1) -
                       P(-1, -3) - P(3, 1) - P(1, 3) - P(-2, -2) - P(2, 2);
            break;
    }
    if (thinness <= 0) return {};
    const bool isDiagonal = best + kVerticalLine >= kFallingLine;
    return {static_cast<std::uint8_t>(best + kVerticalLine), isDiagonal ? response * 5 / 4 : response};
}

// Along a row or a column of pixels, each run of responses leaves one seed where it is strongest.
template <class GetPoint>
void CFilmRepairScratch::ScanForSeeds(std::int32_t first, std::int32_t last, std::uint8_t label,
                                      std::uint8_t otherLabel, GetPoint getPoint) {
    const std::int32_t threshold = m_manager.GetSettings().GetSecondThreshold();
    std::int32_t lowest = kNoResponse;
    Point place{};
    const auto endRun = [&] {
        if (lowest != kNoResponse) m_manager.SetMask(place.x, place.y, label);
        lowest = kNoResponse;
    };
    for (std::int32_t i = first; i <= last; ++i) {
        const Point point = getPoint(i);
        const Response response = PixelResponse(point.x, point.y);
        if (response.label == kClean || response.strength >= threshold || response.label == otherLabel) {
            endRun();
        } else if (response.strength < lowest) {
            lowest = response.strength;
            place = point;
        }
    }
    endRun();
}

void CFilmRepairScratch::ExamineLine(std::int32_t line) {
    const std::int32_t spacing = m_gridSpacing;
    if (spacing <= 1 || line % spacing != 0 || line < spacing + kMargin) return;
    FillLineTable(line - spacing - kMargin, line + kMargin);
    const std::int32_t last = m_width - 1 - kMargin;
    ScanForSeeds(kMargin, last, kVerticalLine, kHorizontalLine, [&](std::int32_t x) {
        return Point{x, line};
    });
    for (std::int32_t x = (kMargin + spacing - 1) / spacing * spacing; x <= last; x += spacing) {
        ScanForSeeds(line - spacing + 1, line, kHorizontalLine, kVerticalLine, [&](std::int32_t y) {
            return Point{x, y};
        });
        const Point corner{x - spacing, line - spacing};
        if (corner.x >= kMargin && TraceSquare(corner)) CloseGaps(corner);
    }
    m_seedLimit = line - spacing;
}

// From each seed on the border of a grid square the line is followed inwards. The border is walked clockwise.
bool CFilmRepairScratch::TraceSquare(Point corner) {
    const std::int32_t side = m_gridSpacing;
    const Point opposite{corner.x + side, corner.y + side};
    bool labelled = false;
    const auto tryTrace = [&](Point border, Point inward) {
        const std::uint8_t label = m_manager.GetMask(border.x, border.y);
        const std::uint8_t alongSide = inward.x == 0 ? kHorizontalLine : kVerticalLine;
        if (label != kClean && label != alongSide && TraceInward(border, inward, corner)) labelled = true;
    };
    for (std::int32_t i = 0; i <= side; ++i) {
        tryTrace({corner.x + i, corner.y}, {0, 1});
    }
    for (std::int32_t i = 1; i <= side; ++i) {
        tryTrace({opposite.x, corner.y + i}, {-1, 0});
    }
    for (std::int32_t i = 1; i <= side; ++i) {
        tryTrace({opposite.x - i, opposite.y}, {0, -1});
    }
    for (std::int32_t i = 1; i <= side; ++i) {
        tryTrace({corner.x, opposite.y - i}, {1, 0});
    }
    return labelled;
}

// Goes one step inwards and to the side where the line is. Without a label the line has ended.
CFilmRepairScratch::Response CFilmRepairScratch::FindNextInward(Point& place, Point inward) const {
    const Point across{inward.x == 0, inward.y == 0};
    const Point ahead{place.x + inward.x, place.y + inward.y};
    const auto respond = [&](std::int32_t side) {
        return PixelResponse(ahead.x + side * across.x, ahead.y + side * across.y);
    };
    const Response before = respond(-1);
    const Response middle = respond(0);
    const Response after = respond(1);
    // A place without a label has the highest response, so that comparing is enough.
    std::int32_t side = 0;
    if (middle.label == kClean && (before.label != kClean || after.label != kClean)) {
        side = before.strength < after.strength ? -1 : 1;
    } else if (before.strength < middle.strength && before.strength < after.strength) {
        side = -1;
    } else if (after.strength < middle.strength && after.strength < before.strength) {
        side = 1;
    }
    place = {ahead.x + side * across.x, ahead.y + side * across.y};
    return side < 0 ? before : side > 0 ? after : middle;
}

bool CFilmRepairScratch::TraceInward(Point border, Point inward, Point corner) {
    constexpr std::int32_t decisiveStep = 4;
    const std::int32_t side = m_gridSpacing;
    const bool isVertical = inward.x == 0;
    const std::uint8_t straight = isVertical ? kVerticalLine : kHorizontalLine;
    const std::uint8_t sideways = isVertical ? kHorizontalLine : kVerticalLine;
    const std::int32_t direction = inward.x + inward.y;
    std::int32_t drift = 0;
    std::uint8_t diagonal = kClean;
    bool acceptsStraight = true;
    bool labelled = false;

    Point place = border;
    Point reached = border;
    for (std::int32_t step = 1; step <= side; ++step) {
        const Response response = FindNextInward(place, inward);
        if (response.label == kClean) return labelled;
        if (place.x < corner.x || place.x > corner.x + side || place.y < corner.y ||
            place.y > corner.y + side)
            break;
        if (response.label == sideways) break;
        const std::int32_t offset = isVertical ? place.x - border.x : place.y - border.y;
        if (step == decisiveStep) {
            drift = offset;
            acceptsStraight = std::abs(drift) != decisiveStep;
            // Upwards and to the left a drift means the other diagonal.
            if (drift != 0) diagonal = drift * direction > 0 ? kFallingLine : kRisingLine;
        }
        if (step >= decisiveStep) {
            const bool isAccepted =
                response.label == diagonal || (acceptsStraight && response.label == straight);
            if (!isAccepted || std::abs(offset - step * drift / decisiveStep) > 2) break;
        }
        reached = place;
        if (m_manager.GetMask(place.x, place.y) == kClean) {
            const bool isOpposite = step == side && direction > 0;
            m_manager.SetMask(place.x, place.y, isOpposite ? straight : response.label);
            labelled = true;
        }
    }
    const std::int32_t dx = reached.x - border.x;
    const std::int32_t dy = reached.y - border.y;
    if (dx != 0 && dy != 0 && 2 * std::abs(dx) >= std::abs(dy) && 2 * std::abs(dy) >= std::abs(dx)) {
        m_manager.SetMask(border.x, border.y, (dx > 0) == (dy > 0) ? kFallingLine : kRisingLine);
    }
    return labelled;
}

void CFilmRepairScratch::CloseGaps(Point corner) {
    const auto labelAt = [&](std::int32_t x, std::int32_t y) { return m_manager.GetMask(x, y); };
    const auto isAnyLine = [&](Point a, Point b, Point c) {
        return IsLineLabel(labelAt(a.x, a.y)) || IsLineLabel(labelAt(b.x, b.y)) ||
               IsLineLabel(labelAt(c.x, c.y));
    };
    const auto closingLabel = [&](std::int32_t x, std::int32_t y) -> std::uint8_t {
        const std::uint8_t above = labelAt(x, y - 1);
        const bool aboveContinues =
            IsLineLabel(above) && isAnyLine({x - 1, y - 2}, {x, y - 2}, {x + 1, y - 2});
        if (aboveContinues && isAnyLine({x, y + 1}, {x + 1, y + 1}, {x - 1, y + 1})) return above;
        const std::uint8_t left = labelAt(x - 1, y);
        const bool leftContinues = IsLineLabel(left) && isAnyLine({x - 2, y - 1}, {x - 2, y}, {x - 2, y + 1});
        if (leftContinues && isAnyLine({x + 1, y}, {x + 1, y + 1}, {x + 1, y - 1})) return left;
        if (aboveContinues || leftContinues) return kClean;

        const std::uint8_t upperLeft = labelAt(x - 1, y - 1);
        if (IsLineLabel(upperLeft) && isAnyLine({x - 2, y - 1}, {x - 2, y - 2}, {x - 1, y - 2})) {
            return isAnyLine({x + 1, y + 1}, {x, y + 1}, {x + 1, y}) ? upperLeft : std::uint8_t{kClean};
        }
        const std::uint8_t upperRight = labelAt(x + 1, y - 1);
        const bool continues =
            IsLineLabel(upperRight) && isAnyLine({x + 2, y - 1}, {x + 2, y - 2}, {x + 1, y - 2});
        return continues && isAnyLine({x - 1, y + 1}, {x, y + 1}, {x - 1, y}) ? upperRight
                                                                              : std::uint8_t{kClean};
    };
    for (std::int32_t y = corner.y; y < corner.y + m_gridSpacing; ++y) {
        for (std::int32_t x = corner.x; x < corner.x + m_gridSpacing; ++x) {
            if (labelAt(x, y) == kClean) m_manager.SetMask(x, y, closingLabel(x, y));
        }
    }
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
        const std::int32_t x = centre.x + side * toSide.x;
        const std::int32_t y = centre.y + side * toSide.y;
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
            if (IsScratchLabel(mask.At(x, y))) continue;
            const std::int32_t sample = m_manager.GetSample(x, y, 0);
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
    m_done.assign(mask.GetPixelCount(), 0);
    if (!BridgeScratches(mask)) BridgeScratches(mask);
    // What lies across the end of the band can be bridged in the next one, which begins a little above it.
    m_lastRepairedLine = lastLine - kRepairLag;
    FillFromNeighbors(mask, m_lastRepairedLine);
}

bool CFilmRepairScratch::BridgeScratches(const DefectMask& mask) {
    bool complete = true;
    for (std::int32_t y = mask.firstLine; y <= mask.lastLine; ++y) {
        const std::uint8_t* const row = mask.Row(y);
        for (std::int32_t x = FindLabel(row, 0, m_width); x < m_width; x = FindLabel(row, x + 1, m_width)) {
            if (IsLineLabel(row[x]) && IsDone(mask, {x, y}) == 0 && !BridgePixel(mask, {x, y}))
                complete = false;
        }
    }
    return complete;
}

// Draws a straight line of colour across the scratch. False when another scratch is in the way, which may be
// gone at the next attempt.
bool CFilmRepairScratch::BridgePixel(const DefectMask& mask, Point pixel) {
    constexpr std::int32_t widest = 15;
    constexpr Point across[4] = {{1, 0}, {0, 1}, {-1, 1}, {1, 1}};
    const Point step = across[mask.At(pixel.x, pixel.y) - kVerticalLine];
    const auto at = [&](std::int32_t k) { return Point{pixel.x + k * step.x, pixel.y + k * step.y}; };
    // The lines above the band are repaired already.
    const std::int32_t firstLine = std::max(mask.firstLine - 2, 0);
    const auto contains = [&](std::int32_t k) {
        return at(k).x >= 0 && at(k).x < m_width && at(k).y >= firstLine && at(k).y <= mask.lastLine;
    };
    const auto isScratch = [&](std::int32_t k) {
        return mask.Contains(at(k).x, at(k).y) && IsScratchLabel(mask.At(at(k).x, at(k).y)) &&
               IsDone(mask, at(k)) == 0;
    };
    std::int32_t before = 0;
    std::int32_t after = 1;
    while (isScratch(before)) {
        --before;
    }
    while (isScratch(after)) {
        ++after;
    }
    if (!contains(before - 1) || !contains(after + 1) || after - before >= widest) return true;
    if (isScratch(before - 1) || isScratch(after + 1)) return false;

    const auto getColor = [&](Point place) {
        std::int32_t sums[3] = {};
        std::int32_t count = 0;
        const auto add = [&](std::int32_t x, std::int32_t y) {
            const std::uint16_t* const sample = m_manager.GetPixel(x, y);
            for (std::int32_t channel = 0; channel < 3; ++channel) {
                sums[channel] += sample[channel];
            }
            ++count;
        };
        add(place.x, place.y);
        for (const auto& [dx, dy] : {Point{0, -1}, Point{-1, 0}, Point{1, 0}, Point{0, 1}}) {
            const std::int32_t x = place.x + dx;
            const std::int32_t y = place.y + dy;
            if (mask.Contains(x, y) && mask.At(x, y) == kClean) add(x, y);
        }
        RepairPixel color;
        for (std::size_t channel = 0; channel < 3; ++channel) {
            color[channel] = static_cast<std::uint16_t>(sums[channel] / count);
        }
        return color;
    };
    const RepairPixel left = getColor(at(before));
    const RepairPixel right = getColor(at(after));
    CubicSet curves;
    FitCubic(0, {left, left, right, right}, {before - 1, before, after, after + 1}, curves);
    for (std::int32_t k = before + 1; k < after; ++k) {
        const auto [red, green, blue] = EvaluateCubic(k, curves);
        m_manager.SetPixel(at(k).x, at(k).y, red, green, blue);
        IsDone(mask, at(k)) = 1;
    }
    return true;
}

void CFilmRepairScratch::FillFromNeighbors(const DefectMask& mask, std::int32_t lastLine) {
    for (std::int32_t y = mask.firstLine; y <= lastLine; ++y) {
        const std::uint8_t* const row = mask.Row(y);
        for (std::int32_t x = FindLabel(row, 0, m_width); x < m_width; x = FindLabel(row, x + 1, m_width)) {
            if (!IsScratchLabel(row[x]) || IsDone(mask, {x, y}) != 0) continue;
            std::int32_t sums[3] = {};
            std::int32_t count = 0;
            for (const auto& [dx, dy] : {Point{0, -1}, Point{-1, 0}, Point{1, 0}, Point{0, 1}}) {
                if (!mask.Contains(x + dx, y + dy)) continue;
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
