#include "platform/colour/line_transforms.h"

#include <lcms2_plugin.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <vector>

namespace {

constexpr std::int32_t kLevels = 65536;
constexpr float kHighest = 65535.0F;

ColorRecord Evaluate(const cmsPipeline& pipeline, const ColorRecord& color) {
    // The library may write more words than a record has channels.
    cmsUInt16Number result[cmsMAXCHANNELS] = {};
    cmsPipelineEval16(color.words, result, &pipeline);
    return {{result[0], result[1], result[2], result[3]}};
}

class CExactTransform : public CRecordTransform {
public:
    explicit CExactTransform(PipelinePointer pipeline) : m_pipeline(std::move(pipeline)) {}

    void Translate(std::span<const ColorRecord> input, ColorRecord* output) const override {
        for (const ColorRecord& color : input) {
            *output++ = Evaluate(*m_pipeline, color);
        }
    }

private:
    PipelinePointer m_pipeline;
};

// One colour for each level of grey.
class CGrayTransform : public CRecordTransform {
public:
    explicit CGrayTransform(const cmsPipeline& pipeline) : m_colors(kLevels) {
        for (std::int32_t level = 0; level < kLevels; ++level) {
            m_colors[level] = Evaluate(pipeline, {{static_cast<std::uint16_t>(level), 0, 0, 0}});
        }
    }

    void Translate(std::span<const ColorRecord> input, ColorRecord* output) const override {
        for (const ColorRecord& color : input) {
            *output++ = m_colors[color.words[0]];
        }
    }

private:
    std::vector<ColorRecord> m_colors;
};

// --- RGB profiles that consist of curves and primaries: curves, one matrix, curves.

struct Matrix {
    std::array<double, 9> factors = {1, 0, 0, 0, 1, 0, 0, 0, 1};
    std::array<double, 3> offsets{};

    // This one, and then the other.
    void Append(const _cmsStageMatrixData& next) {
        const Matrix first = *this;
        for (std::size_t row = 0; row < 3; ++row) {
            offsets[row] = next.Offset ? next.Offset[row] : 0;
            for (std::size_t k = 0; k < 3; ++k) {
                offsets[row] += next.Double[3 * row + k] * first.offsets[k];
            }
            for (std::size_t column = 0; column < 3; ++column) {
                double sum = 0;
                for (std::size_t k = 0; k < 3; ++k) {
                    sum += next.Double[3 * row + k] * first.factors[3 * k + column];
                }
                factors[3 * row + column] = sum;
            }
        }
    }
};

struct MatrixShape {
    const _cmsStageToneCurvesData* inputCurves = nullptr;
    Matrix matrix;
    const _cmsStageToneCurvesData* outputCurves = nullptr;
};

bool FindMatrixShape(const cmsPipeline& pipeline, MatrixShape& shape) {
    for (const cmsStage* stage = cmsPipelineGetPtrToFirstStage(&pipeline); stage;
         stage = cmsStageNext(stage)) {
        if (cmsStageType(stage) == cmsSigIdentityElemType) continue;
        if (cmsStageInputChannels(stage) != 3 || cmsStageOutputChannels(stage) != 3 || shape.outputCurves) {
            return false;
        }
        const void* data = cmsStageData(stage);
        if (cmsStageType(stage) == cmsSigCurveSetElemType) {
            (shape.inputCurves ? shape.outputCurves : shape.inputCurves) =
                static_cast<const _cmsStageToneCurvesData*>(data);
        } else if (cmsStageType(stage) == cmsSigMatrixElemType && shape.inputCurves) {
            shape.matrix.Append(*static_cast<const _cmsStageMatrixData*>(data));
        } else {
            return false;
        }
    }
    return shape.outputCurves != nullptr;
}

// The curve that leads from light to an output level. It is steep near black, so its places lie closer
// together there: as many between 1/2 and 1 as between 1/4 and 1/2, and so on. Between them the curve is
// taken as straight.
class COutputCurve {
public:
    explicit COutputCurve(const cmsToneCurve* curve) : m_levels(kPlaces + 2) {
        for (std::uint32_t place = 0; place < kPlaces; ++place) {
            const float light = std::bit_cast<float>(kFirst + (place << kShift));
            m_levels[place] = Level(curve, light);
        }
        m_levels[0] = Level(curve, 0);
        m_levels[kPlaces] = m_levels[kPlaces + 1] = Level(curve, 1);
    }

    std::uint16_t GetLevel(float light) const {
        light = std::min(std::max(light, kLeast), 1.0F);
        const std::uint32_t bits = std::bit_cast<std::uint32_t>(light) - kFirst;
        const std::uint32_t place = bits >> kShift;
        const float part = static_cast<float>(static_cast<std::int32_t>(bits & kPartMask)) * kPerPart;
        const float low = m_levels[place];
        return static_cast<std::uint16_t>(
            static_cast<std::int32_t>(low + part * (m_levels[place + 1] - low)));
    }

private:
    static constexpr std::uint32_t kOctaves = 33;
    static constexpr std::uint32_t kShift = 23 - 8;
    static constexpr std::uint32_t kPlaces = kOctaves << 8;
    static constexpr std::uint32_t kFirst = (127 - kOctaves) << 23;
    static constexpr std::uint32_t kPartMask = (1 << kShift) - 1;
    static constexpr float kPerPart = 1.0F / (1 << kShift);
    static constexpr float kLeast = 1.0F / (std::uint64_t{1} << kOctaves);

