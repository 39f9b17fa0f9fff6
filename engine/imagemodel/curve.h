// Tone curves: each maps an input level to an output level, at 8 bits (0..255) for previews and editors and
// at 14 bits (0..16383) for the line pipeline. A correction owns its curves and updates them after a change
// of its settings; only then are their answers current.
#pragma once

#include <array>
#include <cstdint>
#include <cstdio>
#include <vector>

#include "engine/foundation/streamable.h"

class CImageCorrection;

constexpr std::int32_t kLevels8 = 256;
constexpr std::int32_t kLevels14 = 16384;

class CCurve : public CStreamable {
public:
    // Fill all 256 or 16384 entries; a curve that is off gives the identity.
    virtual void FillTable8(std::uint8_t* table) const;
    virtual void FillTable14(std::uint16_t* table) const;
    virtual void Reset() {}

    virtual std::int32_t Evaluate8(std::int32_t level) const = 0;
    virtual std::int32_t Evaluate14(std::int32_t level) const = 0;
    std::int32_t Evaluate14To8(std::int32_t level) const { return Evaluate14(level) >> 6; }
    // Evaluate14 for many levels of 0 to 16383 at once, in place: what full tables are made with.
    virtual void EvaluateAll14(std::int32_t* levels, std::int32_t count) const;

    virtual void UpdateTable14() {}
    virtual void UpdateTable8() {}

    // Writes the curve's parameters and every step-th value as text, to look at while developing.
    virtual void Dump(std::FILE* file, std::int32_t step, std::int32_t level, std::int32_t number,
                      std::int32_t mode, const std::uint16_t* table = nullptr) const;

    virtual void SetEnabled(bool enabled) { m_enabled = enabled; }
    bool IsEnabled() const { return m_enabled; }

protected:
    virtual void DumpParameters(std::FILE* file) const {}

    bool m_enabled = true;
};

// A curve that keeps its levels in tables. The tables are made by the first update and refilled when what
// they depend on has changed.
class CBufferedCurve : public CCurve {
public:
    std::int32_t Evaluate8(std::int32_t level) const override;
    std::int32_t Evaluate14(std::int32_t level) const override;
    void EvaluateAll14(std::int32_t* levels, std::int32_t count) const override;
    void UpdateTable14() override;
    void UpdateTable8() override;
    void SetEnabled(bool enabled) override;

    // Null before the first update.
    const std::uint8_t* GetTable8() const { return m_table8.empty() ? nullptr : m_table8.data(); }
    const std::uint16_t* GetTable14() const { return m_table14.empty() ? nullptr : m_table14.data(); }

    // Keeps the curve as it is now, as the state before an edit, and hands the kept table out.
    const std::uint8_t* GetLookupTable();
    // The table that leads a preview from the kept state to the present one, or back (reverse). Leaves the
    // table alone when no state was kept.
    void BuildDeltaTable(std::uint8_t* table, bool reverse) const;

protected:
    // Every number that the fills depend on. The tables are refilled when one differs.
    using Parameters = std::array<double, 4>;
    virtual Parameters GetParameters() const { return {}; }

    void InvalidateTables() { m_table8Valid = m_table14Valid = false; }

private:
    std::vector<std::uint8_t> m_lookupTable;
    std::vector<std::uint8_t> m_table8;
    std::vector<std::uint16_t> m_table14;
    Parameters m_parameters8{};
    Parameters m_parameters14{};
    bool m_table8Valid = false;
    bool m_table14Valid = false;
    bool m_isIdentity14 = false;
};

// Follows the owner's gamma.
class CGammaCurve : public CBufferedCurve {
public:
    explicit CGammaCurve(const CImageCorrection* owner = nullptr) : m_owner(owner) {}
    void SetOwner(const CImageCorrection* owner) { m_owner = owner; }

    void FillTable8(std::uint8_t* table) const override;
    void FillTable14(std::uint16_t* table) const override;

protected:
    Parameters GetParameters() const override;
    void DumpParameters(std::FILE* file) const override;

private:
    double GetStrength() const;

    const CImageCorrection* m_owner;
};

