// Curves that are made of other curves, not owned.
#pragma once

#include <vector>

#include "engine/imagemodel/curves/curve.h"

class CImageCorrection;

// Applies its members one after the other.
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
    // What the inner curve gives for the lowest and the highest of so many levels.
    struct InnerEnds {
        std::int32_t first, last;
        std::int32_t levels;
    };

    std::int32_t EvaluateBelowShadow(std::int32_t level, std::int32_t shadow, std::int32_t dotMaximum) const;
    std::int32_t EvaluateAboveHighlight(std::int32_t level, std::int32_t highlight, std::int32_t dotMinimum,
                                        std::int32_t levels) const;
    std::int32_t GoOnBelow(const InnerEnds& ends, std::int32_t value, std::int32_t dotMaximum) const;
    std::int32_t GoOnAbove(const InnerEnds& ends, std::int32_t value, std::int32_t dotMinimum) const;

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
