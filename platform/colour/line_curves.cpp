#include "platform/colour/line_curves.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <span>

#include "platform/colour/lanes.h"
#include "platform/colour/transform_steps.h"

constexpr std::int32_t kLevels = 65536;
constexpr std::int32_t kBlock = ColorBlock::kSize;

HOT_LOOP void FindLevels(const float* values, std::int32_t count, std::int32_t* levels) {
    for (std::int32_t i = 0; i < count; i += kLanes) {
        Lanes position;
        Scale(reinterpret_cast<const Lanes&>(values[i]), kHighestLevel, position);
        reinterpret_cast<IntegerLanes&>(levels[i]) = __builtin_convertvector(position + 0.5F, IntegerLanes);
    }
}

CLevelCurve::CLevelCurve(const cmsToneCurve& curve, const CLevelCurve* former) : m_values(kLevels) {
    for (std::int32_t level = 0; level < kLevels; ++level) {
        const float value = former ? former->m_values[level] : static_cast<float>(level) / kHighestLevel;
        m_values[level] = cmsEvalToneCurveFloat(&curve, value);
    }
}

bool CLevelCurve::IsStraight() const {
    for (std::int32_t level = 0; level < kLevels; ++level) {
        if (std::abs(m_values[level] * kHighestLevel - static_cast<float>(level)) >= 0.5F) return false;
    }
    return true;
}

void CLevelCurve::Apply(float* values, std::int32_t count) const {
    alignas(32) std::int32_t levels[kBlock];
    FindLevels(values, count, levels);
    for (std::int32_t i = 0; i < count; ++i) {
        values[i] = m_values[levels[i]];
    }
}

namespace {

// Where values lie in a lookup table: the entry before each, and the fraction of the way to the next.
struct Places {
    alignas(32) std::int32_t starts[kBlock];
    alignas(32) float fractions[kBlock];
};

// A curve that a profile holds as a formula, sampled and interpolated linearly. It may be steep near black,
// so the samples are spaced logarithmically: as many between 1/2 and 1 as between 1/4 and 1/2, and so on.
class CFormulaCurve : public CLineCurve {
public:
    explicit CFormulaCurve(const cmsToneCurve& curve) : m_values(kPlaces + 2) {
        for (std::int32_t place = 0; place < kPlaces; ++place) {
            m_values[place] = cmsEvalToneCurveFloat(&curve, std::bit_cast<float>(kFirst + (place << kShift)));
        }
        m_values[0] = cmsEvalToneCurveFloat(&curve, 0);
        m_values[kPlaces] = m_values[kPlaces + 1] = cmsEvalToneCurveFloat(&curve, 1);
    }

    void Apply(float* values, std::int32_t count) const override {
        Places places;
        FindPlaces(values, count, places);
        for (std::int32_t i = 0; i < count; ++i) {
            const float* value = m_values.data() + places.starts[i];
            values[i] = value[0] + places.fractions[i] * (value[1] - value[0]);
        }
    }

private:
    static constexpr std::int32_t kOctaves = 33;
    static constexpr std::int32_t kShift = 23 - 8;
    static constexpr std::int32_t kPlaces = kOctaves << 8;
    static constexpr std::int32_t kFirst = (127 - kOctaves) << 23;
    static constexpr std::int32_t kLast = 127 << 23;

    // The bits of a positive number grow with it: its exponent, and then its digits.
    HOT_LOOP static void FindPlaces(const float* values, std::int32_t count, Places& places) {
        for (std::int32_t i = 0; i < count; i += kLanes) {
            IntegerLanes bits = reinterpret_cast<const IntegerLanes&>(values[i]);
            bits = bits > kFirst ? bits : IntegerLanes{} + kFirst;
            bits = (bits < kLast ? bits : IntegerLanes{} + kLast) - kFirst;
            reinterpret_cast<IntegerLanes&>(places.starts[i]) = bits >> kShift;
            reinterpret_cast<Lanes&>(places.fractions[i]) =
                __builtin_convertvector(bits & ((1 << kShift) - 1), Lanes) * (1.0F / (1 << kShift));
        }
    }

    std::vector<float> m_values;
};

// Little CMS does not clamp between stages, and a formula goes on beyond 0 and 1. Such values are rare, and
// are left to the library.
class CUnboundedFormulaCurve : public CFormulaCurve {
public:
    explicit CUnboundedFormulaCurve(const cmsToneCurve& curve)
        : CFormulaCurve(curve), m_exact(cmsDupToneCurve(&curve), cmsFreeToneCurve) {}

    void Apply(float* values, std::int32_t count) const override {
        float inputs[kBlock];
        std::copy_n(values, count, inputs);
        CFormulaCurve::Apply(values, count);
        for (std::int32_t i = 0; i < count; ++i) {
            if (inputs[i] < 0 || inputs[i] > 1) values[i] = cmsEvalToneCurveFloat(m_exact.get(), inputs[i]);
        }
    }

private:
    std::unique_ptr<cmsToneCurve, decltype(&cmsFreeToneCurve)> m_exact;
};

// All that a straight table does.
class CClampCurve : public CLineCurve {
public:
    void Apply(float* values, std::int32_t count) const override { Clamp(values, count); }

private:
    HOT_LOOP static void Clamp(float* values, std::int32_t count) {
        for (std::int32_t i = 0; i < count; i += kLanes) {
            Lanes& lanes = reinterpret_cast<Lanes&>(values[i]);
            Scale(lanes, 1, lanes);
        }
    }
};

bool SpansTheWholeRange(const cmsToneCurve& curve) {
    constexpr float halfLevel = 0.5F / kHighestLevel;
    return cmsEvalToneCurveFloat(&curve, 0) < halfLevel && cmsEvalToneCurveFloat(&curve, 1) > 1 - halfLevel;
}

std::span<const std::uint16_t> GetTable(const cmsToneCurve& curve) {
    return {cmsGetToneCurveEstimatedTable(&curve), cmsGetToneCurveEstimatedTableEntries(&curve)};
}

}  // namespace

std::shared_ptr<const CLineCurve> MakeLineCurve(const cmsToneCurve& curve, bool isLastStage) {
    if (cmsGetToneCurveParametricType(&curve) != 0) {
        // The output is clamped, so the last curve may as well clamp its input.
        if (isLastStage && SpansTheWholeRange(curve)) return std::make_shared<const CFormulaCurve>(curve);
        return std::make_shared<const CUnboundedFormulaCurve>(curve);
    }
    // The library looks tables up by a level of 16 bits.
    auto made = std::make_shared<const CLevelCurve>(curve);
    if (!made->IsStraight()) return made;
    return isLastStage ? nullptr : std::make_shared<const CClampCurve>();
}

bool IsSameCurve(const cmsToneCurve& left, const cmsToneCurve& right) {
    return std::ranges::equal(GetTable(left), GetTable(right));
}
