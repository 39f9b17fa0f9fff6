#include "engine/imagemodel/curves/point_curve.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <mutex>
#include <numeric>
#include <span>

#include "common/hot_loop.h"
#include "engine/foundation/archives/key_coder.h"
#include "engine/foundation/streams/stream.h"

namespace {

const RegisteredRecord<CPointCurve> pointCurveRecord(3);

using Points = std::span<const CCurvePoint>;

// Tables of bytes have 8-bit levels, the others 14-bit levels. Points lie on 8-bit levels.
template <class Entry>
constexpr std::int32_t kLevelCount = sizeof(Entry) == 1 ? kLevels8 : kLevels14;
template <class Entry>
constexpr std::int32_t kMaximum = kLevelCount<Entry> - 1;
template <class Entry>
constexpr std::int32_t kScale = kLevelCount<Entry> / kLevels8;

// Fills the entries of one segment with its ends; a segment that doesn't lead to the right fills nothing.
template <class Entry>
void FillSegment(Entry* table, std::int32_t startX, std::int32_t startY, std::int32_t endX,
                 std::int32_t endY) {
    const std::int32_t length = endX - startX;
    if (length <= 0) return;
    const std::int32_t rise = endY - startY;
    table[startX] = static_cast<Entry>(startY);
    for (std::int32_t j = 1; j < length; ++j) {
        table[startX + j] = static_cast<Entry>(startY + j * rise / length);
    }
    table[endX] = static_cast<Entry>(endY);
}

// Straight from point to point. What lies outside the points runs to the corners, as in a Bézier curve.
template <class Entry>
void FillStraight(Entry* table, Points points) {
    constexpr std::int32_t maximum = kMaximum<Entry>;
    const auto asStart = [](std::int32_t level) { return level * kScale<Entry>; };
    const auto asEnd = [](std::int32_t level) { return level == 255 ? maximum : level * kScale<Entry>; };
    std::iota(table, table + maximum + 1, Entry{0});
    FillSegment(table, 0, 0, asStart(points.front().GetX()), asStart(points.front().GetY()));
    FillSegment(table, asEnd(points.back().GetX()), asEnd(points.back().GetY()), maximum, maximum);
    for (std::size_t i = 1; i < points.size(); ++i) {
        FillSegment(table, asStart(points[i - 1].GetX()), asStart(points[i - 1].GetY()),
                    asEnd(points[i].GetX()), asEnd(points[i].GetY()));
    }
}

// A curve is sampled in blocks that stay in the first-level cache.
constexpr std::int32_t kBlockSize = 256;

// How much each control point of a Bézier curve counts at each sample, a whole number of blocks for the first
// point, then as many for the next one.
std::vector<double> MakeBezierWeights(std::int32_t sampleCount, std::int32_t pointCount, double step) {
    std::vector<double> weights(sampleCount * pointCount);
    // Stored pictures were made with the rounding of this sum.
    double t = 0;
    for (std::int32_t sample = 0; sample < sampleCount; ++sample) {
        t += step;
        // Each degree is made from the one below it.
        std::array<double, CPointCurve::kMaxPoints> basis{1.0};
        for (std::int32_t degree = 1; degree < pointCount; ++degree) {
            basis[degree] = t * basis[degree - 1];
            for (std::int32_t i = degree - 1; i > 0; --i) {
                basis[i] = t * basis[i - 1] + (1 - t) * basis[i];
            }
            basis[0] = (1 - t) * basis[0];
        }
        for (std::int32_t point = 0; point < pointCount; ++point) {
            weights[point * sampleCount + sample] = basis[point];
        }
    }
    return weights;
}

// Curves with as many points share their weights, which are made once: tables follow the mouse.
template <std::int32_t sampleCount, std::int32_t maximum>
const double* GetBezierWeights(std::size_t pointCount) {
    static std::array<std::once_flag, CPointCurve::kMaxPoints + 1> isMade;
    static std::array<std::vector<double>, CPointCurve::kMaxPoints + 1> weights;
    std::call_once(isMade[pointCount], [pointCount] {
        weights[pointCount] =
            MakeBezierWeights(sampleCount, static_cast<std::int32_t>(pointCount), 1.0 / maximum);
    });
    return weights[pointCount].data();
}

// Stored pictures were made with sums that are cut to a whole level after each point.
HOT_LOOP void AddControlPoint(const double* weights, double x, double y, std::int32_t* sumsX,
                              std::int32_t* sumsY) {
    for (std::int32_t i = 0; i < kBlockSize; ++i) {
        sumsX[i] = static_cast<std::int32_t>(weights[i] * x + sumsX[i]);
        sumsY[i] = static_cast<std::int32_t>(weights[i] * y + sumsY[i]);
    }
}

// Most samples lie up to two levels after the one before, and no processor can guess how many. So the level
// between them is written in any case: where there is none, the curve comes by again and sets it right.
template <class Entry>
void FillToNextSample(Entry* table, std::int32_t previousX, std::int32_t previousY, std::int32_t x,
                      std::int32_t y) {
    if (x > previousX + 2 || std::max(previousX, x) == kMaximum<Entry>) {
        FillSegment(table, previousX, previousY, x, y);
    } else {
        table[previousX + 1] = static_cast<Entry>(previousY + (y - previousY) / 2);
    }
    if (x < kMaximum<Entry>) table[x] = static_cast<Entry>(y);
}

template <class Entry>
void FillBezier(Entry* table, Points points) {
    constexpr std::int32_t maximum = kMaximum<Entry>;
    // The corners at both ends are no samples.
    constexpr std::int32_t sampleCount = maximum - 1;
    constexpr std::int32_t storedCount = (sampleCount + kBlockSize - 1) / kBlockSize * kBlockSize;
    const double* const weights = GetBezierWeights<storedCount, maximum>(points.size());
    // The curve starts in the corner whatever its first point.
    std::int32_t previousX = 0;
    std::int32_t previousY = 0;
    table[0] = 0;
    for (std::int32_t start = 0; start < sampleCount; start += kBlockSize) {
        std::int32_t x[kBlockSize] = {};
        std::int32_t y[kBlockSize] = {};
        for (std::size_t i = 0; i < points.size(); ++i) {
            if (points[i].GetX() == 0 && points[i].GetY() == 0) continue;
            AddControlPoint(&weights[i * storedCount + start], points[i].GetX() * kScale<Entry>,
                            points[i].GetY() * kScale<Entry>, x, y);
        }
        const std::int32_t blockCount = std::min(kBlockSize, sampleCount - start);
        for (std::int32_t i = 0; i < blockCount; ++i) {
            FillToNextSample(table, previousX, previousY, x[i], y[i]);
            previousX = x[i];
            previousY = y[i];
        }
    }
    FillSegment(table, previousX, previousY, maximum, maximum);
}

}  // namespace

