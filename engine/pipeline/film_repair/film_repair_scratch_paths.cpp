// How the seeds of scratches are joined to paths, which of these are scratches, and how they go on in the
// next band.

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <span>

#include "engine/pipeline/film_repair/film_repair_manager.h"
#include "engine/pipeline/film_repair/film_repair_scratch.h"

namespace {

// A path is extended in the direction of its last points.
constexpr std::int32_t kExtensionPoints = 16;

std::int32_t GetSign(std::int32_t value) {
    return (value > 0) - (value < 0);
}

// Half a pixel is rounded away from zero.
std::int32_t Divide(std::int32_t dividend, std::int32_t divisor) {
    // -5 / 2 gives -3 here, where integer division would give -2, so opposite steps round to
    // opposite points. The divisor must not be 0; FollowPath stops at a step of length 0 before it
    // predicts.
    return static_cast<std::int32_t>(std::lround(static_cast<double>(dividend) / divisor));
}

}  // namespace

// Does not check the range, so callers first make sure of it with IsInside, IsUsableSeed or the
// bounds of the mask.
bool CFilmRepairScratch::IsSeed(Point point) const {
    return m_manager.GetMask(point.x, point.y) != kClean;
}

// The margin of one pixel lets FindContinuation and FindNextSeed ask IsSeed about the direct
// neighbours of such a point without another check.
bool CFilmRepairScratch::IsInside(Point point) const {
    return point.x > 0 && point.x < m_width - 1 && point.y > m_bandFirstLine && point.y < m_seedLimit;
}

bool CFilmRepairScratch::IsUsableSeed(Point point) const {
    return point.x >= 0 && point.x < m_width && point.y >= m_bandFirstLine && point.y <= m_seedLimit &&
           IsSeed(point);
}

void CFilmRepairScratch::TraceSeeds(const DefectMask& mask) {
    for (std::int32_t y = mask.firstLine; y <= mask.lastLine; ++y) {
        const std::uint8_t* const seeds = m_manager.GetMaskLine(y);
        const std::uint8_t* const row = mask.Row(y);
        for (std::int32_t x = FindLabel(seeds, 0, m_width); x < m_width;
             x = FindLabel(seeds, x + 1, m_width)) {
            // The seed was already reached by a path carried over from the last band or by one
            // traced earlier in this loop.
            if (row[x] != kClean) continue;
            const Path path = StartPath(5 * m_minimumPathLength, {x, y}, mask);
            if (static_cast<std::int32_t>(path.size()) >= m_minimumPathLength) {
                LabelPath(path, mask, m_minimumPathLength);
                continue;
            }
            // Too short for a scratch. The label keeps the rest of its seeds from being traced
            // again, but does not replace one that another path has set.
            for (const Point& point : path) {
                if (!mask.Contains(point.x, point.y)) continue;
                std::uint8_t& label = mask.At(point.x, point.y);
                if (label == kClean) label = kIsolatedPoint;
            }
        }
    }
}

