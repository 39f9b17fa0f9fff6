#include "platform/colour/transform_steps.h"

#include <lcms2_plugin.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <span>
#include <utility>
#include <vector>

#include "platform/colour/vector_loop.h"

namespace {

constexpr std::int32_t kBlock = ColorBlock::kSize;
constexpr std::int32_t kLevels = 65536;
constexpr float kHighest = 65535.0F;

// Values from 0 to 1 become steps from 0 to the highest one, with a part behind the point.
[[gnu::always_inline]] inline void Scale(const Lanes& values, float highest, Lanes& steps) {
    const Lanes least = values > 0 ? values : Lanes{};
    steps = (least < 1 ? least : Lanes{} + 1) * highest;
}

VECTOR_LOOP void FindLevels(const float* values, std::int32_t count, std::int32_t* levels) {
    for (std::int32_t i = 0; i < count; i += kLanes) {
        Lanes position;
        Scale(reinterpret_cast<const Lanes&>(values[i]), kHighest, position);
        reinterpret_cast<IntegerLanes&>(levels[i]) = __builtin_convertvector(position + 0.5F, IntegerLanes);
    }
}

// Where values lie in a table or along an axis of a grid: behind which entry, and which part of the way to
// the next.
struct Places {
    alignas(32) std::int32_t starts[kBlock];
    alignas(32) float parts[kBlock];
};

// --- Curves

class CCurve {
public:
    virtual ~CCurve() = default;
    virtual void Apply(float* values, std::int32_t count) const = 0;
};

// A value for each level of 16 bits.
class CLevelCurve : public CCurve {
public:
    // What the former curve gives goes on through this one.
    explicit CLevelCurve(const cmsToneCurve& curve, const CLevelCurve* former = nullptr) : m_values(kLevels) {
        for (std::int32_t level = 0; level < kLevels; ++level) {
            const float value = former ? former->m_values[level] : static_cast<float>(level) / kHighest;
            m_values[level] = cmsEvalToneCurveFloat(&curve, value);
        }
    }

    bool IsStraight() const {
        for (std::int32_t level = 0; level < kLevels; ++level) {
            if (std::abs(m_values[level] * kHighest - static_cast<float>(level)) >= 0.5F) return false;
        }
        return true;
    }

    void Apply(float* values, std::int32_t count) const override {
        alignas(32) std::int32_t levels[kBlock];
        FindLevels(values, count, levels);
        for (std::int32_t i = 0; i < count; ++i) {
            values[i] = m_values[levels[i]];
        }
    }

private:
    std::vector<float> m_values;
};

// A curve that a profile holds as a formula. It may be steep near black, so its places lie closer together
// there: as many between 1/2 and 1 as between 1/4 and 1/2, and so on. Between them the curve is taken as
// straight.
class CFormulaCurve : public CCurve {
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
            values[i] = value[0] + places.parts[i] * (value[1] - value[0]);
        }
    }

private:
    static constexpr std::int32_t kOctaves = 33;
    static constexpr std::int32_t kShift = 23 - 8;
    static constexpr std::int32_t kPlaces = kOctaves << 8;
    static constexpr std::int32_t kFirst = (127 - kOctaves) << 23;
    static constexpr std::int32_t kLast = 127 << 23;

    // The bits of a positive number grow with it: its exponent, and then its digits.
    VECTOR_LOOP static void FindPlaces(const float* values, std::int32_t count, Places& places) {
        for (std::int32_t i = 0; i < count; i += kLanes) {
            IntegerLanes bits = reinterpret_cast<const IntegerLanes&>(values[i]);
            bits = bits > kFirst ? bits : IntegerLanes{} + kFirst;
            bits = (bits < kLast ? bits : IntegerLanes{} + kLast) - kFirst;
            reinterpret_cast<IntegerLanes&>(places.starts[i]) = bits >> kShift;
            reinterpret_cast<Lanes&>(places.parts[i]) =
                __builtin_convertvector(bits & ((1 << kShift) - 1), Lanes) * (1.0F / (1 << kShift));
        }
    }

    std::vector<float> m_values;
};

std::span<const std::uint16_t> GetTable(const cmsToneCurve& curve) {
    return {cmsGetToneCurveEstimatedTable(&curve), cmsGetToneCurveEstimatedTableEntries(&curve)};
}