// --- CCurvePoint ---

void CCurvePoint::WriteTagged(CKeyCoder& coder) const {
    coder.WriteLong("X", m_x);
    coder.WriteLong("Y", m_y);
    // Not every bit pattern of an old record is a number that fits.
    const bool fits = std::abs(m_dy) < 2147483648.0;
    coder.WriteLong("DY", fits ? static_cast<std::int32_t>(m_dy) : 0);
}

void CCurvePoint::ReadTagged(CKeyCoder& coder) {
    m_x = static_cast<std::uint8_t>(coder.ReadLong("X"));
    m_y = static_cast<std::uint8_t>(coder.ReadLong("Y"));
    m_dy = coder.ReadLong("DY");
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
    const Points points(m_points.data(), m_pointCount);
    if (!m_enabled || points.size() < 2) {
        std::iota(table, table + kLevels8, std::uint8_t{0});
    } else if (points.size() == 2) {
        FillStraight(table, points);
    } else {
        FillBezier(table, points);
    }
}

void CPointCurve::FillTable14(std::uint16_t* table) const {
    const Points points(m_points.data(), m_pointCount);
    const bool isDiagonal =
        std::ranges::all_of(points, [](const CCurvePoint& point) { return point.GetX() == point.GetY(); });
    if (!m_enabled || points.size() < 2) {
        std::iota(table, table + kLevels14, std::uint16_t{0});
    } else if (points.size() == 2 || isDiagonal) {
        FillStraight(table, points);
    } else {
        FillBezier(table, points);
    }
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

void CPointCurve::WriteTagged(CKeyCoder& coder) const {
    std::array<const CStreamable*, kMaxPoints> points;
    for (std::int32_t i = 0; i < m_pointCount; ++i) {
        points[i] = &m_points[i];
    }
    coder.WriteObjectArray("Points", points.data(), m_pointCount);
}

void CPointCurve::ReadTagged(CKeyCoder& coder) {
    std::array<CStreamable*, kMaxPoints> points;
    for (std::int32_t i = 0; i < kMaxPoints; ++i) {
        points[i] = &m_points[i];
    }
    std::int32_t count = kMaxPoints;
    coder.ReadObjectArray("Points", points.data(), count);
    m_pointCount = static_cast<std::int16_t>(std::clamp(count, 0, kMaxPoints));
    if (m_pointCount < 2) Reset();
    InvalidateTables();
}

void CPointCurve::DumpParameters(std::FILE* file) const {
    std::fprintf(file, "Parameters:\tNumOfPoints (X,Y): %i\t", m_pointCount);
    for (std::int32_t i = 0; i < m_pointCount; ++i) {
        std::fprintf(file, "(%i , %i)\t", m_points[i].GetX(), m_points[i].GetY());
    }
    std::fprintf(file, "\n");
}
