/*
 * Keeps the control points of a tone curve, turns them into lookup tables and stores them in a
 * binary and a tagged form. AddPoint keeps the points sorted by x with no x twice, while
 * MovePoint, SetPoints and the readers take what they are given. Two points make straight segments
 * and more make a Bézier curve; both end in FillSegment, which writes the entries. With fewer than
 * two points, or when the curve is disabled, a table is the identity. Whatever changes the points
 * has to call InvalidateTables.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>

#include "engine/foundation/key_coder.h"
#include "engine/foundation/stream.h"
#include "engine/imagemodel/curve.h"
#include "engine/imagemodel/hot_loop.h"

namespace {

const RegisteredRecord<CPointCurve> pointCurveRecord(3);

// A table index and the value there, both already multiplied by the scale.
struct Level {
    std::int32_t x;
    std::int32_t y;
};

// Fills the entries of one segment with its ends; a segment that doesn't lead to the right fills nothing.
template <class Entry>
void FillSegment(Entry* table, Level start, Level end) {
    // The division below cuts towards zero: from (0, 0) to (4, 10) the entries are 0, 2, 5, 7 and
    // 10. With 14-bit levels the product stays below 2^28, so 32 bits are enough.
    const std::int32_t length = end.x - start.x;
    if (length <= 0) return;
    const std::int32_t rise = end.y - start.y;
    table[start.x] = static_cast<Entry>(start.y);
    for (std::int32_t j = 1; j < length; ++j) {
        table[start.x + j] = static_cast<Entry>(start.y + j * rise / length);
    }
    table[end.x] = static_cast<Entry>(end.y);
}

// Straight from point to point. What lies outside the points runs to the corners, as in a Bézier curve.
template <class Entry>
void FillStraight(Entry* table, const CCurvePoint* points, std::int32_t count, std::int32_t scale) {
    const std::int32_t maximum = 256 * scale - 1;
    // The top level is stretched to the table's end, as 255 * 64 is 16320 and would fall short of
    // 16383.
    const auto atEnd = [&](std::int32_t level) { return level == 255 ? maximum : level * scale; };
    // The identity goes in first, because FillSegment skips segments that don't lead to the right
    // and their entries would otherwise stay unset.
    std::iota(table, table + maximum + 1, Entry{0});
    const Level first{points[0].GetX() * scale, points[0].GetY() * scale};
    const Level last{atEnd(points[count - 1].GetX()), atEnd(points[count - 1].GetY())};
    FillSegment(table, {0, 0}, first);
    FillSegment(table, last, {maximum, maximum});
    for (std::int32_t i = 1; i < count; ++i) {
        FillSegment(table, {points[i - 1].GetX() * scale, points[i - 1].GetY() * scale},
                    {atEnd(points[i].GetX()), atEnd(points[i].GetY())});
    }
}

// The levels of a Bézier curve for a few parameters at once, so that the compiler can use vectors.
struct BezierBlock {
    static constexpr std::int32_t kSize = 128;

    std::int32_t x[kSize];
    std::int32_t y[kSize];
};

using BezierBasis = double[CPointCurve::kMaxPoints][BezierBlock::kSize];

// How much each point counts; each degree is made from the one below it.
HOT_LOOP void BuildBasis(BezierBasis& basis, const double* t, std::int32_t count) {
    // Writes one row for each point, so count must not exceed kMaxPoints. The rows are the
    // Bernstein weights: for three points and t = 0.5 degree 1 gives 0.5 and 0.5, and degree 2
    // gives 0.25, 0.5 and 0.25.
    constexpr std::int32_t size = BezierBlock::kSize;
    std::fill_n(basis[0], size, 1.0);
    for (std::int32_t degree = 1; degree < count; ++degree) {
        for (std::int32_t lane = 0; lane < size; ++lane) {
            basis[degree][lane] = t[lane] * basis[degree - 1][lane];
        }
        // Runs downwards because the rows are updated in place: row i still needs row i - 1 of the
        // degree below.
        for (std::int32_t i = degree - 1; i > 0; --i) {
            for (std::int32_t lane = 0; lane < size; ++lane) {
                basis[i][lane] = t[lane] * basis[i - 1][lane] + (1 - t[lane]) * basis[i][lane];
            }
        }
        for (std::int32_t lane = 0; lane < size; ++lane) {
            basis[0][lane] = (1 - t[lane]) * basis[0][lane];
        }
    }
}

// Stored pictures were made with sums that are cut to a whole level after each point.
HOT_LOOP void AddControlLevel(const double* weights, double level, std::int32_t* sums) {
    // Two contributions of 1.5 give 1 and then 2, where one cut at the end would give 3. The order
    // of the points therefore matters, and so does the type of the sums.
    for (std::int32_t lane = 0; lane < BezierBlock::kSize; ++lane) {
        sums[lane] = static_cast<std::int32_t>(weights[lane] * level + sums[lane]);
    }
}

void EvaluateBezier(BezierBlock& block, const double* t, const CCurvePoint* points, std::int32_t count,
                    std::int32_t scale) {
    BezierBasis basis;
    BuildBasis(basis, t, count);
    std::fill(std::begin(block.x), std::end(block.x), 0);
    std::fill(std::begin(block.y), std::end(block.y), 0);
    for (std::int32_t i = 0; i < count; ++i) {
        // A level of 0 would add nothing to whole sums, so skipping it only saves time. The top
        // level isn't stretched here: at scale 64 a last point of 255 counts as 16320, and
        // FillBezier closes the gap to the corner.
        if (points[i].GetX() > 0) AddControlLevel(basis[i], points[i].GetX() * scale, block.x);
        if (points[i].GetY() > 0) AddControlLevel(basis[i], points[i].GetY() * scale, block.y);
    }
}

// The parameters of the levels behind the first, up to a whole number of blocks. Each is the sum of the steps
// before it, with the rounding of such sums, so they are made once.
std::vector<double> MakeParameters(std::int32_t maximum) {
    // For 255 this makes 2 blocks, for 16383 it makes 128. The first parameter is one step, not 0,
    // and the surplus at the end is never used by FillBezier. Multiplying an index by the step
    // would round differently and change the tables.
    std::vector<double> parameters((maximum / BezierBlock::kSize + 1) * BezierBlock::kSize);
    const double step = 1.0 / maximum;
    double sum = 0;
    for (double& parameter : parameters) {
        parameter = sum += step;
    }
    return parameters;
}

// Joins the evaluated levels by segments. They form an unbroken path from index 0 to the maximum,
// so each entry gets written without filling the table beforehand.
template <class Entry>
void FillBezier(Entry* table, const CCurvePoint* points, std::int32_t count, std::int32_t scale) {
    const std::int32_t maximum = 256 * scale - 1;
    // Made once for each Entry type, so a type must always come with the same scale: 1 for 8-bit
    // entries and 64 for 16-bit ones.
    static const std::vector<double> parameters = MakeParameters(maximum);
    BezierBlock block;
    // The curve starts in the corner whatever its first point.
    Level previous{0, 0};
    for (std::int32_t done = 0; done < maximum - 1; done += BezierBlock::kSize) {
        EvaluateBezier(block, &parameters[done], points, count, scale);
        // Stops one parameter short of the end of the curve, as the closing segment supplies the
        // corner: at scale 1 that is 254 parameters, 128 and then 126.
        const std::int32_t blockCount = std::min(BezierBlock::kSize, maximum - 1 - done);
        for (std::int32_t i = 0; i < blockCount; ++i) {
            const Level level{std::min(block.x[i], maximum), std::min(block.y[i], maximum)};
            // The usual case of neighbouring entries gives what FillSegment would, without its
            // division. When x stays the same nothing is written, but previous takes the newer y,
            // which the next segment then puts into that entry.
            if (level.x == previous.x + 1) {
                table[previous.x] = static_cast<Entry>(previous.y);
                table[level.x] = static_cast<Entry>(level.y);
            } else if (level.x > previous.x) {
                FillSegment(table, previous, level);
            }
            previous = level;
        }
    }
    FillSegment(table, previous, {maximum, maximum});
}

}  // namespace

// --- CCurvePoint ---

std::int16_t CCurvePoint::WriteTagged(CKeyCoder& coder) const {
    coder.WriteLong("X", m_x);
    coder.WriteLong("Y", m_y);
    // Not every bit pattern of an old record is a number that fits.
    const bool fits = std::abs(m_dy) < 2147483648.0;
    // Converting a double that doesn't fit would be undefined. A NaN fails the comparison too and
    // is stored as 0, and fractions are lost: 0.75 becomes 0.
    coder.WriteLong("DY", fits ? static_cast<std::int32_t>(m_dy) : 0);
    return 0;
}

std::int16_t CCurvePoint::ReadTagged(CKeyCoder& coder) {
    // The cast keeps the low 8 bits, so a stored 256 would come back as 0.
    m_x = static_cast<std::uint8_t>(coder.ReadLong("X"));
    m_y = static_cast<std::uint8_t>(coder.ReadLong("Y"));
    m_dy = coder.ReadLong("DY");
    return 0;
}

// --- CPointCurve ---

void CPointCurve::Reset() {
    // The count has to be cleared first, or AddPoint would refuse the corners when their x is
    // already taken or the array is full.
    m_pointCount = 0;
    m_selectedPoint = -1;
    AddPoint(0, 0);
    AddPoint(255, 255);
    InvalidateTables();
    UpdateTable8();
}

// Returns the index of the new point, or -1 when there is no room or x is taken. With points at 0,
// 128 and 255 a new one at 64 goes to index 1, and the indexes from there on shift by one.
std::int32_t CPointCurve::AddPoint(const CCurvePoint& point) {
    if (m_pointCount >= kMaxPoints || FindPoint(point.GetX()) >= 0) return -1;
    const auto end = m_points.begin() + m_pointCount;
    const auto place = std::find_if(m_points.begin(), end,
                                    [&](const CCurvePoint& held) { return held.GetX() > point.GetX(); });
    // Moves from the back, because the ranges overlap.
    std::move_backward(place, end, end + 1);
    *place = point;
    ++m_pointCount;
    InvalidateTables();
    return static_cast<std::int32_t>(place - m_points.begin());
}

std::int32_t CPointCurve::AddPoint(std::uint8_t x, std::uint8_t y, double dy) {
    return AddPoint(CCurvePoint(x, y, dy));
}

// May leave fewer than two points; the tables are then the identity.
void CPointCurve::RemovePoint(std::int32_t n) {
    if (n < 0 || n >= m_pointCount) return;
    std::move(m_points.begin() + n + 1, m_points.begin() + m_pointCount, m_points.begin() + n);
    --m_pointCount;
    InvalidateTables();
}

// The point keeps its index whatever its new x, and neither order nor duplicates are checked. The
// comparison must come before Set, which overwrites the old values.
void CPointCurve::MovePoint(std::int32_t n, std::uint8_t x, std::uint8_t y) {
    if (n < 0 || n >= m_pointCount) return;
    if (m_points[n].GetX() != x || m_points[n].GetY() != y) InvalidateTables();
    m_points[n].Set(x, y);
    UpdateTable8();
}

// Points beyond kMaxPoints are dropped. The rest are taken in the order given, without the sorting
// of AddPoint.
void CPointCurve::SetPoints(std::int32_t count, const CCurvePoint* points) {
    m_pointCount = static_cast<std::int16_t>(std::clamp(count, 0, kMaxPoints));
    std::copy_n(points, m_pointCount, m_points.begin());
    InvalidateTables();
}

CCurvePoint CPointCurve::GetPoint(std::int32_t n) const {
    return n >= 0 && n < m_pointCount ? m_points[n] : CCurvePoint();
}

std::int32_t CPointCurve::FindPoint(std::uint8_t x) const {
    for (std::int32_t i = 0; i < m_pointCount; ++i) {
        if (m_points[i].GetX() == x) return i;
    }
    return -1;
}

void CPointCurve::FillTable8(std::uint8_t* table) const {
    if (!m_enabled || m_pointCount < 2) return std::iota(table, table + kLevels8, std::uint8_t{0});
    m_pointCount == 2 ? FillStraight(table, m_points.data(), m_pointCount, 1)
                      : FillBezier(table, m_points.data(), m_pointCount, 1);
}

void CPointCurve::FillTable14(std::uint16_t* table) const {
    if (!m_enabled || m_pointCount < 2) return std::iota(table, table + kLevels14, std::uint16_t{0});
    // With x equal to y in each point both sums of the Bézier are equal, so it would give the
    // identity too. The straight way gets there without evaluating 128 blocks.
    const bool isDiagonal =
        std::all_of(m_points.begin(), m_points.begin() + m_pointCount,
                    [](const CCurvePoint& point) { return point.GetX() == point.GetY(); });
    m_pointCount == 2 || isDiagonal ? FillStraight(table, m_points.data(), m_pointCount, 64)
                                    : FillBezier(table, m_points.data(), m_pointCount, 64);
}

// Each point takes a byte for x, a byte for y and a float, so DY loses precision here. Read
// depends on this order.
void CPointCurve::Write(CStream& stream) const {
    stream.WriteUInt8(GetVersion());
    stream.WriteInt16(m_pointCount);
    for (std::int32_t i = 0; i < m_pointCount; ++i) {
        stream.WriteUInt8(m_points[i].GetX());
        stream.WriteUInt8(m_points[i].GetY());
        stream.WriteFloat(static_cast<float>(m_points[i].GetDY()));
    }
    stream.WriteInt16(m_selectedPoint);
}

void CPointCurve::Read(CStream& stream) {
    m_readVersion = stream.ReadUInt8();
    const std::int16_t storedCount = stream.ReadInt16();
    // Points beyond the tenth are read, so that the stream stays in step, and dropped.
    for (std::int32_t i = 0; i < storedCount; ++i) {
        const std::uint8_t x = stream.ReadUInt8();
        const std::uint8_t y = stream.ReadUInt8();
        const float dy = stream.ReadFloat();
        if (i < kMaxPoints) m_points[i] = CCurvePoint(x, y, dy);
    }
    // A negative count skips the loop and ends as 0, which leads to Reset; that also replaces the
    // selected point just read by -1.
    m_pointCount = std::clamp<std::int16_t>(storedCount, 0, kMaxPoints);
    m_selectedPoint = stream.ReadInt16();
    // Editors count on two points.
    if (m_pointCount < 2) Reset();
    InvalidateTables();
    UpdateTable8();
}

std::int16_t CPointCurve::WriteTagged(CKeyCoder& coder) const {
    std::array<const CStreamable*, kMaxPoints> points;
    for (std::int32_t i = 0; i < m_pointCount; ++i) {
        points[i] = &m_points[i];
    }
    // Only the first m_pointCount pointers are set, so no more may be passed. Unlike the binary
    // form, this one leaves out the selected point.
    coder.WriteObjectArray("Points", points.data(), m_pointCount);
    return 0;
}

std::int16_t CPointCurve::ReadTagged(CKeyCoder& coder) {
    std::array<CStreamable*, kMaxPoints> points;
    // Offers each slot of m_points as a target, since the number of stored points isn't known yet.
    for (std::int32_t i = 0; i < kMaxPoints; ++i) {
        points[i] = &m_points[i];
    }
    std::int32_t count = kMaxPoints;
    coder.ReadObjectArray("Points", points.data(), count);
    // Keeps the count within m_points whatever the call has left in it.
    m_pointCount = static_cast<std::int16_t>(std::clamp(count, 0, kMaxPoints));
    if (m_pointCount < 2) Reset();
    InvalidateTables();
    return 0;
}

void CPointCurve::DumpParameters(std::FILE* file) const {
    std::fprintf(file, "Parameters:\tNumOfPoints (X,Y): %i\t", m_pointCount);
    for (std::int32_t i = 0; i < m_pointCount; ++i) {
        std::fprintf(file, "(%i , %i)\t", m_points[i].GetX(), m_points[i].GetY());
    }
    std::fprintf(file, "\n");
}