    // With the half that rounding adds.
    static float Level(const cmsToneCurve* curve, float light) {
        return std::clamp(cmsEvalToneCurveFloat(curve, light), 0.0F, 1.0F) * kHighest + 0.5F;
    }

    std::vector<float> m_levels;
};

class CMatrixTransform : public CRecordTransform {
public:
    explicit CMatrixTransform(const MatrixShape& shape) : m_light(3 * kLevels) {
        for (std::size_t channel = 0; channel < 3; ++channel) {
            const cmsToneCurve* curve = shape.inputCurves->TheCurves[channel];
            for (std::int32_t level = 0; level < kLevels; ++level) {
                m_light[channel * kLevels + level] =
                    cmsEvalToneCurveFloat(curve, static_cast<float>(level) / kHighest);
            }
            m_curves.emplace_back(shape.outputCurves->TheCurves[channel]);
        }
        std::ranges::copy(shape.matrix.factors, m_factors.begin());
        std::ranges::copy(shape.matrix.offsets, m_offsets.begin());
    }

    void Translate(std::span<const ColorRecord> input, ColorRecord* output) const override {
        const float* redLight = m_light.data();
        const float* greenLight = redLight + kLevels;
        const float* blueLight = greenLight + kLevels;
        const std::array<float, 9> m = m_factors;
        const std::array<float, 3> o = m_offsets;
        for (const ColorRecord& color : input) {
            const float red = redLight[color.words[0]];
            const float green = greenLight[color.words[1]];
            const float blue = blueLight[color.words[2]];
            *output++ = {{m_curves[0].GetLevel(m[0] * red + m[1] * green + m[2] * blue + o[0]),
                          m_curves[1].GetLevel(m[3] * red + m[4] * green + m[5] * blue + o[1]),
                          m_curves[2].GetLevel(m[6] * red + m[7] * green + m[8] * blue + o[2]), 0}};
        }
    }

private:
    // The light of each level, channel by channel.
    std::vector<float> m_light;
    std::array<float, 9> m_factors;
    std::array<float, 3> m_offsets;
    std::vector<COutputCurve> m_curves;
};

// --- RGB with any other profile: a grid of colours, and between its points the tetrahedron around a colour.

class CGridTransform : public CRecordTransform {
public:
    explicit CGridTransform(const cmsPipeline& pipeline) : m_points(kSide * kSide * kSide) {
        const auto level = [](std::int32_t place) {
            return static_cast<std::uint16_t>(std::lround(place * (kHighest / (kSide - 1))));
        };
        for (std::int32_t i = 0; i < kSide * kSide * kSide; ++i) {
            const ColorRecord color = Evaluate(
                pipeline, {{level(i / (kSide * kSide)), level(i / kSide % kSide), level(i % kSide), 0}});
            for (int channel = 0; channel < 4; ++channel) {
                m_points[i][channel] = color.words[channel];
            }
        }
    }

    void Translate(std::span<const ColorRecord> input, ColorRecord* output) const override {
        for (const ColorRecord& color : input) {
            const Place red(color.words[0], kSide * kSide);
            const Place green(color.words[1], kSide);
            const Place blue(color.words[2], 1);
            // From the corner nearest to black along the longest part first, along the shortest one last.
            const bool redFirst = red.part >= green.part;
            const Place& more = redFirst ? red : green;
            const Place& less = redFirst ? green : red;
            const Place& longest = more.part >= blue.part ? more : blue;
            const Place& shortest = less.part < blue.part ? less : blue;
            const float middle = std::max(std::min(more.part, blue.part), less.part);
            const Point* corner = m_points.data() + red.start + green.start + blue.start;
            const std::int32_t opposite = red.step + green.step + blue.step;
            const Point mixed = corner[0] * (1.0F - longest.part) +
                                corner[longest.step] * (longest.part - middle) +
                                corner[opposite - shortest.step] * (middle - shortest.part) +
                                corner[opposite] * shortest.part + 0.5F;
            *output++ = {{ToWord(mixed[0]), ToWord(mixed[1]), ToWord(mixed[2]), ToWord(mixed[3])}};
        }
    }

private:
    // A fine grid: gradients of neutral tones show the smallest kinks.
    static constexpr std::int32_t kSide = 49;
    using Point = float __attribute__((vector_size(16)));

    struct Place {
        Place(std::uint16_t level, std::int32_t distance) {
            const float position = level * ((kSide - 1) / kHighest);
            const std::int32_t below = static_cast<std::int32_t>(position);
            part = position - static_cast<float>(below);
            start = below * distance;
            // There is no further point behind the last one.
            step = below < kSide - 1 ? distance : 0;
        }
        float part;
        std::int32_t start;
        std::int32_t step;
    };

    static std::uint16_t ToWord(float level) {
        return static_cast<std::uint16_t>(static_cast<std::int32_t>(level));
    }

    std::vector<Point> m_points;
};

}  // namespace

std::unique_ptr<const CRecordTransform> MakeExactTransform(PipelinePointer pipeline) {
    return std::make_unique<CExactTransform>(std::move(pipeline));
}

std::unique_ptr<const CRecordTransform> MakeLineTransform(const cmsPipeline& pipeline) {
    if (cmsPipelineInputChannels(&pipeline) == 1) return std::make_unique<CGrayTransform>(pipeline);
    if (cmsPipelineInputChannels(&pipeline) != 3) return nullptr;
    MatrixShape shape;
    if (FindMatrixShape(pipeline, shape)) return std::make_unique<CMatrixTransform>(shape);
    return std::make_unique<CGridTransform>(pipeline);
}
