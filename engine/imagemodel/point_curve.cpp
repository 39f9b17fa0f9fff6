#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>

#include "engine/foundation/key_coder.h"
#include "engine/foundation/stream.h"
#include "engine/imagemodel/curve.h"

namespace {

const RegisteredRecord<CPointCurve> pointCurveRecord(3);

struct Level {
    std::int32_t x;
    std::int32_t y;
};

// Fills the entries of one segment with its ends; a segment that doesn't lead to the right fills nothing.
template <class Entry>
void FillSegment(Entry* table, Level start, Level end) {
    const std::int32_t length = end.x - start.x;
    if (length <= 0) return;
    const std::int32_t rise = end.y - start.y;
    for (std::int32_t j = 0; j < length; ++j) {
        table[start.x + j] = static_cast<Entry>(start.y + j * rise / length);
    }
    table[end.x] = static_cast<Entry>(end.y);
}

// Straight from point to point. What lies outside the points runs to the corners, as in a Bézier curve.
template <class Entry>
void FillStraight(Entry* table, const CCurvePoint* points, std::int32_t count, std::int32_t scale) {
    const std::int32_t maximum = 256 * scale - 1;
    const auto atEnd = [&](std::int32_t level) { return level == 255 ? maximum : level * scale; };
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
class BezierBlock {
public:
    static constexpr std::int32_t kSize = 64;

    BezierBlock(const CCurvePoint* points, std::int32_t count, std::int32_t scale)
        : m_points(points), m_count(count), m_scale(scale) {}

    void Evaluate(const double* t) {
        BuildBasis(t);
        std::fill_n(x, kSize, 0);
        std::fill_n(y, kSize, 0);
        for (std::int32_t i = 0; i < m_count; ++i) {
            AddPoint(m_basis[i], m_points[i].GetX() * m_scale, x);
            AddPoint(m_basis[i], m_points[i].GetY() * m_scale, y);
        }
    }

    std::int32_t x[kSize];
    std::int32_t y[kSize];

private:
    // Each degree is made from the one below it.
    void BuildBasis(const double* t) {
        std::fill_n(m_basis[0], kSize, 1.0);
        for (std::int32_t degree = 1; degree < m_count; ++degree) {
            for (std::int32_t lane = 0; lane < kSize; ++lane) {
                m_basis[degree][lane] = t[lane] * m_basis[degree - 1][lane];
            }
            for (std::int32_t i = degree - 1; i > 0; --i) {
                for (std::int32_t lane = 0; lane < kSize; ++lane) {
                    m_basis[i][lane] = t[lane] * m_basis[i - 1][lane] + (1 - t[lane]) * m_basis[i][lane];
                }
            }
            for (std::int32_t lane = 0; lane < kSize; ++lane) {
                m_basis[0][lane] = (1 - t[lane]) * m_basis[0][lane];
            }
        }
    }

    // Stored pictures were made with sums that are cut to a whole level after each point.
    static void AddPoint(const double* basis, std::int32_t level, std::int32_t* sum) {
        if (level == 0) return;
        const double weight = level;
        for (std::int32_t lane = 0; lane < kSize; ++lane) {
            sum[lane] = static_cast<std::int32_t>(basis[lane] * weight + sum[lane]);
        }
    }

    const CCurvePoint* m_points;
    std::int32_t m_count;
    std::int32_t m_scale;
    double m_basis[CPointCurve::kMaxPoints][kSize];
};

template <class Entry>
void FillBezier(Entry* table, const CCurvePoint* points, std::int32_t count, std::int32_t scale) {
    const std::int32_t maximum = 256 * scale - 1;
    const double step = 1.0 / maximum;
    BezierBlock block(points, count, scale);
    Level previous{0, 0};
    // The curve starts in the corner whatever its first point: t = 0 itself is left out.
    double parameter = step;
    for (std::int32_t done = 1; done < maximum; done += BezierBlock::kSize) {
        double t[BezierBlock::kSize];
        for (double& value : t) {
            value = parameter;
            parameter += step;
        }
        block.Evaluate(t);
        const std::int32_t blockCount = std::min(BezierBlock::kSize, maximum - done);
        for (std::int32_t i = 0; i < blockCount; ++i) {
            const Level level{std::min(block.x[i], maximum), std::min(block.y[i], maximum)};
            FillSegment(table, previous, level);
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
    coder.WriteLong("DY", fits ? static_cast<std::int32_t>(m_dy) : 0);
    return 0;
}

std::int16_t CCurvePoint::ReadTagged(CKeyCoder& coder) {
    m_x = static_cast<std::uint8_t>(coder.ReadLong("X"));
    m_y = static_cast<std::uint8_t>(coder.ReadLong("Y"));
    m_dy = coder.ReadLong("DY");
    return 0;
}

// --- CPointCurve ---

void CPointCurve::Reset() {
    m_pointCount = 0;
    m_selectedPoint = -1;
    AddPoint(0, 0);
    AddPoint(255, 255);
    InvalidateTables();
    UpdateTable8();
}

std::int32_t CPointCurve::AddPoint(const CCurvePoint& point) {
    if (m_pointCount >= kMaxPoints || FindPoint(point.GetX()) >= 0) return -1;
    const auto end = m_points.begin() + m_pointCount;
    const auto place = std::find_if(m_points.begin(), end,
                                    [&](const CCurvePoint& held) { return held.GetX() > point.GetX(); });
    std::move_backward(place, end, end + 1);
    *place = point;
    ++m_pointCount;
    InvalidateTables();
    return static_cast<std::int32_t>(place - m_points.begin());
}

std::int32_t CPointCurve::AddPoint(std::uint8_t x, std::uint8_t y, double dy) {
    return AddPoint(CCurvePoint(x, y, dy));
}

void CPointCurve::RemovePoint(std::int32_t n) {
    if (n < 0 || n >= m_pointCount) return;
    std::move(m_points.begin() + n + 1, m_points.begin() + m_pointCount, m_points.begin() + n);
    --m_pointCount;
    InvalidateTables();
}

void CPointCurve::MovePoint(std::int32_t n, std::uint8_t x, std::uint8_t y) {
    if (n < 0 || n >= m_pointCount) return;
    if (m_points[n].GetX() != x || m_points[n].GetY() != y) InvalidateTables();
    m_points[n].Set(x, y);
    UpdateTable8();
}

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
    const bool isDiagonal =
        std::all_of(m_points.begin(), m_points.begin() + m_pointCount,
                    [](const CCurvePoint& point) { return point.GetX() == point.GetY(); });
    m_pointCount == 2 || isDiagonal ? FillStraight(table, m_points.data(), m_pointCount, 64)
                                    : FillBezier(table, m_points.data(), m_pointCount, 64);
}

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
    coder.WriteObjectArray("Points", points.data(), m_pointCount);
    return 0;
}

std::int16_t CPointCurve::ReadTagged(CKeyCoder& coder) {
    std::array<CStreamable*, kMaxPoints> points;
    for (std::int32_t i = 0; i < kMaxPoints; ++i) {
        points[i] = &m_points[i];
    }
    std::int32_t count = kMaxPoints;
    coder.ReadObjectArray("Points", points.data(), count);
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
