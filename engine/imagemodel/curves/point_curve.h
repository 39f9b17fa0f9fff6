#pragma once

#include <array>

#include "engine/imagemodel/curves/curve.h"

// A control point of a gradation curve. DY travels with it; no curve uses it.
class CCurvePoint : public CStreamable {
public:
    CCurvePoint() = default;
    CCurvePoint(std::uint8_t x, std::uint8_t y, double dy = 1.0) : m_x(x), m_y(y), m_dy(dy) {}

    void WriteTagged(CKeyCoder& coder) const override;
    void ReadTagged(CKeyCoder& coder) override;

    std::uint8_t GetX() const { return m_x; }
    std::uint8_t GetY() const { return m_y; }
    double GetDY() const { return m_dy; }
    void Set(std::uint8_t x, std::uint8_t y) { m_x = x, m_y = y; }

private:
    std::uint8_t m_x = 0;
    std::uint8_t m_y = 0;
    double m_dy = 1.0;
};

// A gradation curve that the user shapes with up to 10 control points, kept in the order of their x. It runs
// straight between two points and is a Bézier curve from three on. Starts as the identity.
class CPointCurve : public CBufferedCurve {
public:
    static constexpr std::int32_t kMaxPoints = 10;

    CPointCurve() { Reset(); }

    void Read(CStream& stream) override;
    void Write(CStream& stream) const override;
    std::int16_t GetTypeID() const override { return 3; }
    void WriteTagged(CKeyCoder& coder) const override;
    void ReadTagged(CKeyCoder& coder) override;

    // Back to (0, 0) and (255, 255).
    void Reset() override;

    // Return the new point's place, or -1 when ten points are held or one has the same x.
    std::int32_t AddPoint(const CCurvePoint& point);
    std::int32_t AddPoint(std::uint8_t x, std::uint8_t y, double dy = 1.0);
    void RemovePoint(std::int32_t n);
    // The caller keeps the order of x.
    void MovePoint(std::int32_t n, std::uint8_t x, std::uint8_t y);
    void SetPoints(std::int32_t count, const CCurvePoint* points);
    CCurvePoint GetPoint(std::int32_t n) const;
    std::int32_t FindPoint(std::uint8_t x) const;
    std::int32_t GetPointCount() const { return m_pointCount; }

    // The point that the editor has selected, -1 for none.
    std::int16_t GetSelectedPoint() const { return m_selectedPoint; }
    void SetSelectedPoint(std::int16_t n) { m_selectedPoint = n; }

    using CBufferedCurve::InvalidateTables;

    void FillTable8(std::uint8_t* table) const override;
    void FillTable14(std::uint16_t* table) const override;

protected:
    void DumpParameters(std::FILE* file) const override;

private:
    std::array<CCurvePoint, kMaxPoints> m_points;
    std::int16_t m_pointCount = 0;
    std::int16_t m_selectedPoint = -1;
};