// A path runs forwards through its seed.
CFilmRepairScratch::Path CFilmRepairScratch::StartPath(std::int32_t maximum, Point seed,
                                                       const DefectMask& mask) const {
    // Where the line goes on from a seed, backwards; forwards is the opposite.
    constexpr Point steps[4][3] = {{{0, -1}, {-1, -1}, {1, -1}},
                                   {{-1, 0}, {-1, -1}, {-1, 1}},
                                   {{-1, -1}, {-1, 0}, {0, -1}},
                                   {{1, -1}, {1, 0}, {0, -1}}};
    // In both tables the rows follow the order of the line labels from kVerticalLine on, and each
    // row tries straight on first, then the two steps 45 degrees aside. A new order of the labels
    // would need a new order of the rows.
    constexpr Point forwardSteps[4][3] = {{{0, 1}, {-1, 1}, {1, 1}},
                                          {{1, 0}, {1, -1}, {1, 1}},
                                          {{1, 1}, {1, 0}, {0, 1}},
                                          {{-1, 1}, {-1, 0}, {0, 1}}};
    const std::uint8_t label = m_manager.GetMask(seed.x, seed.y);
    // A seed without a direction gives no step to follow and remains a path of one point.
    if (!IsLineLabel(label)) return {seed};

    const auto findNeighbor = [&](std::span<const Point, 3> candidates, Point& step) {
        for (const Point& candidate : candidates) {
            const Point place = seed + candidate;
            if (!mask.Contains(place.x, place.y) || !IsSeed(place)) continue;
            step = candidate;
            return true;
        }
        return false;
    };
    Path path;
    Point step;
    if (findNeighbor(steps[label - kVerticalLine], step)) {
        // This half is collected away from the seed, so it is reversed to run towards it. One
        // point less than the maximum leaves room for the seed itself.
        FollowPath(seed + step, step, false, path, maximum - 1, mask);
        std::reverse(path.begin(), path.end());
    }
    path.push_back(seed);
    if (findNeighbor(forwardSteps[label - kVerticalLine], step)) {
        const std::int32_t left = maximum - static_cast<std::int32_t>(path.size());
        // Goes on from the half that is already there, so the step comes from its last points and
        // not just from the one neighbour found.
        FollowPath(seed + step, step, true, path, left, mask);
    }
    return path;
}

// --- Following ---

struct CFilmRepairScratch::Follow {
    Point step;
    // The larger of its two parts.
    std::int32_t length;

    explicit Follow(Point chosen) { SetStep(chosen); }
    void SetStep(Point chosen) {
        step = chosen;
        length = std::max(std::abs(chosen.x), std::abs(chosen.y));
    }
    // Goes one pixel on, however long the step is. A step of (1, 4) gives (0, 1), while (2, 4)
    // gives (1, 1), because half a pixel is rounded up.
    Point Predict(Point current) const {
        return current + Point{Divide(step.x, length), Divide(step.y, length)};
    }
};

// From the last points of the path to a place after it.
CFilmRepairScratch::Point CFilmRepairScratch::GetStepTo(Point place, const Path& path) {
    constexpr std::size_t stepPoints = 4;
    return place - path[path.size() - std::min(stepPoints, path.size())];
}

void CFilmRepairScratch::FollowPath(Point start, Point step, bool continues, Path& path, std::int32_t maximum,
                                    const DefectMask& mask) const {
    constexpr std::int32_t longestLabelledRun = 8;
    const std::size_t oldSize = path.size();
    // Both the room and the search for repeated points look at what this call has added, not at
    // the points that were in the path before.
    const auto getRoom = [&] { return maximum - static_cast<std::int32_t>(path.size() - oldSize); };
    const auto isAdded = [&](Point place) {
        return std::find(path.begin() + std::ptrdiff_t(oldSize), path.end(), place) != path.end();
    };
    Point current = start;
    if (continues && !path.empty()) {
        step = GetStepTo(start, path);
        if (!FindContinuation(path, step, maximum, current)) return;
    }

    Follow follow(step);
    std::int32_t labelledRun = 0;
    // A point met twice ends the path, which would otherwise run round a closed curve until the
    // room is used up.
    while (getRoom() > 0 && follow.length > 0 && IsUsableSeed(current) && !isAdded(current)) {
        // On a straight run from an empty path the step grows to 1, 2, 3 and then 4 pixels, and
        // stays at 4. As long as the path has fewer points than the step is long, the step given
        // at the start or after a gap is kept.
        if (!path.empty() && path.size() >= static_cast<std::size_t>(follow.length)) {
            follow.SetStep(GetStepTo(current, path));
            if (follow.length == 0) break;
        }
        const bool isLabelled =
            mask.Contains(current.x, current.y) && mask.At(current.x, current.y) != kClean;
        labelledRun = isLabelled ? labelledRun + 1 : 0;
        // Up to eight labelled points in a row are accepted, so a path can cross another one. At
        // the ninth the last seven points are taken off again: 28 points, the last eight labelled,
        // become 21.
        if (labelledRun > longestLabelledRun) {
            // It has run into another path and ends where it met it.
            path.resize(path.size() - longestLabelledRun + 1);
            break;
        }
        path.push_back(current);

        Point next = follow.Predict(current);
        // The order matters: looking for a nearby seed changes nothing but next, while BridgeGap
        // also appends points and sets a new step, so it comes last.
        if (!IsUsableSeed(next) && !FindNextSeed(follow, current, next) &&
            !BridgeGap(path, getRoom(), follow, next)) {
            break;
        }
        current = next;
    }
    // A bridged gap appends many points in one go, so the maximum is enforced once more. Points
    // from before this call stay.
    if (getRoom() < 0) path.resize(oldSize + std::size_t(maximum));
}