bool IsSameCurve(const cmsToneCurve& left, const cmsToneCurve& right) {
    return std::ranges::equal(GetTable(left), GetTable(right));
}

// One curve for each channel, null for a straight one.
template <class Curve>
class CCurvesStep : public CTransformStep {
public:
    void Apply(ColorBlock& colors, std::int32_t count) const override {
        for (std::size_t channel = 0; channel < m_curves.size(); ++channel) {
            if (m_curves[channel]) m_curves[channel]->Apply(colors.channels[channel], count);
        }
    }

protected:
    std::vector<std::shared_ptr<const Curve>> m_curves;
};

// All values that come in are levels of 16 bits. Curves that follow each other become one.
class CFirstCurvesStep : public CCurvesStep<CLevelCurve> {
public:
    void Append(std::span<cmsToneCurve* const> curves) {
        const auto former = std::exchange(m_curves, {});
        for (std::size_t channel = 0; channel < curves.size(); ++channel) {
            const CLevelCurve* start = former.empty() ? nullptr : former[channel].get();
            if (channel > 0 && (former.empty() || former[channel] == former[channel - 1]) &&
                IsSameCurve(*curves[channel], *curves[channel - 1])) {
                m_curves.push_back(m_curves.back());
                continue;
            }
            m_curves.push_back(std::make_shared<const CLevelCurve>(*curves[channel], start));
            if (m_curves.back()->IsStraight()) m_curves.back() = nullptr;
        }
    }
};

class CLaterCurvesStep : public CCurvesStep<CCurve> {
public:
    explicit CLaterCurvesStep(std::span<cmsToneCurve* const> curves) {
        for (std::size_t channel = 0; channel < curves.size(); ++channel) {
            const cmsToneCurve& curve = *curves[channel];
            if (channel > 0 && IsSameCurve(curve, *curves[channel - 1])) {
                m_curves.push_back(m_curves.back());
            } else if (cmsGetToneCurveParametricType(&curve) != 0) {
                m_curves.push_back(std::make_shared<const CFormulaCurve>(curve));
            } else {
                // The library looks tables up by a level of 16 bits.
                const auto made = std::make_shared<const CLevelCurve>(curve);
                m_curves.push_back(made->IsStraight() ? nullptr : made);
            }
        }
    }
};

// --- Matrices

// Three channels become one or three.
class CMatrixStep : public CTransformStep {
public:
    // This matrix, and then the other.
    void Append(const _cmsStageMatrixData& next, std::size_t outputs) {
        const CMatrixStep first = *this;
        for (std::size_t row = 0; row < 3; ++row) {
            m_offsets[row] = next.Offset && row < outputs ? next.Offset[row] : 0;
            std::fill_n(m_factors[row], 3, 0);
            for (std::size_t k = 0; k < 3 && row < outputs; ++k) {
                const double factor = next.Double[3 * row + k];
                m_offsets[row] += factor * first.m_offsets[k];
                for (std::size_t column = 0; column < 3; ++column) {
                    m_factors[row][column] += factor * first.m_factors[k][column];
                }
            }
        }
    }

    bool IsIdentity() const {
        for (std::size_t row = 0; row < 3; ++row) {
            for (std::size_t column = 0; column < 3; ++column) {
                if (std::abs(m_factors[row][column] - (row == column)) > 1e-6) return false;
            }
            if (std::abs(m_offsets[row]) > 1e-6) return false;
        }
        return true;
    }

    void Apply(ColorBlock& colors, std::int32_t count) const override { Multiply(colors, count); }

private:
    VECTOR_LOOP void Multiply(ColorBlock& colors, std::int32_t count) const {
        for (std::int32_t i = 0; i < count; i += kLanes) {
            DoubleLanes channels[3];
            for (int k = 0; k < 3; ++k) {
                channels[k] =
                    __builtin_convertvector(reinterpret_cast<Lanes&>(colors.channels[k][i]), DoubleLanes);
            }
            for (int row = 0; row < 3; ++row) {
                const double* factors = m_factors[row];
                const DoubleLanes sum = factors[0] * channels[0] + factors[1] * channels[1] +
                                        factors[2] * channels[2] + m_offsets[row];
                reinterpret_cast<Lanes&>(colors.channels[row][i]) = __builtin_convertvector(sum, Lanes);
            }
        }
    }

