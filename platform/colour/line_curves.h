// Tone curves, for the values of many colours at once.
#pragma once

#include <lcms2.h>

#include <cstdint>
#include <memory>
#include <vector>

// The highest level of 16 bits.
constexpr float kHighestLevel = 65535.0F;

// Rounds values from 0 to 1 to levels of 16 bits. Both lie on whole vectors.
void FindLevels(const float* values, std::int32_t count, std::int32_t* levels);

class CLineCurve {
public:
    virtual ~CLineCurve() = default;
    // At most a ColorBlock's values, which lie on whole vectors.
    virtual void Apply(float* values, std::int32_t count) const = 0;
};

// A value for each level of 16 bits.
class CLevelCurve : public CLineCurve {
public:
    // What the former curve gives goes on through this one.
    explicit CLevelCurve(const cmsToneCurve& curve, const CLevelCurve* former = nullptr);

    bool IsStraight() const;
    void Apply(float* values, std::int32_t count) const override;

private:
    std::vector<float> m_values;
};

// Null for one that has no effect.
std::shared_ptr<const CLineCurve> MakeLineCurve(const cmsToneCurve& curve, bool isLastStage);
bool IsSameCurve(const cmsToneCurve& left, const cmsToneCurve& right);