// Where a path goes on that has come up to this place, but finds no seed there: beside it, or after a gap.
// False when it ends.
bool CFilmRepairScratch::FindContinuation(Path& path, Point step, std::int32_t maximum, Point& place) const {
    // True also where nothing can be looked up, near the edges; the loop in FollowPath then tests
    // the place itself and ends at once if it is no seed.
    if (!IsInside(place) || IsSeed(place)) return true;
    const bool isSteep = std::abs(step.y) > std::abs(step.x);
    // One pixel across the step: (1, 0) for a steep one, (0, 1) for a flat one.
    const Point sideways{isSteep, !isSteep};
    for (const Point& beside : {place - sideways, place + sideways}) {
        if (!IsSeed(beside)) continue;
        place = beside;
        return true;
    }
    // ExtendPath reads the last 16 points, and the place to be appended below counts as one of
    // them.
    if (path.size() + 1 < kExtensionPoints || maximum <= 2 * kExtensionPoints) return true;
    // The place stands in as the path's last point during the search. Afterwards one point is
    // taken off again: this place if nothing was found, otherwise the end of the bridge, which
    // FollowPath appends itself as its first point.
    path.push_back(place);
    const bool isExtended = ExtendPath(path, kExtensionPoints);
    if (isExtended) place = path.back();
    path.pop_back();
    return isExtended;
}

// Appends the points up to where the path goes on after a gap of up to four times the usual width.
bool CFilmRepairScratch::BridgeGap(Path& path, std::int32_t room, Follow& follow, Point& next) const {
    if (path.size() < kExtensionPoints) return false;
    constexpr std::int32_t widest = 4 * kExtensionPoints;
    // Tries widths of 16, 32, 48 and 64 points, as far as the room allows, and takes the first
    // that leads to seeds.
    for (std::int32_t width = kExtensionPoints; width <= widest && width < room; width += kExtensionPoints) {
        if (!ExtendPath(path, width)) continue;
        // The old step belongs to the far side of the gap. ExtendPath has appended at least one
        // point, so the last two exist and show how the bridge arrives.
        follow.SetStep(path.back() - path[path.size() - 2]);
        next = path.back() + follow.step;
        return true;
    }
    return false;
}

// The path goes on near where it was expected: a whole step further, or beside the next pixel.
bool CFilmRepairScratch::FindNextSeed(const Follow& follow, Point current, Point& next) const {
    const Point beyond = current + follow.step;
    // A step of length 1 leads to the predicted pixel, which FollowPath has already found to be no
    // usable seed.
    if (follow.length > 1 && IsInside(beyond)) {
        for (const Point& offset : {Point{0, 0}, Point{1, 0}, Point{-1, 0}, Point{0, 1}, Point{0, -1}}) {
            const Point seed = beyond + offset;
            if (!IsSeed(seed)) continue;
            if (WalkBack(seed, current, next)) return true;
            // Just the first seed around this place is tried; when no way leads back from it, the
            // pixels beside the predicted one are next.
            break;
        }
    }
    const Point predicted = follow.Predict(current);
    const bool isStraightDown = predicted.x == current.x;
    const bool isLevel = predicted.y == current.y;
    // For a straight step these are the pixels on both sides of the predicted one. For a diagonal
    // step from (5, 5) to (6, 6) they are (5, 6) and (6, 5), which touch both.
    const Point candidates[2] = {
        isStraightDown ? Point{predicted.x - 1, predicted.y}
        : isLevel      ? Point{predicted.x, predicted.y - 1}
                       : Point{current.x, predicted.y},
        isStraightDown ? Point{predicted.x + 1, predicted.y}
        : isLevel      ? Point{predicted.x, predicted.y + 1}
                       : Point{predicted.x, current.y},
    };
    for (const Point& candidate : candidates) {
        if (!IsUsableSeed(candidate)) continue;
        next = candidate;
        return true;
    }
    return false;
}