    double m_factors[3][3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
    double m_offsets[3] = {};
};

// --- CIE XYZ and L*a*b*, both encoded from 0 to 1

constexpr float kHighestXYZ = 1.0F + 32767.0F / 32768.0F;
constexpr std::array<float, 3> kWhite = {0.9642F, 1.0F, 0.8249F};
// Below this share of white the root gives way to a straight line.
constexpr float kStraightRoot = 24.0F / 116.0F;

[[gnu::always_inline]] inline void GetLabRoot(const Lanes& shares, Lanes& roots) {
    // A third of the exponent makes the first guess; each round triples the number of right digits.
    const Lanes bits = __builtin_convertvector(reinterpret_cast<const IntegerLanes&>(shares), Lanes);
    const IntegerLanes guess = __builtin_convertvector(bits * (1 / 3.0F), IntegerLanes) + 709921077;
    Lanes root = reinterpret_cast<const Lanes&>(guess);
    for (int round = 0; round < 2; ++round) {
        const Lanes cube = root * root * root;
        root *= (cube + 2 * shares) / (2 * cube + shares);
    }
    roots =
        shares > kStraightRoot * kStraightRoot * kStraightRoot ? root : (841 / 108.0F) * shares + 16 / 116.0F;
}

[[gnu::always_inline]] inline void GetLabCube(const Lanes& roots, Lanes& cubes) {
    cubes = roots > kStraightRoot ? roots * roots * roots : (108 / 841.0F) * (roots - 16 / 116.0F);
}

VECTOR_LOOP void ConvertXYZToLab(ColorBlock& colors, std::int32_t count) {
    for (std::int32_t i = 0; i < count; i += kLanes) {
        Lanes roots[3];
        for (int k = 0; k < 3; ++k) {
            GetLabRoot(reinterpret_cast<Lanes&>(colors.channels[k][i]) * (kHighestXYZ / kWhite[k]), roots[k]);
        }
        reinterpret_cast<Lanes&>(colors.channels[0][i]) = 1.16F * roots[1] - 0.16F;
        reinterpret_cast<Lanes&>(colors.channels[1][i]) = (500 * (roots[0] - roots[1]) + 128) * (1 / 255.0F);
        reinterpret_cast<Lanes&>(colors.channels[2][i]) = (200 * (roots[1] - roots[2]) + 128) * (1 / 255.0F);
    }
}

VECTOR_LOOP void ConvertLabToXYZ(ColorBlock& colors, std::int32_t count) {
    for (std::int32_t i = 0; i < count; i += kLanes) {
        Lanes& lightness = reinterpret_cast<Lanes&>(colors.channels[0][i]);
        Lanes& a = reinterpret_cast<Lanes&>(colors.channels[1][i]);
        Lanes& b = reinterpret_cast<Lanes&>(colors.channels[2][i]);
        const Lanes root = (lightness + 0.16F) * (1 / 1.16F);
        Lanes cubes[3];
        GetLabCube(root + (a * 255 - 128) * 0.002F, cubes[0]);
        GetLabCube(root, cubes[1]);
        GetLabCube(root - (b * 255 - 128) * 0.005F, cubes[2]);
        for (int k = 0; k < 3; ++k) {
            reinterpret_cast<Lanes&>(colors.channels[k][i]) = cubes[k] * (kWhite[k] / kHighestXYZ);
        }
    }
}

class CLabStep : public CTransformStep {
public:
    explicit CLabStep(bool toLab) : m_toLab(toLab) {}

