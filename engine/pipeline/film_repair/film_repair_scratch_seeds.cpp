// How points of scratches are found while lines come in: along the lines of a coarse grid, and from there
// into its squares.

#include <algorithm>
#include <cstdlib>

#include "engine/pipeline/film_repair/film_repair_manager.h"
#include "engine/pipeline/film_repair/film_repair_scratch.h"

namespace {

// Places nearer to the edges have no complete surroundings.
constexpr std::int32_t kMargin = 4;

}  // namespace

// Entry 0 is firstLine, and both ends are included. LineResponse subtracts m_tableFirstLine to
// find its entry, so the table has to be filled for a stretch of lines before responses there are
// asked for.
void CFilmRepairScratch::FillLineTable(std::int32_t firstLine, std::int32_t lastLine) {
    m_tableFirstLine = firstLine;
    m_lineTable.clear();
    for (std::int32_t line = firstLine; line <= lastLine; ++line) {
        m_lineTable.push_back(m_manager.GetRingLine(line));
    }
}

namespace {

// The samples around a pixel, by line and column.
struct Surroundings {
    const std::uint16_t* const* lines;
    std::ptrdiff_t sample;

    // The step of 3 stays within one channel. Negative line offsets reach back in the table of
    // pointers, so up to three lines and three columns around the pixel have to exist.
    std::int32_t operator()(std::int32_t line, std::int32_t column) const {
        return lines[line][sample + 3 * column];
    }
};

// The line through a pixel in one direction, and seven pixels on each side of it.
struct LineSums {
    std::int32_t centre;
    std::int32_t side1;
    std::int32_t side2;

    // The centre carries a weight of 16 and the sides 14 together. A flat area of 1000 gives 16000
    // - 14000 = 2000, so only a line clearly darker than its sides makes this negative.
    std::int32_t GetResponse() const { return centre - side1 - side2; }
    // Keeps out the edge of a dark area. A line of 600 between sides of 1000 and 500 has the
    // response 9600 - 7000 - 3500 = -900, but 9600 is not below 2 * 3500.
    bool IsDarkerThanBothSides() const { return centre < 2 * side1 && centre < 2 * side2; }
};

// By direction, in the order of the labels.
std::array<LineSums, 4> SumLines(const Surroundings& at) {
    // The pixel counts six times, its two neighbours along the line five times each.
    const std::int32_t middle = 6 * at(0, 0);
    return {{{middle + 5 * at(-1, 0) + 5 * at(1, 0),
              at(-1, -1) + at(0, -1) + at(1, -1) + at(-2, -2) + at(-1, -2) + at(1, -2) + at(2, -2),
              at(-1, 1) + at(0, 1) + at(1, 1) + at(-2, 2) + at(-1, 2) + at(1, 2) + at(2, 2)},
             {middle + 5 * at(0, -1) + 5 * at(0, 1),
              at(-1, -1) + at(-1, 0) + at(-1, 1) + at(-2, -2) + at(-2, -1) + at(-2, 1) + at(-2, 2),
              at(1, -1) + at(1, 0) + at(1, 1) + at(2, -2) + at(2, -1) + at(2, 1) + at(2, 2)},
             {middle + 5 * at(-1, -1) + 5 * at(1, 1),
              at(-1, 0) + at(0, 1) + at(-1, 1) + at(-2, 0) + at(0, 2) + at(-2, 1) + at(-1, 2),
              at(1, 0) + at(0, -1) + at(1, -1) + at(2, 0) + at(0, -2) + at(2, -1) + at(1, -2)},
             {middle + 5 * at(-1, 1) + 5 * at(1, -1),
              at(-1, 0) + at(0, -1) + at(-1, -1) + at(-2, 0) + at(0, -2) + at(-2, -1) + at(-1, -2),
              at(1, 0) + at(0, 1) + at(1, 1) + at(2, 0) + at(0, 2) + at(2, 1) + at(1, 2)}}};
}

// How much brighter the picture is two pixels beside the line than three pixels beside it.
std::int32_t GetThinness(const Surroundings& at, std::uint8_t label) {
    // The nearer pixels weigh 8 and the farther ones 6, so a flat area is positive. With 1000 at
    // three pixels, 800 at two gives 6400 - 6000 = 400, while 700 gives -400: the dark band is too
    // wide for a scratch.
    switch (label) {
        case kVerticalLine:
            return 2 * at(0, -2) + 2 * at(0, 2) + at(-1, -2) + at(1, -2) + at(-1, 2) + at(1, 2) - at(-1, -3) -
                   at(0, -3) - at(1, -3) - at(-1, 3) - at(0, 3) - at(1, 3);
        case kHorizontalLine:
            return 2 * at(-2, 0) + 2 * at(2, 0) + at(-2, -1) + at(-2, 1) + at(2, -1) + at(2, 1) - at(-3, -1) -
                   at(-3, 0) - at(-3, 1) - at(3, -1) - at(3, 0) - at(3, 1);
        case kFallingLine:
            return 2 * at(-1, 1) + 2 * at(1, -1) + at(-2, 1) + at(-1, 2) + at(1, -2) + at(2, -1) - at(-3, 1) -
                   at(-1, 3) - at(1, -3) - at(3, -1) - at(-2, 2) - at(2, -2);
        default:
            return 2 * at(-1, -1) + 2 * at(1, 1) + at(-2, -1) + at(-1, -2) + at(2, 1) + at(1, 2) -
                   at(-3, -1) - at(-1, -3) - at(3, 1) - at(1, 3) - at(-2, -2) - at(2, 2);
    }
}

}  // namespace