// Goes from seed to seed back towards the path's end. Where that arrives, the path goes on.
bool CFilmRepairScratch::WalkBack(Point seed, Point current, Point& next) const {
    constexpr std::int32_t mostMoves = 10;
    const auto getDistance = [&](Point point) {
        const Point way = point - current;
        return way.x * way.x + way.y * way.y;
    };
    constexpr std::int32_t besideDistance = 2;
    // Each move goes to the neighbouring seed nearest to the current point, until the squared
    // distance is at most 2, which means one of its eight neighbours. From (1, 4) relative to it,
    // seeds at (1, 3), (1, 2) and (1, 1) bring the distance from 17 to 10, 5 and 2.
    for (std::int32_t move = 0; getDistance(seed) > besideDistance; ++move) {
        if (move == mostMoves) return false;
        Point nearest = seed;
        for (std::int32_t dy = -1; dy <= 1; ++dy) {
            for (std::int32_t dx = -1; dx <= 1; ++dx) {
                const Point neighbor = seed + Point{dx, dy};
                if (getDistance(neighbor) < getDistance(nearest) && IsUsableSeed(neighbor))
                    nearest = neighbor;
            }
        }
        // No neighbour is nearer, so there is a hole between this seed and the path.
        if (nearest == seed) return false;
        seed = nearest;
    }
    if (seed == current) return false;
    next = seed;
    return true;
}

// --- Bridging gaps ---

// The direction of a path's last points, along which it is looked for after a gap.
struct CFilmRepairScratch::Heading {
    // So many points lie between the origin and the start of the direction.
    static constexpr std::int32_t kPoints = 12;

    Point origin;
    Point direction;
    // To the next line that runs beside it.
    Point sideways;

    explicit Heading(const Path& path) {
        // The path must have at least 16 points. The origin is the fourth from the end, so the
        // last three points do not influence the direction, and places at small distances still
        // lie beside the path.
        const Point* const last = path.data() + path.size() - kExtensionPoints;
        origin = last[kPoints];
        direction = origin - last[0];
        const std::int32_t longer = std::max(std::abs(direction.x), std::abs(direction.y));
        const bool isDiagonal = std::abs(direction.x) == std::abs(direction.y);
        if (longer == 0) return;
        // Integer division leaves a unit step across: (2, 12) gives (1, 0) and (12, 2) gives (0,
        // -1). For a diagonal it would give (1, -1) and skip the line of pixels in between, so a
        // horizontal step is used there.
        sideways =
            isDiagonal ? Point{GetSign(direction.y), 0} : Point{direction.y / longer, -direction.x / longer};
    }
    // A place so many points further on a parallel line.
    Point Locate(std::int32_t distance, std::int32_t line) const {
        // Multiplied before it is divided, so slight slopes are kept: a direction of (3, 12) at
        // distance 8 gives (2, 8).
        return origin + Point{direction.x * distance / kPoints, direction.y * distance / kPoints} +
               line * sideways;
    }
};