    void Apply(ColorBlock& colors, std::int32_t count) const override {
        (m_toLab ? ConvertXYZToLab : ConvertLabToXYZ)(colors, count);
    }

private:
    bool m_toLab;
};

// --- Grids of colours

using Point = float __attribute__((vector_size(16)));

VECTOR_LOOP void FindPlaces(const float* values, std::int32_t count, std::int32_t side, Places& places) {
    for (std::int32_t i = 0; i < count; i += kLanes) {
        Lanes position;
        Scale(reinterpret_cast<const Lanes&>(values[i]), static_cast<float>(side - 1), position);
        const IntegerLanes point = __builtin_convertvector(position, IntegerLanes);
        // The last point ends the way from the one before it.
        const IntegerLanes start = point < side - 1 ? point : IntegerLanes{} + (side - 2);
        reinterpret_cast<IntegerLanes&>(places.starts[i]) = start;
        reinterpret_cast<Lanes&>(places.parts[i]) = position - __builtin_convertvector(start, Lanes);
    }
}

class CGridStep : public CTransformStep {
public:
    CGridStep(const _cmsStageCLutData& grid)
        : m_inputs(static_cast<std::int32_t>(grid.Params->nInputs)),
          m_trilinear(grid.Params->dwFlags & CMS_LERP_FLAGS_TRILINEAR) {
        const std::size_t outputs = grid.Params->nOutputs;
        m_points.resize(grid.nEntries / outputs);
        for (std::size_t i = 0; i < grid.nEntries; ++i) {
            m_points[i / outputs][i % outputs] =
                grid.HasFloatValues ? grid.Tab.TFloat[i] : static_cast<float>(grid.Tab.T[i]) / kHighest;
        }
        std::int32_t distance = 1;
        for (std::int32_t axis = m_inputs - 1; axis >= 0; --axis) {
            m_sides[axis] = static_cast<std::int32_t>(grid.Params->nSamples[axis]);
            m_distances[axis] = distance;
            distance *= m_sides[axis];
        }
    }

    void Apply(ColorBlock& colors, std::int32_t count) const override {
        Places places[4];
        for (std::int32_t axis = 0; axis < m_inputs; ++axis) {
            FindPlaces(colors.channels[axis], count, m_sides[axis], places[axis]);
        }
        for (std::int32_t i = 0; i < count; ++i) {
            const Point* corner = m_points.data();
            float parts[4];
            for (std::int32_t axis = 0; axis < m_inputs; ++axis) {
                corner += places[axis].starts[i] * m_distances[axis];
                parts[axis] = places[axis].parts[i];
            }
            const Point color = m_inputs == 4 ? MixHypercube(corner, parts)
                                : m_trilinear ? MixCube(corner, parts)
                                              : MixTetrahedron(corner, parts, m_distances.data());
            for (int channel = 0; channel < 4; ++channel) {
                colors.channels[channel][i] = color[channel];
            }
        }
    }

private:
    static Point Mix(Point from, Point to, float part) { return from + (to - from) * part; }

    Point MixCube(const Point* corner, const float* parts) const {
        const auto [red, green, blue, none] = m_distances;
        const auto mixEdge = [&](const Point* start) { return Mix(start[0], start[blue], parts[2]); };
        return Mix(Mix(mixEdge(corner), mixEdge(corner + green), parts[1]),
                   Mix(mixEdge(corner + red), mixEdge(corner + red + green), parts[1]), parts[0]);
    }

    // From the corner nearest to black along the longest part first, along the shortest one last.
    static Point MixTetrahedron(const Point* corner, const float* parts, const std::int32_t* distances) {
        const int more = parts[0] >= parts[1] ? 0 : 1;
        const int less = 1 - more;
        const int longest = parts[more] >= parts[2] ? more : 2;
        const int shortest = parts[less] < parts[2] ? less : 2;
        const float middle = std::max(std::min(parts[more], parts[2]), parts[less]);
        const std::int32_t opposite = distances[0] + distances[1] + distances[2];
        return corner[0] * (1.0F - parts[longest]) + corner[distances[longest]] * (parts[longest] - middle) +
               corner[opposite - distances[shortest]] * (middle - parts[shortest]) +
               corner[opposite] * parts[shortest];
    }

    Point MixHypercube(const Point* corner, const float* parts) const {
        const std::int32_t* distances = m_distances.data() + 1;
        return Mix(MixTetrahedron(corner, parts + 1, distances),
                   MixTetrahedron(corner + m_distances[0], parts + 1, distances), parts[0]);
    }