// One direction has to be darker than the others.
CFilmRepairScratch::Response CFilmRepairScratch::LineResponse(std::int32_t x, std::int32_t line,
                                                              std::int32_t channel) const {
    const Surroundings surroundings{m_lineTable.data() + (line - m_tableFirstLine),
                                    3 * std::ptrdiff_t{x} + channel};
    const std::array<LineSums, 4> directions = SumLines(surroundings);
    std::size_t darkest = 0;
    bool isAlone = true;
    for (std::size_t i = 1; i < directions.size(); ++i) {
        const std::int32_t difference = directions[i].GetResponse() - directions[darkest].GetResponse();
        // A tie counts only against the darkest so far. For -300, -300, -500, -200 the second
        // clears the flag, the third sets it again and the last leaves it, so the third direction
        // wins.
        if (difference == 0) isAlone = false;
        if (difference < 0) {
            darkest = i;
            isAlone = true;
        }
    }
    const std::int32_t strength = directions[darkest].GetResponse();
    if (!isAlone || strength >= 0 || !directions[darkest].IsDarkerThanBothSides()) return {};
    // Relies on the four line labels having consecutive values in the order of SumLines.
    const auto label = static_cast<std::uint8_t>(kVerticalLine + darkest);
    if (GetThinness(surroundings, label) <= 0) return {};
    // Stronger means more negative, so a diagonal of -400 becomes -500 and passes a threshold more
    // easily than a straight line would.
    return {label, label >= kFallingLine ? strength * 5 / 4 : strength};
}

// Along a row or a column of pixels, each run of responses leaves one seed where it is strongest.
template <class GetPoint>
void CFilmRepairScratch::ScanForSeeds(std::int32_t first, std::int32_t last, std::uint8_t label,
                                      std::uint8_t otherLabel, GetPoint getPoint) {
    // Responses at or above the threshold are too weak. With a threshold of -5000, strengths of
    // -6000, -9000 and -7000 form one run, and its seed goes to the second place.
    const std::int32_t threshold = m_manager.GetSettings().GetSecondThreshold();
    std::int32_t lowest = kNoResponse;
    Point place{};
    const auto endRun = [&] {
        // The seed gets the label of the scan even where the response was diagonal. TraceInward
        // corrects that later, once the course of the line is known.
        if (lowest != kNoResponse) m_manager.SetMask(place.x, place.y, label);
        lowest = kNoResponse;
    };
    for (std::int32_t i = first; i <= last; ++i) {
        const Point point = getPoint(i);
        const Response response = PixelResponse(point);
        // A line running along the scan would give a long run without a clear crossing, so its
        // label ends the run. Diagonal responses do not.
        if (response.label == kClean || response.strength >= threshold || response.label == otherLabel) {
            endRun();
        } else if (response.strength < lowest) {
            lowest = response.strength;
            place = point;
        }
    }
    // A run that reaches the last place still leaves its seed.
    endRun();
}