// Looks for the path's continuation after a gap and appends the points up to there. False when there is
// none.
bool CFilmRepairScratch::ExtendPath(Path& path, std::int32_t distance) const {
    constexpr std::int32_t leastHits = 4;
    const Heading heading(path);
    if (heading.direction == Point{0, 0}) return false;
    Trace best;
    const std::int32_t widestOffset = distance <= 20 ? 2 : 3;
    // The nearest lines come first and a later one must have more hits to win, so on a tie the
    // path keeps closer to its heading. At a distance of 16 five lines are tried, at greater ones
    // seven.
    for (const std::int32_t line : {0, -1, 1, -2, 2, -3, 3}) {
        if (std::abs(line) > widestOffset) break;
        if (!IsInside(heading.Locate(distance, line))) continue;
        const Trace trace = TraceParallel(heading, line, distance);
        if (trace.hasEnd && trace.hits > best.hits) best = trace;
    }
    if (best.hits < leastHits) return false;

    const Point from = path.back();
    const Point way = best.end - from;
    // An end that the path has passed already leads nowhere.
    if (way.x * heading.direction.x + way.y * heading.direction.y <= 0) return false;
    const std::int32_t count = std::max(std::abs(way.x), std::abs(way.y));
    for (std::int32_t i = 1; i <= count; ++i) {
        // Places the points evenly on the straight way, one for each pixel of its longer part: a
        // way of (1, 3) gives (0, 1), (1, 2) and (1, 3).
        Point point = from + Point{Divide(way.x * i, count), Divide(way.y * i, count)};
        // The last ones meet the seeds, which may lie beside them.
        if (i > count - 2 && !IsUsableSeed(point)) {
            const bool isBefore = IsUsableSeed(point - heading.sideways);
            const bool isBehind = IsUsableSeed(point + heading.sideways);
            // With seeds on both sides or on neither there is no reason to prefer one, and the
            // point stays on the straight way.
            if (isBefore != isBehind) point = isBehind ? point + heading.sideways : point - heading.sideways;
        }
        path.push_back(point);
    }
    return true;
}

// Counts the seeds on a line beside the path, or next to that line on one side of it.
CFilmRepairScratch::Trace CFilmRepairScratch::TraceParallel(const Heading& heading, std::int32_t line,
                                                            std::int32_t distance) const {
    constexpr std::int32_t hitsForAnEnd = 3;
    Trace trace;
    std::int32_t hitsInARow = 0;
    std::int32_t usedSide = 0;
    for (std::int32_t i = 1; i < distance; ++i) {
        const Point place = heading.Locate(i, line);
        bool isHit = IsUsableSeed(place);
        for (const std::int32_t side : {-1, 1}) {
            // The first hit beside the line decides the side for the rest of the trace, so that
            // seeds to its left and right do not add up to one path.
            if (isHit || usedSide == -side || !IsUsableSeed(place + side * heading.sideways)) continue;
            usedSide = side;
            isHit = true;
        }
        trace.hits += isHit;
        hitsInARow = isHit ? hitsInARow + 1 : 0;
        if (hitsInARow < hitsForAnEnd) continue;
        // Moves on with each further hit: a run from 10 to 13 sets the end to 10 and then to 11.
        // Single hits and pairs raise the count but give no end.
        trace.end = heading.Locate(i - 2, line);
        trace.hasEnd = true;
    }
    return trace;
}

// --- Labelling ---

double CFilmRepairScratch::CircleRadius(Point first, Point middle, Point last) {
    constexpr double straight = 2147483647;
    const double ax = first.x - middle.x;
    const double ay = first.y - middle.y;
    const double bx = last.x - middle.x;
    const double by = last.y - middle.y;
    const double cross = 2 * (ax * by - ay * bx);
    // Three points in a line, or two that coincide, have no circle; they count as straight.
    if (cross == 0) return straight;
    const double a = ax * ax + ay * ay;
    const double b = bx * bx + by * by;
    // The centre of the circle relative to the middle point, whose distance from it is the radius.
    // With (4, 0) and (0, 3) around (0, 0), cross is 24 and the centre (2, 1.5), so the radius is
    // 2.5.
    return std::min(std::hypot((by * a - ay * b) / cross, (ax * b - bx * a) / cross), straight);
}