    std::int32_t m_inputs;
    bool m_trilinear;
    std::array<std::int32_t, 4> m_sides{};
    // From one point to the next along each axis.
    std::array<std::int32_t, 4> m_distances{};
    std::vector<Point> m_points;
};

VECTOR_LOOP void SplitChannels(const ColorRecord* colors, std::int32_t count, ColorBlock& block) {
    for (std::int32_t i = 0; i < count; ++i) {
        for (int channel = 0; channel < 4; ++channel) {
            block.channels[channel][i] = static_cast<float>(colors[i].words[channel]) * (1 / kHighest);
        }
    }
}

using Levels = std::int32_t[4][kBlock];

VECTOR_LOOP void JoinChannels(const Levels& __restrict levels, std::int32_t count,
                              ColorRecord* __restrict colors) {
    for (std::int32_t i = 0; i < count; ++i) {
        for (int channel = 0; channel < 4; ++channel) {
            colors[i].words[channel] = static_cast<std::uint16_t>(levels[channel][i]);
        }
    }
}

std::span<cmsToneCurve* const> GetCurves(const cmsStage& stage) {
    const auto& curves = *static_cast<const _cmsStageToneCurvesData*>(cmsStageData(&stage));
    return {curves.TheCurves, curves.nCurves};
}

// Collects the steps of a way. Those that do nothing, or do what the former one can do with its own work, are
// left out.
class StepCollector {
public:
    // False for what only rare profiles have.
    bool Add(const cmsStage& stage) {
        const std::size_t inputs = cmsStageInputChannels(&stage);
        const std::size_t outputs = cmsStageOutputChannels(&stage);
        const auto type = cmsStageType(&stage);
        if (inputs > 4 || outputs > 4) return false;
        if (type == cmsSigIdentityElemType) return true;
        if (type == cmsSigMatrixElemType) {
            if (inputs != 3 || outputs > 3) return false;
            if (!m_matrix) m_matrix = std::make_unique<CMatrixStep>();
            m_matrix->Append(*static_cast<const _cmsStageMatrixData*>(cmsStageData(&stage)), outputs);
            return true;
        }
        EndMatrix();
        if (type == cmsSigCurveSetElemType) {
            AddCurves(GetCurves(stage));
        } else if (type == cmsSigXYZ2LabElemType || type == cmsSigLab2XYZElemType) {
            m_steps.push_back(std::make_unique<CLabStep>(type == cmsSigXYZ2LabElemType));
        } else if (type == cmsSigCLutElemType && inputs >= 3) {
            m_steps.push_back(
                std::make_unique<CGridStep>(*static_cast<const _cmsStageCLutData*>(cmsStageData(&stage))));
        } else {
            return false;
        }
        return true;
    }

    TransformSteps Finish() {
        EndMatrix();
        return std::move(m_steps);
    }

private:
    void EndMatrix() {
        if (m_matrix && !m_matrix->IsIdentity()) m_steps.push_back(std::move(m_matrix));
        m_matrix = nullptr;
    }

    void AddCurves(std::span<cmsToneCurve* const> curves) {
        if (m_steps.empty()) {
            auto step = std::make_unique<CFirstCurvesStep>();
            m_firstCurves = step.get();
            m_steps.push_back(std::move(step));
        }
        if (m_firstCurves && m_steps.size() == 1)
            m_firstCurves->Append(curves);
        else
            m_steps.push_back(std::make_unique<CLaterCurvesStep>(curves));
    }

    TransformSteps m_steps;
    CFirstCurvesStep* m_firstCurves = nullptr;
    std::unique_ptr<CMatrixStep> m_matrix;
};

}  // namespace

void ColorBlock::Read(std::span<const ColorRecord> colors) {
    SplitChannels(colors.data(), static_cast<std::int32_t>(colors.size()), *this);
}

void ColorBlock::Write(std::span<ColorRecord> colors) const {
    const auto count = static_cast<std::int32_t>(colors.size());
    alignas(32) Levels levels;
    for (int channel = 0; channel < 4; ++channel) {
        FindLevels(channels[channel], count, levels[channel]);
    }
    JoinChannels(levels, count, colors.data());
}

TransformSteps MakeTransformSteps(const cmsPipeline& pipeline) {
    StepCollector steps;
    for (const cmsStage* stage = cmsPipelineGetPtrToFirstStage(&pipeline); stage;
         stage = cmsStageNext(stage)) {
        if (!steps.Add(*stage)) return {};
    }
    return steps.Finish();
}