// Turns a negative film into a positive; the identity for positive film.
class CGammaNegCurve : public CBufferedCurve {
public:
    explicit CGammaNegCurve(const CImageCorrection* owner = nullptr, std::int32_t channel = 1)
        : m_owner(owner), m_channel(channel) {}
    void SetOwner(const CImageCorrection* owner, std::int32_t channel);

    void FillTable8(std::uint8_t* table) const override;
    void FillTable14(std::uint16_t* table) const override;

protected:
    Parameters GetParameters() const override;
    void DumpParameters(std::FILE* file) const override;

private:
    bool IsNegative() const;

    const CImageCorrection* m_owner;
    std::int32_t m_channel;
};

// Two quadratic pieces through (X1, Y1), given in 8-bit levels, that balance colour negative film. The
// identity for other film, whether it is enabled or not.
class CNegativeCurve : public CBufferedCurve {
public:
    CNegativeCurve(const CImageCorrection* owner, float x1, float y1) : m_owner(owner), m_x1(x1), m_y1(y1) {}

    void FillTable8(std::uint8_t* table) const override;
    void FillTable14(std::uint16_t* table) const override;

protected:
    Parameters GetParameters() const override;
    void DumpParameters(std::FILE* file) const override;

private:
    bool IsColorNegative() const;

    const CImageCorrection* m_owner;
    float m_x1;
    float m_y1;
};

// Follows the owner's contrast and brightness.
class CContrastCurve : public CBufferedCurve {
public:
    explicit CContrastCurve(const CImageCorrection* owner) : m_owner(owner) {}

    void FillTable8(std::uint8_t* table) const override;
    void FillTable14(std::uint16_t* table) const override;

protected:
    Parameters GetParameters() const override;
    void DumpParameters(std::FILE* file) const override;

private:
    const CImageCorrection* m_owner;
};

// Moves one level, given in 8-bit units, to another and bends the rest smoothly.
class CSinglePointCurve : public CBufferedCurve {
public:
    void SetPoint(float x1, float y1);
    float GetX1() const { return m_x1; }
    float GetY1() const { return m_y1; }

    void FillTable8(std::uint8_t* table) const override;
    void FillTable14(std::uint16_t* table) const override;
    // While the curve is not active its 14-bit answer is the input; its tables are filled all the same.
    std::int32_t Evaluate14(std::int32_t level) const override;
    void EvaluateAll14(std::int32_t* levels, std::int32_t count) const override;
    void SetEnabled(bool enabled) override { m_active = enabled; }

protected:
    Parameters GetParameters() const override;
    void DumpParameters(std::FILE* file) const override;

private:
    bool m_active = true;
    float m_x1 = 128.0f;
    float m_y1 = 128.0f;
};

// A control point of a gradation curve. DY travels with it; no curve uses it.
class CCurvePoint : public CStreamable {
public:
    CCurvePoint() = default;
    CCurvePoint(std::uint8_t x, std::uint8_t y, double dy = 1.0) : m_x(x), m_y(y), m_dy(dy) {}

    std::int16_t WriteTagged(CKeyCoder& coder) const override;
    std::int16_t ReadTagged(CKeyCoder& coder) override;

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
    std::int16_t WriteTagged(CKeyCoder& coder) const override;
    std::int16_t ReadTagged(CKeyCoder& coder) override;

    // Back to (0, 0) and (255, 255).
    void Reset() override;

    // Answer the new point's place, or -1 when ten points are held or one has the same x.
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
    // Marks the curves whose levels a correction takes away again.
    bool IsSubtracting() const { return m_subtracting; }
    void SetSubtracting(bool subtracting) { m_subtracting = subtracting; }

    using CBufferedCurve::InvalidateTables;

    void FillTable8(std::uint8_t* table) const override;
    void FillTable14(std::uint16_t* table) const override;

protected:
    void DumpParameters(std::FILE* file) const override;

private:
    std::array<CCurvePoint, kMaxPoints> m_points;
    std::int16_t m_pointCount = 0;
    std::int16_t m_selectedPoint = -1;
    bool m_subtracting = false;
};