// The longest run of points that bends no more than a scratch does, when it has the wanted length.
CFilmRepairScratch::PointRange CFilmRepairScratch::FindStraightPart(const Path& path,
                                                                    std::int32_t wantedLength) const {
    const std::int32_t count = static_cast<std::int32_t>(path.size());
    const std::int32_t spacing = m_minimumPathLength / 4;
    // A wanted length of 0 takes the whole path untested, as ContinueCarriedPath asks for. A
    // spacing of 0 would keep the loop below from advancing.
    if (wantedLength == 0 || spacing == 0) return {0, count - 1};
    PointRange run;
    for (std::int32_t i = 0; i + 2 * spacing < count; i += spacing) {
        // With a minimum length of 100 the points 0, 25 and 50 are compared, then 25, 50 and 75;
        // each circle needs a radius above 50.
        if (CircleRadius(path[i], path[i + spacing], path[i + 2 * spacing]) > m_minimumPathLength / 2) {
            if (run.last < 0) run.first = i;
            run.last = i + 2 * spacing;
        } else if (run.last - run.first >= wantedLength) {
            break;
        } else {
            run = {};
        }
    }
    // The points left after the last circle are too few for another one. With 120 points and a
    // spacing of 25 the run ends at 100 and is extended to 119.
    if (run.last >= 0 && count - 1 - run.last <= spacing) run.last = count - 1;
    return run.last - run.first >= wantedLength ? run : PointRange{};
}

// A line's direction at a point is that between its neighbours, taken downwards.
std::uint8_t CFilmRepairScratch::GetDirection(const Path& path, std::int32_t index) {
    const std::int32_t count = static_cast<std::int32_t>(path.size());
    std::int32_t from = index - 2;
    std::int32_t to = index + 2;
    if (index < 2) {
        from = 0;
        to = 4;
    } else if (index >= count - 2) {
        from = count - 4;
        to = count - 1;
    }
    // Clamping keeps the indices valid for paths of fewer than five points.
    const Point way = path[std::clamp(to, 0, count - 1)] - path[std::clamp(from, 0, count - 1)];
    const std::int32_t along = std::abs(way.y);
    const std::int32_t across = way.y < 0 ? -way.x : way.x;
    // A single point has no direction; without this line it would pass the next test as
    // horizontal.
    if (along == 0 && across == 0) return kVerticalLine;
    // A way of (4, 2) is still horizontal, (3, 4) is falling, (3, -4) turned downwards is rising,
    // and (1, 4) is vertical.
    if (std::abs(across) >= 2 * along) return kHorizontalLine;
    if (2 * across > along) return kFallingLine;
    return -2 * across > along ? kRisingLine : kVerticalLine;
}

void CFilmRepairScratch::LabelPath(const Path& path, const DefectMask& mask, std::int32_t straightLength) {
    const PointRange straight = FindStraightPart(path, straightLength);
    for (std::int32_t i = 0; i < static_cast<std::int32_t>(path.size()); ++i) {
        const Point& point = path[i];
        // Points appended over a gap are not checked against the width and may lie beside the
        // picture.
        if (point.x < 0 || point.x >= m_width) continue;
        const bool isInBand = mask.Contains(point.x, point.y);
        const bool isStraight = i >= straight.first && i <= straight.last;
        // A part that is not straight does not replace a label in the band. Straight parts do, so
        // a scratch wins over an isolated point.
        if (!isStraight && isInBand && mask.At(point.x, point.y) != kClean) continue;
        const std::uint8_t label = isStraight ? GetDirection(path, i) : std::uint8_t{kIsolatedPoint};
        if (isInBand) mask.At(point.x, point.y) = label;
        // Lines around the end of the band are stored even when they lie below it, for CarryOver
        // to take up in the next band.
        const std::int32_t row = point.y - m_current.firstLine;
        if (row >= 0 && row < m_bufferHeight) m_current.labels[std::size_t(row) * m_width + point.x] = label;
    }
}

// --- From one band to the next ---

