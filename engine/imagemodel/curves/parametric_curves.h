// The curves whose shape follows a few numbers, most of them settings of the correction that owns the curve.
#pragma once

#include "engine/imagemodel/curves/curve.h"

class CImageCorrection;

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
    // While the curve is not active its result is the input; its tables are filled all the same.
    std::int32_t Evaluate8(std::int32_t level) const override;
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

// Black or white around the owner's threshold for line art; the identity for other output.
class CThresholdCurve : public CCurve {
public:
    explicit CThresholdCurve(const CImageCorrection* owner) : m_owner(owner) {}

    std::int32_t Evaluate8(std::int32_t level) const override;
    std::int32_t Evaluate14(std::int32_t level) const override;

private:
    const CImageCorrection* m_owner;
};