// A straight line whose slope and offset follow the owner's contrast and brightness.
class CContrastBrightnessCurve : public CCurve {
public:
    void SetOwner(const CImageCorrection* owner);
    void UpdateParameters();
    float GetSlope() const { return m_slope; }
    float GetOffset() const { return m_offset; }

    std::int32_t Evaluate8(std::int32_t level) const override { return Evaluate14(level * 64) >> 6; }
    std::int32_t Evaluate14(std::int32_t level) const override;
    void UpdateTable14() override { UpdateParameters(); }
    void UpdateTable8() override { UpdateParameters(); }

protected:
    void DumpParameters(std::FILE* file) const override;

private:
    const CImageCorrection* m_owner = nullptr;
    float m_slope = 1.0f;
    float m_offset = 0.0f;
};

// Applies other curves one after the other. The members stay their owner's.
class CAggregateCurve : public CCurve {
public:
    enum Operation : std::int32_t { kCompose = 0, kAdd = 1, kSubtract = 2 };
    static constexpr std::size_t kMaxMembers = 30;

    // Ignores a thirty-first member.
    void AddCurve(CCurve* curve, std::int32_t operation);
    CCurve* GetCurve(std::int32_t n) const;
    void Clear() { m_members.clear(); }

    std::int32_t Evaluate8(std::int32_t level) const override;
    std::int32_t Evaluate14(std::int32_t level) const override;
    void EvaluateAll14(std::int32_t* levels, std::int32_t count) const override;
    void UpdateTable14() override;
    void UpdateTable8() override;
    void Dump(std::FILE* file, std::int32_t step, std::int32_t level, std::int32_t number, std::int32_t mode,
              const std::uint16_t* table = nullptr) const override;

protected:
    void DumpParameters(std::FILE* file) const override;

private:
    struct Member {
        CCurve* curve;
        std::int32_t operation;
    };

    void EvaluateBlock(std::int32_t* levels, std::int32_t count) const;

    std::vector<Member> m_members;
};

// Stretches the range between the owner's shadow and highlight levels over an inner curve, and the result
// over the range of the dot colours.
class CHighShadowCurve : public CCurve {
public:
    CHighShadowCurve(const CImageCorrection* owner, std::int32_t channel, CAggregateCurve* inner)
        : m_owner(owner), m_channel(channel), m_inner(inner) {}
    void UpdateParameters();

    std::int32_t Evaluate8(std::int32_t level) const override;
    std::int32_t Evaluate14(std::int32_t level) const override;
    void EvaluateAll14(std::int32_t* levels, std::int32_t count) const override;
    void UpdateTable14() override;
    void UpdateTable8() override;
    void Dump(std::FILE* file, std::int32_t step, std::int32_t level, std::int32_t number, std::int32_t mode,
              const std::uint16_t* table = nullptr) const override;

protected:
    void DumpParameters(std::FILE* file) const override;

private:
    std::int32_t EvaluateBelowShadow(std::int32_t level, std::int32_t shadow, std::int32_t dotMaximum) const;
    std::int32_t EvaluateAboveHighlight(std::int32_t level, std::int32_t highlight, std::int32_t dotMinimum,
                                        std::int32_t levels) const;

    const CImageCorrection* m_owner;
    std::int32_t m_channel;
    CAggregateCurve* m_inner;
    std::uint16_t m_shadow = 0;
    std::uint16_t m_highlight = 0;
    std::uint16_t m_dotMaximum = 0;
    std::uint16_t m_dotMinimum = 16383;
    float m_xScale = 1.0f;
    float m_yScale = 1.0f;
    std::int32_t m_shadowMode = 0;
    std::int32_t m_highlightMode = 0;
};

// Black or white around the owner's threshold for line art; the identity for other output.
class CThresholdCurve : public CCurve {
public:
    explicit CThresholdCurve(const CImageCorrection* owner) : m_owner(owner) {}

    std::int32_t Evaluate8(std::int32_t level) const override;
    std::int32_t Evaluate14(std::int32_t level) const override;

private:
    const CImageCorrection* m_owner;
};
