/*
 * Turns a Little CMS pipeline into a short list of steps that change a block of colours in place.
 * ColorBlock::Read splits records into one array of floats from 0 to 1 for each channel, the steps
 * are applied in order, and Write rounds the result to 16 bits. StepCollector walks through the
 * stages, merges neighbouring matrices and the curves at the start, and drops what has no effect.
 * The vector loops go eight values at a time and may run past the count, so the arrays need room
 * for whole vectors.
 */
#include "platform/colour/transform_steps.h"

#include <lcms2_plugin.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <span>
#include <utility>
#include <vector>

#include "platform/colour/lanes.h"
#include "platform/colour/line_curves.h"

namespace {

constexpr std::int32_t kBlock = ColorBlock::kSize;

// --- Curves

// One curve for each channel, null for a straight one.
template <class Curve>
class CCurvesStep : public CTransformStep {
public:
    void Apply(ColorBlock& colors, std::int32_t count) const override {
        // Channels beyond the last curve are left as they are.
        for (std::size_t channel = 0; channel < m_curves.size(); ++channel) {
            if (m_curves[channel]) m_curves[channel]->Apply(colors.channels[channel], count);
        }
    }

protected:
    // Channels with equal curves share one object.
    std::vector<std::shared_ptr<const Curve>> m_curves;
};

// All values that come in are levels of 16 bits. Curves that follow each other become one.
class CFirstCurvesStep : public CCurvesStep<CLevelCurve> {
public:
    void Append(std::span<cmsToneCurve* const> curves) {
        // The former curves are needed as input while the new ones are made. A null among them was
        // straight, and the new curve then starts from the plain levels, just as when there was
        // none.
        const auto former = std::exchange(m_curves, {});
        for (std::size_t channel = 0; channel < curves.size(); ++channel) {
            const CLevelCurve* start = former.empty() ? nullptr : former[channel].get();
            // A neighbour's table can be shared only if the former curves were the same object
            // too, since the table holds the effect of both. An RGB profile with one gamma thus
            // needs one table of 65536 values and not three.
            if (channel > 0 && (former.empty() || former[channel] == former[channel - 1]) &&
                IsSameCurve(*curves[channel], *curves[channel - 1])) {
                m_curves.push_back(m_curves.back());
                continue;
            }
            m_curves.push_back(std::make_shared<const CLevelCurve>(*curves[channel], start));
            // Tested after merging, so a curve and its inverse can cancel out. The null is also
            // what the next channel shares if its curves are the same.
            if (m_curves.back()->IsStraight()) m_curves.back() = nullptr;
        }
    }
};

// Curves behind another kind of step. Their input may lie between the levels of 16 bits, so they
// can't be merged into one table of levels.
class CLaterCurvesStep : public CCurvesStep<CLineCurve> {
public:
    CLaterCurvesStep(std::span<cmsToneCurve* const> curves, bool isLastStage) {
        for (std::size_t channel = 0; channel < curves.size(); ++channel) {
            const cmsToneCurve& curve = *curves[channel];
            if (channel > 0 && IsSameCurve(curve, *curves[channel - 1])) {
                m_curves.push_back(m_curves.back());
            } else {
                // Null when the curve has no effect, and Apply then skips the channel.
                m_curves.push_back(MakeLineCurve(curve, isLastStage));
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
        // A copy, since the factors are overwritten while the old ones are still needed.
        const CMatrixStep first = *this;
        for (std::size_t row = 0; row < 3; ++row) {
            // Rows that the matrix doesn't have become zero, so a matrix with one output clears
            // the second and third channel.
            m_offsets[row] = next.Offset && row < outputs ? next.Offset[row] : 0;
            std::fill_n(m_factors[row], 3, 0);
            for (std::size_t k = 0; k < 3 && row < outputs; ++k) {
                const double factor = next.Double[3 * row + k];
                // The former offset goes through the new factors. In one dimension, 2x + 0.1
                // followed by 3x + 0.2 becomes 6x + 0.5: the factors multiply, and the offset is
                // 0.2 + 3 * 0.1.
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
                // Three factors and an offset that are each off by 1e-6 move a value up to 1 by at
                // most 4e-6. That is less than half a level of 16 bits, about 7.6e-6.
                if (std::abs(m_factors[row][column] - (row == column)) > 1e-6) return false;
            }
            if (std::abs(m_offsets[row]) > 1e-6) return false;
        }
        return true;
    }

    void Apply(ColorBlock& colors, std::int32_t count) const override { Multiply(colors, count); }

private:
    HOT_LOOP void Multiply(ColorBlock& colors, std::int32_t count) const {
        for (std::int32_t i = 0; i < count; i += kLanes) {
            // The three channels are copied before a row is stored, because the results go into
            // the same arrays that the next rows would read.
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

    // Starts as the identity, so the first matrix that is appended comes out unchanged.
    double m_factors[3][3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
    double m_offsets[3] = {};
};

// --- CIE XYZ and L*a*b*, both encoded from 0 to 1

constexpr float kHighestXYZ = 1.0F + 32767.0F / 32768.0F;
// D50, the white of the profile connection space, as X, Y and Z.
constexpr std::array<float, 3> kWhite = {0.9642F, 1.0F, 0.8249F};
// Below this fraction of white the root gives way to a straight line.
constexpr float kStraightRoot = 24.0F / 116.0F;

[[gnu::always_inline]] inline void GetLabRoot(const Lanes& ratios, Lanes& roots) {
    // Cube root by Halley's iteration, which triples the number of right digits in each round. A third of the
    // exponent makes the first guess.
    const Lanes bits = __builtin_convertvector(reinterpret_cast<const IntegerLanes&>(ratios), Lanes);
    // Taking a third of the bits also takes a third of the exponent's bias, 127 << 23; the sum
    // puts back about the two thirds that are lost. For a ratio of 1 the guess is about 0.981, and
    // the first round below makes it about 0.99999.
    const IntegerLanes guess = __builtin_convertvector(bits * (1 / 3.0F), IntegerLanes) + 709921077;
    Lanes root = reinterpret_cast<const Lanes&>(guess);
    for (int round = 0; round < 2; ++round) {
        const Lanes cube = root * root * root;
        root *= (cube + 2 * ratios) / (2 * cube + ratios);
    }
    // Both branches are worked out for the eight lanes, and the comparison picks one for each.
    // Zero and negative ratios take the line, so what the iteration makes of them doesn't matter.
    // The border is at about 0.00886, where both give 24/116 and the curve has no jump.
    roots =
        ratios > kStraightRoot * kStraightRoot * kStraightRoot ? root : (841 / 108.0F) * ratios + 16 / 116.0F;
}

[[gnu::always_inline]] inline void GetLabCube(const Lanes& roots, Lanes& cubes) {
    // Undoes GetLabRoot with the border on the side of the roots. A root of 16/116 gives 0, and
    // smaller ones give negative values.
    cubes = roots > kStraightRoot ? roots * roots * roots : (108 / 841.0F) * (roots - 16 / 116.0F);
}

HOT_LOOP void ConvertXYZToLab(ColorBlock& colors, std::int32_t count) {
    for (std::int32_t i = 0; i < count; i += kLanes) {
        Lanes roots[3];
        for (int k = 0; k < 3; ++k) {
            // An encoded 1 stands for kHighestXYZ, so this factor gives the ratio to white. For
            // white itself the three roots are 1, L* becomes 1.16 - 0.16 = 1, and a* and b* become
            // 128 / 255, the encoded zero.
            GetLabRoot(reinterpret_cast<Lanes&>(colors.channels[k][i]) * (kHighestXYZ / kWhite[k]), roots[k]);
        }
        // L* is 116 * root - 16, divided by its highest value of 100.
        reinterpret_cast<Lanes&>(colors.channels[0][i]) = 1.16F * roots[1] - 0.16F;
        reinterpret_cast<Lanes&>(colors.channels[1][i]) = (500 * (roots[0] - roots[1]) + 128) * (1 / 255.0F);
        reinterpret_cast<Lanes&>(colors.channels[2][i]) = (200 * (roots[1] - roots[2]) + 128) * (1 / 255.0F);
    }
}

HOT_LOOP void ConvertLabToXYZ(ColorBlock& colors, std::int32_t count) {
    for (std::int32_t i = 0; i < count; i += kLanes) {
        // References into the block, not copies. The three cubes below have to be finished before
        // the last loop stores anything.
        Lanes& lightness = reinterpret_cast<Lanes&>(colors.channels[0][i]);
        Lanes& a = reinterpret_cast<Lanes&>(colors.channels[1][i]);
        Lanes& b = reinterpret_cast<Lanes&>(colors.channels[2][i]);
        const Lanes root = (lightness + 0.16F) * (1 / 1.16F);
        Lanes cubes[3];
        // 0.002 and 0.005 are 1/500 and 1/200, the reverse of the factors for a* and b*. With an
        // encoded a* of 128 / 255 the difference is 0, and X gets the same root as Y.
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

// Where a block's colours lie in a grid: the corner before each one, and the fractions along the axes.
struct GridPlaces {
    // Must start at zero, since FindPlaces adds the share of one axis after the other.
    alignas(32) std::int32_t corners[kBlock] = {};
    alignas(32) float fractions[4][kBlock];
};

// Finds the places along one axis. With 33 points on a side, 0.5 becomes position 16, so start 16
// and fraction 0. The value 1 becomes position 32, which is taken as start 31 with fraction 1, so
// that the point after the start still lies in the grid. A side needs at least two points for
// this.
HOT_LOOP void FindPlaces(const ColorBlock& colors, std::int32_t count, std::int32_t axis, std::int32_t side,
                         std::int32_t distance, GridPlaces& places) {
    for (std::int32_t i = 0; i < count; i += kLanes) {
        Lanes position;
        // This clamps to 0..1 first, so values that earlier steps have pushed out of range can't
        // lead outside the grid.
        Scale(reinterpret_cast<const Lanes&>(colors.channels[axis][i]), static_cast<float>(side - 1),
              position);
        const IntegerLanes point = __builtin_convertvector(position, IntegerLanes);
        // The last point ends the way from the one before it.
        const IntegerLanes start = point < side - 1 ? point : IntegerLanes{} + (side - 2);
        reinterpret_cast<IntegerLanes&>(places.corners[i]) += start * distance;
        reinterpret_cast<Lanes&>(places.fractions[axis][i]) =
            position - __builtin_convertvector(start, Lanes);
    }
}

class CGridStep : public CTransformStep {
public:
    CGridStep(const _cmsStageCLutData& grid)
        : m_inputs(static_cast<std::int32_t>(grid.Params->nInputs)),
          m_trilinear(grid.Params->dwFlags & CMS_LERP_FLAGS_TRILINEAR) {
        const std::size_t outputs = grid.Params->nOutputs;
        // Points have four values whatever the number of outputs, and the ones without an output
        // stay zero. A grid of 33 points a side with three inputs and three outputs has 107811
        // entries and 35937 points.
        m_points.resize(grid.nEntries / outputs);
        for (std::size_t i = 0; i < grid.nEntries; ++i) {
            // Within the table the outputs of a point lie side by side. Grids of 16-bit entries
            // are brought to the same 0 to 1 as those of floats.
            m_points[i / outputs][i % outputs] =
                grid.HasFloatValues ? grid.Tab.TFloat[i] : static_cast<float>(grid.Tab.T[i]) / kHighestLevel;
        }
        std::int32_t distance = 1;
        // The last axis varies fastest, so its distance is 1. With 33 points a side and three
        // inputs the distances are 1089, 33 and 1.
        for (std::int32_t axis = m_inputs - 1; axis >= 0; --axis) {
            m_sides[axis] = static_cast<std::int32_t>(grid.Params->nSamples[axis]);
            m_distances[axis] = distance;
            distance *= m_sides[axis];
        }
    }

    void Apply(ColorBlock& colors, std::int32_t count) const override {
        GridPlaces places;
        for (std::int32_t axis = 0; axis < m_inputs; ++axis) {
            FindPlaces(colors, count, axis, m_sides[axis], m_distances[axis], places);
        }
        // The flag counts for three inputs; with four, the interpolation is tetrahedral in spite
        // of it.
        if (m_inputs == 3 && m_trilinear) return InterpolateCubes(places, count, colors);
        for (std::int32_t i = 0; i < count; ++i) {
            const Point* corner = m_points.data() + places.corners[i];
            // With three inputs the fourth row of fractions has not been filled, so it must not be
            // read.
            const float fractions[4] = {places.fractions[0][i], places.fractions[1][i],
                                        places.fractions[2][i], m_inputs == 4 ? places.fractions[3][i] : 0};
            const Point color = m_inputs == 4 ? InterpolateHypercube(corner, fractions)
                                              : InterpolateTetrahedron(corner, fractions, m_distances.data());
            // Four channels are stored even when the grid has fewer outputs; the others become
            // zero. The fractions were found beforehand, so overwriting the inputs does no harm.
            for (int channel = 0; channel < 4; ++channel) {
                colors.channels[channel][i] = color[channel];
            }
        }
    }

private:
    // Two points beside each other on the last axis.
    using Edge = float __attribute__((vector_size(32), aligned(16), may_alias));

    // Trilinear interpolation.
    HOT_LOOP void InterpolateCubes(const GridPlaces& places, std::int32_t count, ColorBlock& colors) const {
        for (std::int32_t i = 0; i < count; ++i) {
            const Point* corner = m_points.data() + places.corners[i];
            // Reads a point and its successor on the last axis as eight floats. A single point is
            // aligned to 16 bytes, hence the weaker alignment of Edge.
            const auto edge = [corner](std::int32_t distance) -> const Edge& {
                return reinterpret_cast<const Edge&>(corner[distance]);
            };
            const float red = places.fractions[0][i];
            const float green = places.fractions[1][i];
            const float blue = places.fractions[2][i];
            // Mixes along green at the lower red, then the same at the higher red, and then both
            // along red. Two blue neighbours go through this together, which leaves one mix
            // between the halves of the vector.
            const Edge near = edge(0) + (edge(m_distances[1]) - edge(0)) * green;
            const Edge& start = edge(m_distances[0]);
            const Edge far = start + (edge(m_distances[0] + m_distances[1]) - start) * green;
            const Edge mixed = near + (far - near) * red;
            const Point from = {mixed[0], mixed[1], mixed[2], mixed[3]};
            const Point to = {mixed[4], mixed[5], mixed[6], mixed[7]};
            const Point color = from + (to - from) * blue;
            for (int channel = 0; channel < 4; ++channel) {
                colors.channels[channel][i] = color[channel];
            }
        }
    }

    // Tetrahedral interpolation: from the corner nearest to black along the axis with the largest fraction
    // first, along the one with the smallest last.
    static Point InterpolateTetrahedron(const Point* corner, const float* fractions,
                                        const std::int32_t* distances) {
        // Sorts the three axes by their fractions. For 0.2, 0.7 and 0.5, more is 1 and less is 0,
        // the longest axis is 1, the shortest is 0, and the middle fraction is 0.5.
        const int more = fractions[0] >= fractions[1] ? 0 : 1;
        const int less = 1 - more;
        const int longest = fractions[more] >= fractions[2] ? more : 2;
        const int shortest = fractions[less] < fractions[2] ? less : 2;
        const float middle = std::max(std::min(fractions[more], fractions[2]), fractions[less]);
        const std::int32_t opposite = distances[0] + distances[1] + distances[2];
        // The path runs over four corners, and their weights add up to 1. For the fractions 0.2,
        // 0.7 and 0.5 they are 0.3 for the start, 0.2 after axis 1, 0.3 after axes 1 and 2, and
        // 0.2 for the opposite corner. The third corner is found backwards, as the opposite one
        // without the shortest axis. Where fractions are equal, the corner between them has weight
        // 0, so the order of equal axes doesn't matter.
        return corner[0] * (1.0F - fractions[longest]) +
               corner[distances[longest]] * (fractions[longest] - middle) +
               corner[opposite - distances[shortest]] * (middle - fractions[shortest]) +
               corner[opposite] * fractions[shortest];
    }

    // Linear interpolation along the first axis between two tetrahedral ones.
    Point InterpolateHypercube(const Point* corner, const float* fractions) const {
        // Skips the first axis; the other three form the cube for the two tetrahedral
        // interpolations.
        const std::int32_t* distances = m_distances.data() + 1;
        const Point from = InterpolateTetrahedron(corner, fractions + 1, distances);
        // The same place in the next cube along the first axis. FindPlaces leaves room for it
        // there, as on the other axes.
        const Point to = InterpolateTetrahedron(corner + m_distances[0], fractions + 1, distances);
        return from + (to - from) * fractions[0];
    }

    std::int32_t m_inputs;
    bool m_trilinear;
    std::array<std::int32_t, 4> m_sides{};
    // From one point to the next along each axis.
    std::array<std::int32_t, 4> m_distances{};
    // Ordered like the library's table, with the points of the last axis next to each other.
    // InterpolateCubes relies on that.
    std::vector<Point> m_points;
};

HOT_LOOP void SplitChannels(const ColorRecord* colors, std::int32_t count, ColorBlock& block) {
    for (std::int32_t i = 0; i < count; ++i) {
        for (int channel = 0; channel < 4; ++channel) {
            // Level 65535 becomes 1. A value that no step changes comes back as the same level,
            // because FindLevels rounds to the nearest.
            block.channels[channel][i] = static_cast<float>(colors[i].words[channel]) * (1 / kHighestLevel);
        }
    }
}

using Levels = std::int32_t[4][kBlock];

// The levels have been clamped to 0..65535 by FindLevels, so the narrowing cast loses nothing. The
// two arrays must not overlap.
HOT_LOOP void JoinChannels(const Levels& __restrict levels, std::int32_t count,
                           ColorRecord* __restrict colors) {
    for (std::int32_t i = 0; i < count; ++i) {
        for (int channel = 0; channel < 4; ++channel) {
            colors[i].words[channel] = static_cast<std::uint16_t>(levels[channel][i]);
        }
    }
}

std::span<cmsToneCurve* const> GetCurves(const cmsStage& stage) {
    const auto& curves = *static_cast<const _cmsStageToneCurvesData*>(cmsStageData(&stage));
    // A view of curves that the pipeline still owns; it must not outlive the pipeline.
    return {curves.TheCurves, curves.nCurves};
}

// Collects the steps of a pipeline. Stages that do nothing are dropped, and neighbours are merged where
// possible.
class StepCollector {
public:
    // False for what only rare profiles have.
    bool Add(const cmsStage& stage) {
        const std::size_t inputs = cmsStageInputChannels(&stage);
        const std::size_t outputs = cmsStageOutputChannels(&stage);
        const auto type = cmsStageType(&stage);
        // A ColorBlock has four channels.
        if (inputs > 4 || outputs > 4) return false;
        // Returns before EndMatrix, so matrices on both sides of an identity stage can still be
        // merged.
        if (type == cmsSigIdentityElemType) return true;
        if (type == cmsSigMatrixElemType) {
            if (inputs != 3 || outputs > 3) return false;
            // The matrix is held back and not yet added to the steps, because the next stage may
            // be another matrix that joins it.
            if (!m_matrix) m_matrix = std::make_unique<CMatrixStep>();
            m_matrix->Append(*static_cast<const _cmsStageMatrixData*>(cmsStageData(&stage)), outputs);
            return true;
        }
        // Another kind of stage follows, so the waiting matrix has to be added first to keep the
        // order.
        EndMatrix();
        if (type == cmsSigCurveSetElemType) {
            // In the last stage a curve may be replaced by a simpler one, as the output is clamped
            // anyway.
            AddCurves(GetCurves(stage), cmsStageNext(&stage) == nullptr);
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
        // The pipeline may end with a matrix, which is still waiting.
        EndMatrix();
        return std::move(m_steps);
    }

private:
    void EndMatrix() {
        // Dropping an identity here lets the curves around it meet. When a matrix and its inverse
        // cancel out between two sets of curves at the start, AddCurves still finds the first
        // curves as the latest step and merges both sets into one table.
        if (m_matrix && !m_matrix->IsIdentity()) m_steps.push_back(std::move(m_matrix));
        m_matrix = nullptr;
    }

    void AddCurves(std::span<cmsToneCurve* const> curves, bool isLastStage) {
        // Nothing has changed the values so far, so they are still the levels of 16 bits that Read
        // has delivered.
        if (m_steps.empty()) {
            auto step = std::make_unique<CFirstCurvesStep>();
            m_firstCurves = step.get();
            m_steps.push_back(std::move(step));
        }
        // With one step in the list, and that one the first curves, a value still depends on
        // nothing but the level that came in. After any other step the curves need one of their
        // own.
        if (m_firstCurves && m_steps.size() == 1)
            m_firstCurves->Append(curves);
        else
            m_steps.push_back(std::make_unique<CLaterCurvesStep>(curves, isLastStage));
    }

    TransformSteps m_steps;
    // Points to the first of m_steps, which owns it. It stays null when the pipeline begins with
    // another kind of step.
    CFirstCurvesStep* m_firstCurves = nullptr;
    std::unique_ptr<CMatrixStep> m_matrix;
};

}  // namespace

void ColorBlock::Read(std::span<const ColorRecord> colors) {
    SplitChannels(colors.data(), static_cast<std::int32_t>(colors.size()), *this);
}

void ColorBlock::Write(std::span<ColorRecord> colors) const {
    const auto count = static_cast<std::int32_t>(colors.size());
    // Aligned and of full block size, because FindLevels stores whole vectors, also beyond the
    // count.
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
        // One unsupported stage gives up the whole list, since a part of the steps would give
        // wrong colours.
        if (!steps.Add(*stage)) return {};
    }
    return steps.Finish();
}