void CFilmRepairScratch::ExamineLine(std::int32_t line) {
    const std::int32_t spacing = m_gridSpacing;
    if (spacing <= 1 || line % spacing != 0 || line < spacing + kMargin) return;
    // Following a line looks one pixel beyond the square, and LineResponse reads three more from
    // there, which makes up the margin of 4. The ring therefore has to hold the lines up to line +
    // kMargin already.
    FillLineTable(line - spacing - kMargin, line + kMargin);
    const std::int32_t last = m_width - 1 - kMargin;
    ScanForSeeds(kMargin, last, kVerticalLine, kHorizontalLine, [&](std::int32_t x) {
        return Point{x, line};
    });
    // Starts at the first grid column inside the margin: a spacing of 16 gives (4 + 15) / 16 * 16
    // = 16.
    for (std::int32_t x = (kMargin + spacing - 1) / spacing * spacing; x <= last; x += spacing) {
        // Begins one below the previous grid line, so successive sections of a column do not
        // overlap. Scanning down a column crosses horizontal lines, hence the swapped labels.
        ScanForSeeds(line - spacing + 1, line, kHorizontalLine, kVerticalLine, [&](std::int32_t y) {
            return Point{x, y};
        });
        // The square to the upper left is complete only now: its right side and bottom were just
        // scanned, its left side in the previous round and its top by earlier calls. At the first
        // grid column, 16 in the example, the corner would be at 0, inside the margin.
        const Point corner{x - spacing, line - spacing};
        if (corner.x >= kMargin && TraceSquare(corner)) CloseGaps(corner);
    }
    // This is the top line of the squares just finished, not their bottom line, which the next row
    // of squares can still label.
    m_seedLimit = line - spacing;
}

// From each seed on the border of a grid square the line is followed inwards. The border is walked clockwise.
bool CFilmRepairScratch::TraceSquare(Point corner) {
    const std::int32_t side = m_gridSpacing;
    const Point opposite = corner + Point{side, side};
    bool labelled = false;
    const auto tryTrace = [&](Point border, Point inward) {
        const std::uint8_t label = m_manager.GetMask(border.x, border.y);
        // A line along the side does not lead into the square, so such seeds are not followed.
        const std::uint8_t alongSide = inward.x == 0 ? kHorizontalLine : kVerticalLine;
        if (label != kClean && label != alongSide && TraceInward(border, inward, corner)) labelled = true;
    };
    // Labels set by one trace are seen by the later ones, including those on borders still to be
    // walked.
    for (std::int32_t i = 0; i <= side; ++i) {
        tryTrace({corner.x + i, corner.y}, {0, 1});
    }
    for (std::int32_t i = 1; i <= side; ++i) {
        tryTrace({opposite.x, corner.y + i}, {-1, 0});
    }
    for (std::int32_t i = 1; i <= side; ++i) {
        tryTrace({opposite.x - i, opposite.y}, {0, -1});
    }
    // This ends at the upper left corner again, which is thus tried both downwards and to the
    // right. With a side of 16 that makes 65 tries for 64 border pixels.
    for (std::int32_t i = 1; i <= side; ++i) {
        tryTrace({corner.x, opposite.y - i}, {1, 0});
    }
    return labelled;
}

// Goes one step inwards and to the side where the line is. Without a label the line has ended.
CFilmRepairScratch::Response CFilmRepairScratch::FindNextInward(Point& place, Point inward) const {
    // One step at right angles to the way inwards, always to the right or down, so that before
    // lies to the left or above.
    const Point across{inward.x == 0, inward.y == 0};
    const Point ahead = place + inward;
    const Response before = PixelResponse(ahead - across);
    const Response middle = PixelResponse(ahead);
    const Response after = PixelResponse(ahead + across);
    // A place without a label has the highest response, so that comparing is enough.
    std::int32_t side = 0;
    // The line has left the middle, so one side must be taken. If both are equally strong, the
    // later one is.
    if (middle.label == kClean && (before.label != kClean || after.label != kClean)) {
        side = before.strength < after.strength ? -1 : 1;
    } else if (before.strength < middle.strength && before.strength < after.strength) {
        side = -1;
    } else if (after.strength < middle.strength && after.strength < before.strength) {
        side = 1;
    }
    place = ahead + side * across;
    return side < 0 ? before : side > 0 ? after : middle;
}