std::uint8_t CFilmRepairScratch::GetCarriedLabel(Point point) const {
    const std::int32_t row = point.y - m_carried.firstLine;
    // Outside the buffer there is no label, so TraceUp and CarryOver can look one pixel further
    // without testing the edges.
    if (point.x < 0 || point.x >= m_width || row < 0 || row >= m_bufferHeight) return kClean;
    return m_carried.labels[std::size_t(row) * m_width + point.x];
}

void CFilmRepairScratch::CarryOver(const DefectMask& mask) {
    const std::int32_t lastCarried = m_carried.firstLine + m_bufferHeight - 1;
    const auto copyLabels = [&](std::int32_t first, std::int32_t end, std::int32_t line) {
        for (std::int32_t x = first; x < end; ++x) {
            const std::uint8_t label = GetCarriedLabel({x, line});
            if (IsLineLabel(label)) mask.At(x, line) = label;
        }
    };
    // The last buffered line is left out here, because paths that reach it were cut off by the
    // buffer and have to be followed further.
    for (std::int32_t line = m_carried.firstLine; line < lastCarried; ++line) {
        if (mask.Contains(0, line)) copyLabels(0, m_width, line);
    }
    if (!mask.Contains(0, lastCarried)) return;
    for (std::int32_t x = 0; x < m_width; ++x) {
        if (!IsLineLabel(GetCarriedLabel({x, lastCarried}))) continue;
        const std::int32_t first = x;
        while (IsLineLabel(GetCarriedLabel({x + 1, lastCarried}))) {
            ++x;
        }
        // Labels side by side may be a line that goes on at either end, so both ends are followed.
        // For a run from 10 to 13 these are 10 and 13, and 11 and 12 are just copied.
        ContinueCarriedPath({first, lastCarried}, mask);
        if (x == first) continue;
        ContinueCarriedPath({x, lastCarried}, mask);
        copyLabels(first + 1, x, lastCarried);
    }
}

void CFilmRepairScratch::ContinueCarriedPath(Point end, const DefectMask& mask) {
    // The points above are needed to give FollowPath a direction and enough points to bridge a
    // gap. CarryOver copies their labels itself, so they are taken off again before labelling.
    Path path = TraceUp(end, m_bufferHeight - 1);
    std::reverse(path.begin(), path.end());
    const std::size_t traced = path.size();
    const std::int32_t maximum = 5 * m_minimumPathLength - static_cast<std::int32_t>(traced);
    FollowPath(end, {0, 1}, true, path, maximum, mask);
    path.erase(path.begin(), path.begin() + std::ptrdiff_t(traced));
    // No straight part is asked for: the carried line label already comes from an accepted path,
    // and the piece in this band may be short.
    LabelPath(path, mask, 0);
}

// The points above a carried one, from the bottom upwards.
CFilmRepairScratch::Path CFilmRepairScratch::TraceUp(Point start, std::int32_t maximum) const {
    Path path{start};
    // The start is removed at the end, so one point more than the maximum may be collected.
    while (static_cast<std::int32_t>(path.size()) <= maximum) {
        const Point current = path.back();
        const auto isLine = [&](std::int32_t dx, std::int32_t dy) {
            return IsLineLabel(GetCarriedLabel(current + Point{dx, dy}));
        };
        Point step{0, 0};
        if (isLine(0, -1)) {
            step = {0, -1};
        } else if (isLine(-1, -1)) {
            step = {-1, -1};
        } else if (isLine(1, -1)) {
            step = {1, -1};
        } else if (path.size() >= 2) {
            // Sideways it only goes on in the direction of travel.
            const std::int32_t before = path[path.size() - std::min<std::size_t>(path.size(), 3)].x;
            const bool isThird = path.size() == 2;
            if ((current.x < before || (isThird && current.x == before)) && isLine(-1, 0)) {
                step = {-1, 0};
            } else if ((current.x > before || (isThird && current.x == before)) && isLine(1, 0)) {
                step = {1, 0};
            }
        }
        if (step == Point{0, 0}) break;
        path.push_back(current + step);
    }
    path.erase(path.begin());
    return path;
}