namespace {

// The course of a line that is followed inwards from a seed. Its first steps decide how it drifts sideways,
// and with that which labels may follow.
class Course {
public:
    // The direction is positive downwards and to the right.
    Course(std::uint8_t straightLabel, std::int32_t direction)
        : m_straightLabel(straightLabel), m_direction(direction) {}

    // The offset is how far the step lies to the side of the seed.
    bool Accepts(std::int32_t step, std::int32_t offset, std::uint8_t label) {
        // The first three steps may wander freely. Steps have to be passed in order, since the
        // drift is fixed at the fourth and used by those after it.
        if (step < kDecisiveStep) return true;
        if (step == kDecisiveStep) Decide(offset);
        const bool isAccepted = label == m_diagonalLabel || (m_acceptsStraight && label == m_straightLabel);
        // The offset may differ by two pixels from a straight course. With a drift of 2, step 10
        // expects 10 * 2 / 4 = 5 and accepts 3 to 7.
        return isAccepted && std::abs(offset - step * m_drift / kDecisiveStep) <= 2;
    }

private:
    static constexpr std::int32_t kDecisiveStep = 4;

    void Decide(std::int32_t offset) {
        // Each step moves at most one pixel sideways, so the offset lies between -4 and 4. At 4
        // only the diagonal may follow, at 0 only the straight label, and in between both.
        m_drift = offset;
        m_acceptsStraight = std::abs(offset) != kDecisiveStep;
        // Upwards and to the left a drift means the other diagonal.
        if (offset != 0) m_diagonalLabel = offset * m_direction > 0 ? kFallingLine : kRisingLine;
    }

    const std::uint8_t m_straightLabel;
    const std::int32_t m_direction;
    std::uint8_t m_diagonalLabel = kClean;
    bool m_acceptsStraight = true;
    std::int32_t m_drift = 0;
};

}  // namespace

bool CFilmRepairScratch::TraceInward(Point border, Point inward, Point corner) {
    const std::int32_t side = m_gridSpacing;
    const bool isVertical = inward.x == 0;
    const std::uint8_t straight = isVertical ? kVerticalLine : kHorizontalLine;
    const std::uint8_t sideways = isVertical ? kHorizontalLine : kVerticalLine;
    const std::int32_t direction = inward.x + inward.y;
    Course course(straight, direction);
    bool labelled = false;
    Point place = border;
    Point reached = border;
    for (std::int32_t step = 1; step <= side; ++step) {
        const Response response = FindNextInward(place, inward);
        // Where the response ends, the seed keeps its label. The other ways out of the loop go on
        // to the check of the slope below.
        if (response.label == kClean) return labelled;
        const Point inSquare = place - corner;
        if (std::min(inSquare.x, inSquare.y) < 0 || std::max(inSquare.x, inSquare.y) > side) break;
        const Point way = place - border;
        if (response.label == sideways || !course.Accepts(step, isVertical ? way.x : way.y, response.label)) {
            break;
        }
        reached = place;
        // Labels that are already there stay and do not count as new, but the line is followed
        // through them.
        if (m_manager.GetMask(place.x, place.y) != kClean) continue;
        // The far side is where the next square starts, so a place there is labelled like a seed
        // from a scan.
        const bool isOpposite = step == side && direction > 0;
        m_manager.SetMask(place.x, place.y, isOpposite ? straight : response.label);
        labelled = true;
    }
    // The seed itself was found as straight.
    const auto [dx, dy] = reached - border;
    // Diagonal means a slope between 1:2 and 2:1. After 16 lines down, 8 columns sideways make the
    // seed diagonal (2 * 8 >= 16), while 7 leave it straight.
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
        // A line that arrives from above or from the left but does not go on beyond the pixel ends
        // here. The diagonals are not tried then.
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
    // The right column and the bottom line are left to the neighbouring squares. Filled pixels
    // count at once for those examined after them.
    for (std::int32_t y = corner.y; y < corner.y + m_gridSpacing; ++y) {
        for (std::int32_t x = corner.x; x < corner.x + m_gridSpacing; ++x) {
            if (labelAt(x, y) == kClean) m_manager.SetMask(x, y, closingLabel(x, y));
        }
    }
}
